/*
 * Runs whole turns of a CheckpointManager against a real temporary folder, real git repositories
 * and a test database, and checks which changes are credited to a turn and what undo and redo put
 * back. Most tests follow one path: fill the folder, begin a turn, change files, end the turn,
 * then compare the listed changes and the bytes on disk. The helpers read the shared variables for
 * root, project, database and manager when they are called, so a test moves to another folder or
 * starts a new manager by assigning them. Crashes, power failures and parallel programs are
 * imitated by editing rows, cutting files short, shifting clocks or building a second store on the
 * same database.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { isolateGit, TestRepository } from '../../../test/support/git-repository.ts';
import type { ListedTurns, ToolSource, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import { CHANGED_SINCE } from '../../lib/types/turn-undo.ts';
import type { CompleteTurnOptions } from './turn-checkpoints.ts';
import { Database } from '../database/database.ts';
import { moveProjectRows } from '../database/moved-project.ts';
import { testDatabase } from '../database/test-database.ts';
import { changeByHand, gitByHand, moveByHand } from './changes-by-hand.ts';
import { CheckpointConnection } from './checkpoint-connection.ts';
import { pruneUnusedBlobs } from './checkpoint-maintenance.ts';
import { CheckpointManager } from './checkpoint-manager.ts';
import { CheckpointStore } from './checkpoint-store.ts';
import { OpeningFiles } from './opening-files.ts';

isolateGit();
/**
 * Swallows log output, so tests that provoke failures on purpose stay quiet.
 */
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };

/**
 * Shared by the helpers below and set anew before each test. Several tests assign project or
 * manager themselves. The helpers look the values up at call time, so such an assignment takes
 * effect from the next call on.
 */
let root: string;
let project: string;
let database: Database & Disposable;
let manager: CheckpointManager;

// The temporary path is resolved first, because on some systems it leads through a link and would
// then differ from the real path of the same folder. The config root is stubbed before the manager
// is built, and it lies beside the project rather than in it, so what is stored there is no file
// of the project.
beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'turns-')));
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
  project = join(root, 'project');
  mkdirSync(project);
  database = await testDatabase();
  manager = new CheckpointManager(database, SILENT);
});
// The database is released before the folder goes, and the stubbed environment is put back so that
// a changed HOME or commit date can't reach the next test. With force, removal also succeeds where
// a test has already taken the files away.
afterEach(() => {
  database[Symbol.dispose]();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

/** What the process knew is forgotten. */
function restart(): void {
  // The database and the files below the config root stay, so whatever the new manager knows it
  // has to read from there. The process is the same one, so an owner number stored earlier still
  // matches it. Tests that need a foreign owner change the row themselves.
  manager = new CheckpointManager(database, SILENT);
}

/**
 * Sets the times of the direct entries to the epoch, which stands in for waiting until they count
 * as old. It doesn't go into subfolders, so blobs/batches has to be named itself, and a folder
 * that doesn't exist throws.
 */
function makeOld(folder: string): void {
  const path = join(root, 'config/projects/p', folder);
  for (const name of readdirSync(path)) utimesSync(join(path, name), 0, 0);
}

/**
 * Creates missing parent folders and replaces existing content. Writing goes through a symbolic
 * link to its target, so a test that wants a plain file in place of a link, or the reverse, has to
 * remove the entry first.
 */
function write(files: Record<string, string>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), content);
  }
}
const read = (path: string) => readFileSync(join(project, path), 'utf8');
/**
 * Has no force option, so a path that is not there throws and a mistake in a test's setup shows at
 * once. Passing a single dot removes the project folder itself, which some tests use to let it
 * vanish.
 */
const remove = (path: string) => rmSync(join(project, path), { recursive: true });
const git = (...args: string[]) => execFileSync('git', args, { cwd: project, stdio: 'ignore' });
/**
 * Keeps the order of the list, so comparing the result checks the order of the changes as well as
 * their kinds and paths.
 */
const changesOf = ({ changes }: TurnCheckpoint) => changes.map(({ kind, path }) => `${kind} ${path}`);

/** As the stored conversation does. */
const tellOfWriting = (threadId: string, ...paths: string[]) => tellOfCalls(threadId, 'completed', paths);
/**
 * Stores one assistant message with a tool part per path, in the shape from which a stopped or
 * crashed turn later learns what its agent wrote. Foreign keys are switched off because most tests
 * have no row for the thread. The message is dated a millisecond ahead, so it lies after a turn
 * that began within the same millisecond. Nothing is written to the named files.
 */
function tellOfCalls(threadId: string, status: string, paths: readonly string[]): void {
  database.run('PRAGMA foreign_keys = OFF');
  database.run(
    "INSERT INTO agent_messages (id, thread_id, role, parts, created_at) VALUES (?, ?, 'assistant', ?, ?)",
    `message of ${paths.join()}`,
    threadId,
    JSON.stringify(
      paths.map((path) => ({
        type: 'tool',
        id: 'part',
        messageID: 'm',
        callID: 'c',
        tool: 'Write',
        state: { status, input: { file_path: join(project, path) } },
      })),
    ),
    Date.now() + 1,
  );
}

/**
 * Without a source message the turn belongs to no prompt. With one, a second call for the same
 * prompt can take up an interrupted turn instead of opening a new one, which the tests on repeated
 * prompts rely on.
 */
const begin = (threadId = 't', sourceMessageId?: string, projectId = 'p') =>
  manager.beginTurn({
    projectId,
    threadId,
    projectPath: project,
    label: 'Do it',
    includeGitMetadata: true,
    sourceMessageId,
  });
/**
 * Takes the ids from the checkpoint but the folder from the shared variable, so a test that has
 * switched project must switch back before it ends a turn of the earlier folder.
 */
const end = ({ id: turnId, projectId, threadId }: TurnCheckpoint, options: CompleteTurnOptions = {}) =>
  manager.completeTurn({ projectId, threadId, turnId, projectPath: project, status: 'completed', options });

/**
 * The work has to be synchronous: its result is not awaited, so the turn would end before anything
 * asynchronous had been written.
 */
async function turn(work: () => void): Promise<TurnCheckpoint> {
  const running = await begin();
  work();
  return end(running);
}

/** All that the turn changed, or some of it. Answers the turn then, and what stayed as it was. */
async function move(side: 'before' | 'after', threadId: string, turnId: string, chosen?: string[]) {
  // Looks the turn up afresh at each call, because its status and its undone paths change in
  // between and the object a test holds doesn't follow.
  const find = async () => (await manager.list('p', threadId)).find(({ id }) => id === turnId);
  // For an unknown turn this leaves paths undefined and still calls undoTurn, so the caller sees
  // the manager's own error, such as "Turn checkpoint not found: other", and not a failure in this
  // helper.
  const paths = chosen ?? (await find())?.changes.map(({ path }) => path);
  const { left } = await manager.undoTurn('p', threadId, turnId, side, { paths });
  return { ...(await find())!, left };
}
const rollBack = (threadId: string, turnId: string, paths?: string[]) => move('before', threadId, turnId, paths);
/**
 * Redo is the same move towards the other side, here with the thread fixed to t. Turns of other
 * threads can't be redone through it.
 */
const redo = (turnId: string, paths?: string[]) => move('after', 't', turnId, paths);

/**
 * Builds the reference to a tool call that proves a change. Tests pass it as a change source,
 * mostly together with the same path in precisePaths, which makes the claim stronger than a source
 * alone.
 */
const source = (tool: string): ToolSource => ({
  tool,
  toolPartId: `part-${tool}`,
  messageId: 'm',
  callId: 'c',
  status: 'completed',
  verification: 'tool-target-and-content',
});

test('a turn that is stopped while its files are read, or while another one reads them, leaves nothing', async () => {
  write(Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`usr/lib/${index}`, String(index)])));
  const [reading, waiting] = [begin(), begin('u')];
  // The handlers are attached before anything is stopped, so the rejection of the first turn
  // doesn't count as unhandled while the test is still waiting for the second.
  const ended = Promise.allSettled([reading, waiting]);
  await manager.stopBeginning('u');
  await expect(waiting).rejects.toThrow('aborted');
  await manager.stopBeginning('t');
  expect((await ended)[0].status).toBe('rejected');
  expect((await manager.activeTurnThreadIds('p')).size).toBe(0);
  // A stopped beginning must not block the next one. This fresh turn reads the 60 files again, and
  // the stock afterwards names usr/lib as the largest folder with exactly those 60.
  await end(await begin());
  expect(await manager.takingStock('p')).toEqual({ files: 60, largest: { folder: 'usr/lib', files: 60 } });
});

