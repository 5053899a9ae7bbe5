/*
 * Turns the JSON records of a Cline run into messages, message parts and events. One reader keeps
 * state for a whole run: the start of an iteration opens a message, content and calls fill it,
 * usage is added up, and the end of the iteration or of the run completes it. After a question to
 * the user that reader drops nearly everything but usage, as Cline then acts on an answer of its
 * own. A second reader takes records of an older format one by one, without state. The first
 * answers undefined for a record type that it does not know, which lets its caller turn to the
 * second.
 */
import { normalizeAgentQuestions } from '../../../lib/conversation/agent-questions.ts';
import { isQuestionToolName } from '../../../lib/conversation/tool-names.ts';
import { epochMs } from '../../../lib/formats/epoch-time.ts';
import { failureOf, harnessFailureIssue, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { joinResults, RunMessage } from '../headless/run-message.ts';
import { serializeContent } from '../persistent-cli-text.ts';
import { withSharedFields } from './cline-tool-input.ts';
import { type ClineUsage, clineModelContextWindow, mapClineUsage } from './cline-usage.ts';

export const CLINE_HARNESS_ID = 'cline';

/**
 * An empty result tells the driver that the record was understood. Undefined would make it try the
 * older format.
 */
const NOTHING: CliParseResult = { events: [] };

/** One run of `cline --json`. Each request to the model is an iteration and becomes a message of its own. */
export class ClineTurn {
  /** It has asked the user something, and answered in their place. */
  hasAsked = false;
  /** Why calls were not allowed. Cline reports them like calls that failed. */
  readonly refusals = new Set<string | undefined>();
  readonly #sessionId: string;
  readonly #runId: string;
  readonly #providerId: string | undefined;
  #iteration = 1;
  #message: RunMessage;
  /** Of the current message: what its own request used, and those of its sub-agents. */
  #usage: ClineUsage | undefined;
  /**
   * Size of the latest request by the main agent. Unlike `#usage`, it is kept when a new iteration
   * begins.
   */
  #contextUsed: number | undefined;
  /**
   * Stays set from the first usage record on. The totals in the run's result would then count the
   * same tokens twice, so they are ignored.
   */
  #hasCounted = false;
  #isComplete = false;
  #isSignInRefused = false;
  #failure: string | undefined;

  /** No two runs have the same id. */
  constructor(sessionId: string, runId: string, providerId?: string) {
    this.#sessionId = sessionId;
    this.#runId = runId;
    this.#providerId = providerId;
    this.#message = this.#newMessage(Date.now());
  }

  /** Nothing for a record of another format. */
  mapRecord(record: UnknownRecord): CliParseResult | undefined {
    const time = epochMs(record['ts']) ?? Date.now();
    switch (record['type']) {
      case 'run_start':
        return withoutAbsent({ ...NOTHING, nativeSessionId: textOf(record, 'sessionId', 'session_id') });
      case 'error':
        return this.#error(textOf(record, 'message', 'error'));
      case 'agent_event': {
        const event = recordOf(record, 'event');
        return event && this.#agentEvent(event, time);
      }
      case 'run_result':
        return this.#runResult(record, time);
      case 'run_aborted':
        return this.#aborted(record['reason'] === 'external_abort', time);
      default:
        return undefined;
    }
  }

  /** For the end of the process: what a stopped iteration used still counts. */
  close(): CliParseResult {
    // Arguments are evaluated from left to right, so open calls are aborted before the snapshot is
    // taken. A message with no usage, or one already complete, is not completed here.
    return joinResults(this.#message.abortOpenTools(), this.#usage && !this.#isComplete ? this.#complete() : undefined);
  }

  #newMessage(createdAt: number): RunMessage {
    return new RunMessage(this.#sessionId, `cline:${this.#sessionId}:${this.#runId}:${this.#iteration}`, createdAt);
  }

  /**
   * The order of the checks matters. Usage counts even after a question and from sub-agents, an
   * `error` event only leaves its class for a failure reported later, and calls of sub-agents pass
   * before the rest of their output is dropped.
   */
  #agentEvent(event: UnknownRecord, time: number): CliParseResult {
    const { type, contentType } = event;
    const isOwn = textOf(event, 'parentAgentId') === undefined;
    const isContent = type === 'content_start' || type === 'content_end';
    if (type === 'usage') return this.#count(mapClineUsage(event, 'cost'), isOwn);
    if (type === 'error') this.#isSignInRefused = event['errorClass'] === 'auth';
    // What it does between its own answer and its end rests on a choice that the user never made.
    if (this.hasAsked) return NOTHING;
    if (isContent && contentType === 'tool') return this.#tool(event, type === 'content_end');
    // Of a sub-agent, the calls are shown and the report that it ends with.
    if (!isOwn) return NOTHING;
    if (isContent) return this.#words(event, type === 'content_end');
    if (type === 'iteration_start') this.#beginIteration(numberOf(event, 'iteration') ?? this.#iteration + 1, time);
    return type === 'iteration_end' ? this.#complete({ completedAt: time }) : NOTHING;
  }

  #beginIteration(iteration: number, time: number): void {
    // A used message must keep its id to itself. After a used iteration 3, a count that starts
    // over at 1 gives max(1, 4) = 4. At the start of a run the first message is still empty, so
    // iteration 1 stays 1 and the message is simply made anew.
    const isUsed = this.#isComplete || this.#message.parts.length > 0;
    // The count starts again when Cline takes a run up a second time.
    this.#iteration = isUsed ? Math.max(iteration, this.#iteration + 1) : Math.max(iteration, this.#iteration);
    this.#message = this.#newMessage(time);
    this.#usage = undefined;
    this.#isComplete = false;
  }

  /**
   * Chunks are appended while content streams, and its end puts the whole. Both use one part id
   * for each kind, so the end replaces what was streamed: `Hel` becomes `Hello`. An end that
   * brings no text keeps what is there.
   */
  #words(event: UnknownRecord, isWhole: boolean): CliParseResult {
    const message = this.#message;
    const kind = event['contentType'];
    if (kind === 'reasoning_summary') return this.#summary(textOf(event, 'summary', 'reasoning_summary'));
    if (kind !== 'text' && kind !== 'reasoning') return NOTHING;
    const id = `${message.id}:${kind}`;
    const chunk = textOf(event, kind);
    const summary = kind === 'reasoning' ? textOf(event, 'summary') : undefined;
    if (!isWhole) return joinResults(this.#summary(summary), message.append(kind, id, chunk ?? ''));
    const known = message.part(id);
    const before = known?.type === kind ? known : ({ id, messageID: message.id, type: kind, text: '' } as const);
    return message.put({ ...before, text: chunk ?? before.text, ...(summary && { summary }) });
  }

  /**
   * A summary may repeat what came before it. After `Read the`, the summary `Read the file`
   * appends just ` file`, while one that does not begin with the known text replaces it. If there
   * is no reasoning part yet, one with empty text is made to hold the summary.
   */
  #summary(summary: string | undefined): CliParseResult {
    const message = this.#message;
    const id = `${message.id}:reasoning`;
    const part = message.part(id);
    if (!summary) return NOTHING;
    if (part?.type !== 'reasoning')
      return message.put({ id, messageID: message.id, type: 'reasoning', text: '', summary });
    const before = part.summary ?? '';
    return summary.startsWith(before)
      ? message.append('reasoning', id, summary.slice(before.length), 'summary')
      : message.put({ ...part, summary });
  }

  #tool(event: UnknownRecord, hasEnded: boolean): CliParseResult {
    const message = this.#message;
    // Calls without an id share this one, so a second in the same message takes the place of the
    // first.
    const callID = textOf(event, 'toolCallId') ?? `${message.id}:call`;
    const tool = textOf(event, 'toolName') ?? 'tool';
    const id = `${message.id}:tool:${callID}`;
    const known = message.part(id);
    const given = recordOf(event, 'input');
    // The end of a call may come without its input. The one from its start is then kept.
    const input = given ? withSharedFields(tool, given) : known?.type === 'tool' ? known.state.input : {};
    if (isQuestionToolName(tool))
      return this.#question({ id, messageID: message.id, type: 'tool', callID, tool }, input);
    const output = outputText(event['output']);
    // One failed entry in the output list marks the whole call as failed, even if the others
    // succeeded.
    const failed =
      event['isError'] === true ||
      textOf(event, 'error') !== undefined ||
      listOf(event, 'output')?.some((entry) => isRecord(entry) && entry['success'] === false);
    const isCutOff = failed && CUT_OFF.test(output ?? '');
    // A command that was cut off is `aborted` and gets no error text. A refusal is known only by
    // its words: the output must equal a reason that the driver put into `refusals`.
    const state: ToolPart['state'] = withoutAbsent({
      status: hasEnded ? (isCutOff ? 'aborted' : failed ? 'error' : 'completed') : 'running',
      input,
      output,
      error: failed && !isCutOff ? output || `${tool} failed` : undefined,
      metadata: failed && this.refusals.has(output) ? { refused: true } : undefined,
    });
    return message.put({ id, messageID: message.id, type: 'tool', callID, tool, state });
  }

  /** Its output would be the first option, which Cline picks when nobody can answer. */
  #question(call: Omit<ToolPart, 'state'>, input: UnknownRecord): CliParseResult {
    // From here on `#agentEvent` drops content, so the end of this same call does not ask again.
    this.hasAsked = true;
    const { messageID, callID } = call;
    const questions = normalizeAgentQuestions(input);
    const sessionId = this.#sessionId;
    return joinResults(this.#message.put({ ...call, state: { status: 'completed', input } }), {
      events: [{ type: 'question.asked', sessionId, requestId: callID, questions, tool: { messageID, callID } }],
    });
  }

  #count(usage: ClineUsage | undefined, isOwn: boolean): CliParseResult {
    if (!usage) return NOTHING;
    this.#hasCounted = true;
    this.#usage = this.#usage ? sumOf(this.#usage, usage) : usage;
    // `input` already holds the cache reads, so only the cache writes are added: an input of 900,
    // of which 700 were read from the cache, and 100 written make 1000. A sub-agent's request says
    // nothing of the main agent's context.
    if (isOwn) this.#contextUsed = usage.tokens.input + usage.tokens.cacheWrite;
    const { sessionId, id: messageId } = this.#message;
    return {
      messages: [this.#message.snapshot(this.#cost())],
      events: [{ type: 'usage.updated', sessionId, messageId, ...this.#figures() }],
    };
  }

  #runResult(record: UnknownRecord, completedAt: number): CliParseResult {
    // It says that it was stopped.
    if (this.hasAsked || record['finishReason'] === 'aborted') return NOTHING;
    const message = this.#message;
    const text = textOf(record, 'text');
    const model = recordOf(record, 'model') ?? {};
    // These are the sums of all iterations, which have mostly told their own.
    const total = this.#hasCounted ? undefined : mapClineUsage(recordOf(record, 'usage') ?? {}, 'totalCost');
    if (total?.tokens.total) {
      this.#usage = total;
      // A sum over several iterations would count the same context repeatedly, so it gives the
      // context size only for a run of one. A missing count is taken as one.
      if ((numberOf(record, 'iterations') ?? 1) <= 1) this.#contextUsed = total.tokens.input + total.tokens.cacheWrite;
    }
    if (record['finishReason'] === 'error') this.#failure = text || 'Cline turn failed';
    // Streamed text has the same id, so the final text replaces it and is not shown twice. In a
    // failed run the text becomes the error and no answer is put.
    const answer = { id: `${message.id}:text`, messageID: message.id, type: 'text' } as const;
    // Completes the last message even if `iteration_end` already did, now with the model and its
    // context window.
    return joinResults(
      text && !this.#failure ? message.put({ ...answer, text }) : undefined,
      this.#complete({ completedAt, modelId: textOf(model, 'id'), contextWindow: clineModelContextWindow(model) }),
    );
  }

  /** It also stops itself, after several calls in a row that were refused or that repeat each other. */
  #aborted(byItself: boolean, completedAt: number): CliParseResult {
    if (!byItself || this.hasAsked) return NOTHING;
    this.#failure = GAVE_UP;
    return this.#complete({ completedAt });
  }

  #complete(fields: Pick<AgentMessage, 'completedAt' | 'modelId' | 'contextWindow'> = {}): CliParseResult {
    this.#isComplete = true;
    const { sessionId, id: messageId } = this.#message;
    const error = this.#failure;
    const failure = error && failureOf(this.#issue(error));
    const figures = withoutAbsent({ ...this.#figures(), contextWindow: fields.contextWindow });
    return {
      messages: [this.#message.snapshot(withoutAbsent({ ...fields, ...this.#cost() }))],
      events: [{ type: 'message.completed', sessionId, messageId, ...figures, ...failure }],
    };
  }

  #error(error: string | undefined): CliParseResult | undefined {
    if (!error) return undefined;
    // A failed run says why a second time.
    if (this.hasAsked || error === this.#failure) return NOTHING;
    return { events: [{ type: 'session.error', sessionId: this.#sessionId, ...failureOf(this.#issue(error)) }] };
  }

  #issue(error: string): ProviderIssue {
    return harnessFailureIssue(error, CLINE_HARNESS_ID, 'Cline', {
      providerId: this.#providerId,
      ...(this.#isSignInRefused && { kind: 'authentication' }),
    });
  }

  #figures(): Pick<AgentMessage, 'tokens' | 'normalizedUsage' | 'contextUsed'> {
    const { tokens, normalizedUsage } = this.#usage ?? {};
    return withoutAbsent({ tokens, normalizedUsage, contextUsed: this.#contextUsed });
  }

  /**
   * A cost of zero is left out like a missing one, and its provenance with it.
   */
  #cost(): Pick<AgentMessage, 'cost' | 'costProvenance'> {
    const cost = this.#usage?.cost;
    return cost ? { cost, costProvenance: { source: 'provider', currency: 'USD', capturedAt: Date.now() } } : {};
  }
}

const GAVE_UP =
  'Cline gave up before it was done, because its calls kept failing or repeating. Try again to let it go on.';

/** How a command ends with a run that is stopped. */
const CUT_OFF = /Command was aborted$/;

/** Tools answer with a list of what each of their queries gave, with an error, or as a tool server does. */
function outputText(output: unknown): string | undefined {
  // Entries are read one by one and those without text dropped: `[{ result: 'a' }, { error: 'b'
  // }]` gives `a` and `b` on two lines.
  if (Array.isArray(output)) return output.map(outputText).filter(Boolean).join('\n');
  if (!isRecord(output)) return typeof output === 'string' ? output : JSON.stringify(output);
  const told = [textOf(output, 'result'), textOf(output, 'error')].filter((text) => text !== undefined);
  return told.length > 0 ? told.filter(Boolean).join('\n') : serializeContent(listOf(output, 'content') ?? output);
}

/**
 * `input` holds the cache reads and `output` the reasoning, so both are taken out before
 * `mapClineUsage` builds the usage anew. With inputs of 900 and 300 and cache reads of 700 and
 * 200, `inputTokens` is 1200 - 900 = 300.
 */
function sumOf(first: ClineUsage, second: ClineUsage): ClineUsage {
  const sum = (key: keyof ClineUsage['tokens']) => first.tokens[key] + second.tokens[key];
  const usage = {
    inputTokens: sum('input') - sum('cacheRead'),
    outputTokens: sum('output') - sum('reasoning'),
    reasoningTokens: sum('reasoning'),
    cacheReadTokens: sum('cacheRead'),
    cacheWriteTokens: sum('cacheWrite'),
    cost: (first.cost ?? 0) + (second.cost ?? 0),
  };
  return mapClineUsage(usage, 'cost') ?? second;
}

/** A record of the older format, which needs nothing of those before it. */
export function mapClineRecord(value: unknown, sessionId: string): CliParseResult | undefined {
  if (!isRecord(value)) return undefined;
  // The time is all that ties older records together: a partial record and its whole get the same
  // message id if they have the same `ts`.
  const time = numberOf(value, 'ts') ?? Date.now();
  const result = olderRecord(value, new RunMessage(sessionId, `cline:${sessionId}:${time}`, time));
  return result && withoutAbsent({ ...result, nativeSessionId: textOf(value, 'session_id') });
}

function olderRecord(record: UnknownRecord, message: RunMessage): CliParseResult | undefined {
  const { sessionId, id: messageID } = message;
  const named = (kind: string) => ({ id: `${messageID}:${kind}`, messageID });
  const isPartial = record['partial'] === true;
  const text = textOf(record, 'text');
  if (record['type'] === 'ask') {
    const ask = textOf(record, 'ask') ?? 'tool';
    const title = text ?? `Allow ${ask}?`;
    const state = { status: 'running', input: { prompt: title, ask }, title } as const;
    return message.put({ ...named('ask'), type: 'tool', callID: `${messageID}:ask`, tool: 'permission', state });
  }
  switch (record['type'] === 'say' && record['say']) {
    case 'reasoning': {
      const reasoning = textOf(record, 'reasoning');
      return reasoning ? message.put({ ...named('reasoning'), type: 'reasoning', text: reasoning }) : undefined;
    }
    case 'text': {
      if (!isPartial) return message.put({ ...named('text'), type: 'text', text: text ?? '' });
      // The message object is new for each record and knows no earlier text, so a chunk goes out
      // as a delta for the part id that the whole text will use.
      const place = { sessionId, messageId: messageID, partId: `${messageID}:text` };
      return { events: [{ type: 'message.part.delta', ...place, field: 'text', delta: text ?? '' }] };
    }
    case 'tool': {
      const tool = textOf(record, 'tool') ?? 'unknown';
      const output = textOf(record, 'output');
      // A call without output counts as running, even in a record that is not partial.
      const status = isPartial || output === undefined ? 'running' : 'completed';
      const state = withoutAbsent({ status, input: recordOf(record, 'input') ?? {}, output, title: tool } as const);
      return message.put({ ...named('tool'), type: 'tool', callID: `${messageID}:call`, tool, state });
    }
    default:
      return undefined;
  }
}
