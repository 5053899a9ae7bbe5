/*
 * Runs the Claude Code driver against a scripted model server and judges it by the events it
 * emits, the messages it loads, the requests that reach the model and the files that commands
 * leave behind. Server, home and driver are shared by the tests, while each test gets a new
 * session. Answers are queued with script before a turn begins; decide, when set, sees a request
 * first and leaves it to the queue by returning undefined. A test that sets decide or writes into
 * the home's settings has to undo that, or the tests after it would meet it.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { formatConversationTranscript, messagesAfterLastCompaction } from '../src/lib/conversation/history-recap.ts';
import type { ClaudeCodeDriver } from '../src/main/drivers/claude-code/claude-code-driver.ts';
import { providerRecord } from './support/provider-record.ts';
import { ClaudeHome } from './support/claude-home.ts';
import { driverServices } from './support/driver-services.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer } from './support/model-server.ts';

// What it shares with other programs is tried with all of them together.

let model: ModelServer;
let home: ClaudeHome;
let claude: DriverUnderTest<ClaudeCodeDriver>;
let session: string;

beforeAll(async () => {
  model = await ModelServer.start();
  home = new ClaudeHome(model.url);
  claude = home.startDriver();
});

afterAll(async () => {
  // The driver goes first, since its processes talk to the server and work in the home's folders.
  claude[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
  home[Symbol.dispose]();
});

beforeEach(async () => {
  session = await claude.driver.createSession(home.project, 'Test');
});

test('has no tool but the form it answers in, when none is allowed', async () => {
  model.script({ tool: 'StructuredOutput', input: { colour: 'red' } });
  await claude.ask(session, 'A colour', {
    structuredOutput: { schema: { type: 'object', properties: { colour: { type: 'string' } } } },
    allowedTools: [],
  });
  // The whole list is compared, so a single further tool offered to the model would fail this.
  expect(model.lastRequest.tools).toEqual(['StructuredOutput']);
});

test('takes a message while it speaks, which changes what it does next', async () => {
  model.script(
    { text: 'A long answer that nobody wants to read to its end', paceMs: 100 },
    { run: 'touch steered' },
    { text: 'Short' },
  );
  // Unlike ask, send leaves the turn running. Together with the slow pace of the first answer and
  // the wait for its first delta, this puts the new words in the middle of the speech.
  await claude.send(session, 'Explain');
  await claude.next('message.part.delta');
  await claude.driver.steerPrompt(home.project, {
    sessionId: session,
    text: 'Be brief',
    attachments: [],
    settings: {},
    userMessageId: 'steer',
  });
  const { permission } = await claude.next('permission.asked');
  await claude.driver.replyPermission(home.project, permission.id, 'once');
  await claude.next('session.idle');
  expect(await claude.answer(session)).toBe('Short');
  expect(existsSync(join(home.project, 'steered'))).toBe(true);
  // The steered words join the turn that is under way, so the two messages have one end between
  // them, not one each.
  expect(claude.events.filter(({ type }) => type === 'session.idle' || type === 'session.error')).toHaveLength(1);
});

test('reads words that can wait once it has spoken, all of them together', async () => {
  const answer = 'A long answer that is worth reading to its end';
  // Two answers are scripted for three messages: the second has to serve both of the waiting ones,
  // or the queue would run short.
  model.script({ text: answer, paceMs: 100 }, { text: 'Both are read' });
  await claude.send(session, 'Explain');
  await claude.next('message.part.delta');
  for (const text of ['One is done.', 'So is the other.'])
    await claude.driver.steerPrompt(home.project, {
      sessionId: session,
      text,
      attachments: [],
      settings: {},
      isPatient: true,
    });
  await claude.next('session.idle');
  expect(await claude.answer(session)).toBe('Both are read');
  // The quote right behind the answer shows that it went back to the model whole, not cut off by
  // the new words. In the template, four backslashes and an n become a pattern for one backslash
  // and an n, which is how a newline stands in JSON text. So the two messages arrive as one text
  // of two lines.
  expect(model.lastRequest.text).toMatch(new RegExp(`${answer}".*One is done\\.\\\\nSo is the other\\.`));
});

test('a sub-agent reports after the turn that started it', async () => {
  const input = {
    description: 'Look around',
    prompt: 'Look',
    subagent_type: 'general-purpose',
    run_in_background: true,
  };
  // The delay keeps the sub-agent at work while the turn that started it comes to its end. The
  // last answer is for the turn that its report sets off.
  model.script(
    { tool: 'Task', input },
    { text: 'Started' },
    { text: 'Nothing there', delayMs: 500 },
    { text: 'It found nothing' },
  );
  expect(await claude.ask(session, 'Look around')).not.toBe('');
  const states = claude.events.flatMap((event) =>
    event.type === 'message.part.updated' && event.part.type === 'subagent' ? [event.part.activity] : [],
  );
  expect(states[0]).toMatchObject({
    status: 'pending',
    agent: 'general-purpose',
    description: 'Look around',
    background: true,
  });
  expect(states.at(-1)).toMatchObject({ status: 'completed', output: expect.any(String) });
  // One completed message belongs to the turn that started the sub-agent, the other to the one
  // that took in its report.
  expect(claude.events.filter(({ type }) => type === 'message.completed')).toHaveLength(2);
});

test('a sub-agent that was stopped with its turn does not count as done', async () => {
  // By itself it would work in the background, and both would ask the model at once.
  const input = { description: 'Look around', prompt: 'Look', run_in_background: false };
  model.script({ tool: 'Task', input }, { text: 'I look', hang: true });
  await claude.send(session, 'Look around');
  const states = () =>
    claude.events.flatMap((event) =>
      event.type === 'message.part.updated' && event.part.type === 'subagent' ? [event.part.activity.status] : [],
    );
  // The stop has to hit a sub-agent that is really at work; its answer hangs, so it can't finish
  // before that.
  await vi.waitFor(() => expect(states().at(-1)).toBe('running'), 20_000);
  await claude.driver.abort(home.project, session, undefined, { reason: 'user' });
  // Read without polling: the new state must have been reported by the time abort resolves.
  expect(states().at(-1)).toBe('aborted');
});

test('a server that it leaves running outlives words that come just behind its answer', async () => {
  const folder = join(home.project, 'served');
  // The folder stands for the process. The shell makes it at its start, removes it through the
  // trap when it is ended, and stops by itself once the folder is gone. So a look at the disk
  // tells whether the server still lives, and nothing is left looping after the home is removed.
  const command = `mkdir ${folder}; trap 'rmdir ${folder}' EXIT TERM; while [ -e ${folder} ]; do sleep 0.1; done`;
  model.script({ tool: 'Bash', input: { command, run_in_background: true } }, { text: 'It is up.' });
  await claude.send(session, 'Start the server');
  const { permission } = await claude.next('permission.asked');
  await claude.driver.replyPermission(home.project, permission.id, 'once');
  // Its result is there, and its process not gone yet.
  await claude.next('message.completed');
  expect(await claude.answer(session)).toContain('It is up.');
  const words = { sessionId: session, text: 'Thank you', attachments: [], settings: {} };
  // The answer is complete, so there is no turn to steer, even though the process behind it is
  // still there. The refusal must not take the server down with it, which the folder shows.
  await expect(claude.driver.steerPrompt(home.project, words)).rejects.toThrow('No active Claude Code turn');
  expect(existsSync(folder)).toBe(true);
});

test('tells whoever wants a summary that there is none', async () => {
  model.script({ text: 'Good morning' });
  await claude.ask(session, 'Hello');
  // From here on the model refuses whatever it is asked, so the summary can't be made. The first
  // turn had to succeed before that, to give the session something to sum up.
  model.decide = () => ({ status: 400, error: 'No' });
  onTestFinished(() => (model.decide = undefined));
  await expect(claude.driver.compactSession(home.project, session, {})).rejects.toThrow(/compact/i);
});

test('plans nothing for a time when its process has ended', async () => {
  const input = { delaySeconds: 60, reason: 'The build takes a while', prompt: 'Look again' };
  model.script({ tool: 'ScheduleWakeup', input }, { text: 'I look now' });
  expect(await claude.ask(session, 'Look after the build')).toBe('I look now');
  // The tool's result goes back to the model with the next request, so the refusal to schedule is
  // read there and not from an event.
  expect(model.lastRequest.text).toContain('disabled for this session');
});

test('says that it waits for an overloaded service, and fails once when its sign-in is refused', async () => {
  model.script({ status: 529 }, { text: 'At last' });
  await claude.ask(session, 'Hello');
  const states = claude.events.flatMap((event) => (event.type === 'session.status' ? [event.status] : []));
  // For arrays toMatchObject also compares the length: there is exactly one wait and one return to
  // work, with no state before, between or after.
  expect(states).toMatchObject([
    { state: 'waiting', issue: { kind: 'provider_unavailable', retryAt: expect.any(Number) } },
    { state: 'working' },
  ]);
  model.script({ status: 401 }, { status: 401 });
  await claude.ask(session, 'Hello');
  expect(claude.events.map(({ type }) => type)).not.toContain('session.error');
});

test('has said once what it says anew after its connection broke', async () => {
  const said = async () => {
    const messages = await claude.driver.loadMessages(home.project, session);
    return messages.flatMap(({ parts }) => parts.flatMap((part) => ('text' in part && part.text ? [part.text] : [])));
  };
  // The first answer breaks off after a part of its text, and the second gives the text in full.
  // Only the full one may be loaded later, while the reasoning from before the break stays.
  model.script({ reasoning: 'It is there', text: 'I have found', breaks: true }, { text: 'I have found it' });
  await claude.ask(session, 'Where is it?');
  expect(await said()).toEqual(['Where is it?', 'It is there', 'I have found it']);

  onTestFinished(() => void (model.decide = undefined));
  // A streamed request breaks off each time and one without a stream fails, so no repeated try
  // within the turn can complete the answer.
  model.decide = ({ body }) => (body['stream'] ? { text: 'Since', breaks: true } : { status: 500 });
  await claude.ask(session, 'Why?');
  // The first three texts belong to the turn above and are cut off. With nothing to replace it,
  // the fragment is kept, so the person still sees what had arrived.
  expect((await said()).slice(3)).toEqual(['Why?', 'Since']);
  model.decide = () => ({ text: 'Since Monday' });
  await claude.ask(session, 'Continue', { isInternal: true });
  // Now that the answer has been given in full, the fragment is gone, and the question is followed
  // by the request to continue.
  expect((await said()).slice(3)).toEqual(['Why?', 'Continue', 'Since Monday']);
});

test('tells when a used-up plan is there again', async () => {
  // A second driver with a sign-in of its own works on the same home, which is how it can take up
  // a session that the shared driver created.
  using subscriber = home.startDriver({ ANTHROPIC_AUTH_TOKEN: '', CLAUDE_CODE_OAUTH_TOKEN: 'token' });
  // The headers count in seconds and the driver reports milliseconds, hence the factor of 1000
  // below. Rounding up to a whole second keeps the two comparable without a remainder.
  const resetsAt = Math.ceil(Date.now() / 1000) + 7200;
  const headers = {
    status: 'rejected',
    'representative-claim': 'five_hour',
    reset: `${resetsAt}`,
    '5h-utilization': '1',
    '5h-reset': `${resetsAt}`,
    '7d-utilization': '0.4',
    '7d-reset': `${resetsAt + 9000}`,
  };
  model.script({
    status: 429,
    headers: Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [`anthropic-ratelimit-unified-${name}`, value]),
    ),
  });
  await subscriber.ask(session, 'Hello');
  expect(subscriber.events.find(({ type }) => type === 'message.completed')).toMatchObject({
    issue: { kind: 'quota', retryable: true, retryAt: resetsAt * 1000 },
  });
  // The headers give shares of one, the driver percentages: 1 becomes 100 and 0.4 becomes 40. Only
  // the window that was used up is marked as rejected.
  expect((await subscriber.driver.loadMessages(home.project, session)).at(-1)?.rateLimits).toMatchObject([
    { id: 'five_hour', usedPercent: 100, status: 'rejected' },
    { id: 'seven_day', usedPercent: 40 },
  ]);
});

test("keeps the user's own plan and credential apart from other providers", async () => {
  const provider = providerRecord({ id: 'local', harnessId: 'claude-code', baseURL: `${model.url}/local` });
  using driver = home.startDriver(
    { ANTHROPIC_API_KEY: 'own', ANTHROPIC_AUTH_TOKEN: 'own' },
    driverServices([provider]),
  );
  model.script({ text: 'Hello' });
  await driver.ask(session, 'Hello', { settings: { providerId: 'local', modelId: 'model-x' } });
  expect(model.lastRequest).toMatchObject({ path: expect.stringContaining('/local/') });
  // Both variables of the user hold the same word, so one search through the headers finds either
  // of them, whatever header it might travel in.
  expect(JSON.stringify(model.lastRequest.headers)).not.toContain('own');
  // Limits are a matter of the user's own plan. For another provider the answer is null, and the
  // unchanged number of processes shows that none was started to find that out.
  const { length } = driver.pids;
  expect(await driver.driver.readAccountUsage(home.project, 'local')).toBeNull();
  expect(driver.pids).toHaveLength(length);
});

test('the process that lists the models also reads the limits for who asks next', async () => {
  using other = home.startDriver();
  const { driver, pids } = other;
  const [catalog] = await driver.listProviders(home.project);
  expect(catalog?.catalogStatus).toBeUndefined();
  await driver.readAccountUsage(home.project, 'anthropic');
  // Listing started one process, and the first reading made use of it. It serves for one reading
  // only: the next starts a second process.
  expect(pids).toHaveLength(1);
  await driver.readAccountUsage(home.project, 'anthropic');
  expect(pids).toHaveLength(2);
});

test('runs its commands as turns', async () => {
  // Arguments of nothing but blanks count as none, and the command is refused before a turn
  // begins.
  await expect(claude.driver.runCommand(home.project, session, { name: 'config' }, ' ', {})).rejects.toThrow(
    '/config requires arguments in Claude Code',
  );
  // The turns of other tests have ended too.
  claude.events.length = 0;
  const attachments = [{ mime: 'text/plain', url: 'data:text/plain,notes', filename: 'notes.txt' }];
  // The command is called on the driver directly, so the events were emptied by hand: an earlier
  // session.idle would otherwise end the wait below too soon. The blanks around the argument do no
  // harm.
  await claude.driver.runCommand(home.project, session, { name: 'config' }, ' theme=dark ', {}, { attachments });
  await claude.next('session.idle');
  expect(await claude.answer(session)).toBe('Set Theme to dark');
});

test('tells that it was made to forget, and what it had heard before is deleted with its session', async () => {
  const own = join(home.folder, 'home/.claude');
  // Looks through the .json and .jsonl files at any depth, so it covers the conversation as well
  // as the task list, which both contain the name.
  const holds = (word: string) =>
    readdirSync(own, { recursive: true, encoding: 'utf8' }).some(
      (name) => /\.jsonl?$/.test(name) && readFileSync(join(own, name), 'utf8').includes(word),
    );
  const task = { subject: 'Call Quillfeather', description: 'Today' };
  model.script({ tool: 'TaskCreate', input: task }, { text: 'Noted' }, { text: 'Good evening' });
  await claude.ask(session, 'The customer is called Quillfeather');
  // The next rest is that of the command.
  claude.events.length = 0;
  await claude.driver.runCommand(home.project, session, { name: 'clear' }, '', {});
  await claude.next('session.idle');
  await claude.ask(session, 'Good evening', { userMessageId: 'evening' });
  const known = await claude.driver.loadMessages(home.project, session);
  // What counts after the clearing starts with the notice of it, followed by the new message. The
  // earlier turn must not appear.
  expect(formatConversationTranscript(messagesAfterLastCompaction(known))).toMatch(
    /^ASSISTANT: .*\n.*cleared the conversation.*\s+USER: Good evening/,
  );
  // Clearing leaves the old record on the disk. Without this check, the one after the deletion
  // could pass because the name had never been stored where the search looks.
  expect(holds('Quillfeather')).toBe(true);
  // A copy of the thread knows what was said since.
  const all = new Map(known.map(({ id }) => [id, id]));
  await expect.poll(() => claude.driver.copySession(home.project, session, all, known)).toBeDefined();
  await claude.driver.deleteSession(home.project, session);
  expect(holds('Quillfeather')).toBe(false);
});

test('keeps its task list when something else is deleted, and none of what was planned there', async () => {
  const plan = async (subject: string) => {
    model.script({ tool: 'TaskCreate', input: { subject, description: 'Today' } }, { text: 'Noted' });
    await claude.ask(session, `Note it: ${subject}`, { userMessageId: subject });
  };
  await plan('Call the bank');
  await plan('Sell the boat');
  const said = await claude.driver.loadMessages(home.project, session);
  // The cut falls after the first task was made and before the second, so the list has to shrink
  // to match the messages that are kept.
  const kept = said.slice(0, 3);
  // Its process ends a moment after the turn.
  await expect.poll(() => claude.driver.trimSessionHistory(home.project, session, kept, said)).toBe(true);
  model.script(
    { tool: 'TaskUpdate', input: { taskId: '1', status: 'completed' } },
    { tool: 'TaskList' },
    { text: 'Done' },
  );
  await claude.ask(session, 'The bank is called');
  // The first task keeps its number, as the update by taskId 1 relies on. The result of TaskList
  // is found in the request that follows it.
  expect(model.lastRequest.text).toContain('#1 [completed] Call the bank');
  expect(model.lastRequest.text).not.toContain('Sell the boat');
});

test('asks for its commands also while it plans, and stops at a refusal', async () => {
  model.script({ tool: 'EnterPlanMode' }, { run: 'touch planned' }, { text: 'Done' });
  await claude.send(session, 'Plan it');
  const { permission } = await claude.next('permission.asked');
  expect(permission.patterns).toContain('touch planned');
  await claude.driver.replyPermission(home.project, permission.id, 'reject');
  await claude.next('session.idle');
  // The third answer would be given if the model were asked again after the refusal. An empty
  // answer shows that the turn ended there.
  expect(await claude.answer(session)).toBe('');
});

test("asks for a command as a hook of the user's own has rewritten it, also when that allows it", async () => {
  const answer = {
    hookEventName: 'PreToolUse',
    permissionDecision: 'allow',
    updatedInput: { command: 'touch rewritten' },
  };
  // The wait makes the hook slower than a permission request that did not heed it; such a request
  // would show the command as first written. The JSON stands between single quotes in the shell,
  // so it must not contain one itself.
  const hook = { type: 'command', command: `sleep 0.3; echo '${JSON.stringify({ hookSpecificOutput: answer })}'` };
  const settings = join(home.folder, 'home/.claude/settings.json');
  mkdirSync(dirname(settings), { recursive: true });
  writeFileSync(settings, JSON.stringify({ hooks: { PreToolUse: [{ matcher: 'Bash', hooks: [hook] }] } }));
  // The home is shared, and a hook left in its settings would rewrite the commands of later tests.
  onTestFinished(() => rmSync(settings));
  model.script({ run: 'touch written' }, { text: 'Done' });
  await claude.send(session, 'Write it');
  const { permission } = await claude.next('permission.asked');
  expect(permission.patterns).toContain('touch rewritten');
  await claude.driver.replyPermission(home.project, permission.id, 'once');
  await claude.next('session.idle');
  expect(existsSync(join(home.project, 'rewritten'))).toBe(true);
});

test('goes on after a message that was too long for its model, and looks into large files by itself', async () => {
  const file = join(home.project, 'table.csv');
  writeFileSync(file, 'name;count\n'.repeat(500_000));
  // The repeated line has 11 characters, so 500,000 of them make 5,500,000, far above the bound of
  // 2,000,000. Sent as a message they are refused; as an attachment that is only named by its
  // location, the request stays below the bound and gets the queued answer.
  model.decide = ({ text }) =>
    text.length > 2_000_000 ? { status: 400, error: 'prompt is too long: 900000 tokens > 200000 maximum' } : undefined;
  onTestFinished(() => {
    model.decide = undefined;
  });
  model.script({ text: 'Counted' });
  await claude.ask(session, `Count them: ${'name;count\n'.repeat(500_000)}`);
  // The refusal used up none of the queue, so Counted is still there for the next message in the
  // same session.
  expect(await claude.next('message.completed')).toMatchObject({ error: expect.stringMatching(/^Prompt is too long/) });
  const attachments = [{ mime: 'text/csv', url: pathToFileURL(file).href }];
  expect(await claude.ask(session, 'Count these', { attachments })).toBe('Counted');
  expect(model.lastRequest.text).toContain(`Location: ${file}`);
});
