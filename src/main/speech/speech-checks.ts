/*
 * Turns the untyped values a page sends into typed ones, or throws. The small checks for ids,
 * strings, integers and fixed choices are the parts from which the larger ones for scopes, cleanup
 * modes and corrections are built. Those larger checks build a fresh object out of the keys they
 * know, so an extra key is dropped and doesn't cause a refusal. Nothing here keeps state or looks
 * anything up, so a well-formed id may still name nothing.
 */
import type { SpeechRefinementFlags } from '../../lib/types/app-config.ts';
import type { SpeechCleanupMode, SpeechCorrection, SpeechScope } from '../../lib/types/speech.ts';
import { isRecord } from '../../lib/validation.ts';

/** What pages send. Each check fails with a range error, which a page is told as an invalid request. */

const ENTITY_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{2,127}$/;
const MAX_TEXT_CHARS = 100_000;
const MAX_MODEL_ID_CHARS = 256;

/**
 * Accepts 3 to 128 characters, the first a letter or digit: `abc` passes, while `ab` is too short
 * and `.id` starts wrongly. Slashes and spaces never pass.
 */
export function entityId(value: unknown, label: string): string {
  if (typeof value !== 'string' || !ENTITY_ID.test(value)) throw new RangeError(`${label} is invalid.`);
  return value;
}

/**
 * Both ends are refused: the empty string as well as one longer than `maximum`. The length is in
 * UTF-16 units, so an emoji usually counts as two or more.
 */
export function boundedString(value: unknown, label: string, maximum: number): string {
  if (typeof value !== 'string' || value === '' || value.length > maximum) throw new RangeError(`${label} is invalid.`);
  return value;
}

/**
 * Both limits are inclusive. The safe-integer test also turns away NaN, infinities and fractions.
 */
export function boundedInteger(value: unknown, label: string, minimum: number, maximum: number): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < minimum || value > maximum)
    throw new RangeError(`${label} is invalid.`);
  return value;
}

/** `subject` is the sentence's beginning. */
export function oneOf<const T extends string>(value: unknown, allowed: readonly T[], subject: string): T {
  // Handing back the list's own element gives the narrow type without a cast.
  const found = allowed.find((each) => each === value);
  if (found === undefined) throw new RangeError(`${subject} is invalid.`);
  return found;
}

/**
 * Only `undefined` counts as absent; `null` goes to the check, like any other value.
 */
export function optional<T>(value: unknown, check: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : check(value);
}

export function validScope(value: unknown): SpeechScope {
  if (!isRecord(value)) throw new RangeError('Speech scope is invalid.');
  // Runs before the kind is known, so a malformed thread id is refused even for a global scope,
  // whose result leaves the thread out.
  const thread = value['threadId'] === undefined ? {} : { threadId: entityId(value['threadId'], 'Thread id') };
  switch (value['kind']) {
    case 'global':
      return { kind: 'global' };
    case 'inbox':
      return { kind: 'inbox', ...thread };
    case 'project':
      return { kind: 'project', projectId: entityId(value['projectId'], 'Project id'), ...thread };
    default:
      throw new RangeError('Speech scope is invalid.');
  }
}

export function validCleanupMode(value: unknown): SpeechCleanupMode {
  if (!isRecord(value)) throw new RangeError('Cleanup mode is invalid.');
  const flags = value['flags'] === undefined ? {} : { flags: refinementFlags(value['flags']) };
  const { artifactId, modelId } = value;
  switch (value['kind']) {
    case 'disabled':
      return { kind: 'disabled' };
    case 'local':
      return {
        kind: 'local',
        ...(artifactId !== undefined && { artifactId: entityId(artifactId, 'Cleanup artifact id') }),
        ...flags,
      };
    case 'remote': {
      const selection = oneOf(value['selection'], ['fixed', 'conversation'], 'Remote cleanup selection');
      // With `conversation` the model id may be missing, but one that is given is still checked
      // and passed on.
      if (selection === 'fixed' && modelId === undefined)
        throw new RangeError('A fixed remote cleanup model is required.');
      const model =
        modelId === undefined ? {} : { modelId: boundedString(modelId, 'Remote cleanup model', MAX_MODEL_ID_CHARS) };
      return { kind: 'remote', selection, ...model, ...flags };
    }
    default:
      throw new RangeError('Cleanup mode is invalid.');
  }
}

export function validCorrection(value: unknown): SpeechCorrection {
  if (!isRecord(value)) throw new RangeError('Observation is invalid.');
  return {
    insertedText: boundedString(value['insertedText'], 'Inserted text', MAX_TEXT_CHARS),
    sentText: boundedString(value['sentText'], 'Sent text', MAX_TEXT_CHARS),
    scope: validScope(value['scope']),
    sentAt: boundedInteger(value['sentAt'], 'Sent time', 0, Number.MAX_SAFE_INTEGER),
  };
}

function refinementFlags(value: unknown): SpeechRefinementFlags {
  // A value that isn't a record becomes an empty one, so its flags are undefined and the test
  // below refuses it with the same message. All three flags must be there; none has a default.
  const flags = isRecord(value) ? value : {};
  const { smartCleanup, selfCorrection, preserveTechnical } = flags;
  if (
    typeof smartCleanup !== 'boolean' ||
    typeof selfCorrection !== 'boolean' ||
    typeof preserveTechnical !== 'boolean'
  )
    throw new RangeError('Cleanup flags are invalid.');
  return { smartCleanup, selfCorrection, preserveTechnical };
}
