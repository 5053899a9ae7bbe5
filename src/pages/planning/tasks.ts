import { isGivenUp, isSettledTask } from '../../lib/assignment/assignment-status.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type {
  AssignmentPhase,
  AssignmentPlan,
  AssignmentTask,
  AssignmentTaskStatus,
  AssignmentWorkerScope,
} from '../../lib/types/planning/assignment.ts';
import type { ScopeBoard } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { CardMap } from '../state/waiting.ts';
import { markOfCard } from '../state/waiting.ts';
import type { ThreadMap } from '../state/threads.ts';
import type { MarkName } from '../ui/mark.tsx';
import { clock, wait } from '../ui/times.ts';

const FACES: Readonly<Record<AssignmentTaskStatus, { mark: MarkName; word: string; tone?: 'past' | 'later' }>> = {
  planned: { mark: 'todo', word: '', tone: 'later' },
  blocked: { mark: 'todo', word: 'waits', tone: 'later' },
  ready: { mark: 'todo', word: 'is next' },
  running: { mark: 'run', word: '' },
  reported: { mark: 'pause', word: 'reported' },
  auditing: { mark: 'pause', word: 'under review' },
  attention: { mark: 'fail', word: 'stuck' },
  rework: { mark: 'todo', word: 'is next again' },
  failed: { mark: 'fail', word: 'failed' },
  completed: { mark: 'done', word: '', tone: 'past' },
  stopped: { mark: 'stop', word: 'stopped' },
};

export interface TaskFace {
  mark: MarkName;
  /** What stands at the right of its worker. */
  word: string;
  tone?: 'past' | 'later' | undefined;
}

const LEFT_OUT: TaskFace = { mark: 'stop', word: 'left out', tone: 'past' };

/** How a task stands. Its worker may stand still for an answer of the person's. */
export function faceOfTask(
  task: AssignmentTask,
  { content: { tasks }, status: planStatus }: AssignmentPlan,
  { threads, cards, now }: { threads: ThreadMap; cards: CardMap; now: number },
): TaskFace {
  if (task.leftOut !== undefined) return LEFT_OUT;
  const worker = task.threadId && task.owner === 'worker' ? threads.get(task.threadId) : undefined;
  if (worker?.status === 'awaiting_approval' && task.status !== 'completed')
    return { mark: markOfCard(cards.get(worker.id)?.[0]), word: 'needs you' };
  if (worker?.status === 'interrupted' && task.status === 'running') return FACES.stopped;
  if (worker?.status === 'working-paused' && task.status === 'running') return { mark: 'pause', word: 'paused' };
  // Nobody has said that something is in the way.
  if (task.status === 'attention' && !task.report) return FACES.stopped;
  if (isGivenUp(task)) return { mark: 'fail', word: `failed ${task.failedRuns} times` };
  const face = FACES[task.status];
  const { startedAt, completedAt, dependsOn, status } = task;
  if (status === 'running' && startedAt) {
    const time = clock(now - startedAt);
    return { ...face, word: task.workKind === 'rework' ? `rework, ${time}` : time };
  }
  if (status === 'completed' && startedAt && completedAt) return { ...face, word: wait(completedAt - startedAt) };
  if (status === 'blocked' || (status === 'planned' && planStatus !== 'draft')) {
    const open = dependsOn.filter((id) => !tasks.some((each) => each.id === id && isSettledTask(each))).length;
    return { ...face, word: open ? `waits for ${open}` : face.word };
  }
  return face;
}

/** It goes on only when somebody says so. */
export function isStuck(task: AssignmentTask, worker: Thread | undefined): boolean {
  const { status } = task;
  if (isSettledTask(task)) return false;
  if (status === 'running') return worker?.status === 'interrupted';
  return status === 'attention' || status === 'failed' || status === 'stopped' || isGivenUp(task);
}

const waits = ({ status }: AssignmentTask): boolean => status === 'blocked' || status === 'planned';

/** What has to be done before a task can begin, and waits for nothing itself. */
export function heldUpBy(task: AssignmentTask, tasks: readonly AssignmentTask[]): AssignmentTask[] {
  const found = new Set([task]);
  for (const { dependsOn } of found.values().filter(waits))
    for (const each of tasks) if (dependsOn.includes(each.id) && !isSettledTask(each)) found.add(each);
  return [...found].filter((each) => each !== task && !waits(each));
}

export const whoDoes = (task: AssignmentTask): string =>
  task.owner === 'senior' ? 'Sr. Engineer' : (task.workerName ?? 'A worker');

/** Nothing is said where the choice is left to what stands above it. */
export function scopeInWords(scope: AssignmentWorkerScope | undefined, board: ScopeBoard | undefined): string {
  if (scope?.mode === 'dedicated') return 'own work trees';
  if (scope?.mode === 'scope') return board?.buckets.find(({ id }) => id === scope.bucketId)?.name ?? 'another scope';
  return '';
}

/** The lead's for what it does itself. A worker gets its task's, its phase's, the workers' from the settings, or the lead's. */
export function modelOfTask(
  task: Pick<AssignmentTask, 'owner' | 'model'>,
  phase: AssignmentPhase | undefined,
  lead: Thread,
  forWorkers: AgentModelSelection | undefined,
) {
  const chosen = task.owner === 'worker' && (task.model ?? phase?.defaultModel ?? forWorkers);
  return chosen || (lead.settings ?? {});
}

/** A model can be chosen while no worker has begun. */
export const canChooseModels = ({ status }: AssignmentPlan): boolean =>
  ['approved', 'running', 'attention', 'stopped', 'failed'].includes(status);
export const hasBegun = ({ threadId, status }: AssignmentTask): boolean => Boolean(threadId) || status === 'completed';

/** A task and all that wait for it, which it cannot wait for itself. */
export function withFollowers(id: string, tasks: readonly AssignmentTask[]): ReadonlySet<string> {
  const found = new Set([id]);
  for (const each of found) for (const task of tasks) if (task.dependsOn.includes(each)) found.add(task.id);
  return found;
}
