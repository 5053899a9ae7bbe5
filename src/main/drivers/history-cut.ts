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
  /** It goes with the entry that follows. */
  leads?: boolean;
  /** Of all that came before, the model has read this alone since. */
  isSummary?: boolean;
}

/**
 * What a copy of the conversation is to have. Nothing when the record can't be cut there: a summary has taken in what goes, it
 * lacks something that was said, or a message that goes had been retold in one that stays.
 */
export function cutEntries<Entry extends NativeEntry>(
  entries: readonly Entry[],
  { messages, kept }: HistoryCut,
  summarized: readonly string[] = [],
): { entries: Entry[]; summarized: string[] } | undefined {
  const last = entries.findLastIndex(({ messageId }) => messageId !== undefined && kept.has(messageId));
  const summary = Math.max(
    0,
    entries.findLastIndex(({ isSummary }, index) => isSummary && index < last),
  );
  const idsOf = (list: readonly Entry[]) => list.flatMap(({ messageId }) => messageId ?? []);
  const taken = [...new Set([...summarized, ...idsOf(entries.slice(0, summary))])];
  if (last < 0 || taken.some((id) => !kept.has(id))) return undefined;

  const found = new Set([...summarized, ...idsOf(entries)]);
  let isRetoldIn: string | undefined;
  for (const { id, role, ...message } of messages.toReversed()) {
    if (!found.has(id) && wasSaid({ id, role, ...message }) && !(kept.has(id) && kept.has(isRetoldIn ?? '')))
      return undefined;
    if (found.has(id) && role === 'user') isRetoldIn = id;
  }

  const owners: (string | undefined)[] = [];
  for (const { messageId } of entries) owners.push(messageId ?? owners.at(-1));
  for (const [index, { leads }] of [...entries.entries()].toReversed())
    if (leads && index + 1 < owners.length) owners[index] = owners[index + 1];
  const isKept = (entry: Entry, index: number) =>
    index >= summary && (entry.isSummary ? index === summary : kept.has(owners[index] ?? ''));
  return { entries: entries.filter(isKept), summarized: taken };
}

/** Not what the app put there, nor what no agent has read. */
function wasSaid({ id, visibility = 'conversation', unread, parts }: AgentMessage): boolean {
  const hasWords = parts.some((part) => part.type === 'text' && part.text.trim() !== '');
  return visibility === 'conversation' && !unread && hasWords && !id.startsWith(INLINE_ARTIFACT_ID_PREFIX);
}
