/*
 * Checks that a very long thread and a long list of assistant runs stay complete and usable. A
 * first run of the app creates the project and its database, then the history is written straight
 * into that database while the app is stopped. A second run has to show it: the newest message,
 * the jump to the oldest, the undo of the first turn, and both full lists.
 */
import { createHash } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { storeThreads } from '../bench/support/stored-threads.ts';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { CheckpointChange, CheckpointSnapshot, TurnCheckpoint } from '../src/lib/types/checkpoint.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { conversationIn } from './support/person.ts';

/**
 * Exists inside the page. The functions given to evaluate run there, and this declaration just
 * lets them pass the type check here.
 */
declare const api: PageApi;

const TITLE = 'The ledger';
/**
 * With two messages to a turn this makes 1,400 messages, and the questions carry the even numbers
 * from 0 to 1398.
 */
const TURNS = 700;
const RUNS = 250;
const FILES_OF_LARGE_TURN = 20_000;

/** Lets each turn have made a file, and the next to last one all that an installation brings. Only the first file is still there. */
function storeTurns(database: DatabaseSync, projectRoot: string): void {
  writeFileSync(join(projectRoot, 'first.txt'), 'x');
  const made = (path: string): CheckpointChange => {
    // Hash and size belong to the text 'x', the same that first.txt holds, so the undo finds the
    // file just as the turn left it.
    const after = { path, hash: createHash('sha256').update('x').digest('hex'), size: 1, binary: false };
    return { path, kind: 'created', after };
  };
  // Ordered by time, so the index of a row is the number of its turn: row 0 made first.txt, and
  // row 698 made the 20,000 files.
  const asked = database
    .prepare(
      `SELECT message.id, thread.project_id, message.created_at FROM agent_messages AS message
        JOIN threads AS thread ON thread.id = message.thread_id
        WHERE thread.title = ? AND message.role = 'user' ORDER BY message.created_at`,
    )
    .all(TITLE);
  const write = database.prepare('INSERT INTO turn_checkpoints VALUES (?, ?, ?, ?, ?)');
  for (const [index, { id, project_id, created_at }] of asked.entries()) {
    const [projectId, createdAt] = [String(project_id), Number(created_at) + 1];
    // No files before the turn, since what it changed was created by it. Undoing therefore means
    // removing the file.
    const before: CheckpointSnapshot = { id: `before-${index}`, projectRoot, createdAt, files: {} };
    const turn: TurnCheckpoint = {
      id: `turn-${index}`,
      projectId,
      threadId: 'stored-0',
      sourceMessageId: String(id),
      label: `Turn ${index}`,
      status: 'completed',
      before,
      after: { ...before, id: `after-${index}` },
      changes:
        index === TURNS - 2
          ? Array.from({ length: FILES_OF_LARGE_TURN }, (_, file) => made(`node_modules/package/lib/part-${file}.js`))
          : [made(index === 0 ? 'first.txt' : `note-${index}.txt`)],
      changeFilterApplied: true,
      createdAt,
      completedAt: createdAt + 900,
    };
    // The statement names no columns, so the order of these values has to follow the table. The
    // whole turn goes into the last one as JSON.
    write.run(turn.id, projectId, turn.threadId, createdAt, JSON.stringify(turn));
  }
}

test('after three years a thread has the undo of its first turn, and no list ends early', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger');
  {
    await using app = await RunningApp.start(home);
    await app.page.evaluate((path) => api.invoke('project:create', { name: 'Ledger', path }), folder);
    // The app must have ended properly before the test opens its database and writes to it.
    expect(await app.stop()).toBe(0);
  }
  storeThreads(home, [
    { title: TITLE, messages: 2 * TURNS, messagesPerTurn: 2 },
    ...Array.from({ length: RUNS }, (_, index) => ({ title: `Run ${index}`, messages: 2, messagesPerTurn: 2 })),
  ]);
  {
    using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
    // One transaction covers the assistant, its runs and all turns. If storing a turn throws,
    // nothing of it is committed, and 700 inserts share a single commit.
    database.exec(`BEGIN;
      INSERT INTO assistants (id, name, knowledge, created_at, updated_at) VALUES ('kim', 'Kim', 'Count.', 1, 1);
      UPDATE threads SET project_id = 'assistant', assistant_id = 'kim', assistant_task_id = 'task' WHERE title LIKE 'Run %'`);
    storeTurns(database, folder);
    database.exec('COMMIT');
  }

  await using app = await RunningApp.start(home);
  const { page } = app;
  await page.getByRole('button', { name: TITLE }).first().click();
  const conversation = conversationIn(page);
  await conversation
    .getByText(`Question ${2 * TURNS - 2}:`)
    .first()
    .waitFor();
  // The first question is far from the end of the thread, so it is reached by a jump and not by
  // scrolling.
  await page.keyboard.press('Control+Shift+m');
  await page.getByRole('combobox', { name: 'Go to a message' }).fill('Question 0:');
  await page.getByRole('option', { name: /Question 0:/ }).click();

  // The turns that were in view before it leave a moment later.
  const first = conversation.getByRole('article').filter({ hasText: 'Question 0:' });
  await first.getByRole('button', { name: 'Undo this turn' }).click();
  await page.getByRole('alertdialog', { name: 'Undo this turn?' }).getByRole('button', { name: 'Undo 1 file' }).click();
  await expect.poll(() => existsSync(join(folder, 'first.txt'))).toBe(false);
  await page.getByRole('combobox', { name: 'Turn' }).click();
  // With the whole thread.
  await expect.poll(() => page.getByRole('option').count()).toBe(TURNS + 1);
  await page.keyboard.press('Escape');
  // Asks for up to 1,000 where 250 exist, so a shorter answer would mean that something cut the
  // list.
  const { runs } = await page.evaluate(() => api.invoke('assistant:listRuns', 'kim', 1_000));
  expect(runs).toHaveLength(RUNS);
});
