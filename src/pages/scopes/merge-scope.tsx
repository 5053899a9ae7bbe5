/*
 * Asks where a scope's branch should go and what becomes of the scope, and merges it once the cost
 * is known. Each pair of goal and mode gets a preflight, whose findings decide on the warnings, on
 * whether the form is ready and on the confirmation id that the merge must send. Afterwards the
 * board is read again, and the outcome is told as a notice or, with conflicts, through the goal's
 * checkout. The helpers at the end work out which threads would go and put the findings into
 * sentences.
 */
import { useState } from 'react';
import {
  DEFAULT_SCOPE_BUCKET_ID,
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
  type ScopeTarget,
} from '../../lib/types/scope.ts';
import type { ScopeMergeMode, ScopeMergeOutcome, ScopeMergePreflight } from '../../lib/types/scope-worktree.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { checkoutOf } from '../git/checkout.ts';
import { worksFor } from '../state/crew.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { endingWork } from '../threads/ending-work.ts';
import { Choices } from '../ui/choices.tsx';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { Tick } from '../ui/tick.tsx';
import { lossesOf, someOf } from './scope-facts.ts';
import { UnsavedFiles } from './unsaved-files.tsx';
import { usePreflight } from './use-preflight.ts';

/** Brings a scope's branch into another one, after a look at what that would cost. */
export function MergeScope({
  board,
  bucket,
  target,
  onClose,
}: {
  board: ScopeBoard;
  bucket: ScopeBucket;
  target: ScopeTarget;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const { api, notices, scopes } = workspace;
  const [into, setInto] = useState(DEFAULT_SCOPE_BUCKET_ID);
  const [mode, setMode] = useState<ScopeMergeMode>('merge-keep');
  const [force, setForce] = useState(false);
  const { projectId } = target;
  // The text names what the findings depend on, so another goal or another mode calls for a new
  // look.
  const [looked, confirm] = usePreflight(bucket.id, `${into} ${mode}`, async () => {
    const cost = await api.invoke('scope:worktree:mergePreflight', target, { projectId, scopeBucketId: into }, mode);
    // Only `merge-delete` takes threads along; in the other modes the list is empty and any work
    // in the scope counts as somebody's.
    const going = mode === 'merge-delete' ? await threadsGoingWith(workspace, target) : [];
    // An assistant may work there, too, and its task stays.
    const hasActiveProcesses = cost.work.some(({ threadId }) => !going.some(({ id }) => id === threadId));
    // Replaces the flag from the preflight with a narrower one: work of threads that go along is
    // told by `ending` instead. If threads A and B work there and only A goes, B still makes the
    // flag true.
    return { ...cost, hasActiveProcesses, ending: await endingWork(workspace, going) };
  });
  const { found, unsaved = [] } = looked?.value ?? {};
  // Without new commits, keeping the scope would change nothing. The modes that remove it still
  // have that to do, so they stay possible.
  const hasNothingToDo = found?.mode === 'merge-keep' && found.newCommits === 0;
  // Files that are not committed are lost only when the work tree goes. The form then waits for
  // the tick.
  const losesFiles = found !== undefined && found.mode !== 'merge-keep' && found.dirtyFiles.length > 0;
  const threads = found ? count(found.threadCount, 'thread') : 'its threads';
  const merge = async () => {
    if (!found) return false;
    // The id ties the merge to the findings that the user has seen. The board is read again after
    // a failure too, without holding up the answer.
    const outcome = await confirm(() =>
      api.invoke('scope:worktree:confirmMerge', target, { projectId, scopeBucketId: into }, mode, found.confirmationId),
    ).finally(() => void scopes.load(projectId));
    // The default scope is the project's own checkout and is named by the project alone.
    const goal = into === DEFAULT_SCOPE_BUCKET_ID ? { projectId } : { projectId, scopeBucketId: into };
    // Conflicts come in two kinds. Either the merge is done and only clashes with uncommitted
    // files in the goal, or it is unfinished and waits there to be resolved.
    if (outcome.conflicted.length) {
      const files = someOf(outcome.conflicted);
      const state = outcome.merged
        ? `${found.sourceBranch} is merged into ${found.targetBranch} and conflicts with what was not committed there: ${files}`
        : `The merge waits in ${found.targetBranch} until its conflicts are resolved: ${files}`;
      // For the modes that should have removed the scope: a conflict leaves it in place, and only
      // an unfinished merge adds the advice to delete it later.
      const isKept = `The scope “${bucket.name}” was not removed.${outcome.merged ? '' : ' Delete it once the merge is committed.'}`;
      checkoutOf(workspace, goal).tellOfConflicts(mode === 'merge-keep' ? state : `${state}. ${isKept}`);
    } else notices.add({ kind: 'info', message: resultOf(found, outcome) });
    return true;
  };
  // A goal needs a checkout of its own: the default scope or one with a managed work tree. Scopes
  // that only group threads are left out, as is this one.
  const others = board.buckets.filter(
    (each) => each.id !== bucket.id && (each.id === DEFAULT_SCOPE_BUCKET_ID || isManagedScopeRoot(each.root)),
  );

  return (
    <FormDialog
      harmful={mode !== 'merge-keep'}
      title={`Merge ${bucket.name}`}
      confirm="Merge"
      ready={found !== undefined && !hasNothingToDo && (!losesFiles || force)}
      onSubmit={merge}
      onClose={onClose}
    >
      <div className="line">
        Into
        <Pick
          label="Into"
          className="pick boxed"
          value={into}
          onChange={setInto}
          choices={others.map((each) => ({
            value: each.id,
            label: each.name,
            ...(isManagedScopeRoot(each.root) && { note: each.root.branch }),
          }))}
        />
      </div>
      <Choices
        label="Afterwards"
        value={mode}
        onChange={setMode}
        choices={[
          { value: 'merge-keep', label: 'Keep the scope', note: 'To go on working on the branch.' },
          {
            value: 'merge-move-to-default',
            label: 'Remove the scope, keep its threads',
            note: 'The work tree and its branch go, its threads stay in the project.',
          },
          {
            value: 'merge-delete',
            label: 'Remove the scope with its threads',
            note: `The work tree, the branch and ${threads} go for good.`,
          },
        ]}
      />
      {looked?.failure && (
        <p className="why" role="alert">
          {looked.failure}
        </p>
      )}
      {found && found.newCommits > 0 && (
        <p className="why">
          The commits of {found.sourceBranch} go into {found.targetBranch}.
        </p>
      )}
      {found &&
        warningsOf(found).map((line) => (
          <p key={line} className="why">
            <b>{line}</b>
          </p>
        ))}
      <UnsavedFiles files={unsaved} />
      {losesFiles && (
        <Tick checked={force} onChange={setForce}>
          Remove the scope all the same
        </Tick>
      )}
    </FormDialog>
  );
}

/** Its own, and those that work for them elsewhere. */
async function threadsGoingWith({ threads }: Workspace, { projectId, scopeBucketId }: ScopeTarget): Promise<Thread[]> {
  // The store may not have all threads of the project yet, and one that is missing here would be
  // missing from the warnings.
  await threads.loadProject(projectId);
  const all = threads.all.get();
  const own = [...all.values()].filter(
    (thread) => thread.projectId === projectId && thread.scopeBucketId === scopeBucketId,
  );
  // Goes through all threads and not only the scope's own, since a helper may sit in another scope
  // or project.
  return [...all.values()].filter((thread) => own.some(({ id }) => thread.id === id || worksFor(all, thread, id)));
}

/**
 * Uncommitted files are told once, either as staying or as lost. With two such files, `merge-keep`
 * says that they will not be merged and passes no files to `lossesOf`; the other modes pass both.
 * The commit counts are zero because the merge carries the commits over.
 */
function warningsOf(found: ScopeMergePreflight & { ending: string[] }): string[] {
  const { newCommits, dirtyFiles, sourceBranch, targetBranch, hasActiveProcesses, ending } = found;
  const stays = found.mode === 'merge-keep' && dirtyFiles.length > 0;
  return [
    ...(newCommits === 0
      ? [`There is nothing to merge: ${sourceBranch} has no commit that ${targetBranch} lacks.`]
      : []),
    ...(stays
      ? [
          `${count(dirtyFiles.length, 'file is', 'files are')} not committed and will not be merged: ${someOf(dirtyFiles)}. Commit first what is to come along.`,
        ]
      : []),
    ...lossesOf({ hasActiveProcesses, unpushedCommits: 0, soleCommits: 0, dirtyFiles: stays ? [] : dirtyFiles }, false),
    ...ending,
  ];
}

/**
 * Whether anything was merged comes from the outcome and not from the earlier count. With
 * `merge-keep` and three uncommitted files, a second sentence says that three files stay in the
 * scope.
 */
function resultOf(
  { sourceBranch, targetBranch, dirtyFiles, mode }: ScopeMergePreflight,
  { upToDate }: ScopeMergeOutcome,
): string {
  const result = upToDate
    ? `Nothing was merged: ${sourceBranch} had no commit that ${targetBranch} lacks.`
    : `${sourceBranch} is merged into ${targetBranch}.`;
  return mode === 'merge-keep' && dirtyFiles.length > 0
    ? `${result} ${count(dirtyFiles.length, 'file that is not committed stays', 'files that are not committed stay')} in the scope.`
    : result;
}
