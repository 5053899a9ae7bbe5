/*
 * Drives both directions of page traffic with plain fakes: registered handlers are caught in a map
 * and called by hand, and events go out to pages built from stub methods. The first test shows
 * that a refused sender makes an invoke throw, while a one-way message is dropped in silence. The
 * second separates failures that are just answered with false from those that are also logged.
 * Spies are restored after each test, so calls counted in one do not leak into the next.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { IpcEvent, IpcHandler } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';
import { sendToRenderer, type EventTarget } from './renderer-delivery.ts';
import { TrustedIpcMain } from './trusted-ipc-main.ts';

afterEach(() => vi.restoreAllMocks());

it('asks about the sender before any listener runs', async () => {
  const handlers = new Map<string, IpcHandler>();
  const validator = { assertTrustedSender: vi.fn<() => void>() };
  const ipc = new TrustedIpcMain(
    {
      handle: (channel, handler) => void handlers.set(channel, handler),
      on: (channel, listener) => {
        handlers.set(channel, listener);
        return () => undefined;
      },
      removeHandler: (channel) => void handlers.delete(channel),
    },
    validator,
  );
  const seen: unknown[] = [];
  ipc.handle('archive:set', (_event, ...args) => {
    seen.push(args);
    return [];
  });
  ipc.on('pty:write', (_event, ...args) => void seen.push(args));
  const event = {} as IpcEvent;

  // The explicit undefined and NaN must arrive in their places: arguments are passed on as they
  // are, without dropping or converting them.
  handlers.get('archive:set')?.(event, 'thread', undefined, NaN);
  handlers.get('pty:write')?.(event, 'a', 'b');
  expect(seen).toEqual([
    ['thread', undefined, NaN],
    ['a', 'b'],
  ]);

  // From here on the sender check throws, so the list of seen arguments must stay at the two
  // entries collected above.
  validator.assertTrustedSender.mockImplementation(() => {
    throw new Error('refused');
  });
  expect(() => handlers.get('archive:set')?.(event)).toThrow('refused');
  expect(() => handlers.get('pty:write')?.(event)).not.toThrow();
  expect(seen).toHaveLength(2);
});

it('turns a vanished page into false and logs every other failure without its payload', () => {
  const error = vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  const page = (changes: Partial<EventTarget> = {}): EventTarget => ({
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
    send: vi.fn<EventTarget['send']>(),
    ...changes,
  });
  const open = page();
  expect(sendToRenderer(open, 'archive:changed', 'thread', 'id', true)).toBe(true);
  expect(open.send).toHaveBeenCalledWith('archive:changed', 'thread', 'id', true);

  const failing = (message: string) =>
    page({
      send: () => {
        throw new Error(message);
      },
    });
  // The first four are turned down before send is called. The last two throw from send, with the
  // words "destroyed" and "disposed" that mark a page as gone, so nothing is logged.
  const gone = [
    null,
    page({ isDestroyed: () => true }),
    page({ isCrashed: () => true }),
    page({ isLoadingMainFrame: () => true }),
    failing('The page was destroyed'),
    failing('Render frame was disposed before it could be accessed'),
  ];
  expect(gone.map((target) => sendToRenderer(target, 'app:toast:dismiss', 'secret'))).toEqual(gone.map(() => false));
  expect(error).not.toHaveBeenCalled();

  // This message has none of the words for a vanished page, so it is logged, and the record holds
  // the channel and the error but not the argument.
  expect(sendToRenderer(failing('cannot clone'), 'app:toast:dismiss', 'secret')).toBe(false);
  expect(error.mock.calls).toEqual([
    ['Renderer IPC delivery failed', { channel: 'app:toast:dismiss', error: 'cannot clone' }],
  ]);
});
