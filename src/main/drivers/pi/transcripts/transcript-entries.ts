import { randomUUID } from 'node:crypto';
import { setImmediate as nextTick } from 'node:timers/promises';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../../lib/wire-readers.ts';
import { buildAssistantMessage, buildCompactionMessage, plainTextOf, withToolResult } from '../pi-messages.ts';
import { isTerminal } from '../pi-subagent-cards.ts';

/** So many lines are read at a time, so that a long transcript never holds up the app. */
const LINES_AT_ONCE = 200;

/** Marks an answer that the app wrote into a transcript. */
export const SEEDED_API = 'unknown';

/** One line of a transcript. */
export type TranscriptEntry = UnknownRecord & { id: string };

export async function parseEntries(text: string): Promise<TranscriptEntry[]> {
  const entries: TranscriptEntry[] = [];
  for (const [index, line] of text.split('\n').entries()) {
    const entry = parseJson(line);
    if (isRecord(entry) && typeof entry['id'] === 'string') entries.push({ ...entry, id: entry['id'] });
    if (index % LINES_AT_ONCE === LINES_AT_ONCE - 1) await nextTick();
  }
  return entries;
}

/** The way from the first entry to the last, without the messages that were taken out of the model's sight. */
export function activeBranch(entries: readonly TranscriptEntry[]): TranscriptEntry[] {
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const way = new Set<TranscriptEntry>();
  for (let entry = entries.at(-1); entry && !way.has(entry); entry = byId.get(textOf(entry, 'parentId') ?? ''))
    way.add(entry);
  const branch = [...way].reverse();
  const edits = branch.filter((entry) => entry['type'] === 'context_edit' && entry['replacement'] === null);
  const removed = new Set(edits.map((edit) => edit['targetId']));
  return branch.filter(({ id }) => !removed.has(id));
}

export function messageOf(entry: TranscriptEntry): UnknownRecord {
  return (entry['type'] === 'message' && recordOf(entry, 'message')) || {};
}

function timeOf(entry: TranscriptEntry): number {
  return numberOf(messageOf(entry), 'timestamp') ?? (Date.parse(textOf(entry, 'timestamp') ?? '') || Date.now());
}

/** The entries as messages of the app's session; the first answer gets the index after `turnIndex`. */
export function entriesToMessages(
  entries: readonly TranscriptEntry[],
  sessionId: string,
  turnIndex = 0,
): AgentMessage[] {
  const messages: AgentMessage[] = [];
  let [answers, questions] = [turnIndex, 0];
  for (const entry of entries) {
    const [native, createdAt] = [messageOf(entry), timeOf(entry)];
    const text = plainTextOf(native['content']);
    if (entry['type'] === 'compaction') {
      messages.push(...compactionOf(entry, entries, `pi-${sessionId}-compaction-${answers}`));
    } else if (native['role'] === 'assistant') {
      answers += 1;
      const answer = buildAssistantMessage({ ...native, timestamp: createdAt }, sessionId, answers);
      messages.push({ ...answer, completedAt: Date.parse(textOf(entry, 'timestamp') ?? '') || createdAt });
    } else if (native['role'] === 'user' && text !== '') {
      questions += 1;
      const id = `pi-${sessionId}-user-${questions}`;
      messages.push({ id, role: 'user', createdAt, parts: [{ id: `${id}:text`, messageID: id, type: 'text', text }] });
    } else if (native['role'] === 'toolResult') {
      const isCalled = (part: AgentPart) => 'callID' in part && part.callID === native['toolCallId'];
      const caller = messages.findLast(({ parts }) => parts.some(isCalled));
      if (caller) caller.parts = caller.parts.map((part) => (isCalled(part) ? withToolResult(part, native) : part));
    }
  }
  return messages;
}

