/*
 * Follows the scope boards in the shared database and tells the windows here which projects have a
 * new state. Activity of another instance starts a short timer, after which the times of all
 * boards are read again and compared with those of the last read. Each project whose time differs
 * is announced to every window.
 */
import type { Database } from '../database/database.ts';
import { readRows } from '../database/read-rows.ts';
import { type EventTarget, sendToRenderer } from '../ipc/renderer-delivery.ts';
import { type Log, Logger } from '../base/logger.ts';

const LOOK_DEBOUNCE_MS = 200;

interface ForeignBoardOptions {
  database: Pick<Database, 'queryViaWorker'>;
  instances: { onLiveInstanceActivity(listener: () => void): () => void };
  windows: { all(): readonly { contents: EventTarget }[] };
  log?: Log;
}

/** Tells the windows of this instance whose scopes another one has changed, as the shared database has them. */
export class ForeignBoardService {
  readonly #with: ForeignBoardOptions;
  /** By project: when its scopes last changed. */
  #known: Promise<ReadonlyMap<string, number>> = Promise.resolve(new Map());
  #timer: NodeJS.Timeout | undefined;
  #stop: (() => void) | undefined;

  constructor(options: ForeignBoardOptions) {
    this.#with = options;
  }

  start(): void {
    // The state at the start is the baseline; without it the first look would announce every
    // project that has a board.
    this.#known = this.#read(new Map());
    this.#stop ??= this.#with.instances.onLiveInstanceActivity(() => {
      // A timer that already runs is kept, so a burst of activity within 200 ms leads to one look.
      // Unref keeps the timer from holding the process open.
      this.#timer ??= setTimeout(() => this.#look(), LOOK_DEBOUNCE_MS).unref();
    });
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#stop?.();
  }

  #look(): void {
    this.#timer = undefined;
    // Chained to the last read, so looks never overlap and each compares with the result of the
    // one before.
    this.#known = this.#known.then(async (before) => {
      const now = await this.#read(before);
      for (const [projectId, at] of now)
        if (before.get(projectId) !== at)
          for (const { contents } of this.#with.windows.all())
            sendToRenderer(contents, 'scope:boardChanged', projectId);
      return now;
    });
  }

  /** Never rejects. */
  async #read(before: ReadonlyMap<string, number>): Promise<ReadonlyMap<string, number>> {
    const { database, log = Logger } = this.#with;
    try {
      const boards = await readRows(
        database.queryViaWorker<{ projectId: string; at: number }>(
          'SELECT project_id AS projectId, updated_at AS at FROM scope_boards',
        ),
        'Scopes',
      );
      return new Map(boards.map(({ projectId, at }) => [projectId, at]));
    } catch (error) {
      log.error('The scopes of other instances could not be followed:', error);
      // The old times stay the baseline, so a failed look announces nothing and the next one still
      // finds the changes.
      return before;
    }
  }
}
