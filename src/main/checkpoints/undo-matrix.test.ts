/*
 * Runs real turns on folders in a temporary directory and checks that an undo brings back what lay
 * there, apart from what the finished turn names in notKept. A table of cases says what was there
 * and what the agent does, and runs once with git and once without. For a case the order is fixed:
 * set up, commit, picture, begin, act, picture, complete, undo to before, then to after. The tests
 * below the table check single rules about what is told or counted as a change. All share one
 * database and one manager, so the table's cases get numbered folders and project ids.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { isolateGit } from '../../../test/support/git-repository.ts';
import type { TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { Database } from '../database/database.ts';
import { testDatabase } from '../database/test-database.ts';
import { CheckpointManager } from './checkpoint-manager.ts';
import { nameInText } from '../git/file-status.ts';
import { lostWithoutUndo } from './not-kept.ts';

isolateGit();
const SILENT = { dev() {}, info() {}, error() {} };
/** A file that may not be read stops everybody but root. */
const isRoot = process.getuid?.() === 0;

let folder: string;
let database: Database & Disposable;
let manager: CheckpointManager;
/**
 * Counts up over both runs of the table, so that no case meets the folder or the records of
 * another: p1, p2 and so on.
 */
let number = 0;
beforeAll(async () => {
  // Above the project, what an old archive has made of a name is only a name.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'd\uFFFDcembre-')));
  // The settings lie inside the temporary folder too, so the removal at the end takes them along.
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(folder, 'config'));
  database = await testDatabase();
  manager = new CheckpointManager(database, SILENT);
});
afterAll(() => {
  // The database is closed before the folder goes.
  database[Symbol.dispose]();
  vi.unstubAllEnvs();
  fs.rmSync(folder, { recursive: true, force: true });
});

/** A project's folder, with what an agent does in one. */
class Place {
  readonly path: string;
  constructor(path: string) {
    this.path = path;
    fs.mkdirSync(path, { recursive: true });
  }
  at = (name: string): string => join(this.path, name);
  /** By a name of an old encoding. */
  odd = (name: string): Buffer => Buffer.concat([Buffer.from(`${this.path}/`), Buffer.from(name, 'latin1')]);
  /**
   * Without a text, a file holds its own name: write('src/a') stores 'src/a', so files of
   * different names differ in content as well.
   */
  write(name: string, text = name, mode?: number): void {
    fs.mkdirSync(dirname(this.at(name)), { recursive: true });
    fs.writeFileSync(this.at(name), text);
    // A mode given to writeFileSync would be cut by the umask and ignored for a file that exists.
    // Setting it afterwards also lets a file of mode 0 be written first.
    if (mode !== undefined) fs.chmodSync(this.at(name), mode);
  }
  /** It takes no room on the disk. */
  writeLarge(name: string, text = 'x'): void {
    this.write(name, text);
    // Lengthening fills up with zero bytes to 20 MiB. Two large files with the texts 'x' and 'b'
    // thus have the same size and differ in their first byte alone.
    fs.truncateSync(this.at(name), 20 * 1024 ** 2);
  }
  remove(name: string): void {
    fs.rmSync(this.at(name), { recursive: true, force: true });
  }
  move(from: string, to: string): void {
    fs.renameSync(this.at(from), this.at(to));
  }
  link(name: string, target: string): void {
    // symlinkSync fails on a name that is taken. The target is stored as given and need not exist,
    // as with 'away'.
    this.remove(name);
    fs.symlinkSync(target, this.at(name));
  }
  git(...args: string[]): void {
    // The identity comes with the command, so a commit works where no user is configured.
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.test', ...args], {
      cwd: this.path,
      stdio: 'ignore',
    });
  }
  commit(): void {
    this.git('add', '-A');
    // Without --allow-empty, git would fail when nothing is staged, and execFileSync would throw.
    // The case of another branch needs this: it has committed everything before the test commits
    // again.
    this.git('commit', '-qm', 'x', '--allow-empty');
  }
}

