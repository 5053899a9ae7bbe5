/*
 * Turns Pi's native records into the app's messages and parts. An assistant record goes block by
 * block through the content mapping, where a tool call becomes a pending part; once its fate is
 * known, that part is passed in again with a result, or to be ended or marked as left running.
 * Compactions become messages of their own, and the last functions reduce raw content to plain
 * text. Nothing is shared between calls and no argument is changed: each step answers new objects.
 * Ids come from session, turn and block position, so mapping the same record again yields the same
 * ids.
 */
import { PAGE_ANSWERED } from '../../../lib/connection-failure.ts';
import { CUT_ANSWER } from '../../../lib/conversation/cut-answer.ts';
import { stripThinkingArtifacts } from '../../../lib/conversation/thinking-artifacts.ts';
import { isCodeModeToolName } from '../../../lib/conversation/tool-names.ts';
import type { AgentMessage, AgentPart, ToolPart } from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { SPAWN_TOOL } from './pi-markers.ts';
import { isTerminal, spawnResultPatch, tdlSubagentPart, withActivity } from './pi-subagent-cards.ts';
import { usageOfMessage } from './pi-usage.ts';

/** Pi counts anew in every process, but ids must be unique in the whole session. */
export function latestPiTurnIndex(messages: readonly AgentMessage[], sessionId: string): number {
  // For session `s1`, the ids `pi-s1-3` and `pi-s1-12` give 12. An id without the prefix counts as
  // 0, a suffix that is no whole number leaves the highest so far, and an empty list gives 0.
  const prefix = `pi-${sessionId}-`;
  return messages.reduce((latest, { id }) => {
    const index = id.startsWith(prefix) ? Number(id.slice(prefix.length)) : 0;
    return Number.isSafeInteger(index) ? Math.max(latest, index) : latest;
  }, 0);
}

export function buildAssistantMessage(native: UnknownRecord, sessionId: string, turnIndex: number): AgentMessage {
  const id = `pi-${sessionId}-${turnIndex}`;
  // Without a timestamp the time of mapping is used, so such a record gets another time when it is
  // mapped again.
  const createdAt = numberOf(native, 'timestamp') ?? Date.now();
  const [modelId, responseModel] = [textOf(native, 'model'), textOf(native, 'responseModel')];
  // The index is the block's place in Pi's own list, and blocks that map to nothing still use one
  // up. Text, an unknown block and then text become `:text:0` and `:text:2`.
  const parts = (listOf(native, 'content') ?? []).flatMap((block, index) => mapPiContentBlock(block, id, index) ?? []);
  return withoutAbsent({
    id,
    role: 'assistant',
    parts,
    createdAt,
    harnessId: 'pi',
    modelId,
    providerId: textOf(native, 'provider'),
    pricingModelId: responseModel === modelId ? undefined : responseModel,
    ...usageOfMessage(native['usage'], responseModel ?? modelId, createdAt),
    error: failureOf(native, parts),
  });
}

/** How Pi's clients tell that nothing they understand came back. */
const NO_EVENTS = /stream ended (?:before|without)|ended without sending/i;

function failureOf({ stopReason, errorMessage }: UnknownRecord, parts: readonly AgentPart[]): string | undefined {
  // Pi goes on by itself behind a call.
  if (stopReason === 'length' && !parts.some((part) => 'callID' in part)) return CUT_ANSWER;
  // A message cut for length that does hold a call falls through to here and counts as no failure.
  if (stopReason !== 'error' && stopReason !== 'aborted') return undefined;
  const words = typeof errorMessage === 'string' ? errorMessage : '';
  // Once any part was mapped, Pi's own words are kept, even if they match.
  return parts.length === 0 && NO_EVENTS.test(words) ? PAGE_ANSWERED : words;
}

export function mapPiContentBlock(block: unknown, messageID: string, index: number): AgentPart | undefined {
  if (!isRecord(block)) return undefined;
  switch (block['type']) {
    case 'text': {
      const text = stripThinkingArtifacts(textOf(block, 'text') ?? '');
      return { id: `${messageID}:text:${index}`, messageID, type: 'text', text };
    }
    case 'thinking': {
      const [text = '', summary] = [textOf(block, 'thinking'), textOf(block, 'summary')];
      return { id: `${messageID}:reasoning:${index}`, messageID, type: 'reasoning', text, ...(summary && { summary }) };
    }
    case 'toolCall': {
      // An empty id is replaced too, since several calls with one would share a part id.
      const callId = textOf(block, 'id') || `call-${index}`;
      return callPart(messageID, callId, textOf(block, 'name') ?? 'tool', recordOf(block, 'arguments') ?? {});
    }
    default:
      return undefined;
  }
}

/**
 * The spawn tool becomes a subagent part, which keeps its status in `activity` and not in `state`;
 * that is why the functions below treat the two kinds apart.
 */
export function callPart(messageID: string, callID: string, tool: string, input: UnknownRecord): AgentPart {
  if (tool === SPAWN_TOOL) return tdlSubagentPart(messageID, callID, input);
  return {
    id: `${messageID}:tool:${callID}`,
    messageID,
    type: 'tool',
    callID,
    tool,
    ...(isCodeModeToolName(tool) && { codeMode: true }),
    state: { status: 'pending', input },
  };
}

/** How Pi's tools end with a turn that is stopped. */
const CUT_OFF = /(^|\n)(Command|Operation) aborted$/;

