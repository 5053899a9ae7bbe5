/*
 * Runs the provider service against real files in a temporary folder, with a vault that is a plain
 * map. The tests switch, edit and delete providers through the service, then read the files back
 * to see what the user's own text and settings went through. Storage shares the folder with the
 * two agent files, so parked records can be read by the same helper. Failures are brought about
 * with damaged JSON and with storage reads that reject once.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { parseJsonc } from '../../../../lib/formats/jsonc.ts';
import { StorageEngine } from '../../../storage/storage-engine.ts';
import { BaseUrlProviderService } from '../base-url-provider-service.ts';
import { refreshCustomProviderModels } from '../custom-provider-models.ts';
import { ModelDiscovery } from '../model-discovery.ts';
import { NativeProviderConfigService } from './native-provider-config-service.ts';

function setUp(opencode: string, pi: string) {
  const root = mkdtempSync(join(tmpdir(), 'native-providers-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const files = { opencode: join(root, 'opencode.json'), pi: join(root, 'models.json') };
  writeFileSync(files.opencode, opencode);
  writeFileSync(files.pi, pi);
  const keys = new Map<string, string>();
  const vault = {
    // Keeps the former reference when one is passed, and otherwise uses a fixed one, so one key at
    // a time is enough for these tests.
    save: async (key: string, ref = 'ref') => (keys.set(ref, key), ref),
    resolve: async (ref: string) => keys.get(ref)!,
    remove: async (ref: string) => void keys.delete(ref),
  };
  const storage = new StorageEngine({ root });
  const native = new NativeProviderConfigService(storage, vault, files);
  const text = (name: string) => readFileSync(join(root, name), 'utf8');
  const read = (name: string) => parseJsonc(text(name))?.value;
  return { keys, vault, storage, native, text, read, service: new BaseUrlProviderService(storage, native) };
}

/**
 * The leading comment makes this JSON with comments. The cost is a field to be carried through
 * edits, and the second model has no id, so it can't be listed.
 */
const PI = `// mine
{"providers":{"lab":{"baseUrl":"http://127.0.0.1:9/v1","api":"google-generative-ai","apiKey":"secret",
"models":[{"id":"a","cost":{"input":1}},{"name":"no id"}]}}}`;

test("switching an OpenCode provider keeps the user's comments, key and own settings", async () => {
  const model = { cost: { input: 1 }, variants: { high: { reasoningEffort: 'high' } } };
  const lab = { npm: 'x', options: { baseURL: 'http://h', timeout: 5, apiKey: 'k' }, models: { a: model } };
  // The entry "tuned" has neither a package nor an address, so it must stay in the file and out of
  // the list.
  const config = { disabled_providers: ['other'], provider: { lab, tuned: { options: {} } } };
  // Pi's file is damaged here, which must not keep OpenCode's providers from being listed.
  const { service, text, read } = setUp(`// mine\n${JSON.stringify(config)}`, '{');
  expect(await service.listProviders()).toMatchObject([
    { id: 'lab', apiKeyConfigured: true, models: [{ reasoning: true, thinkingPresets: [{ label: 'High' }] }] },
  ]);
  await service.updateProvider('opencode', 'lab', { enabled: false });
  // Matching against the whole former config proves that the key, the timeout, the cost and the
  // variant survived, not just that the id was added.
  expect(read('opencode.json')).toMatchObject({ ...config, disabled_providers: ['other', 'lab'] });
  await service.updateProvider('opencode', 'lab', { enabled: true, removeApiKey: true });
  expect(await service.listProviders()).toMatchObject([{ enabled: true, apiKeyConfigured: false }]);
  await service.deleteProvider('opencode', 'lab');
  expect(await service.listProviders()).toEqual([]);
  expect(text('opencode.json')).toMatch(/^\/\/ mine/);
});

