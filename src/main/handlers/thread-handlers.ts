/*
 * Answers the channels through which a page creates, deletes, changes, orders, forks, exports and
 * searches threads. Raw arguments are validated here and the work is passed to the thread manager,
 * its ordering part or a coordinator. Creating and deleting finish in the background, and their
 * outcome reaches the windows as broadcasts instead of through the answer. The change handlers
 * wait for a pending creation before they touch a thread; ordering, forking and exporting go to
 * the manager without that wait.
 */
import { join } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import { localDay } from '../../lib/formats/local-day.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { Project } from '../../lib/types/project.ts';
import type { CreateThreadInput, Thread } from '../../lib/types/thread.ts';
import { THREAD_FAMILIES } from '../../lib/types/thread-search.ts';
import type { ThreadFamily, ThreadSearchHit, ThreadSearchOptions } from '../../lib/types/thread-search.ts';
import {
  assertRecord,
  given,
  isRecord,
  requireString,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
  validateSortOrder,
  validateStringList,
} from '../../lib/validation.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { parseThreadContextUsage } from '../database/thread-row.ts';
import type { ThreadCreationCoordinator } from '../threads/thread-creation-coordinator.ts';
import { AllThreadsProtectedError } from '../threads/thread-manager-capacity.ts';
import type { ThreadEviction } from '../threads/thread-scope-threads-service.ts';
import type { ThreadDeletionCoordinator } from '../threads/thread-deletion-coordinator.ts';
import { ScopeSwapRefusal } from '../threads/thread-scope-binding-service.ts';
import type { Log } from '../base/logger.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { optional, threadIds } from '../ipc/validation/fields.ts';
import {
  validateCreateThreadInput,
  validateThreadSettings,
  validateThreadStatus,
  validateThreadUpdateInput,
} from '../ipc/validation/thread-input.ts';
import type { ThreadReadContext } from './thread-hydration-handlers.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';
import { isFolder } from '../base/stored-files.ts';

/** Ranks threads by meaning too. */
interface ThreadIntentSearch {
  /** Answers what is found at once; the listener hears once the ranking by meaning is merged in. */
  searchWithDeferredIntent(
    query: string,
    options: ThreadSearchOptions,
    onReady: (results: ThreadSearchHit[]) => void,
  ): Promise<ThreadSearchHit[]>;
}

/**
 * Members the handlers use but that are not declared here, such as `ipc`, `threadManager`,
 * `threadBranches` and `waitForThreadReady`, come from `ThreadReadContext`.
 */
interface ThreadHandlerContext extends ThreadReadContext {
  projectManager: { getProject(projectId: string): Promise<Project | null | undefined> };
  threadCreation: ThreadCreationCoordinator;
  threadDeletion: ThreadDeletionCoordinator;
  threadBroadcast: ThreadBroadcast;
  repositoryService: { getCurrentBranch(path: string): Promise<string | null | undefined> };
  database: {
    exportTranscriptViaWorker(
      threadId: string,
      includeTrace: boolean,
      path: string,
    ): Promise<{ ok: boolean; path?: string; error?: string }>;
  };
  log: Log;
  /** The folder for a thread's exports and other by-products. */
  threadScratchDirectory: (
    project: Project | undefined,
    thread: { projectId: string; threadId: string; assistantId?: string },
  ) => string;
  /** Nothing wakes a thread while it is being deleted. */
  cancelThreadFollowUps: (threadId: string) => void;
  /** Nothing of it goes to a model from then on. */
  endAsides: (threadId: string) => Promise<void>;
  threadSearch: ThreadIntentSearch;
  /** Never rejects. */
  readFilesAhead: (thread: Thread) => Promise<void>;
}

/**
 * Counted as string length, that is in UTF-16 units and not bytes. A draft of exactly this length
 * is still accepted.
 */
const MAX_DRAFT_LENGTH = 2_000_000;
/**
 * Upper bound given to the check of a search's request id. The lower bound is 0, which a request
 * without an id also gets.
 */
const MAX_REQUEST_ID = 2_147_483_647;

export function registerThreadHandlers(context: ThreadHandlerContext): void {
  registerLifeHandlers(context);
  registerChangeHandlers(context);
  registerOrderHandlers(context);
  registerForkHandlers(context);
  registerSearchHandlers(context);
}

