/*
 * Turns what Codex reports of a run into the app's messages and events. parseCodexJsonLine sorts
 * whole records and passes items to parseItem, which picks a parser by the item's type; most of
 * these build one part and let onePartMessage frame it. An item can come twice, started and
 * completed, and both give the same message id, so the later message can take the earlier one's
 * place. Nothing here adds messages to the session: the caller must have done so before usage or
 * the end of a turn arrives, for both look up their message there and write its usage in place.
 */
import { isCodeModeToolName } from '../../../lib/conversation/tool-names.ts';
import type { AgentEvent, MessageCompletedEvent, UsageFigures } from '../../../lib/types/agent-event.ts';
import type {
  AgentMessage,
  AgentPart,
  FilePart,
  SubagentPart,
  TextPart,
  ToolPart,
} from '../../../lib/types/agent-message.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { Logger } from '../../base/logger.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { Written } from '../stated-times.ts';
import { CODEX_HARNESS_ID, codexFailureText, codexUsageLimitIssue } from './codex-errors.ts';
import { outputText, plainCommand, toolInput } from './codex-prompts.ts';
import { type CodexUsage, mapCodexUsage } from './codex-usage.ts';

/** What one tool result may fill of the model's memory; every launch sets it. */
export const CODEX_TOOL_OUTPUT_TOKEN_LIMIT = 3000;

/** How a one-shot run tells of a request that it tries again, after a count or once there is a network. */
const RETRY_NOTICE = /^Reconnecting\.\.\./;

/**
 * The sessionId goes into message ids and most events, while session supplies the messages in
 * which an answer or the owner of usage figures is found.
 */
export interface CodexParseContext {
  session: CliSessionRecord;
  sessionId: string;
  /** Absent where nobody can ask Codex for more. */
  projectPath?: string;
  /** Absent for what Codex says on this machine, and now. */
  written?: () => Written;
}

/** What a finished one-shot run starts in the background. */
export interface CodexParseHooks {
  /**
   * Started at the end of a turn without being awaited; a rejection is logged and leaves the
   * turn's events as they are.
   */
  refreshContextUsage(
    projectPath: string,
    session: CliSessionRecord,
    messageId: string,
    nativeThreadId: string,
  ): Promise<void>;
  /**
   * Needs no native thread, so it also runs for a session that has no native id yet.
   */
  refreshRateLimits(projectPath: string, session: CliSessionRecord, messageId: string): Promise<void>;
}

/** What Codex says of an item of its turn, and the message that becomes of it. */
interface TurnItem {
  /**
   * Its type is already in the words of the one-shot runs.
   */
  item: UnknownRecord;
  /**
   * Session and item id with a colon between: item 'i' of session 's' is 's:i'.
   */
  messageId: string;
  /**
   * False while the item has just started; a status such as 'failed' counts only once this is
   * true.
   */
  completed: boolean;
  sessionId: string;
}

/**
 * Messages can be empty while events are not, as when a thought ends without a word.
 */
export interface CodexItemResult {
  messages: AgentMessage[];
  events: AgentEvent[];
}

/** One record of `codex exec --json`; nothing for a record without meaning. */
export function parseCodexJsonLine(
  value: unknown,
  context: CodexParseContext,
  hooks: CodexParseHooks,
): CliParseResult | undefined {
  if (!isRecord(value)) return undefined;
  const { session, sessionId } = context;
  // One-shot records name their kind in type, notifications in method.
  switch (textOf(value, 'type') ?? textOf(value, 'method')) {
    case 'thread.started': {
      // The id is handed back to the caller; the session is not changed here.
      const nativeSessionId = textOf(value, 'thread_id');
      return nativeSessionId ? { nativeSessionId } : undefined;
    }
    case 'turn.failed':
    case 'error': {
      const error = codexFailureText(value);
      // The run goes on.
      if (RETRY_NOTICE.test(error)) return { events: [] };
      // A failed turn holds its error in a record of its own, while an 'error' record carries it
      // at the top.
      const issue = codexUsageLimitIssue(recordOf(value, 'error') ?? value, error, context.written?.());
      return { events: [{ type: 'session.error', sessionId, error, ...(issue && { issue }) }] };
    }
    case 'event_msg': {
      const payload = recordOf(value, 'payload');
      return payload?.['type'] === 'token_count' ? { events: usageReport(payload['info'], session) } : undefined;
    }
    case 'turn.completed':
      return { events: completedTurn(value['usage'], context, hooks) };
    case 'thread/tokenUsage/updated':
    case 'thread.tokenUsage.updated': {
      // The figures may lie in params, in the record itself, or one level deeper under any of
      // three names.
      const params = recordOf(value, 'params') ?? value;
      return { events: usageReport(recordOf(params, 'tokenUsage', 'token_usage', 'usage') ?? params, session) };
    }
    case 'item.started':
    case 'item.completed': {
      const item = recordOf(value, 'item');
      // A record without an item gives undefined, as an unknown one does.
      return item && parseItem(item, value['type'] === 'item.completed', sessionId);
    }
    default:
      return undefined;
  }
}

