import { storedSchedule } from '../../../lib/assistants/schedule.ts';
import type { AssistantRuns } from '../../../lib/types/assistant.ts';
import type { AssistantSchedule } from '../../../lib/types/assistant-schedule.ts';
import type { Row } from '../../../lib/types/database.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../../lib/types/thread.ts';
import { UNDER_WAY_STATUSES } from '../../../lib/workspace/thread-status.ts';
import { previewText } from '../agent-message-row.ts';
import type { Database } from '../database.ts';
import { readRows } from '../read-rows.ts';
import { storedJson } from '../stored-json.ts';
import { rowToThread } from '../thread-row.ts';
import { unarchivedThreadSql } from './history-repo.ts';

/** What decides when an assistant's task runs. */
export interface TaskClock {
  taskId: string;
  assistantId?: string;
  title: string;
  /** Whether its assistant is at work: it has knowledge and is not paused. */
  ready: boolean;
  /** Its own, or else its assistant's; null for a task that runs only by hand. */
  schedule: AssistantSchedule | null;
  /** When that schedule took effect: no earlier slot counts. */
  anchor: number;
  /** The latest slot that was taken: run, recorded as missed or run by hand. */
  lastRunAt: number;
}

/** A slot of a task, which is taken once. */
export interface TaskSlot {
  taskId: string;
  dueAt: number;
}

const IS_TASK = `task.project_id = '${ASSISTANT_SPACE_ID}' AND task.assistant_task_id IS NULL
  AND coalesce(task.assistant_getting_started, 0) <> 1`;
const LISTED_SQL = `${IS_TASK} AND ${unarchivedThreadSql('task')}`;
/** Of a thread: whether it is the run of an assistant that is paused, which begins no turn by itself. */
export const PAUSED_RUN_SQL =
  'assistant_task_id IS NOT NULL AND assistant_id IN (SELECT id FROM assistants WHERE paused = 1)';
const WHITE_SPACE = 'char(9, 10, 11, 12, 13, 32, 160, 8232, 8233, 65279)';

/** The few columns that every pass of the scheduler reads. */
const CLOCKS_SQL = `SELECT task.id, task.title, task.assistant_id, task.scheduled, task.schedule_override, task.last_run_at,
  task.created_at, owner.scheduled AS owner_scheduled, owner.schedule, owner.schedule_updated_at,
  owner.paused IS NOT 1 AND trim(owner.knowledge, ${WHITE_SPACE}) <> '' AS ready
  FROM threads AS task LEFT JOIN assistants AS owner ON owner.id = task.assistant_id WHERE ${LISTED_SQL} ORDER BY task.created_at, task.id`;
const TASKS_SQL = `SELECT task.* FROM threads AS task WHERE ${LISTED_SQL} AND (?1 IS NULL OR task.assistant_id = ?1)
  ORDER BY task.created_at, task.id`;
/** The newest first, each with the last words that were meant for the user. */
const RUNS_SQL = `SELECT run.*, answer.parts AS answer_parts FROM threads AS run LEFT JOIN agent_messages AS answer ON answer.id = (
    SELECT id FROM agent_messages
    WHERE thread_id = run.id AND session_id IS NULL AND visibility = 'conversation' AND role = 'assistant'
      AND instr(parts, '"type":"text"') > 0
    ORDER BY created_at DESC, id DESC LIMIT 1)
  WHERE run.project_id = '${ASSISTANT_SPACE_ID}' AND run.assistant_id = ? AND run.assistant_task_id IS NOT NULL
    AND ${unarchivedThreadSql('run')}
  ORDER BY run.created_at DESC, run.id LIMIT ?`;
const TAKE_SQL = `UPDATE threads SET last_run_at = ?, last_dispatched_at = ?
  WHERE id = ? AND coalesce(last_run_at, 0) < ? RETURNING id`;

const PASS_SQL = `UPDATE threads SET last_run_at = slot.due_at
  FROM (SELECT value ->> 'taskId' AS task_id, value ->> 'dueAt' AS due_at FROM json_each(?)) AS slot
  WHERE threads.id = slot.task_id AND coalesce(threads.last_run_at, 0) < slot.due_at`;

/** In the thread of a run that has ended well, the user asks for more: that is no run. */
const AT_WORK_SQL = `SELECT DISTINCT task.id FROM threads AS run JOIN threads AS task ON task.id = run.assistant_task_id
  WHERE run.project_id = '${ASSISTANT_SPACE_ID}' AND ${unarchivedThreadSql('run')}
  AND coalesce(task.last_success_at, 0) < run.created_at AND (run.waits_for IS NOT NULL OR run.status IN (${UNDER_WAY_STATUSES.map((status) => `'${status}'`).join(', ')}))`;

