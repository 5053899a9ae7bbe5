import type { Utility } from '../../lib/types/utility.ts';

interface Ranked {
  utility: Pick<Utility, 'id' | 'name' | 'kind' | 'description'>;
  lexical: number;
}

interface Search {
  query: string;
  limit: number;
  /** What else the agent learns of each. */
  stateOf: (id: string) => object;
  /** Told with what matches no word of the query. */
  message: string;
}

/** What an agent reads of a search for utilities. Where nothing matches, it gets the candidates. */
export function searchAnswer(ranked: readonly Ranked[], { query, limit, stateOf, message }: Search) {
  const matches = query === '' ? ranked : ranked.filter(({ lexical }) => lexical > 0);
  const notFound = ranked.length === 0;
  const fallback = !notFound && matches.length === 0;
  const found = fallback ? ranked : matches;
  const utilities = found
    .slice(0, limit)
    .map(({ utility: { id, name, kind, description } }) => ({ id, name, kind, description, ...stateOf(id) }));
  const notShown = found.length - utilities.length;
  return {
    utilities,
    ...(notShown > 0 && { notShown }),
    fallback,
    notFound,
    matchType: notFound ? 'none' : fallback ? 'candidates' : 'direct',
    ...(fallback && { message }),
  };
}
