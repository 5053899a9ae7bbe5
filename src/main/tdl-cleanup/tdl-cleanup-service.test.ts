/*
 * Runs the clean-up service on real temporary folders and a test database, with the surroundings
 * of the app replaced by small fakes. A fixture writes files of a chosen age, starts runs and
 * waits for them to end; the tests then compare what is left on disk with the summary and the
 * progress. The two tests of the schedule use fake timers and call start(), while the others ask
 * for a run by hand.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import type { ScopeBoard, ScopeBucket } from '../../lib/types/scope.ts';
import type { TdlCleanupProgress } from '../../lib/types/tdl-cleanup.ts';
import { testDatabase } from '../database/test-database.ts';
import { type TdlCleanupDependencies, TdlCleanupService } from './tdl-cleanup-service.ts';

const DAY = 86_400_000;
/** When a file came can't be set back, so the sweep looks at it from a later day. */
const later = () => Date.now() + 365 * DAY;
/**
 * The root is the project itself, so several scopes made this way show one and the same .tdl
 * folder.
 */
const bucket = (id: string): ScopeBucket => ({
  id,
  name: id,
  sortOrder: 0,
  collapsed: false,
  collapsedSlices: [],
  root: { kind: 'project' },
});

/**
 * Whatever is passed as a change replaces a whole dependency: a test that gives its own storage
 * has to give all three methods. Hold the result with using, so that the folder is removed in the
 * end.
 */
async function fixture(scopes = ['default', 'side'], change: Partial<TdlCleanupDependencies> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-cleanup-'));
  const [configRoot, project] = [join(folder, 'config'), join(folder, 'project')];
  // Each file has two bytes, which makes totals easy to count. Its age is set against the clock
  // that the service uses. With the later clock, an age of 20 days is a time 345 days from the
  // real now, and the cutoff for 14 days lies at 351, so the file is due.
  const put = (path: string, ageDays: number) => {
    const file = join(folder, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, 'xx');
    const old = new Date((change.now ?? later)() - ageDays * DAY);
    // Folders too, up to the scratch folder.
    for (let each = file; !each.endsWith('.tdl') && each !== folder; each = dirname(each)) utimesSync(each, old, old);
  };
  const has = (path: string) => existsSync(join(folder, path));
  const database = await testDatabase();
  const busy = new Set<string>();
  const progress: TdlCleanupProgress[] = [];
  // Stored files by name. Filled before start(), it gives the service a former run to find.
  const stored = new Map<string, unknown>();
  const service = new TdlCleanupService({
    storage: {
      getConfig: async () => ({ tdlCleanupRetentionDays: 14, tdlCleanupExcludedCategories: ['specs'] }),
      read: async (path) => stored.get(path) ?? null,
      write: async (path, value) => void stored.set(path, value),
    },
    database,
    isIncumbentInstance: () => true,
    // Other ids stand for projects that don't exist.
    projectExists: async (id) => id === 'p',
    projectIds: async () => ['p'],
    places: {
      configRoot,
      listProjects: async () => [{ id: 'p', name: 'Garden', source: 'local', path: project } as Project],
      getBoard: () => ({ buckets: scopes.map(bucket) }) as ScopeBoard,
      worktreeFolder: async () => undefined,
      // Told by scope alone, so a test can put one of the project's scopes to work and leave the
      // other idle.
      hasActiveProcesses: async (_project, scope) => busy.has(scope),
      threadTitles: async () => new Map([['t1', 'Beds']]),
      assistantNames: async () => new Map(),
      assistantTaskIds: async () => new Map(),
    },
    onProgress: (each) => progress.push(each),
    onStateChanged: () => undefined,
    log: { dev: () => {}, info: () => {}, error: () => {} },
    now: later,
    ...change,
  });
  // The run goes on after runManually() has returned, so this polls until it is over. The service
  // sets lastRun before it stops reporting itself as running, so the summary is that of this run.
  const run = async () => {
    const { runId } = service.runManually();
    await vi.waitUntil(async () => !(await service.state()).running);
    return { runId, last: (await service.state()).lastRun };
  };
  return {
    folder,
    put,
    has,
    service,
    run,
    busy,
    progress,
    stored,
    database,
    // Called at the end of the test's block, also when an expectation has thrown.
    [Symbol.dispose]: () => {
      database[Symbol.dispose]();
      rmSync(folder, { recursive: true });
    },
  };
}

