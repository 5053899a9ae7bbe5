/*
 * Stores assistants one per row and rebuilds them from what the row holds. A single table of
 * columns drives the write, so the column names, placeholders and values of the insert come from
 * the same order. Reading goes the other way through one function, which checks nested JSON parts
 * one by one, since stored data may be damaged. The same queries serve direct reads and reads
 * through the worker, and small updates touch their own columns without rewriting the whole row.
 */
import { normalizePlanDelivery, normalizePlanPriority } from '../../../lib/assistants/reporting.ts';
import { storedSchedule } from '../../../lib/assistants/schedule.ts';
import type {
  Assistant,
  AssistantAgents,
  AssistantConnection,
  AssistantExecution,
  AssistantModelSelection,
} from '../../../lib/types/assistant.ts';
import type { Row, SqlValue } from '../../../lib/types/database.ts';
import { isRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../database.ts';
import { readRows } from '../read-rows.ts';
import { storedJson } from '../stored-json.ts';
import { unarchivedEntitySql } from './history-repo.ts';

/**
 * Absent parts become SQL NULL rather than the JSON text "null", which `coalesce` in the reporting
 * update relies on.
 */
const json = (value: unknown): SqlValue => (value == null ? null : JSON.stringify(value));

/**
 * Maps a column to the value that is written to it. `id` must stay first, because the upsert skips
 * the first name when it lists what to update. A new column also needs its line in
 * `rowToAssistant`, or it is written but never read.
 */
const COLUMNS: Record<string, (assistant: Assistant) => SqlValue | undefined> = {
  id: ({ id }) => id,
  name: ({ name }) => name,
  description: ({ description }) => description,
  scheduled: ({ scheduled }) => Number(scheduled),
  schedule_name: ({ scheduleName }) => scheduleName,
  color: ({ color }) => color,
  icon: ({ icon }) => icon,
  icon_type: ({ iconType }) => iconType,
  custom_svg: ({ customSvg }) => customSvg,
  schedule: ({ schedule }) => json(schedule),
  schedule_updated_at: ({ scheduleUpdatedAt }) => scheduleUpdatedAt,
  knowledge: ({ knowledge }) => knowledge,
  knowledge_updated_at: ({ knowledgeUpdatedAt }) => knowledgeUpdatedAt,
  connections: ({ connections }) => json(connections),
  delivery: ({ delivery }) => json(delivery),
  priority: ({ priority }) => json(priority),
  agents: ({ agents }) => json(agents),
  execution: ({ execution }) => json(execution),
  paused: ({ paused }) => Number(paused),
  pinned: ({ pinned }) => Number(pinned),
  pinned_at: ({ pinnedAt }) => pinnedAt,
  sort_order: ({ sortOrder }) => sortOrder,
  // Compared with true first, because `Number(undefined)` would be NaN; an absent flag is stored
  // as 0.
  builtin: ({ builtin }) => Number(builtin === true),
  created_at: ({ createdAt }) => createdAt,
  updated_at: ({ updatedAt }) => updatedAt,
};

const NAMES = Object.keys(COLUMNS);
const GET_SQL = 'SELECT * FROM assistants WHERE id = ?';
/**
 * Used by both the list and its state, so that the two cover the same rows.
 */
const LISTED = unarchivedEntitySql('assistant', 'assistants');
const LIST_SQL = `SELECT * FROM assistants WHERE ${LISTED} ORDER BY created_at`;
/** One row, whose `state` is another one after every change of the list. */
export const ASSISTANTS_STATE_SQL = `SELECT 'all' AS key, group_concat(id || ' ' || updated_at || ' ' || coalesce(sort_order, '')) AS state
  FROM assistants WHERE ${LISTED}`;
// An insert-or-replace would delete the old row first, and its knowledge history with it.
const UPSERT_SQL = `INSERT INTO assistants (${NAMES.join(', ')}) VALUES (${NAMES.map(() => '?').join(', ')})
  ON CONFLICT (id) DO UPDATE SET ${NAMES.slice(1)
    .map((name) => `${name} = excluded.${name}`)
    .join(', ')}`;

export class AssistantRepo {
  readonly #database: Pick<Database, 'run' | 'get' | 'all' | 'queryViaWorker'>;

  constructor(database: Pick<Database, 'run' | 'get' | 'all' | 'queryViaWorker'>) {
    this.#database = database;
  }

  get(id: string): Assistant | undefined {
    const row = this.#database.get(GET_SQL, id);
    return row && rowToAssistant(row);
  }

  async getViaWorker(id: string): Promise<Assistant | undefined> {
    return (await this.#read(GET_SQL, [id]))[0];
  }

  /** The unarchived ones, in no order that means anything. */
  list(): Assistant[] {
    // Reads on the calling thread and returns at once; the worker variant below runs the same SQL.
    return this.#database.all(LIST_SQL).map(rowToAssistant);
  }

  listViaWorker(): Promise<Assistant[]> {
    return this.#read(LIST_SQL, []);
  }

  /**
   * Replaces every column except the id, so a field missing from the assistant clears what was
   * stored, unlike in the partial updates below.
   */
  upsert(assistant: Assistant): void {
    this.#database.run(UPSERT_SQL, ...Object.values(COLUMNS).map((valueOf) => valueOf(assistant) ?? null));
  }

  delete(id: string): void {
    // The archive entry is tied to the assistant only by kind and id, so it is removed explicitly
    // and does not outlive it.
    this.#database.run("DELETE FROM archives WHERE kind = 'assistant' AND entity_id = ?", id);
    this.#database.run('DELETE FROM assistants WHERE id = ?', id);
  }

  /** Above every assistant, archived ones included; undefined when there is none. */
  topOrderKey(): number | undefined {
    // An assistant without an order of its own counts by its creation time. With one created at 1
    // and without an order, and another with order 6, the smallest is 1 and the result 0. In an
    // empty table the minimum is NULL and stays NULL after the subtraction.
    const row = this.#database.get<{ top: number | null }>(
      'SELECT min(coalesce(sort_order, created_at)) - 1 AS top FROM assistants',
    );
    return row?.top ?? undefined;
  }

  /** Off also takes the clock away, with its name and its start. */
  updateScheduled(id: string, scheduled: boolean, now: number): void {
    // Only fixed SQL is put in here, without placeholders, so the bound values are the same in
    // both cases. Switching on leaves the schedule columns as they are.
    const clock = scheduled ? '' : ', schedule = NULL, schedule_name = NULL, schedule_updated_at = NULL';
    this.#database.run(
      `UPDATE assistants SET scheduled = ?${clock}, updated_at = ? WHERE id = ?`,
      Number(scheduled),
      now,
      id,
    );
  }

  /** What is left out keeps its value. */
  updateReporting(id: string, { delivery, priority }: Pick<Assistant, 'delivery' | 'priority'>, now: number): void {
    // A part that is not given is bound as NULL, and `coalesce` then takes the column's own value.
    // So this can change a part but not clear it; the update time moves in either case.
    this.#database.run(
      'UPDATE assistants SET delivery = coalesce(?, delivery), priority = coalesce(?, priority), updated_at = ? WHERE id = ?',
      json(delivery),
      json(priority),
      now,
      id,
    );
  }

  /** Fails when the read does, so that an unreadable assistant is never taken for a missing one. */
  async #read(sql: string, params: SqlValue[]): Promise<Assistant[]> {
    return (await readRows(this.#database.queryViaWorker(sql, params), 'Assistants')).map(rowToAssistant);
  }
}

