/*
 * Answers the requests of a window for threads, for lists of them and for pages of their messages.
 * The handlers turn the loose values that arrive over IPC into checked IDs, limits and cursors,
 * and leave the reading to the thread manager. Requests about a single conversation first await
 * waitForThreadReady and go on with the IDs it gives back. The three paged lists share
 * listOptions, each with its own default and maximum, and two loaders pass their messages through
 * withRetriedAgents before they answer.
 */
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import {
  assertRecord,
  isRecord,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
} from '../../lib/validation.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';
import type { HandlerFunctions } from '../core/handler-context.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { optional } from '../ipc/validation/fields.ts';

export interface ThreadReadContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  threadManager: ThreadManager;
  waitForThreadReady: HandlerFunctions['waitForThreadReady'];
  /** The stored messages with the sub-agents that work again. */
  withRetriedAgents(messages: AgentMessage[]): AgentMessage[];
  /** Looks for the thread's git branch in the background. */
  threadBranches: { settle(thread: Thread): void };
}

/**
 * The furthest a list can be paged: listOptions sets it as the upper bound of the offset, whatever
 * the limit of the page.
 */
const MAX_OFFSET = 100_000;

/** What a window reads to show its threads and their conversations. */
export function registerThreadHydrationHandlers({
  ipc,
  threadManager,
  waitForThreadReady,
  withRetriedAgents,
  threadBranches,
}: ThreadReadContext): void {
  // A page may ask for a thread it has just created.
  ipc.handle('thread:get', async (_event, ...ids) => {
    const { projectId, threadId } = await waitForThreadReady(...ids);
    const thread = await threadManager.getVisibleThread(projectId, threadId);
    // Not awaited, so the answer does not wait for the branch. A thread that is not found is
    // answered with null and starts no search.
    if (thread) threadBranches.settle(thread);
    return thread ?? null;
  });

  ipc.handle('thread:list', (_event, projectId) =>
    threadManager.listThreads(validateEntityId(projectId, 'Project ID')),
  );
  ipc.handle('thread:listAll', () => threadManager.listAllThreads());
  ipc.handle('thread:listAlwaysVisible', () => threadManager.listAlwaysVisibleThreads());
  // An array, even an empty one, is passed on with each ID checked. Any other value becomes
  // undefined, so the manager can tell an empty choice from none at all.
  ipc.handle('thread:listRecentPerProject', (_event, projectIds) =>
    threadManager.listRecentPerProject(
      Array.isArray(projectIds) ? projectIds.map((id) => validateEntityId(id, 'Project ID')) : undefined,
    ),
  );
  ipc.handle('thread:listDrafting', () => threadManager.listDraftingThreads());

  ipc.handle('thread:listRecent', async (_event, value) => {
    // The project is split off here, because it only orders the result and must not reach the
    // manager as part of the page.
    const { projectId, ...page } = listOptions(value, 'Thread list', 100, 500);
    const threads = await threadManager.listProjectThreadsForSidebar({
      ...page,
      includeArchived: false,
      order: 'activity',
    });
    // Moves the threads of the given project to the front and drops none. The sort is stable, so
    // both groups keep their order by activity: threads of projects a, b, a, b with b asked for
    // come back as b, b, a, a.
    return projectId === undefined
      ? threads
      : threads.toSorted((a, b) => Number(b.projectId === projectId) - Number(a.projectId === projectId));
  });

  ipc.handle('thread:listHistoryPage', async (_event, value) => {
    const { projectId, ...page } = listOptions(value, 'History page', 50, 100);
    const threads = await threadManager.listProjectThreadsForSidebar({
      ...page,
      includeArchived: false,
      order: 'activity',
    });
    // The project is applied to a page that was read without it, so limit and offset count the
    // threads of all projects, not those of this one.
    return threads.filter((thread) => projectId === undefined || thread.projectId === projectId);
  });

  ipc.handle('thread:listProjectPage', (_event, value) => {
    const { projectId, ...page } = listOptions(value, 'History page', 50, 200);
    // listOptions lets the project be absent, but here it is the first argument of the query
    // itself and not a filter on the result.
    if (projectId === undefined) throw new TypeError('Project ID is required');
    return threadManager.listThreads(projectId, { ...page, order: 'activity' });
  });

  ipc.handle('thread:loadMessages', async (_event, projectId, threadId, before, limit) => {
    // Both null and undefined ask for a page without a cursor. A malformed cursor fails here,
    // before the wait for the thread.
    const cursor = before === undefined || before === null ? undefined : messageCursor(before);
    const ids = await waitForThreadReady(projectId, threadId);
    const page = await threadManager.loadMessagePage(ids.projectId, ids.threadId, cursor, pageLimit(limit));
    return { ...page, messages: withRetriedAgents(page.messages) };
  });

  ipc.handle('thread:loadMessagesAround', async (_event, projectId, threadId, anchor, limit) => {
    // The anchor has no default, unlike the cursor of thread:loadMessages: without a message there
    // is nothing to load around.
    const anchorId = validateBoundedString(anchor, 'Message ID', 1, 512);
    const ids = await waitForThreadReady(projectId, threadId);
    const page = await threadManager.loadMessagePageAround(ids.projectId, ids.threadId, anchorId, pageLimit(limit));
    return { ...page, messages: withRetriedAgents(page.messages) };
  });

  ipc.handle('thread:loadUserMessages', async (_event, ...args) => {
    const { projectId, threadId } = await waitForThreadReady(...args);
    return threadManager.loadUserMessages(projectId, threadId);
  });
}

function listOptions(
  value: unknown,
  label: string,
  defaultLimit: number,
  maximum: number,
): { projectId?: string; limit: number; offset: number } {
  // Anything that is no record counts as no options, so thread:listRecent called without an
  // argument reads with limit 100 and offset 0.
  const options: UnknownRecord = isRecord(value) ? value : {};
  return {
    ...optional(options, 'projectId', (projectId) => validateEntityId(projectId, 'Project ID')),
    limit: validateBoundedInteger(options.limit ?? defaultLimit, `${label} limit`, 1, maximum),
    offset: validateBoundedInteger(options.offset ?? 0, `${label} offset`, 0, MAX_OFFSET),
  };
}

function messageCursor(value: unknown): { createdAt: number; id: string } {
  const cursor = assertRecord(value, 'Message cursor');
  return {
    createdAt: validateBoundedInteger(cursor.createdAt, 'Message cursor timestamp', 0, Number.MAX_SAFE_INTEGER),
    id: validateBoundedString(cursor.id, 'Message cursor ID', 1, 512),
  };
}

function pageLimit(value: unknown): number {
  // Only null and undefined become 40. A limit of 0 is kept by the ?? and then meets the lower
  // bound of 1.
  return validateBoundedInteger(value ?? 40, 'Message page limit', 1, 100);
}
