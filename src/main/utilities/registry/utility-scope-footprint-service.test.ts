/*
 * Checks folder reconciliation against a real disk: the tests change the registry, await
 * `reconcile` and compare what stands in the folders. `setUp` connects the service to the registry
 * and to two projects, one of them without a directory. The first test takes project skills
 * through name clashes, deletion and a change of scope; the second takes a thread's server from
 * its written files to the removal of the thread's folder.
 */
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { TestRegistry } from './test-registry.ts';
import { UtilityScopeFootprintService } from './utility-scope-footprint-service.ts';

function setUp(place: TestRegistry) {
  const project = join(place.root, 'project');
  // `unplugged` is listed below as well, but its directory is left absent on purpose.
  mkdirSync(project);
  const footprint = new UtilityScopeFootprintService(place.storage, {
    listUtilities: () => place.registry.list(),
    listProjectPaths: () => [
      { id: 'p', path: project },
      { id: 'unplugged', path: join(place.root, 'unplugged') },
    ],
  });
  const addSkill = (name: string, projectId = 'p') =>
    place.registry.create({
      kind: 'skill',
      name,
      description: 'Ships it',
      scope: { level: 'project', projectId },
      config: { instructions: 'Tag and push.' },
    });
  return { footprint, addSkill, root: join(project, '.tdl/utilities') };
}

test("folders follow the registry, and the user's own are neither written into nor removed", async () => {
  using place = new TestRegistry();
  const { footprint, addSkill, root } = setUp(place);
  mkdirSync(join(root, 'mine'), { recursive: true });
  // With no manifest beside it, this file makes the folder the user's, so the skill named Mine has
  // to take a suffixed name.
  writeFileSync(join(root, 'mine/SKILL.md'), 'By hand');
  const [first, second, mine] = [await addSkill('Release'), await addSkill('release'), await addSkill('Mine')];
  await addSkill('Far', 'unplugged');
  await footprint.reconcile();
  expect(readdirSync(root)).toEqual([
    'mine',
    `mine--${mine.id.slice(0, 8)}`,
    'release',
    `release--${second.id.slice(0, 8)}`,
  ]);
  expect(place.fileText('project/.tdl/utilities/release/SKILL.md')).toMatch(
    /^---\nname: "?release[^]*Tag and push.\n$/,
  );
  expect(existsSync(join(place.root, 'unplugged'))).toBe(false);

  // A file that is replaced gets another inode, so an equal number shows that the second pass left
  // unchanged text alone.
  const fileOf = () => statSync(join(root, 'release/SKILL.md')).ino;
  const written = fileOf();
  await footprint.reconcile();
  expect(fileOf()).toBe(written);

  for (const { id } of [first, mine]) await place.registry.delete(id);
  await footprint.reconcile();
  // The remaining skill needs two passes to move. During the first, `release` still belongs to the
  // deleted skill, so it keeps its suffixed folder; by the second the plain name is vacant.
  await footprint.reconcile();
  expect(readdirSync(root)).toEqual(['mine', 'release']);
  await place.registry.update(second.id, { scope: { level: 'global' } });
  await footprint.reconcile();
  expect(readdirSync(root)).toEqual(['mine']);
  expect(place.fileText('project/.tdl/utilities/mine/SKILL.md')).toBe('By hand');
});

test("a thread's server is laid out without its grant, and its folder goes with it", async () => {
  using place = new TestRegistry();
  const { footprint } = setUp(place);
  const { id } = await place.registry.create({
    kind: 'mcp',
    name: 'Tracker',
    description: '',
    scope: { level: 'thread', projectId: 'p', threadId: 't' },
    config: { transport: 'http', url: 'https://a.test/', args: [], oauth: { clientId: 'me' } },
    credentials: [{ id: 'k', label: 'K', secretRef: 'secret_1', required: true, environmentVariable: 'KEY' }],
    harnessBindings: [{ harnessId: '*', strategy: 'mcp', transportName: '../../out' }],
  });
  await footprint.reconcile();
  // The empty `args` and the `oauth` entry are not written, and `../../out` fails the name
  // pattern, so it is reduced to `out`.
  expect(await place.storage.read('utilities/threads/t/out/mcp.json')).toEqual({
    transport: 'http',
    url: 'https://a.test/',
  });
  expect(await place.storage.read('utilities/threads/t/out/.tdl-utility.json')).toMatchObject({
    id,
    threadId: 't',
    credentialVariables: ['KEY'],
  });
  await place.registry.delete(id);
  await footprint.reconcile();
  expect(await place.storage.list('utilities/threads')).toEqual([]);
});