// Runs the tests inside twice, since a folder with git and one without it must give the same lists
// and the same undo.
describe.each([
  ['in a repository', true],
  ['in a plain folder', false],
])('%s', (_name, inRepository) => {
  beforeEach(() => {
    if (inRepository) git('init', '-q');
  });

  // Covers the kinds of change in one turn. A rename shows as a deletion and a creation, a changed
  // mode as a modification, and a link as a file of its own. The file rewritten with equal content
  // and the one in node_modules are missing from the list, although both were written.
  test('a turn lists exactly what it did, and undo and redo move exactly that', async () => {
    write({
      'edited.txt': 'one\ntwo\n',
      'deleted.bin': 'a\0b',
      'old/name.txt': 'moved',
      'run.sh': 'x',
      'same.txt': 'same',
      'package.json': '{}',
      'node_modules/dep/index.js': 'old',
    });
    const done = await turn(() => {
      write({
        'edited.txt': 'one\n2\nthree\n',
        'new/file.txt': 'new\n',
        'node_modules/dep/index.js': 'new',
        'same.txt': 'same',
      });
      remove('deleted.bin');
      renameSync(join(project, 'old'), join(project, 'lib'));
      chmodSync(join(project, 'run.sh'), 0o755);
      symlinkSync('same.txt', join(project, 'link'));
    });
    expect(changesOf(done)).toEqual([
      'deleted deleted.bin',
      'modified edited.txt',
      'created lib/name.txt',
      'created link',
      'created new/file.txt',
      'deleted old/name.txt',
      'modified run.sh',
    ]);
    expect(done.lineStats).toMatchObject({
      'edited.txt': { additions: 2, deletions: 1 },
      'new/file.txt': { additions: 1, deletions: 0 },
    });
    // The totals fit the single files: edited.txt gives 2 added and 1 deleted, new/file.txt 1
    // added, lib/name.txt and link 1 added each, old/name.txt 1 deleted. That makes 5 and 2. The
    // binary file and the changed mode count as files, which brings the number to 7, but add no
    // lines.
    expect(done.breakdown).toMatchObject({ totalFiles: 7, additions: 5, deletions: 2 });

    write({ 'later.txt': 'mine' });
    const undone = await rollBack('t', done.id);
    expect([undone.status, undone.rolledBackPaths?.length]).toEqual(['rolled_back', 7]);
    expect([read('edited.txt'), read('deleted.bin'), read('old/name.txt'), read('later.txt')]).toEqual([
      'one\ntwo\n',
      'a\0b',
      'moved',
      'mine',
    ]);
    // Folders that existed only for files of the turn have to go as well, so lib and new are
    // checked and not just what was in them.
    expect(['lib', 'link', 'new'].map((path) => existsSync(join(project, path)))).toEqual([false, false, false]);
    // A second undo of the same turn changes nothing and keeps the time of the first one.
    expect((await rollBack('t', done.id)).rolledBackAt).toBe(undone.rolledBackAt);

    // Redoing two of the seven paths leaves the turn marked as rolled back. It counts as completed
    // again once the remaining ones have been redone too.
    const redone = await redo(done.id, ['edited.txt', 'deleted.bin']);
    expect([redone.status, read('edited.txt'), existsSync(join(project, 'deleted.bin'))]).toEqual([
      'rolled_back',
      'one\n2\nthree\n',
      false,
    ]);
    expect((await redo(done.id)).status).toBe('completed');
    expect(read('lib/name.txt')).toBe('moved');
  });

  // Undo and redo may replace a file only while it still is what the last move or the turn left
  // there. The test goes through ways to break that: other text, a very large file, and a link in
  // place of a deleted or of a modified file.
  test('a file that changed since is left alone, whatever it has become', async () => {
    write({ 'a.txt': 'a', 'b.txt': 'b', 'gone.txt': 'gone', 'link.txt': 'l' });
    const done = await turn(() => {
      write({ 'a.txt': 'A', 'b.txt': 'B', 'fresh.txt': 'fresh', 'link.txt': 'L' });
      remove('gone.txt');
    });
    const stays = (path: string) => [{ path, reason: CHANGED_SINCE }];
    const paths = done.changes.map(({ path }) => path);
    // Planning computes what would be left without touching the folder, so it can be asked again
    // after each change by hand.
    const left = async () => (await manager.planUndo('p', 't', done.id, 'before', { paths })).left;
    write({ 'b.txt': 'edited by hand' });
    expect(await left()).toEqual(stays('b.txt'));
    // Putting B back makes b.txt movable again, since the comparison goes by content and not by
    // the time of writing. In the same step gone.txt, which the turn had deleted, returns as a 17
    // MiB file and becomes the one to leave alone.
    write({ 'b.txt': 'B', 'gone.txt': 'x'.repeat(17 * 1024 * 1024) });
    expect(await left()).toEqual(stays('gone.txt'));
    remove('gone.txt');
    symlinkSync('a.txt', join(project, 'gone.txt'));
    expect(await left()).toEqual(stays('gone.txt'));
    remove('gone.txt');
    remove('link.txt');
    symlinkSync('a.txt', join(project, 'link.txt'));
    expect((await rollBack('t', done.id)).left).toEqual(stays('link.txt'));
    write({ 'a.txt': 'mine' });
    expect((await redo(done.id, ['a.txt'])).left).toEqual(stays('a.txt'));
    expect([read('a.txt'), read('b.txt'), read('gone.txt')]).toEqual(['mine', 'b', 'gone']);
  });

  // The state is built by hand: a.txt and gone.txt are already back, fresh.txt is already removed,
  // and b.txt still holds B. The stored note names the side and the paths, from which the next
  // undo knows that those three were moved by the earlier attempt. Redo must therefore bring back
  // all four, not just b.txt.
  test('an undo that was cut off in the middle is carried on with, and can be taken back as a whole', async () => {
    write({ 'a.txt': 'a', 'gone.txt': 'gone', 'b.txt': 'b' });
    const done = await turn(() => {
      write({ 'a.txt': 'A', 'b.txt': 'B', 'fresh.txt': 'fresh' });
      remove('gone.txt');
    });
    write({ 'a.txt': 'a', 'gone.txt': 'gone' });
    remove('fresh.txt');
    const paths = done.changes.map(({ path }) => path);
    const note = { projectId: 'p', threadId: 't', turnId: done.id, side: 'before', paths, pid: 0, at: 0 };
    database.run('INSERT INTO maintenance_meta (key, value) VALUES (?, ?)', `restore:${done.id}`, JSON.stringify(note));
    expect((await rollBack('t', done.id)).status).toBe('rolled_back');
    expect(read('b.txt')).toBe('b');
    await redo(done.id);
    expect([read('a.txt'), read('b.txt'), read('fresh.txt'), existsSync(join(project, 'gone.txt'))]).toEqual([
      'A',
      'B',
      'fresh',
      false,
    ]);
  });

  test('an undo whose end was never written down is finished later, without the files that changed since', async () => {
    write({ 'a.txt': 'a', 'b.txt': 'b' });
    const done = await turn(() => write({ 'a.txt': 'A', 'b.txt': 'B', 'fresh.txt': 'fresh', 'other.txt': 'other' }));
    // Fails only statements that touch turn_checkpoints and passes the others to the real method
    // through the prototype. The note about the running undo is therefore stored and the files are
    // moved, while the result of the undo is not.
    const run = vi.spyOn(database, 'run').mockImplementation((sql, ...params) => {
      if (/turn_checkpoints/.test(sql)) throw new Error('database or disk is full');
      return Database.prototype.run.call(database, sql, ...params);
    });
    await expect(rollBack('t', done.id)).rejects.toThrow('disk is full');
    run.mockRestore();
    // As if the app had ended before it came to these.
    write({ 'b.txt': 'B', 'fresh.txt': 'mine' });
    restart();
    // Another program has the number of its process since the computer started anew, and another undo has lost its folder.
    database.run(
      `UPDATE maintenance_meta SET value = json_set(value, '$.pid', ${process.ppid}, '$.at', 0) WHERE key LIKE 'restore:%'`,
    );
    // Copies the note for a made-up turn 0, whose folder is then set to one that doesn't exist.
    // This restore can't be finished, and it must not keep the other one from being finished.
    database.run(
      `INSERT INTO maintenance_meta SELECT 'restore:0', json_set(value, '$.turnId', '0') FROM maintenance_meta
      WHERE key LIKE 'restore:%'`,
    );
    database.run(`INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data)
      SELECT '0', project_id, thread_id, 0, json_set(data, '$.id', '0', '$.before.projectRoot', '/gone') FROM turn_checkpoints`);
    // Finishing moves b.txt from B back to b and finds a.txt already done. fresh.txt holds text
    // that the turn did not write, so it stays. With one path of four left, the turn is still
    // shown as completed, and the three others are listed as undone.
    await manager.finishRestores();
    expect([read('a.txt'), read('b.txt'), read('fresh.txt')]).toEqual(['a', 'b', 'mine']);
    const [shown] = await manager.listSummaries('p', 't');
    expect([shown?.status, shown?.rolledBackPaths]).toEqual(['completed', ['a.txt', 'b.txt', 'other.txt']]);
    // A restore is finished once. If its note outlived the first call, the second one would write
    // over what the user has saved since.
    write({ 'a.txt': 'later' });
    await manager.finishRestores();
    expect(read('a.txt')).toBe('later');
  });

  test('a turn ends once, and its undo deletes nothing that was there before it', async () => {
    write({ 'a.txt': 'a' });
    const earlier = await turn(() => write({ 'mine.txt': 'm' }));
    // Until the file is older by any clock.
    await new Promise((resolve) => setTimeout(resolve, 30));
    const done = await turn(() => write({ 'a.txt': 'A', 'new.txt': 'n' }));
    // Ending a turn again answers with the changes of the first time and adds nothing that
    // happened in between.
    expect(changesOf(await end(done))).toEqual(['modified a.txt', 'created new.txt']);

    // As earlier versions stored a turn that had ended twice.
    database.run(
      "UPDATE turn_checkpoints SET data = json_set(data, '$.changes', json(?)) WHERE turn_id = ?",
      JSON.stringify([...done.changes, ...earlier.changes]),
      done.id,
    );
    // The stored list now claims that this turn created mine.txt, although an earlier turn had
    // made it. An undo that believed the list would delete the file. It has to see that the file
    // was there at the beginning, and so leaves it both here, where it is named alone, and in the
    // full undo below.
    await rollBack('t', done.id, ['mine.txt']);
    expect((await rollBack('t', done.id)).rolledBackPaths).toEqual(['a.txt', 'new.txt']);
    expect([read('a.txt'), read('mine.txt'), existsSync(join(project, 'new.txt'))]).toEqual(['a', 'm', false]);
  });

  // An undo between reopening and the second end must not be lost. a.txt stays listed as a change
  // of the turn but also as undone, and c.txt, written after the reopening, joins the list.
  test('a turn that was opened again goes on when it is undone meanwhile', async () => {
    write({ 'a.txt': 'a', 'b.txt': 'b' });
    const settled = await turn(() => write({ 'a.txt': 'A' }));
    await manager.reopenTurn('p', 't', 60_000);
    await rollBack('t', settled.id);
    write({ 'c.txt': 'c' });
    const done = await end(settled);
    expect([changesOf(done), done.rolledBackPaths]).toEqual([['modified a.txt', 'created c.txt'], ['a.txt']]);
  });

  // The content of a file is not kept when it is too large. shrinks.bin was large before the turn,
  // so its old content is lost: it moves from the changes to notKept with its size, and the undo
  // leaves it small. grows.bin was small before, so it can be undone, and the redo even returns
  // the large content. stays.bin did not change and is merely named as skipped.
  test('of files too large to keep, what is lost is named, and the rest comes back', async () => {
    const large = 'x'.repeat(17 * 1024 * 1024);
    write({ 'shrinks.bin': large, 'grows.bin': 'small', 'stays.bin': large });
    const done = await turn(() => write({ 'shrinks.bin': 'small', 'grows.bin': large }));
    expect(changesOf(done)).toEqual(['modified grows.bin']);
    expect(done.notKept).toEqual([{ path: 'shrinks.bin', kind: 'modified', reason: 'large', size: large.length }]);
    expect(done.after?.skippedFiles).toEqual(['grows.bin', 'stays.bin']);
    expect(await manager.getFileDiff('p', 't', done.id, 'grows.bin')).toMatchObject({ binary: false, truncated: true });
    await rollBack('t', done.id);
    expect([read('grows.bin'), read('shrinks.bin')]).toEqual(['small', 'small']);
    await redo(done.id, ['grows.bin']);
    expect(read('grows.bin')).toBe(large);
  });

  // The second attempt takes up the same turn and keeps its original starting point, so a.txt from
  // the first attempt and b.txt from the second end up on one card. user.txt changed between the
  // attempts and stays out. new.txt changed in that gap too, but the turn had created it, so it
  // stays in the list and is marked as unnamed.
  test('a prompt that is sent again goes on with its stopped attempt', async () => {
    write({ 'a.txt': 'a', 'b.txt': 'b', 'user.txt': 'u' });
    const first = await begin('t', 'prompt');
    write({ 'a.txt': 'A', 'new.txt': 'n' });
    const named = { evidencedPaths: new Set(['a.txt', 'b.txt', 'new.txt']) };
    const stopped = await manager.markActiveUserStopped('p', 't', named);
    expect(stopped).toMatchObject({ id: first.id, status: 'interrupted', stopReason: 'user-stop' });
    write({ 'user.txt': 'edited between the attempts', 'new.txt': 'n, and more' });
    const second = await begin('t', 'prompt');
    expect(second.id).toBe(first.id);
    write({ 'b.txt': 'B' });
    const done = await end(second, named);
    expect(changesOf(done)).toEqual(['modified a.txt', 'modified b.txt', 'created new.txt']);
    expect(done.unnamedPaths).toEqual(['new.txt']);
    expect(done).not.toHaveProperty('stopReason');
    await rollBack('t', done.id);
    expect([read('a.txt'), read('b.txt'), read('user.txt'), existsSync(join(project, 'new.txt'))]).toEqual([
      'a',
      'b',
      'edited between the attempts',
      false,
    ]);
    // A turn that was completed is not taken up again. The same prompt then opens a new one.
    expect((await begin('t', 'prompt')).id).not.toBe(first.id);
  });

  // Claims of others are stored with the turn itself and not just used once. They have to hold at
  // each of the three ends: the first one, the one after reopening, and the one after a stop and a
  // repeated prompt.
  test('what a deleted thread wrote beside a turn stays out of it when it goes on after its end', async () => {
    const settled = await begin('t', 'prompt');
    write({ 'a.txt': 'A', 'theirs.txt': 'by another thread' });
    await manager.keepForeignClaims(settled.id, new Map([['theirs.txt', Date.now()]]));
    expect(changesOf(await end(settled))).toEqual(['created a.txt']);
    await manager.reopenTurn('p', 't', 60_000);
    expect(changesOf(await end(settled))).toEqual(['created a.txt']);
    await manager.reopenTurn('p', 't', 60_000);
    await manager.markActiveUserStopped('p', 't', {});
    expect(changesOf(await end(await begin('t', 'prompt')))).toEqual(['created a.txt']);
  });

  // After the turn has ended, late.txt is written and reported by a tool, while user.txt is edited
  // without a report. The manager that still knows the earlier content of late.txt can add it to
  // the turn and restore l. After a restart that knowledge is gone, so the change is left out and
  // the undo leaves the file alone.
  test.each([
    ['with its files still in memory', false],
    ['after a restart', true],
  ])('a settled turn takes up what is reported late, %s', async (_case, hasRestarted) => {
    write({ 'a.txt': 'a', 'late.txt': 'l', 'user.txt': 'u' });
    const settled = await turn(() => write({ 'a.txt': 'A' }));
    write({ 'late.txt': 'written late', 'user.txt': 'edited after the turn' });
    // As when the user deletes another thread in another window.
    await pruneUnusedBlobs(new CheckpointStore(new CheckpointConnection(database), SILENT), 'p');
    if (hasRestarted) restart();
    const reopened = await manager.reopenTurn('p', 't', 60_000);
    expect(reopened?.id).toBe(settled.id);
    if (!hasRestarted)
      expect(await manager.changedPathsSince('p', project, settled.before)).toEqual(['a.txt', 'late.txt', 'user.txt']);
    write({ 'a.txt': 'A, and more', 'c.txt': 'c' });
    const now = { before: 'a', after: 'A, and more' };
    // While the turn is open again, the difference runs from its first beginning to what is on
    // disk now, so it spans both stretches of work.
    expect(await manager.getFileDiff('p', 't', settled.id, 'a.txt')).toMatchObject(now);
    const done = await end(settled, {
      changeSources: new Map([['late.txt', [source('Edit')]]]),
      precisePaths: new Set(['late.txt']),
    });
    expect(changesOf(done)).toEqual([
      'modified a.txt',
      'created c.txt',
      ...(hasRestarted ? [] : ['modified late.txt']),
    ]);
    await rollBack('t', done.id);
    expect(['a.txt', 'user.txt', 'late.txt'].map(read)).toEqual([
      'a',
      'edited after the turn',
      hasRestarted ? 'written late' : 'l',
    ]);
  });
});

