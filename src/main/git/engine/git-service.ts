/*
 * Puts the git operations of a checkout behind one object. A GitService makes a single
 * GitServiceCore and hands that same object to every helper, so the settings the constructor puts
 * on the core are shared by them. A call goes through a forwarding field to the helper that does
 * the work, and the helper's promise comes back unchanged. Only getStatus and rangeFiles skip the
 * helpers and read through the core themselves. Field order matters, because the helpers are built
 * while the fields are initialized, before the constructor's body runs.
 */
import type { GitStatus } from '../../../lib/types/source-control/git.ts';
import { type GitRangeFile, rangeFiles } from './git-ranges.ts';
import { assertTreeIsh } from './git-reads.ts';
import { GitServiceBranches } from './git-service-branches.ts';
import { GitServiceChanges } from './git-service-changes.ts';
import { GitServiceCommits } from './git-service-commits.ts';
import { DEFAULT_MAX_CONFLICT_FILE_BYTES, GitServiceConflictResolution } from './git-service-conflict-resolution.ts';
import { GitServiceCore } from './git-service-core.ts';
import { GitServiceMergeRebase } from './git-service-merge-rebase.ts';
import { GitServicePullRequests } from './git-service-pull-requests.ts';
import { GitServiceRemotes } from './git-service-remotes.ts';
import { GitServiceRepository } from './git-service-repository.ts';
import { GitServiceStashes } from './git-service-stashes.ts';
import { GitServiceSync } from './git-service-sync.ts';
import { readStatus } from './git-status.ts';
import type { FollowMoves } from './moved-files.ts';
import type { ScanReferences } from './peer-sync.ts';

/**
 * Every setting may be left out, and so may the whole object. The first two then get a default in
 * the constructor; the last two reach the core as undefined.
 */
interface GitServiceOptions {
  /** The most bytes of a conflicted file that are read; asked at each use. */
  conflictFileLimit?: () => Promise<number>;
  /** On this thread when absent. */
  scanReferences?: ScanReferences;
  /**
   * Without a default: when it is left out, the core holds undefined here.
   */
  followMoves?: FollowMoves;
  /** Where nobody can tell, a branch is deleted also while an agent works in its checkout. */
  workIn?: GitServiceCore['workIn'];
}

/** Every git operation on a checkout. Each takes the checkout's folder first, and those of one folder run in turn. */
export class GitService {
  /**
   * Has to stay the first field. Initializers run from top to bottom and those below read
   * `this.#core`; above this line that read would throw a TypeError.
   */
  readonly #core = new GitServiceCore();
  readonly #changes = new GitServiceChanges(this.#core);
  /**
   * Has no initializer because it needs `conflictFileLimit`, a constructor parameter that field
   * initializers can't see.
   */
  readonly #conflicts: GitServiceConflictResolution;
  readonly #repository = new GitServiceRepository(this.#core);
  readonly #commits = new GitServiceCommits(this.#core);
  readonly #branches = new GitServiceBranches(this.#core);
  readonly #remotes = new GitServiceRemotes(this.#core);
  /**
   * Waits for the constructor as well, since it needs `scanReferences`.
   */
  readonly #sync: GitServiceSync;
  readonly #mergeRebase = new GitServiceMergeRebase(this.#core);
  readonly #pullRequests = new GitServicePullRequests(this.#core);
  readonly #stashes = new GitServiceStashes(this.#core);

  /**
   * Both defaults are functions, so nothing is computed when the service is made. The scan's
   * module is imported on the first scan, not at startup; later calls get the loaded module again.
   */
  constructor({
    conflictFileLimit = () => Promise.resolve(DEFAULT_MAX_CONFLICT_FILE_BYTES),
    scanReferences = async (...job) => (await import('./dangling-reference-scan.ts')).scanDanglingReferences(...job),
    followMoves,
    workIn,
  }: GitServiceOptions = {}) {
    // Most helpers already hold the core by now. They still see these two values because they
    // share the object, which holds only as long as a helper reads them when it needs them and
    // doesn't copy them in its own constructor.
    this.#core.followMoves = followMoves;
    this.#core.workIn = workIn;
    this.#conflicts = new GitServiceConflictResolution(this.#core, conflictFileLimit);
    this.#sync = new GitServiceSync(this.#core, scanReferences);
  }

  /**
   * `readStatus` is itself the callback: the core calls it with the git client for the folder.
   */
  getStatus(projectPath: string): Promise<GitStatus> {
    return this.#core.read(projectPath, readStatus);
  }

