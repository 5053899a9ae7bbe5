import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import type { CustomIconImage } from '../../lib/workspace/custom-icon.ts';
import { generateId } from '../../lib/ids.ts';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import {
  ASSISTANT_SPACE_ID,
  DEFAULT_PROJECT_THREAD_LIMIT,
  GLOBAL_BROWSER_PROJECT_ID,
  GLOBAL_BROWSER_THREAD_LIMIT,
  INBOX_PROJECT_ID,
} from '../../lib/types/project.ts';
import type { CreateProjectInput, Project, UpdateProjectInput } from '../../lib/types/project.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import type { ProjectDatabase } from '../database/repositories/project-repo.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { isFolder } from '../base/stored-files.ts';
import { gitFolderAround } from '../git/git-folder.ts';
import type { RepositoryService } from '../git/repository-service.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import { readIconDataUrl, removeIconFile, storeCustomIconFile, storeIconFile } from './project-icon-files.ts';
import { ensureProjectScratchSpace, isProjectBare } from './project-scratch-space.ts';

export interface ProjectManagerOptions {
  configRoot: string;
  /** Finds and prepares icons off the main thread. */
  backgroundIo: BackgroundIo;
}

const CONTAINERS = {
  [INBOX_PROJECT_ID]: { name: 'Chats', threadLimit: 200 },
  [ASSISTANT_SPACE_ID]: { name: 'Assistant', threadLimit: 500 },
  [GLOBAL_BROWSER_PROJECT_ID]: { name: 'Browser', threadLimit: GLOBAL_BROWSER_THREAD_LIMIT },
} as const;

/** Both may have the same name, and only one of them the conversations that somebody looks for. */
const WAY_TO_FOLDER =
  '. This project can have that folder once the other one is deleted. If that is archived, bring it back first';

/** One that only rests is known at a later look. */
const DISK_PATIENCE_MS = 2_000;

/** Registers, finds and changes projects. */
export class ProjectManager {
  readonly #repo: ProjectRepo;
  readonly #options: ProjectManagerOptions;
  /** A disk that hangs, as one on a network that is gone, gets no second question about a folder before the first has its answer. */
  readonly #folders = new SingleFlight<boolean>();
  readonly #branches = new SingleFlight<string | undefined>();

  constructor(database: ProjectDatabase, options: ProjectManagerOptions) {
    this.#repo = new ProjectRepo(database);
    this.#options = options;
  }

  async createProject(input: CreateProjectInput): Promise<Project> {
    this.#refuseDuplicate(input);
    const now = Date.now();
    const project: Project = {
      id: generateId(),
      name: input.name,
      path: input.path ?? '',
      source: input.source ?? 'local',
      ...(input.host !== undefined && { host: input.host }),
      ...(input.vantleId !== undefined && { vantleId: input.vantleId }),
      providerId: input.providerId ?? '',
      workflowId: input.workflowId ?? 'default',
      threadLimit: input.threadLimit ?? DEFAULT_PROJECT_THREAD_LIMIT,
      ...(input.color !== undefined && { color: input.color }),
      ...(input.iconType !== undefined && { iconType: input.iconType }),
      changeTrackingMode: input.changeTrackingMode ?? 'manual',
      ...(input.hasDeployments && { hasDeployments: true as const }),
      createdAt: now,
      updatedAt: now,
    };
    if (hasFolderHere(project)) {
      await this.#scaffoldProjectScratchSpace(project.path);
      const icon = await this.#adoptIcon(project);
      if (icon) project.icon = icon;
    }
    if (!project.icon && !project.color) project.color = pickColorForSeed(project.name);
    // The folder may have been registered by another call while its icon was looked for.
    this.#refuseDuplicate(input);
    this.#repo.upsert(project);
    return project;
  }

  getProject(projectId: string): Promise<Project | undefined> {
    return this.#repo.getViaWorker(projectId);
  }

  findByPath(path: string): Project | undefined {
    return this.#repo.findByPath(path);
  }

