import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import { isFreeTierId } from '../../../lib/providers/free-tier.ts';
import { harnessFailureIssue, type KnownFailure, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import { messageTokens, outputWithThinking } from '../../../lib/conversation/message-tokens.ts';
import type { QuestionOption, ToolState } from '../../../lib/types/agent-message.ts';
import type { ThinkingPreset } from '../../../lib/types/provider-catalog.ts';
import type { MessageTokens, NormalizedUsage } from '../../../lib/types/usage.ts';
import { isMarkedRecommended, normalizeQuestionVisual } from '../../../lib/conversation/agent-questions.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

// What both generations say alike. Nothing here fails: a value of the wrong kind counts as absent.

const STOP_WORDS = /aborted by user|step interrupted|user dismissed/i;
const ABORT_WORDS = /operation was aborted|request aborted|stream aborted/i;

const STOPPED_CALL = /^(?:task|subagent) cancelled\b/i;
const STOPPED_COMMAND = /<shell_metadata>\s*User aborted the command\s*<\/shell_metadata>\s*$/;

/** The record at the end of the keys; an empty one when there is none. */
export function fieldsOf(value: unknown, ...keys: string[]): UnknownRecord {
  return keys.reduce<UnknownRecord>((record, key) => recordOf(record, key) ?? {}, isRecord(value) ? value : {});
}

export function recordsIn(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function errorMessageOf(error: unknown): string | undefined {
  if (typeof error === 'string') return error;
  return textOf(fieldsOf(error, 'data'), 'message') ?? textOf(fieldsOf(error), 'message');
}

/** A stop that the user asked for, which is never shown as a failure. */
export function isAbortError(error: unknown): boolean {
  const { name, type } = fieldsOf(error);
  const message = errorMessageOf(error) ?? '';
  if (name === 'MessageAbortedError' || type === 'aborted' || STOP_WORDS.test(message)) return true;
  // A connection that breaks off is called aborted too, so these words count only where no kind is named.
  return name === undefined && type === undefined && ABORT_WORDS.test(message);
}

/** OpenCode tells of a sub-agent that was stopped as of a failed one, and of every command that ended as of a finished one. */
export function withOutcome({ error, ...state }: ToolState): ToolState {
  const isStopped = STOPPED_CALL.test(error ?? '') || STOPPED_COMMAND.test(state.output ?? '');
  if (isStopped) return { ...state, status: 'aborted' };
  const exit = state.status === 'completed' && numberOf(state.metadata ?? {}, 'exit');
  if (!exit) return { ...state, ...(error !== undefined && { error }) };
  const { output, ...failed } = state;
  return { ...failed, status: 'error', error: output || `Exit code ${exit}` };
}

export function openCodeIssue(
  error: unknown,
  fallback: string,
  { providerId, ...overrides }: Partial<ProviderIssue> & Pick<KnownFailure, 'providerId'> = {},
): ProviderIssue {
  const raw = errorMessageOf(error) ?? fallback;
  const data = fieldsOf(error, 'data');
  const statusCode = numberOf(data, 'statusCode') ?? numberOf(fieldsOf(error), 'statusCode', 'status');
  const { isRetryable } = data;
  const retryable = typeof isRetryable === 'boolean' ? isRetryable : undefined;
  const known = withoutAbsent({ statusCode, providerId, retryable });
  const issue = harnessFailureIssue(raw, OPENCODE_HARNESS_ID, 'OpenCode', known);
  // A stated reset counts for more than the next attempt.
  return withoutAbsent({ ...issue, ...overrides, retryAt: issue.retryAt ?? overrides.retryAt });
}

/** OpenCode also reports a cost of nothing for a model whose price it does not know. */
export function reportedCost(record: UnknownRecord, modelId = ''): number | undefined {
  return numberOf(record, 'cost') || (isFreeTierId(modelId) ? numberOf(record, 'cost') : undefined);
}

/** OpenCode counts thinking apart from output, and what was cached apart from input. */
export function mapOpenCodeUsage(value: unknown): { tokens?: MessageTokens; normalizedUsage?: NormalizedUsage } {
  const record = fieldsOf(value);
  const count = (from: UnknownRecord, key: string) => numberOf(from, key) ?? null;
  const cache = fieldsOf(record, 'cache');
  const reasoning = count(record, 'reasoning');
  const counts = {
    uncachedInput: count(record, 'input'),
    cachedInput: count(cache, 'read'),
    cacheWrite: count(cache, 'write'),
    output: outputWithThinking(count(record, 'output'), reasoning),
    reasoning,
  };
  const rawTotal = count(record, 'total');
  // A message begins with noughts, and keeps them when it is cut off.
  if (rawTotal === null && !Object.values(counts).some(Boolean)) return {};
  return {
    tokens: messageTokens(counts, rawTotal),
    normalizedUsage: {
      ...counts,
      rawProviderUsage: { ...record },
      rawTotal,
      totalSemantics: rawTotal === null ? 'unavailable' : 'provider_defined',
    },
  };
}

/** The usage of one request of the conversation, which also tells how full the model's memory is. */
export function requestUsage(value: unknown): ReturnType<typeof mapOpenCodeUsage> & { contextUsed?: number } {
  const usage = mapOpenCodeUsage(value);
  return { ...usage, ...(usage.tokens && { contextUsed: usage.tokens.total }) };
}

export function questionOption(label: string, option: UnknownRecord): QuestionOption {
  return withoutAbsent({
    label,
    description: textOf(option, 'description') || undefined,
    instruction: textOf(option, 'instruction', 'instructions'),
    visual: normalizeQuestionVisual(option['visual']),
    recommended: option['recommended'] === true || isMarkedRecommended(label) || undefined,
  });
}

/** OpenCode's thinking levels are the variants of a model. */
export function variantPresets(variants: readonly string[]): ThinkingPreset[] | undefined {
  const presets = variants.map((id) => ({
    id,
    label: id.charAt(0).toUpperCase() + id.slice(1),
    description: `${id} reasoning effort`,
  }));
  return presets.length > 0 ? presets : undefined;
}
