/*
 * Reads, lists, measures, searches and changes the files of a tree that is named by a project and,
 * if need be, a scope or a thread. Nearly every call first asks the root resolver for the tree's
 * real folder and then has the relative path resolved below it, so that the disk work itself gets
 * absolute paths. Changes to a tree share one queue with pasting, importing and dropping, look up
 * the root once it is their turn, and mark the search index as outdated when entries came or
 * moved. The index is keyed by tree, and the helpers at the end turn a tree into its key and back.
 */
import { constants } from 'node:fs';
import { lstat, mkdir, open, realpath } from 'node:fs/promises';
import { basename, dirname, relative, sep } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/project.ts';
import type { Project } from '../../lib/types/project.ts';
import type {
  DirectorySize,
  ProjectFileEntry,
  ProjectFileInfo,
  ProjectFilesChange,
  ProjectReference,
  ProjectTextFile,
} from '../../lib/types/project-file.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { isInside } from '../base/contained-path.ts';
import { isFile } from '../base/stored-files.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import { resolveCitationPath } from './project-files/citation-paths.ts';
import { listSmallDirectory } from './project-files/directory-listing.ts';
import { measureDirectorySize, totalFileBytes } from './project-files/directory-size.ts';
import { scopedKey, threadKey } from './project-files/project-files-paths.ts';
import { ProjectFilesRootResolver, usesThreadWorkspaceMount } from './project-files/project-files-roots.ts';
import type { ProjectFolders, ScopeFolders, ThreadWorkspaceLookups } from './project-files/project-files-roots.ts';
import { moveEntry, ProjectFilesTransfer } from './project-files/project-files-transfer.ts';
import { readResolvedText, writeResolvedText } from './project-files/project-text-files.ts';

/** Finds files by name in a tree. */
export interface ProjectFileSearch {
  /**
   * `key` names the tree's index, as `treeKey` builds it, while `root` is the folder to read. The
   * two are separate because a tree keeps its key when its folder moves.
   */
  search(
    key: string,
    root: string,
    query: string,
    category: 'all' | 'rules',
    projectName?: string,
  ): Promise<ProjectFileEntry[]>;
  /** Never rejects. */
  prewarm(key: string, root: string): Promise<void>;
  /**
   * `invalidateProject` calls this without asking whether the key has an index, so an unknown key
   * must be accepted.
   */
  invalidate(key: string): void;
  /**
   * The keys must keep the form that `treeKey` gives them: `invalidateProject` and
   * `disposeProject` pick out a project's trees by their beginning.
   */
  indexKeys(): readonly string[];
  dispose(key: string): void;
}

/** A file as it lies on the machine that a thread runs on. */
export interface RemoteFile {
  size: number;
  /** The next bytes; none mean that the file changed meanwhile. */
  read(offset: number): Promise<Uint8Array>;
}

export interface ProjectFilesOptions {
  /**
   * `listProjects` serves `findProjectOwner`, which starts from a file and has no project id to
   * ask for.
   */
  projects: ProjectFolders & { listProjects(): readonly Project[] };
  backgroundIo: BackgroundIo;
  scopeRoots: ScopeFolders;
  threadWorkspaces?: ThreadWorkspaceLookups;
  /** Without it files are listed but not searched. */
  fileIndex?: ProjectFileSearch;
}

/**
 * Windows doesn't have this flag; 0 leaves the other flags as they are when they are combined.
 */
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;

/**
 * The files of a project, of a scope's checkout or of a thread's workspace, as the file tree and its editor use them.
 * Entries are named by paths relative to their tree.
 */
export class ProjectFilesService {
  readonly #roots: ProjectFilesRootResolver;
  /** Answers nothing when the thread's files are local. */
  remoteFileReader?: (projectId: string, threadId: string, relativePath: string) => Promise<RemoteFile | undefined>;
  /** What a file below a root held at a time, where a turn has changed it since. */
  contentAt?: (projectId: string, root: string, path: string, time: number) => Promise<Uint8Array | undefined>;
  readonly pasteEntry: ProjectFilesTransfer['pasteEntry'];
  readonly importPaths: ProjectFilesTransfer['importPaths'];
  readonly dropPaths: ProjectFilesTransfer['dropPaths'];
  readonly #options: ProjectFilesOptions;
  /**
   * Has a single key for all changes, whatever their project, so a rename and a save never
   * overlap.
   */
  readonly #mutations = new KeyedQueue();
  /**
   * Keyed by the file as the caller named it. Saves by absolute path use this queue alone.
   */
  readonly #writes = new KeyedQueue();

