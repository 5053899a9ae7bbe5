/*
 * These tests pin how Codex's raw counts become the app's usage figures and account limits. They
 * feed in both spellings of the counts, snake case and camel case, along with gaps and values out
 * of range. The last one follows a remote run through its record mapper, where running totals have
 * to be turned into the share of one run.
 */
import { expect, test } from 'vitest';
import { mergeSessionMessages } from '../cli-session.ts';
import { mapCodexRateLimits, mapCodexUsage, rateLimitLabel, sumOfUsage } from './codex-usage.ts';
import { elsewhere } from './elsewhere.ts';

test('counts of a finished run, and of a conversation with its total', () => {
  // Cached tokens are part of the input, so 1200 less 1000 leaves 200 uncached. Counts that were
  // not given stay null and don't become 0.
  const run = mapCodexUsage({ input_tokens: 1200, cached_input_tokens: 1000, output_tokens: 50 });
  expect(run).toMatchObject({
    contextUsed: 1200,
    normalizedUsage: {
      uncachedInput: 200,
      cachedInput: 1000,
      output: 50,
      reasoning: null,
      rawTotal: null,
      totalSemantics: 'unavailable',
    },
  });
  expect(run).not.toHaveProperty('aggregateTokens');
  // More cached than input would give 100 - 150 = -50, which is held at 0. The turn's total is the
  // 120 of its last part, not the conversation's 900.
  const last = { inputTokens: 100, cachedInputTokens: 150, outputTokens: 20, totalTokens: 120 };
  const turn = mapCodexUsage({ tokenUsage: { last, total: { totalTokens: 900 }, modelContextWindow: 1000 } });
  expect(turn).toMatchObject({
    aggregateTokens: { input: 100, cacheRead: 150, total: 120 },
    normalizedUsage: { uncachedInput: 0 },
    contextWindow: 1000,
  });
  // Spent tokens add up, 120 + 120 = 240, but the context in use stays at 100, and two unknown
  // reasoning counts remain null.
  expect(sumOfUsage(turn, turn!)).toMatchObject({
    aggregateTokens: { total: 240 },
    normalizedUsage: { output: 40, reasoning: null },
    contextUsed: 100,
  });
  // An empty last part falls back to the total, and a context count that is given outright is
  // taken as it is.
  expect(mapCodexUsage({ tokenUsage: { last: {}, total: last, contextUsed: 7 } })).toMatchObject({
    aggregateTokens: { total: 120 },
    contextUsed: 7,
  });
  // A window size alone is no usage.
  expect(mapCodexUsage({ model_context_window: 5 })).toBeUndefined();
});

test("an account's windows, credits and saved resets", () => {
  // 10,080 minutes are seven days, and 2,880 are two. 90 is no whole number of hours and stays in
  // minutes; without a duration the fallback label is used.
  expect(
    [300, 10_080, 2_880, 120, 90, undefined].map((windowDurationMins) =>
      rateLimitLabel({ windowDurationMins }, 'Primary limit'),
    ),
  ).toEqual(['5-hour limit', 'Weekly limit', '2-day limit', '2-hour limit', '90-minute limit', 'Primary limit']);
  const credit = { status: 'available', expiresAt: null };
  // Percentages are held between 0 and 100, and a reset at 60 seconds becomes 60,000 milliseconds.
  // The empty secondary window yields no entry. Of the resets, the first "a" wins over its
  // duplicate and the used "b" is dropped, while the stated count of 2 stays.
  expect(
    mapCodexRateLimits({
      rateLimits: { planType: 'pro' },
      rateLimitsByLimitId: {
        codex: {
          primary: { usedPercent: 130, resetsAt: 60, windowDurationMins: 300 },
          secondary: {},
          credits: { hasCredits: true, balance: '12.50' },
        },
        spark: { limitName: 'Spark', primary: { usedPercent: -5 } },
      },
      rateLimitResetCredits: {
        availableCount: 2,
        credits: [
          { ...credit, id: 'a' },
          { ...credit, id: 'a', expiresAt: 5 },
          { ...credit, id: 'b', status: 'used' },
        ],
      },
    }),
  ).toEqual({
    rateLimits: [
      { id: 'codex:codex:primary', label: '5-hour limit', usedPercent: 100, resetsAt: 60_000, windowMinutes: 300 },
      { id: 'codex:spark:primary', label: 'Spark · Primary limit', usedPercent: 0, model: 'Spark' },
    ],
    credits: { hasCredits: true, balance: 12.5, planType: 'pro' },
    bankedResets: { availableCount: 2, credits: [{ id: 'a', expiresAt: null }] },
  });
  // A balance that is no number is left out, and an empty list of resets without a count yields no
  // entry for them.
  expect(
    mapCodexRateLimits({
      rateLimitsByLimitId: {},
      rateLimits: { credits: { balance: 'much' } },
      rateLimitResetCredits: { credits: [] },
    }),
  ).toEqual({ rateLimits: [], credits: {} });
});

test('a run on another machine used what came on top of the runs before it', () => {
  // Both are running totals. The run's own share is the difference: 200 - 100 = 100 input, of
  // which 80 - 40 = 40 is cached and 60 is not.
  const usage = { input_tokens: 200, cached_input_tokens: 80, output_tokens: 40, reasoning_output_tokens: 24 };
  const usedSoFar = { input_tokens: 100, cached_input_tokens: 40, output_tokens: 20, reasoning_output_tokens: 12 };
  const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0, usedSoFar };
  const records = elsewhere.records?.(session, { id: 'run', root: '/' });
  const answer = records?.map({ type: 'item.completed', item: { id: 'a', type: 'agent_message', text: 'Done' } });
  mergeSessionMessages(session, answer?.messages ?? [], undefined, 'codex');
  expect(records?.map({ type: 'turn.completed', usage })?.events?.at(-1)).toEqual({
    type: 'message.completed',
    sessionId: 's',
    messageId: expect.any(String),
    normalizedUsage: expect.objectContaining({ uncachedInput: 60, cachedInput: 40, output: 20, reasoning: 12 }),
  });
  // The session now holds the new total, so that a further run is measured from 200 and not from
  // 100.
  expect(session.usedSoFar).toEqual(usage);
});
