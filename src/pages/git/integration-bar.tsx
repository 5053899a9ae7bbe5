import type { ReactNode } from 'react';
import type { GitTerminalWork, PrResolveSession } from '../../lib/types/source-control/git.ts';
import { FailureWithStep, sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { count } from '../ui/count.ts';
import { Decide } from '../ui/patterns/frame.tsx';
import { someOf } from '../scopes/scope-facts.ts';
import { leavingBranch, switchTo } from './branch-actions.ts';
import { committingMarkers, markedIn } from './change-actions.ts';
import type { Checkout, GitProps } from './checkout.ts';

const TERMINAL_WORK: Readonly<Record<GitTerminalWork, string>> = {
  am: 'Applying patches.',
  'cherry-pick': 'Cherry-picking.',
  revert: 'Reverting.',
};
const LOSS = 'What you have resolved or staged since it began is lost.';

/** What git has left unfinished, and the ways to end it. `children` is the next step while files are conflicted. */
export function IntegrationBar({ checkout, snapshot: { status }, children }: GitProps & { children?: ReactNode }) {
  const { api, projectId, scope } = checkout;
  const { conflictState, underWay, conflicted, mergeMessage, prResolveSession } = status;
  const isBusy = useStore(checkout.busy) !== null;
  const left = conflicted.length > 0 && `${count(conflicted.length, 'file has', 'files have')} conflicts.`;
  const marked = markedIn(status);
  const note = left || (marked.length > 0 && `Staged with conflict markers: ${someOf(marked)}.`);
  const risky = (label: string, text: string, doing: string, work: () => Promise<unknown>) => (
    <button
      type="button"
      className="quiet"
      disabled={isBusy}
      onClick={() => checkout.askThen(`${label}?`, text, label, () => checkout.act(doing, work))}
    >
      {label}
    </button>
  );
  if (underWay) {
    const ways = `In a terminal, git ${underWay} --continue goes on, and git ${underWay} --abort takes it back.`;
    return (
      <Decide question={TERMINAL_WORK[underWay]} note={left ? `${left} ${ways}` : ways}>
        {left && children}
      </Decide>
    );
  }
  if (conflictState === 'merge') {
    return (
      <Decide
        question={`${mergeMessage?.split('\n')[0]?.replace(/^Merge /, 'Merging ') || 'Merging'}.`}
        note={note || 'No conflict is left: commit to finish.'}
      >
        {risky('Abort the merge', `The branch is as it was before the merge. ${LOSS}`, 'Aborting', () =>
          api.invoke('git:abortMerge', projectId, scope),
        )}
        {left && children}
      </Decide>
    );
  }
  if (conflictState === 'rebase') {
    return (
      <Decide question="Rebasing." note={note || 'No conflict is left.'}>
        {risky(
          'Abort the rebase',
          'The branch is as it was before the rebase. Whatever you have resolved, changed or committed since it began is lost.',
          'Aborting',
          () => api.invoke('git:abortRebase', projectId, scope),
        )}
        {risky(
          'Skip this commit',
          'The commit is left out of the branch, unless git has made it already. All uncommitted changes are lost.',
          'Skipping',
          () => api.invoke('git:rebaseAction', projectId, 'skip', scope),
        )}
        {left ? (
          children
        ) : (
          <button
            type="button"
            className="primary"
            disabled={isBusy}
            onClick={() =>
              committingMarkers(checkout, () =>
                checkout.act('Rebasing', () => api.invoke('git:rebaseAction', projectId, 'continue', scope)),
              )
            }
          >
            Continue
          </button>
        )}
      </Decide>
    );
  }
  if (left) return <Decide question={left}>{children}</Decide>;
  return prResolveSession && <FinishPullRequest checkout={checkout} session={prResolveSession} isBusy={isBusy} />;
}

function FinishPullRequest({
  checkout,
  session,
  isBusy,
}: {
  checkout: Checkout;
  session: PrResolveSession;
  isBusy: boolean;
}) {
  const { api, projectId, scope } = checkout;
  const { remote, pullNumber, baseBranch, headBranch, returnBranch } = session;
  const options = { remote, pullNumber, baseBranch, headBranch, returnBranch };
  const takeIn = () => checkout.act('Merging', () => api.invoke('git:preparePrResolve', projectId, options, scope));
  const push = async () => {
    try {
      await api.invoke('git:finishPrResolve', projectId, options, scope);
    } catch (error) {
      if (!sentenceOf(error).includes('[rejected]')) throw error;
      const message = `Somebody has pushed to ${headBranch} meanwhile. Merge that in, then push again.`;
      throw new FailureWithStep(message, { label: 'Merge it in', run: () => void takeIn() });
    }
  };
  const finish = () => checkout.act('Pushing', push);
  const home = checkout.snapshot?.branches.find(({ kind, name }) => kind === 'local' && name === returnBranch);
  return (
    <Decide
      question={`Resolving pull request #${pullNumber}.`}
      note={`Its commits go to ${headBranch} on ${remote}; then you are back on ${returnBranch}.`}
    >
      {home && (
        <button type="button" className="quiet" disabled={isBusy} onClick={() => switchTo(checkout, home)}>
          Back to {returnBranch}
        </button>
      )}
      <button type="button" className="primary" disabled={isBusy} onClick={() => void leavingBranch(checkout, finish)}>
        Push and finish
      </button>
    </Decide>
  );
}
