import type {
  Assistant,
  AssistantDeletionSummary,
  AssistantKnowledgeRevision,
  AssistantPatch,
  AssistantPreview,
  AssistantRuns,
  BackgroundRun,
  CreateAssistantInput,
  CreatedAssistant,
  MissedRun,
  SkippedAssistantRun,
} from '../types/assistant.ts';
import type { AutoAnswer } from '../types/auto-answer.ts';
import type { FollowUpAction, FollowUpNotice } from '../types/follow-up.ts';
import type { Thread } from '../types/thread.ts';
import type { CustomIconImage } from '../workspace/custom-icon.ts';
import { channel } from './channel.ts';

export const invokeAssistantContract = {
  'assistant:list': channel<() => Assistant[]>(),
  'assistant:listPreviews': channel<() => AssistantPreview[]>(),
  'assistant:get': channel<(assistantId: string) => Assistant | null>(),
  /** With the thread in which its instructions are written. */
  'assistant:create': channel<(input: CreateAssistantInput) => CreatedAssistant>(),
  /** Knowledge may name the thread it was written in, which must be the assistant's own. */
  'assistant:update':
    channel<(assistantId: string, patch: AssistantPatch & { authoringThreadId?: string }) => Assistant>(),
  /** With all its threads, runs and files. */
  'assistant:delete': channel<(assistantId: string) => AssistantDeletionSummary>(),
  /** From the top down. */
  'assistant:reorder': channel<(assistantIds: string[]) => Assistant[]>(),
  'assistant:setPinned': channel<(assistantId: string, pinned: boolean) => Assistant>(),
  'assistant:setIcon': channel<(assistantId: string, image: CustomIconImage) => Assistant>(),
  'assistant:clearIcon': channel<(assistantId: string) => Assistant>(),
  /** Its own picture as a data address. */
  'assistant:getIcon': channel<(assistantId: string) => string | null>(),

  'assistant:listKnowledgeRevisions': channel<(assistantId: string) => AssistantKnowledgeRevision[]>(),
  'assistant:getKnowledgeRevision':
    channel<(assistantId: string, revisionId: string) => AssistantKnowledgeRevision | null>(),
  'assistant:restoreKnowledgeRevision': channel<(assistantId: string, revisionId: string) => Assistant>(),
  /** In which its instructions are written, also if that is archived. */
  'assistant:getKnowledgeThread': channel<(assistantId: string) => Thread | null>(),
  'assistant:setKnowledgeHidden': channel<(assistantId: string, hidden: boolean) => Thread>(),
  /** What the interview has agreed so far. */
  'assistant:readCheckpoint': channel<(assistantId: string) => string | null>(),
  /** The first turn of the thread that writes the instructions. */
  'assistant:startSetup': channel<(assistantId: string) => void>(),
  'assistant:startScheduleSetup': channel<(assistantId: string) => void>(),
  /** The turn that tells what comes next, once the instructions are saved. */
  'assistant:postSetup': channel<(assistantId: string) => void>(),
  'assistant:createOrvoConversation': channel<() => Thread>(),
  'assistant:startOrvoSetup': channel<() => void>(),

  /** Of one assistant or of all; archived ones, runs and the threads of instructions are no tasks. */
  'assistant:listTasks': channel<(assistantId?: string) => Thread[]>(),
  'assistant:assignTask': channel<(threadId: string, assistantId: string | null) => Thread>(),
  /** Null lets the task follow its assistant again. */
  'assistant:setTaskScheduled': channel<(threadId: string, scheduled: boolean | null) => Thread>(),
  'assistant:setTasksScheduled': channel<(assistantId: string, scheduled: boolean | null) => Thread[]>(),

  /** A run thread for each of its tasks. */
  'assistant:runNow': channel<(assistantId: string) => Thread[]>(),
  'assistant:runTaskNow': channel<(threadId: string) => Thread>(),
  /** The latest first. */
  'assistant:listRuns': channel<(assistantId: string, limit: number) => AssistantRuns>(),
  'assistant:hasRunsToday': channel<(assistantId: string) => boolean>(),
  'assistant:skipNextRun': channel<(assistantId: string) => SkippedAssistantRun>(),
  'assistant:skipRunsToday': channel<(assistantId: string) => SkippedAssistantRun[]>(),
  'assistant:listSkippedRuns': channel<() => SkippedAssistantRun[]>(),
  'assistant:listMissedRuns': channel<() => MissedRun[]>(),
  /** Null when the task is gone. */
  'assistant:runMissed': channel<(missedRunId: string) => Thread | null>(),
  'assistant:dismissMissedRuns': channel<(missedRunIds: string[]) => void>(),
  /** Runs that nobody watched, the latest first. */
  'assistant:listBackgroundRuns': channel<() => BackgroundRun[]>(),
  'assistant:acknowledgeBackgroundRuns': channel<(runThreadIds: string[]) => void>(),

  /** What was decided in the user's place, the latest first. */
  'assistant:listAutoAnswers': channel<() => AutoAnswer[]>(),
  'assistant:dismissAutoAnswer': channel<(id: string) => void>(),
  /** Answers how many there were. */
  'assistant:dismissAllAutoAnswers': channel<() => number>(),
  /** The times at which threads go on by themselves, the next one first. */
  'followUps:list': channel<() => FollowUpNotice[]>(),
  'followUps:update': channel<(id: string, action: FollowUpAction) => void>(),
};
