import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { VantleSetupOperation, VantleSetupProgressEvent } from '../../../../lib/types/vantle-setup.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { INSTANCE_OWNER_ID, isOwnerId } from '../../../base/process-ownership.ts';
import type { StorageEngine } from '../../../storage/storage-engine.ts';

/** Holds nothing but operations and their journals. */
const OPERATION_PATH = 'vantles/setup';
const MAX_JOURNAL_EVENTS = 120;
const MAX_RECOVERED = 64;

export interface SetupJournal {
  /** Of the newest event. */
  sequence: number;
  /** The oldest first. */
  events: VantleSetupProgressEvent[];
}

export interface StoredOperation {
  operation: VantleSetupOperation;
  /** The instance of the app that works on it. */
  owner: string;
}

/** The set-ups on disk. What cannot be written there is logged, and the set-up goes on. */
export class SetupRecords {
  readonly #storage: Pick<StorageEngine, 'read' | 'write' | 'list' | 'remove'>;
  readonly #writes = new KeyedQueue();

  constructor(storage: Pick<StorageEngine, 'read' | 'write' | 'list' | 'remove'>) {
    this.#storage = storage;
  }

  async vantleIds(): Promise<string[]> {
    const names = await this.#storage.list(OPERATION_PATH).catch(() => []);
    return names
      .filter((name) => name.endsWith('.json') && !name.endsWith('.journal.json'))
      .map((name) => name.slice(0, -'.json'.length))
      .filter((id) => id !== '' && !id.includes('/'))
      .slice(0, MAX_RECOVERED);
  }

  async readOperation(vantleId: string): Promise<StoredOperation | undefined> {
    const stored = await this.#storage.read(operationPath(vantleId)).catch(() => null);
    if (!isOperation(stored)) return undefined;
    const { owner, ...operation } = stored;
    return { operation, owner: isOwnerId(owner) ? owner : '' };
  }

  async readJournal(vantleId: string): Promise<SetupJournal> {
    const stored = await this.#storage.read(journalPath(vantleId)).catch(() => null);
    return isJournal(stored) ? stored : { sequence: 0, events: [] };
  }

  writeOperation(operation: VantleSetupOperation): Promise<void> {
    const { vantleId } = operation;
    return this.#write(
      vantleId,
      operationPath(vantleId),
      { ...operation, owner: INSTANCE_OWNER_ID },
      'Could not persist vantle setup progress',
    );
  }

  writeJournal(vantleId: string, journal: SetupJournal): Promise<void> {
    return this.#write(vantleId, journalPath(vantleId), journal, 'Could not persist vantle setup journal');
  }

  async remove(vantleId: string): Promise<void> {
    for (const path of [operationPath(vantleId), journalPath(vantleId)])
      await this.#writes.run(path, () => this.#storage.remove(path));
  }

  /** As it is now: what changes while another write is under way has its own. */
  #write(vantleId: string, path: string, value: object, failure: string): Promise<void> {
    const snapshot = structuredClone(value);
    return this.#writes.run(path, () =>
      this.#storage
        .write(path, snapshot)
        .catch((error: unknown) => Logger.error(failure, { vantleId, message: errorText(error) })),
    );
  }
}

export function appended(
  { sequence, events }: SetupJournal,
  event: Omit<VantleSetupProgressEvent, 'sequence'>,
): SetupJournal {
  const next = { sequence: sequence + 1, ...event };
  return { sequence: next.sequence, events: [...events, next].slice(-MAX_JOURNAL_EVENTS) };
}

function operationPath(vantleId: string): string {
  return `${OPERATION_PATH}/${vantleId}.json`;
}

function journalPath(vantleId: string): string {
  return `${OPERATION_PATH}/${vantleId}.journal.json`;
}

// Only the app writes these files.
function isOperation(value: unknown): value is VantleSetupOperation & { owner?: unknown } {
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['steps']);
}

function isJournal(value: unknown): value is SetupJournal {
  return isRecord(value) && typeof value['sequence'] === 'number' && Array.isArray(value['events']);
}
