/*
 * Measures what would be lost with a managed checkout and takes away checkouts, scopes and
 * branches once that measurement was confirmed. A preflight stores what it measured under a token.
 * A removing method spends the token first, measures again and stops if there is more to lose than
 * was confirmed. The removal then runs under a note, with the checkout going first and the scope's
 * record changing last, so that a failure on the way leaves the scope in place. Tokens live in the
 * memory of one instance, so preflight and confirmation must reach the same one.
 */
import { randomBytes } from 'node:crypto';
import { errorText } from '../../../lib/error-text.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { ScopeTarget, WorktreeRegistration } from '../../../lib/types/scope.ts';
import {
  type ScopeLifecycleAction,
  type ScopeLifecyclePreflight,
  type ScopeLifecycleSnapshot,
  STALE_CONFIRMATION,
} from '../../../lib/types/scope-worktree.ts';
import type { Work } from '../../../lib/types/work.ts';
import { isTurn } from '../../../lib/workspace/work-words.ts';
import { Logger } from '../../base/logger.ts';
import { noticeOnce } from '../../storage/unheard-notices.ts';
import { withNote, type WorktreeStep } from './interrupted-work.ts';
import { listWorktrees, readCommit, refOf, runGitChecked } from './worktree-git.ts';
import { localProjectPath, managedWorktrees, requireManaged } from './worktree-host.ts';
import type { ManagedWorktree, WorktreeHost } from './worktree-host.ts';
import { filesAtStake, holdsMore, measureWork } from './worktree-measure.ts';
import type { WorkMeasurement } from './worktree-measure.ts';
import { removeWorktreeCheckout } from './worktree-removal.ts';

/**
 * Ten minutes, counted from when the token was minted.
 */
const TOKEN_LIFETIME_MS = 600_000;
const REPOSITORY_REQUIRED = 'The project’s local repository is required to remove its managed worktree checkout';

/** What was measured for tokens that the user may still confirm. Each counts once. */
export class Confirmations<Measured> {
  readonly #records = new Map<string, { measured: Measured; createdAt: number }>();

  mint(measured: Measured): { confirmationId: string; createdAt: number } {
    const createdAt = Date.now();
    // Tokens that nobody confirms would otherwise pile up, as nothing else clears them. A sweep at
    // each new one is enough and needs no timer.
    for (const [token, record] of this.#records) if (isExpired(record)) this.#records.delete(token);
    const confirmationId = randomBytes(16).toString('hex');
    this.#records.set(confirmationId, { measured, createdAt });
    return { confirmationId, createdAt };
  }

  /** Nothing for a token that was used, has expired or never was. */
  take(token: string): Measured | undefined {
    const record = this.#records.get(token);
    // Deleted before its age is checked and before the caller compares action and scope, so a
    // token used wrongly is spent as well.
    this.#records.delete(token);
    return record && !isExpired(record) ? record.measured : undefined;
  }
}

/** Of a scope that goes. */
export interface LeavingThreads {
  /**
   * Goes into the note of the removal, while settle does the work itself.
   */
  fate: 'move' | 'delete';
  /** Runs when the checkout is gone and the scope is not, so that a failed removal costs no conversation. */
  settle(): Promise<void>;
}

interface ScopeMeasurement extends WorkMeasurement {
  /**
   * Who was at work in the scope at the time of measuring. A later measurement is compared with it
   * to find who has begun since.
   */
  goingOn: readonly Work[];
}

/**
 * What a token stands for. Action and target must match the call that spends it, and the work is
 * what the new measurement is held against.
 */
interface LifecycleRecord {
  action: ScopeLifecycleAction;
  target: ScopeTarget;
  /** The thread whose agent wants it. */
  askedBy: string | undefined;
  /** By scope. */
  work: ReadonlyMap<string, ScopeMeasurement>;
}

/** Everything that can destroy work in a managed checkout: measured first, then confirmed with the token of that measurement. */
export class WorktreeLifecycle {
  readonly #host: WorktreeHost;
  readonly #preflights = new Confirmations<LifecycleRecord>();

  constructor(host: WorktreeHost) {
    this.#host = host;
  }

