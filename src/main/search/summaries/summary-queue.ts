/*
 * Works through a queue of threads one at a time: gets a summary, embeds it and hands the vector
 * to the index. Adding a job does not run it; start does, and a running worker picks up what is
 * added meanwhile. A cancellation raises the generation, aborts the running job and empties the
 * queue, and the steps after each wait check for that before they go on. When summaries are
 * unavailable, the queue pauses for a growing time and a timer starts it again.
 */
import { errorText } from '../../../lib/error-text.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { InstalledSearchModel, SearchIndexingDetail } from '../../../lib/types/search-model.ts';
import type { Log } from '../../base/logger.ts';
import { SearchSummaryUnavailableError } from '../../chat/chat-engine/messages/search-summary.ts';
import { composeDocument, paceIndexing } from '../index/index-documents.ts';
import type { ThreadEmbeddingIndex, ThreadIndexCandidate } from '../index/thread-embedding-index.ts';
import type { ThreadSearchSummaries } from './thread-search-summaries.ts';

const SUMMARY_BACKOFF_INITIAL_MS = 60_000;
const SUMMARY_BACKOFF_MAX_MS = 30 * 60_000;
const MAX_TITLE_CHARS = 100;

interface SearchSummaryJob {
  thread: ThreadIndexCandidate;
  /** The one that the thread was indexed with. */
  model: InstalledSearchModel;
  generation: number;
}

interface SummaryQueueServices {
  summaries: Pick<ThreadSearchSummaries, 'get' | 'remove'>;
  index: Pick<ThreadEmbeddingIndex, 'applySummary' | 'candidates' | 'isParked'>;
  /** Whether the search by meaning is on. */
  isOn(): boolean;
  embed(model: InstalledSearchModel, document: string, signal: AbortSignal): Promise<Float32Array<ArrayBuffer>>;
  modelSignature(model: InstalledSearchModel): string;
  changed(): void;
  log: Log;
}

/** Sums up, one by one, the threads that are too long for their windows. An extra, which holds up nothing. */
export class SummaryQueue {
  readonly #services: SummaryQueueServices;
  /**
   * Keyed by thread, in the order of insertion. Adding a thread that still waits replaces its job
   * but keeps its place.
   */
  readonly #jobs = new Map<string, SearchSummaryJob>();
  /**
   * Set while a drain runs, which keeps a second one from starting beside it.
   */
  #worker: Promise<void> | undefined;
  #controller = new AbortController();
  /** What was queued before a cancellation is void. */
  #generation = 0;
  #failures = 0;
  /**
   * A time in milliseconds before which no job is taken.
   */
  #blockedUntil = 0;
  #resumeTimer: NodeJS.Timeout | undefined;
  detail: SearchIndexingDetail | null = null;

  constructor(services: SummaryQueueServices) {
    this.#services = services;
  }

  add(thread: ThreadIndexCandidate, model: InstalledSearchModel): void {
    this.#jobs.set(thread.id, { thread, model, generation: this.#generation });
  }

  start(): void {
    if (!this.#canWork() || this.#worker) return;
    // Starts again at the end, for jobs that arrived after the loop had stopped but before the
    // worker was cleared. With nothing to do, that call returns at once.
    this.#worker = this.#drain().finally(() => {
      this.#worker = undefined;
      this.detail = null;
      this.#services.changed();
      this.start();
    });
  }

  cancel(): void {
    this.#generation += 1;
    this.#controller.abort();
    // An aborted controller stays aborted, so later jobs need a new one.
    this.#controller = new AbortController();
    this.#jobs.clear();
    clearTimeout(this.#resumeTimer);
  }

  #canWork(): boolean {
    return this.#services.isOn() && this.#jobs.size > 0 && Date.now() >= this.#blockedUntil;
  }

  async #drain(): Promise<void> {
    while (this.#canWork()) {
      const [job] = this.#jobs.values();
      if (!job) return;
      // Taken out before the work begins, so that the same thread can be queued again while its
      // summary is being made.
      this.#jobs.delete(job.thread.id);
      // Kept for this job, since cancel replaces the controller and the new signal would not show
      // that this job was aborted.
      const { signal } = this.#controller;
      const startedAt = Date.now();
      if (this.#isVoid(job)) continue;
      try {
        await this.#summarize(job, signal);
      } catch (error) {
        // A cancellation is no failure: it is neither logged nor counted towards the pause.
        if (signal.aborted) continue;
        if (error instanceof SearchSummaryUnavailableError) {
          // Back into the queue for after the pause. Other errors drop the job, and the thread
          // keeps the embeddings it has.
          this.#jobs.set(job.thread.id, job);
          this.#standDown(error);
        } else
          this.#services.log.dev('Optional search summary failed; keeping the window embeddings.', {
            threadId: job.thread.id,
            message: errorText(error),
          });
      }
      // A pause cut short by a cancellation must not end the loop, as new jobs may already wait.
      if (this.#jobs.size > 0) await paceIndexing(startedAt, signal).catch(() => undefined);
    }
  }

  async #summarize(job: SearchSummaryJob, signal: AbortSignal): Promise<void> {
    const { thread, model } = job;
    const { summaries, index, embed, modelSignature } = this.#services;
    this.#show(thread, 'summarizing', 0);
    const summary = await summaries.get(thread, signal);
    // The thread may have been deleted while its summary was written, which would leave a file
    // behind. This comes before the check for an abort, so that it is cleaned up then as well.
    if (!index.candidates.has(thread.id)) await summaries.remove(thread.id);
    if (signal.aborted || this.#isVoid(job)) return;
    this.#show(thread, 'embedding', 1);
    const vector = await embed(model, composeDocument(model.documentPrefix, thread.title, summary), signal);
    if (signal.aborted || this.#isVoid(job)) return;
    // The count of failures goes back to zero when the index has taken a summary, not merely when
    // a model has answered.
    if (await index.applySummary(thread, vector, summary, modelSignature(model))) this.#failures = 0;
  }

  #isVoid({ generation, thread }: SearchSummaryJob): boolean {
    const { index } = this.#services;
    return generation !== this.#generation || !index.candidates.has(thread.id) || index.isParked(thread.id);
  }

  #show({ title }: ThreadIndexCandidate, stage: SearchIndexingDetail['stage'], completedChunks: number): void {
    this.detail = { threadTitle: cutText(title, MAX_TITLE_CHARS), stage, completedChunks };
    this.#services.changed();
  }

  /** A broken account costs one request now and then, not one for each thread. */
  #standDown(error: Error): void {
    // Doubles from one minute: 1, 2, 4, 8 and 16 minutes, then 30, because the sixth failure in a
    // row would give 32.
    const delay = Math.min(SUMMARY_BACKOFF_INITIAL_MS * 2 ** this.#failures, SUMMARY_BACKOFF_MAX_MS);
    this.#failures += 1;
    this.#blockedUntil = Date.now() + delay;
    this.detail = null;
    clearTimeout(this.#resumeTimer);
    // Without unref the timer would keep the process alive until the pause is over.
    this.#resumeTimer = setTimeout(() => this.start(), delay).unref();
    this.#services.log.info('Search summaries stood down; indexing threads without them', {
      reason: error.message,
      consecutiveFailures: this.#failures,
      retryAt: new Date(this.#blockedUntil).toISOString(),
    });
  }
}
