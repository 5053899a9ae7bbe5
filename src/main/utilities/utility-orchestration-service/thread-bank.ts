/*
 * Keeps a small list per thread of the utilities activated in it, stored as one JSON file for each
 * thread. Registering updates the turn's own bank first and then the stored list. Writes and
 * removals for a thread pass through one queue keyed by its id, while loading reads directly and
 * checks what it finds.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { isRecord, validateEntityId } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { isUtilityKind } from '../registry/utility-record.ts';
import type { ThreadUtilityBankEntry, UtilityTurnState } from './turn-state.ts';

const MAX_ENTRIES = 64;
const MAX_DESCRIPTION_LENGTH = 400;

type BankStorage = Pick<StorageEngine, 'readRaw' | 'writeRaw' | 'removeRaw'>;

/** The utilities that each thread has activated, so that an agent finds them again after its context was compacted. */
export class ThreadBanks {
  readonly #storage: BankStorage;
  readonly #log: Log;
  /**
   * Adding an entry reads the list and writes it back. Without the queue, two activations at once
   * could read the same list and the later write would lose the other's entry.
   */
  readonly #writes = new KeyedQueue();

  constructor(storage: BankStorage, log: Log) {
    this.#storage = storage;
    this.#log = log;
  }

  /** Oldest first. Never rejects. */
  async loadThreadBank(threadId: string): Promise<ThreadUtilityBankEntry[]> {
    try {
      const stored: unknown = JSON.parse((await this.#storage.readRaw(bankPath(threadId))) || '[]');
      return Array.isArray(stored) ? stored.filter(isEntry).slice(0, MAX_ENTRIES).map(entryOf) : [];
    } catch (error) {
      this.#log.dev('Thread utilities bank could not be read:', error);
      return [];
    }
  }

  /** Never rejects: the turn goes on with the bank it holds. */
  async registerThreadBankEntry({ request, bank }: UtilityTurnState, utility: Utility): Promise<void> {
    // Utilities that the turn brought along itself are not banked.
    if (request.turnUtilities?.some((own) => own.utility.id === utility.id)) return;
    const entry = entryOf(utility);
    bank.set(entry.id, entry);
    await this.#writes
      .run(request.threadId, async () => {
        const entries = await this.loadThreadBank(request.threadId);
        // An id already stored keeps its place and its stored text; only the turn's bank takes the
        // new entry.
        if (entries.some(({ id }) => id === entry.id)) return;
        // The newest stay: with 64 stored, a 65th pushes out the oldest.
        const text = JSON.stringify([...entries, entry].slice(-MAX_ENTRIES));
        await this.#storage.writeRaw(bankPath(request.threadId), text);
      })
      .catch((error: unknown) => this.#log.dev('Thread utilities bank write failed:', error));
  }

  /**
   * Queued behind writes already under way, which could otherwise bring the file back. Unlike the
   * other methods, this one passes a failure on to its caller.
   */
  removeThreadBank(threadId: string): Promise<void> {
    return this.#writes.run(threadId, () => this.#storage.removeRaw(bankPath(threadId)));
  }
}

function bankPath(threadId: string): string {
  return `utilities/banks/${validateEntityId(threadId, 'Thread ID')}.json`;
}

/**
 * Picks four fields, so that a full utility's configuration does not end up in the bank.
 */
function entryOf({ id, name, kind, description }: ThreadUtilityBankEntry): ThreadUtilityBankEntry {
  return { id, name, kind, description: description.slice(0, MAX_DESCRIPTION_LENGTH) };
}

/**
 * Has to run before `entryOf`, which calls `slice` on the description.
 */
function isEntry(value: unknown): value is ThreadUtilityBankEntry {
  return (
    isRecord(value) &&
    isUtilityKind(value['kind']) &&
    ['id', 'name', 'description'].every((field) => typeof value[field] === 'string')
  );
}
