/*
 * Begins four threads while none of them exists yet, types for each, then lets all of them arrive
 * and checks that every text reached the thread it was typed for. The globals are stubbed before
 * the workspace is built, and sending is replaced by a record of the thread's draft at that
 * moment.
 */
import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Workspace } from './workspace.ts';

test('what is sent to a thread that is still to come goes to that one, whatever is asked for next', async () => {
  const answers: Record<string, unknown> = { 'app:getKeptTexts': {} };
  const api = { on: () => () => undefined, send: () => undefined, invoke: async (channel: string) => answers[channel] };
  const storage = { getItem: () => null, setItem: () => undefined, removeItem: () => undefined };
  const browser = { localStorage: storage, sessionStorage: storage, addEventListener: () => undefined };
  for (const [name, value] of Object.entries(browser)) vi.stubGlobal(name, value);
  const workspace = new Workspace(api as unknown as PageApi, []);
  const { earlyWords, drafts, navigation, outbox } = workspace;
  const sent: string[] = [];
  // giveTo adds the words to the draft before it calls send, so the draft read here already holds
  // them.
  vi.spyOn(outbox, 'send').mockImplementation(async (thread) => {
    sent.push(`${thread.id}: ${drafts.of(thread).get().text}`);
  });
  // One promise holds back all four, so each later thread is asked for while the earlier ones are
  // still awaited.
  const { promise, resolve } = Promise.withResolvers<void>();
  const begun = [
    ['ledger', 'one', 'Count all tests'],
    ['ledger', 'two', 'Sort them'],
    ['atlas', 'three', 'Sort the letters'],
    ['ledger', 'four', ''],
  ].map(([place = '', id = '', text = '']) => {
    const made = workspace.beginThread(place, () => promise.then(() => ({ id, projectId: place }) as Thread));
    earlyWords.write(text);
    if (text) earlyWords.send();
    return made;
  });
  resolve();
  await Promise.all(begun);
  expect(sent).toEqual(['one: Count all tests', 'two: Sort them', 'three: Sort the letters']);
  // The fourth was given no words, so it is missing above, yet it is the one shown; with nothing
  // awaited any more, typed is null again.
  expect([navigation.place.get().threadId, earlyWords.typed.get()]).toEqual(['four', null]);
});
