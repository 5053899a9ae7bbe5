/*
 * Drives a FeatureHost through a real IpcRegistry, with calls that arrive before their channels
 * have a handler. The first test adds handlers by hand and closes the host last; the second closes
 * it at once and lets first use load the feature.
 */
import { expect, test, vi } from 'vitest';
import type { IpcEvent } from '../../shell/index.ts';
import { IpcRegistry } from '../../shell/ipc-registry.ts';
import { FeatureHost } from './feature-host.ts';

const event = {} as IpcEvent;

test('what a page says early waits for its feature and keeps its order; what nobody serves fails in the end', async () => {
  const ipc = new IpcRegistry();
  let hasFailed = false;
  const features = new FeatureHost(ipc, () => hasFailed);
  const heard: unknown[] = [];
  const created = ipc.invoke('pty:create', event, ['create']);
  ipc.deliver('pty:write', event, ['early']);
  const unserved = ipc.invoke('nobody:serves', event, []);
  // One turn of the event loop lets the calls reach the host, which holds them until it is closed
  // or a handler appears.
  await new Promise(setImmediate);

  // `push` answers the new length, so `created` settles with 1: its word was the first to be
  // heard.
  ipc.handle('pty:create', (_event, word) => heard.push(word));
  ipc.on('pty:write', (_event, word) => heard.push(word));
  await new Promise(setImmediate);
  ipc.deliver('pty:write', event, ['late']);
  expect([await created, heard]).toEqual([1, ['create', 'early', 'late']]);

  // With no owner and no failure the host's callback just returns, and the registry itself rejects
  // the call.
  features.close();
  await expect(unserved).rejects.toThrow('has no handler');
  hasFailed = true;
  await expect(ipc.invoke('nobody:serves', event, [])).rejects.toThrow('a restart helps');
});

test('a large feature is loaded once, by its first channel or unit, and its failure reaches the page', async () => {
  const ipc = new IpcRegistry();
  const features = new FeatureHost(ipc);
  const load = vi.fn(async () => {
    await new Promise(setImmediate);
    ipc.handle('speech:voices', () => ['alto']);
    return {
      reader: {
        voice: 'alto',
        async read(text: string) {
          return `${this.voice}: ${text}`;
        },
      },
    };
  });
  const speech = features.atFirstUse('speech', ['speech:'], load);
  const reader = speech.standIn((it) => it.reader, ['read']);
  features.atFirstUse('video', ['video:'], () => Promise.reject(new Error('no encoder')));
  // Loading waits for this, since the callback awaits `installed` before it looks for owners.
  features.close();

  await expect(ipc.invoke('video:render', event, [])).rejects.toThrow('a restart helps: no encoder');
  expect([load.mock.calls.length, speech.loaded]).toEqual([0, undefined]);
  // Both uses begin before `load` settles and must share it.
  expect(await Promise.all([ipc.invoke('speech:voices', event, []), reader.read('Hello')])).toEqual([
    ['alto'],
    'alto: Hello',
  ]);
  expect(load).toHaveBeenCalledOnce();
  expect(speech.loaded?.reader.voice).toBe('alto');
});
