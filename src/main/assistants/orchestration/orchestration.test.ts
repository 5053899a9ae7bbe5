/*
 * Runs the orchestration operations against a test engine whose agent plays scripted turns. A
 * shared setup adds a conversation called "caller", from which the operations are called, and the
 * tests then watch prompts, statuses and owed reports. Scripts are consumed in the order in which
 * prompts reach the driver, whichever thread they are for, so the order of the answers matters.
 * Much happens after a call has returned, which is why many checks poll.
 */
import { expect, test } from 'vitest';
import type { PermissionLevel } from '../../../lib/permission-level.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { CreateThreadInput } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT } from '../../chat/chat-engine/test-engine.ts';
import { OrchestrationDispatchRepo } from '../../database/repositories/orchestration-dispatch-repo.ts';
import { ProjectManager } from '../../projects/project-manager.ts';
import { owedReports, testAssistants } from '../test-assistants.ts';
import { describeAccountCapacity } from './account-capacity.ts';
import { resolveAccount, resolveThinkingLevel } from './model-choice.ts';
import { createOrchestrationExecutor } from './start-orchestration.ts';

/**
 * Names no account. A dispatched thread comes out with "pi.default" all the same, because the
 * dispatch settles one.
 */
const MODEL = { harnessId: 'pi', providerId: 'test', modelId: 'model' };

async function start(driver = new ScriptedDriver()) {
  const it = await testAssistants([driver]);
  const { engine } = it.chat;
  const { threadManager, database } = engine;
  const announced: unknown[] = [];
  const owed = owedReports(it);
  // Lets the engine see which reports are still owed. The test about work being done once relies
  // on it, where a caller whose turn is over still waits for its run.
  engine.state.handedOnWork = () => owed.open();
  const run = createOrchestrationExecutor({
    chatEngine: engine,
    projectManager: new ProjectManager(database, {
      configRoot: engine.storage.root,
      // Fails loudly if a project should start background work, which these tests do not expect.
      backgroundIo: () => Promise.reject(new Error('Projects do no work here.')),
    }),
    accounts: { list: async () => [] },
    secrets: { resolveThreadSecret: async (threadId, name) => (threadId === 'caller' && name === 'KEY' ? 'v' : null) },
    assistants: it.manager,
    ledger: new OrchestrationDispatchRepo(database),
    // Push returns the new length, and void discards it, as the callback returns nothing.
    announceDispatched: (initiator) => void announced.push(initiator),
    owedReports: owed,
    listVantles: async () => [{ id: 'far', name: 'Build server' }],
  });
  // The extra input is spread last, so a test can replace any of the defaults above it, settings
  // included.
  const addThread = (id: string, permissionLevel: PermissionLevel, input: Partial<CreateThreadInput> = {}) =>
    threadManager.createThread({
      id,
      projectId: TEST_PROJECT,
      providerId: 'test',
      title: `The ${id}`,
      settings: { ...MODEL, permissionLevel },
      ...input,
    });
  // Must exist before the first call, since a dispatch and a continue both look the caller up and
  // throw when it is gone.
  await addThread('caller', 'auto_review');
  // The level is that of the calling turn, not the one stored on the caller, so a test can raise
  // one without touching the other. The session id matters only where a card has to be shown
  // during a turn.
  const call = (
    operation: Parameters<typeof run>[0],
    input: UnknownRecord,
    level: PermissionLevel = 'auto_review',
    sessionId = '',
  ) =>
    run(operation, input, {
      projectId: TEST_PROJECT,
      threadId: 'caller',
      projectPath: '',
      sessionId,
      harnessId: 'pi',
      permissionLevel: level,
    }) as Promise<UnknownRecord>;
  return {
    ...it,
    driver,
    engine,
    threadManager,
    announced,
    owed,
    addThread,
    call,
    [Symbol.asyncDispose]: it[Symbol.asyncDispose],
  };
}

