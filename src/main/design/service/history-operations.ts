/*
 * Reads, checkpoints and restores the history of a thread's work folders, both for the user's
 * boards and for agents. The public operations pass through `#on`, which holds the project's lock
 * while it resolves the folder into a target and runs the action on it; the two turn recorders
 * take the same lock themselves. Operations that alter the history end in `#changed`, which
 * broadcasts and hands the result back. The agent's variants take a loose input record, fall back
 * to the thread's current folder and return summaries.
 */
import { toPosixPath } from '../../../lib/path-text.ts';
import type { PageHistory, WorkHistory } from '../../../lib/types/design.ts';
import type { AuthoredWorkKind, Thread } from '../../../lib/types/thread.ts';
import { validateBoundedString } from '../../../lib/validation.ts';
import type { DesignHistoryTarget } from '../history/design-history-service.ts';
import { type HistorySummary, resolveDesignRevisionId, summarizeDesignHistory } from '../history/history-summary.ts';
import type { AuthoredWorkPlacement } from '../roots/work-places.ts';
import type { Studio } from '../studio.ts';
import { workPath } from './input.ts';
import type { WorkSessions } from './work-sessions.ts';

type Input = Readonly<Record<string, unknown>>;

interface Restored {
  directory: string;
  restored: { revision: number | null; revisionId: string; page?: string; missingFiles?: string[] };
  history: HistorySummary;
}

/** The name under which a folder's history is kept. Many conversations have a folder of one name, each in a place of its own. */
export function historyFolderOf({ root, absolute, display }: AuthoredWorkPlacement): string {
  // The key of an app-owned folder is its absolute path with forward slashes, elsewhere the
  // display name. Boards use this key too, so a change here would part folders from what is stored
  // under the old key.
  return root.appOwned ? toPosixPath(absolute) : display;
}

/** The history of a thread's folders, for its boards and its agent. One operation of a project at a time. */
export class HistoryOperations {
  readonly #studio: Studio;
  readonly #sessions: WorkSessions;

  constructor(studio: Studio, sessions: WorkSessions) {
    this.#studio = studio;
    this.#sessions = sessions;
  }

  history(projectId: string, threadId: string, directory: string): Promise<WorkHistory> {
    // Names the user as the one who looks, where `recordTurn` and the agent's operations name the
    // agent.
    return this.#on(projectId, threadId, directory, (target) => this.#studio.history.state(target, 'user'));
  }

  pageHistory(projectId: string, threadId: string, directory: string, path: string): Promise<PageHistory> {
    return this.#on(projectId, threadId, directory, (target) => this.#studio.history.pageState(target, path));
  }

