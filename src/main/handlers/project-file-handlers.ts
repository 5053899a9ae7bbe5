/*
 * Lets pages browse, edit, move and preview files in a project, a scope's checkout or a thread's
 * workspace. Each handler turns its unknown arguments into checked ones, with `treeOf` for the
 * place, and leaves path resolution and most file work to `ProjectFilesService`. Changes to the
 * tree from here go through `byHand`, `moveByHand` or `recordUserFileSave`, so that they count as
 * the person's and not as an agent's. Moves are told apart from other changes because they carry a
 * file's history along. Deleted files are remembered in memory until they are brought back.
 */
import { basename, dirname, join } from 'node:path';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { FileTransferMode } from '../../lib/types/project-file.ts';
import { requireString, validateEntityId, validateStringList } from '../../lib/validation.ts';
import { mapConcurrent, mapInBatches } from '../../lib/async/work-queue.ts';
import type { PageContents, Shell } from '../../shell/index.ts';
import { changeByHand, moveByHand, type HandChangeRecorder } from '../checkpoints/changes-by-hand.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import { externalCitationPathExists } from '../editor/project-files/citation-paths.ts';
import type { ProjectFilesService } from '../editor/project-files-service.ts';
import { bringBack } from '../editor/system-trash.ts';
import { Logger } from '../base/logger.ts';
import { replaceFile } from '../base/replace-file.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

export interface ProjectFileHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle' | 'on'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  storage: { getConfig(): Promise<AppConfig> };
  privilegedIpc: Pick<PrivilegedIpcValidator, 'resolveScopedSource'>;
  projectFilesService: ProjectFilesService;
  /** Answers its place there, if it can be brought back. */
  moveToTrash(path: string): Promise<string | null>;
  /** Opens a file in the editor of this id, or with the desktop's own choice. */
  openInEditor(editorId: string, path: string): Promise<void>;
  /** A person's own save is never counted as a change of an agent that works there. */
  recordUserFileSave<T>(file: string, save: () => Promise<T>): Promise<T>;
  checkpointManager: HandChangeRecorder;
  /** Without it no files are put on the clipboard. */
  writeFilePathsToClipboard?: (paths: readonly string[], text: string) => Promise<void>;
  /** Serves a folder to the app's browser, at an address that ends in `/`. */
  directoryPreviewService: { open(directory: string): Promise<{ url: string }> };
}

/**
 * The order matters, since whole trees are spread into calls such as `resolveMountRoot`. With
 * scope and thread both undefined, the project alone decides the place.
 */
type Tree = [projectId: string, scopeBucketId: string | undefined, threadId: string | undefined];

/**
 * Lower case only, as Node's hex digests are; the same digest in capitals is refused.
 */
const REVISION = /^[0-9a-f]{64}$/;
/**
 * Matches `.htm`, `.html`, `.xhtm` and `.xhtml` in any case.
 */
const HTML_FILE = /\.x?html?$/i;
/**
 * Also bounds how many cited paths are checked and how many import sources are admitted at a time,
 * not only the clipboard lookups.
 */
const CLIPBOARD_BATCH = 8;

