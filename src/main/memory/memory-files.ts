import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { memoryLocationForScopes } from '../../lib/memory/memory-scopes.ts';
import type { MemoryEntry, MemoryOwners } from '../../lib/types/memory.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { isEntityId, validateEntityId } from '../../lib/validation.ts';
import { CrossProcessMutex } from '../base/cross-process-mutex.ts';
import type { Log } from '../base/logger.ts';
import { clearRepeatedFailure, reportRepeatedFailure } from '../base/repeated-failure.ts';
import { reportDamagedFile } from '../storage/unheard-notices.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { type MemoryFileText, readMemoryMd, serializeMemoryMd } from './memory-markdown.ts';
import { validateMemoryEntries } from './memory-records.ts';

/** Nobody holds the files longer than it takes to read and write one. */
const LOCK_TIMEOUT_MS = 10_000;

export type MemoryStorage = Pick<
  StorageEngine,
  'root' | 'resolve' | 'write' | 'readRaw' | 'writeRaw' | 'appendRaw' | 'listDirectories' | 'getConfig'
>;

/** The folder of a container's or a thread's memory; without a project, of the memory that several share. */
export function memoryDirectory(projectId?: string, threadId?: string): string {
  if (projectId === undefined) {
    if (threadId !== undefined) throw new TypeError('Thread memory requires a project ID');
    return 'memory';
  }
  const container =
    projectId === INBOX_PROJECT_ID ? 'memory/chats' : `memory/projects/${validateEntityId(projectId, 'Project ID')}`;
  return threadId === undefined ? container : `${container}/threads/${validateEntityId(threadId, 'Thread ID')}`;
}

/** What people write into the file of a place is for that place, unless they say otherwise. */
export function readMemoryFile(text: string, projectId?: string, threadId?: string): MemoryFileText {
  return readMemoryMd(text, Date.now(), ownPlace(projectId, threadId));
}

function ownPlace(projectId?: string, threadId?: string): Pick<MemoryEntry, 'scopes' | keyof MemoryOwners> | undefined {
  if (projectId === undefined) return undefined;
  if (threadId !== undefined)
    return { scopes: [projectId === ASSISTANT_SPACE_ID ? 'task' : 'thread'], projectId, threadId };
  if (projectId === INBOX_PROJECT_ID) return { scopes: ['chat'], projectId };
  return { scopes: [projectId === ASSISTANT_SPACE_ID ? 'assistant' : 'project'], projectId };
}

/** The entries with the ids that their scopes call for. One that belongs into another file is refused. */
export function normalizeEntriesForLocation(
  entries: readonly MemoryEntry[],
  projectId?: string,
  threadId?: string,
): MemoryEntry[] {
  return entries.map((entry) => {
    const owners = memoryLocationForScopes(entry.scopes, entry);
    if (owners.projectId !== projectId || owners.threadId !== threadId)
      throw new TypeError(`Memory entry "${entry.label}" does not belong in this storage scope`);
    const { projectId: _project, scopeBucketId: _bucket, threadId: _thread, assistantId: _assistant, ...own } = entry;
    return { ...own, ...owners };
  });
}

/**
 * The entries, in one Markdown file for each place. People edit these files too, so a change keeps a copy of what it
 * could not read. Changes read the file again under a lock that all instances share.
 */
export class MemoryFiles {
  readonly #storage: MemoryStorage;
  readonly #log: Log;
  readonly #changes = new KeyedQueue();

  constructor(storage: MemoryStorage, log: Log) {
    this.#storage = storage;
    this.#log = log;
  }

  /** Empty when there is no such file. */
  async text(projectId?: string, threadId?: string): Promise<string> {
    return (await this.#storage.readRaw(pathOf(projectId, threadId))) ?? '';
  }

  async entries(projectId?: string, threadId?: string): Promise<MemoryEntry[]> {
    return readMemoryFile(await this.text(projectId, threadId), projectId, threadId).entries;
  }

  /** For whoever gathers several files: one that cannot be read costs its own entries alone. */
  async readableEntries(
    projectId?: string,
    threadId?: string,
    leftOut?: (what: string) => void,
  ): Promise<MemoryEntry[]> {
    const path = pathOf(projectId, threadId);
    const incident = `The memory file "${path}" could not be read`;
    try {
      const { entries, damaged } = readMemoryFile(await this.text(projectId, threadId), projectId, threadId);
      clearRepeatedFailure(incident);
      if (damaged) leftOut?.(`Part of what ${this.#storage.resolve(path)} remembers, since it is damaged.`);
      return entries;
    } catch (error) {
      reportRepeatedFailure(incident, error);
      leftOut?.(`What ${this.#storage.resolve(path)} remembers, since the file can't be read.`);
      return [];
    }
  }

  /** Of the container and, behind them, of each of its threads. */
  async entriesBelow(projectId: string, leftOut?: (what: string) => void): Promise<MemoryEntry[]> {
    const threadIds = await this.#idsBelow(`${memoryDirectory(projectId)}/threads`);
    const files = await Promise.all(
      [undefined, ...threadIds].map((threadId) => this.readableEntries(projectId, threadId, leftOut)),
    );
    return files.flat();
  }

  projectIds(): Promise<string[]> {
    return this.#idsBelow('memory/projects');
  }

  /** `change` answers all entries that the file is to hold, or undefined to leave it alone. */
  change(
    projectId: string | undefined,
    threadId: string | undefined,
    change: (entries: MemoryEntry[]) => readonly MemoryEntry[] | undefined,
  ): Promise<void> {
    const path = pathOf(projectId, threadId);
    return this.#changes.run('memory', async () => {
      const release = await new CrossProcessMutex('memory', this.#storage.root, this.#log).acquire({
        timeoutMs: LOCK_TIMEOUT_MS,
      });
      try {
        const text = await this.text(projectId, threadId);
        const { entries, damaged } = readMemoryFile(text, projectId, threadId);
        const next = change(entries);
        if (!next) return;
        const checked = normalizeEntriesForLocation(validateMemoryEntries(next), projectId, threadId);
        if (damaged) await this.#keepAside(path, text);
        await this.#storage.writeRaw(path, serializeMemoryMd(checked));
      } finally {
        await release();
      }
    });
  }

  async #idsBelow(folder: string): Promise<string[]> {
    const names = await this.#storage.listDirectories(folder).catch((): string[] => []);
    return names.filter(isEntityId);
  }

  async #keepAside(path: string, text: string): Promise<void> {
    const kept = `${path}.damaged-${Date.now()}`;
    await this.#storage.writeRaw(kept, text);
    reportDamagedFile(this.#storage.resolve(path));
    this.#log.error(`Parts of a memory file could not be read. Its former text is kept as "${kept}".`);
  }
}

function pathOf(projectId?: string, threadId?: string): string {
  return `${memoryDirectory(projectId, threadId)}/memory.md`;
}
