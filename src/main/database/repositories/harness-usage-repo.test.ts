/*
 * Runs the usage repository against a test database, and the calendar range helper by itself. Each
 * database test builds a fresh fixture, records events without waiting, then calls
 * flushPendingWrites before it reads, since the writes and the adding up of thread totals go on in
 * the background. What is read back is either the single event rows, the totals by harness and
 * provider, or the analytics over a range. The expected sums all follow from the defaults of one
 * shared event builder.
 */
import { expect, it, vi } from 'vitest';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { UsageEvent } from '../../../lib/types/usage.ts';
import { testDatabase } from '../test-database.ts';
import { HarnessUsageRepo } from './harness-usage-repo.ts';
import { efficiencyKpisForThread, readLocalUsage, rollingActivityRange } from './usage-analytics.ts';

/**
 * Months count from zero here, so this is noon UTC on 3 February 2026.
 */
const NOW = Date.UTC(2026, 1, 3, 12);
const DAY = 86_400_000;
const silent = { dev: vi.fn<() => void>(), info: () => {}, error: vi.fn<() => void>() };

/**
 * The id also serves as turn and call id, so events with different ids are separate turns unless a
 * test says otherwise. By default an event costs 0.5 and holds 60 + 40 + 10 = 110 tokens, on which
 * the sums below rest.
 */
function event(id: string, change: Partial<UsageEvent> = {}): UsageEvent {
  return {
    id,
    threadId: 't1',
    parentTurnId: id,
    featureCallId: id,
    attempt: 1,
    feature: 'main',
    harnessId: 'codex',
    providerId: 'openai',
    modelId: 'm1',
    thinkingLevel: null,
    utilityId: null,
    rawProviderUsage: { n: 1 },
    tokens: { uncachedInput: 60, cachedInput: 40, cacheWrite: null, output: 10, reasoning: null },
    rawTotal: null,
    totalSemantics: 'unavailable',
    costUsd: 0.5,
    costStatus: 'known',
    pricingProvenance: { source: 'provider', currency: 'USD', capturedAt: NOW },
    toolFeeUsd: null,
    success: true,
    retryCause: null,
    durationMs: 1500.7,
    createdAt: NOW,
    ...change,
  };
}

/**
 * The project and thread rows must exist first: an event of t1 gets its project from them, and one
 * of an unknown thread is stored without a project. Prices pass through unchanged.
 */
async function fixture() {
  const database = await testDatabase();
  database.run(
    "INSERT INTO projects (id, name, path, source, provider_id, workflow_id, thread_limit, created_at, updated_at) VALUES ('p1', 'Garden', '/g', 'local', '', '', 20, 1, 1)",
  );
  database.run(
    "INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity) VALUES ('t1', 'p1', '', 'Beds', 'created', 1, 1, 1)",
  );
  return { database, repo: new HarnessUsageRepo(database, { reconcileCost: (event) => event, log: silent }) };
}

const NO_TOKENS = { uncachedInput: null, cachedInput: null, cacheWrite: null, output: null, reasoning: null };
const unpriced = { costUsd: null, costStatus: 'unavailable', pricingProvenance: null } as const;

it('keeps one row for each call, and the newest for a turn that ends again', async () => {
  const { database, repo } = await fixture();
  using _ = database;
  repo.recordEvent(event('a', { feature: 'title' }));
  // Same id as the event before, so it is ignored and the cost stays 0.5 rather than 9.
  repo.recordEvent(event('a', { feature: 'title', costUsd: 9 }));
  repo.recordReplacingEvent(event('message:t', { parentTurnId: 't', featureCallId: 't' }));
  repo.recordReplacingEvent(
    event('message:t', { parentTurnId: 't', featureCallId: 't', feature: 'assignment', costUsd: 2, threadId: 'gone' }),
  );
  // Refused by the table: the reading before it stays.
  repo.recordReplacingEvent(
    event('message:t', { parentTurnId: 't', featureCallId: 't', feature: 'assignment', ...unpriced, costUsd: 3 }),
  );
  await repo.flushPendingWrites();
  // The replaced row has another feature than the first one, so it was found by its id. Durations
  // lose their fraction: 1500.7 is stored as 1500.
  expect(
    database.all(
      'SELECT id, feature, cost_usd, tokens_total, duration_ms, project_id, project_name FROM usage_events ORDER BY id',
    ),
  ).toEqual([
    {
      id: 'a',
      feature: 'title',
      cost_usd: 0.5,
      tokens_total: 110,
      duration_ms: 1500,
      project_id: 'p1',
      project_name: 'Garden',
    },
    {
      id: 'message:t',
      feature: 'assignment',
      cost_usd: 2,
      tokens_total: 110,
      duration_ms: 1500,
      project_id: null,
      project_name: null,
    },
  ]);
  // A refused write throws nothing to the caller; the log is the only trace of it.
  expect(silent.dev).toHaveBeenCalledWith('Failed to replace usage event; dropping telemetry', expect.anything());
});

