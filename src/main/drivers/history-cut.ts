import { isClearance } from '../../lib/conversation/asks.ts';
import { type AgentMessage, INLINE_ARTIFACT_ID_PREFIX } from '../../lib/types/agent-message.ts';

/** What stays of a thread when its agent is to go back, or another thread goes on from there. */
export interface HistoryCut {
  /** The whole conversation. */
  messages: readonly AgentMessage[];
  /** The ids of what stays. */
  kept: ReadonlySet<string>;
}

/** An entry of the harness's own record of a conversation. */
export interface NativeEntry {
  /** The message of the thread that it belongs to; without one it goes with the entry before. */
  messageId?: string | undefined;
  /** Words of the user's. */
  isPrompt?: boolean;
  /** It goes with the entry that follows. */
  leads?: boolean;
  /** Of all that came before, the model reads this alone from here on. What follows without a message belongs to it. */
  isSummary?: boolean;
}

/**
 * What a copy of the conversation is to have. A summary goes with the first message that it has taken in and that goes; the words
 * are then read again. Nothing when the record can't be cut there: it lacks something that was said, or a message that goes had
 * been retold in one that stays.
 */
export function cutEntries<Entry extends NativeEntry>(
  entries: readonly Entry[],
  { messages, kept }: HistoryCut,
  own: readonly AgentMessage[] = [],
): Entry[] | undefined {
  const thread = new Set(messages.map(({ id }) => id));
  const idOf = ({ messageId }: Entry) => (messageId !== undefined && thread.has(messageId) ? messageId : undefined);
  const found = new Set(entries.flatMap((entry) => idOf(entry) ?? []));
  const heard = new Set(own.map(({ id }) => id));
  const hasNamelessPrompts = entries.some((entry) => entry.isPrompt && idOf(entry) === undefined);
  // What the user has had it forget needs to be in no record.
  const cleared = own.findLastIndex((message) => isClearance(message) && kept.has(message.id));
  const forgotten = new Set(own.slice(0, Math.max(cleared, 0)).map(({ id }) => id));
  const known = messages.filter(({ id }) => !forgotten.has(id));
  if (!canBeCut(found, { messages: known, kept }, { heard, hasNamelessPrompts }) || found.isDisjointFrom(kept))
    return undefined;

  const firstGone = entries.findIndex((entry) => idOf(entry) !== undefined && !kept.has(idOf(entry) ?? ''));
  const stays: boolean[] = [];
  for (const [index, entry] of entries.entries()) {
    const id = idOf(entry);
    const isWhole = firstGone === -1 || index < firstGone;
    stays.push(entry.isSummary ? isWhole : id === undefined ? (stays.at(-1) ?? true) : kept.has(id));
  }
  for (let index = entries.length - 2; index >= 0; index -= 1)
    if (entries[index]?.leads) stays[index] = stays[index + 1] === true;
  return entries.filter((_, index) => stays[index]);
}

/**
 * Whether a session that holds these messages can forget just those that go. What it never heard of was retold in the next prompt
 * that it holds: that stays with all of it, or can't be taken apart.
 */
export function canBeCut(
  found: ReadonlySet<string>,
  { messages, kept }: HistoryCut,
  { heard = new Set(), hasNamelessPrompts = false }: { heard?: ReadonlySet<string>; hasNamelessPrompts?: boolean } = {},
): boolean {
  let retoldIn = '';
  const isToldOf = (id: string) => !kept.has(id) && kept.has(retoldIn);
  for (const message of messages.toReversed()) {
    const { id, role } = message;
    if (found.has(id)) {
      if (role === 'user') retoldIn = id;
    } else if (!heard.has(id)) {
      if (wasSaid(message) && !(kept.has(id) && kept.has(retoldIn))) return false;
      // The harness may keep nothing of a prompt that came to nothing, nor of an answer that was cut off: the next prompt tells both.
    } else if (wasSaid(message) && (isToldOf(id) || (role === 'user' && (hasNamelessPrompts || kept.has(id)))))
      return false;
  }
  return true;
}

/** Not what the app put there, nor what no agent has read. */
function wasSaid({ id, visibility = 'conversation', unread, parts }: AgentMessage): boolean {
  const hasWords = parts.some((part) => part.type === 'text' && part.text.trim() !== '');
  return visibility === 'conversation' && !unread && hasWords && !id.startsWith(INLINE_ARTIFACT_ID_PREFIX);
}