test('a Pi provider that is switched off leaves the file, with its key in the vault, and comes back whole', async () => {
  const { service, storage, keys, text, read } = setUp('', PI);
  await service.updateProvider('pi', 'lab', { enabled: false });
  expect(read('models.json')).toEqual({ providers: {} });
  expect(text('disabled-providers/pi/lab.json')).not.toContain('secret');
  expect(await service.listProviders()).toMatchObject([{ id: 'lab', enabled: false, apiKeyConfigured: true }]);
  expect(await service.readNativeApiKey('pi', 'lab')).toBe('secret');
  // An error that says nothing about the file's content, unlike a corrupt record, so a single read
  // must pass it on.
  const busy = Object.assign(new Error('Too many open files'), { code: 'EMFILE' });
  const { read: readStored } = storage;
  const reading = vi.spyOn(storage, 'read').mockRejectedValueOnce(busy);
  // The listing logs the failed read and leaves the record out instead of rejecting.
  expect(await service.listProviders()).toEqual([]);
  // The list shows it, and the record can't be read a moment later.
  reading.mockImplementationOnce(readStored.bind(storage)).mockRejectedValueOnce(busy);
  // Had the failed read passed for a missing record, the provider would have been written back
  // without its key. The next call succeeds with the key intact, which shows that nothing was
  // lost.
  await expect(service.updateProvider('pi', 'lab', { enabled: true })).rejects.toThrow('Too many open files');
  await service.updateProvider('pi', 'lab', { enabled: true });
  // Arrays must match in length, so this also shows that the model without an id is not written
  // back.
  expect(read('models.json')).toMatchObject({
    providers: { lab: { apiKey: 'secret', api: 'google-generative-ai', models: [{ id: 'a', cost: { input: 1 } }] } },
  });
  // Switching on puts the key back into the file and clears it from the vault.
  expect(keys.size).toBe(0);

  // Pi would look for a variable.
  await service.updateProvider('pi', 'lab', { apiKey: 'a$b' });
  expect(read('models.json')).toMatchObject({ providers: { lab: { apiKey: 'a$$b' } } });
  expect(await service.readNativeApiKey('pi', 'lab')).toBe('a$b');
});

test('a damaged file is left alone, and a model is marked as seeing once', async () => {
  const { service, native, text } = setUp('{"provider":{', PI);
  const input = { harnessId: 'opencode', npm: 'x', name: 'New', baseURL: 'http://h', models: [{ name: 'a' }] };
  await expect(service.createProvider(input)).rejects.toThrow('no valid JSON');
  expect(text('opencode.json')).toBe('{"provider":{');
  const mark = (model: string) => native.markModelVisionCapable('pi', 'lab', model);
  // The first call adds the image input, the second finds it there, and b is no model of this
  // provider.
  expect([await mark('a'), await mark('a'), await mark('b')]).toEqual([true, false, false]);
  expect(await service.listProviders()).toMatchObject([{ models: [{ id: 'a', vision: true }] }]);
});

test('looking for new models adds them as they are, changes no list that the user wrote and brings back none', async () => {
  const lab = { baseUrl: 'http://127.0.0.1:9/v1', models: [{ id: 'mine' }, { id: 'removed' }] };
  const { service, vault, read } = setUp('', JSON.stringify({ providers: { lab, 'tdl-lab': lab } }));
  // Saving the list without "removed" is the user's removal, which the later search must respect.
  await service.updateProvider('pi', 'tdl-lab', { models: [{ name: 'mine' }] });
  const discovery = new ModelDiscovery();
  // The endpoint offers one model that was removed and one that is new, and doesn't mention
  // "mine", which has to stay all the same.
  vi.spyOn(discovery, 'discoverBaseUrlModels').mockResolvedValue(['removed', 'new'].map((id) => ({ id, name: id })));
  expect(await refreshCustomProviderModels({ providers: service, vault, discovery })).toBe(1);
  // Both providers began with the same models; lab keeps its list exactly, and just tdl-lab gains
  // the new one.
  expect(read('models.json')).toMatchObject({
    providers: { lab, 'tdl-lab': { models: [{ id: 'mine' }, { id: 'new', reasoning: false }] } },
  });
});