/** An item keeps its place: a command can end long after what followed it. */
export function atTheirPlaces(
  { messages: known }: Pick<CliSessionRecord, 'messages'>,
  messages: readonly AgentMessage[],
): AgentMessage[] {
  // A command that began at 100 and ends at 900 comes in stamped 900 and gets 100 back, so it
  // stays ahead of a message from 500. A message not yet known keeps its own time.
  const beganAt = (id: string) => known.findLast((message) => message.id === id)?.createdAt;
  return messages.map((message) => ({ ...message, createdAt: beganAt(message.id) ?? message.createdAt }));
}

/** One item of a turn. Codex's own ids are unique within one conversation only, so each message's id names its session. */
export function parseItem(item: UnknownRecord, completed: boolean, sessionId: string): CodexItemResult | undefined {
  const [type, id] = [textOf(item, 'type'), textOf(item, 'id')];
  // Without an id, the start and the end of an item could not be matched to one message.
  if (!type || !id) return undefined;
  const given = { item, messageId: `${sessionId}:${id}`, completed, sessionId };
  switch (type) {
    case 'agent_message':
      return parseAgentMessage(given);
    case 'user_message':
      return parseUserMessage(given);
    case 'reasoning':
      return parseReasoning(given);
    case 'command_execution':
      return parseCommand(given);
    case 'contextCompaction':
      return parseCompaction(given);
    case 'collab_tool_call':
      return parseCollaboration(given);
    case 'file_change':
    case 'plan_update':
    case 'todo_list':
    case 'plan':
    case 'web_search':
    case 'image_generation':
      return parseTool(given, type);
    // A server's tool goes by its own name, such as 'greet', and by the item's type where it has
    // none.
    case 'mcp_tool_call':
      return parseTool(given, textOf(item, 'tool', 'name') ?? type);
    case 'function_call':
    case 'custom_tool_call': {
      // Tools for working with agents can also arrive as plain function calls. The label table
      // tells them apart: spawn_agent becomes a sub-agent part, a name it doesn't list an ordinary
      // tool.
      const name = textOf(item, 'tool', 'name') ?? 'function_call';
      return COLLABORATION_LABELS[name] === undefined ? parseTool(given, name) : parseCollaboration(given);
    }
    default:
      return undefined;
  }
}

function parseAgentMessage({ item, messageId, completed, sessionId }: TurnItem): CodexItemResult {
  // Text counts as commentary unless Codex says otherwise; finalAnswerEvents marks the last one
  // when the turn is over.
  const part: TextPart = {
    id: `${messageId}:text`,
    messageID: messageId,
    type: 'text',
    text: textOf(item, 'text') ?? '',
    phase: item['phase'] === 'final_answer' ? 'final_answer' : 'commentary',
  };
  return onePartMessage(sessionId, part, { isOver: completed, reportsEnd: completed });
}

function parseUserMessage({ item, messageId, completed, sessionId }: TurnItem): CodexItemResult {
  const part: TextPart = {
    id: `${messageId}:text`,
    messageID: messageId,
    type: 'text',
    text: codexUserMessageText(item),
  };
  // These are words given to a sub-agent. With the role of user, they can't be taken for the
  // turn's answer, which is looked for among assistant messages.
  return onePartMessage(sessionId, part, {
    isOver: completed,
    reportsEnd: completed,
    message: { role: 'user', origin: 'subagent', visibility: 'subagent_trace' },
  });
}

