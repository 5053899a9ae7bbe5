/*
 * Runs ChatEngineMemory inside a test engine and checks which proposals and deferred extractions
 * are left after prompts, deletions and direct submissions. The start function joins a real
 * MemoryService and AuxiliaryUsage to a stubbed decision service and a driver with scripted
 * answers. Without a decide function the stub reports no key, so questions go to the driver, which
 * takes one scripted answer per question. Tests poll for what a turn taught, because it may be
 * stored only after the prompt call has returned.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { MemoryDecision } from '../../lib/memory/memory-decision.ts';
import type { Statement } from '../../lib/types/database.ts';
import type { CheapModelRequest, CheapModelResult } from '../../lib/types/driver.ts';
import { ScriptedDriver } from '../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import { archiveStatements, leavingStatement } from '../database/repositories/history-repo.ts';
import { AuxiliaryUsage } from './auxiliary-usage.ts';
import { ChatEngineMemory } from './chat-engine-memory.ts';
import { MemoryService } from './memory-service.ts';
import type { VerdaneDecisionService } from './verdane/verdane-decision-service.ts';

const SETTINGS = { harnessId: 'pi', providerId: 'local', modelId: 'small' };
/**
 * A decision that proposes something, with the content doubling as title; fields are spread last
 * and so win over the defaults.
 */
const rule = (content: string, fields: Partial<MemoryDecision> = {}): MemoryDecision => ({
  propose: true,
  title: content,
  content,
  category: 'preference',
  priority: 'medium',
  scope: 'project',
  ...fields,
});

/** Its small model answers what the test says, or nothing at all. */
class Deciding extends ScriptedDriver {
  /**
   * Used up from the front, one per question. A string is sent as it stands, to play a model that
   * does not answer in JSON; an empty list means no answer.
   */
  answers: (MemoryDecision | string)[] = [];
  asked: string[] = [];
  /**
   * Runs after the prompt is noted and before the answer is taken, so a test can delete or abort
   * in the middle of a question.
   */
  whileAsked: (signal?: AbortSignal) => Promise<void> = async () => undefined;

  override async provideCheapModel(_path?: string, request?: CheapModelRequest): Promise<CheapModelResult> {
    this.asked.push(request?.prompt ?? '');
    await this.whileAsked(request?.signal);
    const answer = this.answers.shift();
    const text = typeof answer === 'string' ? answer : answer && JSON.stringify(answer);
    // The caller's own validation decides, as text that it turns down must come back as null with
    // a failed attempt. Without a validator nothing counts as usable.
    const isUsable = text !== undefined && request?.validateResponse?.(text) != null;
    return {
      text: isUsable ? text : null,
      attempts: [{ providerId: 'local', modelId: 'small', ok: isUsable, ...(!isUsable && { failure: 'No answer' }) }],
    };
  }
}

async function start(decide?: VerdaneDecisionService['decide']) {
  const driver = new Deciding();
  const running = await testEngine([driver]);
  const { engine } = running;
  const memory = new MemoryService(engine.storage, engine.log);
  const usage = new AuxiliaryUsage();
  const [broadcastAppToast, dismissAppToast] = [vi.fn(), vi.fn()];
  // The unit counts Verdane calls on its own usage object but reports small model calls through
  // the engine. Both must be the same object for the totals below to contain either kind.
  engine.state.memoryService = usage;
  // The status 'not-configured' makes the unit fall back to the small model, and the missing key
  // makes it ask only about messages that plainly state something lasting.
  const verdane = {
    decide: decide ?? (async () => ({ status: 'not-configured' })),
    getStatus: async () => ({ hasKey: decide !== undefined, availability: 'ready' }),
  } as unknown as VerdaneDecisionService;
  const unit = new ChatEngineMemory(engine, { memory, verdane, usage, toasts: { broadcastAppToast, dismissAppToast } });
  engine.addUnits({ memory: unit });
  // Ties the deletion of messages to the unit's cleanup; the deletion tests depend on this hook.
  engine.messagesDeleted.add((thread, messages) => unit.forgetMessages(thread, new Set(messages.map(({ id }) => id))));
  const waiting = async () => (await memory.proposals.getPendingProposals(TEST_PROJECT)).map(({ content }) => content);
  const deferred = () => memory.extraction.readDeferredExtractions(TEST_PROJECT);
  /** In a thread of its own, so that none waits for another. */
  const say = async (text: string, settings = SETTINGS) => {
    const thread = await running.createThread(`thread-${Math.random().toString(36).slice(2)}`);
    await engine.sendPrompt(TEST_PROJECT, thread.id, settings, text);
    return thread.id;
  };
  return { ...running, driver, memory, usage, unit, broadcastAppToast, waiting, deferred, say };
}