function registerLifeHandlers(context: ThreadHandlerContext): void {
  const { ipc, threadManager, threadCreation, threadDeletion, threadBroadcast } = context;

  ipc.handle('thread:create', (_event, value) => createThread(context, validateCreateThreadInput(value)));

  // Answers before the work is done; windows hear how it went.
  ipc.handle('thread:delete', async (_event, ...args) => {
    const [projectId, threadId] = threadIds(...args);
    // Runs before the first await, so no follow-up can slip in between the request and the start
    // of the deletion.
    context.cancelThreadFollowUps(threadId);
    // Takes the work and what to do if it fails. A second request during a running deletion does
    // not run the work again.
    await threadDeletion.begin(
      projectId,
      threadId,
      async () => {
        // A thread can be deleted while it is still being made. Without this wait its row could be
        // written after the deletion and bring the thread back.
        await threadCreation.awaitReady(threadId);
        await threadManager.deleteThread(projectId, threadId);
      },
      async (error) => {
        const gone = { projectId, id: threadId };
        // Whether the thread can still be read tells how far the deletion got: if it can, the
        // thread was not removed and returns to the windows; if not, only the cleanup after it
        // failed.
        const thread = await threadManager.getThreadViaWorker(projectId, threadId);
        if (thread) {
          // Sent before the error, because windows have hidden the thread and need it again when
          // they show the message.
          threadBroadcast.broadcastThreadUpdate(thread);
          const message = `The thread could not be deleted and is back: ${errorText(error)}`;
          threadBroadcast.broadcastOperationError(systemFailuresInWords(message), gone);
        } else {
          threadBroadcast.broadcastOperationError(
            'The thread was deleted, but some background cleanup did not finish.',
            gone,
          );
          threadBroadcast.broadcastThreadDeleted(gone);
        }
      },
    );
    await context.endAsides(threadId);
    // The news of a thread that is just being made would show it again.
    await threadCreation.awaitReady(threadId);
  });
}

/** The page gets the complete thread at once; its row follows, and whoever reads the thread waits for it. */
async function createThread(context: ThreadHandlerContext, input: CreateThreadInput): Promise<Thread> {
  const { threadManager, threadCreation, threadBroadcast, threadBranches, readFilesAhead, projectManager, log } =
    context;
  // A repeated request answers the thread it made. Nothing else is awaited before the gate opens.
  if (input.id !== undefined && threadCreation.isPending(input.id)) await threadCreation.awaitReady(input.id);
  // After the wait above, a thread made by an earlier request is found here and answered as it is
  // now, with a later rename included. A request without an id cannot be a repeat, so nothing is
  // looked up.
  const known = input.id === undefined ? undefined : threadManager.findThread(input.id);
  // Has to come before the return below, or a page could be handed a thread of another project by
  // reusing its id.
  if (known && known.projectId !== input.projectId) throw new Error('Thread ID is already in use');
  if (known) return known;
  // Builds the complete thread without storing it; `finalize` does that later. The eviction
  // listener reads `thread.id`, which exists only after this call has returned, so it must not be
  // called during it.
  const { thread, finalize } = threadManager.prepareCreateThread(input, {
    onEviction: (outcome) => logEviction(log, thread.id, outcome),
  });
  // From here on the id counts as pending. On a new id nothing has been awaited so far, so a page
  // that chose `chosen` itself can send an update right after the request, and that update waits
  // instead of missing the thread.
  threadCreation.reserve(thread.id);
  try {
    // Checked after the reservation because it is asynchronous. A missing project rejects the
    // request itself, whereas a failed save is reported later by broadcast.
    if (!(await projectManager.getProject(thread.projectId))) throw new Error(`Project not found: ${thread.projectId}`);
  } catch (error) {
    // Ends the reservation, so that those who wait for or later ask for this id learn that its
    // creation did not complete.
    threadCreation.abandon(thread.id);
    throw error;
  }
  // Not awaited, so the page has its answer while the row is being stored.
  threadCreation.begin(
    thread.id,
    async () => {
      // Windows hear of the thread only once it is stored; if storing throws, the failure callback
      // below takes over.
      await finalize();
      threadBroadcast.broadcastThreadUpdate(thread);
    },
    (error) => {
      // The page already holds the thread, so it is told to drop it before the reason follows.
      threadBroadcast.broadcastThreadDeleted(thread);
      // The capacity error explains itself to the user and is shown as it is. Other errors get an
      // introduction saying that the thread was removed.
      const isFull = error instanceof AllThreadsProtectedError;
      const message = isFull ? error.message : `The new thread could not be saved and was removed: ${errorText(error)}`;
      threadBroadcast.broadcastOperationError(systemFailuresInWords(message), thread);
    },
  );
  // Work that the answer does not depend on. It is skipped when the creation was aborted, as there
  // is then no thread to have a branch or files.
  threadCreation.beginDetached(thread.id, async (aborted) => {
    if (aborted) return;
    threadBranches.settle(thread);
    // Needs no catch, because the promise never rejects.
    void readFilesAhead(thread);
  });
  return thread;
}

