/*
 * Maps the records of an OpenCode V2 transcript to the app's messages and parts.
 * `mapOpenCodeV2Message` goes by the record type and leaves the parts to the builders below it.
 * The event reader calls the part and tool-state builders too, so a change to them alters both the
 * live view and the stored one. Nothing is kept between calls: ids are worked out from the message
 * id and the place or call id, which is what lets a part met twice be known as the same.
 */
import { stripThinkingArtifacts } from '../../../../lib/conversation/thinking-artifacts.ts';
import { isCodeModeToolName } from '../../../../lib/conversation/tool-names.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type {
  ActivityStatus,
  AgentMessage,
  AgentPart,
  CompactionPart,
  SubagentActivity,
  ToolState,
} from '../../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, numberOf, textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import {
  errorMessageOf,
  fieldsOf,
  isAbortError,
  mapOpenCodeUsage,
  recordsIn,
  reportedCost,
  requestUsage,
  withOutcome,
} from '../wire.ts';

/**
 * A status that is not listed here comes out as `pending`. `streaming` is what the event reader
 * gives a call whose input is still coming.
 */
const TOOL_STATUSES: Readonly<Record<string, ActivityStatus>> = {
  streaming: 'running',
  running: 'running',
  completed: 'completed',
  error: 'error',
};
/**
 * `[^]` matches line breaks as well, so an answer of several lines is taken whole. The pattern is
 * tied to both ends: output with anything around the envelope stays as it is.
 */
const SUBAGENT_ENVELOPE = /^<subagent [^>]*>\n([^]*)\n<\/subagent>$/;

/** Parts have no ids of their own here; these are the same in the events and in every read of the transcript. */
export function partId(
  messageId: string,
  kind: 'text' | 'reasoning' | 'tool' | 'file',
  place: string | number,
): string {
  // Call `c7` of message `m1` becomes `m1:tool:c7`, and its second text `m1:text:1`.
  return `${messageId}:${kind}:${place}`;
}

/**
 * What the model was told beside the conversation maps to nothing, the app's own system prompt among it: kept as
 * messages, each would count as the beginning of a turn.
 */
export function mapOpenCodeV2Message(record: UnknownRecord): AgentMessage | undefined {
  const id = textOf(record, 'id');
  // Without an id of the message, none could be made for its parts.
  if (!id) return undefined;
  const createdAt = numberOf(fieldsOf(record, 'time'), 'created') ?? 0;
  if (record['type'] === 'user') return { id, role: 'user', parts: userParts(record, id), createdAt };
  const { error, status } = record;
  const modelId = textOf(fieldsOf(record, 'model'), 'id');
  // What answers and summaries have in common, as a summary is shown as a message of the assistant
  // too.
  const answer = {
    id,
    role: 'assistant',
    modelId,
    providerId: textOf(fieldsOf(record, 'model'), 'providerID'),
    createdAt,
    cost: reportedCost(record, modelId),
  } as const;
  if (record['type'] === 'assistant') {
    // An answer that was aborted carries no error, since being stopped is not a failure.
    return withoutAbsent({
      ...answer,
      parts: assistantParts(record, id),
      completedAt: numberOf(fieldsOf(record, 'time'), 'completed'),
      ...requestUsage(record['tokens']),
      error: isAbortError(error) ? undefined : errorMessageOf(error),
    });
  }
  if (record['type'] !== 'compaction') return undefined;
  // A summary counts as completed when it succeeded or truly failed, and the time of its creation
  // stands for the end. One that is running or was aborted has neither an end nor an error.
  return withoutAbsent<AgentMessage>({
    ...answer,
    origin: 'compaction',
    visibility: 'working_trace',
    parts: [compactionPart(id, record['reason'], textOf(record, 'summary'))],
    completedAt: status === 'completed' || (status === 'failed' && !isAbortError(error)) ? createdAt : undefined,
    ...mapOpenCodeUsage(record['tokens']),
    error:
      status === 'failed' && !isAbortError(error) ? (errorMessageOf(error) ?? 'Context compaction failed') : undefined,
  });
}

/**
 * A message holds one such part, so the id needs no ordinal. The summary is left out while there
 * is none, as when compaction has just started.
 */
export function compactionPart(messageID: string, reason: unknown, summary: string | undefined): CompactionPart {
  return {
    type: 'compaction',
    id: `${messageID}:compaction`,
    messageID,
    auto: reason === 'auto',
    ...(summary && { summary }),
  };
}

