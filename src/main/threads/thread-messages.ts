/*
 * Reads, stores and deletes the messages of a thread through the transcript store. For the global
 * browser project, a page load first waits for a recovery that replays the turn stream log into
 * the transcript, so the page is read after the repair. Recovered messages go back through the
 * same upsert that other callers use. A map keyed by thread id remembers the latest recoveries, so
 * an unchanged log and thread don't start another run.
 */
import { errorText } from '../../lib/error-text.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { AgentMessage, ProviderDeltaOutcome } from '../../lib/types/agent-message.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { recoverBrowserTranscript } from './browser-transcript-recovery.ts';
import type { RecoverySink, RecoveryStorage } from './browser-transcript-recovery.ts';
import { turnStreamPath } from './turn-stream-log.ts';
import type { MessagePage } from '../database/repositories/agent-message-repo.ts';
import type { MessagePosition } from '../database/repositories/agent-message-statements.ts';
import type { Log } from '../base/logger.ts';
import type { ThreadRows } from './thread-rows.ts';
import type { ThreadTranscriptStore } from './thread-transcript-store.ts';

export interface ThreadMessagesDependencies {
  rows: ThreadRows;
  transcripts: ThreadTranscriptStore;
  /** Reads the app's own logs of browser conversations, to repair them. */
  storage: RecoveryStorage;
  log: Log;
}

interface Recovery {
  size: number;
  stamp: string;
  task: Promise<void>;
}

const MAX_RECOVERIES = 100;

/** How every subsystem reads and writes the messages of a thread. */
export class ThreadMessages {
  readonly #deps: ThreadMessagesDependencies;
  readonly #recoveries = new Map<string, Recovery>();

  constructor(deps: ThreadMessagesDependencies) {
    this.#deps = deps;
  }

  async loadMessagePage(
    projectId: string,
    threadId: string,
    before: MessagePosition | undefined,
    limit: number,
  ): Promise<MessagePage> {
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) {
      const thread = await this.#deps.rows.getOwnedThreadViaWorker(projectId, threadId);
      if (thread) await this.#recoverBrowserMessages(thread);
    }
    return this.#deps.transcripts.loadMessagePage(threadId, before, limit);
  }

  /** Never deletes a message: an older snapshot may arrive after a newer turn was stored. */
  async upsertMessages(
    projectId: string,
    threadId: string,
    messages: readonly AgentMessage[],
    sessionId?: string,
  ): Promise<ProviderDeltaOutcome> {
    const thread = await this.#deps.rows.getOwnedThreadViaWorker(projectId, threadId);
    // A thread that isn't found gives an outcome of zeros instead of an error, and nothing is
    // written.
    if (!thread) return { applied: 0, skipped: 0, collisions: 0, duplicatedPrompts: 0, total: 0, noop: false };
    return this.#deps.transcripts.upsertMessages(projectId, threadId, sessionId ?? thread.sessionId ?? '', messages);
  }

  async deleteMessages(projectId: string, threadId: string, messageIds: readonly string[]): Promise<void> {
    this.#deps.rows.requireOwnedThread(projectId, threadId);
    await this.#deps.transcripts.deleteMessages(projectId, threadId, messageIds);
  }

  /** Repairs an interrupted conversation of the global browser from its log, without starting a provider. Never rejects. */
  async #recoverBrowserMessages(thread: Thread): Promise<void> {
    const { storage } = this.#deps;
    if (thread.projectId !== GLOBAL_BROWSER_PROJECT_ID || isThreadBusyStatus(thread.status)) return;
    // A failed size lookup becomes null, and null or 0 ends the recovery here, so a missing log
    // can't make the page load fail.
    const size = await storage.rawSize(turnStreamPath(thread.projectId, thread.id)).catch(() => null);
    if (!size) return;
    const stamp = stampOf(thread);
    const earlier = this.#recoveries.get(thread.id);
    // Loads that see the same size and stamp share one promise, whether it is running or done. If
    // the log grows from 4000 to 5000, the next load starts a new run.
    if (earlier?.size === size && earlier.stamp === stamp) return earlier.task;

    // Waits for the remembered run of this thread before starting. That task ends in a catch, so
    // it always resolves and the chain goes on.
    const task = (earlier?.task ?? Promise.resolve())
      .then(() => recoverBrowserTranscript(storage, thread, this.#sinkFor(thread)))
      .catch((error: unknown) => {
        // Forgetting a failed run lets the next load try again at the same size. The check keeps a
        // newer run's entry in place.
        if (this.#recoveries.get(thread.id)?.task === task) this.#recoveries.delete(thread.id);
        this.#deps.log.error('Browser transcript recovery failed', {
          threadId: thread.id,
          error: errorText(error),
        });
      });
    // Setting an existing key keeps its old position in a Map, so it is deleted first to become
    // the newest. The loop below then drops entries from the oldest end; a dropped task still runs
    // on.
    this.#recoveries.delete(thread.id);
    this.#recoveries.set(thread.id, { size, stamp, task });
    for (const oldest of this.#recoveries.keys()) {
      if (this.#recoveries.size <= MAX_RECOVERIES) break;
      this.#recoveries.delete(oldest);
    }
    return task;
  }

  #sinkFor(thread: Thread): RecoverySink {
    return {
      read: (messageId) => this.#deps.transcripts.loadMessageRecord(thread.id, messageId),
      write: async (message) => {
        const current = await this.#deps.rows.getOwnedThreadViaWorker(thread.projectId, thread.id);
        // Checked before each write, because the thread may have been deleted or have moved on
        // since the recovery began.
        if (!current || stampOf(current) !== stampOf(thread))
          throw new Error('The browser conversation changed during transcript recovery.');
        await this.upsertMessages(thread.projectId, thread.id, [message]);
      },
    };
  }
}

/**
 * Changes with the session or the update time: session "s1" updated at 1700 gives "s1:1700", and
 * no session gives ":1700".
 */
function stampOf(thread: Thread): string {
  return `${thread.sessionId ?? ''}:${thread.updatedAt}`;
}
