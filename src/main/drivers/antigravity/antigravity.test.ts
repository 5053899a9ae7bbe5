import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { ResolvedUtility } from '../../../lib/types/utility.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { AntigravityDriver } from './antigravity-driver.ts';
import { antigravityOverlay } from './antigravity-home.ts';
import { parseAntigravityModels, resolveModelId } from './antigravity-models.ts';
import { AntigravityQuota } from './antigravity-quota.ts';
import { AntigravityTurn } from './antigravity-records.ts';
import { antigravityIssue } from './antigravity-usage.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };

function homeWith(files: Record<string, unknown>): string {
  const home = mkdtempSync(join(tmpdir(), 'reroruv-agy-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), typeof content === 'string' ? content : JSON.stringify(content), { mode: 0o755 });
  }
  return home;
}

test('the efforts of a model are one model, and a thinking level finds the nearest', () => {
  const { models, variants } = parseAntigravityModels('gpt-oss-120b\ng-3.6-high\ng-3.6-low\nclaude-4-thinking');
  expect(models).toMatchObject([
    { id: 'g-3.6', name: 'G 3.6', thinkingPresets: [{ id: 'low' }, { id: 'high' }] },
    { name: 'GPT OSS 120b', reasoning: false },
    { name: 'Claude 4 (Thinking)', reasoning: true },
  ]);
  const slugs = ['minimal', 'medium', 'max'].map((level) => resolveModelId(variants, 'g-3.6', level));
  expect(slugs).toEqual(['g-3.6-low', 'g-3.6-low', 'g-3.6-high']);
  expect(resolveModelId(variants, 'gpt-oss-120b', 'high')).toBe('gpt-oss-120b');
});

test.each([
  ['Quota exceeded, resets in 1d2h3m4s', 'quota', true, 93_784_000],
  ['Daily limit reached, resets in 0s', 'quota', true, undefined],
  ['The conversation exceeds the token limit of the model', 'unknown', true, undefined],
  ['Please sign in again', 'authentication', true, undefined],
  ['Connection reset', 'network', true, undefined],
])('%s', (error, ...expected) => {
  const { kind, retryable, retryAt } = antigravityIssue(error, 0);
  expect([kind, retryable, retryAt]).toEqual(expected);
});

test("a turn takes its own thoughts and figures, and not the conversation's old failure", () => {
  const turn = new AntigravityTurn({ sessionId: 's', runId: 'r', previousError: 'Old', isCompaction: false });
  const usage = { input_tokens: 100, cacheReadTokens: 30 };
  const step_update = { step_index: 4, step_type: 'agent_response', text_delta: 'Hi', usage };
  turn.mapRecord({ event: 'step_update', step_update });
  const thoughts = [3, 4.5, 4, 4].map((step_index) => turn.mergeBrainThinking({ step_index, thinking: 'Hm' }));
  expect(thoughts.map(Boolean)).toEqual([false, false, true, false]);
  const quota = { 'gemini-pro-daily': { remaining_fraction: 0.25 }, silent: {} };
  const result = { status: 'ERROR', error: 'Old', response: 'Hi', usage: { input_tokens: 9_000 }, quota };
  const { messages, events } = turn.mapRecord({ event: 'result', result }) ?? {};
  expect(messages?.at(-1)?.parts).toMatchObject([{ text: 'Hm' }, { text: 'Hi' }]);
  expect(events).toEqual([
    {
      type: 'message.completed',
      sessionId: 's',
      messageId: 'antigravity:s:r',
      normalizedUsage: expect.objectContaining({ uncachedInput: 70, output: null, totalSemantics: 'unavailable' }),
      rateLimits: [{ id: 'gemini-pro-daily', label: 'Gemini Pro Daily', usedPercent: 75 }],
    },
  ]);
});

test('what Antigravity holds is what it has taken in, not what the app has sent', async () => {
  const HOME = homeWith({
    agy: `#!/bin/sh\nif [ -e signed-in ]; then echo '{"conversation_id":"c","event":"result","result":{"response":"Hi"}}'; else exit 1; fi\n`,
  });
  const services = { storage: new StorageEngine({ root: HOME, log }), estimateCost: () => null };
  const driver: AgentDriver = new AntigravityDriver({ ...services, environment: { HOME, PATH: `${HOME}:/bin` } });
  const sessionId = await driver.createSession(HOME, 'Work');
  const heldAfterTurn = async (userMessageId: string) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    driver.onEvent((event) => event.type === 'session.idle' && resolve());
    await driver.sendPrompt(HOME, { sessionId, userMessageId, text: 'Hello', attachments: [], settings: {} });
    await promise;
    const holdsPrompt = await driver.holdsPrompt?.(HOME, sessionId, userMessageId);
    return [await driver.holdsNativeHistory?.(HOME, sessionId), holdsPrompt];
  };
  expect(await heldAfterTurn('first')).toEqual([false, false]);
  writeFileSync(join(HOME, 'signed-in'), '');
  expect(await heldAfterTurn('second')).toEqual([true, true]);
});

