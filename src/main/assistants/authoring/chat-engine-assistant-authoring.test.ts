/*
 * Checks how an assistant's threads behave from end to end, with the test app that
 * `testAssistants` builds and that `await using` disposes of after each test. The first tests call
 * the authoring unit directly and reach its operations through `invoke`, which looks up the tools
 * of a turn as an agent would have them. They cover what a turn is told, what an interview saves
 * and how a declared report is filed. The last two send prompts through the whole engine, to see
 * which instructions leave the app and when a run counts as delivered.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ASSISTANT_AUTHORING_CHECKPOINT_LIMIT } from '../../../lib/assistants/contract.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { assistantReportFileName } from '../runs/assistant-report-service.ts';
import { type TestAssistants, testAssistants } from '../test-assistants.ts';
import { ChatEngineAssistantAuthoring } from './chat-engine-assistant-authoring.ts';

/**
 * The knowledge is whitespace alone, which counts as none, so this assistant is still in its
 * interview.
 */
const DRAFT = { name: 'New assistant', knowledge: ' \n' };
/**
 * Marks a thread as the setup thread. That makes a difference only for an assistant whose
 * knowledge is complete.
 */
const SETUP = { assistantGettingStarted: true, title: 'Getting started' } as const;

/** Calls an operation as the agent of a turn does. */
async function invoke({ authoring }: TestAssistants, thread: Thread, operation: string, input: object) {
  // Takes the first utility: the authoring one in an interview, the report one in a run. A turn
  // that updates the knowledge has none and ends in the error below.
  const [own] = (await authoring.assistantTurnTools(thread, 'pi'))?.utilities ?? [];
  if (!own) throw new Error('The turn has no utility of its own');
  // The turn state is an empty object, so this helper suits only operations that don't read from
  // it.
  const turn = {} as UtilityTurnState;
  return own.executor.invoke(turn, own.utility, operation, { ...input });
}

test('what a turn is told and can do follows from what its assistant knows', async () => {
  await using it = await testAssistants();
  const { authoring, addAssistant, addTask } = it;
  // Boils a turn down to what tells the kinds apart. The pattern picks the persona's opening, the
  // first word of each `##` heading and the opening of the run context, in the order of the text,
  // and `join` puts commas between them. An update thus reads `You are Kim,## Changing`.
  const turnOf = async (thread: Thread) => {
    const [prompt, tools] = [
      await authoring.assistantTurnPrompt(thread),
      await authoring.assistantTurnTools(thread, 'pi'),
    ];
    return {
      told: [
        ...`${prompt?.assistantInstruction}\n${prompt?.hiddenContext}`.matchAll(
          /You are Kim|^## \S+|This thread runs/gm,
        ),
      ].join(),
      reach: tools?.grants.delegationReach,
      utilities: tools?.utilities.map(({ utility }) => utility.id).join(),
    };
  };
  const [draft, kim] = [addAssistant(DRAFT), addAssistant()];
  const interview = { told: '## Getting', reach: false, utilities: 'tdl:assistant-authoring' };
  // The draft gets the same interview on a setup thread and on a plain one, because missing
  // knowledge outweighs the role of the thread.
  expect(await turnOf(await addTask(draft, {}, SETUP))).toEqual(interview);
  expect(await turnOf(await addTask(draft))).toEqual(interview);
  // With complete knowledge the setup thread changes the instructions: it may not delegate and has
  // no utility of its own.
  expect(await turnOf(await addTask(kim, {}, SETUP))).toEqual({
    told: 'You are Kim,## Changing',
    reach: false,
    utilities: '',
  });
  const task = await addTask(kim);
  expect(await turnOf(task)).toEqual({
    told: 'You are Kim,This thread runs',
    reach: true,
    utilities: 'tdl:assistant-report',
  });
  // An id without a stored assistant and a thread outside the assistants' space both count as
  // threads of no assistant, even if the id is valid as in the second case.
  expect(await authoring.assistantTurnPrompt({ ...task, assistantId: 'gone' })).toBeUndefined();
  expect(await authoring.assistantTurnTools({ ...task, projectId: 'project' }, 'pi')).toBeUndefined();
});

