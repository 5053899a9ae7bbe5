/*
 * Takes the frames of one OpenCode V2 server, finds the turn each belongs to and emits the
 * matching driver events. `read` is the way in: it settles the session and the turn first, then
 * picks a private reader by the subject in the event type. The readers share one Progress per
 * turn, so that a later event can be joined with the message id, open calls or step error that an
 * earlier one told. Part ids and tool states are built by the functions that also build the
 * transcript, so both name a part alike. The end of a turn comes through `#readExecution`.
 */
import { stripThinkingArtifacts } from '../../../../lib/conversation/thinking-artifacts.ts';
import { failureOf } from '../../../../lib/providers/provider-issue.ts';
import { PERMISSION_REPLIES } from '../../../../lib/types/permission.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { numberOf, recordOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { Logger } from '../../../base/logger.ts';
import type { EventHost, Turn } from '../turns.ts';
import { fieldsOf, isAbortError, mapOpenCodeUsage, openCodeIssue, requestUsage } from '../wire.ts';
import { mapOpenCodeV2FormToQuestionRequest } from './forms.ts';
import { compactionPart, mapOpenCodeV2ToolState, partId, toolPartFor } from './messages.ts';

/** What the events of one turn have told. */
class Progress {
  messageId: string | undefined;
  compactionId: string | undefined;
  /** A summary has taken the place of what was said, and the turn has not gone on from it yet. */
  isSummarized = false;
  /** A step may fail and be tried again, so this counts only when the turn fails. */
  stepError: unknown;
  /** The open calls, each as a transcript would hold it: an event tells only what is new. */
  readonly calls = new Map<string, { tool: string; state: UnknownRecord }>();
}

/** Turns the events of one server into the driver's. */
export class OpenCodeV2EventReader {
  readonly #host: EventHost;
  readonly #onSummary: (turn: Turn) => void;
  /**
   * Keyed weakly by the turn, so the progress goes when nothing else holds the turn and no code
   * here has to clear it.
   */
  readonly #progress = new WeakMap<Turn, Progress>();
  /** Of the sub-agents that are about to begin. */
  readonly #folders = new Map<string, string>();

  /** `onSummary` hears of a turn that goes on with a summary in place of what was said. */
  constructor(host: EventHost, onSummary: (turn: Turn) => void) {
    this.#host = host;
    this.#onSummary = onSummary;
  }

  /**
   * A frame without a session id is ignored. The folder of a sub-agent is noted before any turn
   * exists for it, so the first part of this method runs ahead of the check for a turn.
   */
  read(frame: UnknownRecord): void {
    const { turns, server, projectPath } = this.#host;
    const type = textOf(frame, 'type') ?? '';
    const data = fieldsOf(frame, 'data');
    // A form event may carry its session inside the form, so that is the second place to look.
    const sessionId = textOf(data, 'sessionID') ?? textOf(fieldsOf(data, 'form'), 'sessionID');
    if (!sessionId) return;
    const parent = turns.get(textOf(data, 'parentID') ?? '');
    // The child works in the folder of its parent's turn. It is kept until the child's execution
    // starts, since no turn can take it yet.
    if (type === 'session.created' && parent) this.#folders.set(sessionId, parent.projectPath);
    if (type === 'session.execution.started') {
      // The folder noted from the parent wins, then the one in the frame, then the project of the
      // host.
      const folder = this.#folders.get(sessionId) ?? textOf(fieldsOf(frame, 'location'), 'directory');
      this.#folders.delete(sessionId);
      // This has to come before the look-up below, so that the `started` event can be read by the
      // turn it has just begun.
      turns.begin(sessionId, server, folder ?? projectPath);
    }
    const turn = turns.get(sessionId);
    // The session id alone is not enough: a turn held by another server, or one that has not
    // begun, must not take in this event.
    if (turn?.server !== server || !turn.hasBegun) return;
    const progress = this.#progress.get(turn) ?? new Progress();
    this.#progress.set(turn, progress);
    // An event that names no message keeps the last one, which is how the end of the execution
    // still knows the message to complete.
    progress.messageId = textOf(data, 'assistantMessageID') ?? progress.messageId;

    // `session.tool.input.started` gives the subject `tool` and the change `input.started`;
    // `permission.asked` gives `permission` and `asked`. A type that does not match leaves the
    // subject undefined, and the switch lets it pass.
    const [, subject, change = ''] = /^(?:session\.)?(\w+)\.(.+)$/.exec(type) ?? [];
    switch (subject) {
      case 'text':
      case 'reasoning':
        return this.#readWords(turn, progress, subject, change, data);
      case 'tool':
        return this.#readCall(turn, progress, change, data);
      case 'step':
      case 'retry':
        return this.#readStep(turn, progress, change, data);
      case 'compaction':
        return this.#readCompaction(turn, progress, change, data);
      case 'permission':
        return this.#readPermission(turn, change, data);
      case 'form':
        return this.#readForm(turn, change, data);
      case 'inbox':
        if (change === 'delivered') turn.unread.delete(textOf(data, 'inboxID') ?? '');
        return;
      case 'execution':
        return this.#readExecution(turn, progress, change, data);
    }
  }