// The folder holds ignored files and a second repository inside the first. Both are followed like
// other files, so a new file in the ignored cache folder has to appear in a turn's list, and an
// undo must not disturb the ones that were there.
describe('what git ignores, or another repository has, belongs to a project as well', () => {
  beforeEach(() => {
    git('init', '-q');
    write({
      '.gitignore': '.env\n/cache/\n*.log\n',
      '.env': 'SECRET=1',
      'cache/data': 'kept',
      'x.log': 'log',
      'a.txt': 'a',
    });
    mkdirSync(join(project, 'inner'));
    execFileSync('git', ['init', '-q'], { cwd: join(project, 'inner') });
    write({ 'inner/file': 'of another repository' });
  });
  const untouched = () =>
    expect([read('.env'), read('cache/data'), read('x.log'), read('inner/file')]).toEqual([
      'SECRET=1',
      'kept',
      'log',
      'of another repository',
    ]);

  // Each case changes what git would say about the folder in the middle of a turn. If the files
  // were listed by git's rules at either end, files would seem to appear or vanish. The expected
  // list has just the files really written, in order of their paths.
  test.each<[string, () => void, string[]]>([
    ['ignores less', () => write({ '.gitignore': '' }), ['modified .gitignore']],
    ['ignores more', () => write({ '.gitignore': '*\n', 'a.txt': 'A' }), ['modified .gitignore', 'modified a.txt']],
    ['is no repository any more', () => remove('.git'), []],
    ['holds no other repository any more', () => remove('inner/.git'), []],
  ])('a turn after which the folder %s', async (_name, work, changes) => {
    const done = await turn(() => {
      work();
      write({ 'new.txt': 'new', 'cache/more': 'ignored' });
    });
    expect(changesOf(done)).toEqual([...changes, 'created cache/more', 'created new.txt']);
    await rollBack('t', done.id);
    untouched();
    expect(read('a.txt')).toBe('a');
  });

  // The new .git folder is not listed as work of the turn, and the undo is asked for nothing but
  // .env.
  test('a turn that makes a folder a repository', async () => {
    remove('.git');
    const done = await turn(() => {
      git('init', '-q');
      write({ '.env': 'SECRET=2' });
    });
    expect(changesOf(done)).toEqual(['modified .env']);
    await rollBack('t', done.id);
    untouched();
  });

  // Here git ignores everything, and the project is a subfolder without a repository of its own.
  // Only walking the folder itself can find the change.
  test('an ignored project in the repository around it is walked', async () => {
    write({ '.gitignore': '*\n', 'nested/a.txt': 'a' });
    project = join(project, 'nested');
    expect(changesOf(await turn(() => write({ 'a.txt': 'A' })))).toEqual(['modified a.txt']);
  });
});

// The project is made the home folder, with the config root inside it. Both are stubbed before the
// manager is built again, so the new one works with these paths. Data of agents and of the app is
// left out directly under the home folder, while the same folder name inside shop is ordinary
// content. The last step shows that a work tree below the config root is still followed when it is
// the project itself.
test('what the app and agents keep in the home folder belongs to no turn there, and what projects have of them does', async () => {
  vi.stubEnv('HOME', project);
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(project, '.config/app'));
  restart();
  write({
    '.claude/history.jsonl': '1',
    '.config/app/projects/p/scope/main/a.txt': 'a',
    'shop/.claude/settings.json': '1',
  });
  const done = await turn(() => {
    write({ '.claude/history.jsonl': '2', '.claude.json': '1', '.config/app/log': '1', '.cache/x': 'x' });
    write({ 'shop/.claude/settings.json': '2' });
  });
  expect(changesOf(done)).toEqual(['modified shop/.claude/settings.json']);
  project = join(project, '.config/app/projects/p/scope/main');
  expect(changesOf(await turn(() => write({ 'a.txt': 'A' })))).toEqual(['modified a.txt']);
});

