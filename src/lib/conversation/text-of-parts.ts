import type { AgentPart } from '../types/agent-message.ts';

/** What is said in words, without tools, files and thoughts. */
export function textOfParts(parts: readonly AgentPart[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
}
