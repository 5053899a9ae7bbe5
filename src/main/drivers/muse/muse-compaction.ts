/*
 * Builds the recap that stands in for a conversation once it is compacted, without asking a model.
 * Messages are reduced to their written words, joined with role labels and cut to the last part
 * that fits. The summary made of this goes into a compaction part, which is returned as a finished
 * message together with its events. Earlier recaps are read back as words, so repeated compaction
 * carries them on as far as the limit allows.
 */
import { lastText } from '../../../lib/text-bounds.ts';
import type { AgentMessage, AgentPart, CompactionPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { RunMessage } from '../headless/run-message.ts';

const MAX_TRANSCRIPT_LENGTH = 12_000;
const BEGINNING_GONE = '[The beginning of the conversation is left out.]\n';

/** A message from which the next recap of the conversation starts. */
export function compactionResult(
  sessionId: string,
  messageId: string,
  compaction: Pick<CompactionPart, 'auto' | 'overflow' | 'summary'>,
  fields: Partial<AgentMessage> = {},
): CliParseResult {
  const message = new RunMessage(sessionId, messageId);
  const part = { id: `${messageId}:compaction`, messageID: messageId, type: 'compaction', ...compaction } as const;
  const { events = [] } = message.put(part);
  // The part's own events come before the completion, so a listener has the recap by the time the
  // message is reported as done.
  return {
    messages: [message.snapshot(fields)],
    events: [...events, { type: 'message.completed', sessionId, messageId, compaction: true }],
  };
}

/** Zado Code keeps no history that it could summarise, so the end of the conversation stands for all of it. */
export function endOfTranscript(messages: readonly AgentMessage[]): string {
  // A user's "Mend it" and the answer "Done" become "USER: Mend it", an empty line and "ASSISTANT:
  // Done". Messages without words, such as those with nothing but tool calls, leave no entry.
  const entries = messages.flatMap(({ role, parts }) => {
    const text = parts.flatMap(wordsOf).join('\n').trim();
    return text ? [`${role === 'user' ? 'USER' : 'ASSISTANT'}: ${text}`] : [];
  });
  return lastText(entries.join('\n\n'), MAX_TRANSCRIPT_LENGTH, BEGINNING_GONE);
}

/**
 * The count covers messages without words too. If none has words, the empty transcript is filtered
 * out and the first sentence stands alone.
 */
export function buildLocalCompactionSummary(messages: readonly AgentMessage[]): string {
  return [
    `Manual compaction of ${messages.length} messages. Older context summarized below; the next turn replays only this summary plus suffix per summary-preserved-suffix/v1.`,
    endOfTranscript(messages),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function wordsOf(part: AgentPart): string[] {
  if (part.type === 'text') return [part.text];
  const prior = part.type === 'compaction' ? part.summary : part.type === 'compaction-summary' ? part.text : undefined;
  return prior?.trim() ? [`[Prior compaction] ${prior.trim()}`] : [];
}
