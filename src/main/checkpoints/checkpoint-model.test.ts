/*
 * Runs a seeded random mix of edits, turns, undos and redos through a real `CheckpointManager` in
 * a temporary folder. `files` is the state expected now, and `turns` remembers that map from
 * around each turn and which paths are undone, which is enough to predict any later move. Edits
 * write disk and map together, while turns and moves also compare what the manager reports. Each
 * step builds on the one before, so they run strictly one after another.
 */
import { execFileSync } from 'node:child_process';
import {
  globSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { CHANGED_SINCE, GONE_SINCE } from '../../lib/types/turn-undo.ts';
import { testDatabase } from '../database/test-database.ts';
import { CheckpointManager } from './checkpoint-manager.ts';

const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
/**
 * `__proto__` is a valid file name that a plain object filled by assignment would take for its
 * prototype.
 */
const PATHS = ['a', 'b', 'c.log', 'deep/d', 'deep/er/e', 'deep/er/f', 'x y', '__proto__'];
/** Of few sizes, so that only the content tells many of them apart. */
const CONTENTS = ['', '1', '2', '3\n', '4\n', '5\0', 'six\nlines\n'];

type Files = Map<string, string>;

/**
 * `before` and `after` are copies, so later edits don't reach them; `undone` holds the part of
 * `changed` that is undone at present.
 */
interface Turn {
  id: string;
  before: Files;
  after: Files;
  changed: string[];
  undone: Set<string>;
}

/** The same numbers for the same seed. */
function numbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The mask keeps 31 bits, so the quotient stays below 1 and the result below `below`. Seed 1
    // gives 1103527590, about 0.514 of the range, so the first `next(10)` is 5 and the run starts
    // with a turn.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fff_ffff;
    return Math.floor((state / 0x8000_0000) * below);
  };
}

// Every step is tried on the folder and on a plain map of its files, and both must tell the same.
test.each([
  { seed: 1, inRepository: false, steps: 250 },
  { seed: 2, inRepository: false, steps: 250 },
  { seed: 3, inRepository: true, steps: 60 },
])('edits, turns, undo and redo in any order (%o)', { timeout: 120_000 }, async ({ seed, inRepository, steps }) => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'model-')));
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
  const project = join(root, 'project');
  mkdirSync(project);
  if (inRepository) execFileSync('git', ['init', '-q'], { cwd: project });
  using database = await testDatabase();
  const manager = new CheckpointManager(database, SILENT);
  const place = { projectId: 'p', threadId: 't', projectPath: project };
  const next = numbers(seed);
  const pick = <T>(items: readonly T[]) => items[next(items.length)] as T;
  const files: Files = new Map();
  const turns: Turn[] = [];

  const edit = () => {
    const path = pick(PATHS);
    // The path may not exist yet; `force` and `Map.delete` both let that pass.
    if (next(3) === 0) {
      files.delete(path);
      rmSync(join(project, path), { force: true });
      return;
    }
    // The same content in two places would be a file that was moved, whose places go together.
    const content = path + pick(CONTENTS);
    files.set(path, content);
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), content);
  };
  // Folders are left out because deleting their last file leaves them behind, and the map knows
  // only files.
  const onDisk = () =>
    new Map(
      globSync('**/*', { cwd: project, exclude: ['**/.git'] })
        .filter((path) => lstatSync(join(project, path)).isFile())
        .map((path) => [path, readFileSync(join(project, path), 'utf8')]),
    );

  const runTurn = async () => {
    const running = await manager.beginTurn({ ...place, label: 'Turn', includeGitMetadata: true });
    const before = new Map(files);
    for (let edits = next(5); edits > 0; edits -= 1) edit();
    const done = await manager.completeTurn({ ...place, turnId: running.id, status: 'completed' });
    // Both key sets are needed to find created and deleted files. A path edited and then put back
    // compares equal and must not be reported.
    const changed = [...new Set([...before.keys(), ...files.keys()])]
      .filter((path) => before.get(path) !== files.get(path))
      .toSorted();
    expect(done.changes.map(({ path }) => path)).toEqual(changed);
    turns.push({ id: done.id, before, after: new Map(files), changed, undone: new Set() });
  };

  const move = async (turn: Turn, isUndo: boolean) => {
    const movable = turn.changed.filter((path) => turn.undone.has(path) !== isUndo);
    const selected = movable.filter(() => next(2) === 0);
    if (selected.length === 0) return;
    const [from, to] = isUndo ? [turn.after, turn.before] : [turn.before, turn.after];
    // A file moves if it still is as the move expects or already is as the move would leave it.
    // With `a` changed from `a1` to `a2`, an undo accepts either, but leaves `a3` alone. A missing
    // file compares as undefined.
    const isMovable = (path: string) => [from.get(path), to.get(path)].includes(files.get(path));
    const { left } = await manager.undoTurn('p', 't', turn.id, isUndo ? 'before' : 'after', { paths: selected });
    const reasonOf = (path: string) => (files.has(path) ? CHANGED_SINCE : GONE_SINCE);
    expect(left).toEqual(selected.filter((path) => !isMovable(path)).map((path) => ({ path, reason: reasonOf(path) })));
    for (const path of selected.filter(isMovable)) {
      const content = to.get(path);
      if (content === undefined) files.delete(path);
      else files.set(path, content);
      if (isUndo) turn.undone.add(path);
      else turn.undone.delete(path);
    }
    const stored = (await manager.list('p', 't')).find(({ id }) => id === turn.id);
    expect(stored?.rolledBackPaths ?? []).toEqual([...turn.undone].toSorted());
  };

  try {
    for (let step = 0; step < steps; step += 1) {
      // 0 to 2 edits, 3 to 5 runs a turn, 6 and 7 undo, 8 and 9 redo; without any turn yet, a move
      // becomes a turn.
      const action = next(10);
      if (action < 3) edit();
      else if (action < 6 || turns.length === 0) await runTurn();
      else await move(pick(turns.slice(-6)), action < 8);
      expect(onDisk()).toEqual(files);
    }
  } finally {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  }
});
