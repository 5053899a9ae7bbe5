/*
 * Runs the account registry over a real storage engine in a temporary folder that is made for each
 * test and deleted after it. The tests go through the public methods and then look at the resolved
 * account, the stored list or the files on disk. Several build a second registry over the same
 * folder, which shares the files but not the sign-ins the first one holds in memory.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { HarnessAuthEntry } from '../../lib/types/harness.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { HarnessAccountRegistry } from './harness-account-registry.ts';

let root: string;
let registry: HarnessAccountRegistry;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'accounts-'));
  // Ids that begin with "acp-" count here as agents the user added, whose accounts the registry
  // forgets.
  registry = new HarnessAccountRegistry(new StorageEngine({ root }), { isAcpAgentId: (id) => id.startsWith('acp-') });
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * The label falls back to the provider id, and the entry counts as in use unless a test overrides
 * active.
 */
const entry = (id: string, providerId: string, label = providerId): HarnessAuthEntry => ({
  id,
  providerId,
  label,
  active: true,
});

test('a turn is never left without an account, and never gets one of another provider', async () => {
  // With no rows stored, the answer is built from the harness id alone.
  expect(await registry.resolve('codex')).toMatchObject({
    id: 'codex.default',
    label: 'Default',
    containerKind: 'legacy-default',
  });
  const first = await registry.create('pi', 'anthropic', 'Anthropic');
  // An unknown id gives way to the only account there is. With the second account the choice is no
  // longer clear, so the same call throws.
  expect((await registry.resolve('pi', 'gone')).id).toBe(first.id);
  const second = await registry.create('pi', 'openai', 'OpenAI');
  await expect(registry.resolve('pi', 'gone')).rejects.toThrow('The selected account no longer exists.');
  // An id of a custom provider names no account, so the registry chooses as if none had been given
  // instead of throwing.
  expect((await registry.resolve('pi', 'tdl-local')).id).toBe(first.id);
  // The id of the harness's own home resolves even though no row is stored for it.
  expect((await registry.resolve('pi', 'pi.default')).containerKind).toBe('legacy-default');
  await registry.setDefault(second.id);
  expect((await registry.resolve('pi')).id).toBe(second.id);
  // The second account is named and is the default, but it belongs to openai. Rows are narrowed to
  // the provider first, so neither counts.
  expect((await registry.resolveForProvider('pi', 'anthropic', second.id)).id).toBe(first.id);
  // No row is of google, so the harness home is returned with that provider filled in.
  expect(await registry.resolveForProvider('pi', 'google', second.id)).toMatchObject({
    id: 'pi.default',
    providerId: 'google',
  });
});

test('a hidden account works only where it is named', async () => {
  const hidden = await registry.create('codex', 'openai', 'OpenAI');
  const other = await registry.create('codex', 'openai', 'OpenAI');
  await registry.setHidden(hidden.id, true);
  const workUnder = async (accountId?: string) => (await registry.resolveForProvider('codex', 'openai', accountId)).id;
  // In order: no id, an unknown id, and the hidden account's own id. Only the last may reach the
  // hidden account.
  expect([await workUnder(), await workUnder('gone'), await workUnder(hidden.id)]).toEqual([
    other.id,
    other.id,
    hidden.id,
  ]);
  await registry.setHidden(other.id, true);
  // Rows exist but none is offered, which must fail and not fall through to the harness home.
  await expect(workUnder()).rejects.toThrow('No account for OpenAI is offered any more.');
  // Without a provider, resolve still hands over a hidden row, and the choice that follows refuses
  // it.
  await expect(registry.resolveForProvider('codex')).rejects.toThrow('No account for OpenAI is offered any more.');
  // No listed row has this provider, so there is nothing hidden to refuse and the home is used.
  expect((await registry.resolveForProvider('codex', 'tdl-lab')).containerKind).toBe('legacy-default');
});

