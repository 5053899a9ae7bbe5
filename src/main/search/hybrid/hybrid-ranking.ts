import { queryConceptCoverage, queryConcepts } from '../../../lib/search/query-evidence.ts';
import { plainText } from '../../../lib/search/words.ts';
import type { ThreadSearchHit } from '../../../lib/types/thread-search.ts';

/** One hit for each thread, in the place of its first; a title says more than a message. */
export function dedupeByThread(hits: readonly ThreadSearchHit[]): ThreadSearchHit[] {
  const kept = new Map<string, ThreadSearchHit>();
  for (const hit of hits) {
    const known = kept.get(hit.thread.id);
    if (!known || (hit.kind === 'title' && known.kind !== 'title')) kept.set(hit.thread.id, hit);
  }
  return [...kept.values()];
}

/** Of each thread the most that its hits show: a thread may come with a short excerpt and with a long one. */
export function bestTextByThread(hits: readonly ThreadSearchHit[]): Map<string, string> {
  const best = new Map<string, string>();
  for (const hit of hits) {
    const text = `${hit.thread.title}\n${hit.kind === 'message' ? hit.snippet : ''}`;
    if (text.length > (best.get(hit.thread.id)?.length ?? -1)) best.set(hit.thread.id, text);
  }
  return best;
}

/** How much of the query each thread carries: in its title, and in all that its hits show. */
function coverageScores(hits: readonly ThreadSearchHit[], query: string) {
  const texts = bestTextByThread(hits);
  return new Map(
    dedupeByThread(hits).map(({ thread }) => [
      thread.id,
      {
        title: queryConceptCoverage(query, thread.title),
        text: queryConceptCoverage(query, texts.get(thread.id) ?? ''),
      },
    ]),
  );
}

function byCoverage(hits: readonly ThreadSearchHit[], query: string) {
  const scores = coverageScores(hits, query);
  const of = ({ thread }: ThreadSearchHit) => scores.get(thread.id) ?? { title: 0, text: 0 };
  return (a: ThreadSearchHit, b: ThreadSearchHit) => of(b).title - of(a).title || of(b).text - of(a).text;
}

/** What words alone find: titles first, then by how much of the query a thread carries. */
export function rankThreadsByEvidence(
  hits: readonly ThreadSearchHit[],
  query: string,
  limit: number,
): ThreadSearchHit[] {
  const compare = byCoverage(hits, query);
  return dedupeByThread(hits)
    .toSorted((a, b) => Number(b.kind === 'title') - Number(a.kind === 'title') || compare(a, b))
    .slice(0, Math.max(1, limit));
}

/** Titles, then what carries the query as it was typed, then what is about it, then the other matches of its words. */
export function mergeHybridThreadSearchResults(
  keywordHits: readonly ThreadSearchHit[],
  intentHits: readonly ThreadSearchHit[],
  limit: number,
  query = '',
): ThreadSearchHit[] {
  const texts = bestTextByThread(keywordHits);
  const literal = keywordHits.filter(({ thread }) => isLiteralMatch(query, texts.get(thread.id) ?? ''));
  const rest = query === '' ? keywordHits : keywordHits.toSorted(byCoverage(keywordHits, query));
  const ordered = [...keywordHits.filter(({ kind }) => kind === 'title'), ...literal, ...intentHits, ...rest];
  const merged = new Map<string, ThreadSearchHit>();
  for (const hit of ordered) if (!merged.has(hit.thread.id)) merged.set(hit.thread.id, hit);
  return [...merged.values()].slice(0, Math.max(1, limit));
}

/** The query as one phrase, or its only concept. */
function isLiteralMatch(query: string, text: string): boolean {
  const phrase = plain(query);
  if (phrase === '') return false;
  const searched = plain(text);
  const concepts = queryConcepts(query);
  return searched.includes(phrase) || (concepts.length === 1 && searched.includes(plain(concepts[0] ?? query)));
}

function plain(text: string): string {
  return plainText(text).replace(/\s+/g, ' ').trim();
}