  /**
   * Finds a folder also when it is named through a link, with relative segments or a trailing separator; on another
   * machine only by the name it has there. An archived project still owns its folder.
   */
  async findByCanonicalPath(path: unknown, host?: unknown): Promise<Project | null> {
    const wanted = typeof path === 'string' ? path.trim() : '';
    if (wanted === '') return null;
    if (typeof host === 'string') return this.#repo.findByPath(wanted, host) ?? null;
    const exact = this.#repo.findByPath(wanted);
    if (exact) return exact;
    const canonical = await realpath(wanted).catch(() => null);
    if (canonical === null) return null;
    for (const project of this.#repo.listLocal())
      if (project.path === canonical || (await realpath(project.path).catch(() => null)) === canonical) return project;
    return null;
  }

  /** Whose files lie in this folder or below, archived ones too. That of the folder itself comes first. */
  async listProjectsIn(folder: string): Promise<Project[]> {
    const root = await canonicalPath(folder);
    const found: { project: Project; place: string }[] = [];
    for (const project of this.#repo.listLocal()) {
      const place = await canonicalPath(project.path).catch(() => project.path);
      if (isInside(root, place)) found.push({ project, place });
    }
    return found.toSorted((left, right) => left.place.length - right.place.length).map(({ project }) => project);
  }

  /** Whose files the repository of this checkout has. Other projects in there may have one of their own. */
  async findByRepository(checkout: string): Promise<Project | undefined> {
    const repository = await gitFolderAround(checkout);
    for (const project of await this.listProjectsIn(checkout))
      if ((await gitFolderAround(project.path)) === repository) return project;
    return undefined;
  }

  /** The home of standalone chats. */
  ensureInboxProject(): Promise<Project> {
    return this.#ensureContainer(INBOX_PROJECT_ID);
  }

  /** The home of assistant tasks and their runs. */
  ensureAssistantSpace(): Promise<Project> {
    return this.#ensureContainer(ASSISTANT_SPACE_ID);
  }

  /** The home of the global browser's conversations. */
  async ensureGlobalBrowserSpace(): Promise<Project> {
    const space = await this.#ensureContainer(GLOBAL_BROWSER_PROJECT_ID);
    if (space.threadLimit === GLOBAL_BROWSER_THREAD_LIMIT) return space;
    return this.#change(space.id, (stored) => ({ ...stored, threadLimit: GLOBAL_BROWSER_THREAD_LIMIT }));
  }

  listProjects(): Project[] {
    return this.#repo.list();
  }

  /** Whose folder is not where it was: it was moved, renamed or deleted, or its disk is away. */
  async listMissing(): Promise<string[]> {
    const local = this.#repo.list().filter(hasFolderHere);
    const found = await Promise.all(local.map(({ path }) => soon(this.#folders.runAnew(path, () => isFolder(path)))));
    return local.filter((_, at) => found[at] === false).map(({ id }) => id);
  }

  /** What each project's folder has checked out, without those that have no repository. */
  async listBranches(repositories: Pick<RepositoryService, 'getCurrentBranch'>): Promise<Record<string, string>> {
    const branches: Record<string, string> = {};
    // One after the other: they are many, and what the user does meanwhile goes first.
    for (const { id, path } of this.#repo.list().filter(hasFolderHere)) {
      const branch = await soon(this.#branches.runAnew(path, () => repositories.getCurrentBranch(path)));
      if (branch) branches[id] = branch;
    }
    return branches;
  }

  /** Positions equal the index in the given list, also when it names projects that are gone. */
  reorderProjects(orderedIds: readonly string[]): Project[] {
    const updatedAt = Date.now();
    return orderedIds.flatMap((id, sortOrder) => {
      const project = this.#repo.get(id);
      if (!project) return [];
      this.#repo.setSortOrder(id, sortOrder);
      return [{ ...project, sortOrder, updatedAt }];
    });
  }

  async setPinned(projectId: string, pinned?: boolean): Promise<Project> {
    return this.#change(projectId, (stored) => {
      const { pinned: _, ...project } = stored;
      return { ...project, ...(pinned && { pinned: true as const }) };
    });
  }

  /** Writes only a change, so that repeated checks never touch the row. */
  async setHasDeployments(projectId: string, value: boolean): Promise<Project> {
    const project = await this.#require(projectId);
    if (Boolean(project.hasDeployments) === value) return project;
    return this.#change(projectId, (stored) => {
      const { hasDeployments: _, ...rest } = stored;
      return { ...rest, ...(value && { hasDeployments: true as const }) };
    });
  }

  async updateProject(projectId: string, input: UpdateProjectInput): Promise<Project> {
    const { path: before } = await this.#require(projectId);
    const project = this.#change(projectId, (stored) => updated(stored, input));
    // A disk that is away is known by its bare place.
    if (hasFolderHere(project) && (project.path !== before || !(await isProjectBare(project.path))))
      await this.#scaffoldProjectScratchSpace(project.path);
    return project;
  }

  /** A project works without its scratch folder; the next update tries again. */
  async #scaffoldProjectScratchSpace(projectPath: string): Promise<void> {
    await ensureProjectScratchSpace(projectPath).catch(() => {});
  }

  /** Removes the row alone; its threads follow by the foreign key. */
  deleteProject(projectId: string): void {
    this.#repo.delete(projectId);
  }

  async detectIcon(projectPath: string): Promise<string | null> {
    return this.#options.backgroundIo({ kind: 'project-icon', projectPath }).catch(() => null);
  }

