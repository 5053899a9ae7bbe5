/*
 * Runs the secrets service against a real storage engine in a temporary folder, with a keychain in
 * memory whose key the tests replace. Each test opens its services from one fixture, so they share
 * the document and the keychain. The second test leads a single record through several keys, and
 * each of its steps builds on the state that the one before left behind.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { Logger } from '../base/logger.ts';
import {
  SecretsService,
  VaultCiphertextUnreadableError,
  VaultRecordMissingError,
  VaultUnavailableError,
} from './secrets-service.ts';
import { TestSafeStorage } from './test-safe-storage.ts';

async function vault() {
  const root = await mkdtemp(join(tmpdir(), 'vault-'));
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const storage = new StorageEngine({ root, log });
  const safeStorage = new TestSafeStorage();
  const writer = { app: 'App', version: '1', build: 'shipped', platform: 'linux' };
  // Every call makes another service over the same storage, and the changes alter only the writer
  // that its records name.
  const open = (changes: Partial<typeof writer> = {}) =>
    new SecretsService(storage, { safeStorage, log, writer: { ...writer, ...changes } });
  return {
    safeStorage,
    log,
    open,
    // Reads the file itself and not through a service, so that a test sees what is stored, still
    // encrypted.
    records: async () =>
      JSON.parse(await readFile(join(root, 'secrets/vault.json'), 'utf8')) as Record<
        string,
        { value: string; updatedAt: number; createdAt: number }
      >,
    // The tests declare the fixture with "await using", so the folder goes even when an
    // expectation fails.
    [Symbol.asyncDispose]: () => rm(root, { recursive: true }),
  };
}

test('secrets are kept encrypted, each under its ref, whoever saves at the same moment', async () => {
  await using fixture = await vault();
  const [one, other] = [fixture.open(), fixture.open()];
  // Both saves change the same document. If one wrote over the other's record, resolving the two
  // refs below would fail.
  const refs = await Promise.all([
    one.save('hunter2'),
    other.save('hunter3', undefined, { scope: 'agent', label: 'Key' }),
  ]);
  expect(refs).toEqual([expect.stringMatching(/^secret_[\da-f-]{36}$/), expect.stringMatching(/^secret_/)]);
  expect(await Promise.all(refs.map((ref) => other.resolve(ref)))).toEqual(['hunter2', 'hunter3']);
  expect(JSON.stringify(await fixture.records())).not.toContain('hunter');
  const before = (await fixture.records())[refs[1]!]!;
  // No metadata is given here, so the scope and label expected below can only come from the record
  // that was there.
  await one.save('changed', refs[1]);
  expect((await fixture.records())[refs[1]!]).toMatchObject({
    createdAt: before.createdAt,
    scope: 'agent',
    label: 'Key',
    writer: { app: 'App' },
  });
  await one.remove(refs[1]!);
  expect(await other.exists(refs[1]!)).toBe(false);
  await expect(one.resolve(refs[1]!)).rejects.toThrow(VaultRecordMissingError);
  await expect(one.save('')).rejects.toThrow('must not be empty');
});

test('a replaced key is followed, a foreign one said once, and a missing keychain keeps nothing', async () => {
  await using fixture = await vault();
  const { safeStorage } = fixture;
  // Repeated failures are looked for at the global Logger, not at the log that the fixture hands
  // to the service.
  const [said, recovered] = [vi.spyOn(Logger, 'error').mockReturnValue(), vi.spyOn(Logger, 'info').mockReturnValue()];
  const secrets = fixture.open();
  const ref = await secrets.save('hunter2');
  // Key 1 still decrypts but is no longer the current one, so resolving asks for a fresh
  // encryption and the stored value changes to one of key 2.
  safeStorage.oldKeys.add(1);
  safeStorage.key = 2;
  const before = (await fixture.records())[ref]!;
  expect(await secrets.resolve(ref)).toBe('hunter2');
  expect((await fixture.records())[ref]!.value).not.toBe(before.value);

  // Key 2 was not added to the old keys, so the record is now unreadable. The message names App
  // although the service reading is Other, because the writer is taken from the record.
  safeStorage.key = 3;
  await expect(fixture.open({ app: 'Other' }).resolve(ref)).rejects.toThrow(
    'another key than the one it was written with, or what is stored of it is damaged. It was written by App 1 (shipped build) on linux.',
  );
  await expect(secrets.resolve(ref)).rejects.toThrow(VaultCiphertextUnreadableError);
  await expect(secrets.resolve(ref)).rejects.toThrow('Enter it again');
  // Three reads failed, one of them in another service, yet they share one incident, which is
  // named after the ref.
  expect(said).toHaveBeenCalledOnce();
  await secrets.save('again', ref);
  expect(await secrets.resolve(ref)).toBe('again');
  expect(recovered).toHaveBeenCalledTimes(1);
  // What is saved while the old one is read stays.
  safeStorage.oldKeys.add(3);
  safeStorage.key = 4;
  // The first encryption is the one that resolve starts for the new key. Saving "newer" inside it
  // changes the record before the rotation writes, so the rotation finds another value than it
  // read and leaves it alone. The mock holds for one call, so the inner calls encrypt as usual.
  vi.spyOn(safeStorage, 'encrypt').mockImplementationOnce(async (text) => {
    await secrets.save('newer', ref);
    return safeStorage.encrypt(text);
  });
  // This read had decrypted the old value before the save, and so still answers "again".
  expect(await secrets.resolve(ref)).toBe('again');
  expect(await secrets.resolve(ref)).toBe('newer');

  safeStorage.available = false;
  await expect(secrets.save('lost')).rejects.toThrow(VaultUnavailableError);
  // A ref that exists behind a closed keychain must not look like a missing one, so only the
  // unknown ref gives null.
  await expect(secrets.resolveOrNull(ref)).rejects.toThrow(VaultUnavailableError);
  expect(await secrets.resolveOrNull('unknown')).toBeNull();
  expect(secrets.isAvailable()).toBe(false);
  // It was opened since.
  safeStorage.available = true;
  // The call answers from the last look at the keychain and starts another, so the first answer
  // may still be false.
  await vi.waitFor(() => expect(secrets.isAvailable()).toBe(true));
});
