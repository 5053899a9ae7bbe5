import type { AgentPart, ReasoningPart, ToolPart } from '../types/agent-message.ts';

/**
 * Drivers report a part both as snapshots and as appended text. Whoever assembles a stream does it here, so that a
 * transcript comes out the same everywhere. No argument is ever changed.
 */

/**
 * The part after a snapshot of it arrived. A snapshot that is cut short never wipes text the user has watched stream, unless
 * that is taken back.
 */
export function mergeStreamedPart(existing: AgentPart, incoming: AgentPart): AgentPart {
  if (existing.id !== incoming.id || incoming.isTakenBack) return incoming;
  if (existing.type === 'tool' && incoming.type === 'tool') {
    return existing.actionLabel && !incoming.actionLabel
      ? { ...incoming, actionLabel: existing.actionLabel }
      : incoming;
  }
  if (existing.type === 'text' && incoming.type === 'text') {
    return isCutShort(existing.text, incoming.text) ? { ...incoming, text: existing.text } : incoming;
  }
  if (existing.type === 'reasoning' && incoming.type === 'reasoning') return mergeReasoning(existing, incoming);
  return incoming;
}

/** The parts with newer ones laid over them: what both know is refined and never shortened, the rest follows, none is dropped. */
export function mergeParts(existing: readonly AgentPart[], incoming: readonly AgentPart[]): AgentPart[] {
  const parts = new Map(existing.map((part) => [part.id, part]));
  for (const part of incoming) {
    const held = parts.get(part.id);
    parts.set(part.id, held ? mergeStreamedPart(held, part) : part);
  }
  return [...parts.values()];
}

/** What a turn's log says beside stored parts. A call that ended with a run of the app goes on there for ever. */
export function withoutEndedCalls(logged: readonly AgentPart[], stored: readonly AgentPart[]): AgentPart[] {
  const ended = new Set(stored.flatMap((part) => (part.type === 'tool' && !isOpen(part) ? [part.id] : [])));
  return logged.filter((part) => part.type !== 'tool' || !isOpen(part) || !ended.has(part.id));
}

const isOpen = ({ state: { status } }: ToolPart): boolean => status === 'running' || status === 'pending';

/** The summary to carry over into a snapshot, if the accumulated one says more. */
function streamedSummaryPatch(existing: AgentPart, incoming: AgentPart): { summary: string } | undefined {
  if (existing.type !== 'reasoning' || incoming.type !== 'reasoning') return undefined;
  const streamed = existing.summary ?? '';
  const arriving = incoming.summary ?? '';
  return arriving.startsWith(streamed) || streamFitsSnapshot(streamed, arriving) ? undefined : { summary: streamed };
}

/** Whether a snapshot holds every character that streamed, in whatever order. */
export function streamFitsSnapshot(streamed: string, snapshot: string): boolean {
  if (streamed.length > snapshot.length) return false;
  const left = new Map<string, number>();
  for (const character of snapshot) left.set(character, (left.get(character) ?? 0) + 1);
  for (const character of streamed) {
    const count = left.get(character) ?? 0;
    if (count === 0) return false;
    left.set(character, count - 1);
  }
  return true;
}

/** The part with text appended to its `text` or `summary`; the part itself when it has no such field. */
export function appendPartDelta(part: AgentPart, field: string, delta: string): AgentPart {
  if (delta === '') return part;
  if (field === 'text' && (part.type === 'text' || part.type === 'reasoning'))
    return { ...part, text: part.text + delta };
  if (field === 'summary' && part.type === 'reasoning') return { ...part, summary: (part.summary ?? '') + delta };
  return part;
}

function mergeReasoning(existing: ReasoningPart, incoming: ReasoningPart): ReasoningPart {
  const summary = streamedSummaryPatch(existing, incoming);
  const saysAll = incoming.text.startsWith(existing.text) || streamFitsSnapshot(existing.text, incoming.text);
  if (saysAll) return summary ? { ...incoming, ...summary } : incoming;
  return { ...incoming, ...summary, text: existing.text };
}

function isCutShort(streamed: string, arriving: string): boolean {
  return arriving.length < streamed.length && streamed.startsWith(arriving);
}
