import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import type { Stats } from 'node:fs';
import { join, resolve } from 'node:path';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../lib/types/project.ts';
import type { Project } from '../../../lib/types/project.ts';
import { isInside } from '../../base/contained-path.ts';
import { isMissingPathError, scopedKey, validateEntryName, validateRelativePath } from './project-files-paths.ts';

/** Answers the folder that a thread works in. */
export interface ThreadWorkspaceLookup {
  resolve(threadId: string): string | Promise<string>;
}

export interface ThreadWorkspaceLookups {
  chatWorkspace?: ThreadWorkspaceLookup;
  assistant?: ThreadWorkspaceLookup;
  browser?: ThreadWorkspaceLookup;
}

export interface ProjectFolders {
  getProject(projectId: string): Promise<Project | null | undefined>;
}

export interface ScopeFolders {
  resolveCompatibilityRoot(projectId: string, scopeBucketId: string): Promise<string | null | undefined>;
}

export interface ResolvedEntry {
  absolutePath: string;
  kind: 'file' | 'directory';
}

export interface NewEntryPath {
  absolutePath: string;
  relativePath: string;
}

/** Finding a scope's folder asks git. */
const REMEMBERED_MS = 10_000;
const ESCAPES = 'Project file path escapes the project root';
const SPECIAL = 'Project path is not a regular file or directory';

/** The hidden containers, whose threads each have a folder of their own. */
export function usesThreadWorkspaceMount(projectId: string): boolean {
  return projectId === INBOX_PROJECT_ID || projectId === ASSISTANT_SPACE_ID || projectId === GLOBAL_BROWSER_PROJECT_ID;
}

/** Turns what a page names into a place on disk, or refuses it. */
export class ProjectFilesRootResolver {
  readonly #projects: ProjectFolders;
  readonly #scopeRoots: ScopeFolders;
  readonly #threadWorkspaces: ThreadWorkspaceLookups;
  /** Kept from the moment they are looked for, so that what is forgotten meanwhile stays forgotten. */
  readonly #projectRoots = new Map<string, { root: Promise<string>; until: number }>();

  constructor(projects: ProjectFolders, scopeRoots: ScopeFolders, threadWorkspaces: ThreadWorkspaceLookups = {}) {
    this.#projects = projects;
    this.#scopeRoots = scopeRoots;
    this.#threadWorkspaces = threadWorkspaces;
  }

  /** The canonical folder of a thread's workspace, of a scope, or of the project. */
  async projectRoot(projectId: string, scopeBucketId?: string, threadId?: string): Promise<string> {
    const workspace = threadId ? this.#workspaceOf(projectId) : undefined;
    // Never remembered: a thread may be bound to another folder.
    if (threadId && workspace)
      return canonicalFolder(await workspace.resolve(threadId), 'Thread workspace root is not a directory');
    const key = scopedKey(projectId, scopeBucketId);
    const known = this.#projectRoots.get(key);
    if (known && known.until > performance.now()) return known.root;
    const root = this.#findRoot(projectId, scopeBucketId);
    this.#projectRoots.set(key, { root, until: performance.now() + REMEMBERED_MS });
    return root.catch((error: unknown) => {
      if (this.#projectRoots.get(key)?.root === root) this.#projectRoots.delete(key);
      throw error;
    });
  }

  /** The same for a change, which looks anew: another instance may have given the scope another folder. */
  rootForChange(projectId: string, scopeBucketId?: string, threadId?: string): Promise<string> {
    this.#projectRoots.delete(scopedKey(projectId, scopeBucketId));
    return this.projectRoot(projectId, scopeBucketId, threadId);
  }

  /** After a project moved, or a scope changed its checkout: a remembered root would read and save in the old folder. */
  forgetRoots(projectId: string): void {
    for (const key of this.#projectRoots.keys()) {
      if (key === projectId || key.startsWith(`${projectId}::`)) this.#projectRoots.delete(key);
    }
  }

  /** Follows links that stay inside the root; the empty path names the root where a folder is expected. */
  async resolveExistingPath(root: string, relativePath: string, expectDirectory: boolean): Promise<string> {
    const path = insidePath(root, validateRelativePath(relativePath, expectDirectory));
    const info = await stat(path);
    if (expectDirectory && !info.isDirectory()) throw new Error('Project file path is not a directory');
    if (!expectDirectory && !info.isFile()) throw new Error('Project file path is not a regular file');
    return canonicalInside(root, path);
  }

  /** By default no segment may be a link, so that a change never reaches a link's target. */
  async resolveExistingEntry(
    root: string,
    relativePath: string,
    { followSymlinks = false } = {},
  ): Promise<ResolvedEntry> {
    const segments = validateRelativePath(relativePath);
    if (followSymlinks) return this.#resolveFollowedEntry(root, segments, relativePath);
    let info: Stats | undefined;
    for (const prefix of prefixes(root, segments)) {
      info = await lstat(prefix);
      if (info.isSymbolicLink()) throw new Error('Symbolic links are not available in the sidebar');
    }
    return { absolutePath: await canonicalInside(root, insidePath(root, segments)), kind: kindOf(info) };
  }

  async #resolveFollowedEntry(root: string, segments: readonly string[], relativePath: string): Promise<ResolvedEntry> {
    const path = insidePath(root, segments);
    const kind = kindOf(
      await stat(path).catch(async (cause: unknown) => {
        if (await this.#hasBrokenSymbolicLinkSegment(root, segments))
          throw new Error(`Project symbolic link is broken: ${relativePath}`, { cause });
        if (isMissingPathError(cause)) throw new Error(`Project path does not exist: ${relativePath}`, { cause });
        throw cause;
      }),
    );
    const absolutePath = await realpath(path).catch((cause: unknown) => {
      const problem = isMissingPathError(cause) ? 'no longer resolves to an entry' : 'could not be resolved';
      throw new Error(`Project path ${problem}: ${relativePath}`, { cause });
    });
    if (!isInside(root, absolutePath))
      throw new Error(`Project symbolic link resolves outside the project root: ${relativePath}`);
    return { absolutePath, kind };
  }

  async #hasBrokenSymbolicLinkSegment(root: string, segments: readonly string[]): Promise<boolean> {
    for (const prefix of prefixes(root, segments)) {
      const info = await lstat(prefix).catch(() => undefined);
      if (!info) return false;
      if (info.isSymbolicLink() && !(await stat(prefix).catch(() => undefined))) return true;
    }
    return false;
  }

