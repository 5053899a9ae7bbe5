import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Project, UpdateProjectInput } from '../../lib/types/project.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

export class Projects {
  readonly list = new Store<readonly Project[] | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    api.on('archive:changed', kind => {
      if (kind === 'project') void notices.attempt(() => this.load());
    });
    api.on('project:deletionProgress', progress => {
      if (progress.status === 'failed') notices.add({ kind: 'error', message: progress.error });
      if (progress.status !== 'progress') void notices.attempt(() => this.load());
    });
  }

  async load(): Promise<void> {
    this.#show(await this.#api.invoke('project:list'));
  }

  get(id: string): Project | undefined {
    return this.list.get()?.find(project => project.id === id);
  }

  /** Asks for a folder; answers nothing when the reader changed their mind. */
  async pickAndOpen(): Promise<Project | undefined> {
    const path = await this.#notices.attempt(() => this.#api.invoke('dialog:pickFolder'));
    return path ? this.open(path) : undefined;
  }

  async open(path: string): Promise<Project | undefined> {
    return this.#notices.attempt(async () => {
      const project = await this.#api.invoke('project:findByPath', path)
        ?? await this.#api.invoke('project:create', { name: folderName(path), path });
      await this.load();
      return project;
    });
  }

  async change(id: string, patch: UpdateProjectInput): Promise<void> {
    await this.#notices.attempt(async () => this.#put(await this.#api.invoke('project:update', id, patch)));
  }

  async setPinned(id: string, pinned: boolean): Promise<void> {
    await this.#notices.attempt(async () => {
      await this.#api.invoke('project:setPinned', id, pinned);
      await this.load();
    });
  }

  /** `worktrees` confirms that the project's work trees may go; without them nothing does. */
  async delete(id: string, withFolder: boolean, worktrees: string | undefined): Promise<boolean> {
    return await this.#notices.attempt(async () => {
      if (worktrees) await this.#api.invoke('scope:worktree:confirmDeleteProject', id, worktrees);
      await this.#api.invoke('project:delete', id, withFolder);
      this.list.update(list => list?.filter(project => project.id !== id) ?? null);
      return true;
    }) ?? false;
  }

  async archive(id: string): Promise<void> {
    await this.#notices.attempt(async () => {
      await this.#api.invoke('archive:set', 'project', id, true);
      this.list.update(list => list?.filter(project => project.id !== id) ?? null);
    });
  }

  #put(project: Project): void {
    this.list.update(list => list?.map(each => (each.id === project.id ? project : each)) ?? null);
  }

  #show(projects: readonly Project[]): void {
    this.list.set(projects.filter(project => !project.hidden));
  }
}

function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1)?.slice(0, 120) ?? path.slice(0, 120);
}
