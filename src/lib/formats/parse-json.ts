import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';

/** The value, or nothing for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The record, or nothing for a text that holds none. */
export function parseRecord(text: string): UnknownRecord | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}