  /**
   * Mints no token, so its answer can be shown but nothing can be confirmed with it.
   */
  async snapshot(target: ScopeTarget, askedBy?: string): Promise<ScopeLifecycleSnapshot> {
    return (await this.#measure(target, [requireManaged(this.#host, target)], askedBy)).snapshot;
  }

  async preflight(
    action: ScopeLifecycleAction,
    target: ScopeTarget,
    askedBy?: string,
  ): Promise<ScopeLifecyclePreflight> {
    const isForProject = action === 'delete-project-worktrees';
    // The token is later taken for the Default scope, so one minted for another scope would not
    // match there.
    if (isForProject && target.scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID)
      throw new Error('All worktrees of a project are removed from its Default scope');
    const worktrees = isForProject
      ? managedWorktrees(this.#host, target.projectId)
      : [requireManaged(this.#host, target)];
    const { snapshot, work } = await this.#measure(target, worktrees, askedBy);
    // The record keeps the work by scope for the later comparison, whereas the work in the answer
    // is one flat list. Minting comes after measuring, so a slow measurement takes nothing from
    // the token's lifetime.
    return { action, ...target, ...snapshot, ...this.#preflights.mint({ action, target, askedBy, work }) };
  }

  /** The scope works in the project's folder again and keeps its threads; the branch stays. */
  async detach(target: ScopeTarget, token: string, force = false): Promise<void> {
    const confirmed = this.#take(token, target, 'detach');
    const worktree = requireManaged(this.#host, target);
    // Judged by what the user was shown. What came later is caught by the comparison below. The
    // token is spent by now, so forcing after this refusal needs a new preflight.
    if (!force && hasWork(confirmed.work.get(target.scopeBucketId))) {
      throw new Error('Cannot detach a worktree with uncommitted or unpushed work; confirm the forced detach first');
    }
    const repoPath = await this.#requireRepository(target.projectId);
    await this.#assertNothingNew(target.projectId, worktree, repoPath, confirmed);
    // The fate is empty because the scope stays. The other removals of a single worktree note that
    // it goes.
    await this.#noting(target.projectId, repoPath, worktree, {}, async () => {
      await removeWorktreeCheckout(this.#host, target.projectId, repoPath, worktree.path, force);
      this.#host.scopes.detachManagedRoot(target.projectId, target.scopeBucketId);
    });
  }

  /**
   * Takes the scope along but leaves its branch.
   */
  async removeWorktree(target: ScopeTarget, token: string, force = false): Promise<void> {
    const confirmed = this.#take(token, target, 'remove-worktree');
    const worktree = requireManaged(this.#host, target);
    const repoPath = await localProjectPath(this.#host.projects, target.projectId);
    // Unlike a detach, the unforced check uses the new measurement, so work that came after the
    // preflight gives this refusal and not a stale token. It also runs without a repository, and
    // that error comes after the one about work.
    const now = await this.#measureScope(target.projectId, worktree, repoPath, confirmed.askedBy);
    if (!force && hasWork(now))
      throw new Error(
        'Refusing to remove a worktree with dirty or unpushed work; force removal requires a separate confirmation',
      );
    if (repoPath === undefined) throw new Error(REPOSITORY_REQUIRED);
    assertConfirmed(now, confirmed.work.get(target.scopeBucketId));
    await this.#noting(target.projectId, repoPath, worktree, { deletesScope: true }, async () => {
      await removeWorktreeCheckout(this.#host, target.projectId, repoPath, worktree.path, force);
      this.#host.scopes.deleteBucket(target.projectId, target.scopeBucketId);
    });
  }

  /** Answers why the branch is still there, if it was to go too. */
  async deleteScope(
    target: ScopeTarget,
    token: string,
    deleteBranch: boolean,
    threads?: LeavingThreads,
  ): Promise<string | undefined> {
    const confirmed = this.#take(token, target, 'delete-scope');
    const worktree = requireManaged(this.#host, target);
    const repoPath = await this.#requireRepository(target.projectId);
    // There is no separate refusal for uncommitted or unpushed work here, and the removal below is
    // forced: a measurement that still holds is all the consent it needs.
    await this.#assertNothingNew(target.projectId, worktree, repoPath, confirmed);
    const { branch } = worktree.descriptor;
    // The branch's commit is read while the branch still exists. Spreading undefined or false adds
    // no key, so the note names threads and branch just when they are to go too.
    const fate = {
      deletesScope: true,
      ...(threads && { threads: threads.fate, askedBy: confirmed.askedBy }),
      ...(deleteBranch && { branch, commit: await readCommit(repoPath, refOf(branch)) }),
    } as const;
    const branchKept = await this.#noting(target.projectId, repoPath, worktree, fate, async () => {
      await removeWorktreeCheckout(this.#host, target.projectId, repoPath, worktree.path, true);
      await threads?.settle();
      // A failure becomes a text instead of an error, so the scope is still deleted on the next
      // line. Undefined means that the branch is gone or was meant to stay.
      const why = deleteBranch ? await deleteBranchOf(repoPath, branch).then(() => undefined, errorText) : undefined;
      this.#host.scopes.deleteBucket(target.projectId, target.scopeBucketId);
      return why;
    });
    if (branchKept === undefined) return undefined;
    Logger.error(`Branch removal during scope deletion failed: ${branchKept}`);
    // The scope is already deleted at this point, so the kept branch is told and returned rather
    // than thrown.
    noticeOnce({
      id: `kept-branch:${target.scopeBucketId}`,
      type: 'error',
      message: `${worktree.bucket.name} is deleted, but its branch ${branch} is still there. ${branchKept}`,
    });
    return branchKept;
  }

  async deleteBranch(target: ScopeTarget, token: string): Promise<void> {
    const confirmed = this.#take(token, target, 'delete-branch');
    const worktree = requireManaged(this.#host, target);
    const repoPath = await localProjectPath(this.#host.projects, target.projectId);
    if (repoPath === undefined) throw new Error('Project not found');
    await this.#assertNothingNew(target.projectId, worktree, repoPath, confirmed);
    const { branch } = worktree.descriptor;
    const fate = { deletesScope: true, branch, commit: await readCommit(repoPath, refOf(branch)) } as const;
    await this.#noting(target.projectId, repoPath, worktree, fate, async () => {
      // Not forced, unlike when a scope is deleted, so whatever stops the removal ends the whole
      // action before the branch is touched.
      await removeWorktreeCheckout(this.#host, target.projectId, repoPath, worktree.path, false).catch(
        (cause: unknown) => {
          throw new Error(
            `Branch deletion needs its worktree removed first, and that checkout could not be removed. (${errorText(cause)})`,
            { cause },
          );
        },
      );
      await deleteBranchOf(repoPath, branch).catch((cause: unknown) => {
        throw new Error(
          'Branch could not be deleted because it is still checked out in a worktree with uncommitted changes. ' +
            `Remove that worktree first. (${errorText(cause)})`,
          { cause },
        );
      });
      // Reached just when checkout and branch are both gone. A branch that git refuses to delete
      // leaves the scope in place, where deleteScope would go on.
      this.#host.scopes.deleteBucket(target.projectId, target.scopeBucketId);
    });
  }

  /** The scopes work in the project's folder from then on. */
  async deleteProjectWorktrees(projectId: string, token: string): Promise<void> {
    const confirmed = this.#take(
      token,
      { projectId, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID },
      'delete-project-worktrees',
    );
    // Read anew, not from the token. A worktree made since the preflight has no measurement there
    // and makes the token stale below.
    const worktrees = managedWorktrees(this.#host, projectId);
    if (worktrees.length === 0) return;
    const repoPath = await localProjectPath(this.#host.projects, projectId);
    // The added s turns the last word of the message into "checkouts".
    if (repoPath === undefined) throw new Error(`${REPOSITORY_REQUIRED}s`);
    // All are compared before the first one is removed, so new work in one scope keeps every
    // checkout in place.
    for (const worktree of worktrees) await this.#assertNothingNew(projectId, worktree, repoPath, confirmed);
    for (const worktree of worktrees)
      await this.#noting(projectId, repoPath, worktree, {}, async () => {
        await removeWorktreeCheckout(this.#host, projectId, repoPath, worktree.path, true);
        this.#host.scopes.detachManagedRoot(projectId, worktree.bucket.id);
      });
  }

  /** Should the app be killed, its next start knows what was to become of the scope. */
  #noting<T>(
    projectId: string,
    repoPath: string,
    { descriptor: { directoryName } }: ManagedWorktree,
    fate: Omit<Extract<WorktreeStep, { kind: 'remove' }>, 'kind' | 'directoryName'>,
    work: () => Promise<T>,
  ): Promise<T> {
    const step = { kind: 'remove', directoryName, ...fate } as const;
    return withNote(this.#host, { id: projectId, path: repoPath }, step, work);
  }

  /** Of one worktree, or of all that a project has. */
  async #measure(
    { projectId }: ScopeTarget,
    worktrees: readonly ManagedWorktree[],
    askedBy: string | undefined,
  ): Promise<{ snapshot: ScopeLifecycleSnapshot; work: Map<string, ScopeMeasurement> }> {
    const repoPath = await localProjectPath(this.#host.projects, projectId);
    // A list that can't be read counts as empty. The measurement goes on, and the branch is then
    // not reported as owned by the worktree.
    const registrations = repoPath === undefined ? [] : await listWorktrees(repoPath).catch(() => []);
    const work = new Map<string, ScopeMeasurement>();
    // The totals start at nothing and add up over the worktrees. Ownership of the branch starts as
    // true and falls with the first worktree that is not registered, and with no worktrees it is
    // false from the start.
    const snapshot: ScopeLifecycleSnapshot = {
      dirtyFiles: [],
      unpushedCommits: 0,
      soleCommits: 0,
      branchOwnedByWorktree: worktrees.length > 0,
      hasActiveProcesses: false,
      work: [],
    };
    for (const worktree of worktrees) {
      const { bucket } = worktree;
      const measured = await this.#measureScope(projectId, worktree, repoPath, askedBy);
      work.set(bucket.id, measured);
      // With two or more worktrees x.txt in the scope Two reads "Two: untracked: x.txt", and with
      // a single one just "untracked: x.txt".
      snapshot.dirtyFiles.push(
        ...filesAtStake(measured).map((file) => (worktrees.length > 1 ? `${bucket.name}: ${file}` : file)),
      );
      snapshot.unpushedCommits += measured.unpushedCommits;
      snapshot.soleCommits += measured.soleCommits;
      snapshot.branchOwnedByWorktree &&= isRegistered(registrations, worktree);
      snapshot.hasActiveProcesses ||= measured.goingOn.length > 0;
      snapshot.work.push(...measured.goingOn);
    }
    return { snapshot, work };
  }

  async #measureScope(
    projectId: string,
    { bucket, descriptor, path }: ManagedWorktree,
    repoPath: string | undefined,
    askedBy: string | undefined,
  ): Promise<ScopeMeasurement> {
    const work = await measureWork(path, descriptor.branch, repoPath);
    return { ...work, goingOn: await this.#host.workIn(projectId, bucket.id, askedBy) };
  }

  /**
   * Spends the token whatever the checks below say, so after a refusal the caller needs a new
   * preflight.
   */
  #take(token: string, target: ScopeTarget, action: ScopeLifecycleAction): LifecycleRecord {
    const record = this.#preflights.take(token);
    if (!record) throw new Error(STALE_CONFIRMATION);
    if (record.action !== action) throw new Error(`Confirmation token was for ${record.action}, not ${action}`);
    if (!isSameScope(record.target, target)) throw new Error('Confirmation token does not match the target scope');
    return record;
  }

  async #requireRepository(projectId: string): Promise<string> {
    const repoPath = await localProjectPath(this.#host.projects, projectId);
    if (repoPath === undefined) throw new Error(REPOSITORY_REQUIRED);
    return repoPath;
  }

  /** The user agreed to lose what was there then, not what came since or is being made now. */
  async #assertNothingNew(
    projectId: string,
    worktree: ManagedWorktree,
    repoPath: string,
    { work, askedBy }: LifecycleRecord,
  ): Promise<void> {
    assertConfirmed(await this.#measureScope(projectId, worktree, repoPath, askedBy), work.get(worktree.bucket.id));
  }
}

export function isSameScope(one: ScopeTarget, other: ScopeTarget): boolean {
  return one.projectId === other.projectId && one.scopeBucketId === other.scopeBucketId;
}

/** One that is gone already, as where an agent has renamed it, is no failure. */
export async function deleteBranchOf(repoPath: string, branch: string): Promise<void> {
  // The capital D deletes a branch that was not merged too, so callers compare the measurements
  // first. Failures other than "not found", such as a branch checked out elsewhere, are passed on.
  await runGitChecked(['branch', '-D', branch], { cwd: repoPath }).catch((error: unknown) => {
    if (!/error: branch '.*' not found/.test(errorText(error))) throw error;
  });
}

function isExpired({ createdAt }: { createdAt: number }): boolean {
  // A token of exactly 600,000 ms still counts, and one millisecond later it does not.
  return Date.now() - createdAt > TOKEN_LIFETIME_MS;
}

function hasWork(work: WorkMeasurement | undefined): boolean {
  // A scope without a measurement counts as having work, so the unforced path refuses when it
  // doesn't know.
  return !work || filesAtStake(work).length > 0 || work.unpushedCommits > 0;
}

function assertConfirmed(now: ScopeMeasurement, confirmed: ScopeMeasurement | undefined): void {
  // Having less than was confirmed is fine. A scope that was not measured, more to lose or
  // somebody newly at work makes the token stale.
  if (!confirmed || holdsMore(now, confirmed) || isNewlyBusy(now.goingOn, confirmed.goingOn))
    throw new Error(STALE_CONFIRMATION);
}

/** Whether somebody is at work of whom the user was not told. */
export function isNewlyBusy(now: readonly Work[], confirmed: readonly Work[]): boolean {
  // Work is new if no confirmed entry has its thread, or if it is a turn now and none of that
  // thread's entries was one. With nothing confirmed, any work is new. With just a server
  // confirmed, which has no thread, an agent of the thread 'other' is new, while a second process
  // without a thread matches the server.
  return now.some((work) =>
    confirmed.every((each) => each.threadId !== work.threadId || (isTurn(work) && !isTurn(each))),
  );
}

function isRegistered(registrations: readonly WorktreeRegistration[], { descriptor, path }: ManagedWorktree): boolean {
  // Both must match: a checkout that was moved, or that is on another branch, does not own the
  // recorded one.
  return registrations.some((entry) => entry.path === path && entry.head === refOf(descriptor.branch));
}