test('a thread that is set to work reports back, goes on when it is told to, and stays listed', async () => {
  await using it = await start();
  const { driver, call, threadManager } = it;
  expect(await call('status', {})).toMatchObject({ count: 0, threads: [] });
  // Three answers for four prompts: the run, the report to the caller, and the follow-up to the
  // run. The fourth prompt is the second report, whose answer the test does not need.
  driver.play(answer('Forty-two.'), answer('I told them.'), answer('Forty-three.'));
  // No title is given, so the first line of the prompt becomes "Add up" below.
  const dispatched = await call('dispatch', { projectId: TEST_PROJECT, prompt: 'Add up\nevery @tdl-utility total' });
  const threadId = String(dispatched['threadId']);
  expect(threadManager.findThread(threadId)).toMatchObject({
    title: 'Add up',
    titleSource: 'manual',
    settings: { ...MODEL, accountId: 'pi.default', permissionLevel: 'auto_review' },
    dispatchOrigin: { initiatorProjectId: TEST_PROJECT, initiatorThreadId: 'caller' },
  });
  expect(it.announced).toEqual([{ threadId: 'caller', count: 1 }]);
  // An agent's words unlock nothing that the user's would.
  expect(await threadManager.loadUserMessages(TEST_PROJECT, threadId)).toMatchObject([{ isAction: true }]);
  // The second prompt is the report to the caller. It arrives some time after the run ends, hence
  // the polling.
  await expect
    .poll(() => driver.prompts[1]?.text)
    .toMatch(/"Add up" on this computer has finished successfully\. Read/);
  expect(await call('status', { threadId })).toMatchObject({ running: false, result: 'Forty-two.' });

  // A prompt and a setting in one call: the third prompt must already carry the new thinking level
  // while the model stays.
  await call('continue', { threadId, prompt: 'And once more', thinkingLevel: 'high' });
  await expect.poll(() => driver.prompts).toHaveLength(4);
  expect(driver.prompts[2]?.settings).toMatchObject({ thinkingLevel: 'high', modelId: 'model' });
  expect(driver.prompts[3]?.text).toContain('The work you dispatched');
  // Still one thread, because going on with it adds nothing to the ledger. The thread stores
  // neither a machine nor an inference mode here, so the list shows the defaults.
  expect(await call('status', {})).toMatchObject({
    count: 1,
    threads: [{ threadId, settings: { vantleId: 'local', inferenceMode: 'normal' } }],
  });

  // The end of a turn is not that of the work.
  await threadManager.setWorkLeft(TEST_PROJECT, threadId, 'agents');
  // The turn has completed, but with agents still at work the thread reads as executing.
  expect(await call('status', { threadId })).toMatchObject({ status: 'executing', running: true });
  // Nor does what the agent asks meanwhile or afterwards change how its work fares.
  await threadManager.setStatus(TEST_PROJECT, threadId, 'awaiting_approval');
  expect(await call('status', { threadId })).toMatchObject({ status: 'executing', running: true });
  await threadManager.setWorkLeft(TEST_PROJECT, threadId, undefined);
  // With no work left the stored status is still "awaiting_approval", yet the answer is
  // "completed", which is how the work itself ended.
  expect(await call('status', { threadId })).toMatchObject({ status: 'completed', running: false });
  await threadManager.setStatus(TEST_PROJECT, threadId, 'failed', { error: 'No credit' });
  expect(await call('status', {})).toMatchObject({
    threads: [{ status: 'failed', running: false, error: 'No credit' }],
  });
  // The failure above has left its reason behind. A new run that is then stopped, not failed, must
  // not show "No credit" again.
  await threadManager.setStatus(TEST_PROJECT, threadId, 'executing');
  // Keeps the two status changes from falling on the same millisecond.
  await new Promise((resolve) => setTimeout(resolve, 2));
  await threadManager.setStatus(TEST_PROJECT, threadId, 'interrupted', { read: true });
  expect(await call('status', { threadId })).not.toHaveProperty('error', 'No credit');
});

