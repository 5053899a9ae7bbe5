/*
 * Plays two runs of the app over one text keeper, with just enough of a workspace for
 * `followLeftWords`. In the first run one card is answered, one goes unanswered and one stays
 * open; the second starts with no cards at all. Both runs add to the same `written` list, so the
 * last check covers the drafts of both.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import { Store } from '../state/store.ts';
import type { ThreadMap } from '../state/threads.ts';
import { unsavedWorkOf } from '../state/unsaved.ts';
import type { CardMap } from '../state/waiting.ts';
import type { Workspace } from '../state/workspace.ts';
import { followLeftWords, insteadKey } from './left-words.ts';

test('what was being written to a card that goes without it is in the composer, and what was sent is not', async () => {
  const keeper = new TextKeeper();
  const written: string[] = [];
  const start = async (...open: string[]) => {
    const cardsOf = (ids: readonly string[]) => new Map([['t', ids.map((id) => ({ id }))]]) as unknown as CardMap;
    const waiting = { cards: new Store(cardsOf(open)), answered: new Store<ReadonlySet<string>>(new Set()) };
    const all = new Store<ThreadMap>(new Map([['t', { id: 't', status: 'awaiting_approval' } as Thread]]));
    const workspace = {
      keptTexts: keeper.nextPage(),
      threads: { all, get: (id: string) => all.get().get(id) },
      drafts: { add: (_thread: Thread, text: string) => written.push(text) },
      waiting,
    } as unknown as Workspace;
    await followLeftWords(workspace);
    const write = (id: string, content: string | null) =>
      unsavedWorkOf(workspace).put(insteadKey('t', id), content === null ? null : { content, from: '' });
    return { waiting, write, show: (...ids: string[]) => waiting.cards.set(cardsOf(ids)) };
  };
  const { waiting, write, show } = await start('sent', 'late', 'open');
  write('sent', 'Keep the logs');
  write('late', 'Keep the volumes');
  write('open', 'Ask Mira');
  // No card has this id, so the first run doesn't follow its key. The second finds the text
  // already kept when it starts, and hands it on.
  write('aside', 'Be brief');
  waiting.answered.set(new Set(['t']));
  show('late', 'open');
  // Lets the look that `show` has scheduled run first. The thread still counts as answered then,
  // so the words to `sent` must stay where they are.
  await new Promise((resolve) => setTimeout(resolve));
  waiting.answered.set(new Set());
  write('sent', null);
  show('open');
  await vi.waitFor(() => expect(written).toEqual(['Keep the volumes']));

  // The app ends, and the agent with it.
  keeper.leave();
  // Without ids the thread still has an empty list of cards, which counts as read, so nothing is
  // open although its status is awaiting approval.
  await start();
  await vi.waitFor(() => expect(written.toSorted()).toEqual(['Ask Mira', 'Be brief', 'Keep the volumes']));
});
