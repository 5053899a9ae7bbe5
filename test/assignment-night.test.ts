/*
 * Plays ten dependent tasks through a night of trouble, once with a work tree for each worker and
 * once in a single shared folder. A scripted crew writes one small module per task, whose total is
 * right only if all it builds on is right too, so a task ticked off wrongly shows up in the check.
 * The first run of the app loses its window, is frozen and is killed; then the waits are cut short
 * and a second run must finish the plan. Progress is read from the database, since no window can
 * be asked for much of the time.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { AssignmentPlan } from '../src/lib/types/planning/assignment.ts';
import { TestPanel, TestSessionBus } from '../src/shell/test-session-bus.ts';
import { endProcess, RunningApp, TestHome, waitFor } from './running-app.ts';
import { Crew, graphOf, task } from './support/crew.ts';
import { TestRepository } from './support/git-repository.ts';
import { Led } from './support/led.ts';
import { ModelServer } from './support/model-server.ts';
import { confirmClosing, conversationIn } from './support/person.ts';

/** By task, those that it builds on. */
const PLAN: Readonly<Record<string, readonly string[]>> = {
  a: [],
  b: [],
  c: [],
  d: [],
  e: ['a', 'b'],
  f: ['c'],
  g: ['d'],
  h: ['e', 'f'],
  i: ['g'],
  j: ['h', 'i'],
};
/**
 * Counts the task itself and, recursively, all below it: e is 1 + 1 + 1 = 3, f is 2, h is 1 + 3 +
 * 2 = 6, and j is 1 + 6 + 3 = 10. The plan must stay free of cycles, or this would not end.
 */
const totalOf = (id: string): number => (PLAN[id] ?? []).reduce((sum, each) => sum + totalOf(each), 1);

/** Fails unless the module of a task adds up to what it should, with all that it builds on. */
const CHECK = `
const [id, wanted] = process.argv.slice(2);
const { total } = await import('./' + id + '.mjs');
console.log(total === Number(wanted) ? '1 passed' : '1 failed');
process.exitCode = total === Number(wanted) ? 0 : 1;
`;

/**
 * Gives one line with double quotes only, as the worker passes it to `echo` in single quotes. For
 * e with 1 of its own it imports a and b and ends in `export const total = 1 + a + b;`.
 */
const moduleOf = (id: string, own: number): string => {
  const others = PLAN[id] ?? [];
  const imports = others.map((each) => `import { total as ${each} } from "./${each}.mjs";`);
  return [...imports, `export const total = ${[own, ...others].join(' + ')};`].join(' ');
};

/**
 * Two hours is far beyond the time limit of the test, so the stored wait is rewritten before the
 * second start.
 */
const LIMIT = { status: 429, error: 'Usage limit reached, resets in 2 hours' };

