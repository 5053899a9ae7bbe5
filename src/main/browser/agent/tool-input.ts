/*
 * Turns the untyped fields of a tool call into checked values. Numbers are lenient, with a
 * fallback or a clamp, while required texts, selectors and frames throw a TypeError that tells the
 * caller what to give. An element is named by ref or selector, and ref wins when both are there.
 */
import type { UnknownRecord } from '../../../lib/validation.ts';
import { REFERENCE, refSelector } from './page-requests.ts';

const MAX_TEXT_INPUT = 8_192;
const MAX_OFFSET = 20_000;

export const isGiven = (value: unknown): boolean => value !== undefined && value !== null;
export const namesElement = (input: UnknownRecord): boolean => isGiven(input['ref']) || isGiven(input['selector']);

export function agentBoundedNumber(value: unknown, fallback: number, minimum: number, maximum: number): number {
  // The fallback is returned without rounding or clamping, so callers must pass one in range. A
  // numeric string such as "3" gets it, too.
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback;
  // With a range of 1 to 3, 2.6 rounds to 3, 9 is cut to 3 and 0 is raised to 1.
  return Math.min(Math.max(Math.round(value), minimum), maximum);
}

export const agentSignedNumber = (value: unknown, fallback = 0): number =>
  agentBoundedNumber(value, fallback, -MAX_OFFSET, MAX_OFFSET);

export function requiredInputString(input: UnknownRecord, field: string, allowEmpty = false): string {
  const value = input[field];
  if (typeof value === 'string' && value.length > MAX_TEXT_INPUT)
    throw new TypeError(`${field} may have at most ${MAX_TEXT_INPUT} characters, and has ${value.length}`);
  // Only the empty string counts as lacking content here; one made of spaces passes, though
  // optionalText would drop it.
  if (typeof value === 'string' && (allowEmpty || value !== '')) return value;
  throw new TypeError(`${field} must be a string${allowEmpty ? '' : ' with content'}`);
}

/** Trimmed; undefined for a blank one. */
export const optionalText = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined;

export function agentSelector(input: UnknownRecord): string {
  const { ref, selector } = input;
  if (!isGiven(ref)) {
    if (isGiven(selector)) return requiredInputString(input, 'selector');
    throw new TypeError('name the element to act on with ref (from a snapshot) or selector');
  }
  if (typeof ref !== 'string')
    throw new TypeError('ref must be the reference string a snapshot reported, such as "r12" or "f2r7"');
  if (!REFERENCE.test(ref.trim()))
    throw new TypeError('ref must be a reference a snapshot reported, such as "r12" or "f2r7"');
  return refSelector(ref.trim());
}

/** A reference names its frame by itself. */
export function frameNumber({ ref, frame }: UnknownRecord): number {
  // "f2r7" gives 2, and "r12" has no frame part and gives 0. A valid reference outranks the frame
  // field; a ref in another form is not refused here, and the frame field decides.
  const reference = REFERENCE.exec(optionalText(ref) ?? '');
  if (reference) return Number(reference[1] ?? 0);
  if (!isGiven(frame)) return 0;
  if (typeof frame === 'number' && Number.isInteger(frame) && frame >= 0) return frame;
  throw new TypeError('frame must be the frame number a snapshot reported, such as 2');
}
