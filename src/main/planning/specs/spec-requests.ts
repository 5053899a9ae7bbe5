import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { SpecRequest } from '../../chat/chat-engine/workflows/spec-units.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

/** A specification that is to be written for a thread. */
export interface PendingSpec extends SpecRequest {
  schemaVersion: 1;
  generationVersion: 1;
  state: 'pending' | 'generating' | 'failed';
  attempts: number;
  error?: string;
  createdAt: number;
  updatedAt: number;
}

/** A turn that may end with the next version of a specification. */
export interface PendingSpecRevision {
  schemaVersion: 1;
  projectId: string;
  threadId: string;
  /** Of the turn. */
  sessionId: string;
  settings: ThreadSettings;
  specId: string;
  createdAt: number;
}

type Documents = Pick<StorageEngine, 'read' | 'write' | 'remove'>;

/** One request of a kind for each thread, kept until it is met: it outlives the process. */
export class SpecRequests<Request extends { projectId: string; threadId: string }> {
  readonly #storage: Documents;
  readonly #file: string;
  readonly #isRequest: (value: unknown) => value is Request;

  constructor(storage: Documents, file: string, isRequest: (value: unknown) => value is Request) {
    this.#storage = storage;
    this.#file = file;
    this.#isRequest = isRequest;
  }

  async read(projectId: string, threadId: string): Promise<Request | undefined> {
    const stored = await this.#storage.read(this.#path(projectId, threadId));
    return this.#isRequest(stored) ? stored : undefined;
  }

  write(request: Request): Promise<void> {
    return this.#storage.write(this.#path(request.projectId, request.threadId), request);
  }

  clear(projectId: string, threadId: string): Promise<void> {
    return this.#storage.remove(this.#path(projectId, threadId));
  }

  #path(projectId: string, threadId: string): string {
    return `projects/${projectId}/threads/${threadId}/${this.#file}`;
  }
}

/** Only this version of the app's own format is taken up. */
export function isPendingSpec(value: unknown): value is PendingSpec {
  return (
    isRecord(value) && value['schemaVersion'] === 1 && value['generationVersion'] === 1 && isRecord(value['settings'])
  );
}

export function isPendingSpecRevision(value: unknown): value is PendingSpecRevision {
  return isRecord(value) && value['schemaVersion'] === 1 && typeof value['specId'] === 'string';
}