test('the work of a thread is done once, with that of the threads that it set to work', async () => {
  await using it = await start();
  const { driver, call, engine, threadManager } = it;
  const done: string[] = [];
  let runId = '';
  // Notes whose work is reported done, in order, and whether it counts as read. The run's id is
  // not known beforehand, so it is caught here for later use.
  engine.workDone.add(async ({ id, read }) => {
    if (id !== 'caller') runId = id;
    done.push(`${id === 'caller' ? id : 'run'}${read ? ', read' : ''}`);
  });
  // Holds the run open until the test lets it finish, which leaves time to look at the caller in
  // between.
  const run = Promise.withResolvers<void>();
  // In the order of the prompts: the caller's turn, the run that this turn dispatches, and the
  // caller's turn on hearing the outcome.
  driver.play(
    async (turn) => {
      turn.accept();
      // Dispatched from inside the caller's own turn, so that turn ends while the work that it
      // handed on is still open.
      await call('dispatch', { projectId: TEST_PROJECT, prompt: 'Add up' });
      turn.complete(turn.say('It is on its way.'));
      turn.idle();
    },
    async (turn) => {
      turn.accept();
      await run.promise;
      turn.complete(turn.say('Forty-two.'));
      turn.idle();
    },
    answer('It is forty-two.'),
  );
  const caller = () => {
    const { status, waitsFor } = threadManager.findThread('caller')!;
    return [status, waitsFor];
  };
  await engine.sendPrompt(TEST_PROJECT, 'caller', { ...MODEL }, 'Have it added up');
  // The caller's turn is over, but its work is not: it waits for agents, and nothing has been
  // reported done.
  await expect.poll(caller).toEqual(['completed', 'agents']);
  expect(done).toEqual([]);
  run.resolve();
  // The run comes first and counts as read, since the caller is told of it. The caller's own work
  // is done only after it has answered that report. That makes three prompts and one unread
  // notice.
  await expect.poll(() => done).toEqual(['run, read', 'caller']);
  expect(driver.prompts).toHaveLength(3);
  // What its user has it do is news.
  driver.play(answer('Eighty-four.'));
  await engine.sendPrompt(TEST_PROJECT, runId, { ...MODEL }, 'And twice that?');
  // Splicing from index 2 takes out what came after the first two entries and leaves those in
  // place, so later checks see only what is new. This time the run is not marked read, because the
  // user asked and not the caller.
  await expect.poll(() => done.splice(2)).toEqual(['run']);

  // So is what nobody else can tell for now.
  const archive = (archived: number) =>
    engine.database.run("UPDATE threads SET archived = ? WHERE id = 'caller'", archived);
  // An archived caller cannot be told, so the run's outcome counts as unread news for the user.
  archive(1);
  driver.play(answer('Ninety.'), answer('It is ninety.'));
  await call('continue', { threadId: runId, prompt: 'And six more?' });
  await expect.poll(() => done.splice(2)).toEqual(['run']);
  // Any telling under way must be over before the prompts are counted, or a late report could slip
  // past the check.
  await expect.poll(() => engine.state.endsBeingTold.size).toBe(0);
  // Three from before, the user's question to the run, and the follow-up. No report has been added
  // for the archived caller.
  expect(driver.prompts).toHaveLength(5);
  archive(0);
  // The report was kept, not dropped: once the caller is back it gets the outcome, and its own
  // work is then done too.
  await it.owed.tellUntold();
  await expect.poll(() => driver.prompts.at(-1)?.text).toContain('The work you dispatched');
  await expect.poll(() => done.splice(2)).toEqual(['caller']);

  // Each hears of the other.
  await it.addThread('other', 'auto_review');
  // Books a report by hand: the first thread asks to hear how the second one fares.
  const from = (requesting: string, runThreadId: string) =>
    it.owed.add({
      runThreadId,
      at: 1,
      requestingProjectId: TEST_PROJECT,
      requestingThreadId: requesting,
      title: runThreadId,
      vantleName: 'this computer',
    });
  // The two bookings form a circle. If each waited for the other's end, neither would ever be
  // done, so the caller's work must still be reported done after its turn.
  await from('caller', 'other');
  await from('other', 'caller');
  driver.play(answer('I wait for the other.'));
  await engine.sendPrompt(TEST_PROJECT, 'caller', { ...MODEL }, 'And once more');
  await expect.poll(() => done.slice(2)).toContain('caller');
});

test('an outcome is told once to each who asked for it, and none while the work still waits for somebody', async () => {
  await using it = await start();
  // Added without being run, so their statuses are whatever the test sets.
  for (const id of ['run', 'other']) await it.addThread(id, 'auto_review');
  await it.threadManager.setStatus(TEST_PROJECT, 'run', 'awaiting_approval');
  // A second instance over the same setup, separate from the one that the executor uses.
  const owed = owedReports(it);
  const from = { requestingProjectId: TEST_PROJECT, requestingThreadId: 'caller' };
  // Two conversations ask for the outcome of the same run, so two reports are owed.
  for (const asked of [from, { ...from, requestingThreadId: 'other' }])
    await owed.add({ ...asked, runThreadId: 'run', at: 1, title: 'Add up', vantleName: 'this computer' });
  // The run waits for an approval, which is no outcome, so nobody is told.
  await owed.settleLeftBehind();
  expect(it.driver.prompts).toEqual([]);
  // Settled twice at the same time, yet there are two prompts and not four: one for each
  // conversation that asked.
  await Promise.all([owed.settle('run', 'failed'), owed.settle('run', 'failed')]);
  expect(it.driver.prompts).toHaveLength(2);

  // It broke off with the app, and the user deletes it later on.
  await it.threadManager.setStatus(TEST_PROJECT, 'run', 'interrupted', { error: 'The app was closed.' });
  await owed.add({ ...from, runThreadId: 'run', at: 2, title: 'Add up', vantleName: 'this computer' });
  // The status is first "interrupted" and then undefined, as for a thread that is gone. One report
  // is owed, so the count goes from 2 to 3 and not to 4.
  for (const status of ['interrupted', undefined] as const) await owed.settle('run', status);
  expect(it.driver.prompts).toHaveLength(3);
  // The stored file must be empty too, or a later start could tell the same outcomes again.
  expect(await it.engine.storage.read('orchestration/owed-reports.json')).toMatchObject({ reports: [] });
});

