import { expect, test } from 'vitest';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { localServersOf } from './local-servers.ts';

test('a new server gets a port at which none answers yet', async () => {
  const config = new Store({ llamaCppServers: [{ port: 8080 }] });
  const workspace = {
    settings: { config },
    api: {
      on: () => undefined,
      invoke: async (channel: string, ...[first, port]: unknown[]) =>
        channel === 'config:update' ? first : { ready: port === 8081, models: [], error: '' },
    },
  } as unknown as Workspace;
  const row = {
    runtime: 'llama.cpp',
    name: 'Mine',
    modelPath: '/m.gguf',
    modelReference: '',
    host: '127.0.0.1',
  } as const;
  expect(await localServersOf(workspace).add({ ...row, extraFlags: '' })).toMatchObject({ port: 8082 });
});
