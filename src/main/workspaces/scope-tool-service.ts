/*
 * Carries out scope and worktree actions that an agent asks for through a tool call.
 * ScopeToolService parses the raw input, loads the project of the calling thread and starts one
 * ScopeToolRun, which picks a method by action and builds a plain answer object. Actions on an
 * existing scope look it up on the board first, refuse what cannot work, and only then change
 * anything. After a change the scope is read from the board again, because the bucket in hand
 * predates it. Detaching, deleting and merging go to runDestructive instead.
 */
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import { scopeWorktreeHealthGuidance } from '../../lib/workspace/scope-worktree-health.ts';
import { posixWord } from '../../lib/commands/shell-words.ts';
import type { Project } from '../../lib/types/project.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type {
  ScopeBucket,
  ScopeTarget,
  ScopeWorktreeHealth,
  SetupCommandSpec,
  WorktreeScopeRoot,
} from '../../lib/types/scope.ts';
import type { ScopeWorktreeCreateInput, WorktreeProgress } from '../../lib/types/scope-worktree.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import type { ScopeWorktreeService } from './scope-worktree/scope-worktree-service.ts';
import { runGit } from './scope-worktree/worktree-git.ts';
import { validateBranchName } from '../ipc/validation/git.ts';
import { requestUserApproval, runDestructive } from './scope-tool-confirmations.ts';
import { conflictNextStep } from './scope-tool-host.ts';
import type {
  ScopeToolContext,
  ScopeToolFeatures,
  ScopeToolGit,
  ScopeToolGitStatus,
  ScopeToolHost,
  ScopeToolOptions,
} from './scope-tool-host.ts';
import { parseScopeToolInput } from './scope-tool-input.ts';
import type { ScopeToolCall } from './scope-tool-input.ts';
import { requireManagedTarget, resolveCustomScope, resolveScope } from './scope-tool-references.ts';

type Answer = Record<string, unknown>;

/**
 * The keys double as the type of the lifecycle actions. The values serve twice: as the verb handed
 * to the scope lookup and as the start of the summary, as in “pinned the scope Docs”.
 */
const DONE = { pin: 'pinned', unpin: 'unpinned', archive: 'archived', restore: 'restored' } as const;

/** Lets agents manage the scopes and worktrees of their own project. Every refusal tells them what would work. */
export class ScopeToolService {
  readonly #worktrees: ScopeWorktreeService;
  readonly #scopes: ScopeManager;
  readonly #projects: { getProject(projectId: string): Promise<Project | null | undefined> };
  /**
   * Not readonly, because connect swaps in a new object when further features arrive.
   */
  #options: ScopeToolOptions;

  constructor(
    worktrees: ScopeWorktreeService,
    scopes: ScopeManager,
    projects: { getProject(projectId: string): Promise<Project | null | undefined> },
    options: ScopeToolOptions,
  ) {
    this.#worktrees = worktrees;
    this.#scopes = scopes;
    this.#projects = projects;
    this.#options = options;
  }

  /** For the features that bring git and pull requests, which start later. */
  connect(features: ScopeToolFeatures): void {
    // Builds a new object instead of changing the old one, so a run that has already started keeps
    // the options it was given. Features passed here win over earlier options of the same name.
    this.#options = { ...this.#options, ...features };
  }

  /**
   * Input is parsed before the project is looked up, so a malformed call fails without touching
   * project storage. Refusals are thrown, not returned as an answer.
   */
  async execute(input: Record<string, unknown>, context: ScopeToolContext): Promise<Answer> {
    const call = parseScopeToolInput(input);
    const project = await this.#projects.getProject(context.projectId);
    if (!project) throw new Error('The calling thread’s project no longer exists');
    // Later steps use project.path as a working directory on this machine, so a project without a
    // folder here is turned away before a run exists.
    if (!hasFolderHere(project)) {
      throw new Error('Scopes and managed worktrees need a local project repository; this project is remote.');
    }
    // Gathers what a run needs, with the options as they are now. The project is loaded afresh for
    // each call and stays the same for the whole run.
    const host = { worktrees: this.#worktrees, scopes: this.#scopes, options: this.#options, project };
    return new ScopeToolRun(host, call, context).run();
  }
}

/** One call of the tool. */
class ScopeToolRun {
  readonly #host: ScopeToolHost;
  readonly #call: ScopeToolCall;
  readonly #context: ScopeToolContext;