/** Kind, content and rights of all that lies below a folder. */
function contentsOf(root: string): Record<string, string> {
  const found: Record<string, string> = {};
  // Paths stay bytes down to the file calls. Read as UTF-8, a byte such as E9 would become a
  // replacement character, and the path built from it would lead nowhere. Only the key in the
  // result is text.
  const walk = (below: Buffer): void => {
    for (const name of fs.readdirSync(Buffer.concat([Buffer.from(`${root}/`), below]), { encoding: 'buffer' })) {
      // Only the project's own .git is passed over, since its contents change with git's work. One
      // deeper down, such as sub/.git, is walked like any folder.
      if (below.length === 0 && name.toString() === '.git') continue;
      const path = Buffer.concat([below, name]);
      const full = Buffer.concat([Buffer.from(`${root}/`), path]);
      const { mode } = fs.lstatSync(full);
      const text = nameInText(path);
      // lstat looks at the link itself, so a link is noted by its target and never walked into. A
      // link to 'a' gives 'to a', which differs from a file with the content 'a'.
      if (fs.lstatSync(full).isSymbolicLink()) found[text] = `to ${fs.readlinkSync(full)}`;
      else if (fs.lstatSync(full).isDirectory()) {
        // The slash keeps a folder apart from a file of the same name, and the entry makes an
        // empty folder count. A file with the text 'x' and mode 0o644 gives '644 x'; of longer
        // content the first 99 characters are compared.
        found[`${text}/`] = 'folder';
        walk(Buffer.concat([path, Buffer.from('/')]));
      } else found[text] = `${(mode & 0o777).toString(8)} ${fs.readFileSync(full, 'latin1').slice(0, 99)}`;
    }
  };
  walk(Buffer.alloc(0));
  return found;
}

interface Case {
  name: string;
  /** What was there before the turn. */
  had(place: Place): void;
  /** What the agent does in it. */
  did(place: Place): void;
  /** What is said to be lost. All else comes back. */
  lost?: string[];
  /**
   * Left out, the case runs in both kinds of project.
   */
  only?: 'git' | 'plain';
}

/**
 * One file changed, one deleted and one created in the same folder. Nothing is expected to be
 * lost, even below names that the test's .gitignore lists, such as venv and target.
 */
const changeAll = (name: string): Pick<Case, 'name' | 'had' | 'did'> => ({
  name,
  had(place) {
    place.write(`${name}/a`);
    place.write(`${name}/b`);
  },
  did(place) {
    place.write(`${name}/a`, 'A');
    place.remove(`${name}/b`);
    place.write(`${name}/c`);
  },
});

