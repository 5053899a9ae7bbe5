import { parseRecord } from '../formats/parse-json.ts';
import type { Assistant, AssistantConnection, AssistantPatch } from '../types/assistant.ts';
import type { AssistantSchedule } from '../types/assistant-schedule.ts';
import type { Utility } from '../types/utility.ts';
import { isRecord, type UnknownRecord } from '../validation.ts';
import { assistantKnowledgeComplete } from './assistant.ts';
import { KNOWLEDGE_BLOCK, PLAN_BLOCK } from './contract.ts';
import { normalizePlanDelivery, normalizePlanPriority } from './reporting.ts';
import { canonicalTimes, scheduleIsActive, storedSchedule } from './schedule.ts';

/** What an agent presents at the end of an interview, for the user to save. */
export interface AssistantRecap {
  /** In plain language, without the blocks. */
  rundown: string;
  /** The complete instructions, in Markdown. */
  knowledge: string;
  /** As the agent wrote it. */
  plan: UnknownRecord;
}

interface Fence {
  line: number;
  mark: string;
}

/** Undefined for an answer that presents no assistant, or not yet the whole of it. */
export function readAssistantRecap(text: string): AssistantRecap | undefined {
  const lines = text.split('\n');
  const knowledge = openingOf(lines, KNOWLEDGE_BLOCK);
  const plan = openingOf(lines, PLAN_BLOCK, true);
  if (!knowledge || !plan || plan.line < knowledge.line) return undefined;
  // Instructions may hold blocks of their own, so theirs ends with the last mark before the plan.
  const knowledgeEnd = lines.findLastIndex(
    (line, index) => index > knowledge.line && index < plan.line && closes(line, knowledge),
  );
  const planEnd = lines.findIndex((line, index) => index > plan.line && closes(line, plan));
  if (knowledgeEnd === -1 || planEnd === -1) return undefined;
  const written = parseRecord(lines.slice(plan.line + 1, planEnd).join('\n'));
  const instructions = lines.slice(knowledge.line + 1, knowledgeEnd).join('\n');
  if (!written || instructions.trim() === '') return undefined;
  return {
    rundown: [...lines.slice(0, knowledge.line), ...lines.slice(planEnd + 1)].join('\n').trim(),
    knowledge: instructions,
    plan: written,
  };
}

/** What saving the recap changes. A connection is linked to the entry of the library that it names. */
export function patchOfRecap(
  { knowledge, plan }: AssistantRecap,
  stored: Pick<Assistant, 'scheduled'>,
  library: readonly Pick<Utility, 'id' | 'name' | 'kind'>[],
): AssistantPatch {
  const { name, scheduled, scheduleName, connections } = plan;
  const written = storedSchedule(plan['schedule']);
  // One whose times the app can't read would never run, in place of one that does.
  const schedule = scheduleIsActive(written) ? written : undefined;
  const runsByClock = typeof scheduled === 'boolean' ? scheduled : schedule !== undefined || stored.scheduled;
  const delivery = normalizePlanDelivery(plan['delivery']);
  const priority = normalizePlanPriority(plan['priority']);
  return {
    knowledge,
    ...(isText(name) && { name: name.trim() }),
    scheduled: runsByClock,
    ...(runsByClock && isText(scheduleName) && { scheduleName: scheduleName.trim() }),
    // A clock that the user wants but has not set yet leaves the old one as it is.
    ...(runsByClock && schedule && { schedule: { ...schedule, times: canonicalTimes(schedule.times) } }),
    ...(Array.isArray(connections) && {
      connections: connections.flatMap((connection: unknown) => connectionOf(connection, library)),
    }),
    ...(delivery && { delivery }),
    ...(priority && { priority }),
  };
}

/** The clock that the recap leaves its assistant with; null for one that runs only when it is asked. */
export function scheduleOfRecap(recap: AssistantRecap, assistant: Assistant): AssistantSchedule | null {
  const { scheduled, schedule = assistant.schedule } = patchOfRecap(recap, assistant, []);
  return scheduled ? schedule : null;
}

/** It was saved, or what it names was changed since, which an old recap must not undo. */
export function recapIsSettled(recap: AssistantRecap, presentedAt: number, assistant: Assistant): boolean {
  const { knowledge, knowledgeUpdatedAt = 0, schedule, scheduleUpdatedAt = 0, updatedAt } = assistant;
  if (!assistantKnowledgeComplete(assistant)) return false;
  if (knowledgeUpdatedAt > presentedAt) return true;
  if (knowledge.trim() !== recap.knowledge.trim()) return false;
  const isOnClock = JSON.stringify(scheduleOfRecap(recap, assistant)) === JSON.stringify(schedule);
  return (isOnClock ? updatedAt : scheduleUpdatedAt) > presentedAt;
}

function connectionOf(
  value: unknown,
  library: readonly Pick<Utility, 'id' | 'name' | 'kind'>[],
): AssistantConnection[] {
  if (!isRecord(value) || !isText(value['name'])) return [];
  const { utilityId, setup } = value;
  const label = value['name'].trim();
  const linked =
    library.find(({ id }) => id === utilityId) ??
    library.find(({ name }) => name.trim().toLowerCase() === label.toLowerCase());
  if (linked) return [{ utilityId: linked.id, label, kind: linked.kind }];
  return [
    {
      utilityId: isText(utilityId) ? utilityId.trim() : '',
      label,
      required: true,
      ...(isText(setup) && { setup: setup.trim() }),
    },
  ];
}

function openingOf(lines: readonly string[], label: string, last = false): Fence | undefined {
  const marks = lines.map((line) => /^(`{3,}|~{3,})\s*([\w-]+)\s*$/.exec(line.trimEnd()));
  const isOpening = (found: RegExpExecArray | null) => found?.[2]?.toLowerCase() === label;
  const line = last ? marks.findLastIndex(isOpening) : marks.findIndex(isOpening);
  const mark = marks[line]?.[1];
  return mark === undefined ? undefined : { line, mark };
}

function closes(line: string, { mark }: Fence): boolean {
  const text = line.trimEnd();
  return text.length >= mark.length && text === mark.charAt(0).repeat(text.length);
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
