import { appendPartDelta, mergeParts, withoutEndedCalls } from '../../lib/conversation/agent-part-merge.ts';
import type { PartDeltaEvent } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';

const TELLING_LENGTH = 16;

export type Messages = readonly AgentMessage[];
/** Messages of the running turn, as far as their parts have arrived. */
export type LiveMessages = ReadonlyMap<string, AgentMessage>;

export function withPart(live: LiveMessages, part: AgentPart, now: number): LiveMessages {
  const message = live.get(part.messageID) ?? { id: part.messageID, role: 'assistant', parts: [], createdAt: now };
  return new Map(live).set(message.id, { ...message, parts: mergeParts(message.parts, [part]) });
}

/** What a page that comes late reads of the running turn: its order holds, and what has arrived since is laid over it. */
export function withStream(live: LiveMessages, stream: readonly AgentPart[], after: number): LiveMessages {
  const next = new Map(live);
  for (const [id, parts] of Map.groupBy(stream, ({ messageID }) => messageID)) {
    const known = next.get(id);
    next.set(
      id,
      known
        ? { ...known, parts: mergeParts(parts, known.parts) }
        : { id, role: 'assistant', parts, createdAt: after + next.size + 1 },
    );
  }
  return next;
}

/** A delta without the part it belongs to is dropped: its snapshot is still to come and holds the text. */
export function withDelta(live: LiveMessages, { messageId, partId, field, delta }: PartDeltaEvent): LiveMessages {
  const message = live.get(messageId);
  if (!message) return live;
  const parts = message.parts.map((part) => (part.id === partId ? appendPartDelta(part, field, delta) : part));
  return new Map(live).set(messageId, { ...message, parts });
}

/** Deltas that came before the parts they belong to were read. What was read ends somewhere among their words. */
export function withEarlyDeltas(live: LiveMessages, deltas: readonly PartDeltaEvent[]): LiveMessages {
  let next = live;
  for (const same of Map.groupBy(deltas, ({ partId, field }) => `${field} ${partId}`).values()) {
    const [first] = same;
    const part = first && partOf(live, first);
    if (!part) continue;
    const read = first.field === 'summary' ? 'summary' in part && part.summary : 'text' in part && part.text;
    const streamed = same.map(({ delta }) => delta).join('');
    next = withDelta(next, { ...first, delta: wordsAfter(read || '', streamed) });
  }
  return next;
}

export const partOf = (live: LiveMessages, { messageId, partId }: PartDeltaEvent): AgentPart | undefined =>
  live.get(messageId)?.parts.find(({ id }) => id === partId);

function wordsAfter(read: string, streamed: string): string {
  // The log of another window may be ahead of what that sends. A few letters tell nothing: they stand in every text.
  if (streamed.length >= TELLING_LENGTH && read.includes(streamed)) return '';
  let known = streamed.length;
  while (!read.endsWith(streamed.slice(0, known))) known -= 1;
  return streamed.slice(known);
}

/** The stored conversation with the running turn laid over it, in order. */
export function mergeMessages(stored: Messages, live: LiveMessages): Messages {
  if (!live.size) return stored;
  const byId = new Map(stored.map((message) => [message.id, message]));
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
        : { ...message, createdAt: Math.max(message.createdAt, timeAfterEarlier(stored, message)) },
    );
  }
  return [...byId.values()].sort(inOrder);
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