  /** Where a new entry goes, or one that leaves its old name; a name that is taken, even by a broken link, is refused. */
  async resolveNewPath(root: string, relativeDirectory: string, name: string, oldName?: string): Promise<NewEntryPath> {
    validateEntryName(name);
    const directory = relativeDirectory === '.' ? '' : relativeDirectory;
    const parent = await this.resolveExistingPath(root, directory, true);
    const relativePath = directory === '' ? name : `${directory}/${name}`;
    validateRelativePath(relativePath);
    const absolutePath = join(parent, name);
    if (!isInside(root, absolutePath)) throw new Error(ESCAPES);
    const taken = await lstat(absolutePath).catch((error: unknown) => {
      if (isMissingPathError(error)) return undefined;
      throw error;
    });
    // Two names that differ only in how an accent is stored look the same, and are one on other machines.
    const looksAlike = (each: string) => each !== oldName && each.normalize() === name.normalize();
    if (taken || (await readdir(parent)).some(looksAlike))
      throw new Error(`A file or directory named "${name}" already exists`);
    return { absolutePath, relativePath };
  }

  /** A folder carries what lies in it, so entries below another requested one are left out. */
  async resolveForDrag(
    projectId: string,
    relativePaths: readonly string[],
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<string[]> {
    const root = await this.projectRoot(projectId, scopeBucketId, threadId);
    const wanted = [...new Set(relativePaths)].filter(
      (path, _, all) => !all.some((other) => path.startsWith(`${other}/`)),
    );
    const resolved: string[] = [];
    for (const relativePath of wanted) {
      const path = insidePath(root, validateRelativePath(relativePath));
      kindOf(await stat(path));
      resolved.push(await canonicalInside(root, path));
    }
    return resolved;
  }

  async #findRoot(projectId: string, scopeBucketId?: string): Promise<string> {
    const folder = scopeBucketId
      ? await this.#scopeFolder(projectId, scopeBucketId)
      : await this.#projectFolder(projectId);
    return canonicalFolder(folder, 'Project root is not a directory');
  }

  #workspaceOf(projectId: string): ThreadWorkspaceLookup | undefined {
    switch (projectId) {
      case INBOX_PROJECT_ID:
        return this.#threadWorkspaces.chatWorkspace;
      case ASSISTANT_SPACE_ID:
        return this.#threadWorkspaces.assistant;
      case GLOBAL_BROWSER_PROJECT_ID:
        return this.#threadWorkspaces.browser;
      default:
        return undefined;
    }
  }

  async #scopeFolder(projectId: string, scopeBucketId: string): Promise<string> {
    const folder = await this.#scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId);
    if (!folder) throw new Error(`Scope root unavailable: ${projectId}:${scopeBucketId}`);
    return folder;
  }

  async #projectFolder(projectId: string): Promise<string> {
    const project = await this.#projects.getProject(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    if (project.source !== 'local') throw new Error('Sidebar file editing is not available for remote projects');
    if (project.path.trim() === '') throw new Error('This project does not have a local filesystem root');
    return resolve(project.path);
  }
}

async function canonicalFolder(path: string, notADirectory: string): Promise<string> {
  const folder = await realpath(path);
  if (!(await stat(folder)).isDirectory()) throw new Error(notADirectory);
  return folder;
}

function prefixes(root: string, segments: readonly string[]): string[] {
  return segments.map((_, index) => insidePath(root, segments.slice(0, index + 1)));
}

function insidePath(root: string, segments: readonly string[]): string {
  const path = join(root, ...segments);
  if (!isInside(root, path)) throw new Error(ESCAPES);
  return path;
}

async function canonicalInside(root: string, path: string): Promise<string> {
  const canonical = await realpath(path);
  if (!isInside(root, canonical)) throw new Error(ESCAPES);
  return canonical;
}

function kindOf(info: Stats | undefined): 'file' | 'directory' {
  if (info?.isDirectory()) return 'directory';
  if (info?.isFile()) return 'file';
  throw new Error(SPECIAL);
}
