/*
 * Checks how the token usage, cost and times of several responses merge into one turn, how the
 * last context size is found, and how stored times return to reloaded messages. `usage` and
 * `response` fill in neutral defaults, so each case states just the fields it is about.
 */
import { expect, test } from 'vitest';
import { aggregateTurnUsage, lastContextUsed, preserveMirrorToolStamps } from './turn-usage.ts';
import type { AgentMessage, ToolPart } from '../types/agent-message.ts';
import type { NormalizedUsage } from '../types/usage.ts';

/**
 * Categories start as null, meaning not reported, which the sums must keep apart from zero.
 */
const usage = (fields: Partial<NormalizedUsage>): NormalizedUsage => ({
  uncachedInput: null,
  cachedInput: null,
  cacheWrite: null,
  output: null,
  reasoning: null,
  rawProviderUsage: {},
  rawTotal: null,
  totalSemantics: 'unavailable',
  ...fields,
});
const response = (createdAt: number, fields: Partial<AgentMessage>): AgentMessage => ({
  id: `${createdAt}`,
  role: 'assistant',
  parts: [],
  createdAt,
  ...fields,
});

test('a context is as full as the last answer told, until it is cleared', () => {
  const part = { id: 'p', messageID: '3', type: 'compaction', auto: false, isCleared: true } as const;
  const said = [response(1, { contextUsed: 90 }), response(2, {}), response(3, { parts: [part] })];
  // The second response tells no size, so the search goes back to 90. In the full list the
  // clearance is met first and hides that figure.
  expect([lastContextUsed(said.slice(0, 2)), lastContextUsed(said)]).toEqual([90, undefined]);
});

test('a turn costs what all its responses cost together', () => {
  const estimate = { source: 'model_catalog', currency: 'USD', capturedAt: 1 } as const;
  const step = { id: 's', messageID: 'm', type: 'step-finish', reason: 'stop', cost: 0.5 } as const;
  const turn = aggregateTurnUsage([
    response(10, {
      completedAt: 20,
      cost: 1,
      normalizedUsage: usage({ output: 5, rawTotal: 9, totalSemantics: 'includes_cache' }),
    }),
    response(20, { cost: 2, costProvenance: estimate, normalizedUsage: usage({ output: 7 }) }),
    response(30, { completedAt: 45, parts: [step, { ...step, id: 's2', normalizedUsage: usage({ output: 3 }) }] }),
    { id: 'u', role: 'user', parts: [], createdAt: 1 },
  ]);
  // Costs are 1 + 2 + two steps of 0.5 = 4, and one estimate makes the whole an estimate. Output
  // is 5 + 7 + 3 = 15, the 3 coming from a step. Only one of the three usages has a raw total, so
  // none is given. The user message at 1 does not move the start.
  expect(turn).toMatchObject({
    startedAt: 10,
    completedAt: 45,
    cost: { costUsd: 4, costStatus: 'estimated', pricingProvenance: estimate },
    normalizedUsage: { output: 15, cachedInput: null, rawTotal: null, totalSemantics: 'unavailable' },
  });
  // Without any price the cost is null, not zero.
  expect(aggregateTurnUsage([response(1, {})]).cost).toEqual({
    costUsd: null,
    costStatus: 'unavailable',
    pricingProvenance: null,
  });
});

test('a reloaded message gets back the times its harness does not tell, and keeps its own', () => {
  const tool = (id: string, start?: number): ToolPart => ({
    id,
    messageID: 'm',
    type: 'tool',
    callID: id,
    tool: 'Bash',
    state: { status: 'completed', input: {}, ...(start !== undefined && { time: { start } }) },
  });
  const reloaded = [response(1, { parts: [tool('a'), tool('b', 9)] })];
  preserveMirrorToolStamps([response(1, { parts: [tool('a', 1), tool('b', 2)] })], reloaded);
  // Part `a` had no start and takes the stored 1; `b` keeps its own 9 although 2 is stored.
  expect(reloaded[0]?.parts).toEqual([tool('a', 1), tool('b', 9)]);
});
