/*
 * Lets a lead and its scripted workers finish an Assignment through stops, kills, failures and
 * merges, and checks the outcome by statuses, threads and files. The crew decides what the model
 * answers, while `Led` drafts the plan, signs it off and waits for a line of statuses, one per
 * task in the order of the graph. Both must share the same graph. Two of the tests start the app
 * twice on one home; after the second start `led.page` has to point to the new window before the
 * helpers are used again.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { Crew, graphOf, task } from './support/crew.ts';
import { TestRepository } from './support/git-repository.ts';
import { Led } from './support/led.ts';
import { ModelServer } from './support/model-server.ts';
import { conversationIn } from './support/person.ts';

declare const api: PageApi;

test(
  'workers of a signed-off Assignment finish it across a stop and the sudden end of the app',
  { timeout: 400_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const environment = model.claudeEnvironment;
    const led = new Led();
    const { active, statuses, threads } = led;
    // Asking for the plan fails while no app is running, and the crew then gets `null` instead of
    // an error.
    const crew = new Crew(home, graphOf(task('a'), task('b'), task('c', ['a'])), () => active().catch(() => null));
    model.decide = crew.answer;

    {
      await using app = await RunningApp.start(home, {
        dialogAnswers: [[home.makeFolder('ledger-api')]],
        environment,
      });
      await led.begin(app, model);
      // A draft alone sets nobody to work: all three tasks are planned and no worker exists until
      // the sign-off.
      expect(await statuses()).toBe('planned planned planned');
      expect(crew.workers.size).toBe(0);
      await app.screenshot('assignment-drafted');

      // With b and c stuck, the plan comes to rest at a known point: a is completed, which frees c
      // to start, and the other two stay running.
      crew.stuck.add('b').add('c');
      await led.signOff();
      await led.reach('completed running running');
      await waitFor(() => (crew.workersOf('c').length === 1 ? true : undefined), 60_000);
      // The lead and one worker for each of the three tasks.
      expect(await threads()).toHaveLength(4);
      await app.screenshot('assignment-running');

      // Dropping the result with `then` means that nothing has to be passed from the page to the
      // test.
      await led.page.evaluate((of) => api.invoke('agent:stopAssignment', ...of).then(() => undefined), led.ids);
      expect(await statuses()).toBe('completed stopped stopped');
      expect(new Set((await threads()).map(({ status }) => status))).not.toContain('executing');
      // Forgets the requests that hung before the stop, so that the count of 2 below can only come
      // from workers that went on after the resume.
      crew.hanging.clear();
      await led.page.evaluate((of) => api.invoke('agent:resumeAssignment', ...of).then(() => undefined), led.ids);
      await led.reach('completed running running');
      await waitFor(() => (crew.hanging.size === 2 ? true : undefined), 60_000);
      // Both open tasks have a request in flight at this moment, so the kill hits them in the
      // middle of their work.
      await app.stop('SIGKILL');
    }
    // Nothing holds b and c back any longer, but c is now marked unfit, so its first worker fails
    // and a second one has to take over.
    crew.stuck.clear();
    crew.unfit.add('c');
    await using app = await RunningApp.start(home, { environment });
    const { page } = app;
    // The page of the killed app is dead. The helpers taken from `led` above work on whatever page
    // is set here.
    led.page = page;
    await led.reach('completed completed completed');
    expect(await active()).toMatchObject({ status: 'completed', auditCycle: expect.anything() });
    // Whoever was stopped went on with its task; only one that failed is done by another.
    expect(['a', 'b', 'c'].map((id) => crew.workersOf(id).length)).toEqual([1, 1, 2]);
    // Each task belongs to one thread; those before it can report no more.
    const linked = (await threads()).flatMap(
      ({ assignmentId, assignmentTaskId }) => (assignmentId && assignmentTaskId) || [],
    );
    // A thread without a link to both an assignment and a task adds nothing to the list. So the
    // lead and the replaced worker of c drop out, and each task appears once although c had two
    // workers.
    expect(linked.toSorted()).toEqual(['a', 'b', 'c']);
    // All of them are found below their lead, also those from before the restart.
    await page.getByRole('button', { name: 'More tabs' }).click();
    await page.getByRole('menuitem', { name: 'Plan' }).click();
    const replaced = page.getByRole('region', { name: 'Replaced workers' }).getByText('Total c');
    // Just one worker was replaced, the first one of c.
    await expect.poll(() => replaced.count()).toBe(1);
    await app.screenshot('assignment-completed');
  },
);

test(
  'of four workers one asks, one fails and one takes the file of another, and nothing is lost by a stop and a kill',
  { timeout: 400_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const project = home.makeFolder('ledger-api');
    const environment = model.claudeEnvironment;
    const led = new Led();
    // This order is the order of the statuses awaited below: asks, fails, strays, slow.
    const tasks = ['asks', 'fails', 'strays', 'slow'].map((id) => task(id));
    const crew = new Crew(home, graphOf(...tasks), () => led.active().catch(() => null));
    model.decide = crew.answer;
    const { acts } = crew;
    acts['asks'] = ({ text }) => {
      // Finds the first question whose answer is not yet in the request. So the worker asks about
      // the rounding, then about the currency, and after both has nothing more to ask.
      const open = ['Which rounding?', 'Which currency?'].find((each) => !text.includes(String.raw`${each}\"=`));
      if (!open) return undefined;
      const options = ['The first', 'The second'].map((label) => ({ label, description: label }));
      return {
        tool: 'AskUserQuestion',
        input: { questions: [{ question: open, header: 'Totals', multiSelect: false, options }] },
      };
    };
    // It would still write when another has its task.
    acts['fails'] = async (request, threadId) => {
      const [first] = crew.workersOf('fails');
      // Only the first worker misbehaves; the one that replaces it has no act of its own here and
      // does the task.
      if (threadId !== first) return undefined;
      // The first request gets a report of failure. A later one is held until a replacement exists
      // and then tries to write `late.txt`, which must never reach the project.
      if (!request.text.includes('200 ')) return crew.report(request, threadId, 'failed');
      await waitFor(() => (crew.workersOf('fails').length > 1 ? true : undefined), 90_000);
      await pause(500);
      return { run: 'echo late > late.txt' };
    };
    // Writes into the file of another task. It does so once, as afterwards its own command is
    // found in the request.
    acts['strays'] = ({ text }) => (text.includes('mine > slow.txt') ? undefined : { run: 'echo mine > slow.txt' });
    // Keeps the worker of slow hanging through the stop and the kill. It is turned off before the
    // second start.
    let isSlow = true;
    acts['slow'] = () => (isSlow ? { text: 'Half of it is done.', hang: true } : undefined);
    // Looks up `led.page` at each call, so it also works with the window of the second run.
    const threadOf = (name: string) =>
      led.page.getByRole('navigation', { name: 'Threads' }).getByRole('button', { name });
    const answer = async (question: string) => {
      await threadOf('Total asks').click();
      const card = conversationIn(led.page).getByRole('region', { name: 'Question' });
      await card.getByText(question).waitFor({ timeout: 90_000 });
      await card.getByText('The second').first().click();
      await card.getByRole('button', { name: /^Answer/ }).click();
    };

    {
      await using app = await RunningApp.start(home, { dialogAnswers: [[project]], environment });
      await led.begin(app, model);
      await led.signOff();
      // The failed task counts as completed here because its second worker has finished it, while
      // asks waits for an answer and slow hangs.
      await led.reach('running completed completed running');
      const evidence = (await led.active())?.content.tasks.flatMap(({ report }) => report?.evidence ?? []);
      // The stray file does not fail its task, but the report must name it and the task it belongs
      // to.
      expect(evidence).toContainEqual(expect.stringContaining('slow.txt (belongs to the task “Total slow”)'));
      await app.page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).click();
      await conversationIn(app.page).getByText('stopped before the tasks were done').waitFor();
      // Answered after the stop, so that the second question is the open one when the app is
      // killed. The next run must bring up that one again and not the first.
      await answer('Which rounding?');
      await conversationIn(app.page).getByText('Which currency?').waitFor({ timeout: 90_000 });
      await app.screenshot('assignment-asked');
      await app.stop('SIGKILL');
    }
    isSlow = false;
    await using app = await RunningApp.start(home, { environment });
    led.page = app.page;
    await threadOf('Mend the totals').click();
    await conversationIn(app.page).getByRole('button', { name: 'Resume' }).click();
    // Whoever was asking asks again.
    await answer('Which currency?');
    await led.reach('completed completed completed completed');
    // Only the failed task took a second worker; the others went on with the one they had.
    expect(tasks.map(({ id }) => crew.workersOf(id).length)).toEqual([1, 2, 1, 1]);
    // The late command of the first worker was given out, yet it left no file.
    expect(existsSync(join(project, 'late.txt'))).toBe(false);
  },
);

test(
  'workers in work trees of their own build on what others finished, and the branch of the plan has it all',
  { timeout: 400_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const project = home.makeFolder('ledger-api');
    const repository = TestRepository.create(project);
    // Ignoring `.tdl/` keeps that folder out of the status, which must be empty at the end.
    repository.commit('Begin', { 'ledger.txt': '0', '.gitignore': '.tdl/\n' });
    const led = new Led();
    const graph = graphOf(task('a'), task('b'), task('c', ['a', 'b']));
    const crew = new Crew(home, graph, () => led.active().catch(() => null));
    model.decide = crew.answer;
    // Tasks a and b write different text to `shared.txt`, so their branches conflict when merged.
    // Each also writes a file of its own, and c joins all three, which shows what it found when it
    // began.
    const commands = {
      a: 'echo a | tee a.txt > shared.txt',
      b: 'echo b | tee b.txt > shared.txt',
      c: 'cat a.txt b.txt shared.txt > c.txt',
    };
    for (const [id, run] of Object.entries(commands))
      crew.acts[id] = ({ text }) => (text.includes(run) ? undefined : { run });

    await using app = await RunningApp.start(home, {
      dialogAnswers: [[project]],
      environment: model.claudeEnvironment,
    });
    await led.begin(app, model);
    // Has to come before the sign-off, as that is what sets the workers going.
    await led.letWorkersRunIn({ mode: 'dedicated' });
    await led.signOff();
    await conversationIn(app.page).getByRole('button', { name: 'Open', exact: true }).click();
    await app.page.getByText('merged into tdl/plan-totals').waitFor();
    await led.reach('completed completed completed');
    await app.screenshot('assignment-in-work-trees');
    const branch = 'tdl/plan-totals';
    expect(repository.git('ls-tree', '--name-only', branch).split('\n')).toEqual([
      '.gitignore',
      'a.txt',
      'b.txt',
      'c.txt',
      'ledger.txt',
      'shared.txt',
    ]);
    // Neither a nor b writes `both`: it is the settled content of `shared.txt` after the conflict.
    // That c has it proves that it started from the merged work and not from one side.
    expect(repository.git('show', `${branch}:c.txt`)).toBe('a\nb\nboth');
    // The person's own branch and folder stay as they were: one commit on main and no changed
    // files.
    expect([repository.subjects('main'), repository.status()]).toEqual([['Begin'], []]);
    // What the app has merged for the lead is its workers' work, and nobody else's.
    const turns = await waitFor(async () => {
      // Asks again until the checkpoint with `c.txt` is listed, since the last merge may be
      // recorded a little after the statuses are complete.
      const known = await app.page.evaluate((of) => api.invoke('checkpoint:list', ...of), led.ids);
      return known.some(({ changes }) => changes.some(({ path }) => path === 'c.txt')) ? known : undefined;
    });
    expect(turns.flatMap(({ unnamedPaths = [] }) => unnamedPaths)).toEqual([]);
  },
);
