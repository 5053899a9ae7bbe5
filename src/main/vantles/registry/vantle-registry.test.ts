import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { VantleSettingsInput } from '../../../lib/types/vantle.ts';
import { SecretsService } from '../../secrets/secrets-service.ts';
import { TestSafeStorage } from '../../secrets/test-safe-storage.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { VantleRegistry } from './vantle-registry.ts';

let storage: StorageEngine;
let vault: SecretsService;
let registry: VantleRegistry;

beforeEach(() => {
  storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'registry-')) });
  vault = new SecretsService(storage, { safeStorage: new TestSafeStorage() });
  registry = new VantleRegistry(storage, vault);
});

const file = () => join(storage.root, 'vantles/registry.json');
const stored = () => JSON.parse(readFileSync(file(), 'utf8'));
const secrets = () => Object.keys(JSON.parse(readFileSync(join(storage.root, 'secrets/vault.json'), 'utf8')));
const picture = () => ({ data: Buffer.from('RIFF0000WEBPVP8 ') });
const names = async () => (await registry.state()).vantles.map(({ name }) => name);

function settings(name: string, change: Partial<VantleSettingsInput> = {}): VantleSettingsInput {
  const connection = { host: 'far.example', port: 22, authentication: 'agent' } as const;
  return { name, icon: 'server', color: '#336699', connection, ...change };
}

test('This computer is always there, and nothing is written for it', async () => {
  expect(await registry.state()).toMatchObject({ vantles: [{ id: 'local', name: 'Local' }], defaultVantleId: 'local' });
  expect(existsSync(file())).toBe(false);
  for (const refused of [
    registry.save(settings('x', { id: 'local' })),
    registry.remove('local'),
    registry.require('local'),
  ])
    await expect(refused).rejects.toThrow(/cannot be edited|cannot be removed|no longer exists/);
});

test('Secrets go to the vault, and leave it when they are replaced, removed or refused', async () => {
  const connection = { host: 'far.example', port: 22, authentication: 'password' } as const;
  await expect(registry.save(settings('Far', { connection }))).rejects.toThrow('Enter the SSH account password.');
  const far = await registry.save(
    settings('Far', { connection, password: 'one', privateKey: 'key', image: picture() }),
  );
  expect(far).toMatchObject({ hasPassword: true, hasPrivateKey: true, hasPassphrase: false });
  expect(far.imageDataUrl).toMatch(/^data:image\/webp/);
  expect(JSON.stringify(far)).not.toContain('secret_');
  expect(readFileSync(file(), 'utf8')).not.toMatch(/"one"|"key"/);

  const { id } = far;
  const before = stored();
  const write = vi.spyOn(storage, 'write').mockImplementation(async (path, value) => {
    if (path === 'vantles/registry.json') throw new Error('The disk is full.');
    return StorageEngine.prototype.write.call(storage, path, value);
  });
  await expect(registry.save(settings('Far', { id, connection, password: 'two', image: picture() }))).rejects.toThrow(
    'The disk is full.',
  );
  write.mockRestore();
  expect([stored(), secrets().length, readdirSync(join(storage.root, 'vantles', id)).length]).toEqual([before, 2, 1]);

  await registry.save(settings('Far', { id, connection, password: 'two', privateKey: '', image: picture() }));
  const { passwordRef = '' } = await registry.require(id);
  expect([secrets(), await vault.resolve(passwordRef)]).toEqual([[passwordRef], 'two']);
  expect(readdirSync(join(storage.root, 'vantles', id))).toHaveLength(1);

  await registry.setDefault(id);
  expect((await registry.remove(id)).defaultVantleId).toBe('local');
  expect([secrets(), readdirSync(join(storage.root, 'vantles', id))]).toEqual([[], []]);
  await registry.remove(id);
});

test('A name is given once, whatever its letter case', async () => {
  const { id } = await registry.save(settings('Far'));
  await expect(registry.save(settings('FAR'))).rejects.toThrow('A Vantle with this name already exists.');
  expect(await registry.save(settings('FAR', { id }))).toMatchObject({ id, name: 'FAR' });
  await expect(registry.save(settings('New', { id: 'gone' }))).rejects.toThrow('This Vantle no longer exists.');
  await Promise.all(
    Array.from({ length: 99 }, (_, index) => new VantleRegistry(storage, vault).save(settings(`V${index}`))),
  );
  await expect(registry.save(settings('One more'))).rejects.toThrow('You can save up to 100 Vantles.');
});

test('The newest check of a connection stays until its settings change', async () => {
  const { id } = await registry.save(settings('Far'));
  const sshProtection = { state: 'classical' } as const;
  await registry.recordConnectionHealth(id, { state: 'connected', checkedAt: 20, latencyMs: 5, sshProtection });
  await registry.recordConnectionHealth(id, { state: 'disconnected', checkedAt: 10 });
  await registry.recordConnectionHealth(id, { state: 'disconnected', checkedAt: 30, error: 'Gone.' });
  await registry.recordConnectionHealth('unknown', { state: 'connected', checkedAt: 40 });
  const status = { state: 'disconnected', checkedAt: 30, error: 'Gone.', sshProtection };
  expect((await registry.save(settings('Renamed', { id }))).connectionStatus).toEqual(status);
  const connection = { host: 'far.example', port: 23, authentication: 'agent' } as const;
  expect((await registry.save(settings('Renamed', { id, connection }))).connectionStatus).toBeUndefined();
});

test('The order is the user’s, and older files get one', async () => {
  const entry = (id: string, createdAt: number) => ({ ...settings(id), id, kind: 'ssh', createdAt, updatedAt: 0 });
  mkdirSync(join(storage.root, 'vantles'), { recursive: true });
  writeFileSync(file(), JSON.stringify({ version: 1, vantles: [entry('b', 2), entry('c', 3), entry('a', 1)] }));
  expect(await names()).toEqual(['Local', 'a', 'b', 'c']);
  expect(stored().vantles.map(({ order }: { order: number }) => order)).toEqual([1, 2, 0]);
  await registry.reorder(['c', 'unknown', 'b', 'a']);
  await registry.save(settings('d'));
  expect(await names()).toEqual(['Local', 'c', 'b', 'a', 'd']);

  writeFileSync(file(), '{"version":2,"vantles":[]}');
  await expect(registry.state()).rejects.toThrow('Unsupported Vantle registry format.');
  await expect(registry.save(settings('e'))).rejects.toThrow('Unsupported Vantle registry format.');
  expect(stored().version).toBe(2);
});
