/*
 * Lists the branches, local ones and those of each remote, and shows beside the list what can be
 * done with the chosen one. The list picks a branch from the snapshot and passes it to the sheet,
 * which words its facts and offers its actions. The buttons change nothing in local state: they
 * open a dialog through the checkout or call a branch action with it. While the checkout is busy
 * or in a conflict, the sheet's buttons are disabled.
 */
import type { GitBranch } from '../../lib/types/source-control/git.ts';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { List, type ListGroup } from '../ui/patterns/list.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { atWorkIn, deleteBranch, driftOf, fetchBranch, integrate, publishedAs, switchTo } from './branch-actions.ts';
import type { GitProps } from './checkout.ts';
import type { ViewProps } from './git-page.tsx';

export function BranchesView({ checkout, snapshot, chosen, onChoose, above, bar }: ViewProps) {
  const { branches, defaultBranch } = snapshot;
  // A chosen ref can vanish, as when its branch is deleted; the current branch then takes its
  // place, or else the first. This is undefined only when there are no branches, and the list then
  // shows its closing line instead of a sheet.
  const branch = branches.find(({ ref }) => ref === chosen) ?? branches.find(({ current }) => current) ?? branches[0];
  const create = (
    <button type="button" className="quiet small" onClick={() => checkout.dialog.set({ kind: 'branch' })}>
      New branch…
    </button>
  );
  // Local branches share the key null, so they cannot fall in with a remote, whatever that is
  // called. The groups stand in the order in which their first branch comes in the snapshot. Each
  // line has room for one fact, and the first that holds wins: a current branch with drift shows
  // the drift, and 'current' only once there is none.
  const groups = [...Map.groupBy(branches, ({ kind, remote }) => (kind === 'local' ? null : remote))].map(
    ([remote, members]): ListGroup => ({
      name: remote === null ? 'Local' : `On ${remote}`,
      fact: members.length,
      action: remote === null && create,
      items: members.map((each) => ({
        id: each.ref,
        name: each.name,
        tone: each.current ? 'fresh' : undefined,
        fact:
          driftOf(each) ||
          (each.current && 'current') ||
          (each.worktreePath && 'in use') ||
          (each.name === defaultBranch && 'default'),
      })),
    }),
  );
  return (
    <List
      label="Branches"
      above={above}
      bar={bar}
      search
      groups={groups}
      chosen={branch?.ref}
      onChoose={onChoose}
      end={!branch && <StateLine mark="todo">The first commit makes the first branch.</StateLine>}
    >
      {branch && <BranchSheet checkout={checkout} snapshot={snapshot} branch={branch} />}
    </List>
  );
}

function BranchSheet({ checkout, snapshot: { status, branches }, branch }: GitProps & { branch: GitBranch }) {
  const { kind, name, ref, current, remote, upstream, worktreePath } = branch;
  // The store is read before the `||`, so that the hook runs on every render. A conflict blocks
  // the buttons too, even if nothing is running.
  const isBusy = useStore(checkout.busy) !== null || status.conflictState !== 'none';
  // Names the side that a merge or rebase changes, for the labels below.
  const here = status.detached ? 'this commit' : status.branch;
  // `isPossible` adds a reason of the single action to the common one. Switching uses it: a branch
  // that is checked out in another worktree cannot be checked out here as well.
  const button = (label: string, run: () => void, isPossible = true) => (
    <button type="button" className="plain" disabled={isBusy || !isPossible} onClick={run}>
      {label}
    </button>
  );
  // The remote branch that this one counts as published under, which need not be its upstream.
  const published = publishedAs(branch, branches);
  // Facts that do not hold are falsy and are filtered out before joining. If `published.ref` and
  // `upstream` are both 'origin/main', the text says "It tracks origin/main"; if the upstream is
  // another or missing, it says "It is also origin/main". The drift follows after a colon, if
  // there is some.
  const facts = [
    kind === 'remote' ? `As the last fetch found it on ${remote}.` : current && 'This checkout is on it.',
    kind === 'local' &&
      (published
        ? `It ${published.ref === upstream ? 'tracks' : 'is also'} ${published.ref}${driftOf(branch) && `: ${driftOf(branch)}`}.`
        : 'It is not published.'),
    !current && worktreePath && `It is checked out in ${worktreePath}.`,
  ];
  return (
    <Detail title={kind === 'local' ? name : ref} lead={facts.filter(Boolean).join(' ')}>
      <div className="git-choices">
        {current ? (
          <Setting name="Sync with another scope or branch" note="Bring its commits here, or take these there.">
            {button('Sync…', () => checkout.dialog.set({ kind: 'sync' }))}
          </Setting>
        ) : (
          <>
            <Setting
              name="Work on it"
              note={
                worktreePath ? 'A branch is in one checkout at a time.' : 'Uncommitted changes come along, if they fit.'
              }
            >
              {button('Switch', () => switchTo(checkout, branch), !worktreePath)}
            </Setting>
            <Setting name={`Merge it into ${here}`} note="Its commits come in; no commit is rewritten.">
              {button('Merge', () => integrate(checkout, 'merge', branch))}
            </Setting>
            <Setting
              name={`Rebase ${here} onto it`}
              note={`Your own commits are made anew on top of it, without merge commits and what those alone changed. ${atWorkIn(checkout)}`}
            >
              {button('Rebase', () => integrate(checkout, 'rebase', branch))}
            </Setting>
            {kind === 'remote' && remote && (
              <Setting name="Look for new commits" note="No local branch moves.">
                {button('Fetch it', () => fetchBranch(checkout, remote, name))}
              </Setting>
            )}
            <Setting name={kind === 'local' ? 'Delete it here' : `Delete it on ${remote}`}>
              {button('Delete…', () => void deleteBranch(checkout, branch))}
            </Setting>
          </>
        )}
      </div>
    </Detail>
  );
}
