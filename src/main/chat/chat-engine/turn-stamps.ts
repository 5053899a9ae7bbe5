import { windowCoversOutput } from '../../../lib/generation-rate.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import { GenerationClock } from './generation-clock.ts';

/** Takes the time of everything a model writes. Called with every event of a driver. */
export function noteGeneration(clock: GenerationClock, event: AgentEvent, at = Date.now()): void {
  switch (event.type) {
    case 'message.part.delta':
      return clock.noteDelta(GenerationClock.key(event.sessionId, event.messageId), at, event.partId, event.delta.length);
    case 'message.part.updated': {
      const written = writtenCharacters(event.part);
      if (written !== undefined) clock.noteSnapshot(GenerationClock.key(event.sessionId, event.part.messageID), at, event.part.id, written);
      return;
    }
    case 'usage.updated':
    case 'message.completed': {
      const key = GenerationClock.key(event.sessionId, event.messageId);
      if (event.tokens) clock.noteReported(key, event.tokens.output, at);
      if (event.type === 'message.completed') clock.completeRequest(key, at);
      return;
    }
    case 'session.idle': return clock.settleSession(event.sessionId, at);
    default:
  }
}

/** Keeps with each answer how long the model wrote it, where that is known. */
export function applyGenerationStamps(clock: GenerationClock, sessionId: string, messages: readonly AgentMessage[]): void {
  for (const message of messages) {
    if (message.role !== 'assistant' || message.generationMs !== undefined) continue;
    const sample = clock.sample(GenerationClock.key(sessionId, message.id));
    if (!sample || sample.activeMs <= 0 || sample.reportedIncomplete || !windowCoversOutput(sample)) continue;
    message.generationMs = Math.round(sample.activeMs);
  }
}

/** A tool's results are not the model's words, but the call is. */
function writtenCharacters(part: AgentPart): number | undefined {
  if (part.type === 'text' || part.type === 'reasoning') return part.text.length;
  if (part.type !== 'tool' || (part.state.status !== 'pending' && part.state.status !== 'running')) return undefined;
  return JSON.stringify(part.state.input ?? '').length;
}
