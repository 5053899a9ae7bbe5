import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { FileTransferMode, ProjectFileEntry } from '../../lib/types/project-file.ts';
import { failWithDoubt, isInDoubt } from '../../lib/vantles/lost-answer.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import type { EditedFiles } from './edited-files.ts';
import { reach, type FilePlace, type Reach } from '../state/file-place.ts';
import { FailureWithStep, sentenceOf, type Notice, type Notices } from '../state/notices.ts';
import { Patience } from '../state/patience.ts';
import { Store } from '../state/store.ts';
import { lastOf, parentOf } from './path-names.ts';

const LOOK_AGAIN_MS = 4_000;

export interface CopiedEntry {
  place: FilePlace;
  path: string;
  mode: FileTransferMode;
}

interface ChangeOptions {
  /** The step that is offered once more where the work has no other way to be tried again. */
  again?: Notice['action'];
  /** What is said while the files' machine takes long. */
  waits?: string;
}

/** The files of a folder that threads work in, read folder by folder as somebody opens them. */
export class FileTree {
  /** Null until the top folder has been read. */
  readonly rows = new Store<readonly ProjectFileEntry[] | null>(null);
  /** How often names have changed, also in folders that are closed. */
  readonly changes = new Store(0);
  /** Why the top folder could not be read. */
  readonly failure = new Store<string | null>(null);
  /** An entry that somebody asked for, until the tree has brought it into view. */
  readonly revealed = new Store<string | null>(null);
  readonly #api: PageApi;
  readonly #projectId: string;
  readonly #rest: Reach['rest'];
  readonly #notices: Notices;
  readonly #place: FilePlace;
  readonly #edited: Pick<EditedFiles, 'moved' | 'forget'>;
  readonly #folders = new Map<string, readonly ProjectFileEntry[]>();
  readonly #open = new Set<string>();
  readonly #patience = new Patience();

