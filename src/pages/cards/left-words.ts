import { unsavedWorkOf } from '../state/unsaved.ts';
import type { Workspace } from '../state/workspace.ts';

/** Under it stands what somebody writes to a card in place of a yes. */
export const insteadKey = (threadId: string, cardId: string): string => `instead ${threadId} ${cardId}`;

/** A card may run out, be answered in another window or go with the app: what was being written to it goes on in the composer. */
export async function followLeftWords(workspace: Workspace): Promise<void> {
  const { drafts, keptTexts, threads, waiting } = workspace;
  await keptTexts.loaded;
  const unsaved = unsavedWorkOf(workspace);
  // A side chat has cards of its own, which go with the window.
  const followed = new Set(unsaved.all.get().keys());
  const isOpen = (threadId: string, cardId: string): boolean => {
    const cards = waiting.cards.get().get(threadId);
    const isUnread = !cards && threads.get(threadId)?.status === 'awaiting_approval';
    return isUnread || waiting.answered.get().has(threadId) || cards?.some(({ id }) => id === cardId) === true;
  };
  const look = () => {
    for (const [id, { content }] of unsaved.all.get()) {
      const [, threadId = '', cardId = ''] = /^instead (\S+) (\S+)$/.exec(id) ?? [];
      const thread = threads.get(threadId);
      if (!thread || !followed.has(id) || isOpen(threadId, cardId)) continue;
      unsaved.put(id, null);
      if (typeof content === 'string' && content.trim()) drafts.add(thread, content.trim());
    }
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const lookSoon = () => {
    for (const [threadId, cards] of waiting.cards.get())
      for (const { id } of cards) followed.add(insteadKey(threadId, id));
    // Whoever has sent the words forgets them first.
    clearTimeout(timer);
    timer = setTimeout(look);
  };
  for (const store of [waiting.cards, waiting.answered, threads.all]) store.subscribe(lookSoon);
  lookSoon();
}
