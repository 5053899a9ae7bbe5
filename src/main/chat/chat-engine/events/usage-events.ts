/*
 * Turns finished messages and calls into usage events and hands them to the usage repository. User
 * turns enter through recordTurnUsage, which has recordMessageUsageEvent add up their responses,
 * and disposable sessions through recordEphemeralSessionUsage; both end in
 * recordAssistantUsageEvent. recordAuxiliaryUsageEvent builds its own event, because it fills
 * missing token counts and prices with estimates. The two session-level functions catch and log
 * errors, while the recorders beneath them leave errors to their caller.
 */
import { messageTokens } from '../../../../lib/conversation/message-tokens.ts';
import { estimateTextTokens } from '../../../../lib/conversation/prompt-budget.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { aggregateTurnUsage, assistantTurnCostAccounting } from '../../../../lib/conversation/turn-usage.ts';
import type { CostAccounting } from '../../../../lib/conversation/turn-usage.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, IsolatedSession } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type {
  MessageTokens,
  PricingProvenance,
  UsageCategories,
  UsageEvent,
  UsageEventFeature,
} from '../../../../lib/types/usage.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Every model attempt leaves one event in the ledger. Writing it never fails the work it tells of. */

type EventCost = Pick<UsageEvent, 'costStatus' | 'costUsd' | 'pricingProvenance'>;

/**
 * Null means that no price is known, which differs from a cost of zero: costOf passes a zero on as
 * a real amount.
 */
export const NO_COST: EventCost = { costStatus: 'unavailable', costUsd: null, pricingProvenance: null };
/**
 * Null means not reported, not zero. Events receive this very object, so it must not be changed in
 * place.
 */
export const NO_TOKENS: UsageCategories = {
  uncachedInput: null,
  cachedInput: null,
  cacheWrite: null,
  output: null,
  reasoning: null,
};

export interface AssistantUsage {
  idPrefix: string;
  threadId: string;
  projectId?: string;
  parentTurnId: string;
  featureCallId: string;
  feature: UsageEventFeature;
  message: AgentMessage;
  /** The message's own when absent. */
  cost?: EventCost;
  thinkingLevel?: string;
  /**
   * Marks the event as failed even when the message has no error, and comes before that error as
   * the retry cause.
   */
  failure?: string;
  /** Takes the place of what is stored of the same turn and feature. */
  replace?: boolean;
}

/**
 * The event id is the prefix and the message id, so recording one message twice under the same
 * prefix gives the same id.
 */
export function recordAssistantUsageEvent({ state: { usageRepo } }: ChatEngine, usage: AssistantUsage): void {
  const { idPrefix, threadId, projectId, parentTurnId, featureCallId, feature, message, failure } = usage;
  // Without a completion time the creation time stands in, and the duration becomes 0. A message
  // created at 1,000 and completed at 3,500.7 lasts 2,500 ms; an end before the start is held at
  // 0.
  const { normalizedUsage, error, createdAt, completedAt = createdAt } = message;
  const event: UsageEvent = {
    id: `${idPrefix}:${message.id}`,
    threadId,
    parentTurnId,
    featureCallId,
    feature,
    attempt: 1,
    ...(projectId !== undefined && { projectId }),
    harnessId: message.harnessId ?? null,
    accountId: message.accountId ?? null,
    providerId: message.providerId ?? null,
    modelId: message.modelId ?? null,
    thinkingLevel: message.thinkingLevel ?? usage.thinkingLevel ?? null,
    utilityId: null,
    rawProviderUsage: normalizedUsage?.rawProviderUsage ?? {},
    tokens: normalizedUsage ? categoriesOf(normalizedUsage) : NO_TOKENS,
    rawTotal: normalizedUsage?.rawTotal ?? null,
    totalSemantics: normalizedUsage?.totalSemantics ?? 'unavailable',
    ...(usage.cost ?? costOf(assistantTurnCostAccounting(message), message.costProvenance, completedAt)),
    toolFeeUsd: null,
    success: failure === undefined && !error,
    retryCause: failure ?? error ?? null,
    durationMs: Math.max(0, Math.floor(completedAt - createdAt)),
    createdAt: completedAt,
  };
  if (usage.replace) usageRepo.recordReplacingEvent(event);
  else usageRepo.recordEvent(event);
}

