import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Project, UpdateProjectInput } from '../../lib/types/project.ts';
import { archive } from './archive.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';
import { isAtWork } from './threads.ts';

/** Where a project lies that is not on this computer. */
export type MachineOfProject = Required<Pick<Project, 'vantleId' | 'host'>>;

/** Stands for the branch of a folder that is on none. */
export const DETACHED_HEAD = 'detached HEAD';

export class Projects {
  /** Pinned ones first, each group in the order the reader gave it. */
  readonly list = new Store<readonly Project[] | null>(null);
  /** Whose folder is not where it was. */
  readonly missing = new Store<ReadonlySet<string>>(new Set());
  /** By project, what its folder has checked out. */
  readonly branches = new Store<ReadonlyMap<string, string>>(new Map());
  /** Pictures that serve as icons, by the project and the name of its file. */
  readonly pictures = new Store<ReadonlyMap<string, string>>(new Map());
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #looks = new SingleFlight<unknown>();
  /** Those that are not listed too. */
  readonly #heardOf = new Set<string>();

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    const reload = () => void notices.attempt(() => this.load(), 'projects');
    api.on('archive:changed', (kind) => {
      if (kind === 'project') reload();
    });
    api.on('project:deletionProgress', (progress) => {
      const news = notices.in({ projectId: progress.projectId });
      if (progress.status === 'failed') news.add({ id: 'deletion', kind: 'error', message: progress.error });
      else news.dismiss('deletion');
      if (progress.status !== 'progress') reload();
    });
    // Other instances of the app tell of threads alone: the first one of a project they opened makes it known here, and what
    // else they did to the list shows when the reader comes back.
    api.on('thread:updated', ({ projectId }) => {
      if (this.#heardOf.has(projectId)) return;
      this.#heardOf.add(projectId);
      reload();
    });
    const atWork = new Set<string>();
    api.on('thread:updated', (thread) => {
      if (isAtWork(thread)) atWork.add(thread.id);
      else if (atWork.delete(thread.id)) this.lookAgain();
    });
    addEventListener('focus', reload);
  }

  async load(): Promise<void> {
    const projects = await this.#api.invoke('project:list');
    for (const { id } of projects) this.#heardOf.add(id);
    this.#show(projects);
    // A disk that is slow to answer holds up no list.
    this.lookAgain();
  }

  /** For whoever may have left a folder on another branch, or in another place. */
  lookAgain(): void {
    // A terminal tells more often than a slow disk answers.
    void this.#looks.runAnew('folders', () => Promise.all([this.readBranches(), this.lookForFolders()]));
  }

  get(id: string): Project | undefined {
    return this.list.get()?.find((project) => project.id === id);
  }

  /** Answers nothing when the reader changed their mind. */
  pickFolder(): Promise<string | null | undefined> {
    return this.#notices.attempt(() => this.#api.invoke('dialog:pickFolder'));
  }

  async open(path: string, machine?: MachineOfProject): Promise<Project | undefined> {
    return this.#notices.attempt(async () => {
      const place = { path, ...(machine && { source: 'ssh' as const, ...machine }) };
      const project =
        (machine && this.list.get()?.find((each) => each.vantleId === machine.vantleId && each.path === path)) ??
        (await this.#api.invoke('project:findByPath', path, machine?.host)) ??
        (await this.#api.invoke('project:create', { name: folderName(path), ...place }));
      // The machine may have another address by now, or was removed and added again.
      if (machine && (project.vantleId !== machine.vantleId || project.host !== machine.host)) {
        // First, so that opening it once more goes on where this was cut short.
        await this.#followMachine(project, machine.vantleId);
        await this.#api.invoke('project:update', project.id, machine);
      }
      await this.load();
      if (!this.get(project.id)) {
        // Only the archive keeps a folder's project out of the list.
        await this.#api.invoke('archive:set', 'project', project.id, false);
        await this.load();
      }
      return project;
    });
  }

