/*
 * Turns a conversation into headed text blocks for prompts, one with its decisions and one with a
 * length-limited transcript.
 */
import { formatConversationTranscript, formatInterviewDecisions } from '../../../lib/conversation/history-recap.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';

const MAX_TRANSCRIPT = 80_000;

/** Prompts call the block by this heading. Empty when nothing was decided. */
export function decisionsBlock(messages: readonly AgentMessage[]): string {
  const decisions = formatInterviewDecisions(messages);
  return decisions && `Authoritative interview decisions:\n${decisions}`;
}

export function transcriptBlock(messages: readonly AgentMessage[]): string {
  const transcript = formatConversationTranscript(messages, { maxCharacters: MAX_TRANSCRIPT });
  // An empty transcript is returned as it is, so no heading appears with nothing below it.
  return transcript && `Conversation context:\n${transcript}`;
}
