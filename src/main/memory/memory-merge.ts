import type { MemoryEntry } from '../../lib/types/memory.ts';
import { orderMemoryScopes } from '../../lib/memory/memory-scopes.ts';

/**
 * The entries as somebody wrote them who began with `before`, with what others have added, changed and forgotten since
 * then. Fails for an entry that both sides changed.
 */
export function mergeEntries(
  before: readonly MemoryEntry[],
  written: readonly MemoryEntry[],
  now: readonly MemoryEntry[],
): MemoryEntry[] {
  const [first, mine, theirs] = [before, written, now].map((all) => new Map(all.map((entry) => [entry.id, entry])));
  const isNew = ({ id }: MemoryEntry): boolean => !first?.has(id) && !mine?.has(id);
  for (const entry of before) {
    const [own, other] = [mine?.get(entry.id), theirs?.get(entry.id)];
    if (!saysTheSame(entry, own) && !saysTheSame(entry, other) && !saysTheSame(own, other))
      throw new Error(`“${entry.label}” was changed elsewhere since you began. Look at both texts`);
  }
  return [
    ...written.flatMap((entry) => (saysTheSame(entry, first?.get(entry.id)) ? (theirs?.get(entry.id) ?? []) : entry)),
    ...now.filter(isNew),
  ];
}

/** How often an entry was learned again is no change of it. */
function saysTheSame(one: MemoryEntry | undefined, other: MemoryEntry | undefined): boolean {
  return wordsOf(one) === wordsOf(other);
}

function wordsOf(entry: MemoryEntry | undefined): string {
  if (!entry) return '';
  const { label, content, enabled, category, priority, scopes, modelKeys, scopeBucketId, assistantId } = entry;
  const place = [orderMemoryScopes(scopes), scopeBucketId, assistantId];
  return JSON.stringify([label, content, enabled, category, priority, place, modelKeys]);
}