test('a model is named with its effort as soon as Antigravity lists it', async () => {
  const HOME = homeWith({
    agy: `#!/bin/sh\nif [ "$1" != models ]; then echo "$*" >> runs; elif [ -e "$HOME/online" ]; then echo g-3.6-high; else exit 1; fi\n`,
  });
  const services = { storage: new StorageEngine({ root: HOME, log }), estimateCost: () => null };
  const driver = new AntigravityDriver({ ...services, environment: { HOME, PATH: `${HOME}:/bin` } });
  const sessionId = await driver.createSession(HOME, 'Work');
  const modelsOfRuns = async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    driver.onEvent((event) => event.type === 'session.idle' && resolve());
    const settings = { modelId: 'g-3.6', thinkingLevel: 'high' };
    await driver.sendPrompt(HOME, { sessionId, text: 'Hello', attachments: [], settings });
    await promise;
    return [...readFileSync(join(HOME, 'runs'), 'utf8').matchAll(/--model (\S+)/g)].map(([, model]) => model);
  };
  expect(await modelsOfRuns()).toEqual(['g-3.6']);
  writeFileSync(join(HOME, 'online'), '');
  expect(await modelsOfRuns()).toEqual(['g-3.6', 'g-3.6-high']);
});

test("commands know the user's own home, though Antigravity has one for the turn", async () => {
  const folder = homeWith({});
  const services = { storage: new StorageEngine({ root: folder, log }), estimateCost: () => null };
  const driver = new AntigravityDriver({ ...services, environment: { HOME: folder } });
  const overlay = await driver.prepareUtilityRuntime({ projectPath: folder, sessionId: 's', resolvedUtilities: [] });
  const script = join(folder, 'script');
  writeFileSync(script, overlay.configFiles?.find(({ id }) => id === 'shell-bash')?.content ?? '');
  const env = { ...process.env, HOME: folder, SHLVL: '1', BASH_ENV: script };
  const home = execFileSync('sh', ['-c', 'bash -c "cd && pwd"; true'], { env, encoding: 'utf8' });
  expect(home.trim()).toBe(realpathSync(homedir()));
});

test('a failure of before is not told again after a restart of the app', async () => {
  const answer = (result: object) =>
    JSON.stringify({ event: 'result', result: { conversation_id: 'c', status: 'ERROR', error: 'Quota', ...result } });
  const HOME = homeWith({
    agy: `#!/bin/sh\ncase "$*" in *--conversation*) echo '${answer({ response: 'Done' })}' ;; *) echo '${answer({})}' ;; esac\n`,
  });
  const turn = async (sessionId?: string) => {
    const services = { storage: new StorageEngine({ root: HOME, log }), estimateCost: () => null };
    const driver = new AntigravityDriver({ ...services, environment: { HOME, PATH: `${HOME}:/bin` } });
    const events: AgentEvent[] = [];
    driver.onEvent((event) => events.push(event));
    const session = sessionId ?? (await driver.createSession(HOME, 'Work'));
    await driver.sendPrompt(HOME, { sessionId: session, text: 'Go on', attachments: [], settings: {} });
    await expect.poll(() => events.at(-1)?.type).toBe('session.idle');
    return { session, failures: events.flatMap((event) => ('error' in event && event.error) || []) };
  };
  const { session, failures } = await turn();
  expect(failures).toEqual(['Quota']);
  expect((await turn(session)).failures).toEqual([]);
});

