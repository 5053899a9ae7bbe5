/*
 * Runs the decision service against a real HTTP server on the loopback address, with a real key
 * resolver, vault and audit log in a temporary directory. Each test queues `replies`, which the
 * server uses up in order, and reads in `asked` what was sent. The clock of the service is the
 * variable `now`, which stays at 0, while time limits and the pause before a second attempt run in
 * real time. The last test calls the breaker and the address check directly.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { dailyLogRelativePath } from '../../base/log-paths.ts';
import { SecretsService } from '../../secrets/secrets-service.ts';
import { TestSafeStorage } from '../../secrets/test-safe-storage.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { VerdaneAuditLog } from './verdane-audit-log.ts';
import { recordVerdaneOutcome, VERDANE_AVAILABILITY_CLOSED } from './verdane-breaker.ts';
import { VerdaneDecisionService, verdaneAddress } from './verdane-decision-service.ts';
import { VerdaneKeyResolver } from './verdane-key-resolver.ts';
import type { VerdaneQuestions } from './verdane-protocol.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
const MINUTE = 60_000;
const questions: VerdaneQuestions = {
  lasting: { type: 'noul', instructions: 'Does it last?', criteria: { true: 'Yes.', false: 'No.' } },
  span: { type: 'choice', instructions: 'Which one?', criteria: { s0: 'Use tabs.', none: 'None.' } },
};
const answers = {
  lasting: { type: 'noul', noul: 0.9 },
  span: { type: 'choice', choice: 's0', probabilities: { s0: 0.8, none: 0.2 } },
};

/**
 * A reply that does nothing leaves the request hanging, which is how a silent service is played.
 */
type Reply = (response: ServerResponse, request: IncomingMessage, body: string) => void;
const say =
  (status: number, body: unknown, headers: Record<string, string> = {}): Reply =>
  (response) =>
    response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body));
let replies: Reply[] = [];
let asked: { authorization: string | undefined; body: string }[] = [];
const server = createServer((request, response) => {
  let body = '';
  request.on('data', (chunk) => (body += chunk));
  request.on('end', () => {
    asked.push({ authorization: request.headers.authorization, body });
    // An empty queue falls back to an answer that fits `questions` above. It does not fit the
    // connection check, which asks for `greeting`.
    (replies.shift() ?? say(200, { answers, model: 'ostrel-2', usage: { input_tokens: 50, output_tokens: 4 } }))(
      response,
      request,
      body,
    );
  });
});
const root = mkdtempSync(join(tmpdir(), 'verdane-'));
const storage = new StorageEngine({ root, log });
let now = 0;
let environment: NodeJS.ProcessEnv = {};
let service: VerdaneDecisionService;

