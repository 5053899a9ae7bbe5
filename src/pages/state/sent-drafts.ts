import { parseJson } from '../../lib/formats/parse-json.ts';

const PREFIX = 'sent-drafts/';

// The main process may end before it has heard of a message at all. The browser then still writes its local storage.

export function keepSent(threadId: string, sent: readonly unknown[]): void {
  try {
    if (sent.length > 0) localStorage.setItem(PREFIX + threadId, JSON.stringify(sent));
    else localStorage.removeItem(PREFIX + threadId);
  } catch {
    // Too long for it; the thread's draft holds it all the same.
  }
}

export function readSent(threadId: string): unknown {
  return parseJson(localStorage.getItem(PREFIX + threadId) ?? '[]');
}
