/*
 * Tries the Assignment interface as agents meet it, with HTTP calls whose address and key are read
 * out of the prompt text. `startRun` builds an engine and its run on the test app's own database
 * and threads, and `draftedRun` adds a coordinator thread and a draft plan to that. A
 * `ScriptedDriver` plays the agents' turns, so calls can be made while a turn is still open.
 * Within a case the order of steps counts: the plan is signed off before its tasks move, and a run
 * that opened the interface closes it at the end.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import type { AssignmentApiCapability } from '../../../lib/types/planning/assignment.ts';
import type { CheapModelResult } from '../../../lib/types/driver.ts';
import { assertRecord } from '../../../lib/validation.ts';
import { ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../../chat/chat-engine/test-engine.ts';
import type { TestEngine } from '../../chat/chat-engine/test-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { SpecEngine } from '../specs/spec-engine.ts';
import { listenAssignmentApi } from './api/assignment-api-server.ts';
import { AssignmentEngine } from './assignment-engine.ts';
import { ChatEngineAssignmentRun } from './chat-engine-assignment-run.ts';
import { AUTHOR, COORDINATOR, ONE_SCOPE, silentPartners, testContent, testTask } from './test-assignments.ts';

/**
 * The pair that many engine methods take first; `as const` keeps it a tuple, so that it can be
 * spread into them.
 */
const HERE = [TEST_PROJECT, COORDINATOR] as const;

interface Answer {
  status: number;
  body: Record<string, unknown>;
}

/** One call, as an agent makes it with what its prompt told it. */
async function post(
  prompt: string,
  route: string,
  body: unknown,
  headers: Record<string, string> = {},
): Promise<Answer> {
  // The `m` flag lets `^` and `$` match at each line of the prompt. A prompt without these lines
  // gives empty strings, and `fetch` then rejects the relative address.
  const [, url = ''] = /^API base URL: (.*)$/m.exec(prompt) ?? [];
  const [, authorization = ''] = /^Authorization header: (.*)$/m.exec(prompt) ?? [];
  // `headers` is spread after `authorization`, so a caller can put another key in its place. A
  // string body is sent as it stands, which allows broken JSON or an exact number of bytes.
  const response = await fetch(`${url}/v1/assignments/${route}`, {
    method: 'POST',
    headers: { authorization, ...headers },
    body: typeof body === 'string' ? body : JSON.stringify(body),
  });
  // Refusals are parsed as well, so an answer of whatever status has to be a JSON object.
  return { status: response.status, body: assertRecord(await response.json(), 'The answer') };
}

/** An app run with the Assignment's own half, and prompts as short as can be. */
function startRun({ engine: host }: TestEngine) {
  const { database, storage, threadManager: threads } = host;
  const files = new FeatureFiles(storage, database);
  // One object is handed to both the engine and the run. Its `coordinator` and `workers` are
  // replaced only after both exist, because the replacements call them.
  const partners = silentPartners();
  const assignments = new AssignmentEngine({
    database,
    storage,
    files,
    threads,
    partners,
    announceThread: () => undefined,
    workerScopes: ONE_SCOPE,
  });
  const run = new ChatEngineAssignmentRun(host, assignments, new SpecEngine(database, files), partners);
  // Gives the text an agent would be told for a capability; `post` finds the address and the key
  // in it.
  const contract = (capability: AssignmentApiCapability) =>
    run.assignmentApiInstructions(run.assignmentApiCapability(capability), capability.role);
  partners.coordinator = {
    ...partners.coordinator,
    coordinatorAssignmentPrompt: async ({ id }) =>
      contract({ role: 'coordinator', assignmentId: id, threadId: COORDINATOR }),
    async sendAssignmentCoordinatorPrompt(plan, settings, text, presentation) {
      // The snapshot is claimed before anything is sent. When the claim is refused no prompt goes
      // out, and the caller learns of it by `false`.
      if (!(await assignments.claimCoordinatorSnapshot(plan.id))) return false;
      await host.sendInternalPrompt(...HERE, settings, text, presentation && { presentation });
      return true;
    },
  };
  partners.workers = {
    ...partners.workers,
    async dispatchAssignmentWorker({ assignment, task, thread }) {
      if (!thread?.settings) throw new Error('The worker has no settings');
      // The key is bound to this one task and thread. The contract is joined to the end of the
      // prompt, since the prompt is all that the worker has to go by.
      const own = contract({ role: 'worker', assignmentId: assignment.id, threadId: thread.id, taskId: task.id });
      const text = `${assignments.workerPrompt(assignment, task)}\n\n${own}`;
      await host.sendInternalPrompt(TEST_PROJECT, thread.id, thread.settings, text);
    },
    steerAssignmentWorker: ({ assignment, worker }) => assignments.tasks.markWorkerSteered(assignment.id, worker.id),
  };
  return { assignments, run, partners, contract };
}

