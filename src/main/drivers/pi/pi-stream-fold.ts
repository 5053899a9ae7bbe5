/*
 * Translates Pi's records, one at a time, into messages to add and events to apply to them. An
 * answer is begun, grown by deltas and completed, and tool executions then update the parts of its
 * calls. Apart from the begun answer, the turn number and a held failure, it keeps no copy of the
 * conversation: it looks parts up in the caller's live list, so each result must be taken in
 * before the next record is mapped. A failed answer is held back until the caller reports it, or
 * until it is dismissed by the caller, a retry or the next answer.
 */
import { harnessFailureIssue, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { isNetworkErrorText } from '../../base/network-error.ts';
import { namingProxy } from '../../base/proxy-settings.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { SPAWN_TOOL, SUBAGENT_DONE } from './pi-markers.ts';
import {
  buildAssistantMessage,
  buildCompactionMessage,
  callPart,
  latestPiTurnIndex,
  leftRunning,
  mapPiContentBlock,
  plainTextOf,
  serializeContent,
  unfinishedParts,
  withToolResult,
} from './pi-messages.ts';
import {
  findSubagentPartByChildSession,
  spawnResultPatch,
  subagentActivityFromPayload,
  withActivity,
} from './pi-subagent-cards.ts';
import { PI_ID, PI_NAME } from './pi-units.ts';

/**
 * The network check reads the raw text, before `namingProxy` has worked on it. When it doesn't
 * match, the spread adds no `kind`.
 */
export function piIssue(error: string, providerId?: string): ProviderIssue {
  return harnessFailureIssue(namingProxy(error), PI_ID, PI_NAME, {
    providerId,
    ...(isNetworkErrorText(error) && { kind: 'network' }),
  });
}

/** Turns the records of one Pi session into messages and events. */
export class PiStreamFold {
  /** Pi waits to try a failed request again. */
  providerRetry = false;
  readonly #sessionId: string;
  /** The live list, into which the caller takes what is answered here. */
  readonly #messages: () => readonly AgentMessage[];
  readonly #showsPrompts: boolean;
  /**
   * A floor for turn numbers: with 3 taken and 1 the latest in the list, the next answer gets 4.
   */
  readonly #numbersTaken: number;
  #turnIndex = 0;
  /** The answer that has begun; it becomes a message with its first block. */
  #begun: AgentMessage | undefined;
  /** Pi may try again or compact first, so a failure is told only when its run has ended. */
  #failure: AgentMessage | undefined;

  /** The prompts of a worker are known from its records alone. */
  constructor(
    sessionId: string,
    messages: () => readonly AgentMessage[],
    { showsPrompts = false, numbersTaken = 0 }: { showsPrompts?: boolean; numbersTaken?: number | undefined } = {},
  ) {
    this.#sessionId = sessionId;
    this.#messages = messages;
    this.#showsPrompts = showsPrompts;
    this.#numbersTaken = numbersTaken;
  }

  /** Why the last request failed, unless Pi has gone on since. */
  get failure(): string | undefined {
    return this.#failure?.error;
  }

  /**
   * Undefined means that the record changes nothing; unknown types end there too.
   */
  mapPiRecord(record: UnknownRecord): CliParseResult | undefined {
    const message = recordOf(record, 'message') ?? {};
    switch (record['type']) {
      case 'message_start':
        return message['role'] === 'assistant' ? this.#begin(message) : undefined;
      case 'message_update':
        return this.#grow(recordOf(record, 'assistantMessageEvent') ?? {});
      case 'message_end':
        return message['role'] === 'assistant' ? this.#complete(message) : this.#other(message);
      case 'tool_execution_start':
      case 'tool_execution_update':
      case 'tool_execution_end':
        return this.#execution(record);
      case 'auto_retry_start':
        return this.#retry(record);
      case 'compaction_end':
      case 'auto_compaction_end':
        return this.#compaction(record);
      case 'agent_settled':
        this.providerRetry = false;
        return undefined;
      default:
        return undefined;
    }
  }

  /** Tells the failure that is held. */
  reportFailure(): CliParseResult {
    // Taken and cleared at once, so a second call answers an empty result and the failure can't be
    // told twice.
    const failed = this.#failure;
    this.#failure = undefined;
    if (!failed) return {};
    const rawError = failed.error || 'Pi turn failed';
    const issue = piIssue(rawError, failed.providerId);
    const completed = { ...this.#completion(failed), error: issue.message, rawError, issue };
    // An answer that failed before saying anything was never added to the list, so it comes along
    // here; otherwise the event would refer to a message that nobody has.
    return { messages: this.#isKnown(failed.id) ? [] : [failed], events: [completed] };
  }

  /** The failure is none after all: what it had said stays, an empty answer leaves no trace. */
  dismissFailure(): CliParseResult {
    const failed = this.#failure;
    this.#failure = undefined;
    // The message is completed without an error, since `#complete` sent no completion when it held
    // the failure.
    return { events: failed && this.#isKnown(failed.id) ? [this.#completion(failed)] : [] };
  }

  /** Ends what a run that is over has left open, except for workers that go on elsewhere. */
  closeOpenWork({ keepsWorkers = false, goesOnThere = false } = {}): CliParseResult {
    return {
      events: this.#messages().flatMap((message) => [
        ...unfinishedParts(message)
          .filter(({ type }) => type !== 'subagent' || !keepsWorkers)
          .map((part) => this.#update(goesOnThere ? leftRunning(part) : part)),
        ...(message.role === 'assistant' && message.completedAt === undefined ? [this.#completion(message)] : []),
      ]),
    };
  }

  #begin(native: UnknownRecord): CliParseResult {
    this.providerRetry = false;
    // A new answer shows that Pi has gone on, so the held failure is dropped and its events are
    // passed on with this record's result.
    const dismissed = this.dismissFailure();
    this.#turnIndex = Math.max(this.#numbersTaken, latestPiTurnIndex(this.#messages(), this.#sessionId)) + 1;
    const { role, timestamp, model, provider } = native;
    // Only these four fields are handed over: content that the record already carries is left to
    // the updates or to `#complete`.
    this.#begun = buildAssistantMessage({ role, timestamp, model, provider }, this.#sessionId, this.#turnIndex);
    return dismissed;
  }

  #grow(update: UnknownRecord): CliParseResult | undefined {
    const begun = this.#begun;
    const index = numberOf(update, 'contentIndex') ?? 0;
    // `toolcall_start` gives the kind `toolcall` and the phase `start`; a type without a known
    // kind gives no kind and is skipped below.
    const [, kind, phase] = /^(text|thinking|toolcall)_(\w+)$/.exec(textOf(update, 'type') ?? '') ?? [];
    if (!begun || !kind) return undefined;
    const block = kind === 'toolcall' ? calledBlock(update, phase) : { type: kind };
    const part = mapPiContentBlock(block, begun.id, index);
    if (!part) return undefined;
    const known = this.#messages().findLast(({ id }) => id === begun.id);
    // The message is returned whole only until the caller's list holds it, which is how it appears
    // with its first block and not earlier.
    const messages = known ? [] : [begun];
    if (kind === 'toolcall') return { messages, events: [this.#update(part)] };
    // For text and thinking only a delta with content counts; their start and end phases give
    // nothing, so an empty block never opens a message.
    const delta = phase === 'delta' && textOf(update, 'delta');
    if (!delta) return undefined;
    // The part is announced before its first delta, which needs a part to be appended to. Later
    // deltas find it in the list and go out alone.
    const opened = known?.parts.some(({ id }) => id === part.id) ? [] : [this.#update(part)];
    const address = { sessionId: this.#sessionId, messageId: begun.id, partId: part.id };
    return { messages, events: [...opened, { type: 'message.part.delta', ...address, field: 'text', delta }] };
  }

  #complete(native: UnknownRecord): CliParseResult {
    // An end without a start still needs a turn number, and an older failure still has to be
    // dismissed, so the beginning is made up for here.
    const dismissed = this.#begun ? {} : this.#begin(native);
    this.#begun = undefined;
    const built = buildAssistantMessage(native, this.#sessionId, this.#turnIndex);
    const { error, ...message } = built;
    // Parts whose text is empty are dropped, while those without a text field, such as calls,
    // stay.
    const parts = message.parts.filter((part) => !('text' in part) || part.text !== '');
    const events = [...(dismissed.events ?? []), ...parts.map((part) => this.#update(part))];
    if (error === undefined) return { messages: [{ ...message, parts }], events: [...events, this.#completion(built)] };
    this.#failure = { ...built, parts };
    // Nothing was said and nothing is shown, so no message is sent now; `#failure` still holds it
    // for `reportFailure`.
    if (parts.length === 0 && !this.#isKnown(built.id)) return dismissed;
    // Its calls are never made.
    const ended = unfinishedParts(built).map((part) => this.#update(part));
    // The message goes out without its error and without a completion event. Either
    // `reportFailure` or `dismissFailure` supplies the completion later.
    return { messages: [{ ...message, parts }], events: [...events, ...ended] };
  }

  #other(native: UnknownRecord): CliParseResult | undefined {
    if (native['role'] === 'user' && this.#showsPrompts) {
      // Numbered by the user messages already listed: after two, the next id ends in `-user-3`. A
      // prompt not yet taken in by the caller would have its id given out twice.
      const id = `pi-${this.#sessionId}-user-${this.#messages().filter(({ role }) => role === 'user').length + 1}`;
      const part = { id: `${id}:text`, messageID: id, type: 'text', text: plainTextOf(native['content']) } as const;
      return {
        messages: [{ id, role: 'user', createdAt: numberOf(native, 'timestamp') ?? Date.now(), parts: [part] }],
      };
    }
    // The call of a worker in the background has returned long ago, so its report comes as a message.
    const report = native['customType'] === SUBAGENT_DONE ? subagentActivityFromPayload(native['details']) : undefined;
    // A report whose worker has no card in the list is dropped, as there is nothing to update.
    const card = findSubagentPartByChildSession(this.#messages(), report?.childSessionId);
    return report && card && { events: [this.#update(withActivity(card, report))] };
  }

  #execution(record: UnknownRecord): CliParseResult | undefined {
    const callId = textOf(record, 'toolCallId') ?? '';
    const part = this.#findCall(callId) ?? this.#nestedCall(callId, record);
    if (!part) return undefined;
    if (record['type'] === 'tool_execution_end') {
      const result = { ...recordOf(record, 'result'), isError: record['isError'] };
      return { events: [this.#update(withToolResult(part, result))] };
    }
    const output = serializeContent(recordOf(record, 'partialResult')?.['content']);
    if (part.type === 'subagent')
      return { events: [this.#update(withActivity(part, spawnResultPatch(output) ?? { status: 'running' }))] };
    if (part.type !== 'tool') return undefined;
    // The first start time is kept, so repeated progress records don't set the tool's clock back
    // to zero.
    const time = part.state.time ?? { start: Date.now() };
    return {
      events: [this.#update({ ...part, state: withoutAbsent({ ...part.state, status: 'running', output, time }) })],
    };
  }

  /** A call that a script makes stands beside the script: it may change files like any other. */
  #nestedCall(callId: string, record: UnknownRecord): AgentPart | undefined {
    // Without a known parent call there is no message to put the part in, so the record is
    // ignored.
    const script = this.#findCall(textOf(record, 'parentToolCallId'));
    const tool = textOf(record, 'toolName') ?? 'tool';
    return script && callPart(script.messageID, callId, tool, recordOf(record, 'args') ?? {});
  }

  #retry(record: UnknownRecord): CliParseResult {
    this.providerRetry = true;
    // Built before `dismissFailure` below clears the failure whose text it prefers. A `delayMs` of
    // 2000 puts `retryAt` two seconds from now, and a missing one puts it at now.
    const issue = withoutAbsent({
      ...piIssue(this.failure ?? textOf(record, 'errorMessage') ?? ''),
      attempt: numberOf(record, 'attempt'),
      retryAt: Date.now() + (numberOf(record, 'delayMs') ?? 0),
    });
    const waiting = {
      type: 'session.status',
      sessionId: this.#sessionId,
      status: { state: 'waiting', issue },
    } as const;
    return { events: [...(this.dismissFailure().events ?? []), waiting] };
  }

  #compaction(record: UnknownRecord): CliParseResult | undefined {
    const result = recordOf(record, 'result') ?? {};
    const trace = recordOf(recordOf(result, 'details') ?? {}, 'lastWorkingTrace') ?? {};
    // A trace that names another first kept entry than the result says nothing about this cut, so
    // its time isn't used.
    const isTraced = trace['firstKeptEntryId'] === result['firstKeptEntryId'];
    const createdAt = Date.now();
    const usual = `pi-${this.#sessionId}-compaction-${latestPiTurnIndex(this.#messages(), this.#sessionId)}`;
    // Two compactions after turn 4 would share the id ending in `-compaction-4`; the second gets
    // the time appended, so it doesn't take the first one's place.
    const message = buildCompactionMessage(this.#isKnown(usual) ? `${usual}-${createdAt}` : usual, result, {
      createdAt,
      keptAt: isTraced ? numberOf(trace, 'firstKeptCreatedAt') : undefined,
      auto: record['reason'] !== 'manual',
    });
    if (!message) return undefined;
    const completed = { ...this.#completion(message), compaction: true };
    return { messages: [message], events: [...message.parts.map((part) => this.#update(part)), completed] };
  }

  #findCall(callId: string | undefined): AgentPart | undefined {
    const isCall = (part: AgentPart) => 'callID' in part && part.callID === callId;
    return this.#messages()
      .findLast(({ parts }) => parts.some(isCall))
      ?.parts.find(isCall);
  }

  #isKnown(messageId: string): boolean {
    return this.#messages().findLast(({ id }) => id === messageId) !== undefined;
  }

  #update(part: AgentPart): AgentEvent {
    return { type: 'message.part.updated', sessionId: this.#sessionId, part };
  }

  #completion({ id: messageId, tokens, normalizedUsage }: AgentMessage) {
    return withoutAbsent({
      type: 'message.completed',
      sessionId: this.#sessionId,
      messageId,
      tokens,
      normalizedUsage,
    } as const);
  }
}

/** A call shows as soon as it has a name, since its arguments may take long. A worker's card needs them. */
function calledBlock(update: UnknownRecord, phase: string | undefined): unknown {
  // The end carries the whole call with its arguments. At the start an id and a name suffice,
  // except for the spawn tool, which waits for the end; any other phase gives no block.
  if (phase === 'end') return update['toolCall'];
  const [id, name] = [textOf(update, 'id'), textOf(update, 'toolName')];
  return phase === 'start' && id && name && name !== SPAWN_TOOL ? { type: 'toolCall', id, name } : undefined;
}
