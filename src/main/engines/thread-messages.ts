/*
 * Stands between the subsystems and the transcript store, adding the ownership check for writes
 * and the repair of browser conversations. Loading a page of the global browser project first runs
 * that repair, which replays the conversation's log through a sink back into `upsertMessages`.
 * Repairs of one thread run one after another, and a map remembers the log size and thread state
 * each was started for, so that an unchanged conversation isn't repaired twice.
 */
import { isThreadBusyStatus } from '../../lib/thread-status.ts';
import type { AgentMessage, ProviderDeltaOutcome, UserMessageSummary } from '../../lib/types/agent-message.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { MessagePage, MessageWindow } from '../database/repositories/agent-message-repo.ts';
import type { MessagePosition } from '../database/repositories/agent-message-statements.ts';
import type { Log } from '../system/logger.ts';
import type { ThreadRows } from './thread-rows.ts';

/** What these operations need of the thread transcript store. */
export interface ThreadTranscripts {
  loadMessages(threadId: string): Promise<AgentMessage[]>;
  loadMessageRecords(threadId: string): Promise<AgentMessage[]>;
  loadMessageRecord(threadId: string, messageId: string): Promise<AgentMessage | undefined>;
  loadMessagePage(threadId: string, before: MessagePosition | undefined, limit: number): Promise<MessagePage>;
  loadMessagePageAround(threadId: string, anchorId: string, limit: number): Promise<MessageWindow>;
  loadSubagentMessages(threadId: string, sessionId: string): Promise<AgentMessage[]>;
  loadUserMessages(projectId: string, threadId: string): Promise<UserMessageSummary[]>;
  saveMessages(projectId: string, threadId: string, messages: readonly AgentMessage[]): Promise<void>;
  saveSubagentMessages(projectId: string, threadId: string, sessionId: string, messages: readonly AgentMessage[]): Promise<void>;
  upsertMessages(projectId: string, threadId: string, sessionId: string, messages: readonly AgentMessage[]): Promise<ProviderDeltaOutcome>;
  forgetUserMessages(projectId: string, threadId: string): void;
}

export interface RecoverySink {
  read(messageId: string): Promise<AgentMessage | undefined>;
  write(message: AgentMessage): Promise<void>;
}

/** Rebuilds the transcript of a browser conversation from the app's own log of it. */
export interface BrowserTranscriptRecovery {
  /** The size of the thread's log in bytes; nothing when it has none. */
  logSize(thread: Thread): Promise<number | null | undefined>;
  recover(thread: Thread, sink: RecoverySink): Promise<void>;
}

export interface ThreadMessagesDependencies {
  rows: ThreadRows;
  transcripts: ThreadTranscripts;
  deleteByIds: (threadId: string, ids: readonly string[]) => void;
  recovery?: BrowserTranscriptRecovery;
  log: Log;
}

/**
 * `size` and `stamp` say which log and which thread state the task was started for; if both still
 * match, there is nothing new to recover.
 */
interface Recovery {
  size: number;
  stamp: string;
  task: Promise<void>;
}

const MAX_RECOVERIES = 100;

/** How every subsystem reads and writes the messages of a thread. */
export class ThreadMessages {
  readonly #deps: ThreadMessagesDependencies;
  /**
   * By thread id, in the order in which the repairs were last started, which is what the eviction
   * below relies on.
   */
  readonly #recoveries = new Map<string, Recovery>();

  constructor(deps: ThreadMessagesDependencies) {
    this.#deps = deps;
  }

  get transcripts(): ThreadTranscripts {
    return this.#deps.transcripts;
  }

