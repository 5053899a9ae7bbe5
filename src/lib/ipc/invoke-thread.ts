/*
 * Maps each channel name for threads, their checkpoints, plans, checklists, history, temporary
 * chats and the task manager to the signature of its call. A page reaches such a channel through
 * `invoke` in `PageApi`, which takes the channel's arguments in order after its name and wraps the
 * answer in a promise, so the signatures here are written as if the calls were synchronous. The
 * types are imported for the compiler alone; `channel` is the one import that remains at run time.
 * The calls share no state here: what ties them together are the ids that one call answers and the
 * next one takes.
 */
import type { AgentMessage, UserMessageSummary } from '../types/agent-message.ts';
import type { CheckpointFileDiff, TurnCheckpointSummary } from '../types/checkpoint.ts';
import type { Checklist, ChecklistStatus, HistoryEntry, HistoryRole, ThreadPlan } from '../types/plan.ts';
import type { TaskManagerSnapshot } from '../types/task-manager.ts';
import type {
  CreateThreadInput,
  Thread,
  ThreadContextUsage,
  ThreadSettings,
  ThreadStatus,
  ThreadUpdateInput,
} from '../types/thread.ts';
import type { UndoPlan, UndoRequest } from '../types/turn-undo.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../types/thread-search.ts';
import type { ForeignRun, ThreadTransferResult } from '../types/thread-transfer.ts';
import type { EfficiencyKpis, HarnessUsage } from '../types/providers/usage-report.ts';
import { channel } from './channel.ts';

/**
 * Arguments go by position, and ids are plain strings, so swapping `projectId` and `threadId`
 * still compiles. A new parameter belongs at the end and should be optional, or existing calls
 * shift or break. Absence has two forms: the checkpoint summaries answer undefined, while lookups
 * such as `thread:get` and `plan:get` answer null. `thread:moveScope` tells a refusal in its
 * answer, so `ok` has to be tested before `thread` can be read. The cursor of
 * `thread:loadMessages` pairs a time with an id, since a time alone cannot tell apart two messages
 * of the same moment. Where a parameter is `unknown`, the compiler checks nothing about what is
 * passed.
 */
