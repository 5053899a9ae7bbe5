/*
 * Tests the project manager on real folders, links and git repositories, along with the scratch
 * folders and the branch reading that work on the same paths. Each test starts with a new
 * temporary home and a new database, and both are gone after it; only the background IO is shared.
 * Several tests write to the disk or to the archive table directly, to bring about states that the
 * manager did not make itself.
 */
import { execFileSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestRepository } from '../../../test/support/git-repository.ts';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';
import { testDatabase } from '../database/test-database.ts';
import { readBranch } from '../git/git-folder.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { ProjectManager } from './project-manager.ts';

/**
 * Assigned anew before each test, so a project registered in one test is unknown in the next.
 */
let home: string;
let database: Awaited<ReturnType<typeof testDatabase>>;
let projects: ProjectManager;
const backgroundIo: BackgroundIo = createBackgroundIo();

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'projects-'));
  database = await testDatabase();
  projects = new ProjectManager(database, { configRoot: join(home, 'config'), backgroundIo });
});
afterEach(async () => {
  await database.close();
  await rm(home, { recursive: true });
});

/**
 * Makes missing parents too, and accepts a folder that exists, so a test may call it again for the
 * same name.
 */
async function folder(name: string): Promise<string> {
  const path = join(home, name);
  await mkdir(path, { recursive: true });
  return path;
}

test('nothing is written through a link that leads out of a project, nor where its folder was', async () => {
  const [path, outside] = [await folder('cloned'), await folder('outside')];
  // The target does not exist. A write through this link would create `profile` in the outside
  // folder, and the empty listing below would fail.
  await symlink('../outside/profile', join(path, '.gitignore'));
  await symlink('../outside', join(path, '.tdl'));
  // The project is still created although both names lead outside; only the scratch folder is
  // refused, with an error.
  await projects.createProject({ name: 'Cloned', path });
  await expect(makeScratchFolder(join(path, '.tdl/tmp'))).rejects.toThrow('a link leads it out of the project');
  expect(await readdir(outside)).toEqual([]);
  // Nothing made `moved`, so the missing project folder has to be reported instead of being
  // created along with the scratch folder.
  await expect(makeScratchFolder(join(home, 'moved/.tdl/tmp'))).rejects.toThrow('moved is not there');
});

test('a folder opens where pipes stand for the files that are looked into', async () => {
  const path = await folder('unpacked');
  // Opening a pipe for reading waits until someone writes to it. Code that opened these names
  // without looking at their kind would hang, and the test would time out. Node has no call to
  // make a pipe, hence the command.
  for (const name of ['.gitignore', '.git']) execFileSync('mkfifo', [join(path, name)]);
  expect(await projects.createProject({ name: 'Unpacked', path })).toMatchObject({ path });
  expect(await readBranch(path)).toBeUndefined();
});

test('a folder becomes a project with a colour, a scratch folder and a place among the others', async () => {
  const path = await folder('shop');
  // The list ends without a line break. The expected text shows that one is added first; otherwise
  // the two entries would run together as `dist.tdl/`.
  await writeFile(join(path, '.gitignore'), 'dist');
  const project = await projects.createProject({ name: 'Shop', path });
  expect(project).toMatchObject({
    name: 'Shop',
    path,
    source: 'local',
    threadLimit: 70,
    workflowId: 'default',
    changeTrackingMode: 'manual',
    color: pickColorForSeed('Shop'),
  });
  expect(await readFile(join(path, '.gitignore'), 'utf8')).toBe('dist\n.tdl/\n');
  expect(await readdir(path)).toContain('.tdl');
  expect(await projects.getProject(project.id)).toEqual(project);

  await expect(projects.createProject({ name: 'Again', path })).rejects.toThrow(
    `A project for "${path}" already exists (Shop)`,
  );
  await symlink(path, join(home, 'link'));
  // One folder in four spellings: plain, with a slash at the end, through a link and with `..` in
  // it. The last is a template because `join` would resolve the `..` before the manager saw it.
  const names = [path, `${path}/`, join(home, 'link'), `${home}/shop/../shop`];
  const found = () => Promise.all(names.map(async (name) => (await projects.findByCanonicalPath(name))?.id));
  expect(await found()).toEqual(names.map(() => project.id));
  // The row is written straight into the table. An archived project must still be found by its
  // folder.
  database.run("INSERT INTO archives (kind, entity_id, archived_at) VALUES ('project', ?, 1)", project.id);
  expect(await found(), 'in the archive').toEqual(names.map(() => project.id));
  // Blank text, a folder that is missing and a value that is no text all give null, not an error.
  for (const other of ['', '  ', join(home, 'missing'), 7])
    expect(await projects.findByCanonicalPath(other)).toBeNull();
});