/** The file tree of a project, of a scope's checkout or of a thread's workspace, and the editor in it. */
export function registerProjectFileHandlers(context: ProjectFileHandlerContext): void {
  const { ipc, projectFilesService: files } = context;

  ipc.handle('projectFiles:list', (_event, project, directory, ...where) => {
    // The project id is split off because the service takes it first and the scope and thread
    // last, with the arguments of each method between them.
    const [projectId, ...tree] = treeOf(project, ...where);
    return files.listDirectory(projectId, requireString(directory, 'Project directory', true), ...tree);
  });
  ipc.handle('projectFiles:search', (_event, project, query, category, ...where) => {
    if (category !== 'all' && category !== 'rules')
      throw new TypeError('Project file search category must be all or rules');
    const [projectId, ...tree] = treeOf(project, ...where);
    return files.searchFiles(projectId, requireString(query, 'Project file search query', true), category, ...tree);
  });
  ipc.handle('projectFiles:getInfo', (_event, project, path, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    return files.getInfo(projectId, filePath(path), ...tree);
  });
  ipc.handle('projectFiles:measure', (_event, project, path, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    return files.measure(projectId, requireString(path, 'Project file path', true), ...tree);
  });
  ipc.handle('projectFiles:resolveCitations', (_event, project, candidates, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    return files.resolveCitationPaths(projectId, validateStringList(candidates, 'Cited paths'), ...tree);
  });
  ipc.handle('projectFiles:citationsExist', async (_event, _project, paths) => {
    // A path cited several times is looked up once. The answer is keyed by path, so nothing gets
    // lost.
    const cited = [...new Set(validateStringList(paths, 'Cited paths'))];
    return Object.fromEntries(
      await mapConcurrent(
        cited,
        CLIPBOARD_BATCH,
        async (path) => [path, await externalCitationPathExists(path)] as const,
      ),
    );
  });
  ipc.handle('projectFiles:findOwner', (_event, path) => files.findProjectOwner(path));

  registerEditing(context);
  registerTransfers(context);
  registerOutlets(context);
  registerDirectoryPreview(context);
}

function registerEditing(context: ProjectFileHandlerContext): void {
  const { ipc, shell, projectFilesService: files, moveToTrash, recordUserFileSave } = context;
  /** What the person moved there since the start. */
  const trashed = new Map<string, { place: string; from: string }>();
  // JSON keeps the parts apart and writes undefined as null: `src/main.ts` in project p gives
  // `["src/main.ts","p",null,null]`. The same path in a scope or thread gets a key of its own.
  const keyOf = (path: string, tree: Tree): string => JSON.stringify([path, ...tree]);
  ipc.handle('projectFiles:read', async (_event, project, path, ...where) => {
    // Invalid arguments are caught as well, so a page gets null for whatever cannot be read,
    // whether the file is missing or the path leads out of the project.
    try {
      const [projectId, ...tree] = treeOf(project, ...where);
      // The `await` is needed here: without it a rejected read would leave the function past the
      // `catch`.
      return await files.readText(projectId, filePath(path), ...tree);
    } catch {
      return null;
    }
  });
  ipc.handle('projectFiles:save', async (_event, project, path, content, revision, ...where) => {
    if (!REVISION.test(requireString(revision, 'Project file revision')))
      throw new TypeError('Project file revision must be a SHA-256 digest');
    const [projectId, ...tree] = treeOf(project, ...where);
    const relativePath = filePath(path);
    const text = requireString(content, 'Project file content', true);
    // The recorder wants the absolute path and runs the write itself, so it can tie the change to
    // the person. The revision goes along to `writeText`, which refuses to write when the file on
    // disk has changed since it was read.
    return recordUserFileSave(join(await files.resolveMountRoot(projectId, ...tree), relativePath), () =>
      files.writeText(projectId, relativePath, text, String(revision), ...tree),
    );
  });
  ipc.handle('projectFiles:saveAs', async (_event, project, path, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    // Read before the dialog opens: a path that cannot be read fails at once, and the copy holds
    // the content from that moment, not from when the person confirms.
    const { content } = await files.readText(projectId, filePath(path), ...tree);
    const destination = await shell.dialogs.showSave({
      title: 'Save file as',
      defaultPath: basename(filePath(path)),
      filters: [{ name: 'All Files', extensions: ['*'] }],
      ...dialogParent(shell.windows),
    });
    // The person cancelled; nothing was written.
    if (!destination) return null;
    await replaceFile(destination, content);
    return destination;
  });

  // Both channels take the same arguments and differ only in the service method. `as const` keeps
  // the method names literal, so that `files[create]` type-checks.
  for (const [channel, create] of [
    ['projectFiles:createFile', 'createFile'],
    ['projectFiles:createDirectory', 'createDirectory'],
  ] as const) {
    ipc.handle(channel, (_event, project, directory, name, ...where) => {
      const [projectId, ...tree] = treeOf(project, ...where);
      const into = requireString(directory, 'Project directory', true);
      const newName = requireString(name, 'File name', true);
      return byHand(
        context,
        [projectId, ...tree],
        () => files[create](projectId, into, newName, ...tree),
        ({ path }) => [path],
      );
    });
  }
  ipc.handle('projectFiles:rename', async (_event, project, path, name, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    const from = filePath(path);
    const newName = requireString(name, 'File name', true);
    const root = await files.resolveMountRoot(projectId, ...tree);
    // A rename goes through `moveByHand` and not `byHand`, so that what is known of the old path
    // follows the file to the new one.
    return moveByHand(context.checkpointManager, projectId, root, from, () =>
      files.renameEntry(projectId, from, newName, ...tree),
    );
  });
  ipc.handle('projectFiles:delete', async (_event, project, path, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    const gone = filePath(path);
    // Must come before the move: it resolves the entry inside the tree and throws for a path that
    // leads out of it. The result is also the place to which `bringBack` returns the file.
    const from = await files.resolveForTrash(projectId, gone, ...tree);
    const place = await byHand(
      context,
      [projectId, ...tree],
      () => moveToTrash(from),
      () => [gone],
    );
    // The trash works past the service, which must therefore be told that the tree changed. `tree`
    // has lost the project id here, so index 0 is the scope; in `bringBack` below the tuple is
    // whole and the scope is at index 1.
    files.invalidateProject(projectId, tree[0]);
    // A null place means that the entry cannot be brought back, so nothing is remembered and the
    // page gets false. A second deletion of the same path replaces the first, whose file stays in
    // the trash.
    if (place !== null) trashed.set(keyOf(gone, [projectId, ...tree]), { place, from });
    return place !== null;
  });
  ipc.handle('projectFiles:bringBack', async (_event, project, path, ...where) => {
    const tree = treeOf(project, ...where);
    const key = keyOf(filePath(path), tree);
    const entry = trashed.get(key);
    // The map lives only as long as the app runs, so after a restart even a file that is still in
    // the trash ends here.
    if (!entry) throw new Error('The trash of this computer has it, if it was not emptied.');
    await byHand(
      context,
      tree,
      () => bringBack(entry.place, entry.from),
      () => [filePath(path)],
    );
    // Forgotten only after success. When the old place is taken, `bringBack` throws, the entry
    // stays, and the person can try again once the name is free.
    trashed.delete(key);
    files.invalidateProject(tree[0], tree[1]);
  });
}

