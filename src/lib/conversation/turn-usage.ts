/*
 * Adds up what the assistant responses of a turn used and cost, and carries measured times from
 * stored messages over to reloaded ones. For a turn, each response yields its own figures or else
 * those of its finished steps, and these are then summed with null standing for "not reported".
 * The `preserve…` functions match messages by id, and parts by id within them; they write into the
 * reloaded messages and leave the stored ones alone. The last function looks backwards for the
 * latest known context size.
 */
import type { AgentMessage, AgentPart, PartTime } from '../types/agent-message.ts';
import type {
  CostStatus,
  NormalizedUsage,
  PricingProvenance,
  TotalSemantics,
  UsageCategories,
} from '../types/usage.ts';
import { isClearance } from './asks.ts';

export interface CostAccounting {
  costStatus: CostStatus;
  /** In US dollars; null exactly when unavailable. */
  costUsd: number | null;
}

export interface TurnUsage {
  /** Absent when no response reported usage. */
  normalizedUsage?: NormalizedUsage;
  /**
   * The provenance is that of one response, even when the sum covers several.
   */
  cost: CostAccounting & { pricingProvenance: PricingProvenance | null };
  startedAt: number;
  completedAt: number;
}

export function assistantTurnCostAccounting({ cost, costProvenance, parts }: AgentMessage): CostAccounting {
  const steps = parts.flatMap((part) => (part.type === 'step-finish' && part.cost !== undefined ? [part.cost] : []));
  // The message's own cost wins over its steps, even when it is 0; adding both would count the
  // same spend twice.
  const costUsd = cost ?? (steps.length > 0 ? sum(steps) : null);
  if (costUsd === null) return { costUsd, costStatus: 'unavailable' };
  // A cost without provenance counts as known; only a named source other than the provider makes
  // it an estimate.
  return { costUsd, costStatus: costProvenance && costProvenance.source !== 'provider' ? 'estimated' : 'known' };
}

/** The spend of one user turn: its harness answers with many model requests, and each reports its own. */
export function aggregateTurnUsage(messages: readonly AgentMessage[]): TurnUsage {
  const responses = messages.filter(({ role }) => role === 'assistant');
  // Stands in for both times when there are no responses, since `Math.min` and `Math.max` of
  // nothing are infinite.
  const now = Date.now();
  const startedAt = responses.length > 0 ? Math.min(...responses.map(({ createdAt }) => createdAt)) : now;
  // A response without a completion time counts by its creation time. The latest one ends the
  // turn, whatever the order of the messages.
  const completedAt =
    responses.length > 0 ? Math.max(...responses.map((response) => response.completedAt ?? response.createdAt)) : now;
  const normalizedUsage = sumUsage(responses.flatMap(reportedUsage));
  return { ...(normalizedUsage && { normalizedUsage }), cost: sumCost(responses, completedAt), startedAt, completedAt };
}

/** A response that was broken off has the figures of its steps alone. */
function reportedUsage({ normalizedUsage, parts }: AgentMessage): NormalizedUsage[] {
  if (normalizedUsage) return [normalizedUsage];
  // A part that is no step, or a step without usage, falls through to the empty list and
  // disappears in the flattening.
  return parts.flatMap((part) => (part.type === 'step-finish' && part.normalizedUsage) || []);
}

/** Of several requests; nothing when there are none. */
export function sumUsage(usages: readonly NormalizedUsage[]): NormalizedUsage | undefined {
  const last = usages.at(-1);
  if (!last) return undefined;
  const category = (name: keyof UsageCategories) => {
    // Null entries drop out but zeros stay: 5, null and 7 give 12, and only a category nobody
    // reported is null.
    const reported = usages.flatMap((usage) => usage[name] ?? []);
    return reported.length > 0 ? sum(reported) : null;
  };
  const totals = usages.flatMap(({ rawTotal }) => rawTotal ?? []);
  // A sum of some is nobody's total.
  const rawTotal = totals.length === usages.length ? sum(totals) : null;
  // Token categories are sums, but the raw provider data is that of the last usage, as its shape
  // is not known here.
  return {
    uncachedInput: category('uncachedInput'),
    cachedInput: category('cachedInput'),
    cacheWrite: category('cacheWrite'),
    output: category('output'),
    reasoning: category('reasoning'),
    rawTotal,
    rawProviderUsage: last.rawProviderUsage,
    totalSemantics: rawTotal === null ? 'unavailable' : commonSemantics(usages),
  };
}