test('of the projects in a folder, its own comes first', async () => {
  // The inner project is named by its real path and the outer one by a link, so neither path
  // string begins with the other. Only resolved paths show that one lies in the other.
  const [inner, outer] = [await folder('link/unpacked/site'), join(home, 'unpacked')];
  await symlink(join(home, 'link/unpacked'), outer);
  for (const path of [inner, outer]) await projects.createProject({ name: path, path });
  expect((await projects.listProjectsIn(outer)).map(({ path }) => path)).toEqual([outer, inner]);
});

test('a repository is that of a project in it, and of none that has one of its own', async () => {
  const repo = TestRepository.create(join(home, 'unpacked'));
  const own = TestRepository.create(join(repo.path, 'site'));
  const part = await folder('unpacked/packages/app');
  const ownerOf = async (path: string) => (await projects.findByRepository(path))?.path;
  await projects.createProject({ name: 'Site', path: own.path });
  // The site lies within the outer repository but has its own, so the outer one has no project
  // yet.
  expect([await ownerOf(own.path), await ownerOf(repo.path)]).toEqual([own.path, undefined]);
  // This folder has no repository of its own and therefore belongs to the outer one.
  await projects.createProject({ name: 'App', path: part });
  expect(await ownerOf(repo.path)).toBe(part);
});

test('git ignores the scratch folder also where the repository and its list were made later', async () => {
  const path = await folder('new-app');
  await projects.createProject({ name: 'New app', path });
  // The repository comes after the project, so git could not be told of the scratch folder when
  // the project was created. It has to happen in `makeScratchFolder`.
  const repo = TestRepository.create(path);
  await makeScratchFolder(join(path, '.tdl/tmp'));
  // The list is written last and does not name `.tdl`. Since the status shows only the list
  // itself, the folder is ignored by some other means than this file.
  repo.write({ '.gitignore': 'node_modules\n', '.tdl/tmp/output': '' });
  expect(repo.status()).toEqual(['?? .gitignore']);
});

test('who may write to a project that users of one machine share may write to its scratch folders', async () => {
  const paths = [await folder('shared'), await folder('own')];
  // Members of the group may write here, and the set-group-ID bit hands the folder's group on to
  // what is made in it.
  await chmod(paths[0]!, 0o2775);
  for (const path of paths) {
    await projects.createProject({ name: path, path });
    await makeScratchFolder(join(path, '.tdl/tmp/staged'));
  }
  // The mask keeps the write bits of the group and of others: 0o775 leaves 0o20, and 0o755 leaves
  // 0.
  const modes = (path: string) =>
    Promise.all(
      ['.tdl', '.tdl/tmp', '.tdl/tmp/staged'].map(async (name) => (await stat(join(path, name))).mode & 0o22),
    );
  expect(await Promise.all(paths.map(modes))).toEqual([Array(3).fill(0o20), Array(3).fill(0)]);
});

test('a new name for a project whose disk is away leaves the bare place of the disk as it is', async () => {
  const path = await folder('disk');
  const { id } = await projects.createProject({ name: 'Films', path });
  // The folder is removed and made again empty, as a mount point looks while its disk is away. The
  // scratch folder is then put there without a `.gitignore`, so the final listing would show one
  // that the renaming wrote.
  await rm(path, { recursive: true });
  await makeScratchFolder(join(await folder('disk'), '.tdl/tmp'));
  await projects.updateProject(id, { name: 'Old films' });
  expect(await readdir(path)).toEqual(['.tdl']);
});

