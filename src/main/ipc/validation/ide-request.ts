/*
 * Turns an unknown value into an `IdeRequest`, or throws. The action is settled first, because it
 * decides how strictly the path is read; the other fields are then checked one by one, sizes
 * included, and only those that were sent are copied into a new object. Fields with other names
 * are not refused but simply left behind. The small readers at the end are shared: `position`
 * serves for lines, characters, revisions and the trigger kind alike.
 */
import { IDE_ACTIONS } from '../../../lib/types/ide.ts';
import type { IdeAction, IdePosition, IdeRequest } from '../../../lib/types/ide.ts';
import { assertRecord, isRecord, requireString, validateEntityId } from '../../../lib/validation.ts';

/**
 * For these actions the path is read with the third argument of `requireString` set to true. The
 * result has a `path` field all the same.
 */
const PATHLESS: ReadonlySet<IdeAction> = new Set(['install', 'inventory', 'check', 'grep', 'close', 'cancel', 'allow']);
const MAX_TEXT = 2_097_152;
const MAX_PAYLOAD = 256_000;

export function validateIdeRequest(value: unknown): IdeRequest {
  if (!isRecord(value)) throw new TypeError('Invalid IDE request');
  // Finding the action in the list returns the listed constant, which has the right type without a
  // cast.
  const action = IDE_ACTIONS.find((each) => each === value['action']);
  if (!action) throw new TypeError('Invalid IDE action');
  const owner = requireString(value['owner'], 'IDE owner');
  if (owner.length > 100) throw new TypeError('Invalid IDE owner');
  const path = requireString(value['path'], 'IDE path', PATHLESS.has(action));
  const text = optional(value['text'], (each) => requireString(each, 'IDE text', true));
  const query = optional(value['query'], (each) => requireString(each, 'IDE query', true));
  const revision = optional(value['revision'], position);
  const change = optional(value['change'], textChange);
  const { caseSensitive, payload } = value;
  if (caseSensitive !== undefined && typeof caseSensitive !== 'boolean')
    throw new TypeError('Invalid IDE case sensitivity');
  // Lengths are in UTF-16 units, and an absent text or query counts as 0.
  if ((text?.length ?? 0) > MAX_TEXT || (query?.length ?? 0) > 1_000 || path.length > 4_096)
    throw new TypeError('IDE request exceeds limits');
  const triggerKind = optional(value['triggerKind'], position);
  // `position` has already made sure of a whole number from 0 up, so this leaves 1, 2 and 3.
  if (triggerKind !== undefined && (triggerKind < 1 || triggerKind > 3))
    throw new TypeError('Invalid IDE completion trigger');
  const triggerCharacter = optional(value['triggerCharacter'], (each) => requireString(each, 'IDE trigger character'));
  if ((triggerCharacter?.length ?? 0) > 4) throw new TypeError('Invalid IDE trigger character');
  if (payload !== undefined && !fits(payload)) throw new TypeError('IDE payload exceeds limits');
  const serverId = optional(value['serverId'], (each) => validateEntityId(each, 'Language server ID'));
  const [line, character] = [optional(value['line'], position), optional(value['character'], position)];
  return {
    owner,
    action,
    path,
    caseSensitive: caseSensitive === true,
    ...(serverId !== undefined && { serverId }),
    ...(text !== undefined && { text }),
    ...(revision !== undefined && { revision }),
    ...(change !== undefined && { change }),
    ...(query !== undefined && { query }),
    ...(line !== undefined && { line }),
    ...(character !== undefined && { character }),
    ...(triggerKind !== undefined && { triggerKind }),
    ...(triggerCharacter !== undefined && { triggerCharacter }),
    ...(payload !== undefined && { payload }),
  };
}

/**
 * Only undefined counts as absent; null is passed on to the reader, and `position`, for one,
 * throws on it.
 */
function optional<T>(value: unknown, read: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : read(value);
}

function textChange(value: unknown): NonNullable<IdeRequest['change']> {
  const { of, range, newText } = assertRecord(value, 'IDE change');
  const { start, end } = assertRecord(range, 'IDE change');
  const text = requireString(newText, 'IDE text', true);
  // The limit on `text` in the request does not see this one, so it is applied again here.
  if (text.length > MAX_TEXT) throw new TypeError('IDE request exceeds limits');
  return { of: position(of), range: { start: place(start), end: place(end) }, newText: text };
}

function place(value: unknown): IdePosition {
  const { line, character } = assertRecord(value, 'IDE change');
  return { line: position(line), character: position(character) };
}

function position(value: unknown): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 0)
    throw new TypeError('Invalid IDE position');
  return value;
}

function fits(payload: unknown): boolean {
  // `JSON.stringify` throws on cycles and BigInt values, and gives undefined for a function, whose
  // `length` then throws too. All of these count as not fitting.
  try {
    return JSON.stringify(payload).length <= MAX_PAYLOAD;
  } catch {
    return false;
  }
}
