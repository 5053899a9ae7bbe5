/*
 * Four form dialogs: they make or delete a branch, join a diverged branch with its upstream, and
 * sync with another scope or branch. Each gathers its choices in local state and hands the git
 * work to the checkout on submit; making and deleting run through `checkout.act`, pulling and
 * syncing through `checkout.remote`. The ways in which two histories can meet are shared by the
 * last two dialogs. The rebase choice is built per branch, because its note has to name the branch
 * whose commits are made anew.
 */
import { useState } from 'react';
import type { GitBranch, PullStrategy, SyncDirection, SyncPeer } from '../../lib/types/source-control/git.ts';
import type { FilePlace } from '../state/file-place.ts';
import { Choices } from '../ui/choices.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useKept } from '../ui/use-kept.ts';
import { atWorkIn, leavingBranch } from './branch-actions.ts';
import type { DialogProps } from './git-dialogs.tsx';
import { valueOf } from './git-failures.ts';
import { TextLine } from '../ui/text-line.tsx';

const MERGE = { value: 'merge', label: 'Merge', note: 'A merge commit joins both; no commit is rewritten.' } as const;
/**
 * `keepsMerges` changes the note alone; the value handed on is 'rebase' either way. Without a
 * name, as for a target that has no branch, the note speaks of "this branch".
 */
const rebaseOf = (branch: string | null = null, keepsMerges = false) =>
  ({
    value: 'rebase',
    label: 'Rebase',
    note: `Commits that only ${branch ?? 'this branch'} has are made anew on top of the others, ${
      keepsMerges ? 'its merges too, as git is set up to' : 'without merge commits and what those alone changed'
    }.`,
  }) as const;
/**
 * Offered for a sync alone. Where a pull has diverged, both sides have commits of their own, so
 * this choice would do nothing.
 */
const FORWARD = {
  value: 'ff-only',
  label: 'Only move forward',
  note: 'Nothing happens if both sides have commits of their own.',
} as const;
/**
 * Seen from this checkout: 'from' brings the peer's commits here, 'to' takes the commits of this
 * checkout to the peer.
 */
const DIRECTIONS = [
  { value: 'from', label: 'From there' },
  { value: 'to', label: 'To there' },
] as const;

export function NewBranchDialog({ checkout, snapshot: { status }, onClose }: DialogProps) {
  const [name, setName] = useState('');
  // True while the request runs. It makes the form not ready, so the same name cannot be sent
  // twice.
  const [isMaking, setMaking] = useState(false);
  const create = async () => {
    const { api, projectId, scope } = checkout;
    setMaking(true);
    const isMade = await checkout.act('Making the branch', async () =>
      valueOf(await api.invoke('git:createBranch', projectId, name, scope)),
    );
    setMaking(false);
    // Without a truthy answer the dialog stays, and the typed name with it for another try.
    if (isMade) onClose();
  };
  const submit = async () => {
    // `create` is handed over, not called: `leavingBranch` decides when it runs.
    await leavingBranch(checkout, create);
    // False in every case, because `create` closes the dialog itself once the branch is made.
    return false;
  };
  return (
    <FormDialog
      title="New branch"
      confirm="Create and switch"
      ready={name.trim() !== '' && !isMaking}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">
        It starts from {status.detached ? 'this commit' : status.branch}, and uncommitted changes come along.
      </p>
      <TextLine label="Name" autoFocus value={name} onChange={setName} />
    </FormDialog>
  );
}

export function DeleteBranchDialog({
  checkout,
  branch: { name, worktreePath },
  onClose,
}: DialogProps & { branch: GitBranch }) {
  const [force, setForce] = useState(false);
  // `force` is sent as ticked, and it starts unticked. The promise goes back to the form, which
  // can so wait for the outcome.
  const submit = () =>
    checkout.act('Deleting the branch', async () =>
      valueOf(await checkout.api.invoke('git:deleteBranch', checkout.projectId, name, force, checkout.scope)),
    );
  return (
    <FormDialog title={`Delete the branch ${name}?`} confirm="Delete" harmful onSubmit={submit} onClose={onClose}>
      {worktreePath && (
        <p className="why">
          Its checkout in {worktreePath} goes too. If that holds work that is nowhere else, both stay. A scope that
          works there loses its folder.
        </p>
      )}
      <Tick checked={force} onChange={setForce} note="Commits that no other branch holds are lost.">
        Also if it is not merged
      </Tick>
    </FormDialog>
  );
}