/** No agent that works in the same tree meanwhile is credited with it. */
async function byHand<T>(
  { projectFilesService, checkpointManager }: ProjectFileHandlerContext,
  tree: Tree,
  change: () => Promise<T>,
  entriesOf: (done: T) => readonly string[],
): Promise<T> {
  // The root is resolved while the arguments are evaluated, so before `change` runs. `entriesOf`
  // gets the result of the change, because a created or pasted entry's final path is known only
  // then.
  return changeByHand(
    checkpointManager,
    tree[0],
    await projectFilesService.resolveMountRoot(...tree),
    change,
    entriesOf,
  );
}

function registerTransfers(context: ProjectFileHandlerContext): void {
  const { ipc, privilegedIpc, projectFilesService: files } = context;
  const offerDragged = async (
    page: PageContents,
    project: unknown,
    paths: unknown,
    ...where: unknown[]
  ): Promise<void> => {
    const [projectId, ...tree] = treeOf(project, ...where);
    const dragged = await files.resolveForDrag(projectId, validateStringList(paths, 'Dragged paths'), ...tree);
    // An empty list would start a drag with nothing in it; the error ends up in the log through
    // the caller.
    if (dragged.length === 0) throw new Error('No files are available to drag');
    await page.offerFiles(dragged);
  };
  // This channel sends no reply, so a failure cannot reach the page and is logged instead.
  // `offerDragged` is async, which turns invalid arguments into rejections that the same `catch`
  // sees.
  ipc.on(
    'projectFiles:startDrag',
    ({ sender }, ...args) =>
      void offerDragged(sender, ...args).catch((error: unknown) =>
        Logger.error('Could not start native file drag', error),
      ),
  );
  ipc.handle(
    'projectFiles:paste',
    async (_event, fromProject, fromPath, toProject, toDirectory, mode, fromScope, toScope, fromThread, toThread) => {
      // Everything is validated before the first file is touched. The channel passes both scopes
      // and then both threads, so each tree is put together from arguments that are not
      // neighbours.
      const transferMode = transferModeOf(mode);
      const source = treeOf(fromProject, fromScope, fromThread);
      const destination = treeOf(toProject, toScope, toThread);
      const [sourceId, sourceScope, sourceThread] = source;
      const [destinationId, destinationScope, destinationThread] = destination;
      const from = requireString(fromPath, 'Source file path');
      const into = requireString(toDirectory, 'Destination directory', true);
      const paste = () =>
        files.pasteEntry(
          sourceId,
          from,
          destinationId,
          into,
          transferMode,
          sourceScope,
          destinationScope,
          sourceThread,
          destinationThread,
        );
      // Within one root a paste by moving is the same as a rename, and `moveByHand` keeps the
      // history. Equal project ids do not settle it, because two scopes of one project can have
      // different roots; hence the comparison.
      if (transferMode === 'move' && sourceId === destinationId) {
        const roots = await Promise.all([files.resolveMountRoot(...source), files.resolveMountRoot(...destination)]);
        if (roots[0] === roots[1]) return moveByHand(context.checkpointManager, sourceId, roots[0], from, paste);
      }
      // Between two roots a move changes both trees: the inner `byHand` accounts for the entry
      // that left the source, the outer one for the entry that arrived. A copy leaves the source
      // as it was, so only the destination is wrapped.
      return byHand(
        context,
        destination,
        transferMode === 'move' ? () => byHand(context, source, paste, () => [from]) : paste,
        ({ path }) => [path],
      );
    },
  );

  /** A page may bring in what the person chose or a project holds, and nothing else of the computer. */
  const admitted = (paths: unknown): Promise<string[]> =>
    mapConcurrent(validateStringList(paths, 'Source paths'), CLIPBOARD_BATCH, (path) =>
      privilegedIpc.resolveScopedSource(path),
    );
  ipc.handle('projectFiles:importPaths', async (_event, project, sources, directory, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    // Awaited before `byHand` starts, so a refused source stops the import before anything is
    // copied.
    const paths = await admitted(sources);
    const into = requireString(directory, 'Destination directory', true);
    return byHand(
      context,
      [projectId, ...tree],
      () => files.importPaths(projectId, paths, into, ...tree),
      (entries) => entries.map(({ path }) => path),
    );
  });
  ipc.handle('projectFiles:dropPaths', async (_event, project, sources, directory, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    const paths = await admitted(sources);
    const into = requireString(directory, 'Destination directory', true);
    // Only entries that came from elsewhere are reported here; those with `movedFrom` were already
    // in this tree and are handled as moves below.
    const dropped = await byHand(
      context,
      [projectId, ...tree],
      () => files.dropPaths(projectId, paths, into, ...tree),
      (entries) => entries.flatMap(({ entry, movedFrom }) => (movedFrom === undefined ? entry.path : [])),
    );
    const root = await files.resolveMountRoot(projectId, ...tree);
    // The files have moved by now, so the change handed over does nothing but return the entry.
    // `src/main.ts` dropped on `docs` is noted as a move to `docs/main.ts`. An entry dropped where
    // it already lies has equal paths and is skipped.
    for (const { entry, movedFrom } of dropped)
      if (movedFrom !== undefined && movedFrom !== entry.path)
        await moveByHand(context.checkpointManager, projectId, root, movedFrom, async () => entry);
    return dropped;
  });
}

