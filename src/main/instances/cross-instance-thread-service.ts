import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadChangeBatch } from './instance-bus-frame.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';

interface CrossInstanceThreadOptions {
  instances: { onThreadChanged(listener: (batch: ThreadChangeBatch) => void): () => void };
  /** What of them is listed; an archived thread only when asked for. */
  readThreads(ids: readonly string[], options?: { includeArchived: boolean }): Promise<Thread[]>;
  /** What was kept of a conversation. */
  forgetMessages(projectId: string, threadId: string): void;
  broadcast: Pick<
    ThreadBroadcast,
    | 'broadcastCrossInstanceThreadUpdate'
    | 'broadcastCrossInstanceThreadDeleted'
    | 'deliverThreadMessagesChanged'
    | 'deliverThreadDraft'
  >;
  log?: Log;
}

/** Shows the windows of this instance what another one changed. The news only names threads; the truth is read again. */
export class CrossInstanceThreadService {
  readonly #with: CrossInstanceThreadOptions;
  #stop: (() => void) | undefined;

  constructor(options: CrossInstanceThreadOptions) {
    this.#with = options;
  }

  start(): void {
    this.#stop ??= this.#with.instances.onThreadChanged((batch) => void this.#apply(batch));
  }

  dispose(): void {
    this.#stop?.();
    this.#stop = undefined;
  }

  /** Never rejects. The end of a thread comes first, since a row after it would bring the thread back; drafts are newer than rows. */
  async #apply({
    rows,
    drafts,
    messages,
    deleted,
  }: Pick<ThreadChangeBatch, 'rows' | 'drafts' | 'messages' | 'deleted'>): Promise<void> {
    const { broadcast, readThreads, forgetMessages, log = Logger } = this.#with;
    try {
      for (const { projectId, threadId } of deleted)
        broadcast.broadcastCrossInstanceThreadDeleted({ projectId, id: threadId });
      for (const { projectId, threadId } of messages) {
        forgetMessages(projectId, threadId);
        broadcast.deliverThreadMessagesChanged(projectId, threadId);
      }
      const changed = [...new Set([...rows, ...drafts].map(({ threadId }) => threadId))];
      if (changed.length === 0) return;
      const threads = new Map((await readThreads(changed)).map((thread) => [thread.id, thread]));
      const unlisted = rows.map(({ threadId }) => threadId).filter((id) => !threads.has(id));
      if (unlisted.length > 0) {
        // A window drops a thread when it hears that it is archived.
        for (const thread of await readThreads(unlisted, { includeArchived: true }))
          if (thread.archived) threads.set(thread.id, thread);
      }
      for (const { threadId } of rows) {
        const thread = threads.get(threadId);
        if (thread) broadcast.broadcastCrossInstanceThreadUpdate(thread);
      }
      for (const { projectId, threadId } of drafts) {
        const thread = threads.get(threadId);
        if (thread)
          broadcast.deliverThreadDraft(projectId, threadId, thread.drafting === true, thread.draftJson ?? null);
      }
    } catch (error) {
      log.error('Cross-instance thread refresh failed (non-fatal):', error);
    }
  }
}