/** The whole spend of one user turn, which may end more than once: each end takes the place of the one before. */
export function recordMessageUsageEvent(
  host: ChatEngine,
  threadId: string,
  thread: Thread | undefined,
  parentTurnId: string | undefined,
  message: AgentMessage,
  responses: readonly AgentMessage[],
  failure?: string,
): void {
  // Each end of one user turn has to arrive at the same key, or a later end could not replace the
  // earlier one. Without a parent turn the message's own id serves.
  const turnKey = parentTurnId ?? message.id;
  // Tokens, cost and times come from all responses, but harness, provider, model, account and
  // error from the one message given. A turn that changed its model midway is therefore filed
  // under the model of that message.
  const { normalizedUsage, cost, startedAt, completedAt } = aggregateTurnUsage(responses);
  const { error, harnessId, providerId, modelId, thinkingLevel, accountId } = message;
  // The sums travel in a message made for this purpose, whose id is the turn key. The event id is
  // thus the same however many responses the turn had.
  recordAssistantUsageEvent(host, {
    idPrefix: 'message',
    threadId,
    parentTurnId: turnKey,
    featureCallId: turnKey,
    feature: featureOf(thread),
    replace: true,
    message: {
      id: turnKey,
      role: 'assistant',
      parts: [],
      createdAt: startedAt,
      completedAt,
      error,
      harnessId,
      providerId,
      modelId,
      thinkingLevel,
      accountId,
      normalizedUsage,
    },
    cost,
    thinkingLevel: thread?.settings?.thinkingLevel,
    failure,
  });
  // The turn key also has to match the key of the recorded prompt. The first end of a turn takes
  // that prompt out, so a second end is logged as unpaired.
  const { tokenAttribution } = host.state;
  tokenAttribution.recordTurnTotals({
    key: turnKey,
    agent: null,
    driverId: harnessId ?? null,
    harnessVersion: tokenAttribution.currentHarnessVersion(),
    providerId: providerId ?? null,
    modelId: modelId ?? null,
    reportedInputTokens: normalizedUsage?.uncachedInput ?? null,
    reportedTotalTokens: normalizedUsage?.rawTotal ?? null,
  });
}

/** The spend of a session's turn, also of one that failed. Never throws. */
export function recordTurnUsage(
  host: ChatEngine,
  { sessionId, threadId }: Pick<SessionRecord, 'sessionId' | 'threadId'>,
  thread: Thread | undefined,
  turnId: string | undefined,
  messages: readonly AgentMessage[],
  failure?: string,
): void {
  // Inline artifacts have the assistant role too. Left in, they would add to the sums and could
  // become the last message, which names the model.
  const responses = messages.filter(({ role, inlineArtifact }) => role === 'assistant' && !inlineArtifact);
  const last = responses.at(-1);
  // A turn without any response leaves no event, even when a failure is given.
  if (!last) return;
  try {
    // An error on an earlier response does not fail the turn; only the given failure or the error
    // of the last response does.
    recordMessageUsageEvent(host, threadId, thread, turnId, last, responses, failure ?? last.error);
  } catch (error) {
    host.log.error('Recording the usage of a turn failed:', { sessionId }, error);
  }
}

/**
 * The auditor role is tested first, so a thread that also has an assignment role counts as an
 * audit. A missing thread counts as main.
 */
function featureOf(thread: Thread | undefined): UsageEventFeature {
  if (thread?.achievementRole === 'auditor') return 'audit';
  return thread?.assignmentRole ? 'assignment' : 'main';
}

export interface EphemeralTurn {
  projectId: string;
  /** Keeps the spend in the totals of the thread it was made for. */
  threadId?: string;
  sessionId: string;
  callId: string;
  message: AgentMessage;
}

