/*
 * Exercises the path of a price from its source to a cost: catalog payloads are normalized, lists
 * are registered, model names are resolved to entries, and tokens are multiplied with the rates of
 * their hour. Most cases use small invented lists, so the expected numbers can be worked out by
 * hand. The last one runs the pricing service on the shipped list, with a storage that only
 * records what is written.
 */
import { expect, it, vi } from 'vitest';
import type { MessageTokens } from '../../lib/types/usage.ts';
import { ModelPrices, type PriceEntry } from './model-price.ts';
import { ModelPricingService } from './model-pricing-service.ts';
import { contextIndex, contextWindowOf, normalizePricingEntries } from './price-catalog.ts';
import { SHIPPED_PRICES } from './shipped-prices.ts';

const entry = (id: string, more: Partial<PriceEntry> = {}): PriceEntry => ({
  id,
  inputUsdPer1M: 3,
  outputUsdPer1M: 15,
  cacheReadUsdPer1M: 0.3,
  cacheWriteUsdPer1M: 3.75,
  reasoningUsdPer1M: 15,
  ...more,
});
const tokens = (counts: Partial<MessageTokens>): MessageTokens => ({
  input: 0,
  output: 0,
  reasoning: 0,
  cacheRead: 0,
  cacheWrite: 0,
  total: 0,
  ...counts,
});

/**
 * The rule passed here replaces the default registry, so only names that begin with "night-" have
 * busy hours, from 06:00 up to 10:00 UTC at double rates.
 */
function pricesOf(...entries: PriceEntry[]): ModelPrices {
  const prices = new ModelPrices([
    {
      match: { kind: 'family', pattern: /^night-/ },
      schedule: { label: 'Busy', windows: [{ startHour: 6, endHour: 10 }], peakMultiplier: 2 },
    },
  ]);
  prices.register({ entries, version: 'v1' });
  return prices;
}

// Each row holds the model, the provider, the registered ids and the id expected. A matching lab
// outranks an exact name, as with lab2. Among equal matches the longer id wins, so the dated name
// finds model-4-5 and not model-4. For "opus" the versions compare as 4.1, 4.5 and 4; the
// eight-digit date is left out, or it would count as part of the version.
it.each<[string, string | undefined, string[], string | undefined]>([
  ['model-4-5[1m]', undefined, ['lab/model-4-5'], 'lab/model-4-5'],
  ['Model-4.5', undefined, ['lab/model-4-5'], 'lab/model-4-5'],
  ['model-4-5-20260101', undefined, ['lab/model-4', 'lab/model-4-5'], 'lab/model-4-5'],
  ['router/lab/model-4-5', undefined, ['lab/model-4-5'], 'lab/model-4-5'],
  ['model-a', 'lab2', ['lab1/model-a', 'lab2/model-a-mini'], 'lab2/model-a-mini'],
  ['model-a:free', undefined, ['lab/model-a'], undefined],
  ['model-a', undefined, ['lab/model-a:free'], undefined],
  ['model-a:free', undefined, ['lab/model-a', 'lab/model-a:free'], 'lab/model-a:free'],
  [
    'opus',
    'anthropic',
    ['anthropic/claude-opus-4-1-20250805', 'anthropic/claude-opus-4-5', 'anthropic/claude-opus-4'],
    'anthropic/claude-opus-4-5',
  ],
  ['unheard-of', undefined, ['lab/model-a'], undefined],
])('finds the price of %s of %s among %j', (modelId, providerId, ids, found) => {
  expect(pricesOf(...ids.map((id) => entry(id))).resolvePrice(modelId, providerId)?.id).toBe(found);
});