test('an interview saves what is settled at once, and any later turn goes on from there', async () => {
  await using it = await testAssistants();
  const { authoring, manager, addAssistant, addTask, told } = it;
  // Schedule and delivery are filled in beforehand, so that the test can tell what a save clears
  // from what it leaves alone.
  const schedule = { cadence: 'daily' as const, times: ['09:00'] };
  const id = addAssistant({ ...DRAFT, schedule, delivery: { channel: 'email', target: 'me@home.test' } });
  const thread = await addTask(id, {}, SETUP);
  await invoke(it, thread, 'save_identity', { name: ' Kim ' });
  await invoke(it, thread, 'save_schedule', { scheduled: false });
  await invoke(it, thread, 'save_reporting', { priority: { timeliness: 'ASAP', impact: 'Team' } });
  // The name has lost its outer spaces, turning scheduling off has cleared the clock, and the
  // email delivery has survived a save that sent priority alone.
  expect(manager.getAssistant(id)).toMatchObject({
    name: 'Kim',
    scheduled: false,
    schedule: null,
    delivery: { channel: 'email', target: 'me@home.test' },
    priority: { timeliness: 'immediate', impact: 'team' },
  });
  await expect(invoke(it, thread, 'save_reporting', { delivery: { channel: 'pigeon' } })).rejects.toThrow('channel');
  // Exactly 24000 characters. The call below adds a space and a line break, 24002 in all, and is
  // still accepted, so the limit applies to the trimmed text.
  const longest = 'x'.repeat(ASSISTANT_AUTHORING_CHECKPOINT_LIMIT);
  // Both saves start together and the later call has to win: the prompt further down must show
  // `Counts letters`, not the long text.
  await Promise.all(
    [longest, 'Counts letters'].map((markdown) =>
      invoke(it, thread, 'save_checkpoint', { markdown: ` ${markdown}\n` }),
    ),
  );
  // The two sides of the range: a lone space trims to 0 characters, and the other text has 24001.
  for (const markdown of [' ', `${longest}x`])
    await expect(invoke(it, thread, 'save_checkpoint', { markdown })).rejects.toThrow(
      'must contain 1-24000 characters',
    );
  // Three settings and two checkpoints were announced. The refused delivery and the two refused
  // checkpoints left no entry, since a broadcast follows a successful save.
  expect(told).toEqual(['assistants', 'assistants', 'assistants', 'checkpoint', 'checkpoint']);
  // An answer that no checkpoint mentions. It has to reach the next turn all the same, from the
  // messages of the thread.
  await it.chat.engine.threadManager.upsertMessages(thread.projectId, thread.id, [
    {
      id: 'question-answer-1',
      role: 'user',
      createdAt: 1,
      parts: [{ type: 'text', id: 'p', messageID: 'question-answer-1', text: 'Manner: brief' }],
    },
  ]);
  expect((await authoring.assistantTurnPrompt(thread))?.assistantInstruction).toMatch(
    /## Getting started checkpoint[^]+\n\nCounts letters\n\n## Resolved decisions[^]+\n\nManner: brief$/,
  );
  await it.chat.engine.threadManager.deleteThread(thread.projectId, thread.id, { allowAssistantSetupThread: true });
  await manager.deleteAssistant(id);
  // A save that arrives after the deletion must fail instead of passing as stored.
  await expect(authoring.saveAssistantSchedule(id, true)).rejects.toThrow('The assistant no longer exists');
  await expect(authoring.assistantAuthoringCheckpoints.read('../kim')).rejects.toThrow('Invalid assistant id');
});

test('a run files the report that it declared, once, and never over an earlier one', async () => {
  await using it = await testAssistants();
  const { authoring, addAssistant, addTask } = it;
  const id = addAssistant({ priority: { timeliness: 'today', impact: 'team' } });
  const task = await addTask(id);
  // Linked to its task by `assistantTaskId`, which is why the report below names the task
  // `Letters` and not `Run of today`.
  const run = await addTask(id, {}, { title: 'Run of today', assistantTaskId: task.id });
  const file = (status: Thread['status'], answer = 'Notes <assistant_result>Two letters.</assistant_result>') =>
    authoring.captureAssistantReport(run, answer, status);

  // Nothing has been declared yet, so even a completed turn files nothing.
  expect(await file('completed')).toBeNull();
  await invoke(it, run, 'save_report', { title: 'Letters of today' });
  // Waiting for approval does not end the run, so the declaration has to outlast this call and the
  // prompt built after it.
  expect(await file('awaiting_approval')).toBeNull();
  await authoring.assistantTurnPrompt(run);
  // The app may end before the question is answered.
  const { engine } = it.chat;
  // A second unit on the same storage stands in for the app after a restart: it can know the
  // declaration only from disk.
  const next = new ChatEngineAssistantAuthoring(engine, it.manager, {
    broadcastChanged() {},
    broadcastCheckpoint() {},
  });
  // The end of the turn is told twice at once. The queue lets the first call file the report and
  // remove the declaration, and the second finds nothing and gives `null`.
  const ends = [next, next].map((unit) => unit.captureAssistantReport(run, 'Two', 'completed'));
  expect(await Promise.all(ends)).toMatchObject([{ title: 'Letters of today' }, null]);
  expect(await file('completed')).toBeNull();

  const folder = join(it.chat.engine.storage.root, 'assistant-cwd', id, 'reports');
  // A plain file in place of the folder makes writing the report fail.
  rmSync(folder, { recursive: true });
  writeFileSync(folder, 'As good as a full disk');
  await invoke(it, run, 'save_report', { title: ' ' });
  // The report can't be written, but the answer of this turn is kept with the declaration for a
  // later try.
  expect(await file('completed')).toBeNull();
  rmSync(folder);
  mkdirSync(folder);
  // Occupies the names of the next 30 seconds, so whichever second the report falls in, its name
  // is taken and it must get the suffix `-2`.
  for (let second = 0; second < 30; second += 1)
    writeFileSync(join(folder, assistantReportFileName(Date.now() + second * 1_000, run.id)), 'Earlier');
  // The text comes from the turn that failed to write, not from `You are welcome`, and just the
  // part inside the result tags is filed. The blank title gives way to the assistant's name.
  const report = await file('interrupted', 'You are welcome');
  expect(report?.path).toMatch(/^reports\/.+-2\.md$/);
  expect(readFileSync(report!.file, 'utf8')).toMatch(
    /^# Kim\n\n- Run: .+\n- Status: Stopped\n- Task: Letters\n- Agreed urgency: Today, for the team\n\n---\n\nTwo letters\.\n$/,
  );
  // Months count from 0 in `Date`, so 1 is February. The name is made of the local date, the time
  // as `080509` and the first six characters of the id.
  expect(assistantReportFileName(new Date(2026, 1, 3, 8, 5, 9).getTime(), 'abcdef12')).toBe(
    '2026-02-03-080509-abcdef.md',
  );
});

