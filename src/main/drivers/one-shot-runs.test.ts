/*
 * Tests the run over candidate models against a fake host, and the verdict store against a real
 * temporary file. The fake host answers by model id, feeds its events to a real title turn
 * registry and records which prompts were sent and which sessions were deleted. Its verdicts live
 * in a plain map, so a test can look at what a failure left behind and run again on top of it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ProviderIssue } from '../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
import { AuxiliaryVerdictStore } from './auxiliary-verdict-store.ts';
import type { AuxiliaryVerdict } from './auxiliary-verdict-store.ts';
import { candidateKey, runOneShotWithCandidates } from './one-shot-runs.ts';
import type { OneShotHost } from './one-shot-runs.ts';
import { sanitizeGeneratedTitle } from './prompt-text.ts';
import { TitleTurnRegistry } from './title-turn-registry.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
const HOUR = 3_600_000;
const settings = { providerId: 'p', modelId: 'own' };
const cheap = { providerId: 'p', modelId: 'cheap' };
const cheaper = { providerId: 'p', modelId: 'cheaper' };
const foreign = { providerId: 'q', modelId: 'foreign' };

/**
 * Without `text` the message has no parts. An `error` sits on the message itself, while an `issue`
 * goes out as a `session.error` event before the session falls idle, so the two reach the code
 * under test by different ways.
 */
interface Answer {
  text?: string;
  error?: string;
  issue?: Partial<ProviderIssue>;
}

/** A driver whose models answer as listed; any other says nothing. */
function hostWith(answers: Record<string, Answer>) {
  const titleTurns = new TitleTurnRegistry();
  const messages = new Map<string, AgentMessage[]>();
  const asked: TurnSendOptions[] = [];
  const left: string[] = [];
  const blocks = new Map<string, AuxiliaryVerdict>();
  const host: OneShotHost = {
    driverName: 'Test',
    titleTurns,
    quotaBlocks: blocks,
    log,
    // The number of prompts sent so far makes the id: `session-0` for the first, `session-1` for
    // the next.
    createSession: async () => `session-${asked.length}`,
    sendPrompt: async (_path, options) => {
      asked.push(options);
      const { sessionId } = options;
      const { text, error, issue } = answers[options.settings.modelId ?? ''] ?? {};
      const part = { id: 't', messageID: 'm', type: 'text', text: text ?? '' } as const;
      messages.set(sessionId, [
        {
          id: 'm',
          role: 'assistant',
          createdAt: 1,
          completedAt: 5,
          parts: text === undefined ? [] : [part],
          ...(error && { error }),
        },
      ]);
      const full =
        issue && ({ kind: 'unknown', message: 'failed', harnessId: 'test', retryable: false, ...issue } as const);
      const events: AgentEvent[] = [
        ...(full ? [{ type: 'session.error', sessionId, error: full.message, issue: full } as const] : []),
        { type: 'session.idle', sessionId },
      ];
      // The events arrive while the prompt is still being sent, so this holds only if the session
      // was registered before sending.
      for (const event of events) expect(titleTurns.intercept(event, 'Test')).toBe(true);
    },
    requireSession: async (_path, sessionId) => ({ messages: messages.get(sessionId) ?? [] }),
    // Every cleanup meets this failure, which shows that a failed abort neither spoils an answer
    // nor keeps the session from being deleted.
    abort: async () => {
      throw new Error('ignored');
    },
    deleteSession: async (_path, sessionId) => void left.push(sessionId),
  };
  const run = (...candidates: (typeof cheap)[]) =>
    runOneShotWithCandidates(host, '/p', { settings }, candidates, 'Title?', sanitizeGeneratedTitle);
  return { host, run, asked, left, blocks };
}

test('the first usable answer wins, and every try is on record', async () => {
  const { host, run, asked, left } = hostWith({ cheap: { text: '...' }, own: { text: '"A title."' } });
  // The second `cheap` is a duplicate and is dropped, and the thread's own model keeps its third
  // place. `foreign` has no answer listed, so its message is empty; the three dots of `cheap` are
  // text but no usable title.
  const outcome = await run(cheap, foreign, { ...settings }, cheap);
  expect(outcome).toMatchObject({ value: 'A title', authFailed: false });
  expect(outcome.attempts.map(({ attempt, modelId, fallbackReason }) => [attempt, modelId, fallbackReason])).toEqual([
    [1, 'cheap', 'No usable response produced'],
    [2, 'foreign', 'No usable response produced'],
    [3, 'own', null],
  ]);
  expect(asked[0]).toMatchObject({
    readOnly: true,
    allowedTools: [],
    minimalContext: true,
    settings: { ...cheap, thinkingLevel: 'minimal', permissionLevel: 'auto_review' },
  });
  expect(left).toHaveLength(3);

  const chosen = { ...settings, thinkingLevel: 'high', inferenceMode: 'fast' } as const;
  await runOneShotWithCandidates(
    host,
    '/p',
    { settings: chosen, keepsEffort: true },
    [],
    'Ping',
    sanitizeGeneratedTitle,
  );
  // The three prompts of the first run hold the places 0 to 2, so the ping is at 3.
  expect(asked[3]?.settings).toEqual({ ...chosen, permissionLevel: 'auto_review' });
});