it('reckons what tokens cost, never below nothing, at the rates of their hour', () => {
  const rated = entry('lab/day-1', { windows: [{ label: 'Night', multiplier: 0.5, startMinute: 0, endMinute: 360 }] });
  const prices = pricesOf(entry('lab/model-a'), entry('lab/night-1'), rated);
  const at = (hour: number) => Date.UTC(2026, 0, 5, hour);
  const cost = (model: string, counts: Partial<MessageTokens>, hour = 12) =>
    prices.estimateModelCost(model, undefined, tokens(counts), at(hour));
  expect(cost('model-a', { input: 1_000_000, output: 1_000_000 })).toMatchObject({
    costUsd: 18,
    entryId: 'lab/model-a',
    window: null,
    priceVersion: 'v1',
  });
  // Uncached input would be 1,000 - 1,500 = -500 and counts as 0, which leaves 1,500 cached tokens
  // at 0.3 per million.
  expect(cost('model-a', { input: 1_000, cacheRead: 1_500 })?.costUsd).toBe(0.00045);
  expect(cost('night-1', { input: 1_000_000 }, 7)).toMatchObject({
    costUsd: 6,
    rates: { inputUsdPer1M: 6 },
    window: { label: 'Busy', multiplier: 2, rated: true },
  });
  // The end hour is outside the window, so at 10:00 the plain rate of 3 applies again.
  expect(cost('night-1', { input: 1_000_000 }, 10)).toMatchObject({ costUsd: 3, window: null });
  // Minute 180 lies within the entry's own window of 0 to 360, so 3 is halved.
  expect(cost('day-1', { input: 1_000_000 }, 3)).toMatchObject({ costUsd: 1.5, window: { label: 'Night' } });
  expect(prices.estimateModelCost('model-a', undefined, undefined)).toBeNull();
});

it("takes only makers' prices and unambiguous windows from the catalog", () => {
  const payload = {
    models: [
      { id: 'lab/a', reference: { official: true, input: 2, output: 8 } },
      { id: 'shop/a', reference: { official: false, input: 1, output: 1 } },
      { id: 'lab/b', reference: { official: true, input: 2 } },
      'junk',
    ],
  };
  // An entry needs an official reference with both rates, so only the first one is left.
  expect(normalizePricingEntries(payload)).toEqual([
    entry('lab/a', {
      official: true,
      inputUsdPer1M: 2,
      outputUsdPer1M: 8,
      cacheReadUsdPer1M: 0,
      cacheWriteUsdPer1M: 2.5,
      reasoningUsdPer1M: 8,
    }),
  ]);
  const index = contextIndex([
    { id: 'x/a', contextWindow: 100 },
    { id: 'y/a', contextWindow: 200 },
    { id: 'x/b', contextWindow: 300 },
  ]);
  const windowOf = (id: string, providerId: string) =>
    contextWindowOf(index, { id, providerId, name: id, reasoning: false, toolcall: true });
  // Two labs list "a" with different windows, so a provider that is neither gets none; "b" has
  // just one.
  expect([windowOf('a', 'x'), windowOf('a', 'z'), windowOf('b', 'z')]).toEqual([100, undefined, 300]);
});

it('prices a model by the list that comes with the app only where that provider answers', async () => {
  const prices = new ModelPrices();
  const written: unknown[] = [];
  const storage = { root: '/nowhere', write: async (_path: string, value: unknown) => void written.push(value) };
  const publishedAt = async () => Date.UTC(2026, 11, 11);
  const shipped = { ...SHIPPED_PRICES, publishedAt };
  new ModelPricingService({ storage, prices, shipped }).start();
  // The service registers prices before it writes them, so a recorded write means that they can be
  // looked up.
  await vi.waitFor(() => expect(written).toHaveLength(1), 20_000);
  expect(prices.pricesOf).toBe('2026-12-11');
  expect(prices.resolvePrice('gpt-5.5', 'openai')).toMatchObject({ id: 'openai/gpt-5.5', inputUsdPer1M: 5 });
  expect(['tdl-lab', 'ollama', ''].map((provider) => prices.resolvePrice('gpt-5.5', provider))).toEqual([
    null,
    null,
    null,
  ]);
  // In a list of providers' prices only exact names count, so sharing a beginning with gpt-5.5 is
  // not enough.
  expect(prices.resolvePrice('gpt-5.5-of-tomorrow', 'openai')).toBeNull();
  expect(await SHIPPED_PRICES.publishedAt()).toBeGreaterThan(Date.UTC(2026, 0, 1));
});