  constructor(options: ProjectFilesOptions) {
    this.#options = options;
    this.#roots = new ProjectFilesRootResolver(options.projects, options.scopeRoots, options.threadWorkspaces);
    const transfer = new ProjectFilesTransfer({
      roots: this.#roots,
      // The transfer's changes wait in the same queue as the ones made here. With a queue of its
      // own, a paste could run in the middle of a rename.
      runExclusive: (operation) => this.#runMutationExclusive(operation),
      invalidate: (...tree) => this.invalidateProject(...tree),
    });
    // Wrapped in functions so that the methods keep `transfer` as their `this` when a caller
    // passes them on.
    this.pasteEntry = (...args) => transfer.pasteEntry(...args);
    this.importPaths = (...args) => transfer.importPaths(...args);
    this.dropPaths = (...args) => transfer.dropPaths(...args);
  }

  async listDirectory(
    projectId: string,
    relativeDirectory: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry[]> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    const directory = await this.#roots.resolveExistingPath(root, relativeDirectory, true);
    const where = { root, directory, relativeDirectory };
    // A small folder is read right here. Where `listSmallDirectory` gives no answer, the same
    // request goes to the background.
    const entries =
      (await listSmallDirectory(where)) ?? (await this.#options.backgroundIo({ kind: 'list-directory', ...where }));
    // Whoever opens a tree will look for something in it, and wants to see it change.
    if (relativeDirectory === '')
      void this.#options.fileIndex?.prewarm(treeKey(projectId, scopeBucketId, threadId), root);
    // The index may still be warming up at this point. Nobody waits for it, which is fine because
    // `prewarm` never rejects.
    return entries;
  }

  async searchFiles(
    projectId: string,
    query: string,
    category: 'all' | 'rules',
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry[]> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    if (!this.#options.fileIndex) throw new Error('Files cannot be searched here');
    // The name goes along because `searchEntries` also looks for words in it. In a project named
    // `shop`, the query `shop readme` finds `readme.md`: the name gives `shop` 1 point, and the
    // file's beginning gives `readme` 8.
    const project = await this.#options.projects.getProject(projectId);
    return this.#options.fileIndex.search(
      treeKey(projectId, scopeBucketId, threadId),
      root,
      query,
      category,
      project?.name,
    );
  }

  /** Files came, went or moved. Without a scope, in any tree of the project. */
  invalidateProject(projectId: string, scopeBucketId?: string): void {
    const { fileIndex } = this.#options;
    if (!fileIndex) return;
    // With a scope, this one key is all that becomes outdated. Without one it is the project's own
    // tree, and the loop below adds its scopes and threads.
    fileIndex.invalidate(scopedKey(projectId, scopeBucketId));
    if (scopeBucketId) return;
    // The two colons keep apart projects whose ids begin alike: for `app`, the keys `app::s1` and
    // `app::thread:t1` match, `app2::s1` doesn't.
    for (const key of fileIndex.indexKeys()) if (key.startsWith(`${projectId}::`)) fileIndex.invalidate(key);
  }

  /**
   * To be called when a project's folder has moved or was replaced; otherwise a root that was
   * looked up before may still be used.
   */
  forgetRoots(projectId: string): void {
    this.#roots.forgetRoots(projectId);
  }

  disposeProject(projectId: string): void {
    this.#roots.forgetRoots(projectId);
    const { fileIndex } = this.#options;
    // Takes the project's own key and all that begin with its id and the colons. Unlike
    // `invalidateProject` it goes by the existing indexes alone, so it never touches a key without
    // one.
    for (const key of fileIndex?.indexKeys() ?? [])
      if (key === projectId || key.startsWith(`${projectId}::`)) fileIndex?.dispose(key);
  }

  /** Of the entry a link leads to. */
  async getInfo(
    projectId: string,
    relativePath: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileInfo> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    const { absolutePath, kind } = await this.#roots.resolveExistingEntry(root, relativePath, { followSymlinks: true });
    // `lstat` is enough here, since the path has already been followed to its end. The name and
    // path in the answer remain those that were asked for.
    const info = await lstat(absolutePath);
    return {
      name: lastSegment(relativePath),
      path: relativePath,
      absolutePath,
      kind,
      ...(kind === 'file' && { size: info.size }),
      createdAt: info.birthtimeMs,
      modifiedAt: info.mtimeMs,
      mode: info.mode,
    };
  }

  /** What a folder holds, or the size of a file. */
  async measure(
    projectId: string,
    relativePath: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<DirectorySize> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    // An empty path is the tree's root, which is no entry of the tree, so it is measured without
    // being looked up as one.
    if (relativePath === '') return measureDirectorySize(root);
    const { absolutePath, kind } = await this.#roots.resolveExistingEntry(root, relativePath, { followSymlinks: true });
    if (kind === 'directory') return measureDirectorySize(absolutePath);
    // A file is answered in the form of a folder's measure, so that callers need not tell the two
    // apart.
    return { bytes: await totalFileBytes([absolutePath]), files: 1, directories: 0, truncated: false };
  }

  async readText(
    projectId: string,
    relativePath: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectTextFile> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    // The text comes from the resolved file, but the answer carries the path as asked for. A file
    // read through `link` is thus still called `link` in the editor.
    return readResolvedText(await this.#roots.resolveExistingPath(root, relativePath, false), relativePath);
  }

  writeText(
    projectId: string,
    relativePath: string,
    content: string,
    expectedRevision: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectTextFile> {
    // Made from the path as given, so a link and its target have different keys. The queue for all
    // changes, entered first, keeps these two apart nevertheless.
    const key = [projectId, scopeBucketId ?? '', threadId ?? '', relativePath].join(':');
    return this.#runMutationExclusive(() =>
      this.#runWriteExclusive(key, async () => {
        // Looked up inside the queue, not before it: a change that ran in the meantime may have
        // moved what the path leads to.
        const root = await this.#roots.rootForChange(projectId, scopeBucketId, threadId);
        const target = await this.#roots.resolveExistingPath(root, relativePath, false);
        const parent = await realpath(dirname(target));
        // The new text is put into the target's folder, so that folder's real path must lie within
        // the root too, not just the path by which it was reached.
        if (!isInside(root, parent)) throw new Error('Project file path escapes the project root');
        // If the file no longer has the expected revision, this rejects. Of two saves that start
        // from the same text the second one fails, and its draft isn't written over the first.
        return writeResolvedText(target, relativePath, content, expectedRevision, parent);
      }),
    );
  }

