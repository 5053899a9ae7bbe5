/*
 * Tests AssistantManager together with a real ThreadManager, a test database and a temporary
 * folder, so rows, threads and files are checked as they really end up. Each test of the manager
 * builds its own fixture with `assistants()` and declares it with `using`, which cleans up when
 * the test ends. The manager gets a counting clock, so times can be compared exactly. The last
 * test needs no fixture, because it calls only the validators of assistant input.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testDatabase } from '../database/test-database.ts';
import { UNFOLLOWED } from '../threads/test-threads.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { validateCreateInput, validateUpdateInput } from './assistant-input.ts';
import { AssistantManager } from './assistant-manager.ts';

/**
 * Takes the log calls of both managers and keeps the test output quiet.
 */
const log = { dev: () => undefined, info: () => undefined, error: () => undefined };

async function assistants() {
  const configRoot = mkdtempSync(join(tmpdir(), 'assistants-'));
  const database = await testDatabase();
  // The threads from addThread belong to this project, so its row must exist before the first of
  // them.
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('assistant', '', '', 500, 0, 0)",
  );
  const clock = { now: 1_000 };
  const threads = new ThreadManager(database, { ...UNFOLLOWED, configRoot, log });
  const manager = new AssistantManager({
    database,
    threadManager: threads,
    configRoot,
    // Each reading is one higher than the last, starting at 1001, so two equal times must come
    // from the same reading.
    now: () => (clock.now += 1),
    log,
  });
  // Fields given by a test come last and override the defaults.
  const addThread = (fields: object) =>
    threads.createThread({ projectId: 'assistant', providerId: '', title: 'T', ...fields });
  return {
    database,
    clock,
    manager,
    addThread,
    configRoot,
    // Runs at the end of the test's scope, also when an expectation fails. The database is
    // disposed of before the folder is removed.
    [Symbol.dispose]() {
      database[Symbol.dispose]();
      rmSync(configRoot, { recursive: true, force: true });
    },
  };
}

test('the clock starts when an assistant can run, and an equal save does not start it again', async () => {
  using fixture = await assistants();
  const { manager } = fixture;
  const schedule = { cadence: 'daily', times: ['09:00'] } as const;
  // The times are copied because `as const` makes them read-only, while the input takes a list
  // that can be changed.
  const input = { name: '  ', schedule: { ...schedule, times: [...schedule.times] }, scheduleName: 'Mornings' };
  // A blank name gets the default, and `scheduled: false` wins over the schedule that was sent
  // along.
  expect(manager.createAssistant({ ...input, scheduled: false })).toMatchObject({
    name: 'New assistant',
    schedule: null,
  });
  // Instructions of only a space count as none, so this assistant cannot run yet.
  const draft = manager.createAssistant({ ...input, knowledge: ' ' });
  const first = await manager.updateAssistant(draft.id, { knowledge: '# Be kind' });
  // Equal only if the clock of the schedule was started by this very update.
  expect(first.scheduleUpdatedAt).toBe(first.updatedAt);
  const again = await manager.updateAssistant(draft.id, {
    schedule: input.schedule,
    knowledge: '# Be kind',
    name: 'Kim',
  });
  // The name was saved, but the same schedule and instructions leave the start of the clock alone.
  expect([again.name, again.scheduleUpdatedAt]).toEqual(['Kim', first.scheduleUpdatedAt]);
  const off = await manager.updateAssistant(draft.id, { scheduled: false });
  expect([off.schedule, off.scheduleName, off.scheduleUpdatedAt]).toEqual([null, undefined, undefined]);
});

test('a clock that is set later finds a task to run, and makes no second one', async () => {
  using fixture = await assistants();
  const { manager, addThread } = fixture;
  const { id } = manager.createAssistant({ name: 'Kim', knowledge: 'Sum up the news.', scheduled: false });
  // A task that is switched off does not count as one the schedule can run.
  await addThread({ assistantId: id, scheduled: false });
  const schedule = { cadence: 'daily', times: ['08:00'] } as const;
  // Leaves out only tasks whose flag is exactly false; one without a flag follows its assistant
  // and is listed.
  const regular = () => manager.tasks.list(id).flatMap(({ title, scheduled }) => (scheduled === false ? [] : title));
  await manager.updateAssistant(id, { name: 'Kimberly' });
  // An update that sets no schedule makes no task.
  expect(regular()).toEqual([]);
  const clock = {
    scheduled: true,
    scheduleName: 'Morning news',
    schedule: { ...schedule, times: [...schedule.times] },
  };
  // Both updates run at once, so each could find no task and make one. The later change of cadence
  // must not add another either. One title in the end shows that a single task was made, named
  // after the schedule.
  await Promise.all([manager.updateAssistant(id, clock), manager.updateAssistant(id, clock)]);
  await manager.updateAssistant(id, { schedule: { cadence: 'hourly', times: [] } });
  expect(regular()).toEqual(['Morning news']);
});