it('removes what nobody touched for the retention time, of the ticked kinds alone, and nothing the user or git keeps', async () => {
  using test = await fixture();
  for (const path of [
    'tmp/old/a',
    'tmp/old/deep/b',
    'specs/plan.md',
    'work/clone/.git/HEAD',
    'work/keep/x',
    'work/stay/z',
    'work/gone/y',
  ])
    test.put(`project/.tdl/${path}`, 20);
  // One day short of the 14, so it stays, and with it the tmp folder above.
  test.put('project/.tdl/tmp/new', 13);
  test.put('config/chats-cwd/t1/.tdl/tmp/c', 20);
  test.put('config/chats-cwd/.tdl/tmp/of-a-killed-agent', 20);
  // Lies in the config root but in none of the swept folders, so its age doesn't matter.
  test.put('config/projects/p/threads/t/stream.jsonl', 99);
  test.put('config/chat-artifacts/of-an-earlier-version', 20);
  // All old enough to go by age. The attachments lie in tmp, which is cleared, and need a
  // protection of their own; report.md belongs to no kind that is cleared.
  const precious = [
    '.gitignore',
    'tmp/attachments/a',
    'tmp/threads/t/attachments/a',
    'secrets/.env',
    'report.md',
    'exports/q3.csv',
  ].map((path) => `project/.tdl/${path}`);
  for (const path of precious) test.put(path, 99);
  // Excluded where the one scope shows the folder, and so kept from the sweep of all.
  await test.service.toggleExclusion({ projectId: 'p', scopeBucketId: 'side' }, '.tdl/work/keep');
  // Or did, until it was deleted.
  await test.service.toggleExclusion({ projectId: 'p', scopeBucketId: 'deleted' }, '.tdl/work/stay');
  const { last } = await test.run();
  // The targets are the folder of the project, that of t1, the one directly in chats-cwd, and
  // chat-artifacts. Entries: 4 for tmp/old with its content, 2 for work/gone and its file, 2 for
  // each tmp of the chats with its file, and 1 in chat-artifacts, which makes 11. Six of them are
  // files of 2 bytes, hence 12.
  expect(last).toMatchObject({
    phase: 'completed',
    origin: 'manual',
    targetsSwept: 4,
    entriesRemoved: 11,
    bytesRemoved: 12,
  });
  expect(
    ['tmp/old', 'tmp/new', 'specs/plan.md', 'work/clone/.git/HEAD', 'work/keep/x', 'work/stay/z', 'work/gone'].map(
      (path) => test.has(`project/.tdl/${path}`),
    ),
  ).toEqual([false, true, true, true, true, true, false]);
  expect(precious.filter(test.has)).toEqual(precious);
  // The scratch folder of t1 stays although it is empty now: a sweep doesn't remove its own root.
  expect([
    test.has('config/chats-cwd/t1/.tdl'),
    test.has('config/chats-cwd/t1/.tdl/tmp'),
    test.has('config/chats-cwd/.tdl/tmp'),
    test.has('config/projects/p/threads/t/stream.jsonl'),
    test.has('config/chat-artifacts/of-an-earlier-version'),
  ]).toEqual([true, false, false, true, false]);
  expect(test.progress.at(0)?.phase).toBe('preparing');
  // A folder that went with all its content is told as one removal. The files a and b and the
  // folders deep and old are 4 entries, and the two files add up to 4 bytes.
  expect(test.progress.at(-1)).toMatchObject({
    phase: 'completed',
    removed: expect.arrayContaining([{ target: 'Garden', path: 'tmp/old', kind: 'directory', entries: 4, bytes: 4 }]),
  });
});

it('leaves what was unpacked lately, however old it was elsewhere', async () => {
  // With the real clock, the modification time is 99 days old but the change time is now, and the
  // later of the two counts.
  using test = await fixture(['default'], { now: Date.now });
  test.put('project/.tdl/tmp/unpacked/data.csv', 99);
  expect((await test.run()).last).toMatchObject({ phase: 'completed', entriesRemoved: 0 });
  expect(test.has('project/.tdl/tmp/unpacked/data.csv')).toBe(true);
});

it('keeps the whole of a repository that somebody works in', async () => {
  using test = await fixture();
  const files = ['.git', 'src/untouched.ts'].map((path) => `project/.tdl/tmp/tree/${path}`);
  for (const path of files) test.put(path, 99);
  // By age the other two files would go. This one, two folders further down, marks the whole
  // repository as in use.
  test.put('project/.tdl/tmp/tree/src/deep/changed.ts', 1);
  await test.run();
  expect(files.filter(test.has)).toEqual(files);
});

it('takes no design or video while they are excluded, in a former save folder either', async () => {
  using test = await fixture(['default'], {
    storage: {
      getConfig: async () => ({ tdlCleanupRetentionDays: 14, tdlCleanupExcludedCategories: ['designs', 'videos'] }),
      read: async () => null,
      write: async () => {},
    },
    workRoots: {
      // A root outside .tdl, such as site, adds nothing to keep. The screens folder comes from the
      // second entry and is kept just like the first one's.
      protectedWorkRoots: () => [
        { design: 'site', video: '.tdl/videos' },
        { design: '.tdl/screens', video: '.tdl/videos' },
      ],
      allWorkRootPaths: () => [],
      isUnreadable: () => false,
    },
  });
  // The path alone doesn't tell that this is a design, only the row does. Without it the folder
  // would go like work/scratch, since the work kind is cleared.
  test.database.run(
    `INSERT INTO authored_work_folders (project_id, directory, kind, created_at, updated_at)
     VALUES ('p', '.tdl/work/moved', 'design', 0, 0)`,
  );
  const work = ['screens/home', 'videos/tour', 'work/moved'].map((path) => `project/.tdl/${path}/index.html`);
  for (const path of [...work, 'project/.tdl/work/scratch']) test.put(path, 99);
  await test.run();
  expect(work.filter(test.has)).toEqual(work);
  expect(test.has('project/.tdl/work/scratch')).toBe(false);
});

