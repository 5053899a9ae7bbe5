import { STOPPED_BY_USER } from '../../../lib/conversation/tool-call-labels.ts';
import { normalizeAgentQuestions, permissionPatterns } from '../../../lib/conversation/agent-questions.ts';
import { type ProviderIssue, REFUSED_KEY_MESSAGE } from '../../../lib/providers/provider-issue.ts';
import type { RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import type { AgentEvent, MessageCompletedEvent, ToolReference } from '../../../lib/types/agent-event.ts';
import type {
  AgentMessage,
  AgentPart,
  CompactionPart,
  FilePart,
  SubagentActivity,
  SubagentPart,
  ToolPart,
} from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { fromProject } from '../permissions/command-place.ts';
import { serializeContent } from '../persistent-cli-text.ts';
import {
  claudeApiRetryIssue,
  claudeApiRetryKind,
  claudeResultIssue,
  claudeSessionLimitIssue,
  issueOf,
} from './claude-errors.ts';
import {
  idOfMessage,
  inItsFolder,
  messageFromAssistant,
  nextPlace,
  partFromBlock,
  QUESTION_TOOL,
  textField,
} from './claude-messages.ts';
import { aggregateModelUsage, contextTokens, reportedRateLimits, tokenUsage } from './claude-usage.ts';

/** What the records of one process have told so far; a message and its blocks come in many of them. */
export class ClaudeTurn {
  /** The newest message since the last result. */
  latestAssistant: string | undefined;
  /** The message whose pieces stream in. */
  streaming: { id: string; places: Map<string, number>; parts: Map<unknown, AgentPart> } | undefined;
  /** What had arrived of a message whose connection broke, until the program says how it goes on. */
  abandoned: AgentPart[];
  /** The message whose finished blocks arrive. */
  reported: { id: string; places: Map<string, number> } | undefined;
  compaction: CompactionPart | undefined;
  apiError: { kind?: string; status?: number } | undefined;
  rateLimits: RateLimitWindow[] = [];
  contextUsed: number | undefined;
  /** The program said that it waits to try a request again. */
  isWaiting = false;
  /** What fails from here on was cut off by the user. */
  isStoppedByUser = false;
  /** Usage by message since the last result, for a process that ends without one. */
  readonly unreportedUsage = new Map<string, unknown>();
  /** The calls of its own commands that go on in the background. */
  readonly background = new Set<string>();
  /** By call, where the shell stands that is to run its command: an earlier one may have led it there. */
  readonly shellFolders = new Map<string, string>();
  /** When the latest record was written, which may be read much later. */
  writtenAt = (): number => Date.now();
  /** For another provider's model the program makes up a price and a context window. */
  readonly isForeign: boolean;

  constructor(isForeign = false, abandoned: AgentPart[] = []) {
    this.isForeign = isForeign;
    this.abandoned = abandoned;
  }
}

export interface ClaudeParseContext extends CliParseContext {
  turn: ClaudeTurn;
}

/** What one record of the program's output means for the conversation. */
export function mapClaudeCodeRecord(value: unknown, context: ClaudeParseContext): CliParseResult | null {
  if (!isRecord(value)) return null;
  const result = mapRecord(value, context);
  const nativeSessionId = textField(value, 'session_id');
  const resumed = resumedStatus(value, context);
  if (!result && !resumed && nativeSessionId === context.session.nativeSessionId) return null;
  return {
    ...(nativeSessionId !== undefined && { nativeSessionId }),
    ...(result?.messages && { messages: result.messages }),
    events: [...(resumed ?? []), ...(result?.events ?? [])],
  };
}

/** The figures of a process that ended without reporting them. */
export function unreportedUsage({ session, turn }: ClaudeParseContext): CliParseResult | null {
  const { latestAssistant, unreportedUsage: usage } = turn;
  if (latestAssistant === undefined || usage.size === 0) return null;
  const { tokens, normalizedUsage } = aggregateModelUsage(Object.fromEntries(usage));
  usage.clear();
  return {
    events: [
      withoutAbsent({
        type: 'message.completed',
        sessionId: session.id,
        messageId: latestAssistant,
        tokens,
        normalizedUsage,
        contextUsed: turn.contextUsed,
      }),
    ],
  };
}

function mapRecord(record: UnknownRecord, context: ClaudeParseContext): CliParseResult | null {
  const parent = textField(record, 'parent_tool_use_id');
  switch (record['type']) {
    case 'stream_event':
      return parent === undefined && isRecord(record['event']) ? streamEvent(record, record['event'], context) : null;
    case 'assistant': {
      if (!isRecord(record['message'])) return null;
      return parent === undefined
        ? assistantMessage(record, record['message'], context)
        : subagentText(record['message'], parent, context);
    }
    case 'user':
      return parent === undefined ? userRecord(record, context) : null;
    case 'system':
      return systemRecord(record, context);
    case 'conversation_reset':
      return cleared(record, context);
    case 'control_request':
      return controlRequest(record, context);
    // It tells every half minute of a call that takes long, and a tool may work for hours without a word.
    case 'tool_progress':
      return { events: [atWork(context)] };
    case 'rate_limit_event':
      return rateLimitEvent(record, context);
    case 'result':
      return resultRecord(record, context);
    default:
      return null;
  }
}

/** After a wait, the first sign of life puts the session back to work. */
function resumedStatus(record: UnknownRecord, { turn, session }: ClaudeParseContext): AgentEvent[] | undefined {
  if (!turn.isWaiting || !['stream_event', 'assistant', 'result'].includes(String(record['type']))) return undefined;
  turn.isWaiting = false;
  // What ends in a failure does not go back to work first.
  return turn.apiError ? undefined : [atWork({ session })];
}

function atWork({ session }: Pick<ClaudeParseContext, 'session'>): AgentEvent {
  return { type: 'session.status', sessionId: session.id, status: { state: 'working' } };
}

// Messages of the conversation

function streamEvent(
  record: UnknownRecord,
  event: UnknownRecord,
  { session, turn }: ClaudeParseContext,
): CliParseResult | null {
  const sessionId = session.id;
  if (event['type'] === 'message_start' && isRecord(event['message'])) {
    const { tokens, ...message } = messageFromAssistant({ ...event['message'], content: [] });
    turn.streaming = { id: message.id, places: new Map(), parts: new Map() };
    turn.latestAssistant = message.id;
    // Of an answer that is cut short, the provider has told no more than what it read.
    if (tokens) turn.unreportedUsage.set(message.id, event['message']['usage']);
    return { messages: [message], events: takenBack(turn, session.id) };
  }
  const { streaming } = turn;
  if (!streaming) return null;
  switch (event['type']) {
    case 'content_block_start': {
      const block = event['content_block'];
      if (!isRecord(block)) return null;
      const part = partFromBlock(streaming.id, block, nextPlace(streaming.places, block));
      // A call is shown once it is whole: by its input it is named and judged.
      if (part?.type !== 'text' && part?.type !== 'reasoning') return null;
      streaming.parts.set(event['index'], part);
      return { events: [{ type: 'message.part.updated', sessionId, part }] };
    }
    case 'content_block_delta': {
      const part = streaming.parts.get(event['index']);
      const delta = isRecord(event['delta'])
        ? (textField(event['delta'], 'text') ?? textField(event['delta'], 'thinking'))
        : undefined;
      if (!part || delta === undefined) return null;
      return {
        events: [
          { type: 'message.part.delta', sessionId, messageId: streaming.id, partId: part.id, field: 'text', delta },
        ],
      };
    }
    case 'message_delta': {
      const usage = event['usage'];
      const tokens = tokenUsage(usage);
      if (!tokens) return null;
      turn.unreportedUsage.set(streaming.id, usage);
      turn.contextUsed = tokens.total;
      return {
        events: [{ type: 'usage.updated', sessionId, messageId: streaming.id, tokens, contextUsed: tokens.total }],
      };
    }
    case 'message_stop': {
      const message = findMessage(session.messages, streaming.id);
      turn.streaming = undefined;
      turn.abandoned = abandonedParts(record, streaming.parts);
      return message ? { messages: [{ ...message, completedAt: Date.now() }] } : null;
    }
    default:
      return null;
  }
}

/** Those that the program will never report whole. */
function abandonedParts(record: UnknownRecord, parts: ReadonlyMap<unknown, AgentPart>): AgentPart[] {
  const { abandoned_blocks: abandoned } = record;
  const from = isRecord(abandoned) ? numberOf(abandoned['from_block_index']) : undefined;
  return [...parts].flatMap(([index, part]) => (from !== undefined && Number(index) >= from ? [part] : []));
}

/** The answer begins anew. One that ends there, as the user wanted or with a failure, keeps what had arrived. */
function takenBack(turn: ClaudeTurn, sessionId: string): AgentEvent[] {
  return turn.abandoned.splice(0).map((part) => ({
    type: 'message.part.updated',
    sessionId,
    part: { ...part, isTakenBack: true },
  }));
}

function assistantMessage(
  record: UnknownRecord,
  message: UnknownRecord,
  { session, turn }: ClaudeParseContext,
): CliParseResult {
  const content = Array.isArray(message['content']) ? message['content'] : [];
  const id = idOfMessage(message) ?? '';
  // Blocks come one by one, so their places are counted on; a list of several is the whole message.
  if (turn.reported?.id !== id || content.length > 1) turn.reported = { id, places: new Map() };
  const mapped = messageFromAssistant(message, turn.reported.places);
  const error = textField(record, 'error');
  const isFailure = error !== undefined || record['is_api_error_message'] === true;
  if (isFailure) {
    const status = record['api_error_status'];
    turn.apiError = { ...(error && { kind: error }), ...(typeof status === 'number' && { status }) };
    // Its text is the failure, which the result reports.
    mapped.parts = [];
  }
  turn.latestAssistant = mapped.id;
  turn.contextUsed = contextTokens(message['usage']) ?? turn.contextUsed;
  if (!turn.unreportedUsage.has(mapped.id) && mapped.tokens) turn.unreportedUsage.set(mapped.id, message['usage']);
  return {
    ...(!findMessage(session.messages, mapped.id) && { messages: [{ ...mapped, parts: [] }] }),
    events: [
      ...(isFailure || turn.abandoned[0]?.messageID === id ? [] : takenBack(turn, session.id)),
      ...mapped.parts.map((part): AgentEvent => ({ type: 'message.part.updated', sessionId: session.id, part })),
    ],
  };
}

function userRecord(record: UnknownRecord, { session, turn }: ClaudeParseContext): CliParseResult | null {
  const message = isRecord(record['message']) ? record['message'] : {};
  const { content } = message;
  if (turn.compaction && record['isSynthetic'] === true && typeof content === 'string') {
    const part: CompactionPart = { ...turn.compaction, summary: content };
    turn.compaction = undefined;
    return { events: [{ type: 'message.part.updated', sessionId: session.id, part }] };
  }
  const results = (Array.isArray(content) ? content : []).filter(isRecord).filter(({ type }) => type === 'tool_result');
  const events = results.flatMap((result) =>
    toolResult(result, record['tool_use_result'], session.id, session.messages, turn),
  );
  return events.length > 0 ? { events } : null;
}

/** Below the output of a command that was killed, the program tells its model what to make of that. */
const CUT_OFF = /^This command was cut off: [^]*/m;

function toolResult(
  result: UnknownRecord,
  details: unknown,
  sessionId: string,
  messages: readonly AgentMessage[],
  { isStoppedByUser, shellFolders, background }: ClaudeTurn,
): AgentEvent[] {
  const callId = textField(result, 'tool_use_id');
  const call = callId === undefined ? undefined : findCall(messages, callId);
  const part = call?.type === 'tool' ? inItsFolder(call, shellFolders) : call;
  const failed = result['is_error'] === true;
  const text = toolText(result['content']).replace(/^<tool_use_error>([^]*)<\/tool_use_error>$/, '$1');
  if (part?.type === 'tool' && failed && (isStoppedByUser || CUT_OFF.test(text))) {
    const output = text
      .replace(CUT_OFF, '')
      .replace(/^Exit code \d+/, '')
      .trim();
    const state = {
      ...part.state,
      status: 'aborted' as const,
      ...(isStoppedByUser && { error: STOPPED_BY_USER }),
      ...(output && { output }),
    };
    return [{ type: 'message.part.updated', sessionId, part: { ...part, state } }];
  }
  const answer = isRecord(details) ? details : {};
  if (part?.type === 'tool') {
    const goesOn = textField(answer, 'backgroundTaskId') !== undefined;
    if (goesOn) background.add(part.callID);
    const settled: ToolPart = {
      ...part,
      state: {
        ...part.state,
        status: failed ? 'error' : 'completed',
        ...(failed ? { error: text || 'The tool failed without saying why.' } : { output: text }),
        ...(goesOn && { metadata: { ...part.state.metadata, leftRunning: true } }),
      },
    };
    return [settled, ...picturesOf(result['content'], part)].map((each) => ({
      type: 'message.part.updated',
      sessionId,
      part: each,
    }));
  }
  if (part?.type !== 'subagent') return [];
  if (answer['status'] === 'async_launched' || answer['isAsync'] === true) {
    // Its report comes later, as a notice.
    return subagentUpdate(
      part,
      { background: true, ...(part.activity.status === 'pending' && { status: 'running' }) },
      sessionId,
    );
  }
  return subagentUpdate(part, outcome(failed, toolText(answer['content']) || part.activity.output || text), sessionId);
}

/** A command in the background is over. One that outlived its program is told as stopped, whatever became of it. */
function commandEnd(
  part: ToolPart,
  record: UnknownRecord,
  sessionId: string,
  { background }: ClaudeTurn,
): CliParseResult | null {
  const { status } = record;
  const isStopped = status === 'stopped' && background.has(part.callID);
  const error = textField(record, 'summary') ?? 'The command failed without saying why.';
  const { metadata: { leftRunning, ...metadata } = {}, output, ...started } = part.state;
  if (!leftRunning || !(isStopped || status === 'completed' || status === 'failed')) return null;
  // Its output only told that it had begun.
  const end = isStopped
    ? { status: 'aborted' as const }
    : status === 'failed'
      ? { status: 'error' as const, error }
      : { output };
  const state = { ...started, metadata, ...withoutAbsent(end) };
  return { events: [{ type: 'message.part.updated', sessionId, part: { ...part, state } }] };
}

/** What a tool has drawn or photographed. A picture that lies in a file is shown from there. */
function picturesOf(content: unknown, { id, messageID, state }: ToolPart): FilePart[] {
  if (!Array.isArray(content) || textField(state.input, 'file_path') !== undefined) return [];
  return content.filter(isRecord).flatMap(({ type, source }, index): FilePart[] => {
    const data = type === 'image' && isRecord(source) ? textField(source, 'data') : undefined;
    const mime = (isRecord(source) && textField(source, 'media_type')) || 'image/png';
    return data
      ? [{ id: `${id}-picture-${index}`, messageID, type: 'file', mime, url: `data:${mime};base64,${data}` }]
      : [];
  });
}

/** Pictures in a result would fill the transcript as text. */
function toolText(content: unknown): string {
  if (!Array.isArray(content)) return serializeContent(content) ?? '';
  return content
    .map((block) => {
      const isPicture = isRecord(block) && block['type'] === 'image';
      return isPicture ? '[Image]' : (serializeContent(block) ?? '');
    })
    .filter(Boolean)
    .join('\n');
}

// Sub-agents

/** The part stays one bounded record, however much the sub-agent says. */
function subagentText(message: UnknownRecord, callId: string, { session }: ClaudeParseContext): CliParseResult | null {
  const part = findCall(session.messages, callId);
  const output = messageFromAssistant(message)
    .parts.flatMap((each) => (each.type === 'text' ? [each.text] : []))
    .join('\n');
  if (part?.type !== 'subagent' || output === '') return null;
  return {
    events: subagentUpdate(
      part,
      { output, ...(part.activity.status === 'pending' && { status: 'running' }) },
      session.id,
    ),
  };
}

function subagentUpdate(part: SubagentPart, change: Partial<SubagentActivity>, sessionId: string): AgentEvent[] {
  const activity = { ...part.activity, ...change };
  const isOver = activity.status !== 'pending' && activity.status !== 'running';
  const start = activity.time?.start ?? Date.now();
  return [
    {
      type: 'message.part.updated',
      sessionId,
      part: {
        ...part,
        activity: { ...activity, time: isOver ? { start, end: activity.time?.end ?? Date.now() } : { start } },
      },
    },
  ];
}

function outcome(failed: boolean, output: string): Partial<SubagentActivity> {
  return failed
    ? { status: 'error', error: output || 'Claude sub-agent task failed', ...(output && { output }) }
    : { status: 'completed', ...(output && { output }) };
}

// The program itself

function systemRecord(record: UnknownRecord, { session, turn }: ClaudeParseContext): CliParseResult | null {
  const callId = textField(record, 'tool_use_id');
  const task = callId === undefined ? undefined : findCall(session.messages, callId);
  switch (record['subtype']) {
    case 'task_started': {
      if (task?.type !== 'subagent') return null;
      const agentId = textField(record, 'task_id');
      const background = record['is_backgrounded'] === true || task.activity.background;
      return {
        events: subagentUpdate(
          task,
          { status: 'running', ...(background && { background }), ...(agentId && { agentId }) },
          session.id,
        ),
      };
    }
    case 'task_notification':
      if (task?.type === 'tool') return commandEnd(task, record, session.id, turn);
      if (task?.type !== 'subagent') return null;
      return {
        events: subagentUpdate(
          task,
          outcome(record['status'] !== 'completed', textField(record, 'summary') ?? task.activity.output ?? ''),
          session.id,
        ),
      };
    // Its steps are no part of the conversation, and still nobody may take the turn for stalled.
    case 'task_progress':
      return { events: [atWork({ session })] };
    case 'api_retry': {
      const { error_status: status, attempt, retry_delay_ms: delay } = record;
      const issue = claudeApiRetryIssue(
        withoutAbsent({
          error: textField(record, 'error'),
          status: numberOf(status),
          attempt: numberOf(attempt),
          delayMs: numberOf(delay) ?? 0,
        }),
      );
      turn.isWaiting = true;
      return { events: [{ type: 'session.status', sessionId: session.id, status: { state: 'waiting', issue } }] };
    }
    case 'compact_boundary':
      return compaction(record, session, turn);
    default:
      return null;
  }
}

/** What came before is now a summary, which the next record holds. */
function compaction(
  record: UnknownRecord,
  { id: sessionId, messages }: CliSessionRecord,
  turn: ClaudeTurn,
): CliParseResult {
  const id = `claude-compaction-${textField(record, 'uuid') ?? Date.now()}`;
  const metadata = isRecord(record['compact_metadata']) ? record['compact_metadata'] : {};
  const part: CompactionPart = {
    id: `${id}-part`,
    messageID: id,
    type: 'compaction',
    auto: metadata['trigger'] !== 'manual',
    ...keptMessages(metadata['preserved_messages'], messages),
  };
  turn.compaction = part;
  return boundary(part, sessionId, turn, numberOf(metadata['post_tokens']));
}

/** The user has said "/clear". Another agent that they go on with is to know no more than this one. */
function cleared(record: UnknownRecord, { session, turn }: ClaudeParseContext): CliParseResult {
  const id = `claude-clearance-${textField(record, 'uuid') ?? Date.now()}`;
  const summary = 'The user has cleared the conversation here: what was said before no longer counts.';
  const part = { id: `${id}-part`, messageID: id, type: 'compaction', auto: false, isCleared: true, summary } as const;
  return boundary(part, session.id, turn);
}

function boundary(part: CompactionPart, sessionId: string, turn: ClaudeTurn, contextUsed?: number): CliParseResult {
  const id = part.messageID;
  turn.latestAssistant = id;
  turn.contextUsed = contextUsed;
  return {
    messages: [{ id, role: 'assistant', parts: [part], createdAt: Date.now() }],
    events: [
      { type: 'message.part.updated', sessionId, part },
      {
        type: 'message.completed',
        sessionId,
        messageId: id,
        compaction: true,
        ...(contextUsed !== undefined && { contextUsed }),
      },
    ],
  };
}

/** The program keeps its newest messages word for word, and the summary says nothing of them. */
function keptMessages(
  preserved: unknown,
  messages: readonly AgentMessage[],
): Pick<CompactionPart, 'firstKeptEntryId' | 'firstKeptCreatedAt'> {
  const kept = isRecord(preserved) && Array.isArray(preserved['uuids']) ? preserved['uuids'] : [];
  if (typeof kept[0] !== 'string') return {};
  // It counts each part of an answer, and each result.
  let parts = 0;
  const first = messages.findLast((message) => {
    if (message.role === 'assistant') parts += message.parts.length;
    return parts >= kept.length;
  });
  return { firstKeptEntryId: kept[0], ...(first && { firstKeptCreatedAt: first.createdAt }) };
}

function controlRequest(
  record: UnknownRecord,
  { session, turn, projectPath }: ClaudeParseContext,
): CliParseResult | null {
  const requestId = textField(record, 'request_id');
  const request = record['request'];
  if (requestId === undefined || !isRecord(request)) return null;
  if (request['subtype'] === 'hook_callback') noteShellFolder(request['input'], turn, projectPath);
  if (request['subtype'] !== 'can_use_tool') return null;
  const sessionId = session.id;
  const name = textField(request, 'tool_name') ?? 'unknown';
  const input = isRecord(request['input']) ? request['input'] : {};
  const callID = textField(request, 'tool_use_id');
  const messageID =
    (callID === undefined ? undefined : findCall(session.messages, callID)?.messageID) ?? turn.latestAssistant;
  const tool: { tool?: ToolReference } =
    callID !== undefined && messageID !== undefined ? { tool: { messageID, callID } } : {};
  if (name === QUESTION_TOOL) {
    const metadata = { transport: 'control', input, controlRequestId: requestId };
    return {
      events: [
        { type: 'question.asked', sessionId, requestId, questions: normalizeAgentQuestions(input), metadata, ...tool },
      ],
    };
  }
  const written = textField(input, 'command');
  const command = written && fromProject(written, turn.shellFolders.get(callID ?? ''), projectPath);
  const metadata = withoutAbsent({
    tool: name,
    input,
    command: command === written ? undefined : command,
    description: textField(request, 'description'),
    blockedPath: textField(request, 'blocked_path'),
    reason: textField(request, 'decision_reason'),
  });
  const patterns = permissionPatterns({ ...input, command, blocked_path: request['blocked_path'] });
  return {
    events: [
      {
        type: 'permission.asked',
        sessionId,
        permission: { id: requestId, sessionId, permission: name, patterns, metadata, ...tool },
      },
    ],
  };
}

function noteShellFolder(call: unknown, { shellFolders }: ClaudeTurn, projectPath: string): void {
  const [callId, folder] = isRecord(call) ? [textField(call, 'tool_use_id'), textField(call, 'cwd')] : [];
  if (callId !== undefined && folder !== undefined && folder !== projectPath) shellFolders.set(callId, folder);
}

function rateLimitEvent(record: UnknownRecord, { session, turn }: ClaudeParseContext): CliParseResult | null {
  const rateLimits = reportedRateLimits(record['rate_limit_info'] ?? record['rateLimitInfo']);
  if (rateLimits.length === 0) return null;
  turn.rateLimits = rateLimits;
  if (turn.latestAssistant === undefined) return null;
  return { events: [{ type: 'usage.updated', sessionId: session.id, messageId: turn.latestAssistant, rateLimits }] };
}

// The end of a turn

function resultRecord(record: UnknownRecord, { session, turn }: ClaudeParseContext): CliParseResult | null {
  const messageId = turn.latestAssistant;
  const message = messageId === undefined ? undefined : findMessage(session.messages, messageId);
  const usage = aggregateModelUsage(record['model_usage_since_last_result'] ?? record['modelUsage']);
  const { tokens, normalizedUsage } = usage;
  const { cost, contextWindow } = turn.isForeign ? {} : usage;
  const error = resultError(record);
  const reported = error === undefined ? undefined : failureIssue(error, turn);
  // Of a key that the program was given, it says that nobody is logged in.
  const isKeyRefused = turn.isForeign && reported?.kind === 'authentication';
  const issue = isKeyRefused ? { ...reported, message: REFUSED_KEY_MESSAGE } : reported;
  const { contextUsed } = turn;
  turn.latestAssistant = undefined;
  if (error === undefined) turn.abandoned = [];
  turn.apiError = undefined;
  turn.rateLimits = [];
  turn.unreportedUsage.clear();
  if (!message)
    return error === undefined
      ? null
      : { events: [withoutAbsent({ type: 'session.error', sessionId: session.id, error, issue })] };
  const structuredOutput = record['structured_output'];
  const completed: MessageCompletedEvent = withoutAbsent({
    type: 'message.completed',
    sessionId: session.id,
    messageId: message.id,
    // The program's own advice on signing in helps only in its terminal.
    error: issue?.kind === 'authentication' ? issue.message : error,
    issue,
    structuredOutput,
    tokens,
    normalizedUsage,
    contextWindow,
    contextUsed,
    compaction: message.parts.some(({ type }) => type === 'compaction') || undefined,
  });
  const figures: Partial<AgentMessage> = withoutAbsent({
    structuredOutput,
    cost,
    costProvenance: cost === undefined ? undefined : { source: 'provider', currency: 'USD', capturedAt: Date.now() },
  });
  return { messages: [{ ...message, ...figures }], events: [completed] };
}

/** A turn that was broken off by the user, or for a new message, did not fail. */
function resultError(record: UnknownRecord): string | undefined {
  const subtype = textField(record, 'subtype') ?? '';
  const failed = record['is_error'] === true || subtype.startsWith('error');
  if (!failed || (textField(record, 'terminal_reason') ?? '').startsWith('aborted')) return undefined;
  const errors = Array.isArray(record['errors'])
    ? record['errors'].filter((each) => typeof each === 'string' && !each.startsWith(FOR_ITS_MAKERS)).join('\n')
    : '';
  return (
    textField(record, 'result') ?? (errors || RESULT_FAILURES[subtype]) ?? 'Claude Code ended the turn with an error.'
  );
}

/** Stands before notes that tell a user nothing, as where the model gave no answer. */
const FOR_ITS_MAKERS = '[ede_diagnostic]';

const RESULT_FAILURES: Readonly<Record<string, string>> = {
  error_max_turns: 'Claude Code stopped: the turn reached its limit of steps.',
  error_max_budget_usd: 'Claude Code stopped: the turn reached its budget.',
  error_max_structured_output_retries: 'Claude Code gave no answer in the requested form.',
};

function failureIssue(error: string, { rateLimits, apiError, writtenAt }: ClaudeTurn): ProviderIssue | undefined {
  const known = claudeSessionLimitIssue(error, rateLimits, writtenAt()) ?? claudeResultIssue(error, apiError?.status);
  if ((known && known.kind !== 'unknown') || !apiError) return known;
  const kind = claudeApiRetryKind(apiError.kind, apiError.status ?? 0);
  return kind === 'unknown' ? known : issueOf(kind, error);
}

// The transcript, from its end, where live traffic lands

function findMessage(messages: readonly AgentMessage[], id: string): AgentMessage | undefined {
  return messages.findLast((message) => message.id === id);
}

function findCall(messages: readonly AgentMessage[], callId: string): ToolPart | SubagentPart | undefined {
  const isCall = (part: AgentPart): part is ToolPart | SubagentPart =>
    (part.type === 'tool' || part.type === 'subagent') && part.callID === callId;
  return messages.findLast(({ parts }) => parts.some(isCall))?.parts.find(isCall);
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}
