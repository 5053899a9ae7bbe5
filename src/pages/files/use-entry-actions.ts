/*
 * Gives the file tree its actions and the menu that offers them. Menu lines that need a name only
 * call `ask`; the name comes back later through `name`, which creates or renames. Cut and Copy put
 * an entry into `folders.copied`, which the work folders share, and both ways of pasting first
 * compare it with the system clipboard, since another program may have copied something since.
 * Deleting goes through a question in `workspace.asked`.
 */
import { useState } from 'react';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type { DetectedEditor } from '../../lib/types/editor.ts';
import type { DirectorySize, FileTransferMode, ProjectFileEntry } from '../../lib/types/project-file.ts';
import { VANTLE_TRASH_FOLDER } from '../../lib/vantles/layout.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { treeFileAddress } from '../../lib/windows/app-file-address.ts';
import { reach } from '../state/file-place.ts';
import { enterText } from './file-body.tsx';
import type { CopiedEntry } from './file-tree.ts';
import { lastOf, parentOf } from './path-names.ts';
import { useStore } from '../state/store.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { size } from '../../lib/sizes.ts';
import { isWebPage, openInBrowser } from './open-in-browser.ts';
import { useCleanupEntry } from './use-cleanup-entry.ts';

/** A name that is being written: of an entry, or of a new one in a folder. */
export type Naming = { kind: 'rename'; path: string } | { kind: 'file' | 'directory'; path: string };

