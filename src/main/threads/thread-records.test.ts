/*
 * Runs the stores behind a thread's records against a real database file: history, plans with
 * checklists, notes, transcript export and dispatches. Before each test a new temporary folder
 * gets a database with one local project, whose path is that folder, and three threads that share
 * a title. Tests write through a store, then check what it reads back or the files it leaves under
 * the project's `.tdl` folder. Some rows are inserted or changed with plain SQL, to reach a state
 * without going through the store under test.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { threadScratchDirectory } from './thread-workspaces.ts';
import { Database } from '../database/database.ts';
import { NoteRepo } from '../database/repositories/note-repo.ts';
import { OrchestrationDispatchRepo } from '../database/repositories/orchestration-dispatch-repo.ts';
import { validateNoteSubject, validateStickyNoteAppearance } from '../handlers/note-handlers.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { HistoryEngine } from './history-engine.ts';
import { PlanEngine } from './plan-engine.ts';

let database: Database;
let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'thread-records-'));
  // In a file, so that the workers take part.
  database = new Database(join(folder, 'records.db'), { logger: { dev: () => {}, info: () => {}, error: () => {} } });
  await database.init();
  // The project's path is the temporary folder, so documents written into the project land there
  // and go away with it.
  database.run(
    `INSERT INTO projects (id, name, path, source, provider_id, workflow_id, created_at, updated_at) VALUES ('p', 'P', ?, 'local', 'x', 'y', 1, 1)`,
    folder,
  );
  // One title for all three, so that names derived from it collide; the plan test relies on this.
  for (const id of ['a', 'b', 'c']) {
    database.run(
      `INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity) VALUES (?, 'p', 'x', 'Round the totals', 'created', 1, 1, 1)`,
      id,
    );
  }
});
afterEach(async () => {
  // Closed before its folder goes, since an open database file can't be removed on every platform.
  await database.close();
  await rm(folder, { recursive: true, force: true });
});

it('keeps a history for each thread, in order', async () => {
  const history = new HistoryEngine(database);
  for (const text of ['one', 'two', 'three', 'four', 'five'])
    await history.append('p', 'a', 'user', text, { n: text.length });
  // The number is the first place to go, counted from 1: of five entries `one` and `two` stay, and
  // the next append becomes the third.
  await history.truncate('p', 'a', 3);
  await history.append('p', 'a', 'assistant', 'three again');
  expect((await history.load('p', 'a')).map(({ content }) => content)).toEqual(['one', 'two', 'three again']);
  // A limit of 1 gives the oldest entry, not the latest. Its metadata comes back as an object,
  // with `n` 3 for the three letters of `one`.
  expect(await history.load('p', 'a', 1)).toMatchObject([{ role: 'user', content: 'one', metadata: { n: 3 } }]);
  expect(await history.count('p', 'a')).toBe(3);
  // The truncated `three` must be gone from the search too, or there would be two hits.
  expect((await history.search('three', 'p')).map(({ content }) => content)).toEqual(['three again']);
  expect(await history.search('three', 'other')).toEqual([]);
  // A lone quote makes the search reject; it doesn't pass for a search without hits.
  await expect(history.search('"')).rejects.toThrow();

  // Enough rows to show that a load without a limit cuts nothing off. One transaction spares a
  // commit for each row.
  database.transaction(() => {
    for (let index = 1; index <= 2_500; index += 1)
      database.run(
        `INSERT INTO history_entries (id, thread_id, role, content, "sequence", timestamp) VALUES (?, 'b', 'user', ?, ?, 1)`,
        `e${index}`,
        `${index}`,
        index,
      );
  });
  // Compared as numbers, in sequence order: sorted as text, `10` would come before `2`.
  expect((await history.load('p', 'b')).map(({ content }) => Number(content))).toEqual(
    Array.from({ length: 2_500 }, (_, index) => index + 1),
  );
});

it('keeps a plan with its checklist, and writes both for people', async () => {
  const plans = new PlanEngine(new StorageEngine({ root: join(folder, 'root') }), database);
  const read = (path: string) => readFile(join(folder, '.tdl/specs', path), 'utf8');
  // Only a dash followed by a space makes a checklist item, at any indent here: `a` and the nested
  // `b` count, `* c` and `-d` don't.
  const plan = '- a\n  - b\n* c\n-d\n';
  await plans.savePlan('p', 'a', plan);
  // Another thread of the same title keeps its own documents.
  await plans.savePlan('p', 'b', 'other');
  expect([await read('round-the-totals/plan.md'), await read('round-the-totals-2/plan.md')]).toEqual([plan, 'other']);
  const {
    items: [first, second, ...more],
  } = await plans.generateChecklist('p', 'a', plan);
  expect([first?.content, second?.content, more]).toEqual(['a', 'b', []]);
  // The spaces after the evidence are there to be trimmed: the progress file below ends that line
  // at `pass`.
  await plans.updateChecklistItem('p', 'a', first?.id ?? '', 'complete', 'tests pass  ');
  // Approval doesn't wait for the whole checklist: `b` is still pending afterwards.
  expect(await plans.approvePlan('p', 'a')).toMatchObject({ approved: true, approvedAt: expect.any(Number) });
  expect(plans.getChecklist('p', 'a')).toMatchObject({
    immutable: true,
    items: [{ status: 'complete' }, { status: 'pending' }],
  });
  expect(await read('round-the-totals/progress.md')).toBe('# Progress\n\n- [x] a\n  - Evidence: tests pass\n- [ ] b\n');
  // Saving withdraws the approval even when the text is the same.
  await plans.savePlan('p', 'a', plan);
  expect(plans.getPlan('p', 'a')).toEqual({
    threadId: 'a',
    content: plan,
    approved: false,
    createdAt: expect.any(Number),
  });
  await expect(plans.savePlan('p', 'missing', plan)).rejects.toThrow('Thread not found');
  // On a project of another machine the checklist is refused, and the refusal leaves none stored.
  database.run(`UPDATE projects SET source = 'ssh' WHERE id = 'p'`);
  await expect(plans.generateChecklist('p', 'b', plan)).rejects.toThrow('no local filesystem root');
  expect(plans.getChecklist('p', 'b')).toBeUndefined();
});

it("keeps notes of threads and tabs, and sticky notes in the user's order", async () => {
  const notes = new NoteRepo(database);
  notes.upsert({ threadId: 'a', body: 'first', createdAt: 1, updatedAt: 1 });
  // A second write replaces the body and `updatedAt` but keeps the first `createdAt`, so 1 stays
  // and 5 is dropped.
  notes.upsert({ threadId: 'a', body: 'second', createdAt: 5, updatedAt: 5 });
  // An empty body still counts as a note, so `b` is listed.
  notes.upsert({ threadId: 'b', body: '', createdAt: 3, updatedAt: 3 });
  expect(notes.get('a')).toEqual({ threadId: 'a', body: 'second', createdAt: 1, updatedAt: 5 });
  expect(notes.listThreadIds()).toEqual(['a', 'b']);
  // Deleting the thread's row takes its note along.
  database.run(`DELETE FROM threads WHERE id = 'a'`);
  expect(notes.listThreadIds()).toEqual(['b']);
  expect(validateNoteSubject('browser-global', 'browser:agent:1')).toEqual({
    projectId: 'browser-global',
    subjectId: 'browser:agent:1',
    browserTab: true,
  });
  expect(() => validateNoteSubject('browser-global', 'a')).toThrow('Browser tab ID is invalid');

  // The title is trimmed to `Ideas`, while the colour keeps its mixed case.
  const look = { title: ' Ideas ', color: '#a1B2c3', iconType: null, customSvg: null, imagePath: null };
  for (const id of ['x', 'y', 'z'])
    await notes.createStickyNote({ id, ...validateStickyNoteAppearance(look), body: id, createdAt: 1, updatedAt: 1 });
  notes.reorderStickyNotes(['z', 'y', 'x']);
  expect((await notes.listStickyNotesViaWorker()).map(({ id, title }) => [id, title])).toEqual([
    ['z', 'Ideas'],
    ['y', 'Ideas'],
    ['x', 'Ideas'],
  ]);
  expect(await notes.getStickyNoteViaWorker('y')).toMatchObject({ body: 'y', color: '#a1B2c3' });
  // Whoever writes in a note keeps it, also when another window has deleted it meanwhile.
  notes.deleteStickyNote('z');
  // `y` still exists, so only its body changes and its title and `createdAt` stay. `z` is made
  // anew from the given look and goes to the end.
  for (const id of ['z', 'y'])
    notes.saveStickyNoteBody({ id, ...look, title: 'Plans', body: 'Go on', createdAt: 2, updatedAt: 2 });
  expect((await notes.listStickyNotesViaWorker()).map(({ id, title }) => [id, title])).toEqual([
    ['y', 'Ideas'],
    ['x', 'Ideas'],
    ['z', 'Plans'],
  ]);
  expect(await notes.getStickyNoteViaWorker('y')).toMatchObject({ body: 'Go on', createdAt: 1 });
  // A missing icon is an error, though null is a valid one.
  const { iconType: _, ...incomplete } = look;
  const wrong: [value: unknown, reason: string][] = [
    [[], 'appearance is invalid'],
    [{ ...look, color: 'red' }, 'Sticky note colour must be'],
    [{ ...look, color: '#gggggg' }, 'colour is invalid'],
    [{ ...look, iconType: 'a b' }, 'icon is invalid'],
    [incomplete, 'Sticky note icon must be'],
  ];
  for (const [value, reason] of wrong) expect(() => validateStickyNoteAppearance(value)).toThrow(reason);
});

it('exports a conversation into its project, or into its own workspace', async () => {
  database.run(
    `INSERT INTO agent_messages (id, thread_id, role, parts, created_at) VALUES ('m', 'a', 'user', ?, 1)`,
    JSON.stringify([{ id: 'x', messageID: 'm', type: 'text', text: 'Round them' }]),
  );
  // Nothing here creates the `transcripts` folder, so the export has to.
  const scratch = threadScratchDirectory({ source: 'local', path: folder }, { projectId: 'p', threadId: 'a' });
  expect(await database.exportTranscriptViaWorker('a', false, join(scratch, 'transcripts', 'it.md'))).toMatchObject({
    ok: true,
  });
  expect(await readFile(join(folder, '.tdl/tmp/threads/a/transcripts/it.md'), 'utf8')).toContain('Round them');
  expect(threadScratchDirectory(undefined, { projectId: 'inbox', threadId: 'a' })).toMatch(/chats-cwd\/a\/\.tdl\/tmp$/);
});

it('knows which thread started which', async () => {
  const dispatches = new OrchestrationDispatchRepo(database);
  // The child comes first: `run('b', 'a')` records that `a` started `b`.
  const run = (childThreadId: string, initiatorThreadId: string) =>
    dispatches.record({
      childProjectId: 'p',
      childThreadId,
      initiatorProjectId: 'p',
      initiatorThreadId,
      title: 'Run',
      vantleId: 'local',
      vantleName: 'Here',
      harnessId: 'h',
      providerId: 'x',
      modelId: 'm',
    });
  await run('b', 'a');
  await run('c', 'a');
  // Latest dispatch first; once archived, a child drops out of the list.
  expect((await dispatches.listByInitiator('p', 'a')).map(({ id }) => id)).toEqual(['c', 'b']);
  database.run(`UPDATE threads SET archived = 1 WHERE id = 'c'`);
  expect((await dispatches.listByInitiator('p', 'a')).map(({ id }) => id)).toEqual(['b']);
  await run('b', 'c');
  // Sorted here, so the order of the answer doesn't matter. `c` is itself archived and still
  // counts as an initiator.
  expect(
    (await dispatches.listInitiators()).toSorted((one, other) => one.threadId.localeCompare(other.threadId)),
  ).toEqual([
    { threadId: 'a', count: 1 },
    { threadId: 'c', count: 1 },
  ]);
});