  historyRestore(projectId: string, threadId: string, directory: string, revisionId: string): Promise<WorkHistory> {
    return this.#on(projectId, threadId, directory, async (target) => {
      const restored = await this.#studio.history.restore(target, revisionId);
      // A restore can succeed in part. The toast names the first missing file and counts the rest:
      // with a, b and c missing it begins "a and 2 more". The change is broadcast either way,
      // since the other files may have been restored.
      const [file, ...others] = restored.missingFiles ?? [];
      if (file !== undefined)
        this.#studio.core.toasts.broadcastAppToast({
          type: 'error',
          message: `${file}${others.length > 0 ? ` and ${others.length} more` : ''} could not be restored: the history keeps no files of that size.`,
        });
      return this.#changed(target, restored);
    });
  }

  historyRestoreFile(
    projectId: string,
    threadId: string,
    directory: string,
    path: string,
    revisionId: string,
  ): Promise<{ history: WorkHistory; page: PageHistory }> {
    return this.#on(projectId, threadId, directory, async (target) =>
      this.#changed(target, await this.#studio.history.restoreFile(target, revisionId, path)),
    );
  }

  /** What was edited by hand is a step of its own before an agent writes over it. */
  async recordStart(thread: Thread): Promise<void> {
    const { history, registry } = this.#studio;
    const { id, projectId, authoredWorkKind } = thread;
    // A thread without a kind of work has no folder to record, so its turn begins without a target
    // and without the project's lock.
    if (!authoredWorkKind) return history.beginTurn(projectId, id);
    await registry.withLock(projectId, async () => history.beginTurn(projectId, id, await this.#currentOf(thread)));
  }

  /** What a turn has changed is its agent's step, whoever looks at the history first. */
  async recordTurn(thread: Thread): Promise<void> {
    const { history, registry } = this.#studio;
    // Both in one go: the thread's next turn may begin already.
    await registry.withLock(thread.projectId, async () => {
      // The folder that it began with. It may show another one by now.
      await history.endTurn(thread.id);
      // Looked up only after the turn has ended, so this is the folder shown now. It is recorded
      // as the agent's step in addition to the one that the turn began with.
      const target = await this.#currentOf(thread);
      if (target) await history.state(target, 'agent');
    });
  }

  /**
   * Gives undefined when the thread has no kind of work or has shown no folder. It takes no lock
   * itself: `recordStart` and `recordTurn` call it while they hold the project's lock.
   */
  async #currentOf({ id, projectId, authoredWorkKind }: Thread): Promise<DesignHistoryTarget | undefined> {
    const current = authoredWorkKind && (await this.#studio.designs.forThreadViaWorker(id));
    return current ? this.#target(projectId, id, current.directory, current.kind) : undefined;
  }

  /** An agent has finished a step of a screen. */
  async checkpoint(
    projectId: string,
    threadId: string,
    input: Input,
    kind: AuthoredWorkKind,
  ): Promise<Record<string, unknown>> {
    // The input is validated before the lock is requested, so a bad call fails without waiting for
    // other operations of the project.
    const entry = workPath(input['entry'], 'entry');
    const named = workPath(input['directory'], 'directory');
    const label = validateBoundedString(input['label'], 'checkpoint label', 1, 160);
    return this.#on(
      projectId,
      threadId,
      named,
      async (target) => {
        // From here on the resolved display name is used, not the name that the agent passed in.
        const { directory } = target;
        const { gitBacked, cursorId } = await this.#studio.history.checkpoint(target, entry, label);
        await this.#sessions.recordPreview({ projectId, threadId, directory, entry, kind });
        // `checkpointed` is the reverse of `gitBacked`: in a folder that Git tracks, the answer
        // tells the agent that no checkpoint was made by the app.
        const answer = { directory, entry, label, revisionId: cursorId, checkpointed: !gitBacked, gitBacked };
        return this.#changed(target, answer);
      },
      kind,
    );
  }

  /** What an agent reads before it goes back. */
  async historyCapability(projectId: string, threadId: string, input: Input): Promise<HistorySummary> {
    const page = optionalPage(input);
    return this.#on(projectId, threadId, await this.#directoryOf(threadId, input), async (target) => {
      // The folder's state is read first even when a page is asked for, because the summary of a
      // page is built from both.
      const state = await this.#studio.history.state(target, 'agent');
      if (page === undefined) return summarizeDesignHistory(state);
      return summarizeDesignHistory(state, await this.#studio.history.pageState(target, page));
    });
  }

  async restoreCapability(projectId: string, threadId: string, input: Input): Promise<Restored> {
    const page = optionalPage(input);
    return this.#on(projectId, threadId, await this.#directoryOf(threadId, input), async (target) => {
      const { history } = this.#studio;
      const { directory } = target;
      // Reading the state and restoring share one hold of the lock, so the revision is resolved
      // against the timeline that is then rewound.
      const state = await history.state(target, 'agent');
      if (state.gitBacked)
        throw new Error(
          'Git already tracks this folder, so the app keeps no timeline to rewind. Read and rewind this folder with Git.',
        );
      // The agent may name a revision by number or by id. From here on only the resolved id is
      // used, and the number goes back in the answer, or null when there is none.
      const revisionId = resolveDesignRevisionId(state.revisions, input['revision']);
      if (revisionId === undefined)
        throw new Error(
          `No revision named "${textOf(input['revision'])}" in ${directory}. Call the history operation for this folder to read the points it holds, then pass one revision number or revisionId.`,
        );
      const revision = state.revisions.find(({ id }) => id === revisionId)?.sequence ?? null;
      // Both branches yield a history and a page, so the code below need not know which restore
      // ran. For a whole folder the page is undefined and the summary covers the folder alone.
      const result = page
        ? await history.restoreFile(target, revisionId, page)
        : { history: await history.restore(target, revisionId), page: undefined };
      const { missingFiles } = result.history;
      // `page` and `missingFiles` are spread in only when present, so the answer has no keys with
      // undefined values.
      return this.#changed(target, {
        directory,
        restored: { revision, revisionId, ...(page && { page }), ...(missingFiles && { missingFiles }) },
        history: summarizeDesignHistory(result.history, result.page),
      });
    });
  }

  /**
   * The target is resolved inside the lock, so another locked operation of the project cannot
   * change the folder between lookup and action. A caller that knows the kind passes it; otherwise
   * it is resolved from the thread, also under the lock.
   */
  async #on<T>(
    projectId: string,
    threadId: string,
    directory: string,
    action: (target: DesignHistoryTarget) => Promise<T>,
    kind?: AuthoredWorkKind,
  ): Promise<T> {
    return this.#studio.registry.withLock(projectId, async () =>
      action(await this.#target(projectId, threadId, directory, kind ?? (await this.#sessions.resolveKind(threadId)))),
    );
  }

  async #target(
    projectId: string,
    threadId: string,
    directory: string,
    kind: AuthoredWorkKind,
  ): Promise<DesignHistoryTarget> {
    const place = await this.#sessions.place({ projectId, threadId }, kind, directory);
    return {
      projectId,
      projectPath: place.root.path,
      folder: historyFolderOf(place),
      directory: place.display,
      absolute: place.absolute,
      gitMode: place.root.gitMode,
    };
  }

  /**
   * Call this only once the write has succeeded: the broadcast names just the project and
   * directory, and the result passes through untouched.
   */
  #changed<T>({ projectId, directory }: DesignHistoryTarget, result: T): T {
    this.#studio.core.broadcast('design:historyChanged', projectId, directory);
    return result;
  }

  async #directoryOf(threadId: string, input: Input): Promise<string> {
    const named = input['directory'];
    // A directory that is blank or not a string counts as unnamed, so "  " falls back to the
    // folder that the thread shows now.
    if (typeof named === 'string' && named.trim() !== '') return workPath(named, 'directory');
    const current = await this.#studio.designs.forThreadViaWorker(threadId);
    if (!current) throw new Error('This thread has shown no folder yet. Name the folder whose history you mean.');
    return current.directory;
  }
}

function optionalPage(input: Input): string | undefined {
  const page = input['page'];
  // An empty page means the whole folder, so a truthy test on the result is enough for callers.
  return page === undefined || page === null || page === '' ? undefined : workPath(page, 'page');
}

function textOf(value: unknown): string {
  // Other types become empty text, so the error message never quotes something like [object
  // Object].
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