describe('others work in the folder at the same time', () => {
  // Five files change while both turns run. The first thread gets one.txt, which it proves, and
  // both.txt, which it shares through a weaker source. The second gets two.txt alone, since
  // both.txt is taken by then. The other four, one.txt, both.txt, user.txt and unclear.txt, make
  // its number of unattributed changes.
  test('each of two threads has what it can prove', async () => {
    write({ 'one.txt': '1', 'two.txt': '2', 'both.txt': 'b', 'user.txt': 'u' });
    const [one, two] = [await begin('one'), await begin('two')];
    write({ 'one.txt': 'ONE', 'two.txt': 'TWO', 'both.txt': 'B', 'user.txt': 'U', 'unclear.txt': '?' });
    // Builds the evidence from the view of one thread: its own file is proven, the file of the
    // other one is proven for that other, both.txt is possible for either, and user.txt is
    // excluded outright.
    const options = (own: string, other: string): CompleteTurnOptions => ({
      contestedDiff: true,
      changeSources: new Map([
        [own, [source('Edit')]],
        ['both.txt', [source('Bash')]],
      ]),
      precisePaths: new Set([own]),
      foreignPrecisePaths: new Map([[other, 1]]),
      foreignWindowPaths: new Map([['both.txt', 1]]),
      excludedPaths: new Set(['user.txt']),
    });
    expect(changesOf(await end(one, options('one.txt', 'two.txt')))).toEqual(['modified both.txt', 'modified one.txt']);
    expect(await manager.listSummaries('p', 'one')).toMatchObject([{ sharedPaths: ['both.txt'] }]);
    const second = await end(two, options('two.txt', 'one.txt'));
    // The first thread has proven its claim by now.
    expect(changesOf(second)).toEqual(['modified two.txt']);
    expect(await manager.listSummaries('p', 'two')).toMatchObject([{ unattributedChanges: 4 }]);
    // What was left to nobody stays told when a turn goes on after its end.
    const leftOut = second.contested;
    expect(leftOut?.map(({ path }) => path)).toContain('unclear.txt');
    await manager.reopenTurn('p', 'two', 60_000);
    expect((await end(two, options('two.txt', 'one.txt'))).contested).toEqual(leftOut);
    await rollBack('two', second.id);
    expect([read('one.txt'), read('two.txt'), read('both.txt'), read('user.txt')]).toEqual(['ONE', '2', 'B', 'U']);
  });

  // Three threads change a file of the same relative path, but the third does so in a different
  // folder. Project is switched to that folder for the third turn and back again. Comparing by
  // relative path alone would wrongly name Thread elsewhere among the others.
  test('an undo names those who worked on its files in the same folder, and nobody from another work tree', async () => {
    database.run('PRAGMA foreign_keys = OFF');
    database.run(
      `INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity)
       SELECT value, 'p', '', 'Thread ' || value, 'created', 0, 0, 0 FROM json_each('["one", "two", "elsewhere"]')`,
    );
    const options: CompleteTurnOptions = {
      contestedDiff: true,
      changeSources: new Map([['both.txt', [source('Edit')]]]),
      precisePaths: new Set(['both.txt']),
      foreignWindowPaths: new Map([['both.txt', 1]]),
    };
    const turns = [await begin('one'), await begin('two')];
    write({ 'both.txt': 'B' });
    for (const each of turns) await end(each, options);
    const folder = project;
    project = join(folder, '../tree');
    mkdirSync(project);
    const elsewhere = await begin('elsewhere');
    write({ 'both.txt': 'B' });
    await end(elsewhere);
    project = folder;
    expect(await manager.planUndo('p', 'one', turns[0]?.id ?? '', 'before')).toMatchObject({
      shared: ['both.txt'],
      others: ['Thread two'],
    });
  });

  // The assistant's turn is stored under another project id and is connected with this one by its
  // folder alone. Without looking across projects, the undo would call both.txt sure, though the
  // assistant has worked on it as well.
  test('an assistant in the folder of a project is one of those others', async () => {
    database.run('PRAGMA foreign_keys = OFF');
    database.run(
      `INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity)
       VALUES ('task', 'assistants', '', 'Task', 'created', 0, 0, 0)`,
    );
    const [own, task] = [await begin('own'), await begin('task', undefined, 'assistants')];
    expect(await manager.activeTurnThreadIds('p', project)).toEqual(new Set(['own', 'task']));
    write({ 'both.txt': 'B', 'theirs.txt': 'T' });
    const proven = (...paths: string[]): CompleteTurnOptions => ({
      changeSources: new Map(paths.map((path) => [path, [source('Edit')]])),
      precisePaths: new Set(paths),
    });
    await end(task, proven('both.txt', 'theirs.txt'));
    expect(changesOf(await end(own, proven('both.txt')))).toEqual(['created both.txt']);
    expect(await manager.planUndo('p', 'own', own.id, 'before')).toMatchObject({
      sure: [],
      shared: ['both.txt'],
      others: ['Task'],
    });
  });

  // After the crash nobody can tell who wrote what, so the interrupted turn lists nothing. Then
  // the other thread proves both.txt. The resumed turn must go back to whole for own.txt, from
  // before its first attempt, but to B for both.txt, since that state is the other thread's work.
  test('the undo of a turn that went on with a file it had half written brings the whole file back', async () => {
    write({ 'own.txt': 'whole', 'both.txt': 'b' });
    const proven = (...paths: string[]): CompleteTurnOptions => ({
      contestedDiff: true,
      changeSources: new Map(paths.map((path) => [path, [source('Edit')]])),
      precisePaths: new Set(paths),
    });
    const [first, other] = [await begin('t', 'prompt'), await begin('other')];
    // A full disk took no note of who did that, and the app ended.
    write({ 'own.txt': 'who', 'both.txt': 'B' });
    restart();
    expect((await manager.markActiveInterrupted('p', 't'))?.changes).toEqual([]);
    await end(other, proven('both.txt'));
    const second = await begin('t', 'prompt');
    expect(second.id).toBe(first.id);
    write({ 'own.txt': 'new', 'both.txt': 'BB' });
    // The first attempt to save fails and later calls reach the real method again. The turn has to
    // remain open after the failure, so that ending it a second time still works. The spy is taken
    // away when the test's scope is left.
    using _full = vi.spyOn(CheckpointStore.prototype, 'saveEnded').mockRejectedValueOnce(new Error('disk full'));
    await expect(end(second, proven('own.txt', 'both.txt'))).rejects.toThrow('disk full');
    await end(second, proven('own.txt', 'both.txt'));
    await rollBack('t', first.id);
    expect([read('own.txt'), read('both.txt')]).toEqual(['whole', 'B']);
  });

  // The age is set both in the column and in the stored data, since either may be read. The
  // resumed turn then seems to have begun long before the second thread's turn. What it proves
  // must still keep the file off the card of the other thread, whose turn ran at the same time.
  test('what a turn writes that goes on weeks later is on no other card', async () => {
    await begin('one', 'prompt');
    await manager.markActiveInterrupted('p', 'one');
    database.run(`UPDATE turn_checkpoints SET created_at = 0, data = json_set(data, '$.createdAt', 0)`);
    const [one, two] = [await begin('one', 'prompt'), await begin('two')];
    write({ 'one.txt': '1' });
    const options = { changeSources: new Map([['one.txt', [source('Edit')]]]), precisePaths: new Set(['one.txt']) };
    expect(changesOf(await end(one, options))).toEqual(['created one.txt']);
    expect(changesOf(await end(two))).toEqual([]);
  });

  // Stopping passes no evidence, so the manager has to find it in the stored messages. The 300
  // later messages push the one about one.txt far back, where a search through just the latest
  // ones would miss it. Their step files were never written and so don't appear as changes.
  test('a stopped turn takes nothing of the other thread with it', async () => {
    write({ 'one.txt': '1', 'two.txt': '2' });
    await begin('one');
    await begin('two');
    tellOfWriting('one', 'one.txt');
    // It has gone on for long since.
    for (let step = 0; step < 300; step += 1) tellOfWriting('one', `step-${step}`);
    write({ 'one.txt': 'ONE', 'two.txt': 'TWO' });
    const stopped = await manager.markActiveUserStopped('p', 'one');
    expect(stopped && changesOf(stopped)).toEqual(['modified one.txt']);
    expect(stopped?.changeSourceRefs?.['one.txt']).toMatchObject([{ toolPartId: 'part' }]);
  });

  // The undo writes a.txt and deletes n.txt while another thread's turn is running. Both differ
  // from the beginning of that turn, yet they are the user's doing.
  test('what the user undoes meanwhile is no work of the running turn', async () => {
    write({ 'a.txt': 'a', 'b.txt': 'b' });
    const earlier = await turn(() => write({ 'a.txt': 'A', 'n.txt': 'n' }));
    const running = await begin('other');
    await rollBack('t', earlier.id);
    write({ 'b.txt': 'B' });
    expect(changesOf(await end(running))).toEqual(['modified b.txt']);
  });
});

/**
 * Gives threads that need a row the bare minimum. Foreign keys are off for this connection, so the
 * project needs no row.
 */
function insertThreads(...ids: string[]): void {
  database.run('PRAGMA foreign_keys = OFF');
  for (const id of ids)
    database.run(
      "INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES (?, 'p', 0, 0, 0)",
      id,
    );
}

/**
 * A message that has a row counts as still present in the conversation. Tests leave out a row on
 * purpose to show what happens when the words of a turn are gone.
 */
function insertMessages(...ids: string[]): void {
  for (const id of ids)
    database.run("INSERT INTO agent_messages (id, thread_id, role, created_at) VALUES (?, 't', 'user', 0)", id);
}

test('a turn without its name has its changes all the same', async () => {
  const { id } = await turn(() => write({ 'a.txt': 'a' }));
  await manager.forgetNames('t', ['Do it']);
  expect(await manager.listSummaries('p', 't')).toMatchObject([{ id, label: '', changes: [{ path: 'a.txt' }] }]);
});