function parseReasoning({ item, messageId, completed, sessionId }: TurnItem): CodexItemResult {
  const summary = joinedText(item['summary']);
  // joinedText gives an empty string where there is no list, so this must be || for the plain text
  // to get its turn.
  const text = joinedText(item['content']) || (textOf(item, 'text') ?? '');
  // An empty thought that has only started still gets a message; once completed, it adds none and
  // just reports its end.
  if (completed && text === '' && summary === '')
    return { messages: [], events: [{ type: 'message.completed', sessionId, messageId }] };
  return onePartMessage(
    sessionId,
    {
      id: `${messageId}:reasoning`,
      messageID: messageId,
      type: 'reasoning',
      text,
      ...(summary !== '' && { summary }),
    },
    { reportsEnd: completed },
  );
}

function parseCommand(given: TurnItem): CodexItemResult {
  const command = textOf(given.item, 'command');
  // The unwrapped command becomes the title and replaces the one in the input. Without a command,
  // the input stays as toolInput reads it.
  return parseTool(given, 'command_execution', command === undefined ? undefined : plainCommand(command));
}

function parseTool(
  { item, messageId, completed, sessionId }: TurnItem,
  tool: string,
  command?: string,
): CodexItemResult {
  const status = textOf(item, 'status') ?? '';
  const isDeclined = completed && status === 'declined';
  // A status of failure is ignored until the item is completed. A missing success field is no
  // failure; it must be exactly false.
  const isFailed =
    isDeclined || (completed && (status === 'failed' || status === 'error' || item['success'] === false));
  // The first source with readable text wins. The entries go before the raw result, so that
  // pictures are already replaced by [Image] and their data doesn't end up in the output.
  const output =
    outputText(item['aggregated_output']) ??
    outputText(item['output']) ??
    outputText(withoutPictures(resultEntries(item))) ??
    outputText(item['result']);
  const explicitError = errorText(item['error']);
  const exitCode = numberOf(item, 'exit_code');
  // The last resort for a failure that left neither error nor output: 'Exit code 1' where a code
  // is known, else 'Codex file_change failed'. A refused command never ran, so its exit code is
  // not quoted.
  const wordless =
    isDeclined || exitCode === undefined
      ? `Codex ${tool} ${isDeclined ? 'was declined' : 'failed'}`
      : `Exit code ${exitCode}`;
  // Shown as done, what was refused would count among the things the agent made.
  const error = isFailed ? (explicitError ?? output ?? wordless) : undefined;
  const cwd = textOf(item, 'cwd');
  // The budget counts the text that is shown, which for a failure is the error.
  const shown = error ?? output;
  // The separate command and folder are spread last and win over fields of the same name in the
  // input. Where a failure has no error of its own, its output has become the error and is left
  // out as output, or it would appear twice.
  const part: ToolPart = {
    id: `${messageId}:tool`,
    messageID: messageId,
    type: 'tool',
    callID: messageId,
    tool,
    ...((isCodeModeToolName(tool) || item['codeMode'] === true || item['code_mode'] === true) && { codeMode: true }),
    state: withoutAbsent({
      status: !completed ? 'running' : isFailed ? 'error' : 'completed',
      input: { ...toolInput(item), ...(command !== undefined && { command }), ...(cwd !== undefined && { cwd }) },
      title: command,
      error,
      output: isFailed && explicitError === undefined ? undefined : output,
      metadata:
        shown === undefined
          ? undefined
          : {
              outputBudget: {
                transcriptCharacters: shown.length,
                modelFacingCharacters: null,
                historyTokenBudget: CODEX_TOOL_OUTPUT_TOKEN_LIMIT,
              },
            },
    }),
  };
  // No framing is given: a tool's end shows in the status of its part, so there is no completedAt
  // and no message.completed.
  const { messages, events } = onePartMessage(sessionId, part);
  const pictures = picturesOf(item, messageId);
  // Pictures join the tool's own message, after the tool part, and each is announced by an event
  // of its own.
  return {
    messages: messages.map((message) => ({ ...message, parts: [part, ...pictures] })),
    events: [
      ...events,
      ...pictures.map((picture): AgentEvent => ({ type: 'message.part.updated', sessionId, part: picture })),
    ],
  };
}

/** What a tool of the app or of a server gave back, or the picture that Codex has drawn itself. */
function resultEntries(item: UnknownRecord): readonly unknown[] {
  // A drawn picture is a bare string, wrapped here as an image entry so that the functions below
  // need no special case.
  const drawn = item['type'] === 'image_generation' && textOf(item, 'result');
  if (drawn) return [{ type: 'image', data: drawn }];
  return listOf(item, 'content_items') ?? listOf(recordOf(item, 'result') ?? {}, 'content') ?? [];
}

