/*
 * Turns the text that instances leave for each other into typed values: an instance's entry, and
 * the designation of an owner. Missing identity or time numbers make the whole text undefined, but
 * a damaged notice inside an entry is dropped alone. Thread batches go through the same check as
 * those that arrive over the bus.
 */
import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';
import type { CheckpointUpdatedEvent } from '../../lib/types/agent-event.ts';
import { parseThreadBatch } from './instance-bus-frame.ts';
import type { ThreadChangeBatch } from './instance-bus-frame.ts';

/** What one running instance tells the others on its configuration root. */
export interface InstanceEntry {
  pid: number;
  /** The oldest instance does the work that runs once per configuration root. */
  startedAt: number;
  lastHeartbeat: number;
  /** The same for one installed app across restarts and updates. */
  instanceKey: string;
  /** The threads whose cards it shows. */
  askingThreads?: string[];
  checkpointEvents?: CheckpointNotice[];
  threadEvents?: ThreadChangeBatch[];
}

export interface CheckpointNotice {
  id: string;
  emittedAt: number;
  event: CheckpointUpdatedEvent;
}

/** The user's wish which app does the scheduled work. */
export interface OwnerDesignation {
  pid: number;
  instanceKey?: string;
  assignedAt: number;
}

export function parseEntry(text: string): InstanceEntry | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const { pid, startedAt, lastHeartbeat, instanceKey, askingThreads } = value;
  const { checkpointEvent, checkpointEvents, threadEvent, threadEvents } = value;
  // Without these three numbers nobody could tell which instance this is, how old it is or when it
  // last gave a sign.
  if (typeof pid !== 'number' || typeof startedAt !== 'number' || typeof lastHeartbeat !== 'number') return undefined;
  // Joins the list with the single latest notice, which comes last. An entry with only
  // `checkpointEvent` gives a list of one, and an absent latest is an `undefined` that the parsers
  // below drop. A notice present in both places comes out twice, with the same id.
  const all = (list: unknown, latest: unknown): unknown[] => [...(Array.isArray(list) ? list : []), latest];
  return {
    pid,
    startedAt,
    lastHeartbeat,
    instanceKey: typeof instanceKey === 'string' ? instanceKey : 'unknown',
    ...(Array.isArray(askingThreads) && { askingThreads: askingThreads.filter((id) => typeof id === 'string') }),
    checkpointEvents: all(checkpointEvents, checkpointEvent).flatMap((notice) => parseCheckpointNotice(notice) ?? []),
    threadEvents: all(threadEvents, threadEvent).flatMap((batch) => parseThreadBatch(batch) ?? []),
  };
}

export function parseDesignation(text: string): OwnerDesignation | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const { pid, instanceKey, assignedAt } = value;
  if (typeof pid !== 'number' || typeof assignedAt !== 'number') return undefined;
  // An empty key is left out, so that readers meet one form of "no key" instead of two.
  return { pid, assignedAt, ...(typeof instanceKey === 'string' && instanceKey !== '' && { instanceKey }) };
}

function parseCheckpointNotice(value: unknown): CheckpointNotice | undefined {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.emittedAt !== 'number' || !isRecord(value.event))
    return undefined;
  const { type, sessionId, projectId, threadId, checkpointId } = value.event;
  if (type !== 'checkpoint.updated' || typeof sessionId !== 'string' || typeof projectId !== 'string') return undefined;
  if (typeof threadId !== 'string' || typeof checkpointId !== 'string') return undefined;
  // The event is rebuilt from the five checked fields, so nothing unchecked travels on with it.
  return { id: value.id, emittedAt: value.emittedAt, event: { type, sessionId, projectId, threadId, checkpointId } };
}