test('an assistant that works on a Vantle takes its instructions along', async () => {
  await using it = await testAssistants([new ScriptedDriver()]);
  const { engine } = it.chat;
  const send = vi.fn(async (..._args: unknown[]) => ({ id: 'm', role: 'user', createdAt: 0, parts: [] }));
  const assertNotRunning = async () => {};
  // Replaces the remote chat with a stub that claims the thread, so `send` records what would have
  // left the app.
  Object.assign(engine.state, { vantleChat: { remote: () => true, send, assertNotRunning } });
  const settings = { harnessId: 'pi', providerId: 'test', modelId: 'model', vantleId: 'attic' };
  const run = await it.addTask(it.addAssistant(), settings);
  await engine.sendPrompt(run.projectId, run.id, settings, 'Go');
  // The third argument carries the persona first and the knowledge after it, as in a local run.
  expect(send.mock.calls[0]?.[2]).toMatchObject({
    context: expect.stringMatching(/^You are Kim[^]+Count the letters\./),
  });
});

test('a run whose result went nowhere says so, until it is delivered', async () => {
  const driver = new ScriptedDriver();
  await using it = await testAssistants([driver]);
  const id = it.addAssistant({ delivery: { channel: 'slack' } });
  const task = await it.addTask(id);
  const { projectId, id: runId } = await it.addTask(id, {}, { title: 'Run of today', assistantTaskId: task.id });
  const { engine } = it.chat;
  // The turn goes on after `sendPrompt`, so the status is polled, and the thread is then read
  // afresh for its `lastError`.
  const go = async (words: string) => {
    await engine.sendPrompt(projectId, runId, { harnessId: 'pi', providerId: 'test', modelId: 'model' }, words);
    await expect.poll(async () => (await engine.threadManager.getThread(projectId, runId))?.status).toBe('completed');
    return (await engine.threadManager.getThread(projectId, runId))?.lastError;
  };
  expect(await go('Count')).toBe('Not delivered to Slack');
  // Scripts the next turn: one finished tool call, then a closing answer that claims success. The
  // claim alone must not count as delivery.
  const callsWith = (tool: string, input: object) =>
    driver.play((turn) => {
      turn.accept();
      turn.tool(tool, { ...input })('Done');
      turn.complete(turn.say('It is there.'));
      turn.idle();
    });
  const folder = join(engine.storage.root, 'assistant-cwd', id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'count.py'), 'print(2)');
  // Both scripts lie in the assistant's folder, but just this one posts to Slack. The commands
  // below don't mention Slack, so the difference can only come from the content of the scripts.
  writeFileSync(join(folder, 'tell.py'), 'post("https://hooks.slack.com/T0", letters)');
  callsWith('Bash', { command: 'python3 count.py' });
  expect(await go('Count again')).toBe('Not delivered to Slack');
  // The script is on the second line, is started by its path and has an argument, and must still
  // be recognised.
  callsWith('Bash', { command: 'umask 077\n./tell.py --now' });
  expect(await go('Tell them')).toBeUndefined();
  // A delivery that was made stays made: with the script gone and a turn that merely counts, the
  // notice must not come back.
  rmSync(join(folder, 'tell.py'));
  callsWith('Bash', { command: 'python3 count.py' });
  expect(await go('Count once more')).toBeUndefined();
});
