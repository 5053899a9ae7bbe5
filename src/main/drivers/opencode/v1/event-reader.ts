/*
 * Reads the event frames of one OpenCode server and passes on what they mean for the running
 * turns. A busy status opens or continues a turn through `Turns`; other frames count only while
 * their session has a turn on this same server. What a turn's messages, parts and errors have told
 * so far gathers in a `Progress`, which decides at `session.idle` whether to end at once or wait a
 * little. A failure is held there until the end, since a later message may clear it. `Turns` has
 * the last word on ending and retrying.
 */
import { PAGE_ANSWERED } from '../../../../lib/connection-failure.ts';
import { CUT_ANSWER } from '../../../../lib/conversation/cut-answer.ts';
import { failureOf, type ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import { PERMISSION_REPLIES } from '../../../../lib/types/permission.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import type { EventHost, Turn } from '../turns.ts';
import { fieldsOf, isAbortError, openCodeIssue, requestUsage } from '../wire.ts';
import { asSummary, isCompactionSummary } from './messages.ts';
import { mapOpenCodePart, mapOpenCodeQuestionRequest, mapOpenCodeToolState } from './parts.ts';

/** After a failure or a stop OpenCode says that it is idle, then closes its message, then says so again. */
const CLOSING_MS = 1_000;
/** A prompt that fails before it has begun is followed by nothing; one whose attachment failed begins all the same. */
const BEGINNING_MS = 10_000;

/** What the events of one turn have told. */
class Progress {
  /**
   * Filled by `message.updated`; parts and deltas of these messages are mostly held back, which
   * works only if the message is told before them.
   */
  readonly userMessages = new Set<string>();
  /**
   * Ids of compaction messages, whose text is passed on as a summary and whose steps report no
   * usage.
   */
  readonly summaries = new Set<string>();
  /**
   * Closed messages. Later updates of the same id are ignored, so each gives one
   * `message.completed` per turn.
   */
  readonly completed = new Set<string>();
  /**
   * Begun but not yet closed. While it is set, an idle status only starts the closing wait.
   */
  openMessage: string | undefined;
  /** The last one that holds anything. */
  filledMessage: string | undefined;
  /** How many came empty, one after the other. */
  emptyMessages = 0;
  /** Held until the end, for OpenCode goes on after some: it compacts a conversation that was refused as too long. */
  failure: ProviderIssue | undefined;
  /**
   * The failure already went out with `message.completed`, so the end must not report it a second
   * time.
   */
  isFailureTold = false;
  deadline: NodeJS.Timeout | undefined;
}

/** Turns the events of one server into the driver's. */
export class OpenCodeEventReader {
  readonly #host: EventHost;
  /**
   * Keyed by the turn and not by its session id, so the next turn of a session starts with nothing
   * left over, and an ended turn's progress can be collected.
   */
  readonly #progress = new WeakMap<Turn, Progress>();

  constructor(host: EventHost) {
    this.#host = host;
  }

  read(frame: UnknownRecord): void {
    const { turns, server, projectPath } = this.#host;
    const type = textOf(fieldsOf(frame, 'payload'), 'type');
    const data = fieldsOf(frame, 'payload', 'properties');
    const sessionId = textOf(data, 'sessionID') ?? textOf(fieldsOf(recordOf(data, 'part', 'info')), 'sessionID');
    if (!sessionId) return;
    // Has to come before the lookup below, as it may create the very turn that is looked up and
    // gives it its server.
    if (type === 'session.status' && fieldsOf(data, 'status')['type'] === 'busy')
      turns.begin(sessionId, server, textOf(frame, 'directory') ?? projectPath);
    const turn = turns.get(sessionId);
    // Also drops frames for a turn that has no server yet or runs on another one.
    if (turn?.server !== server) return;
    const progress = this.#progress.get(turn) ?? new Progress();
    this.#progress.set(turn, progress);
    switch (type) {
      case 'message.updated':
        return this.#readMessage(turn, progress, fieldsOf(data, 'info'));
      case 'message.part.updated':
        return this.#readPart(turn, progress, fieldsOf(data, 'part'));
      case 'message.part.delta': {
        const [messageId = '', partId = '', field = 'text', delta = ''] = ['messageID', 'partID', 'field', 'delta'].map(
          (key) => textOf(data, key),
        );
        if (progress.userMessages.has(messageId)) return;
        return turns.emit({ type, sessionId, messageId, partId, field, delta });
      }
      case 'session.status':
        return this.#readStatus(turn, progress, fieldsOf(data, 'status'));
      case 'session.error':
        if (isAbortError(data['error'])) return;
        // The first failure stays: one that a message has already told is not replaced by the
        // session's report of it.
        progress.failure ??= openCodeIssue(data['error'], 'The OpenCode session failed', {
          providerId: turn.providerId,
        });
        // If OpenCode does begin within this time, the busy status cancels the deadline.
        return turn.hasBegun ? undefined : this.#endAfter(turn, progress, BEGINNING_MS);
      case 'session.idle': {
        if (!turn.hasBegun) return;
        // A turn that breaks before its first message tells why only afterwards.
        const isClosed = !progress.openMessage && (progress.completed.size > 0 || progress.failure || turn.isStopping);
        // With a message still open, the first idle starts a wait of one second. If the message
        // closes and a second idle comes, the turn ends then; if not, the deadline ends it.
        return isClosed ? this.#end(turn, progress) : this.#endAfter(turn, progress, CLOSING_MS);
      }
      default:
        return this.#readRequest(turn, type, data);
    }
  }

  #readMessage(turn: Turn, progress: Progress, info: UnknownRecord): void {
    const messageId = textOf(info, 'id') ?? '';
    if (info['role'] === 'user') return void progress.userMessages.add(messageId);
    // An answer knows all that was said up to the message that it names.
    for (const id of turn.unread) if (id <= (textOf(info, 'parentID') ?? '')) turn.unread.delete(id);
    // Stands after the loop above, so even a repeated update can still mark messages as read.
    if (progress.completed.has(messageId)) return;
    const compaction = isCompactionSummary(info) || undefined;
    const { error } = info;
    if (compaction) progress.summaries.add(messageId);
    turn.agent = textOf(info, 'agent') ?? turn.agent;
    turn.root = textOf(fieldsOf(info, 'path'), 'root') ?? turn.root;
    if (error === undefined && numberOf(fieldsOf(info, 'time'), 'completed') === undefined) {
      // Another message means that OpenCode went on, so the earlier failure no longer decides how
      // the turn ends. Repeated updates of the same open message leave a failure in place.
      if (progress.openMessage !== messageId) Object.assign(progress, { failure: undefined, isFailureTold: false });
      progress.openMessage = messageId;
      return;
    }
    progress.completed.add(messageId);
    if (progress.openMessage === messageId) progress.openMessage = undefined;
    const issue =
      error === undefined || isAbortError(error)
        ? undefined
        : openCodeIssue(error, 'OpenCode message failed', { providerId: turn.providerId });
    // A failed compaction is no failure of the turn, though the turn may end for it.
    if (issue) Object.assign(progress, { failure: issue, isFailureTold: !compaction });
    // Behind a call OpenCode goes on by itself.
    else if (info['finish'] === 'length' && !compaction) progress.failure = openCodeIssue(CUT_ANSWER, CUT_ANSWER);
    // Goes out before the retry below, which may stop the turn.
    this.#host.turns.emit(
      withoutAbsent({
        type: 'message.completed',
        sessionId: turn.sessionId,
        messageId,
        compaction,
        structuredOutput: info['structured'] ?? info['structured_output'],
        ...(issue && failureOf(issue)),
      }),
    );
    // It takes a web page for an answer without words or end, and asks again at once, for ever.
    progress.emptyMessages =
      info['finish'] === 'unknown' && progress.filledMessage !== messageId ? progress.emptyMessages + 1 : 0;
    // Passed on without a `retryAt`, which `Turns.retry` takes as no pause, so the limit on
    // attempts holds for sub-agents too.
    if (progress.emptyMessages > 0) {
      const known = { attempt: progress.emptyMessages, providerId: turn.providerId };
      this.#host.turns.retry(turn, openCodeIssue(PAGE_ANSWERED, PAGE_ANSWERED, known));
    }
  }

  #readPart(turn: Turn, progress: Progress, received: UnknownRecord): void {
    const { sessionId } = turn;
    // A permission request may wait in `Turn.call` for this input, so it is noted before any of
    // the returns below.
    if (received['type'] === 'tool') {
      const { status, input } = mapOpenCodeToolState(fieldsOf(received, 'state'));
      const [callId = '', tool = ''] = [textOf(received, 'callID'), textOf(received, 'tool')];
      if (status === 'running') turn.noteCall(callId, { tool, input });
      else if (status !== 'pending') turn.forgetCall(callId);
    }
    const part = mapOpenCodePart(received);
    if (!part) return;
    // The app has shown its own prompt already.
    if (progress.userMessages.has(part.messageID) && part.type !== 'compaction' && part.type !== 'subagent') return;
    // Step markers are no content: a message with nothing else still counts as empty.
    if (!part.type.startsWith('step-')) progress.filledMessage = part.messageID;
    const isSummary = progress.summaries.has(part.messageID);
    const { emit } = this.#host.turns;
    if (part.type === 'step-finish' && part.tokens && !isSummary)
      emit({ type: 'usage.updated', sessionId, messageId: part.messageID, ...requestUsage(received['tokens']) });
    emit({ type: 'message.part.updated', sessionId, part: isSummary ? asSummary(part) : part });
  }

  #readStatus(turn: Turn, progress: Progress, status: UnknownRecord): void {
    const { emit } = this.#host.turns;
    if (status['type'] === 'busy') {
      // OpenCode works again, so an end that was planned at the last idle must not cut it off.
      clearTimeout(progress.deadline);
      emit({ type: 'session.status', sessionId: turn.sessionId, status: { state: 'working' } });
    } else if (status['type'] === 'retry') {
      const [attempt, retryAt] = [numberOf(status, 'attempt'), numberOf(status, 'next')];
      const retry = { attempt, retryAt, providerId: turn.providerId };
      this.#host.turns.retry(turn, openCodeIssue(status['message'], 'OpenCode is waiting to retry', retry));
    }
  }

  #readRequest(turn: Turn, type: string | undefined, data: UnknownRecord): void {
    const { sessionId, requests } = turn;
    const { emit } = this.#host.turns;
    const requestId = textOf(data, 'requestID') ?? '';
    // Both spellings are handled alike: `permission.v2.asked` is read as `permission.asked`. Types
    // that match no case are ignored.
    switch (type?.replace('.v2.', '.')) {
      case 'permission.asked': {
        const tool = recordOf(data, 'tool');
        return this.#host.askPermission(turn, {
          id: textOf(data, 'id') ?? '',
          permission: textOf(data, 'permission') ?? '',
          patterns: textsIn(data['patterns']),
          metadata: fieldsOf(data, 'metadata'),
          tool: tool && { messageID: textOf(tool, 'messageID') ?? '', callID: textOf(tool, 'callID') ?? '' },
        });
      }
      case 'permission.replied': {
        requests.delete(requestId);
        const reply = PERMISSION_REPLIES.find((each) => each === data['reply']) ?? 'once';
        return emit({ type: 'permission.replied', sessionId, requestId, reply });
      }
      case 'question.asked': {
        const request = mapOpenCodeQuestionRequest(data);
        if (!request) return;
        // Kept until a reply or a rejection names the same id.
        requests.add(request.requestId);
        return emit({ type: 'question.asked', ...request });
      }
      case 'question.replied': {
        requests.delete(requestId);
        const answers = listOf(data, 'answers')?.map(textsIn);
        return emit({
          type: 'question.resolved',
          sessionId,
          requestId,
          resolution: 'answered',
          ...(answers && { answers }),
        });
      }
      case 'question.rejected':
        requests.delete(requestId);
        return emit({ type: 'question.resolved', sessionId, requestId, resolution: 'dismissed' });
    }
  }

  #endAfter(turn: Turn, progress: Progress, ms: number): void {
    clearTimeout(progress.deadline);
    // One timer per turn, since a new wait replaces the old. `#end` reads the progress when it
    // fires, so a failure that arrives meanwhile is still reported.
    progress.deadline = setTimeout(() => this.#end(turn, progress), ms).unref();
  }

  /**
   * Ending is only a request: without a failure, `Turns.end` keeps the turn open if messages are
   * still unread.
   */
  #end(turn: Turn, { deadline, failure, isFailureTold }: Progress): void {
    clearTimeout(deadline);
    this.#host.turns.end(turn, isFailureTold ? undefined : failure);
  }
}
