import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';
import { ensureDir, readJson, writeJson } from '../base/stored-files.ts';

/**
 * A folder is what may be left of a project that its user deleted with its files. Of a session, messages are deleted: until they
 * are gone from the thread, its agent knows less than its user sees.
 */
export type Deletion =
  | { kind: 'session'; id: string; projectId: string }
  | { kind: 'thread'; id: string; projectId: string }
  | { kind: 'project'; id: string; deleteFolder: boolean }
  | { kind: 'folder'; id: string; path: string; name: string };

/** With the process that began it, and when. */
type Note = Deletion & { pid: number; at: number };

/** Tells on the disk what is to go until it is gone, so that the next start finishes what the end of the app cut short. */
export class DeletionNotes {
  readonly #folder: string;
  readonly #log: Log;
  #isQuitting = false;

  constructor(configRoot: string, log: Log = Logger) {
    this.#folder = join(configRoot, 'deletions');
    this.#log = log;
  }

  /** Never rejects. Without its note, which false tells of, a deletion just can't be taken up again. */
  async write(deletion: Deletion): Promise<boolean> {
    try {
      await ensureDir(this.#folder);
      await writeJson(this.#pathOf(deletion), { ...deletion, pid: process.pid, at: Date.now() } satisfies Note);
      return true;
    } catch (error) {
      this.#log.error('A deletion could not be noted', { id: deletion.id }, error);
      return false;
    }
  }

  /** It is gone. Never rejects. */
  async remove(deletion: Pick<Deletion, 'kind' | 'id'>): Promise<void> {
    await rm(this.#pathOf(deletion), { force: true }).catch(() => undefined);
  }

  /** It could not be deleted. Never rejects. */
  async giveUp(deletion: Pick<Deletion, 'kind' | 'id'>): Promise<void> {
    if (!this.#isQuitting) await this.remove(deletion);
  }

  /** What fails from now on is tried again at the next start. */
  keepForNextStart(): void {
    this.#isQuitting = true;
  }

  /** What processes began that are gone. */
  async leftBehind(isAlive: (pid: number) => boolean): Promise<Note[]> {
    const names = await readdir(this.#folder).catch(() => []);
    const notes = await Promise.all(
      names
        .filter((name) => name.endsWith('.json'))
        .map((name) => readJson(join(this.#folder, name)).catch(() => null)),
    );
    return notes.filter(isDeletion).filter(({ pid }) => !isAlive(pid));
  }

  #pathOf({ kind, id }: Pick<Deletion, 'kind' | 'id'>): string {
    return join(this.#folder, `${kind}-${id}.json`);
  }
}

function isDeletion(note: unknown): note is Note {
  if (!isRecord(note) || typeof note['id'] !== 'string') return false;
  if (typeof note['pid'] !== 'number' || typeof note['at'] !== 'number') return false;
  const { kind, projectId, deleteFolder, path, name } = note;
  if (kind === 'folder') return typeof path === 'string' && typeof name === 'string';
  return kind === 'thread' || kind === 'session'
    ? typeof projectId === 'string'
    : kind === 'project' && typeof deleteFolder === 'boolean';
}