test('a question that is called off ends with its session, and no other model is asked', async () => {
  const { host, asked, left } = hostWith({ own: { text: 'A title' } });
  const off = new AbortController();
  host.sendPrompt = async (_path, options) => {
    asked.push(options);
    off.abort();
  };
  const options = { settings, signal: off.signal };
  const run = () => runOneShotWithCandidates(host, '/p', options, [cheap], 'Title?', sanitizeGeneratedTitle);
  // The first run is called off while it sends, after its session was made, so that session must
  // be deleted. The second finds the signal already aborted and makes none, which leaves one
  // prompt and one deletion in all.
  await expect(run()).rejects.toThrow('aborted');
  await expect(run()).rejects.toThrow('aborted');
  expect([asked.length, left.length]).toEqual([1, 1]);
});

test("a rejected account retires its provider, a limit its model, but never the thread's own", async () => {
  const { run, asked, blocks } = hostWith({
    cheap: { issue: { kind: 'authentication', message: 'Sign in again' } },
    own: { error: 'Sign in again' },
    foreign: { issue: { kind: 'quota', message: 'Usage limit reached', retryAt: Date.now() + 100 * HOUR } },
  });
  // `foreign` meets its limit and is held back alone. `cheap` is rejected, which retires provider
  // `p` with `cheaper` in it, so `cheaper` is skipped without a prompt. The thread's own model
  // belongs to `p` as well but is still asked.
  const outcome = await run(foreign, cheap, cheaper);
  expect(outcome).toMatchObject({ value: null, authFailed: true });
  expect(asked.map(({ settings: { modelId } }) => modelId)).toEqual(['foreign', 'cheap', 'own']);
  expect(outcome.attempts[2]?.fallbackReason).toMatch(/^Skipped: provider rejected the account \(authentication/);
  expect([...blocks.keys()]).toEqual([foreign, cheap, cheaper].map(candidateKey));
  // The provider named a time 100 hours away; the verdict has to be capped well below that.
  expect(blocks.get(candidateKey(foreign))?.resetAt).toBeLessThan(Date.now() + 24 * HOUR);

  // `cheap` is still retired, so only the thread's own model is asked: three prompts before and
  // one now.
  await run(cheap);
  expect(asked).toHaveLength(4);
});

test('verdicts outlive the app as long as they hold', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'verdicts-'));
  const filePath = join(folder, 'auxiliary/verdicts.json');
  const open = (maxEntries?: number) => new AuxiliaryVerdictStore({ filePath, log, ...(maxEntries && { maxEntries }) });
  const stored = () => Object.keys(JSON.parse(readFileSync(filePath, 'utf8')).blocks);
  const first = open();
  first.set('late', { resetAt: Date.now() + 2 * HOUR, reason: 'limit' });
  first.set('soon', { resetAt: Date.now() + HOUR, reason: '' });
  first.set('past', { resetAt: Date.now() - 1, reason: '' });
  // The file is written some time after `set`, so the test polls, and a file that is missing or
  // unreadable counts as empty meanwhile. `past` had expired when it was set and must not appear.
  await expect
    .poll(() => {
      try {
        return stored();
      } catch {
        return [];
      }
    })
    .toEqual(['late', 'soon']);

  // With room for one entry, the verdict that holds longest stays. The poll below checks that the
  // file is cut down too.
  const second = open(1);
  await second.ready();
  expect([...second.blocks.keys()]).toEqual(['late']);
  await expect.poll(stored).toEqual(['late']);

  // The time in this entry has not run out, yet an entry without a reason in a file marked as
  // version 2 must not be taken over.
  writeFileSync(filePath, JSON.stringify({ version: 2, blocks: { late: { resetAt: Date.now() + HOUR } } }));
  const third = open();
  await third.ready();
  expect(third.get('late')).toBeUndefined();
  rmSync(folder, { recursive: true });
});
