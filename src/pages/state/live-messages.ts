import { appendPartDelta, mergeParts, withoutEndedCalls } from '../../lib/conversation/agent-part-merge.ts';
import type { PartDeltaEvent } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';

export type Messages = readonly AgentMessage[];
/** Messages of the running turn, as far as their parts have arrived. */
export type LiveMessages = ReadonlyMap<string, AgentMessage>;

export function withPart(live: LiveMessages, part: AgentPart, now: number): LiveMessages {
  const message = live.get(part.messageID) ?? { id: part.messageID, role: 'assistant', parts: [], createdAt: now };
  return new Map(live).set(message.id, { ...message, parts: mergeParts(message.parts, [part]) });
}

/** What the log tells of a turn that began at that time. */
export interface LoggedTurn {
  parts: readonly AgentPart[];
  after: number;
  /** When each message began, as far as the log tells. */
  begunAt?: Readonly<Record<string, unknown>>;
}

/**
 * What a page that comes late reads of the work under way, oldest turn first. One turn may tell the end of a call that began
 * in the turn before. The log's order holds, and what has arrived since is laid over it.
 */
export function withStream(live: LiveMessages, turns: readonly LoggedTurn[]): LiveMessages {
  const logged = new Map<string, AgentMessage>();
  for (const { parts, after, begunAt } of turns)
    for (const [id, news] of Map.groupBy(parts, ({ messageID }) => messageID)) {
      const createdAt = Math.max(after + logged.size + 1, Number(begunAt?.[id] ?? 0));
      const message = logged.get(id) ?? { id, role: 'assistant', parts: [], createdAt };
      logged.set(id, { ...message, parts: mergeParts(message.parts, news) });
    }
  const next = new Map(live);
  for (const [id, message] of logged) {
    const known = live.get(id);
    next.set(id, known ? { ...known, parts: mergeParts(message.parts, known.parts) } : message);
  }
  return next;
}

/**
 * A delta without the part it belongs to is dropped: its snapshot is still to come and holds the text. What was read of
 * the part may be ahead of it.
 */
export function withDelta(live: LiveMessages, event: PartDeltaEvent): LiveMessages {
  const message = live.get(event.messageId);
  if (!message) return live;
  const parts = message.parts.map((part) => (part.id === event.partId ? withWords(part, event) : part));
  return new Map(live).set(message.id, { ...message, parts });
}

function withWords(part: AgentPart, { field, delta, at }: PartDeltaEvent): AgentPart {
  const known = (field === 'summary' ? 'summary' in part && part.summary : 'text' in part && part.text) || '';
  return appendPartDelta(part, field, delta.slice(Math.max(0, known.length - (at ?? known.length))));
}

export const hasPart = (live: LiveMessages, { messageId, partId }: PartDeltaEvent): boolean =>
  live.get(messageId)?.parts.some(({ id }) => id === partId) ?? false;

/** The stored conversation with the running turn laid over it, in order. */
export function mergeMessages(stored: Messages, live: LiveMessages): Messages {
  if (!live.size) return stored;
  const byId = new Map(stored.map((message) => [message.id, message]));
  const setBack = clockSetBack(stored, live);
  for (const message of live.values()) {
    const known = byId.get(message.id);
    byId.set(
      message.id,
      known
        ? {
            ...known,
            parts:
              known.role === 'user'
                ? known.parts
                : mergeParts(known.parts, withoutEndedCalls(message.parts, known.parts)),
          }
        : { ...message, createdAt: Math.max(message.createdAt + setBack, timeAfterEarlier(stored, message)) },
    );
  }
  return [...byId.values()].sort(inOrder);
}

/** By how much the running turn seems older than what is stored before it. */
function clockSetBack(stored: Messages, live: LiveMessages): number {
  const last = stored.at(-1)?.createdAt ?? 0;
  if (last <= Date.now() + 1) return 0;
  return Math.max(0, last + 1 - Math.min(...live.values().map(({ createdAt }) => createdAt)));
}

/** What was sent before it may have been stored later than it was sent. */
function timeAfterEarlier(stored: Messages, { id, role }: AgentMessage): number {
  const earlier = role === 'user' && stored.findLast((message) => message.origin === 'user' && message.id < id);
  return earlier ? earlier.createdAt + 1 : 0;
}

export function inOrder(a: AgentMessage, b: AgentMessage): number {
  return a.createdAt - b.createdAt || (a.id < b.id ? -1 : Number(a.id > b.id));
}

/** A freshly read newest page takes the place of everything from its first message on, and of all where none is older. */
export function withNewestPage(known: Messages, page: Messages, hasOlder: boolean): Messages {
  const first = page[0];
  if (!first || !hasOlder) return page;
  // A message that waited stands where it was read.
  const moved = new Set(page.map(({ id }) => id));
  return [...known.filter((message) => inOrder(message, first) < 0 && !moved.has(message.id)), ...page];
}
