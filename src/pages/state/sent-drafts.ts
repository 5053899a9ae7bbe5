import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';

const PREFIX = 'sent-drafts/';

// The main process may end before it has heard of a message at all. The browser then still writes its local storage.
// That holds words long after they were removed, so they leave it before it is written, as soon as the main process has them.

/** `isSaved`: the main process has their words. */
export function keepSent(threadId: string, sent: readonly { id: string }[], isSaved = false): void {
  const kept = isSaved ? sent.map(({ id }) => ({ id, isSaved })) : sent;
  try {
    if (sent.length > 0) localStorage.setItem(PREFIX + threadId, JSON.stringify(kept));
    else localStorage.removeItem(PREFIX + threadId);
  } catch {
    // Too long for it; the thread's draft holds it all the same.
  }
}

/** `saved`: those that the main process has. Of what it has no more, another window has taken care. */
export function readSent(threadId: string, saved: readonly { id: string }[]): unknown[] {
  const kept = parseJson(localStorage.getItem(PREFIX + threadId) ?? '[]');
  return (Array.isArray(kept) ? kept.filter(isRecord) : []).flatMap((each) =>
    each.isSaved ? saved.filter(({ id }) => id === each.id) : each,
  );
}
