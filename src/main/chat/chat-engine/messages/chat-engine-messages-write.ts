import { basename, dirname } from 'node:path';
import { capPartPayload } from '../../../../lib/conversation/agent-part-bounds.ts';
import { fileParts } from '../../../../lib/conversation/file-parts.ts';
import type { PartDeltaEvent, PartUpdatedEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart, ReplyPart, UnreadMark } from '../../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import type { MessageDetails } from '../../../../lib/types/prompt-reference.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { TurnStreamEvent } from '../../../../lib/types/turn-stream.ts';
import { canonicalPath } from '../../../base/contained-path.ts';
import { pathIn } from '../../../checkpoints/nested-folders.ts';
import { timeInThread } from '../../../database/thread-time.ts';
import { turnStreamPath } from '../../../threads/turn-stream-log.ts';
import { followUserSave } from '../changes/turn-watch.ts';
import { EngineUnit } from '../engine-unit.ts';

export type DispatchOrigin = 'user' | 'internal';

/** What is said to an agent, as it comes to its conversation. */
export interface OutboundMessage extends MessageDetails {
  projectId: string;
  threadId: string;
  userMessageId: string;
  text: string;
  attachments?: readonly PromptAttachment[];
  origin?: DispatchOrigin;
  /** Shows the app's own words, too. */
  visiblePrompt?: boolean;
  /** What the words answer, as the conversation shows it. The context tells the agent. */
  reply?: ReplyPart;
}

export type TurnStreamOwner = Pick<SessionRecord, 'projectId' | 'threadId'> &
  Partial<Pick<SessionRecord, 'activeTurnId' | 'lastTurnId'>>;

/** Longer text comes with its part's next snapshot. */
const MAX_DELTA_LENGTH = 16_384;

/** What the engine writes down of a conversation while it runs. */
export class ChatEngineMessagesWrite extends EngineUnit {
  /** Threads whose last prompt is dated ahead of the clock, which was set back. What follows it is no older. */
  readonly #ahead = new Map<string, number>();

  /** Stored before any harness sees it; a message already stored under the id is answered as it is. */
  async persistOutboundMessage({
    projectId,
    threadId,
    userMessageId: id,
    text,
    transportText = text,
    attachments = [],
    promptReferences = [],
    projectReferences = [],
    presentation,
    origin = 'user',
    visiblePrompt = false,
    unread,
    reply,
    saidAt,
  }: OutboundMessage & { transportText?: string; unread?: UnreadMark; saidAt?: number }): Promise<AgentMessage> {
    const { chatAttachmentAllowlists } = this.host.state;
    chatAttachmentAllowlists.delete(threadId);
    const stored = await this.#storedRecord(projectId, threadId, id);
    if (stored) return stored;

    const visible = origin === 'user' || presentation !== undefined || visiblePrompt;
    const files = fileParts(id, attachments);
    const textPart = (suffix: string, words: string): AgentPart => ({
      id: `${id}-${suffix}`,
      messageID: id,
      type: 'text',
      text: words,
    });
    const now = Date.now();
    const createdAt = saidAt ?? timeInThread(this.host.database, threadId, now);
    if (createdAt > now) this.#ahead.set(threadId, createdAt);
    const message: AgentMessage = {
      id,
      role: 'user',
      origin: visible ? 'user' : 'orchestrator',
      visibility: visible ? 'conversation' : 'hidden',
      parts: presentation
        ? [...files, { id: `${id}-presentation`, messageID: id, type: 'user-presentation', presentation }]
        : [...(reply ? [reply] : []), textPart('text', text), ...files],
      transportParts: [textPart('transport-text', transportText), ...files],
      transportOrigin: origin === 'user' && !presentation ? 'user' : 'orchestrator',
      ...(visible && promptReferences.length > 0 && { references: [...promptReferences] }),
      ...(visible && projectReferences.length > 0 && { projectReferences: [...projectReferences] }),
      createdAt,
      completedAt: saidAt ?? now,
      ...(unread && { unread }),
    };
    await this.host.threadManager.upsertMessages(projectId, threadId, [message]);
    return message;
  }

  async #storedRecord(projectId: string, threadId: string, messageId: string): Promise<AgentMessage | undefined> {
    const { threadManager } = this.host;
    try {
      return await threadManager.transcripts.loadMessageRecord(threadId, messageId);
    } catch {
      return (await threadManager.loadMessageRecords(projectId, threadId)).find(({ id }) => id === messageId);
    }
  }

  /**
   * Resolves once the line is in the log. Lines keep the order of the calls, so nothing may be awaited before the line is
   * handed over.
   */
  async persistTurnStreamEvent(owner: TurnStreamOwner, event: PartUpdatedEvent | PartDeltaEvent): Promise<void> {
    const path = turnStreamPath(owner.projectId, owner.threadId);
    if (this.host.state.deletedTurnStreams.has(path)) return;
    const now = Math.max(Date.now(), this.#ahead.get(owner.threadId) ?? 0);
    const line = streamLine(event, owner.activeTurnId ?? owner.lastTurnId ?? '', now);
    // A line before it may have been cut off, by a full disk or the end of an app.
    const waiting = line && this.host.storage.appendRawAtOnce(path, `\n${JSON.stringify(line)}\n`);
    if (!waiting) return;
    const { unwrittenStreamLines } = this.host.state;
    unwrittenStreamLines.add(waiting);
    await waiting.finally(() => unwrittenStreamLines.delete(waiting));
  }

  /** The turns that run around the file tell their own work from this. */
  async recordUserFileSave<T>(named: string, save: () => Promise<T>): Promise<T> {
    const file = await canonicalPath(named).catch(() => named);
    const note = followUserSave(file, await this.#turnsAround(file));
    const saved = await save();
    // One may have begun meanwhile.
    for (const [turn, path] of await this.#turnsAround(file)) note(turn, path);
    return saved;
  }

  /** Whichever project they belong to, with the path that the file has in their folder. */
  async #turnsAround(file: string): Promise<Map<SessionRecord, string>> {
    const turns = new Map<SessionRecord, string>();
    for (const record of [...this.host.sessionRegistry.values(), ...this.host.state.leftWork.values()]) {
      if (record.activeTurnId === undefined) continue;
      const folder = await canonicalPath(record.projectPath).catch(() => record.projectPath);
      const path = pathIn(folder, dirname(file), basename(file));
      if (path !== undefined) turns.set(record, path);
    }
    return turns;
  }
}

/** Readers find a line's time by the order of its members, so `ts` comes right behind `turnId`. */
function streamLine(event: PartUpdatedEvent | PartDeltaEvent, turnId: string, ts: number): TurnStreamEvent | undefined {
  const { sessionId } = event;
  if (event.type === 'message.part.updated') {
    const part = capPartPayload(event.part);
    return { kind: 'part.updated', sessionId, messageId: part.messageID, turnId, ts, part };
  }
  const { messageId, partId, field, delta } = event;
  if (delta === '' || delta.length > MAX_DELTA_LENGTH) return undefined;
  return { kind: 'part.delta', sessionId, messageId, partId, field, delta, turnId, ts };
}
