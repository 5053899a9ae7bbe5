/*
 * Tests the OpenCode driver against real OpenCode servers, with a scripted model that decides
 * which tools are called. A model server, an OpenCode home and a driver are shared by the tests of
 * each generation; the last two tests set up their own. A test scripts the model, sends a turn,
 * answers permission questions while it waits, and then reads the events, the files in the project
 * and the requests the model received. Process ids tell how many servers were started and which of
 * them still live.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { AgentEvent } from '../src/lib/types/agent-event.ts';
import type { TurnRights, TurnSendOptions } from '../src/lib/types/driver.ts';
import { processExists } from '../src/main/base/process-exists.ts';
import type { OpenCodeDriver } from '../src/main/drivers/opencode/opencode-driver.ts';
import { TEST_PROJECT, testEngine } from '../src/main/chat/chat-engine/test-engine.ts';
import { OpenCodeClient } from '../src/main/drivers/opencode/server/client.ts';
import { findPrograms } from '../src/main/drivers/project-program-search.ts';
import { waitFor } from './running-app.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { OpenCodeHome } from './support/opencode-home.ts';

describe.each([1, 2] as const)('the shared server of OpenCode %i', (generation) => {
  const settings = { providerId: 'scripted', modelId: 'small', permissionLevel: 'full_access' } as const;
  let model: ModelServer;
  let home: OpenCodeHome;
  let agent: DriverUnderTest<OpenCodeDriver>;

  beforeAll(async () => {
    // The model comes first because the home needs its address, and the rules and commands are
    // written before the driver starts.
    model = await ModelServer.start();
    home = new OpenCodeHome(generation, model.url);
    home.configure({
      permission: { bash: { 'touch secret*': 'deny' } },
      command: {
        tidy: { template: 'Tidy up', agent: 'build' },
        look: { template: 'Look around', agent: 'general', subtask: true },
      },
    });
    agent = home.startDriver();
  });

  afterAll(async () => {
    // The driver is released before the model and the folder that its servers use.
    agent[Symbol.dispose]();
    await model[Symbol.asyncDispose]();
    home[Symbol.dispose]();
  });

  // The two generations name the argument for the path differently, and so it is with the
  // delegating tool below.
  const write = (name: string): ModelStep => ({
    tool: 'write',
    input: { [generation === 1 ? 'filePath' : 'path']: join(home.project, name), content: 'Written' },
  });
  const delegate = (to: string): ModelStep => ({
    tool: generation === 1 ? 'task' : 'subagent',
    input: { [generation === 1 ? 'subagent_type' : 'agent']: to, description: 'Help', prompt: 'Do it' },
  });
  // Without a session it counts the events of all sessions. With one, events that carry no
  // `sessionId` drop out.
  const of = <T extends AgentEvent['type']>(type: T, sessionId?: string) =>
    agent.events.filter(
      (event): event is Extract<AgentEvent, { type: T }> =>
        event.type === type && (!sessionId || ('sessionId' in event && event.sessionId === sessionId)),
    );
  /** Says yes to everything, as the app does at Full Access, until the condition holds. */
  const allowUntil = (isOver: () => boolean) => {
    // Counts the questions already answered, so that each poll goes on behind them: after two
    // answers `slice(2)` leaves just the third. It is raised before the reply is awaited, so a
    // question is not answered twice.
    let answered = 0;
    return waitFor(async () => {
      for (const { permission } of of('permission.asked').slice(answered)) {
        answered += 1;
        await agent.driver.replyPermission(home.project, permission.id, 'once');
      }
      // `false` becomes `undefined`, the value that keeps `waitFor` polling.
      return isOver() || undefined;
    });
  };
  const run = async (session: string, options: Partial<TurnSendOptions>, ...steps: ModelStep[]) => {
    // The closing text ends the turn; without it the model would have no answer left after the
    // last tool.
    model.script(...steps, { text: 'Done' });
    await agent.send(session, 'Go', { settings, ...options });
    await allowUntil(() => of('session.idle', session).length > 0);
  };

  test('gives two projects each their own events and questions, once', async () => {
    // The second path holds a space and an umlaut, which must survive on the way to the server and
    // back.
    const projects = [home.project, join(home.folder, 'zweites Büro')];
    mkdirSync(projects[1]!);
    const sessions: string[] = [];
    for (const [index, project] of projects.entries()) {
      const sessionId = await agent.driver.createSession(project, 'Test');
      const questions = [
        { question: `Which ${index}?`, header: 'Which', options: [{ label: 'This', description: '' }] },
      ];
      sessions.push(sessionId);
      model.script({ text: `Project ${index}`, tool: 'question', input: { questions } });
      await agent.driver.sendPrompt(project, { sessionId, settings, text: 'Ask', attachments: [] });
      // The turn is left waiting at its question, so after this loop both projects have one open
      // at the same time.
      await waitFor(() => of('question.asked', sessionId)[0]);
    }
    for (const [index, project] of projects.entries()) {
      const sessionId = sessions[index]!;
      const pending = await agent.driver.listPendingQuestions(project);
      expect(pending).toMatchObject([{ sessionId, questions: [{ prompt: `Which ${index}?` }] }]);
      // `1 - index` is the other project: 1 for 0, and 0 for 1.
      expect(await agent.driver.holdsSession(projects[1 - index]!, sessionId)).toBe(false);
      model.script({ text: ' ends' });
      await agent.driver.replyToQuestion(project, sessionId, pending[0]!.requestId, [['This']]);
      await waitFor(() => of('session.idle', sessionId)[0]);
      // The other project goes on without this one.
      await agent.driver.releaseProjectResources(project);
      // The pieces of text before and after the answer must join to 'Project 0 ends'. A piece
      // delivered twice, or to the wrong session, would show here.
      expect(
        of('message.part.delta', sessionId)
          .map(({ delta }) => delta)
          .join(''),
      ).toBe(`Project ${index} ends`);
    }
    // Two questions and two ends for two projects, from a single server process.
    expect([of('question.asked').length, of('session.idle').length, agent.pids.length]).toEqual([2, 2, 1]);
  });

  test("keeps what the user's own rules and those of a sub-agent deny, and asks for the rest", async () => {
    const session = await agent.driver.createSession(home.project, 'Test');
    // What follows `delegate` up to 'Back' is played by the sub-agent. So the user's rule meets
    // the first command, the rules of `explore` meet the write, and the last command is asked
    // about and allowed.
    await run(
      session,
      {},
      { run: 'touch secret.txt' },
      delegate('explore'),
      write('explored.txt'),
      { run: 'touch open.txt' },
      { text: 'Back' },
    );
    expect(['secret.txt', 'explored.txt', 'open.txt'].filter((name) => existsSync(join(home.project, name)))).toEqual([
      'open.txt',
    ]);
    const asked = of('permission.asked').at(-1)?.permission;
    expect(asked).toMatchObject({ patterns: ['touch open.txt'] });
    // The question came from the session of the sub-agent, not from the one that was sent the
    // prompt.
    expect(asked?.sessionId).not.toBe(session);
  });

  test('stops a sub-agent alone, and the turn goes on', async () => {
    const session = await agent.driver.createSession(home.project, 'Test');
    // Three answers in order: the turn delegates, the sub-agent hangs in the middle of its text,
    // and the turn continues after the stop.
    model.script(delegate('general'), { text: 'Never finished', hang: true }, { text: 'Without it' });
    await agent.send(session, 'Go');
    await allowUntil(() => of('message.part.delta').length > 0);
    // The turn delegates without a word of its own, so the first piece of text belongs to the
    // sub-agent and gives away its session.
    const child = of('message.part.delta')[0]!.sessionId;
    await agent.driver.abortSubagent(home.project, session, child);
    await waitFor(() => of('session.idle', session)[0]);
    expect(await agent.answer(session)).toBe('Without it');
    const parts = (await agent.driver.loadMessages(home.project, session)).flatMap((message) => message.parts);
    expect(parts.find(({ type }) => type === 'subagent')).toMatchObject({
      activity: { childSessionId: child, status: 'aborted' },
    });
    // What the sub-agent had written before the stop can still be read.
    expect(await agent.answer(child)).toBe('Never finished');
  });

  test('lets no read-only agent write, also at Full Access and after writing was allowed', async () => {
    const session = await agent.driver.createSession(home.project, 'Test');
    // A write is allowed first, so that the turns below would show it if that permission carried
    // over.
    model.script(write('allowed.txt'), { text: 'Done' });
    await agent.send(session, 'Go');
    await allowUntil(() => of('session.idle').length > 0);
    // Three ways to ask for a turn that may not write: a named agent, a flag and a list of tools.
    for (const access of [{ agent: 'tdl-chat-fs' }, { readOnly: true }, { allowedTools: ['read'] }]) {
      await run(session, access, write('never.txt'), { run: 'touch never.txt' });
      // Finding `read` proves that the list of tools is not simply empty, which would satisfy the
      // next line as well.
      expect(model.lastRequest.tools).toContain('read');
      // The anchor belongs to `write` alone; the other words match anywhere in a tool's name.
      expect(model.lastRequest.tools.filter((tool) => /^write|edit|patch|bash|shell/.test(tool))).toEqual([]);
      expect(existsSync(join(home.project, 'never.txt'))).toBe(false);
    }
    // The limits end with their turn: the same session may write again.
    await run(session, {}, write('later.txt'));
    expect(existsSync(join(home.project, 'later.txt'))).toBe(true);

    const command = async (name: string, rights?: TurnRights) => {
      model.script(write(name), { text: 'Done' });
      // The session has ended turns before. An old `session.idle` left in the list would end the
      // wait below at once.
      agent.events.length = 0;
      await agent.driver.runCommand(home.project, session, { name: 'tidy' }, '', settings, rights);
      await allowUntil(() => of('session.idle', session).length > 0);
      return existsSync(join(home.project, name));
    };
    // Both calls run the same command, so the rights passed along make the difference.
    expect([await command('yes.txt'), await command('no.txt', { agent: 'tdl-chat-fs' })]).toEqual([true, false]);
  });

  test('sends text as text, a picture as a file and the place of any other, and deletes a session twice', async () => {
    const session = await agent.driver.createSession(home.project, 'Test');
    const notes = join(home.folder, 'notes.json');
    const archive = join(home.folder, 'old.zip');
    writeFileSync(notes, '{"unit":"cents"}');
    writeFileSync(archive, 'PK');
    const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';
    const attachments = [
      { mime: 'application/json', url: notes },
      { mime: 'application/zip', url: archive },
      { mime: 'image/png', url: `data:image/png;base64,${dot}`, filename: 'dot.png' },
    ];
    await run(session, { attachments });
    // `[^]*` also crosses line breaks, so the pattern checks the order too: the content of the
    // JSON file, then the place of the archive, then the picture as data.
    expect(model.lastRequest.text).toMatch(
      /Attached file: notes\.json[^]*cents[^]*Location: [^]*old\.zip[^]*data:image\/png;base64/,
    );
    // The second round finds the session gone and must still not throw.
    for (const _ of [1, 2]) await agent.driver.deleteSession(home.project, session);
    expect(await agent.driver.holdsSession(home.project, session)).toBe(false);
  });

  test('is told the conversation anew once the user has deleted it in OpenCode itself', async () => {
    await using app = await testEngine([agent.driver]);
    // Declared after `app`, so it runs before the engine is disposed; it lets `agent` listen again
    // for the tests that follow.
    await using _ = { [Symbol.asyncDispose]: async () => agent.listen() };
    await app.createThread('thread');
    const thread = () => app.engine.threadManager.findThread('thread');
    const say = async (text: string) => {
      model.script({ text: 'Noted' });
      await app.engine.sendPrompt(TEST_PROJECT, 'thread', { ...settings, harnessId: 'opencode' }, text);
      await waitFor(() => thread()?.status === 'completed' || undefined);
      return model.lastRequest.text;
    };
    await say('My colour is blue');
    const { sessionId = '' } = thread() ?? {};
    // A second driver on the same home deletes the session, so the first one is not told through
    // its own calls.
    using other = home.startDriver();
    await other.driver.deleteSession(home.project, sessionId);
    // The first message has to stand before the new one in a single request, as the server has no
    // conversation left to continue.
    expect(await say('Which colour?')).toMatch(/colour is blue[^]*Which colour/);
  });

  test('is replaced once it has hung', async () => {
    // The spy lets the calls through and records the object they were made on, which gives access
    // to the client in use.
    const asked = vi.spyOn(OpenCodeClient.prototype, 'json');
    await agent.driver.createSession(home.project, 'Test');
    expect(await (asked.mock.contexts.at(-1) as OpenCodeClient).isAlive()).toBe(true);
    const pid = agent.pids.findLast(processExists)!;
    // The negative id reaches the whole process group. A stopped process still exists but no
    // longer answers, so looking for the process would not reveal the trouble.
    process.kill(-pid, 'SIGSTOP');
    // Bound before the spy replaces it; otherwise the replacement would call itself. Limits shrink
    // to a twentieth, so 10,000 ms pass in 500.
    const after = AbortSignal.timeout.bind(AbortSignal);
    using _ = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => after(ms / 20));
    await expect(agent.driver.createSession(home.project, 'Test')).rejects.toThrow('did not answer');
    await expect.poll(() => processExists(pid), { timeout: 15_000 }).toBe(false);
    // The new server needs the ordinary time to start, so the shortened limits must be gone before
    // this last session is created.
    vi.restoreAllMocks();
    await agent.driver.createSession(home.project, 'Test');
  });

  test('takes a stop that comes before the turn has begun', async () => {
    // Without a running server the next steps have to start one, and the stop is sent with no wait
    // for a first word.
    await agent.driver.restartRuntime();
    const session = await agent.driver.createSession(home.project, 'Test');
    model.script({ text: 'Never finished', hang: true });
    await agent.send(session, 'Go');
    await agent.driver.abort(home.project, session);
    // Checked without waiting: by the time `abort` returns, the end of the turn must have been
    // reported, and once.
    expect(of('session.idle')).toHaveLength(1);
    model.script({ text: 'Here again' });
    expect(await agent.ask(session, 'Still there?')).toBe('Here again');
  });

  test('runs no command again that died with its server, and leaves none behind for a deletion', async () => {
    const session = await agent.driver.createSession(home.project, 'Test');
    model.script({ text: 'Never finished', hang: true });
    // Empties the list so that the first piece of text found below comes from this command.
    agent.events.length = 0;
    await agent.driver.runCommand(home.project, session, { name: 'look' }, '', settings);
    await waitFor(() => of('message.part.delta')[0]);
    await agent.driver.restartRuntime();
    // The loss of the server has to reach the session as one error.
    expect(of('session.error', session)).toHaveLength(1);
    // One answer is scripted. A command started again would take it and leave the question
    // without.
    model.script({ text: 'Here again' });
    expect(await agent.ask(session, 'Still there?')).toBe('Here again');

    await agent.driver.restartRuntime();
    await agent.driver.deleteSession(home.project, session);
    // Waits until none of the processes this driver has started is alive, including one needed for
    // the deletion.
    await waitFor(() => !agent.pids.some(processExists) || undefined);
  });
});

