/*
 * Runs the provider handlers end to end against a real provider service that stores in a temporary
 * folder. A map stands in for the vault, so a test can compare the keys held after a call. Calls
 * go by channel name, as from a page, and every test builds its own setup through `start`, so
 * nothing carries over. One test asks a local HTTP server for models, and the last one replaces
 * the discovery's answers to follow a refresh.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { apiKeyEnvVarFor } from '../../lib/providers/custom-provider-id.ts';
import { BaseUrlProviderService, type NativeProviderCatalog } from '../providers/base-url/base-url-provider-service.ts';
import { refreshCustomProviderModels } from '../providers/base-url/custom-provider-models.ts';
import { CustomProviderUsageClient } from '../providers/base-url/custom-provider-usage-client.ts';
import { ModelDiscovery } from '../providers/base-url/model-discovery.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { registerBaseUrlProviderIpc } from './base-url-provider-ipc.ts';

/**
 * It names no id, so one is derived from the name: `tdl-garden`, then `tdl-garden-2` for a second.
 * Hosts under `.invalid` never resolve, so no request can reach a real server by mistake.
 */
const GARDEN = { harnessId: 'codex', npm: '@ai-sdk/openai', name: 'Garden', baseURL: 'https://garden.invalid/v1' };

async function start(native?: NativeProviderCatalog) {
  const root = await mkdtemp(join(tmpdir(), 'providers-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const keys = new Map<string, string>();
  const vault = {
    // The reference is made from the key itself, `first` giving `secret_first`, so a record shows
    // which key it points to.
    save: async (key: string) => (keys.set(`secret_${key}`, key), `secret_${key}`),
    resolve: async (ref: string) => keys.get(ref) ?? '',
    remove: async (ref: string) => void keys.delete(ref),
  };
  const services = {
    providers: new BaseUrlProviderService(new StorageEngine({ root }), native),
    vault,
    discovery: new ModelDiscovery(),
  };
  const handlers = new Map<string, unknown>();
  const writeClipboard = vi.fn(async (_text: string) => {});
  registerBaseUrlProviderIpc({
    ...services,
    ipc: { handle: (channel, handler) => void handlers.set(channel, handler) },
    usage: new CustomProviderUsageClient(),
    writeClipboard,
    // Fails on purpose: a change must succeed all the same, and the rejection must not escape,
    // since Vitest fails a run that has an unhandled one.
    onProvidersChanged: () => Promise.reject(new Error('Nobody waits for this')),
  });
  const ask = async (name: string, ...args: unknown[]) =>
    (handlers.get(`baseUrlProviders:${name}`) as (...all: unknown[]) => unknown)({}, ...args);
  return { ...services, ask, keys, writeClipboard, file: join(root, 'providers.json') };
}

test('the vault holds exactly the keys of saved providers, and only Copy hands one out', async () => {
  const { ask, keys, vault, writeClipboard, file } = await start();
  const held = () => [...keys.values()];
  await ask('create', { ...GARDEN, apiKey: 'first' });
  // The id is taken, but that shows only after `second` went into the vault. The handler has to
  // take it out again, and `first` must survive.
  await expect(ask('create', { ...GARDEN, id: 'tdl-garden', apiKey: 'second' })).rejects.toThrow(
    'Base URL provider already exists: codex:tdl-garden',
  );
  expect(held()).toEqual(['first']);
  await ask('update', 'codex', 'tdl-garden', { apiKey: 'third' });
  expect(held()).toEqual(['third']);
  await ask('copyProviderToClipboard', { ...GARDEN, id: 'tdl-garden', models: [{ name: 'm' }] });
  expect(JSON.parse(writeClipboard.mock.lastCall?.[0] ?? '')).toMatchObject({
    apiKey: 'third',
    models: [{ vision: true }],
  });
  // The quotes matter: the record may hold the reference `secret_third`, which contains the word
  // but not the quoted value.
  expect(await readFile(file, 'utf8')).not.toContain('"third"');
  expect(await ask('update', 'codex', 'tdl-garden', { apiKey: 'fourth', removeApiKey: true })).not.toHaveProperty(
    'apiKeyEnvVar',
  );
  expect(held()).toEqual([]);
  await ask('update', 'codex', 'tdl-garden', { apiKey: 'fifth' });
  expect([await ask('delete', 'codex', 'tdl-garden'), await ask('delete', 'codex', 'tdl-garden')]).toEqual([
    true,
    false,
  ]);
  expect(held()).toEqual([]);
  // The provider is gone, whatever becomes of its key.
  await ask('create', { ...GARDEN, apiKey: 'sixth' });
  // The spy changes the very object that the handlers hold, so their next removal fails once. The
  // delete still has to answer true.
  vi.spyOn(vault, 'remove').mockRejectedValueOnce(new Error('The disk is full'));
  expect([await ask('delete', 'codex', 'tdl-garden'), await ask('list')]).toEqual([true, []]);
});

test('providers added at once get ids and variables of their own, and a patch changes only what it names', async () => {
  const { ask, providers } = await start();
  const full = {
    ...GARDEN,
    usagePath: '/status',
    usageFormat: 'zai',
    headers: { ' A ': ' b ' },
    models: [{ name: 'm', reasoning: true }],
  };
  // Both would get the id `tdl-garden`. Started together, they show that the second create takes
  // the first one's id into account.
  await Promise.all([ask('create', full), ask('create', { ...GARDEN, enabled: false })]);
  expect(await providers.getProvider('codex', 'tdl-garden-2')).toMatchObject({ enabled: false });
  await ask('update', 'codex', 'tdl-garden', { usageFormat: '' });
  const [enabled, ...others] = await providers.listEnabled('codex');
  expect(enabled).toMatchObject({
    usagePath: '/status',
    headers: { A: ' b ' },
    models: [{ id: 'm', defaultThinkingLevel: 'medium' }],
  });
  expect([enabled?.usageFormat, others]).toEqual([undefined, []]);
  // The first five differ only in case or punctuation, which a plain replacement by underscores
  // would merge. The last spells 002e, the code of the dot, and must still stay apart from `a.b`.
  const ids = ['a-b', 'a_b', 'a.b', 'a--b', 'A-b', 'a-002eb'];
  expect(new Set(ids.map(apiKeyEnvVarFor)).size).toBe(ids.length);
});

test.each<[object, string]>([
  [{ apiKeyRef: 'secret_other' }, 'has an unknown field'],
  [{ models: [{ name: 'm' }, { name: 'm' }] }, 'Duplicate model ID: m'],
  [{ models: [{ name: '--help' }] }, 'Model ID "--help" contains unsupported characters'],
  [{ headers: { A: 'b\nHost: c' } }, 'Header "A" is invalid'],
  [{ usagePath: 'status' }, 'Usage route must be an absolute http(s) URL or a path starting with /'],
])('%j is refused', async (fields, sentence) => {
  const { ask } = await start();
  await expect(ask('create', { ...GARDEN, ...fields })).rejects.toThrow(sentence);
  expect(await ask('list')).toEqual([]);
});

test('a store with one bad record is neither read nor written', async () => {
  const { ask, file } = await start();
  const record = await ask('create', GARDEN);
  const damaged = JSON.stringify({ providers: [record, record] });
  await writeFile(file, damaged);
  await expect(ask('list')).rejects.toThrow('stored twice');
  // A create that wrote anyway would replace the damaged file, and with it what could still be
  // mended by hand.
  await expect(ask('create', GARDEN)).rejects.toThrow('stored twice');
  expect(await readFile(file, 'utf8')).toBe(damaged);
});

test('models are asked for with the key that an agent keeps, or it is said that the agent alone can read it', async () => {
  const kept = { ...GARDEN, id: 'lab', apiKeyConfigured: true, models: [], enabled: true, createdAt: 0, updatedAt: 0 };
  // Both agents list a provider `lab` with a configured key, but only `pi` lets it be read. The
  // double cast lets the stub leave out the rest of the catalog.
  const { ask } = await start({
    listProviders: async () => ['pi', 'opencode'].map((harnessId) => ({ ...kept, harnessId })),
    readApiKey: async (harnessId: string) => (harnessId === 'pi' ? 'kept' : undefined),
  } as Partial<NativeProviderCatalog> as NativeProviderCatalog);
  const server = createServer(({ headers }, response) => {
    if (headers.authorization !== 'Bearer kept') response.statusCode = 401;
    // The list is sent with a 401 too, so the status alone decides.
    response.end('[{"id":"m"}]');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  expect(await ask('fetchModels', { baseURL, harnessId: 'pi', id: 'lab' })).toMatchObject([{ id: 'm' }]);
  // No key can be read here, so the server answers 401, and the message has to name the agent that
  // holds the key.
  await expect(ask('fetchModels', { baseURL, harnessId: 'opencode', id: 'lab' })).rejects.toThrow(
    'The provider wants its key, which only OpenCode can read. Add a model by its id.',
  );
});

test('a refresh adds new models, keeps typed ones and what the user set, and leaves removed ones off', async () => {
  const services = await start();
  const kept = [{ id: 'a', name: 'Mine', vision: false }, { name: 'typed' }];
  await services.ask('create', { ...GARDEN, models: [...kept, { name: 'removed' }] });
  // Leaving `removed` out of the update is how a user deletes it. The refresh has to remember
  // that, although the endpoint still offers it.
  await services.ask('update', 'codex', 'tdl-garden', { models: kept });
  vi.spyOn(services.discovery, 'discoverBaseUrlModels').mockResolvedValue(
    ['a', 'b', 'removed', 'no id'].map((id) => ({ id, name: id })),
  );
  expect([await refreshCustomProviderModels(services), await refreshCustomProviderModels(services)]).toEqual([1, 0]);
  // `toMatchObject` also compares the length of arrays, so this proves that `removed` and `no id`
  // were not added.
  expect(await services.ask('list')).toMatchObject([
    { models: [{ name: 'Mine', vision: false }, { id: 'typed' }, { id: 'b' }] },
  ]);
  vi.spyOn(services.discovery, 'discoverBaseUrlModels').mockRejectedValue(new Error('refused'));
  await expect(refreshCustomProviderModels(services)).rejects.toThrow('No list of models came from Garden.');
});
