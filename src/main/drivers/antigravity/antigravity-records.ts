import type { MessageCompletedEvent } from '../../../lib/types/agent-event.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { joinResults, RunMessage } from '../headless/run-message.ts';
import { serializeContent } from '../persistent-cli-text.ts';
import { antigravityIssue, mapAntigravityRateLimits, mapAntigravityUsage } from './antigravity-usage.ts';
import { sumOfAccounting } from './antigravity-usage.ts';

/** Antigravity carries out the calls of all tool servers through this one. */
export const MCP_META_TOOL = 'call_mcp_tool';

export interface AntigravityTurnOptions {
  sessionId: string;
  /** Never that of another run. */
  runId: string;
  /** What the conversation's last result failed with: the next result repeats it, however its own turn went. */
  previousError: string | undefined;
  isCompaction: boolean;
}

/** The record's own fields, or those under the name of its kind. */
function bodyOf(record: UnknownRecord): UnknownRecord {
  return recordOf(record, textOf(record, 'event', 'type') ?? '') ?? record;
}

export function conversationIdOf(value: unknown): string | undefined {
  return isRecord(value) ? (textOf(value, 'conversation_id') ?? textOf(bodyOf(value), 'conversation_id')) : undefined;
}

/** One run of `agy`: numbered steps that each report until they are done, then a result. They become one message. */
export class AntigravityTurn {
  /** Set once the result has come. */
  outcome: { error: string | undefined } | undefined;
  readonly #message: RunMessage;
  readonly #options: AntigravityTurnOptions;
  /** By step. */
  readonly #brainThinking = new Map<number, string>();
  readonly #accounting = new Map<number, UnknownRecord>();
  #firstStepIndex: number | undefined;
  #stepIndex: number | undefined;

  constructor(options: AntigravityTurnOptions) {
    this.#options = options;
    this.#message = new RunMessage(options.sessionId, `antigravity:${options.sessionId}:${options.runId}`);
  }

  /** Antigravity has taken the prompt into the conversation. */
  get hasBegun(): boolean {
    return this.#firstStepIndex !== undefined || this.outcome !== undefined;
  }

  mapRecord(record: UnknownRecord): CliParseResult | undefined {
    const kind = textOf(record, 'event', 'type');
    const body = bodyOf(record);
    const result = kind === 'step_update' ? this.#step(body) : kind === 'result' ? this.#result(body) : undefined;
    const nativeSessionId = conversationIdOf(record);
    return nativeSessionId ? { ...result, nativeSessionId } : result;
  }

  /** Whether the record is the first of a step, or the result. */
  beginsStep(record: UnknownRecord): boolean {
    return numberOf(bodyOf(record), 'step_index') !== this.#stepIndex;
  }