type TaskDatabase = Pick<Database, 'get' | 'all' | 'run' | 'transaction' | 'queryViaWorker' | 'executeViaWorker'>;

/** The threads of the assistant space that stand for work: no runs, and no thread that writes instructions. */
export class AssistantTaskRepo {
  readonly #database: TaskDatabase;

  constructor(database: TaskDatabase) {
    this.#database = database;
  }

  /** All tasks, or those of one assistant; archived ones are left out. */
  list(assistantId?: string): Thread[] {
    return this.#database.all(TASKS_SQL, assistantId ?? null).map(rowToThread);
  }

  async listViaWorker(assistantId?: string): Promise<Thread[]> {
    const rows = await readRows(
      this.#database.queryViaWorker(TASKS_SQL, [assistantId ?? null]),
      "The assistants' tasks",
    );
    return rows.map(rowToThread);
  }

  async listRunsViaWorker(assistantId: string, limit: number): Promise<AssistantRuns> {
    const rows = await readRows(this.#database.queryViaWorker(RUNS_SQL, [assistantId, limit]), "The assistant's runs");
    const runs = rows.map(({ answer_parts: parts, ...row }) => ({
      thread: rowToThread(row),
      answer: typeof parts === 'string' ? previewText(parts, 'assistant') : '',
    }));
    const counted = this.#database.get('SELECT deleted_runs FROM assistants WHERE id = ?', assistantId);
    return { runs, deleted: Number(counted?.deleted_runs ?? 0) };
  }

  noteDeletedRun(assistantId: string): void {
    this.#database.run('UPDATE assistants SET deleted_runs = deleted_runs + 1 WHERE id = ?', assistantId);
  }

  /** For callers that cannot wait. */
  clocks(): TaskClock[] {
    return this.#database.all(CLOCKS_SQL).map(toClock);
  }

  async clocksViaWorker(): Promise<TaskClock[]> {
    return (await readRows(this.#database.queryViaWorker(CLOCKS_SQL), "The assistants' schedules")).map(toClock);
  }

  /** Those with a run since their last success that is not done yet, be it that it waits for an answer or its provider. */
  async atWorkViaWorker(): Promise<Set<string>> {
    const rows = await readRows(this.#database.queryViaWorker<{ id: string }>(AT_WORK_SQL), 'The runs at work');
    return new Set(rows.map(({ id }) => id));
  }

  /** Answers the slots that this call took: what another instance took first is left out. */
  takeSlots(slots: readonly TaskSlot[], dispatchedAt: number): TaskSlot[] {
    if (slots.length === 0) return [];
    return this.#database.transaction(() =>
      slots.filter(({ taskId, dueAt }) => this.#database.get(TAKE_SQL, dueAt, dispatchedAt, taskId, dueAt)),
    );
  }

  /** Takes slots that will not run; after a long absence they are many. */
  async passSlotsViaWorker(slots: readonly TaskSlot[]): Promise<void> {
    const passed = slots.map(({ taskId, dueAt }) => ({ taskId, dueAt }));
    const { ok, error } = await this.#database.executeViaWorker(PASS_SQL, [JSON.stringify(passed)]);
    if (!ok) throw new Error(`Missed runs could not be noted: ${error}`);
  }

  /** Whatever was taken before: the clock may have been ahead. */
  async takeUntilViaWorker(taskIds: readonly string[], moment: number): Promise<void> {
    const sql = 'UPDATE threads SET last_run_at = ? WHERE id IN (SELECT value FROM json_each(?))';
    const { ok, error } = await this.#database.executeViaWorker(sql, [moment, JSON.stringify(taskIds)]);
    if (!ok) throw new Error(`The schedules could not be set right: ${error}`);
  }

  /** A run by hand takes every slot up to the moment. A later one that was taken stays so. */
  recordRun(taskId: string, takenUntil: number, dispatchedAt: number): void {
    this.#database.run(
      'UPDATE threads SET last_run_at = max(coalesce(last_run_at, 0), ?), last_dispatched_at = ? WHERE id = ?',
      takenUntil,
      dispatchedAt,
      taskId,
    );
  }
}

function toClock(row: Row): TaskClock {
  const follows = row.scheduled === null ? row.owner_scheduled !== 0 : row.scheduled !== 0;
  const schedule = storedSchedule(storedJson(row.schedule_override)) ?? storedSchedule(storedJson(row.schedule));
  return {
    taskId: String(row.id),
    ...(typeof row.assistant_id === 'string' && { assistantId: row.assistant_id }),
    title: String(row.title),
    ready: row.ready === 1,
    schedule: follows && schedule ? schedule : null,
    anchor: Math.max(Number(row.created_at), Number(row.schedule_updated_at ?? 0)),
    lastRunAt: Number(row.last_run_at ?? 0),
  };
}
