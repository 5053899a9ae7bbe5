import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { messageTokens } from '../../lib/conversation/message-tokens.ts';
import { appendPartDelta, mergeStreamedPart } from '../../lib/conversation/agent-part-merge.ts';
import type { AgentEvent, UsageFigures } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type { MessageTokens, PricingProvenance, TokenRates } from '../../lib/types/usage.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { CorruptFileError } from '../base/stored-files.ts';

/** One conversation as a command-line driver keeps it. */
export interface CliSessionRecord {
  id: string;
  title: string;
  /** Stands for the folder the harness runs in; a session answers only requests that name it. */
  projectPathHash: string;
  threadId?: string;
  /** Oldest first. */
  messages: AgentMessage[];
  /** Where the agent of a managed account keeps the conversation. No other account's finds it there. */
  accountFolder?: string;
  /** The harness's own id of the conversation. */
  nativeSessionId?: string;
  /** Those that it has left, oldest first. The harness keeps them until the session is deleted. */
  copiedFrom?: string[];
  /** The thread's messages, by what the harness calls them, where its conversation began as a copy of another or can't tell. */
  names?: Record<string, string>;
  /** What its last run said that all runs have used together, where a harness tells only that. */
  usedSoFar?: UnknownRecord;
  /** What its last run failed with, where a harness tells that again with the next one. */
  lastFailure?: string | undefined;
  /** A turn runs, or did when the app ended. */
  isAtWork?: boolean;
  /** Numbers up to this one may be those of answers, also of such that were lost with a turn. */
  numbersTaken?: number;
  createdAt: number;
  updatedAt: number;
}

export function goOnAs(session: CliSessionRecord, nativeSessionId: string | undefined): void {
  const former = session.nativeSessionId;
  if (former !== undefined && former !== nativeSessionId) session.copiedFrom = [...(session.copiedFrom ?? []), former];
  session.nativeSessionId = nativeSessionId;
}

/** The part of the configuration store that sessions are read through. */
export interface SessionFiles {
  read(relativePath: string): Promise<unknown>;
  list(relativeFolder: string): Promise<string[]>;
}

/** What the turn being run adds to messages that don't name it. */
export interface TurnProvenance {
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
}

export interface CostEstimate {
  costUsd: number;
  /** The price entry used. */
  entryId: string;
  rates: TokenRates;
  window: PricingProvenance['priceWindow'] | null;
  priceVersion: string | null;
}

/** Prices tokens from the local catalog; null when it has no price for the model. */
export type EstimateModelCost = (
  modelId: string | undefined,
  providerId: string | undefined,
  tokens: MessageTokens | undefined,
  at: number,
) => CostEstimate | null;

/** The sessions that its sub-agents have at the harness. */
export function subagentSessions({ messages }: CliSessionRecord): string[] {
  return messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'subagent' && part.activity.childSessionId) || []),
  );
}

export function cliSessionsFolder(driverId: string): string {
  return `drivers/${driverId}/sessions`;
}

export function cliSessionPath(driverId: string, sessionId: string): string {
  return `${cliSessionsFolder(driverId)}/${sessionId}.json`;
}

export function hashProjectPath(projectPath: string): string {
  return createHash('sha256').update(projectPath).digest('hex');
}

/** The live record of a session: every later change goes to the object in the cache. */
export async function requireCliSession(
  storage: SessionFiles,
  driverId: string,
  cache: Map<string, CliSessionRecord>,
  projectPath: string,
  sessionId: string,
): Promise<CliSessionRecord> {
  const stored = cache.get(sessionId) ?? (await storage.read(cliSessionPath(driverId, sessionId)).catch(whenDamaged));
  // Another caller may have cached it while this one read.
  const session = cache.get(sessionId) ?? stored;
  if (!isCliSession(session) || session.projectPathHash !== hashProjectPath(projectPath)) {
    throw new Error(`CLI session is unavailable: ${sessionId}`);
  }
  cache.set(sessionId, session);
  return session;
}

/** A thread goes on in another session, which is told the conversation. */
export function whenDamaged(error: unknown): void {
  if (!(error instanceof CorruptFileError)) throw error;
}

/** The session a thread used last in a folder, under the same account. One whose account was removed is left to the others, to be deleted. */
export async function findLatestThreadCliSession(
  storage: SessionFiles,
  driverId: string,
  projectPath: string,
  threadId: string,
  accountFolder?: string,
): Promise<CliSessionRecord | null> {
  const folder = cliSessionsFolder(driverId);
  const projectPathHash = hashProjectPath(projectPath);
  const names = await storage.list(folder).catch(() => []);
  let latest: CliSessionRecord | null = null;
  let left: CliSessionRecord | null = null;
  for (const name of names) {
    if (!name.endsWith('.json')) continue;
    const session = await storage.read(`${folder}/${name}`).catch(() => undefined);
    if (!isCliSession(session) || session.threadId !== threadId || session.projectPathHash !== projectPathHash)
      continue;
    if (session.accountFolder === accountFolder) {
      if (!latest || session.updatedAt > latest.updatedAt) latest = session;
    } else if (session.accountFolder !== undefined && !existsSync(session.accountFolder)) {
      const { nativeSessionId: _gone, ...rest } = session;
      left = rest;
    }
  }
  return latest ?? left;
}