// Port 0 lets the system choose a free one, so the address can only be put together once the
// server listens.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => {
  // A connection that is still open would keep the server from closing.
  server.closeAllConnections();
  server.close();
  rmSync(root, { recursive: true, force: true });
});
beforeEach(async () => {
  // The resolver is given this new `environment` object and reads it at each call, so a test adds
  // a variable to it instead of replacing it.
  [replies, asked, now, environment] = [[], [], 0, {}];
  const vault = new SecretsService(storage, { safeStorage: new TestSafeStorage(), log });
  // Only the conversation `t1` has a key, so a call without a thread finds none.
  const agentSecrets = { resolveThreadSecret: async (threadId: string) => (threadId === 't1' ? 'thread-key' : null) };
  service = new VerdaneDecisionService({
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/decide`,
    keys: new VerdaneKeyResolver({ vault, agentSecrets, environment, log }),
    audit: new VerdaneAuditLog(storage, log),
    log,
    now: () => now,
  });
  // The storage is shared by the tests, so a key stored by an earlier one has to go first.
  await service.clearKey();
});
const decide = (request: object = {}) =>
  service.decide({ seam: 'test', state: { user_message: 'Use tabs.' }, questions, ...request });

test('a decision is answered, measured and kept for review', async () => {
  expect((await decide()).status).toBe('not-configured');
  expect(await service.getStatus()).toMatchObject({ hasKey: false, availability: 'unconfigured' });
  // What an agent of one conversation was given counts there alone.
  expect(await decide({ threadId: 't1' })).toMatchObject({
    status: 'answered',
    model: 'ostrel-2',
    usage: { inputTokens: 50, outputTokens: 4 },
    answers: { span: { choice: 's0', confidence: 0.8 } },
  });
  expect(asked).toEqual([
    { authorization: 'Bearer thread-key', body: expect.stringContaining('"model":"ostrel-latest"') },
  ]);
  // From here two places hold a key. The stored one wins until it is cleared, and then the status
  // names the environment.
  environment['VERDANE_API_KEY'] = 'from-the-shell';
  await service.setKey('own-key');
  // The fallback reply has no `greeting`, so the check counts it as an answer to other questions.
  expect(await service.check()).toMatchObject({ ok: false, status: 'invalid-response' });
  // Without a `model` in the reply, the name that was asked for is reported.
  replies = [say(200, { answers: { greeting: { type: 'noul', noul: 1 } } })];
  expect(await service.check()).toMatchObject({ ok: true, model: 'ostrel-latest' });
  expect(await service.getStatus()).toMatchObject({ keySource: 'device', availability: 'ready', verified: true });
  expect(await service.clearKey()).toMatchObject({
    keySource: 'environment',
    availability: 'unverified',
    verified: false,
  });
  // A probability of 0.5 is the least sure there is: the larger of 0.5 and 1 - 0.5 stays under the
  // default floor of 0.6. The span passes with 0.8, so only `lasting` is named.
  const unsure = { ...answers, lasting: { type: 'noul', noul: 0.5 } };
  replies = [say(200, { answers: unsure }), say(200, { answers: unsure })];
  expect(await decide()).toEqual({
    status: 'below-threshold',
    detail: 'Verdane answered below the confidence floor for: lasting',
  });
  // The same answer passes once the caller lowers both floors to 0.
  expect((await decide({ thresholds: { noul: 0, confidence: 0 } })).status).toBe('answered');
  const lines = readFileSync(join(root, dailyLogRelativePath('verdane-decisions.jsonl')), 'utf8')
    .trim()
    .split('\n');
  // Five lines for six calls and checks: the first call had no key, so nothing was sent and
  // nothing logged.
  expect(lines.map((line) => JSON.parse(line).status)).toEqual([
    'answered',
    'invalid-response',
    'answered',
    'below-threshold',
    'answered',
  ]);
  expect(lines.join()).not.toMatch(/own-key|thread-key|from-the-shell/);
});

test('a call that is aborted is not repeated, and says nothing about the service', async () => {
  await service.setKey('own-key');
  // While the service thinks, and while it is left alone before the second attempt.
  for (const reply of [() => undefined, say(503, 'busy')]) {
    // The first reply never comes, so the request itself is aborted. The second comes at once, and
    // the abort after 200 ms falls into the 400 ms pause before the second attempt. Either way one
    // request arrives.
    [replies, asked] = [[reply], []];
    await decide({ signal: AbortSignal.timeout(200) });
    expect(asked).toHaveLength(1);
  }
  const status = await service.getStatus();
  // An aborted call rejects before its outcome is recorded, so the status is still that of a fresh
  // key.
  expect([status.availability, status.lastFailure]).toEqual(['unverified', undefined]);
});

test('a failure says why, and the service is left alone for a while', async () => {
  await service.setKey('own-key');
  const flaky = say(503, 'busy');
  // One 503 is made good by the second attempt, which gets the fallback reply. Two of them use up
  // both attempts.
  replies = [flaky];
  expect((await decide()).status).toBe('answered');
  replies = [flaky, flaky];
  expect(await decide()).toEqual({ status: 'unavailable', detail: 'busy' });
  replies = [() => undefined];
  expect(await decide({ timeoutMs: 50 })).toEqual({
    status: 'unavailable',
    detail: 'Verdane did not answer within 50 ms',
  });
  // Two requests, two more, and a single one for the timeout, which leaves no time to ask again.
  expect(asked).toHaveLength(5);
  for (const wrong of [
    { ...answers, lasting: { type: 'noul', noul: 1.2 } },
    { ...answers, span: { type: 'choice', choice: 'x', confidence: 1 } },
  ]) {
    // A probability above 1 and an option that was not offered both make the whole reply
    // unreadable.
    replies = [say(200, { answers: wrong })];
    expect((await decide()).status).toBe('invalid-response');
  }
  // The refusal repeats the key, which must come out as `…` in the status.
  replies = [say(401, { detail: { error_type: 'The key own-key is unknown' } }, { 'x-verdane-request-id': 'r1' })];
  await decide();
  expect(await service.getStatus()).toMatchObject({
    availability: 'rejected',
    lastFailure: { status: 'rejected', detail: 'The key … is unknown', requestId: 'r1' },
  });
  const before = asked.length;
  // The clock stands at 0 and the refusal closed the service off for five minutes, so no request
  // goes out. The check below asks all the same, and a new key lifts the pause.
  expect((await decide()).status).toBe('cooling-down');
  expect(asked).toHaveLength(before);
  expect((await service.check()).ok).toBe(false);
  expect(asked).toHaveLength(before + 1);
  expect(await service.setKey('new-key')).toMatchObject({ availability: 'unverified' });
  expect((await decide()).status).toBe('answered');
  expect((await decide({ state: { text: 'x'.repeat(121_000) } })).status).toBe('over-budget');
});

test('refusals close the service off for longer each time, outages only when they repeat', () => {
  let state = VERDANE_AVAILABILITY_CLOSED;
  const after = (outcome: Parameters<typeof recordVerdaneOutcome>[1], retryAfterMs?: number) => {
    state = recordVerdaneOutcome(state, outcome, 0, retryAfterMs);
    return state.openUntil / MINUTE;
  };
  expect([after('rejected'), after('rejected'), after('rejected')]).toEqual([5, 10, 20]);
  // A rate limit without a hint lasts one minute, and a hint of 1 ms is raised to five seconds. It
  // also clears the doubling, so the next refusal is back at five minutes.
  expect([after('rate-limited'), after('rate-limited', 1), after('rejected')]).toEqual([1, 5_000 / MINUTE, 5]);
  // Only the third outage in a row closes the service off, for two minutes.
  expect([after('answered'), after('unavailable'), after('unavailable'), after('unavailable')]).toEqual([0, 0, 0, 2]);
  expect(verdaneAddress('http://example.com/decide', log)).toBeUndefined();
  expect(verdaneAddress('https://example.com/decide', log)).toBe('https://example.com/decide');
});
