/*
 * Drives the checkpoint channels from end to end, with a real `CheckpointManager`, a test database
 * and a project in a temporary folder. A map stands in for the IPC layer, and `ask` calls the
 * handlers through it. The steps build on each other: one turn changes a file and is undone and
 * redone, then a second turn moves that same file. Each expectation on the disk therefore depends
 * on the step before it.
 */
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
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { testDatabase } from '../database/test-database.ts';
import { CheckpointManager } from '../checkpoints/checkpoint-manager.ts';
import type { CheckpointHandlerContext } from './checkpoint-handlers.ts';
import { registerCheckpointHandlers } from './checkpoint-handlers.ts';

test('a page lists the changes of turns, looks at them, undoes and redoes them', async () => {
  // The temporary folder can itself be a symbolic link, as on macOS, so its real path is taken
  // before any path is built on it.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'channels-')));
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
  const log = { dev: () => {}, info: () => {}, error: () => {} };
  using database = await testDatabase();
  const checkpointManager = new CheckpointManager(database, log);
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const ipc: CheckpointHandlerContext['ipc'] = {
    // Puts an empty event in front of the arguments, because the handlers expect one first.
    handle: (channel, handler) =>
      void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, [{}, ...args])),
  };
  const announced: string[] = [];
  // Holds only what the test compares; the handler passes it through as it is.
  const active = { id: 'running', status: 'active' } as TurnCheckpointSummary;
  registerCheckpointHandlers({
    ipc,
    log,
    checkpointManager,
    activeTurns: { activeTurnChangeSummary: async (_project, thread) => (thread === 't' ? active : null) },
    announceCheckpoint: (_project, _thread, checkpoint) => void announced.push(checkpoint),
  });
  // Fills in project `p` and thread `t`, so callers give only what follows those two IDs.
  const ask = async (channel: string, ...args: unknown[]) => handlers.get(`checkpoint:${channel}`)?.('p', 't', ...args);
  try {
    const file = join(root, 'project/a.txt');
    mkdirSync(join(root, 'project'));
    writeFileSync(file, 'one\n');
    const turn = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
    const { id } = await checkpointManager.beginTurn({
      ...turn,
      label: 'Change it',
      includeGitMetadata: false,
      sourceMessageId: 'prompt',
    });
    writeFileSync(file, 'two\n');
    await checkpointManager.completeTurn({ ...turn, turnId: id, status: 'completed' });

    // `all` is not a number, so the handler drops it and lists without a limit.
    const [summary] = (await ask('list', 'all')) as TurnCheckpointSummary[];
    expect(summary).toMatchObject({
      id,
      label: 'Change it',
      sourceMessageId: 'prompt',
      changes: [{ path: 'a.txt', kind: 'modified', additions: 1, deletions: 1 }],
    });
    expect([await ask('latestSummary'), await ask('activeSummary')]).toEqual([summary, active]);
    expect(await ask('diff', id, 'a.txt')).toMatchObject({ before: 'one\n', after: 'two\n' });
    // The turn was completed above, so its live diff is refused although its stored diff was just
    // answered.
    await expect(ask('liveDiff', id, 'a.txt')).rejects.toThrow('Turn checkpoint is no longer active');

    expect(await ask('rollback', id)).toMatchObject([{ status: 'rolled_back', rolledBackPaths: ['a.txt'] }]);
    expect(readFileSync(file, 'utf8')).toBe('one\n');
    expect(await ask('redoPaths', id, ['a.txt'])).toMatchObject([{ status: 'completed' }]);
    // One announcement for the undo and one for the redo.
    expect(announced).toEqual([id, id]);
    await expect(ask('rollbackPaths', id, [])).rejects.toThrow('Select at least one checkpoint path to restore');
    await expect(ask('rollbackPaths', '../x', ['a.txt'])).rejects.toThrow('Checkpoint ID');
    await expect(ask('rollbackPaths', id, ['b.txt'])).rejects.toThrow('Path is not part of this checkpoint: b.txt');
    // None of the three refused requests touched the file; it still holds what the redo wrote.
    expect(readFileSync(file, 'utf8')).toBe('two\n');

    // A moved file is in one of its places, whichever of them is named.
    const move = await checkpointManager.beginTurn({ ...turn, label: 'Move it', includeGitMetadata: false });
    renameSync(file, join(root, 'project/b.txt'));
    await checkpointManager.completeTurn({ ...turn, turnId: move.id, status: 'completed' });
    // Names the new place to undo the move; the redo below names the old one. Either way exactly
    // one file remains.
    await ask('rollbackPaths', move.id, ['b.txt']);
    expect(readdirSync(join(root, 'project'))).toEqual(['a.txt']);
    await ask('redoPaths', move.id, ['a.txt']);
    expect(readdirSync(join(root, 'project'))).toEqual(['b.txt']);
    // Changed after the redo, so the undo must leave it alone and report it under `left`.
    writeFileSync(join(root, 'project/b.txt'), 'mine');
    const [moved] = (await ask('rollbackPaths', move.id, ['b.txt'])) as TurnCheckpointSummary[];
    expect(moved).toMatchObject({ id: move.id, left: [{ path: 'b.txt', reason: 'changed since' }] });
  } finally {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  }
});
