/*
 * Keeps two persistent lists, one of served folders with their ports and one of tabs with the
 * screens they show. Lookups search the store's current records synchronously, while the remember
 * and forget methods go through `#change`, which updates the store in the background and logs a
 * failure. Stored data passes through `readRecords`, which filters the records one by one. `load`
 * reads the stored records in, and `flush` lets the caller wait for the store.
 */
import type { PreviewFolder, PreviewTarget } from '../../../lib/design/preview-identity.ts';
import { previewFolderId, previewTargetId } from '../../../lib/design/preview-identity.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import type { PreviewTargets } from '../preview/design-preview.ts';

interface ServerRecord extends PreviewFolder {
  root: string;
  port: number;
  updatedAt: number;
}

interface TabRecord extends PreviewTarget {
  tabId: string;
  updatedAt: number;
}

interface Records {
  servers: ServerRecord[];
  tabs: TabRecord[];
}

/**
 * Applies to servers and tabs separately. New records go to the front, so the cut drops those that
 * were written longest ago.
 */
const MAX_RECORDS = 500;

/** Remembers at which port a folder was served and which tab shows a screen, so that restored tabs find their design again. */
export class PreviewTargetRegistry implements PreviewTargets {
  readonly #store: JsonStore<Records>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'design-preview-targets.json',
      parse: readRecords,
      // A function, so that each call yields new arrays instead of sharing one pair.
      empty: () => ({ servers: [], tabs: [] }),
      damaged: 'aside',
    });
  }

  async load(): Promise<void> {
    await this.#store.read();
  }

  /** The folder's own origin, unless it is served already. */
  portFor(folder: PreviewFolder, portOf: (root: string) => number | null): number | null {
    const known = this.#store.current.servers.find((record) => previewFolderId(record) === previewFolderId(folder));
    // A live port wins over the remembered one. With 4100 remembered, the result is 4200 if the
    // root is served at 4200 now, and 4100 if it is not served. A folder that was never recorded
    // gives null.
    return known ? (portOf(known.root) ?? known.port) : null;
  }

  tabFor(target: PreviewTarget, exists: (tabId: string) => boolean): string | null {
    const known = this.#store.current.tabs.find((record) => previewTargetId(record) === previewTargetId(target));
    // A record whose tab is gone gives null but stays in the list until it is replaced, forgotten
    // or pushed out by the limit.
    return known && exists(known.tabId) ? known.tabId : null;
  }

  portOf(root: string): number | undefined {
    return this.#store.current.servers.find((record) => record.root === root)?.port;
  }

  /** The folder behind the origin of a thread's tab that is still there after a restart. */
  folderAt(port: number, { projectId, threadId }: Pick<PreviewFolder, 'projectId' | 'threadId'>): string | undefined {
    // The port alone is not enough, since records of different folders may carry the same number.
    // Project and thread have to match too.
    return this.#store.current.servers.find(
      (record) => record.port === port && record.projectId === projectId && record.threadId === threadId,
    )?.root;
  }

  rememberServer(
    { projectId, threadId, directory }: PreviewFolder,
    { root, port }: { root: string; port: number },
  ): void {
    const record = { projectId, threadId, directory, root, port, updatedAt: Date.now() };
    this.#change(({ servers, tabs }) => {
      const same = servers.find((each) => previewFolderId(each) === previewFolderId(record));
      // Nothing new to note, so undefined is returned in place of new records. `updatedAt`
      // therefore tells when the root or port last changed, not when the folder was last served.
      if (same?.root === root && same.port === port) return undefined;
      // The old record is replaced and moves to the front: with A, B, C stored, a new port for B
      // gives B, A, C. Without an old record the filter removes nothing.
      return { tabs, servers: [record, ...servers.filter((each) => each !== same)].slice(0, MAX_RECORDS) };
    });
  }

  rememberTab({ projectId, threadId, directory, entry }: PreviewTarget, tabId: string): void {
    const record = { projectId, threadId, directory, entry, tabId, updatedAt: Date.now() };
    this.#change(({ servers, tabs }) => {
      const same = tabs.find((each) => previewTargetId(each) === previewTargetId(record));
      // The same screen in the same tab changes nothing. A different tab replaces the record, so a
      // screen has one remembered tab at a time.
      if (same?.tabId === tabId) return undefined;
      return { servers, tabs: [record, ...tabs.filter((each) => each !== same)].slice(0, MAX_RECORDS) };
    });
  }

  forgetFolder(projectId: string, directory: string): void {
    // Matches the folder in every thread of the project, because the thread id is not compared.
    this.#forget((record) => record.projectId === projectId && record.directory === directory);
  }

  forgetProject(projectId: string): void {
    this.#forget((record) => record.projectId === projectId);
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  #forget(isForgotten: (record: PreviewFolder) => boolean): void {
    // Both lists are filtered in one update. One test serves for both because it reads only the
    // fields that servers and tabs have in common.
    this.#change(({ servers, tabs }) => ({
      servers: servers.filter((record) => !isForgotten(record)),
      tabs: tabs.filter((record) => !isForgotten(record)),
    }));
  }

  #change(change: (records: Records) => Records | undefined): void {
    // Callers do not wait for the update and do not learn of a failure, which is only logged.
    this.#store.update(change).catch((error: unknown) => Logger.error('What previews show could not be noted:', error));
  }
}

/** A record that is not whole is dropped. */
function readRecords(value: unknown): Records {
  const list = (name: string): unknown[] => {
    const stored = isRecord(value) ? value[name] : undefined;
    // A list that is missing or not an array reads as empty, so damage to one list does not cost
    // the other.
    return Array.isArray(stored) ? stored : [];
  };
  return { servers: list('servers').filter(isServerRecord), tabs: list('tabs').filter(isTabRecord) };
}

function isServerRecord(value: unknown): value is ServerRecord {
  return (
    isOfFolder(value) &&
    isFilled(value.root) &&
    Number.isInteger(value.port) &&
    Number(value.port) > 0 &&
    Number(value.port) < 65_536
  );
}

function isTabRecord(value: unknown): value is TabRecord {
  // Null is a valid entry, for a tab without a particular screen. An empty or missing entry drops
  // the record.
  return isOfFolder(value) && isFilled(value.tabId) && (value.entry === null || isFilled(value.entry));
}

function isOfFolder(value: unknown): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    [value.projectId, value.threadId, value.directory].every(isFilled) &&
    typeof value.updatedAt === 'number'
  );
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
