import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProjectFileIndex } from './project-file-index.ts';

/** Root may read everything. */
const unreadable = vi.hoisted(() => new Set<unknown>());
vi.mock('node:fs/promises', async (load) => {
  const calls = await load<typeof import('node:fs/promises')>();
  const readdir = (path: string, ...rest: never[]) =>
    unreadable.has(path)
      ? Promise.reject(Object.assign(new Error('permission denied'), { code: 'EACCES' }))
      : calls.readdir(path, ...rest);
  return { ...calls, readdir };
});

let home: string;
let root: string;
let index: ProjectFileIndex;
let changed: (string[] | null)[];

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'index-')));
  root = join(home, 'app');
  changed = [];
  index = new ProjectFileIndex((_key, directories) => void changed.push(directories));
});
afterEach(() => {
  index.dispose('p');
  rmSync(home, { recursive: true });
});

function write(...paths: string[]): void {
  for (const path of paths) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), '');
  }
}

const find = async (query: string, category: 'all' | 'rules' = 'all', name?: string): Promise<string[]> =>
  (await index.search('p', root, query, category, name)).map(
    ({ path, kind, ignored }) => `${path}${kind === 'directory' ? '/' : ''}${ignored ? ' ignored' : ''}`,
  );
const git = (...args: string[]) =>
  execFileSync('git', ['-C', root, '-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args]);

test('names, folders and every word of a query decide what comes first', async () => {
  write('src/logo.png', 'src/notes.txt', 'docs/src-notes.md', 'README.md', 'a/b.txt', 'a/c.txt');
  expect(await find('src/')).toEqual(['src/', 'src/logo.png', 'src/notes.txt']);
  expect(await find('src')).toEqual(['src/', 'docs/src-notes.md', 'src/logo.png', 'src/notes.txt']);
  expect(await find('READ')).toEqual(['README.md']);
  expect(await find('notes md')).toEqual(['docs/src-notes.md']);
  expect(await find('a txt')).toEqual(['a/b.txt', 'a/c.txt']);
  expect(await find('shop logo', 'all', 'Web Shop')).toEqual(['src/logo.png']);
});

test('a file is found beside any number of folders of that name', async () => {
  write('tests.md', ...Array.from({ length: 70 }, (_, number) => `package${number}/test/index.ts`));
  const found = await find('test');
  expect([found.length, found.includes('tests.md')]).toEqual([60, true]);
});

test('a name is found however its letters and accents are written', async () => {
  write('İstanbul.md', 'U\u0308bersicht.md', 'résumé.md', '設計書.md', 'soupe à l’oignon.md');
  for (const [query, name] of [
    ['istanbul', 'İstanbul.md'],
    ['ubersicht', 'U\u0308bersicht.md'],
    ['ÜBER', 'U\u0308bersicht.md'],
    ['re\u0301sume', 'résumé.md'],
    ['計書', '設計書.md'],
    ["a l'oignon", 'soupe à l’oignon.md'],
  ] as const)
    expect(await find(query)).toEqual([name]);
});

test('files that tell agents how to work are found by an empty query', async () => {
  write('x.mdc', 'rules/a.md', 'skills/b.md', '.github/copilot-instructions.md', 'AGENTS.md', 'main.ts');
  expect(await find('', 'rules')).toEqual([
    'AGENTS.md',
    '.github/copilot-instructions.md',
    'skills/b.md',
    'rules/a.md',
    'x.mdc',
  ]);
});

test.each(['with git', 'without git'])(
  'a project %s is listed without what is built, fetched or outside of it',
  async (kind) => {
    write(
      'src/main.ts',
      'src/node_modules/x.ts',
      'dist/x.ts',
      '.tdl/tmp/x.ts',
      'sub/.tdl/tmp/x.ts',
      'logs/x.ts',
      'gone/x.ts',
      '../outside/x.ts',
    );
    writeFileSync(join(root, '.gitignore'), 'logs\n');
    if (kind === 'with git') {
      git('init', '-q');
      git('add', '-A');
      rmSync(join(root, 'gone'), { recursive: true });
      expect(await find('x.ts')).toEqual(['logs/x.ts ignored', 'sub/.tdl/tmp/x.ts']);
      expect(await find('logs/')).toEqual(['logs/ ignored', 'logs/x.ts ignored']);
    } else {
      symlinkSync('../outside', join(root, 'away'));
      symlinkSync('..', join(root, 'src/back'));
      expect(await find('x.ts')).toEqual(['gone/x.ts', 'logs/x.ts', 'sub/.tdl/tmp/x.ts']);
    }
  },
);

test('the list follows the disk', async () => {
  write('old/a.ts', 'old/deep/b.ts', '../moved/in/c.ts');
  expect(await find('.ts')).toEqual(['old/a.ts', 'old/deep/b.ts']);
  write('new/place/d.ts');
  renameSync(join(home, 'moved'), join(root, 'moved'));
  rmSync(join(root, 'old/deep'), { recursive: true });
  await vi.waitFor(
    async () => expect(await find('.ts')).toEqual(['moved/in/c.ts', 'new/place/d.ts', 'old/a.ts']),
    5_000,
  );

  // A folder in the place of another holds what it holds, and is heard like any.
  write('../other/e.ts');
  renameSync(join(root, 'old'), join(home, 'old'));
  renameSync(join(home, 'other'), join(root, 'old'));
  await vi.waitFor(async () => expect(await find('old/ .ts')).toEqual(['old/e.ts']));
  write('old/f.ts');
  await vi.waitFor(async () => expect(await find('old/ .ts')).toEqual(['old/e.ts', 'old/f.ts']));
  expect(changed.at(-1)).toEqual(['old']);
});

test('what can be read is listed, and a search that finds nothing names the folders that can not', async () => {
  write('locked/a.txt', 'open/b.txt');
  unreadable.add(join(root, 'locked'));
  expect(await find('b.txt')).toEqual(['open/b.txt']);
  await expect(find('a.txt')).rejects.toThrow("can't be read were left out: locked.");
  index.dispose('p');
  git('init', '-q');
  writeFileSync(join(root, '.git/index'), 'broken');
  expect(await find('b.txt')).toEqual(['open/b.txt']);
});

test('the app sees its own change at once, and a storm of others after it', async () => {
  write('a.ts');
  await find('');
  write('b.ts');
  index.invalidate('p');
  expect(await find('.ts')).toEqual(['a.ts', 'b.ts']);
  for (let folder = 0; folder < 30; folder += 1)
    for (let file = 0; file < 400; file += 1) write(`many/${folder}/${file}.js`);
  rmSync(join(root, 'many/7'), { recursive: true });
  write('last.ts');
  await vi.waitFor(async () => {
    expect(await find('.ts')).toEqual(['a.ts', 'b.ts', 'last.ts']);
    expect(await find('many/ 399.js')).toHaveLength(29);
  });
});
