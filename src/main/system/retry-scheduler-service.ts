import { errorText } from '../../lib/error-text.ts';
import { isWaitedOut, PROVIDER_ISSUE_KINDS, TRANSIENT_PROVIDER_RETRY_MS } from '../../lib/providers/provider-issue.ts';
import type { AgentProviderIssueKind } from '../../lib/providers/provider-issue.ts';
import { isRecord } from '../../lib/validation.ts';
import { atMostAStart } from './at-most-a-start.ts';
import type { RetryRecord, RetryScheduler } from './retry-scheduler.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';

const PERSISTENCE_FILE = 'scheduler/retry-scheduler.json';
const RETRY_TICK_MS = 15_000;
/** Each resume prepares a harness and its context, and many limits reset at the same moment. */
const MAX_CONCURRENT_RESUMES = 2;
const RESUME_FAILURE_COOLDOWN_MS = 60_000;
/** A whole answer that was once taken for a failure must not come back as a huge card. */
const MAX_SAVED_ISSUE_MESSAGE_LENGTH = 1_000;
/** An overloaded provider is back long before. */
const MAX_TRANSIENT_WAIT_MS = 15 * 60_000;

export interface RetrySchedulerOptions {
  /** The other instances on the same configuration root. */
  instances: { isRunOwnerAlive(pid: number): boolean };
  pid?: number;
  log?: Log;
}

/** Sessions whose turn waits for something that passes by itself, and their resumes when the time has come. */
export class RetrySchedulerService implements RetryScheduler {
  /** By session id. */
  readonly pending = new Map<string, RetryRecord>();
  readonly #resuming = new Set<string>();
  /** How many of them take up a slot. */
  #starting = 0;
  readonly #store: JsonStore<RetryRecord[]>;
  readonly #instances: RetrySchedulerOptions['instances'];
  readonly #pid: number;
  readonly #log: Log;
  /** Other instances keep their records in the same file, so only what changed here is written. */
  #unsaved = new Map<string, RetryRecord | null>();
  #enabled = true;
  #stopped = false;
  #timer: ReturnType<typeof setInterval> | undefined;
  #continueThread: ((record: RetryRecord) => Promise<void>) | undefined;
  #isStopped: ((record: RetryRecord) => Promise<boolean | undefined>) | undefined;
  #isOnline: (record: RetryRecord) => boolean | Promise<boolean> = () => true;