/** The call once it has its result: `content`, `isError` and `details`. */
export function withToolResult(part: AgentPart, result: UnknownRecord): AgentPart {
  const output = serializeContent(result['content']);
  const hasFailed = result['isError'] === true;
  if (part.type === 'subagent') {
    // Output that yields no patch ends the subagent as an error, whatever `isError` says.
    return withActivity(part, spawnResultPatch(output) ?? { status: 'error', error: output });
  }
  if (part.type !== 'tool') return part;
  // A call that the user refused ends so, too.
  const isCutOff = hasFailed && CUT_OFF.test(output ?? '') && part.state.metadata?.['refused'] !== true;
  // A failed result whose last line is exactly `Command aborted` becomes `aborted` without an
  // error. Any other failure becomes `error`, with the same text as output and as error.
  return {
    ...part,
    state: withoutAbsent({
      ...part.state,
      status: isCutOff ? 'aborted' : hasFailed ? 'error' : 'completed',
      output,
      error: hasFailed && !isCutOff ? output : undefined,
      time: endedTime(part),
    }),
  };
}

/** The calls of a message that will never end, ended. */
export function unfinishedParts({ parts }: AgentMessage): AgentPart[] {
  // Answers the changed parts alone, not the message's whole list: text, reasoning and finished
  // calls are left out.
  return parts.flatMap((part): AgentPart[] => {
    if (part.type === 'subagent' && !isTerminal(part.activity.status))
      return [withActivity(part, { status: 'aborted' })];
    if (part.type !== 'tool' || isTerminal(part.state.status)) return [];
    return [{ ...part, state: withoutAbsent({ ...part.state, status: 'aborted', time: endedTime(part) }) }];
  });
}

/** What became of a call on a machine out of reach is known once that is back. */
export function leftRunning(part: AgentPart): AgentPart {
  if (part.type !== 'tool') return part;
  const error =
    'The turn was ended here while its machine was out of reach. This went on there, and may have been done.';
  // The status stays as it was; only the explanation and the `leftRunning` mark are added.
  return { ...part, state: { ...part.state, error, metadata: { ...part.state.metadata, leftRunning: true } } };
}

/**
 * A call that never got a time gets none here.
 */
function endedTime({ state: { time } }: ToolPart): ToolPart['state']['time'] {
  return time && { ...time, end: Date.now() };
}

/** From a compaction's result or its entry in the transcript; nothing for one without a summary. */
export function buildCompactionMessage(
  id: string,
  compaction: UnknownRecord,
  { createdAt, keptAt, auto = true }: { createdAt: number; keptAt: number | undefined; auto?: boolean },
): AgentMessage | undefined {
  const summary = textOf(compaction, 'summary');
  // Blank space alone counts as no summary, but a real one is kept untrimmed.
  if (!summary?.trim()) return undefined;
  const part = {
    id: `${id}:compaction`,
    messageID: id,
    type: 'compaction',
    auto,
    summary,
    firstKeptEntryId: textOf(compaction, 'firstKeptEntryId'),
    firstKeptCreatedAt: keptAt,
  } as const;
  return {
    id,
    role: 'assistant',
    origin: 'compaction',
    visibility: 'working_trace',
    createdAt,
    completedAt: createdAt,
    parts: [withoutAbsent(part)],
    ...usageOfMessage(compaction['usage'], undefined, createdAt),
  };
}

/** What is stored of a message's or a result's content: never the data of a picture. */
export function serializeContent(content: unknown): string | undefined {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return undefined;
  // Blocks that give no text leave no empty line, and a list that gives none at all becomes
  // undefined, not an empty string.
  return content.map(serializeBlock).filter(Boolean).join('\n') || undefined;
}

function serializeBlock(block: unknown): string {
  if (typeof block === 'string') return block;
  if (!isRecord(block)) return '';
  const data = block['type'] === 'image' ? textOf(block, 'data') : undefined;
  // An image without data also lands here, as does a block of unknown type, which is kept as JSON.
  if (data === undefined) return textOf(block, 'text', 'thinking') ?? JSON.stringify(block);
  // Four base64 characters carry three bytes: 4096 characters are 3072 bytes, so 3 KB. Rounding up
  // keeps a tiny picture from showing as 0 KB.
  const kilobytes = Math.ceil((data.length * 0.75) / 1024);
  return `[image omitted from the persisted record: ${textOf(block, 'mimeType') ?? 'image'}, ${kilobytes} KB]`;
}

const PICTURE_NOTE = String.raw`\[Image(?:: original| converted from| omitted:) [^\n]*\]`;
/**
 * Matches only at the very end, behind an empty line: `Look`, an empty line and `[Image: original
 * 10x10]` leave `Look`, while a note quoted in mid-prompt stays.
 */
const PICTURE_NOTES = new RegExp(String.raw`\n\n${PICTURE_NOTE}(?:\n${PICTURE_NOTE})*$`);

/** A prompt as Pi was given it: behind the words Pi tells of each picture that it has scaled down, converted or left out. */
export const promptTextOf = (content: unknown): string => plainTextOf(content).replace(PICTURE_NOTES, '');

/** The text blocks alone. */
export function plainTextOf(content: unknown): string {
  // Answers an empty string where `serializeContent` would answer undefined, so `promptTextOf` can
  // call `replace` on it directly.
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  return content
    .filter(isRecord)
    .flatMap((block) => (block['type'] === 'text' && textOf(block, 'text')) || [])
    .join('\n');
}
