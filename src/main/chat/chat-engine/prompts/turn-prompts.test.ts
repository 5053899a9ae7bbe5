/*
 * Tests how the text that reaches an agent is put together, from the layers of the system prompt
 * to the words of the message, along with neighbouring parts of the engine such as thread folders,
 * retry times, image descriptions and token estimates. Most tests start an engine of their own,
 * which `await using` disposes of at the end, and several read what a ScriptedDriver recorded in
 * `prompts`. Some replace a collaborator on `engine.state` halfway, so the order of the steps
 * matters: what follows sees the replacement.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { TestRepository } from '../../../../../test/support/git-repository.ts';
import { DEFAULT_AGENT_BEHAVIOR_PROMPT } from '../../../../lib/agent-behavior.ts';
import type { AgentProviderIssueKind } from '../../../../lib/providers/provider-issue.ts';
import { LEFT_OUT } from '../../../../lib/types/agent-message.ts';
import { chatPermissionScope } from '../cards/chat-permission-scope.ts';
import { relayAttachments } from '../workflows/chat-engine-runtime-workflows.ts';
import { getBehaviorPrompt, type BehaviorPromptRequest } from './behavior-prompt.ts';
import { formatAttachedImageDescriptions } from '../media/image-evidence.ts';
import { parseBatchedDescriptorJson } from '../media/vision-calls.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { composeBrainstormSystemPrompt, composeTurnSystemPrompt } from './system-prompt.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { resolveThreadPath, resolveThreadPlan } from '../threads/thread-paths.ts';
import { GeneratedArtifactService } from '../../generated-artifact-service.ts';
import { PromptAssembler } from '../../prompt-assembler/prompt-assembler.ts';
import { TokenUsageAttributionRecorder } from '../events/token-attribution.ts';
import { deliverWorkPrompt, deriveUsageResetRetryAt } from './work-prompts.ts';

/**
 * The mode is the same in each call of the first test, so differences come from the scope, the
 * settings and the failing assembler.
 */
const request = { projectId: TEST_PROJECT, threadId: 't', projectPath: '/home/maria/shop', mode: 'chat' as const };

test("an agent gets the user's rules, an assistant its own, and a failure never costs a project thread its rules", async () => {
  await using started = await testEngine([new ScriptedDriver()]);
  const { engine } = started;
  await started.createThread('t');
  await engine.storage.saveTdlPrompt('work-ethics', 'Whisper.');
  const promptOf = async (change: Pick<BehaviorPromptRequest, 'scope' | 'settings' | 'leftOut'>) =>
    (await getBehaviorPrompt(engine, { ...request, ...change })).prompt;
  // The `s` flag lets the dot cross line breaks, so this also fixes the order: the name of the
  // agent comes before the user's rules.
  expect(await promptOf({ scope: 'project-thread' })).toMatch(/Scripted agent \(pi\).*Whisper\./s);
  const assistant = await promptOf({ scope: 'assistant' });
  expect(assistant).toContain("one of the user's assistants");
  expect(assistant).not.toContain('Whisper.');
  // The two chat calls differ in the File System setting alone, and only with it does the prompt
  // give the project path.
  expect(await promptOf({ scope: 'inbox-chat' })).not.toContain('/home/maria/shop');
  expect(await promptOf({ scope: 'inbox-chat', settings: { fileSystemMode: true } })).toContain('/home/maria/shop');

  // Assembling fails from here on. A project thread then falls back to the default rules and
  // reports the cause through `leftOut`, while a chat gets an empty prompt.
  engine.state.promptAssembler = { getAssembledPromptWithLayers: () => Promise.reject(new Error('No memory')) };
  const leftOut: string[] = [];
  expect(await promptOf({ scope: 'project-thread', leftOut: (what) => void leftOut.push(what) })).toBe(
    DEFAULT_AGENT_BEHAVIOR_PROMPT,
  );
  expect(leftOut).toEqual([expect.stringContaining('No memory')]);
  expect(await promptOf({ scope: 'inbox-chat' })).toBe('');
});