it('adds up what a thread has spent, each turn once, also after its records were cleared', async () => {
  const { database, repo } = await fixture();
  using _ = database;
  const settle = (turn: string, change: Partial<UsageEvent>) =>
    repo.recordReplacingEvent(event(`message:${turn}`, { parentTurnId: turn, featureCallId: turn, ...change }));
  const estimated = {
    costStatus: 'estimated',
    pricingProvenance: { source: 'model_catalog', currency: 'USD', capturedAt: 1 },
  } as const;
  settle('a', { modelId: 'small', createdAt: 3_000, durationMs: 2_000 });
  settle('b', { modelId: 'large', createdAt: 5_000, costUsd: 0.25 });
  // It went on, and settles again with all that it used.
  settle('b', { modelId: 'large', createdAt: 9_000, costUsd: 1, durationMs: 4_000, ...estimated });
  // After a start, less may be known of a turn that broke off.
  settle('b', { ...unpriced, tokens: NO_TOKENS });
  // With neither tokens nor a price, this turn adds nothing to the totals, not even to the
  // unpriced events.
  settle('failed', { ...unpriced, tokens: NO_TOKENS });
  repo.recordEvent(
    event('helper', { feature: 'subagent', modelId: 'small', createdAt: 4_000, durationMs: 0, ...unpriced }),
  );
  repo.recordEvent(event('picture', { feature: 'image_descriptor', providerId: 'eyes' }));
  repo.recordEvent(event('plan', { feature: 'ephemeral', providerId: 'eyes' }));
  // Neither the title nor the tool call below may count towards the thread; the title's cost of 9
  // would show at once.
  repo.recordEvent(event('title', { feature: 'title', costUsd: 9 }));
  repo.recordEvent(event('tool', { feature: 'web', utilityId: 'web', ...unpriced }));
  await repo.flushPendingWrites();
  // Turns a and b and the helper make three messages: 3 × 110 = 330 tokens, 0.5 + 1 for cost,
  // 2,000 + 4,000 + 0 ms. First use is when a began, 3,000 − 2,000 = 1,000. Only the helper lacks
  // a price.
  const codex = {
    harnessId: 'codex',
    providerId: 'openai',
    modelId: 'large',
    messageCount: 3,
    costUsd: 1.5,
    tokens: { input: 300, cacheRead: 120, output: 30, reasoning: 0, total: 330 },
    durationMs: 6_000,
    firstUsedAt: 1_000,
    lastUsedAt: 9_000,
    pricedCostEvents: 2,
    unavailableCostEvents: 1,
    estimatedCostEvents: 1,
    models: [
      { modelId: 'large', messageCount: 1, costUsd: 1 },
      { modelId: 'small', messageCount: 2, costUsd: 0.5 },
    ],
  };
  // Picture and plan at 0.5 each. They come first because their time, NOW, is later than 9,000.
  const others = { providerId: 'eyes', costUsd: 1, models: [{ modelId: 'm1', messageCount: 2 }] };
  expect(repo.listByThread('p1', 't1')).toMatchObject([others, codex]);
  expect(repo.listByThread('p2', 't1')).toEqual([]);

  await repo.clearLedgerRecords('agentResponses', { startAt: 0, endAt: NOW + 1 });
  expect(repo.listByThread('p1', 't1')).toMatchObject([others, codex]);
  // The row of b is gone from the ledger, yet its old share must still be taken out of the totals:
  // 1.5 − 1 + 2 = 2.5, with the count still 3.
  settle('b', { modelId: 'large', createdAt: 9_500, costUsd: 2 });
  await repo.flushPendingWrites();
  expect(repo.listByThread('p1', 't1')).toMatchObject([others, { costUsd: 2.5, messageCount: 3, lastUsedAt: 9_500 }]);

  // What an agent had used when the app broke off is unknown, which is not nothing.
  settle('cut', { ...unpriced, tokens: NO_TOKENS, createdAt: 9_600, retryCause: CRASHED_TURN_MESSAGE });
  await repo.flushPendingWrites();
  // Unlike the failed turn above, one with the crash message as its cause counts as unpriced, so 1
  // becomes 2.
  expect(repo.listByThread('p1', 't1')).toMatchObject([others, { costUsd: 2.5, unavailableCostEvents: 2 }]);
});

