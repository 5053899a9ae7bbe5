/*
 * Runs ScopeConfirmations against fake windows through the ways a request ends here: an answer, a
 * deadline that passes, and no window to ask in. The steps share one instance and the two arrays
 * that collect sent messages and reports, so their order matters.
 */
import { expect, test } from 'vitest';
import type { ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import type { AutoAnswerReport } from '../../lib/types/auto-answer.ts';
import { ScopeConfirmations } from './scope-confirmations.ts';

test('the first answer from any window counts; no window and no answer in time mean no', async () => {
  const sent: unknown[] = [];
  const page = {
    send: (...message: unknown[]) => void sent.push(message),
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
  };
  // The second page counts as crashed and must be passed over, which is why `sent` holds one
  // message below, not two.
  const windows = { contents: [page, { ...page, isCrashed: () => true }] };
  const reports: AutoAnswerReport[] = [];
  const confirmations = new ScopeConfirmations({
    windows: { all: () => windows.contents.map((contents) => ({ contents })) },
    recordAutoAnswer: (report) => void reports.push(report),
  });
  const request = (requestId: string, ms: number): ScopeConfirmationRequest => ({
    requestId,
    action: 'delete_scope',
    summary: 'delete the scope “A”',
    consequences: [],
    projectId: 'p',
    projectName: 'P',
    scopeBucketId: 's',
    scopeName: 'A',
    threadId: 't',
    threadTitle: 'T',
    dirtyFiles: [],
    unpushedCommits: 0,
    soleCommits: 0,
    hasActiveProcesses: false,
    expiresAt: Date.now() + ms,
  });

  const first = request('1', 60_000);
  const answer = confirmations.requestScopeConfirmation(first);
  expect(sent).toEqual([['scope:agentConfirmation', first]]);
  expect(confirmations.open()).toEqual([first]);
  confirmations.answer('1', true);
  expect(confirmations.open()).toEqual([]);
  // Nothing is pending under '1' any more, so this late refusal can't undo the approval.
  confirmations.answer('1', false);
  expect(await answer).toBe(true);

  // Nobody answers, so the timer does after about 5 ms. It also records the expiry in the same
  // callback, before this await goes on, so the report is there to check.
  expect(await confirmations.requestScopeConfirmation(request('2', 5))).toBe(false);
  expect(reports).toMatchObject([
    {
      id: '2',
      kind: 'scope-confirmation',
      outcome: 'expired',
      entries: [{ prompt: 'delete the scope “A”', options: ['Confirm', 'Cancel'], picked: 'Cancel' }],
    },
  ]);
  // `all` reads this property at each call, so the instance built above now finds no window. With
  // 60 seconds left to run, a prompt false can't come from the timer.
  windows.contents = [];
  expect(await confirmations.requestScopeConfirmation(request('3', 60_000))).toBe(false);
});