test('the system prompt of a session stays, and what has changed goes with the next message', async () => {
  const driver = new ScriptedDriver({ capabilities: { attachments: true, nativeResume: true } });
  let memory = 'Likes tea.';
  // The callback reads the variable at each call, so a later assignment to `memory` is enough to
  // change what is remembered.
  const promptAssembler = new PromptAssembler({ formatCurrent: async () => memory });
  await using started = await testEngine([driver], { promptAssembler });
  await started.createThread('t');
  await started.createThread('other');
  const say = async (text: string, threadId = 't') => {
    await started.engine.sendPrompt(TEST_PROJECT, threadId, { harnessId: 'pi' }, text);
    const { systemPrompt = '', text: sent = '' } = driver.prompts.at(-1) ?? {};
    return { systemPrompt, sent };
  };
  const first = await say('One');
  // The pattern is anchored at the end: memory closes the system prompt of a new session, and the
  // thread's folder travels with the message instead.
  expect(first.systemPrompt).toMatch(/Likes tea\.$/);
  expect(first.sent).toContain('.tdl/work/thread/');
  // Rules, memory and place are as before, so there is no news and the text goes out bare.
  expect(await say('Two')).toEqual({ ...first, sent: 'Two' });
  memory = 'Likes coffee.';
  // An agent finds its command only where the words begin.
  expect(await say('/ship it')).toEqual({ ...first, sent: '/ship it' });
  // The command above carried no news, yet the change is not lost: it is told with the next
  // ordinary message.
  const { systemPrompt, sent } = await say('Three');
  expect(systemPrompt).toBe(first.systemPrompt);
  expect(sent).toMatch(/in place of all .*Likes coffee\..*Three$/s);
  // The change is told once. The system prompt still holds the old memory, because replacing it
  // would cost the provider's cached beginning.
  expect(await say('Four')).toEqual({ ...first, sent: 'Four' });
  // This thread begins its session only now, so its system prompt takes in the new memory
  // directly.
  expect((await say('One', 'other')).systemPrompt).toMatch(/Likes coffee\.$/);

  // After a compaction nobody knows what the agent still has of that.
  const { sessionId = '' } = (await started.engine.threadManager.getThread(TEST_PROJECT, 't')) ?? {};
  const part = { id: 'c', messageID: 'm', type: 'compaction', auto: true } as const;
  driver.emit({ type: 'message.part.updated', sessionId, part });
  // The outcome is that of a first turn: a system prompt built with the current memory, and the
  // place told again.
  const anew = await say('Five');
  expect(anew.systemPrompt).toMatch(/Likes coffee\.$/);
  expect(anew.sent).toContain('.tdl/work/thread/');
});

test('a thread says what its agent goes without', async () => {
  const driver = new ScriptedDriver();
  await using started = await testEngine([driver]);
  const { engine } = started;
  await started.createThread('t');
  // No such file exists, so nothing is relayed for it, and its name turns up in the first notice
  // below.
  const gone = { mime: 'text/plain', url: 'file:///gone/plan.txt' };
  expect(await relayAttachments(engine, TEST_PROJECT, 't', [gone])).toEqual([]);
  engine.state.promptAssembler = { getAssembledPromptWithLayers: () => Promise.reject(new Error('No memory')) };
  driver.play(answer('Here it is.'));
  // Too long on purpose: 100,000 characters against a `contextWindow` of 32,000, so the end is cut
  // and the third notice appears.
  const log = { id: 'log', label: 'a log', text: 'x'.repeat(100_000) };
  const settings = { harnessId: 'pi', contextWindow: 32_000 };
  await engine.sendPrompt(TEST_PROJECT, 't', settings, 'Do it', { promptReferences: [log] });
  const messages = await engine.threadManager.loadMessages(TEST_PROJECT, 't');
  // A list of one or none filters and unwraps in a single pass, and the type check narrows the
  // part to the kind that has a presentation.
  const said = messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'user-presentation' ? [part.presentation] : [])),
  );
  // The comparison covers the number and the order of the notices: the lost file, the rules that
  // failed to load, then the shortened reference.
  expect(said).toEqual([
    { action: LEFT_OUT, body: 'Files that are not there any more: plan.txt' },
    { action: LEFT_OUT, body: expect.stringMatching(/^Your rules .*No memory$/) },
    { action: LEFT_OUT, body: expect.stringMatching(/^The end of what came with your message/) },
  ]);
});

