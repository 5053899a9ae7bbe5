/**
 * Checks for values from outside: pages, files, other processes.
 * Each returns the value in its typed form or throws a type error whose sentence names the field and never repeats the value.
 */

/** The largest integer a number holds exactly; GitHub's ids are not limited to 32 bits. */
export const MAX_GITHUB_NUMERIC_ID = Number.MAX_SAFE_INTEGER;

/** An id can stand as a folder name without leaving its parent. */
export const SAFE_ENTITY_ID = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;

/** File systems take no longer name. */
const MAX_ENTITY_ID_LENGTH = 255;
const MAX_LIST_ENTRIES = 10_000;
const MAX_LIST_ENTRY_LENGTH = 16_384;

export type UnknownRecord = Record<string, unknown>;

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function assertRecord(value: unknown, label: string): UnknownRecord {
  if (!isRecord(value)) throw new TypeError(`${label} must be an object`);
  return value;
}

export function rejectUnknownFields(record: object, allowed: Iterable<string>, label: string): void {
  const known = new Set(allowed);
  if (Object.keys(record).some((field) => !known.has(field))) throw new TypeError(`${label} has an unknown field`);
}

export function assertEnum<const T>(value: unknown, allowed: readonly T[], label: string): T {
  const match = allowed.find((candidate) => candidate === value);
  if (match === undefined) throw new TypeError(`${label} must be one of: ${allowed.join(', ')}`);
  return match;
}

export function validateBoolean(value: unknown, label: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`${label} must be true or false`);
  return value;
}

/** The trimmed text, whose length in UTF-16 units lies between the bounds. */
export function validateBoundedString(
  value: unknown,
  label: string,
  minimumLength: number,
  maximumLength: number,
): string {
  const text = typeof value === 'string' ? value.trim() : undefined;
  if (
    text === undefined ||
    minimumLength < 0 ||
    text.length < minimumLength ||
    text.length > maximumLength ||
    text.includes('\0')
  ) {
    throw new TypeError(`${label} must be a string between ${minimumLength} and ${maximumLength} characters`);
  }
  return text;
}

export function validateBoundedInteger(value: unknown, label: string, minimum: number, maximum: number): number {
  if (!isSafeInteger(value) || value < minimum || value > maximum) {
    throw new TypeError(`${label} must be an integer between ${minimum} and ${maximum}`);
  }
  return value;
}

/** A place in a hand-sorted list: a time stamp whose fraction puts an item between two others. */
export function validateSortOrder(value: unknown): number {
  if (typeof value !== 'number' || !(value >= 0 && value <= Number.MAX_SAFE_INTEGER)) {
    throw new TypeError('Sort order must be a finite non-negative number');
  }
  return value;
}

export function isEntityId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ENTITY_ID_LENGTH && SAFE_ENTITY_ID.test(value);
}

export function validateEntityId(value: unknown, label: string): string {
  if (!isEntityId(value)) throw new TypeError(`${label} is not a valid id`);
  return value;
}

/** What the check makes of a value that may be absent; pages send null for what they leave out. */
export function given<T>(value: unknown, check: (value: unknown) => T): T | undefined {
  return value === undefined || value === null ? undefined : check(value);
}

/** The text as it came, white space included. */
export function requireString(value: unknown, label: string, allowEmpty = false): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be text`);
  if (!allowEmpty && value.trim() === '') throw new TypeError(`${label} must not be empty`);
  return value;
}

/** A list of texts as they came. */
export function validateStringList(value: unknown, label: string, maximumEntries = MAX_LIST_ENTRIES): string[] {
  const valid =
    Array.isArray(value) &&
    value.length <= maximumEntries &&
    value.every((entry) => typeof entry === 'string' && entry.length <= MAX_LIST_ENTRY_LENGTH && !entry.includes('\0'));
  if (!valid) throw new TypeError(`${label} must be a list of texts`);
  return value.map(String);
}

/** A list with bounds on its number of entries and on the characters of each; answers the trimmed texts. */
export function validateStringArray(
  value: unknown,
  label: string,
  minimumLength: number,
  maximumLength: number,
  maximumEntries = 512,
): string[] {
  if (!Array.isArray(value) || value.length < minimumLength || value.length > maximumEntries) {
    throw new TypeError(`${label} must be an array of ${minimumLength}–${maximumEntries} entries`);
  }
  return value.map((entry, index) => validateBoundedString(entry, `${label}[${index}]`, 0, maximumLength));
}

/** A time in epoch milliseconds. */
export function requireTimestamp(value: unknown, label: string): number {
  if (typeof value !== 'number' || !(value >= 0 && value <= 8_640_000_000_000_000)) {
    throw new TypeError(`${label} must be a time in milliseconds`);
  }
  return value;
}

/** The number of a document's version, counted from 1. */
export function requireVersion(value: unknown): number {
  if (!isSafeInteger(value) || value < 1) throw new TypeError('Version must be a positive integer');
  return value;
}

function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}
