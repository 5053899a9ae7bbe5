/*
 * Tests Terminals without a page or a main process: invoke, send and on are fakes, and the
 * listeners kept by channel let a test play the process. The first test follows an unseen handoff
 * through closing, reopening and ending; the second follows a thread between machines.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Terminals } from './terminals.ts';

afterEach(() => vi.unstubAllGlobals());

test('a command out of sight goes on when its dialog is closed, and is never run a second time', async () => {
  // The constructor reads the kept tabs from here; null makes it begin with none.
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });
  const listeners = new Map<string, (value: string | number) => void>();
  const invoke = vi.fn(async (_channel: string) => ({ pid: 1 }));
  const send = vi.fn();
  const on = (channel: string, listener: () => void) => {
    listeners.set(channel, listener);
    return () => listeners.delete(channel);
  };
  const terminals = new Terminals({ invoke, send, on } as unknown as PageApi);
  const { ended, show } = terminals.runUnseen({ title: 'Update', command: 'sh', args: [], environment: {} });
  show();
  const running = terminals.handoff.get()!;
  const dispose = vi.fn();
  // Stands in for the view, so that leaveHandoff has a screen to dispose of.
  terminals.screenOf(running.id, () => ({ dispose }) as never);
  terminals.leaveHandoff();
  expect([terminals.handoff.get(), dispose.mock.calls.length]).toEqual([null, 1]);
  listeners.get(`pty:data:${running.id}`)?.('more');
  // With the dialog closed, runUnseen's own listener confirms the 4 characters of "more";
  // unconfirmed output would hold the command up.
  expect(send.mock.calls).toEqual([['pty:ack', running.id, 4]]);

  // It ends while its terminal is still being loaded.
  show();
  listeners.get(`pty:exit:${running.id}`)?.(0);
  expect(await ended).toBe(0);
  await vi.waitFor(() => expect(terminals.handoff.get()).toBeNull());
  // A view that loads late still calls this. isOver is true by now, so no second pty:createCommand
  // goes out.
  await terminals.startHandoff(running, { cols: 80, rows: 24 });
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual(['pty:createCommand']);
});

test('the terminal in front is one on the machine that the thread works on', () => {
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });
  const terminals = new Terminals({ invoke: vi.fn(), on: vi.fn() } as unknown as PageApi);
  const on = (vantleId: string) => ({ id: 't', settings: { vantleId } }) as Thread;
  const shown: (string | undefined)[] = [];
  for (const vantleId of ['local', 'attic', 'attic', 'local']) {
    terminals.showWhereItWorks(on(vantleId));
    shown.push(terminals.partsOf('t').find(({ isShown }) => isShown)?.name);
  }
  // The first two steps each open a tab, the third finds attic's already in front, and the last
  // goes back to the first tab instead of opening a third.
  expect(shown).toEqual(['Shell 1', 'Shell 2', 'Shell 2', 'Shell 1']);
});