function commonSemantics(usages: readonly NormalizedUsage[]): TotalSemantics {
  // The set keeps each meaning once, so `others` is empty exactly when all usages agree. Mixed
  // meanings leave the sum `provider_defined`.
  const [first, ...others] = new Set(usages.map(({ totalSemantics }) => totalSemantics));
  return first && others.length === 0 ? first : 'provider_defined';
}

function sumCost(responses: readonly AgentMessage[], capturedAt: number): TurnUsage['cost'] {
  // Responses without a price are left out, so the total covers the priced ones alone.
  const priced = responses.flatMap((response) => {
    const { costUsd, costStatus } = assistantTurnCostAccounting(response);
    return costUsd === null ? [] : [{ costUsd, costStatus, provenance: response.costProvenance }];
  });
  if (priced.length === 0) return { costStatus: 'unavailable', costUsd: null, pricingProvenance: null };
  const estimated = priced.filter(({ costStatus }) => costStatus === 'estimated');
  // Of the known prices, the latest that names its source is taken.
  const known = priced.findLast(({ costStatus, provenance }) => costStatus === 'known' && provenance);
  // A single estimate makes the whole sum estimated, and the first estimate's provenance then
  // comes before any known one. If no response names a source, the provider is entered, captured
  // when the turn ended.
  return {
    costStatus: estimated.length > 0 ? 'estimated' : 'known',
    costUsd: sum(priced.map(({ costUsd }) => costUsd)),
    pricingProvenance: estimated.find(({ provenance }) => provenance)?.provenance ??
      known?.provenance ?? { source: 'provider', currency: 'USD', capturedAt },
  };
}

/**
 * The start value 0 lets an empty list sum to 0; callers that need null for it check the length
 * first.
 */
function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

// A harness that reads its own transcript again returns it without the times the app measured; the stored messages have
// them. The reloaded messages are changed in place, and what they carry already stays.

export function preserveMirrorReasoningStamps(
  mirror: readonly AgentMessage[],
  reloaded: readonly AgentMessage[],
): void {
  forEachStoredPart(mirror, reloaded, (part, stored) => {
    // A start time decides whether the reloaded part has times of its own; if so, its end is left
    // alone too.
    if (part.type !== 'reasoning' || stored.type !== 'reasoning' || part.time?.start !== undefined) return;
    if (stored.time?.start !== undefined) part.time = copyTime(stored.time);
  });
}

export function preserveMirrorToolStamps(mirror: readonly AgentMessage[], reloaded: readonly AgentMessage[]): void {
  forEachStoredPart(mirror, reloaded, (part, stored) => {
    if (part.type !== 'tool' || stored.type !== 'tool' || part.state.time?.start !== undefined || !stored.state.time)
      return;
    // Only the time is taken over; status, input and output stay as reloaded. The fresh objects
    // keep the stored message from sharing a time with the reloaded one.
    part.state = { ...part.state, time: { ...stored.state.time } };
  });
}

export function preserveMirrorGenerationDurations(
  mirror: readonly AgentMessage[],
  reloaded: readonly AgentMessage[],
): void {
  const storedById = new Map(mirror.map((message) => [message.id, message]));
  for (const message of reloaded) {
    const generationMs = message.generationMs ?? storedById.get(message.id)?.generationMs;
    // Assigned only when known, so a message without a duration gains no `generationMs` key
    // holding undefined.
    if (generationMs !== undefined) message.generationMs = generationMs;
  }
}

function copyTime({ start, end }: PartTime): PartTime {
  // A part with no end yet gets no `end` key at all.
  return end === undefined ? { start } : { start, end };
}

/**
 * Calls `visit` for each reloaded part whose message and part ids are both found in the mirror.
 * Parts new since the mirror was stored are passed over, and those missing from the reload are not
 * added.
 */
function forEachStoredPart(
  mirror: readonly AgentMessage[],
  reloaded: readonly AgentMessage[],
  visit: (part: AgentPart, stored: AgentPart) => void,
): void {
  const storedById = new Map(mirror.map((message) => [message.id, message]));
  for (const message of reloaded) {
    const stored = storedById.get(message.id);
    if (!stored) continue;
    // Built per message, so a part id need be unique only within its message.
    const parts = new Map(stored.parts.map((part) => [part.id, part]));
    for (const part of message.parts) {
      const held = parts.get(part.id);
      if (held) visit(part, held);
    }
  }
}

/** How full the context was at last, in tokens. Once the user has cleared it, only the next answer tells. */
export const lastContextUsed = (messages: readonly AgentMessage[]): number | undefined =>
  messages.findLast((message) => message.contextUsed || isClearance(message))?.contextUsed;
