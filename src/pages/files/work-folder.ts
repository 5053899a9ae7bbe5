import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { parseRemoteScopeKey, remoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isTypedFor } from '../../lib/workspace/typed-for.ts';
import { folderOf, nameOf } from './path-names.ts';
import type { DockPart } from '../feature.ts';
import { EditedFiles } from './edited-files.ts';
import { openedDisk, treeDisk } from './file-disk.ts';
import { askBy, keyOfPlace, placeOfThread, type FilePlace } from '../state/file-place.ts';
import { FileTree, type CopiedEntry } from './file-tree.ts';
import type { Notices } from '../state/notices.ts';
import type { KeptTexts } from '../state/kept-texts.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { Store } from '../state/store.ts';
import { unsavedPathsIn, UnsavedTexts } from './unsaved-texts.ts';

/** Threads of one scope see the same files, and the same unsaved ones. */
export interface WorkFolder {
  place: FilePlace;
  tree: FileTree;
  files: EditedFiles;
}

/** The files that somebody looked at. */
export function partsOf({ place, files }: WorkFolder): DockPart[] {
  return [...files.all.get().keys()].map((path) => ({
    id: `${keyOfPlace(place)} ${path}`,
    name: nameOf(path),
    where: folderOf(path),
    isShown: files.shown.get() === path,
    show: () => void files.show(path),
  }));
}

export class WorkFolders {
  /** What the next paste brings, in whatever folder. */
  readonly copied = new Store<CopiedEntry | null>(null);
  /** Files that lie in no project, by their whole paths. */
  readonly opened: EditedFiles;
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #kept: KeptTexts;
  readonly #known = new Map<string, WorkFolder>();
  #announced: readonly string[] | undefined;

  constructor(api: PageApi, notices: Notices, kept: KeptTexts) {
    this.#api = api;
    this.#notices = notices;
    this.#kept = kept;
    this.opened = new EditedFiles(openedDisk(api), notices, new UnsavedTexts(kept, 'opened'));
    this.opened.all.subscribe(this.#announceUnsaved);
    // The page before this one may have left some.
    this.#announceUnsaved();
    api.on('projectFiles:changed', ({ directories, ...place }) => {
      void this.#known.get(keyOfPlace(place))?.tree.refresh(directories);
    });
    kept.onForget((owner) => this.#forget(owner));
  }

  of(thread: Thread): WorkFolder {
    return this.at(placeOfThread(thread));
  }

  at(place: FilePlace): WorkFolder {
    const known = this.#known.get(keyOfPlace(place));
    if (known) {
      askBy(known.place, place);
      return known;
    }
    const notices = this.#notices.in(place);
    const texts = new UnsavedTexts(this.#kept, keyOfPlace(place), formerKeyOf(place));
    const files = new EditedFiles(treeDisk(this.#api, place), notices, texts);
    const folder = { place, tree: new FileTree(this.#api, notices, place, files), files };
    this.#known.set(keyOfPlace(place), folder);
    files.all.subscribe(this.#announceUnsaved);
    return folder;
  }

  /** Files whose changes would go with the window. */
  unsaved(): string[] {
    return this.#everywhere().flatMap((files) => files.unsaved());
  }

  async saveAll(): Promise<void> {
    for (const files of this.#everywhere()) await files.saveAll();
  }

  /** What was typed where these threads work, also before the app's last start. */
  async saveOf(threads: readonly Thread[]): Promise<void> {
    for (const thread of threads) {
      if (unsavedPathsIn(this.#kept, keyOfPlace(placeOfThread(thread))).length === 0) continue;
      const { files } = this.of(thread);
      await files.recovered;
      await files.saveAll();
    }
  }

  /** The user lets them go with the window. */
  leaveUnsaved(): void {
    for (const files of this.#everywhere()) files.leaveUnsaved();
  }

  /** A project, a scope or a thread is gone, and the folders that were its own. */
  #forget(id: string): void {
    for (const [key, { place, files }] of this.#known) {
      // The next thread in this folder finds what was typed there.
      if (parseRemoteScopeKey(place.scopeBucketId)?.threadId === id && !isTypedFor(id, key)) this.#known.delete(key);
      if (!isTypedFor(id, key)) continue;
      for (const path of files.all.get().keys()) files.forget(path);
      this.#known.delete(key);
    }
  }

  /** An update waits for them. */
  #announceUnsaved = (): void => {
    const paths = this.unsaved();
    if (saysTheSame(paths, this.#announced)) return;
    this.#announced = paths;
    this.#api.send('app:setUnsavedFiles', paths);
  };

  #everywhere(): EditedFiles[] {
    return [this.opened, ...Array.from(this.#known.values(), ({ files }) => files)];
  }
}

/** Each thread on another machine had a key of its own. */
function formerKeyOf({ projectId, scopeBucketId }: FilePlace): string | undefined {
  const remote = parseRemoteScopeKey(scopeBucketId);
  return remote && keyOfPlace({ projectId, scopeBucketId: remoteScopeKey(remote.vantleId, remote.threadId) });
}
