import { isRecord, type UnknownRecord } from '../validation.ts';

// What a service answers is untrusted. Each reader takes any value and a path of keys, and answers a default where the
// path ends early or at another type.

function valueAt(value: unknown, path: readonly string[]): unknown {
  return path.reduce((parent, key) => (isRecord(parent) ? parent[key] : undefined), value);
}

export function readString(value: unknown, ...path: string[]): string | null {
  const found = valueAt(value, path);
  return typeof found === 'string' ? found : null;
}

/** Empty when absent. */
export function readText(value: unknown, ...path: string[]): string {
  return readString(value, ...path) ?? '';
}

/** 0 for all but safe integers. */
export function readNumber(value: unknown, ...path: string[]): number {
  const found = valueAt(value, path);
  return typeof found === 'number' && Number.isSafeInteger(found) ? found : 0;
}

/** A positive whole number. */
export function readId(value: unknown, ...path: string[]): number | null {
  const id = readNumber(value, ...path);
  return id > 0 ? id : null;
}

export function readBoolean(value: unknown, ...path: string[]): boolean | null {
  const found = valueAt(value, path);
  return typeof found === 'boolean' ? found : null;
}

export function readFlag(value: unknown, ...path: string[]): boolean {
  return valueAt(value, path) === true;
}

export function readRecord(value: unknown, ...path: string[]): UnknownRecord | null {
  const found = valueAt(value, path);
  return isRecord(found) ? found : null;
}

export function readList(value: unknown, ...path: string[]): unknown[] {
  const found = valueAt(value, path);
  return Array.isArray(found) ? found : [];
}

/** The entries that map to something, in their order. */
export function mapUsable<Item>(entries: readonly unknown[], map: (entry: unknown) => Item | null): Item[] {
  return entries.map((entry) => map(entry)).filter((item) => item !== null);
}

export function oneOf<const Word>(words: readonly Word[], value: unknown): Word | null {
  return words.find((word) => word === value) ?? null;
}

/** A write is told by the service's answer, not by what was sent. */
export function readBack<Value>(value: Value | null, failure: string): Value {
  if (value === null) throw new Error(failure);
  return value;
}
