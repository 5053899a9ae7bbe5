/*
 * Checks when Quotas asks again and when it drops an expired sign-in, against a fake api that
 * counts its calls. The first test feeds prepared readings one by one and also plays an agent
 * event; the second checks that forget touches one agent only.
 */
import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AccountUsageReading } from '../../lib/types/providers/account-usage.ts';
import { quotaKey, Quotas } from './quotas.ts';

const EXPIRED: AccountUsageReading = { rateLimits: [], reauthenticationRequired: true };
const WEEK = { id: 'week', label: 'Weekly limit', usedPercent: 20 };
const owner = { harnessId: 'codex', providerId: 'openai' };

test('a sign-in has expired only until the next one, however that is heard of', async () => {
  // Each call takes the next reading; undefined is filtered out and so becomes an empty answer.
  const readings: (AccountUsageReading | undefined)[] = [EXPIRED, { rateLimits: [WEEK] }, EXPIRED, undefined, EXPIRED];
  let hear: (event: unknown) => void = () => undefined;
  const invoke = vi.fn(async () => [readings.shift()].filter(Boolean));
  // Keeps the listener that the constructor registers, so that the test can send an event itself.
  const api = { invoke, on: (_: string, listener: typeof hear) => (hear = listener) };
  const quotas = new Quotas(api as unknown as PageApi, () => owner);
  const isExpired = () => quotas.known.get().get(quotaKey(owner))?.reauthenticationRequired === true;

  await quotas.refresh(owner);
  expect(isExpired()).toBe(true);
  // Asks again without force, since an expired reading is not remembered as fresh.
  await quotas.refresh(owner);
  expect(isExpired()).toBe(false);
  // What is known of a limit serves for a while.
  await quotas.refresh(owner);
  expect(invoke).toHaveBeenCalledTimes(2);

  // A key has no limits to tell.
  await quotas.refresh(owner, true);
  expect(isExpired()).toBe(true);
  await quotas.refresh(owner);
  expect(isExpired()).toBe(false);

  // Force is needed here: the empty answer before counts as fresh.
  await quotas.refresh(owner, true);
  expect(isExpired()).toBe(true);
  hear({ type: 'usage.updated', sessionId: 's', rateLimits: [WEEK] });
  expect(isExpired()).toBe(false);
});

test('whoever signs in next has limits of their own', async () => {
  const invoke = vi.fn(async () => [{ rateLimits: [WEEK] }]);
  const quotas = new Quotas({ invoke, on: vi.fn() } as unknown as PageApi, () => owner);
  const other = { harnessId: 'claude-code', providerId: 'anthropic' };
  await Promise.all([quotas.refresh(owner), quotas.refresh(other)]);
  quotas.forget(owner.harnessId);
  expect([...quotas.known.get().keys()]).toEqual([quotaKey(other)]);
  await Promise.all([quotas.refresh(owner), quotas.refresh(other)]);
  // Two calls at first, then one more for the forgotten owner; the other is still fresh.
  expect(invoke).toHaveBeenCalledTimes(3);
});