  constructor(api: PageApi, notices: Notices, place: FilePlace, edited: Pick<EditedFiles, 'moved' | 'forget'>) {
    ({ api: this.#api, projectId: this.#projectId, rest: this.#rest } = reach(api, place));
    this.#notices = notices;
    this.#place = place;
    this.#edited = edited;
  }

  /** Names changed in these folders; in any of them when there are too many to name. */
  async refresh(folders: readonly string[] | null = null): Promise<void> {
    const seen = (folders ?? [...this.#folders.keys()]).filter((folder) => {
      const isSeen = folder === '' || this.#open.has(folder);
      if (!isSeen) this.#folders.delete(folder);
      return isSeen;
    });
    this.changes.update((count) => count + 1);
    await Promise.all(seen.map((folder) => this.#read(folder)));
  }

  async load(): Promise<void> {
    const began = Date.now();
    // What could not be read took the lists of the open folders with it.
    await this.refresh(this.#folders.has('') ? null : ['', ...this.#open]);
    const failure = this.failure.get();
    if (failure) this.#patience.failed(failure);
    else this.#patience.succeeded(Date.now() - began);
  }

  /** Another machine tells of no changes, nor of its return: it is asked until the answer is called. */
  follow(): () => void {
    let isLooking = false;
    const look = async (): Promise<void> => {
      isLooking = true;
      await this.load();
      isLooking = false;
    };
    void look();
    if (!isFar(this.#place)) return () => undefined;
    const timer = setInterval(() => {
      if (!document.hidden && !isLooking && this.#patience.isDue()) void look();
    }, LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }

  isOpen({ kind, path }: ProjectFileEntry): boolean {
    return kind === 'directory' && this.#open.has(path);
  }

  /** Whether the lists that were read show that nothing is there. */
  lacks(path: string): boolean {
    const names = path.split('/');
    return names.some((name, depth) => {
      const entries = this.#folders.get(names.slice(0, depth).join('/'));
      return entries !== undefined && !entries.at(-1)?.further && !entries.some((entry) => entry.name === name);
    });
  }

  async toggle(path: string, open = !this.#open.has(path)): Promise<void> {
    if (open) this.#open.add(path);
    else this.#open.delete(path);
    if (!open || this.#folders.has(path)) return this.#show();
    const failure = await this.#read(path);
    if (failure === null) return;
    // It would pass for an empty one.
    this.#open.delete(path);
    this.#show();
    this.#notices.fail(failure);
  }

  /** Opens every folder above a file, so that it stands in the tree. */
  async reveal(path: string): Promise<void> {
    const folders = path
      .split('/')
      .slice(0, -1)
      .map((_, index, all) => all.slice(0, index + 1).join('/'));
    for (const folder of folders) this.#open.add(folder);
    await Promise.all(
      ['', ...folders].filter((folder) => !this.#folders.has(folder)).map((folder) => this.#read(folder)),
    );
    this.#show();
    this.revealed.set(path);
  }

  create(kind: ProjectFileEntry['kind'], folder: string, name: string): Promise<ProjectFileEntry | undefined> {
    return this.#change(folder, () =>
      this.#api.invoke(
        kind === 'file' ? 'projectFiles:createFile' : 'projectFiles:createDirectory',
        this.#projectId,
        folder,
        name,
        ...this.#rest,
      ),
    );
  }

  async rename(path: string, name: string): Promise<ProjectFileEntry | undefined> {
    const renamed = await this.#change(parentOf(path), () =>
      this.#api.invoke('projectFiles:rename', this.#projectId, path, name, ...this.#rest),
    );
    if (renamed) this.#edited.moved(path, renamed.path);
    return renamed;
  }

  async move(path: string, folder: string): Promise<void> {
    const from = parentOf(path);
    if (folder === path || folder.startsWith(`${path}/`)) return;
    const moved = await this.paste({ place: this.#place, path, mode: 'move' }, folder);
    if (!moved) return;
    await this.#read(from);
    this.#notices.add({
      kind: 'info',
      message: `${moved.name} is in ${folder || 'the top folder'} now.`,
      action: { label: 'Move it back', run: () => void this.move(moved.path, from) },
    });
  }

  /** Brings an entry of this folder, or of another that threads work in. */
  async paste({ place, path, mode }: CopiedEntry, folder: string): Promise<ProjectFileEntry | undefined> {
    if (mode === 'move' && place === this.#place && parentOf(path) === folder) return undefined;
    const { projectId, scopeBucketId, threadId } = this.#place;
    // Either end may lie on another machine.
    const api = isFar(this.#place) ? this.#api : reach(this.#api, place).api;
    const paste = () =>
      api.invoke(
        'projectFiles:paste',
        place.projectId,
        path,
        projectId,
        folder,
        mode,
        place.scopeBucketId,
        scopeBucketId,
        place.threadId,
        threadId,
      );
    const pasted = await this.#change(
      folder,
      () =>
        isFar(place) && !isFar(this.#place)
          ? this.#notices.whileSlow(`paste ${path}`, `${lastOf(path)} is being copied from its machine.`, paste)
          : paste(),
      { waits: beingCopied([lastOf(path)]) },
    );
    if (pasted && mode === 'move' && place === this.#place) this.#edited.moved(path, pasted.path);
    if (pasted) {
      this.#tellWhatIsMissing(pasted);
      await this.reveal(pasted.path);
    }
    return pasted;
  }

  /** Copies files from elsewhere on the computer. */
  async import(files: readonly File[], folder: string): Promise<void> {
    const imported = await this.#change(
      folder,
      async () =>
        this.#api.invoke(
          'projectFiles:importPaths',
          this.#projectId,
          await this.#pathsOf(files),
          folder,
          ...this.#rest,
        ),
      { waits: beingCopied(files.map(({ name }) => name)) },
    );
    imported?.forEach((entry) => this.#tellWhatIsMissing(entry));
  }

  /** The same, but what already lies in this folder moves. */
  async drop(files: readonly File[], folder: string): Promise<void> {
    const dropped = await this.#change(
      folder,
      async () =>
        this.#api.invoke('projectFiles:dropPaths', this.#projectId, await this.#pathsOf(files), folder, ...this.#rest),
      { waits: beingCopied(files.map(({ name }) => name)) },
    );
    for (const { entry, movedFrom } of dropped ?? []) {
      this.#tellWhatIsMissing(entry);
      if (movedFrom === undefined) continue;
      this.#edited.moved(movedFrom, entry.path);
      await this.#read(parentOf(movedFrom));
    }
  }

  async delete(path: string): Promise<void> {
    const canReturn = await this.#change(parentOf(path), async () => {
      const kept = await this.#api.invoke('projectFiles:delete', this.#projectId, path, ...this.#rest);
      this.#edited.forget(path);
      return kept;
    });
    if (!canReturn) return;
    const action = { label: 'Bring it back', run: () => void bringBack() };
    const bringBack = () =>
      this.#change(
        parentOf(path),
        async () => {
          await this.#api.invoke('projectFiles:bringBack', this.#projectId, path, ...this.#rest);
          this.#notices.say(`${lastOf(path)} is back.`);
        },
        { again: action },
      );
    this.#notices.add({ kind: 'info', message: `${lastOf(path)} is in the trash now.`, action });
  }

  #tellWhatIsMissing({ name, withoutLinks: links, stayed }: ProjectFileEntry): void {
    if (stayed)
      this.#notices.add({
        kind: 'info',
        message: `Something wrote into ${name} while it moved. What is new is still in the old folder.`,
        details: stayed.join('\n'),
      });
    if (links)
      this.#notices.add({
        kind: 'info',
        message: `${name} was copied without the ${links.length === 1 ? 'link' : `${links.length} links`} in it.`,
        details: links.join('\n'),
      });
  }

  async #pathsOf(files: readonly File[]): Promise<string[]> {
    const paths = await Promise.all(files.map((file) => this.#api.registerFileSelection(file)));
    if (!paths.some(Boolean)) throw new Error('Only files of this machine can be put here.');
    return paths.filter(Boolean);
  }

  async #change<T>(
    folder: string,
    work: () => Promise<T>,
    { again, waits = 'The files are not changed yet: their machine has not answered.' }: ChangeOptions = {},
  ): Promise<T | undefined> {
    const id = `change ${folder}`;
    try {
      if (!isFar(this.#place)) return await work();
      const done = await this.#notices.whileSlow(id, waits, () => work().catch(failWithDoubt));
      // The machine answers again, and the folder's list shows what it has done.
      this.#notices.dismiss(id);
      return done;
    } catch (error) {
      if (again) this.#notices.fail(new FailureWithStep(sentenceOf(error), again));
      else this.#notices.fail(error, isInDoubt(error) ? id : undefined);
      return undefined;
    } finally {
      await this.#read(folder);
    }
  }

  /** Answers why it can't be read. */
  async #read(folder: string): Promise<string | null> {
    let failure: string | null = null;
    const entries = await this.#api
      .invoke('projectFiles:list', this.#projectId, folder, ...this.#rest)
      .catch((error: unknown) => {
        failure = sentenceOf(error);
      });
    if (!folder) this.failure.set(failure);
    // What git keeps is nobody's to edit.
    if (entries) this.#folders.set(folder, folder ? entries : entries.filter(({ name }) => name !== '.git'));
    else this.#folders.delete(folder);
    this.#show();
    return failure;
  }

  /** Folders can hold hundreds of thousands of files: their lists are joined, not copied line by line. */
  #show(): void {
    // A folder below may answer first, and the tree would pass for an empty one.
    if (!this.#folders.has('') && this.failure.get() === null) return;
    const lists: (readonly ProjectFileEntry[])[] = [];
    const add = (folder: string) => {
      const entries = this.#folders.get(folder) ?? [];
      let from = 0;
      for (const [index, entry] of entries.entries()) {
        if (!this.isOpen(entry)) continue;
        lists.push(entries.slice(from, index + 1));
        add(entry.path);
        from = index + 1;
      }
      lists.push(from ? entries.slice(from) : entries);
    };
    add('');
    this.rows.set(lists.flat());
  }
}

/** Large files take minutes, in which their machine answers all the time. */
const beingCopied = (names: readonly string[]): string =>
  names.length === 1
    ? `${names[0]} is being copied to its machine.`
    : `${names.length} files are being copied to their machine.`;

const isFar = ({ scopeBucketId }: FilePlace): boolean => parseRemoteScopeKey(scopeBucketId) !== undefined;
