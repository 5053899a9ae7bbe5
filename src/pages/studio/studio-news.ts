import type { Thread } from '../../lib/types/thread.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected, useStore } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Counts what has changed in the designs and films of each project, for pages that show them. */
class StudioNews {
  readonly counts = new Store<ReadonlyMap<string, number>>(new Map());
  /** Counts the changes of files, which also come from other programs and in the middle of a turn. */
  readonly files = new Store(0);
  #busy: ReadonlyMap<string, string> = new Map();

  constructor({ api, threads }: Workspace) {
    api.on('design:workGroupsChanged', (projectId) => this.#count(projectId));
    api.on('design:screenBoardChanged', (projectId) => this.#count(projectId));
    api.on('design:workRelocated', (projectId) => this.#count(projectId));
    api.on('design:historyChanged', (projectId) => this.#count(projectId));
    api.on('design:threadKindChanged', (projectId) => this.#count(projectId));
    const lookAgain = (): void => {
      this.files.update((count) => count + 1);
      // What an agent is in the middle of is no step of a history yet.
      const busy = new Set(this.#busy.values());
      const projects = new Set(
        threads.all
          .get()
          .values()
          .map(({ projectId }) => projectId),
      );
      for (const projectId of projects) if (!busy.has(projectId)) this.#count(projectId);
    };
    api.on('design:filesChanged', lookAgain);
    // Whoever comes back may have moved a folder that nobody watches.
    addEventListener('focus', lookAgain);
    const follow = (): void => this.#followTurns(threads.all.get().values());
    threads.all.subscribe(follow);
    follow();
  }

  /** An agent that has ended its turn may have written anything. */
  #followTurns(threads: Iterable<Thread>): void {
    const busy = new Map<string, string>();
    for (const { id, projectId, status } of threads) if (isThreadBusyStatus(status)) busy.set(id, projectId);
    const ended = [...this.#busy].filter(([id]) => !busy.has(id));
    this.#busy = busy;
    for (const [, projectId] of ended) this.#count(projectId);
  }

  #count(projectId: string): void {
    this.counts.update((counts) => new Map(counts).set(projectId, (counts.get(projectId) ?? 0) + 1));
  }
}

const studioNewsOf = perWorkspace((workspace) => new StudioNews(workspace));

/** Another number after each change of a file, also before the agent that makes it is done. */
export function useFilesVersion(): number {
  return useStore(studioNewsOf(useWorkspace()).files);
}

/** Another number after each change in the project's studio. */
export function useStudioVersion(projectId: string): number {
  return useSelected(studioNewsOf(useWorkspace()).counts, (counts) => counts.get(projectId) ?? 0);
}
