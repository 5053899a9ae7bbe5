/*
 * Keeps the permission requests and questions that Claude Code waits on, and turns the user's
 * decisions into lines for the process that asked. Events pass through `record`, which stores what
 * a later reply needs and may change the events on their way. A reply finds its entry by request
 * id, checks the session, writes the answer and drops the entry once the write has succeeded.
 * Withdrawing, forgetting and clearing drop entries without writing. Reasons for denials are held
 * by session, so that the failed call reported afterwards can be marked as refused.
 */
import {
  InactiveQuestionTurnError,
  PermissionRequestGoneError,
  QuestionRequestGoneError,
} from '../../../lib/driver-errors.ts';
import type { AgentEvent, QuestionAskedEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentQuestion, ToolPart } from '../../../lib/types/agent-message.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { controlResponseLine } from './claude-control.ts';
import { QUESTION_TOOL } from './claude-messages.ts';

const DISMISSAL = 'The user dismissed this question.';

interface ClaudePendingPermission {
  sessionId: string;
  /** Handed back unchanged when the request is allowed. */
  input: UnknownRecord;
}

/**
 * The transport decides the form of the answer: a control question is answered by a control
 * response with the call's input, a tool result question by a user message that carries the result
 * of the call.
 */
type ClaudePendingQuestion = { sessionId: string; request: QuestionRequest } & (
  | { transport: 'control'; input: UnknownRecord; controlRequestId: string }
  | { transport: 'tool_result'; callId: string }
);

/** The process that asked. */
export interface AskingProcess {
  isActive(sessionId: string): boolean;
  write(sessionId: string, line: string, requestId: string): Promise<void>;
}

/** What Claude Code waits for the user to decide. */
export class ClaudeInteractions {
  readonly #pendingClaudePermissions = new Map<string, ClaudePendingPermission>();
  /**
   * The key is the id under which the question was announced, which for a control question can
   * differ from its `controlRequestId`.
   */
  readonly #pendingClaudeQuestions = new Map<string, ClaudePendingQuestion>();
  /** By session. The program reports a call that it was denied as one that failed with the reason it was given. */
  readonly #denials = new Map<string, Set<string | undefined>>();
  readonly #process: AskingProcess;
  readonly #driverName: string;

  constructor(process: AskingProcess, driverName: string) {
    this.#process = process;
    this.#driverName = driverName;
  }