export const invokeThreadContract = {
  'taskManager:list': channel<() => TaskManagerSnapshot>(),
  'taskManager:killProcess': channel<(pid: number, force?: boolean) => void>(),
  'taskManager:stopService': channel<(serviceId: string) => void>(),
  'temporary-chat:convertToThread':
    channel<
      (projectId: string, threadId: string, sideChatId: string, settings: ThreadSettings, title?: string) => Thread
    >(),
  'temporary-chat:attachToThread':
    channel<
      (projectId: string, threadId: string, sideChatId: string, settings: ThreadSettings, title?: string) => Thread
    >(),
  'checklist:generate': channel<(projectId: string, threadId: string, planText: string) => Checklist>(),
  'checklist:get': channel<(projectId: string, threadId: string) => Checklist | null>(),
  'checklist:updateItem':
    channel<
      (
        projectId: string,
        threadId: string,
        itemId: string,
        status: ChecklistStatus,
        evidence?: string,
      ) => Checklist | null
    >(),
  /** Newest first; with a time, those that began until then. */
  'checkpoint:list':
    channel<(projectId: string, threadId: string, limit?: number, before?: number) => TurnCheckpointSummary[]>(),
  /** Of the turn that runs, once it has changed something. */
  'checkpoint:activeSummary': channel<(projectId: string, threadId: string) => TurnCheckpointSummary | undefined>(),
  /** Of the newest turn that is over. */
  'checkpoint:latestSummary': channel<(projectId: string, threadId: string) => TurnCheckpointSummary | undefined>(),
  'checkpoint:liveDiff':
    channel<(projectId: string, threadId: string, checkpointId: string, path: string) => CheckpointFileDiff>(),
  'checkpoint:diff':
    channel<(projectId: string, threadId: string, checkpointId: string, path: string) => CheckpointFileDiff>(),
  /** What an undo (`before`) or a redo (`after`) would do now. */
  'checkpoint:planUndo':
    channel<
      (
        projectId: string,
        threadId: string,
        checkpointId: string,
        side: 'before' | 'after',
        request?: UndoRequest,
      ) => UndoPlan
    >(),
  /** Undoes all that the turn's message led to. What can't go back stays, and is told as `left`. */
  'checkpoint:rollback':
    channel<
      (projectId: string, threadId: string, checkpointId: string, request?: UndoRequest) => TurnCheckpointSummary[]
    >(),
  'checkpoint:redo':
    channel<
      (projectId: string, threadId: string, checkpointId: string, request?: UndoRequest) => TurnCheckpointSummary[]
    >(),
  'checkpoint:rollbackPaths':
    channel<(projectId: string, threadId: string, checkpointId: string, paths: string[]) => TurnCheckpointSummary[]>(),
  'checkpoint:redoPaths':
    channel<(projectId: string, threadId: string, checkpointId: string, paths: string[]) => TurnCheckpointSummary[]>(),
  'history:search': channel<(query: string, projectId?: string, limit?: number) => HistoryEntry[]>(),
  'threads:search':
    channel<
      (
        query: string,
        options?: Omit<ThreadSearchOptions, 'scopeBucketId'> & { semantic?: boolean; requestId?: number },
      ) => ThreadSearchHit[]
    >(),
  'history:append':
    channel<
      (projectId: string, threadId: string, role: HistoryRole, content: string, metadata?: unknown) => HistoryEntry
    >(),
  'history:load': channel<(projectId: string, threadId: string, limit?: number) => HistoryEntry[]>(),
  'plan:approve': channel<(projectId: string, threadId: string) => ThreadPlan | null>(),
  'plan:get': channel<(projectId: string, threadId: string) => ThreadPlan | null>(),
  'plan:save': channel<(projectId: string, threadId: string, content: string) => ThreadPlan>(),
  'thread:create': channel<(input: CreateThreadInput) => Thread>(),
  'thread:delete': channel<(projectId: string, threadId: string) => void>(),
  'thread:dismissSpecReview':
    channel<(projectId: string, threadId: string, specId: string, version: number) => Thread>(),
  'thread:fork':
    channel<
      (
        projectId: string,
        threadId: string,
        title: string,
        checkpointId?: string,
        messageId?: string,
        targetProjectId?: string,
      ) => Thread
    >(),
  'thread:forkOrigin':
    channel<
      (
        projectId: string,
        threadId: string,
      ) => { parentProjectId: string; parentThreadId: string; parentTitle: string } | null
    >(),
  'thread:get': channel<(projectId: string, threadId: string) => Thread | null>(),
  'thread:list': channel<(projectId: string) => Thread[]>(),
  'thread:listAll': channel<() => Thread[]>(),
  'thread:listRecent': channel<(options?: { projectId?: string; limit?: number; offset?: number }) => Thread[]>(),
  'thread:listAlwaysVisible': channel<() => Thread[]>(),
  /** Those whose status still tells of a process that is gone, and since when they have it. */
  'thread:listLeftBehind': channel<() => Pick<Thread, 'id' | 'statusAt'>[]>(),
  /** Answers once whatever goes on by itself after the start is at work again. */
  'thread:leftBehindSettled': channel<() => void>(),
  'thread:listHistoryPage': channel<(options?: { projectId?: string; limit?: number; offset?: number }) => Thread[]>(),
  /** With `projectIds` those of these alone, what calls for the user, and the newest of all others. */
  'thread:listRecentPerProject': channel<(projectIds?: readonly string[]) => Thread[]>(),
  'thread:listProjectPage': channel<(options: { projectId: string; limit?: number; offset?: number }) => Thread[]>(),
  'thread:reorder': channel<(projectId: string, orderedIds: string[]) => Thread[]>(),
  'thread:setSortOrder': channel<(projectId: string, threadId: string, sortOrder: number) => Thread>(),
  'thread:reorderPinned': channel<(projectId: string, orderedIds: string[]) => Thread[]>(),
  'thread:reorderPinnedGlobal': channel<(orderedIds: string[]) => Thread[]>(),
  'thread:reorderScope': channel<(projectId: string, scopeBucketId: string, orderedIds: string[]) => Thread[]>(),
  'thread:loadMessages':
    channel<
      (
        projectId: string,
        threadId: string,
        before?: { createdAt: number; id: string },
        limit?: number,
      ) => { messages: AgentMessage[]; hasOlder: boolean }
    >(),
  'thread:exportTranscript':
    channel<
      (
        projectId: string,
        threadId: string,
        options?: { includeTrace?: boolean },
      ) => { path: string; location: 'project' | 'chat' }
    >(),
  'thread:loadMessagesAround':
    channel<
      (
        projectId: string,
        threadId: string,
        messageId: string,
        limit?: number,
      ) => { messages: AgentMessage[]; hasOlder: boolean; hasNewer: boolean }
    >(),
  'thread:loadUserMessages': channel<(projectId: string, threadId: string) => UserMessageSummary[]>(),
  'thread:loadStreamParts': channel<(projectId: string, threadId: string, query?: unknown) => unknown>(),
  'thread:markRead': channel<(projectId: string, threadId: string) => Thread | null>(),
  'thread:markUnread': channel<(projectId: string, threadId: string) => Thread | null>(),
  'thread:draftActivity': channel<(projectId: string, threadId: string, transition: unknown) => void>(),
  /**
   * What a window has on its way stays with the draft until a window names it as `settled`. `known` is the draft that its
   * words were written on: what other windows have changed since stays.
   */
  'thread:setDraftState':
    channel<
      (
        projectId: string,
        threadId: string,
        drafting: boolean,
        draftJson: string | null,
        more?: { known?: string; isFound?: boolean; settled?: readonly string[] },
      ) => void
    >(),
  'thread:listDrafting': channel<() => Thread[]>(),
  'thread:setPinned': channel<(projectId: string, threadId: string, pinned: boolean) => Thread>(),
  'thread:setBookmarked': channel<(projectId: string, threadId: string, bookmarked: boolean) => Thread>(),
  'thread:setContextUsage': channel<(projectId: string, threadId: string, usage: ThreadContextUsage) => boolean>(),
  'thread:harnessUsage': channel<(projectId: string, threadId: string) => HarnessUsage[]>(),
  'thread:efficiencyKpis': channel<(projectId: string, threadId: string) => EfficiencyKpis>(),
  'thread:setStatus': channel<(projectId: string, threadId: string, status: ThreadStatus) => Thread>(),
  'thread:update': channel<(projectId: string, threadId: string, update: ThreadUpdateInput) => Thread>(),
  'thread:moveScope':
    channel<
      (
        projectId: string,
        threadId: string,
        scopeBucketId: string,
      ) => { ok: true; thread: Thread } | { ok: false; refusal: string }
    >(),
  'thread:updateSettings': channel<(projectId: string, threadId: string, settings: ThreadSettings) => Thread>(),
  'thread:setIndependentAudit': channel<(projectId: string, threadId: string, enabled: boolean) => Thread>(),
  'thread:listForeignRuns': channel<() => ForeignRun[]>(),
  'thread:transferRun': channel<(projectId: string, threadId: string) => ThreadTransferResult>(),
};
