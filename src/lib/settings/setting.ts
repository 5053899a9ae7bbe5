import { isAbsolutePath } from '../path-text.ts';
import {
  assertEnum,
  assertRecord,
  isRecord,
  requireString,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
} from '../validation.ts';

/** What a setting is while nobody chose, and what it may become. */
export interface Setting<Value> {
  readonly default: Value;
  /** A value from outside; throws a sentence that names the setting. */
  check(value: unknown): Value;
  /** A value from the disk. What it can't be reads as the default. */
  read(stored: unknown): Value;
}

export type ValueOf<Row> = Row extends Setting<infer Value> ? Value : never;

/** A page of the settings and the part of it that shows a setting. */
export type SettingPlace =
  | `general/${'look' | 'machine' | 'program' | 'browser' | 'git'}`
  | `keyboard/${'switcher' | 'browser'}`
  | `rules/${'questions' | 'alone' | 'others' | 'prototypes'}`
  | 'storage/clean-up'
  | `about/${'updates' | 'reports'}`;

export interface SettingText {
  name: string;
  note?: string;
  /** Other words that people look for it by. */
  also?: string;
  /** Absent for one that has no line of its own on a page. */
  at?: SettingPlace;
}

export interface Flag extends Setting<boolean>, SettingText {
  readonly kind: 'flag';
}

export interface Choice<Value extends string> extends Setting<Value>, SettingText {
  readonly kind: 'choice';
  readonly choices: readonly { value: Value; label: string; note?: string }[];
}

export interface Amount extends Setting<number>, SettingText {
  readonly kind: 'amount';
  /** What its page offers, in a unit that tells how it is written. */
  readonly steps: readonly number[];
  readonly unit: 'px' | 'share' | 'ms' | 'bytes' | 'days' | 'count';
  /** Amounts that stand for something else. */
  readonly names?: Readonly<Record<number, string>>;
}

export interface Text extends Setting<string>, SettingText {
  readonly kind: 'text';
  readonly placeholder?: string;
}

export type PlainSetting = Flag | Choice<string> | Amount | Text;

export function setting<Value>(
  fallback: Value,
  check: (value: unknown) => Value,
  read: (stored: unknown) => Value = orDefault(fallback, check),
): Setting<Value> {
  return { default: fallback, check, read };
}

export function flag(fallback: boolean, text: SettingText): Flag {
  return { kind: 'flag', ...text, ...setting(fallback, (value) => validateBoolean(value, quoted(text))) };
}

export function choice<Value extends string>(
  fallback: NoInfer<Value>,
  choices: readonly { value: Value; label: string; note?: string }[],
  text: SettingText,
): Choice<Value> {
  const values = choices.map(({ value }) => value);
  return { kind: 'choice', choices, ...text, ...setting(fallback, (value) => assertEnum(value, values, quoted(text))) };
}

interface Range extends Pick<Amount, 'steps' | 'unit' | 'names'> {
  minimum: number;
  maximum: number;
  /** Brought to the nearer bound when it is read, in place of the default. */
  isClamped?: boolean;
}

export function amount(
  fallback: number,
  { minimum, maximum, isClamped = false, ...shown }: Range,
  text: SettingText,
): Amount {
  const check = (value: unknown): number =>
    shown.unit === 'share'
      ? validateNumber(value, quoted(text), minimum, maximum)
      : validateBoundedInteger(value, quoted(text), minimum, maximum);
  const clamp = (stored: unknown): number =>
    typeof stored === 'number' && Number.isFinite(stored) ? Math.min(maximum, Math.max(minimum, stored)) : fallback;
  return { kind: 'amount', ...shown, ...text, ...setting(fallback, check, isClamped ? clamp : undefined) };
}

/** An empty one stands for its default. */
export function text(
  fallback: string,
  maximum: number,
  { placeholder, ...about }: SettingText & Pick<Text, 'placeholder'>,
): Text {
  const check = (value: unknown): string => validateBoundedString(value, quoted(about), 0, maximum);
  const read = orDefault(fallback, check);
  return {
    kind: 'text',
    ...(placeholder && { placeholder }),
    ...about,
    ...setting(fallback, check, (stored) => read(stored) || fallback),
  };
}

/** The path of a file or folder on this machine; empty for none. */
export function path(about: SettingText & Pick<Text, 'placeholder'>): Text {
  const check = (value: unknown): string => {
    const place = requireString(value, quoted(about), true);
    if (place !== '' && (!isAbsolutePath(place) || place.includes('\0')))
      throw new TypeError(`${quoted(about)} must be an absolute path`);
    return place;
  };
  return { kind: 'text', ...about, ...setting('', check) };
}

/** Settings that are kept as one. Each of its fields is read for itself, and fields that it does not know are kept. */
export function record<Value extends object>(
  name: string,
  fields: { readonly [Key in keyof Value]-?: Setting<Value[Key]> },
): Setting<Value> {
  const rows = Object.entries<Setting<unknown>>(fields);
  const each = (take: (field: Setting<unknown>, key: string) => unknown): Value =>
    Object.fromEntries(
      rows.map(([key, field]) => [key, take(field, key)]).filter(([, value]) => value !== undefined),
    ) as Value;
  return {
    default: each((field) => field.default),
    check(value) {
      const given = assertRecord(value, name);
      return each((field, key) => field.check(given[key]));
    },
    read(stored) {
      const kept = isRecord(stored) ? stored : {};
      const unknown = Object.entries(kept).filter(([key]) => !Object.hasOwn(fields, key));
      return { ...Object.fromEntries(unknown), ...each((field, key) => field.read(kept[key])) };
    },
  };
}

const quoted = ({ name }: SettingText): string => `"${name}"`;

function validateNumber(value: unknown, label: string, minimum: number, maximum: number): number {
  if (typeof value !== 'number' || !(value >= minimum && value <= maximum))
    throw new TypeError(`${label} must be a number between ${minimum} and ${maximum}`);
  return value;
}

function orDefault<Value>(fallback: Value, check: (value: unknown) => Value): (stored: unknown) => Value {
  return (stored) => {
    try {
      return check(stored);
    } catch {
      return fallback;
    }
  };
}
