/*
 * Drives `Screenshots` with a fake workspace through three conversations: one locked, one where
 * keeping the file fails, and one where it succeeds. The null config keeps the constructor from
 * registering a shortcut, so `invoke` is called only to keep the picture.
 */
import { expect, test } from 'vitest';
import { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { Screenshots } from './screenshots.ts';

test('a picture waits for a conversation that takes messages, and for one that can keep it', async () => {
  let capture = (_capture: { path: string }): void => {};
  let isFull = true;
  const api = {
    on: (_channel: string, listener: typeof capture) => void (capture = listener),
    invoke: async () => {
      if (isFull) throw new Error('The disk is full');
      return '/kept.png';
    },
  };
  const kept = new Map<unknown, unknown>();
  const drafts = { attach: (thread: object, files: unknown) => void kept.set(thread, files) };
  const [led, full, free] = [true, false, false].map((userInputLocked) => ({ title: 'One', userInputLocked }));
  const open = new Store(led);
  new Screenshots({
    api,
    drafts,
    open,
    notices: new Notices(),
    settings: { config: new Store(null) },
    navigation: { place: new Store({}) },
    currentThread: () => open.get(),
  } as unknown as Workspace);
  capture({ path: '/shot.png' });
  open.set(full);
  // Lets the failed attempt settle, so that the picture is back in the queue before the next
  // conversation opens.
  await new Promise((resolve) => setTimeout(resolve));
  expect(kept.size).toBe(0);
  isFull = false;
  open.set(free);
  await expect.poll(() => kept.get(free)).toMatchObject([{ path: '/kept.png' }]);
  // One entry in all shows that neither the locked conversation nor the failing one was given the
  // picture.
  expect(kept.size).toBe(1);
});