/** The messages with calls that were under way as the app ended, or were taken for cut off, and ran to their end without it. */
export function withLostResults(
  messages: readonly AgentMessage[],
  entries: readonly TranscriptEntry[],
): AgentMessage[] {
  const results = new Map(
    entries.map((entry) => [messageOf(entry)['toolCallId'], entry] as const).filter(([callId]) => callId !== undefined),
  );
  return messages.flatMap((message) => {
    let hasChanged = false;
    const parts = message.parts.map((part) => {
      const result = part.type === 'tool' ? results.get(part.callID) : undefined;
      if (part.type !== 'tool' || !result) return part;
      const { status, output } = part.state;
      const { leftRunning, ...metadata } = part.state.metadata ?? {};
      if (status === 'aborted' ? output !== undefined && !leftRunning : isTerminal(status)) return part;
      hasChanged = true;
      const known = leftRunning ? { ...part, state: { ...part.state, metadata } } : part;
      const ended = withToolResult(known, messageOf(result));
      const { time } = part.state;
      return ended.type === 'tool' && time
        ? { ...ended, state: { ...ended.state, time: { ...time, end: timeOf(result) } } }
        : ended;
    });
    return hasChanged ? [{ ...message, parts }] : [];
  });
}

export async function parseNativePiTranscriptText(text: string, sessionId: string): Promise<AgentMessage[]> {
  return entriesToMessages(activeBranch(await parseEntries(text)), sessionId);
}

/** The compactions that the live stream lost, as messages. Those that are known get the boundary they lack, in place. */
export function reconcileNativeCompactions(
  known: readonly AgentMessage[],
  entries: readonly TranscriptEntry[],
  sessionId: string,
): AgentMessage[] {
  const parts = known.flatMap((message) => message.parts.filter((part) => part.type === 'compaction'));
  for (const part of parts) {
    const kept = entries.find(({ id }) => id === part.firstKeptEntryId);
    if (kept) part.firstKeptCreatedAt ??= timeOf(kept);
  }
  const isMirrored = (entry: TranscriptEntry) =>
    parts.some(
      ({ firstKeptEntryId, summary }) =>
        (firstKeptEntryId !== undefined && firstKeptEntryId === entry['firstKeptEntryId']) ||
        summary?.trim() === textOf(entry, 'summary')?.trim(),
    );
  return entries
    .filter((entry) => entry['type'] === 'compaction' && !isMirrored(entry))
    .flatMap((entry) => compactionOf(entry, entries, `pi-${sessionId}-compaction-native-${timeOf(entry)}`));
}

function compactionOf(entry: TranscriptEntry, entries: readonly TranscriptEntry[], id: string): AgentMessage[] {
  const kept = entries.find((each) => each.id === entry['firstKeptEntryId']);
  const message = buildCompactionMessage(id, entry, { createdAt: timeOf(entry), keptAt: kept && timeOf(kept) });
  return message ? [message] : [];
}

/** The words of a message, as the user or the model wrote them. */
export function wordsOf({ parts }: AgentMessage): string {
  const words = parts.flatMap((part) => {
    if (part.type === 'user-presentation') return [part.presentation.action, part.presentation.body];
    return part.type === 'text' ? [part.text] : [];
  });
  return words.filter(Boolean).join('\n').trim();
}

/** The lines of a transcript that holds these messages' words; none when they have none. Invented tool results would mislead. */
export function prefillTranscriptEntries(
  projectPath: string,
  nativeSessionId: string,
  messages: readonly AgentMessage[],
): string[] {
  const nothing = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  // Pi's accounting fails on an answer without them.
  const answer = { stopReason: 'stop', usage: { ...nothing, totalTokens: 0, cost: { ...nothing, total: 0 } } };
  let parentId: string | null = null;
  const entries = messages
    .filter((message) => wordsOf(message) !== '')
    .map((message) => {
      const { role, createdAt, providerId = 'unknown', modelId = 'unknown' } = message;
      const said = { role, content: [{ type: 'text', text: wordsOf(message) }], timestamp: createdAt };
      const entry = {
        type: 'message',
        id: randomUUID(),
        parentId,
        timestamp: new Date(createdAt).toISOString(),
        message: role === 'user' ? said : { ...said, ...answer, api: SEEDED_API, provider: providerId, model: modelId },
      };
      parentId = entry.id;
      return entry;
    });
  const header = { type: 'session', version: 3, id: nativeSessionId, timestamp: new Date(), cwd: projectPath };
  return entries.length === 0 ? [] : [header, ...entries].map((entry) => JSON.stringify(entry));
}