const CASES: Case[] = [
  ...['src', '.config', 'ignored', 'node_modules', 'venv', 'out', 'dist', 'build', 'target', '.next'].map(changeAll),
  { name: 'a binary file', had: (p) => p.write('a', 'a\0'), did: (p) => p.write('a', 'b\0') },
  { name: 'a name with quotes', had: (p) => p.write('a "b"\nc', 'x'), did: (p) => p.write('a "b"\nc', 'y') },
  { name: 'a new name', had: (p) => p.write('Readme.md'), did: (p) => p.move('Readme.md', 'README.md') },
  { name: 'a file named build', had: (p) => p.write('build'), did: (p) => p.remove('build') },
  { name: 'src/out', had: (p) => p.write('src/out/writer.ts'), did: (p) => p.remove('src/out') },
  { name: 'a secret file', had: (p) => p.write('.env', 'KEY=1', 0o600), did: (p) => p.remove('.env') },
  {
    name: 'names that are no UTF-8',
    had(place) {
      fs.mkdirSync(place.odd('caf\xE9'));
      fs.writeFileSync(place.odd('caf\xE9/menu'), 'x');
      // The first of these is changed, the second deleted and the third left alone, which is why
      // the third is missing from the list of losses.
      for (const name of ['\xCF\xF0\xE8', '\xC4\xE2\xE0', '\xD2\xF0\xE8']) fs.writeFileSync(place.odd(name), 'x');
    },
    did(place) {
      fs.writeFileSync(place.odd('caf\xE9/menu'), 'y');
      fs.writeFileSync(place.odd('caf\xE9/new'), 'y');
      fs.writeFileSync(place.odd('\xCF\xF0\xE8'), 'y');
      fs.rmSync(place.odd('\xC4\xE2\xE0'));
    },
    lost: [
      'modified caf\uFFFDe9/menu: unreadable',
      'created caf\uFFFDe9/new: unreadable',
      'deleted \uFFFDc4\uFFFDe2\uFFFDe0: unreadable',
      'modified \uFFFDcf\uFFFDf0\uFFFDe8: unreadable',
    ],
  },

  {
    name: 'a large file changed',
    // Writing to the name overwrites the file itself, so the old bytes are gone.
    had: (p) => p.writeLarge('a.csv'),
    did: (p) => p.writeLarge('a.csv', 'b'),
    lost: ['modified a.csv: large'],
  },
  {
    name: 'a large file deleted',
    had: (p) => p.writeLarge('data/a.csv'),
    did: (p) => p.remove('data'),
  },
  {
    name: 'a large file replaced',
    had: (p) => p.writeLarge('a.csv'),
    // A rename puts another file in the place of the name and doesn't touch the bytes of the old
    // one. That is the difference from the cases that write into it, and nothing may be lost here.
    did(place) {
      place.write('new', 'short');
      place.move('new', 'a.csv');
    },
  },
  {
    name: 'a large file cut short',
    had: (p) => p.writeLarge('a.csv'),
    did: (p) => p.write('a.csv', 'short'),
    lost: ['modified a.csv: large'],
  },
  { name: 'a large file created', had: (p) => p.write('a'), did: (p) => p.writeLarge('new/a.csv') },
  { name: 'a large file moved', had: (p) => p.writeLarge('a.csv'), did: (p) => p.move('a.csv', 'b.csv') },
  { name: 'a large program made runnable', had: (p) => p.writeLarge('a'), did: (p) => fs.chmodSync(p.at('a'), 0o755) },
  { name: 'a file that grew large', had: (p) => p.write('a.csv'), did: (p) => p.writeLarge('a.csv') },
  {
    name: 'what packages were installed',
    had(place) {
      place.write('package.json', '{}');
      place.write('node_modules/left-pad/index.js');
    },
    did: (p) => p.remove('node_modules'),
    lost: ['deleted node_modules/: made'],
  },

  { name: 'a link created', had: (p) => p.write('a'), did: (p) => p.link('link', 'a') },
  { name: 'a link deleted', had: (p) => p.link('link', 'away'), did: (p) => p.remove('link') },
  { name: 'a link led elsewhere', had: (p) => p.link('link', 'a'), did: (p) => p.link('link', 'b') },
  {
    name: 'a link that became a file',
    had: (p) => p.link('link', 'a'),
    did(place) {
      // Otherwise the write would follow the link and make a file named a.
      place.remove('link');
      place.write('link', 'a');
    },
  },
  { name: 'a file that became a link', had: (p) => p.write('file', 'a'), did: (p) => p.link('file', 'a') },
  {
    name: 'a folder that became a link',
    // The two files differ in content, so an undo that wrote folder/a through the new link would
    // show up as a change of real/a.
    had(place) {
      place.write('real/a', 'real');
      place.write('folder/a');
    },
    did: (p) => p.link('folder', 'real'),
  },
  {
    name: 'a file that became a folder',
    had: (p) => p.write('a'),
    did(place) {
      place.remove('a');
      place.write('a/deep/inner');
    },
  },
  {
    name: 'a folder that became a file',
    had: (p) => p.write('a/deep/inner'),
    did(place) {
      place.remove('a');
      place.write('a');
    },
  },
  { name: 'folders created', had: (p) => p.write('a'), did: (p) => p.write('new/deep/file') },
  { name: 'an empty folder', had: (p) => fs.mkdirSync(p.at('empty')), did: (p) => p.remove('empty') },
  {
    name: 'empty folders created',
    had: (p) => p.write('old/a'),
    did(place) {
      fs.mkdirSync(place.at('new/deep'), { recursive: true });
      fs.mkdirSync(place.at('old/empty'));
    },
  },
  { name: 'a folder emptied', had: (p) => p.write('folder/a'), did: (p) => p.remove('folder/a') },

  { name: 'the right to run', had: (p) => p.write('a', 'x', 0o644), did: (p) => fs.chmodSync(p.at('a'), 0o755) },
  { name: 'a script', had: (p) => p.write('run.sh', 'x', 0o755), did: (p) => p.remove('run.sh') },
  {
    name: 'a read-only file',
    had: (p) => p.write('a', 'x', 0o444),
    did(place) {
      // Who isn't root can't open a file of mode 0o444 for writing, but may remove it, which takes
      // rights on the folder only.
      place.remove('a');
      place.write('a', 'y', 0o444);
    },
  },
  {
    name: 'another repository within',
    had(place) {
      const inner = new Place(place.at('sub'));
      inner.git('init', '-qb', 'main');
      inner.write('a');
      inner.commit();
    },
    // The inner file sub/a has to come back although the inner repository doesn't.
    did: (p) => p.remove('sub'),
    lost: ['deleted sub/.git/: repository'],
  },
  {
    name: 'beside a command in a sandbox, which shows an empty repository',
    only: 'plain',
    had: (p) => fs.mkdirSync(p.at('.git')),
    did: (p) => p.remove('.git'),
  },
  {
    name: 'what is ignored from now on',
    only: 'git',
    had: (p) => p.write('notes.md'),
    // The file was committed before the turn. That it is ignored by the time the turn ends must
    // not hide its deletion.
    did(place) {
      place.write('.gitignore', 'notes.md\n');
      place.remove('notes.md');
    },
  },
  {
    name: 'another branch',
    only: 'git',
    had(place) {
      place.write('a');
      place.commit();
      place.git('checkout', '-qb', 'other');
      place.write('a', 'A');
      place.commit();
      place.git('checkout', '-q', 'main');
    },
    did: (p) => p.git('checkout', '-q', 'other'),
  },
];