export function DivergedDialog({
  checkout,
  snapshot: { status },
  thenPush,
  onClose,
}: DialogProps & { thenPush: boolean }) {
  const [kept, keep] = useKept('pull-strategy', ['merge', 'rebase'], 'merge');
  // Undefined until the reader picks something, so that until then the preselection follows the
  // status.
  const [chosen, choose] = useState<typeof kept>();
  const { pullsBy } = status;
  // The reader's pick comes first, then what git is set up to do, then the kept strategy. With
  // `pullsBy` at 'rebase-merges' and no pick this gives 'rebase', since the choices know no third
  // value; the note then says that merges are kept.
  const strategy = chosen ?? (pullsBy ? (pullsBy === 'merge' ? 'merge' : 'rebase') : kept);
  const submit = () => {
    // Not awaited: the form gets a resolved promise at once, and the pull goes on without the
    // dialog.
    void checkout.remote.pullWith(strategy, thenPush);
    return Promise.resolve();
  };
  return (
    <FormDialog
      title={`${status.branch} and ${status.upstream ?? 'the remote'} have diverged`}
      confirm={thenPush ? 'Pull, then push' : 'Pull'}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">Each has commits that the other lacks. {atWorkIn(checkout)}</p>
      <Choices
        label="How they meet"
        choices={[MERGE, rebaseOf(status.branch, pullsBy === 'rebase-merges')]}
        value={strategy}
        onChange={(value) => {
          choose(value);
          // Kept only where git has no setting. A pick that departs from `pullsBy` counts for this
          // pull, and does not replace the strategy that is preselected where `pullsBy` is
          // missing.
          if (!pullsBy) keep(value);
        }}
      />
    </FormDialog>
  );
}

/** The checkout of a peer; a branch that none holds has no files. */
function placeOf(projectId: string, peer: SyncPeer): FilePlace | undefined {
  if (peer.kind === 'branch') return undefined;
  // Spreading false adds nothing, so a peer that is neither a branch nor a worktree is placed by
  // its project alone.
  return { projectId, ...(peer.kind === 'worktree' && { scopeBucketId: peer.scopeBucketId }) };
}

export function SyncDialog({ checkout, snapshot: { status }, onClose }: DialogProps) {
  const answer = useAnswer('', () => checkout.api.invoke('git:syncPeers', checkout.projectId, checkout.scope));
  // This checkout is among the answers and is dropped, as it cannot sync with itself. Until there
  // is an answer the list is empty, which leaves `other` undefined and the form not ready.
  const peers = answer?.value?.filter(({ self }) => !self) ?? [];
  // A position in the filtered `peers`, not in the raw answer. The choices of the `Pick` below are
  // numbered from the same array, and both have to stay in step.
  const [index, setIndex] = useState(0);
  const [direction, setDirection] = useState<SyncDirection>('from');
  const [strategy, setStrategy] = useState<PullStrategy>('merge');
  const other = peers[index];
  const submit = async () =>
    other !== undefined && (await checkout.remote.sync({ direction, strategy, peer: other.peer }));
  // The place whose files the sync changes, which is the receiving side. It is undefined when the
  // commits go to a branch that no checkout holds, and then the warning about work going on there
  // is left out.
  const changed = direction === 'from' ? checkout.place : other && placeOf(checkout.projectId, other.peer);
  // With 'main' here and 'dev' as the peer, 'from' gives dev into main, and 'to' gives main into
  // dev. Either can be missing on a detached checkout; the sentence that names both is then not
  // shown.
  const [source, target] = direction === 'from' ? [other?.branch, status.branch] : [status.branch, other?.branch];
  return (
    <FormDialog
      title="Sync with another scope or branch"
      confirm="Sync"
      ready={other !== undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      {!answer && <WorkingLine>Reading the scopes and branches</WorkingLine>}
      {answer && !other && (
        <StateLine mark={answer.value ? 'todo' : 'fail'}>
          {answer.failure ?? 'There is no other scope or branch yet.'}
        </StateLine>
      )}
      {other && (
        <>
          <div className="line">
            With
            <Pick
              label="Scope or branch"
              choices={peers.map(({ label, branch, checkout: isCheckout }, value) => ({
                value,
                label,
                fact: isCheckout ? (branch ?? 'no branch') : 'branch',
              }))}
              value={index}
              onChange={setIndex}
            />
          </div>
          <div className="line">
            Commits go
            <Segments label="Direction" choices={DIRECTIONS} value={direction} onChange={setDirection} />
          </div>
          <Choices
            label="How they meet"
            choices={[MERGE, rebaseOf(target), FORWARD]}
            value={strategy}
            onChange={setStrategy}
          />
          {source && target && (
            <p className="why">
              The commits of {source} go into {target}. Nothing is pushed.{' '}
              {changed && atWorkIn(direction === 'from' ? checkout : { workspace: checkout.workspace, place: changed })}
            </p>
          )}
        </>
      )}
    </FormDialog>
  );
}
