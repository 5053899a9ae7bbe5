/*
 * Turns the tool activity of turns into usage events in the host's usageRepo. A settled turn goes
 * through recordTurnUsage first, then its messages are searched for tool calls whose name fits a
 * feature. What a web utility puts back into a turn comes by a separate entry, with the token
 * figures of the turn's budget context. Both kinds share the unpriced base fields, and their ids
 * join a prefix, the parent turn and the call, so the two events of one call stay apart.
 */
import type { AgentMessage, ToolPart } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { UsageEvent, UsageEventFeature } from '../../../../lib/types/usage.ts';
import type {
  BudgetContext,
  ReinjectedResultAttribution,
} from '../../../utilities/utility-orchestration-service/turn-state.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { NO_COST, NO_TOKENS, recordTurnUsage } from '../events/usage-events.ts';

/** The first whose words stand in a tool's name. */
const TOOL_FEATURES: readonly (readonly [RegExp, UsageEventFeature])[] = [
  [/computer/i, 'computer_use'],
  [/web|fetch/i, 'web'],
  [/image_descriptor/i, 'image_descriptor'],
];

/**
 * Rounds down and lifts negatives to zero: 12.9 becomes 12, and -3 becomes 0.
 */
const whole = (count: number): number => Math.max(0, Math.floor(count));

/** What events of tools have in common: they are no model's attempt, and have no price. */
function unpriced(source: AgentMessage | ThreadSettings) {
  // Absent ids become null rather than undefined, so each event carries the same fields whether a
  // message or the thread's settings supplied them.
  return {
    attempt: 1,
    harnessId: source.harnessId ?? null,
    accountId: source.accountId ?? null,
    providerId: source.providerId ?? null,
    modelId: source.modelId ?? null,
    thinkingLevel: source.thinkingLevel ?? null,
    rawTotal: null,
    totalSemantics: 'unavailable',
    toolFeeUsd: null,
    ...NO_COST,
  } satisfies Partial<UsageEvent>;
}

/** All that a turn has used, wherever it ran. A turn that settles again takes the place of what is recorded of it. */
export function recordSettledTurn(
  host: ChatEngine,
  session: Pick<SessionRecord, 'sessionId' | 'threadId'>,
  thread: Thread | undefined,
  turnId: string | undefined,
  messages: readonly AgentMessage[],
  failure?: string,
): void {
  recordTurnUsage(host, session, thread, turnId, messages, failure);
  // Without a turn id each message stands as its own parent, which keeps the event ids of
  // different messages apart.
  for (const message of messages) recordToolUsageEvents(host, session.threadId, turnId ?? message.id, message);
}

/** Recording a message again writes nothing new. */
function recordToolUsageEvents(
  { state }: ChatEngine,
  threadId: string,
  parentTurnId: string,
  message: AgentMessage,
): void {
  for (const { tool, callID, state: call } of message.parts.filter((part): part is ToolPart => part.type === 'tool')) {
    // Order decides when several patterns fit: a name with both "computer" and "web" counts as
    // computer_use. Tools that fit none leave no event.
    const feature = TOOL_FEATURES.find(([words]) => words.test(tool))?.[1];
    if (!feature) continue;
    const { start, end } = call.time ?? {};
    // The id depends on turn and call alone, so a repeat carries the same one. A call that has
    // neither completed nor failed is stored with success false and no retryCause. Without both
    // times the duration is 0, and createdAt falls back from end to start to the message's own
    // time.
    state.usageRepo.recordEvent({
      ...unpriced(message),
      id: `tool:${parentTurnId}:${callID}`,
      threadId,
      parentTurnId,
      featureCallId: callID,
      feature,
      utilityId: tool,
      rawProviderUsage: {},
      tokens: NO_TOKENS,
      success: call.status === 'completed',
      retryCause: call.status === 'error' ? (call.error ?? 'Tool call failed') : null,
      durationMs: start !== undefined && end !== undefined ? whole(end - start) : 0,
      createdAt: end ?? start ?? message.createdAt,
    });
  }
}

/** What a web utility put back into the turn. */
export function recordReinjectedUtilityResult(
  { state }: ChatEngine,
  threadId: string,
  settings: ThreadSettings,
  { parentTurnId, selectedModelInputTokens, composedTurnTokens }: BudgetContext,
  attribution: ReinjectedResultAttribution,
): void {
  const { featureCallId, utilityId, success, retryCause } = attribution;
  const [reinjectedTokens, truncatedTokens] = [whole(attribution.reinjectedTokens), whole(attribution.truncatedTokens)];
  // The words put back are booked as uncached input: 812.6 reinjected tokens are stored as 812
  // here and in rawProviderUsage, where the truncated count and the budget figures stand beside
  // them.
  state.usageRepo.recordEvent({
    ...unpriced(settings),
    id: `utility-result:${parentTurnId}:${featureCallId}`,
    threadId,
    parentTurnId,
    featureCallId,
    feature: 'web',
    utilityId,
    rawProviderUsage: { reinjectedTokens, truncatedTokens, selectedModelInputTokens, composedTurnTokens },
    tokens: { ...NO_TOKENS, uncachedInput: reinjectedTokens },
    success,
    retryCause,
    durationMs: 0,
    createdAt: Date.now(),
  });
}
