/*
 * Turns the events of a disposable session into a user and an assistant message in the thread. A
 * turn is begun, a session is followed, its events gather as parts and go out as traces, and
 * completing or failing closes the turn and stores both messages. Turn and followed session are
 * held per thread, and an event counts only when both match. The answer itself is held back
 * throughout, because it becomes the document.
 */
import { createHash } from 'node:crypto';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { appendPartDelta } from '../../../lib/conversation/agent-part-merge.ts';
import { normalizeInteractionName } from '../../../lib/conversation/tool-names.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart, TextPart, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { BrainstormContent } from '../../../lib/types/planning/brainstorm.ts';
import type { BrainstormTraceUpdate } from '../../../lib/types/planning/planning-event.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';

/** Begins the ids of the messages that show research in a thread. */
export const RESEARCH_MESSAGE_PREFIX = 'brainstorm-research-';
/** Begins the source of a revision. */
export const REVISION_OPENING = 'Revise the complete Brainstorm';

const OPENING = 'Inspecting the project and researching evidence, constraints, options, and tradeoffs.';
/**
 * Part types outside this set are dropped. Text is listed, but isAnswer still holds back text that
 * is not commentary.
 */
const SHOWN_PARTS: ReadonlySet<AgentPart['type']> = new Set(['reasoning', 'tool', 'subagent', 'step-finish', 'text']);

/** Research in a session of its own, as its thread shows it. */
export interface BrainstormConversationTurn {
  /**
   * Stem of the message and part ids: `-user` and `-assistant` are appended to it.
   */
  id: string;
  userMessage: AgentMessage;
  /** Of the assistant's message so far. */
  parts: AgentPart[];
  startedAt: number;
}

/** Shows the research of a disposable session as one turn of its thread, without the answer that only the app reads. */
export class ResearchConversations {
  readonly #host: ChatEngine;
  /** By `projectId:threadId`. */
  readonly #turns = new Map<string, BrainstormConversationTurn>();
  /** By `projectId:threadId`, the session whose work is shown. */
  readonly #sessions = new Map<string, string>();

  constructor(host: ChatEngine) {
    this.#host = host;
    host.disposableSessionEvent.add((record, event) => this.#forward(record, event));
  }

  /** The same source gives the same turn, so that a second attempt takes the place of the first. */
  async begin(
    projectId: string,
    threadId: string,
    source: string,
    presentation?: UserPresentation,
  ): Promise<BrainstormConversationTurn> {
    const key = `${projectId}:${threadId}`;
    // The thread is hashed along with the source, so equal instructions in two threads give
    // different turns. The first 24 hex digits, 96 bits, go into the id.
    const digest = createHash('sha256').update(`${key}\n${source}`).digest('hex');
    const id = `${RESEARCH_MESSAGE_PREFIX}${digest.slice(0, 24)}`;
    const startedAt = Date.now();
    const action = source.startsWith(REVISION_OPENING) ? 'Review Brainstorm' : 'Start brainstorm';
    const turn: BrainstormConversationTurn = {
      id,
      startedAt,
      userMessage: {
        id: `${id}-user`,
        role: 'user',
        origin: 'user',
        visibility: 'conversation',
        createdAt: startedAt,
        parts: [
          {
            id: `${id}-user-presentation`,
            messageID: `${id}-user`,
            type: 'user-presentation',
            presentation: presentation ?? { action },
          },
        ],
      },
      parts: [textPart(id, 'started', 'commentary', OPENING)],
    };
    // Set before the await, so that events can be taken in while the opening messages are still
    // being stored. A turn still held for this thread is replaced.
    this.#turns.set(key, turn);
    await this.#publish(projectId, threadId, 'started', [turn.userMessage, assistantMessage(turn, turn.parts)]);
    return turn;
  }

  /** From now on the session's work is the turn's. */
  follow(projectId: string, threadId: string, sessionId: string): void {
    // Needs a turn from begin to have any effect. Following another session later in the same turn
    // keeps the parts gathered so far.
    this.#sessions.set(`${projectId}:${threadId}`, sessionId);
  }

  /**
   * Stops the forwarding only. The turn stays open with its parts until complete or fail.
   */
  unfollow(projectId: string, threadId: string): void {
    this.#sessions.delete(`${projectId}:${threadId}`);
  }

  complete(projectId: string, threadId: string, content: BrainstormContent, settings: ThreadSettings): Promise<void> {
    // A missing section gives '', which the filter below removes, so no gap is left in the text.
    const direction = content.sections.find(({ id }) => id === 'proposed_direction')?.markdown ?? '';
    const text = [
      'The Brainstorm session report is ready.',
      content.summary.trim(),
      direction.trim(),
      'The concise session direction, aligned decisions, boundaries, and remaining choices are ready for review.',
    ]
      .filter(Boolean)
      .join('\n\n');
    return this.#end(projectId, threadId, settings, text);
  }

  fail(projectId: string, threadId: string, error: unknown, settings: ThreadSettings): Promise<void> {
    // Used twice: within the closing text and as the error of the assistant's message.
    const reason = errorText(error);
    const text = `The Brainstorm research could not be completed. ${reason}`;
    return this.#end(projectId, threadId, settings, text, reason);
  }

  /** Everything but the final answer, which is the document itself. */
  #forward({ projectId, threadId, sessionId }: SessionRecord, event: AgentEvent): void {
    const key = `${projectId}:${threadId}`;
    const turn = this.#turns.get(key);
    // Events of a session that is not, or no longer, followed end here, as do those that come
    // after the turn was closed.
    if (!turn || this.#sessions.get(key) !== sessionId) return;
    const messageId = `${turn.id}-assistant`;
    if (event.type === 'message.part.updated') {
      const { part } = event;
      if (!SHOWN_PARTS.has(part.type) || isAnswer(part)) return;
      // The session id goes in front because part ids of two sessions in one turn could be equal
      // and would overwrite each other.
      const shown = { ...part, id: `${sessionId}:${part.id}`, messageID: messageId };
      const index = turn.parts.findIndex(({ id }) => id === shown.id);
      // A new array each time: the opening message was handed out with the old one, which must not
      // change under its reader.
      turn.parts = index < 0 ? [...turn.parts, shown] : turn.parts.with(index, shown);
      this.#trace(projectId, threadId, sessionId, { type: 'part.updated', messageId, part: shown });
    } else if (event.type === 'message.part.delta') {
      const { field, delta } = event;
      const partId = `${sessionId}:${event.partId}`;
      // What was never shown as a part is the answer.
      if (!turn.parts.some(({ id }) => id === partId)) return;
      // Deltas extend the stored part too, so that the final message holds the full text and not
      // only its last full update.
      turn.parts = turn.parts.map((part) => (part.id === partId ? appendPartDelta(part, field, delta) : part));
      this.#trace(projectId, threadId, sessionId, { type: 'part.delta', messageId, partId, field, delta });
    }
  }

  /** Tells the windows that a version is on its way, and how that ended. */
  async announced<T>(
    projectId: string,
    threadId: string,
    {
      phase,
      version,
      harnessId = DEFAULT_AGENT_ID,
    }: { phase: 'create' | 'revise'; version: number; harnessId?: string | undefined },
    write: () => Promise<T>,
  ): Promise<T> {
    // The start time is part of the trace id, and the same id ties the updates of one attempt
    // together.
    const startedAt = Date.now();
    const traceId = `brainstorm-${phase}-${threadId}-${startedAt}`;
    this.#trace(projectId, threadId, traceId, { type: 'refresh.started', startedAt, phase, version });
    try {
      return await write();
    } catch (error) {
      this.#trace(projectId, threadId, traceId, { type: 'refresh.failed', error: errorText(error), harnessId });
      throw error;
    } finally {
      // Sent after a failure as well: the windows then get 'refresh.failed' followed by
      // 'refresh.completed'.
      this.#trace(projectId, threadId, traceId, { type: 'refresh.completed' });
    }
  }

  #trace(projectId: string, threadId: string, sessionId: string, update: BrainstormTraceUpdate): void {
    this.#host.broadcast({ type: 'brainstorm.trace', sessionId, projectId, threadId, update });
  }

