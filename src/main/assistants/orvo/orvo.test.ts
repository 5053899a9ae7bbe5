/*
 * Runs Orvo's parts against a test engine whose model turns are scripted: setting up the
 * conversation, the first run, hiring, teammate questions and the tool executor. The shared start
 * function builds the engine and a few readers, and most tests then set a preferred model and call
 * ensure, because Orvo's thread must exist and carry a model before it can prompt or hire. Steps
 * within a test build on each other, so their order matters. The last test uses no engine and
 * calls the executor with hand-written services.
 */
import { expect, test, vi } from 'vitest';
import { isOrvoConversation, ORVO_THREAD_ID } from '../../../lib/assistants/orvo.ts';
import type { AgentQuestion } from '../../../lib/types/agent-message.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../../lib/types/thread.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { delegationAuthor } from '../delegations/orvo-delegations.ts';
import { testAssistants } from '../test-assistants.ts';
import { replyInGroupChat } from './group-chat-reply.ts';
import { createOrvoConversation, ensureOrvoOrchestrator, nextConversationTitle } from './orvo-conversations.ts';
import { createOrvoExecutor, type OrvoExecutorServices } from './orvo-executor.ts';
import { OrvoFirstRun } from './orvo-first-run.ts';
import { ORVO_KNOWLEDGE } from './orvo-knowledge.ts';
import { Recruitment } from './recruitment.ts';
import { TeammateQuestions } from './teammate-questions.ts';

const MODEL = { harnessId: 'pi', providerId: 'test', modelId: 'model' };

/**
 * Each test gets its own engine and storage helpers. A test that plays scripts or counts prompts
 * does so through the returned driver.
 */
async function start(driver = new ScriptedDriver()) {
  const it = await testAssistants([driver]);
  const { engine } = it.chat;
  const { threadManager, storage } = engine;
  const config = await storage.getConfig();
  // Builds on the defaults read at the start, so a call without a model adds none to them.
  const prefer = (seniorEngineer?: typeof MODEL) =>
    storage.updateConfig((stored) => ({
      ...stored,
      agentDefaults: { ...config.agentDefaults, ...(seniorEngineer && { seniorEngineer }) },
    }));
  const ensure = () => ensureOrvoOrchestrator({ assistantManager: it.manager, threadManager, storage });
  const orvo = () => threadManager.getThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID);
  // Flattens a conversation to 'author: text' lines, one for each text part. A message without an
  // author starts with ': ', and parts of other types are skipped.
  const texts = async (threadId = ORVO_THREAD_ID) =>
    (await threadManager.loadMessages(ASSISTANT_SPACE_ID, threadId)).flatMap(({ author, parts }) =>
      parts.flatMap((part) => (part.type === 'text' ? [`${author?.name ?? ''}: ${part.text}`] : [])),
    );
  return { ...it, driver, engine, threadManager, prefer, ensure, orvo, texts };
}

