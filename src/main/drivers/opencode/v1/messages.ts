/*
 * Turns a stored OpenCode message and its parts into the app's `AgentMessage`, and tells which
 * messages are compactions. The event reader uses the same two compaction helpers for live parts,
 * so a summary looks alike whether streamed or read later.
 */
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { numberOf, textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { errorMessageOf, fieldsOf, isAbortError, mapOpenCodeUsage, reportedCost, requestUsage } from '../wire.ts';
import { isCompactionContinuePart, mapOpenCodePart } from './parts.ts';

export function isCompactionSummary(info: UnknownRecord): boolean {
  return info['summary'] === true || info['mode'] === 'compaction';
}

/** In the message of a compaction, text is the summary. */
export function asSummary(part: AgentPart): AgentPart {
  // Parts of other types come back unchanged; a text part is copied, not altered.
  return part.type === 'text' ? { ...part, type: 'compaction-summary' } : part;
}

/**
 * Gives undefined for other roles, and for a user message of whose parts none can be shown or
 * carried.
 */
export function mapOpenCodeMessage(info: UnknownRecord, received: readonly UnknownRecord[]): AgentMessage | undefined {
  const { role, error } = info;
  if (role !== 'user' && role !== 'assistant') return undefined;
  const id = textOf(info, 'id') ?? '';
  const isSummary = isCompactionSummary(info);
  // The index counts only these parts, so the first without an id in message `m1` becomes
  // `m1-transport-0`.
  const transportParts = received.filter(isCompactionContinuePart).map((part, index): AgentPart => ({
    type: 'text',
    id: textOf(part, 'id') ?? `${id || 'message'}-transport-${index}`,
    messageID: textOf(part, 'messageID') ?? id,
    text: textOf(part, 'text') ?? '',
  }));
  const parts = received.flatMap((part) => mapOpenCodePart(part) ?? []);
  // A user message that came with no parts at all is kept; only one whose parts were all left out
  // is dropped.
  if (role === 'user' && received.length > 0 && parts.length + transportParts.length === 0) return undefined;
  // The model is named either on the message itself or inside its `model` record; the first wins.
  const modelId = textOf(info, 'modelID') ?? textOf(fieldsOf(info, 'model'), 'modelID');
  return withoutAbsent<AgentMessage>({
    id,
    role,
    ...(transportParts.length > 0 && {
      origin: 'harness',
      visibility: 'hidden',
      transportParts,
      transportOrigin: 'harness',
    }),
    // One that was stopped tells nothing, and has taken the place of nothing.
    parts: isSummary ? (isAbortError(error) ? [] : parts.map(asSummary)) : parts,
    modelId,
    providerId: textOf(info, 'providerID') ?? textOf(fieldsOf(info, 'model'), 'providerID'),
    createdAt: numberOf(fieldsOf(info, 'time'), 'created') ?? 0,
    completedAt: numberOf(fieldsOf(info, 'time'), 'completed'),
    cost: reportedCost(info, modelId),
    ...(isSummary ? mapOpenCodeUsage : requestUsage)(info['tokens']),
    error: isAbortError(error) ? undefined : errorMessageOf(error),
    structuredOutput: info['structured'] ?? info['structured_output'],
  });
}