test('a restored version is a new one, and the text before the history is kept', async () => {
  using fixture = await assistants();
  const { manager, database } = fixture;
  const { id } = manager.createAssistant({ name: 'A', knowledge: 'one' });
  // Puts the assistant in the state of one whose text is older than the history. The next update
  // must then record 'one' before 'two'.
  database.run('DELETE FROM assistant_knowledge_revisions');
  await manager.updateAssistant(id, { knowledge: 'two' });
  // The list starts with the newest, so the second entry is the kept 'one'.
  const [, oldest] = await manager.listKnowledgeRevisions(id);
  await manager.restoreKnowledgeRevision(id, oldest!.id);
  // The restore is added on top and 'two' stays below it: going back removes nothing.
  expect(
    (await manager.listKnowledgeRevisions(id)).map(({ cause, label, excerpt }) => [cause, label, excerpt]),
  ).toEqual([
    ['restore', 'Restored version 1', 'one'],
    ['edit', undefined, 'two'],
    ['setup', 'Kept from before this history was recorded', 'one'],
  ]);
  // The version exists but belongs to another assistant, so it is reported as not found.
  await expect(manager.restoreKnowledgeRevision('other', oldest!.id)).rejects.toThrow('Knowledge version not found');
});

test('only the user moves an assistant, and the built-in one stays on top', async () => {
  using fixture = await assistants();
  const { manager } = fixture;
  const [a, b, c] = ['a', 'b', 'c'].map((name) => manager.createAssistant({ name }));
  manager.ensureBuiltinAssistant({ name: 'Orvo', builtin: true });
  // A second call neither adds another nor renames the first, as the list below shows.
  expect(manager.ensureBuiltinAssistant({ name: 'Other', builtin: true })).toEqual({ created: false });
  const names = () => manager.listAssistants().map(({ name }) => name);
  // New assistants go above older ones, but below the built-in one.
  expect(names()).toEqual(['Orvo', 'c', 'b', 'a']);
  // An unknown id is skipped, and the built-in one keeps its place wherever it is listed. This
  // leaves b, a, c below it.
  manager.reorderAssistants(['gone', b!.id, 'orvo', a!.id, c!.id]);
  manager.setPinned(c!.id, true);
  manager.setPinned('orvo', false);
  await manager.updateAssistant('orvo', { name: 'Bob', paused: true });
  manager.createAssistant({ name: 'd' });
  // Pinning lifted c above b and a, and d came in below the pinned one. Unpinning and renaming the
  // built-in one had no effect.
  expect(names()).toEqual(['Orvo', 'c', 'd', 'b', 'a']);
  await expect(manager.deleteAssistant('orvo')).rejects.toThrow('Orvo is part of Reroruv and cannot be deleted');
});

test('an assistant goes with its threads, and its instructions stay where they are', async () => {
  using fixture = await assistants();
  const { manager, addThread } = fixture;
  const { id: assistantId } = manager.createAssistant({ name: 'A', knowledge: 'x' });
  const setup = await addThread({ assistantId, assistantGettingStarted: true });
  const task = await addThread({ assistantId });
  const loose = await addThread({});
  // Threads that name a task are its runs; they are counted apart from tasks.
  for (let run = 0; run < 2; run += 1) await addThread({ assistantId, assistantTaskId: task.id });
  // The setup conversation is tied to its assistant.
  await expect(manager.assignTask(setup.id, null)).rejects.toThrow('cannot be moved to another assistant');
  expect((await manager.setKnowledgeHidden(assistantId, true)).archived).toBe(true);
  // Neither the setup thread nor the two runs appear among the tasks.
  expect(manager.tasks.list(assistantId).map(({ id }) => id)).toEqual([task.id]);
  // Assigned and released again, so this thread must survive the deletion below.
  await manager.assignTask(loose.id, assistantId);
  await manager.assignTask(loose.id, null);
  // The setup thread is in neither count, although it is deleted too.
  expect(await manager.deleteAssistant(assistantId)).toMatchObject({
    taskCount: 1,
    runCount: 2,
    artifactsRemoved: true,
  });
  expect([manager.getAssistant(assistantId), manager.findThread(setup.id), manager.findThread(loose.id)?.id]).toEqual([
    undefined,
    undefined,
    loose.id,
  ]);
});