  /** Remembers what the events ask. A question that comes a second time, as a request, keeps its card. */
  record(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return events.flatMap((event): AgentEvent[] => {
      if (event.type === 'permission.asked') {
        const { permission } = event;
        // A command that stands beside the input is moved into it for display: `{ input: { a: 1 },
        // command: 'ls' }` becomes `{ input: { a: 1, command: 'ls' } }`. The stored input stays
        // without it. With no command the event goes on unchanged.
        const { input, command, ...metadata } = permission.metadata;
        const call = isRecord(input) ? input : {};
        this.#pendingClaudePermissions.set(permission.id, { sessionId, input: call });
        // The program gets its call back as it was.
        if (command !== undefined)
          return [{ ...event, permission: { ...permission, metadata: { ...metadata, input: { ...call, command } } } }];
      }
      if (event.type === 'message.part.updated' && event.part.type === 'tool') {
        const { state } = event.part;
        // The reason was trimmed when it was stored, so the error is trimmed as well before the
        // two are compared. A match does not use the reason up: later calls of the session that
        // fail with the same text are marked too.
        if (state.status === 'error' && this.#denials.get(sessionId)?.has(state.error?.trim()))
          return [
            { ...event, part: { ...event.part, state: { ...state, metadata: { ...state.metadata, refused: true } } } },
          ];
      }
      if (event.type !== 'question.asked') return [event];
      // A question with a tool and an input yields two events, the running call first and then the
      // question itself, so its place in the conversation exists before its card.
      const input = event.metadata?.['input'];
      return [
        ...(isRecord(input) ? questionCall(event, input, 'running') : []),
        this.#recordQuestion(sessionId, event),
      ];
    });
  }

  /** The program took a request back; answers what tells the engine so. */
  withdraw(sessionId: string, controlRequestId: string): AgentEvent[] {
    // `delete` tells whether the id was a permission's, so one step both looks it up and removes
    // it. Only an id that is not found there is sought among the questions.
    if (this.#pendingClaudePermissions.delete(controlRequestId)) {
      return [{ type: 'permission.replied', sessionId, requestId: controlRequestId, reply: 'reject' }];
    }
    for (const [requestId, question] of this.#pendingClaudeQuestions) {
      // The questions have to be searched one by one, because the map's key may be the id of an
      // earlier card. Those that came as a tool call have no control id and are passed over.
      if (question.transport !== 'control' || question.controlRequestId !== controlRequestId) continue;
      this.#pendingClaudeQuestions.delete(requestId);
      return [
        ...questionCall(question.request, question.input, 'aborted'),
        { type: 'question.resolved', sessionId, requestId, resolution: 'dismissed' },
      ];
    }
    // An id that is unknown or already answered gives no events.
    return [];
  }

  hasPending(sessionId: string): boolean {
    // This counts entries of processes that are no longer active too, whereas `questions` leaves
    // those out.
    return [...this.#pendingClaudePermissions.values(), ...this.#pendingClaudeQuestions.values()].some(
      (pending) => pending.sessionId === sessionId,
    );
  }

  /** Those that a process waits for. */
  questions(): QuestionRequest[] {
    return [...this.#pendingClaudeQuestions.values()]
      .filter(({ sessionId }) => this.#process.isActive(sessionId))
      .map(({ request }) => request);
  }

  async replyPermission(
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void> {
    const pending = this.#pendingClaudePermissions.get(requestId);
    // Without a session from the caller, the one that asked is taken, and the check below then
    // only fails for an unknown request.
    const target = sessionId ?? pending?.sessionId;
    // Processes name their requests themselves, so the id alone does not tell whose it is.
    if (!pending || pending.sessionId !== target) {
      throw Object.assign(new PermissionRequestGoneError(target ?? '', requestId, this.#driverName), {
        message: `Claude permission request is no longer pending: ${requestId}`,
      });
    }
    // The reason is stored before the write, because the program may report the failed call before
    // the write is seen to finish. A rejection without a message stores nothing, so its failed
    // call is not marked.
    if (reply === 'reject' && message)
      this.#denials.set(target, (this.#denials.get(target) ?? new Set()).add(message.trim()));
    await this.#process.write(
      target,
      controlResponseLine(requestId, {
        ...(reply === 'reject' ? { behavior: 'deny' } : { behavior: 'allow', updatedInput: pending.input }),
        // The program takes no denial without a reason. One without an instruction ends the turn, and it must not go on until
        // it hears of that.
        ...(message !== undefined
          ? { message }
          : reply === 'reject' && { message: 'The user rejected this action.', interrupt: true }),
      }),
      requestId,
    );
    // Reached only when the write succeeded. After a failed one the request stays pending and can
    // be answered again.
    this.#pendingClaudePermissions.delete(requestId);
  }

  async replyToQuestion(sessionId: string, requestId: string, answers: readonly string[][]): Promise<void> {
    const pending = this.#requireQuestion(sessionId, requestId);
    // Answers match questions by position and are keyed by the prompt. For prompts 'Colour?' and
    // 'Size?', the answers [['red', 'blue']] give 'red, blue' for the first and an empty text for
    // the second.
    const chosen = Object.fromEntries(
      pending.request.questions.map(({ prompt }, index) => [prompt, (answers[index] ?? []).join(', ')]),
    );
    await this.#writeQuestionResponse(
      sessionId,
      requestId,
      pending.transport === 'control'
        ? controlResponseLine(pending.controlRequestId, {
            behavior: 'allow',
            updatedInput: { ...pending.input, answers: chosen },
          })
        : toolResultLine(pending.callId, JSON.stringify({ answers: chosen }), false),
    );
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    const pending = this.#requireQuestion(sessionId, requestId);
    await this.#writeQuestionResponse(
      sessionId,
      requestId,
      pending.transport === 'control'
        ? controlResponseLine(pending.controlRequestId, { behavior: 'deny', message: DISMISSAL })
        : toolResultLine(pending.callId, DISMISSAL, true),
    );
  }

  /** A new process knows nothing of what an earlier one asked. */
  forget(sessionId: string): void {
    this.#denials.delete(sessionId);
    for (const pending of [this.#pendingClaudePermissions, this.#pendingClaudeQuestions]) {
      // A Map lets the current entry be deleted while it is walked through, so no copy of the keys
      // is needed.
      for (const [requestId, request] of pending) if (request.sessionId === sessionId) pending.delete(requestId);
    }
  }

  clear(): void {
    this.#denials.clear();
    this.#pendingClaudePermissions.clear();
    this.#pendingClaudeQuestions.clear();
  }

  /**
   * Stores the question in the form its answer needs and returns the event to announce. A question
   * with neither a control input nor a tool is passed on but not stored, so no reply to it can be
   * accepted.
   */
  #recordQuestion(sessionId: string, event: QuestionAskedEvent): QuestionAskedEvent {
    const { transport, input, controlRequestId } = event.metadata ?? {};
    if (transport === 'control' && isRecord(input)) {
      // The same question can come first as a tool call and then as a control request. Nothing in
      // the request names the earlier card, so it is recognised by its session and prompts.
      const earlier = [...this.#pendingClaudeQuestions].find(
        ([, pending]) =>
          pending.transport === 'tool_result' &&
          pending.sessionId === sessionId &&
          sameClaudeQuestions(pending.request.questions, event.questions),
      );
      // Taking over the earlier id makes the `set` below replace the tool result entry. The card
      // keeps its id, while its answer now goes out as a control response to the request's own id.
      const request = earlier ? { ...event, requestId: earlier[0] } : event;
      this.#pendingClaudeQuestions.set(request.requestId, {
        sessionId,
        request: requestOf(request),
        transport,
        input,
        controlRequestId: typeof controlRequestId === 'string' ? controlRequestId : event.requestId,
      });
      return request;
    }
    if (event.tool) {
      this.#pendingClaudeQuestions.set(event.requestId, {
        sessionId,
        request: requestOf(event),
        transport: 'tool_result',
        callId: event.tool.callID,
      });
    }
    return event;
  }

  #requireQuestion(sessionId: string, requestId: string): ClaudePendingQuestion {
    const pending = this.#pendingClaudeQuestions.get(requestId);
    // An unknown request fails here as well, since its session is then undefined and equals none.
    if (pending?.sessionId !== sessionId) throw new QuestionRequestGoneError(sessionId, requestId, this.#driverName);
    return pending;
  }

  /**
   * Sends an answer and drops the question afterwards. If the process is inactive before or after
   * a failed write, the question is dropped and reported as inactive. If it is still active, the
   * write's own error goes on and the question stays open for another try.
   */
  async #writeQuestionResponse(sessionId: string, requestId: string, line: string): Promise<void> {
    const gone = (): InactiveQuestionTurnError => {
      this.#pendingClaudeQuestions.delete(requestId);
      return new InactiveQuestionTurnError(sessionId, requestId, this.#driverName);
    };
    if (!this.#process.isActive(sessionId)) throw gone();
    try {
      await this.#process.write(sessionId, line, requestId);
    } catch (error) {
      throw this.#process.isActive(sessionId) ? error : gone();
    }
    this.#pendingClaudeQuestions.delete(requestId);
  }
}