test('accounts have labels of their own per harness, and their credentials live and die with them', async () => {
  const account = await registry.create('codex', '', 'codex');
  expect(account.label).toBe('codex-1');
  expect(registry.environment(account)).toEqual({ CODEX_HOME: join(root, 'harness-accounts', account.id) });
  expect(Object.keys(registry.environment({ ...account, harnessId: 'opencode' }))).toHaveLength(5);
  // "codex-1" was generated from the harness id, so learning the provider replaces it. A label the
  // user chose would have stayed.
  expect((await registry.adoptManagedCredential(account.id, 'openai', 'OpenAI')).label).toBe('OpenAI-1');
  await registry.create('codex', 'openai', 'OpenAI', 'work');
  // Labels are compared without regard to case, so "WORK" collides with "work".
  await expect(registry.rename(account.id, 'WORK')).rejects.toThrow(
    'An account named "WORK" already exists for this harness.',
  );
  expect((await registry.setHidden(account.id, true)).hidden).toBe(true);
  expect(await registry.remove(account.id)).toBe(true);
  expect(await pathIsAccessible(join(root, 'harness-accounts', account.id))).toBe(false);
  expect(await registry.remove(account.id)).toBe(false);
  // This account is stored at first; the next list drops it because of its harness id, which
  // leaves "work" alone.
  await registry.create('acp-mine', 'acp-mine');
  expect((await registry.list()).map(({ label }) => label)).toEqual(['work']);
});

test('a sign-in becomes an account over the folder the harness wrote into', async () => {
  const pendingId = await registry.beginPending('claude-code');
  // The id exists but belongs to claude-code, and that is answered like an unknown id.
  expect(() => registry.pendingAccount('codex', pendingId)).toThrow('The pending account no longer exists.');
  await writeFile(join(registry.containerPath(pendingId), 'credential'), 'kept');
  // The refusal comes before anything is created or forgotten, so the same pending id can still be
  // finished below.
  await expect(registry.finalizePending(pendingId, 'TDL-local', 'Local')).rejects.toThrow('Custom base URL providers');
  // A label of spaces is trimmed to nothing and one is generated. The account takes over the
  // pending id, and with it the folder that holds the credential.
  expect(await registry.finalizePending(pendingId, 'anthropic', 'Anthropic', ' ')).toMatchObject({
    id: pendingId,
    label: 'Anthropic-1',
  });
  expect(await pathIsAccessible(join(registry.containerPath(pendingId), 'credential'))).toBe(true);
});

test('a sign-in that was cut short leaves no credential behind', async () => {
  const abandoned = await registry.beginPending('codex');
  await writeFile(join(registry.containerPath(abandoned), 'auth.json'), 'secret');
  const finished = await registry.beginPending('codex');
  await registry.finalizePending(finished, 'openai', 'OpenAI');
  // Its map of pending sign-ins starts empty, as after a restart, so only the marker files tell of
  // the earlier ones.
  const restarted = new HarnessAccountRegistry(new StorageEngine({ root }));
  const underWay = await restarted.beginPending('codex');
  // The markers carry this process's pid, which the callback reports as another running instance,
  // so the abandoned sign-in is spared.
  await restarted.removeAbandonedPending((pid) => pid === process.pid);
  expect(await pathIsAccessible(registry.containerPath(abandoned))).toBe(true);
  // Now no pid counts as running. The abandoned folder goes, the sign-in under way stays because
  // this registry holds it in memory, and the finished one has no marker left.
  await restarted.removeAbandonedPending(() => false);
  expect((await readdir(join(root, 'harness-accounts'))).toSorted()).toEqual(
    [finished, underWay, `${underWay}.pending.json`].toSorted(),
  );
});

test('the rows of a harness home follow its credentials and keep what the user set', async () => {
  // A home with one credential gets the plain id without a suffix.
  const [only] = await registry.reconcileLegacy('opencode', [entry('a', 'openai', 'OpenAI')]);
  expect(only).toMatchObject({ id: 'opencode.default', label: 'OpenAI-1' });
  await registry.rename('opencode.default', 'Mine');
  // The entry "b" comes first and has the same provider, but must not take the row of "a", whose
  // credential is still there. The custom provider's entry gets no row.
  const two = await registry.reconcileLegacy('opencode', [
    entry('b', 'openai'),
    entry('a', 'openai'),
    entry('tdl-x', 'tdl-x'),
  ]);
  const mine = two.find(({ label }) => label === 'Mine');
  expect(two).toHaveLength(2);
  expect(mine).toMatchObject({ sourceId: 'a', createdAt: only?.createdAt });
  // The plain id stands for a home with a single credential, so with two both rows get a suffix.
  expect(two.every(({ id }) => id.startsWith('opencode.default-'))).toBe(true);
  // Alone again, the row keeps its suffixed id and does not return to the plain one.
  const [left] = await registry.reconcileLegacy('opencode', [entry('a', 'openai')]);
  expect(left).toMatchObject({ id: mine?.id, label: 'Mine' });
});