  constructor(host: ScopeToolHost, call: ScopeToolCall, context: ScopeToolContext) {
    this.#host = host;
    this.#call = call;
    this.#context = context;
  }

  /**
   * Being async, this also turns errors thrown by the synchronous branches, such as rename, into
   * rejections, so the caller has one way to catch them.
   */
  async run(): Promise<Answer> {
    const { action } = this.#call;
    switch (action) {
      case 'list':
        // Scopes are summarized in parallel but come back in board order. One failing summary
        // rejects the whole list.
        return { scopes: await Promise.all(this.#board().buckets.map((bucket) => this.#summarize(bucket))) };
      case 'status':
        return this.#describeScope();
      case 'conflicts':
        return this.#readConflicts();
      case 'source_info':
        return { ...(await this.#host.worktrees.sourceInfo(this.#projectId)) };
      case 'detect_adoptable':
        return { ...(await this.#host.worktrees.detectAdoptable(this.#projectId, this.#required('sourcePath'))) };
      case 'create':
        // Naming a scope is what separates the two meanings of create: without one a new scope is
        // made, with one the existing scope receives a worktree.
        return this.#call.scope === undefined ? this.#createScope() : this.#attachWorktreeToScope();
      case 'rename':
        return this.#rename();
      case 'pin':
      case 'unpin':
      case 'archive':
      case 'restore':
        return this.#changeLifecycle(action);
      case 'adopt':
        return this.#adoptWorktree();
      case 'repair':
        return this.#repair();
      case 'retry_setup':
        return this.#retrySetup();
      case 'sync_from_main':
        return this.#syncWithMain('from');
      case 'sync_to_main':
        return this.#syncWithMain('to');
      case 'publish_branch':
        return this.#publishBranch();
      case 'open_pull_request':
        return this.#openPullRequest();
      case 'detach_worktree':
      case 'delete_scope':
      case 'merge_into_project':
        // Putting action in again after the spread carries the type narrowed by the switch, so
        // runDestructive receives one of these three actions and not the full set.
        return runDestructive(this.#host, { ...this.#call, action }, this.#context);
    }
  }

  // Reading

  async #describeScope(): Promise<Answer> {
    const bucket = this.#resolve();
    const scope = await this.#summarize(bucket);
    const { root } = bucket;
    // A scope in the project directory has no health in its summary, so it gets no advice and its
    // git status is read. For an unhealthy worktree git is left alone, and the answer has git null
    // plus guidance.
    const advice = adviceFor(scope.health);
    return {
      scope,
      git: advice === undefined ? ((await this.#host.options.git?.getStatus(scope.path)) ?? null) : null,
      setup: isManagedScopeRoot(root)
        ? {
            state: root.setup.state,
            commands: root.setup.commands.map(({ index, executable, args, state, exitCode }) => ({
              index,
              executable,
              args,
              state,
              exitCode,
            })),
          }
        : null,
      ...(advice !== undefined && { guidance: advice }),
    };
  }

  async #readConflicts(): Promise<Answer> {
    const bucket = this.#resolve();
    // Health comes before git, so a broken worktree is answered with advice on what to do and not
    // with a raw git error.
    const path = await this.#healthyPath(bucket, 'cannot be read for conflicts');
    const status = await this.#git().getStatus(path);
    const { conflictState, conflicted, clean } = status;
    return { scope: { id: bucket.id, name: bucket.name, path }, conflictState, conflicted, clean, ...nextStep(status) };
  }

  // Making worktrees

  async #createScope(): Promise<Answer> {
    const title = this.#required('title');
    // Asked before the scope is created, so a user who declines leaves no trace on the board.
    await this.#approveSetupCommands(title);
    const { bucket } = this.#host.scopes.createBucket(this.#projectId, { name: title });
    // Only the making of the worktree is covered by the clean-up. By the time the thread is moved
    // the scope owns a checkout, and a failed move must not delete it.
    const { root, runSetup } = await this.#orRemoveEmpty(bucket, () => this.#createWorktree(bucket, title));
    const threadMoved = await this.#moveCallerInto(bucket);
    this.#boardChanged(bucket, `created the worktree scope ${bucket.name} on ${root.branch}`);
    return {
      created: true,
      ...(await this.#describeWorktree(bucket, root)),
      setupRan: runSetup,
      threadMoved,
      guidance: threadMoved
        ? 'This thread now works in the new checkout from its next turn. Commit your work there, then bring it back with action "sync_to_main".'
        : 'The scope is ready. Its branch and threads are on the scope board; move a thread into it there.',
    };
  }

  /** A thread can go on in a worktree without leaving the scope it is in. */
  async #attachWorktreeToScope(): Promise<Answer> {
    const bucket = this.#resolve();
    // This and the two checks below run before the approval request, so the user is never asked
    // about commands for a worktree that would be refused anyway.
    if (bucket.id === DEFAULT_SCOPE_BUCKET_ID) {
      throw new TypeError(
        'The Default scope works in the project directory and cannot become a managed worktree. ' +
          'Omit scope and pass a title to create a new scope with its own worktree.',
      );
    }
    if (isManagedScopeRoot(bucket.root)) {
      throw new Error(
        `The scope “${bucket.name}” already has a managed worktree on ${bucket.root.branch}. Read it with action "status", ` +
          'repair it with "repair", or detach it with "detach_worktree" before creating another.',
      );
    }
    if (bucket.archivedAt !== undefined) {
      throw new Error(
        `The scope “${bucket.name}” is archived, so a new worktree would be hidden from the board. Restore it with action "restore" first.`,
      );
    }
    await this.#approveSetupCommands(bucket.name);
    const { root, runSetup } = await this.#createWorktree(bucket, this.#call.title ?? bucket.name);
    // A caller already in this scope needs no move, so the left side stops the expression and
    // threadMoved is false. The guidance below then speaks of the scope's threads in general.
    const threadMoved = bucket.id !== this.#context.scopeBucketId && (await this.#moveCallerInto(bucket));
    this.#boardChanged(bucket, `gave the scope ${bucket.name} the worktree ${root.branch}`);
    return {
      created: false,
      attached: true,
      ...(await this.#describeWorktree(bucket, root)),
      setupRan: runSetup,
      threadMoved,
      guidance: threadMoved
        ? 'This thread now works in the scope’s checkout from its next turn. Commit your work there, then bring it back with action "sync_to_main".'
        : 'The scope works in its new checkout from the next turn of its threads. Commit your work there, then bring it back with action "sync_to_main".',
    };
  }

  /**
   * Shared by creating and attaching. Values from the call win over the board's worktree defaults,
   * and the resolved runSetup goes back with the root so that the answer can report it.
   */
  async #createWorktree(bucket: ScopeBucket, title: string): Promise<{ root: WorktreeScopeRoot; runSetup: boolean }> {
    const { worktreeDefaults } = this.#board();
    const { baseBranch, setupCommands } = this.#call;
    // Uses ?? so that an explicit false from the call holds even when the board's default is true.
    const runSetup = this.#call.runSetup ?? worktreeDefaults.runSetupByDefault;
    // Optional fields are spread in only when they have a value, so the service sees a missing key
    // and not one set to undefined. runsPrograms is added for callers with an unrestricted
    // permission level only.
    const input: ScopeWorktreeCreateInput = {
      title,
      runSetup,
      environmentMode: this.#call.environmentMode ?? worktreeDefaults.environmentMode,
      ...(baseBranch !== undefined && { baseBranch }),
      ...(setupCommands && { setupCommands }),
      ...(isUnrestrictedLevel(this.#context.permissionLevel) && { runsPrograms: true }),
    };
    return {
      root: await this.#host.worktrees.createManagedWorktree(
        this.#targetOf(bucket),
        input,
        this.#progressFor(bucket, title),
      ),
      runSetup,
    };
  }

  async #adoptWorktree(): Promise<Answer> {
    const sourcePath = this.#required('sourcePath');
    const { title, runSetup = true } = this.#call;
    // With a title a new scope is made to hold the worktree; without one an existing custom scope
    // is used. That choice also decides below whether a failure may delete the scope.
    const bucket =
      title === undefined
        ? this.#resolveCustom('adopted into')
        : this.#host.scopes.createBucket(this.#projectId, { name: title }).bucket;
    // Kept as a function so that the same adoption can run directly or inside the clean-up
    // wrapper. Nothing starts until it is called.
    const adopt = (): Promise<WorktreeScopeRoot> =>
      this.#host.worktrees.adoptWorktree(
        this.#targetOf(bucket),
        { sourcePath, runSetup },
        this.#progressFor(bucket, bucket.name),
      );
    // Only a scope made by this call is removed on failure. One that existed before stays on the
    // board, whatever goes wrong.
    const { branch, directoryName } = title === undefined ? await adopt() : await this.#orRemoveEmpty(bucket, adopt);
    this.#boardChanged(bucket, `adopted the worktree ${branch} into the scope ${bucket.name}`);
    const scope = await this.#freshSummary(bucket);
    return { adopted: true, scope, branch, directoryName, setupState: scope.setupState };
  }

  /** A scope made for a worktree that never came goes again. */
  async #orRemoveEmpty<T>({ id }: ScopeBucket, work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      // The board is read again because the work may have given the scope its worktree before
      // failing. With a managed root the scope is kept, since deleting it would lose sight of a
      // checkout; if it has already gone, nothing is done. The first error is passed on either
      // way.
      const stored = this.#board().buckets.find((bucket) => bucket.id === id);
      if (stored && !isManagedScopeRoot(stored.root)) this.#host.scopes.deleteBucket(this.#projectId, id);
      throw error;
    }
  }

  async #moveCallerInto(bucket: ScopeBucket): Promise<boolean> {
    // Moving is the default: only an explicit false keeps the thread where it is, and a missing
    // value counts as consent.
    if (this.#call.attachThread === false) return false;
    await this.#host.options.scopeThreads.moveThreadIntoScope(this.#projectId, this.#context.threadId, bucket.id);
    return true;
  }

  /** An agent's commands pass the same rules here as in its own shell. */
  async #approveSetupCommands(scopeName: string): Promise<void> {
    const { setupCommands = [], runSetup } = this.#call;
    const { project } = this.#host;
    const { threadId, threadTitle, permissionLevel, scopeBucketId } = this.#context;
    // Only an explicit false skips the question. When runSetup is missing the board's default may
    // still turn set-up on, so the commands need approval.
    if (runSetup === false || setupCommands.length === 0) return;
    // The worktree does not exist yet, so the commands are judged against the project folder. With
    // three commands of which two may run unasked, the user is shown just the third.
    const unapproved = setupCommands
      .map(commandLine)
      .filter((command) => !this.#host.options.runsUnasked(command, project.path, permissionLevel));
    if (unapproved.length === 0) return;
    // The request has the same shape as one for a destructive action. Nothing is removed here, so
    // the counts of files and commits at stake are fixed at zero.
    const approved = await requestUserApproval(this.#host, {
      action: 'create',
      summary: `run setup commands in the new worktree of “${scopeName}”`,
      consequences: unapproved.map((command) => `Runs: ${command}`),
      projectId: project.id,
      projectName: project.name,
      scopeBucketId,
      scopeName,
      threadId,
      threadTitle,
      dirtyFiles: [],
      unpushedCommits: 0,
      soleCommits: 0,
      hasActiveProcesses: false,
    });
    if (!approved)
      throw new Error(
        'The user did not approve the setup commands, so no worktree was created. Leave setupCommands out to use the project’s own.',
      );
  }

  // Changing scopes

  #rename(): Answer {
    // The name is checked before the scope is looked up, so a call lacking both is told about the
    // name first.
    const name = this.#required('name');
    const bucket = this.#resolveCustom('renamed');
    this.#host.scopes.updateAppearance(this.#projectId, bucket.id, { name });
    return this.#afterBoardChange(bucket, `renamed the scope to “${name}”`);
  }

  #changeLifecycle(action: keyof typeof DONE): Answer {
    const bucket = this.#resolveCustom(DONE[action]);
    const { scopes } = this.#host;
    // Each pair of actions shares one setter, and the comparison supplies its flag: unpin passes
    // false to setPinned, restore passes false to setArchive.
    if (action === 'pin' || action === 'unpin') scopes.setPinned(this.#projectId, bucket.id, action === 'pin');
    else scopes.setArchive(this.#projectId, bucket.id, action === 'archive');
    return this.#afterBoardChange(bucket, `${DONE[action]} the scope ${bucket.name}`);
  }

  /**
   * Announces the change, then reads the scope back so that the answer shows the stored name and
   * flags, not those from before. The scope is null if it is no longer on the board.
   */
  #afterBoardChange(bucket: ScopeBucket, summary: string): Answer {
    this.#boardChanged(bucket, summary);
    const stored = this.#board().buckets.find(({ id }) => id === bucket.id);
    const scope = stored
      ? { id: stored.id, name: stored.name, archived: stored.archivedAt !== undefined, pinned: stored.pinned === true }
      : null;
    return { done: true, summary, scope };
  }

  async #repair(): Promise<Answer> {
    const { target, bucket } = this.#managedTarget();
    const health = await this.#host.worktrees.repair(target);
    // A repair that did not help is a normal answer with repaired false and the remaining health,
    // not an error.
    return { repaired: health.category === 'healthy', health, scope: await this.#freshSummary(bucket) };
  }

  async #retrySetup(): Promise<Answer> {
    const { target, bucket } = this.#managedTarget();
    const { runSetup = true } = this.#call;
    await this.#host.worktrees.runSetupFromFailure(target, { runSetup }, this.#progressFor(bucket, bucket.name));
    // The outer setupState says which path was taken, rerun or skipped. The stored state of the
    // set-up is in the scope summary beside it.
    return { setupState: runSetup ? 'rerun' : 'skipped', scope: await this.#freshSummary(bucket) };
  }

  // Bringing work together

  async #syncWithMain(direction: 'from' | 'to'): Promise<Answer> {
    const bucket = this.#resolve();
    const { project } = this.#host;
    // Taken out here but checked only after the scope and its health, so an agent hears about a
    // problem with its scope before it hears that git is missing.
    const { git } = this.#host.options;
    if (!isManagedScopeRoot(bucket.root)) {
      throw new Error(
        `The scope “${bucket.name}” works directly in the project directory, so it has no worktree to sync with main.`,
      );
    }
    const path = await this.#healthyPath(bucket, 'cannot be synced');
    if (!git) throw gitUnavailable();
    const strategy = this.#call.strategy ?? 'merge';
    // The project folder is the other side in both directions; direction alone says which way the
    // commits go.
    const peer = { path: project.path, label: 'the project root' };
    const {
      status,
      branch,
      peerBranch,
      ref,
      fetched,
      remote,
      unasked,
      incoming,
      peerAhead,
      danglingReferences,
      changedDependencyManifests,
      leftBehind,
    } = await git.syncWith(path, { direction, peer, strategy, rewrites: true, ...(await this.#token()) });
    const { conflicted, conflictState } = status;
    // Conflicts do not throw. With two conflicted files synced is false, the files are listed, and
    // nextStep adds a hint on how to go on.
    return {
      synced: conflicted.length === 0,
      direction,
      branch,
      peerBranch,
      ref,
      strategy,
      fetched,
      remote,
      ...(unasked && { unasked: `${unasked} did not answer and may have newer commits` }),
      incoming,
      peerAhead,
      danglingReferences,
      changedDependencyManifests,
      leftBehind,
      conflicted,
      conflictState,
      published: false,
      ...nextStep(status),
    };
  }

  async #publishBranch(): Promise<Answer> {
    // Checked before any lookup, so a bad branch name stops the call before git is run.
    const branch = validateBranchName(this.#required('branch'), 'branch');
    const bucket = this.#resolve();
    const path = await this.#healthyPath(bucket, 'cannot publish a branch');
    const { remote = 'origin' } = this.#call;
    // Git would take anything else for an address, or a path on this machine.
    const remotes = (await runGit(['remote'], { cwd: path })).split(/\r?\n/).filter(Boolean);
    // Git prints one remote per line, so “origin” and “upstream” arrive with a trailing newline;
    // splitting leaves an empty last entry, which the filter drops. Only an exact match goes
    // through to the push.
    if (!remotes.includes(remote))
      throw new Error(
        `The repository has no remote named “${remote}”. Use one of: ${remotes.join(', ') || 'none is configured'}`,
      );
    const { ahead, behind, conflicted } = await this.#git().push(path, { remote, branch, ...(await this.#token()) });
    return { published: true, branch, remote, ahead, behind, conflicted };
  }

  async #openPullRequest(): Promise<Answer> {
    // Looked at before the fields, so an agent is not asked to complete a call that cannot work in
    // this session.
    const { createPullRequest } = this.#host.options;
    if (!createPullRequest)
      throw new Error(
        'Opening a pull request is unavailable in this session. Ask the user to open it from the Git panel.',
      );
    const title = this.#required('title');
    const head = this.#required('head');
    const base = this.#required('base');
    const { body = '', draft = false } = this.#call;
    const opened = await createPullRequest({
      projectId: this.#projectId,
      projectPath: this.#pathOf(this.#resolve()),
      title,
      body,
      head,
      base,
      draft,
    });
    return { number: opened.number, url: opened.url, title: opened.title, head, base };
  }

  // Shared

  get #projectId(): string {
    return this.#host.project.id;
  }

  /**
   * Asks the scope manager each time and keeps no copy, which the reads after a change depend on.
   */
  #board() {
    return this.#host.scopes.getBoard(this.#projectId);
  }