test('each kind of turn has its own order of layers', () => {
  // Without a `behaviorMode` no answer style is added either, so nothing is left to join.
  expect(composeTurnSystemPrompt({})).toBe('');
  // The order of the keys does not count: the behaviour comes before the assistant's instruction,
  // and this mode adds no answer style.
  expect(composeTurnSystemPrompt({ assistantInstruction: 'B', behaviorPrompt: 'A', behaviorMode: 'assistant' })).toBe(
    'A\n\nB',
  );
  expect(composeTurnSystemPrompt({ behaviorPrompt: 'A', behaviorMode: 'chat' })).toMatch(
    /^A\n\n.*Mermaid.*Answer plainly/s,
  );
  // Builds the same prompt without and with `utilityInstructions`. Without them the behaviour goes
  // through `withoutAppTools` and the style is the one that does not cite, so no tool may be named
  // that the agent lacks.
  const [without, withTools] = [undefined, 'Search the gateway.'].map((utilityInstructions) =>
    composeTurnSystemPrompt({
      utilityInstructions,
      behaviorPrompt: DEFAULT_AGENT_BEHAVIOR_PROMPT,
      behaviorMode: 'chat',
    }),
  );
  expect(withTools).toMatch(/tdl_ask_secret.*tdl:browser.*tdl:cua-driver.*cite_report/s);
  expect(without).not.toMatch(/tdl[:_]|cite_report|its process tool/);
  // An active brainstorm turn uses the built-in interview prompt and leaves the specification
  // prompt aside, although one is passed.
  const brainstorm = composeBrainstormSystemPrompt({
    activeBrainstormTurn: true,
    engineeringSpecPrompt: 'SPEC',
    behaviorPrompt: 'B',
  });
  expect(brainstorm).toMatch(/^You interview the user.*\n\nB\n\n/s);
  expect(brainstorm).not.toContain('SPEC');
  // A PRD discussion specifies nothing yet, so `assignmentMode` has no effect here and the
  // instruction to divide the work stays out.
  expect(composeBrainstormSystemPrompt({ prdDiscussionPrompt: 'PRD', assignmentMode: true })).not.toContain(
    'Divide the specified work',
  );
});

test('an assistant answers in a voice of its own', async () => {
  const driver = new ScriptedDriver();
  await using started = await testEngine([driver]);
  const { engine } = started;
  await started.createThread('t');
  engine.database.run(
    "INSERT INTO projects (id, name, path, hidden, thread_limit, created_at, updated_at) VALUES ('assistant', 'Assistants', '', 1, 70, 0, 0)",
  );
  await engine.threadManager.createThread({
    id: 'a',
    projectId: 'assistant',
    providerId: 'test',
    title: 'New thread',
    settings: { harnessId: 'pi' },
  });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Hi');
  await engine.sendPrompt('assistant', 'a', { harnessId: 'pi' }, 'Hi');
  // Prompts are recorded in the order of sending: true belongs to the project thread, false to the
  // assistant.
  expect(driver.prompts.map(({ systemPrompt }) => systemPrompt?.includes('Answer plainly'))).toEqual([true, false]);
  // These words come from `workspaceInstruction` when File System mode is off and the owner is an
  // assistant.
  expect(driver.prompts[1]?.systemPrompt).toContain('turn on File System mode for this assistant');
});

test('news about moved folders goes in front of the words, and the stored message shows it', async () => {
  await using started = await testEngine([new ScriptedDriver()]);
  const { engine } = started;
  await started.createThread('t');
  // All three deliveries below share this one stored message, so the last check sees what they
  // left on it together.
  const message = await engine.units['messages-write'].persistOutboundMessage({
    projectId: TEST_PROJECT,
    threadId: 't',
    userMessageId: 'm',
    text: 'Hi',
  });
  const sent: string[] = [];
  const deliver = async (text: string) => void sent.push(text);
  await deliverWorkPrompt(engine, TEST_PROJECT, 't', message, 'Hi', deliver);
  // Stands in for the service that tells of moved folders. It records the changed text and
  // delivers the same one, so the store and the agent agree.
  engine.state.deliverWithWorkPathNotices = async (delivery) => {
    await delivery.recordTransport(`Moved. ${delivery.text}`);
    await delivery.deliver(`Moved. ${delivery.text}`);
  };
  await deliverWorkPrompt(engine, TEST_PROJECT, 't', message, '/ship it', deliver);
  await deliverWorkPrompt(engine, TEST_PROJECT, 't', message, 'Hi', deliver);
  expect(sent).toEqual(['Hi', '/ship it', 'Moved. Hi']);
  const [stored] = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't');
  // The user's words stay in `parts`, while the text with the notice is kept apart in
  // `transportParts`.
  expect([stored?.parts, stored?.transportParts, stored?.transportOrigin]).toMatchObject([
    [{ text: 'Hi' }],
    [{ text: 'Moved. Hi' }],
    'user',
  ]);
});