/**
 * The coordinator's thread is made before the draft that names it. The plan is left unsigned, so a
 * case can choose between `startAssignment` and a bare `activate`.
 */
async function draftedRun(app: TestEngine, ...tasks: ReturnType<typeof testTask>[]) {
  await app.createThread(COORDINATOR);
  const started = startRun(app);
  const plan = await started.assignments.createDraft({
    projectId: TEST_PROJECT,
    coordinatorThreadId: COORDINATOR,
    content: testContent(...tasks),
    provenance: AUTHOR,
  });
  return { ...started, assignmentId: plan.id };
}

test('after the sign-off a coordinator and its worker finish the plan over the interface', async () => {
  const driver = new ScriptedDriver();
  await using app = await testEngine([driver]);
  const { run, assignments, partners, assignmentId } = await draftedRun(app, testTask('sum'));
  // These two promises put the agents in order: the coordinator holds its review back until the
  // worker resolves `reported`, and the test itself waits for `reviewed`.
  const reported = Promise.withResolvers<string>();
  const reviewed = Promise.withResolvers<Answer>();
  driver.play(
    async (coordinator) => {
      coordinator.accept();
      const ask = (route: string, body: object) =>
        post(coordinator.prompt.text, route, { assignmentId, taskId: 'sum', ...body });
      const assigned = await ask('assign-task', { operationId: '1' });
      expect(assigned).toMatchObject({ status: 200, body: { idempotent: false, task: { status: 'running' } } });
      // A second call with the same operation id is answered as a repeat, so an agent may retry
      // without assigning the task twice.
      expect(await ask('assign-task', { operationId: '1' })).toMatchObject({ body: { idempotent: true } });
      await reported.promise;
      reviewed.resolve(
        await ask('review-task', {
          operationId: '2',
          coordinatorThreadId: COORDINATOR,
          review: { decision: 'pass', checklistResults: [{ item: 'It works', passed: true, evidence: 'check.txt' }] },
        }),
      );
      coordinator.idle();
    },
    async (worker) => {
      const { text } = worker.prompt;
      expect(text).toMatch(/^# Assignment task: Task sum\n\nDo sum\n/);
      // The worker takes its thread id from the path of the checklist in its prompt, and sends it
      // with each call.
      const [, workerThreadId = ''] = /tasks\/([^/]+)\/audit-checklist\.md/.exec(text) ?? [];
      const tell = (route: string, body: object) =>
        post(text, route, { assignmentId, taskId: 'sum', workerThreadId, ...body });
      const report = { status: 'ready_for_audit', summary: 'Done', evidence: ['It adds up'] };
      // Before its harness has answered the prompt that the coordinator still waits for.
      expect(await tell('report-task', { operationId: '1', report })).toMatchObject({
        status: 409,
        body: { error: 'Task sum must submit fresh baseline and check evidence through the Assignment API' },
      });
      // A report of `ready_for_audit` needs both kinds of evidence. The refused report above left
      // its operation id unspent, so `1` serves again below and is carried out this time.
      for (const kind of ['baseline', 'check'])
        expect(await tell('submit-test-evidence', { operationId: kind, kind, content: '3 passed' })).toMatchObject({
          status: 200,
        });
      expect(await tell('report-task', { operationId: '1', report })).toMatchObject({
        status: 200,
        body: { task: { status: 'reported' } },
      });
      // The turn is accepted only after its calls have been answered. `reported` is resolved last,
      // so the review begins when the worker is already idle.
      worker.accept();
      worker.idle();
      reported.resolve(text);
    },
  );

  const plan = await run.startAssignment(...HERE);
  // The start returns the plan as signed, still `approved`; that the work was finished shows only
  // in the answer to the review.
  expect(plan).toMatchObject({ status: 'approved', version: 1 });
  expect(await reviewed.promise).toMatchObject({ status: 200, body: { assignment: { status: 'completed' } } });
  // Passing the last open task completes the plan, which puts the audit on offer and prompts the
  // coordinator for it once.
  expect(assignments.getActive(...HERE)).toMatchObject({ status: 'completed', auditCycle: { status: 'available' } });
  expect(partners.audits.promptCoordinatorForAudit).toHaveBeenCalledOnce();
  // The worker's key ended with its work.
  expect(await post(await reported.promise, 'report-task', { assignmentId })).toMatchObject({ status: 401 });
  await run.closeAssignmentApi();
  expect(app.errors).toEqual([]);
});

test('a coordinator leaves a task out by the words of its user alone', async () => {
  const driver = new ScriptedDriver();
  await using app = await testEngine([driver]);
  const { run, assignments, contract, assignmentId } = await draftedRun(app, testTask('sum'));
  await assignments.activate(...HERE);
  await run.ensureAssignmentApi();
  const prompt = contract({ role: 'coordinator', assignmentId, threadId: COORDINATOR });
  const leaveOut = () => post(prompt, 'leave-out-task', { assignmentId, taskId: 'sum', userWords: 'forget the sum' });
  // A prompt that the app sends by itself is not the user's word, so the task stays although the
  // text would match.
  await app.engine.sendInternalPrompt(...HERE, { harnessId: driver.id }, 'Forget the sum');
  expect(await leaveOut()).toMatchObject({ status: 409 });
  const answered = Promise.withResolvers<Answer>();
  driver.play(async (turn) => {
    turn.accept();
    answered.resolve(await leaveOut());
    turn.idle();
  });
  // The agent quotes `forget the sum`, while the user's message has a line break and curly quotes
  // in the midst of it. The quote is accepted all the same, so the comparison looks past spacing
  // and punctuation.
  await app.engine.sendPrompt(...HERE, { harnessId: driver.id }, 'Then forget\n“the sum”.');
  // With its only task left out the plan has nothing open, and so it completes although the task
  // itself is `stopped`.
  const task = { status: 'stopped', leftOut: 'forget the sum' };
  expect(await answered.promise).toMatchObject({ status: 200, body: { task, assignment: { status: 'completed' } } });
  await run.closeAssignmentApi();
});

test('each key opens its own doors', async () => {
  await using app = await testEngine([new ScriptedDriver()]);
  const { run, assignments, contract, assignmentId } = await draftedRun(app, testTask('a'), testTask('b'));
  await assignments.activate(...HERE);
  // Only `a` gets a worker; `b` is there for the calls that reach beyond a key's own task.
  const { thread } = await assignments.tasks.assignTask(assignmentId, 'a', '1');
  const workerThreadId = thread?.id ?? '';
  await run.ensureAssignmentApi();
  const coordinator = contract({ role: 'coordinator', assignmentId, threadId: COORDINATOR });
  const worker = contract({ role: 'worker', assignmentId, threadId: workerThreadId, taskId: 'a' });
  const own = { assignmentId, taskId: 'a', workerThreadId, operationId: 'x' };
  const fill = (bytes: number) => `{"assignmentId":"${assignmentId}","fill":"${'x'.repeat(bytes)}"}`;
  // The bytes of the JSON around the filler. `fill(1_000_000 - overhead)` is therefore a body of
  // exactly 1,000,000 bytes, which is accepted, and the row after it is one byte longer and is
  // refused.
  const overhead = Buffer.byteLength(fill(0));

  // Apart from the two reads at the top every row is refused, so no row changes the plan for the
  // next. An empty body counts as an object without an id and gets 422, whereas `[]` has the wrong
  // shape and gets 400.
  const calls: [prompt: string, route: string, body: unknown, status: number, error?: string][] = [
    [coordinator, 'get', { assignmentId }, 200],
    [coordinator, 'get?now', fill(1_000_000 - overhead), 200],
    [coordinator, 'get', fill(1_000_001 - overhead), 413, 'Assignment API payload is too large'],
    [coordinator, 'get', fill(9_000_000), 413, 'Assignment API payload is too large'],
    [coordinator, 'get', '', 422, 'assignmentId must be text'],
    [coordinator, 'get', '[]', 400, 'Assignment API body must be an object'],
    [coordinator, 'get', '{', 400],
    [coordinator, 'get', { assignmentId: 'other' }, 403, 'Capability does not grant access to this Assignment'],
    [coordinator, 'delete', { assignmentId }, 403, 'Coordinator capability cannot call this endpoint'],
    [coordinator, 'report-task', own, 403, 'Coordinator capability does not match the thread'],
    [coordinator, 'assign-task', { assignmentId, taskId: 'b' }, 422],
    [coordinator, 'assign-task', { assignmentId, taskId: 'c', operationId: 'x' }, 404],
    [
      coordinator,
      'reopen-task',
      { assignmentId, taskId: 'a' },
      409,
      `Assignment audit is not reworking. ${SIGNED_OFF_PLAN}`,
    ],
    [coordinator, 'stop-worker', { assignmentId, workerThreadId: COORDINATOR }, 403],
    [coordinator, 'request-reaudit', { assignmentId }, 409],
    [worker, 'get', { assignmentId }, 403, 'Worker capability permits only its own task report'],
    [worker, 'report-task', { ...own, taskId: 'b' }, 403, 'Worker capability permits only its own task report'],
    [worker, 'report-task', { ...own, report: { status: 'done' } }, 422, 'report.status is invalid'],
  ];
  for (const [prompt, route, body, status, error] of calls) {
    const answer = await post(prompt, route, body);
    // For a row that names no message both sides hold `undefined`, so only its status is compared.
    expect([answer.status, error && answer.body['error']], `${route} ${status}`).toEqual([status, error]);
  }
  // An unknown key gets 401, while the known keys above got 403 for what lies outside their role.
  expect(await post(coordinator, 'get', { assignmentId }, { authorization: 'Bearer 00' })).toMatchObject({
    status: 401,
  });

  // A worker that failed is replaced, and its key with it.
  expect(await post(coordinator, 'stop-worker', own)).toMatchObject({ status: 200 });
  const review = { decision: 'fail', checklistResults: [] };
  const failed = { ...own, coordinatorThreadId: COORDINATOR, review };
  expect(await post(coordinator, 'review-task', failed)).toMatchObject({ status: 200 });
  expect(await post(coordinator, 'assign-task', { ...own, operationId: '2' })).toMatchObject({ status: 200 });
  // The rows above show this key recognised and refused with 403 or 422; now it is not recognised
  // at all.
  expect(await post(worker, 'report-task', own)).toMatchObject({ status: 401 });
  await run.closeAssignmentApi();
});

test('agents find the interface again after a restart', async () => {
  await using app = await testEngine([new ScriptedDriver()]);
  const { run, assignments, contract, assignmentId } = await draftedRun(app, testTask('a'));
  await assignments.activate(...HERE);
  // Two overlapping calls must end in one server, as the single close below has to make the
  // address unreachable.
  await Promise.all([run.ensureAssignmentApi(), run.ensureAssignmentApi()]);
  const told = contract({ role: 'coordinator', assignmentId, threadId: COORDINATOR });
  const stale = { role: 'worker', assignmentId, threadId: 'gone', taskId: 'a' } as const;
  // The text is not used. Making the contract stores a capability for a thread that does not
  // exist, which the next run has to find.
  contract(stale);
  await run.closeAssignmentApi();
  // With the server closed the connection itself fails, so `fetch` rejects instead of returning a
  // status.
  await expect(post(told, 'get', { assignmentId })).rejects.toThrow();

  // One that goes on is not told of it again.
  const second = startRun(app);
  // As a unit of the engine, the second run opens the interface on an ordinary prompt to the
  // coordinator; nothing here calls `ensureAssignmentApi` on it.
  app.engine.addUnits({ 'assignment-run': second.run });
  await app.engine.sendInternalPrompt(...HERE, { harnessId: 'pi' }, 'Continue');
  // The text from before the restart still works, so port and key were both kept in the database.
  // Of the two stored capabilities only the coordinator's remains, since the worker without a
  // thread was retired.
  expect(await post(told, 'get', { assignmentId })).toMatchObject({ status: 200 });
  expect(second.partners.workers.retireOrphanedAssignmentWorker).toHaveBeenCalledExactlyOnceWith(stale);
  expect(assignments.repo.loadApiCapabilities().size).toBe(1);
  await second.run.closeAssignmentApi();

  const squatter = createServer();
  // Occupies the saved port, so the third run has to listen on another one and the address in the
  // old text no longer leads to it.
  await listenAssignmentApi(squatter, assignments.repo.loadApiPort() ?? 0);
  const third = startRun(app);
  await third.run.ensureAssignmentApi();
  // The old key is cut out of the first text and stays valid; what the agent needs anew is the
  // address.
  const again = third.run.assignmentApiReconnectInstructions(/Bearer (\w+)/.exec(told)?.[1] ?? '');
  expect(again).not.toContain(`:${(squatter.address() as AddressInfo).port}`);
  expect(await post(again, 'get', { assignmentId })).toMatchObject({ status: 200 });
  await third.run.closeAssignmentApi();
  squatter.close();
});

test('a start leaves the planning session behind, and a second one the session at work', async () => {
  const driver = new ScriptedDriver();
  await using app = await testEngine([driver]);
  const { run, assignments } = await draftedRun(app, testTask('a'));
  const { threadManager } = app.engine;
  // Both modes are on while planning, so the end of the case can show that the start turns off
  // `assignmentMode` and leaves `loopMode` alone.
  const settings = { harnessId: driver.id, assignmentMode: true, loopMode: true };
  await app.engine.sendPrompt(...HERE, settings, 'Plan it');
  // The planning turn has to be over before its session id is noted for the comparisons below.
  await vi.waitFor(async () => expect((await threadManager.getThread(...HERE))?.status).toBe('completed'));
  const planning = (await threadManager.getThread(...HERE))?.sessionId;
  await threadManager.updateSettings(...HERE, settings);
  const deleteSession = vi.fn<() => Promise<void>>().mockResolvedValue();
  Object.assign(driver, { deleteSession });

  // It may take long to make its checkout, and the sign-off is still offered meanwhile.
  const provideOwnCheckout = vi.spyOn(assignments.tasks, 'provideOwnCheckout');
  // Another version than the one that was read is not begun.
  await expect(run.startAssignment(...HERE, 'user', 2)).rejects.toThrow('was changed while it was signed off');
  // Saves another draft while the checkout is being made, so the plan goes from version 1 to 2 in
  // the middle of a start that was given version 1. That start has to fail, with version 2 still a
  // draft and the planning session still in place.
  provideOwnCheckout.mockImplementationOnce(async () => {
    await assignments.saveDraft(...HERE, testContent(testTask('a'), testTask('b')), AUTHOR);
    return undefined;
  });
  await expect(run.startAssignment(...HERE, 'user', 1)).rejects.toThrow('was changed while it was signed off');
  expect(assignments.getActive(...HERE)).toMatchObject({ version: 2, status: 'draft' });
  expect((await threadManager.getThread(...HERE))?.sessionId).toBe(planning);
  provideOwnCheckout.mockClear();
  // Two starts at once share one piece of work: one checkout, one new session, and one deletion of
  // the old session.
  await Promise.all([run.startAssignment(...HERE), run.startAssignment(...HERE)]);
  expect(provideOwnCheckout).toHaveBeenCalledOnce();
  const started = await threadManager.getThread(...HERE);
  expect(started?.sessionId).not.toBe(planning);
  expect(deleteSession).toHaveBeenCalledExactlyOnceWith(expect.any(String), planning);
  expect(started).toMatchObject({ assignmentRole: 'coordinator', settings: { assignmentMode: false, loopMode: true } });
  // Starting a plan that has begun keeps the session at work. The two prompts counted are the one
  // for planning and the one sent by the start.
  await run.startAssignment(...HERE);
  expect((await threadManager.getThread(...HERE))?.sessionId).toBe(started?.sessionId);
  expect(driver.prompts).toHaveLength(2);
  await run.closeAssignmentApi();
});

test('design work is answered by the assigned model or by none', async () => {
  const driver = new ScriptedDriver();
  await using app = await testEngine([driver]);
  const { run } = await draftedRun(app, testTask('a'));
  // Each request takes one answer off the front: first a text, then a blank one. The third finds
  // the list empty and gets the fallback of no text and no attempts.
  const answers: CheapModelResult[] = [
    { text: ' A headline ', attempts: [] },
    { text: ' ', attempts: [{ providerId: 'p', modelId: 'm', ok: false, failure: 'No quota.' }] },
  ];
  const asked = vi
    .spyOn(driver, 'provideCheapModel')
    .mockImplementation(async () => answers.shift() ?? { text: null, attempts: [] });
  const request = {
    selection: { harnessId: driver.id, providerId: 'p', modelId: 'm' },
    label: 'Copy',
    prompt: 'Write it',
    projectId: TEST_PROJECT,
    threadId: COORDINATOR,
  };
  expect(await run.runDesignAssignment(request)).toMatchObject({ text: 'A headline', modelId: 'm' });
  // The assigned model is the sole candidate, so no other can answer in its place.
  expect(asked.mock.lastCall).toMatchObject([
    expect.anything(),
    {
      purpose: 'Design assignment: Copy',
      candidates: [{ providerId: 'p', modelId: 'm' }],
      settings: { thinkingLevel: 'minimal' },
    },
  ]);
  // A blank text counts as nothing returned, and the failure of the attempt is added to the
  // message. The last request has no attempt to quote, so its message points to the settings.
  await expect(run.runDesignAssignment(request)).rejects.toThrow(
    `The model assigned to "Copy" (${driver.id}/p/m) returned nothing. No quota.`,
  );
  await expect(run.runDesignAssignment(request)).rejects.toThrow('assign a different model in Settings, Design.');
});
