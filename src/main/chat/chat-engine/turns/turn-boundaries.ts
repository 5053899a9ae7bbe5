import type { AgentMessage } from '../../../../lib/types/agent-message.ts';

/** A note about a compaction or a sub-agent in the place of a prompt. */
export function isActivityOnly({ parts }: AgentMessage): boolean {
  return (
    parts.length > 0 &&
    parts.every(({ type }) => type === 'compaction' || type === 'compaction-summary' || type === 'subagent')
  );
}

/** Whether a user message began a turn of its own, and did not only urge on the one before it or go unread. */
export function opensTurn(message: AgentMessage): boolean {
  return message.role === 'user' && message.origin !== 'orchestrator' && !isActivityOnly(message) && !message.unread;
}

/** Whether an agent has said or done something. A message may also tell only why its turn failed, or what it goes without. */
export function isAgentsWork({ role, error, parts, inlineArtifact }: AgentMessage): boolean {
  return role === 'assistant' && !inlineArtifact && (error === undefined || parts.length > 0);
}

/** The text that answers the user; work on the way to it, and what a failed turn left, is none. */
export function visibleAnswer({ role, visibility, error, parts, inlineArtifact }: AgentMessage): string {
  if (role !== 'assistant' || error || inlineArtifact || (visibility && visibility !== 'conversation')) return '';
  return parts
    .flatMap((part) => (part.type === 'text' && part.phase !== 'commentary' ? [part.text] : []))
    .join('\n')
    .trim();
}

/** What the last turn ended with; empty when its agent said nothing. */
export function finalAnswer(messages: readonly AgentMessage[]): string {
  const last = messages.slice(messages.findLastIndex(opensTurn) + 1).findLast(isAgentsWork);
  return last ? visibleAnswer(last) : '';
}
