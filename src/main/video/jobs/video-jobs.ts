/*
 * Runs long video work one job at a time and keeps a record of how each job went. start enters the
 * job and answers at once, while #run carries it out, writes its progress into the live record and
 * settles its final state. Cancelling, forgetting, disposing and the deadline all go through the
 * job's AbortController, and the reason given there decides how the job is said to have ended.
 * Callers are handed copies of records.
 */
import { randomUUID } from 'node:crypto';
import { errorText } from '../../../lib/error-text.ts';
import type { VideoJobRecord } from '../../../lib/types/video.ts';
import type { Work } from '../../../lib/types/work.ts';
import { AwakeTimer } from '../../base/awake-timer.ts';
import { appServiceRegistry, type AppServiceRegistry } from '../../system/app-service-registry.ts';
import type { VideoJobContext } from '../media/inspect-video.ts';

/**
 * Counted over all projects and threads together.
 */
const MAX_RECORDS = 32;
/** Without any progress. A long film takes longer, and is not given up on the way. */
const DEADLINE_MS = 30 * 60_000;

/**
 * A class of its own, so that #run can tell a job that got stuck from one that was cancelled.
 */
export class VideoJobDeadline extends Error {
  override readonly name = 'VideoJobDeadline';
  constructor() {
    super('Nothing has happened in this video job for 30 minutes');
  }
}

type Run = (context: VideoJobContext) => Promise<Partial<Pick<VideoJobRecord, 'files' | 'result'>>>;

interface Job {
  /**
   * The live record, which #run keeps changing.
   */
  record: VideoJobRecord;
  controller: AbortController;
  /**
   * Settles after the run has let go of its timer and its service entry.
   */
  ended: Promise<void>;
}

/** Long work on films. One job runs at a time in the whole app, since each takes what the machine has. */
export class VideoJobs {
  readonly #services: Pick<AppServiceRegistry, 'register' | 'unregister'>;
  readonly #jobs = new Map<string, Job>();

  constructor(services: Pick<AppServiceRegistry, 'register' | 'unregister'> = appServiceRegistry) {
    this.#services = services;
  }

  isBusy(): boolean {
    return [...this.#jobs.values()].some(({ record }) => record.state === 'running');
  }

  work(): Work[] {
    return [...this.#jobs.values()]
      .filter(({ record }) => record.state === 'running')
      .map(({ record: { film, operation, threadId } }) => ({
        kind: 'film',
        name: film ?? operation,
        threadId,
        endsWith: 'app',
      }));
  }

  /** Answers the job as it begins. */
  start(projectId: string, threadId: string, operation: string, root: string, run: Run, film?: string): VideoJobRecord {
    if (this.isBusy())
      throw new Error('Another video job is running. Wait for it to finish or cancel it in Video controls.');
    // A Map gives its keys in the order they were added, so the oldest go first until there is
    // room for one more. None of them can be running, as isBusy was asked above.
    for (const oldest of this.#jobs.keys()) {
      if (this.#jobs.size < MAX_RECORDS) break;
      this.#jobs.delete(oldest);
    }
    const record: VideoJobRecord = {
      id: randomUUID(),
      projectId,
      threadId,
      operation,
      ...(film !== undefined && { film }),
      state: 'running',
      stage: 'Starting',
      progress: 0,
      files: [],
      root,
    };
    const controller = new AbortController();
    const begun = copyOf(record);
    // Put off by a microtask, so that the job is in the map before any of its work begins.
    const ended = Promise.resolve().then(() => this.#run(record, controller, run));
    this.#jobs.set(record.id, { record, controller, ended });
    return begun;
  }

  /** The oldest first. */
  list(projectId: string, threadId: string): VideoJobRecord[] {
    return [...this.#jobs.values()]
      .filter(({ record }) => record.projectId === projectId && record.threadId === threadId)
      .map(({ record }) => copyOf(record));
  }

  /** Answers whether there was still something to cancel. */
  cancel(projectId: string, threadId: string, id: string): boolean {
    const job = this.#jobs.get(id);
    // An unknown id ends here too, since its project is undefined.
    if (job?.record.projectId !== projectId || job.record.threadId !== threadId)
      throw new Error('Video job does not belong to this thread');
    job.controller.abort(new Error('Video job cancelled'));
    // Still true right after the abort: the state changes only when the run has come to its end.
    return job.record.state === 'running';
  }

  /** Cancels the jobs of the project or of one thread, and settles when they have tidied up. */
  async forget(projectId: string, threadId?: string): Promise<void> {
    const jobs = [...this.#jobs.values()].filter(
      ({ record }) => record.projectId === projectId && (threadId === undefined || record.threadId === threadId),
    );
    // The records go only after the work has ended. Until then isBusy has to hold other jobs back.
    await endJobs(jobs);
    for (const { record } of jobs) this.#jobs.delete(record.id);
  }

  /** Cancels every job, and settles when they have tidied up. */
  dispose(): Promise<void> {
    return endJobs([...this.#jobs.values()]);
  }

  async #run(record: VideoJobRecord, controller: AbortController, run: Run): Promise<void> {
    const { projectId, threadId, operation } = record;
    const { signal } = controller;
    const serviceId = this.#services.register({
      kind: 'worker',
      name: `Video: ${operation}`,
      scope: 'thread',
      projectId,
      threadId,
      // Only asks the job to stop, and does not wait until it has.
      stop: async () => controller.abort(new Error('Video job cancelled')),
    });
    const deadline = new AwakeTimer(() => controller.abort(new VideoJobDeadline()), DEADLINE_MS);
    try {
      // The job may have been cancelled between start and here.
      signal.throwIfAborted();
      const result = await run({
        signal,
        update(progress, stage) {
          // A late report must not change a record that is already closed.
          if (record.state !== 'running') return;
          const reached = Math.min(1, Math.max(0, progress));
          // Only a changed number counts as progress. A new stage text alone does not put the
          // deadline off.
          if (reached !== record.progress) deadline.refresh();
          record.progress = reached;
          record.stage = stage;
        },
      });
      // A run that took no notice of the abort and returned normally still counts as stopped.
      signal.throwIfAborted();
      // The fixed values come last, so a result can't override them.
      Object.assign(record, result, { state: 'completed', progress: 1, stage: 'Completed' });
    } catch (error) {
      const isCancelled = signal.aborted && !(signal.reason instanceof VideoJobDeadline);
      record.state = isCancelled ? 'cancelled' : 'failed';
      record.stage = isCancelled ? 'Cancelled' : 'Failed';
      // After an abort the error is often just its consequence, so the reason of the abort is told
      // instead.
      record.error = errorText(signal.aborted ? signal.reason : error);
    } finally {
      deadline.stop();
      this.#services.unregister(serviceId);
    }
  }
}

async function endJobs(jobs: readonly Job[]): Promise<void> {
  // All are told to stop before any is awaited, so they wind down side by side.
  for (const { controller } of jobs) controller.abort(new Error('Video job cancelled'));
  await Promise.all(jobs.map(({ ended }) => ended));
}

function copyOf(record: VideoJobRecord): VideoJobRecord {
  // The list of files is copied as well, or a caller could change that of the record.
  return { ...record, files: [...record.files] };
}
