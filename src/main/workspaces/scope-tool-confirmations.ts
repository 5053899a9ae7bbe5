/*
 * Handles the destructive scope actions: detaching a worktree, deleting a scope and merging one
 * scope into another. A call is first inspected into a Removal, which pairs the facts to show with
 * a closure that does the work later. Without `confirm` the caller gets those facts back and the
 * closure is dropped. With it, the call must pass the checks for live processes and unsaved files,
 * the user's answer under `auto_review`, and a second look for live work before the closure runs.
 * The confirmation id from the inspection travels inside that closure, so what is carried out is
 * tied to what was measured.
 */
import { randomUUID } from 'node:crypto';
import { count } from '../../lib/count.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBucket, ScopeTarget } from '../../lib/types/scope.ts';
import type { ScopeConfirmationRequest, ScopeLifecycleSnapshot } from '../../lib/types/scope-worktree.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import { gitByHand } from '../checkpoints/changes-by-hand.ts';
import { settleThreads } from './scope-worktree/scope-threads.ts';
import type { DestructiveScopeAction, ScopeToolCall } from './scope-tool-input.ts';
import { requireManagedTarget, resolveCustomScope, resolveScope } from './scope-tool-references.ts';
import { conflictNextStep } from './scope-tool-host.ts';
import type { ScopeToolContext, ScopeToolHost } from './scope-tool-host.ts';

/** Long enough to read, and within the life of the token that the answer is for. */
const CONFIRMATION_TIMEOUT_MS = 300_000;

/**
 * The same four facts serve the preview, the consequences and the request to the user. They get
 * spread into those objects, so a field added here shows up there as well.
 */
type WorkFacts = Pick<ScopeLifecycleSnapshot, 'dirtyFiles' | 'unpushedCommits' | 'soleCommits' | 'hasActiveProcesses'>;

/**
 * Handed to the agent as `next` when the folder its own turn runs in went away with the scope.
 */
const OWN_FOLDER_GONE =
  'The folder that this turn works in is gone. End the turn now; the thread goes on in the project’s folder.';

/** What is about to happen, once everything about it has been looked at. */
interface Removal {
  /**
   * The scope acted on; in a merge this is the source, not the target.
   */
  bucket: ScopeBucket;
  /**
   * Set by a merge alone; its name completes the summary.
   */
  mergeTarget?: ScopeBucket;
  /**
   * How many threads are deleted or moved, as countThreads works it out for the chosen fate.
   */
  threadCount: number;
  /**
   * Kept free of the confirmation id, because these are returned to the agent in the preview.
   */
  facts: WorkFacts;
  /**
   * Does the work with the ids and the token it closed over. It must run last, after the checks in
   * runDestructive, and what it returns is spread into the answer.
   */
  carryOut(): Promise<Record<string, unknown>>;
}

/**
 * Gives a bare verb phrase without a full stop, because it is also set into “This would ….” For a
 * managed scope “Shared” with `deleteBranch` it reads: delete the worktree scope “Shared” and its
 * branch.
 */
export function destructiveSummary(
  call: Pick<ScopeToolCall, 'action' | 'deleteBranch'>,
  { name, root }: ScopeBucket,
  mergeTargetName?: string,
): string {
  const label = isManagedScopeRoot(root) ? 'the worktree scope' : 'the scope';
  switch (call.action) {
    case 'detach_worktree':
      return `detach the worktree from ${label} “${name}” (the scope and its branch stay; only the checkout is removed)`;
    case 'delete_scope':
      return `delete ${label} “${name}”${call.deleteBranch ? ' and its branch' : ''}`;
    case 'merge_into_project':
      return `merge the scope “${name}” into ${mergeTargetName ?? 'the project'}`;
    // The type lets in the other scope actions too, so there has to be some wording for them; the
    // destructive ones are handled above.
    default:
      return `change ${label} “${name}”`;
  }
}

/**
 * What the action does comes first, then what would be lost. Passing no snapshot leaves out the
 * losses: for a merge that keeps its source, and for the user's window, which receives the facts
 * as separate fields.
 */