  /** Takes an entry of the brain trace, which alone holds what the model thought. */
  mergeBrainThinking(entry: unknown): CliParseResult | undefined {
    if (!isRecord(entry)) return undefined;
    const [step = -1, text] = [numberOf(entry, 'step_index'), textOf(entry, 'thinking')];
    if (!text || !Number.isSafeInteger(step) || step < (this.#firstStepIndex ?? 0)) return undefined;
    if (this.#options.isCompaction || this.#brainThinking.get(step) === text) return undefined;
    this.#brainThinking.set(step, text);
    const { id: messageID } = this.#message;
    const thought = { id: `${messageID}:${step}:reasoning`, messageID, type: 'reasoning', text } as const;
    // It is read after the step's own words have streamed.
    return this.#message.put(thought, ({ id }) => Number.parseInt(id.slice(messageID.length + 1), 10) >= step);
  }

  /** For the end of the process: what a stopped run used still counts. */
  close(): CliParseResult {
    const isCutOff = !this.outcome && this.#accounting.size > 0;
    return joinResults(this.#message.abortOpenTools(), isCutOff ? this.#complete(this.#figures()) : undefined);
  }

  #step(step: UnknownRecord): CliParseResult {
    const message = this.#message;
    const index = numberOf(step, 'step_index') ?? 0;
    this.#firstStepIndex ??= index;
    this.#stepIndex = index;
    const usage = recordOf(step, 'usage');
    const shown = this.#options.isCompaction ? undefined : this.#stepPart(step, index);
    if (!usage) return shown ?? {};
    this.#accounting.set(index, usage);
    const opened = message.parts.length === 0 ? { messages: [message.snapshot()] } : undefined;
    return joinResults(opened, shown, {
      events: [{ type: 'usage.updated', sessionId: message.sessionId, messageId: message.id, ...this.#figures() }],
    });
  }

  #stepPart(step: UnknownRecord, index: number): CliParseResult {
    const message = this.#message;
    const info = recordOf(step, 'tool_info');
    const name = textOf(step, 'tool_name') ?? (info && textOf(info, 'name'));
    if (name === undefined) {
      const isAnswer = step['step_type'] === 'agent_response';
      return isAnswer ? message.append('text', `${message.id}:${index}:text`, textOf(step, 'text_delta') ?? '') : {};
    }
    const id = `${message.id}:${index}:tool`;
    const known = message.part(id);
    const parameters = info && recordOf(info, 'parameters');
    const call =
      !parameters && known?.type === 'tool' ? { tool: known.tool, input: known.state.input } : callOf(name, parameters);
    const error = errorOf(info ?? {}) ?? (step['state'] === 'ERROR' ? `${name} failed` : undefined);
    const status = error ? 'error' : step['state'] === 'DONE' ? 'completed' : 'running';
    const state = withoutAbsent({
      status,
      input: call.input,
      output: serializeContent(info?.['output']),
      error,
    } as const);
    return message.put({ id, messageID: message.id, type: 'tool', callID: id, tool: call.tool, state });
  }

  #result(result: UnknownRecord): CliParseResult {
    const message = this.#message;
    const { id: messageID } = message;
    const { previousError, isCompaction } = this.#options;
    const response = textOf(result, 'response');
    const status = textOf(result, 'status')?.toUpperCase() ?? 'SUCCESS';
    const told = errorOf(result) ?? (status === 'SUCCESS' ? undefined : 'Antigravity turn failed');
    this.outcome = { error: told };
    const error = response && told === previousError ? undefined : told;
    const rateLimits = mapAntigravityRateLimits(result);
    const isUnsaid = response && !message.parts.some(({ type }) => type === 'text');
    const last = isCompaction
      ? !error && message.put({ id: `${messageID}:compaction`, messageID, type: 'compaction', auto: false })
      : isUnsaid && message.put({ id: `${messageID}:text`, messageID, type: 'text', text: response });
    return joinResults(
      last || undefined,
      this.#complete({
        // A result may count the whole conversation, so the steps' own figures come first.
        ...(this.#accounting.size > 0 ? this.#figures() : mapAntigravityUsage(result['usage'])),
        ...(rateLimits.length > 0 && { rateLimits }),
        ...(isCompaction && { compaction: true }),
        ...(error && { error, issue: antigravityIssue(error) }),
      }),
    );
  }

  #figures(): ReturnType<typeof mapAntigravityUsage> {
    return mapAntigravityUsage(sumOfAccounting([...this.#accounting.values()]));
  }

  #complete(fields: Partial<MessageCompletedEvent>): CliParseResult {
    const { sessionId, id: messageId } = this.#message;
    return {
      messages: [this.#message.snapshot()],
      events: [{ ...fields, type: 'message.completed', sessionId, messageId }],
    };
  }
}

/** A call as the app knows such calls from other harnesses. */
function callOf(name: string, parameters: UnknownRecord = {}): { tool: string; input: UnknownRecord } {
  const [server, tool] = [textOf(parameters, 'ServerName'), textOf(parameters, 'ToolName')];
  if (name === MCP_META_TOOL && server && tool)
    return { tool: `mcp__${server}__${tool}`, input: recordOf(parameters, 'Arguments') ?? {} };
  const shared = { command: textOf(parameters, 'CommandLine'), path: textOf(parameters, 'TargetFile', 'AbsolutePath') };
  return { tool: name, input: { ...withoutAbsent(shared), ...parameters } };
}

function errorOf(record: UnknownRecord): string | undefined {
  return textOf(record, 'error') || textOf(recordOf(record, 'error') ?? {}, 'message') || undefined;
}
