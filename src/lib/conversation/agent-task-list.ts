import { parseRecord } from '../formats/parse-json.ts';
import { isTodoToolPart, normalizeInteractionName } from './tool-names.ts';
import type { AgentMessage, ToolPart } from '../types/agent-message.ts';
import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';

export type TaskStatus = 'pending' | 'in_progress' | 'completed';

export interface AgentTaskItem {
  id: string;
  label: string;
  status: TaskStatus;
}

/** An agent's plan as its harness's task tools tell it. */
export interface AgentTaskList {
  items: AgentTaskItem[];
  /** Equal for lists that show the same. */
  signature: string;
}

/** By task id, in the order of the list. */
export type TaskMap = Map<string, AgentTaskItem>;

const LIST_FIELDS = [
  'todos',
  'todo_list',
  'todoList',
  'checklist',
  'plan',
  'plan_update',
  'planUpdate',
  'items',
  'tasks',
  'steps',
] as const;
const WRAPPER_FIELDS = ['input', 'arguments', 'payload', 'data'] as const;
const LABEL_FIELDS = ['content', 'step', 'text', 'title', 'task', 'name', 'label', 'summary', 'description'] as const;
/** Some harnesses tell the new task's id in words alone. */
const CREATED_TASK = /^Task #(\S+) created/;
/** Cancelled work no longer runs, so it is over. */
const COMPLETED_WORDS: ReadonlySet<string> = new Set(['completed', 'complete', 'done', 'cancelled', 'canceled']);
const ACTIVE_WORDS: ReadonlySet<string> = new Set(['in_progress', 'inprogress', 'active', 'running', 'doing']);

/** The task list of the current turn; null when it has none or nothing of it is left to do. */
export function latestAgentTodo(messages: readonly AgentMessage[]): AgentTaskList | null {
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const tasks: TaskMap = new Map();
  for (const part of turn.flatMap(({ role, parts }) => (role === 'assistant' ? parts : []))) {
    if (isTodoToolPart(part)) applyTodoPart(tasks, part);
  }
  const items = [...tasks.values()];
  if (items.every(({ status }) => status === 'completed')) return null;
  return { items, signature: items.map(({ id, status, label }) => `${id}:${status}:${label}`).join('|') };
}

export function applyTodoPart(tasks: TaskMap, part: ToolPart): void {
  const name = normalizeInteractionName(part.tool);
  const { input, output } = part.state;
  if (name.endsWith('taskcreate')) return applyTaskCreate(tasks, part);
  if (name.endsWith('taskupdate')) return applyTaskUpdate(tasks, input);
  // A call that is still being written holds no list, and must not clear the one there is.
  const items = name.endsWith('tasklist')
    ? output
      ? parseTodoItems({}, output)
      : null
    : parseTodoItems(input, output);
  if (!items) return;
  tasks.clear();
  for (const item of items) tasks.set(item.id, item);
}

function applyTaskCreate(tasks: TaskMap, { callID, state }: ToolPart): void {
  const output = parseRecord(state.output ?? '') ?? {};
  const created = isRecord(output['task']) ? output['task'] : {};
  const id =
    firstText(created, 'id') ??
    firstText(output, 'id') ??
    CREATED_TASK.exec(state.output ?? '')?.[1] ??
    firstText(state.input, 'taskId', 'task_id') ??
    callID;
  const label = firstText(created, 'subject') ?? firstText(state.input, 'subject', 'activeForm', 'description');
  if (!label) return;
  // Until its result came, the task was known by its call.
  if (id !== callID) tasks.delete(callID);
  tasks.set(id, { id, label, status: normalizeStatus(state.input) });
}

function applyTaskUpdate(tasks: TaskMap, input: UnknownRecord): void {
  const id = firstText(input, 'taskId', 'task_id', 'id');
  if (!id) return;
  const status = firstText(input, 'status', 'state')?.toLowerCase();
  if (status === 'deleted') {
    tasks.delete(id);
    return;
  }
  const held = tasks.get(id);
  const label = firstText(input, 'subject', 'activeForm', 'description') ?? held?.label;
  if (label) tasks.set(id, { id, label, status: status ? normalizeStatus(input) : (held?.status ?? 'pending') });
}

/** Null when there is no list at all; an empty one is a list. */
export function parseTodoItems(input: UnknownRecord, output?: string): AgentTaskItem[] | null {
  const list = findTodoArray(input) ?? findTodoArray(parseRecord(output ?? '') ?? {});
  return list?.flatMap((entry, index) => taskItem(entry, index) ?? []) ?? null;
}

function findTodoArray(record: UnknownRecord): unknown[] | undefined {
  for (const field of LIST_FIELDS) {
    const value = record[field];
    if (Array.isArray(value)) return value;
  }
  for (const field of WRAPPER_FIELDS) {
    const value = record[field];
    const list = isRecord(value) ? findTodoArray(value) : undefined;
    if (list) return list;
  }
  return undefined;
}

function normalizeStatus(record: UnknownRecord): TaskStatus {
  if ([record['completed'], record['done'], record['cancelled'], record['canceled']].includes(true)) return 'completed';
  const word =
    firstText(record, 'status', 'state')
      ?.toLowerCase()
      .replace(/[\s-]+/g, '_') ?? '';
  if (COMPLETED_WORDS.has(word)) return 'completed';
  return ACTIVE_WORDS.has(word) ? 'in_progress' : 'pending';
}

function taskItem(entry: unknown, index: number): AgentTaskItem | undefined {
  if (typeof entry === 'string' && entry.trim() !== '')
    return { id: `todo-${index}`, label: entry.trim(), status: 'pending' };
  if (!isRecord(entry)) return undefined;
  const label = firstText(entry, ...LABEL_FIELDS);
  return label
    ? { id: firstText(entry, 'id', 'key') ?? `todo-${index}-${label}`, label, status: normalizeStatus(entry) }
    : undefined;
}

function firstText(record: UnknownRecord, ...fields: string[]): string | undefined {
  return fields
    .map((field) => record[field])
    .find((value): value is string => typeof value === 'string' && value.trim() !== '');
}
