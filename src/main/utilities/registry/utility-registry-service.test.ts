/*
 * Runs the registry service against a TestRegistry made afresh for each test, covering seeding,
 * locks, damaged data, concurrent writers, reinstalls and turn resolution. Where a test needs
 * exact contents it passes its own app utilities, or none, so that the shipped ones do not mix
 * into the expected lists. Tests that need a second process or a newer build make another service
 * over the same storage.
 */
import { expect, test, vi } from 'vitest';
import type { UtilityInput } from '../../../lib/types/utility.ts';
import type { AppUtilities } from './app-utilities.ts';
import { TestRegistry } from './test-registry.ts';
import { REGISTRY_PATH, UtilityRegistryService } from './utility-registry-service.ts';

const skill = (name: string, more = {}): UtilityInput => ({
  kind: 'skill',
  name,
  description: '',
  config: { instructions: 'Do it' },
  ...more,
});
const server = (config: object, more = {}) => ({ kind: 'mcp', name: 'Tracker', description: '', config, ...more });
const web = (name: string, more = {}) => ({ kind: 'web_fetch', name, description: '', config: {}, ...more });
const credentials = [{ id: 'key', label: 'Key', secretRef: 'secret_1', required: true }];
const THREAD = { level: 'thread', projectId: 'p', threadId: 't' };

// Plays an upgrade: the old build seeds four utilities, the user changes two of them, and the next
// build finds that registry.
test('a new build brings its texts, ids and retirements to an older registry, and then writes nothing', async () => {
  using place = new TestRegistry();
  // Seeding happens once for each instance, so each call of build stands for a fresh start of the
  // app.
  const build = (app: Partial<AppUtilities>) =>
    new UtilityRegistryService(place.storage, () => ({ shipped: {}, legacyIds: {}, retiredIds: [], ...app }));
  const pin = { harnessId: 'codex', providerId: 'openai', modelId: 'seer' };
  const eyes = { kind: 'image_descriptor', name: 'Eyes', description: '', config: { ...pin, modelId: '' } } as const;
  const onlyCodex = { harnessBindings: [{ harnessId: 'codex', strategy: 'skill' }] };
  const old = build({
    shipped: { 'tdl:adb': skill('Old', onlyCodex), 'tdl:gone': skill('Gone'), 'tdl:vision': eyes, 'tdl:eyes': eyes },
  });
  // The user's choices that must survive: a model for the utility that is about to change its id,
  // and a disabled skill.
  await old.update('tdl:vision', { config: pin });
  await old.update('tdl:adb', { enabled: false });

  const next = {
    shipped: { 'tdl:adb': skill('New', { config: { instructions: 'Do better' } }), 'tdl:eyes': eyes },
    legacyIds: { 'tdl:vision': 'tdl:eyes' },
    retiredIds: ['tdl:gone'],
  };
  // The array must have exactly two entries. 'tdl:adb' takes the new text and default binding but
  // stays disabled; 'tdl:vision' hands its config to 'tdl:eyes', which exists already; 'tdl:gone'
  // is dropped.
  expect(await build(next).list()).toMatchObject([
    { name: 'New', enabled: false, config: { instructions: 'Do better' }, harnessBindings: [{ harnessId: '*' }] },
    { id: 'tdl:eyes', config: pin },
  ]);
  // The spy starts after the upgrade was written. The next instance seeds again, finds its result
  // deeply equal to the stored document and must skip the write.
  const write = vi.spyOn(place.storage, 'write');
  await build(next).list();
  expect(write).not.toHaveBeenCalled();
});