export function destructiveConsequences(
  call: Pick<ScopeToolCall, 'action' | 'deleteBranch' | 'threads' | 'mode'>,
  { root }: ScopeBucket,
  snapshot: Pick<WorkFacts, 'dirtyFiles' | 'soleCommits'> | undefined,
  threadCount: number,
): string[] {
  const lines = actionConsequences(call, isManagedScopeRoot(root), threadCount);
  if (snapshot && snapshot.dirtyFiles.length > 0)
    lines.push(`${count(snapshot.dirtyFiles.length, 'uncommitted file')} in the checkout are discarded.`);
  if (snapshot && snapshot.soleCommits > 0)
    lines.push(`${count(snapshot.soleCommits, 'commit')} on the scope branch exist nowhere else.`);
  return lines;
}

/** Without `confirm` nothing happens but an honest look at what would. */
export async function runDestructive(
  host: ScopeToolHost,
  call: ScopeToolCall & { action: DestructiveScopeAction },
  context: ScopeToolContext,
): Promise<Record<string, unknown>> {
  // Inspection comes before the look at `confirm`, so a scope that is unknown or has no worktree
  // to act on is refused in the preview as well.
  const removal = await inspect(host, call, context);
  const { bucket, threadCount, facts } = removal;
  const summary = destructiveSummary(call, bucket, removal.mergeTarget?.name);
  // Detaching and deleting count as losing the checkout whatever the mode. A merge does so unless
  // it keeps the source, and a missing mode means keeping: no mode gives false, merge-delete gives
  // true.
  const losesCheckout = call.action !== 'merge_into_project' || (call.mode ?? 'merge-keep') !== 'merge-keep';
  const consequences = destructiveConsequences(call, bucket, losesCheckout ? facts : undefined, threadCount);
  // Both a missing `confirm` and false end here, before anything is changed or the user is asked.
  if (call.confirm !== true) {
    return {
      confirmed: false,
      summary,
      consequences,
      preflight: { ...facts, threadCount },
      challenge: `Nothing was changed. This would ${summary}. Repeat the call with confirm true only if the user asked for exactly this.`,
    };
  }
  // Refused before the question, so the user is not asked to approve something that could not go
  // ahead. This holds for a merge that keeps its source too.
  if (facts.hasActiveProcesses)
    throw new Error(`The scope “${bucket.name}” has live processes, so nothing was removed. Stop them and try again.`);
  // Text typed but not saved is not on disk, so the measured facts cannot show it. Where no reader
  // for it is supplied, the list counts as empty; a merge that keeps the checkout does not ask.
  const unsaved = losesCheckout ? ((await host.options.unsavedFilesOf?.(bucket.id)) ?? []) : [];
  if (unsaved.length > 0)
    throw new Error(
      `What the user has typed into ${unsaved.join(', ')} of the scope “${bucket.name}” is not saved, so nothing was removed. Ask them to save it or to give it up, then try again.`,
    );
  // Only this permission level puts the question to the user; at the others `confirm` is enough to
  // go on.
  if (context.permissionLevel === 'auto_review') {
    const approved = await requestUserApproval(host, {
      action: call.action,
      summary,
      // The window names what would be lost.
      consequences: destructiveConsequences(call, bucket, undefined, threadCount),
      projectId: context.projectId,
      projectName: host.project.name,
      scopeBucketId: bucket.id,
      scopeName: bucket.name,
      threadId: context.threadId,
      threadTitle: context.threadTitle,
      ...(losesCheckout ? facts : { ...facts, dirtyFiles: [] }),
      deletesBranch: call.action === 'delete_scope' && call.deleteBranch === true,
    });
    if (!approved)
      throw new Error(
        'The user did not approve this, so nothing was removed. Do not try again unless they ask for it.',
      );
  }
  // Has to come after the question, since work may have started while it was open, and directly
  // before carrying out. It runs as well when nobody was asked.
  await requireIdleForDestructive(host, call, bucket, context);
  const outcome = await removal.carryOut();
  const isOwnFolderGone =
    losesCheckout && bucket.id === context.scopeBucketId && isManagedScopeRoot(bucket.root) && outcome.merged !== false;
  return { confirmed: true, summary, ...outcome, ...(isOwnFolderGone && { next: OWN_FOLDER_GONE }) };
}

