import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../src/lib/validation.ts';
import type { AssignmentPlan, AssignmentTask } from '../src/lib/types/planning/assignment.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import type { ModelRequest, ModelStep } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const task = (id: string, dependsOn: string[] = []) => ({
  id,
  phaseId: 'build',
  title: `Total ${id}`,
  description: `Adds up ${id}`,
  prompt: `Add up ${id}`,
  owner: 'worker',
  dependsOn,
  expectedFiles: [`${id}.txt`],
  auditChecklist: ['It adds up'],
});
const graphOf = (...tasks: ReturnType<typeof task>[]) => ({
  title: 'Totals',
  summary: 'Every total is right',
  phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
  tasks,
});

/** Calls the interface of an Assignment with the newest key that the agent was told. */
const CALL = `
const [url, token, calls] = process.argv.slice(2);
for (const [route, body] of JSON.parse(calls)) {
  const response = await fetch(url + '/v1/assignments/' + route, {
    method: 'POST', headers: { authorization: 'Bearer ' + token }, body: JSON.stringify(body),
  });
  console.log(response.status, (await response.text()).slice(0, 300));
}`;

/** What a worker's model does before it reports; nothing once that is done. */
type Act = (request: ModelRequest, threadId: string) => ModelStep | undefined | Promise<ModelStep | undefined>;

/** A model that plays the Sr. Engineer and its workers, each by what it was told. */
class Crew {
  readonly #script: string;
  readonly #graph: UnknownRecord;
  readonly #plan: () => Promise<AssignmentPlan | null>;
  /** By task. */
  readonly acts: Record<string, Act> = {};
  /** By worker thread, the task that it was briefed with. */
  readonly workers = new Map<string, string>();
  /** Tasks on which workers hang instead of finishing. */
  readonly stuck = new Set<string>();
  /** Those whose worker was told to go on, and hangs now. */
  readonly hanging = new Set<string>();
  /** Tasks of which each review fails what the first worker did. */
  readonly unfit = new Set<string>();
  /** Workers that have called the interface. */
  readonly #reporting = new Set<string>();
  #operations = 0;

