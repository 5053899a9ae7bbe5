import type { Assistant, AssistantSchedule, SkippedAssistantRun } from '../types/assistant.ts';
import type { Thread } from '../types/thread.ts';
import { assistantIsScheduled, assistantKnowledgeComplete } from './assistant.ts';
import { MISS_GRACE_MS, nextRunAtExcluding, scheduleIsActive } from './schedule.ts';

type Task = Pick<Thread, 'id' | 'scheduled' | 'scheduleOverride' | 'createdAt' | 'lastRunAt'>;

export interface PlannedRun {
  taskId: string;
  at: number;
}

/** The clock that a task follows; null for one that runs only by hand. */
export function scheduleOfTask(task: Task, assistant: Assistant): AssistantSchedule | null {
  if (!(task.scheduled ?? assistantIsScheduled(assistant))) return null;
  const schedule = task.scheduleOverride ?? assistant.schedule;
  return scheduleIsActive(schedule) ? schedule : null;
}

/** What each task does next, the earliest first. An assistant that rests or knows nothing yet plans nothing. */
export function plannedRuns(
  assistant: Assistant,
  tasks: readonly Task[],
  skipped: readonly SkippedAssistantRun[],
  now: number,
): PlannedRun[] {
  if (assistant.paused || !assistantKnowledgeComplete(assistant)) return [];
  return tasks
    .flatMap((task) => {
      const left = new Set(skipped.filter(({ taskId }) => taskId === task.id).map(({ dueAt }) => dueAt));
      // What is due now begins within half a minute.
      const since = Math.max(
        now - MISS_GRACE_MS,
        task.createdAt,
        assistant.scheduleUpdatedAt ?? 0,
        task.lastRunAt ?? 0,
      );
      const at = nextRunAtExcluding(scheduleOfTask(task, assistant), since, left);
      return at === undefined ? [] : { taskId: task.id, at };
    })
    .toSorted((one, other) => one.at - other.at);
}
