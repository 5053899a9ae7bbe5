/*
 * Keeps a handful of small records in storage, so that the next start can tell how far an install
 * had come and how it ended. Each record has its own file, and its writes and removals go through
 * a queue keyed by that file, which reads also wait for. Data read back is checked for its shape
 * before use, and a malformed record counts as absent. The pure functions beside the class turn a
 * dispatch or failure record into a decision: applied or failed, retry or hold.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { toUpdateInfo, type UpdateInfo } from './update-files.ts';
import { compareVersions } from './versions.ts';

const CACHED_UPDATE_FILE = 'updater/cached-update.json';
const PENDING_INSTALL_FILE = 'updater/pending-install.json';
const INSTALL_DISPATCH_FILE = 'updater/install-dispatch.json';
const INSTALL_FAILURE_FILE = 'updater/install-failure.json';
const NEWEST_RUN_FILE = 'updater/newest-run.json';

/**
 * At this count the install gate also refuses the version and has its downloaded payload dropped.
 */
export const MAX_INSTALL_ATTEMPTS = 3;
/** A failed version is tried by itself once more after a day. */
const RETRY_AFTER_MS = 24 * 3_600_000;

/**
 * Stands from the hand-over until the outcome is known; dispatchedAt is in milliseconds since the
 * epoch.
 */
export interface InstallDispatch {
  version: string;
  dispatchedAt: number;
}

/**
 * The count belongs to one version: a failure of another version starts again at 1. For a failure
 * found at the next start, failedAt is the time of the hand-over.
 */
export interface InstallFailure {
  version: string;
  attempts: number;
  failedAt: number;
}

export type DispatchOutcome =
  | { outcome: 'none' }
  | { outcome: 'applied'; version: string }
  | { outcome: 'failed'; version: string; dispatchedAt: number };

/** No installer says whether it succeeded, so the version that runs afterwards tells. */
export function resolveDispatchOutcome(dispatch: InstallDispatch | null, runningVersion: string): DispatchOutcome {
  if (!dispatch) return { outcome: 'none' };
  // With 2.1.0 dispatched, running 2.1.0 or 2.2.0 means applied, while still running 2.0.0 means
  // failed. The failed case carries dispatchedAt along for the failure record.
  return compareVersions(runningVersion, dispatch.version) >= 0
    ? { outcome: 'applied', version: dispatch.version }
    : { outcome: 'failed', ...dispatch };
}

/** Whether the app may install the version by itself, after what happened to earlier attempts. */
export function allowsAutomaticInstall(failure: InstallFailure | null, version: string, now: number): boolean {
  // Also covers a null failure, whose version reads as undefined.
  if (failure?.version !== version) return true;
  // One failure 23 hours ago still holds the version back, and after 24 hours it may be tried
  // again. After three failures no waiting helps.
  return failure.attempts < MAX_INSTALL_ATTEMPTS && now - failure.failedAt >= RETRY_AFTER_MS;
}

export function describeSuppression({ version, attempts }: InstallFailure): string {
  return `Installing ${version} has failed ${attempts === 1 ? 'once' : `${attempts} times`}, so the app no longer restarts for it by itself. Install it when it suits you.`;
}

/** What must outlive the process: how far an install had come. The last write of a record stands. */
export class InstallRecords {
  readonly #storage: Pick<StorageEngine, 'read' | 'write' | 'remove'>;
  readonly #writes = new KeyedQueue();

  constructor(storage: Pick<StorageEngine, 'read' | 'write' | 'remove'>) {
    this.#storage = storage;
  }

  async cachedUpdate(): Promise<UpdateInfo | null> {
    return toUpdateInfo(await this.#read(CACHED_UPDATE_FILE));
  }

  keepCachedUpdate(info: UpdateInfo): Promise<void> {
    return this.#write(CACHED_UPDATE_FILE, info, 'failed to keep the cached update');
  }

  clearCachedUpdate(): Promise<void> {
    return this.#remove(CACHED_UPDATE_FILE, 'failed to clear the cached update');
  }

  /** Undefined unless an install was waiting when the app ended. */
  async pendingInstall(): Promise<{ approved: boolean } | undefined> {
    const record = await this.#read(PENDING_INSTALL_FILE);
    // A stored pending of false reads like no record at all, which is how the gate cancels a wait
    // without removing the file.
    return isRecord(record) && record.pending === true ? { approved: record.approved === true } : undefined;
  }

  keepPendingInstall(
    record: { pending: boolean; approved: boolean },
    failure = 'failed to keep the pending install',
  ): Promise<void> {
    // The failure text only goes to the log.
    return this.#write(PENDING_INSTALL_FILE, record, failure);
  }

  async dispatch(): Promise<InstallDispatch | null> {
    const record = await this.#read(INSTALL_DISPATCH_FILE);
    if (!isRecord(record)) return null;
    const { version, dispatchedAt } = record;
    return typeof version === 'string' && typeof dispatchedAt === 'number' ? { version, dispatchedAt } : null;
  }

  keepDispatch(dispatch: InstallDispatch): Promise<void> {
    return this.#write(INSTALL_DISPATCH_FILE, dispatch, 'failed to record the install dispatch');
  }

  clearDispatch(failure = 'failed to clear the install dispatch'): Promise<void> {
    return this.#remove(INSTALL_DISPATCH_FILE, failure);
  }

  async failure(): Promise<InstallFailure | null> {
    const record = await this.#read(INSTALL_FAILURE_FILE);
    if (!isRecord(record)) return null;
    const { version, attempts, failedAt } = record;
    return typeof version === 'string' && typeof attempts === 'number' && typeof failedAt === 'number'
      ? { version, attempts, failedAt }
      : null;
  }

  keepFailure(failure: InstallFailure): Promise<void> {
    return this.#write(INSTALL_FAILURE_FILE, failure, 'failed to persist the install failure record');
  }

  clearFailure(): Promise<void> {
    return this.#remove(INSTALL_FAILURE_FILE, 'failed to clear the install failure record');
  }

  /** The newest version that has run here, however it came. */
  async newestRun(): Promise<string | undefined> {
    const record = await this.#read(NEWEST_RUN_FILE);
    return isRecord(record) && typeof record.version === 'string' ? record.version : undefined;
  }

  keepNewestRun(version: string): Promise<void> {
    return this.#write(NEWEST_RUN_FILE, { version }, 'failed to keep the newest version that has run');
  }

  /** Waits for the writes that run. */
  async settled(): Promise<void> {
    // A new record file must be added here too, or its writes are not waited for.
    const files = [
      CACHED_UPDATE_FILE,
      PENDING_INSTALL_FILE,
      INSTALL_DISPATCH_FILE,
      INSTALL_FAILURE_FILE,
      NEWEST_RUN_FILE,
    ];
    await Promise.all(files.map((file) => this.#writes.settled(file)));
  }

  async #read(file: string): Promise<unknown> {
    // Without this wait, a read right after a write could still return the old content. Read
    // errors, unlike write errors, reach the caller.
    await this.#writes.settled(file);
    return await this.#storage.read(file);
  }

  #write(file: string, value: unknown, failure: string): Promise<void> {
    // A failed write is logged and the promise still resolves, so callers may leave it unawaited,
    // but cannot learn from it whether the record was kept.
    return this.#writes
      .run(file, () => this.#storage.write(file, value))
      .catch((error: unknown) => Logger.error(`Updater: ${failure}`, error));
  }

  #remove(file: string, failure: string): Promise<void> {
    return this.#writes
      .run(file, () => this.#storage.remove(file))
      .catch((error: unknown) => Logger.error(`Updater: ${failure}`, error));
  }
}