  #resolve(): ScopeBucket {
    return resolveScope(this.#board(), this.#call.scope, this.#context.scopeBucketId);
  }

  #resolveCustom(verb: string): ScopeBucket {
    return resolveCustomScope(this.#board(), this.#call.scope, this.#context.scopeBucketId, verb);
  }

  #managedTarget() {
    return requireManagedTarget(this.#projectId, this.#board(), this.#call.scope, this.#context.scopeBucketId);
  }

  #targetOf({ id }: ScopeBucket): ScopeTarget {
    return { projectId: this.#projectId, scopeBucketId: id };
  }

  /**
   * Works out the path from the directory name alone and does not check that the folder exists.
   * Use #healthyPath where the checkout must be usable.
   */
  #pathOf({ root }: ScopeBucket): string {
    return isManagedScopeRoot(root) ? getScopeRootPath(this.#projectId, root.directoryName) : this.#host.project.path;
  }

  /**
   * The refusal is a sentence fragment that follows the scope's name, as in “The scope “Docs”
   * cannot be synced.”, with the advice after it. Scopes in the project directory have no worktree
   * health and pass straight through.
   */
  async #healthyPath(bucket: ScopeBucket, refusal: string): Promise<string> {
    const advice = isManagedScopeRoot(bucket.root)
      ? adviceFor(await this.#host.worktrees.health(this.#targetOf(bucket)))
      : undefined;
    if (advice !== undefined) throw new Error(`The scope “${bucket.name}” ${refusal}. ${advice}`);
    return this.#pathOf(bucket);
  }