/** Holds a question's place in the conversation, which shows it there should its card go without an answer. */
function questionCall(
  { sessionId, tool }: QuestionRequest,
  input: UnknownRecord,
  status: 'running' | 'aborted',
): AgentEvent[] {
  // Without a tool call there is no place in the conversation to hold.
  if (!tool) return [];
  const now = Date.now();
  // The id depends on the call alone, so the aborted part carries the same id as the running one
  // and can take its place.
  const part: ToolPart = {
    id: `claude-question-${tool.callID}`,
    ...tool,
    type: 'tool',
    tool: QUESTION_TOOL,
    // The call is open until somebody answers, but what the user writes instead must not wait for its end.
    state: { status, input, time: { start: now, end: now } },
  };
  return [{ type: 'message.part.updated', sessionId, part }];
}

function sameClaudeQuestions(left: readonly AgentQuestion[], right: readonly AgentQuestion[]): boolean {
  // Only the number, order and wording of the prompts count. Two questions that differ just in
  // their options are taken as the same.
  return left.length === right.length && left.every(({ prompt }, index) => prompt === right[index]?.prompt);
}

function requestOf({ sessionId, requestId, questions, tool, metadata }: QuestionAskedEvent): QuestionRequest {
  return { sessionId, requestId, questions, ...(tool && { tool }), ...(metadata && { metadata }) };
}

function toolResultLine(callId: string, content: string, isError: boolean): string {
  // The call id ties the result to the open question, and the error flag is present only for a
  // dismissal.
  const result = { type: 'tool_result', tool_use_id: callId, content, ...(isError && { is_error: true }) };
  return `${JSON.stringify({ type: 'user', message: { role: 'user', content: [result] }, parent_tool_use_id: null })}\n`;
}
