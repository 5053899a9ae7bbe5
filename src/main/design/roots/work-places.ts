import { isAbsolute, join, relative, resolve } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { Project } from '../../../lib/types/project.ts';
import { isManagedScopeRoot, type ScopeBoard } from '../../../lib/types/scope.ts';
import type { AuthoredWorkKind, Thread } from '../../../lib/types/thread.ts';
import { resolveThreadBoundScope } from '../../../lib/workspace/bound-scope.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { isInside } from '../../base/contained-path.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import type { Database } from '../../database/database.ts';
import { ProjectRepo } from '../../database/repositories/project-repo.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { threadWorkspaceDirectory } from '../../threads/thread-workspaces.ts';
import { resolveServedFolder } from './served-folder.ts';
import type { WorkRootStore } from './work-roots.ts';

/** A checkout of a project, or a conversation's own folder, that holds designs and videos. */
export interface AuthoredWorkScope {
  path: string;
  /** A conversation's own folder. */
  appOwned: boolean;
  /** A checkout whose project tracks its changes with git. */
  gitMode: boolean;
  assistantId: string | null;
}

/** A folder or file that was named, and where it is. */
export interface AuthoredWorkPlacement {
  root: AuthoredWorkScope;
  absolute: string;
  /** To the root, with forward slashes. */
  relative: string;
  /** How answers and records name it: relative in the first root, absolute in any other. */
  display: string;
}

export interface WorkOwner {
  projectId: string;
  threadId?: string | undefined;
}

export interface WorkPlacesDependencies {
  configRoot: string;
  database: Database;
  workRoots: WorkRootStore;
  getBoard(projectId: string): Promise<ScopeBoard>;
  /** The folder of one of a project's scopes. */
  resolveScopeFolder(projectId: string, scopeBucketId: string): Promise<string | null>;
  now?: () => number;
}

/** A project on another machine, or one that is gone. */
export class NoWorkRoot extends Error {}

/** Finding out whether a worktree is sound asks git. */
const MANAGED_ROOTS_MS = 15_000;

/** Finds the folder or file that somebody means among all the places in which a project's or a conversation's work may lie. */
export class WorkPlaces {
  readonly #deps: WorkPlacesDependencies;
  readonly #projects: ProjectRepo;
  readonly #threads: ThreadRepo;
  readonly #now: () => number;
  readonly #managedRoots = new Map<string, { at: number; folders: Promise<string[]> }>();

  constructor(deps: WorkPlacesDependencies) {
    this.#deps = deps;
    this.#projects = new ProjectRepo(deps.database);
    this.#threads = new ThreadRepo(deps.database);
    this.#now = deps.now ?? Date.now;
  }

  /** The place that new work goes to. */
  async authoredWorkRoot({ projectId, threadId }: WorkOwner): Promise<AuthoredWorkScope> {
    const project = await this.#projects.getViaWorker(projectId);
    if (hasFolderHere(project)) return scopeOf(project);
    return this.#workspaceOf(projectId, threadId, await this.#thread(threadId));
  }