// The turn was asked with one message and then bound to another. passChanges hands it back to
// asked, because it ended before the given moment. The turn of next began after that moment and
// keeps its message, so the order of the two stays as it was.
test('changes stay with the words that are left of their turn, and never come below an earlier one', async () => {
  const steered = await begin('t', 'asked');
  await manager.rebindActiveSource('p', 't', 'joined');
  write({ 'a.txt': 'a' });
  const since = (await end(steered))!.completedAt! + 1;
  // Moves just the date, so real timers go on and awaited work is not held up. The next turn
  // starts one millisecond after since, clearly on the later side. The clock is put back even if
  // an expectation fails.
  vi.useFakeTimers({ now: since + 1, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await end(await begin('t', 'next'));
  await manager.passChanges('t', 'asked', ['joined', 'next'], since);
  const sources = (await manager.list('p', 't')).map(({ sourceMessageId }) => sourceMessageId);
  expect(sources).toEqual(['next', 'asked']);
});

test('an agent hears of a turn that stays undone while another one of the same file comes again', async () => {
  insertThreads('t');
  const first = await turn(() => write({ 'a.txt': 'first' }));
  const second = await turn(() => write({ 'a.txt': 'second' }));
  // The newer turn has to be undone first: a.txt must hold the content of the older one before
  // that can be taken back in its turn.
  for (const { id } of [second, first]) await rollBack('t', id);
  await redo(first.id);
  expect(await manager.undoNews('t')).toMatchObject({ undone: ['a.txt'], redone: [] });
  await redo(second.id);
  expect([read('a.txt'), await manager.undoNews('t')]).toEqual(['second', undefined]);
});

// The news follow the messages that a copy took along. The first copy has just the message first,
// so it hears of first.txt alone, while the original thread hears of both. Once a later turn
// writes first.txt again, it no longer counts as undone.
test('the agent of a copied thread hears what was undone of the turns that came along, or is there again', async () => {
  insertThreads('t', 'copy', 'next');
  for (const message of ['first', 'later']) {
    const running = await begin('t', message);
    write({ [`${message}.txt`]: 'text' });
    await rollBack('t', (await end(running)).id);
  }
  await manager.tellUndoneAgain('p', 't', { threadId: 'copy', messages: new Map([['first', 'its copy']]) });
  expect(await manager.undoNews('copy')).toMatchObject({ undone: ['first.txt'], redone: [] });
  expect(await manager.undoNews('t')).toMatchObject({ undone: ['first.txt', 'later.txt'] });

  await turn(() => write({ 'first.txt': 'written again' }));
  const messages = new Map(['first', 'later'].map((id) => [id, `copy of ${id}`]));
  await manager.tellUndoneAgain('p', 't', { threadId: 'next', messages });
  expect(await manager.undoNews('next')).toMatchObject({ undone: ['later.txt'] });
  const [later] = (await manager.list('p', 't')).filter(({ sourceMessageId }) => sourceMessageId === 'later');
  await redo(later!.id);
  // With rows for both messages the turns belong to words that are still there. Without a copy as
  // target, the news go to the thread itself and report later.txt as being there again.
  insertMessages('first', 'later');
  await manager.tellUndoneAgain('p', 't');
  expect(await manager.undoNews('t')).toMatchObject({ undone: [], redone: ['later.txt'] });
});

// The turn of gone has no message row. Of its three files, back.txt was undone and known.txt was
// written again by last, whose words remain, so left.txt alone is reported as kept. The copy has
// just the words of asked, so known.txt in the state of last is unexplained there and is reported
// too.
test('an agent hears which changes stay when the words they were made for are gone, or not in its copy', async () => {
  insertThreads('t', 'copy');
  insertMessages('asked', 'last');
  const files = { asked: ['known.txt'], gone: ['left.txt', 'back.txt', 'known.txt'], last: ['known.txt'] };
  const turns: TurnCheckpoint[] = [];
  for (const [message, paths] of Object.entries(files)) {
    const running = await begin('t', message);
    write(Object.fromEntries(paths.map((path) => [path, message])));
    turns.push(await end(running));
  }
  const gone = turns[1]!.id;
  await rollBack('t', gone, ['back.txt']);
  await manager.tellUndoneAgain('p', 't');
  expect(await manager.undoNews('t')).toMatchObject({ undone: [], redone: [], kept: ['left.txt'] });
  await manager.tellUndoneAgain('p', 't', { threadId: 'copy', messages: new Map([['asked', 'its copy']]) });
  expect(await manager.undoNews('copy')).toMatchObject({ undone: [], kept: ['known.txt', 'left.txt'] });
  // Then they are as the agent knows them.
  await rollBack('t', gone, ['left.txt']);
  expect(await manager.undoNews('t')).toBeUndefined();
});

test('after a crash, a turn keeps its own changes and none that were made later', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b', 'both.txt': '' });
  const running = await begin();
  write({ 'a.txt': 'A', 'both.txt': 'a line of the agent' });
  tellOfWriting('t', 'both.txt');
  const crashedAt = Date.now();
  // Whoever starts next takes the turn over, long after the user went on.
  restart();
  database.run('UPDATE active_turns SET owner_pid = 999999');
  // The manager's clock and the times of the files have to agree about the hour that has passed.
  // The stubbed date doesn't reach the file system, so touch, which runs as a program of its own,
  // sets the two files an hour ahead of the real time.
  vi.useFakeTimers({ toFake: ['Date'], now: crashedAt + 3_600_000 });
  write({ 'b.txt': 'B', 'both.txt': 'a line of the agent, and one of mine' });
  execFileSync('touch', ['-d', '+1 hour', join(project, 'b.txt'), join(project, 'both.txt')]);
  const stopped = await manager.markActiveInterrupted('p', 't');
  vi.useRealTimers();
  expect(stopped).toMatchObject({
    id: running.id,
    status: 'interrupted',
    stopReason: 'crash',
    failure: 'Reroruv stopped before the harness reported completion.',
  });
  // b.txt is left out because it was written long after the crash and no tool call names it.
  // both.txt stays, as the agent reported writing it, but the later edit makes it one that an undo
  // asks about first.
  expect(stopped && changesOf(stopped)).toEqual(['modified a.txt', 'modified both.txt']);
  expect((await manager.planUndo('p', 't', running.id, 'before')).unnamed).toContain('both.txt');
  expect(await manager.activeTurnThreadIds('p')).toEqual(new Set());
});

// Two files are dated after the tool calls that name them. both.txt belongs to an earlier message
// than last.txt, so the agent had already gone on and somebody else may have saved it. last.txt is
// in the latest message and raises no question. also.txt does, because the only call that names it
// has failed.
test('after a crash, an undo asks about what somebody has saved in a file that the agent had gone on from, or failed to edit', async () => {
  write({ 'a.txt': 'a', 'both.txt': '', 'also.txt': '' });
  const { id } = await begin();
  write({ 'a.txt': 'A', 'both.txt': 'a line of the agent, and one of mine', 'last.txt': 'of the agent' });
  // An edit fails because of that.
  write({ 'also.txt': 'an hour' });
  tellOfCalls('t', 'error', ['also.txt']);
  tellOfWriting('t', 'a.txt', 'both.txt');
  tellOfWriting('t', 'last.txt');
  execFileSync('touch', ['-d', '+9 seconds', join(project, 'both.txt'), join(project, 'last.txt')]);
  restart();
  await manager.markActiveInterrupted('p', 't');
  expect((await manager.planUndo('p', 't', id, 'before')).unnamed).toEqual(['also.txt', 'both.txt']);
});

test.each([0, 100])(
  'a turn is not said to have made what a power failure took of its beginning (%i bytes are left)',
  async (size) => {
    write({ 'a.txt': 'a', 'b.txt': 'b' });
    const { id } = await begin();
    write({ 'a.txt': 'A' });
    restart();
    const opening = join(root, 'config/projects/p/running-turns', id);
    // The list of files at the beginning is cut to the given size and then stretched to 200 bytes,
    // which fills the rest with zeros. The file thus has a plausible length with useless content.
    // Treating it as a list would make the turn claim files that were there before, so the turn
    // has to claim none.
    truncateSync(opening, size);
    // Some disks keep the size.
    truncateSync(opening, 200);
    const stopped = await manager.markActiveInterrupted('p', 't');
    expect(stopped && changesOf(stopped)).toEqual([]);
  },
);

// Neither thread has stored a tool call, and after the crash the file could come from either one.
// An empty card is preferred to a wrong one.
test('what none of two turns proves to be its own is on neither card after a crash', async () => {
  await begin('one');
  await begin('two');
  write({ 'a.txt': 'A' });
  restart();
  const settled = [await manager.markActiveInterrupted('p', 'one'), await manager.markActiveInterrupted('p', 'two')];
  expect(settled.map((each) => each && changesOf(each))).toEqual([[], []]);
});

// Reporting the user's changes moves the starting point of the running turn for the named paths.
// pulled is therefore a modification from theirs and not a creation, and its undo stops at theirs.
// own was not reported and goes back to 1.
test.each([false, true])(
  'what the user pulls while a turn runs is neither credited to it nor undone with it (the app dies: %s)',
  async (dies) => {
    write({ own: '1', shared: '1', gone: '1' });
    const running = await begin();
    write({ own: '2', shared: '2', pulled: 'theirs' });
    remove('gone');
    await manager.noteUserChanges('p', project, ['shared', 'pulled', 'gone']);
    // As when the user deletes another thread, once these files are older by any clock.
    await new Promise((resolve) => setTimeout(resolve, 30));
    // The content theirs is needed by nothing but the moved starting point of the running turn. If
    // cleaning up ignored that, the undo at the end would have nothing to put back.
    await manager.pruneUnusedBlobs('p');
    write({ pulled: 'by the agent' });
    if (dies) restart();
    // After a crash the interrupted turn is examined, otherwise it ends normally. Both ways have
    // to give the same list.
    const ended = (dies && (await manager.markActiveInterrupted('p', 't'))) || (await end(running));
    expect(changesOf(ended)).toEqual(['modified own', 'modified pulled']);
    await rollBack('t', ended.id);
    expect(['own', 'shared', 'pulled'].map(read)).toEqual(['1', '2', 'theirs']);
    expect(existsSync(join(project, 'gone'))).toBe(false);
  },
);

test('what the user makes, renames and deletes in the file tree while a turn runs is not credited to it', async () => {
  write({ '.gitignore': 'built', 'old/a.txt': 'a', 'old/built/b.js': 'b', gone: '1', kept: '1', plan: '1', next: '2' });
  git('init', '-q');
  const running = await begin();
  // Wraps a change by the user and lets the agent write to kept in the same moment. Only the
  // entries that are handed back belong to the user, so kept, which grows from 1 to 12 and then to
  // 122, must still be credited to the turn.
  const byHand = (change: () => void, ...entries: string[]) =>
    changeByHand(
      manager,
      'p',
      project,
      async () => {
        // The agent writes at the same moment.
        write({ kept: `${read('kept')}2` });
        change();
      },
      () => entries,
    );
  const rename = (from: string, to: string) =>
    moveByHand(manager, 'p', project, from, async () => {
      renameSync(join(project, from), join(project, to));
      return { path: to };
    });
  await byHand(() => remove('gone'), 'gone');
  // A folder can stand for everything in it: the single entry made covers its 120 files.
  await byHand(() => {
    for (let file = 0; file < 120; file += 1) write({ [`made/${file}`]: String(file) });
  }, 'made');
  // What the agent has done there goes along.
  write({ 'old/a.txt': 'by the agent', 'old/own': '1' });
  // The agent's work moves with the renamed folder and is listed under new. The next two renames
  // reuse names: plan takes the place of the deleted gone, and next the place of plan. The undo
  // must leave those as the user arranged them, so gone holds 1 and plan holds 2.
  await rename('old', 'new');
  await rename('plan', 'gone');
  await rename('next', 'plan');
  const ended = await end(running);
  expect(changesOf(ended)).toEqual(['modified kept', 'modified new/a.txt', 'created new/own']);
  await rollBack('t', ended.id);
  expect(['kept', 'new/a.txt', 'gone', 'plan', 'made/1'].map(read)).toEqual(['1', 'a', '1', '2', '1']);
  expect(['old', 'new/own', 'next'].filter((path) => existsSync(join(project, path)))).toEqual([]);
});

// The user's change is reported for project p, while the running turn is stored under another
// project id. It still has to reach that turn, and the text the user saved has to be kept where
// the assistant's undo looks for it.
test('nor to an assistant who works there alone', async () => {
  write({ old: '1', gone: '1', shared: '1' });
  const task = await begin('task', undefined, 'assistants');
  await moveByHand(manager, 'p', project, 'old', async () => {
    renameSync(join(project, 'old'), join(project, 'new'));
    return { path: 'new' };
  });
  const changed = async () => {
    remove('gone');
    write({ shared: 'by the user' });
  };
  await changeByHand(manager, 'p', project, changed, () => ['gone', 'shared']);
  write({ own: '1', shared: 'by the assistant' });
  expect(changesOf(await end(task))).toEqual(['created own', 'modified shared']);
  // The content is kept with the assistants' project, too.
  await manager.undoTurn('assistants', 'task', task.id, 'before');
  expect(read('shared')).toBe('by the user');
});

// Both git commands change files while the turn runs: the stash puts stashed back to 1, and the
// merge brings shared and merged. They go through the wrapper for the user's own git work, so own
// is the only file left for the turn.
test('neither is what the user stashes or merges in the app', async () => {
  const repo = TestRepository.create(project);
  repo.commit('Start', { own: '1', stashed: '1', shared: '1' });
  repo.git('switch', '-qc', 'side');
  repo.commit('Side', { shared: '2', merged: '1' });
  repo.git('switch', '-q', 'main');
  write({ stashed: '2' });
  const running = await begin();
  const byHand = (...args: string[]) => gitByHand(manager, 'p', project, async () => repo.git(...args));
  await byHand('stash');
  write({ own: '2' });
  await byHand('merge', '-q', 'side');
  expect(changesOf(await end(running))).toEqual(['modified own']);
});

// Nothing tells the manager about these commands, so it has to learn from the repository what came
// from the remote. Files that the agent changes after the pull count from their pulled state:
// edited goes back to 2 and both to the five lines, not to what they held when the turn began.
test.each([
  'pull -q --no-edit --no-rebase',
  'pull -q --rebase',
  'merge -q --no-edit origin/main',
  'rebase -q origin/main',
])('neither is what git %s brings in a terminal', async (command) => {
  const repo = TestRepository.create(project);
  repo.commit('Start', { shared: '1', both: '1', gone: '1', made: '1', own: '1', edited: '1' });
  const other = repo.publish(join(root, 'remote.git')).clone(join(root, 'other'));
  other.commit('Theirs', { shared: '2', both: '1\n2\n3\n4\n5', gone: null, made: null, new: '1', edited: '2' });
  other.git('push', '-q');
  repo.commit('Mine', { mine: '1' });
  const running = await begin();
  repo.commit('By the agent', { own: '2' });
  repo.git('fetch', '-q');
  repo.git(...command.split(' '));
  repo.commit('By the agent, too', { both: '3' });
  write({ edited: '3', made: '2' });
  const ended = await end(running);
  expect(changesOf(ended)).toEqual(['modified both', 'modified edited', 'modified made', 'modified own']);
  await rollBack('t', ended.id);
  expect(['shared', 'new', 'own', 'edited', 'both'].map(read)).toEqual(['2', '1', '1', '2', '1\n2\n3\n4\n5']);
  expect(existsSync(join(project, 'gone'))).toBe(false);
});

// A merge alone doesn't make something foreign. These branches were made in this repository, one
// before the turn and one during it, and being pushed doesn't change that. They are deleted before
// the end, so their names can't be the evidence.
test('what a turn merges from branches that were made here is its work, also when they were pushed', async () => {
  const repo = TestRepository.create(project);
  const onBranch = (name: string, files: Record<string, string>) => {
    repo.git('switch', '-qc', name);
    repo.commit(name, files);
    repo.git('push', '-q', 'origin', name);
    repo.git('switch', '-q', 'main');
  };
  repo.commit('Start', { own: '1' });
  repo.publish(join(root, 'remote.git'));
  onBranch('earlier', { earlier: '1' });
  const running = await begin();
  // Git notes no parts of a second.
  vi.stubEnv('GIT_COMMITTER_DATE', `@${Math.ceil(Date.now() / 1000) + 1} +0000`);
  onBranch('now', { own: '2' });
  repo.git('merge', '-q', 'now');
  repo.git('merge', '-q', '--no-edit', 'earlier');
  repo.git('push', '-q');
  repo.git('branch', '-qD', 'now', 'earlier');
  expect(changesOf(await end(running))).toEqual(['created earlier', 'modified own']);
});

// The pull stops with an error at the conflict in both, and the commit then settles it, once with
// git's prepared message and once with another. shared arrived from the remote without a conflict,
// so it is not the turn's work, while the text chosen for both is.
test.each(['--no-edit', '-mSettled'])(
  'of a pull with conflicts, a turn has changed what was settled %s',
  async (how) => {
    const repo = TestRepository.create(project);
    repo.commit('Start', { shared: '1', both: '1' });
    const other = repo.publish(join(root, 'remote.git')).clone(join(root, 'other'));
    other.commit('Theirs', { shared: '2', both: '2' });
    other.git('push', '-q');
    repo.commit('Mine', { both: '3', mine: '1' });
    const running = await begin();
    expect(() => repo.git('pull', '-q', '--no-edit', '--no-rebase')).toThrow();
    repo.write({ both: '4' });
    repo.git('commit', '-qa', how);
    expect(changesOf(await end(running))).toEqual(['modified both']);
  },
);

// Two turns of one thread overlap, and the newer one is the active one. Marking the older as
// failed must go by its id, or it would close the newer. With the folder gone the changes can't be
// read, yet the turn still ends, notes the failure and gives up its owner.
test('a turn ends even when its folder is gone, and nobody ends a newer one for it', async () => {
  const first = await begin();
  const second = await begin();
  await manager.markFailed('p', 't', first.id, 'Refused');
  expect((await manager.getActive('p', 't'))?.id).toBe(second.id);
  expect(await manager.activeTurnOwnerPid('p', 't')).toBe(process.pid);
  remove('.');
  const stopped = await manager.markActiveUserStopped('p', 't');
  expect(stopped?.failure).toContain('Change capture failed:');
  expect([stopped?.status, await manager.getActive('p', 't'), await manager.activeTurnOwnerPid('p', 't')]).toEqual([
    'interrupted',
    null,
    null,
  ]);
  await expect(begin('t', undefined, '../p')).rejects.toThrow('Unsafe checkpoint identifier: ../p');
});

// The turns know the folder by its real path, while the moves are reported through a link. First
// the project is renamed, then the disk's folder, after which the link is broken and can't be
// resolved any more. Both moves name just project p, but the assistant's turn in that folder has
// to follow as well.
test('what was done in the folder of a project is undone where that lies now, also an assistant’s work and behind a link', async () => {
  const [disk, link, newDisk] = [join(root, 'disk'), join(root, 'link'), join(root, 'new disk')];
  project = join(disk, 'project');
  symlinkSync(disk, link);
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  const own = await turn(() => write({ 'a.txt': 'A' }));
  const task = await begin('task', undefined, 'assistants');
  write({ 'b.txt': 'B' });
  await end(task);

  renameSync(project, join(disk, 'moved'));
  await moveProjectRows(database, 'p', join(link, 'project'), join(link, 'moved'));
  // The link leads nowhere then.
  renameSync(disk, newDisk);
  await moveProjectRows(database, 'p', join(link, 'moved'), join(newDisk, 'moved'));
  project = join(newDisk, 'moved');
  for (const { projectId, threadId, id } of [own, task]) await manager.undoTurn(projectId, threadId, id, 'before');
  expect([read('a.txt'), read('b.txt')]).toEqual(['a', 'b']);
});

// At its end the turn can't find its folder, so it lists one entry that stands for the whole
// project. Its beginning has to survive the restart and the cleaning, since the changes are worked
// out from it once the move is known. The next turn leaves the folder as it is, so a.txt must
// appear with the older one.
test('a turn whose folder was renamed before its end can be undone once that is found', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  await begin();
  write({ 'a.txt': 'A' });
  const before = project;
  project = join(root, 'renamed');
  renameSync(before, project);
  await manager.markActiveCompleted('p', 't');
  const list = async () =>
    (await manager.listSummaries('p', 't')).map(({ changes, notKept }) => ({ changes, notKept }));
  expect(await list()).toEqual([{ changes: [], notKept: [{ path: 'project/', kind: 'modified', reason: 'gone' }] }]);

  restart();
  await pruneUnusedBlobs(new CheckpointStore(new CheckpointConnection(database), SILENT), 'p');
  await moveProjectRows(database, 'p', before, project);
  // Whoever goes on at once sees the changes of each turn with that turn.
  await end(await begin());
  expect(await list()).toMatchObject([{ changes: [] }, { changes: [{ path: 'a.txt' }] }]);
  const [, unseen] = await manager.list('p', 't');
  await rollBack('t', unseen!.id);
  expect([read('a.txt'), read('b.txt')]).toEqual(['a', 'b']);
});