/** Ways out of the app: other editors and the clipboard. */
function registerOutlets({
  ipc,
  storage,
  projectFilesService: files,
  openInEditor,
  writeFilePathsToClipboard,
}: ProjectFileHandlerContext): void {
  ipc.handle('projectFiles:openInEditor', async (_event, project, path, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    // Read on each call, so a newly chosen editor counts from the next file on.
    const { preferredEditor } = await storage.getConfig();
    await openInEditor(preferredEditor, await files.resolveForExternalEditor(projectId, filePath(path), ...tree));
  });
  // The channel does not exist at all without a clipboard writer. Whatever must be registered in
  // any case has to stand above this line.
  if (!writeFilePathsToClipboard) return;
  ipc.handle('projectFiles:copyToClipboard', async (_event, project, paths, text, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    // A path that cannot be resolved becomes undefined and is filtered out, so one deleted file
    // does not spoil the copy of the others. If none is left, the text is still written with an
    // empty list.
    const found = await mapInBatches(validateStringList(paths, 'Project file paths'), CLIPBOARD_BATCH, (path) =>
      files.getInfo(projectId, path, ...tree).then(
        (info) => info.absolutePath,
        () => undefined,
      ),
    );
    await writeFilePathsToClipboard(
      found.filter((path) => path !== undefined),
      requireString(text, 'Clipboard text', true),
    );
  });
}

