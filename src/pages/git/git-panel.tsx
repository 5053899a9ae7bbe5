/*
 * Shows the checkout of a thread in the dock, with its branch, its changes, the latest commits and
 * the form for a new one. Whatever needs more room goes through openGit at the same place: a
 * chosen change, a commit, the history or the resolving of conflicts. All parts draw from one
 * snapshot. If there is none, only the missing state is shown, and a failure that leaves a
 * snapshot stands above the rest.
 */
import type { DockProps } from '../feature.ts';
import { keyOfPlace, placeOfThread } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { Mark } from '../ui/mark.tsx';
import { Slot } from '../ui/slot.tsx';
import { moment } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { BranchBar } from './branch-bar.tsx';
import { ChangeList } from './change-list.tsx';
import { type GitProps, knownIn, useCheckout } from './checkout.ts';
import { CommitForm } from './commit-form.tsx';
import { GitDialogs } from './git-dialogs.tsx';
import { openGit } from './git-subject.ts';
import { IntegrationBar } from './integration-bar.tsx';
import { NoStatus } from './no-status.tsx';
import './git.css';

/** The checkout that a thread works in: stage, commit, push. */
export function GitPanel({ thread }: DockProps) {
  const checkout = useCheckout(placeOfThread(thread));
  const state = useStore(checkout.state);
  // Covers a first read that is not done as well as a failed one; only the latter has a failure to
  // pass on.
  const unread = (!state || 'failure' in state) && (
    <div className="dock-state">
      <NoStatus checkout={checkout} failure={state?.failure} />
    </div>
  );
  const snapshot = knownIn(state);
  // The hooks stand above this return, as React needs the same ones in each render.
  if (!snapshot) return unread;
  const { workspace, place } = checkout;
  const props = { checkout, snapshot };
  // The commit form has the place as its key. A thread in another checkout therefore gets a fresh
  // form instead of the state of the last one, while threads that share a checkout share the key.
  return (
    <>
      {unread}
      <div className="toolbar">
        <BranchBar {...props} />
      </div>
      <ChangeList {...props} onChoose={(id) => openGit(workspace, place, 'changes', id)}>
        <Slot name="GitSection" props={{ place, status: snapshot.status }} />
        <RecentCommits {...props} />
      </ChangeList>
      <IntegrationBar {...props}>
        <button type="button" className="plain" onClick={() => openGit(workspace, place)}>
          Resolve
        </button>
      </IntegrationBar>
      <CommitForm key={keyOfPlace(place)} {...props} />
      <GitDialogs {...props} />
    </>
  );
}

/**
 * Commits that are not pushed say so in place of their time, and carry another mark. Each one
 * opens the history with that commit chosen.
 */
function RecentCommits({ checkout: { workspace, place }, snapshot: { recent } }: GitProps) {
  // Called before the early return for the same reason as the hooks above. The time it gives is
  // what moment measures the commit dates against.
  const now = useNow(60_000);
  if (recent.length === 0) return null;
  // Only the first commit can be reached with the Tab key. The others have a tabIndex of -1, so
  // the whole list is a single stop.
  return (
    <div role="group" aria-label="Commits">
      <div className="label">
        <h2>Commits</h2>
        <span className="push" />
        <button type="button" className="quiet small" onClick={() => openGit(workspace, place, 'history')}>
          History
        </button>
      </div>
      {recent.map(({ hash, message, date, unpushed }, index) => (
        <button
          key={hash}
          type="button"
          className={unpushed ? 'item' : 'item past'}
          title={message}
          tabIndex={index === 0 ? 0 : -1}
          onClick={() => openGit(workspace, place, 'history', hash)}
        >
          <Mark name={unpushed ? 'fresh' : 'done'} label="Commit" />
          <span className="name" dir="auto">
            {message}
          </span>
          <span className="fact">{unpushed ? 'not pushed' : moment(date, now)}</span>
        </button>
      ))}
    </div>
  );
}