/** What can be done with an entry of the tree; without one, with the folder that the tree shows. */
export function useEntryActions(
  { place, tree, files }: WorkFolder,
  ask: (naming: Naming) => void,
  choose: (path: string | null) => void,
) {
  const workspace = useWorkspace();
  const { features, folders, notices } = workspace;
  // This `api` and `rest` belong to the folder shown here. What concerns the copied entry goes
  // through `workspace.api` instead, because that entry may come from another place.
  const { api, projectId, rest } = reach(workspace.api, place);
  const copied = useStore(folders.copied);
  const cleanupEntry = useCleanupEntry(place);
  const [editors, setEditors] = useState<readonly DetectedEditor[]>([]);

  // New and pasted entries go into a folder itself, or beside a file: `docs` and `docs/a.txt` both
  // give `docs`.
  const folderFor = (entry: ProjectFileEntry | undefined): string =>
    entry?.kind === 'directory' ? entry.path : parentOf(entry?.path ?? '');
  // A path counts as within itself, so the same test serves a file and a folder with unsaved files
  // somewhere below it.
  const isUnsaved = (entry: ProjectFileEntry): boolean =>
    files.unsaved().some((path) => isWithinDirectory(entry.path, path));
  const tellOfCopy = (entry: ProjectFileEntry): void => {
    if (isUnsaved(entry))
      notices.add({ kind: 'info', message: `The copy of ${entry.name} is without what you have not saved there.` });
  };
  const open = (entry: ProjectFileEntry) =>
    void (entry.kind === 'directory' ? tree.toggle(entry.path) : files.show(entry.path));
  const remove = (entry: ProjectFileEntry) => {
    const isFolder = entry.kind === 'directory';
    const loss = isUnsaved(entry) ? ' What is not saved there is lost.' : '';
    // No desktop there shows it.
    const room = parseRemoteScopeKey(place.scopeBucketId)
      ? ` It takes up room in ~/${VANTLE_TRASH_FOLDER} on that machine until it is deleted there.`
      : '';
    // For a file the text is its bare path, and gets a full stop only if a sentence follows:
    // `a.txt`, but `a.txt. What is not saved there is lost.`
    const effect = loss + room;
    const question = {
      title: `Move ${entry.name} to the trash?`,
      text: (isFolder ? 'The folder goes with everything in it.' : `${entry.path}${effect && '.'}`) + effect,
      confirm: 'Move it',
      run: () => {
        // The neighbour is looked up before the deletion, while the rows still hold the entry.
        choose(neighbourOf(entry, tree.rows.get() ?? []));
        void tree.delete(entry.path);
      },
    };
    // The measured text replaces the question only while this very object is still the one being
    // asked. Once it was answered, or another took its place, a late result is dropped.
    workspace.asked.set(question);
    // A large folder takes a moment to count, and the question stands without it.
    if (isFolder)
      api.invoke('projectFiles:measure', projectId, entry.path, ...rest).then(
        (held) =>
          workspace.asked.update((now) =>
            now === question ? { ...question, text: everythingIn(held) + effect } : now,
          ),
        () => undefined,
      );
  };
  const copy = (entry: ProjectFileEntry, mode: FileTransferMode) => {
    const { path } = entry;
    // Set before the clipboard is written, as those steps may fail without a word. The path is
    // also written as text, because pasting recognises the entry by it.
    folders.copied.set({ place, path, mode });
    if (mode === 'copy') tellOfCopy(entry);
    // Other programs get the file itself, where the desktop can hand one over.
    void navigator.clipboard
      .writeText(path)
      .then(() => api.invoke('projectFiles:copyToClipboard', projectId, [path], path, ...rest))
      .catch(() => undefined);
  };
  /** Beside files the browser hides the text that was copied with them, and many files have the same name. */
  const isCopied = async ([file, ...others]: File[]): Promise<boolean> => {
    if (!copied || !file || others.length) return false;
    const { projectId: owner, scopeBucketId, threadId } = copied.place;
    // The whole path of the copied entry is compared with that of the pasted file. If it cannot be
    // found out, the file counts as foreign and is imported.
    return workspace.api.invoke('projectFiles:getInfo', owner, copied.path, scopeBucketId, threadId).then(
      ({ absolutePath }) => absolutePath === workspace.api.getPathForFile(file),
      () => false,
    );
  };
  /** What was copied last: here, or by another program. */
  const paste = async (entry: ProjectFileEntry | undefined, clipboard: DataTransfer | null) => {
    // The browser empties the clipboard data once the paste event is over, so the files are taken
    // out before anything is awaited. The text below is read only if there were no files, and then
    // nothing has been awaited yet.
    const theirs = [...(clipboard?.files ?? [])];
    if (theirs.length && !(await isCopied(theirs))) return tree.import(theirs, folderFor(entry));
    // Other words were copied since, and are for a text.
    if (theirs.length || clipboard?.getData('text/plain') === copied?.path) await pasteCopied(entry);
  };
  const pasteCopied = async (entry: ProjectFileEntry | undefined) => {
    // A cut entry is let go only after a paste that succeeded, so a failed one can be tried again.
    // A copied entry stays and can be pasted many times.
    if (copied && (await tree.paste(copied, folderFor(entry))) && copied.mode === 'move') folders.copied.set(null);
  };
  /** A menu is told of the words alone. Beside a file that was copied here, they are its path. */
  const pasteByMenu = (entry: ProjectFileEntry | undefined, { path }: CopiedEntry) =>
    notices.attempt(async () => {
      // The text must still be the copied path. Otherwise nothing is pasted, and a notice asks for
      // a new copy.
      if ((await navigator.clipboard.readText()) === path) return pasteCopied(entry);
      const message = `Something else was copied since. Copy ${lastOf(path)} once more to paste it.`;
      notices.add({ kind: 'info', message });
    });
  const openWith = ({ path }: ProjectFileEntry, editor: DetectedEditor) =>
    void notices.attempt(() => api.invoke('projectFiles:openInEditorWith', projectId, path, editor.id, rest[0]));

  const outside = (entry: ProjectFileEntry): MenuEntry[] => {
    // Threads with a folder of their own have no project that other programs could open.
    const ofProject = place.threadId === undefined;
    // Every folder gets this line, but only those files that are web pages.
    const inBrowser = { label: 'Open in the browser', run: () => void openInBrowser(workspace, place, entry.path) };
    const added = features.all.flatMap(({ fileMenu }) => fileMenu?.(workspace, place, entry) ?? []);
    if (entry.kind === 'directory') return [...added, inBrowser];
    return [
      ...added,
      ...(isWebPage(entry.path) ? [inBrowser] : []),
      { label: 'Open in editor', run: () => void workspace.openInEditor(entry.path) },
      ...(ofProject && editors.length
        ? [
            {
              label: 'Open with',
              entries: editors.map((editor) => ({
                label: editor.name,
                ...(editor.iconDataUrl && { icon: editor.iconDataUrl }),
                run: () => openWith(entry, editor),
              })),
            },
          ]
        : []),
      {
        label: 'Save a copy…',
        run: () =>
          void notices.attempt(async () => {
            // For another machine the copy is made through its own channel; here the file's
            // address is handed to the save dialog. The notice about unsaved text follows only if
            // the answer says that a copy was made.
            const { path, name } = entry;
            // Most files are no texts, or large ones.
            const copy = await (parseRemoteScopeKey(place.scopeBucketId)
              ? api.invoke('projectFiles:saveAs', projectId, path, ...rest)
              : api.invoke('dialog:saveCopy', { url: treeFileAddress({ ...place, path }), suggestedName: name }));
            if (copy) tellOfCopy(entry);
          }),
      },
    ];
  };

  return {
    open,
    remove,
    copy,
    paste,
    /** It takes a moment to find the programs of this machine. */
    prepareMenu: () => {
      // Programs are looked for until some were found, then the list stays as long as the
      // component does. Those that are not available are left out.
      if (!editors.length)
        workspace.api.invoke('editors:detect').then(
          (found) => setEditors(found.filter(({ available }) => available)),
          () => undefined,
        );
    },
    name: async (naming: Naming, name: string): Promise<ProjectFileEntry | undefined> => {
      // An unchanged name ends here, without a call to the disk.
      if (naming.kind === 'rename') return name === lastOf(naming.path) ? undefined : tree.rename(naming.path, name);
      const { navigation } = workspace;
      // Both are noted before the first wait. Creating and revealing take time, and a new file
      // must not push aside what the user has opened meanwhile.
      const [shown, hasGoneOn] = [files.shown.get(), navigation.watch()];
      const entry = await tree.create(naming.kind, naming.path, name);
      if (entry) await tree.reveal(entry.path);
      if (entry?.kind === 'file' && files.shown.get() === shown && !hasGoneOn()) {
        await files.show(entry.path);
        // Showing the file takes time as well, so this is asked again before the cursor is moved
        // into the text.
        if (!hasGoneOn()) enterText();
      }
      return entry;
    },
    // Without an entry only the first three lines are left. The last group joins lines from
    // several sources, so `apart` is set anew by position and only its first line stands off.
    entries: (entry: ProjectFileEntry | undefined): MenuEntry[] => [
      { label: 'New file…', run: () => ask({ kind: 'file', path: folderFor(entry) }) },
      { label: 'New folder…', run: () => ask({ kind: 'directory', path: folderFor(entry) }) },
      { label: 'Paste', disabled: !copied, run: () => void (copied && pasteByMenu(entry, copied)) },
      ...(entry
        ? [
            { label: 'Cut', apart: true, run: () => copy(entry, 'move') },
            { label: 'Copy', run: () => copy(entry, 'copy') },
            { label: 'Copy the path', run: () => void navigator.clipboard.writeText(entry.path) },
            { label: 'Rename', keys: 'F2', apart: true, run: () => ask({ kind: 'rename', path: entry.path }) },
            { label: 'Move to the trash…', keys: 'Del', run: () => remove(entry) },
            ...[...outside(entry), ...cleanupEntry(entry.path)].map((each, index) => ({ ...each, apart: index === 0 })),
          ]
        : []),
    ],
  };
}

/** The line that takes the place of an entry that goes, or the last one before it. */
function neighbourOf({ path }: ProjectFileEntry, rows: readonly ProjectFileEntry[]): string | null {
  // With the rows `docs`, `docs/a.txt`, `src`, deleting `docs` skips what lies in it and chooses
  // `src`. Deleting `src` finds nothing after it and chooses `docs/a.txt`. If no row is left, the
  // result is null.
  const at = rows.findIndex((row) => row.path === path);
  const next = rows.slice(at).find((row) => !isWithinDirectory(path, row.path));
  return (next ?? rows[at - 1])?.path ?? null;
}

/**
 * A truncated count is only a lower bound, hence “more than”.
 */
function everythingIn({ files, bytes, truncated }: DirectorySize): string {
  return files
    ? `The folder goes with everything in it: ${truncated ? 'more than ' : ''}${count(files, 'file')}, ${size(bytes)}.`
    : 'The folder holds no files.';
}
