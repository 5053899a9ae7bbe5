import type { AgentPart } from '../types/agent-message.ts';
import { textOfParts } from './text-of-parts.ts';

/** A user's message as lists show it; an action is something the user did on a card, not a typed text. */
export function summarizeUserMessage(parts: readonly AgentPart[]): { content: string; isAction: boolean } {
  const shown = parts.find((part) => part.type === 'user-presentation');
  if (shown) {
    const { action, body } = shown.presentation;
    return { content: [action, body].filter(Boolean).join('\n'), isAction: true };
  }
  const text = textOfParts(parts).trim();
  const files = parts.flatMap((part) => (part.type === 'file' && part.filename ? [part.filename] : []));
  return { content: text || files.join(', '), isAction: false };
}