  /** What changed from one revision to another or, without a second, in the working tree. */
  rangeFiles(projectPath: string, from: string, to?: string): Promise<GitRangeFile[]> {
    // The bare `rangeFiles` is the imported function, not this method, so nothing recurses.
    // `git.read` is wrapped in an arrow to stay bound to its client. Arguments are evaluated
    // first, so `assertTreeIsh` gets each given revision before any range is read; an absent `to`
    // skips that check and is passed on as it is.
    return this.#core.read(projectPath, (git) =>
      rangeFiles((...args) => git.read(...args), assertTreeIsh(from), to && assertTreeIsh(to)),
    );
  }

  /**
   * The pattern for the fields below: the type is taken from the helper's method, so a changed
   * signature carries over without an edit here. As arrow fields they keep their `this`, and
   * `const { stage } = service` still works. They are set on each instance, so a subclass method
   * of the same name would be shadowed by the field.
   */
  readonly getDiff: GitServiceChanges['getDiff'] = (...args) => this.#changes.getDiff(...args);
  readonly lineCounts: GitServiceChanges['lineCounts'] = (...args) => this.#changes.lineCounts(...args);
  readonly stage: GitServiceChanges['stage'] = (...args) => this.#changes.stage(...args);
  readonly unstage: GitServiceChanges['unstage'] = (...args) => this.#changes.unstage(...args);
  readonly ignore: GitServiceChanges['ignore'] = (...args) => this.#changes.ignore(...args);
  readonly discard: GitServiceChanges['discard'] = (...args) => this.#changes.discard(...args);
  readonly restoreFiles: GitServiceChanges['restoreFiles'] = (...args) => this.#changes.restoreFiles(...args);

  /**
   * This arrow exists before the constructor has assigned `#conflicts`. That works because the
   * field is read when the arrow is called, not when it is made.
   */
  readonly conflictFileBytes: GitServiceConflictResolution['conflictFileBytes'] = (...args) =>
    this.#conflicts.conflictFileBytes(...args);
  readonly analyzeConflict: GitServiceConflictResolution['analyzeConflict'] = (...args) =>
    this.#conflicts.analyzeConflict(...args);
  readonly prepareConflictWorkFile: GitServiceConflictResolution['prepareConflictWorkFile'] = (...args) =>
    this.#conflicts.prepareConflictWorkFile(...args);
  readonly saveConflictDraft: GitServiceConflictResolution['saveConflictDraft'] = (...args) =>
    this.#conflicts.saveConflictDraft(...args);
  readonly saveConflictResolution: GitServiceConflictResolution['saveConflictResolution'] = (...args) =>
    this.#conflicts.saveConflictResolution(...args);
  readonly resolveConflicted: GitServiceConflictResolution['resolveConflicted'] = (...args) =>
    this.#conflicts.resolveConflicted(...args);
  readonly acceptConflictSide: GitServiceConflictResolution['acceptConflictSide'] = (...args) =>
    this.#conflicts.acceptConflictSide(...args);

  readonly initialize: GitServiceRepository['initialize'] = (...args) => this.#repository.initialize(...args);
  readonly locate: GitServiceRepository['locate'] = (...args) => this.#repository.locate(...args);
  readonly heldAlone: GitServiceRepository['heldAlone'] = (...args) => this.#repository.heldAlone(...args);
  readonly getIdentity: GitServiceRepository['getIdentity'] = (...args) => this.#repository.getIdentity(...args);
  readonly setIdentity: GitServiceRepository['setIdentity'] = (...args) => this.#repository.setIdentity(...args);

  /**
   * The helpers' methods share one set of names here, so a second `log` or `fetch` from another
   * helper would need a name of its own.
   */
  readonly log: GitServiceCommits['log'] = (...args) => this.#commits.log(...args);
  readonly commit: GitServiceCommits['commit'] = (...args) => this.#commits.commit(...args);
  readonly amend: GitServiceCommits['amend'] = (...args) => this.#commits.amend(...args);
  readonly reset: GitServiceCommits['reset'] = (...args) => this.#commits.reset(...args);
  readonly deleteCommit: GitServiceCommits['deleteCommit'] = (...args) => this.#commits.deleteCommit(...args);
  readonly removeCommitChanges: GitServiceCommits['removeCommitChanges'] = (...args) =>
    this.#commits.removeCommitChanges(...args);
  readonly commitDiff: GitServiceCommits['commitDiff'] = (...args) => this.#commits.commitDiff(...args);
  readonly commitFileDiff: GitServiceCommits['commitFileDiff'] = (...args) => this.#commits.commitFileDiff(...args);

  readonly listBranches: GitServiceBranches['listBranches'] = (...args) => this.#branches.listBranches(...args);
  readonly getDefaultBranch: GitServiceBranches['getDefaultBranch'] = (...args) =>
    this.#branches.getDefaultBranch(...args);
  readonly checkout: GitServiceBranches['checkout'] = (...args) => this.#branches.checkout(...args);
  readonly createBranch: GitServiceBranches['createBranch'] = (...args) => this.#branches.createBranch(...args);
  readonly createTrackingBranch: GitServiceBranches['createTrackingBranch'] = (...args) =>
    this.#branches.createTrackingBranch(...args);
  readonly deleteBranch: GitServiceBranches['deleteBranch'] = (...args) => this.#branches.deleteBranch(...args);
  readonly soleCommits: GitServiceBranches['soleCommits'] = (...args) => this.#branches.soleCommits(...args);
  readonly deleteRemoteBranch: GitServiceBranches['deleteRemoteBranch'] = (...args) =>
    this.#branches.deleteRemoteBranch(...args);
  readonly remoteUpdates: GitServiceBranches['remoteUpdates'] = (...args) => this.#branches.remoteUpdates(...args);

  readonly listRemotes: GitServiceRemotes['listRemotes'] = (...args) => this.#remotes.listRemotes(...args);
  readonly addRemote: GitServiceRemotes['addRemote'] = (...args) => this.#remotes.addRemote(...args);
  readonly setRemoteUrl: GitServiceRemotes['setRemoteUrl'] = (...args) => this.#remotes.setRemoteUrl(...args);
  readonly removeRemote: GitServiceRemotes['removeRemote'] = (...args) => this.#remotes.removeRemote(...args);
  readonly fetch: GitServiceRemotes['fetch'] = (...args) => this.#remotes.fetch(...args);
  readonly fetchBranch: GitServiceRemotes['fetchBranch'] = (...args) => this.#remotes.fetchBranch(...args);

  /**
   * Follows the pull configuration of the checkout, whereas `pullIntegrate` is told its strategy
   * and may be given a remote, a branch and a token.
   */
  readonly pull: GitServiceSync['pull'] = (...args) => this.#sync.pull(...args);
  readonly pullIntegrate: GitServiceSync['pullIntegrate'] = (...args) => this.#sync.pullIntegrate(...args);
  /**
   * Rejects with a GitRefusal if submodule commits would be left behind, unless `strands` is set.
   * With remote `origin` and branch `main` it pushes `refs/heads/main:refs/heads/main`.
   */
  readonly push: GitServiceSync['push'] = (...args) => this.#sync.push(...args);
  /**
   * The `scanReferences` given to the constructor ends up here, handed on to each PeerSync.
   */
  readonly syncWith: GitServiceSync['syncWith'] = (...args) => this.#sync.syncWith(...args);

  /**
   * Nothing in these forwarders catches: a helper's rejection, such as a GitRefusal, reaches the
   * caller as it was thrown.
   */
  readonly merge: GitServiceMergeRebase['merge'] = (...args) => this.#mergeRebase.merge(...args);
  readonly rebase: GitServiceMergeRebase['rebase'] = (...args) => this.#mergeRebase.rebase(...args);
  readonly pushedBeyond: GitServiceMergeRebase['pushedBeyond'] = (...args) => this.#mergeRebase.pushedBeyond(...args);
  readonly abortMerge: GitServiceMergeRebase['abortMerge'] = (...args) => this.#mergeRebase.abortMerge(...args);
  readonly abortRebase: GitServiceMergeRebase['abortRebase'] = (...args) => this.#mergeRebase.abortRebase(...args);
  readonly rebaseAction: GitServiceMergeRebase['rebaseAction'] = (...args) => this.#mergeRebase.rebaseAction(...args);

  readonly comparePullRequestBranches: GitServicePullRequests['comparePullRequestBranches'] = (...args) =>
    this.#pullRequests.comparePullRequestBranches(...args);
  readonly pullRequestComposeContext: GitServicePullRequests['pullRequestComposeContext'] = (...args) =>
    this.#pullRequests.pullRequestComposeContext(...args);
  readonly preparePrResolve: GitServicePullRequests['preparePrResolve'] = (...args) =>
    this.#pullRequests.preparePrResolve(...args);
  readonly finishPrResolve: GitServicePullRequests['finishPrResolve'] = (...args) =>
    this.#pullRequests.finishPrResolve(...args);

  /**
   * The helpers are private, so a method added to one of them can't be called from outside until
   * it has a forwarding field here.
   */
  readonly stash: GitServiceStashes['stash'] = (...args) => this.#stashes.stash(...args);
  readonly listStashes: GitServiceStashes['listStashes'] = (...args) => this.#stashes.listStashes(...args);
  readonly stashDiff: GitServiceStashes['stashDiff'] = (...args) => this.#stashes.stashDiff(...args);
  readonly stashFileDiff: GitServiceStashes['stashFileDiff'] = (...args) => this.#stashes.stashFileDiff(...args);
  readonly popStash: GitServiceStashes['popStash'] = (...args) => this.#stashes.popStash(...args);
  readonly dropStash: GitServiceStashes['dropStash'] = (...args) => this.#stashes.dropStash(...args);
}