  constructor(storage: JsonStoreStorage, { instances, pid = process.pid, log = Logger }: RetrySchedulerOptions) {
    this.#store = new JsonStore(storage, {
      path: PERSISTENCE_FILE,
      parse: parseRecords,
      empty: () => [],
      damaged: 'aside',
      log,
    });
    this.#instances = instances;
    this.#pid = pid;
    this.#log = log;
  }

  attachContinue(resume: (record: RetryRecord) => Promise<void>): void {
    this.#continueThread = resume;
  }

  attachStoppedThreadTest(isStopped: (record: RetryRecord) => Promise<boolean | undefined>): void {
    this.#isStopped = isStopped;
  }

  attachNetworkTest(isOnline: (record: RetryRecord) => boolean | Promise<boolean>): void {
    this.#isOnline = isOnline;
  }

  /** Waits for a lost connection go on by themselves whatever the setting says. */
  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
    this.#refreshTimer();
  }

  getPendingRetry(sessionId: string): RetryRecord | undefined {
    return this.pending.get(sessionId);
  }

  async findRetry(sessionId: string): Promise<RetryRecord | undefined> {
    return this.pending.get(sessionId) ?? (await this.listRetries()).find((record) => record.sessionId === sessionId);
  }

  async listRetries(): Promise<RetryRecord[]> {
    await this.#store.flush();
    const saved = await this.#store.read().catch(() => []);
    return [...saved.filter(({ sessionId }) => !this.pending.has(sessionId)), ...this.pending.values()];
  }

  listPending(): RetryRecord[] {
    return [...this.pending.values()];
  }

  /** Whether a turn will go on by itself until then. With `since`, one that was due before doesn't count. */
  hasPendingRetryBefore(deadline: number, since = 0): boolean {
    return this.listPending().some((record) => {
      const { retryAt = Infinity } = record;
      return this.#isAutomatic(record) && since <= retryAt && retryAt <= deadline;
    });
  }

  /** False when the wait is refused. */
  async track(record: RetryRecord): Promise<boolean> {
    const { projectId, threadId, sessionId, harnessId, issueKind } = record;
    try {
      if (await this.#isStopped?.(record)) {
        this.#log.info('Auto-retry not tracked: the user stopped this thread', { projectId, threadId, sessionId });
        return false;
      }
    } catch (error) {
      this.#log.error('Auto-retry veto probe failed; record not tracked', errorText(error));
      return false;
    }
    const owned = { ...record, ownerPid: this.#pid };
    this.#hold(owned);
    this.#log.info('Retry wait retained', {
      projectId,
      threadId,
      harnessId,
      ownerPid: this.#pid,
      issueKind,
      retryAt: record.retryAt === undefined ? null : new Date(record.retryAt).toISOString(),
      automatic: this.#isAutomatic(owned),
    });
    this.refresh();
    return true;
  }

  clear(sessionId: string): void {
    if (this.pending.has(sessionId)) this.#drop(sessionId);
  }

  dropThread(threadId: string): void {
    for (const record of this.listPending()) if (record.threadId === threadId) this.#drop(record.sessionId);
  }

  /** Whoever made the session go on, nothing is left to wait for. */
  resumed(sessionId: string): void {
    this.clear(sessionId);
  }

  /** What an earlier run of the app left waiting. */
  async loadPending(): Promise<void> {
    let records: RetryRecord[];
    try {
      records = await this.#store.read();
    } catch (error) {
      this.#log.error('Auto-resume persisted records could not be read:', error);
      return;
    }
    for (const record of records) {
      const repaired = this.#repairTransientRecord(record);
      if (repaired === record) this.pending.set(record.sessionId, record);
      else this.#hold(repaired);
    }
    if (this.pending.size > 0)
      this.#log.info('Auto-resume restored pending retries after restart', { count: this.pending.size });
    // The first look comes with the interval: until then the threads are made to show that they wait.
    this.#refreshTimer();
  }

  /** Forgets the waits of threads that the user has stopped. */
  async refreshStoppedVeto(): Promise<void> {
    for (const record of this.listPending()) {
      if (!(await this.#askStopped(record)) || this.pending.get(record.sessionId) !== record) continue;
      this.#log.info('Auto-retry dropped: the user stopped this thread', namesOf(record));
      this.#drop(record.sessionId);
    }
  }

  /** What is due already does not wait for the interval. */
  refresh(): void {
    this.#refreshTimer();
    this.#tick();
  }

  /** Settles once the waits are on disk; what a full disk did not take is tried once more. */
  async flush(): Promise<void> {
    await this.#store.flush();
    if (this.#unsaved.size > 0) this.#write();
    await this.#store.flush();
  }

  dispose(): void {
    this.#stopped = true;
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#continueThread = undefined;
    this.#isStopped = undefined;
  }

  /** An account's monthly reset was once taken for the end of an overload, and held threads for weeks. */
  #repairTransientRecord(record: RetryRecord): RetryRecord {
    const { issueKind, retryAt } = record;
    if (issueKind !== 'provider_unavailable' || retryAt === undefined || retryAt <= Date.now() + MAX_TRANSIENT_WAIT_MS)
      return record;
    const soon = Date.now() + TRANSIENT_PROVIDER_RETRY_MS;
    this.#log.info('Repaired a transient provider wait parked beyond its backoff', {
      ...namesOf(record),
      saved: new Date(retryAt).toISOString(),
      repaired: new Date(soon).toISOString(),
    });
    return { ...record, retryAt: soon, resetAt: soon };
  }

  #isAutomatic({ retryAt, issueKind }: RetryRecord): boolean {
    return retryAt !== undefined && isWaitedOut(issueKind, this.#enabled);
  }

  /** The waits of an instance that is gone are anybody's. */
  #ownsRetry({ ownerPid }: RetryRecord): boolean {
    return ownerPid === this.#pid || ownerPid === undefined || !this.#instances.isRunOwnerAlive(ownerPid);
  }

  /** Of several instances one gets the wait of an instance that is gone. Answers the record as it is this one's. */
  async #take(record: RetryRecord): Promise<RetryRecord | undefined> {
    const { sessionId, ownerPid, retryAt } = record;
    if (ownerPid === this.#pid) return record;
    const owned = { ...record, ownerPid: this.#pid };
    let current: RetryRecord | undefined;
    await this.#store.update((saved) => {
      current = saved.find((each) => each.sessionId === sessionId);
      if (current?.ownerPid !== ownerPid || current?.retryAt !== retryAt) return undefined;
      current = owned;
      return saved.map((each) => (each.sessionId === sessionId ? owned : each));
    });
    if (this.pending.get(sessionId) !== record) return undefined;
    if (current) this.pending.set(sessionId, current);
    else this.pending.delete(sessionId);
    return current === owned ? owned : undefined;
  }

  #isReady(record: RetryRecord): boolean {
    return this.#isAutomatic(record) && this.#ownsRetry(record);
  }

  #hold(record: RetryRecord): void {
    this.pending.set(record.sessionId, record);
    this.#save(record.sessionId, record);
    this.#refreshTimer();
  }

  #drop(sessionId: string): void {
    this.pending.delete(sessionId);
    this.#save(sessionId, null);
    this.#refreshTimer();
  }

  #save(sessionId: string, record: RetryRecord | null): void {
    this.#unsaved.set(sessionId, record);
    this.#write();
  }

  #write(): void {
    let changes = new Map<string, RetryRecord | null>();
    this.#store
      .update((saved) => {
        if (this.#unsaved.size === 0) return undefined;
        changes = this.#unsaved;
        this.#unsaved = new Map();
        return [
          ...saved.filter((each) => !changes.has(each.sessionId)),
          ...[...changes.values()].filter((each) => each !== null),
        ];
      })
      .catch((error: unknown) => {
        this.#unsaved = new Map([...changes, ...this.#unsaved]);
        this.#log.error('Waiting threads could not be saved:', error);
      });
  }

  #refreshTimer(): void {
    const runs = !this.#stopped && this.listPending().some((record) => this.#isAutomatic(record));
    if (runs) {
      this.#timer ??= setInterval(() => this.#tick(), RETRY_TICK_MS).unref();
    } else {
      clearInterval(this.#timer);
      this.#timer = undefined;
    }
  }

  #tick(): void {
    this.#resumeDue().catch((error: unknown) => this.#log.error('Due retries could not be looked through:', error));
  }

  async #resumeDue(): Promise<void> {
    const resume = this.#continueThread;
    if (this.#stopped || !resume) return;
    const due = this.listPending().filter(
      (record) =>
        (record.retryAt ?? Infinity) <= Date.now() && !this.#resuming.has(record.sessionId) && this.#isReady(record),
    );
    for (const found of due) {
      const stopped = await this.#askStopped(found);
      const record = stopped === false ? await this.#take(found) : found;
      if (this.#stopped || this.#continueThread !== resume) return;
      if (!record || this.pending.get(record.sessionId) !== record || this.#resuming.has(record.sessionId)) continue;
      if (stopped) {
        this.#log.info('Auto-retry vetoed: the user stopped this thread', namesOf(record));
        this.#drop(record.sessionId);
      } else if (stopped === false && this.#starting < MAX_CONCURRENT_RESUMES && this.#isReady(record)) {
        void this.#start(record, resume);
      }
    }
  }

  /** Nothing when that cannot be said now, and while it may not go on. */
  async #askStopped(record: RetryRecord): Promise<boolean | undefined> {
    try {
      const stopped = this.#isStopped ? await this.#isStopped(record) : false;
      const mayGoOn = stopped !== false || record.issueKind !== 'network' || (await this.#isOnline(record));
      return mayGoOn ? stopped : undefined;
    } catch {
      return undefined;
    }
  }

  /** A resume that waits for its user keeps its record, and takes no other's place. */
  async #start(record: RetryRecord, resume: (record: RetryRecord) => Promise<void>): Promise<void> {
    this.#resuming.add(record.sessionId);
    this.#starting++;
    await atMostAStart(this.#fire(record, resume));
    this.#starting--;
    if (this.#continueThread === resume) this.refresh();
  }

  async #fire(record: RetryRecord, resume: (record: RetryRecord) => Promise<void>): Promise<void> {
    const { sessionId, projectId, threadId, harnessId } = record;
    this.#log.info('Auto-resuming retained thread', { projectId, threadId, harnessId });
    try {
      await resume(record);
      if (this.pending.get(sessionId) === record) this.#drop(sessionId);
    } catch (error) {
      this.#log.error('Auto-resume attempt failed', { projectId, threadId, sessionId }, error);
      if (this.#continueThread === resume) await this.#retryLater(record, resume);
    } finally {
      this.#resuming.delete(sessionId);
    }
  }

  /** The resume may have forgotten the record before it failed; only a newer one stands in the way. */
  async #retryLater(record: RetryRecord, resume: (record: RetryRecord) => Promise<void>): Promise<void> {
    const { sessionId } = record;
    const isCurrent = () => this.#continueThread === resume && (this.pending.get(sessionId) ?? record) === record;
    if (!isCurrent()) return;
    let stopped = false;
    try {
      stopped = (await this.#isStopped?.(record)) ?? false;
    } catch (error) {
      this.#log.error('Auto-resume stop check failed; retaining pending recovery', error);
    }
    if (!isCurrent()) return;
    if (stopped) this.clear(sessionId);
    else this.#hold({ ...record, retryAt: Date.now() + RESUME_FAILURE_COOLDOWN_MS });
  }
}

function parseRecords(value: unknown): RetryRecord[] {
  if (!Array.isArray(value)) throw new Error('The list of waiting threads is damaged.');
  return value.map(readRecord).filter((record) => record !== undefined);
}

function readRecord(value: unknown): RetryRecord | undefined {
  if (!isRecord(value)) return undefined;
  const {
    sessionId,
    projectId,
    threadId,
    harnessId,
    issueKind,
    issueMessage,
    retryAt,
    resetAt,
    attempt,
    rawError,
    ownerPid,
  } = value;
  if (
    typeof sessionId !== 'string' ||
    typeof projectId !== 'string' ||
    typeof threadId !== 'string' ||
    typeof harnessId !== 'string'
  )
    return undefined;
  if (
    !isIssueKind(issueKind) ||
    typeof issueMessage !== 'string' ||
    issueMessage.length > MAX_SAVED_ISSUE_MESSAGE_LENGTH
  )
    return undefined;
  if (retryAt !== undefined && !isFiniteNumber(retryAt)) return undefined;
  return {
    sessionId,
    projectId,
    threadId,
    harnessId,
    issueKind,
    issueMessage,
    ...(retryAt !== undefined && { retryAt }),
    ...(isFiniteNumber(resetAt) && { resetAt }),
    ...(isFiniteNumber(attempt) && { attempt }),
    ...(typeof rawError === 'string' && { rawError }),
    ...(isFiniteNumber(ownerPid) && Number.isInteger(ownerPid) && ownerPid > 0 && { ownerPid }),
  };
}

function isIssueKind(value: unknown): value is AgentProviderIssueKind {
  return PROVIDER_ISSUE_KINDS.some((kind) => kind === value);
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

function namesOf({
  projectId,
  threadId,
  sessionId,
}: RetryRecord): Pick<RetryRecord, 'projectId' | 'threadId' | 'sessionId'> {
  return { projectId, threadId, sessionId };
}