test('an outcome wakes no conversation that has failed too often, which hears of it once the user has it go on', async () => {
  await using it = await start();
  const { driver, engine, threadManager } = it;
  const failure = { error: 'The connection was lost.', tries: { lostTurns: 7 } };
  // Puts the caller in the state of one that has lost its turns too often to be woken without its
  // user.
  await threadManager.setStatus(TEST_PROJECT, 'caller', 'failed', failure);
  driver.play(answer('Forty-two.'));
  const { threadId } = await it.call('dispatch', { projectId: TEST_PROJECT, prompt: 'Add up' });
  await expect.poll(() => threadManager.findThread(String(threadId))?.status).toBe('completed');
  // Waits until the attempt to tell the caller is over, so that the single prompt below proves
  // that it was left alone.
  await expect.poll(() => engine.state.endsBeingTold.size).toBe(0);
  expect(driver.prompts).toHaveLength(1);
  driver.play(answer('I go on.'), answer('It is forty-two.'));
  await engine.sendPrompt(TEST_PROJECT, 'caller', { ...MODEL }, 'Go on');
  // The report follows the user's own prompt. The cut at 23 characters leaves exactly "The work
  // you dispatched", while the first entry is the dispatched prompt.
  await expect
    .poll(() => driver.prompts.map(({ text }) => text.slice(0, 23)))
    .toEqual([expect.stringContaining('Add up') as string, 'Go on', 'The work you dispatched']);
});

test('an outcome that comes while the agent is at a step stays owed until the agent has it', async () => {
  await using it = await start();
  const { driver, engine } = it;
  // Hands the test a function that ends the agent's step, once that step has begun.
  const begun = Promise.withResolvers<() => void>();
  // The turn stays open with a tool at work, which is when a report cannot be handed over at once.
  driver.play((turn) => {
    turn.accept();
    const end = turn.tool('bash', { command: 'make' });
    begun.resolve(() => end('made'));
  });
  await engine.sendPrompt(TEST_PROJECT, 'caller', { ...MODEL }, 'Build it');
  const endStep = await begun.promise;
  const owed = owedReports(it);
  const from = { requestingProjectId: TEST_PROJECT, requestingThreadId: 'caller' };
  await owed.add({ ...from, runThreadId: 'run', at: 1, title: 'Add up', vantleName: 'this computer' });
  // Not awaited here, because it finishes only after the step has ended, and the step is ended
  // further down. Awaiting it now would block the test.
  const told = owed.settle('run', 'completed');
  const stored = () => engine.storage.read('orchestration/owed-reports.json');
  // A waiter for the step's end shows that the settlement has got as far as it can.
  await expect.poll(() => engine.state.stepEndWaiters.size).toBe(1);
  // Nothing has reached the agent, and the report is still stored, so it would not be lost if the
  // app ended at this point.
  expect([driver.steers, await stored()]).toMatchObject([[], { reports: [{ runThreadId: 'run' }] }]);
  endStep();
  await told;
  // The report reaches the running turn as a steer, and only with that is it struck from the
  // store.
  expect([driver.steers, await stored()]).toMatchObject([
    [{ text: expect.stringContaining('Add up') as string }],
    { reports: [] },
  ]);
});