/** Takes whole snapshots of messages into a session's transcript, in place. */
export function mergeSessionMessages(
  session: Pick<CliSessionRecord, 'messages'>,
  messages: readonly AgentMessage[],
  provenance: TurnProvenance | undefined,
  driverId: string,
): void {
  const transcript = session.messages;
  let inOrder = true;
  for (const message of messages) {
    const incoming = withProvenance(message, provenance, driverId);
    const index = transcript.findLastIndex(({ id }) => id === incoming.id);
    const stored = transcript[index];
    if (stored) {
      inOrder &&= stored.createdAt === incoming.createdAt;
      transcript[index] = mergeSnapshot(stored, incoming);
    } else {
      const last = transcript.at(-1)?.createdAt ?? -Infinity;
      // Where the clock was set back since, the times tell no order.
      inOrder &&= last <= incoming.createdAt || last > Date.now();
      transcript.push(incoming);
    }
  }
  if (!inOrder) transcript.sort((left, right) => left.createdAt - right.createdAt);
}

/** Applies one event to the messages it names, in place; events of unknown messages and parts change nothing. */
export function foldEventIntoMessages(
  messages: AgentMessage[],
  event: AgentEvent,
  estimateCost?: EstimateModelCost,
): void {
  switch (event.type) {
    case 'message.part.updated': {
      const message = findMessage(messages, event.part.messageID);
      if (message)
        changePart(message.parts, event.part.id, (part) => (part ? mergeStreamedPart(part, event.part) : event.part));
      return;
    }
    case 'message.part.delta': {
      const message = findMessage(messages, event.messageId);
      if (message)
        changePart(message.parts, event.partId, (part) => part && appendPartDelta(part, event.field, event.delta));
      return;
    }
    case 'message.completed': {
      const message = findMessage(messages, event.messageId);
      if (!message) return;
      message.completedAt = Date.now();
      if (event.error === undefined) delete message.error;
      else message.error = event.error;
      copyUsage(message, event);
      estimateMissingCost(message, estimateCost);
      return;
    }
    case 'usage.updated': {
      const message = findMessage(messages, event.messageId);
      if (!message) return;
      copyUsage(message, event);
      if (event.cost !== undefined) message.sessionCostUsd = event.cost;
      estimateMissingCost(message, estimateCost);
      return;
    }
    default:
  }
}

/** Prices a message whose harness reported no cost. A provider's own figure always stands; an estimate is made afresh. */
export function estimateMissingCost(message: AgentMessage, estimateCost: EstimateModelCost | undefined): void {
  const provenance = message.costProvenance;
  const isEstimate = provenance?.source === 'model_catalog';
  if (!estimateCost || (isEstimate ? !provenance.rates : message.cost !== undefined)) return;
  delete message.cost;
  delete message.costProvenance;
  const capturedAt = message.completedAt ?? message.createdAt;
  const { tokens, normalizedUsage } = message;
  const estimate = estimateCost(
    message.pricingModelId ?? message.modelId,
    message.providerId,
    tokens ?? (normalizedUsage && messageTokens(normalizedUsage)),
    capturedAt,
  );
  if (!estimate) return;
  message.cost = estimate.costUsd;
  message.costProvenance = {
    source: 'model_catalog',
    sourceId: estimate.entryId,
    currency: 'USD',
    capturedAt,
    rates: estimate.rates,
    ...(estimate.priceVersion !== null && { priceVersion: estimate.priceVersion }),
    ...(estimate.window && { priceWindow: estimate.window }),
  };
}

function withProvenance(message: AgentMessage, provenance: TurnProvenance | undefined, driverId: string): AgentMessage {
  const filled = { ...message, harnessId: message.harnessId ?? driverId };
  for (const field of ['providerId', 'modelId', 'thinkingLevel'] as const) {
    const value = message[field] ?? provenance?.[field];
    if (value !== undefined) filled[field] = value;
  }
  return filled;
}

function mergeSnapshot(stored: AgentMessage, incoming: AgentMessage): AgentMessage {
  const storedParts = new Map(stored.parts.map((part) => [part.id, part]));
  const merged: AgentMessage = {
    ...stored,
    ...incoming,
    parts: incoming.parts.map((part) => {
      const held = storedParts.get(part.id);
      return held ? mergeStreamedPart(held, part) : part;
    }),
  };
  // A snapshot often comes without the figures an earlier event reported.
  const figures = {
    tokens: incoming.tokens ?? stored.tokens,
    normalizedUsage: incoming.normalizedUsage ?? stored.normalizedUsage,
    cost: incoming.cost ?? stored.cost,
    // A cost explains itself or nothing does: another cost's provenance would be false.
    costProvenance:
      incoming.cost === undefined ? (incoming.costProvenance ?? stored.costProvenance) : incoming.costProvenance,
  };
  return withoutAbsent({ ...merged, ...figures });
}

function copyUsage(message: AgentMessage, event: UsageFigures): void {
  const { tokens, normalizedUsage, rateLimits, credits, bankedResets, contextWindow, contextUsed, contextEstimated } =
    event;
  Object.assign(
    message,
    withoutAbsent({
      tokens,
      normalizedUsage,
      rateLimits,
      credits,
      bankedResets,
      contextWindow,
      contextUsed,
      contextEstimated,
    }),
  );
}

/** Live traffic lands at the end. */
function findMessage(messages: readonly AgentMessage[], id: string): AgentMessage | undefined {
  return messages.findLast((message) => message.id === id);
}

function changePart(
  parts: AgentPart[],
  id: string,
  change: (part: AgentPart | undefined) => AgentPart | undefined,
): void {
  const index = parts.findLastIndex((part) => part.id === id);
  const changed = change(parts[index]);
  if (changed) parts[index === -1 ? parts.length : index] = changed;
}

function isCliSession(value: unknown): value is CliSessionRecord {
  return (
    isRecord(value) &&
    typeof value['id'] === 'string' &&
    typeof value['projectPathHash'] === 'string' &&
    Array.isArray(value['messages'])
  );
}
