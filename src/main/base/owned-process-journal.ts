import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import { CrossProcessMutex } from './cross-process-mutex.ts';
import { type Log, Logger } from './logger.ts';
import { processExists } from './process-exists.ts';
import { INSTANCE_OWNER_ID, isOwnerId, isOwnerRunning, ownerPid } from './process-ownership.ts';
import { atomicWrite } from './stored-files.ts';

export const OWNED_PROCESSES_FILE = 'owned-processes.json';
const STORE_VERSION = 1;
/** Joins the changes of a busy moment into one write. */
const FLUSH_DEBOUNCE_MS = 500;
/** A full disk may have room by then. */
const RETRY_MS = 5_000;
const MAX_ROOTS = 512;
const LOCK_TIMEOUT_MS = 2_000;

/** A process some instance launched, with everything below it. */
export interface OwnedProcessRoot {
  pid: number;
  command: string;
  cwd: string;
  /** The instance that launched it. */
  owner?: string;
  /** A process with this pid that started later is another one. */
  recordedAt?: number;
  /** Older versions took over processes of other instances. */
  adopted?: true;
}

interface OwnedProcessJournalOptions {
  /** Holds the lock between the instances that write the file; its own folder by default. */
  lockRoot?: string;
  log?: Log;
}

/**
 * What this instance launched, on disk, so that a later one can end what a crash left behind. Other instances write
 * the same file: each write reads it again and changes only this instance's part.
 */
export class OwnedProcessJournal {
  private readonly path: string;
  private readonly mutex: CrossProcessMutex;
  private readonly log: Log;
  private readonly writes = new KeyedQueue();
  /** What changed since the last write; null for a root that is gone. */
  private changes = new Map<number, OwnedProcessRoot | null>();
  private readonly known = new Map<number, OwnedProcessRoot>();
  private timer: NodeJS.Timeout | undefined;

  constructor(path: string, { lockRoot = dirname(path), log = Logger }: OwnedProcessJournalOptions = {}) {
    this.path = path;
    this.log = log;
    this.mutex = new CrossProcessMutex('owned-processes', lockRoot, log);
  }

  register(pid: number, command = '', cwd = ''): void {
    const root = { pid, command, cwd, owner: INSTANCE_OWNER_ID, recordedAt: Date.now() };
    this.known.set(pid, root);
    this.change(pid, root);
  }

  /** The root has ended, or a reap has dealt with it. */
  unregister(pid: number): void {
    this.known.delete(pid);
    this.change(pid, null);
  }

  /** The roots on disk, of every instance. A damaged file has none. */
  async load(): Promise<OwnedProcessRoot[]> {
    const roots = await this.readRoots();
    for (const root of roots) this.known.set(root.pid, root);
    return roots;
  }

  /** Drops every root it knows of, but leaves those of instances that still run. */
  clear(): void {
    for (const [pid, { owner }] of this.known) {
      if (owner === undefined || owner === INSTANCE_OWNER_ID || !isInstanceAlive(owner)) this.unregister(pid);
    }
  }

  /** Writes what is pending now. A write that fails is logged, and made up for as soon as that can be. */
  flush(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    return this.writes.run(this.path, async () => {
      if (this.changes.size === 0) return;
      const writing = this.changes;
      this.changes = new Map();
      try {
        await this.merge(writing);
      } catch (error) {
        this.changes = new Map([...writing, ...this.changes]);
        this.log.error('The list of started processes could not be written:', error);
        // What has ended may stand there until the next write: a later launch sees that it is gone.
        if (this.changes.values().some((root) => root !== null)) this.flushIn(RETRY_MS);
      }
    });
  }

  private change(pid: number, root: OwnedProcessRoot | null): void {
    this.changes.set(pid, root);
    this.flushIn(FLUSH_DEBOUNCE_MS);
  }

  private flushIn(ms: number): void {
    this.timer ??= setTimeout(() => void this.flush(), ms).unref();
  }

  private async merge(changes: ReadonlyMap<number, OwnedProcessRoot | null>): Promise<void> {
    await mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
    const release = await this.mutex.acquire({ timeoutMs: LOCK_TIMEOUT_MS });
    try {
      const others = (await this.readRoots()).filter(({ pid }) => !changes.has(pid));
      const own = [...changes.values()].filter((root) => root !== null);
      const roots = [...others, ...own].slice(-MAX_ROOTS);
      await atomicWrite(this.path, `${JSON.stringify({ version: STORE_VERSION, roots })}\n`);
    } finally {
      await release();
    }
  }

  private async readRoots(): Promise<OwnedProcessRoot[]> {
    try {
      const journal: unknown = JSON.parse(await readFile(this.path, 'utf8'));
      const roots = isRecord(journal) && Array.isArray(journal['roots']) ? journal['roots'] : [];
      return roots.map(readRoot).filter((root) => root !== undefined);
    } catch {
      return [];
    }
  }
}

/**
 * The journals of every browser profile below a configuration root. Each profile keeps its own, so a later launch
 * looks into all of them for what an earlier one left behind.
 */
export async function findOwnedProcessJournals(configRoot: string): Promise<string[]> {
  const instances = join(configRoot, 'electron-instances');
  const slots = await readdir(instances).catch(() => []);
  return [
    join(configRoot, 'electron'),
    join(configRoot, 'dev-browser-profile'),
    ...slots.filter((slot) => /^slot-\d+$/.test(slot)).map((slot) => join(instances, slot)),
  ]
    .map((profile) => join(profile, OWNED_PROCESSES_FILE))
    .filter((path) => existsSync(path));
}

function readRoot(value: unknown): OwnedProcessRoot | undefined {
  if (!isRecord(value)) return undefined;
  const { pid, command, cwd, owner, recordedAt, adopted } = value;
  if (typeof pid !== 'number' || !Number.isSafeInteger(pid) || pid <= 0) return undefined;
  return {
    pid,
    command: typeof command === 'string' ? command : '',
    cwd: typeof cwd === 'string' ? cwd : '',
    ...(isOwnerId(owner) ? { owner } : {}),
    ...(typeof recordedAt === 'number' ? { recordedAt } : {}),
    ...(adopted === true ? { adopted } : {}),
  };
}

function isInstanceAlive(owner: string): boolean {
  const pid = ownerPid(owner);
  return pid !== undefined && isOwnerRunning(owner, new Set(processExists(pid) ? [pid] : []));
}
