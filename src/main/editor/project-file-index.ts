import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { Logger } from '../base/logger.ts';
import { TreeWatcher } from '../base/tree-watcher.ts';
import { isExcludedPath, MAX_INDEX_ENTRIES, readProjectEntries } from './project-file-listing.ts';
import type { ProjectEntries } from './project-file-listing.ts';
import { indexedEntry, searchEntries } from './project-file-search.ts';

/** Names changed in these folders of a tree, the empty text for its root; null when there are too many to name. */
export type ChangeListener = (key: string, directories: string[] | null) => void;

interface ProjectIndex {
  root: string;
  entries: ProjectEntries;
  builtAt: number;
}

/** By path; true for a folder that took another's place, whose content is named anew. */
type Changes = Map<string, boolean>;

interface Build {
  root: string;
  index: Promise<ProjectIndex>;
  /** What was heard since it began. */
  changes: Changes;
}

interface Tree {
  index?: ProjectIndex;
  build?: Build;
  watcher?: TreeWatcher;
  pending: Changes;
  pendingSince: number;
  timer?: NodeJS.Timeout;
  lost: boolean;
}

const INDEX_MAX_AGE_MS = 60_000;
const MAX_CACHED_INDEXES = 8;
/** What fits into the memory of the thread. */
const MAX_CACHED_ENTRIES = 2 * MAX_INDEX_ENTRIES;
const WATCHER_BATCH_MS = 300;
/** A program that never pauses must not keep its files out of sight. */
const MAX_BATCH_DELAY_MS = 2_000;
/** From here on listing the project again is faster than looking at each name. */
const MAX_BATCH = 20_000;
const MAX_NAMED_DIRECTORIES = 200;

/** Lists the files of each tree once, keeps the list current, and finds names in it. Keys are the caller's. */
export class ProjectFileIndex {
  /** Ordered by their last use. */
  readonly #trees = new Map<string, Tree>();
  readonly #onChange: ChangeListener;

  constructor(onChange: ChangeListener = () => {}) {
    this.#onChange = onChange;
  }

  async search(
    key: string,
    root: string,
    query: string,
    category: 'all' | 'rules',
    projectName?: string,
  ): Promise<ProjectFileEntry[]> {
    const { entries } = await this.#indexFor(key, root);
    return searchEntries(entries.values(), query, category, projectName);
  }

  /** Watches the tree and lists it in the background. A failure shows in the search that needs the list. */
  prewarm(key: string, root: string): void {
    this.#indexFor(key, root).catch(() => {});
  }

  /** After a change that the app made itself, which the next search must see at once. */
  invalidate(key: string): void {
    const tree = this.#trees.get(key);
    if (tree) forgetIndex(tree);
  }

  dispose(key: string): void {
    const tree = this.#trees.get(key);
    this.#trees.delete(key);
    if (!tree) return;
    forgetIndex(tree);
    clearTimeout(tree.timer);
    tree.watcher?.close();
  }

  indexKeys(): string[] {
    return [...this.#trees].filter(([, tree]) => tree.index).map(([key]) => key);
  }

  async #indexFor(key: string, root: string): Promise<ProjectIndex> {
    const tree: Tree = this.#trees.get(key) ?? { pending: new Map(), pendingSince: 0, lost: false };
    this.#trees.delete(key);
    this.#trees.set(key, tree);
    this.#watch(key, tree, root);
    const { index, watcher } = tree;
    if (index && Date.now() - index.builtAt <= INDEX_MAX_AGE_MS) return index;
    const renewal = (tree.build ?? this.#build(key, tree, root)).index;
    // What is watched is current for all its age, and nobody waits for its renewal.
    if (!index || !watcher || watcher.partial) return renewal;
    renewal.catch(() => {});
    return index;
  }

  /** Whoever searches waits for the list alone. It is kept once every change since is heard. */
  #build(key: string, tree: Tree, root: string): Build {
    const build: Build = { root, changes: new Map(), index: readIndex(root) };
    tree.build = build;
    const heard = !tree.watcher || tree.watcher.isReady || tree.watcher.ready;
    const keep = async (): Promise<void> => {
      const [index, isComplete] = await Promise.all([build.index, heard]);
      // Somebody may have asked for a fresh one meanwhile.
      if (tree.build !== build) return;
      delete tree.build;
      if (!isComplete) {
        this.#onChange(key, null);
        this.#build(key, tree, root);
        return;
      }
      applyChanges(index, build.changes);
      tree.index = index;
      this.#dropLeastUsed(key);
    };
    keep().catch(() => {
      if (tree.build === build) delete tree.build;
    });
    return build;
  }