/** Anything but a clear yes in time is a no. */
export async function requestUserApproval(
  { options }: Pick<ScopeToolHost, 'options'>,
  input: Omit<ScopeConfirmationRequest, 'requestId' | 'expiresAt'>,
): Promise<boolean> {
  // No timer runs here. The request carries its deadline as epoch milliseconds, 300,000 ms or five
  // minutes ahead, and the answer is passed on as it comes. The random id tells one question from
  // the next.
  return options.requestConfirmation({
    ...input,
    requestId: randomUUID(),
    expiresAt: Date.now() + CONFIRMATION_TIMEOUT_MS,
  });
}

/** The measurement that the user is shown is the one the token stands for: what comes later is refused, not lost. */
function inspect(
  host: ScopeToolHost,
  call: ScopeToolCall & { action: DestructiveScopeAction },
  context: ScopeToolContext,
): Promise<Removal> {
  // There is no default on purpose of the types: under strict null checks a further destructive
  // action without a case here does not compile.
  switch (call.action) {
    case 'detach_worktree':
      return inspectDetachment(host, call, context);
    case 'delete_scope':
      return inspectDeletion(host, call, context);
    case 'merge_into_project':
      return inspectMerge(host, call, context);
  }
}

async function inspectDetachment(
  host: ScopeToolHost,
  call: ScopeToolCall,
  { projectId, scopeBucketId: callerScopeId, threadId }: ScopeToolContext,
): Promise<Removal> {
  // Throws if the scope has no managed worktree, so the code below can rely on `root.branch`.
  const { target, bucket, root } = requireManagedTarget(
    projectId,
    host.scopes.getBoard(projectId),
    call.scope,
    callerScopeId,
  );
  // The token is split off so that `facts` can be shown without it.
  const { confirmationId, ...facts } = await measure(host, call, 'detach', target, threadId);
  return {
    bucket,
    facts,
    threadCount: await countThreads(host, target, 'move', callerScopeId),
    // The board hears of the change only after confirmDetach has resolved; if that throws, nothing
    // is announced. The branch name comes from the root read at inspection.
    async carryOut() {
      await host.worktrees.confirmDetach(target, confirmationId, true);
      host.options.onBoardChanged({ ...target, summary: `detached the worktree of the scope ${bucket.name}` });
      return { detached: true, branch: root.branch };
    },
  };
}

async function inspectDeletion(
  host: ScopeToolHost,
  call: ScopeToolCall,
  { projectId, scopeBucketId: callerScopeId, threadId }: ScopeToolContext,
): Promise<Removal> {
  // Refuses the Default scope, also when it is merely the caller's own and no scope was named.
  // “deleted” is the verb in that refusal.
  const bucket = resolveCustomScope(host.scopes.getBoard(projectId), call.scope, callerScopeId, 'deleted');
  const target: ScopeTarget = { projectId, scopeBucketId: bucket.id };
  const isManaged = isManagedScopeRoot(bucket.root);
  // Anything but an explicit delete, a missing value included, moves the threads.
  const fate = call.threads === 'delete' ? 'delete' : 'move';
  const threadCount = await countThreads(host, target, fate, callerScopeId);
  // A scope without a managed worktree has no checkout to measure, so its file and commit counts
  // are zero. Live work matters there only if the threads are to be deleted, and no token is made
  // because deleteBucket takes none.
  const { confirmationId, ...facts } = isManaged
    ? await measure(host, call, 'delete-scope', target, threadId)
    : {
        dirtyFiles: [],
        unpushedCommits: 0,
        soleCommits: 0,
        hasActiveProcesses: call.threads === 'delete' && (await host.worktrees.isAtWork(target, threadId)),
        confirmationId: '',
      };
  // Wrapped in a function so that nothing happens to the threads at inspection. Both ways of
  // deleting below use it.
  const settle = (): Promise<void> => settleThreads(host.options.scopeThreads, target, fate, threadId);
  return {
    bucket,
    facts,
    threadCount,
    async carryOut() {
      const { worktrees } = host;
      let branchKept: string | undefined;
      // With a worktree, the service gets the token and `settle` and fits the threads into its own
      // sequence, so `settle` must not be called here as well.
      if (isManaged) {
        const deletesBranch = call.deleteBranch === true;
        branchKept = await worktrees.confirmDeleteScope(target, confirmationId, deletesBranch, { fate, settle });
      } else {
        // Threads first, then the bucket: if settling fails, the scope is still on the board and
        // its threads still have a home.
        await settle();
        host.scopes.deleteBucket(projectId, bucket.id);
      }
      host.options.onBoardChanged({ ...target, summary: `deleted the scope ${bucket.name}` });
      // `branchKept` appears only when the service returned a text, for example git's refusal to
      // delete the branch.
      return { deleted: true, ...(branchKept && { branchKept }) };
    },
  };
}