  /** A single file whose path the caller has checked. */
  async readAbsoluteText(path: string): Promise<ProjectTextFile> {
    return readResolvedText(await realpath(path), path);
  }

  /**
   * Knows no project: no root limits the path, no index is told, and it doesn't wait for changes
   * in the trees. Saves to the same path wait for each other, and the revision is compared as in
   * `writeText`.
   */
  writeAbsoluteText(path: string, content: string, expectedRevision: string): Promise<ProjectTextFile> {
    return this.#runWriteExclusive(path, async () =>
      writeResolvedText(await realpath(path), path, content, expectedRevision),
    );
  }

  createFile(
    projectId: string,
    relativeDirectory: string,
    name: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry> {
    return this.#create(projectId, relativeDirectory, name, 'file', scopeBucketId, threadId);
  }

  createDirectory(
    projectId: string,
    relativeDirectory: string,
    name: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry> {
    return this.#create(projectId, relativeDirectory, name, 'directory', scopeBucketId, threadId);
  }

  renameEntry(
    projectId: string,
    relativePath: string,
    name: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry> {
    return this.#runMutationExclusive(async () => {
      const root = await this.#roots.rootForChange(projectId, scopeBucketId, threadId);
      // Links are not followed and are refused, so a rename can't reach an entry elsewhere by way
      // of one.
      const source = await this.#roots.resolveExistingEntry(root, relativePath);
      const end = relativePath.lastIndexOf('/');
      // For `docs/new.md`, `end` is 4, which gives `docs` and `new.md`. For `lib` it is -1: the
      // parent becomes the empty path of the root, and the name starts at 0.
      const [parent, oldName] = [relativePath.slice(0, Math.max(end, 0)), relativePath.slice(end + 1)];
      // The old name goes along so that the entry isn't in its own way when just the spelling
      // changes, such as the form of an accent.
      const target = await this.#roots.resolveNewPath(root, parent, name, oldName);
      const renamed = await moveEntry(source, target);
      // Follows the move, so that an index read anew finds the entry in its new place. If the move
      // fails, nothing has changed and the index stays as it is.
      this.invalidateProject(projectId, scopeBucketId);
      return renamed;
    });
  }

  async resolveForDrag(
    projectId: string,
    relativePaths: readonly string[],
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<string[]> {
    return this.#roots.resolveForDrag(projectId, relativePaths, scopeBucketId, threadId);
  }

  /** The entry itself, never what a link leads to. */
  async resolveForTrash(
    projectId: string,
    relativePath: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<string> {
    // Nothing is changed here, but the caller is about to, so the root is looked up as for a
    // change. The path is handed out without holding the queue.
    const root = await this.#roots.rootForChange(projectId, scopeBucketId, threadId);
    return (await this.#roots.resolveExistingEntry(root, relativePath)).absolutePath;
  }

  async resolveForExternalEditor(
    projectId: string,
    relativePath: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<string> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId, threadId);
    // Follows links, unlike `resolveForTrash`: the editor should open the file itself.
    return (await this.#roots.resolveExistingEntry(root, relativePath, { followSymlinks: true })).absolutePath;
  }

  resolveMountRoot(projectId: string, scopeBucketId?: string, threadId?: string): Promise<string> {
    return this.#roots.projectRoot(projectId, scopeBucketId, threadId);
  }

  ideRoot(projectId: string, scopeBucketId?: string, threadId?: string): Promise<string> {
    return this.#roots.projectRoot(projectId, scopeBucketId, threadId);
  }

  /** Only entries that the file tree shows can be named in a prompt. */
  async validatePromptReferences<Reference extends ProjectReference>(
    projectId: string,
    references: readonly Reference[],
    scopeBucketId?: string,
  ): Promise<Reference[]> {
    const root = await this.#roots.projectRoot(projectId, scopeBucketId);
    // One reference that doesn't hold rejects the whole call. Otherwise the answer keeps the order
    // of the references.
    return Promise.all(
      references.map(async (reference) => {
        // Links aren't followed, so a reference to one is refused even if it leads to a file of
        // the project.
        const { kind } = await this.#roots.resolveExistingEntry(root, reference.path);
        if (kind !== reference.kind)
          throw new Error(`Project reference kind does not match the path: ${reference.path}`);
        if (lastSegment(reference.path) !== reference.name)
          throw new Error(`Project reference name does not match the path: ${reference.path}`);
        // A copy, so further fields of the caller's reference come back with it.
        return { ...reference, kind };
      }),
    );
  }

  /** Which pieces of an agent's text name an entry of the tree. */
  async resolveCitationPaths(
    projectId: string,
    candidates: readonly string[],
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<Record<string, string | null>> {
    const project = await this.#options.projects.getProject(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    // A thread with a workspace of its own has a folder even when its project has none on this
    // machine.
    const hasFolder = (threadId && usesThreadWorkspaceMount(projectId)) || hasFolderHere(project);
    // An unknown project is an error, but a missing folder is not: `root` stays undefined, and
    // each candidate is then answered with null.
    const root = hasFolder
      ? await this.#roots.projectRoot(projectId, scopeBucketId, threadId).catch(() => undefined)
      : undefined;
    const answer = new Map<string, string | null>();
    // Candidates are pieces of free text and may repeat; the set has each looked up once.
    for (const candidate of new Set(candidates))
      answer.set(candidate, root === undefined ? null : await resolveCitationPath(root, candidate));
    // The detour over a map keeps odd candidates: assigned to a plain object, `__proto__` would
    // set its prototype, while `fromEntries` makes it an ordinary key.
    return Object.fromEntries(answer);
  }

  /** The project that holds a file; of nested projects the inner one. */
  async findProjectOwner(absolutePath: unknown): Promise<{ projectId: string; relativePath: string } | null> {
    if (typeof absolutePath !== 'string' || absolutePath === '' || absolutePath.includes('\0')) return null;
    // The file and the projects' folders are both compared by their real paths. A link in one
    // project thus counts for the project that its target lies in.
    const file = await realpath(absolutePath).catch(() => undefined);
    if (file === undefined || !(await isFile(file))) return null;
    let owner: { projectId: string; root: string } | undefined;
    for (const project of this.#options.projects.listProjects()) {
      if (project.id === INBOX_PROJECT_ID || !hasFolderHere(project)) continue;
      // A project whose folder is gone is passed over, so that it can't spoil the answer for the
      // others.
      const root = await realpath(project.path).catch(() => undefined);
      if (root === undefined || root === file || !isInside(root, file)) continue;
      // All roots that get here hold the file, so they lie within one another and the longest is
      // the innermost. For `/w/app/docs/guide.md`, `/w/app/docs` wins over `/w/app`, in whatever
      // order they are listed.
      if (!owner || root.length > owner.root.length) owner = { projectId: project.id, root };
    }
    // Windows separates with backslashes, whereas paths in a tree have slashes.
    return owner ? { projectId: owner.projectId, relativePath: relative(owner.root, file).split(sep).join('/') } : null;
  }

  #runWriteExclusive<T>(key: string, operation: () => Promise<T>): Promise<T> {
    return this.#writes.run(key, operation);
  }

  /** Changes run one at a time, in the order they came; reading never waits for them. */
  #runMutationExclusive<T>(operation: () => Promise<T>): Promise<T> {
    // The key is the same for all, which makes this one queue. An operation must not wait for
    // another change started from within it, since that one is queued behind it and neither would
    // end.
    return this.#mutations.run('files', operation);
  }

  #create(
    projectId: string,
    relativeDirectory: string,
    name: string,
    kind: 'file' | 'directory',
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry> {
    return this.#runMutationExclusive(async () => {
      const root = await this.#roots.rootForChange(projectId, scopeBucketId, threadId);
      // Refuses a name that is taken, also by a broken link or by the same name in another Unicode
      // form, which creating the entry alone might let through.
      const { absolutePath, relativePath } = await this.#roots.resolveNewPath(root, relativeDirectory, name);
      // Something may take the name after the check above. `mkdir` without `recursive` fails then,
      // and so does `O_EXCL` for a file, so nothing is replaced. A new file is empty, is closed at
      // once and can be read and written by its owner alone.
      if (kind === 'directory') await mkdir(absolutePath);
      else
        await (
          await open(absolutePath, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0o600)
        ).close();
      this.invalidateProject(projectId, scopeBucketId);
      return { name, path: relativePath, kind };
    });
  }
}

/** Threads of an ordinary project share its folder, and with it one list of its files. */
function treeKey(projectId: string, scopeBucketId?: string, threadId?: string): string {
  // The thread counts only where it has a workspace of its own. Elsewhere it is left out of the
  // key, and the scope decides.
  return threadId && usesThreadWorkspaceMount(projectId)
    ? threadKey(projectId, threadId)
    : scopedKey(projectId, scopeBucketId);
}

/** Which tree a key of the index stands for. */
export function treeOfKey(key: string): Pick<ProjectFilesChange, 'projectId' | 'scopeBucketId' | 'threadId'> {
  // Undoes `treeKey`: `p` is the project's own tree, `p::s1` its scope `s1`, and `p::thread:t1`
  // its thread `t1`. A scope whose id began with `thread:` would be taken for a thread, and
  // whatever follows a second pair of colons is dropped.
  const [projectId = '', place = ''] = key.split('::');
  if (place === '') return { projectId };
  return place.startsWith('thread:')
    ? { projectId, threadId: place.slice('thread:'.length) }
    : { projectId, scopeBucketId: place };
}

function lastSegment(path: string): string {
  return basename(path);
}
