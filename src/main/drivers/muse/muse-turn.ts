/*
 * Folds the JSON records of one run into the parts and events of a single message, and notes when
 * the run has to stop for the user. Records are routed by their payload type; those about calls
 * meet in one map by task, which proposals fill and which arguments, progress and results then
 * update. Proposals, arguments and progress end in a review that shows the call or, where it may
 * not go ahead unasked, gates it and sets `request`. While `request` is set, no second card is
 * raised and the terminal record completes nothing.
 */
import { permissionPatterns } from '../../../lib/conversation/agent-questions.ts';
import { isQuestionToolName } from '../../../lib/conversation/tool-names.ts';
import { failureOf, harnessFailureIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentEvent, PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { joinResults, RunMessage } from '../headless/run-message.ts';
import { callFromProject } from '../permissions/command-place.ts';
import { PermissionPolicy } from '../permissions/permission-policy.ts';
import { policyRequestOf } from '../permissions/policy-request.ts';
import { MUSE_HARNESS_ID } from './muse-catalog.ts';
import { compactionResult } from './muse-compaction.ts';
import {
  inputOf,
  isOpen,
  isSubAgentTool,
  museApplyChunkFields,
  museApplyResultText,
  musePart,
} from './muse-tool-calls.ts';
import { type MuseToolCall, museToolNeedsPermission, normalizeMuseQuestions } from './muse-tool-calls.ts';

const INTERRUPTED = 'Interrupted   the Zado run stopped before this call reported a result.';
const AUTOMATIC_COMPACTION =
  'Automatic context compaction by Zado   older history summarized per summary-preserved-suffix/v1; next turn continues seamlessly from this checkpoint with preserved suffix.';
const REASONING_DELTAS = ['run.output.reasoning.delta', 'run.reasoning.delta', 'run.thinking.delta'];

/** The one call that a run may make unasked. */
export interface MuseAllowance {
  tool: string;
  /** Its commands and paths, where they were known. */
  patterns: readonly string[];
  /** Zado Code itself held the call, and would again. */
  wasHeldByZado: boolean;
}

export interface MuseTurnOptions {
  sessionId: string;
  messageId: string;
  /** Other calls stop the run and are put to the user; nothing where the run may do all it likes. */
  mayPass: ((request: PermissionRequest) => boolean) | undefined;
  /** Where the calls that are judged are made. */
  projectPath?: string;
  allowance: MuseAllowance | undefined;
  /** The end of the conversation, for a compaction that comes without a summary. */
  transcript: () => string;
}

/** Where no conversation says what passes in it, whoever is asked decides of all that may change something. */
export function judgeAlone(projectRoot: string): (request: PermissionRequest) => boolean {
  // One policy serves all the judgements of the returned function. A tool that needs permission is
  // turned down before the policy is consulted; the rest pass only where the policy approves.
  const policy = new PermissionPolicy({ projectRoot, mode: 'auto_review' });
  return (request) =>
    !museToolNeedsPermission(request.permission) && policy.evaluate(policyRequestOf(request)).approved;
}

/** The log repeats much of the output, and alone holds reasoning and the arguments of calls. */
export type MuseSource = 'output' | 'log';

/** One run of `muse exec --json`, folded into one message. A record that is seen twice changes nothing the second time. */
export class MuseTurn {
  /** What the run has to be stopped for. */
  request: { kind: 'question' } | ({ kind: 'permission' } & MuseAllowance) | undefined;
  readonly #options: MuseTurnOptions;
  readonly #message: RunMessage;
  /** By task. */
  readonly #calls = new Map<string, MuseToolCall>();
  /** Arguments that the log told before their call was announced. */
  readonly #committed: { callId?: string; tool?: string; input: UnknownRecord }[] = [];
  /** The summaries told so far; an empty one stands for a compaction without any. */
  readonly #compactions = new Set<string>();
  #allowedTask: string | undefined;
  /**
   * Set by the first reasoning record and fixed from then on: output and log may tell the same
   * thoughts, and taking both would show them twice.
   */
  #reasoningSource: MuseSource | undefined;
  #model: Pick<AgentMessage, 'providerId' | 'modelId'> = {};
  #hasEnded = false;

  constructor(options: MuseTurnOptions) {
    this.#options = options;
    this.#message = new RunMessage(options.sessionId, options.messageId);
  }

  get hasActiveCall(): boolean {
    return [...this.#calls.values()].some((call) => isOpen(call) && !call.isGated);
  }

  /**
   * Undefined means that the record is not taken from this source or not known here; an empty
   * result means that it was understood but leaves nothing to show.
   */
  mapRecord(record: unknown, source: MuseSource): CliParseResult | undefined {
    if (!isRecord(record)) return undefined;
    const type = textOf(record, 'payload_type') ?? '';
    const payload = recordOf(record, 'payload') ?? {};
    const event = { ...payload, ...recordOf(payload, 'event') };
    // A session record tells its real kind inside the event, so a `runtime.session` whose kind
    // contains `compaction` is handled like a record whose own type does.
    const kind = type === 'runtime.session' ? (textOf(event, 'kind', 'type') ?? '') : type;
    const toolCalls = listOf(event, 'tool_calls');
    if (toolCalls) return joinResults(...toolCalls.filter(isRecord).map((call) => this.#commit(call)));
    if (kind.includes('compaction')) return this.#compaction(event);
    if (/approval.*request|request.*approval/.test(kind)) return this.#approvalRequest(event);
    if (REASONING_DELTAS.includes(type) || /reasoning.*summary/.test(kind)) return this.#reasoning(type, event, source);
    switch (type) {
      case 'run.output.delta':
        // Appending has nothing to tell a repeat by, so the same words from the log would double
        // the text.
        return source === 'output' ? this.#words('text', textOf(event, 'text')) : undefined;
      case 'run.terminal.completed':
        return source === 'output' ? this.#end(event) : undefined;
      case 'run.model.configured':
        this.#model = withoutAbsent({ providerId: textOf(event, 'provider_id'), modelId: textOf(event, 'model_id') });
        return {};
      case 'task.lifecycle.proposed':
        return this.#propose(event);
      case 'task.lifecycle.side_effect_intent':
      case 'task.lifecycle.output':
        return this.#progress(event);
      case 'tool.result':
        return this.#complete(event);
      default:
        return undefined;
    }
  }

  /** For the end of the process. A call that is put to the user stays open: their card is about it. */
  close(): CliParseResult {
    const cut = [...this.#calls.values()].filter((call) => isOpen(call) && !call.isGated);
    return joinResults(
      ...cut.map((call) => this.#show(Object.assign(call, { status: 'error', error: INTERRUPTED, end: Date.now() }))),
    );
  }

  /** For the end of its card. This run made no such call, whatever the next one will. */
  closeGated(error: string | undefined): CliParseResult {
    // Looks only at whether a call is open, so one that `close` has not ended yet gets this status
    // too, gated or not.
    const gated = [...this.#calls.values()].filter(isOpen);
    const status = error ? 'error' : 'aborted';
    return joinResults(...gated.map((call) => this.#show(Object.assign(call, { status, error, end: Date.now() }))));
  }

  /** What is said after a call is a part of its own, behind the call. */
  #words(type: 'text' | 'reasoning', delta = ''): CliParseResult {
    // The part id carries the number of calls so far: in a message `m`, text before any call goes
    // to `m:text`, and text after two calls to `m:text-2`. Without the suffix, later words would
    // join the part above the calls.
    const stretch = this.#calls.size > 0 ? `-${this.#calls.size}` : '';
    return this.#message.append(type, `${this.#message.id}:${type}${stretch}`, delta);
  }

  #reasoning(type: string, event: UnknownRecord, source: MuseSource): CliParseResult {
    if ((this.#reasoningSource ??= source) !== source) return {};
    const text = textOf(event, 'text', 'delta', 'reasoning', 'summary');
    return this.#words('reasoning', text && !REASONING_DELTAS.includes(type) ? `${text}\n\n` : text);
  }

  /**
   * Opens a call. Only task kinds that begin with `tool.` count, so `tool.bash` gives the tool
   * `bash`. A task already known is ignored, which keeps a repeated proposal from resetting a call
   * under way.
   */
  #propose(event: UnknownRecord): CliParseResult {
    const taskId = textOf(event, 'task_id');
    const [, tool] = /^tool\.(.+)/.exec(textOf(event, 'task_kind') ?? '') ?? [];
    if (!taskId || !tool || this.#calls.has(taskId)) return {};
    // Committed arguments carry no task, so they are matched by tool name, oldest first, and taken
    // off the list so that two calls of one tool do not share them.
    const index = this.#committed.findIndex((each) => each.tool === tool);
    const [committed] = index === -1 ? [] : this.#committed.splice(index, 1);
    const input = inputOf(event) ?? committed?.input ?? {};
    const call: MuseToolCall = { taskId, callId: committed?.callId, tool, status: 'pending', input, start: Date.now() };
    this.#calls.set(taskId, call);
    return this.#review(call);
  }

  /**
   * Joins arguments to a call already announced: by call id, or else to the oldest call of the
   * same tool that has neither id nor input. Where none fits, they wait in `#committed` for the
   * proposal, so either record may come first.
   */
  #commit(record: UnknownRecord): CliParseResult {
    const [callId, tool] = [textOf(record, 'call_id', 'id'), textOf(record, 'name', 'tool_name')];
    const input = inputOf(record) ?? {};
    const calls = [...this.#calls.values()];
    const call =
      calls.find((each) => callId !== undefined && each.callId === callId) ??
      calls.find((each) => each.tool === tool && each.callId === undefined && Object.keys(each.input).length === 0);
    if (!call) {
      this.#committed.push({ callId, tool, input });
      return {};
    }
    // New fields are laid over the known ones. The review has to run again, since a call that
    // passed without its arguments may not pass with them.
    Object.assign(call, { callId: callId ?? call.callId, input: { ...call.input, ...input } });
    return this.#review(call);
  }

  #progress(event: UnknownRecord): CliParseResult {
    const call = this.#calls.get(textOf(event, 'task_id') ?? '');
    // A late record must not set a finished call back to running.
    if (!call || !isOpen(call)) return {};
    call.status = 'running';
    // Results are matched by call id alone, so an id first told here is what lets `#complete` find
    // the call.
    call.callId = textOf(event, 'call_id', 'provider_call_id') ?? call.callId;
    const chunk = textOf(event, 'chunk', 'text');
    if (chunk !== undefined) museApplyChunkFields(call, chunk);
    return this.#review(call);
  }

  #complete(event: UnknownRecord): CliParseResult {
    const callId = textOf(event, 'call_id');
    const call = [...this.#calls.values()].find((each) => callId !== undefined && each.callId === callId);
    if (!call || !isOpen(call)) return {};
    const failed = event['is_error'] === true || event['success'] === false || event['status'] === 'error';
    const text = textOf(event, 'text');
    if (text !== undefined) museApplyResultText(call, text);
    Object.assign(call, { status: failed ? 'error' : 'completed', end: Date.now() });
    if (failed) call.error = call.output || `${call.tool} failed`;
    // A question whose arguments were not known in time for an earlier card is put to the user
    // now; after a card, `#ask` does nothing.
    return isQuestionToolName(call.tool) ? this.#ask(call) : this.#show(call);
  }

  /** Shows a call, and asks where it is one that has to wait for the user. */
  #review(call: MuseToolCall): CliParseResult {
    // Without input there is nothing to put on the card, so the question waits for the record that
    // brings it.
    if (isQuestionToolName(call.tool)) return Object.keys(call.input).length > 0 ? this.#ask(call) : {};
    // The order counts: `#isAllowed` claims the allowance while it answers, so `#passes` goes
    // first and a call that may run anyway does not use it up.
    if (!isOpen(call) || this.request || this.#passes(call) || this.#isAllowed(call)) return this.#show(call);
    call.isGated = true;
    return joinResults(this.#show(call), this.#permission(`muse-task-${call.taskId}`, call.tool, call.input, false));
  }

  #passes({ taskId, tool, input }: MuseToolCall): boolean {
    const { mayPass } = this.#options;
    return !mayPass || isSubAgentTool(tool) || mayPass(this.#requestFor(`muse-task-${taskId}`, tool, input));
  }

  /** Asked again whenever more is known of the call. */
  #isAllowed({ taskId, tool, input }: MuseToolCall): boolean {
    const { allowance } = this.#options;
    // The first task that gets here with the right tool claims the allowance for the whole run.
    // After task `t1`, a task `t2` of the same tool is refused, while `t1` may be accepted again
    // at each later review.
    if (allowance?.tool !== tool || (this.#allowedTask ??= taskId) !== taskId) return false;
    const { patterns } = allowance;
    const asked = this.#requestFor('', tool, input).patterns;
    // With `a` and `b` in the list, a call that asks for `a` passes and one that asks for `a` and
    // `c` does not. An empty list sets no bounds.
    return patterns.length === 0 || asked.every((pattern) => patterns.includes(pattern));
  }

  #approvalRequest(record: UnknownRecord): CliParseResult {
    const details = recordOf(record, 'request', 'approval') ?? record;
    const id =
      textOf(details, 'approval_id', 'request_id', 'prompt_id', 'tool_call_id') ??
      textOf(record, 'approval_id', 'request_id');
    if (!id || this.request) return {};
    const tool = textOf(details, 'tool_name', 'operation', 'name') ?? 'permission';
    const { command, path, cwd, description } = details;
    // The latest open call of the named tool is taken for the one that is held. Gating it keeps
    // `close` from marking it as interrupted while its card is open.
    const held = [...this.#calls.values()].findLast((call) => call.tool === tool && isOpen(call));
    if (held) held.isGated = true;
    return this.#permission(
      id,
      tool,
      { ...withoutAbsent({ command, path, cwd, description }), ...inputOf(details) },
      true,
    );
  }

  /**
   * The patterns kept in `request` come from `#requestFor`, as do those in `#isAllowed`, so an
   * answer handed on as an allowance can be compared entry by entry.
   */
  #permission(id: string, tool: string, input: UnknownRecord, wasHeldByZado: boolean): CliParseResult {
    const permission = this.#requestFor(id, tool, input);
    const { sessionId, patterns } = permission;
    this.request = { kind: 'permission', tool, patterns, wasHeldByZado };
    return { events: [{ type: 'permission.asked', sessionId, permission }] };
  }

  #requestFor(id: string, tool: string, call: UnknownRecord): PermissionRequest {
    const { sessionId, projectPath } = this.#options;
    const input = projectPath ? callFromProject(call, projectPath) : call;
    return { id, sessionId, permission: tool, patterns: permissionPatterns(input), metadata: { tool, input } };
  }

  #ask(call: MuseToolCall): CliParseResult {
    if (this.request) return {};
    this.request = { kind: 'question' };
    call.isGated = true;
    const { sessionId } = this.#message;
    const requestId = call.callId ?? `muse-task-${call.taskId}`;
    return {
      events: [{ type: 'question.asked', sessionId, requestId, questions: normalizeMuseQuestions(call.input) }],
    };
  }

  /** A question is carried by its card. */
  #show(call: MuseToolCall): CliParseResult {
    return isQuestionToolName(call.tool) ? {} : this.#message.put(musePart(this.#message.id, call));
  }

  #compaction(event: UnknownRecord): CliParseResult {
    const told = textOf(event, 'summary') ?? '';
    // A compaction without a summary is dropped once any other was told, one with a summary only
    // if the same text came before. Of the summaries '', 'A', 'A', '' in this order, the first two
    // count and the last two do not.
    if (told ? this.#compactions.has(told) : this.#compactions.size > 0) return {};
    this.#compactions.add(told);
    // The next run knows nothing of the conversation before this but the summary.
    const summary = told || `${AUTOMATIC_COMPACTION}\n\n${this.#options.transcript()}`;
    const { sessionId } = this.#message;
    return compactionResult(
      sessionId,
      `muse-compaction-${sessionId}-${Date.now()}`,
      { auto: event['auto'] !== false, summary, ...(event['overflow'] === true && { overflow: true }) },
      { origin: 'compaction', visibility: 'working_trace' },
    );
  }

  #end(event: UnknownRecord): CliParseResult {
    // A message that waits for a card is not completed, and a second terminal record must not
    // announce completion again.
    if (this.request || this.#hasEnded) return {};
    this.#hasEnded = true;
    const message = this.#message;
    const { sessionId, id: messageId } = message;
    const text = textOf(event, 'text');
    const error = event['terminal'] === 'error' ? textOf(event, 'reason') || text || 'Zado turn failed' : undefined;
    // The closing text stands in only where no text part exists; after streamed words it would
    // show the answer twice.
    const isUnsaid = text && !error && !message.parts.some(({ type }) => type === 'text');
    const failure = error && failureOf(harnessFailureIssue(error, MUSE_HARNESS_ID, 'Zado Code'));
    const completed: AgentEvent = { type: 'message.completed', sessionId, messageId, ...failure };
    // The arguments are evaluated in order: open calls are closed and the missing text is put
    // first, so that the snapshot taken last holds both.
    return joinResults(
      this.close(),
      isUnsaid ? message.put({ id: `${messageId}:text`, messageID: messageId, type: 'text', text }) : undefined,
      { messages: [message.snapshot(this.#model)], events: [completed] },
    );
  }
}
