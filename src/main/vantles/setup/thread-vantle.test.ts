/*
 * Checks which waiting threads may change machines, by running selectThreadVantle against stubs
 * and seeing whether the settings get written.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../../lib/types/thread.ts';
import { selectThreadVantle } from './thread-vantle.ts';

/**
 * A thread with these settings already works on a remote Vantle, unlike the default below, which
 * names no vantleId.
 */
const THERE = { harnessId: 'codex', vantleId: 'cellar' };

test.each<[string, Partial<Thread>, boolean]>([
  ['its agent here waits for an answer', { status: 'awaiting_approval' }, false],
  ['its agent on another machine does', { status: 'awaiting_approval', settings: THERE }, true],
  ['it was asked something after its turn', { status: 'awaiting_approval', waitsFor: 'user' }, true],
  ['it waits for a connection', { status: 'working-paused' }, true],
])('whether a thread can go to another machine while %s', async (_case, state, isMoved) => {
  const thread = { id: 'thread', projectId: 'project', settings: { harnessId: 'codex' }, ...state } as Thread;
  const updateSettings = vi.fn(async () => thread);
  // No latest run is reported, so the service is never asked for events and needs only warm.
  const parts = {
    threads: { getThread: async () => thread, clearSessionId: async () => thread, updateSettings },
    registry: { require: async () => {} },
    service: { warm: async () => {} },
    runs: { read: async () => undefined },
    hasStages: () => false,
  } as unknown as Parameters<typeof selectThreadVantle>[0];
  const moved = selectThreadVantle(parts, 'project', 'thread', 'attic');
  await (isMoved ? moved : expect(moved).rejects.toThrow('Stop or finish the active turn'));
  // A refusal must come before anything is written, so the rejected case expects no call at all.
  expect(updateSettings).toHaveBeenCalledTimes(isMoved ? 1 : 0);
});
