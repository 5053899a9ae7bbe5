/*
 * Checks how `HarnessAccounts` ends a sign-in and a sign-out, with a fake `PageApi` that records
 * the calls of interest.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { HarnessAccount } from '../../lib/types/harness.ts';
import type { Notices } from '../state/notices.ts';
import { HarnessAccounts } from './harness-accounts.ts';

// A named provider settles it. Without one, exit code 0 counts only if the agent cannot tell, so
// `error` is finalized and `unauthenticated` discarded; with -1 `error` is discarded too. The
// space after `new` in the second row comes from joining an undefined provider.
test.each([
  [0, 'authenticated', [{ id: 'a', providerId: 'openai', label: 'OpenAI' }], 'finalizePending new openai'],
  [0, 'error', [], 'finalizePending new '],
  [0, 'unauthenticated', [], 'discardPending new'],
  [-1, 'error', [], 'discardPending new'],
])('after a sign-in that ended with %i the agent says %s', async (exitCode, state, accounts, outcome) => {
  const calls: string[] = [];
  const answers: Record<string, unknown> = {
    beginLogin: { accountId: 'new' },
    getAuthStatus: { state, accounts },
    list: [],
  };
  const api = {
    invoke: async (channel: string, ...args: unknown[]) => {
      const name = channel.split(':')[1] ?? '';
      if (name.endsWith('Pending')) calls.push([name, ...args].join(' '));
      return answers[name];
    },
  } as unknown as PageApi;
  const notices = { attempt: (work: () => unknown) => work() } as Notices;
  await new HarnessAccounts(api, notices).signIn('codex', async () => exitCode);
  expect(calls).toEqual([outcome]);
});

test.each(['managed', 'legacy-default'] as const)(
  'an account (%s) whose agent is no longer there',
  async (containerKind) => {
    const calls: string[] = [];
    const api = {
      invoke: async (channel: string) => {
        calls.push(channel);
        if (channel.endsWith('logout')) throw new Error('codex is not installed');
        return [];
      },
    } as unknown as PageApi;
    // Here a failure is swallowed, so that `signOut` comes to its end when the logout error is
    // thrown again for `legacy-default`. For `managed` the error is ignored and the account
    // removed.
    const notices = { attempt: (work: () => Promise<unknown>) => work().catch(() => undefined) } as unknown as Notices;
    const account = { id: 'a', harnessId: 'codex', providerId: 'openai', containerKind } as HarnessAccount;
    await new HarnessAccounts(api, notices).signOut(account);
    expect(calls.includes('providerAccounts:remove')).toBe(containerKind === 'managed');
  },
);