/** One message of a session that answers no user turn. */
function recordEphemeralTurnUsage(
  host: ChatEngine,
  { projectId, threadId, sessionId, callId, message }: EphemeralTurn,
): void {
  // Loaded sessions also hold user messages and answers without figures, which would leave events
  // that tell nothing.
  if (!message.harnessId || !reportsUsage(message)) return;
  // Without an owning thread the spend goes under a thread id made from the session: session s1
  // becomes virtual:s1.
  recordAssistantUsageEvent(host, {
    idPrefix: 'ephemeral',
    threadId: threadId ?? `virtual:${sessionId}`,
    projectId,
    parentTurnId: `ephemeral:${sessionId}`,
    featureCallId: callId,
    feature: 'ephemeral',
    message,
  });
}

export interface EphemeralSession {
  projectId: string;
  threadId?: string;
  sessionId: string;
  projectPath: string;
  driver: AgentDriver;
  isolated?: IsolatedSession;
}

/** Before such a session is torn down, so that a failed run still tells what it spent. Never rejects. */
export async function recordEphemeralSessionUsage(host: ChatEngine, session: EphemeralSession): Promise<void> {
  const { projectId, threadId, sessionId, projectPath, driver, isolated } = session;
  try {
    // The isolated session is passed on only to a driver that can create one; any other driver
    // gets undefined in its place.
    const messages = await driver.loadMessages(
      projectPath,
      sessionId,
      driver.createIsolatedSession ? isolated : undefined,
    );
    for (const message of messages)
      recordEphemeralTurnUsage(host, { projectId, threadId, sessionId, callId: message.id, message });
  } catch (error) {
    host.log.dev('Disposable session usage read failed:', error);
  }
}

/**
 * Either kind of figures is enough. A message with tokens alone still gets an event, though its
 * categories are all null, since those are read from normalizedUsage.
 */
function reportsUsage({ role, tokens, normalizedUsage }: AgentMessage): boolean {
  return role === 'assistant' && (tokens !== undefined || normalizedUsage !== undefined);
}

export interface AuxiliaryCall {
  feature: UsageEventFeature;
  parentTurnId: string;
  featureCallId: string;
  /**
   * Part of the event id, so retries of the same call need different numbers to stay separate
   * events.
   */
  attempt: number;
  threadId: string;
  harnessId: string;
  settings: Pick<ThreadSettings, 'accountId' | 'providerId' | 'modelId' | 'thinkingLevel'>;
  inputText: string;
  /** Absent when the call failed before an answer. */
  response?: AgentMessage;
  failure: string | null;
}