/** What a tool has drawn or photographed. */
function picturesOf(item: UnknownRecord, messageId: string): FilePart[] {
  return resultEntries(item).flatMap((entry, index): FilePart[] => {
    const picture = pictureIn(entry);
    // The index counts all entries, not just pictures: a text followed by a picture gives
    // 'picture-1'.
    return picture ? [{ id: `${messageId}:picture-${index}`, messageID: messageId, type: 'file', ...picture }] : [];
  });
}

/** Pictures in a result would fill the transcript as text. */
function withoutPictures(entries: readonly unknown[]): unknown[] {
  // Uses the same test as picturesOf, so what is replaced here is exactly what appears there as a
  // file.
  return entries.map((entry) => (pictureIn(entry) ? '[Image]' : entry));
}

function pictureIn(entry: unknown): Pick<FilePart, 'mime' | 'url'> | undefined {
  if (!isRecord(entry)) return undefined;
  // An image entry brings raw data, which is made into a data URL; other entries may bring a
  // finished one in imageUrl.
  const data = entry['type'] === 'image' ? textOf(entry, 'data') : undefined;
  const url = data
    ? `data:${textOf(entry, 'mimeType') ?? 'image/png'};base64,${data}`
    : (textOf(entry, 'imageUrl') ?? '');
  // Only a data URL of an image type passes: 'data:image/png;base64,…' gives 'image/png'. A web
  // address gives undefined, and its entry stays among the text.
  const mime = /^data:(image\/[\w.+-]+);/.exec(url)?.[1];
  return mime ? { mime, url } : undefined;
}

const MAX_TASK_LENGTH = 80;

/** What Codex's tools for working with other agents do. */
const COLLABORATION_LABELS: Readonly<Record<string, string>> = {
  spawnAgent: 'Start an agent',
  spawn_agent: 'Start an agent',
  sendInput: 'Write to an agent',
  send_input: 'Write to an agent',
  sendMessage: 'Write to an agent',
  followupTask: 'Give an agent more work',
  resumeAgent: 'Resume an agent',
  resume_agent: 'Resume an agent',
  wait: 'Wait for an agent',
  wait_agent: 'Wait for an agent',
  closeAgent: 'Close an agent',
  close_agent: 'Close an agent',
  interruptAgent: 'Interrupt an agent',
  listAgents: 'List the agents',
};

/** Codex gives an agent its work without a title, and several would look alike. */
function taskOf(prompt = ''): string | undefined {
  // 'Look around' and a second line give just 'Look around'. An empty prompt gives undefined, so
  // that the caller goes on to the tool's label.
  return cutText(prompt.trim().split('\n', 1)[0] ?? '', MAX_TASK_LENGTH, '…') || undefined;
}

/** Whether the call has brought another agent to work. */
export function startsAgent({ type, tool, status }: UnknownRecord): boolean {
  // Expects an item that normalizeAppServerItem has been through, as the type is compared in its
  // words. A call still under way, or one that failed, does not count.
  return type === 'collab_tool_call' && tool === 'spawnAgent' && status === 'completed';
}