test('a finished turn asks a small model; what nobody could decide is decided once somebody answers', async () => {
  const running = await start();
  await using _ = running;
  const { driver, waiting, deferred, say, broadcastAppToast, usage } = running;
  // This is no JSON, so the small model's answer is refused, nobody has decided, and the turn
  // lands in the deferred queue.
  driver.answers = ['I cannot say'];
  await say('Always write tests first');
  await expect.poll(deferred).toMatchObject([{ userMessage: 'Always write tests first', attempts: 0 }]);
  // A request for one change only: the gate stops it before any model is asked, and it uses up no
  // scripted answer.
  await say('Rename the button to Save, please');
  // The first answer is for the new turn, the second for the deferred one, which is taken up right
  // after the new turn has been decided.
  driver.answers = [rule('Never use floats'), rule('Write tests first', { category: 'models' })];
  // Another model of the same provider may still settle the deferred turn, since only harness and
  // provider are compared.
  const threadId = await say('Never use floats for money', { ...SETTINGS, modelId: 'large' });
  await expect.poll(waiting).toEqual(['Never use floats', 'Write tests first']);
  await expect.poll(deferred).toEqual([]);
  // One question for the undecided turn, one for the floats turn and one for the retry make three;
  // the button request adds none.
  expect(driver.asked).toHaveLength(3);
  expect(driver.asked[1]).toContain('<user_message>\nNever use floats for money\n</user_message>');
  // The retried rule carries the key of the 'small' model its own thread ran on, not of the
  // 'large' one that was in use when the retry happened.
  expect(await running.memory.proposals.getPendingProposals(TEST_PROJECT)).toMatchObject([
    { learnedIn: threadId, projectId: TEST_PROJECT },
    { modelKeys: ['pi/local/small'] },
  ]);
  expect(broadcastAppToast).toHaveBeenCalledWith(
    expect.objectContaining({
      message: 'Reroruv found a preference worth remembering. Review it before saving.',
      action: { label: 'Review Memory', projectId: TEST_PROJECT, threadId },
    }),
  );
  // Failed attempts count as calls too, so the refused answer is among the three.
  expect(usage.auxiliaryUsageByFeature()['memory']?.calls).toBe(3);
});

test('what waits for a model goes to no other provider, and with its thread', async () => {
  const running = await start();
  await using _ = running;
  const { driver, engine, memory, waiting, deferred, say } = running;
  const threadId = await say('Always write tests first');
  await expect.poll(deferred).toHaveLength(1);
  // The second answer is bait: if the first turn were retried with the other provider, 'Elsewhere'
  // would turn up among the proposals.
  driver.answers = [rule('Never use floats'), rule('Elsewhere')];
  await say('Never use floats for money', { ...SETTINGS, providerId: 'other' });
  await expect.poll(waiting).toEqual(['Never use floats']);
  // Forgetting the thread takes its deferred turn with it, which leaves the queue empty for the
  // two rounds that follow.
  await memory.extraction.forgetThread(TEST_PROJECT, threadId);

  // Deleted while its question runs, whether that is answered or not.
  for (const answers of [[], [rule('Never use tabs')]]) {
    // The empty list leads down the path where nobody decides and a turn would be queued, the
    // other down the path where a proposal would be made. Neither may leave a trace.
    driver.answers = answers;
    const deleted = Promise.withResolvers<void>();
    driver.whileAsked = async () => {
      for (const { id } of await engine.threadManager.listThreads(TEST_PROJECT))
        await engine.threadManager.deleteThread(TEST_PROJECT, id);
      deleted.resolve();
    };
    await say('Never use tabs in this code');
    await deleted.promise;
  }
  // That nothing happens cannot be polled for, so late work gets a short while to show itself
  // before the final look.
  await pause(50);
  // Four questions, one for each message said; none of them was a retry.
  expect([await deferred(), await waiting(), driver.asked.length]).toEqual([[], ['Never use floats'], 4]);
});