  #dropLeastUsed(justBuilt: string): void {
    const cached = [...this.#trees].filter(([, { index }]) => index);
    let entries = cached.reduce((sum, [, { index }]) => sum + (index?.entries.size ?? 0), 0);
    for (const [position, [key, { index }]] of cached.entries()) {
      if (key === justBuilt || (cached.length - position <= MAX_CACHED_INDEXES && entries <= MAX_CACHED_ENTRIES))
        return;
      entries -= index?.entries.size ?? 0;
      this.dispose(key);
    }
  }

  #watch(key: string, tree: Tree, root: string): void {
    if (tree.watcher?.root === root && !tree.watcher.closed) return;
    if (tree.watcher || (tree.index ?? tree.build)?.root !== root) {
      // Whatever happened while nobody listened is not in the list.
      forgetIndex(tree);
      tree.watcher?.close();
      delete tree.watcher;
    }
    try {
      tree.watcher = new TreeWatcher(root, {
        skip: isExcludedPath,
        onChange: (path, renewed) => this.#queue(key, tree, path, renewed),
        onLost: () => {
          tree.lost = true;
          this.#queue(key, tree, '', false);
        },
        onError: (error) => Logger.info('Project file watcher error', { projectId: key, error }),
      });
    } catch (error) {
      Logger.info('Project file watcher could not be started', { projectId: key, error });
    }
  }

  #queue(key: string, tree: Tree, path: string, renewed: boolean): void {
    if (tree.pending.size === 0) tree.pendingSince = Date.now();
    if (tree.pending.size < MAX_BATCH) tree.pending.set(path, renewed || tree.pending.get(path) === true);
    clearTimeout(tree.timer);
    const delay = Math.min(WATCHER_BATCH_MS, tree.pendingSince + MAX_BATCH_DELAY_MS - Date.now());
    tree.timer = setTimeout(() => this.#flush(key, tree), Math.max(0, delay));
  }

  #flush(key: string, tree: Tree): void {
    const { pending, lost, watcher } = tree;
    // The names that came after these were not kept.
    const isFull = pending.size === MAX_BATCH;
    tree.pending = new Map();
    tree.lost = false;
    if (lost && watcher) {
      watcher.close();
      this.#watch(key, tree, watcher.root);
    } else if (isFull) forgetIndex(tree);
    if (tree.index) applyChanges(tree.index, pending);
    if (tree.build)
      for (const [path, renewed] of pending)
        tree.build.changes.set(path, renewed || tree.build.changes.get(path) === true);
    const directories = new Set([...pending.keys()].map((path) => path.slice(0, Math.max(0, path.lastIndexOf('/')))));
    this.#onChange(key, lost || isFull || directories.size > MAX_NAMED_DIRECTORIES ? null : [...directories]);
  }
}

async function readIndex(root: string): Promise<ProjectIndex> {
  return { root, entries: await readProjectEntries(root), builtAt: Date.now() };
}

function forgetIndex(tree: Tree): void {
  delete tree.index;
  delete tree.build;
}

/** Brings the list up to what lies at each path now. */
function applyChanges({ root, entries }: ProjectIndex, changes: Changes): void {
  const present = new Map<string, 'file' | 'directory'>();
  const emptied = new Set<string>();
  for (const [path, renewed] of changes) {
    const kind = kindAt(join(root, path));
    if (kind && path !== '') present.set(path, kind);
    if (entries.get(path)?.kind === 'directory' && (renewed || kind !== 'directory')) emptied.add(path);
    if (!kind) entries.delete(path);
  }
  if (emptied.size > 0) for (const path of entries.keys()) if (isBelow(path, emptied)) entries.delete(path);
  for (const [path, kind] of present) addPath(entries, path, kind);
}

function addPath(entries: ProjectEntries, path: string, kind: 'file' | 'directory'): void {
  if (entries.get(path)?.kind === kind || entries.size >= MAX_INDEX_ENTRIES) return;
  entries.set(path, indexedEntry(path, kind));
  for (
    let end = path.lastIndexOf('/');
    end > 0 && entries.size < MAX_INDEX_ENTRIES;
    end = path.lastIndexOf('/', end - 1)
  ) {
    const folder = path.slice(0, end);
    if (!entries.has(folder)) entries.set(folder, indexedEntry(folder, 'directory'));
  }
}

function isBelow(path: string, folders: ReadonlySet<string>): boolean {
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
    if (folders.has(path.slice(0, end))) return true;
  return false;
}

function kindAt(path: string): 'file' | 'directory' | undefined {
  try {
    const info = lstatSync(path, { throwIfNoEntry: false });
    if (info?.isDirectory()) return 'directory';
    return info?.isFile() ? 'file' : undefined;
  } catch {
    return undefined;
  }
}
