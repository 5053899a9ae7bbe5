/*
 * Drives the drafting of Assignments through a test coordinator whose agent is a scripted driver.
 * Each test queues the agent's turns with `play`, asks for a draft, retries one or sends a prompt,
 * and then polls, because the writing goes on after the call has returned. What comes out is read
 * from several sides: the stored draft, the thread's status, the broadcast events, the message
 * cards and the prompts that the driver received. The turns must be queued before the call that
 * uses them up, and the cases cover refusal and repair, retry, stop, a changing specification,
 * plain talk and a restart.
 */
import { expect, test, vi } from 'vitest';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import { answer, ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { AUTHOR, COORDINATOR, testContent, testTask } from '../assignments/test-assignments.ts';
import { handIn } from '../documents/test-hand-in.ts';
import { HERE, testCoordinator } from './test-coordinator.ts';
import { resumePendingWork } from '../../chat/chat-engine/workflows/pending-workflows.ts';

/**
 * `request` refuses settings without `assignmentMode`, which the first test shows by leaving it
 * out.
 */
const SETTINGS = { harnessId: 'pi', modelId: 'm', assignmentMode: true };
/**
 * A valid graph of one task. The title is what varies, so a test can tell by it which answer
 * became the draft.
 */
const graph = (title: string) => JSON.stringify({ ...testContent(testTask('sum')), title });
/**
 * Runs the check again until it stops throwing, for 20 seconds at most. `request` and `retry`
 * answer before the draft exists, so an assertion made right after them would come too early.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

test('a draft is written in the background, mended when it is refused, and shown as the work of one sub-agent', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, assignments, app, status } = started;
  const request = (instructions?: string) => unit.drafting.request(...HERE, SETTINGS, instructions, '');
  await expect(unit.drafting.request(...HERE, { harnessId: 'pi' }, undefined, '')).rejects.toThrow('Assignment mode');

  // A task that depends on itself is well-formed JSON but no usable graph, so this answer gets
  // past parsing and is refused for its content.
  const cyclic = JSON.stringify(testContent(testTask('a', { dependsOn: ['a'] })));
  // The first turn calls a tool before it gives the cyclic graph, so the run has something to
  // trace. The second answer wraps its JSON in a sentence and is still accepted.
  driver.play(
    (turn) => {
      turn.tool('Read', { path: 'totals.ts' })('code');
      answer(cyclic)(turn);
    },
    answer(`Here it is:\n${graph('Totals')}`),
  );
  // Both calls are made before either is awaited. The second finds the run of the first and starts
  // none of its own, which the count of prompts below confirms.
  expect(await Promise.all([request('Keep it small'), request()])).toEqual([
    { state: 'formulating' },
    { state: 'formulating' },
  ]);
  await soon(async () => expect(await status()).toBe('spec'));
  const draft = assignments.getActive(...HERE);
  expect(draft).toMatchObject({ version: 1, status: 'draft', content: { title: 'Totals' }, provenance: AUTHOR });
  // Once a draft exists, a further request hands it back and writes nothing.
  expect(await request()).toEqual({ state: 'draft', assignment: draft });
  // One run with one refusal makes two prompts: the first carries the user's instructions, the
  // second the reason for the refusal.
  const [first, repair, ...others] = driver.prompts;
  expect(first?.text).toContain('Keep it small');
  expect(repair?.text).toMatch(/depends on itself|cycle/i);
  expect(others).toEqual([]);
  await soon(() => expect(app.events.map(({ type }) => type)).toContain('assignment.ready'));
  expect(app.events.filter(({ type }) => type === 'assignment.trace')).not.toHaveLength(0);
  const cards = (await started.threads.loadMessages(...HERE)).flatMap(({ parts }) => parts);
  // Matching against an array also compares its length, so the refused turn and the repaired one
  // have to share a single card.
  expect(cards).toMatchObject([
    { type: 'subagent', activity: { status: 'completed', output: 'Assignment draft v1 is ready for review.' } },
  ]);
});

test('a retry goes on in the session that failed, and with another harness begins anew', async () => {
  const [pi, codex] = [new ScriptedDriver(), new ScriptedDriver({ id: 'codex' })];
  await using started = await testCoordinator(pi);
  const { host, unit, threads, assignments, app, status } = started;
  host.drivers.set('codex', codex);
  host.attachDriver(codex);
  // Three refusals use up the attempts of one run. They are queued twice, so the first three fail
  // the request and the other three fail the retry.
  const refused = [answer('No.'), answer('No.'), answer('No.')];
  pi.play(...refused, ...refused);
  await unit.drafting.request(...HERE, SETTINGS, undefined, '');
  await soon(async () => expect(await status()).toBe('failed'));
  const [{ sessionId } = { sessionId: '' }] = pi.prompts;
  expect(app.events).toContainEqual(
    expect.objectContaining({
      type: 'assignment.failed',
      error: expect.stringMatching(/^The Sr. Engineer returned invalid Assignment JSON/),
    }),
  );

  // `retry` reads its settings from the thread, so the new model has to be stored there first. The
  // harness stays the same, which lets the failed session be used again.
  await threads.updateSettings(...HERE, { harnessId: 'pi', modelId: 'better' });
  await unit.drafting.retry(...HERE);
  await soon(() => expect(app.events.filter(({ type }) => type === 'assignment.failed')).toHaveLength(2));
  // The set folds the session ids of all prompts so far into one: the retry went on in the first
  // session, though with the new model.
  expect(new Set(pi.prompts.map((prompt) => prompt.sessionId))).toEqual(new Set([sessionId]));
  expect(pi.prompts.at(-1)?.settings.modelId).toBe('better');
  // The mock is put on the driver only now, so the call it records comes from closing the runs,
  // which lets go of the session kept for a retry.
  const deleteSession = vi.fn<NonNullable<AgentDriver['deleteSession']>>();
  Object.assign(pi, { deleteSession });
  await unit.drafts.close();
  expect(deleteSession).toHaveBeenCalledWith(expect.anything(), sessionId);

  // With no session to go on with under this harness, `retry` falls back to an ordinary request,
  // and the other driver gets the prompt.
  await threads.updateSettings(...HERE, { harnessId: 'codex', modelId: 'm' });
  codex.play(answer(graph('Anew')));
  await unit.drafting.retry(...HERE);
  await soon(() => expect(assignments.getActive(...HERE)).toMatchObject({ content: { title: 'Anew' } }));
  // Two runs of three attempts make six prompts, so the draft written by the other harness added
  // none here.
  expect(pi.prompts).toHaveLength(6);
});

test("the user's stop, and a graph of the agent's own, end what is being written without a word of it", async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, unit, assignments, app, threads, status } = started;
  // This turn gives no answer, so it stays open until the stop or the cancellation ends it.
  const hangs = vi.fn<() => void>();
  driver.play(hangs, hangs);
  await unit.drafting.request(...HERE, SETTINGS, undefined, '');
  // Waits until the driver is really at work, so that the abort meets a running turn and not one
  // about to begin.
  await soon(() => expect(hangs).toHaveBeenCalledOnce());
  await host.abort(...HERE);
  // Reads the first part in the thread each time. After the second run that place has to show the
  // new outcome and no longer the stopped one.
  const card = async () => (await threads.loadMessages(...HERE)).flatMap(({ parts }) => parts)[0];
  expect(await card()).toMatchObject({ activity: { error: 'The Assignment draft was stopped by the user.' } });
  expect(await status()).toBe('interrupted');

  await unit.drafting.request(...HERE, SETTINGS, undefined, '');
  await soon(() => expect(hangs).toHaveBeenCalledTimes(2));
  // Handed in while the second run still hangs: `submit` cancels that run, stores the agent's
  // graph and completes the card in its place.
  const own = await unit.drafting.submit(...HERE, testContent(testTask('own')), 'session', { harnessId: 'pi' });
  expect(own).toMatchObject({ version: 1, provenance: { actor: 'Agent' } });
  expect(await card()).toMatchObject({ activity: { output: 'Assignment draft v1 was authored by the agent.' } });
  expect(await status()).toBe('spec');
  expect(assignments.getActive(...HERE)).toEqual(own);
  // The cancelled turn has to be ended in the driver too, not merely ignored.
  expect(driver.busySessions.size).toBe(0);
  // Traces aside, one event is left: neither the stop nor the overtaken run may broadcast a
  // failure.
  expect(app.events.filter(({ type }) => type.startsWith('assignment.') && type !== 'assignment.trace')).toMatchObject([
    { type: 'assignment.ready', sessionId: 'session' },
  ]);
});

test('only an approved specification becomes an Assignment, and one that is set aside is left out', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, specs, assignments, status } = started;
  const spec = await specs.createDraft(...HERE, EXAMPLE_CONTENT, AUTHOR);
  const request = () => unit.drafting.request(...HERE, SETTINGS, undefined, '');
  await expect(request()).rejects.toThrow('Approve the specification before generating an Assignment');
  await specs.setReview(...HERE, spec.id, 1);
  await specs.approve(...HERE, spec.id, 1);

  // A second version of the specification appears while the agent still writes from the first. The
  // check made after the writing has to refuse the result, so no draft is stored.
  driver.play(async (turn) => {
    await specs.createVersion(...HERE, spec.id, EXAMPLE_CONTENT, AUTHOR);
    answer(graph('Late'))(turn);
  });
  await request();
  await soon(async () => expect(await status()).toBe('failed'));
  expect(assignments.getActive(...HERE)).toBeUndefined();

  // The dismissal names version 2, the one now active. The next draft is therefore built from the
  // conversation and carries no `specId`.
  await started.threads.dismissSpecReview(...HERE, spec.id, 2);
  driver.play(answer(graph('Without it')));
  await request();
  await soon(async () => expect(assignments.getActive(...HERE)?.content.title).toBe('Without it'));
  expect(assignments.getActive(...HERE)?.specId).toBeUndefined();

  // A draft follows the specification that is approved by the time it is written anew.
  await specs.setReview(...HERE, spec.id, 2);
  // Approval counts before dismissal, so the specification that was set aside applies again from
  // here on.
  await specs.approve(...HERE, spec.id, 2);
  // The stored draft belongs to no specification, so handing in a graph now both replaces its
  // content and ties it to version 2, as the draft's own second version.
  const own = await unit.drafting.submit(...HERE, testContent(testTask('own')), 'session', { harnessId: 'pi' });
  expect(own).toMatchObject({ version: 2, specId: spec.id, specVersion: 2 });
});

test('a talk about the work ends in a draft only when its agent hands one in', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, assignments, threads, app, status } = started;
  // With this stage selected, ordinary prompts are handled as talk about the Assignment, and
  // `request` is not called here at all.
  host.engineeringLifecycle.select(...HERE, { stages: ['assignment'] });
  const say = (text: string) => host.sendPrompt(...HERE, { harnessId: 'pi' }, text);
  // The first answer contains a JSON object that is no Assignment. It must pass as plain talk,
  // without a draft and without an attempt at repair.
  driver.play(answer('Which totals? They are in {"file": "totals.json"}.'), answer(graph('Totals')));
  await say('Fix the totals');
  await soon(async () => expect(await status()).toBe('completed'));
  expect(assignments.getActive(...HERE)).toBeUndefined();
  expect(driver.prompts[0]?.systemPrompt).toContain('tdl:assignment');

  await say('All of them');
  await soon(async () => expect(await status()).toBe('spec'));
  expect(assignments.getActive(...HERE)).toMatchObject({ version: 1, status: 'draft' });
  // The draft now waits for the user, and the lifecycle holds at the approval gate.
  expect(host.engineeringLifecycle.get(...HERE)).toMatchObject({ humanGate: 'assignment_approval' });
  expect(JSON.stringify((await threads.loadMessages(...HERE)).at(-1)?.parts)).toContain('Sign it off');
  expect(app.errors).toEqual([]);
});

test('a draft that was handed in stays when the turn breaks off', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, assignments, status } = started;
  host.engineeringLifecycle.select(...HERE, { stages: ['assignment'] });
  const submit = handIn(host);
  // Everything happens inside one open turn: the agent hands in twice, the user edits in between,
  // a third hand-in is refused, and then the turn is aborted.
  driver.play(async (turn) => {
    turn.accept();
    const draft = JSON.parse(graph('Totals'));
    await submit(draft);
    const change = (fields: Partial<AssignmentTask>) => {
      // The assertion holds because the first hand-in has already stored a draft.
      const { content } = assignments.getActive(...HERE)!;
      const tasks = content.tasks.map((task) => ({ ...task, ...fields }));
      return assignments.saveDraft(...HERE, { ...content, tasks }, { source: 'manual', actor: 'user' });
    };
    // Who does it is for the user alone to say.
    await change({ workerScope: { mode: 'dedicated' } });
    // The user's change of `workerScope` does not block this hand-in, and the final check shows
    // that the dedicated worker outlives it, although the submitted graph does not ask for one.
    await submit(draft);
    await change({ prompt: 'Round them' });
    // An edited prompt is treated differently: the hand-in is refused, and the error quotes the
    // user's text so that the agent learns of it.
    await expect(submit(draft)).rejects.toThrow('Round them');
    await host.abort(...HERE);
  });
  await host.sendPrompt(...HERE, { harnessId: 'pi' }, 'Fix the totals');
  await soon(async () => expect(await status()).toBe('interrupted'));
  // Version 4 is the sum of two accepted hand-ins and two manual edits. The refused hand-in and
  // the abort add nothing and take nothing away.
  expect(assignments.getActive(...HERE)).toMatchObject({
    version: 4,
    status: 'draft',
    content: { tasks: [{ prompt: 'Round them', workerScope: { mode: 'dedicated' } }] },
  });
});

test('a draft that the end of the app cut short is written after the next start', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, assignments } = started;
  // Stands in for what an earlier run of the app leaves behind: a record of the request, filed
  // under its project and thread.
  await host.storage.write(`assignment-drafts/${HERE[0]}/${COORDINATOR}.json`, {
    projectId: HERE[0],
    threadId: COORDINATOR,
    settings: SETTINGS,
    sessionId: '',
  });
  // Unreadable JSON beside the good record must not keep the good one from being taken up.
  await host.storage.writeRaw(`assignment-drafts/${HERE[0]}/a-damaged-one.json`, '{');
  driver.play(answer(graph('Totals')));
  await resumePendingWork(host);
  await soon(() => expect(assignments.getActive(...HERE)).toMatchObject({ content: { title: 'Totals' } }));
  // Two records were written above, and the count has to come down to one after the draft is
  // stored.
  await soon(async () => expect(await host.storage.list(`assignment-drafts/${HERE[0]}`)).toHaveLength(1));
});
