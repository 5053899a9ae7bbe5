/*
 * Checks Providers against a fake page API: a change builds on the newest stored list, and models
 * for embedding or speech sort behind those for talking.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { BaseUrlProvider, BaseUrlProviderModel } from '../../lib/types/providers/base-url-provider.ts';
import type { Notices } from '../state/notices.ts';
import { Providers } from './providers.ts';

test('a change to one model keeps those that were found since the list was read', async () => {
  const model = (id: string) => ({ id, name: id }) as BaseUrlProviderModel;
  const provider = { harnessId: 'codex', id: 'tdl-lab', models: [model('a')] } as unknown as BaseUrlProvider;
  let stored = provider;
  const api = {
    // Skips the channel's first two arguments, harness and provider id, and merges the patch into
    // the stored provider. Other channels only answer the list.
    invoke: async (channel: string, ...[, , patch]: unknown[]) => {
      if (channel === 'baseUrlProviders:update') stored = Object.assign({ ...stored }, patch);
      return [stored];
    },
  } as unknown as PageApi;
  const providers = new Providers(api, {} as Notices);
  await providers.load();
  // Model b now exists in the store alone. The provider handed to `change` below still has only a,
  // so a patch built from it would drop b.
  stored = { ...stored, models: [model('a'), model('b')] };
  await providers.change(provider, ({ models }) => ({
    models: models.map((each) => (each.id === 'a' ? { ...each, vision: false } : each)),
  }));
  expect(stored.models).toEqual([{ ...model('a'), vision: false }, model('b')]);
});

test('of the models that a provider lists, one that agents can talk to comes first', async () => {
  const listed = ['BAAI/bge-en', 'text-embedding-3', 'large', 'tts-1', 'mini'].map((id) => ({ id, name: id }));
  const api = { invoke: async () => listed } as unknown as PageApi;
  const { models } = await new Providers(api, {} as Notices).findModels({ baseURL: 'https://api.example/v1' });
  // Inside both groups the listed order stays: large before mini, then the other three as they
  // came.
  expect(models.map(({ id }) => id)).toEqual(['large', 'mini', 'BAAI/bge-en', 'text-embedding-3', 'tts-1']);
});