test('what was deleted or written anew is neither offered nor asked about any more', async () => {
  const running = await start();
  await using _ = running;
  const { driver, engine, waiting, deferred, say } = running;
  const said = async (threadId: string) =>
    (await engine.threadManager.loadMessageRecords(TEST_PROJECT, threadId)).find(({ role }) => role === 'user')!.id;
  // Deletes through the engine's own unit instead of calling the memory unit, so the wiring
  // between them is tested as well.
  const remove = async (threadId: string) =>
    engine.units['threads-delete'].deleteMessages(TEST_PROJECT, threadId, await said(threadId), 'single');
  const undecided = await say('Always write tests first');
  await expect.poll(deferred).toHaveLength(1);
  await remove(undecided);
  // Read once and not polled: the queue must already be clean when the deletion resolves.
  expect(await deferred()).toEqual([]);

  driver.answers = [rule('The fee is 40 euros'), rule('The fee is 45 euros')];
  const offered = await say('Always remember that the fee is 40 euros');
  await expect.poll(waiting).toEqual(['The fee is 40 euros']);
  // The message is written again under the id 'anew'. The 40 euro proposal was learned from the
  // old id and has to go, while the new turn brings the 45 euro one.
  await engine.units['threads-delete'].replaceFrom(TEST_PROJECT, offered, await said(offered), 'anew', (instead) =>
    engine.sendPrompt(TEST_PROJECT, offered, SETTINGS, 'Always remember that the fee is 45 euros', {
      ...instead,
      userMessageId: 'anew',
    }),
  );
  await expect.poll(waiting).toEqual(['The fee is 45 euros']);

  driver.answers = [rule('Never use tabs')];
  const ended = Promise.withResolvers<unknown>();
  driver.whileAsked = async (signal) => {
    const [newest] = await engine.threadManager.listThreads(TEST_PROJECT);
    // Holds the question open until its signal is aborted. If the deletion does not abort it,
    // waitUntil rejects on its timeout and the test fails at ended.promise.
    const stopped = vi.waitUntil(() => signal?.aborted);
    // The deletion is started here but not awaited, so the question can return as soon as it is
    // aborted; ended settles once both are through.
    ended.resolve(Promise.all([remove(newest!.id), stopped]));
    await stopped;
  };
  await say('Never use tabs in this code');
  await ended.promise;
  expect([await deferred(), await waiting()]).toEqual([[], ['The fee is 45 euros']]);

  // Nor does it outlive its whole conversation, though it was for all of the project.
  await running.unit.forgetThread(TEST_PROJECT, offered);
  // Called without a set of messages, forgetThread drops everything learned in the conversation,
  // whatever scope the proposal had.
  expect(await waiting()).toEqual([]);
});

test('what a thread taught is remembered though it was archived since, and not of one that is being deleted', async () => {
  const running = await start();
  await using _ = running;
  const { driver, engine, unit, waiting } = running;
  // The agent's own choice of a model has no name to keep it for.
  driver.answers = [rule('Use tabs', { category: 'models' }), rule('Use spaces')];
  // Calls the unit directly because the thread must be archived or marked as leaving between its
  // creation and the end of the turn.
  const learn = async (id: string, words: string, hiding: Statement[]) => {
    await running.createThread(id);
    await engine.database.transactionViaWorker(hiding);
    const turn = [words, 'Understood.', TEST_PROJECT, id, 'turn'] as const;
    // The settings name a harness but no provider or model, so a decision in the category 'models'
    // has no model key to be stored under.
    await unit.proposeMemoryFromCompletedTurn(...turn, driver, '/', { harnessId: 'pi' }, []);
  };
  await learn('archived', 'Always use tabs', archiveStatements('thread', 'archived', true));
  await learn('leaving', 'Always use spaces', [leavingStatement('leaving', true)]);
  // One question only: for the leaving thread the unit stops before any model is asked, and 'Use
  // spaces' stays in the script.
  expect([await waiting(), driver.asked.length]).toEqual([['Use tabs'], 1]);
});