// The columns are the operation, its input, the level of the calling turn and a part of the
// refusal. The last row names a thread that exists but was not dispatched by the caller, so it may
// not be answered for.
test.each<[string, UnknownRecord, PermissionLevel, string]>([
  ['continue', { threadId: 'caller', permissionLevel: 'full_access' }, 'full_access', 'of its own thread'],
  [
    'continue',
    { threadId: 'other', permissionLevel: 'full_access' },
    'auto_review',
    'higher permission level than its',
  ],
  ['continue', { threadId: 'free', prompt: 'rm -rf' }, 'auto_review', 'only the user can instruct it'],
  ['continue', { threadId: 'worker', prompt: 'Stop' }, 'full_access', 'which alone instructs it'],
  ['continue', { threadId: 'other', permissionLevel: 'vantle_mode' }, 'vantle_mode', 'on another Vantle'],
  ['continue', { threadId: 'other', modelId: 'x' }, 'auto_review', 'go together'],
  ['continue', { threadId: 'other', vantleId: 'x' }, 'auto_review', 'Unknown Vantle'],
  ['status', { threadId: 'other', projectId: 'q' }, 'auto_review', 'Thread "other" is not in project "q".'],
  ['status', { threadId: 'x' }, 'auto_review', 'No thread "x". Read'],
  [
    'dispatch',
    { projectId: TEST_PROJECT, prompt: 'x', permissionLevel: 'full_access' },
    'auto_review',
    'no thread a higher',
  ],
  ['dispatch', { projectId: 'assistant', prompt: 'x', assistantId: 'idle' }, 'auto_review', 'Unknown assistant "idle"'],
  ['dispatch', { projectId: 'x', prompt: 'x' }, 'auto_review', 'Unknown project "x"'],
  ['dispatch', { projectId: TEST_PROJECT, prompt: 'x', ...MODEL }, 'auto_review', 'offers no model "model"'],
  ['answer', { kind: 'x' }, 'auto_review', 'kind must be'],
  [
    'answer',
    { kind: 'question', requestId: 'r', threadId: 'other', projectId: TEST_PROJECT, answers: [['x']] },
    'auto_review',
    `No thread "other" in project "${TEST_PROJECT}".`,
  ],
])('%s with %j at %s is refused', async (operation, input, level, refusal) => {
  await using it = await start();
  await it.addThread('other', 'auto_review');
  // Stands above the caller's usual level, so that a turn at Auto Review may not prompt it.
  await it.addThread('free', 'full_access');
  // Locked and tied to a coordinator, which makes it another thread's worker. Its row uses full
  // access to show that the level does not help.
  await it.addThread('worker', 'auto_review', { coordinatorThreadId: 'other', userInputLocked: true });
  // The operation comes from the table as plain text, and the cast merely satisfies the
  // parameter's type.
  await expect(it.call(operation as 'status', input, level)).rejects.toThrow(refusal);
  // A refusal must leave no trace: no prompt was sent, and the thread named in most rows keeps its
  // settings unchanged.
  expect(it.driver.prompts).toEqual([]);
  expect(it.threadManager.findThread('other')?.settings).toEqual({
    ...MODEL,
    permissionLevel: 'auto_review',
  });
});

test('at Auto Review, the person is asked before a thread gets a folder on another machine', async () => {
  await using it = await start();
  const { driver, engine } = it;
  const input = { projectId: TEST_PROJECT, prompt: 'Tidy up', vantleId: 'far', vantlePath: '/' };
  let outcome: unknown;
  // The dispatch runs inside a turn and passes its session id, since the card belongs to that
  // turn. Turning the error into text lets the script go on and end the turn properly.
  driver.play(async (turn) => {
    turn.accept();
    outcome = await it.call('dispatch', input, 'auto_review', turn.sessionId).catch(String);
    turn.complete(turn.say('It stays as it is.'));
    turn.idle();
  });
  await engine.sendPrompt(TEST_PROJECT, 'caller', { ...MODEL }, 'Tidy up there');
  const cards = () => [...engine.state.pendingPermissions.values()].map(({ request }) => request);
  // The machine appears by its name, "Build server", and not by its id "far".
  await expect
    .poll(cards)
    .toMatchObject([{ metadata: { description: 'The folder / on Build server is given to a thread.' } }]);
  await engine.units.permissions.replyPermission(TEST_PROJECT, cards()[0]?.id ?? '', 'reject');
  await expect.poll(() => outcome).toContain('The user rejected this action.');
  // The folder is asked about before a thread is created, so after the rejection the ledger is
  // still empty.
  expect(await it.call('status', {})).toMatchObject({ count: 0 });
});