export function mapOpenCodeV2ToolState(state: UnknownRecord): ToolState {
  const status = TOOL_STATUSES[textOf(state, 'status') ?? ''] ?? 'pending';
  const { input, executed } = state;
  // While a call is streaming, its input may be text. If that does not parse to a record, as half
  // an object does not, the raw text is kept in the metadata as `streamingInput`.
  const parsed = typeof input === 'string' ? parseJson(input) : input;
  const metadata = {
    ...fieldsOf(state, 'metadata'),
    ...(typeof executed === 'boolean' && { executed }),
    ...(typeof input === 'string' && !isRecord(parsed) && { streamingInput: input }),
  };
  // A file adds its name or its address, other content its text; empty entries add no line.
  const output = recordsIn(state['content']).flatMap(
    (entry) => (entry['type'] === 'file' ? textOf(entry, 'name', 'uri') : textOf(entry, 'text')) || [],
  );
  const told = withoutAbsent<ToolState>({
    status,
    input: fieldsOf(parsed),
    metadata: Object.keys(metadata).length > 0 ? metadata : undefined,
    output: output.join('\n') || undefined,
    error: status === 'error' ? errorMessageOf(state['error']) || 'Tool call failed' : undefined,
    time: timeOf(state),
  });
  return withOutcome(told);
}

/**
 * The id is made from the call id, so each later state of a call goes to the same part. A
 * `subagent` call becomes a part of its own type, with its state turned into an activity.
 */
export function toolPartFor(messageID: string, callID: string, tool: string, state: ToolState): AgentPart {
  const ids = { id: partId(messageID, 'tool', callID), messageID, callID };
  if (tool === 'subagent') return { type: 'subagent', ...ids, activity: subagentActivity(state) };
  const runsScript = tool === 'execute' || isCodeModeToolName(tool);
  return { type: 'tool', ...ids, tool, ...(runsScript && { codeMode: true }), state };
}

/**
 * The child session is looked for in the metadata first, then in the input under three spellings.
 * The envelope around the output is taken off, leaving the answer inside.
 */
function subagentActivity({ status, input, metadata = {}, output, error, time }: ToolState): SubagentActivity {
  return withoutAbsent({
    status,
    agent: textOf(input, 'agent', 'subagent_type') ?? '',
    description: textOf(input, 'description') ?? 'Delegated task',
    prompt: textOf(input, 'prompt'),
    harnessId: OPENCODE_HARNESS_ID,
    childSessionId: textOf(metadata, 'sessionID') ?? textOf(input, 'sessionID', 'session_id', 'task_id'),
    providerId: textOf(fieldsOf(metadata, 'model'), 'providerID'),
    modelId: textOf(fieldsOf(metadata, 'model'), 'modelID'),
    background: metadata['background'] === true || input['background'] === true,
    output: output?.replace(SUBAGENT_ENVELOPE, '$1'),
    error,
    time,
  });
}

/**
 * The text part comes first and is there even when empty. Files are numbered by their place in the
 * record, skipped entries included: if entry 0 is no record, the next file is still `m1:file:1`.
 */
function userParts(record: UnknownRecord, messageID: string): AgentPart[] {
  const files = (listOf(record, 'files') ?? []).flatMap((file, index): AgentPart[] => {
    if (!isRecord(file)) return [];
    const filename = textOf(file, 'name');
    const url = textOf(file, 'uri') ?? textOf(fieldsOf(file, 'source'), 'uri') ?? '';
    const mime = textOf(file, 'mime') ?? '';
    return [
      { type: 'file', id: partId(messageID, 'file', index), messageID, mime, url, ...(filename && { filename }) },
    ];
  });
  return [{ type: 'text', id: partId(messageID, 'text', 0), messageID, text: textOf(record, 'text') ?? '' }, ...files];
}

function assistantParts(record: UnknownRecord, messageID: string): AgentPart[] {
  // Text and reasoning are counted apart, to agree with the ordinals in the events. Text,
  // reasoning, tool, text gives `text:0`, `reasoning:0`, the call id, then `text:1`.
  const ordinals = { text: 0, reasoning: 0 };
  return recordsIn(record['content']).flatMap((block): AgentPart[] => {
    const { type } = block;
    if (type === 'tool') {
      // The time of the block is a fallback: one inside the state is spread later and wins.
      const state = mapOpenCodeV2ToolState({ time: block['time'], ...fieldsOf(block, 'state') });
      return [toolPartFor(messageID, textOf(block, 'id') ?? '', textOf(block, 'name') ?? '', state)];
    }
    if (type !== 'text' && type !== 'reasoning') return [];
    const ids = { id: partId(messageID, type, ordinals[type]++), messageID };
    const text = textOf(block, 'text') ?? '';
    if (type === 'text') return [{ type, ...ids, text: stripThinkingArtifacts(text) }];
    return [withoutAbsent({ type, ...ids, text, summary: textOf(block, 'summary') || undefined, time: timeOf(block) })];
  });
}

/**
 * No start means no time at all, whereas a missing end is simply left out.
 */
function timeOf(record: UnknownRecord): { start: number; end?: number } | undefined {
  const time = fieldsOf(record, 'time');
  const start = numberOf(time, 'created');
  return start === undefined ? undefined : withoutAbsent({ start, end: numberOf(time, 'completed') });
}