function registerDirectoryPreview({
  ipc,
  projectFilesService: files,
  directoryPreviewService,
}: ProjectFileHandlerContext): void {
  ipc.handle('directoryPreview:open', async (_event, project, value, ...where) => {
    const [projectId, ...tree] = treeOf(project, ...where);
    const path = requireString(value, 'Preview path', true);
    // An empty path means the root of the tree itself, which is served without asking for an
    // entry's info.
    if (path === '')
      return {
        url: (await directoryPreviewService.open(await files.resolveMountRoot(projectId, ...tree))).url,
        directory: '',
        entryFile: null,
      };
    const { absolutePath, kind, name } = await files.getInfo(projectId, path, ...tree);
    if (kind === 'directory')
      return { url: (await directoryPreviewService.open(absolutePath)).url, directory: path, entryFile: null };
    if (!HTML_FILE.test(name)) throw new Error('Only a directory or an HTML file can be opened in the browser');
    // A single page cannot be served alone: its relative links to styles, scripts and images need
    // the folder around it.
    const { url } = await directoryPreviewService.open(dirname(absolutePath));
    // The service's address ends in `/`, so the encoded name can be appended directly. For `src/a
    // b.html` the slash is at 3 and the directory is `src`. For `index.html` there is none, and
    // `Math.max` turns -1 into 0, which gives ''; a plain -1 would give `index.htm`.
    return {
      url: url + encodeURIComponent(name),
      directory: path.slice(0, Math.max(0, path.lastIndexOf('/'))),
      entryFile: name,
    };
  });
}

/**
 * Null and undefined both mean that no scope or thread was given, and both become undefined.
 * Anything else must be a valid id, so '' is not a way to leave one out.
 */
function treeOf(projectId: unknown, scopeBucketId?: unknown, threadId?: unknown): Tree {
  return [
    validateEntityId(projectId, 'Project ID'),
    scopeBucketId == null ? undefined : validateEntityId(scopeBucketId, 'Scope bucket ID'),
    threadId == null ? undefined : validateEntityId(threadId, 'Thread ID'),
  ];
}

function filePath(value: unknown): string {
  return requireString(value, 'Project file path');
}

/**
 * Checked by exact comparison, so an unknown mode throws and never falls back to copying.
 */
function transferModeOf(value: unknown): FileTransferMode {
  if (value !== 'copy' && value !== 'move') throw new TypeError('Project file transfer mode must be copy or move');
  return value;
}
