import type { UtilityKind } from '../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { isUtilityKind } from './registry/utility-record.ts';

/** What agents send to the gateway. */

export const MAX_REQUEST_BYTES = 1_000_000;

/** Stops at the first chunk beyond the limit, so an oversized body never sits whole in memory. */
export async function readJsonBody(request: AsyncIterable<Uint8Array>): Promise<UnknownRecord> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving a `for await` would destroy the stream, and with it the way to answer.
  const source = request[Symbol.asyncIterator]();
  for (let next = await source.next(); !next.done; next = await source.next()) {
    size += next.value.length;
    if (size > MAX_REQUEST_BYTES) throw new Error('Utility request is too large');
    chunks.push(next.value);
  }
  const body: unknown = JSON.parse(Buffer.concat(chunks).toString('utf8'));
  return isRecord(body) ? body : {};
}

export function requiredString(value: unknown, label: string, maximumLength: number): string {
  if (!isText(value, maximumLength) || value.trim() === '') throw new TypeError(`${label} is invalid`);
  return value.trim();
}

/** Empty when absent. */
export function optionalString(value: unknown, maximumLength: number): string {
  if (value === undefined) return '';
  if (!isText(value, maximumLength)) throw new TypeError('String input is invalid');
  return value.trim();
}

export function optionalNumber(value: unknown): number | undefined {
  if (value === undefined || (typeof value === 'number' && Number.isFinite(value))) return value;
  throw new TypeError('Numeric input is invalid');
}

export function optionalKinds(value: unknown): Set<UtilityKind> | undefined {
  if (value === undefined) return undefined;
  if (!Array.isArray(value) || !value.every(isUtilityKind)) throw new TypeError('Utility kinds are invalid');
  return new Set(value);
}

function isText(value: unknown, maximumLength: number): value is string {
  return typeof value === 'string' && value.length <= maximumLength && !value.includes('\0');
}
