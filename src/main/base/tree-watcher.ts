import { lstatSync, readdirSync, readFileSync, statSync, watch } from 'node:fs';
import type { FSWatcher } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorCode } from '../../lib/error-code.ts';

interface TreeWatcherOptions {
  /** Folders that are neither entered nor watched, by their path below the root with `/`. */
  skip(path: string): boolean;
  /**
   * A name came, went or moved; the empty path stands for the whole tree. A folder that took another's place is `renewed`:
   * everything in it is then named by further calls.
   */
  onChange(path: string, renewed: boolean): void;
  /** A file has other content, or other attributes. */
  onContent?(path: string): void;
  /** More happened than the system could tell: the tree must be read anew, by a new watcher. */
  onLost(): void;
  onError(error: unknown): void;
}

interface Folder {
  watcher: FSWatcher;
  folders: Map<string, Folder>;
}

/** Long enough that a folder which is filled or erased is looked at once. */
const SETTLE_MS = 50;
const SLICE_MS = 8;
/** File times lag behind the clock. */
const CLOCK_STEP_MS = 20;
/** The system keeps this many events for a slow reader and drops the rest without a word. */
const DEFAULT_QUEUE = 16_384;

/**
 * Tells which names change in a tree, and whose content when asked to. Where the system watches whole trees it is asked to;
 * elsewhere each folder gets a watch, and never a file.
 */
export class TreeWatcher {
  /** Once nothing is missed any more, whether nothing changed before. Also settles when the watcher is closed first. */
  readonly ready: Promise<boolean>;
  readonly root: string;
  readonly #options: TreeWatcherOptions;
  readonly #native: FSWatcher | undefined;
  readonly #tree: Folder | undefined;
  readonly #unsettled = new Set<string>();
  readonly #maxBurst = queueLength() / 2;
  #settling: NodeJS.Timeout | undefined;
  #burst = 0;
  #calm = true;
  #partial = false;
  #isReady = false;
  #closed = false;

  /** Throws when the root cannot be watched. */
  constructor(root: string, options: TreeWatcherOptions, platform: NodeJS.Platform = process.platform) {
    this.root = root;
    this.#options = options;
    if (platform === 'linux') {
      this.#tree = this.#watchFolder('');
      this.ready = this.#enter('', this.#tree, Date.now() - CLOCK_STEP_MS).then(() => {
        this.#isReady = true;
        return this.#calm;
      });
    } else {
      this.#native = watch(root, { recursive: true }, (event, name) => {
        const path = name?.replaceAll('\\', '/') ?? '';
        if ((event === 'change' && !options.onContent) || options.skip(path)) return;
        if (event === 'change') options.onContent?.(path);
        else options.onChange(path, false);
      });
      this.#native.on('error', (error) => this.#fail(error));
      this.#native.unref();
      this.ready = Promise.resolve(true);
      this.#isReady = true;
    }
  }

  get closed(): boolean {
    return this.#closed;
  }

  get isReady(): boolean {
    return this.#isReady;
  }

  /** The system has no watches left, so some folders go unheard. */
  get partial(): boolean {
    return this.#partial;
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#settling);
    this.#native?.close();
    if (this.#tree) closeFolder(this.#tree);
  }

  #watchFolder(path: string): Folder {
    const watcher = watch(join(this.root, path), { persistent: false }, (event, name) => {
      this.#countBurst();
      if (name === null || (event === 'change' && !this.#options.onContent)) return;
      const child = path === '' ? name : `${path}/${name}`;
      if (this.#options.skip(child)) return;
      if (event === 'change') return this.#options.onContent?.(child);
      this.#unsettled.add(child);
      this.#settling ??= setTimeout(() => this.#settle(), SETTLE_MS).unref();
    });
    const folder = { watcher, folders: new Map<string, Folder>() };
    // Its end shows in the folder above it.
    watcher.on('error', (error) => {
      if (path === '') this.#fail(error);
    });
    return folder;
  }

  /**
   * Watches first and reads then, so that no name slips through between. Names what it finds, unless it is the first look at
   * the tree: then it only notes whether a folder has changed since.
   */
  async #enter(start: string, tree: Folder, since?: number): Promise<void> {
    const waiting: [string, Folder][] = [[start, tree]];
    let began = performance.now();
    for (let next = waiting.pop(); next && !this.#closed; next = waiting.pop()) {
      const [path, folder] = next;
      if (since !== undefined && this.#calm) this.#calm = changedAt(join(this.root, path)) < since;
      for (const entry of readFolder(join(this.root, path))) {
        const child = path === '' ? entry.name : `${path}/${entry.name}`;
        if (this.#options.skip(child)) continue;
        if (since === undefined) this.#options.onChange(child, false);
        const entered = entry.isDirectory() ? this.#add(folder, entry.name, child) : undefined;
        if (entered) waiting.push([child, entered]);
      }
      if (performance.now() - began < SLICE_MS) continue;
      await nextTurn();
      began = performance.now();
    }
  }

  #add(parent: Folder, name: string, path: string): Folder | undefined {
    if (parent.folders.has(name) || this.#partial) return undefined;
    try {
      const folder = this.#watchFolder(path);
      parent.folders.set(name, folder);
      return folder;
    } catch (error) {
      // Gone again, or closed to us.
      if (errorCode(error) !== 'ENOSPC' && errorCode(error) !== 'EMFILE') return undefined;
      this.#partial = true;
      this.#options.onError(error);
      return undefined;
    }
  }

  #settle(): void {
    this.#settling = undefined;
    const paths = [...this.#unsettled];
    this.#unsettled.clear();
    for (const path of paths) {
      const parent = this.#find(path.slice(0, Math.max(0, path.lastIndexOf('/'))));
      const name = path.slice(path.lastIndexOf('/') + 1);
      const former = parent?.folders.get(name);
      if (former) closeFolder(former);
      parent?.folders.delete(name);
      const isFolder = parent !== undefined && isDirectory(join(this.root, path));
      this.#options.onChange(path, isFolder);
      const folder = isFolder ? this.#add(parent, name, path) : undefined;
      if (folder) void this.#enter(path, folder);
    }
  }

  #find(path: string): Folder | undefined {
    let folder = this.#tree;
    for (const name of path === '' ? [] : path.split('/')) folder = folder?.folders.get(name);
    return folder;
  }

  /** What is heard without a pause had queued up; a queue that was full has lost what came after. */
  #countBurst(): void {
    if (this.#burst === 0)
      setImmediate(() => {
        this.#burst = 0;
      });
    this.#burst += 1;
    if (this.#burst === this.#maxBurst) this.#options.onLost();
  }

  #fail(error: unknown): void {
    this.close();
    this.#options.onError(error);
  }
}

function closeFolder(folder: Folder): void {
  folder.watcher.close();
  for (const inner of folder.folders.values()) closeFolder(inner);
}

function readFolder(path: string) {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch {
    return [];
  }
}

function changedAt(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return Infinity;
  }
}

function isDirectory(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  } catch {
    return false;
  }
}

function queueLength(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_queued_events', 'utf8')) || DEFAULT_QUEUE;
  } catch {
    return DEFAULT_QUEUE;
  }
}
