/*
 * Turns a dragged order of thread ids into stored positions. The main list uses sort anchors,
 * pinned threads use their pin times, and a scope uses plain indexes from 0. Changes run one after
 * another, and a thread already in its place is not rewritten.
 */
import { descendingPlaces, listAnchor } from '../../lib/workspace/thread-order.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { ThreadRows } from './thread-rows.ts';

/** What dragging threads in a list does. Each operation answers the threads in their new order. */
export class ThreadOrderingService {
  readonly #repo: ThreadRepo;
  readonly #rows: ThreadRows;

  constructor(repo: ThreadRepo, rows: ThreadRows) {
    this.#repo = repo;
    this.#rows = rows;
  }

  /** The listed threads share out the places they already hold, so the rest of the list stays as it is. */
  async reorder(projectId: string, orderedIds: readonly string[]): Promise<Thread[]> {
    // All ids are looked up before the first change, so a lookup that throws leaves the order
    // untouched.
    const threads = orderedIds.map((id) => this.#rows.requireOwnedThread(projectId, id));
    const places = descendingPlaces(threads.map(listAnchor));
    return inTurn(threads, (thread, index) =>
      this.setSortOrder(projectId, thread.id, places[index] ?? listAnchor(thread)),
    );
  }

  setSortOrder(projectId: string, threadId: string, sortOrder: number): Promise<Thread> {
    // Compares the effective anchor, so a thread that stays in place keeps its update time.
    return this.#rows.changeAndAnnounce(projectId, threadId, (stored) =>
      listAnchor(stored) === sortOrder ? stored : { ...stored, sortOrder, updatedAt: Date.now() },
    );
  }

  async reorderPinned(projectId: string, orderedIds: readonly string[]): Promise<Thread[]> {
    return this.#sharePinTimes(orderedIds.map((id) => this.#rows.requireOwnedThread(projectId, id)));
  }

  async reorderPinnedGlobal(orderedIds: readonly string[]): Promise<Thread[]> {
    // Ids the repository doesn't find are dropped, and the threads may belong to different
    // projects.
    return this.#sharePinTimes(orderedIds.flatMap((id) => this.#repo.get(id) ?? []));
  }

  /** Numbers the threads inside their scope from the top. */
  async reorderScope(projectId: string, scopeBucketId: string, orderedIds: readonly string[]): Promise<Thread[]> {
    // Threads of another scope are removed before numbering, which leaves no gaps: if b of a, b, c
    // is elsewhere, a gets 0 and c gets 1.
    const threads = orderedIds
      .map((id) => this.#rows.requireOwnedThread(projectId, id))
      .filter((thread) => thread.scopeBucketId === scopeBucketId);
    return inTurn(threads, (thread, index) =>
      this.#rows.changeAndAnnounce(projectId, thread.id, (stored) =>
        stored.scopeSortOrder === index ? stored : { ...stored, scopeSortOrder: index, updatedAt: Date.now() },
      ),
    );
  }

  /** Pinned threads list by the time of their pin. */
  #sharePinTimes(listed: Thread[]): Promise<Thread[]> {
    const threads = listed.filter((thread) => thread.pinned);
    const times = descendingPlaces(
      threads.map((thread) => thread.pinnedAt ?? thread.lastActivity),
      1,
    );
    return inTurn(threads, (thread, index) => this.#setPinTime(thread, times[index] ?? Date.now()));
  }

  async #setPinTime(thread: Thread, pinnedAt: number): Promise<Thread> {
    if (thread.pinnedAt === pinnedAt) return thread;
    const moved = await this.#rows.exclusive(thread.id, async () => {
      // Read again inside the exclusive section, since the thread may have changed while waiting.
      // One unpinned meanwhile stays unpinned, and the bookmark flag written is the current one.
      const stored = this.#rows.requireOwnedThread(thread.projectId, thread.id);
      if (!stored.pinned) return stored;
      this.#repo.setPinned(thread.id, true, pinnedAt, stored.bookmarked);
      return { ...stored, pinnedAt };
    });
    this.#rows.announce(moved);
    return moved;
  }
}

/**
 * Awaits each change before starting the next and keeps the given order in the result. A change
 * that rejects stops the rest, while earlier ones remain stored.
 */
async function inTurn(
  threads: Thread[],
  change: (thread: Thread, index: number) => Promise<Thread>,
): Promise<Thread[]> {
  const changed: Thread[] = [];
  for (const [index, thread] of threads.entries()) changed.push(await change(thread, index));
  return changed;
}