test('a turn waits for the window that stopped it, not for the farthest one', async () => {
  const hour = 3_600_000;
  const now = Date.now();
  // Each pair is the used percentage and the hours until the reset. The last window was reset an
  // hour ago.
  const windows = [
    [100, 2],
    [100, 0.5],
    [10, 72],
    [100, -1],
  ].map(([usedPercent = 0, hours = 0], id) => ({
    id: String(id),
    label: '',
    usedPercent,
    resetsAt: now + hours * hour,
  }));
  const driver = Object.assign(new ScriptedDriver(), { readAccountUsage: async () => ({ rateLimits: windows }) });
  await using started = await testEngine([driver]);
  const record = {
    sessionId: 's',
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: '',
    permissionLevel: 'auto_review' as const,
    driverId: 'pi',
  };
  const opensAt = (kind: AgentProviderIssueKind) => deriveUsageResetRetryAt(started.engine, record, driver, kind);
  // Two full windows are still ahead, at 2 hours and at half an hour, and the nearer one wins. The
  // window at 72 hours is only 10 percent used, and the last one lies in the past.
  expect([await opensAt('quota'), await opensAt('rate_limit')]).toEqual([now + hour / 2, now + hour / 2]);
  // Some readings are a little behind.
  windows.splice(0, 2, { id: 'behind', label: '', usedPercent: 99, resetsAt: now + hour });
  // At 99 percent the window still explains a quota stop, so the answer is one hour. For a rate
  // limit it does not count as full, and no time is given.
  expect([await opensAt('quota'), await opensAt('rate_limit')]).toEqual([now + hour, undefined]);
  // The driver hands out this same array, so removing an entry changes the next reading.
  windows.shift();
  // Only the window at 10 percent is still ahead, and a quota stop settles for it.
  expect(await opensAt('quota')).toBe(now + 72 * hour);
});

test('a thread works in its own folder and keeps its plan when it gets another title', async () => {
  await using started = await testEngine([new ScriptedDriver()]);
  const { engine } = started;
  engine.state.generatedArtifactService = new GeneratedArtifactService(engine.storage);
  const { root } = engine.storage;
  await started.createThread('t');
  await engine.threadManager.updateThread(TEST_PROJECT, 't', {
    title: 'First words',
    workingDirectory: 'packages/app',
  });
  expect(await resolveThreadPath(engine, TEST_PROJECT, 't')).toBe(join(root, 'packages/app'));
  // The plan lies under the root of the project and not under `workingDirectory`, in a folder
  // named after the title and the thread's id.
  const folder = join(root, '.tdl/work/first-words/t');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'plan.md'), '# Plan');
  // Only `plan.md` was written, so both progress fields are null.
  expect(await resolveThreadPlan(engine, root, 't')).toEqual({
    plan: '# Plan',
    planPath: join(folder, 'plan.md'),
    progress: null,
    progressPath: null,
  });
  await engine.threadManager.updateThread(TEST_PROJECT, 't', { title: 'Better words' });
  // The title no longer matches the folder made above, and the plan is found all the same.
  expect((await resolveThreadPlan(engine, root, 't')).plan).toBe('# Plan');
});

test('the agent of a work tree is told which part of it the project is', async () => {
  const driver = new ScriptedDriver();
  await using started = await testEngine([driver]);
  const { engine } = started;
  const repo = TestRepository.create(join(engine.storage.root, 'repo'));
  repo.commit('Start', { 'packages/app/index.ts': '' });
  const tree = repo.worktree(join(engine.storage.root, 'tree'), 'feature');
  // Without a WHERE clause this moves every project in the test database to a folder inside the
  // repository, below its root.
  engine.database.run('UPDATE projects SET path = ?', join(repo.path, 'packages/app'));
  await started.createThread('t');
  const promptIn = async (folder: string) => {
    // Replaces the lookup of the root, so that each call builds the prompt for the folder it
    // names. Spying again on the same method just sets a new result.
    vi.spyOn(engine.scopeRoots, 'resolveCompatibilityRoot').mockResolvedValue(folder);
    await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Go on');
    return driver.prompts.at(-1)?.systemPrompt;
  };
  expect(await promptIn(join(repo.path, 'packages/app'))).not.toContain('checkout');
  await engine.threadManager.updateThread(TEST_PROJECT, 't', { scopeBucketId: 'feature' });
  // The root is now the top of the work tree, two folders above the project, so the prompt has to
  // say where the project lies.
  expect(await promptIn(tree.path)).toContain('The project is the folder packages/app/ of this checkout');
});