/**
 * An eviction without failures is not logged. With `failedIds` of `a` and `b` and `c` as
 * `evictedId`, two threads were skipped before a third made room; without an `evictedId` no room
 * was made, and the message says it failed.
 */
function logEviction(log: Log, threadId: string, { evictedId, failedIds, error }: ThreadEviction): void {
  if (failedIds.length === 0) return;
  log.error(
    evictedId ? 'Thread capacity eviction skipped a thread it could not put away' : 'Thread capacity eviction failed',
    {
      threadId,
      evictedId,
      failedIds: failedIds.join(','),
      error: errorText(error),
    },
  );
}

function registerChangeHandlers(context: ThreadHandlerContext): void {
  const { ipc, threadManager, threadBroadcast, threadBranches, waitForThreadReady } = context;

  ipc.handle('thread:update', async (_event, projectId, threadId, value) => {
    // The ids are taken from this answer because the arguments are still unchecked values; the
    // handlers below do the same.
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.updateThread(ids.projectId, ids.threadId, validateThreadUpdateInput(value));
  });

  ipc.handle('thread:moveScope', async (_event, projectId, threadId, scope) => {
    // Checked before the wait, so a malformed scope is refused at once, even while the thread is
    // still being created.
    const scopeBucketId = validateEntityId(scope, 'Scope bucket ID');
    const ids = await waitForThreadReady(projectId, threadId);
    try {
      const thread = await threadManager.updateThread(ids.projectId, ids.threadId, { scopeBucketId });
      // Has the branch looked at again for the moved thread; the answer does not wait for it.
      threadBranches.settle(thread);
      return { ok: true as const, thread };
    } catch (error) {
      // A refused move is an expected outcome and is returned as a value with its reason. Any
      // other error still rejects the call.
      if (error instanceof ScopeSwapRefusal) return { ok: false as const, refusal: error.message };
      throw error;
    }
  });

  ipc.handle('thread:updateSettings', async (_event, projectId, threadId, value) => {
    const settings = validateThreadSettings(value);
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.updateSettings(ids.projectId, ids.threadId, settings);
  });

  ipc.handle('thread:setIndependentAudit', async (_event, projectId, threadId, enabled) => {
    if (typeof enabled !== 'boolean') throw new Error('Independent audit toggle must be a boolean');
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.setIndependentAudit(ids.projectId, ids.threadId, enabled);
  });

  ipc.handle('thread:setDraftState', async (_event, projectId, threadId, drafting, draftJson, more) => {
    const isDrafting = validateBoolean(drafting, 'Drafting');
    // `undefined` is refused, so a draft cannot be cleared by forgetting the argument; clearing
    // takes an explicit null or an empty string.
    if (typeof draftJson !== 'string' && draftJson !== null) throw new TypeError('Draft JSON must be a string or null');
    if (draftJson && draftJson.length > MAX_DRAFT_LENGTH)
      throw new TypeError('Draft JSON exceeds the persistence limit');
    const ids = await waitForThreadReady(projectId, threadId);
    // Without `more` this falls back to an empty object: no `known`, `isFound` false and no
    // settled messages.
    const { known, isFound, settled = [] } = given(more, (value) => assertRecord(value, 'Draft')) ?? {};
    // An empty string is stored as null, which leaves one form for no draft. A `known` that is not
    // a string is dropped rather than refused, and `isFound` counts only when it is exactly true.
    await threadManager.setDraftState(ids.projectId, ids.threadId, isDrafting, draftJson || null, {
      ...(typeof known === 'string' && { known }),
      isFound: isFound === true,
      settled: validateStringList(settled, 'Settled messages'),
    });
  });

  // Nothing follows what a person does between two stored drafts.
  ipc.handle('thread:draftActivity', (_event, projectId, threadId) => void threadIds(projectId, threadId));

  // Maps each channel to the manager's method. `as const` keeps the method names literal, so the
  // lookup in the loop stays typed.
  const marks = { 'thread:markRead': 'markRead', 'thread:markUnread': 'markUnread' } as const;
  for (const channel of ['thread:markRead', 'thread:markUnread'] as const) {
    ipc.handle(channel, async (_event, ...args) => {
      const { projectId, threadId } = await waitForThreadReady(...args);
      const thread = await threadManager[marks[channel]](projectId, threadId);
      // The user did it by hand: that is no news.
      if (thread) threadBroadcast.broadcastThreadUpdate(thread, { notify: false });
      // Null means that no thread was found under these ids, and nothing is broadcast then.
      return thread ?? null;
    });
  }

  ipc.handle('thread:setPinned', async (_event, projectId, threadId, pinned) => {
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.setPinned(ids.projectId, ids.threadId, validateBoolean(pinned, 'Pinned'));
  });

  ipc.handle('thread:setBookmarked', async (_event, projectId, threadId, bookmarked) => {
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.setBookmarked(ids.projectId, ids.threadId, validateBoolean(bookmarked, 'Bookmarked'));
  });

  ipc.handle('thread:setStatus', async (_event, projectId, threadId, value) => {
    const status = validateThreadStatus(value);
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.setStatus(ids.projectId, ids.threadId, status, { notify: false });
  });

  ipc.handle('thread:setContextUsage', async (_event, projectId, threadId, value) => {
    // Parsed before the wait; a value that cannot be used gives nothing back and is refused, so
    // stored usage is not overwritten with it.
    const usage = parseThreadContextUsage(value);
    if (!usage) throw new TypeError('Context usage must name a harness, a provider and a cost');
    const ids = await waitForThreadReady(projectId, threadId);
    return threadManager.setContextUsage(ids.projectId, ids.threadId, usage);
  });
}

