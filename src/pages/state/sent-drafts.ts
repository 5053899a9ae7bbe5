import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';

const PREFIX = 'sent-drafts/';

// The main process may end before it has heard of a message at all. The browser then still writes its local storage.

/** `isSaved`: the main process has them, too. */
export function keepSent(threadId: string, sent: readonly object[], isSaved = false): void {
  const kept = isSaved ? sent.map((each) => ({ ...each, isSaved })) : sent;
  try {
    if (sent.length > 0) localStorage.setItem(PREFIX + threadId, JSON.stringify(kept));
    else localStorage.removeItem(PREFIX + threadId);
  } catch {
    // Too long for it; the thread's draft holds it all the same.
  }
}

/** Without those that the main process had and has no more: another window has taken care of them. */
export function readSent(threadId: string, saved: readonly { id: string }[]): unknown[] {
  const kept = parseJson(localStorage.getItem(PREFIX + threadId) ?? '[]');
  return (Array.isArray(kept) ? kept.filter(isRecord) : []).filter(
    (each) => !each.isSaved || saved.some(({ id }) => id === each.id),
  );
}