test('a turn whose folder stays away says that nothing is kept once that is so', async () => {
  write({ 'a.txt': 'a' });
  await begin();
  renameSync(project, join(root, 'renamed'));
  await manager.markActiveCompleted('p', 't');
  const store = new CheckpointStore(new CheckpointConnection(database), SILENT);
  const reasons = async () =>
    (await manager.listSummaries('p', 't')).map(({ notKept }) => notKept?.map(({ reason }) => reason));
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // The steps add up, because each starts from the date already set: the first check is at 14
  // days, the second at 104. At the first the beginning is still kept, and the entry says the
  // folder is gone. At the second it has been removed, and the entry goes with it.
  for (const [days, expected] of [
    [14, ['gone']],
    [90, undefined],
  ] as const) {
    vi.setSystemTime(Date.now() + days * 86_400_000);
    await store.removeLeftOpenings('p');
    expect(await reasons()).toEqual([expected]);
  }
});

// The folder lies where the app keeps its work trees, so its absence means that it was merged or
// removed. That gets its own sentence on undo, and a turn caught by it shows no entry promising
// that the changes will turn up again.
test('a turn whose work tree was merged is not undone, which is said in a sentence', async () => {
  project = join(root, 'config/projects/p/scope/feature');
  mkdirSync(project, { recursive: true });
  const done = await turn(() => write({ 'a.txt': 'one' }));
  remove('.');
  await expect(rollBack('t', done.id)).rejects.toThrow('its scope was merged or removed');
  // Nor does a turn that ran meanwhile say that its changes show once the folder is found.
  mkdirSync(project);
  await begin();
  remove('.');
  await manager.markActiveCompleted('p', 't');
  const [{ notKept } = {}] = await manager.listSummaries('p', 't');
  expect(notKept).toBeUndefined();
});