async function inspectMerge(
  host: ScopeToolHost,
  call: ScopeToolCall,
  { projectId, scopeBucketId: callerScopeId, threadId }: ScopeToolContext,
): Promise<Removal> {
  const board = host.scopes.getBoard(projectId);
  // Source and target are resolved against the same board, so both come from one state of the
  // project.
  const { target, bucket } = requireManagedTarget(projectId, board, call.scope, callerScopeId);
  // Without a target the Default scope is passed by id. Leaving it undefined would make
  // resolveScope pick the caller's own scope, which may be the very one being merged.
  const mergeTarget = resolveScope(board, call.target ?? DEFAULT_SCOPE_BUCKET_ID, callerScopeId);
  const into: ScopeTarget = { projectId, scopeBucketId: mergeTarget.id };
  const mode = call.mode ?? 'merge-keep';
  // Unlike `measure`, this asks for the full preflight with or without `confirm`; it also yields
  // the branch that the merge goes into.
  const { confirmationId, dirtyFiles, hasActiveProcesses, targetBranch } = await host.worktrees.mergePreflight(
    target,
    into,
    mode,
    threadId,
  );
  // Files that stay uncommitted in a kept source. They are remembered from the inspection so the
  // answer can say that the merge did not bring them along.
  const left = mode === 'merge-keep' ? dirtyFiles : [];
  return {
    // The commits are in the target by the time anything is removed.
    bucket,
    mergeTarget,
    threadCount: await countThreads(host, target, mode === 'merge-delete' ? 'delete' : 'move', callerScopeId),
    facts: { dirtyFiles, unpushedCommits: 0, soleCommits: 0, hasActiveProcesses },
    async carryOut() {
      const { root } = mergeTarget;
      // The merge changes the target's checkout: its own directory if it has a managed worktree,
      // the project folder otherwise.
      const folder = isManagedScopeRoot(root) ? getScopeRootPath(projectId, root.directoryName) : host.project.path;
      // Run through gitByHand so that the files the merge brings into that folder are recorded as
      // changes no turn has made.
      const { merged, conflicted, upToDate } = await gitByHand(host.options.checkpoints, projectId, folder, () =>
        host.worktrees.confirmMerge(target, into, mode, confirmationId),
      );
      // The report says “and deleted it”, so it is sent only if the merge went through without
      // conflicts and the mode was not merge-keep.
      if (merged && conflicted.length === 0 && mode !== 'merge-keep') {
        host.options.onBoardChanged({
          ...target,
          summary: `merged the scope ${bucket.name} into ${mergeTarget.name} and deleted it`,
        });
      }
      // The order of the spreads counts. A kept source with uncommitted files whose merge also
      // conflicts sets `next` twice; the conflict comes last and wins, while `notCommitted` still
      // lists the files.
      return {
        merged,
        mode,
        targetBranch,
        conflicted,
        ...(upToDate && { upToDate }),
        ...(left.length > 0 && {
          notCommitted: left,
          next: `What is not committed in “${bucket.name}” was not merged. If it is to come along, commit it there and merge again.`,
        }),
        ...(conflicted.length > 0 && {
          next: [
            merged
              ? `The merge is done and conflicts with what was not committed in the checkout of “${mergeTarget.name}”.`
              : `The merge waits in the checkout of “${mergeTarget.name}”.`,
            conflictNextStep(merged ? 'none' : 'merge'),
            ...(mode === 'merge-keep' ? [] : [`“${bucket.name}” was not deleted.`]),
            ...(mode === 'merge-keep' || merged ? [] : ['Delete it once the merge is committed.']),
          ].join(' '),
        }),
      };
    },
  };
}

