import {
  type FSWatcher,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { CheckpointUpdatedEvent } from '../../lib/types/agent-event.ts';
import type { ThreadChangeBatch } from './instance-bus-frame.ts';
import { parseDesignation, parseEntry } from './instance-entry.ts';
import type { CheckpointNotice, InstanceEntry, OwnerDesignation } from './instance-entry.ts';
import { bootedAt, processExists } from '../base/process-exists.ts';
import type { ThreadChangeKind } from '../system/thread-broadcast.ts';

const HEARTBEAT_MS = 30_000;
const HEARTBEAT_STALE_MS = 3 * HEARTBEAT_MS;
const NOTICE_STALE_MS = 120_000;
const THREAD_CHANGE_COALESCE_MS = 250;
const THREAD_CHANGE_BATCH_LIMIT = 64;
const KEPT_NOTICES = 64;
const MAX_DELIVERED_IDS = 1_024;
const WATCHER_RESTART_MS = 5_000;
const ENTRIES_TTL_MS = 1_000;
const OWNER_FILE = 'owner.json';

interface InstanceRegistryOptions {
  /** The folder that all instances on a configuration root share. */
  directory: string;
  pid?: number;
  instanceKey?: string;
}

type InstanceAge = Pick<InstanceEntry, 'startedAt' | 'pid'>;
type ChangedThread = ThreadChangeBatch['rows'][number];

const byAge = (a: InstanceAge, b: InstanceAge): number => a.startedAt - b.startedAt || a.pid - b.pid;

/**
 * How the instances on one configuration root see each other: each keeps one small file fresh and reads those of the others.
 * There is no server, and nobody writes another's file.
 */
export class InstanceRegistry {
  readonly #directory: string;
  readonly #pid: number;
  readonly #entry: Required<Omit<InstanceEntry, 'askingThreads'>>;
  #askingThreads: () => readonly string[] = () => [];
  readonly #siblingThreads = new Listeners<[ThreadChangeBatch]>();
  readonly #localThreads = new Listeners<[ThreadChangeBatch]>();
  readonly #checkpoints = new Listeners<[CheckpointUpdatedEvent]>();
  readonly #activity = new Listeners<[]>();
  readonly #membership = new Listeners<[]>();
  readonly #ownership = new Listeners<[]>();
  readonly #deliveredBatches = new RecentIds();
  readonly #deliveredCheckpoints = new RecentIds();
  readonly #pending: Record<ThreadChangeKind, Map<string, ChangedThread>> = {
    row: new Map(),
    draft: new Map(),
    messages: new Map(),
    deleted: new Map(),
  };
  /** When an instance that was live stopped writing; on a clock that stands still while the machine sleeps. */
  readonly #silentSince = new Map<number, number>();
  readonly #seenLive = new Set<number>();
  #cached: { at: number; entries: InstanceEntry[] } | undefined;
  #liveSignature = '';
  #ownerSignature = '';
  #batchNumber = 0;
  #noticeNumber = 0;
  #heartbeat: ReturnType<typeof setInterval> | undefined;
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #watcher: FSWatcher | undefined;
  #watcherRestart: ReturnType<typeof setTimeout> | undefined;
  #running = false;

  constructor({ directory, pid = process.pid, instanceKey = process.execPath || 'unknown' }: InstanceRegistryOptions) {
    this.#directory = directory;
    this.#pid = pid;
    this.#entry = { pid, startedAt: Date.now(), lastHeartbeat: 0, instanceKey, checkpointEvents: [], threadEvents: [] };
  }

  /** One that cannot register, on a full disk say, tries again with each heartbeat: whom nobody sees, they take for gone. */
  start(): void {
    if (this.#running) return;
    this.#running = true;
    this.#pruneStaleEntries();
    attempt(() => this.#write());
    this.#liveSignature = this.#signatureOfLive();
    this.#ownerSignature = String(this.effectiveOwnerPid());
    this.#startWatcher();
    this.#heartbeat = setInterval(() => this.beat(), HEARTBEAT_MS).unref();
  }

  stop(): void {
    this.#flushThreadChanges();
    this.#running = false;
    clearInterval(this.#heartbeat);
    clearTimeout(this.#flushTimer);
    clearTimeout(this.#watcherRestart);
    this.#watcher?.close();
    this.#watcher = undefined;
    this.#cached = undefined;
    attempt(() => rmSync(this.#pathOf(this.#pid), { force: true }));
  }

  /** Also at once when the machine wakes: until then the others look gone to each other. */
  beat(): void {
    attempt(() => this.#write());
    this.#checkMembership();
    if (!this.#watcher) this.#startWatcher();
    // What the watch has missed.
    for (const entry of this.#liveEntries()) if (entry.pid !== this.#pid) this.#deliver(entry);
    this.#checkOwnership();
  }

  /** This process included. */
  liveInstancePids(): number[] {
    return this.#liveEntries().map(({ pid }) => pid);
  }

  hasOtherLiveInstance(): boolean {
    return this.liveInstancePids().some((pid) => pid !== this.#pid);
  }

  /** Of several that are started at once, the first takes up what an earlier run of the app has left. */
  hasEarlierLiveInstance(): boolean {
    return this.#liveEntries().some((entry) => byAge(entry, this.#entry) < 0);
  }

  /** Ask only for other processes. */
  isRunOwnerAlive(pid: number): boolean {
    return this.liveInstancePids().includes(pid);
  }

  /** The others hear with each heartbeat whose cards stand here. */
  tellAskingThreads(read: () => readonly string[]): void {
    this.#askingThreads = read;
  }

  /** Whether another instance may show a card of the thread. An older version of the app does not say. */
  isAskedElsewhere(threadId: string): boolean {
    return this.#liveEntries().some(
      ({ pid, askingThreads }) => pid !== this.#pid && (askingThreads?.includes(threadId) ?? true),
    );
  }

  /** Who does the work that runs once per configuration root. */
  effectiveOwnerPid(): number | null {
    const live = this.#liveEntries().toSorted(byAge);
    const designated = this.#readDesignation();
    if (designated?.instanceKey !== undefined) {
      // While that app is not running another one stands in for it.
      const same = live.filter(({ instanceKey }) => instanceKey === designated.instanceKey);
      const owner = same.find(({ pid }) => pid === designated.pid) ?? same[0];
      if (owner) return owner.pid;
    } else if (designated) {
      if (live.some(({ pid }) => pid === designated.pid)) return designated.pid;
      attempt(() => rmSync(join(this.#directory, OWNER_FILE), { force: true }));
    }
    return live[0]?.pid ?? null;
  }

  incumbentPid(): number | null {
    return this.effectiveOwnerPid();
  }

  isIncumbentInstance(): boolean {
    return this.effectiveOwnerPid() === this.#pid;
  }

  /** False when it could not be written down. */
  transferOwnership(pid = this.#pid): boolean {
    if (!Number.isSafeInteger(pid) || pid <= 0) return false;
    const instanceKey =
      pid === this.#pid ? this.#entry.instanceKey : this.#liveEntries().find((entry) => entry.pid === pid)?.instanceKey;
    const designation: OwnerDesignation = {
      pid,
      assignedAt: Date.now(),
      ...(instanceKey !== undefined && { instanceKey }),
    };
    try {
      mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
      writeFileSync(join(this.#directory, OWNER_FILE), JSON.stringify(designation), { mode: 0o600 });
    } catch {
      return false;
    }
    this.#checkOwnership();
    return true;
  }

  onOwnershipChanged(listener: () => void): () => void {
    return this.#ownership.add(listener);
  }
  onLiveInstanceSetChanged(listener: () => void): () => void {
    return this.#membership.add(listener);
  }
  /** After every file of another instance, whether or not the set of instances changed. */
  onLiveInstanceActivity(listener: () => void): () => void {
    return this.#activity.add(listener);
  }
  onThreadChanged(listener: (batch: ThreadChangeBatch) => void): () => void {
    return this.#siblingThreads.add(listener);
  }
  onLocalThreadChanged(listener: (batch: ThreadChangeBatch) => void): () => void {
    return this.#localThreads.add(listener);
  }
  onCheckpointUpdated(listener: (event: CheckpointUpdatedEvent) => void): () => void {
    return this.#checkpoints.add(listener);
  }

  publishThreadChanged(projectId: string, threadId: string, kind: ThreadChangeKind): void {
    const key = `${projectId}\0${threadId}`;
    // A thread that is gone has no other news.
    if (kind === 'deleted') for (const changes of Object.values(this.#pending)) changes.delete(key);
    if (kind === 'deleted' || !this.#pending.deleted.has(key)) this.#pending[kind].set(key, { projectId, threadId });
    this.#armFlush();
  }

  publishCheckpointUpdated(event: CheckpointUpdatedEvent): void {
    const notice: CheckpointNotice = { id: this.#nextId((this.#noticeNumber += 1)), emittedAt: Date.now(), event };
    this.#entry.checkpointEvents = [...this.#entry.checkpointEvents, notice].slice(-KEPT_NOTICES);
    attempt(() => this.#write());
  }

  /** The others look up what runs now, which scopes and assistants there are, and how the app is set. */
  publishTurnActivity(): void {
    attempt(() => this.#write());
  }

  #armFlush(): void {
    this.#flushTimer ??= setTimeout(() => this.#flushThreadChanges(), THREAD_CHANGE_COALESCE_MS).unref();
  }

  #flushThreadChanges(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const [rows, drafts, messages, deleted] = (['row', 'draft', 'messages', 'deleted'] as const).map((kind) =>
      takeFirst(this.#pending[kind], THREAD_CHANGE_BATCH_LIMIT),
    );
    if (
      !rows ||
      !drafts ||
      !messages ||
      !deleted ||
      rows.length + drafts.length + messages.length + deleted.length === 0
    )
      return;
    const batch: ThreadChangeBatch = {
      id: this.#nextId((this.#batchNumber += 1)),
      emittedAt: Date.now(),
      rows,
      drafts,
      messages,
      deleted,
    };
    this.#entry.threadEvents = [...this.#entry.threadEvents, batch].slice(-KEPT_NOTICES);
    attempt(() => this.#write());
    this.#localThreads.call(batch);
    if (Object.values(this.#pending).some(({ size }) => size > 0)) this.#armFlush();
  }

  #nextId(number: number): string {
    return `${this.#pid}:${this.#entry.startedAt}:${number}`;
  }

  #pathOf(pid: number): string {
    return join(this.#directory, `${pid}.json`);
  }

  /** Readers see the old entry or the new one, never half of it. */
  #write(): void {
    if (!this.#running) return;
    this.#entry.lastHeartbeat = Date.now();
    this.#entry.checkpointEvents = this.#entry.checkpointEvents.filter(isRecent);
    this.#entry.threadEvents = this.#entry.threadEvents.filter(isRecent);
    const [checkpointEvent, threadEvent] = [this.#entry.checkpointEvents.at(-1), this.#entry.threadEvents.at(-1)];
    const temporary = join(this.#directory, `.${this.#pid}.tmp`);
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    const entry = { ...this.#entry, askingThreads: this.#askingThreads(), checkpointEvent, threadEvent };
    try {
      writeFileSync(temporary, JSON.stringify(entry), { mode: 0o600 });
      renameSync(temporary, this.#pathOf(this.#pid));
    } catch {
      this.#renew();
    }
    this.#cached = undefined;
  }

  /** A full disk takes no new entry, but a new time in the old one. Without it the others would take over what goes on here. */
  #renew(): void {
    const path = this.#pathOf(this.#pid);
    const time = `"lastHeartbeat":${this.#entry.lastHeartbeat}`;
    writeFileSync(path, readFileSync(path, 'utf8').replace(/"lastHeartbeat":\d+/, time), { flag: 'r+' });
  }

  /** The files are read once in a while, but whoever was killed since is gone at once. */
  #liveEntries(): InstanceEntry[] {
    const now = performance.now();
    if (!this.#cached || now - this.#cached.at >= ENTRIES_TTL_MS)
      this.#cached = { at: now, entries: this.#entryFiles().flatMap((name) => this.#readEntry(name) ?? []) };
    return this.#cached.entries.filter((entry) => this.#isLive(entry));
  }

  #entryFiles(): string[] {
    try {
      return readdirSync(this.#directory).filter((name) => /^\d+\.json$/.test(name));
    } catch {
      return [];
    }
  }

  #readEntry(name: string): InstanceEntry | undefined {
    try {
      return parseEntry(readFileSync(join(this.#directory, name), 'utf8'));
    } catch {
      return undefined;
    }
  }

  /**
   * A process alone proves nothing, since its number may have gone to another, above all when the machine has started anew. But
   * one that was live and now is silent may only have slept with the machine, and gets as long again awake.
   */
  #isLive({ pid, lastHeartbeat }: InstanceEntry): boolean {
    if (!processExists(pid)) {
      this.#seenLive.delete(pid);
      this.#silentSince.delete(pid);
      return false;
    }
    const isOfThisRun = this.#seenLive.has(pid) || lastHeartbeat > bootedAt();
    if (isOfThisRun && Date.now() - lastHeartbeat <= HEARTBEAT_STALE_MS) {
      this.#seenLive.add(pid);
      this.#silentSince.delete(pid);
      return true;
    }
    if (!this.#seenLive.has(pid)) return false;
    const since = this.#silentSince.get(pid) ?? performance.now();
    this.#silentSince.set(pid, since);
    return performance.now() - since <= HEARTBEAT_STALE_MS;
  }

  #pruneStaleEntries(): void {
    for (const name of this.#entryFiles()) {
      const entry = this.#readEntry(name);
      if (!entry || !this.#isLive(entry)) attempt(() => rmSync(join(this.#directory, name), { force: true }));
    }
  }

  #readDesignation(): OwnerDesignation | undefined {
    try {
      return parseDesignation(readFileSync(join(this.#directory, OWNER_FILE), 'utf8'));
    } catch {
      return undefined;
    }
  }

  #signatureOfLive(): string {
    return this.liveInstancePids()
      .toSorted((a, b) => a - b)
      .join(',');
  }

  #checkMembership(): void {
    this.#cached = undefined;
    const signature = this.#signatureOfLive();
    if (signature === this.#liveSignature) return;
    this.#liveSignature = signature;
    this.#membership.call();
  }

  #checkOwnership(): void {
    const signature = String(this.effectiveOwnerPid());
    if (signature === this.#ownerSignature) return;
    this.#ownerSignature = signature;
    this.#ownership.call();
  }

  #startWatcher(): void {
    if (!this.#running) return;
    const restart = (): void => {
      this.#watcher?.close();
      this.#watcher = undefined;
      clearTimeout(this.#watcherRestart);
      this.#watcherRestart = setTimeout(() => this.#startWatcher(), WATCHER_RESTART_MS).unref();
    };
    try {
      this.#watcher?.close();
      this.#watcher = watch(this.#directory, { persistent: false }, (_event, name) => this.#noticeFile(name));
      this.#watcher.on('error', restart);
    } catch {
      restart();
    }
  }

  #noticeFile(name: string | null): void {
    // Each entry is written under another name first.
    if (!this.#running || name === `${this.#pid}.json` || name?.endsWith('.tmp')) return;
    this.#cached = undefined;
    const changed = (name === null ? this.#entryFiles() : [name]).filter(
      (each) => /^\d+\.json$/.test(each) && each !== `${this.#pid}.json`,
    );
    for (const each of changed) {
      const entry = this.#readEntry(each);
      if (entry) this.#deliver(entry);
    }
    this.#activity.call();
    this.#checkMembership();
    this.#checkOwnership();
  }

  /** Every notice comes at least once, and is passed on once. */
  #deliver({ checkpointEvents = [], threadEvents = [] }: InstanceEntry): void {
    for (const notice of checkpointEvents)
      if (isNews(notice, this.#deliveredCheckpoints)) this.#checkpoints.call(notice.event);
    for (const batch of threadEvents) this.deliverThreadEvent(batch);
  }

  /** Also for a batch that came over the live link between instances. */
  deliverThreadEvent(batch: ThreadChangeBatch): void {
    if (!isNews(batch, this.#deliveredBatches)) return;
    const wellFormed = (changes: readonly ChangedThread[]) =>
      changes.flatMap(({ projectId, threadId }) =>
        typeof projectId === 'string' && projectId !== '' && typeof threadId === 'string' && threadId !== ''
          ? [{ projectId, threadId }]
          : [],
      );
    const [rows, drafts, messages, deleted] = [
      wellFormed(batch.rows),
      wellFormed(batch.drafts),
      wellFormed(batch.messages),
      wellFormed(batch.deleted),
    ];
    if (rows.length + drafts.length + messages.length + deleted.length === 0) return;
    this.#siblingThreads.call({ id: batch.id, emittedAt: batch.emittedAt, rows, drafts, messages, deleted });
  }
}

class Listeners<Args extends unknown[]> {
  readonly #listeners = new Set<(...args: Args) => void>();

  add(listener: (...args: Args) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** One that throws keeps the news from nobody else. */
  call(...args: Args): void {
    for (const listener of this.#listeners) attempt(() => listener(...args));
  }
}

class RecentIds {
  readonly #ids = new Set<string>();

  /** False for one that was there. */
  add(id: string): boolean {
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    const [oldest] = this.#ids;
    if (this.#ids.size > MAX_DELIVERED_IDS && oldest !== undefined) this.#ids.delete(oldest);
    return true;
  }
}

/** An old notice tells of a state that everybody has read again since. */
const isRecent = ({ emittedAt }: { emittedAt: number }): boolean => Date.now() - emittedAt <= NOTICE_STALE_MS;

function isNews(notice: { id: string; emittedAt: number }, delivered: RecentIds): boolean {
  return isRecent(notice) && delivered.add(notice.id);
}

function takeFirst(changes: Map<string, ChangedThread>, limit: number): ChangedThread[] {
  const taken = [...changes].slice(0, limit);
  for (const [key] of taken) changes.delete(key);
  return taken.map(([, change]) => change);
}

function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // The next heartbeat makes up for it.
  }
}