test('every start finds Orvo and its conversation, and keeps what the user changed', async () => {
  await using it = await start();
  const { manager, threadManager, ensure } = it;
  expect(await ensure()).toMatchObject({
    assistantCreated: true,
    threadCreated: true,
    thread: { title: 'Orvo', titleSource: 'manual', pinned: true, groupTitle: 'Orvo', providerId: '' },
  });
  await it.prefer(MODEL);
  // Holds a retired marker, so the next ensure replaces the whole text with the current
  // instructions.
  await manager.updateAssistant('orvo', { knowledge: 'Ask tdl_delegate.' });
  // Damages what ensure looks after: the title was not set by hand, and the thread no longer
  // belongs to an assistant. The repair below restores 'Orvo' as the title and keeps 'Letters' as
  // the group title.
  await threadManager.updateThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, {
    title: 'Letters',
    titleSource: 'auto',
    groupTitle: null,
    assistantId: null,
  });
  const repaired = await ensure();
  expect(repaired).toMatchObject({
    assistantCreated: false,
    threadSettingsRepaired: true,
    thread: { title: 'Orvo', groupTitle: 'Letters', settings: { ...MODEL, thinkingLevel: 'minimal' } },
  });
  expect(isOrvoConversation(repaired.thread!)).toBe(true);
  expect(manager.getAssistant('orvo')?.knowledge).toBe(ORVO_KNOWLEDGE);

  // Without a marker the text counts as the user's own and has to survive the next ensure.
  await manager.updateAssistant('orvo', { knowledge: 'Be kind.' });
  // The same goes for a title that is marked as set by hand, so 'Mine' stays.
  await threadManager.updateThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, { title: 'Mine', titleSource: 'manual' });
  expect(await ensure()).toMatchObject({ threadSettingsRepaired: false, thread: { title: 'Mine' } });
  expect(manager.getAssistant('orvo')?.knowledge).toBe('Be kind.');

  // The fallback is null, so the model expected below has to come from somewhere other than the
  // fallback.
  const another = () => createOrvoConversation({ threadManager, fallback: null });
  expect(await another()).toMatchObject({ title: 'New Thread', pinned: true, settings: MODEL });
  expect(await another()).toMatchObject({ title: 'New Thread 2', groupTitle: 'New Thread 2' });
  // The lowest free number wins: ' New Thread ' counts as the first despite its spaces, 3 is
  // taken, and so 2 is given.
  expect(nextConversationTitle([{ title: ' New Thread ' }, { title: 'New Thread 3' }])).toBe('New Thread 2');
});

test('Orvo opens its first conversation once, and tries again after a failure', async () => {
  await using it = await start();
  const { driver, engine } = it;
  await it.prefer(MODEL);
  await it.ensure();
  const firstRun = new OrvoFirstRun(engine);
  // Throws before the turn is accepted, which makes the opening prompt fail.
  const refuses: TurnScript = () => {
    throw new Error('Out of order');
  };
  // Scripts are used in order: the first start meets the refusal, the next one the answer.
  driver.play(refuses, answer('I am Orvo.'));
  await firstRun.start();
  expect(await it.orvo()).toMatchObject({ status: 'created', settings: { ...MODEL } });
  // The mark is written last, so a failed attempt must leave none, or the retry would return
  // early.
  expect((await it.orvo())?.settings?.orvoIntroAskedAt).toBeUndefined();
  expect(await it.texts()).toEqual([]);
  // Two calls at once check the in-memory guard: only one of them may send a prompt.
  await Promise.all([firstRun.start(), firstRun.start()]);
  expect((await it.orvo())?.settings?.orvoIntroAskedAt).toBeGreaterThan(0);
  await firstRun.start();
  // One refused prompt and one answered prompt. The simultaneous call and the later start, which
  // finds the mark, add nothing.
  expect(driver.prompts).toHaveLength(2);
});