describe.each(['git', 'plain'] as const)('what an agent did comes back, or is named as lost: %s', (kind) => {
  test.each(CASES.filter(({ only }) => !only || only === kind))('$name', async ({ had, did, lost = [] }) => {
    number += 1;
    const place = new Place(join(folder, `p${number}`));
    const at = { projectId: `p${number}`, threadId: 't', projectPath: place.path };
    // Changes in all cases, so that an undo has something to bring back even where the case's own
    // change is lost.
    place.write('small', 'old');
    if (kind === 'git') {
      place.git('init', '-qb', 'main');
      place.write('.gitignore', 'ignored/\n.env\nvenv/\ntarget/\n');
    }
    had(place);
    // Comes after the case's setup, so that its files are tracked, apart from the ignored ones.
    if (kind === 'git') place.commit();
    const before = contentsOf(place.path);
    const running = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
    did(place);
    place.write('small', 'new');
    const after = contentsOf(place.path);
    const done = await manager.completeTurn({ ...at, turnId: running.id, status: 'completed', options: {} });
    // The order counts too, as arrays are compared.
    expect(toldOf(done)).toEqual(lost);
    // What is named afterwards could have been named before.
    const known = done.notKept?.filter(({ kind, reason }) => kind !== 'created' && reason !== 'made') ?? [];
    // Of the names that are no UTF-8, this drops the created file and leaves three paths, which
    // the state at the turn's beginning must already name. It may name more.
    const paths = known.map(({ path }) => path);
    expect(lostWithoutUndo(running.before, '').map(({ path }) => path)).toEqual(expect.arrayContaining(paths));

    await manager.undoTurn(at.projectId, 't', done.id, 'before');
    // A loss covers what lies below it and the folders that lead to it: for 'sub/.git/' these are
    // 'sub/.git/HEAD' and 'sub/', while 'sub/a' is still compared.
    const isLost = (path: string) =>
      done.notKept?.some((each) => path.startsWith(each.path) || (path.endsWith('/') && each.path.startsWith(path)));
    const rest = (all: Record<string, string>) =>
      Object.fromEntries(Object.entries(all).filter(([path]) => !isLost(path)));
    expect(rest(contentsOf(place.path))).toEqual(rest(before));
    await manager.undoTurn(at.projectId, 't', done.id, 'after');
    // Nothing is left out here: going forward again has to give exactly what the agent left,
    // losses included.
    expect(contentsOf(place.path)).toEqual(after);
  });
});

test('a tool that writes where packages are installed is told of', async () => {
  const place = new Place(join(folder, 'packages'));
  place.write('package.json', '{}');
  place.write('node_modules/left-pad/index.js');
  const at = { projectId: 'packages', threadId: 't', projectPath: place.path };
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
  place.write('node_modules/left-pad/index.js', 'debugger;');
  place.write('node_modules/left-pad/cache', 'by a command');
  // A name of 300 characters is more than common file systems take. It must neither make the end
  // of the turn fail nor be told of.
  const tooLong = `node_modules/${'x'.repeat(300)}`;
  const options = { precisePaths: new Set(['node_modules/left-pad/index.js', tooLong]) };
  const done = await manager.completeTurn({ ...at, turnId, status: 'completed', options });
  expect(toldOf(done)).toEqual(['modified node_modules/left-pad/index.js: made']);
});