test('Verdane decides in the user’s own words, also where no rule is plain to see', async () => {
  const noul = (value: number) => ({ type: 'noul' as const, noul: value });
  const choice = (value: string) => ({ type: 'choice' as const, choice: value, probabilities: {}, confidence: 0.9 });
  // The request is typed so that the recorded call can be examined further down.
  const decide = vi.fn(async (_request: Parameters<VerdaneDecisionService['decide']>[0]) => ({
    status: 'answered' as const,
    model: 'ostrel',
    latencyMs: 1,
    answers: {
      lasting_intent: noul(0.9),
      current_task_only: noul(0.1),
      repeated_request: noul(0.1),
      rule_span: choice('j0'),
      category: choice('behavioral'),
      priority: choice('high'),
      scope: choice('projects'),
    },
  }));
  const running = await start((request) => decide(request));
  await using _ = running;
  // No sentence here reads as a plain rule. It is asked about only because the stub reports a key
  // and is ready, which lifts that demand.
  await running.say('We count in cents. Floats bite us. Carry it over.');
  // Read without a project id, since a memory for all projects waits in the shared queue and not
  // in that of the test project.
  await expect
    .poll(() => running.memory.proposals.getPendingProposals())
    .toMatchObject([
      { content: 'We count in cents. Floats bite us.', category: 'behavioral', priority: 'high', scopes: ['projects'] },
    ]);
  const { state, questions } = decide.mock.calls[0]![0];
  expect(state).toMatchObject({
    user_message: 'We count in cents. Floats bite us. Carry it over.',
    previous_user_message: null,
  });
  // Three sentences give the single spans s0 to s2 and the joined spans j0 and j1. The answer 'j0'
  // stands for the first two sentences together, which is exactly the content proposed above.
  expect(Object.keys(questions['rule_span']!.criteria)).toEqual(['s0', 's1', 's2', 'j0', 'j1', 'none']);
  // A decision from Verdane settles the matter, so the small model is not asked as well.
  expect(running.driver.asked).toEqual([]);
  expect(running.usage.auxiliaryUsageByFeature()['memory']).toMatchObject({ calls: 1, unavailableCalls: 0 });
});

test('a memory is proposed once, and only where it is allowed', async () => {
  const running = await start();
  await using _ = running;
  const { unit, memory, engine, driver, createThread } = running;
  for (const id of ['thread', 'other']) await createThread(id);
  // Defaults to project scope in the first thread, so each call below names only what it varies.
  const submit = (content: string, scopes: ('project' | 'thread' | 'chat')[] = ['project'], threadId = 'thread') =>
    unit.submitMemoryProposal(
      { label: 'Rule', content, category: 'preference', priority: 'medium', scopes },
      TEST_PROJECT,
      threadId,
    );
  const first = await submit('Use tabs');
  expect(first.status).toBe('pending_approval');
  // Case and outer spaces do not make a new memory, and a proposal for the whole project already
  // covers the narrower thread scope.
  expect((await submit(' use TABS ', ['thread'])).status).toBe('already_pending');
  // The same text for two single threads makes two proposals, because what waits for one thread
  // does not hold in the other.
  for (const id of ['thread', 'other'])
    expect((await submit('Be brief', ['thread'], id)).status).toBe('pending_approval');
  await memory.approveProposal('proposalId' in first ? first.proposalId : '', TEST_PROJECT);
  expect((await submit('Use tabs')).status).toBe('already_remembered');
  const entries = await memory.getEntries(TEST_PROJECT);
  // Once switched off, an entry no longer counts as known and the same text may be proposed again.
  await memory.saveEntries(
    entries.map((entry) => ({ ...entry, enabled: false })),
    TEST_PROJECT,
  );
  expect((await submit('Use tabs')).status).toBe('pending_approval');
  // toThrow looks for a part of the message, so scopes listed after these two do not matter;
  // 'thread' was accepted above.
  await expect(submit('Use spaces', ['chat'])).rejects.toThrow('This context supports only projects, project');
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Thanks');
  await engine.storage.updateConfig((config) => ({ ...config, memory: { ...config.memory, enabled: false } }));
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Thanks again');
  // The instruction is looked up for each prompt, so switching memory off shows in the very next
  // one.
  expect(driver.prompts.map(({ systemPrompt }) => systemPrompt?.includes('leave remembering it to Reroruv'))).toEqual([
    true,
    false,
  ]);
  // A disabled memory is reported before scopes and duplicates are looked at.
  expect((await submit('Use spaces')).status).toBe('memory_disabled');
});