/**
 * Takes the ordering part out of the manager once, at registration, and the handlers keep using
 * that one.
 */
function registerOrderHandlers({ ipc, threadManager: { ordering } }: ThreadHandlerContext): void {
  // The sequence of the ids is the message, and it is kept as sent. One invalid id refuses the
  // whole list, so no partial order is applied.
  const orderedIds = (value: unknown) =>
    validateStringList(value, 'Thread IDs').map((id) => validateEntityId(id, 'Thread ID'));

  ipc.handle('thread:reorder', (_event, projectId, ids) =>
    ordering.reorder(validateEntityId(projectId, 'Project ID'), orderedIds(ids)),
  );
  ipc.handle('thread:setSortOrder', (_event, projectId, threadId, sortOrder) =>
    ordering.setSortOrder(...threadIds(projectId, threadId), validateSortOrder(sortOrder)),
  );
  ipc.handle('thread:reorderPinned', (_event, projectId, ids) =>
    ordering.reorderPinned(validateEntityId(projectId, 'Project ID'), orderedIds(ids)),
  );
  ipc.handle('thread:reorderPinnedGlobal', (_event, ids) => ordering.reorderPinnedGlobal(orderedIds(ids)));
  ipc.handle('thread:reorderScope', (_event, projectId, scope, ids) =>
    ordering.reorderScope(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(scope, 'Scope bucket ID'),
      orderedIds(ids),
    ),
  );
}

function registerForkHandlers({
  ipc,
  threadManager,
  repositoryService,
  projectManager,
  database,
  threadScratchDirectory,
}: ThreadHandlerContext): void {
  ipc.handle('thread:fork', async (_event, projectId, threadId, title, checkpoint, message, target) => {
    // Checkpoint, message and target project are optional; the title must have 1 to 240
    // characters. The checkpoint passes two checks, first its length and then its form as an id.
    const fork = await threadManager.forkThread(
      ...threadIds(projectId, threadId),
      validateBoundedString(title, 'Fork title', 1, 240),
      given(checkpoint, (value) =>
        validateEntityId(validateBoundedString(value, 'Checkpoint ID', 1, 256), 'Checkpoint ID'),
      ),
      given(message, (value) => validateBoundedString(value, 'Message ID', 1, 256)),
      given(target, (value) => validateEntityId(value, 'Target project ID')),
    );
    // The branch is read from the fork's own folder. Without a folder, or when no branch is found,
    // the fork is returned as it was made.
    const branch = fork.workingDirectory ? await repositoryService.getCurrentBranch(fork.workingDirectory) : undefined;
    return branch ? threadManager.setBranch(fork.projectId, fork.id, branch) : fork;
  });

  ipc.handle('thread:forkOrigin', async (_event, projectId, threadId) => {
    const origin = await threadManager.readForkOrigin(...threadIds(projectId, threadId));
    // Looked up by id alone, since the parent may belong to another project. If the parent is no
    // longer found the answer is null, the same as for a thread that was never forked.
    const parent = origin && threadManager.findThread(origin.parentThreadId);
    return parent ? { parentProjectId: parent.projectId, parentThreadId: parent.id, parentTitle: parent.title } : null;
  });

  ipc.handle('thread:exportTranscript', async (_event, projectId, threadId, options) => {
    const ids = threadIds(projectId, threadId);
    const thread = await threadManager.getThread(...ids);
    if (!thread) throw new Error('Thread not found');
    // Without an options object the working trace is left out.
    const includeTrace = isRecord(options) && validateBoolean(options.includeTrace, 'Include working trace');
    const project = await projectManager.getProject(thread.projectId);
    // A conversation outlives the folder of its project.
    const home = hasFolderHere(project) && (await isFolder(project.path)) ? project : undefined;
    // If the project's folder `/nowhere/p` does not exist, `home` is undefined, the scratch folder
    // is chosen without a project and the answer gives `chat` as the location.
    const folder = threadScratchDirectory(home, {
      projectId: thread.projectId,
      threadId: thread.id,
      assistantId: thread.assistantId,
    });
    // Must be finished before the export starts, because the file is written into this folder.
    await makeScratchFolder(join(folder, 'transcripts'));
    const written = await database.exportTranscriptViaWorker(
      thread.id,
      includeTrace,
      join(folder, 'transcripts', transcriptFileName(thread.title)),
    );
    // The worker reports failure in its result instead of throwing. A success without a path is
    // treated as a failure too, since the page would have nothing to open.
    if (!written.ok || !written.path) throw new Error(written.error ?? 'The transcript could not be exported');
    return {
      path: written.path,
      location: home ? ('project' as const) : ('chat' as const),
    };
  });
}