test("a turn's servers join the user's own, but for those that Antigravity can't reach", async () => {
  const home = homeWith({
    '.gemini/config/mcp_config.json': { mcpServers: { mine: { url: 'a' }, 'k-2': {}, bad: 1 } },
  });
  const server = (config: object) => ({ utility: { kind: 'mcp', name: 'k', config }, binding: {} }) as ResolvedUtility;
  const sse = server({ transport: 'sse', url: 'b' });
  expect(await antigravityOverlay([sse], home, log)).toEqual({});
  const { configFiles } = await antigravityOverlay([sse, server({ transport: 'http', url: 'c' })], home, log);
  expect(JSON.parse(configFiles?.[0]?.content ?? '')).toEqual({
    mcpServers: { mine: { url: 'a' }, 'k-2': { url: 'c', disabled: false } },
  });
  await expect(antigravityOverlay([server({ transport: 'stdio' })], home, log)).rejects.toThrow('requires a command');
});

test('the quota is read with a refreshed token, completed from the models, and never lent to another account', async () => {
  const resetTime = '2030-01-01T00:00:00Z';
  const model = (remainingFraction: number) => ({ apiProvider: 'OTHER', quotaInfo: { remainingFraction } });
  const buckets = [{ bucketId: 'g', window: ' DAILY ', resetTime }, { bucketId: 'g', remainingFraction: 1 }, {}];
  const answers: Record<string, unknown> = {
    '/up/v1internal:retrieveUserQuotaSummary': { response: { groups: [{ displayName: 'Gemini', buckets }] } },
    '/up/v1internal:fetchAvailableModels': { models: { a: model(0.75), b: model(0.5), tab_c: model(0) } },
  };
  const grants: string[] = [];
  await using server = createServer((request, response) => {
    void text(request).then((body) => {
      const { url = '', headers } = request;
      if (url === '/token') grants.push(body);
      const answer = url === '/token' ? { access_token: 'fresh' } : answers[url];
      const status = !answer ? 503 : url === '/token' || headers.authorization === 'Bearer fresh' ? 200 : 401;
      response.writeHead(status, { connection: 'close' }).end(JSON.stringify(answer));
    });
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const stored = JSON.stringify({ token: { access_token: 'revoked', refresh_token: 'lasting' } });
  const HOME = homeWith({ security: `#!/bin/sh\necho go-keyring-base64:${btoa(stored)}\n` });
  vi.stubEnv('HOME', HOME);
  onTestFinished(() => void vi.unstubAllEnvs());
  const services = { HOME, PATH: HOME, RERORUV_CLOUD_CODE_URLS: `${url}/down,${url}/up` };
  const client = { RERORUV_ANTIGRAVITY_CLIENT_ID: 'id', RERORUV_ANTIGRAVITY_CLIENT_SECRET: 'secret' };
  const environment = { ...services, ...client, RERORUV_GOOGLE_TOKEN_URL: `${url}/token` };
  const quota = new AntigravityQuota(log, 'darwin');

  expect(await quota.read(services)).toBeNull();
  const rateLimits = [
    { id: 'antigravity:Other models', label: 'Other models limit', usedPercent: 50 },
    {
      id: 'antigravity:g',
      label: 'Gemini daily limit',
      usedPercent: 100,
      windowMinutes: 1_440,
      resetsAt: Date.parse(resetTime),
    },
  ];
  expect([await quota.read(environment), await quota.read(environment)]).toEqual([{ rateLimits }, { rateLimits }]);
  expect(grants).toEqual(['client_id=id&client_secret=secret&refresh_token=lasting&grant_type=refresh_token']);
  expect(await quota.read({ ...environment, HOME: homeWith({}) })).toBeNull();
});