// Two turns are made two hours old and one a second old, both in the column and in the stored
// data. The one named owned keeps this process as its owner and the rest get a foreign number.
test('turns that nothing can end are closed once they are old', async () => {
  const ages: Record<string, number> = { old: 7_200_000, owned: 7_200_000, young: 1000 };
  for (const [thread, age] of Object.entries(ages)) {
    const { id, createdAt } = await begin(thread);
    database.run(
      `UPDATE turn_checkpoints SET created_at = ?, data = json_set(data, '$.createdAt', ?) WHERE turn_id = ?`,
      createdAt - age,
      createdAt - age,
      id,
    );
  }
  database.run("UPDATE active_turns SET owner_pid = 111 WHERE thread_id <> 'owned'");
  write({ 'a.txt': 'a' });
  tellOfWriting('old', 'a.txt');
  // Of the three, old alone is closed: young has not waited long enough, and owned belongs to this
  // very process, which counts even though the given check answers that no owner is alive. It is
  // dated as ended when it began, since nobody knows when it stopped.
  expect(await manager.settleAbandonedActiveCheckpoints({ isOwnerAlive: () => false })).toBe(1);
  const [settled] = await manager.list('p', 'old');
  expect(settled).toMatchObject({ status: 'interrupted', stopReason: 'crash', completedAt: settled?.createdAt });
  // What lies in the folder by now may be anybody's.
  const [{ changes, notKept } = {}] = await manager.listSummaries('p', 'old');
  expect([changes, notKept]).toEqual([[], undefined]);
  // The row in active_turns protects the turn here. Once the rows are deleted, owned can be
  // closed, while young is still kept by its age.
  expect(await manager.settleOrphanedThreadCheckpoints('p', 'owned')).toBe(0);
  database.run('DELETE FROM active_turns');
  expect([
    await manager.settleOrphanedThreadCheckpoints('p', 'owned'),
    await manager.settleOrphanedThreadCheckpoints('p', 'young'),
  ]).toEqual([1, 0]);
});

// Preparing stores contents early to shorten the beginning, but the turn must not take them for
// its starting point without looking again: b.txt was edited in between, and the undo returns to
// that edit. The .env file is held back while preparing, which leaves two stored contents, and is
// kept once the turn begins.
test('files are kept before a turn begins, which still has them as it found them', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b', 'app/.env': 'KEY=secret' });
  await manager.prepareTurn({ projectId: 'p', projectPath: project, includeGitMetadata: true });
  // Secrets may yet be moved into the vault.
  expect(readdirSync(join(root, 'config/projects/p/blobs'))).toHaveLength(2);
  write({ 'b.txt': 'edited before the turn' });
  const { id } = await turn(() => write({ 'a.txt': 'A', 'b.txt': 'B', 'app/.env': '' }));
  await rollBack('t', id);
  expect(['a.txt', 'b.txt', 'app/.env'].map(read)).toEqual(['a', 'edited before the turn', 'KEY=secret']);
});

test('a project that is deleted while its files are read leaves nothing', async () => {
  write(Object.fromEntries(Array.from({ length: 100 }, (_, index) => [`${index}.txt`, `${index}`])));
  // Deliberately not awaited, so the reading is still under way when the project is forgotten. The
  // pause further down gives any late write time to create the folder again, which would fail the
  // test.
  void manager.prepareTurn({ projectId: 'p', projectPath: project, includeGitMetadata: true });
  await manager.forgetProject('p');
  const folder = join(root, 'config/projects/p');
  rmSync(folder, { recursive: true });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(existsSync(folder)).toBe(false);
});

// Two instances prepare lists of the same project with different hashes. The turn is then read by
// a third, which has nothing in memory, so the list must come from disk and be the one its own
// instance prepared.
test('what another instance prepares for its next turn is no turn’s here', () => {
  mkdirSync(join(root, 'config/projects/p'), { recursive: true });
  const files = (hash: string) =>
    Object.fromEntries(
      Array.from({ length: 2_000 }, (_, index) => [
        `${index}`,
        { path: `${index}`, hash: hash.repeat(64), size: 1, binary: false },
      ]),
    );
  const found = files('a');
  const [here, elsewhere] = [new OpeningFiles(), new OpeningFiles()];
  here.prepare('p', found);
  elsewhere.prepare('p', files('b'));
  here.write('p', 'turn', found);
  expect({ ...new OpeningFiles().read('p', 'turn') }).toEqual(found);
});

// A folder already stands under the name the list should get, so the write fails on any system
// without needing a full disk. Afterwards that folder is the only entry, which shows that no
// partial file stays behind.
test('a list of files that can’t be written, as on a full disk, takes no room', () => {
  const folder = join(root, 'config/projects/p/running-turns');
  mkdirSync(join(folder, 'turn'), { recursive: true });
  const files = { a: { path: 'a', hash: 'a'.repeat(64), size: 1, binary: false } };
  expect(() => new OpeningFiles().write('p', 'turn', files)).toThrow();
  expect(readdirSync(folder)).toEqual(['turn']);
});

// Three contents are stored: a, b and A. The turn needs both sides of a.txt, so the first cleaning
// removes one, the content of b.txt. It does so once the beginning is too old for the turn to be
// opened again. With the checkpoints deleted, the remaining two go as well.
test('contents go with the last checkpoint that needs them', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  const first = await turn(() => write({ 'a.txt': 'A' }));
  const blobs = () => readdirSync(join(root, 'config/projects/p/blobs')).length;
  expect(blobs()).toBe(3);
  // It can't be opened again.
  makeOld('running-turns');
  expect(await manager.pruneUnusedBlobs('p')).toBe(1);
  await rollBack('t', first.id);
  expect(read('a.txt')).toBe('a');
  database.run('DELETE FROM turn_checkpoints');
  restart();
  expect(await manager.pruneUnusedBlobs('p')).toBe(2);
  // What the tracker knew as stored is stored again.
  const next = await turn(() => write({ 'b.txt': 'B' }));
  await rollBack('t', next.id);
  expect([blobs() > 0, read('b.txt')]).toEqual([true, 'b']);
});

test('a turn that begins while another instance cleans up can be undone', async () => {
  write({ 'a.txt': 'a' });
  await manager.prepareTurn({ projectId: 'p', projectPath: project, includeGitMetadata: true });
  const elsewhere = new CheckpointStore(new CheckpointConnection(database), SILENT);
  // Bound before the spy is placed, so the replacement can call the real query without calling
  // itself. The turn begins after the rows were read, so the cleaning works with an answer that
  // doesn't know it. The content of a.txt had been stored before and must survive all the same.
  const query = elsewhere.queryRowsStrict.bind(elsewhere);
  let running: TurnCheckpoint | undefined;
  vi.spyOn(elsewhere, 'queryRowsStrict').mockImplementationOnce(async (...args) => {
    const rows = await query(...args);
    running = await begin();
    return rows;
  });
  await pruneUnusedBlobs(elsewhere, 'p');
  write({ 'a.txt': 'A' });
  const done = await end(running!);
  await rollBack('t', done.id);
  expect(read('a.txt')).toBe('a');
});

