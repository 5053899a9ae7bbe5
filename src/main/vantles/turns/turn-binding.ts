import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import { CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import type { CliSessionRecord } from '../../drivers/cli-session.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

/** A thread's latest turn on a Vantle, by which a later start of the app finds the run again. */
export interface VantleTurnBinding {
  projectId: string;
  threadId: string;
  vantleId: string;
  vantleLabel: string;
  vantleAppearance: Record<string, unknown>;
  /** Of the machine. */
  timezone?: string;
  /** The checkout there. */
  root: string;
  runId: string;
  /** Without messages: the conversation has them, and the run's journal tells the rest. */
  session: Omit<CliSessionRecord, 'messages'>;
  settings: ThreadSettings;
  /** When the last message before the turn's answer was written. */
  askedAt: number;
  finished: boolean;
  createdAt: number;
  /** Requests of the turn that were answered. */
  resolved: string[];
  /** What was answered to others, of which nobody knows whether it arrived. */
  unsure?: Record<string, string[]>;
  /** The user's last answer was a rejection without another instruction, which ends the turn. */
  wasRejected?: boolean;
  /** The user has stopped it, and its Vantle may not know yet. */
  isStopping?: boolean;
}

/** Whoever takes longer hangs. */
const LONGEST_END_MS = 10_000;

type Place = Pick<VantleTurnBinding, 'projectId' | 'threadId'>;

export class VantleTurnBindings {
  readonly #storage: Pick<StorageEngine, 'root' | 'read' | 'write' | 'remove'>;

  constructor(storage: Pick<StorageEngine, 'root' | 'read' | 'write' | 'remove'>) {
    this.#storage = storage;
  }

  async read(place: Place): Promise<VantleTurnBinding | undefined> {
    const stored = await this.#storage.read(fileOf(place));
    return isBinding(stored) ? stored : undefined;
  }

  /** Of a turn that has begun there, or is about to, and whose end is not taken in yet. */
  async unfinished(place: Place): Promise<VantleTurnBinding | undefined> {
    const binding = await this.read(place);
    return binding?.finished === false ? binding : undefined;
  }

  write(binding: VantleTurnBinding): Promise<void> {
    return this.#storage.write(fileOf(binding), binding);
  }

  /** No other window of the app ends the thread's turn meanwhile. */
  async whileAlone<T>({ threadId }: Place, work: () => Promise<T>): Promise<T> {
    const lock = new CrossProcessMutex(`vantle-turn-${threadId}`, this.#storage.root);
    const release = await lock.acquire({ timeoutMs: LONGEST_END_MS });
    try {
      return await work();
    } finally {
      await release();
    }
  }

  remove(place: Place): Promise<void> {
    return this.#storage.remove(fileOf(place));
  }
}

/** Relative to the configuration root. */
export const turnBindingsFolder = (projectId: string): string => `vantles/threads/${projectId}`;

function fileOf({ projectId, threadId }: Place): string {
  return `${turnBindingsFolder(projectId)}/${threadId}.json`;
}

function isBinding(value: unknown): value is VantleTurnBinding {
  return (
    isRecord(value) &&
    typeof value['vantleId'] === 'string' &&
    typeof value['runId'] === 'string' &&
    typeof value['root'] === 'string' &&
    isRecord(value['session']) &&
    isRecord(value['settings']) &&
    Array.isArray(value['resolved'])
  );
}
