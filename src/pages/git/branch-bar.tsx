/*
 * Draws the controls for the branch of a checkout: a menu to switch, a line that tells what is
 * running or how the branch stands to its remote, and buttons to pull and push. Rarer actions sit
 * in a second menu. What is shown comes from the snapshot in the props, apart from `busy`, which
 * is subscribed to on the checkout itself. Menu entries act on the checkout, set its `dialog`, or
 * open the Git view at a section.
 */
import { ChevronDown, Ellipsis } from 'lucide-react';
import type { GitBranch } from '../../lib/types/source-control/git.ts';
import { useStore } from '../state/store.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { offeredBranches, reachableBranches, standingOf, switchTo } from './branch-actions.ts';
import { discard, groupOf } from './change-actions.ts';
import type { GitProps } from './checkout.ts';
import { openGit } from './git-subject.ts';

/** The branch, how it stands to its upstream, and what moves commits between them. */
export function BranchBar({ wide = false, ...props }: GitProps & { wide?: boolean }) {
  const { checkout, snapshot } = props;
  const { status, recent } = snapshot;
  // Null while nothing runs. Otherwise it is the text shown in place of the standing, and it holds
  // back the buttons.
  const busy = useStore(checkout.busy);
  // Pull and Push need an attached branch with no conflict and no resolve session under way; Fetch
  // waits only for `busy`. Pull also needs an upstream. Push does not, so a new branch can be
  // published, but it needs at least one commit.
  const isSettled = !busy && !status.detached && status.conflictState === 'none' && !status.prResolveSession;
  return (
    <>
      <Menu
        align="start"
        entries={() => branchEntries(props)}
        trigger={
          <button type="button" className="pick git-branch" title="Branch">
            <b className="cut">{status.detached ? `Detached at ${recent[0]?.shortHash}` : status.branch}</b>
            <ChevronDown className="i" />
          </button>
        }
      />
      <span className="fact git-drift" role="status">
        {busy && <Mark name="run" />}
        {busy ?? standingOf(snapshot)}
        {/* Others see that nothing runs any more. */}
        {!busy && status.upstream && !standingOf(snapshot) && (
          <span className="spoken">All is pushed, nothing to pull</span>
        )}
      </span>
      {!wide && <span className="push" />}
      {wide && (
        <button
          type="button"
          className="quiet git-fetch"
          disabled={busy !== null}
          onClick={() => void checkout.remote.fetch()}
        >
          Fetch
        </button>
      )}
      <button
        type="button"
        className="quiet"
        disabled={!isSettled || !status.upstream}
        onClick={() => void checkout.remote.pull()}
      >
        Pull
      </button>
      <button
        type="button"
        className="quiet"
        disabled={!isSettled || recent.length === 0}
        onClick={() => void checkout.remote.push()}
      >
        Push
      </button>
      <Menu
        entries={() => moreEntries(props)}
        trigger={<IconButton label="More of Git" icon={Ellipsis} title="More" />}
      />
    </>
  );
}

function branchEntries({ checkout, snapshot }: GitProps): MenuEntry[] {
  // The current branch is checked and gets no `run`, since there is nothing to switch to. Another
  // branch with a `worktreePath` is disabled, because git refuses to check out a branch that is in
  // use in another work tree. Remote ones go by their `ref`, such as `origin/topic`, to tell them
  // from local ones.
  const entryOf = (branch: GitBranch): MenuEntry => ({
    label: branch.kind === 'local' ? branch.name : branch.ref,
    checked: branch.current,
    disabled: !branch.current && branch.worktreePath !== null,
    ...(!branch.current && { run: () => switchTo(checkout, branch) }),
  });
  const offered = offeredBranches(snapshot);
  // Holds all the local branches and adds the remote ones that have no local namesake, so
  // `offered` is a part of it.
  const all = reachableBranches(snapshot);
  // Comparing lengths is therefore enough to see whether the submenu has more to give: three local
  // branches and one found only on a remote make 4 against 3, and it appears. With equal lengths
  // it would repeat the list above it.
  return [
    ...offered.map(entryOf),
    ...(all.length > offered.length ? [{ label: 'Another branch', entries: all.map(entryOf) }] : []),
    { label: 'New branch…', apart: offered.length > 0, run: () => checkout.dialog.set({ kind: 'branch' }) },
    { label: 'All branches', run: () => openGit(checkout.workspace, checkout.place, 'branches') },
  ];
}

function moreEntries({ checkout, snapshot: { status } }: GitProps): MenuEntry[] {
  const { workspace, remote, dialog, place } = checkout;
  // This one list both decides whether discarding is possible and is what gets discarded, so
  // changes in other groups are left out of it.
  const working = status.changes.filter((change) => groupOf(change) === 'working');
  // Stashing is open as soon as either count, staged or unstaged, is above zero. Entries from
  // features come last, and a feature without a `gitMenu` adds none.
  return [
    { label: 'Fetch', run: () => void remote.fetch() },
    { label: 'Pull as git is set up to', disabled: !status.upstream, run: () => void remote.pullAsConfigured() },
    { label: 'Sync with another scope or branch…', run: () => dialog.set({ kind: 'sync' }) },
    {
      label: 'Stash the changes…',
      apart: true,
      disabled: status.stagedChanges + status.unstagedChanges === 0,
      run: () => dialog.set({ kind: 'stash' }),
    },
    { label: 'Stashes', run: () => openGit(workspace, place, 'stashes') },
    { label: 'Discard what is not staged…', disabled: working.length === 0, run: () => discard(checkout, working) },
    { label: 'Remotes…', apart: true, run: () => dialog.set({ kind: 'remotes' }) },
    { label: 'Identity…', run: () => dialog.set({ kind: 'identity' }) },
    { label: 'Credentials…', run: () => dialog.set({ kind: 'credentials' }) },
    ...workspace.features.all.flatMap(({ gitMenu }) => gitMenu?.(workspace, place) ?? []),
  ];
}