test('an assistant is hired with a model or not at all, and never twice', async () => {
  await using it = await start();
  const { manager, threadManager, told } = it;
  await it.ensure();
  const recruitment = new Recruitment({
    manager,
    threadManager,
    // The hire announces its thread through this service, but nothing here looks at that.
    announceThread: () => {},
    broadcastChanged: () => void told.push('assistants'),
  });
  const hire = (name: string) =>
    recruitment.createAssistant(
      { name, purpose: 'Counts letters.', request: 'Count mine' },
      { projectId: ASSISTANT_SPACE_ID, threadId: ORVO_THREAD_ID },
    );
  // No model is preferred yet, so Orvo's thread has none to pass on and the hire stops before an
  // assistant is created.
  await expect(hire('Kim')).rejects.toThrow('This conversation has no model to give the new assistant');
  await it.prefer(MODEL);
  await it.ensure();
  // Fails once, after the assistant was created and while its conversation is being opened.
  const full = vi.spyOn(threadManager, 'prepareCreateThread').mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  await expect(hire('Kim')).rejects.toThrow('The disk is full');
  full.mockRestore();
  // The same name works now, which shows that the failed attempt left no Kim behind to block it.
  const { assistantId, threadId } = await hire('Kim');
  expect(manager.getAssistant(assistantId)).toMatchObject({
    scheduled: false,
    agents: { primary: MODEL, fallbacks: [] },
    knowledge: expect.stringMatching(/^# Kim\n\n## Personality\n\n[^]*Count mine[^]*credential[^]*\.\n$/),
  });
  expect(threadManager.findThread(threadId)).toMatchObject({
    assistantGettingStarted: true,
    dispatchOrigin: { initiatorThreadId: ORVO_THREAD_ID, assistantName: 'Kim' },
  });
  // The two failed hires wrote no line; only the finished one introduces itself. The full stop of
  // the purpose is not doubled.
  expect(await it.texts()).toEqual([
    `Kim: I'm Kim. I was built for this: Counts letters. My instructions are written and I am ready to take the request. \n\n@thread:${threadId}`,
  ]);
  // Names are compared trimmed and in lower case, so ' kim' meets 'Kim'.
  await expect(hire(' kim')).rejects.toThrow('There is already an assistant called Kim.');
  // A built-in assistant does not block its name, so a second Orvo can be hired.
  await expect(hire('Orvo')).resolves.toMatchObject({ name: 'Orvo' });
});

test('a question of a teammate wakes Orvo once, and Orvo answers only what is its to answer', async () => {
  await using it = await start();
  const { driver, engine, threadManager, manager } = it;
  await it.prefer(MODEL);
  await it.ensure();
  const kim = manager.getAssistant(it.addAssistant())!;
  // Links Kim's task to Orvo's conversation. The questions and the group replies below depend on
  // this origin.
  const dispatchOrigin = {
    initiatorProjectId: ASSISTANT_SPACE_ID,
    initiatorThreadId: ORVO_THREAD_ID,
    at: 1,
    assistantId: kim.id,
    author: delegationAuthor(kim),
  };
  const run: Thread = await it.addTask(kim.id, MODEL, { dispatchOrigin });
  const questions = new TeammateQuestions(engine);
  const notices: Promise<void>[] = [];
  // Routes every card twice on purpose, to show that a repeated notice does not wake Orvo again.
  engine.state.notifyDelegatedQuestion = (card) =>
    void notices.push(questions.routeTeammateQuestion(card), questions.routeTeammateQuestion(card));
  const install = { id: 'A', name: 'Counter', kinds: [], reason: 'r', utilities: [] };
  // One card asks for a secret, which is the user's to give; the other mixes a plain choice with
  // the suggestion to install something.
  const asked: Record<string, AgentQuestion[]> = {
    key: [{ prompt: 'The key?', secretRequest: true, secretId: 's' }],
    way: [
      { prompt: 'Which way?', options: ['Left'], custom: false },
      { prompt: 'Install?', utilitySuggestion: install },
    ],
  };
  driver.play((turn) => {
    turn.accept();
    for (const [requestId, list] of Object.entries(asked))
      turn.emit({ type: 'question.asked', sessionId: turn.sessionId, requestId, questions: list });
  });
  await engine.sendPrompt(ASSISTANT_SPACE_ID, run.id, MODEL, 'Go');
  // Two cards, each routed twice, make four notices. Polling is needed because the cards arrive
  // while the turn runs.
  await expect.poll(() => notices).toHaveLength(4);
  await Promise.all(notices);
  // The first prompt is the 'Go' of the task and the second wakes Orvo for 'way'. The card with
  // the secret wakes nobody.
  expect(driver.prompts).toHaveLength(2);
  expect(driver.prompts[1]?.text).toMatch(
    /\n"Go" is blocked[^]*\n\n1\. Which way\?\n {3}Options:\n {3}- Left\n\n2\. Install\?\n {3}\(a custom answer is allowed\)\n\n[^]*- requestId: way\n/,
  );
  expect(await it.texts()).toContain(`Kim: 1. Which way?\n2. Install?\n\n@thread:${run.id}`);

  const reply = (requestId: string, answers: string[][], threadId = ORVO_THREAD_ID) =>
    questions.answerTeammateQuestion(
      { threadId: run.id, requestId, answers, note: 'Left is shorter.' },
      { projectId: ASSISTANT_SPACE_ID, threadId },
    );
  // In order: a conversation that did not start the task, a request for a secret, and an answer
  // that accepts an installation. None of them may use up the question, because 'way' is answered
  // properly afterwards.
  const refusals = [
    await reply('way', [['Left'], ['Not now']], 'other'),
    await reply('key', [['sesame']]),
    await reply('way', [['Left'], [' Install in Reroruv ']]),
  ];
  expect(refusals).toMatchObject([
    { error: 'That thread was not started from this conversation' },
    { error: expect.stringContaining('stays with the user') },
    { error: expect.stringContaining("Nothing is installed on the user's behalf") },
  ]);
  expect(await reply('way', [['Left'], ['Count by hand']])).toEqual({ answered: true, threadId: run.id });
  // The question was settled by the call before, so a second answer is refused with an error that
  // names the request.
  expect(await reply('way', [['Left'], ['Not now']])).toMatchObject({ error: expect.stringContaining('way') });
  expect(await it.texts()).toContain('Kim: Left is shorter.');

  const say = (threadId: string) =>
    replyInGroupChat(
      { threadManager, manager, announceThread: () => {} },
      { projectId: ASSISTANT_SPACE_ID, threadId },
      'Halfway there',
    );
  // The first thread has a dispatch origin and can post; the second was added without one and is
  // refused.
  expect([await say(run.id), await say((await it.addTask(kim.id)).id)]).toMatchObject([
    { posted: true },
    { error: 'This conversation was not started from a group chat' },
  ]);
  expect(await it.texts()).toContain('Kim: Halfway there');
});

test('the tools of Orvo take what a model may send', async () => {
  const posted: string[] = [];
  let stored = '';
  // Only the services that these calls reach are given. The hire below throws on its input before
  // createAssistant would be called, hence the cast.
  const run = createOrvoExecutor({
    // The comma expression records the text and then answers with the outcome.
    replyInGroupChat: async (_context, text) => (posted.push(text), { posted: true }),
    readUserName: async () => stored,
    writeUserName: async (name) => (stored = name),
    answerTeammateQuestion: async ({ answers }) => ({ answered: false, error: JSON.stringify(answers) }),
  } as Partial<OrvoExecutorServices> as OrvoExecutorServices);
  const call = (operation: Parameters<typeof run>[0], input: object) =>
    run(
      operation,
      { ...input },
      {
        projectId: 'p',
        threadId: 't',
        projectPath: '',
        sessionId: '',
        harnessId: 'pi',
        permissionLevel: 'auto_review',
      },
    );
  expect(await call('reply-in-chat', { text: '  ' })).toEqual({ posted: false, error: 'There is nothing to say' });
  const long = await call('reply-in-chat', { text: 'x'.repeat(5_000) });
  expect(long).toMatchObject({ posted: true, notPosted: 'x'.repeat(1_000) });
  // Only the first 4,000 characters were posted, and the blank text before them never reached the
  // service.
  expect(posted.map(({ length }) => length)).toEqual([4_000]);
  expect(await call('user-name', {})).toEqual({ name: null });
  expect(await call('user-name', { name: ' Ann\n Lee ' })).toEqual({ name: 'Ann Lee', stored: true });
  // A purpose of 7 is not text, so it counts as missing.
  await expect(call('create-assistant', { name: 'Kim', purpose: 7 })).rejects.toThrow('a name and what it is for');
  const question = { threadId: 't', requestId: 'r' };
  // 'b' is not a list and yields no texts, which refuses the whole call even though the first
  // answer is fine.
  await expect(call('answer-teammate', { ...question, answers: [['a'], 'b'] })).rejects.toThrow('Every question');
  expect(await call('answer-teammate', { ...question, answers: [['a', 7]] })).toMatchObject({ error: '[["a"]]' });
});