  /** Every place, the one that new work goes to first. */
  async authoredWorkRoots(owner: WorkOwner): Promise<AuthoredWorkScope[]> {
    const first = await this.authoredWorkRoot(owner);
    const bound = resolveThreadBoundScope(await this.#thread(owner.threadId));
    const projectId = bound?.projectId ?? (first.appOwned ? undefined : owner.projectId);
    const project = projectId === undefined ? undefined : await this.#projects.getViaWorker(projectId);
    if (!hasFolderHere(project)) return [first];
    const checkout = { ...scopeOf(project), assistantId: first.assistantId };
    const folders = [project.path, ...(await this.#managedScopeRoots(project.id))];
    const others = [...new Set(folders)].filter((path) => path !== first.path);
    return [first, ...others.map((path) => ({ ...checkout, path }))];
  }

  /** The project's own worktrees. One that can't be used is left out. */
  #managedScopeRoots(projectId: string): Promise<string[]> {
    const known = this.#managedRoots.get(projectId);
    if (known && this.#now() - known.at < MANAGED_ROOTS_MS) return known.folders;
    const folders = this.#findManagedRoots(projectId).catch(() => []);
    this.#managedRoots.set(projectId, { at: this.#now(), folders });
    return folders;
  }

  /** A folder of the kind by the name that a page or an agent has for it. It need not exist. */
  async find(owner: WorkOwner, kind: AuthoredWorkKind, directory: unknown): Promise<AuthoredWorkPlacement> {
    const roots = await this.authoredWorkRoots(owner);
    const defaultRoot = this.#deps.workRoots.currentWorkRoot(kind, owner.projectId);
    const placement = resolveAuthoredWork(roots, directory, defaultRoot);
    return (await withExistingRoot(roots, placement)) ?? placement;
  }

  async findFile(owner: WorkOwner, file: unknown): Promise<AuthoredWorkPlacement> {
    const roots = await this.authoredWorkRoots(owner);
    const name = slashName(file);
    const outside = 'This file is outside every folder this project owns';
    if (name === '') throw new Error('A file is required');
    if (isAbsolute(name)) return placeAbsolute(roots, name, outside);
    const [first] = roots;
    if (!first) throw new Error('This project has no folder for authored work');
    const absolute = resolve(first.path, name);
    if (!isInside(first.path, absolute)) throw new Error(outside);
    const placement = { root: first, absolute, relative: relativeTo(first, absolute), display: name };
    return (await withExistingRoot(roots, placement)) ?? placement;
  }

  async #thread(threadId: string | undefined): Promise<Thread | undefined> {
    return threadId ? this.#threads.getViaWorker(threadId).catch(() => undefined) : undefined;
  }

  #workspaceOf(projectId: string, threadId: string | undefined, thread: Thread | undefined): AuthoredWorkScope {
    const assistantId = thread?.assistantId;
    const workspace =
      threadId &&
      threadWorkspaceDirectory({ projectId, id: threadId, ...(assistantId !== undefined && { assistantId }) });
    if (!workspace) throw new NoWorkRoot(`Project ${projectId} has no local filesystem root`);
    return {
      path: join(this.#deps.configRoot, workspace),
      appOwned: true,
      gitMode: false,
      assistantId: assistantId ?? null,
    };
  }

  async #findManagedRoots(projectId: string): Promise<string[]> {
    const { buckets } = await this.#deps.getBoard(projectId);
    const folders: string[] = [];
    for (const { id, root } of buckets) {
      if (!isManagedScopeRoot(root)) continue;
      const folder = await this.#deps.resolveScopeFolder(projectId, id).catch(() => null);
      if (folder) folders.push(folder);
    }
    return folders;
  }
}

/** By its text alone. */
export function resolveAuthoredWork(
  roots: readonly AuthoredWorkScope[],
  directory: unknown,
  defaultRoot: string,
): AuthoredWorkPlacement {
  const [first] = roots;
  if (!first) throw new Error('This project has no folder for authored work');
  const name = slashName(directory);
  if (isAbsolute(name))
    return placeAbsolute(roots, name, 'This folder is outside every folder this project writes work into');
  const { absolute, display } = resolveServedFolder(first.path, name, defaultRoot);
  return { root: first, absolute, relative: display, display };
}

/** In the first root that holds it: an agent names a folder alike in a worktree and in the project's checkout. */
async function withExistingRoot(
  roots: readonly AuthoredWorkScope[],
  placement: AuthoredWorkPlacement,
): Promise<AuthoredWorkPlacement | undefined> {
  if (await pathIsAccessible(placement.absolute)) return placement;
  if (isAbsolute(placement.display)) return undefined;
  for (const root of roots.slice(1)) {
    const absolute = resolve(root.path, placement.display);
    if (await pathIsAccessible(absolute))
      return { root, absolute, relative: relativeTo(root, absolute), display: toPosixPath(absolute) };
  }
  return undefined;
}

function placeAbsolute(roots: readonly AuthoredWorkScope[], name: string, refusal: string): AuthoredWorkPlacement {
  const absolute = resolve(name);
  const root = roots.find(({ path }) => isInside(path, absolute));
  if (!root) throw new Error(refusal);
  const inRoot = relativeTo(root, absolute);
  // One folder has one name, whichever way it was called by: records and history go by it.
  return { root, absolute, relative: inRoot, display: root === roots[0] ? inRoot : toPosixPath(absolute) };
}

function scopeOf({ path, changeTrackingMode }: Project): AuthoredWorkScope {
  return { path, appOwned: false, gitMode: changeTrackingMode === 'git', assistantId: null };
}

function slashName(name: unknown): string {
  return typeof name === 'string' ? toPosixPath(name.trim()) : '';
}

function relativeTo({ path }: AuthoredWorkScope, absolute: string): string {
  return toPosixPath(relative(path, absolute));
}