test('a task that another assistant takes over has its files there, also once the first one is deleted', async () => {
  using fixture = await assistants();
  const { manager, addThread, configRoot } = fixture;
  const [first, second] = ['A', 'B'].map((name) => manager.createAssistant({ name }).id);
  const fileOf = (assistantId: string, name: string) => join(configRoot, 'assistant-cwd', assistantId, name);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  // The names are chosen to collide: both have `seen.txt`, and `notes` is a file here but a folder
  // at the second assistant.
  for (const name of ['seen.txt', 'lists/open.txt', 'notes', 'reports/monday.md']) write(fileOf(first!, name), 'of A');
  for (const name of ['seen.txt', 'notes/mine.txt']) write(fileOf(second!, name), 'of B');
  // Programs that ran there leave such things, which nobody can copy.
  execFileSync('mkfifo', [fileOf(first!, 'pipe')]);
  const task = await addThread({ assistantId: first });
  await manager.assignTask(task.id, second!);
  // Deleted before the files are read, so they must lie in the second one's own folder.
  await manager.deleteAssistant(first!);
  expect(manager.findThread(task.id)).toMatchObject({ assistantId: second });
  const read = (name: string) => readFileSync(fileOf(second!, name), 'utf8');
  // On a clash the second assistant keeps its own file: `seen.txt` stays 'of B', and its `notes`
  // folder is not replaced by the file. Only `lists/open.txt` was free to come over.
  expect(['seen.txt', 'lists/open.txt', 'notes/mine.txt'].map(read)).toEqual(['of B', 'of A', 'of B']);
  // What the first one reported stays its own.
  expect(existsSync(fileOf(second!, 'reports'))).toBe(false);
});

test('what pages send is cut to what an assistant can hold', () => {
  // The wrong `paused` and the null agents leave no key, while a null priority stays. The local
  // execution becomes null, and the empty description is kept as a value.
  expect(
    validateUpdateInput({
      schedule: { cadence: 'weekly', times: ['8:05', '08:05', '25:00'], weekdays: [0, 7, '1'] },
      agents: null,
      delivery: { channel: ' in-app ', target: 'x' },
      execution: { vantleId: 'local' },
      priority: null,
      description: '',
      paused: 'yes',
    }),
  ).toEqual({
    schedule: { cadence: 'weekly', times: ['08:05'], weekdays: [0] },
    delivery: { channel: 'in-app' },
    execution: null,
    priority: null,
    description: '',
  });
  // The number given as colour is dropped, and `required: 1` is not true, so it is left out as
  // well.
  expect(
    validateCreateInput({ name: 'A', color: 1, connections: [{ utilityId: 'u', label: 'L', required: 1 }] }),
  ).toEqual({ name: 'A', schedule: null, connections: [{ utilityId: 'u', label: 'L' }] });
  // Every quarter of an hour, also in the afternoon.
  const times = Array.from(
    { length: 96 },
    (_, slot) => `${Math.floor(slot / 4)}:${String((slot % 4) * 15).padStart(2, '0')}`,
  );
  // The 96 slots are all different, from '0:00' to '23:45', so none may be lost when the times are
  // normalised.
  expect(validateUpdateInput({ schedule: { cadence: 'daily', times } }).schedule?.times).toHaveLength(96);
  // toThrow looks for the text within the message, so a part of it is enough. The webhook target
  // has 518 characters where 500 are allowed, and the last text is one character too long.
  for (const [patch, message] of [
    [{ schedule: { cadence: 'yearly' } }, 'Schedule cadence is invalid'],
    [{ icon: '../../reroruv.db' }, 'Assistant icon must be a file name'],
    [{ delivery: { channel: 'pigeon' } }, 'Assistant delivery channel is invalid'],
    [{ delivery: { channel: 'webhook', target: `https://a.example/${'x'.repeat(500)}` } }, 'Delivery address'],
    [{ knowledge: 1 }, 'Assistant knowledge must be a string'],
    [{ knowledge: 'x'.repeat(500_001) }, 'Instructions take at most 500000 characters'],
  ] as const)
    expect(() => validateUpdateInput(patch)).toThrow(message);
});
