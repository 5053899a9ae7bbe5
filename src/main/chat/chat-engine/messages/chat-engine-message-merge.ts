import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { mergeParts } from '../../../../lib/conversation/agent-part-merge.ts';
import { saidAt } from '../../../../lib/conversation/said-at.ts';

/**
 * The stored conversation with what its harness reports, in order. What the user wrote stays as it was stored, and what once
 * moved to the working trace stays there.
 */
export function mergeAgentMessages(
  current: readonly AgentMessage[],
  incoming: readonly AgentMessage[],
): AgentMessage[] {
  const merged = new Map(current.map((message) => [message.id, message]));
  const reported: AgentMessage[] = [];
  for (const message of incoming) {
    const stored = merged.get(message.id);
    if (stored && staysAsStored(stored, message)) continue;
    const newer = stored ? withKnownEnds(withStreamedWork(message, stored), stored) : message;
    merged.set(message.id, newer);
    reported.push(newer);
  }
  const places = placesBehindPrompts(current, reported);
  const placeOf = (message: AgentMessage) => places.get(message) ?? message.createdAt;
  return [...merged.values()].toSorted((left, right) => placeOf(left) - placeOf(right));
}

/**
 * After the clock was set back, prompts are dated behind what stands before them, and harnesses know nothing of that: what they
 * report stands as far behind its prompt as it came after it. What is stored has its place already.
 */
function placesBehindPrompts(
  stored: readonly AgentMessage[],
  reported: readonly AgentMessage[],
): ReadonlyMap<AgentMessage, number> {
  const prompts = stored.filter(({ role }) => role === 'user').toSorted((left, right) => saidAt(left) - saidAt(right));
  const places = new Map<AgentMessage, number>();
  if (!prompts.some((prompt) => saidAt(prompt) < prompt.createdAt)) return places;
  const known = new Map(stored.map(({ id, createdAt }) => [id, createdAt]));
  let last = 0;
  for (const message of reported) {
    const prompt = prompts.findLast((each) => saidAt(each) <= message.createdAt);
    if (!prompt || saidAt(prompt) === prompt.createdAt) continue;
    last = known.get(message.id) ?? Math.max(last, prompt.createdAt + message.createdAt - saidAt(prompt));
    places.set(message, last);
  }
  return places;
}

/**
 * Keeps words that were rebuilt from the app's own log of a turn that was cut short: the harness may have noted less of
 * an answer than it had streamed.
 */
function withStreamedWork(message: AgentMessage, stored: AgentMessage): AgentMessage {
  if (stored.origin !== 'harness' || message.role !== 'assistant' || message.completedAt !== undefined) return message;
  return { ...message, origin: 'harness', parts: mergeParts(stored.parts, message.parts) };
}

/** Keeps the ends of calls and sub-agents that the app saw and their harness did not. */
function withKnownEnds(message: AgentMessage, { parts }: AgentMessage): AgentMessage {
  const stored = new Map(parts.map((part) => [part.id, part]));
  return {
    ...message,
    parts: message.parts.map((part) => {
      const known = stored.get(part.id);
      return known && isBetterKnown(known, part) ? known : part;
    }),
  };
}

/**
 * A harness knows how a sub-agent ended for its parent, and nothing of what the user had it do since. And where the app
 * ended before a result was in its transcript, it takes a finished call for one that was cut off.
 */
function isBetterKnown(stored: AgentPart, reported: AgentPart): boolean {
  if (stored.type === 'subagent' && stored.activity.retriedAt !== undefined) return true;
  const [known, told] = [outcomeOf(stored), outcomeOf(reported)];
  const hasEnded = known?.status === 'completed' || known?.status === 'error';
  return hasEnded && told?.status === 'aborted' && told.output === undefined && told.error === undefined;
}

const outcomeOf = (part: AgentPart) =>
  part.type === 'tool' ? part.state : part.type === 'subagent' ? part.activity : undefined;

function staysAsStored(stored: AgentMessage, incoming: AgentMessage): boolean {
  if (stored.role !== incoming.role) return false;
  return stored.role === 'user' || (stored.visibility === 'working_trace' && incoming.visibility === 'conversation');
}

/**
 * Decides who speaks in each message of a harness and where it shows. A suppressed terminal answer is one that is
 * delivered in another form, such as a document.
 */
export function classifyProviderMessages(
  messages: readonly AgentMessage[],
  suppressTerminalAnswer = false,
): AgentMessage[] {
  const lastPrompt = messages.findLastIndex(({ role }) => role === 'user');
  return messages.map((message, index) => {
    if (suppressTerminalAnswer && message.role === 'assistant' && index > lastPrompt) {
      return {
        ...message,
        origin: message.origin ?? 'provider',
        visibility: 'working_trace',
        parts: message.parts.filter(({ type }) => type !== 'text'),
      };
    }
    if (message.origin && message.visibility) return message;
    return message.role === 'user' ? classifyPrompt(message) : classifyAnswer(message);
  });
}