// Small contents are stored together in batches, while a large one gets a file of its own. That is
// why blobs holds two entries here, the batches folder and the file for large. The counts 5, 10
// and 11 follow when contents are written again and when an existing copy is old enough to be
// relied on.
test('what lies together in a project of many files can be undone for as long as a checkpoint needs it', async () => {
  const names = Array.from({ length: 2_001 }, (_, index) => `${index}.txt`);
  const large = 'l'.repeat(100_000);
  write({ ...Object.fromEntries(names.map((name) => [name, name])), empty: '', large });
  const blobs = join(root, 'config/projects/p/blobs');
  const batches = () => readdirSync(join(blobs, 'batches')).length;
  const first = await begin();
  expect([readdirSync(blobs).length, batches()]).toEqual([2, 5]);
  write({ '1.txt': 'first', empty: 'first', large: 'first' });
  remove('2.txt');
  // The turn still needs all of them, and another one reads them again.
  expect(await manager.pruneUnusedBlobs('p')).toBe(0);
  const second = await begin('other');
  // A power failure may still take the newer copy.
  expect(batches()).toBe(10);
  makeOld('blobs/batches');
  await new CheckpointManager(database, SILENT).prepareTurn({
    projectId: 'p',
    projectPath: project,
    includeGitMetadata: true,
  });
  expect(batches()).toBe(11);
  write({ '3.txt': 'second' });
  expect(await manager.getLiveFileDiff('p', 't', first.id, '1.txt')).toMatchObject({ before: '1.txt', after: 'first' });
  await end(second, { precisePaths: new Set(['3.txt']) });
  await end(first, { precisePaths: new Set(['1.txt', '2.txt', 'empty', 'large']) });

  restart();
  // One that can't be read stays, and keeps nobody from the others.
  mkdirSync(join(blobs, 'batches/unreadable'));
  makeOld('blobs/batches');
  makeOld('running-turns');
  // Most of the small files were touched by neither turn, so well over 1,990 contents can go. What
  // the two turns need has to be carried over out of their batches, or the undo of 1.txt, 2.txt,
  // 3.txt and empty would fail below.
  expect(await manager.pruneUnusedBlobs('p')).toBeGreaterThan(1_990);
  expect(batches()).toBeLessThan(5);
  await rollBack('t', first.id);
  await rollBack('other', second.id);
  expect(['1.txt', '2.txt', '3.txt', 'empty', 'large'].map(read)).toEqual(['1.txt', '2.txt', '3.txt', '', large]);
});

test('a copy that a power failure cut off is never put back, and made again for the next turn', async () => {
  const stored = new Database(join(root, 'config/reroruv.db'), { logger: SILENT });
  await stored.init();
  // Uses a database in a file instead of the one from the setup. The manager is disposed before
  // the stored copies are cut, so it can't write or remember them any more, and both are closed by
  // the test itself.
  manager = new CheckpointManager(stored, SILENT);
  write(Object.fromEntries(Array.from({ length: 2_001 }, (_, index) => [`${index}.txt`, `long before ${index}`])));
  const large = 'l'.repeat(100_000);
  write({ large });
  const done = await turn(() => write({ '1.txt': 'agent' }));
  await manager.dispose();
  const blobs = join(root, 'config/projects/p/blobs');
  // Goes through the subfolders too and skips folders, which can't be truncated. Afterwards each
  // stored file is 45 bytes long. The undo has to notice this and leave 1.txt with the agent's
  // text instead of writing a damaged one.
  for (const { parentPath, name } of readdirSync(blobs, { recursive: true, withFileTypes: true }).filter((it) =>
    it.isFile(),
  ))
    truncateSync(join(parentPath, name), 45);
  manager = new CheckpointManager(stored, SILENT);
  expect((await rollBack('t', done.id)).left).toEqual([{ path: '1.txt', reason: 'its content is not kept any more' }]);
  expect(read('1.txt')).toBe('agent');
  // The new turn meets contents whose copies exist but are broken. It must store them anew rather
  // than trust that they are there, as the undo right after shows.
  const next = await turn(() => write({ '2.txt': 'agent', large: 'agent' }));
  await rollBack('t', next.id);
  expect(['2.txt', 'large'].map(read)).toEqual(['long before 2', large]);
  await manager.dispose();
  await stored.close();
});

test('a summary tells whether there are commits that an undo leaves', async () => {
  // Passes an identity along, so the commit works where none is configured. It allows an empty
  // commit because nothing is staged, so the file of the turn stays untracked while HEAD moves.
  const commit = () => git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'One');
  git('init', '-q');
  commit();
  await turn(() => write({ a: '1' }));
  expect((await manager.latestSummary('p', 't'))?.gitHeadMoved).toBeUndefined();
  await turn(() => (write({ a: '2' }), commit()));
  expect((await manager.latestSummary('p', 't'))?.gitHeadMoved).toBe(true);
});

test('summaries and differences tell what a card shows', async () => {
  write({ 'a.txt': 'one\ntwo\n', bin: 'a\0' });
  const done = await turn(() => write({ 'a.txt': 'one\n2\n', bin: 'b\0' }));
  const running = await begin();
  write({ 'live.txt': 'now\n' });
  // The newest turn comes first. The running one shows no changes in its summary although live.txt
  // is already there; those are worked out when a difference is asked for.
  const [active, finished] = await manager.listSummaries('p', 't');
  expect([active?.status, active?.changes]).toEqual(['active', []]);
  expect(finished).toMatchObject({
    id: done.id,
    label: 'Do it',
    changes: [
      { path: 'a.txt', additions: 1, deletions: 1 },
      { path: 'bin', binary: true, beforeSize: 2 },
    ],
  });
  expect(await manager.latestSummary('p', 't')).toEqual(finished);
  const listed = async (which: ListedTurns) => (await manager.listSummaries('p', 't', 1, which)).map(({ id }) => id);
  // The limit of one applies to the newest turns, and a turn named with also comes on top of it.
  // The bound in before includes its own moment, which is why asking with the creation time of
  // done finds done itself.
  expect(await listed({})).toEqual([running.id]);
  expect(await listed({ also: done.id })).toEqual([running.id, done.id]);
  expect(await listed({ before: done.createdAt })).toEqual([done.id]);
  expect(await manager.getFileDiff('p', 't', done.id, 'a.txt')).toEqual({
    path: 'a.txt',
    kind: 'modified',
    binary: false,
    truncated: false,
    before: 'one\ntwo\n',
    after: 'one\n2\n',
    beforeStartLine: 1,
    afterStartLine: 1,
  });
  expect(await manager.getFileDiff('p', 't', done.id, 'bin')).toMatchObject({ binary: true });
  expect(await manager.getFileDiff('p', 't', running.id, 'live.txt')).toMatchObject({
    kind: 'created',
    after: 'now\n',
  });
  // A path that climbs out of the project is refused with an error, as is a file that a finished
  // turn did not change.
  await expect(manager.getLiveFileDiff('p', 't', running.id, '../config')).rejects.toThrow(
    "Path is outside this checkpoint's project: ../config",
  );
  await expect(manager.getFileDiff('p', 't', done.id, 'other')).rejects.toThrow('Turn checkpoint is no longer active');
});

test('beside a database in a file, the work is done on another thread', async () => {
  const stored = new Database(join(root, 'config/reroruv.db'), { logger: SILENT });
  await stored.init();
  manager = new CheckpointManager(stored, SILENT);
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  const before = await manager.fingerprint('p', project);
  const running = await begin();
  // The list of files stays on the other thread, so the returned turn carries an empty one.
  // getActive fetches it on request, and given paths narrow it to those that were there: b.txt is
  // found, and c, which doesn't exist, is left out.
  expect(running.before.files).toEqual({});
  expect(Object.keys((await manager.getActive('p', 't'))?.before.files ?? {})).toEqual(['a.txt', 'b.txt']);
  expect(Object.keys((await manager.getActive('p', 't', ['b.txt', 'c']))?.before.files ?? {})).toEqual(['b.txt']);
  write({ 'a.txt': 'A', 'c.txt': 'c' });
  remove('b.txt');
  const after = await manager.fingerprint('p', project);
  expect(manager.diffFingerprints('p', before, after)).toEqual(['a.txt', 'b.txt', 'c.txt']);
  expect(manager.diffFingerprints('p', after, await manager.fingerprint('p', project))).toEqual([]);
  // The trigger makes the database refuse the end of the turn. The error has to cross from the
  // other thread with its code, which is 19 for a constraint in SQLite. The turn must stay usable,
  // so it can be ended once the trigger is gone.
  stored.run("CREATE TRIGGER refusal BEFORE UPDATE ON turn_checkpoints BEGIN SELECT RAISE(FAIL, 'Refused'); END");
  await expect(end(running), 'whoever tries again goes by the code').rejects.toHaveProperty('errcode', 19);
  stored.run('DROP TRIGGER refusal');
  const done = await end(running, { precisePaths: new Set(['a.txt']) });
  expect(await manager.listSummaries('p', 't')).toMatchObject([
    { id: done.id, changes: [{ path: 'a.txt' }, { path: 'b.txt' }, { path: 'c.txt' }] },
  ]);
  await rollBack('t', done.id);
  expect([read('a.txt'), read('b.txt')]).toEqual(['a', 'b']);
  await expect(rollBack('t', 'other')).rejects.toThrow('Turn checkpoint not found: other');
  // The manager goes first, because its work on the other thread uses the same database file that
  // is closed next.
  await manager.dispose();
  await stored.close();
});
