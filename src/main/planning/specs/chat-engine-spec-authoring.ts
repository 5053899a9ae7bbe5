/*
 * Holds the two kinds of pending request that a thread can have, a first specification and a
 * revision, in two separate stores on the host's storage. Reads, writes and clears pass straight
 * through to the matching store, so this unit keeps no copy in memory and asks for no order of
 * calls.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { isPendingSpec, isPendingSpecRevision, SpecRequests } from './spec-requests.ts';
import type { PendingSpec, PendingSpecRevision } from './spec-requests.ts';

/** Keeps what is asked for until it is written, also across a restart. */
export class ChatEngineSpecAuthoring extends EngineUnit {
  readonly #initial: SpecRequests<PendingSpec>;
  readonly #revisions: SpecRequests<PendingSpecRevision>;

  constructor(host: ChatEngine) {
    super(host);
    // Each kind has its own file name and its own guard, so clearing or replacing one request
    // leaves the other kind alone.
    this.#initial = new SpecRequests(host.storage, 'initial-spec.json', isPendingSpec);
    this.#revisions = new SpecRequests(host.storage, 'spec-revision.json', isPendingSpecRevision);
  }

  readPendingInitialSpec(projectId: string, threadId: string): Promise<PendingSpec | undefined> {
    return this.#initial.read(projectId, threadId);
  }

  writePendingInitialSpec(pending: PendingSpec): Promise<void> {
    return this.#initial.write(pending);
  }

  clearPendingInitialSpec(projectId: string, threadId: string): Promise<void> {
    return this.#initial.clear(projectId, threadId);
  }

  readPendingSpecRevision(projectId: string, threadId: string): Promise<PendingSpecRevision | undefined> {
    return this.#revisions.read(projectId, threadId);
  }

  writePendingSpecRevision(pending: PendingSpecRevision): Promise<void> {
    return this.#revisions.write(pending);
  }

  clearPendingSpecRevision(projectId: string, threadId: string): Promise<void> {
    return this.#revisions.clear(projectId, threadId);
  }
}