/** One attempt of a small model call that the engine makes for itself. */
export function recordAuxiliaryUsageEvent({ state }: ChatEngine, call: AuxiliaryCall): void {
  const { feature, parentTurnId, featureCallId, attempt, threadId, harnessId, settings, inputText, response, failure } =
    call;
  const reported = response?.normalizedUsage;
  // Input and output are filled in separately, so a reported input can stand beside an estimated
  // output. The cached, cache write and reasoning counts stay null when unreported, because the
  // text gives no hint of them.
  const tokens: UsageCategories = {
    ...(reported ? categoriesOf(reported) : NO_TOKENS),
    uncachedInput: reported?.uncachedInput ?? estimateTextTokens(inputText),
    output: reported?.output ?? estimateTextTokens(textOfParts(response?.parts ?? [])),
  };
  // These two features also count in the memory service, when there is one. It hears of a cost
  // only if the response carried it; the estimate made below is not passed on.
  if (feature === 'memory' || feature === 'search_nudge') {
    state.memoryService?.recordAuxiliaryUsage(feature, tokens.uncachedInput ?? 0, inputText.length, {
      outputTokens: tokens.output ?? 0,
      costUsd: response?.cost,
      costStatus: response?.cost === undefined ? 'unavailable' : 'known',
    });
  }
  // Serves both as the time of the event and as the moment for which the price is looked up. A
  // call that got no response takes the present time.
  const createdAt = response?.completedAt ?? response?.createdAt ?? Date.now();
  // A cost on the response wins, even a zero. Otherwise reported usage is priced as reported,
  // without the counts filled in above, and only a call with no reported usage is priced by its
  // estimated totals.
  const cost =
    response?.cost === undefined
      ? estimatedCost(
          state.estimateModelCost,
          settings,
          reported ? messageTokens(reported) : estimatedTotals(tokens),
          createdAt,
        )
      : costOf({ costStatus: 'known', costUsd: response.cost }, undefined, createdAt);
  state.usageRepo.recordEvent({
    id: `${feature}:${parentTurnId}:${featureCallId}:${attempt}`,
    threadId,
    parentTurnId,
    featureCallId,
    attempt,
    feature,
    harnessId,
    accountId: response?.accountId ?? settings.accountId ?? null,
    providerId: settings.providerId ?? null,
    modelId: settings.modelId ?? null,
    thinkingLevel: settings.thinkingLevel ?? null,
    utilityId: null,
    rawProviderUsage: reported?.rawProviderUsage ?? {},
    tokens,
    rawTotal: reported?.rawTotal ?? null,
    totalSemantics: reported?.totalSemantics ?? 'unavailable',
    ...cost,
    toolFeeUsd: null,
    success: failure === null && !response?.error,
    retryCause: failure ?? response?.error ?? null,
    durationMs:
      response?.completedAt === undefined ? 0 : Math.max(0, Math.floor(response.completedAt - response.createdAt)),
    createdAt,
  });
}

/**
 * Callers pass the wider usage object, so the five fields are picked by name to keep its raw
 * figures out of the categories.
 */
function categoriesOf({ uncachedInput, cachedInput, cacheWrite, output, reasoning }: UsageCategories): UsageCategories {
  return { uncachedInput, cachedInput, cacheWrite, output, reasoning };
}

/**
 * Nulls count as 0 here, since pricing needs numbers: 120 input and 30 output make a total of 150.
 * A total of 0 gives undefined, which estimatedCost turns into an unavailable cost instead of a
 * price of zero.
 */
function estimatedTotals({ uncachedInput, output }: UsageCategories): MessageTokens | undefined {
  const total = (uncachedInput ?? 0) + (output ?? 0);
  return total === 0
    ? undefined
    : { input: uncachedInput ?? 0, output: output ?? 0, reasoning: 0, cacheRead: 0, cacheWrite: 0, total };
}

function costOf(
  { costStatus, costUsd }: CostAccounting,
  provenance: PricingProvenance | undefined,
  capturedAt: number,
): EventCost {
  // Without an amount the given status is dropped as well, so a status such as known never stands
  // beside a null cost.
  if (costUsd === null) return NO_COST;
  return { costStatus, costUsd, pricingProvenance: provenance ?? { source: 'provider', currency: 'USD', capturedAt } };
}

function estimatedCost(
  estimate: ChatEngine['state']['estimateModelCost'],
  { modelId, providerId }: Pick<ThreadSettings, 'modelId' | 'providerId'>,
  tokens: MessageTokens | undefined,
  at: number,
): EventCost {
  // The estimator is not called without tokens. That case and an estimator that finds no price
  // both end as NO_COST.
  const priced = tokens && estimate(modelId, providerId, tokens, at);
  if (!priced) return NO_COST;
  const { costUsd, entryId, rates, priceVersion, window } = priced;
  // The rates are stored along with the amount, so the estimate can still be followed if the
  // catalog changes later. A missing version or window is left out, not stored as null.
  return {
    costStatus: 'estimated',
    costUsd,
    pricingProvenance: {
      source: 'model_catalog',
      sourceId: entryId,
      currency: 'USD',
      capturedAt: at,
      rates,
      ...(priceVersion !== null && { priceVersion }),
      ...(window && { priceWindow: window }),
    },
  };
}