/**
 * Title and time make up the name. `  Fix: the API!! ` first becomes `-fix-the-api-` and then
 * `fix-the-api`; a title of nothing but punctuation leaves no words and is called `conversation`.
 */
export function transcriptFileName(title: string, now = new Date()): string {
  // Each run of other characters becomes a single hyphen, so removing one at either end is enough.
  // Combining marks are kept, or words in scripts that use them would be broken up.
  const words = title
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '');
  // The Swedish locale writes the time as 02:49:33 on a 24-hour clock; the colons are replaced
  // because Windows does not allow them in file names. The time is local, like the day beside it.
  const time = now.toLocaleTimeString('sv').replaceAll(':', '-');
  return `transcript-${cutText(words, 48) || 'conversation'}-${localDay(now)}T${time}.md`;
}

function registerSearchHandlers({ ipc, threadManager, threadSearch }: ThreadHandlerContext): void {
  // In this handler `given` is the page's options object and hides the imported helper of the same
  // name.
  ipc.handle('threads:search', (event, value, given) => {
    const query = requireString(value, 'Search query');
    // `semantic` and `requestId` steer this handler and are taken out, so the search itself
    // receives just the filters.
    const { semantic, requestId = 0, ...options } = searchOptions(given);
    if (!semantic) return threadManager.searchThreads(query, options);
    // Answers twice: the returned promise brings the first results, and the merged ranking follows
    // as an event to the page that asked. The query and request id go along so that the page can
    // match late results to their search.
    return threadSearch.searchWithDeferredIntent(query, options, (results) => {
      sendToRenderer(event.sender, 'threads:searchIntent', { query, requestId, results });
    });
  });
}

function searchOptions(value: unknown): ThreadSearchOptions & { semantic?: boolean; requestId?: number } {
  if (value === undefined) return {};
  const options = assertRecord(value, 'Search options');
  // Only the keys named here are carried over; anything else the page puts into the object is
  // dropped.
  return {
    ...optional(options, 'projectId', (id) => validateEntityId(id, 'Project ID')),
    ...optional(options, 'limit', (limit) => validateBoundedInteger(limit, 'Search limit', 1, 100)),
    ...optional(options, 'family', searchFamily),
    ...optional(options, 'assistantId', (id) => validateEntityId(id, 'Assistant ID')),
    ...optional(options, 'archived', (flag) => validateBoolean(flag, 'Search archived flag')),
    ...optional(options, 'semantic', (flag) => validateBoolean(flag, 'Search semantic flag')),
    ...optional(options, 'requestId', (id) => validateBoundedInteger(id, 'Search request id', 0, MAX_REQUEST_ID)),
  };
}

function searchFamily(value: unknown): ThreadFamily {
  // Returns the entry from the list rather than the page's value, which gives it the right type
  // without a cast.
  const family = THREAD_FAMILIES.find((candidate) => candidate === value);
  if (!family) throw new TypeError('Search family must be projects, chats, or assistant');
  return family;
}