test('what an agent changes in a folder that is linked into the project is told of', async () => {
  const [place, disk] = ['linked', 'disk'].map((name) => new Place(join(folder, name))) as [Place, Place];
  disk.write('old.csv');
  disk.write('gone.csv');
  disk.write('data.csv');
  disk.write('raw/a.csv');
  place.write('train.py');
  place.link('data', disk.path);
  await new Promise((resolve) => setTimeout(resolve, 50));
  const at = { projectId: 'linked', threadId: 't', projectPath: place.path };
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
  disk.write('data.csv', 'clean');
  disk.remove('gone.csv');
  // Only two of these changed. The others are an untouched file behind the link, one that never
  // existed and one of the project itself, and none of them may be told of.
  const evidencedPaths = new Set(['data/data.csv', 'data/gone.csv', 'data/old.csv', 'data/raw/none.csv', 'train.py']);
  const done = await manager.completeTurn({ ...at, turnId, status: 'completed', options: { evidencedPaths } });
  expect(toldOf(done)).toEqual(['modified data/data.csv: link', 'deleted data/gone.csv: link']);
});

test('a folder that only held what a program made is not new because that went', async () => {
  const place = new Place(join(folder, 'cleaned'));
  place.write('tools/__pycache__/a.pyc');
  const at = { projectId: 'cleaned', threadId: 't', projectPath: place.path };
  // Makes the folder clearly older than the turn. Once emptied, tools looks like a created empty
  // folder, and only its time of birth tells otherwise.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
  place.remove('tools/__pycache__');
  expect((await manager.completeTurn({ ...at, turnId, status: 'completed', options: {} })).changes).toEqual([]);
});

test('a branch that is switched during a turn brings and takes its submodules, and an undo leaves them', async () => {
  const place = new Place(join(folder, 'submodule'));
  place.git('init', '-qb', 'main');
  place.write('a');
  place.commit();
  place.git('checkout', '-qb', 'vendored');
  // Mode 160000 is git's entry for a submodule, so none has to be fetched. The commit below is
  // made directly, because add -A would drop the entry while its folder is missing.
  place.git('update-index', '--add', '--cacheinfo', `160000,${'1'.repeat(40)},vendor/lib`);
  place.git('commit', '-qm', 'The library');
  place.git('checkout', '-qf', 'main');
  const at = { projectId: 'submodule', threadId: 't', projectPath: place.path };
  // The first round brings the empty folder and the second takes it away. Neither may count as a
  // change of the turn.
  for (const branch of ['vendored', 'main']) {
    const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
    place.git('checkout', '-q', branch);
    expect((await manager.completeTurn({ ...at, turnId, status: 'completed', options: {} })).changes).toEqual([]);
    expect(fs.existsSync(place.at('vendor/lib'))).toBe(branch === 'vendored');
  }
  place.git('checkout', '-q', 'vendored');
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
  // Here the branch still names the submodule, so its deletion is the agent's work and an undo
  // brings the folder back.
  place.remove('vendor');
  await manager.completeTurn({ ...at, turnId, status: 'completed', options: {} });
  await manager.undoTurn('submodule', 't', turnId, 'before');
  expect(fs.existsSync(place.at('vendor/lib'))).toBe(true);
});

test('a work tree below the project is left to its own threads, and the submodules of one that is the project are not', async () => {
  const place = new Place(join(folder, 'linked'));
  // This path ends at the work tree's name, while the next one goes on through modules, which
  // marks a submodule. So only the file written in the second is a change.
  place.write('other/.git', 'gitdir: /main/.git/worktrees/other\n');
  place.write('vendor/lib/.git', 'gitdir: /main/.git/worktrees/linked/modules/vendor/lib\n');
  const at = { projectId: 'linked', threadId: 't', projectPath: place.path };
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: false });
  place.write('other/a');
  place.write('vendor/lib/a');
  const { changes } = await manager.completeTurn({ ...at, turnId, status: 'completed', options: {} });
  expect(changes.map(({ path }) => path)).toEqual(['vendor/lib/a']);
});

/**
 * The tests above can use this constant because their bodies run after the whole module has been
 * evaluated.
 */
const toldOf = ({ notKept = [] }: TurnCheckpoint): string[] =>
  notKept.map(({ kind, path, reason }) => `${kind} ${path}: ${reason}`);

test.skipIf(isRoot)('a file that nobody may read', async () => {
  const place = new Place(join(folder, 'closed'));
  place.write('a', 'x', 0);
  const at = { projectId: 'closed', threadId: 't', projectPath: place.path };
  const { id: turnId } = await manager.beginTurn({ ...at, label: 'x', includeGitMetadata: true });
  // Deleting needs no right to read the file, but its content could not be kept beforehand.
  place.remove('a');
  expect(toldOf(await manager.completeTurn({ ...at, turnId, status: 'completed', options: {} }))).toEqual([
    'deleted a: unreadable',
  ]);
});