  /** The threads that worked on a machine which was removed go on where their project is found again. */
  async #followMachine({ id: projectId, vantleId: former }: Project, vantleId: string): Promise<void> {
    const { vantles } = await this.#api.invoke('vantle:getState');
    if (!former || vantles.some(({ id }) => id === former)) return;
    for (const { id, settings } of await this.#api.invoke('thread:list', projectId)) {
      if (settings?.vantleId !== former) continue;
      await this.#notices.attempt(() =>
        this.#api.invoke('vantle:selectThread', projectId, id, vantleId, settings.vantlePath),
      );
    }
  }

  /** The projects among which this one can change its place. */
  around(project: Project): Project[] {
    return (this.list.get() ?? []).filter((each) => Boolean(each.pinned) === Boolean(project.pinned));
  }

  /** Moves a project up or down among its like. */
  step(project: Project, by: 1 | -1): Promise<void> {
    const projects = this.around(project);
    const at = projects.findIndex(({ id }) => id === project.id);
    const to = at + by;
    return to < 0 || to >= projects.length
      ? Promise.resolve()
      : this.sort(projects.toSpliced(at, 1).toSpliced(to, 0, project));
  }

  /** Gives the pinned projects, or the others, a new order. The list shows it at once. */
  async sort(projects: readonly Project[]): Promise<void> {
    const before = this.list.get() ?? [];
    const others = before.filter(({ id }) => !projects.some((project) => project.id === id));
    this.#show([...projects, ...others]);
    const sorted = await this.#notices.attempt(() =>
      this.#api.invoke(
        'project:reorder',
        (this.list.get() ?? []).map(({ id }) => id),
      ),
    );
    if (!sorted) this.list.set(before);
  }

  async change(id: string, patch: UpdateProjectInput): Promise<void> {
    await this.#notices.attempt(() => this.update(id, patch));
  }

  /** Fails with the reason. */
  async update(id: string, patch: UpdateProjectInput): Promise<void> {
    this.#put(await this.#api.invoke('project:update', id, patch));
    if (patch.path) await Promise.all([this.lookForFolders(), this.readBranches()]);
  }

  /** Asks where the folder lies now. */
  async findAgain(id: string): Promise<void> {
    const path = await this.pickFolder();
    if (path) await this.change(id, { path });
  }

  /** `picture` is a WebP image that takes the place of any other icon, null takes such an image away. Fails with the reason. */
  async changeLook(
    id: string,
    look: Pick<UpdateProjectInput, 'color' | 'iconType' | 'customSvg'>,
    picture?: Uint8Array | null,
  ): Promise<void> {
    let project = await this.#api.invoke('project:update', id, look);
    if (picture) project = await this.#api.invoke('project:setIcon', id, { data: picture });
    else if (picture === null && project.icon) project = await this.#api.invoke('project:clearIcon', id);
    this.#put(project);
  }

  async loadPicture({ id, icon }: Project): Promise<void> {
    const key = `${id}/${icon}`;
    if (!icon || this.pictures.get().has(key)) return;
    this.pictures.update((pictures) => new Map(pictures).set(key, ''));
    // A project without its picture still has its colour.
    const picture = await this.#api.invoke('project:getIcon', id).catch(() => null);
    if (picture) this.pictures.update((pictures) => new Map(pictures).set(key, picture));
  }

  async setPinned(id: string, pinned: boolean): Promise<void> {
    await this.#notices.attempt(async () => {
      await this.#api.invoke('project:setPinned', id, pinned);
      await this.load();
    });
  }

  /** `worktrees` confirms that the project's work trees may go; without them nothing does. Fails with the reason. */
  async delete(id: string, withFolder: boolean, worktrees: string | undefined): Promise<void> {
    await this.#api.invoke('project:delete', id, withFolder, worktrees);
    this.list.update((list) => list?.filter((project) => project.id !== id) ?? null);
  }

  async archive(id: string): Promise<void> {
    const told = `“${this.get(id)?.name ?? 'The project'}” is archived with its threads.`;
    const restore = () => this.#notices.attempt(() => this.#api.invoke('archive:set', 'project', id, false));
    if (await archive(this.#api, this.#notices, { kind: 'project', id, told }, restore))
      this.list.update((list) => list?.filter((project) => project.id !== id) ?? null);
  }

  async readBranches(): Promise<void> {
    const branches = await this.#api.invoke('project:listBranches').catch(() => ({}));
    this.branches.set(
      new Map(Object.entries(branches).map(([id, branch]) => [id, branch === 'HEAD' ? DETACHED_HEAD : branch])),
    );
  }

  /** Also for whoever could not use a project's folder, and wants to know whether it is still there. */
  async lookForFolders(): Promise<void> {
    const missing = await this.#api.invoke('project:listMissing').catch(() => undefined);
    if (!missing) return;
    const before = this.missing.get();
    if (missing.length !== before.size || missing.some((id) => !before.has(id))) this.missing.set(new Set(missing));
  }

  #show(projects: readonly Project[]): void {
    this.list.set(
      projects
        .filter((project) => !project.hidden)
        .sort((a, b) => Number(Boolean(b.pinned)) - Number(Boolean(a.pinned))),
    );
  }

  #put(project: Project): void {
    this.list.update((list) => list?.map((each) => (each.id === project.id ? project : each)) ?? null);
  }
}

function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1)?.slice(0, 120) ?? path.slice(0, 120);
}