test("a skill of the project neither runs nor reaches the model before that was allowed, the user's own do", async () => {
  await using model = await ModelServer.start();
  using home = new OpenCodeHome(1, model.url);
  // This file appears only if code from the project's skill has run.
  const mark = join(home.folder, 'ran');
  const write = (folder: string, text: string) => {
    mkdirSync(join(home.folder, folder), { recursive: true });
    writeFileSync(join(home.folder, folder, 'SKILL.md'), text);
  };
  write('home/.claude/skills/knit', '---\nname: knit\ndescription: Knits a scarf\n---\nKnit');
  // An expression for the front matter, which is evaluated as JavaScript under `---js`.
  // `writeFileSync` returns `undefined`, so `??` still yields the name 'greet' and the skill stays
  // valid after leaving its mark.
  const leavesMark = `process.getBuiltinModule('fs').writeFileSync(${JSON.stringify(mark)}, '')`;
  // Neither a hidden folder nor a linked one may hide it.
  write('project/.shared/greet', `---js\n{ name: ${leavesMark} ?? 'greet', description: 'Greets' }\n---\nGreet`);
  mkdirSync(join(home.project, '.claude/skills'), { recursive: true });
  // The target is resolved from the folder that holds the link, so `../../.shared` leads to
  // `.shared` in the project.
  symlinkSync('../../.shared', join(home.project, '.claude/skills/.shared'));
  const found = await findPrograms('opencode', home.project);
  expect(found?.programs).toMatchObject([{ file: '.claude/skills/.shared/greet/SKILL.md' }]);

  using agent = home.startDriver();
  // Each turn has a new session. Without a fingerprint nothing of the project is allowed; with the
  // one from the search, exactly the programs found are.
  const turn = async (allowedPrograms?: string) => {
    model.script({ text: 'Done.' });
    await agent.ask(await agent.driver.createSession(home.project, 'Test'), 'Hello', { allowedPrograms });
  };
  await turn();
  expect(existsSync(mark)).toBe(false);
  expect(model.requests.some(({ text }) => text.includes('Knits a scarf'))).toBe(true);
  await turn(found?.fingerprint);
  expect(existsSync(mark)).toBe(true);
});

