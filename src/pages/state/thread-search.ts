import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { plainText } from '../../lib/search/words.ts';
import { isRecord } from '../../lib/validation.ts';

export interface ThreadHit {
  thread: Thread;
  /** When a message matched: an excerpt around the first match, and the message's time. */
  snippet?: string;
  timestamp?: number;
  query?: string;
}

export async function searchThreads(
  api: PageApi,
  query: string,
  options: { projectId?: string; limit: number; archived?: boolean },
): Promise<ThreadHit[]> {
  const hits: unknown = await api.invoke('threads:search', query, options);
  return Array.isArray(hits)
    ? hits.filter(isHit).map((hit) => (hit.snippet ? { ...hit, query, snippet: around(hit.snippet, query) } : hit))
    : [];
}

/** Of a large history, the first search after a start takes several times as long as the next. Whoever opens a search has yet to write something. */
export function prepareSearch(api: PageApi): void {
  api.invoke('threads:search', 'a', { limit: 1 }).catch(() => undefined);
}

const WORDS_BEFORE = 3;

/** The excerpt without marks of its formatting, begun so late that the found words are in view in a narrow list. */
function around(snippet: string, query: string): string {
  const text = snippet.replace(/[`*]|<\/?assistant_(?:result|detail)>/g, '');
  const first = query.trim().split(/\s+/, 1)[0] ?? '';
  const at = plainText(text).indexOf(plainText(first));
  const before = text.slice(0, Math.max(0, at)).split(' ');
  return before.length > WORDS_BEFORE + 1 ? `…${before.slice(-WORDS_BEFORE - 1).join(' ')}${text.slice(at)}` : text;
}

function isHit(value: unknown): value is ThreadHit {
  return isRecord(value) && isRecord(value.thread) && typeof value.thread.id === 'string';
}