/** A part that is damaged reads as absent; the rest of the row stays usable. */
function rowToAssistant(row: Row): Assistant {
  // Flags differ in what a missing value means: `scheduled` is on unless it is exactly 0, while
  // `paused` and `pinned` are off unless exactly 1. Schedule, knowledge and connections fall back
  // to null, an empty text and an empty list; the other optional parts become undefined and are
  // dropped as keys.
  return withoutAbsent<Assistant>({
    id: String(row.id),
    name: String(row.name),
    description: textIn(row.description),
    scheduled: row.scheduled !== 0,
    scheduleName: textIn(row.schedule_name),
    color: textIn(row.color),
    icon: textIn(row.icon),
    iconType: textIn(row.icon_type),
    customSvg: textIn(row.custom_svg),
    schedule: storedSchedule(storedJson(row.schedule)) ?? null,
    scheduleUpdatedAt: numberIn(row.schedule_updated_at),
    knowledge: textIn(row.knowledge) ?? '',
    knowledgeUpdatedAt: numberIn(row.knowledge_updated_at),
    connections: connectionsIn(storedJson(row.connections)),
    delivery: normalizePlanDelivery(storedJson(row.delivery)) ?? undefined,
    priority: normalizePlanPriority(storedJson(row.priority)) ?? undefined,
    agents: agentsIn(storedJson(row.agents)),
    execution: executionIn(storedJson(row.execution)),
    paused: row.paused === 1,
    pinned: row.pinned === 1,
    pinnedAt: numberIn(row.pinned_at),
    sortOrder: numberIn(row.sort_order),
    builtin: row.builtin === 1 || undefined,
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  });
}

function connectionsIn(value: unknown): AssistantConnection[] {
  if (!Array.isArray(value)) return [];
  // Entries are judged one by one: one without a text id or label is dropped and its neighbours
  // stay. `required` is kept only as true, so false and missing read the same.
  return value.flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const { utilityId, label, kind, required, setup } = entry;
    if (typeof utilityId !== 'string' || typeof label !== 'string') return [];
    return [
      withoutAbsent<AssistantConnection>({
        utilityId,
        label,
        kind: textIn(kind),
        required: required ? true : undefined,
        setup: textIn(setup),
      }),
    ];
  });
}

function agentsIn(value: unknown): AssistantAgents | undefined {
  if (!isRecord(value)) return undefined;
  const { primary, fallbacks } = value;
  const usable = Array.isArray(fallbacks) ? fallbacks.filter(isModelSelection) : [];
  // A usable primary is returned even with no fallbacks. Without one, the fallbacks stand alone,
  // and if none of them is usable either, the whole part is absent.
  if (isModelSelection(primary)) return { primary, fallbacks: usable };
  return usable.length > 0 ? { fallbacks: usable } : undefined;
}

/**
 * Asks only that the three ids are texts; it does not check whether they name something that
 * exists.
 */
function isModelSelection(value: unknown): value is AssistantModelSelection {
  return isRecord(value) && [value['harnessId'], value['providerId'], value['modelId']].every(isText);
}

function executionIn(value: unknown): AssistantExecution | undefined {
  if (!isRecord(value)) return undefined;
  const { vantleId, vantlePath } = value;
  // The id is what makes this part usable, so without it the path is dropped too. An empty path
  // costs only itself.
  if (!isText(vantleId) || vantleId === '') return undefined;
  return { vantleId, ...(isText(vantlePath) && vantlePath !== '' && { vantlePath }) };
}

/**
 * These constants stand below the functions that use them, which works because those run only
 * after the module has loaded; a call at the top level above would fail.
 */
const isText = (value: unknown): value is string => typeof value === 'string';
const textIn = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
/**
 * Does not convert: the text "5" reads as undefined, not as 5.
 */
const numberIn = (value: unknown): number | undefined => (typeof value === 'number' ? value : undefined);
