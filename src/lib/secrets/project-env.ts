import { compareText } from '../compare-text.ts';
import type { EnvFilePlace, EnvLaunchPreview } from '../types/project-env.ts';

/** The text of env files, and the order in which a project's files apply. */

export const DEFAULT_ENV_FILE_NAME = '.env';
const REFERENCE = 'tdl://';
const MAX_FILE_NAME = 128;

const ASSIGNMENT = /^\s*(?:export\s+)?([\w.-]+)(?:\s*=|:(?=\s)|\s*$)[^\S\n]*/;
/** With what may follow it on its line. A value in quotation marks may go over several lines. */
const QUOTED = /^('(?:\\'|[^'])*'|"(?:\\"|[^"])*"|`(?:\\`|[^`])*`)[^\S\n]*(?:#.*)?(?=\n|$)/;

export type EnvLine = {
  /** Of the first line, counted from 1. */
  line: number;
  text: string;
} & (
  | { kind: 'blank' | 'comment' }
  | { kind: 'invalid'; reason: string }
  | /** The value is empty when the line gives none. */ { kind: 'assignment'; name: string; value: string }
);

/** Reads what programs with env files read. Joined by line feeds, the lines are the text again. */
export function parseProjectEnvFile(text: string): EnvLine[] {
  const lines: EnvLine[] = [];
  let rest = text.replace(/\r\n?/g, '\n');
  for (let line = 1; ;) {
    const read = readLine(rest);
    lines.push({ line, ...read });
    if (read.text.length === rest.length) return lines;
    line += read.text.split('\n').length;
    rest = rest.slice(read.text.length + 1);
  }
}

type Read = EnvLine extends infer Line ? (Line extends EnvLine ? Omit<Line, 'line'> : never) : never;

function readLine(rest: string): Read {
  const [text = ''] = rest.split('\n', 1);
  if (text.trim() === '') return { text, kind: 'blank' };
  if (text.trimStart().startsWith('#')) return { text, kind: 'comment' };
  const [start, name] = ASSIGNMENT.exec(text) ?? [];
  if (start === undefined || name === undefined)
    return { text, kind: 'invalid', reason: 'This line is not of the form NAME=value' };
  const [quoted, value] = QUOTED.exec(rest.slice(start.length)) ?? [];
  if (quoted !== undefined && value !== undefined)
    return { text: start + quoted, kind: 'assignment', name, value: unquoted(value) };
  const [bare = ''] = text.slice(start.length).split('#', 1);
  const [mark = ''] = bare;
  if (/['"`]/.test(mark) && !bare.includes(mark, 1))
    return { text, kind: 'invalid', reason: 'A quotation mark is not closed' };
  return { text, kind: 'assignment', name, value: unquoted(bare.trim()) };
}

function unquoted(value: string): string {
  const inner = value.replace(/^(['"`])([^]*)\1$/, '$2');
  return value.startsWith('"') ? inner.replaceAll('\\n', '\n').replaceAll('\\r', '\r') : inner;
}

/** What a process starts without. One closed keychain may be the reason for all. */
export const missingWords = (skipped: EnvLaunchPreview['skipped']): string[] =>
  Array.from(
    Map.groupBy(skipped, ({ reason }) => reason),
    ([reason, entries]) => `${entries.map(({ name }) => name).join(', ')}. ${reason}`,
  );

/** The line that gives the value; undefined for one that no env file can hold. */
export function envAssignment(name: string, value: string): string | undefined {
  return [value, `'${value}'`, `"${value}"`, `\`${value}\``]
    .map((written) => `${name}=${written}`)
    .find((text) => {
      const [line, ...others] = parseProjectEnvFile(text);
      return line?.kind === 'assignment' && line.value === value && others.length === 0;
    });
}

/** What a value may name another by: `$NAME`, `${NAME}`, or `${NAME:-what stands in for it}`. */
const NAMED = /(?<!\\)\$(?:\{(\w+)(?::?-([^{}]*))?\}|(\w+))/g;

/** No program could be started with more in one value. */
const LONGEST_FILLED = 100_000;

/**
 * With the values that others name put into them: programs do that with what they read, not with what they are given. What no
 * value is named by may be known `beside` them.
 */
export function filledIn(
  values: Readonly<Record<string, string>>,
  beside: Readonly<Record<string, string | undefined>> = {},
): Record<string, string> {
  const fillWhole = (own: string, first: string): string => {
    let room = LONGEST_FILLED;
    const fill = (text: string, within: readonly string[]): string =>
      text.replace(NAMED, (whole: string, braced?: string, otherwise?: string, bare?: string) => {
        const name = braced ?? bare ?? '';
        const value = Object.hasOwn(values, name) && !within.includes(name) ? values[name] : undefined;
        if (value === undefined) return (Object.hasOwn(beside, name) ? beside[name] : undefined) ?? otherwise ?? whole;
        room -= value.length + 1;
        return room < 0 ? whole : fill(value, [...within, name]);
      });
    return fill(own, [first]);
  };
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, fillWhole(value, name)]));
}

export function projectEnvReference(secretRef: string): string {
  return REFERENCE + secretRef;
}

/** Whether a value in an env file only stands for one that the app keeps. */
export function isEnvReference(value: string): boolean {
  return value.startsWith(REFERENCE);
}

/** Whether the value gives access to something. Short plain words stand in ordinary text all the time. */
export function holdsCredential(name: string, value: string): boolean {
  return (
    /:\/\/[^/\s]*:[^/\s]+@/.test(value) ||
    (/(?:KEY|TOKEN|SECRET|PASS|PASSWORD|PASSWD|PASSPHRASE|PWD|CREDENTIALS?|DSN|AUTHORIZATION)(?:_|\d*$)/i.test(name) &&
      !/^[a-z]{1,10}$/.test(value))
  );
}

/** Stands in a preview for the reference that there is not yet. */
export function placeholderRef(name: string): string {
  return `<${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}>`;
}

export function validateEnvFileName(fileName: string): string {
  const isPlain =
    fileName.length <= MAX_FILE_NAME &&
    /^[^/\\:*?"<>|\p{Cc}]+$/u.test(fileName) &&
    !/^(?:\s.*|.*\s|\.{1,2})$/.test(fileName);
  if (!isPlain) throw new TypeError('An env file needs a plain file name, such as .env.local');
  if (/^\.git/i.test(fileName)) throw new TypeError(`${fileName} belongs to git and cannot be an env file`);
  return fileName;
}

export function normalizeGroup(group: string): string {
  const path = group
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');
  if (path !== '' && path.split('/').some((segment) => /^\.{0,2}$/.test(segment)))
    throw new TypeError('An env group must be a plain project-relative directory');
  return path;
}

/** The path of the file, relative to the project. */
export function envFilePath({ group, fileName }: EnvFilePlace): string {
  return group === '' ? fileName : `${group}/${fileName}`;
}

/** The project's own folder first, then deeper ones; in each the plain `.env` first. */
export function sortFiles<File extends EnvFilePlace>(files: readonly File[]): File[] {
  return files.toSorted(
    (left, right) =>
      groupDepth(left.group) - groupDepth(right.group) ||
      compareText(left.group, right.group) ||
      compareEnvFileNames(left.fileName, right.fileName),
  );
}

/** The files for a process that works in the folder. A later one overrides an earlier one. */
export function filesFor<File extends EnvFilePlace>(files: readonly File[], directory: string): File[] {
  return sortFiles(
    files.filter(({ group }) => group === '' || directory === group || directory.startsWith(`${group}/`)),
  );
}

function groupDepth(group: string): number {
  return group === '' ? 0 : group.split('/').length;
}

function compareEnvFileNames(left: string, right: string): number {
  return Number(right === DEFAULT_ENV_FILE_NAME) - Number(left === DEFAULT_ENV_FILE_NAME) || compareText(left, right);
}