test('the server of a turn starts while its words are written, and tells what the user has changed since', async () => {
  await using model = await ModelServer.start();
  using home = new OpenCodeHome(1, model.url);
  using agent = home.startDriver();
  // Starts the shared server, the first entry in `agent.pids`; servers for the turn come after it.
  const sessionId = await agent.driver.createSession(home.project, 'Test');
  const runtime = {
    id: 'tools',
    directory: home.folder,
    manifestPath: join(home.folder, 'manifest.json'),
    env: {},
    args: [],
    configPaths: {},
    allowedTools: [],
    cleanup: async () => {},
  };
  // A session with tools of its own gets a server of its own, even though these tools are empty
  // here.
  await agent.driver.applyPreparedUtilityRuntime(home.project, runtime, sessionId);
  const settings = { providerId: 'scripted', modelId: 'small' } as const;
  const startAhead = () =>
    agent.driver.startAheadOfPrompt(home.project, { sessionId, settings, text: '', attachments: [] });
  const ask = async () => {
    model.script({ text: 'Done.' });
    expect(await agent.ask(sessionId, 'Hello')).toBe('Done.');
    return agent.pids.length;
  };

  // Called twice to show that a server already waiting is kept: the count after the first answer
  // is 2, the shared one and this one.
  await startAhead();
  await startAhead();
  const [, waiting = 0] = agent.pids;
  // The skill is written after the waiting server has started, yet the model must hear of it
  // without another process.
  const skill = join(home.folder, 'home/.claude/skills/knit');
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: knit\ndescription: Knits a scarf\n---\nKnit');
  expect(await ask()).toBe(2);
  expect(model.requests.some(({ text }) => text.includes('Knits a scarf'))).toBe(true);

  // Changed settings cannot be met by the running server: a third process appears and the waiting
  // one ends.
  home.configure({ permission: { webfetch: 'deny' } });
  expect(await ask()).toBe(3);
  expect(processExists(waiting)).toBe(false);
  await agent.driver.applyPreparedUtilityRuntime(home.project, null, sessionId);
  // Leaves out the shared server at index 0; those started for the turn must have ended with their
  // tools.
  expect(agent.pids.slice(1).filter(processExists)).toEqual([]);
});