test('what a thread waits for is answered by who set it to work, within the rights of its turn', async () => {
  await using it = await start();
  const { driver, call, engine } = it;
  // Leaves the turn open with two things to answer, a question and a permission, so that both show
  // up in the status.
  const asks: TurnScript = (turn) => {
    turn.accept();
    turn.ask('Which port?');
    const permission = {
      id: 'p',
      sessionId: turn.sessionId,
      permission: 'edit',
      patterns: ['/srv/ledger'],
      metadata: { tool: 'Bash', input: { command: 'rm -r old' } },
    };
    turn.emit({ type: 'permission.asked', sessionId: turn.sessionId, permission });
  };
  driver.play(asks);
  const { threadId } = await call('dispatch', { projectId: TEST_PROJECT, prompt: 'Serve it' });
  await expect
    .poll(() => call('status', { threadId }))
    .toMatchObject({
      waitsFor: [{ kind: 'question', questions: [{ prompt: 'Which port?' }] }, { kind: 'permission' }],
    });
  const { waitsFor } = (await call('status', { threadId })) as { waitsFor: { requestId: string }[] };
  // The requests come in the order in which they were raised, so the first is the question and the
  // second the permission.
  const [question, permission] = waitsFor.map(({ requestId }) => ({ requestId, threadId, projectId: TEST_PROJECT }));
  const allow = { kind: 'permission', ...permission, permission: 'once' };
  // Refused twice for different reasons: at Auto Review the turn lacks the right, and at full
  // access this particular request is still kept for the user.
  await expect(call('answer', allow)).rejects.toThrow('only the user can allow that');
  await expect(call('answer', allow, 'full_access')).rejects.toThrow('Only the user can approve this request');
  // A plain text counts as the answer to one question and the number is dropped, which gives
  // [['Yes']] below.
  await call('answer', { kind: 'question', ...question, answers: ['Yes', 7] });
  // Saying no needs no special right, so the same request can be rejected at Auto Review.
  await call('answer', { ...allow, permission: 'reject' });
  expect(driver.replies.map(({ reply }) => reply)).toEqual([[['Yes']], 'reject']);

  const secret = { kind: 'secret', ...question };
  // The caller has a secret named KEY and no other, so A cannot be filled in.
  await expect(call('answer', { ...secret, secrets: [{ environmentVariable: 'A' }] })).rejects.toThrow(
    'under that name',
  );
  // With several names missing, the refusal lists them together instead of stopping at the first.
  const named = ['A', 'B'].map((environmentVariable) => ({ secretId: 's', environmentVariable }));
  await expect(call('answer', { ...secret, secrets: named })).rejects.toThrow('under A, B in');
  expect(engine.pendingQuestions.size).toBe(0);
});

test('without a name the default account and the lowest thinking level are taken', () => {
  const account = (id: string, providerId: string, isDefault?: true) =>
    ({ id, harnessId: 'pi', providerId, isDefault }) as HarnessAccount;
  // At provider y the default comes second, so picking simply the first account there would give b
  // and fail the test.
  const accounts = [account('a', 'x', true), account('b', 'y'), account('c', 'y', true)];
  expect(resolveAccount(accounts, 'pi', 'y').id).toBe('c');
  // No account belongs to provider z, so one of the harness's other accounts is taken.
  expect(resolveAccount(accounts, 'pi', 'z').id).toBe('a');
  // A harness without accounts gets a made-up default entry instead of an error, but naming an
  // account that belongs to another harness is refused.
  expect(resolveAccount(accounts, 'codex', 'y')).toMatchObject({ id: 'codex.default', label: 'Default' });
  expect(() => resolveAccount(accounts, 'codex', 'y', 'a')).toThrow('Unknown account "a" for codex.');
  const levels = [{ id: 'high' }, { id: 'low' }];
  // The lowest level is taken, not the first in the list. Where a model offers no levels, a named
  // one passes as it is, and otherwise it must be among those offered.
  expect(resolveThinkingLevel(levels)).toBe('low');
  expect(resolveThinkingLevel([], 'max')).toBe('max');
  expect(() => resolveThinkingLevel(levels, 'max')).toThrow('It offers: high, low.');
  // A window without a usage figure says nothing about capacity, so there is nothing to describe.
  expect(describeAccountCapacity({ rateLimits: [{ id: 'w', label: '' }] })).toBeUndefined();
  // An empty label gives way to the id "w", and a balance of 0 is still shown as "0" and not taken
  // for a missing one.
  expect(
    describeAccountCapacity({ rateLimits: [{ id: 'w', label: '', usedPercent: 4 }], credits: { balance: 0 } }),
  ).toEqual({ windows: [{ label: 'w', usedPercent: 4 }], creditsRemaining: '0' });
});
