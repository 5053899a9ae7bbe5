import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { EditedFiles } from './edited-files.ts';
import { keyOfPlace, placeOfThread, type FilePlace } from '../state/file-place.ts';
import { FileTree, type CopiedEntry } from './file-tree.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';

/** Threads of one scope see the same files, and the same unsaved ones. */
export interface WorkFolder {
  place: FilePlace;
  tree: FileTree;
  files: EditedFiles;
}

export class WorkFolders {
  /** What the next paste brings, in whatever folder. */
  readonly copied = new Store<CopiedEntry | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #known = new Map<string, WorkFolder>();

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    api.on('projectFiles:changed', ({ directories, ...place }) =>
      this.#known.get(keyOfPlace(place))?.tree.refresh(directories),
    );
  }

  of(thread: Thread): WorkFolder {
    const place = placeOfThread(thread);
    const known = this.#known.get(keyOfPlace(place));
    if (known) return known;
    const files = new EditedFiles(this.#api, this.#notices, place);
    const folder = { place, tree: new FileTree(this.#api, this.#notices, place, files), files };
    this.#known.set(keyOfPlace(place), folder);
    return folder;
  }

  /** Files whose changes would go with the window. */
  unsaved(): string[] {
    return [...this.#known.values()].flatMap(({ files }) =>
      [...files.all.get()].filter(([, file]) => file.dirty).map(([path]) => path),
    );
  }
}