function parseCollaboration({ item, messageId, completed, sessionId }: TurnItem): CodexItemResult {
  const status = textOf(item, 'status') ?? '';
  // Being refused counts as a failure here, too. Being interrupted does not: it becomes 'aborted'
  // below.
  const isFailed = status === 'failed' || status === 'error' || status === 'declined';
  const tool = textOf(item, 'tool', 'name') ?? 'collaboration';
  const prompt = textOf(item, 'prompt');
  const agentStatus = recordOf(item, 'agentStatus', 'agent_status') ?? {};
  const [receiver] = listOf(item, 'receiverThreadIds') ?? [];
  // A thread named directly goes first, among them the newThreadId that startedAgent fills in.
  // Otherwise the first receiver stands for the call, even if it has several.
  const childSessionId =
    textOf(item, 'newThreadId', 'new_thread_id', 'receiverThreadId', 'receiver_thread_id') ??
    (typeof receiver === 'string' ? receiver : undefined);
  // Comes after childSessionId, by which the agent's last message is looked up when the call
  // itself brings no text.
  const output = textOf(item, 'output', 'result', 'message') ?? agentReport(item['agentsStates'], childSessionId);
  // Until the item is completed it is running, whatever its status says. The description is the
  // item's own, then the task's first line for a newly started agent, then the tool's label, and
  // at last the prompt or the tool's name.
  const part: SubagentPart = {
    id: `${messageId}:subagent`,
    messageID: messageId,
    type: 'subagent',
    callID: messageId,
    activity: withoutAbsent({
      status: !completed ? 'running' : isFailed ? 'error' : status === 'interrupted' ? 'aborted' : 'completed',
      agent: textOf(agentStatus, 'name', 'agent') ?? textOf(item, 'agent') ?? 'Codex',
      description:
        textOf(item, 'description') ??
        (/^spawn_?agent$/i.test(tool) ? taskOf(prompt) : undefined) ??
        COLLABORATION_LABELS[tool] ??
        (prompt || tool),
      prompt: prompt || undefined,
      harnessId: CODEX_HARNESS_ID,
      childSessionId,
      providerTaskId: messageId,
      background: item['background'] === true,
      output,
      error: isFailed ? (output ?? `Codex ${tool} failed`) : undefined,
    }),
  };
  return onePartMessage(sessionId, part, {
    isOver: completed,
    reportsEnd: completed,
    message: { role: 'assistant', origin: 'subagent', visibility: 'working_trace' },
  });
}

function parseCompaction({ item, messageId, completed, sessionId }: TurnItem): CodexItemResult {
  const summary = textOf(item, 'summary', 'text');
  const part: AgentPart = {
    id: `${messageId}:compaction`,
    messageID: messageId,
    type: 'compaction',
    auto: true,
    ...(summary && { summary }),
  };
  // The end is marked as that of a compaction, so whoever gets the event can tell it from the end
  // of an answer.
  return onePartMessage(sessionId, part, { reportsEnd: completed, end: { compaction: true } });
}

export function codexUserMessageText(item: UnknownRecord): string {
  const text = textOf(item, 'text');
  if (text) return text;
  // Entries without a text are told by their url, path or name, so a picture between two texts
  // still leaves a line.
  return (listOf(item, 'content') ?? [])
    .map((entry) =>
      typeof entry === 'string' ? entry : isRecord(entry) ? textOf(entry, 'text', 'url', 'path', 'name') : undefined,
    )
    .filter(Boolean)
    .join('\n');
}

/** A stored message under the id its session gives it today. */
export function namespacedMessage(message: AgentMessage, sessionId: string): AgentMessage {
  const { id: oldId, role, parts } = message;
  // Words of the user keep their id. The prefix shows that a message has been renamed, and it then
  // comes back as the same object.
  if (role !== 'assistant' || oldId.startsWith(`${sessionId}:`)) return message;
  const id = `${sessionId}:${oldId}`;
  // Parts that name another message are left alone. In the others the id, the message's id and a
  // matching callID change together: 'a:tool' becomes 's:a:tool'.
  return {
    ...message,
    id,
    parts: parts.map((part) =>
      part.messageID !== oldId
        ? part
        : {
            ...part,
            id: `${sessionId}:${part.id}`,
            messageID: id,
            ...(part.type === 'tool' && part.callID === oldId && { callID: id }),
          },
    ),
  };
}

/** The figures of a usage record as events carry them. */
export function usageFigures({
  aggregateTokens,
  normalizedUsage,
  contextUsed,
  contextWindow,
}: CodexUsage): UsageFigures {
  return withoutAbsent({ tokens: aggregateTokens, normalizedUsage, contextUsed, contextWindow });
}

/** The turn's answer, marked as such: everything else it said narrates the work. */
export function finalAnswerEvents(
  messages: readonly AgentMessage[],
  sessionId: string,
): { message: AgentMessage; events: AgentEvent[] } | undefined {
  // Later messages that hold just tools or thoughts are passed over.
  const message = messages.findLast(
    ({ role, parts }) => role === 'assistant' && parts.some(({ type }) => type === 'text'),
  );
  const part = message?.parts.find((each) => each.type === 'text');
  if (!message || !part) return undefined;
  // An answer that is already marked gives no event but is still returned, for the figures of the
  // turn belong to it. The list is a new one each time, so the caller may add to it.
  return {
    message,
    events:
      part.phase === 'final_answer'
        ? []
        : [{ type: 'message.part.updated', sessionId, part: { ...part, phase: 'final_answer' } }],
  };
}

