import { isRecord, type UnknownRecord } from './validation.ts';

// Fields of messages from outside, which go by several names. The first that holds a value of the right kind wins; any
// other kind counts as absent.

export function textOf(record: UnknownRecord, ...keys: string[]): string | undefined {
  return keys.map((key) => record[key]).find((value) => typeof value === 'string');
}

export function numberOf(record: UnknownRecord, ...keys: string[]): number | undefined {
  for (const key of keys) {
    const value = record[key];
    if (typeof value === 'number' && Number.isFinite(value)) return value;
  }
  return undefined;
}

export function recordOf(record: UnknownRecord, ...keys: string[]): UnknownRecord | undefined {
  return keys.map((key) => record[key]).find(isRecord);
}

export function listOf(record: UnknownRecord, ...keys: string[]): readonly unknown[] | undefined {
  return keys.map((key) => record[key]).find(Array.isArray);
}

/** The texts of a list; anything else in it is left out. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((each) => typeof each === 'string') : [];
}
