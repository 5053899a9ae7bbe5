/*
 * Tests the list of local servers against a workspace that is only a settings store and a table of
 * canned answers, one for each channel.
 */
import { expect, test } from 'vitest';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { localServersOf } from './local-servers.ts';

const ROW = {
  runtime: 'llama.cpp',
  name: 'Mine',
  modelPath: '/m.gguf',
  modelReference: '',
  host: '127.0.0.1',
  extraFlags: '',
} as const;

/**
 * `config:update` echoes the patch, so a saved list becomes the new settings and can be read back
 * through `rows`.
 */
function serversWith(rows: readonly object[], answers: Record<string, (...args: never[]) => unknown>) {
  const config = new Store({ llamaCppServers: rows });
  const invoke = async (channel: string, ...args: unknown[]) =>
    channel === 'config:update' ? args[0] : answers[channel]?.(...(args as never[]));
  const workspace = { settings: { config }, api: { on: () => undefined, invoke } } as unknown as Workspace;
  return localServersOf(workspace);
}

test('a new server gets a port at which none answers yet', async () => {
  // 8080 is in the list already and 8081 is reported as taken, which leaves 8082.
  const servers = serversWith([{ port: 8080 }], {
    'localAi:probe': (_host, port) => ({ ready: false, isTaken: port === 8081, models: [], error: '' }),
  });
  expect(await servers.add(ROW)).toMatchObject({ port: 8082 });
});

test('a model that is chosen while the former one is moved stays chosen', async () => {
  const moved = Promise.withResolvers<string>();
  const servers = serversWith([{ ...ROW, id: 'a', port: 8080 }], {
    'localAi:probe': () => ({ ready: true, models: [], error: '' }),
    'localAi:adoptCachedModelPath': () => moved.promise,
  });
  // The ready answer starts the move of the model, which nobody awaits and which now hangs on
  // `moved`.
  await servers.look();
  await servers.change('a', { modelPath: '/other.gguf' });
  moved.resolve('/own/m.gguf');
  // Lets the pending promise steps run out before the row is checked.
  await new Promise((resolve) => setTimeout(resolve));
  expect(servers.rows).toMatchObject([{ modelPath: '/other.gguf' }]);
});
