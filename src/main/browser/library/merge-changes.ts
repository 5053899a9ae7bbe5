import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../lib/validation.ts';

/**
 * What is stored once a document was changed here that others may have changed as well. `known` is what it was before the change here.
 * Entries of lists are told apart by their id, or by their address.
 */
export function mergeChanges(known: unknown, changed: unknown, stored: unknown): unknown {
  if (isDeepStrictEqual(stored, known)) return changed;
  if (isDeepStrictEqual(changed, known)) return stored;
  if (Array.isArray(changed) && Array.isArray(stored))
    return mergeLists(Array.isArray(known) ? known : [], changed, stored);
  if (!isRecord(changed) || !isRecord(stored)) return changed;
  const before = isRecord(known) ? known : {};
  const fields = Object.keys({ ...stored, ...changed }).map(
    (name) => [name, mergeChanges(before[name], changed[name], stored[name])] as const,
  );
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

function mergeLists(known: readonly unknown[], changed: readonly unknown[], stored: readonly unknown[]): unknown[] {
  const [before, own, others] = [known, changed, stored].map(
    (list) => new Map(list.map((entry) => [keyOf(entry), entry])),
  );
  const merged = changed.flatMap((entry) => {
    const [was, now] = [before?.get(keyOf(entry)), others?.get(keyOf(entry))];
    if (now !== undefined) return [mergeChanges(was, entry, now)];
    // Others have removed it, unless it is new or was changed here since.
    return isDeepStrictEqual(was, entry) ? [] : [entry];
  });
  for (const [at, entry] of stored.entries()) {
    if (own?.has(keyOf(entry)) || before?.has(keyOf(entry))) continue;
    const previous = merged.findIndex((each) => at > 0 && keyOf(each) === keyOf(stored[at - 1]));
    merged.splice(previous + 1, 0, entry);
  }
  return merged;
}

const keyOf = (entry: unknown): unknown => (isRecord(entry) ? (entry['id'] ?? entry['url']) : entry);