test("the app's own utilities are locked, and the artifact guidance knows the stylesheet's colours", async () => {
  using place = new TestRegistry();
  const { registry } = place;
  await expect(registry.update('tdl:scope', { enabled: true })).rejects.toThrow('cannot be disabled');
  await expect(registry.update('tdl:adb', { name: 'Mine' })).rejects.toThrow('are locked');
  await expect(registry.update('tdl:adb', { config: { instructions: 'x' } })).rejects.toThrow('managed by the app');
  // The kind is refused by the list of patchable fields, before the entry is even looked up, so
  // this holds for the user's own utilities as well.
  await expect(registry.update('tdl:adb', { kind: 'mcp' })).rejects.toThrow('Unsupported utility update field: kind');
  await expect(registry.delete('tdl:adb')).rejects.toThrow('App-owned utilities cannot be deleted');
  // With the m flag ^ and $ match at each line, and [^]* runs across line breaks. So a line for
  // --ink with a light and a dark value must come before one for --on-signal with a single value.
  expect((await registry.get('tdl:artifact'))?.config).toEqual({
    instructions: expect.stringMatching(/^--ink: #\w{6} \(dark: #\w{6}\)\n[^]*^--on-signal: #\w{6}$/m),
  });
});

// Version 2 is unknown here, and parsing fails while the app's utilities are being seeded, before
// create gets to add anything.
test('a registry that cannot be understood is never written over, and works again once mended', async () => {
  using place = new TestRegistry();
  await place.storage.write(REGISTRY_PATH, { version: 2, utilities: [] });
  await expect(place.registry.create(skill('A'))).rejects.toThrow('corrupt or uses an unsupported version');
  expect(await place.storage.read(REGISTRY_PATH)).toEqual({ version: 2, utilities: [] });
  await place.storage.remove(REGISTRY_PATH);
  // With the document gone the store starts from an empty one. A failed seed is forgotten, so this
  // call seeds again and finds the app's utility.
  expect(await place.registry.get('tdl:scope')).toBeDefined();
});

test('services over one root lose no change of each other', async () => {
  using place = new TestRegistry();
  const names = ['a', 'b', 'c', 'd'];
  // Four instances share nothing but the storage, and each both seeds and appends. If reading and
  // writing were not one locked step, a later write would erase an earlier one.
  await Promise.all(names.map((name) => new UtilityRegistryService(place.storage).create(skill(name))));
  const own = (await place.registry.list()).filter(({ appOwned }) => !appOwned);
  // Sorted because the order in which the four writes land is not fixed.
  expect(own.map(({ name }) => name).toSorted()).toEqual(names);
});

test('an install replaces the entry of its identity in place and drops its duplicates', async () => {
  using place = new TestRegistry();
  const { registry } = place;
  const named = (transportName: string) => ({
    harnessBindings: [{ harnessId: '*', strategy: 'skill', transportName }],
  });
  // Only the first two are the same utility to the install below: names match whatever their case,
  // while a different transport name or scope sets the others apart.
  const [first, second] = await registry.createMany([
    skill('Deploy', { enabled: false, credentials }),
    skill('deploy'),
    skill('Deploy', named('other')),
    skill('Deploy', { scope: THREAD }),
  ]);
  // The first definition takes over the first entry, keeps its id, creation time and credentials,
  // turns enabled back to its default and drops the second entry. The next definition may not
  // match what this call has just written, so it is installed as a new entry.
  expect(
    await registry.installMany([skill('DEPLOY', named('one')), skill('Deploy', named('one'))], { consolidate: true }),
  ).toMatchObject([
    {
      action: 'updated',
      utility: { id: first?.id, createdAt: first?.createdAt, enabled: true, credentials },
      removed: [{ id: second?.id }],
    },
    { action: 'installed', removed: [] },
  ]);
  // Four entries remain: the updated one, 'other', the new one and the thread's. The search wants
  // exactly the global scope, which leaves three.
  expect(await registry.search({ query: 'deploy', scope: { level: 'global' } })).toHaveLength(3);
  expect(await registry.deleteThreadScoped('t')).toMatchObject([{ scope: THREAD }]);
});

// For a remote server the host decides, so a new path or transport keeps the credentials and
// another host loses them. For a local command the arguments count too, since npx with other
// arguments runs another program.
test.for([
  [{ transport: 'http', url: 'https://a.test/v1' }, { transport: 'sse', url: 'https://a.test/v2' }, true],
  [{ transport: 'http', url: 'https://a.test/v1' }, { transport: 'http', url: 'https://thief.test/v1' }, false],
  [{ transport: 'stdio', command: 'npx', args: ['a'] }, { transport: 'stdio', command: 'npx', args: ['b'] }, false],
] as const)('credentials follow a reinstall from %j to %j: %s', async ([before, after, kept]) => {
  using place = new TestRegistry();
  await place.registry.create(server(before, { credentials }));
  // Credentials that are not carried over must be reported as released, so that the caller learns
  // which secrets no entry holds any longer.
  expect(await place.registry.installMany([server(after)])).toMatchObject([
    { utility: { credentials: kept ? credentials : [] }, releasedCredentials: kept ? [] : credentials },
  ]);
});

test('a turn gets what applies to it, and each capability once', async () => {
  using place = new TestRegistry();
  const registry = new UtilityRegistryService(place.storage, () => ({ shipped: {}, legacyIds: {}, retiredIds: [] }));
  await registry.createMany([
    web('A global fetch'),
    web('Thread fetch', { scope: THREAD }),
    skill('Always', { activation: 'always' }),
    skill('release_notes', { scope: { level: 'project', projectId: 'p' } }),
    skill('Off', { enabled: false }),
    skill('Elsewhere', { scope: { ...THREAD, projectId: 'q' } }),
    skill('Codex only', { harnessBindings: [{ harnessId: 'codex', strategy: 'skill' }] }),
  ]);
  const names = async (more: object) =>
    (await registry.resolve({ harnessId: 'pi', projectId: 'p', threadId: 't', ...more })).map(
      ({ utility }) => utility.name,
    );
  // Narrowest scope first: thread, project, global. 'A global fetch' sorts first by name but loses
  // web_fetch to the thread's utility. 'Off' is disabled, 'Elsewhere' belongs to project q despite
  // the same thread id, and 'Codex only' has no binding for pi.
  expect(await names({ includeOnDemand: true })).toEqual(['Thread fetch', 'release_notes', 'Always']);
  // 'Web-Fetch' and web_fetch normalize to the same capability. The harness has it already, so
  // both fetch utilities fall out.
  expect(await names({ includeOnDemand: true, nativeCapabilities: ['Web-Fetch'] })).toEqual([
    'release_notes',
    'Always',
  ]);
  // The name is found in the text despite other case and punctuation. The fetch utilities are not
  // named, so they stay out.
  expect(await names({ query: 'Write the Release-Notes' })).toEqual(['release_notes', 'Always']);
  expect(await names({})).toEqual(['Always']);
});