/** A mere question needs no token. */
async function measure(
  { worktrees }: ScopeToolHost,
  { confirm }: ScopeToolCall,
  action: 'detach' | 'delete-scope',
  target: ScopeTarget,
  askedBy: string,
): Promise<WorkFacts & { confirmationId: string }> {
  const measured =
    confirm === true
      ? await worktrees.preflight(action, target, askedBy)
      : { ...(await worktrees.lifecycleSnapshot(target, askedBy)), confirmationId: '' };
  // Picked one by one so that further fields of a snapshot do not slip into the answer through the
  // spreads.
  const { dirtyFiles, unpushedCommits, soleCommits, hasActiveProcesses, confirmationId } = measured;
  return { dirtyFiles, unpushedCommits, soleCommits, hasActiveProcesses, confirmationId };
}

/** The user may have taken minutes to answer. */
async function requireIdleForDestructive(
  { worktrees }: ScopeToolHost,
  { threads }: ScopeToolCall,
  { id, name, root }: ScopeBucket,
  { projectId, threadId }: ScopeToolContext,
): Promise<void> {
  // Without a checkout only threads can go with the scope.
  if (!isManagedScopeRoot(root) && threads !== 'delete') return;
  // Looks afresh instead of trusting the measured facts, which are as old as the user's answer
  // took.
  if (!(await worktrees.isAtWork({ projectId, scopeBucketId: id }, threadId))) return;
  throw new Error(
    `The scope “${name}” gained live processes since it was inspected, so nothing was removed. Stop them and try again.`,
  );
}

/** Those that are deleted take along whom they lead in other scopes. The one whose agent asks stays. */
async function countThreads(
  { options: { scopeThreads } }: ScopeToolHost,
  { projectId, scopeBucketId }: ScopeTarget,
  fate: 'move' | 'delete',
  callerScopeId: string,
): Promise<number> {
  // If the caller works in this scope, its own thread is taken off the count. A scope holding the
  // asking thread and one other gives 2 - 1 = 1.
  if (fate === 'delete')
    return (
      (await scopeThreads.threadsGoingWithScope(projectId, scopeBucketId)).size -
      (callerScopeId === scopeBucketId ? 1 : 0)
    );
  // Moving concerns the scope's own threads alone: with two in the scope and a worker elsewhere
  // led by one of them, this gives 2, while deletion would give 3.
  return (await scopeThreads.scopeOwnedThreads(projectId, scopeBucketId)).length;
}

function actionConsequences(
  { action, deleteBranch, threads, mode }: Pick<ScopeToolCall, 'action' | 'deleteBranch' | 'threads' | 'mode'>,
  isManaged: boolean,
  threadCount: number,
): string[] {
  switch (action) {
    case 'detach_worktree':
      return ['The worktree checkout directory is removed.', 'The scope, its threads and its branch are kept.'];
    case 'delete_scope':
      // At most one sentence about threads is added, and none when the count is zero. The verb is
      // matched here by hand: 1 thread moves, 2 threads move.
      return [
        'The scope is removed from the project board.',
        ...(isManaged
          ? [
              'Its worktree checkout is removed.',
              deleteBranch ? 'Its managed branch is deleted permanently.' : 'Its managed branch is kept.',
            ]
          : []),
        ...(threads === 'delete' ? deletedThreads(threadCount) : []),
        ...(threads !== 'delete' && threadCount > 0
          ? [`${count(threadCount, 'thread')} move${threadCount === 1 ? 's' : ''} to the Default scope.`]
          : []),
      ];
    case 'merge_into_project':
      return [
        'The scope’s branch is merged into the target scope’s checkout.',
        AFTER_MERGE[mode ?? 'merge-keep'],
        ...(mode === 'merge-delete' ? deletedThreads(threadCount) : []),
        'Nothing is pushed to a remote.',
      ];
    default:
      return [];
  }
}

/**
 * An empty list at zero lets callers spread the result without a check.
 */
const deletedThreads = (threadCount: number): string[] =>
  threadCount > 0 ? [`${count(threadCount, 'thread')} and their conversations are deleted permanently.`] : [];

/**
 * Indexed by the merge mode, so a new mode needs its sentence here before the code type-checks.
 */
const AFTER_MERGE = {
  'merge-keep': 'The source scope, its worktree and its branch are kept.',
  'merge-delete': 'Then the source scope, its worktree and its branch are deleted.',
  'merge-move-to-default': 'Then the source scope is deleted and its threads move to the Default scope.',
} as const;
