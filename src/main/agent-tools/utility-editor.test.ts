/*
 * Exercises the editor with a test registry and its vault, checking after each operation both what
 * the registry holds and which secrets remain. The concern throughout is that the two stay in
 * step: a credential that is replaced, removed, refused or deleted with its utility must leave no
 * secret behind.
 */
import { expect, test, vi } from 'vitest';
import { TestRegistry } from '../utilities/registry/test-registry.ts';
import { UtilityEditor } from './utility-editor.ts';
import { validateBundleInstallRequest } from './utility-input.ts';

const definition = { kind: 'mcp', name: 'Files', description: '', config: { transport: 'stdio', command: 'serve' } };
/**
 * The spaces in the default value show that a secret is stored exactly as given, without trimming.
 */
const key = (id: string, value = ' v ') => ({ id, label: 'Key', value, required: true, environmentVariable: 'KEY' });

/**
 * `forget` rejects here, so the deletions that succeed below do not depend on the sign-in being
 * forgotten.
 */
function setUp({ registry, vault }: TestRegistry) {
  const changed = vi.fn(async (_id: string) => undefined);
  const editor = new UtilityEditor({
    registry,
    vault,
    oauth: { forget: () => Promise.reject(new Error('No keychain')) },
    footprint: { reconcile: async () => undefined },
    changed,
  });
  // Being `async`, it turns an error thrown by the validator into a rejection, so both kinds of
  // refusal can be tested with `rejects`.
  const install = async (...utilities: object[]) =>
    editor.installBundle(validateBundleInstallRequest({ name: 'Bundle', utilities }));
  return { editor, install, changed };
}

test('credentials are kept, rotated and removed in the vault, and running turns hear of each change', async () => {
  using place = new TestRegistry();
  const { editor, install, changed } = setUp(place);
  const [installed] = await install({ definition, credentials: [key('a')] });
  const { id, credentials } = installed!;
  const { secretRef } = credentials[0]!;
  expect(await place.vault.resolve(secretRef)).toBe(' v ');

  // Two changes started together must not overwrite each other. The second result contains both
  // credentials, with the rotated `a` moved to the end under its old `secretRef`.
  const [, rotated] = await Promise.all([
    editor.setCredential(id, key('b')),
    editor.setCredential(id, key('a', 'new')),
  ]);
  expect(rotated.credentials).toMatchObject([{ id: 'b' }, { id: 'a', secretRef }]);
  expect(await place.vault.resolve(secretRef)).toBe('new');
  await editor.removeCredential(id, 'b');
  expect(await place.secretRefs()).toEqual([secretRef]);
  // The second deletion finds nothing and answers `false`.
  expect([await editor.delete(id), await editor.delete(id), await place.secretRefs()]).toEqual([true, false, []]);
  // Four calls: two credentials set, one removed and one real deletion. Neither the install nor
  // the repeated deletion announces anything.
  expect(changed.mock.calls).toEqual([[id], [id], [id], [id]]);
});

test('what is refused leaves no secret behind, and no page can point a utility at another secret', async () => {
  using place = new TestRegistry();
  const { editor, install } = setUp(place);
  // A reference to a secret that the utility does not own; both install and update must turn it
  // down.
  const stolen = [{ id: 'k', label: 'K', secretRef: 'github_oauth_accounts', required: true }];
  await expect(install({ definition: { ...definition, credentials: stolen } })).rejects.toThrow(
    'transient credentials',
  );
  await expect(editor.update('tdl:adb', { credentials: stolen })).rejects.toThrow('update field: credentials');
  await expect(install({ definition, credentials: [{ ...key('a'), environmentVariable: 'PATH' }] })).rejects.toThrow(
    'reserved',
  );
  await expect(editor.setCredential('tdl:adb', key('a'))).rejects.toThrow('are locked');
  // The registry write fails for a request with two credentials, and neither may stay in the
  // vault.
  vi.spyOn(place.registry, 'createMany').mockRejectedValue(new Error('The disk is full'));
  await expect(install({ definition, credentials: [key('a'), key('b')] })).rejects.toThrow('The disk is full');
  expect(await place.secretRefs()).toEqual([]);
});

test('what only a deleted thread or project had goes with its secrets', async () => {
  using place = new TestRegistry();
  const { editor, install } = setUp(place);
  // The three utilities differ in scope: everywhere, one project, and one thread inside that
  // project.
  const own = { level: 'project', projectId: 'p' };
  const [everywhere] = await install(
    { definition, credentials: [key('a')] },
    { definition: { ...definition, scope: own }, credentials: [key('a')] },
    { definition: { ...definition, scope: { ...own, level: 'thread', threadId: 't' } }, credentials: [key('a')] },
  );
  // Utilities owned by the app are skipped, leaving the scopes of those installed here.
  const left = async () =>
    (await place.registry.list()).flatMap(({ appOwned, scope }) => (appOwned ? [] : scope.level));
  await editor.forgetThread('t');
  expect(await left()).toEqual(['global', 'project']);
  await editor.forgetProject('p');
  // The one secret left belongs to the global utility.
  expect([await left(), await place.secretRefs()]).toEqual([['global'], [everywhere?.credentials[0]?.secretRef]]);
});