  constructor(home: TestHome, graph: UnknownRecord, plan: () => Promise<AssignmentPlan | null>) {
    this.#script = join(home.makeFolder('tools'), 'call.mjs');
    writeFileSync(this.#script, CALL);
    this.#graph = graph;
    this.#plan = plan;
  }

  workersOf(taskId: string): string[] {
    return [...this.workers].filter(([, id]) => id === taskId).map(([id]) => id);
  }

  readonly answer = async (request: ModelRequest): Promise<ModelStep | undefined> => {
    if (request.text.includes('Write the Assignment for the work'))
      return { tool: 'StructuredOutput', input: this.#graph };
    const worker = /tasks\/([\w-]+)\/audit-checklist/.exec(request.text)?.[1];
    if (worker) return this.#work(worker, request);
    return request.text.includes('# Assignment: Totals') ? this.#coordinate(request) : undefined;
  };

  async #work(threadId: string, request: ModelRequest): Promise<ModelStep> {
    const taskId = /Assignment task: Total (\w+)/.exec(request.text)?.[1] ?? '';
    this.workers.set(threadId, taskId);
    const act = await this.acts[taskId]?.(request, threadId);
    if (act) return act;
    if (this.stuck.has(taskId)) {
      this.hanging.add(taskId);
      return { text: `Adding up ${taskId}`, hang: true };
    }
    if (this.#reporting.has(threadId) && request.text.includes('200 ')) return { text: `Total ${taskId} is right.` };
    this.#reporting.add(threadId);
    return this.report(request, threadId, 'ready_for_audit');
  }

  report(request: ModelRequest, workerThreadId: string, status: 'ready_for_audit' | 'failed'): ModelStep {
    const assignmentId = /"assignmentId\W+([\w-]{20,})|assignmentId\W+([\w-]{20,})/.exec(request.text);
    const taskId = this.workers.get(workerThreadId);
    const own = { assignmentId: assignmentId?.[1] ?? assignmentId?.[2], taskId, workerThreadId };
    const report = { status, summary: 'It is told', evidence: ['check'] };
    return this.#call(request, [
      ['submit-test-evidence', { ...own, kind: 'baseline', content: '0 passed', operationId: this.#operation() }],
      ['submit-test-evidence', { ...own, kind: 'check', content: '1 passed', operationId: this.#operation() }],
      ['report-task', { ...own, report, operationId: this.#operation() }],
    ]);
  }

  /** Hands out what can be done and reviews what comes back, and waits as long as a worker is about to report. */
  async #coordinate(request: ModelRequest): Promise<ModelStep> {
    for (;;) {
      const plan = await this.#plan();
      if (!plan) return { text: 'There is nothing to do.' };
      const { tasks } = plan.content;
      const calls = tasks.flatMap((each) => this.#decide(plan, each));
      if (calls.length > 0) return this.#call(request, calls);
      const isAboutToReport = tasks.some(({ id, status }) => status === 'running' && !this.stuck.has(id));
      if (!isAboutToReport) return { text: 'All that is left is with the workers.' };
      await pause(200);
    }
  }

  #decide({ id: assignmentId, coordinatorThreadId }: AssignmentPlan, each: AssignmentTask): [string, object][] {
    const { id: taskId, status, report } = each;
    const operationId = this.#operation();
    if (status === 'ready' || status === 'failed' || (status === 'attention' && !report))
      return [['assign-task', { assignmentId, taskId, operationId }]];
    if (status !== 'reported' && status !== 'attention') return [];
    const fails = status === 'attention' || (this.unfit.has(taskId) && this.workersOf(taskId).length === 1);
    const checklistResults = [{ item: 'It adds up', passed: !fails, evidence: 'check' }];
    const review = { decision: fails ? 'fail' : 'pass', checklistResults, notes: 'Checked' };
    return [['review-task', { assignmentId, taskId, coordinatorThreadId, review, operationId }]];
  }

  #call({ text }: ModelRequest, calls: [string, object][]): ModelStep {
    const url = [...text.matchAll(/API base URL: (http:\/\/[\d.:]+)/g)].at(-1)?.[1];
    const token = [...text.matchAll(/Authorization header: Bearer ([\w-]+)/g)].at(-1)?.[1];
    return { run: `"${process.execPath}" "${this.#script}" ${url} ${token} '${JSON.stringify(calls)}'` };
  }

  #operation(): string {
    this.#operations += 1;
    return `operation-${this.#operations}`;
  }
}

/** The Assignment of the first thread, as the window that is open now knows it. */
class Led {
  page!: Page;
  ids: [projectId: string, threadId: string] = ['', ''];

  readonly active = () => this.page.evaluate((of) => api.invoke('assignment:getActive', ...of), this.ids);
  readonly threads = () => this.page.evaluate((projectId) => api.invoke('thread:list', projectId), this.ids[0]);
  readonly statuses = async () => (await this.active())?.content.tasks.map(({ status }) => status).join(' ');

  async reach(wanted: string): Promise<void> {
    await waitFor(async () => ((await this.statuses()) === wanted ? true : undefined), 90_000).catch(async () => {
      throw new Error(`The tasks are ${await this.statuses()}, not ${wanted}`);
    });
  }

  /** Answers when the draft is there. */
  async begin({ page }: RunningApp, model: ModelServer): Promise<void> {
    this.page = page;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', 'Claude Code');
    await choose(page, 'Permissions', 'Full Access');
    model.script({ text: 'Which totals?' });
    await say(page, 'Mend the totals');
    await conversationIn(page).getByText('Which totals?').waitFor();
    this.ids = await page.evaluate(async (): Promise<[string, string]> => {
      const [thread] = await api.invoke('thread:listRecent');
      if (!thread?.settings) throw new Error('There is a thread');
      const of: [string, string] = [thread.projectId, thread.id];
      await api.invoke('agent:generateAssignmentDraft', ...of, { ...thread.settings, assignmentMode: true });
      return of;
    });
    await waitFor(async () => (await this.active()) ?? undefined, 90_000);
  }

  async signOff(): Promise<void> {
    await this.page.evaluate((of) => api.invoke('agent:startAssignment', ...of).then(() => undefined), this.ids);
  }
}

test(
  'workers of a signed-off Assignment finish it across a stop and the sudden end of the app',
  { timeout: 400_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const environment = model.claudeEnvironment;
    const led = new Led();
    const { active, statuses, threads } = led;
    const crew = new Crew(home, graphOf(task('a'), task('b'), task('c', ['a'])), () => active().catch(() => null));
    model.decide = crew.answer;

    {
      await using app = await RunningApp.start(home, {
        dialogAnswers: [[home.makeFolder('ledger-api')]],
        environment,
      });
      await led.begin(app, model);
      expect(await statuses()).toBe('planned planned planned');
      expect(crew.workers.size).toBe(0);
      await app.screenshot('assignment-drafted');

      crew.stuck.add('b').add('c');
      await led.signOff();
      await led.reach('completed running running');
      await waitFor(() => (crew.workersOf('c').length === 1 ? true : undefined), 60_000);
      expect(await threads()).toHaveLength(4);
      await app.screenshot('assignment-running');

      await led.page.evaluate((of) => api.invoke('agent:stopAssignment', ...of).then(() => undefined), led.ids);
      expect(await statuses()).toBe('completed stopped stopped');
      expect(new Set((await threads()).map(({ status }) => status))).not.toContain('executing');
      crew.hanging.clear();
      await led.page.evaluate((of) => api.invoke('agent:resumeAssignment', ...of).then(() => undefined), led.ids);
      await led.reach('completed running running');
      await waitFor(() => (crew.hanging.size === 2 ? true : undefined), 60_000);
      await app.stop('SIGKILL');
    }
    crew.stuck.clear();
    crew.unfit.add('c');
    await using app = await RunningApp.start(home, { environment });
    const { page } = app;
    led.page = page;
    await led.reach('completed completed completed');
    expect(await active()).toMatchObject({ status: 'completed', auditCycle: expect.anything() });
    // Whoever was stopped went on with its task; only one that failed is done by another.
    expect(['a', 'b', 'c'].map((id) => crew.workersOf(id).length)).toEqual([1, 1, 2]);
    // Each task belongs to one thread; those before it can report no more.
    const linked = (await threads()).flatMap(
      ({ assignmentId, assignmentTaskId }) => (assignmentId && assignmentTaskId) || [],
    );
    expect(linked.toSorted()).toEqual(['a', 'b', 'c']);
    // All of them are found below their lead, also those from before the restart.
    await page.getByRole('button', { name: 'More tabs' }).click();
    await page.getByRole('menuitem', { name: 'Plan' }).click();
    const replaced = page.getByRole('region', { name: 'Replaced workers' }).getByText('Total c');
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
    const tasks = ['asks', 'fails', 'strays', 'slow'].map((id) => task(id));
    const crew = new Crew(home, graphOf(...tasks), () => led.active().catch(() => null));
    model.decide = crew.answer;
    const { acts } = crew;
    acts['asks'] = ({ text }) => {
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
      if (threadId !== first) return undefined;
      if (!request.text.includes('200 ')) return crew.report(request, threadId, 'failed');
      await waitFor(() => (crew.workersOf('fails').length > 1 ? true : undefined), 90_000);
      await pause(500);
      return { run: 'echo late > late.txt' };
    };
    acts['strays'] = ({ text }) => (text.includes('mine > slow.txt') ? undefined : { run: 'echo mine > slow.txt' });
    let isSlow = true;
    acts['slow'] = () => (isSlow ? { text: 'Half of it is done.', hang: true } : undefined);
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
      await led.reach('running completed completed running');
      const evidence = (await led.active())?.content.tasks.flatMap(({ report }) => report?.evidence ?? []);
      expect(evidence).toContainEqual(expect.stringContaining('slow.txt (belongs to the task “Total slow”)'));
      await app.page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).click();
      await conversationIn(app.page).getByText('stopped before the tasks were done').waitFor();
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
    expect(tasks.map(({ id }) => crew.workersOf(id).length)).toEqual([1, 2, 1, 1]);
    expect(existsSync(join(project, 'late.txt'))).toBe(false);
  },
);