test("what works under an agent's own home still does once that holds more", async () => {
  const anthropic = entry('anthropic', 'anthropic');
  const [home] = await registry.reconcileLegacy('pi', [anthropic]);
  await registry.setDefault((await registry.create('pi', 'anthropic', 'Anthropic', 'Work')).id);
  await registry.reconcileLegacy('pi', [anthropic, entry('openai', 'openai')]);
  // After the second reconciliation no row carries the id in home any more. Asking by it must
  // still reach the home's anthropic credential, not the default "Work".
  expect(await registry.resolveForProvider('pi', 'anthropic', home?.id)).toMatchObject({ sourceId: 'anthropic' });
});

test('the account chosen for new threads stays, whatever the harness home uses', async () => {
  const home = [entry('a', 'openai')];
  await registry.reconcileLegacy('opencode', home);
  const work = await registry.create('opencode', 'openai');
  await registry.setDefault(work.id);
  // Reconciling again must leave the default mark on the managed account.
  await registry.reconcileLegacy('opencode', home);
  expect((await registry.resolveForProvider('opencode', 'openai')).id).toBe(work.id);

  // Of several in the home only the one in use there can work, so a switch there is a choice, too.
  const [a, b] = [entry('a', 'openai'), entry('b', 'openai')];
  const takenOf = async (...entries: HarnessAuthEntry[]) => {
    await registry.reconcileLegacy('opencode', entries);
    return (await registry.resolveForProvider('opencode', 'openai')).sourceId;
  };
  await registry.remove(work.id);
  // An entry without active still counts as signed in; only false excludes it. Both get rows, and
  // "a" is the one in use.
  expect(await takenOf(a, { ...b, active: undefined })).toBe('a');
  const home2 = (await registry.list('opencode')).find(({ sourceId }) => sourceId === 'a');
  await registry.setDefault(home2?.id ?? '');
  // The default mark on "a" is dropped, since it is neither alone for its provider nor in use, so
  // "b" is taken.
  expect(await takenOf({ ...a, active: undefined }, b)).toBe('b');
});

test('a list that cannot be understood is kept aside, and changes of two registries do not undo each other', async () => {
  // Version 2 is refused by the parser, so the registry starts from an empty list and the file is
  // set aside under another name.
  await writeFile(join(root, 'harness-accounts.json'), JSON.stringify({ schemaVersion: 2, accounts: [] }));
  const other = new HarnessAccountRegistry(new StorageEngine({ root }));
  expect(await other.list()).toEqual([]);
  // Labels are generated inside the store's update. Three different numbers show that no creation
  // worked from an outdated list.
  await Promise.all([registry.create('pi', 'openai'), other.create('pi', 'openai'), registry.create('pi', 'openai')]);
  expect((await registry.list('pi')).map(({ label }) => label).toSorted()).toEqual([
    'openai-1',
    'openai-2',
    'openai-3',
  ]);
  expect((await readdir(root)).some((name) => name.startsWith('harness-accounts.json.damaged'))).toBe(true);

  const file = join(root, 'harness-accounts.json');
  // The container kind is unknown to the registry, so this row is not listed, yet has to survive
  // the next write.
  const later = { id: 'later', harnessId: 'pi', providerId: 'openai', label: 'Later', containerKind: 'shared' };
  const stored = JSON.parse(await readFile(file, 'utf8')) as { accounts: unknown[] };
  await writeFile(file, JSON.stringify({ ...stored, accounts: [later, ...stored.accounts] }));
  await registry.create('pi', 'openai');
  // Three earlier accounts and the new one; the unknown row is not counted.
  expect(await registry.list('pi')).toHaveLength(4);
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({ accounts: expect.arrayContaining([later]) });
});