  #required(field: 'title' | 'name' | 'sourcePath' | 'branch' | 'head' | 'base'): string {
    const value = this.#call[field];
    // Undefined is the only value refused here; anything about the content of a field has to be
    // checked elsewhere.
    if (value === undefined) throw new TypeError(`${field} is required for ${this.#call.action}`);
    return value;
  }

  #git(): ScopeToolGit {
    const { git } = this.#host.options;
    if (!git) throw gitUnavailable();
    return git;
  }

  /**
   * Gives an object to spread into git options. Without a resolver or a token it is empty, so the
   * token key is left out altogether.
   */
  async #token(): Promise<{ token?: string }> {
    const token = await this.#host.options.resolveGitToken?.(this.#projectId);
    return token ? { token } : {};
  }

  #boardChanged({ id }: ScopeBucket, summary: string): void {
    this.#host.options.onBoardChanged({ projectId: this.#projectId, scopeBucketId: id, summary });
  }

  #progressFor(bucket: ScopeBucket, title: string): WorktreeProgress {
    // The event is spread last, so a field it carries replaces the one set here.
    return (event) => this.#host.options.onProgress({ ...this.#targetOf(bucket), origin: 'agent', title, ...event });
  }

  /**
   * Branch and directory come from the root just returned, but the set-up state is taken from the
   * board through a fresh summary.
   */
  async #describeWorktree(
    bucket: ScopeBucket,
    { branch, baseBranch, directoryName }: WorktreeScopeRoot,
  ): Promise<Answer> {
    const scope = await this.#freshSummary(bucket);
    return {
      scope,
      branch,
      baseBranch,
      directoryName,
      path: getScopeRootPath(this.#projectId, directoryName),
      // What was made tells of no set-up, which comes after it.
      setupState: scope.setupState,
    };
  }

  /**
   * Takes only the id and name from the bucket passed in, as its root may date from before the
   * worktree was attached. A scope removed in the meantime is an error here, whereas
   * #afterBoardChange answers null.
   */
  #freshSummary({ id, name }: ScopeBucket) {
    const stored = this.#board().buckets.find((bucket) => bucket.id === id);
    if (!stored) throw new Error(`The scope “${name}” is no longer on the board`);
    return this.#summarize(stored);
  }

  async #summarize(bucket: ScopeBucket): Promise<ScopeSummary> {
    const { id, name, root, archivedAt, pinned } = bucket;
    const path = this.#pathOf(bucket);
    const shared = {
      threadCount: (await this.#host.options.scopeThreads.scopeOwnedThreads(this.#projectId, id)).length,
      archived: archivedAt !== undefined,
      pinned: pinned === true,
      active: id === this.#context.scopeBucketId,
    };
    // Health is asked for managed worktrees only, so a project scope returns here without the
    // worktree fields.
    if (!isManagedScopeRoot(root)) return { id, name, kind: 'project', path, ...shared };
    const { branch, baseBranch, directoryName, setup } = root;
    return {
      id,
      name,
      kind: 'worktree',
      path,
      branch,
      baseBranch,
      directoryName,
      setupState: setup.state,
      health: await this.#host.worktrees.health(this.#targetOf(bucket)),
      ...shared,
    };
  }
}

