import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadChangeBatch } from './instance-bus-frame.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { InstanceRegistry } from './instance-registry.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';

/** More than anybody changes in the moment before an end. */
const LAST_CHANGED = 100;

interface CrossInstanceThreadOptions {
  instances: Pick<InstanceRegistry, 'hasOtherLiveInstance' | 'onThreadChanged' | 'onLiveInstanceSetChanged'>;
  /** What of them is listed; an archived thread only when asked for. */
  readThreads(ids: readonly string[], options?: { includeArchived: boolean }): Promise<Thread[]>;
  /** Of every thread there is. */
  listStates(): Promise<Pick<Thread, 'id' | 'projectId' | 'updatedAt'>[]>;
  /** What was kept of a conversation. */
  forgetMessages(projectId: string, threadId: string): void;
  broadcast: Pick<
    ThreadBroadcast,
    | 'broadcastCrossInstanceThreadUpdate'
    | 'broadcastCrossInstanceThreadDeleted'
    | 'deliverThreadMessagesChanged'
    | 'deliverThreadDraft'
    | 'subscribeThreadCorpus'
  >;
  log?: Log;
}

/** Shows the windows of this instance what another one changed. The news only names threads; the truth is read again. */
export class CrossInstanceThreadService {
  readonly #with: CrossInstanceThreadOptions;
  #stop: (() => void) | undefined;
  /** The projects of all threads that windows here may show; nothing before the first look. */
  #known: Map<string, string> | undefined;

  constructor(options: CrossInstanceThreadOptions) {
    this.#with = options;
  }

  start(): void {
    if (this.#stop) return;
    const { broadcast, instances } = this.#with;
    const unfollow = [
      broadcast.subscribeThreadCorpus({
        updated: ({ id, projectId }) => this.#known?.set(id, projectId),
        deleted: ({ id }) => this.#known?.delete(id),
      }),
      instances.onThreadChanged((batch) => void this.#apply(batch)),
      instances.onLiveInstanceSetChanged(() => void this.catchUp()),
    ];
    this.#stop = () => unfollow.forEach((stop) => stop());
  }

  dispose(): void {
    this.#stop?.();
    this.#stop = undefined;
  }

  /** An instance that was killed took the news of its last changes along. Never rejects. */
  async catchUp(): Promise<void> {
    const { listStates, log = Logger } = this.#with;
    try {
      // One that is made while they are read is not gone.
      const before = this.#known && [...this.#known];
      const states = await listStates();
      const now = new Map(states.map(({ id, projectId }) => [id, projectId]));
      this.#known = new Map([...(this.#known ?? []), ...now]);
      if (!before) return;
      const changed = states
        .toSorted((one, other) => other.updatedAt - one.updatedAt)
        .slice(0, LAST_CHANGED)
        .map(({ id, projectId }) => ({ projectId, threadId: id }));
      const deleted = before.filter(([id]) => !now.has(id)).map(([threadId, projectId]) => ({ projectId, threadId }));
      await this.#apply({ rows: changed, messages: changed, drafts: changed, deleted });
    } catch (error) {
      log.error('What another instance changed last could not be read:', error);
    }
  }

  /** Never rejects. The end of a thread comes first, since a row after it would bring the thread back; drafts are newer than rows. */
  async #apply({
    rows,
    drafts,
    messages,
    deleted,
  }: Pick<ThreadChangeBatch, 'rows' | 'drafts' | 'messages' | 'deleted'>): Promise<void> {
    const { broadcast, instances, readThreads, forgetMessages, log = Logger } = this.#with;
    try {
      for (const { projectId, threadId } of deleted)
        broadcast.broadcastCrossInstanceThreadDeleted({ projectId, id: threadId });
      for (const { projectId, threadId } of messages) {
        forgetMessages(projectId, threadId);
        broadcast.deliverThreadMessagesChanged(projectId, threadId);
      }
      const changed = [...new Set([...rows, ...drafts].map(({ threadId }) => threadId))];
      if (changed.length === 0) return;
      const read = await readThreads(changed, { includeArchived: true });
      const threads = new Map(read.map((thread) => [thread.id, thread]));
      for (const { threadId } of rows) {
        const thread = threads.get(threadId);
        if (thread) broadcast.broadcastCrossInstanceThreadUpdate(thread);
      }
      for (const { projectId, threadId } of drafts) {
        const thread = threads.get(threadId);
        if (thread)
          broadcast.deliverThreadDraft(
            projectId,
            threadId,
            thread.drafting === true,
            thread.draftJson ?? null,
            !instances.hasOtherLiveInstance(),
          );
      }
    } catch (error) {
      log.error('Cross-instance thread refresh failed (non-fatal):', error);
    }
  }
}
