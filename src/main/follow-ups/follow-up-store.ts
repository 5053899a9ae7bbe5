/*
 * Keeps the wakes as one sorted view over a JSON document that several instances share. Reads go
 * to the copy in memory, which `reload` renews; changes run as callbacks inside the JSON store's
 * `update`, and what they return becomes the next document. A callback that returns undefined
 * leaves things as they are, which is how `remove` and `change` report that there was nothing to
 * do.
 */
import { randomUUID } from 'node:crypto';
import type { FollowUp } from '../../lib/types/follow-up.ts';
import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';

interface FollowUpDocument {
  version: 1;
  followUps: FollowUp[];
}

/** The armed wakes of all instances, in one file. Whoever removes a wake from it has it for itself. */
export class FollowUpStore {
  readonly #store: JsonStore<FollowUpDocument>;

  constructor(storage: JsonStoreStorage, log: Log = Logger) {
    this.#store = new JsonStore(storage, {
      path: 'scheduler/follow-ups.json',
      empty: () => ({ version: 1, followUps: [] }),
      parse: readDocument,
      damaged: 'aside',
      log,
    });
  }

  /** Also what other instances have changed. */
  async reload(): Promise<void> {
    await this.#store.read();
  }

  /** The next one first. */
  list(): FollowUp[] {
    // The sort works on a copy and is stable, so wakes due at the same moment keep the order in
    // which they were added.
    return this.#store.current.followUps.toSorted((a, b) => a.dueAt - b.dueAt);
  }

  /** Null when nothing will wake a thread. */
  nextDueAt(): number | null {
    // Paused wakes are passed over: with one paused at 10:00 and one armed at 11:00, the answer is
    // 11:00.
    return this.list().find(({ pausedAt }) => pausedAt === undefined)?.dueAt ?? null;
  }

  async add(input: Omit<FollowUp, 'id' | 'createdAt' | 'deferred' | 'pausedAt'>): Promise<FollowUp> {
    const followUp = { ...input, id: randomUUID(), createdAt: Date.now(), deferred: 0 };
    await this.#store.update(({ followUps }) => documentOf([...followUps, followUp]));
    return followUp;
  }

  /** Answers those that were there until now. */
  async remove(isGone: (followUp: FollowUp) => boolean): Promise<FollowUp[]> {
    let removed: FollowUp[] = [];
    await this.#store.update(({ followUps }) => {
      removed = followUps.filter(isGone);
      // `removed` holds the very objects of this list, so comparing by identity is enough.
      return removed.length === 0 ? undefined : documentOf(followUps.filter((each) => !removed.includes(each)));
    });
    return removed;
  }

  /** False when it is not armed any more, or `edit` leaves it as it is. */
  async change(id: string, edit: (followUp: FollowUp) => FollowUp | undefined): Promise<boolean> {
    let isChanged = false;
    await this.#store.update(({ followUps }) => {
      const before = followUps.find((each) => each.id === id);
      const after = before && edit(before);
      // Undefined for an unknown id as well as for a refused edit. The service's `#hold` builds on
      // that: of two claims on one wake, the second finds `pausedAt` set and gets false.
      isChanged = after !== undefined;
      return after && documentOf(followUps.map((each) => (each === before ? after : each)));
    });
    return isChanged;
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }
}

const documentOf = (followUps: FollowUp[]): FollowUpDocument => ({ version: 1, followUps });

function readDocument(value: unknown): FollowUpDocument {
  if (!isRecord(value) || !Array.isArray(value['followUps'])) throw new TypeError('This is no list of follow-ups');
  // One malformed entry costs only itself, while a value without a list throws and counts as
  // damaged.
  return documentOf(value['followUps'].filter(isFollowUp));
}

/**
 * Checks the fields that sorting, firing and messages use; a `dueAt` that is no finite number
 * would upset the sort.
 */
function isFollowUp(value: unknown): value is FollowUp {
  if (!isRecord(value)) return false;
  const { id, projectId, threadId, prompt, note, dueAt, createdAt, deferred, pausedAt, heldFor } = value;
  return (
    [id, projectId, threadId, prompt, note].every((text) => typeof text === 'string') &&
    Number.isFinite(dueAt) &&
    [createdAt, deferred].every((number) => typeof number === 'number') &&
    (pausedAt === undefined || typeof pausedAt === 'number') &&
    (heldFor === undefined || typeof heldFor === 'string')
  );
}
