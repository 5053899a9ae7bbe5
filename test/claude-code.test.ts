import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { AgentEvent } from '../src/lib/types/agent-event.ts';
import type { ClaudeCodeDriver } from '../src/main/drivers/claude-code/claude-code-driver.ts';
import { waitFor } from './running-app.ts';
import { ClaudeHome, processesOf } from './support/claude-home.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer } from './support/model-server.ts';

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
  claude[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
  home[Symbol.dispose]();
});

beforeEach(async () => {
  session = await claude.driver.createSession(home.project, 'Test');
});

const deltas = (events: readonly AgentEvent[]) => events.flatMap((event) => (event.type === 'message.part.delta' ? [event.delta] : []));

describe('a turn', () => {
  test('streams thinking and text, and reports what it used', async () => {
    model.script({ reasoning: 'Let me think about it', text: 'Hello there, my friend' });
    expect(await claude.ask(session, 'Hello')).toBe('Hello there, my friend');
    expect(deltas(claude.events)).toEqual(['Let me think', ' about it', 'Hello there,', ' my friend']);
    expect(await claude.next('message.completed')).toMatchObject({
      tokens: { input: 100, output: 20, total: 120 }, normalizedUsage: { uncachedInput: 100, output: 20 }, contextWindow: 200_000, contextUsed: 120,
    });
    const [question, answer, ...more] = await claude.driver.loadMessages(home.project, session);
    expect(question).toMatchObject({ role: 'user', parts: [{ text: 'Hello' }] });
    expect(answer).toMatchObject({ role: 'assistant', parts: [{ type: 'reasoning', text: 'Let me think about it' }, { type: 'text' }], cost: expect.any(Number) });
    expect(more).toEqual([]);
  });

  test('goes on in a new process and app, with another system prompt', async () => {
    model.script({ text: 'Noted' }, { text: 'Blue' });
    await claude.ask(session, 'My colour is blue', { systemPrompt: 'Speak like a pirate.' });
    using restarted = home.startDriver();
    expect(await restarted.ask(session, 'Which colour?', { systemPrompt: 'Speak like a judge.' })).toBe('Blue');
    expect(model.lastRequest.text).toContain('My colour is blue');
    expect(model.lastRequest.text).toContain('Speak like a judge.');
    expect(model.lastRequest.text).not.toContain('pirate');
  });

  test('answers in a requested form, without tools', async () => {
    const schema = { type: 'object', properties: { colour: { type: 'string' } }, required: ['colour'] };
    model.script({ tool: 'StructuredOutput', input: { colour: 'red' } });
    await claude.ask(session, 'A colour', { structuredOutput: { schema }, allowedTools: [] });
    expect(await claude.next('message.completed')).toMatchObject({ structuredOutput: { colour: 'red' } });
    expect(model.lastRequest.tools).toEqual(['StructuredOutput']);
  });
});