it('reads and clears the usage of a range, models apart from tools', async () => {
  const { database, repo } = await fixture();
  using _ = database;
  const range = { startAt: NOW - DAY, endAt: NOW + 1 };
  repo.recordEvent(event('turn'));
  repo.recordEvent(event('failed', { success: false, ...unpriced }));
  repo.recordEvent(event('search', { feature: 'web', utilityId: 'tdl:web', ...unpriced }));
  repo.recordEvent(event('tool', { feature: 'image_descriptor', utilityId: 'tdl:image_descriptor', ...unpriced }));
  repo.recordEvent(event('picture', { feature: 'image_descriptor', modelId: 'eyes' }));
  // The end of a range is exclusive, so an event exactly at endAt lies outside it.
  repo.recordEvent(event('after', { createdAt: range.endAt }));
  repo.recordEvent(event('before', { createdAt: range.startAt - 30 * DAY }));
  await repo.flushPendingWrites();
  const usage = await readLocalUsage(repo, range, new Date(NOW));
  // Turn, failed and picture are the three model events: 3 × 110 tokens, and 0.5 + 0.5 for cost as
  // failed has no price. Of the two main events one succeeded, hence 0.5; 40 of every 100 input
  // tokens were cached, hence 0.4.
  expect(usage).toMatchObject({
    totals: { events: 3, tokens: 330, costUsd: 1, uncachedInput: 180, cachedInput: 120, failures: 1 },
    coverage: { knownUsd: 1, unavailableEvents: 1 },
    efficiency: { turns: 1, costPerTurnUsd: 0.5, cachedInputShare: 0.4, successShare: 0.5 },
    models: [{ id: 'm1', harnessId: 'codex', providerId: 'openai', events: 2 }, { id: 'eyes' }],
    projects: [{ id: 'p1', name: 'Garden' }],
    utilities: [{ id: 'tdl:image_descriptor' }, { id: 'tdl:web', events: 1 }],
    features: [{ id: 'image_descriptor', costUsd: 0.5 }, { id: 'main' }, { id: 'web' }],
  });
  expect(usage.days).toMatchObject([{ events: 3, tokens: 330, costUsd: 1, estimatedUsd: 0 }]);
  // An unknown price stays null, as 0 would read as free.
  expect(usage.utilities[0]?.costUsd).toBeNull();
  // Activity reaches back beyond the range: the second day is that of the event 31 days before
  // NOW.
  expect(usage.activity.days).toHaveLength(2);
  // Without turns the ratios are null, not a division by zero.
  expect(await efficiencyKpisForThread(repo, 'nobody')).toMatchObject({
    turns: 0,
    costPerTurnUsd: null,
    successShare: null,
  });

  // Search and tool carry a utility id and go here; the picture has the same feature as tool but
  // no utility id, so it goes with the model answers.
  expect(await repo.clearLedgerRecords('utilities', range)).toEqual({ ok: true, deleted: 2 });
  expect(await repo.clearLedgerRecords('agentResponses', range)).toEqual({ ok: true, deleted: 3 });
  expect(database.all('SELECT id FROM usage_events ORDER BY id')).toEqual([{ id: 'after' }, { id: 'before' }]);
});

it('ends the calendar today, or with a range from before it', () => {
  const now = new Date(2026, 1, 3, 15);
  // Today counts whole, up to the next local midnight, and the window spans 365 days.
  expect(rollingActivityRange({ startAt: 0, endAt: now.getTime() }, now)).toEqual({
    startAt: new Date(2025, 1, 4).getTime(),
    endAt: new Date(2026, 1, 4).getTime(),
  });
  const old = new Date(2024, 5, 1).getTime();
  // Again 365 days: 29 February 2024 lies between, so the start is 2 June and not 1 June.
  expect(rollingActivityRange({ startAt: 0, endAt: old }, now)).toEqual({
    startAt: new Date(2023, 5, 2).getTime(),
    endAt: old,
  });
});