/** Those that belong in the conversation: the harness has copies of the app's own prompts, too. */
export const withoutEchoes = (messages: readonly AgentMessage[]): AgentMessage[] =>
  classifyProviderMessages(messages).filter(({ role, visibility }) => role !== 'user' || visibility !== 'hidden');

function classifyPrompt(message: AgentMessage): AgentMessage {
  const { parts } = message;
  if (parts.length > 0 && parts.every(({ type }) => type === 'compaction' || type === 'subagent')) {
    const origin = parts.some(({ type }) => type === 'subagent') ? 'subagent' : 'compaction';
    return { ...message, origin, visibility: 'working_trace' };
  }
  // The harness's copy of a prompt that the app has stored already.
  return {
    ...message,
    origin: 'provider',
    visibility: 'hidden',
    parts: [],
    transportParts: parts,
    transportOrigin: 'provider',
  };
}

function classifyAnswer(message: AgentMessage): AgentMessage {
  const compacted = message.parts.some(isCompactionPart);
  return compacted
    ? { ...message, origin: 'compaction', visibility: 'working_trace' }
    : { ...message, origin: 'provider', visibility: 'conversation' };
}

function isCompactionPart({ type }: AgentPart): boolean {
  return type === 'compaction' || type === 'compaction-summary';
}

/** What the pages may show. Hidden prompts can be kept as empty rows that mark where turns begin. */
export function presentableMessages(
  messages: readonly AgentMessage[],
  includeHiddenUserBoundaries = false,
): AgentMessage[] {
  return messages.flatMap((message) => {
    const { visibility = 'conversation', role } = message;
    if (visibility === 'conversation' || visibility === 'working_trace') return [withoutTransportParts(message)];
    if (!includeHiddenUserBoundaries || visibility !== 'hidden' || role !== 'user') return [];
    return [{ ...withoutTransportParts(message), visibility: 'working_trace', parts: [] }];
  });
}

export function withoutTransportParts(message: AgentMessage): AgentMessage {
  if (!('transportParts' in message)) return message;
  const { transportParts: _sent, ...shown } = message;
  return shown;
}

/**
 * Keeps the account each stored message ran on: a session that was filled from the stored conversation reports old
 * messages as its own. Also keeps the machine.
 */
export function restoreMirrorAccount(merged: readonly AgentMessage[], mirror: readonly AgentMessage[]): AgentMessage[] {
  const restored = restoreStored(merged, mirror, (message, stored) => {
    if (message.accountId === stored.accountId && (!stored.accountId || message.accountLabel === stored.accountLabel))
      return message;
    const { accountId: _id, accountLabel: _label, ...rest } = message;
    if (!stored.accountId) return rest;
    return {
      ...rest,
      accountId: stored.accountId,
      ...(stored.accountLabel !== undefined && { accountLabel: stored.accountLabel }),
    };
  });
  return restoreMirrorVantle(restored, mirror);
}

export function restoreMirrorVantle(merged: readonly AgentMessage[], mirror: readonly AgentMessage[]): AgentMessage[] {
  return restoreStored(merged, mirror, (message, stored) => {
    if (message.vantleId === stored.vantleId) return message;
    const { vantleId: _id, ...rest } = message;
    return stored.vantleId ? { ...rest, vantleId: stored.vantleId } : rest;
  });
}

/** A harness reports the level it runs at now, also for old messages. */
export function restoreMirrorThinkingLevel(
  merged: readonly AgentMessage[],
  mirror: readonly AgentMessage[],
): AgentMessage[] {
  return restoreStored(merged, mirror, (message, { thinkingLevel }) =>
    !thinkingLevel || thinkingLevel === message.thinkingLevel ? message : { ...message, thinkingLevel },
  );
}

function restoreStored(
  merged: readonly AgentMessage[],
  mirror: readonly AgentMessage[],
  restore: (message: AgentMessage, stored: AgentMessage) => AgentMessage,
): AgentMessage[] {
  const storedById = new Map(mirror.map((message) => [message.id, message]));
  return merged.map((message) => {
    const stored = storedById.get(message.id);
    return stored ? restore(message, stored) : message;
  });
}

/** One catalog for each harness and provider; a model that several drivers report is the last one's. */
export function mergeProviderCatalogs(catalogs: readonly ProviderCatalog[]): ProviderCatalog[] {
  const groups = new Map<
    string,
    { catalog: ProviderCatalog; models: Map<string, ProviderCatalog['models'][number]> }
  >();
  for (const catalog of catalogs) {
    const key = `${catalog.harnessId}\0${catalog.id}`;
    const group = groups.get(key) ?? { catalog, models: new Map() };
    groups.set(key, group);
    for (const model of catalog.models) group.models.set(`${model.providerId}\0${model.id}`, model);
  }
  return [...groups.values()].map(({ catalog, models }) => ({ ...catalog, models: [...models.values()] }));
}
