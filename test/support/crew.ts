/*
 * Plays the models of an Assignment: each request is sorted by marks in its text, and the answer
 * is the next step for whoever asked. The planner gets the graph, a worker submits evidence and
 * reports, and the coordinator assigns and reviews by the current plan. Calls to the interface run
 * as a shell command with a script that the constructor writes. Tests steer single tasks through
 * the public sets and acts, while the map of workers, filled as they ask, ties threads to tasks
 * for reports and reviews.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { AssignmentPlan, AssignmentTask } from '../../src/lib/types/planning/assignment.ts';
import type { UnknownRecord } from '../../src/lib/validation.ts';
import type { TestHome } from '../running-app.ts';
import type { ModelRequest, ModelStep } from './model-server.ts';

/**
 * The title is how a worker's request is traced back to its task, so an id may have only letters,
 * digits and underscores: "a-b" would be read as "a". The checklist's item has to match the one
 * that the coordinator's review names.
 */
export const task = (id: string, dependsOn: string[] = []) => ({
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
/**
 * The coordinator is recognised by this title, so a graph with another one gets no answer from it.
 */
export const graphOf = (...tasks: ReturnType<typeof task>[]) => ({
  title: 'Totals',
  summary: 'Every total is right',
  phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
  tasks,
});

/** The agent answers no call of its own. */
const isNewTurn = ({ body: { messages } }: ModelRequest): boolean =>
  !JSON.stringify(Array.isArray(messages) && messages.at(-1)).includes('"tool_result"');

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
export class Crew {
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
  /** Whoever was asked once more with nothing to do. */
  readonly idle: string[] = [];
  #conflicts = 0;
  #operations = 0;

  constructor(home: TestHome, graph: UnknownRecord, plan: () => Promise<AssignmentPlan | null>) {
    this.#script = join(home.makeFolder('tools'), 'call.mjs');
    writeFileSync(this.#script, CALL);
    this.#graph = graph;
    this.#plan = plan;
  }

  /**
   * In the order in which they first asked; the length tells how many workers the task has had.
   */
  workersOf(taskId: string): string[] {
    return [...this.workers].filter(([, id]) => id === taskId).map(([id]) => id);
  }

  /**
   * An arrow function, so that it keeps its `this` when it is handed on as a callback. The
   * worker's mark is looked for before the coordinator's, so a text with both counts as a
   * worker's.
   */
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
    // A test's own act comes first and may span several requests. The usual course begins once it
    // returns undefined.
    const act = await this.acts[taskId]?.(request, threadId);
    if (act) return act;
    if (this.stuck.has(taskId)) {
      this.hanging.add(taskId);
      return { text: `Adding up ${taskId}`, hang: true };
    }
    // The script prints the status of each call, so "200 " shows that one was accepted. Without
    // it, the worker reports again.
    if (this.#reporting.has(threadId) && request.text.includes('200 ')) {
      if (isNewTurn(request)) this.idle.push(taskId);
      return { text: `Total ${taskId} is right.` };
    }
    this.#reporting.add(threadId);
    return this.report(request, threadId, 'ready_for_audit');
  }

  report(request: ModelRequest, workerThreadId: string, status: 'ready_for_audit' | 'failed'): ModelStep {
    // Skips quotes, colons and spaces between the name and the value, and wants at least 20
    // characters, so that a short word after the name is not taken for an id.
    const assignmentId = /"assignmentId\W+([\w-]{20,})|assignmentId\W+([\w-]{20,})/.exec(request.text);
    const taskId = this.workers.get(workerThreadId);
    const own = { assignmentId: assignmentId?.[1] ?? assignmentId?.[2], taskId, workerThreadId };
    const report = { status, summary: 'It is told', evidence: ['check'] };
    // The newest result counts: "1 failed" followed later by "1 passed" submits "1 passed". A text
    // with neither passes as well.
    const content = request.text.match(/\b1 (passed|failed)\b/g)?.at(-1) ?? '1 passed';
    // The script sends these one by one, so the evidence named "check" is there before the report
    // refers to it.
    return this.#call(request, [
      ['submit-test-evidence', { ...own, kind: 'baseline', content: '0 passed', operationId: this.#operation() }],
      ['submit-test-evidence', { ...own, kind: 'check', content, operationId: this.#operation() }],
      ['report-task', { ...own, report, operationId: this.#operation() }],
    ]);
  }

  /** Hands out what can be done and reviews what comes back, and waits as long as a worker is about to report. */
  async #coordinate(request: ModelRequest): Promise<ModelStep> {
    // Splitting gives one part more than there are notices: two notices make three parts, hence 2.
    // Older notices stay in the conversation, so only a higher count than the last means a new
    // merge.
    const conflicts = request.text.split('A merge waits in').length - 1;
    if (conflicts > this.#conflicts) {
      this.#conflicts = conflicts;
      return { run: 'for f in $(git diff --name-only --diff-filter=U); do echo both > $f; git add $f; done' };
    }
    // Reads the plan afresh every 200 ms while a running task is not marked as stuck. Ending the
    // turn then would leave the coming report without a review in this turn.
    for (;;) {
      const plan = await this.#plan();
      if (!plan) return { text: 'There is nothing to do.' };
      const { tasks } = plan.content;
      const calls = tasks.flatMap((each) => this.#decide(plan, each));
      if (calls.length > 0) return this.#call(request, calls);
      const isAboutToReport = tasks.some(({ id, status }) => status === 'running' && !this.stuck.has(id));
      if (!isAboutToReport) {
        if (isNewTurn(request)) this.idle.push('lead');
        return { text: 'All that is left is with the workers.' };
      }
      await pause(200);
    }
  }

  #decide({ id: assignmentId, coordinatorThreadId }: AssignmentPlan, each: AssignmentTask): [string, object][] {
    const { id: taskId, status, report } = each;
    // Taken even if the task needs no call, so the numbers sent can have gaps but do not repeat.
    const operationId = this.#operation();
    // A task that needs attention is assigned anew if it has no report; with one, it goes on to a
    // review that fails it.
    if (status === 'ready' || status === 'failed' || (status === 'attention' && !report))
      return [['assign-task', { assignmentId, taskId, operationId }]];
    if (status !== 'reported' && status !== 'attention') return [];
    const hasErred = report?.evidence.some((line) => line.includes('end with an error'));
    // For an unfit task, one known worker means fail. Once a second has asked, the count is 2 and
    // this condition no longer fails it.
    const fails = status === 'attention' || hasErred || (this.unfit.has(taskId) && this.workersOf(taskId).length === 1);
    const checklistResults = [{ item: 'It adds up', passed: !fails, evidence: 'check' }];
    const review = { decision: fails ? 'fail' : 'pass', checklistResults, notes: 'Checked' };
    return [['review-task', { assignmentId, taskId, coordinatorThreadId, review, operationId }]];
  }

  #call({ text }: ModelRequest, calls: [string, object][]): ModelStep {
    const url = [...text.matchAll(/API base URL: (http:\/\/[\d.:]+)/g)].at(-1)?.[1];
    const token = [...text.matchAll(/Authorization header: Bearer ([\w-]+)/g)].at(-1)?.[1];
    // The calls travel as one argument in single quotes, so no text in them may contain such a
    // quote.
    return { run: `"${process.execPath}" "${this.#script}" ${url} ${token} '${JSON.stringify(calls)}'` };
  }

  #operation(): string {
    this.#operations += 1;
    return `operation-${this.#operations}`;
  }
}