  async #end(
    projectId: string,
    threadId: string,
    { harnessId, providerId, modelId }: ThreadSettings,
    text: string,
    error?: string,
  ): Promise<void> {
    const key = `${projectId}:${threadId}`;
    const turn = this.#turns.get(key);
    if (!turn) return;
    // Removed before anything is awaited, so late events cannot alter the closed turn and a second
    // ending finds nothing to do.
    this.#turns.delete(key);
    const closing = textPart(turn.id, 'final', 'final_answer', text);
    // Drops the fields without a value, so a completed turn carries no `error` key.
    const answer = withoutAbsent<AgentMessage>({
      ...assistantMessage(turn, [...turn.parts, closing]),
      harnessId,
      providerId,
      modelId,
      completedAt: Date.now(),
      error,
    });
    await this.#publish(projectId, threadId, 'completed', [turn.userMessage, answer]);
  }

  async #publish(
    projectId: string,
    threadId: string,
    type: 'started' | 'completed',
    messages: [AgentMessage, AgentMessage],
  ): Promise<void> {
    // Stored before it is announced; if the storing fails, no window is told of messages that the
    // thread does not have.
    await this.#host.threadManager.upsertMessages(projectId, threadId, messages);
    this.#trace(projectId, threadId, `${projectId}:${threadId}`, { type, messages });
  }
}

/** The document itself, which some harnesses take as the input of a tool. */
function isAnswer(part: AgentPart): boolean {
  // Text without a phase counts as the answer as well, so only text marked as commentary is shown.
  if (part.type === 'text') return part.phase !== 'commentary';
  // Only the end of the normalized name is compared, so a tool whose name has something in front
  // of it is still recognized.
  return part.type === 'tool' && normalizeInteractionName(part.tool).endsWith('structuredoutput');
}

/**
 * One millisecond after the user's message, which begins at the same start time, so that sorting
 * by time keeps the question first.
 */
function assistantMessage({ id, startedAt }: BrainstormConversationTurn, parts: AgentPart[]): AgentMessage {
  return {
    id: `${id}-assistant`,
    role: 'assistant',
    origin: 'assistant',
    visibility: 'conversation',
    createdAt: startedAt + 1,
    parts,
  };
}

/**
 * The id comes from turn and name, so 'started' and 'final' stay the same across attempts at the
 * same source.
 */
function textPart(turnId: string, name: string, phase: NonNullable<TextPart['phase']>, text: string): TextPart {
  return { id: `${turnId}-${name}`, messageID: `${turnId}-assistant`, type: 'text', phase, text };
}