test('two calls that register one folder at the same time make one project', async () => {
  const path = await folder('race');
  // Which of the two calls wins is left open, so both are awaited whatever their outcome and the
  // states are sorted before they are compared.
  const results = await Promise.allSettled([
    projects.createProject({ name: 'A', path }),
    projects.createProject({ name: 'B', path }),
  ]);
  expect(results.map((result) => result.status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(projects.listProjects()).toHaveLength(1);
});

test('an icon found in the folder stands for the project in place of a colour', async () => {
  const path = await folder('drawn');
  await mkdir(join(path, 'public'));
  // The capital letter shows that the search for an icon does not insist on lower case.
  await writeFile(join(path, 'public', 'Favicon.svg'), '<svg/>');
  const project = await projects.createProject({ name: 'Drawn', path });
  expect(project.color).toBeUndefined();
  expect(await projects.getIconDataUrl(project.id)).toBe(`data:image/svg+xml;base64,${btoa('<svg/>')}`);

  const changed = await projects.setIcon(project.id, { data: Buffer.from('webp') });
  // The new image is the only file left, so the icon stored when the project was created has been
  // removed.
  expect(await readdir(join(home, 'config', 'projects', project.id))).toEqual([changed.icon]);
  const cleared = await projects.clearIcon(project.id);
  expect(cleared.icon).toBeUndefined();
  expect(await readdir(join(home, 'config', 'projects', project.id))).toEqual([]);

  const { icon = '' } = await projects.setIcon(project.id, { data: Buffer.from('webp') });
  // A folder takes the place of the icon file. Removing it without the recursive option fails even
  // with `force`, and the project must lose its icon all the same.
  await rm(join(home, 'config', 'projects', project.id, icon));
  await mkdir(join(home, 'config', 'projects', project.id, icon));
  expect(await projects.clearIcon(project.id), 'what cannot be removed').not.toHaveProperty('icon');
});

test('an update changes what it names and clears only the look', async () => {
  const project = await projects.createProject({
    name: 'Remote',
    path: '/srv/app',
    source: 'ssh',
    host: 'box',
    color: '#112233',
    iconType: 'rocket',
  });
  await projects.setPinned(project.id, true);
  // The three cases differ: a null host leaves `box` in place, a colour given as undefined is
  // cleared, and the icon type, which is not named, stays.
  const updated = await projects.updateProject(project.id, { name: 'Server', host: null, color: undefined });
  expect(updated).toMatchObject({ name: 'Server', host: 'box', iconType: 'rocket', pinned: true });
  expect(updated).not.toHaveProperty('color');
  // Unpinning takes the key away instead of storing false, in the answer as well as in what is
  // read back.
  expect(await projects.setPinned(project.id, false)).not.toHaveProperty('pinned');
  expect(await projects.getProject(project.id)).not.toHaveProperty('pinned');
  await expect(projects.updateProject('gone', {})).rejects.toThrow('Project not found: gone');

  // The same path on another host is another project; a path is taken only together with its host.
  expect(
    (await projects.createProject({ name: 'Other box', path: '/srv/app', source: 'ssh', host: 'other' })).host,
  ).toBe('other');
  await expect(projects.createProject({ name: 'Twice', path: '/srv/app', source: 'ssh', host: 'box' })).rejects.toThrow(
    'already exists (Server)',
  );
  expect(await projects.findByCanonicalPath('/srv/app'), 'the same name on this computer').toBeNull();
  expect(await projects.findByCanonicalPath('/srv/app', 'box')).toMatchObject({ id: project.id });
});

test('changes that come at once all hold, and bring back no project that is deleted meanwhile', async () => {
  const { id } = await projects.createProject({ name: 'Shop', path: await folder('shop') });
  // Each call changes a different field. If each wrote back a whole record read before the others
  // had finished, some of the changes would be lost.
  await Promise.all([
    projects.updateProject(id, { name: 'Store' }),
    projects.setPinned(id, true),
    projects.setHasDeployments(id, true),
  ]);
  expect(await projects.getProject(id)).toMatchObject({ name: 'Store', pinned: true, hasDeployments: true });
  // The update is deliberately not awaited, so the deletion overtakes it. It must then fail, not
  // write the project back.
  const late = projects.updateProject(id, { name: 'Shop' });
  projects.deleteProject(id);
  await expect(late).rejects.toThrow('Project not found');
  expect(projects.listProjects()).toEqual([]);
});

test('placed projects follow new ones, archived ones leave the list, and search reads names and paths', async () => {
  const create = (name: string) => projects.createProject({ name, path: `/srv/${name}`, source: 'ssh' });
  const [a, b, c] = [await create('alpha_1'), await create('beta'), await create('gamma')];
  // An unknown id is skipped but still uses up its position, which is why the places are 0 and 2.
  // The third project has no place and comes first in the list.
  expect(projects.reorderProjects([b.id, 'gone', a.id]).map((project) => project.sortOrder)).toEqual([0, 2]);
  expect(projects.listProjects().map((project) => project.name)).toEqual(['gamma', 'beta', 'alpha_1']);
  database.run("INSERT INTO archives (kind, entity_id, archived_at) VALUES ('project', ?, 1)", c.id);
  expect(projects.listProjects()).toHaveLength(2);
  // The underscore is matched as itself, although in an SQL `LIKE` pattern it would stand for any
  // character.
  expect(projects.search('a_').map((project) => project.name)).toEqual(['alpha_1']);
  // The words are looked for one by one and without regard to case: no name or path contains `SRV
  // bet` as a whole.
  expect(projects.search('SRV bet').map((project) => project.name)).toEqual(['beta']);
  // Deleting a project also has to remove its row from the archive table.
  projects.deleteProject(c.id);
  expect(database.all('SELECT * FROM archives')).toEqual([]);
});

test('hidden containers are made once and keep what they have', async () => {
  const inbox = await projects.ensureInboxProject();
  expect(inbox).toMatchObject({
    id: 'inbox',
    name: 'Chats',
    path: '',
    hidden: true,
    threadLimit: 200,
    color: '#6366f1',
  });
  // The second call finds the container and leaves the limit of 5 alone instead of setting 200
  // again.
  await projects.updateProject('inbox', { threadLimit: 5 });
  expect((await projects.ensureInboxProject()).threadLimit).toBe(5);
  await projects.ensureGlobalBrowserSpace();
  // Here 70, the limit that an ordinary new project gets, does not stay: the next call brings it
  // to 101.
  await projects.updateProject('browser-global', { threadLimit: 70 });
  expect((await projects.ensureGlobalBrowserSpace()).threadLimit).toBe(101);
  expect(projects.search('Chats')).toEqual([]);
});

test('a project whose disk hangs is asked once, and the branches of the others are known without it', async () => {
  const away = await projects.createProject({ name: 'Away', path: await folder('away') });
  const here = await projects.createProject({ name: 'Here', path: await folder('here') });
  // Left unresolved, this promise plays the disk that hangs; the test decides when it answers.
  const answer = Promise.withResolvers<string>();
  const getCurrentBranch = vi.fn(async (path: string) => (path === away.path ? answer.promise : 'main'));
  // Only the timeouts are faked, so the wait for the hanging disk ends when the test moves the
  // clock, not after real seconds.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    for (let look = 0; look < 2; look += 1) {
      // Awaiting this at once would never end, since the clock has to be moved while the call is
      // waiting.
      const branches = projects.listBranches({ getCurrentBranch });
      await vi.advanceTimersByTimeAsync(10_000);
      expect(await branches).toEqual({ [here.id]: 'main' });
    }
    // Two looks made a single call for the hanging folder, so the second did not ask again while
    // the first question was open.
    expect(getCurrentBranch.mock.calls.filter(([path]) => path === away.path)).toHaveLength(1);
    answer.resolve('back');
    expect(await projects.listBranches({ getCurrentBranch })).toEqual({ [away.id]: 'back', [here.id]: 'main' });
  } finally {
    // Restored even when an expectation fails, so that the clean-up and later tests run with real
    // timers.
    vi.useRealTimers();
  }
});