test.each(['their own work trees', 'one folder'])(
  'ten tasks in %s are done over a night with a closed window, a sleep and a kill',
  { timeout: 400_000 },
  async (place) => {
    const hasTrees = place !== 'one folder';
    await using model = await ModelServer.start();
    using home = new TestHome();
    await using desktop = await TestSessionBus.start();
    await TestPanel.start(desktop);
    const project = home.makeFolder('ledger-api');
    const repository = TestRepository.create(project);
    repository.commit('Begin', { 'check.mjs': CHECK, '.gitignore': '.tdl/\n' });
    const environment = { ...model.claudeEnvironment, DBUS_SESSION_BUS_ADDRESS: desktop.address };

    /** Nobody may have a window open. */
    const plan = (): AssignmentPlan => {
      // Opened read-only and closed again on each call, so that the test holds no connection while
      // the app writes or is killed.
      using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'), { readOnly: true });
      const row = database.prepare('SELECT data FROM assignment_versions ORDER BY version DESC LIMIT 1').get();
      return JSON.parse(String(row?.['data']));
    };
    // Ids are single letters, so the finished tasks fit in one string in the order of the plan,
    // such as `adg`.
    const done = (): string =>
      plan()
        .content.tasks.filter(({ status }) => status === 'completed')
        .map(({ id }) => id)
        .join('');
    /** As long as tasks are being done, nobody is stuck, however slow the machine is. */
    const reach = async (wanted: string) => {
      // The two minutes start anew whenever another task is done. Tasks finished beyond the wanted
      // ones do no harm.
      for (let before = done(); !wanted.split('').every((id) => before.includes(id)); before = done())
        await waitFor(() => (done() === before ? undefined : true), 120_000).catch(() => {
          const statuses = plan().content.tasks.map(({ id, status }) => `${id} ${status}`);
          throw new Error(`Nothing more is done on the way to ${wanted}: ${statuses.join(', ')}`);
        });
    };
    /** Where the work of all comes together. */
    const folder = (): string => {
      if (!hasTrees) return project;
      // The porcelain list has one block per work tree with an empty line between them. The block
      // that names the branch of the plan also holds its path.
      const trees = repository.git('worktree', 'list', '--porcelain').split('\n\n');
      return /^worktree (.+)$/m.exec(trees.find((tree) => tree.includes('heads/tdl/plan-totals')) ?? '')?.[1] ?? '';
    };
    // Both commands throw when they exit with an error. So a ticked task must pass its check where
    // the work comes together, and with work trees its module must also be committed on the branch
    // of the plan.
    const expectTrueTicks = () => {
      for (const id of done()) {
        execFileSync(process.execPath, ['check.mjs', id, `${totalOf(id)}`], { cwd: folder() });
        if (hasTrees) repository.git('cat-file', '-e', `tdl/plan-totals:${id}.mjs`);
      }
    };

    const led = new Led();
    const graph = graphOf(...Object.entries(PLAN).map(([id, dependsOn]) => task(id, [...dependsOn])));
    const crew = new Crew(home, graph, async () => plan());
    let requests = 0;
    model.decide = (request) => {
      requests += 1;
      return crew.answer(request);
    };
    // Night lasts until `crew.stuck` is cleared between the two runs of the app.
    const isMorning = () => !crew.stuck.has('c');
    const begun = new Set<string>();
    for (const id of Object.keys(PLAN))
      crew.acts[id] = ({ text }, threadId) => {
        // Breaks off just once: the id is noted before the answer is returned, so the next request
        // of a goes on to the work below.
        if (id === 'a' && !begun.has(id)) return (begun.add(id), { text: 'First I', breaks: true });
        if (id === 'b' && !isMorning()) return LIMIT;
        // Asks again until the request carries the answer, which shows there as the question
        // followed by an escaped quote and an equals sign.
        if (id === 'c' && !text.includes(String.raw`Which rounding?\"=`)) return ASKED;
        if (begun.has(threadId)) return undefined;
        begun.add(threadId);
        // The first worker of d writes 0 where 1 is wanted, so its check prints `1 failed` and
        // exits with 1. Only another worker writes the module that passes.
        const own = id === 'd' && threadId === crew.workersOf('d')[0] ? 0 : 1;
        return { run: `echo '${moduleOf(id, own)}' > ${id}.mjs; node check.mjs ${id} ${totalOf(id)}` };
      };
    // With b and c held up, e and f cannot begin, nor can h and j after them. So only a, d and g
    // can be finished at night, and i is the one in progress when the app is killed.
    for (const id of 'bci') crew.stuck.add(id);

    {
      await using app = await RunningApp.start(home, { dialogAnswers: [[project]], environment });
      await led.begin(app, model);
      if (hasTrees) await led.letWorkersRunIn({ mode: 'dedicated' });
      await led.signOff();
      // `runBeforeUnload` lets the page object to its closing, so the question is confirmed as a
      // person would. From here on the work goes on without a window.
      await app.page.close({ runBeforeUnload: true });
      await confirmClosing(app.page);
      await reach('ad');
      // The list is taken once and used for both signals, so that exactly the processes that were
      // frozen are woken again.
      const asleep = home.processes();
      for (const pid of asleep) endProcess(pid, 'SIGSTOP');
      await pause(3_000);
      for (const pid of asleep) endProcess(pid, 'SIGCONT');
      await reach('adg');
      await waitFor(() => (crew.hanging.has('i') ? true : undefined), 60_000);
      expectTrueTicks();
      // The kill leaves the app no chance to save, so the second run has only what was written
      // before.
      await app.stop('SIGKILL');
    }
    crew.stuck.clear();
    const waits = join(home.configRoot, 'scheduler/retry-scheduler.json');
    // Brings each stored time for a retry or reset forward to now; `$1` keeps the name of the
    // field. It must happen between the two runs, while no app has the file in use.
    writeFileSync(waits, readFileSync(waits, 'utf8').replaceAll(/"(retryAt|resetAt)": ?\d+/g, `"$1": ${Date.now()}`));

    await using app = await RunningApp.start(home, { environment });
    const { page } = app;
    const threads = page.getByRole('navigation', { name: 'Threads' });
    const told: string[] = [];
    // Keeps what the thread list showed at every look, so that a message which came and went is
    // still found afterwards. `false` becomes `undefined`, on which the wait goes on.
    await waitFor(async () => {
      told.push(await threads.innerText());
      return (await page.getByRole('button', { name: 'needs you' }).isVisible()) || undefined;
    }, 60_000);
    // Whoever goes on by itself calls for nobody.
    expect(told.join('\n')).not.toContain('Broke off');
    await threads.getByRole('button', { name: 'Total c' }).click();
    const card = conversationIn(page).getByRole('region', { name: 'Question' });
    // Label and description of an option are the same text, hence `first()`.
    await card.getByText('The second').first().click();
    await card.getByRole('button', { name: /^Answer/ }).click();
    await reach('abcdefghij');
    expectTrueTicks();
    // The bound grows with the work: 50 requests allow 5 entries in `idle`.
    expect(crew.idle.length).toBeLessThanOrEqual(requests / 10);
    // Whichever place was chosen, the branch main still has nothing but its first commit.
    expect(repository.subjects('main')).toEqual(['Begin']);
  },
);

/**
 * Stands below the test that uses it, which works because it is read only when a model request
 * comes in, long after the module has loaded.
 */
const ASKED = {
  tool: 'AskUserQuestion',
  input: {
    questions: [
      {
        question: 'Which rounding?',
        header: 'Totals',
        multiSelect: false,
        options: ['The first', 'The second'].map((label) => ({ label, description: label })),
      },
    ],
  },
};
