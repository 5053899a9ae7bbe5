/*
 * Gives the main process one entry to threads and hands the work to services that share
 * repositories and one path for row changes. The constructor builds them in order of need, and
 * closures let the deletion, scope and fork services call back into the manager. Many changes are
 * functions from the stored row to the next, so their checks judge the row being replaced, not an
 * earlier copy. Pins, drafts and the context meter write through the repository instead, and
 * transcripts have a store of their own. Placing a thread in a scope takes awaited lookups first,
 * then a second check inside the change.
 */
import { errorText } from '../../lib/error-text.ts';
import { settingsAfterLeaving } from '../../lib/workspace/former-directories.ts';
import { isAssistantSetupThread, isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { staysWithTurn } from '../../lib/workspace/thread-needs.ts';
import type { ThreadStatus } from '../../lib/workspace/thread-status.ts';
import type { ThreadTries } from '../../lib/workspace/thread-tries.ts';
import type { AgentMessage, ProviderDeltaOutcome, UserMessageSummary } from '../../lib/types/agent-message.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { ThreadCapacity } from '../../lib/types/scope.ts';
import {
  ASSISTANT_SPACE_ID,
  GLOBAL_BROWSER_PROJECT_ID,
  GLOBAL_BROWSER_THREAD_ID,
  INBOX_PROJECT_ID,
} from '../../lib/types/thread.ts';
import type {
  AuthoredWorkKind,
  CreateThreadInput,
  Thread,
  ThreadAuditState,
  ThreadContextUsage,
  ThreadRunBase,
  ThreadSettings,
} from '../../lib/types/thread.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../../lib/types/thread-search.ts';
import { validateEntityId } from '../../lib/validation.ts';
import type { RecoveryStorage } from './browser-transcript-recovery.ts';
import type { Database } from '../database/database.ts';
import { AgentMessageRepo } from '../database/repositories/agent-message-repo.ts';
import type { MessagePage, MessageWindow } from '../database/repositories/agent-message-repo.ts';
import type { MessagePosition } from '../database/repositories/agent-message-statements.ts';
import { AssistantTaskRepo } from '../database/repositories/assistant-task-repo.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { DraftOptions, ThreadListOptions } from '../database/repositories/thread-repo.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { EngineeringLifecycleEngine } from './engineering-lifecycle-engine.ts';
import { ScopeManager } from './scope-manager.ts';
import { settingsIn, ThreadCreationService } from './thread-creation-service.ts';
import type { PreparedThread, PrepareThreadOptions } from './thread-creation-service.ts';
import { buildThreadCapacity, putAwayStatements, scopedBucketIdsFromBoard } from './thread-manager-capacity.ts';
import { ThreadForkService } from './thread-manager-fork.ts';
import type { ForkOrigin } from './thread-manager-fork.ts';
import { orchestrationDescendants } from './thread-manager-lineage.ts';
import { ThreadMessages } from './thread-messages.ts';
import { ThreadOrderingService } from './thread-ordering-service.ts';
import { patchedThread, replacedSettings, withAuthoredWork } from './thread-patch.ts';
import type { ThreadPatch } from './thread-patch.ts';
import { ThreadRows } from './thread-rows.ts';
import type { ThreadChangeListener } from './thread-rows.ts';
import { ThreadScopeBindingService, assertScopeMove } from './thread-scope-binding-service.ts';
import type { ScopeRootProvider } from './thread-scope-binding-service.ts';
import { ThreadScopeThreadsService } from './thread-scope-threads-service.ts';
import { ThreadStatusService } from './thread-status-service.ts';
import type { SetStatusOptions } from './thread-status-service.ts';
import { ThreadSweepService } from './thread-sweep-service.ts';
import type { DeleteThreadOptions, ProjectSweepResult, RemovedThread } from './thread-sweep-service.ts';
import { ThreadTranscriptStore } from './thread-transcript-store.ts';

/** Deep enough for a full tree of assistants, bounded so that one answer never carries the whole history. */
const ASSISTANT_SPACE_RECENT_THREADS = 120;
/**
 * The quota of an ordinary project in listRecentPerProject. The inbox has no practical limit
 * there, and the assistant space has its own, larger one.
 */
const RECENT_THREADS_PER_PROJECT = 20;
/**
 * Counts only when a window asks for particular projects: this many of the newest threads are
 * requested besides the quotas.
 */
const NEWEST_THREADS = 100;
/**
 * Compared before a new bookmark is written: with two stored the third passes, with three stored
 * the next is refused.
 */
const MAX_BOOKMARKS = 3;
/**
 * Stands in for a missing vantleId, so that settings without one and settings that name this id
 * compare as equal.
 */
const LOCAL_VANTLE_ID = 'local';

/**
 * The answer may come at once or as a promise, since the audit check awaits it either way. Without
 * an implementation in the options the manager builds an EngineeringLifecycleEngine on its own
 * database.
 */
export interface EngineeringLifecycles {
  /** Whether the thread has an Engineering selection or has started one. */
  isEngaged(projectId: string, threadId: string): boolean | Promise<boolean>;
}

export interface ThreadManagerOptions {
  configRoot: string;
  /**
   * Falls back to the shared Logger, and is handed on to the services that log.
   */
  log?: Log;
  /** Hears of every changed row, to push it to the windows. */
  onChange: ThreadChangeListener;
  /** Commits of a draft arrive while the user types, so windows hear only this much. */
  onDraftChange: (projectId: string, threadId: string, drafting: boolean, draftJson: string | null) => void;
  /** Releases a thread's sessions and processes before its rows go. */
  onDelete: (thread: Thread) => Promise<void>;
  /**
   * Awaited after the coordinator's announcement has been started, so a rejection here reaches the
   * sweep service that called the hook.
   */
  onDeleted: (threads: readonly RemovedThread[]) => Promise<void>;
  /** Something will wake the thread, which is to be there then. */
  isAwaited: (threadId: string) => boolean;
  /** Threads went to the archive by themselves: the project had no room for them. */
  onPutAway: (threads: readonly Thread[]) => void;
  scopeRoots: ScopeRootProvider;
  lifecycles?: EngineeringLifecycles;
  /** Reads the app's own logs of browser conversations, to repair them. */
  storage: RecoveryStorage;
}

/** The one way to create, read, change and delete threads. Every write names a project and is refused for a thread of another. */
export class ThreadManager {
  /**
   * These three services are public: callers use them directly, while the private ones below are
   * reached through the manager's methods.
   */
  readonly ordering: ThreadOrderingService;
  readonly scopeThreads: ThreadScopeThreadsService;
  readonly transcripts: ThreadTranscriptStore;
  readonly #repo: ThreadRepo;
  readonly #projects: ProjectRepo;
  readonly #agentMessages: AgentMessageRepo;
  readonly #scopes: ScopeManager;
  /**
   * Shared with the status, ordering, fork and message services, so that their row changes and the
   * manager's own take the same way to the windows.
   */
  readonly #rows: ThreadRows;
  readonly #status: ThreadStatusService;
  readonly #binding: ThreadScopeBindingService;
  readonly #creation: ThreadCreationService;
  readonly #sweep: ThreadSweepService;
  readonly #fork: ThreadForkService;
  readonly #messages: ThreadMessages;
  readonly #lifecycles: EngineeringLifecycles;
  readonly #onDraftChange: ThreadManagerOptions['onDraftChange'];
  /**
   * A function rather than a stored flag, because the search metadata may become ready after the
   * manager is built.
   */
  readonly #isSearchMetaReady: () => boolean;
  /**
   * Draft writes still under way. Each is added before it is awaited and removed when it settles,
   * which is what flushDraftWrites waits on.
   */
  readonly #draftWrites = new Set<Promise<unknown>>();

  /**
   * Repositories and rows come first because the services receive them as finished objects. The
   * scope threads service must exist before the creation service, which takes it as its room.
   * Callbacks into the manager are closures that look up their service when called, so they may be
   * handed out before that service is built.
   */
  constructor(database: Database, options: ThreadManagerOptions) {
    const { configRoot, log = Logger, onChange, onDelete, onDeleted, scopeRoots } = options;
    this.#repo = new ThreadRepo(database);
    this.#projects = new ProjectRepo(database);
    this.#agentMessages = new AgentMessageRepo(database, (messageId, error) => {
      log.error('A stored message cannot be read and is left out', {
        messageId,
        error: errorText(error),
      });
    });
    this.transcripts = new ThreadTranscriptStore(database, this.#agentMessages);
    this.#scopes = new ScopeManager(database, log);
    this.#rows = new ThreadRows(this.#repo, log, onChange);
    this.#lifecycles = options.lifecycles ?? new EngineeringLifecycleEngine(database);
    this.#onDraftChange = options.onDraftChange;
    this.#isSearchMetaReady = () => database.isSearchMetaReady();

    const shared = { repo: this.#repo, projects: this.#projects, scopes: this.#scopes };
    // Reads the sweep service at the time of the call, and passes no options, so deletions started
    // by the scope and fork services run with the defaults.
    const deleteThread = (projectId: string, threadId: string) => this.deleteThread(projectId, threadId);
    this.#status = new ThreadStatusService(this.#repo, this.#rows);
    this.ordering = new ThreadOrderingService(this.#repo, this.#rows);
    this.#binding = new ThreadScopeBindingService(this.#projects, this.#scopes, scopeRoots);
    this.#sweep = new ThreadSweepService({
      ...shared,
      database,
      configRoot,
      log,
      onDelete,
      // For a removed worker followed by its lead, only the lead's coordinator is announced, as
      // the lead itself is gone too. An empty list announces nobody but still reaches the caller's
      // hook. The announcement is not awaited and so does not hold up the hook.
      onDeleted: async (threads) => {
        // Whoever leads the last of them, which led the others, may have waited for it.
        for (const thread of threads.slice(-1)) void this.#rows.announceCoordinator(thread);
        await onDeleted(threads);
      },
      forgetUserMessages: (...ids) => this.transcripts.forgetUserMessages(...ids),
    });
    this.scopeThreads = new ThreadScopeThreadsService({
      ...shared,
      deleteThread,
      noteDeletedRun: (assistantId) => new AssistantTaskRepo(database).noteDeletedRun(assistantId),
      isAwaited: options.isAwaited,
      // Puts the statements for all the threads into one transaction, then counts by what is
      // stored rather than by what was asked. If three ids are given and two rows read back as
      // archived, the hook hears of those two and the answer is 2. With none archived the hook is
      // not called.
      archiveThreads: async (threadIds) => {
        const archived = await database.transactionViaWorker(threadIds.flatMap(putAwayStatements));
        // Thrown before anything is read back, so a failed transaction neither reports threads as
        // put away nor returns a count. An empty error text also gets the general message.
        if (!archived.ok) throw new Error(archived.error || 'Could not update the archive');
        // Archived rows must be included here, since they are the very ones the filter below looks
        // for.
        const threads = await this.#repo.listByIdsViaWorker(threadIds, { includeArchived: true });
        const putAway = threads.filter((thread) => thread.archived);
        if (putAway.length > 0) options.onPutAway(putAway);
        return putAway.length;
      },
      // Passes on every argument, including the duringTurn option, so a caller inside the service
      // gets the same checks as one outside.
      updateThread: (...args) => this.updateThread(...args),
    });
    // The room is the service built above. Moving this up would hand over undefined.
    this.#creation = new ThreadCreationService({
      repo: this.#repo,
      projects: this.#projects,
      binding: this.#binding,
      room: this.scopeThreads,
    });
    this.#fork = new ThreadForkService({
      database,
      configRoot,
      rows: this.#rows,
      projects: this.#projects,
      deleteThread,
      createThread: (...args) => this.createThread(...args),
    });
    this.#messages = new ThreadMessages({
      rows: this.#rows,
      transcripts: this.transcripts,
      log,
      storage: options.storage,
    });
  }

  // Reads

  async getThread(projectId: string, threadId: string): Promise<Thread | undefined> {
    // A synchronous read on the primary connection, although the method returns a promise. A
    // thread of another project gives undefined, just like one that does not exist.
    const thread = this.#repo.get(threadId);
    return thread?.projectId === projectId ? thread : undefined;
  }

  /** The same where the main thread must not wait for the primary connection. */
  getThreadViaWorker(projectId: string, threadId: string): Promise<Thread | undefined> {
    return this.#rows.getOwnedThreadViaWorker(projectId, threadId);
  }

  /** Nothing for a thread that is archived itself or through its project, assistant or parent. */
  getVisibleThread(projectId: string, threadId: string): Promise<Thread | undefined> {
    return this.#repo.getVisibleViaWorker(projectId, threadId);
  }

  /** Whether the thread is there and is not being deleted. It may be archived. */
  isStaying(threadId: string): boolean {
    return this.#repo.isStaying(threadId);
  }

  /**
   * Looks up by id alone, without comparing the project, and answers synchronously. Callers that
   * act for one project compare projectId themselves or use getThread.
   */
  findThread(threadId: string): Thread | undefined {
    return this.#repo.get(threadId);
  }

  listAllThreads(among?: ThreadListOptions['among']): Promise<Thread[]> {
    return this.#repo.listAllViaWorker({ among });
  }

  listThreads(projectId: string, options: ThreadListOptions = {}): Promise<Thread[]> {
    return this.#repo.listByProjectViaWorker(projectId, options);
  }

  listProjectThreadsForSidebar(options: ThreadListOptions = {}): Promise<Thread[]> {
    return this.#repo.listProjectThreadsViaWorker(options);
  }

  /** What a window shows: the recent threads of all projects, or of these alone with the newest of the others. */
  listRecentPerProject(projectIds?: readonly string[]): Promise<Thread[]> {
    // The order of the tests matters. A project outside a given list gets 0 before the special
    // cases are reached, so even the inbox gets 0 when it is not named. Without a list the
    // comparison with false fails, and every project gets its usual quota: unlimited for the
    // inbox, 120 for the assistant space, 20 for others.
    const quotaOf = (projectId: string): number => {
      if (projectIds?.includes(projectId) === false) return 0;
      if (projectId === INBOX_PROJECT_ID) return Number.MAX_SAFE_INTEGER;
      return projectId === ASSISTANT_SPACE_ID ? ASSISTANT_SPACE_RECENT_THREADS : RECENT_THREADS_PER_PROJECT;
    };
    // Without a list the second argument stays undefined. An empty list is still truthy, so it
    // gives every project a quota of 0 and asks for the 100 newest.
    return this.#repo.listRecentPerProjectViaWorker(quotaOf, projectIds && NEWEST_THREADS);
  }

  /**
   * The scoped buckets are looked up first, because the repository needs their ids to choose the
   * threads.
   */
  async listAlwaysVisibleThreads(): Promise<Thread[]> {
    return this.#repo.listAlwaysVisibleViaWorker(await this.#scopes.scopedBucketIds());
  }

  listDraftingThreads(): Promise<Thread[]> {
    return this.#repo.listDraftingThreadsViaWorker();
  }

  /**
   * Walks the lineage over the project's deletion listing, and gives back ids alone.
   */
  async listDescendantThreadIds(projectId: string, threadId: string): Promise<string[]> {
    return orchestrationDescendants(await this.#repo.listForDeletionViaWorker(projectId), threadId).map(({ id }) => id);
  }

  /**
   * Orchestration children are left out before counting, so a coordinator with five workers takes
   * one place of the project's limit rather than six. An unknown project is an error, since there
   * is no limit to measure against.
   */
  async getThreadCapacity(projectId: string): Promise<ThreadCapacity> {
    const project = await this.#projects.getViaWorker(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    const active = (await this.#repo.listByProjectViaWorker(projectId)).filter(
      (thread) => !isOrchestrationChildThread(thread),
    );
    return buildThreadCapacity(
      project.threadLimit,
      active,
      scopedBucketIdsFromBoard(await this.#scopes.getBoardSnapshot(projectId)),
    );
  }

  /** By title and by the words of the conversations. */
  searchThreads(query: string, options?: ThreadSearchOptions): Promise<ThreadSearchHit[]> {
    // Readiness is asked at each search, so a search made after the metadata is complete can use
    // it without a restart.
    return this.#repo.searchViaWorker(query, options, this.#isSearchMetaReady());
  }

  // Creation and removal

  /** The complete new thread at once, and the work that stores it. The caller announces the thread. */
  prepareCreateThread(input: CreateThreadInput, options?: PrepareThreadOptions): PreparedThread {
    return this.#creation.prepare(input, options);
  }

  /**
   * Waits for the storing work before it returns, so the caller gets no thread if that fails. Use
   * prepareCreateThread where the thread is needed before it is stored.
   */
  async createThread(input: CreateThreadInput, options?: PrepareThreadOptions): Promise<Thread> {
    const { thread, finalize } = this.#creation.prepare(input, options);
    await finalize();
    return thread;
  }

  /** Every conversation of a global browser tab hangs on this one hidden thread. */
  ensureGlobalBrowserThread(): Promise<Thread> {
    // Lookup and creation form one exclusive step under the fixed id. Without it, two tabs opening
    // together could both find nothing and both try to create the same thread.
    return this.#rows.exclusive(
      GLOBAL_BROWSER_THREAD_ID,
      async () =>
        (await this.getThread(GLOBAL_BROWSER_PROJECT_ID, GLOBAL_BROWSER_THREAD_ID)) ??
        this.createThread({
          id: GLOBAL_BROWSER_THREAD_ID,
          projectId: GLOBAL_BROWSER_PROJECT_ID,
          providerId: '',
          title: 'Browser',
        }),
    );
  }

  get forked(): ThreadForkService['forked'] {
    return this.#fork.forked;
  }

  forkThread(
    projectId: string,
    threadId: string,
    title: string,
    checkpointId?: string,
    messageId?: string,
    targetProjectId?: string,
  ): Promise<Thread> {
    return this.#fork.forkThread(projectId, threadId, { title, checkpointId, messageId, targetProjectId });
  }

  readForkOrigin(projectId: string, threadId: string): Promise<ForkOrigin | undefined> {
    return this.#fork.readForkOrigin(projectId, threadId);
  }

  deleteThread(projectId: string, threadId: string, options?: DeleteThreadOptions): Promise<void> {
    return this.#sweep.deleteThread(projectId, threadId, options);
  }

  deleteAllThreadsInProject(
    projectId: string,
    onProgress?: (done: number, total: number) => void,
  ): Promise<ProjectSweepResult> {
    return this.#sweep.deleteAllThreadsInProject(projectId, onProgress);
  }

  // Changes

  /**
   * A new scope or binding also moves the thread's folder, which a running thread may not lose under its turn. Only an agent
   * moves its own thread `duringTurn`: the running turn keeps its folder, and the next one gets the scope's.
   */
  async updateThread(
    projectId: string,
    threadId: string,
    patch: ThreadPatch,
    { duringTurn = false }: { duringTurn?: boolean } = {},
  ): Promise<Thread> {
    // In a patch null means back to the default scope, while undefined means that the scope is not
    // touched. The two must stay apart: only undefined skips the scope checks below.
    const targetScopeId = patch.scopeBucketId === null ? DEFAULT_SCOPE_BUCKET_ID : patch.scopeBucketId;
    // A thread without a stored scope counts as being in the default one, so patching it with null
    // is no move. It is asked twice, of the row read now and of the row about to be replaced.
    const isMove = (thread: Thread) =>
      targetScopeId !== undefined && targetScopeId !== (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID);
    // This early copy serves to refuse quickly and to work out the folder. The change itself
    // starts from the stored row again.
    const current = this.#rows.requireOwnedThread(projectId, threadId);
    // The buckets are read only for a real move. Otherwise an empty list goes to the check.
    const buckets = isMove(current) ? await this.#binding.bucketsOf(projectId) : [];
    if (targetScopeId !== undefined && !duringTurn) assertScopeMove(current, targetScopeId, buckets);
    if (patch.boundScope) await this.#binding.assertBoundScopeTarget(patch.boundScope);
    // Tells whether the folder has to be worked out anew. A boundScope of null counts as well,
    // since it differs from undefined, so a removed binding also leads to a new folder. A patch of
    // the title alone leaves the folder as it is.
    const placed = isMove(current) || patch.boundScope !== undefined || patch.workingDirectory !== undefined;
    // Resolved from the thread as it will be after the patch, and before the change begins,
    // because the lookup is asynchronous.
    const workingDirectory = placed
      ? await this.#binding.resolveWorkingDirectory(patchedThread(current, patch))
      : undefined;

    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => {
      // Checked a second time, because a turn may have started or the scope may have changed
      // during the awaits above.
      if (targetScopeId !== undefined && !duringTurn) assertScopeMove(stored, targetScopeId, buckets);
      const now = Date.now();
      const patched = patchedThread(stored, patch);
      // False when no folder was resolved or when it is the same as before. Only a true departure
      // rewrites the settings, which are worked out with the old folder still in place so that the
      // helper knows what is being left.
      const leaves = workingDirectory !== undefined && workingDirectory !== stored.workingDirectory;
      // Later entries win over the patched copy, so the normalized scope and the resolved folder
      // replace whatever the patch brought.
      return {
        ...patched,
        ...(targetScopeId !== undefined && { scopeBucketId: targetScopeId }),
        ...(workingDirectory !== undefined && { workingDirectory }),
        ...(leaves && {
          settings: settingsAfterLeaving({ ...patched, workingDirectory: stored.workingDirectory }, now),
        }),
        // On top of its new scope, where it would otherwise be the first to make room.
        ...(isMove(stored) && { scopeSortOrder: undefined, lastActivity: now }),
        updatedAt: now,
      };
    });
  }

  updateSettings(projectId: string, threadId: string, given: ThreadSettings): Promise<Thread> {
    // The project's view of the settings is applied first, so the comparison below and the stored
    // row both use the adjusted settings rather than the given ones.
    const settings = settingsIn(this.#projects.get(projectId), given);
    // A different path counts as leaving too, even under the same id. During a turn, a change from
    // no id to the local one passes if the path stays the same.
    return this.#changeSettings(
      projectId,
      threadId,
      settings,
      (stored) => vantleOf(stored) !== vantleOf(settings) || stored?.vantlePath !== settings.vantlePath,
    );
  }

  /** The checkout a Vantle found for the thread's own running turn. */
  bindVantleCheckout(projectId: string, threadId: string, settings: ThreadSettings): Promise<Thread> {
    // Compares the id alone, unlike updateSettings. The running turn may therefore record a new
    // path for its own Vantle, while a switch to another one is still refused.
    return this.#changeSettings(projectId, threadId, settings, (stored) => vantleOf(stored) !== vantleOf(settings));
  }

  /**
   * Both ways to change settings meet here and differ in what they count as leaving the Vantle.
   * That test matters only while the thread has to stay with its turn.
   */
  #changeSettings(
    projectId: string,
    threadId: string,
    next: ThreadSettings,
    leavesVantle: (stored?: ThreadSettings) => boolean,
  ): Promise<Thread> {
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => {
      if (staysWithTurn(stored) && leavesVantle(stored.settings))
        throw new Error('Stop or finish the active turn before changing Vantles.');
      // The other half of the rule in setIndependentAudit: the audit cannot be enabled over
      // Engineering modes, and these modes cannot be set while it is on.
      if (stored.independentAudit && (next.assignmentMode || next.loopMode)) {
        throw new Error('Engineering modes are locked while the independent audit is enabled.');
      }
      // The loop count goes on if loop mode was already on and starts at 0 if it is switched on
      // now: a count of 4 stays 4 from on to on. Switching off leaves the 4 stored, and the next
      // switch on sets it to 0.
      return {
        ...stored,
        settings: replacedSettings(stored.settings, next),
        ...(next.loopMode && { loopIteration: stored.settings?.loopMode ? (stored.loopIteration ?? 0) : 0 }),
        updatedAt: Date.now(),
      };
    });
  }

  /** With an expected folder, a branch found for a folder the thread has left is dropped. */
  setBranch(projectId: string, threadId: string, branch: string, expectedWorkingDirectory?: string): Promise<Thread> {
    // The folder is compared inside the change, against the stored row. If the branch was found
    // for folder A and the thread is now in B, the row is returned as it was, with its old branch
    // and update time.
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) =>
      expectedWorkingDirectory !== undefined && expectedWorkingDirectory !== stored.workingDirectory
        ? stored
        : { ...stored, branch, updatedAt: Date.now() },
    );
  }

  /** Windows tell by it whose words they hear, so they know it before the session says anything. */
  setSessionId(
    projectId: string,
    threadId: string,
    sessionId: string,
    harnessId?: string,
    accountId?: string,
  ): Promise<Thread> {
    // A harness or account that is not given keeps its stored value, so this method cannot clear
    // either of them. That is left to clearSessionId.
    return this.#rows.changeAndAnnounce(
      projectId,
      threadId,
      (stored) => ({
        ...stored,
        sessionId,
        sessionHarnessId: harnessId ?? stored.sessionHarnessId,
        sessionAccountId: accountId ?? stored.sessionAccountId,
        updatedAt: Date.now(),
      }),
      { notify: false },
    );
  }

  /** The same agent begins anew with the next prompt. Others go on in what they have kept of the thread. */
  giveUpSessionId(projectId: string, threadId: string): Promise<Thread> {
    // The harness and account stay on record, so a later setSessionId without them falls back to
    // the same ones.
    return this.#rows.change(projectId, threadId, (stored) => ({
      ...stored,
      sessionId: undefined,
      updatedAt: Date.now(),
    }));
  }

  /** The next prompt starts a new harness session. */
  clearSessionId(projectId: string, threadId: string): Promise<Thread> {
    // Clears harness and account along with the session, so that a later setSessionId does not
    // take over the old values by its fallback.
    return this.#rows.change(projectId, threadId, (stored) => ({
      ...stored,
      sessionId: undefined,
      sessionHarnessId: undefined,
      sessionAccountId: undefined,
      updatedAt: Date.now(),
    }));
  }

  /**
   * Unpinning also drops the bookmark, as a bookmark needs a pin. Pinning leaves the bookmark as
   * it was.
   */
  setPinned(projectId: string, threadId: string, pinned: boolean): Promise<Thread> {
    return this.#changePin(projectId, threadId, async (stored) => ({
      pinned,
      bookmarked: pinned && stored.bookmarked,
    }));
  }

  /** A bookmarked thread is always pinned. */
  setBookmarked(projectId: string, threadId: string, bookmarked: boolean): Promise<Thread> {
    return this.#changePin(projectId, threadId, async (stored) => {
      // The count is read only for a thread that is not bookmarked yet. Bookmarking one of three
      // existing bookmarks again therefore passes.
      if (
        bookmarked &&
        !stored.bookmarked &&
        (await this.#repo.countBookmarkedByProjectViaWorker(projectId)) >= MAX_BOOKMARKS
      ) {
        throw new Error(`A project can have at most ${MAX_BOOKMARKS} bookmarked threads.`);
      }
      // Both flags follow the bookmark, so removing it removes the pin as well.
      return { pinned: bookmarked, bookmarked };
    });
  }

  /**
   * Shared by pins and bookmarks, so the rule for the knowledge thread holds for both ways of
   * losing a pin. The callback decides from the row read inside the exclusive step and may refuse
   * by throwing, before anything is written.
   */
  async #changePin(
    projectId: string,
    threadId: string,
    next: (stored: Thread) => Promise<Pick<Thread, 'pinned' | 'bookmarked'>>,
  ): Promise<Thread> {
    const thread = await this.#rows.exclusive(threadId, async () => {
      const stored = this.#rows.requireOwnedThread(projectId, threadId);
      const { pinned, bookmarked } = await next(stored);
      if (!pinned && isAssistantSetupThread(stored))
        throw new Error('The knowledge thread stays pinned. Hide it instead.');
      const now = Date.now();
      // Pinning again renews the pin time, even for a thread that was already pinned. Unpinning
      // passes no time.
      this.#repo.setPinned(threadId, pinned, pinned ? now : undefined, bookmarked);
      // The old pin time is taken out first. Otherwise an unpinned thread would be returned and
      // announced with a time it no longer has.
      const { pinnedAt: _earlier, ...rest } = stored;
      return { ...rest, pinned, bookmarked, ...(pinned && { pinnedAt: now }), updatedAt: now };
    });
    // Announced after the exclusive step has succeeded, so a refused change is not shown to the
    // windows.
    this.#rows.announce(thread);
    return thread;
  }

  async setDraftState(
    projectId: string,
    threadId: string,
    isDrafting: boolean,
    json: string | null,
    more?: DraftOptions,
  ): Promise<void> {
    validateEntityId(threadId, 'Thread ID');
    // The key is the thread's own with a suffix, so drafts queue behind each other and the last
    // one typed is written last, without waiting for other changes to the thread.
    const write = this.#rows.exclusive(`${threadId}:draft`, () =>
      this.#repo.setDraftStateViaWorker(projectId, threadId, isDrafting, json, more),
    );
    this.#draftWrites.add(write);
    try {
      const thread = await write;
      // Windows hear what was stored, not what was passed in. If the repository returns no thread,
      // nothing is announced.
      if (thread) this.#onDraftChange(projectId, threadId, thread.drafting === true, thread.draftJson ?? null);
    } finally {
      // Runs after a failure too, so a failed write does not stay in the set, while its error
      // still reaches the caller.
      this.#draftWrites.delete(write);
    }
  }

  /** Before the app quits: what the user was writing is on disk. */
  async flushDraftWrites(): Promise<void> {
    // One failed write neither hides the others nor makes this reject. It covers the writes under
    // way at the time of the call; later ones are not waited for.
    await Promise.allSettled(this.#draftWrites);
  }

  setIndependentAudit(projectId: string, threadId: string, enabled: boolean): Promise<Thread> {
    return this.#rows.changeAndAnnounce(projectId, threadId, async (stored) => {
      // Comes first, so an orchestration thread is refused for switching off as well as on.
      if (isOrchestrationChildThread(stored))
        throw new Error('Independent audit is not available on orchestration threads.');
      // Before the audit has been initialized it can still be switched off. Afterwards a request
      // to disable it throws.
      if (!enabled && stored.independentAuditInitialized) {
        throw new Error('The independent audit has started and stays enabled for this thread.');
      }
      // Needed only on the way from off to on. Enabling it again passes without a look at the
      // lifecycle or the messages.
      if (enabled && !stored.independentAudit) await this.#assertAuditable(stored);
      return { ...stored, independentAudit: enabled, updatedAt: Date.now() };
    });
  }

  async #assertAuditable({ projectId, id, sessionId }: Thread): Promise<void> {
    if (await this.#lifecycles.isEngaged(projectId, id)) {
      throw new Error('Independent audit excludes Engineering modes   turn them off first or fork the thread.');
    }
    // A session id is proof enough of work, and the messages are counted only without one. A new
    // thread with no session and a count of 0 is refused; one stored conversation message is
    // enough.
    if (!sessionId && this.#agentMessages.countConversationByThread(id) === 0) {
      throw new Error('The independent audit becomes available once the thread has work.');
    }
  }

  recordAuthoredWorkKind(projectId: string, threadId: string, kind: AuthoredWorkKind): Promise<Thread> {
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => withAuthoredWork(stored, kind));
  }

  /** A retired worker no longer reports for its task, and stays hidden under its coordinator. */
  async unlinkAssignmentThread(projectId: string, threadId: string): Promise<Thread> {
    // The field writes take a thread id without a project, so the ownership check must come before
    // them. The row is read again afterwards, so that the returned and announced thread shows both
    // columns cleared.
    const thread = await this.#rows.exclusive(threadId, async () => {
      this.#rows.requireOwnedThread(projectId, threadId);
      for (const column of ['assignment_id', 'assignment_role'] as const)
        this.#repo.updateField(threadId, column, null);
      return this.#rows.requireOwnedThread(projectId, threadId);
    });
    this.#rows.announce(thread);
    return thread;
  }

  setRunBase(projectId: string, threadId: string, runBase: ThreadRunBase): Promise<Thread> {
    // Stored without an announcement, unlike the review and audit changes below.
    return this.#rows.change(projectId, threadId, (stored) => ({ ...stored, runBase, updatedAt: Date.now() }));
  }

  /**
   * Keeps one dismissal per thread, as an id with its version. Dismissing another spec or version
   * replaces the pair.
   */
  dismissSpecReview(projectId: string, threadId: string, specId: string, specVersion: number): Promise<Thread> {
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => ({
      ...stored,
      dismissedSpecId: specId,
      dismissedSpecVersion: specVersion,
      updatedAt: Date.now(),
    }));
  }

  setAuditState(
    projectId: string,
    threadId: string,
    state: ThreadAuditState | null,
    report?: { id: string; version: number },
  ): Promise<Thread> {
    // A null state clears the report along with it. A state without a report keeps the earlier
    // one: if version 2 is stored, a change of state alone leaves it at version 2.
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => ({
      ...stored,
      auditState: state ?? undefined,
      // A report without a state would read as one that waits for review.
      activeAuditId: state ? (report?.id ?? stored.activeAuditId) : undefined,
      activeAuditVersion: state ? (report?.version ?? stored.activeAuditVersion) : undefined,
      updatedAt: Date.now(),
    }));
  }

  /**
   * Sets the count outright rather than adding to it. Switching loop mode on from off in the
   * settings puts it back to 0.
   */
  setLoopIteration(projectId: string, threadId: string, loopIteration: number): Promise<Thread> {
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) => ({
      ...stored,
      loopIteration,
      updatedAt: Date.now(),
    }));
  }

  /** The meter a window shows for the thread; answers whether it could be written. */
  setContextUsage(projectId: string, threadId: string, contextUsage: ThreadContextUsage): Promise<boolean> {
    return this.#repo.updateContextUsageViaWorker(projectId, threadId, contextUsage);
  }

  // Status

  setStatus(projectId: string, threadId: string, status: ThreadStatus, options?: SetStatusOptions): Promise<Thread> {
    return this.#status.setStatus(projectId, threadId, status, options);
  }

  /** The caller announces the thread. */
  markRead(projectId: string, threadId: string): Promise<Thread | undefined> {
    return this.#status.markRead(projectId, threadId);
  }

  /** The caller announces the thread. */
  markUnread(projectId: string, threadId: string): Promise<Thread | undefined> {
    return this.#status.markUnread(projectId, threadId);
  }

  markStoppedByUser(projectId: string, threadId: string, askedAt?: number): Promise<void> {
    return this.#status.markStoppedByUser(projectId, threadId, askedAt);
  }

  clearStoppedByUser(projectId: string, threadId: string): Promise<void> {
    return this.#status.clearStoppedByUser(projectId, threadId);
  }

  /**
   * Takes its parameters from the service's own type, so a change of that signature shows up at
   * the callers without an edit here.
   */
  setWorkLeft(...left: Parameters<ThreadStatusService['setWorkLeft']>): Promise<Thread | undefined> {
    return this.#status.setWorkLeft(...left);
  }

  noteTries(projectId: string, threadId: string, tries?: ThreadTries): Promise<void> {
    return this.#status.noteTries(projectId, threadId, tries);
  }

  wasStoppedByUser(projectId: string, threadId: string): Promise<boolean> {
    return this.#status.wasStoppedByUser(projectId, threadId);
  }

  // Messages

  loadMessages(_projectId: string, threadId: string): Promise<AgentMessage[]> {
    return this.transcripts.loadMessages(threadId);
  }

  /** Also what only the harness sees. */
  loadMessageRecords(_projectId: string, threadId: string): Promise<AgentMessage[]> {
    return this.transcripts.loadMessageRecords(threadId);
  }

  /**
   * Pages go through the message service, which has the thread rows and the recovery storage at
   * hand. The whole-transcript reads above go straight to the store.
   */
  loadMessagePage(
    projectId: string,
    threadId: string,
    before: MessagePosition | undefined,
    limit: number,
  ): Promise<MessagePage> {
    return this.#messages.loadMessagePage(projectId, threadId, before, limit);
  }

  loadMessagePageAround(_projectId: string, threadId: string, anchorId: string, limit: number): Promise<MessageWindow> {
    return this.transcripts.loadMessagePageAround(threadId, anchorId, limit);
  }

  loadUserMessages(projectId: string, threadId: string): Promise<UserMessageSummary[]> {
    return this.transcripts.loadUserMessages(projectId, threadId);
  }

  loadSubagentMessages(_projectId: string, threadId: string, sessionId: string): Promise<AgentMessage[]> {
    return this.transcripts.loadSubagentMessages(threadId, sessionId);
  }

  /**
   * Writes straight to the transcript store and reports no outcome. Upserts go through the message
   * service and return one.
   */
  saveMessages(projectId: string, threadId: string, messages: readonly AgentMessage[]): Promise<void> {
    return this.transcripts.saveMessages(projectId, threadId, messages);
  }

  saveSubagentMessages(
    projectId: string,
    threadId: string,
    sessionId: string,
    messages: readonly AgentMessage[],
  ): Promise<void> {
    return this.transcripts.saveSubagentMessages(projectId, threadId, sessionId, messages);
  }

  upsertMessages(
    projectId: string,
    threadId: string,
    messages: readonly AgentMessage[],
    sessionId?: string,
  ): Promise<ProviderDeltaOutcome> {
    return this.#messages.upsertMessages(projectId, threadId, messages, sessionId);
  }

  deleteMessages(projectId: string, threadId: string, messageIds: readonly string[]): Promise<void> {
    return this.#messages.deleteMessages(projectId, threadId, messageIds);
  }
}

/**
 * Missing settings and settings without an id both give the local id, so a thread without settings
 * and one set to local explicitly are not seen as different Vantles.
 */
function vantleOf(settings: ThreadSettings | undefined): string {
  return settings?.vantleId ?? LOCAL_VANTLE_ID;
}
