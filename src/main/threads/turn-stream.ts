import { appendPartDelta, mergeStreamedPart } from '../../lib/conversation/agent-part-merge.ts';
import type { AgentPart } from '../../lib/types/agent-message.ts';
import type { TurnStreamEvent } from '../../lib/types/turn-stream.ts';

export interface FoldedTurnStream {
  /** In the order their ids first came. A part keeps its place while the log goes on. */
  parts: AgentPart[];
  /** Part id to the time of the first record of it. */
  startedTs: Map<string, number>;
  /** Part id to the time of the last record that touched it. */
  lastActivityTs: Map<string, number>;
}

export interface StreamedMessage {
  /** The provider's message; absent for the parts that name none. */
  id?: string;
  parts: AgentPart[];
  startedAt?: number;
}

/**
 * Folds records into parts. Records of another turn are skipped, those of no particular turn never. With `minTs` only
 * parts that moved since then remain, so work that goes on after a steer belongs to the turn the steer opened.
 */
export function foldTurnStreamDetailed(
  events: readonly TurnStreamEvent[],
  turnId?: string,
  minTs?: number,
  maxTs = Infinity,
): FoldedTurnStream {
  const parts = new Map<string, AgentPart>();
  const startedTs = new Map<string, number>();
  const lastActivityTs = new Map<string, number>();
  for (const event of events) {
    if (event.ts >= maxTs || (turnId !== undefined && event.turnId !== '' && event.turnId !== turnId)) continue;
    const id = partIdOf(event);
    const held = parts.get(id);
    if (!startedTs.has(id)) startedTs.set(id, event.ts);
    lastActivityTs.set(id, event.ts);
    if (event.kind === 'part.updated') parts.set(id, held ? mergeStreamedPart(held, event.part) : event.part);
    else if (held) parts.set(id, appendPartDelta(held, event.field, event.delta));
  }
  const moved = [...parts.values()].filter(
    ({ id }) => minTs === undefined || (lastActivityTs.get(id) ?? -Infinity) >= minTs,
  );
  return { parts: moved, startedTs, lastActivityTs };
}

export function foldTurnStreamEvents(
  events: readonly TurnStreamEvent[],
  turnId?: string,
  minTs?: number,
  maxTs?: number,
): AgentPart[] {
  return foldTurnStreamDetailed(events, turnId, minTs, maxTs).parts;
}

/** The messages that folded parts streamed under. Rebuilt parts may carry no times, so the stream's own can be given. */
export function groupStreamPartsIntoMessages(
  parts: readonly AgentPart[],
  timeById?: ReadonlyMap<string, number>,
): StreamedMessage[] {
  const groups = new Map<string | undefined, StreamedMessage>();
  for (const part of parts) {
    const id: string | undefined = part.messageID;
    const group = groups.get(id) ?? { ...(id !== undefined && { id }), parts: [] };
    groups.set(id, group);
    group.parts.push(part);
    const startedAt = timeById?.get(part.id) ?? partStartedAt(part);
    if (startedAt !== undefined) group.startedAt = Math.min(startedAt, group.startedAt ?? Infinity);
  }
  return [...groups.values()];
}

/** When the harness says a part began. */
export function partStartedAt(part: AgentPart): number | undefined {
  switch (part.type) {
    case 'tool':
      return part.state.time?.start;
    case 'reasoning':
      return part.time?.start;
    case 'subagent':
      return part.activity.time?.start;
    default:
      return undefined;
  }
}

/**
 * The records that the turn since `minTs` still needs: its own, and for each part it goes on with the newest snapshot
 * from before and what was added to that. The very same list when nothing can go.
 */
export function compactTurnStreamEvents(events: TurnStreamEvent[], minTs?: number): TurnStreamEvent[] {
  if (minTs === undefined) return events;
  const live = new Set(events.flatMap((event) => (event.ts >= minTs ? [partIdOf(event)] : [])));
  const baselines = new Map<string, TurnStreamEvent[]>();
  const turn: TurnStreamEvent[] = [];
  for (const event of events) {
    const id = partIdOf(event);
    if (event.ts >= minTs) turn.push(event);
    else if (event.kind === 'part.delta') baselines.get(id)?.push(event);
    else if (live.has(id)) baselines.set(id, [event]);
  }
  const kept = [...baselines.values()].flat().concat(turn);
  return kept.length === events.length ? events : kept;
}

export function partIdOf(event: TurnStreamEvent): string {
  return event.kind === 'part.updated' ? event.part.id : event.partId;
}