  /**
   * A delta sends the new piece alone, while `started` and `ended` send the whole text of the
   * part. All three build the same part id: message `m1` with ordinal 1 gives `m1:text:1`, and a
   * missing ordinal counts as 0.
   */
  #readWords(
    { sessionId }: Turn,
    { messageId = '' }: Progress,
    kind: 'text' | 'reasoning',
    change: string,
    data: UnknownRecord,
  ): void {
    const { emit } = this.#host.turns;
    const id = partId(messageId, kind, numberOf(data, 'ordinal') ?? 0);
    if (change === 'delta') {
      const delta = textOf(data, 'delta') ?? '';
      return emit({ type: 'message.part.delta', sessionId, messageId, partId: id, field: 'text', delta });
    }
    if (change !== 'started' && change !== 'ended') return;
    const said = textOf(data, 'text') ?? '';
    // Stripping is done on the whole text, for answers and not for reasoning. The deltas before it
    // pass as they came.
    const text = kind === 'text' ? stripThinkingArtifacts(said) : said;
    emit({ type: 'message.part.updated', sessionId, part: { type: kind, id, messageID: messageId, text } });
  }

  /**
   * Folds each event into the stored state of its call and then emits the whole part, not just the
   * news. The first event seen for an id creates the call, so a call whose beginning was missed
   * still gets a part.
   */
  #readCall(turn: Turn, progress: Progress, change: string, data: UnknownRecord): void {
    const { messageId = '', calls } = progress;
    const callId = textOf(data, 'id') ?? '';
    // The tool name is taken when the call is first stored; later events are not asked for it.
    const call = calls.get(callId) ?? {
      tool: textOf(data, 'name') ?? '',
      state: { status: 'streaming', time: { created: Date.now() } },
    };
    const { tool, state } = call;
    // Newer keys win and the others stay: `{a: 1}` followed by `{a: 2, b: 3}` gives `{a: 2, b:
    // 3}`. The merge is one level deep.
    const metadata = { ...fieldsOf(state, 'metadata'), ...fieldsOf(data, 'metadata') };
    calls.set(callId, call);
    if (change === 'called') {
      Object.assign(state, { status: 'running', input: data['input'] });
      turn.noteCall(callId, { tool, input: fieldsOf(data, 'input') });
      // The first call after an automatic summary is the sign that the turn goes on. The flag is
      // cleared at once, so one summary is reported once.
      if (progress.isSummarized) this.#onSummary(turn);
      progress.isSummarized = false;
    } else if (change === 'progress') {
      state['metadata'] = metadata;
    } else if (change === 'success' || change === 'failed') {
      const time = { ...fieldsOf(state, 'time'), completed: Date.now() };
      const { content, error } = data;
      Object.assign(state, { status: change === 'success' ? 'completed' : 'error', content, error, metadata, time });
      // The entry can go before the part is built, because `state` is still held here and was
      // changed in place.
      calls.delete(callId);
      turn.forgetCall(callId);
    } else if (change !== 'input.started') return;
    const part = toolPartFor(messageId, callId, tool, mapOpenCodeV2ToolState(state));
    this.#host.turns.emit({ type: 'message.part.updated', sessionId: turn.sessionId, part });
  }

  /**
   * Serves both `step` and `retry` events, told apart by the change alone: `scheduled` leads to a
   * retry notice with the attempt and the time of the next try.
   */
  #readStep(turn: Turn, progress: Progress, change: string, data: UnknownRecord): void {
    const { emit } = this.#host.turns;
    const { sessionId } = turn;
    const { messageId = '' } = progress;
    if (change === 'started') {
      turn.agent = textOf(data, 'agent') ?? turn.agent;
      emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    } else if (change === 'failed') {
      // Nothing is emitted here. `#readExecution` falls back on this error when a failed execution
      // brings none of its own.
      progress.stepError = data['error'];
    } else if (change === 'scheduled') {
      const [attempt, retryAt] = [numberOf(data, 'attempt'), numberOf(data, 'at')];
      const retry = { attempt, retryAt, providerId: turn.providerId };
      this.#host.turns.retry(turn, openCodeIssue(data['error'], 'OpenCode is waiting to retry', retry));
    } else if (change === 'ended') {
      // The id depends on the message alone, so a second step end on the same message carries the
      // same part id.
      const ids = { id: `${messageId}:finish`, messageID: messageId };
      const finish = { reason: textOf(data, 'finish') ?? '', ...mapOpenCodeUsage(data['tokens']) };
      emit({ type: 'usage.updated', sessionId, messageId, ...requestUsage(data['tokens']) });
      emit({ type: 'message.part.updated', sessionId, part: { type: 'step-finish', ...ids, ...finish } });
    }
  }

  /**
   * `started` stores the input id, which serves as the message id until the summary ends. The
   * later events are joined to it; without it they emit nothing.
   */
  #readCompaction(turn: Turn, progress: Progress, change: string, data: UnknownRecord): void {
    const { sessionId } = turn;
    const { emit } = this.#host.turns;
    // Set ahead of the check on the id below, so an automatic summary counts even if its start was
    // not seen.
    if (change === 'ended' && data['reason'] === 'auto') progress.isSummarized = true;
    if (change === 'started') progress.compactionId = textOf(data, 'inputID');
    const messageId = progress.compactionId;
    if (messageId === undefined || change === 'delta') return;
    emit({
      type: 'message.part.updated',
      sessionId,
      part: compactionPart(messageId, data['reason'], textOf(data, 'text')),
    });
    if (change === 'started') return;
    // From here until the next `started`, further compaction events emit nothing.
    progress.compactionId = undefined;
    // An aborted summary completes its message without a failure. `hasFailed` is then false, and
    // spreading false adds no fields.
    const hasFailed = change === 'failed' && !isAbortError(data['error']);
    const failure = hasFailed && failureOf(openCodeIssue(data['error'], 'Context compaction failed'));
    emit({ type: 'message.completed', sessionId, messageId, compaction: true, ...failure });
  }

  #readPermission(turn: Turn, change: string, data: UnknownRecord): void {
    if (change === 'asked') {
      const source = recordOf(data, 'source');
      return this.#host.askPermission(turn, {
        id: textOf(data, 'id') ?? '',
        permission: textOf(data, 'action') ?? '',
        patterns: textsIn(data['resources']),
        metadata: fieldsOf(data, 'metadata'),
        tool: source && { messageID: textOf(source, 'messageID') ?? '', callID: textOf(source, 'id') ?? '' },
      });
    }
    if (change !== 'replied') return;
    const requestId = textOf(data, 'requestID') ?? '';
    // A reply outside the known list is reported as `once`.
    const reply = PERMISSION_REPLIES.find((each) => each === data['reply']) ?? 'once';
    turn.requests.delete(requestId);
    this.#host.turns.emit({ type: 'permission.replied', sessionId: turn.sessionId, requestId, reply });
  }

  #readForm({ sessionId, requests }: Turn, change: string, data: UnknownRecord): void {
    const { emit } = this.#host.turns;
    if (change === 'created') {
      const request = mapOpenCodeV2FormToQuestionRequest(fieldsOf(data, 'form'));
      // A form without a usable question is not shown, and so is not counted among the open
      // requests either.
      if (!request) return;
      // Added before the event goes out, so that whoever hears of the question finds it open
      // already.
      requests.add(request.requestId);
      return emit({ type: 'question.asked', ...request });
    }
    if (change !== 'replied' && change !== 'cancelled') return;
    const requestId = textOf(data, 'id') ?? '';
    requests.delete(requestId);
    emit({
      type: 'question.resolved',
      sessionId,
      requestId,
      resolution: change === 'replied' ? 'answered' : 'dismissed',
    });
  }

  /** Only these end a turn, and a failure is told once. */
  #readExecution(turn: Turn, { messageId, stepError }: Progress, change: string, data: UnknownRecord): void {
    const { turns } = this.#host;
    const { sessionId } = turn;
    if (change === 'started') return turns.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    // An interrupted turn ends without an issue and without completing a message; an earlier step
    // error goes to the log alone.
    if (change === 'interrupted') {
      if (stepError !== undefined && !isAbortError(stepError))
        Logger.dev('OpenCode V2 turn interrupted after a step error:', openCodeIssue(stepError, '').message);
      return turns.end(turn);
    }
    if (change !== 'succeeded' && change !== 'failed') return;
    const { providerId } = turn;
    // The error of the event comes first, then the last step error, then the fixed words.
    const issue =
      change === 'failed'
        ? openCodeIssue(data['error'] ?? stepError, 'The OpenCode V2 session failed', { providerId })
        : undefined;
    // Without a message nothing could carry the failure, so the turn ends with it. Otherwise
    // `message.completed` carries it, and the turn ends below without the issue, which keeps it
    // from being told twice.
    if (messageId === undefined) return turns.end(turn, issue);
    turns.emit({ type: 'message.completed', sessionId, messageId, ...(issue && failureOf(issue)) });
    turns.end(turn);
  }
}
