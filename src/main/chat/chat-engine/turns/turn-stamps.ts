/*
 * Copies measured writing times from a `GenerationClock` onto the assistant messages of a session,
 * changing the messages in place.
 */
import { GenerationClock } from '../../../../lib/conversation/generation-clock.ts';
import { windowCoversOutput } from '../../../../lib/conversation/generation-rate.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';

/** Keeps with each answer how long the model wrote it, where that is known. */
export function applyGenerationStamps(
  clock: GenerationClock,
  sessionId: string,
  messages: readonly AgentMessage[],
): void {
  for (const message of messages) {
    // An answer that has its time keeps it, so a repeated pass over the same messages alters
    // nothing.
    if (message.role !== 'assistant' || message.generationMs !== undefined) continue;
    const sample = clock.sample(GenerationClock.key(sessionId, message.id));
    if (!sample || sample.activeMs <= 0 || sample.reportedIncomplete || !windowCoversOutput(sample)) continue;
    message.generationMs = Math.round(sample.activeMs);
  }
}