  async setIcon(projectId: string, image: CustomIconImage): Promise<Project> {
    const stored = await this.#require(projectId);
    const icon = await storeCustomIconFile(this.#iconFolder(projectId), image);
    const project = this.#change(projectId, (now) => ({ ...now, icon }));
    await this.#dropIconFile(stored);
    return project;
  }

  async clearIcon(projectId: string): Promise<Project> {
    const stored = await this.#require(projectId);
    const project = this.#change(projectId, ({ icon: _icon, ...rest }) => rest);
    await this.#dropIconFile(stored);
    return project;
  }

  async getIconDataUrl(projectId: string): Promise<string | null> {
    const project = await this.#repo.getViaWorker(projectId);
    if (!project?.icon) return null;
    return (await readIconDataUrl(this.#iconFolder(projectId), project.icon)) ?? null;
  }

  search(query: string, limit = 20): Project[] {
    return this.#repo.search(query, limit);
  }

  /** Fails where the project can't lie in the folder that it names now. */
  async checkNewFolder(project: Project): Promise<void> {
    if (hasFolderHere(project) && !(await isFolder(project.path)))
      throw new Error(`The folder ${project.path} is not there`);
    this.#refuseDuplicate(project, WAY_TO_FOLDER);
  }

  #refuseDuplicate(input: Pick<CreateProjectInput, 'hidden' | 'path' | 'source' | 'host'>, wayOut = ''): void {
    if (input.hidden || !input.path) return;
    const existing = this.#repo.findByPath(input.path, input.source === 'ssh' ? input.host : undefined);
    if (existing) throw new Error(`A project for "${input.path}" already exists (${existing.name})${wayOut}`);
  }

  async #adoptIcon(project: Project): Promise<string | undefined> {
    const detected = await this.detectIcon(project.path);
    if (!detected) return undefined;
    const prepare = (sourcePath: string) => this.#options.backgroundIo({ kind: 'prepare-icon', sourcePath });
    return storeIconFile(this.#iconFolder(project.id), detected, prepare).catch(() => undefined);
  }

  /** Once the record names it no more. A file that stays harms nobody and goes with the project. */
  async #dropIconFile({ id, icon }: Project): Promise<void> {
    if (icon) await removeIconFile(this.#iconFolder(id), icon).catch(() => {});
  }

  async #ensureContainer(id: keyof typeof CONTAINERS): Promise<Project> {
    const existing = await this.#repo.getViaWorker(id);
    if (existing) return existing;
    const now = Date.now();
    const container: Project = {
      ...CONTAINERS[id],
      id,
      path: '',
      source: 'local',
      providerId: '',
      workflowId: 'default',
      hidden: true,
      color: pickColorForSeed(id),
      changeTrackingMode: 'manual',
      createdAt: now,
      updatedAt: now,
    };
    this.#repo.upsert(container);
    return container;
  }

  async #require(projectId: string): Promise<Project> {
    const project = await this.#repo.getViaWorker(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    return project;
  }

  /** Of what is stored at this moment: another change may have come while this one was prepared. */
  #change(projectId: string, edit: (stored: Project) => Project): Project {
    const stored = this.#repo.get(projectId);
    if (!stored) throw new Error(`Project not found: ${projectId}`);
    const project = { ...edit(stored), updatedAt: Date.now() };
    this.#repo.upsert(project);
    return project;
  }

  #iconFolder(projectId: string): string {
    return join(this.#options.configRoot, 'projects', projectId);
  }
}

function updated(stored: Project, input: UpdateProjectInput): Project {
  const host = input.host ?? stored.host;
  const vantleId = input.vantleId ?? stored.vantleId;
  const { color, iconType, customSvg, ...kept } = stored;
  const look = {
    color: 'color' in input ? input.color : color,
    iconType: 'iconType' in input ? input.iconType : iconType,
    customSvg: 'customSvg' in input ? input.customSvg : customSvg,
  };
  return {
    ...kept,
    name: input.name ?? stored.name,
    path: input.path ?? stored.path,
    source: input.source ?? stored.source,
    ...(host !== undefined && { host }),
    ...(vantleId !== undefined && { vantleId }),
    providerId: input.providerId ?? stored.providerId,
    workflowId: input.workflowId ?? stored.workflowId,
    threadLimit: input.threadLimit ?? stored.threadLimit,
    changeTrackingMode: input.changeTrackingMode ?? stored.changeTrackingMode,
    ...(look.color != null && { color: look.color }),
    ...(look.iconType != null && { iconType: look.iconType }),
    ...(look.customSvg != null && { customSvg: look.customSvg }),
  };
}

/** Nothing is known of a folder that takes longer, and the others don't wait for it. */
function soon<T>(answer: Promise<T>): Promise<T | undefined> {
  return withTimeout(answer, DISK_PATIENCE_MS, 'The disk does not answer.').catch(() => undefined);
}
