/*
 * Tests the side chat without an engine: invoke is a small fake that answers by channel, and
 * events never arrive. The first two tests drive a SideChat directly through ask, abort and
 * toThread; the third goes through sideChatsOf, because that is where typed text is saved and
 * restored.
 */
import { expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { SideChat } from './side-chat.ts';
import { sideChatsOf } from './side-chats.ts';

test('a question that nobody was asked is there again, and one click too many keeps nothing twice', async () => {
  // SideChat calls this whenever it shows messages and when it closes, even if no frame was
  // requested.
  vi.stubGlobal('cancelAnimationFrame', () => undefined);
  const kept: string[] = [];
  const invoke = async (channel: string) => {
    // The conversation holds 'first' but not the id of the question just sent, which is how ask
    // knows that it must put the text back.
    if (channel === 'agent:loadTemporaryConversation') return [{ id: 'first', role: 'user', createdAt: 1, parts: [] }];
    if (channel === 'agent:sendTemporaryPrompt') throw new Error('Sign in again');
    if (channel === 'temporary-chat:attachToThread') kept.push(channel);
    return null;
  };
  const api = { invoke, on: () => () => undefined } as unknown as PageApi;
  const chat = new SideChat(api, new Notices(), () => ({ id: 't', projectId: 'p' }) as Thread);
  chat.typed.set('And the second?');
  const asked = chat.ask();
  // Typed while the question is still on its way, so the returned text has to go in front of it
  // and not over it.
  chat.typed.set('A third');
  await asked;
  expect(chat.typed.get()).toBe('And the second?\n\nA third');
  // The first call sets its flag before it waits; the second finds it set and returns without
  // calling the engine.
  await Promise.all([chat.toThread('attached'), chat.toThread('attached')]);
  expect(kept).toHaveLength(1);
  chat.close();
});

test('that the user stops an answer is no failure', async () => {
  vi.stubGlobal('cancelAnimationFrame', () => undefined);
  const turn = Promise.withResolvers<never>();
  const invoke = async (channel: string) => {
    if (channel === 'agent:sendTemporaryPrompt') return turn.promise;
    // Stopping makes the pending prompt fail. The failure is swallowed because abort has already
    // marked the question as stopped.
    if (channel === 'agent:abortTemporaryChat') turn.reject(new Error('Stopped'));
    return channel === 'agent:loadTemporaryConversation' ? [] : null;
  };
  const api = { invoke, on: () => () => undefined } as unknown as PageApi;
  const notices = new Notices();
  const chat = new SideChat(api, notices, () => ({ id: 't', projectId: 'p' }) as Thread);
  chat.typed.set('Why?');
  const asked = chat.ask();
  await chat.abort();
  await asked;
  expect(notices.list.get()).toEqual([]);
  chat.close();
});

test('half a side question outlives the window', async () => {
  const keeper = new TextKeeper();
  // No invoke is needed, since nothing is asked here.
  const api = { on: () => () => undefined } as unknown as PageApi;
  const openWindow = async () => {
    const keptTexts = keeper.nextPage();
    await keptTexts.loaded;
    // A new workspace object for each window, so the text can come back only through the keeper.
    const chats = sideChatsOf({ api, keptTexts } as unknown as Workspace);
    chats.open('t');
    return chats.all.get().get('t')!.typed;
  };
  const typed = await openWindow();
  typed.set('Which of the');
  expect((await openWindow()).get()).toBe('Which of the');
});
