import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { testDatabase } from '../database/test-database.ts';
import { CheckpointManager } from './checkpoint-manager.ts';

// On a disk that takes "readme.md" for "README.md", as most of macOS and Windows are. Here its part is played by a folder.

const disk = vi.hoisted(() => {
  type Call = (...args: unknown[]) => unknown;
  const folder = { path: '' };
  /** What stands at a path, by the name that it has there. */
  const placeOf = (path: unknown, list: (folder: string) => string[]): unknown => {
    if (!folder.path || typeof path !== 'string' || !path.startsWith(`${folder.path}/`)) return path;
    let place = folder.path;
    for (const name of path.slice(place.length + 1).split('/')) {
      let names: string[] = [];
      try {
        names = list(place);
      } catch {
        // Nothing is in there.
      }
      place += `/${names.find((each) => each.toLowerCase() === name.toLowerCase()) ?? name}`;
    }
    return place;
  };
  const wrap = (calls: object, list: (folder: string) => string[]): object =>
    Object.fromEntries(
      Object.entries(calls).map(([name, call]: [string, unknown]) => [
        name,
        typeof call === 'function' && /^[a-z]/.test(name) && !name.startsWith('mkdtemp')
          ? (first: unknown, ...rest: unknown[]) => (call as Call)(placeOf(first, list), ...rest)
          : call,
      ]),
    );
  return { folder, wrap };
});
vi.mock('node:fs', async (load) => {
  const calls = await load<typeof import('node:fs')>();
  return { ...calls, ...disk.wrap(calls, (folder) => calls.readdirSync(folder)) };
});
vi.mock('node:fs/promises', async (load) => {
  const { readdirSync: list } = await vi.importActual<typeof import('node:fs')>('node:fs');
  const calls = await load<typeof import('node:fs/promises')>();
  return { ...calls, ...disk.wrap(calls, (folder) => list(folder)) };
});

const root = realpathSync(mkdtempSync(join(tmpdir(), 'case-')));
vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

const FILES = ['Readme.md', 'Docs/a.md', 'notes.md'];
const listed = (): string[] => readdirSync(disk.folder.path, { recursive: true }).map(String).toSorted();

test('what got another name that differs in case alone gets its old one back, and nothing is lost', async () => {
  disk.folder.path = join(root, 'project');
  const at = (path: string) => join(disk.folder.path, path);
  for (const path of FILES) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), path);
  }
  const before = listed();
  using database = await testDatabase();
  const manager = new CheckpointManager(database, { dev() {}, info() {}, error() {} });
  const place = { projectId: 'p', threadId: 't', projectPath: disk.folder.path };
  const { id } = await manager.beginTurn({ ...place, label: 'Rename', includeGitMetadata: false });
  renameSync(at('Readme.md'), at('README.md'));
  renameSync(at('Docs'), at('docs'));
  rmSync(at('notes.md'));
  const after = listed();
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: {} });

  for (const [side, names] of [
    ['before', before],
    ['after', after],
  ] as const) {
    expect((await manager.undoTurn('p', 't', id, side)).left).toEqual([]);
    expect(listed()).toEqual(names);
  }
  writeFileSync(at('NOTES.md'), 'mine');
  const left = [{ path: 'notes.md', reason: 'something else stands in its way' }];
  expect(await manager.planUndo('p', 't', id, 'before')).toMatchObject({ left });
  expect(await manager.undoTurn('p', 't', id, 'before')).toMatchObject({ left });
  expect(FILES.map((path) => readFileSync(at(path), 'utf8'))).toEqual(['Readme.md', 'Docs/a.md', 'mine']);
});