it('never leaves the project through a link, nor sweeps it while one of its scopes is at work', async () => {
  using test = await fixture();
  test.put('outside/letters', 99);
  test.put('project/readme', 99);
  // Here the scratch folder itself is a link, so it is no target and the count stays at zero.
  symlinkSync(join(test.folder, 'outside'), join(test.folder, 'project/.tdl'));
  expect((await test.run()).last).toMatchObject({ phase: 'completed', targetsSwept: 0 });
  // Removes the link and not the folder it points to.
  rmSync(join(test.folder, 'project/.tdl'));
  test.put('project/.tdl/tmp/a', 99);
  symlinkSync(join(test.folder, 'outside'), join(test.folder, 'project/.tdl/tmp/link'));
  // Both scopes show the same folder, so work in this one holds up the sweep for the default one
  // too.
  test.busy.add('side');
  await test.run();
  expect(test.has('project/.tdl/tmp/a')).toBe(true);
  test.busy.clear();
  await test.run();
  expect([test.has('project/.tdl/tmp/a'), test.has('outside/letters')]).toEqual([false, true]);
});

it('an exclusion is taken back where it stands, and only paths below .tdl can have one', async () => {
  using test = await fixture();
  const mount = { projectId: 'p', scopeBucketId: 'default' };
  const toggle = async (path: string) => {
    const { excluded, exclusions } = await test.service.toggleExclusion(mount, path);
    return [excluded, ...exclusions.map((exclusion) => exclusion.path)];
  };
  expect(await toggle('.tdl/work/keep')).toEqual([true, 'work/keep']);
  // The folder above already covers this path, so the toggle removes that exclusion and adds none.
  expect(await toggle('.tdl/work/keep/a.txt')).toEqual([false]);
  expect(await toggle('.tdl/work/keep/a.txt')).toEqual([true, 'work/keep/a.txt']);
  // The backslash is part of the file name and has to come back unchanged.
  expect(await toggle('.tdl/work/un\\zipped.txt')).toEqual([true, 'work/keep/a.txt', 'work/un\\zipped.txt']);
  await expect(toggle('.tdl')).rejects.toThrow('The .tdl folder itself cannot be excluded');
  await expect(toggle('.tdl/../src')).rejects.toThrow('Path is not inside the .tdl folder');
  await expect(test.service.toggleExclusion({ ...mount, projectId: 'gone' }, '.tdl/a')).rejects.toThrow(
    'Project not found: gone',
  );
});

it('a clock that once ran ahead holds up no sweep', async () => {
  // The timers not named here stay real, among them the setImmediate with which a sweep gives way
  // to other work.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    using test = await fixture();
    // Two fields are enough for start() to take this as a summary. It ends about ten years after
    // the service's clock, so waiting for it plus a day would put off the sweep for as long.
    test.stored.set('tdl-cleanup.json', { version: 1, lastRun: { runId: 'ahead', finishedAt: later() + 3650 * DAY } });
    await test.service.start();
    await vi.advanceTimersByTimeAsync(2 * 60_000);
    await vi.waitUntil(async () => (await test.service.state()).lastRun?.runId !== 'ahead');
    test.service.stop();
  } finally {
    vi.useRealTimers();
  }
});

it('removes nothing when it cannot tell what to keep, and sweeps once a day on one instance', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    let incumbent = false;
    using test = await fixture(undefined, { isIncumbentInstance: () => incumbent });
    await test.service.start();
    // Checks fall at 2, 17, 32 and 47 minutes, and none begins a run while another instance is the
    // incumbent. The next one, at 62, comes within the 15 minutes below.
    await vi.advanceTimersByTimeAsync(60 * 60_000);
    expect((await test.service.state()).lastRun).toBeNull();
    incumbent = true;
    // Makes the reading of exclusions fail during the run, while state() still has to answer.
    test.database.run('DROP TABLE tdl_cleanup_exclusions');
    test.put('project/.tdl/tmp/a', 99);
    await vi.advanceTimersByTimeAsync(15 * 60_000);
    await vi.waitUntil(async () => (await test.service.state()).lastRun);
    const { lastRun, nextRunAt } = await test.service.state();
    expect(lastRun).toMatchObject({
      phase: 'failed',
      origin: 'scheduled',
      error: 'Could not read TDL Cleanup exclusions',
    });
    // A failed run counts as that day's run too, so the next is due a day after it. Progress stays
    // empty because the run was scheduled.
    expect([nextRunAt, test.has('project/.tdl/tmp/a'), test.progress]).toEqual([
      (lastRun?.finishedAt ?? 0) + DAY,
      true,
      [],
    ]);
    test.service.stop();
  } finally {
    vi.useRealTimers();
  }
});