describe('the user decides', () => {
  test('whether a tool runs', async () => {
    model.script({ text: 'Let me make it', run: 'touch made' }, { text: 'Made' }, { run: 'touch refused' }, { text: 'As you wish' });
    await claude.send(session, 'Make a file');
    const { permission } = await claude.next('permission.asked');
    expect(permission).toMatchObject({ permission: 'Bash', patterns: ['touch made', join(home.project, 'made')], metadata: { input: { command: 'touch made' } } });
    expect(existsSync(join(home.project, 'made'))).toBe(false);
    await claude.driver.replyPermission(home.project, permission.id, 'once');
    await claude.next('session.idle');
    expect(existsSync(join(home.project, 'made'))).toBe(true);

    await claude.send(session, 'Make another');
    const refused = (await claude.next('permission.asked')).permission.id;
    await claude.driver.replyPermission(home.project, refused, 'reject', 'Write it in the notes instead');
    await claude.next('session.idle');
    expect(await claude.answer(session)).toBe('As you wish');
    expect(model.lastRequest.text).toContain('Write it in the notes instead');
    expect(existsSync(join(home.project, 'refused'))).toBe(false);
    const calls = (await claude.driver.loadMessages(home.project, session)).flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'tool' ? [part.state.status] : [])));
    expect(calls).toEqual(['completed', 'error']);
    await expect(claude.driver.replyPermission(home.project, refused, 'once')).rejects.toThrow('no longer pending');
  });

  test('what a question is answered with', async () => {
    const questions = [{ question: 'Which colour?', header: 'Colour', multiSelect: true, options: [{ label: 'Red', description: 'r' }, { label: 'Blue', description: 'b' }] }];
    model.script({ tool: 'AskUserQuestion', input: { questions } }, { text: 'Both then' });
    await claude.send(session, 'Paint it');
    const { requestId, questions: asked } = await claude.next('question.asked');
    expect(asked).toMatchObject([{ prompt: 'Which colour?', options: ['Red', 'Blue'], multiple: true }]);
    expect(await claude.driver.listPendingQuestions(home.project)).toMatchObject([{ requestId }]);
    await claude.driver.replyToQuestion(home.project, session, requestId, [['Red', 'Blue']]);
    await claude.next('session.idle');
    expect(model.lastRequest.text).toContain('Red, Blue');
    expect(await claude.driver.listPendingQuestions(home.project)).toEqual([]);
  });

  test('to say something while it works', async () => {
    model.script({ text: 'A long answer that nobody wants to read to its end', paceMs: 100 }, { run: 'touch steered' }, { text: 'Short' });
    await claude.send(session, 'Explain');
    await claude.next('message.part.delta');
    const steer = { sessionId: session, text: 'Be brief', attachments: [], settings: {}, userMessageId: 'steer' };
    await claude.driver.steerPrompt(home.project, steer);
    const { permission } = await claude.next('permission.asked');
    await claude.driver.replyPermission(home.project, permission.id, 'once');
    await claude.next('session.idle');
    expect(await claude.answer(session)).toBe('Short');
    expect(existsSync(join(home.project, 'steered'))).toBe(true);
    expect(claude.events.filter(({ type }) => type === 'session.idle' || type === 'session.error')).toHaveLength(1);
    await expect(claude.driver.steerPrompt(home.project, steer)).rejects.toThrow('No active Claude Code turn');
  });

  test('to stop it, whatever it does, and goes on afterwards', async () => {
    model.script({ run: 'touch never' });
    await claude.send(session, 'Make a file');
    await claude.next('permission.asked');
    await claude.driver.abort(home.project, session);
    expect(claude.events.at(-1)?.type).toBe('session.idle');

    model.script({ run: 'sleep 600' });
    await claude.send(session, 'Wait');
    await waitFor(() => processesOf(session).some((command) => command.startsWith('sleep')) || undefined);
    await claude.driver.abort(home.project, session);
    expect(claude.events.map(({ type }) => type)).not.toContain('session.error');
    expect(claude.events.at(-1)?.type).toBe('session.idle');
    expect(processesOf(session)).toEqual([]);
    model.script({ text: 'Here again' });
    expect(await claude.ask(session, 'Still there?')).toBe('Here again');
    expect(model.lastRequest.text).toContain('sleep 600');
  });
});

test('a sub-agent reports after the turn that started it', async () => {
  const input = { description: 'Look around', prompt: 'Look', subagent_type: 'general-purpose', run_in_background: true };
  model.script({ tool: 'Task', input }, { text: 'Started' }, { text: 'Nothing there', delayMs: 500 }, { text: 'It found nothing' });
  expect(await claude.ask(session, 'Look around')).not.toBe('');
  const states = claude.events.flatMap((event) => (event.type === 'message.part.updated' && event.part.type === 'subagent' ? [event.part.activity] : []));
  expect(states[0]).toMatchObject({ status: 'pending', agent: 'general-purpose', description: 'Look around', background: true });
  expect(states.at(-1)).toMatchObject({ status: 'completed', output: expect.any(String) });
  expect(claude.events.filter(({ type }) => type === 'message.completed')).toHaveLength(2);
});

test('a provider of the user\'s own gets the prompt, and nobody in its place', async () => {
  const provider = { id: 'mine', name: 'Mine', harnessId: 'claude-code', enabled: true, baseURL: model.url, apiKeyRef: 'ref', models: [{ id: 'model-x' }] };
  const providers = { listEnabled: () => [provider], getProvider: (_harness: string, id: string) => (id === provider.id ? provider : undefined) };
  using driver = home.startDriver({ ANTHROPIC_BASE_URL: 'http://127.0.0.1:9' }, providers, { resolve: async (reference) => `key of ${reference}` });
  model.script({ text: 'At your service' });
  expect(await driver.ask(session, 'Hello', { settings: { providerId: 'mine', modelId: 'model-x' } })).toBe('At your service');
  expect(model.lastRequest).toMatchObject({ body: { model: 'model-x' }, headers: { authorization: 'Bearer key of ref' } });
  await expect(driver.send(session, 'Hello', { settings: { providerId: 'gone', modelId: 'model-x' } })).rejects.toThrow('The provider "gone" is not available');
});