/**
 * The optional fields are filled in for the worktree kind and absent for the project kind.
 */
interface ScopeSummary {
  id: string;
  name: string;
  kind: 'project' | 'worktree';
  path: string;
  branch?: string;
  baseBranch?: string;
  directoryName?: string;
  setupState?: string;
  health?: ScopeWorktreeHealth;
  threadCount: number;
  archived: boolean;
  pinned: boolean;
  /** The caller works in it. */
  active: boolean;
}

/** Nothing for a scope that can be worked in. */
function adviceFor(health: ScopeWorktreeHealth | undefined): string | undefined {
  if (!health || health.category === 'healthy') return undefined;
  const { cause, fix, repairable } = scopeWorktreeHealthGuidance(health);
  // Cause and fix are fragments joined into one text. A repairable problem names the repair action
  // first and leaves the fix as something to ask the user for; otherwise the fix follows the cause
  // directly.
  return `${cause}. ${repairable ? 'Call action "repair" for this scope, or ask the user: ' : ''}${fix}`;
}

function nextStep({ conflictState, conflicted }: ScopeToolGitStatus): { next?: string } {
  // Returns an empty object when nothing conflicts, so spreading it adds no next key to the
  // answer.
  return conflicted.length > 0 ? { next: conflictNextStep(conflictState) } : {};
}

/**
 * Returns the error and leaves the throw to the caller, which lets TypeScript treat git as present
 * after the check.
 */
function gitUnavailable(): Error {
  return new Error(
    'The app’s git engine is unavailable in this session. Ask the user to do this from the project board.',
  );
}

function commandLine({ executable, args }: SetupCommandSpec): string {
  // Each word passes through posixWord on its own before joining. The same text is used for the
  // permission check and shown to the user, so what is judged is what is read.
  return [executable, ...args].map(posixWord).join(' ');
}