  async loadMessagePage(projectId: string, threadId: string, before: MessagePosition | undefined, limit: number): Promise<MessagePage> {
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) {
      // The page is read only after the repair has settled, so it already holds the recovered
      // messages. A failed repair is logged and the page still loads from what is stored.
      const thread = await this.#deps.rows.getOwnedThreadViaWorker(projectId, threadId);
      if (thread) await this.recoverBrowserMessages(thread);
    }
    return this.transcripts.loadMessagePage(threadId, before, limit);
  }

  /** Never deletes a message: an older snapshot may arrive after a newer turn was stored. */
  async upsertMessages(projectId: string, threadId: string, messages: readonly AgentMessage[], sessionId?: string): Promise<ProviderDeltaOutcome> {
    const thread = await this.#deps.rows.getOwnedThreadViaWorker(projectId, threadId);
    // A thread that isn't found in this project gets a result of zeros rather than an error, and
    // nothing is written.
    if (!thread) return { applied: 0, skipped: 0, collisions: 0, duplicatedPrompts: 0, total: 0, noop: false };
    return this.transcripts.upsertMessages(projectId, threadId, sessionId ?? thread.sessionId ?? '', messages);
  }

  /** Retires lines the app itself wrote into the conversation. */
  async deleteAppMessages(projectId: string, threadId: string, messageIds: readonly string[]): Promise<void> {
    this.#deps.rows.requireOwnedThread(projectId, threadId);
    this.#deps.deleteByIds(threadId, messageIds);
    // Must follow the deletion, since the store is told separately that the user messages it knows
    // for this thread may be outdated.
    this.transcripts.forgetUserMessages(projectId, threadId);
  }

  /** Repairs an interrupted conversation of the global browser from its log, without starting a provider. Never rejects. */
  async recoverBrowserMessages(thread: Thread): Promise<void> {
    const { recovery } = this.#deps;
    // A busy thread is left alone, because its log and its messages may still be growing.
    if (!recovery || thread.projectId !== GLOBAL_BROWSER_PROJECT_ID || isThreadBusyStatus(thread.status)) return;
    const size = await recovery.logSize(thread).catch(() => undefined);
    // Covers a missing log, an empty one and a size that couldn't be read: in each case there is
    // nothing to replay.
    if (!size) return;
    const stamp = stampOf(thread);
    const earlier = this.#recoveries.get(thread.id);
    // Callers that ask at the same time share one task, and a finished one answers at once. If the
    // log grows from 900 to 1200 bytes, the sizes differ and a new repair starts.
    if (earlier?.size === size && earlier.stamp === stamp) return earlier.task;

    // Waits for the earlier repair of this thread so that two never write at once. That one has
    // caught its own error, so its failure doesn't stop this one.
    const task = (earlier?.task ?? Promise.resolve())
      .then(() => recovery.recover(thread, this.#sinkFor(thread)))
      .catch((error: unknown) => {
        // Forgetting a failed repair lets the next call try again. The comparison spares a newer
        // repair that has taken the entry meanwhile.
        if (this.#recoveries.get(thread.id)?.task === task) this.#recoveries.delete(thread.id);
        this.#deps.log.error('Browser transcript recovery failed', { threadId: thread.id, error: error instanceof Error ? error.message : String(error) });
      });
    // A map keeps a key's first position when it is set again, so the entry is deleted first to
    // move it to the end, away from eviction.
    this.#recoveries.delete(thread.id);
    this.#recoveries.set(thread.id, { size, stamp, task });
    // Drops from the front until 100 are left. A dropped task still runs on; only the memory of it
    // is gone, so that thread may be repaired again.
    for (const oldest of this.#recoveries.keys()) {
      if (this.#recoveries.size <= MAX_RECOVERIES) break;
      this.#recoveries.delete(oldest);
    }
    return task;
  }

  #sinkFor(thread: Thread): RecoverySink {
    return {
      read: (messageId) => this.transcripts.loadMessageRecord(thread.id, messageId),
      write: async (message) => {
        const current = await this.#deps.rows.getOwnedThreadViaWorker(thread.projectId, thread.id);
        // The thread is read afresh for every message, since it may be deleted or go on while the
        // log is replayed. Throwing ends the repair instead of mixing old messages into a newer
        // state.
        if (!current || stampOf(current) !== stampOf(thread)) throw new Error('The browser conversation changed during transcript recovery.');
        await this.upsertMessages(thread.projectId, thread.id, [message]);
      },
    };
  }
}

/**
 * Session `s1` updated at 5 gives `s1:5`, so either a new session or a later update counts as a
 * change.
 */
function stampOf(thread: Thread): string {
  return `${thread.sessionId ?? ''}:${thread.updatedAt}`;
}