function usageReport(value: unknown, session: CliSessionRecord): AgentEvent[] {
  const usage = mapCodexUsage(value);
  // Figures during a turn go to the latest assistant message, even if it is a tool call; at the
  // end of the turn they go to the answer.
  const message = session.messages.findLast(({ role }) => role === 'assistant');
  if (!usage || !message) return [];
  // Changes the message in the session itself, apart from the event that is sent.
  if (usage.normalizedUsage) message.normalizedUsage = usage.normalizedUsage;
  return [{ type: 'usage.updated', sessionId: session.id, messageId: message.id, ...usageFigures(usage) }];
}

function completedTurn(
  value: unknown,
  { session, sessionId, projectPath }: CodexParseContext,
  hooks: CodexParseHooks,
): AgentEvent[] {
  const usage = mapCodexUsage(value);
  const final = finalAnswerEvents(session.messages, sessionId);
  // A turn that said nothing gives no events and starts no refresh either, for both hooks need the
  // id of a message.
  if (!final) return [];
  const { message, events } = final;
  // Without readable figures there is no message.completed from here; the mark on the answer still
  // goes out.
  if (usage) {
    if (usage.normalizedUsage) message.normalizedUsage = usage.normalizedUsage;
    events.push({ type: 'message.completed', sessionId, messageId: message.id, ...usageFigures(usage) });
  }
  if (projectPath !== undefined) {
    // The context can be asked for only by the native thread's id; the rate limits below don't
    // depend on it.
    if (session.nativeSessionId) {
      hooks
        .refreshContextUsage(projectPath, session, message.id, session.nativeSessionId)
        .catch((error: unknown) => Logger.dev('Codex context usage refresh unavailable:', error));
    }
    hooks
      .refreshRateLimits(projectPath, session, message.id)
      .catch((error: unknown) => Logger.dev('Codex account rate-limit refresh unavailable:', error));
  }
  return events;
}

/**
 * With nothing set, the message is the assistant's, stays open and reports no end.
 */
interface MessageFraming {
  message?: Pick<AgentMessage, 'role' | 'origin' | 'visibility'>;
  /** The snapshot itself says when it ended. */
  isOver?: boolean;
  /** An event tells of the end. */
  reportsEnd?: boolean;
  /**
   * Extra fields for the event of the end; they have no effect without reportsEnd.
   */
  end?: Partial<MessageCompletedEvent>;
}

function onePartMessage(
  sessionId: string,
  part: AgentPart,
  { message = { role: 'assistant' }, isOver, reportsEnd, end }: MessageFraming = {},
): CodexItemResult {
  // One reading of the clock serves both times. A completed item is thus stamped with its end as
  // its beginning, which atTheirPlaces corrects from the message already known.
  const now = Date.now();
  const messageId = part.messageID;
  return {
    messages: [{ id: messageId, ...message, parts: [part], createdAt: now, ...(isOver && { completedAt: now }) }],
    events: [
      { type: 'message.part.updated', sessionId, part },
      ...(reportsEnd ? [{ type: 'message.completed', sessionId, messageId, ...end } as const] : []),
    ],
  };
}

/** Entries are texts or records that hold one. */
function joinedText(value: unknown): string {
  // No list gives an empty string and not undefined, which the callers compare with and fall back
  // from.
  if (!Array.isArray(value)) return '';
  return value
    .map((entry: unknown) => (typeof entry === 'string' ? entry : isRecord(entry) ? textOf(entry, 'text') : undefined))
    .filter(Boolean)
    .join('\n\n');
}

function errorText(value: unknown): string | undefined {
  // An empty text counts as no error, so a failed tool falls back to its output. A record without
  // a message is shown by whatever readable text it has.
  return typeof value === 'string'
    ? value || undefined
    : isRecord(value)
      ? textOf(value, 'message') || outputText(value)
      : undefined;
}

/** What an agent last said, where Codex lists the state of each. */
function agentReport(states: unknown, childSessionId: string | undefined): string | undefined {
  // Without a known thread there is no state to pick, even if Codex lists several.
  const state = isRecord(states) && childSessionId !== undefined ? states[childSessionId] : undefined;
  return isRecord(state) ? textOf(state, 'message') : undefined;
}