test('a chat has a folder of its own, in which its pawns work too', async () => {
  await using started = await testEngine([new ScriptedDriver()]);
  const { engine } = started;
  engine.database.run(
    "INSERT INTO projects (id, name, path, hidden, thread_limit, created_at, updated_at) VALUES ('inbox', 'Chats', '', 1, 70, 0, 0)",
  );
  const chat = { projectId: 'inbox', providerId: 'x', title: 'T' };
  await engine.threadManager.createThread({ ...chat, id: 'chat' });
  await engine.threadManager.createThread({ ...chat, id: 'pawn', coordinatorThreadId: 'chat', userInputLocked: true });
  const folder = join(engine.storage.root, 'chats-cwd/chat');
  expect(await resolveThreadPath(engine, 'inbox', 'chat')).toBe(folder);
  // The pawn is tied to the chat by `coordinatorThreadId` and gets the chat's folder, not one
  // under its own id.
  expect(await resolveThreadPath(engine, 'inbox', 'pawn')).toBe(folder);
  // The agent of a long chat is sent to the file of its conversation.
  const record = { sessionId: 's', projectId: 'inbox', threadId: 'chat', projectPath: folder, driverId: 'pi' };
  const { allowedPaths } = await chatPermissionScope(engine, { ...record, permissionLevel: 'auto_review' });
  // This file lies outside the chat's folder, so it has to be allowed by a path of its own.
  expect(allowedPaths).toContain(join(engine.storage.root, 'projects/inbox/threads/chat/conversation.txt'));
});

test('image evidence is readable, and an unreadable description is refused', () => {
  expect(formatAttachedImageDescriptions([])).toBe('');
  const evidence = formatAttachedImageDescriptions([
    { id: 'attached-image-1', source: `data:image/png;base64,${'A'.repeat(999)}`, description: 'A cat' },
  ]);
  // The long data URL is replaced by two words, which keeps the image bytes out of the prompt.
  expect(evidence).toContain('"source": "embedded image"');
  expect(parseBatchedDescriptorJson('```json\n{"a":1}\n```')).toEqual({ a: 1 });
  // `null` and `7` are valid JSON but no objects, and `A cat` is no JSON at all. All three are
  // refused with the same message.
  for (const reply of ['null', '7', 'A cat'])
    expect(() => parseBatchedDescriptorJson(reply)).toThrow('could not be read as the batched image description');
});

test("estimates meet the provider's counts of the same turn", () => {
  const dev = vi.fn();
  const recorder = new TokenUsageAttributionRecorder({ dev }, true);
  const totals = {
    agent: null,
    driverId: null,
    harnessVersion: null,
    providerId: null,
    modelId: null,
    reportedInputTokens: 5,
    reportedTotalTokens: 9,
  };
  const episode = (totalEstimatedTokens: number) => ({
    key: 'a',
    mode: 'chat',
    driverId: 'pi',
    layers: [],
    totalCharacters: 0,
    totalEstimatedTokens,
  });
  recorder.recordPromptAttribution(episode(1));
  // The key is the same, so this estimate takes the place of the first: the totals are paired with
  // 2, not 1.
  recorder.recordPromptAttribution(episode(2));
  recorder.recordTurnTotals({ ...totals, key: 'a' });
  // The first totals used up the estimate, so a second report under the same key finds none and
  // stays unpaired.
  recorder.recordTurnTotals({ ...totals, key: 'a' });
  // The two estimates were logged first, so the slice leaves the entries of the totals, each the
  // second argument of its call.
  expect(dev.mock.calls.slice(2).map(([, entry]) => entry)).toMatchObject([
    { paired: true, estimatedPromptTokens: 2 },
    { paired: false, mode: null },
  ]);
  // When switched off, the recorder keeps nothing, so no estimate is pending even after one was
  // passed in.
  const off = new TokenUsageAttributionRecorder({ dev }, false);
  off.recordPromptAttribution(episode(1));
  expect([off.pendingCount(), off.currentHarnessVersion()]).toEqual([0, null]);
});
