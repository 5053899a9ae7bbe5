import { parseJson } from '../../lib/formats/parse-json.ts';
import type { EngineEvent } from '../../lib/types/agent-event.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';

export const BUS_PROTOCOL_VERSION = 1;

export interface ChangedThread {
  projectId: Thread['projectId'];
  threadId: Thread['id'];
}

/** Threads that one instance changed, for the others to read again. A batch counts once, whichever way it arrives. */
export interface ThreadChangeBatch {
  id: string;
  emittedAt: number;
  rows: ChangedThread[];
  drafts: ChangedThread[];
  messages: ChangedThread[];
  deleted: ChangedThread[];
}

export interface RemoteAgentEvent {
  /** Empty when the sender could not tell whose session it is. */
  projectId: string;
  threadId: string;
  event: EngineEvent;
  /** The sender's process id. */
  from: number;
  seq: number;
}

type BusFrame =
  | { kind: 'agent'; remote: RemoteAgentEvent }
  | { kind: 'threads'; from: number; seq: number; batch: ThreadChangeBatch };

/** What paints a conversation crosses, and that the person is there: another instance can't answer for a session it does not run. */
const RENDER_ONLY = new Set<string>([
  'message.part.updated',
  'message.part.delta',
  'message.completed',
  'usage.updated',
  'session.status',
  'session.idle',
  'session.error',
  'steer.held',
  'steer.delivered',
  'steer.released',
  'steer.discarded',
  'thread.error',
  'checkpoint.updated',
  'checkpoint.liveUpdated',
  'user.active',
] satisfies EngineEvent['type'][]);

export function isRemoteRenderEvent(event: unknown): event is EngineEvent {
  return isRecord(event) && typeof event.type === 'string' && RENDER_ONLY.has(event.type);
}

/** One received line; nothing for one that is damaged, of another version or this process's own. */
export function parseFrame(line: string, localPid: number): BusFrame | undefined {
  const frame = parseJson(line);
  if (!isRecord(frame) || frame.v !== BUS_PROTOCOL_VERSION) return undefined;
  const { from, kind = 'agent', event } = frame;
  if (typeof from !== 'number' || from === localPid) return undefined;
  const seq = typeof frame.seq === 'number' ? frame.seq : 0;
  if (kind === 'threads') {
    const batch = parseThreadBatch(frame.batch);
    return batch && { kind, from, seq, batch };
  }
  if (kind !== 'agent' || !isRemoteRenderEvent(event)) return undefined;
  return {
    kind,
    remote: { projectId: textOrEmpty(frame.projectId), threadId: textOrEmpty(frame.threadId), event, from, seq },
  };
}

export function parseThreadBatch(value: unknown): ThreadChangeBatch | undefined {
  if (!isRecord(value) || typeof value.id !== 'string' || value.id === '' || typeof value.emittedAt !== 'number')
    return undefined;
  const { id, emittedAt, rows, messages, deleted, drafts } = value;
  if (!Array.isArray(rows) || !Array.isArray(messages) || !Array.isArray(deleted)) return undefined;
  return { id, emittedAt, rows, drafts: Array.isArray(drafts) ? drafts : [], messages, deleted };
}

function textOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