test('a conversation is compacted', async () => {
  model.script({ text: 'Noted' }, { text: '<summary>The colour is blue</summary>' });
  const settings = { modelId: 'claude-sonnet-4-5' };
  await expect(claude.driver.compactSession(home.project, session, settings)).rejects.toThrow('No Claude Code session is available to compact yet');
  await claude.ask(session, 'My colour is blue');
  claude.events.length = 0;
  await claude.driver.compactSession(home.project, session, settings);
  await claude.next('session.idle');
  expect(await claude.next('message.completed')).toMatchObject({ compaction: true });
  const last = (await claude.driver.loadMessages(home.project, session)).at(-1);
  expect(last?.parts).toMatchObject([{ type: 'compaction', auto: false, summary: expect.stringContaining('The colour is blue') }]);
});

test('small jobs find a title without leaving a trace', async () => {
  model.sideAnswer = ({ text }) => ({ text: text.includes('Write a title') ? '**Title: Blue houses.**' : 'Side answer' });
  model.script({ text: 'Blue it is' });
  const settings = { providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };
  await claude.send(session, 'Paint my house blue', { settings });
  expect(await claude.driver.generateTitle(home.project, { settings, message: 'Paint my house blue', parentSessionId: session })).toBe('Blue houses');
  expect(claude.driver.lastTitleAttempts).toMatchObject([{ attempt: 1, modelId: 'haiku', success: true, usage: { tokens: { total: 120 } } }]);
  await claude.next('session.idle');
  expect(new Set(claude.events.flatMap((event) => ('sessionId' in event ? [event.sessionId] : [])))).toEqual(new Set([session]));
});

describe('what goes wrong is told', () => {
  test('an overloaded service is waited for, a refused sign-in is not', async () => {
    model.script({ status: 529 }, { text: 'At last' });
    expect(await claude.ask(session, 'Hello')).toBe('At last');
    const states = claude.events.flatMap((event) => (event.type === 'session.status' ? [event.status] : []));
    expect(states).toMatchObject([{ state: 'waiting', issue: { kind: 'provider_unavailable', retryAt: expect.any(Number) } }, { state: 'working' }]);

    model.script({ status: 401 }, { status: 401 });
    await claude.ask(session, 'Hello');
    expect(await claude.next('message.completed')).toMatchObject({ error: expect.any(String), issue: { kind: 'authentication', harnessId: 'claude-code' } });
    expect(claude.events.map(({ type }) => type)).not.toContain('session.error');
  });

  test('a user who is signed out', async () => {
    using signedOut = home.startDriver({ ANTHROPIC_AUTH_TOKEN: '' });
    await expect(signedOut.send(session, 'Hello')).rejects.toThrow('Claude Code sign-in required. Sign in, then retry this message.');
    expect(await signedOut.driver.getAuthStatus(home.project)).toMatchObject({ state: 'unauthenticated' });
  });

  test('a program that was killed', async () => {
    model.script({ text: 'An answer that is never finished', hang: true });
    await claude.send(session, 'Hello');
    await claude.next('message.part.delta');
    process.kill(claude.pids.at(-1)!, 'SIGKILL');
    await claude.next('session.idle');
    expect(await claude.next('session.error')).toMatchObject({ error: 'Harness process was ended by SIGKILL' });
  });
});

test('nothing is left running when the app dies in the middle of a turn', async () => {
  model.script({ text: 'An answer that is never finished', hang: true });
  const app = spawn(process.execPath, [join(import.meta.dirname, 'support/abandoned-turn.ts'), model.url], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [line] = await once(app.stdout, 'data');
  const { sessionId, folder } = JSON.parse(String(line));
  expect(processesOf(sessionId)).not.toEqual([]);
  app.kill('SIGKILL');
  await waitFor(() => processesOf(sessionId).length === 0 || undefined, 3_000);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});
