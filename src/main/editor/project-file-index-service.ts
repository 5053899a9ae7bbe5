/*
 * Sends file questions to a worker thread and matches the answers to them by number. Searches and
 * prewarms take turns in a queue, then #dispatch posts them and keeps their promise in #pending
 * until #take settles it; invalidate and dispose go to #dispatch directly. A missed deadline, an
 * error, an exit or the disposal of the last key leads to #stop, which rejects all that is
 * pending. The next dispatch starts another worker.
 */
import { Worker } from 'node:worker_threads';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { createWorkQueue } from '../../lib/async/work-queue.ts';
import { entryUrl } from '../entry-url.ts';
import type { ChangeListener } from './project-file-index.ts';

export type IndexRequest =
  | { kind: 'search'; projectId: string; root: string; query: string; category: 'all' | 'rules'; projectName?: string }
  | { kind: 'prewarm'; projectId: string; root: string }
  | { kind: 'invalidate' | 'dispose'; projectId: string };

export type IndexAnswer =
  | { id: number; entries?: ProjectFileEntry[]; error?: string }
  | { changed: string; directories: string[] | null };

interface Pending {
  resolve(entries: ProjectFileEntry[]): void;
  reject(error: Error): void;
  deadline: NodeJS.Timeout;
}

export interface ProjectFileIndexServiceOptions {
  onChange?: ChangeListener;
  script?: URL;
  deadlineMs?: number;
}

const MAX_WAITING = 64;
/**
 * The queue's own limit doesn't cover invalidate and dispose, which go past it.
 */
const MAX_PENDING = 64;
const DEADLINE_MS = 10_000;
const HEAP_MB = 256;

/** Finds files by name on a thread of its own, which starts with the first question and ends with the last tree. */
export class ProjectFileIndexService {
  readonly #options: Required<ProjectFileIndexServiceOptions>;
  /**
   * One at a time: a deadline starts when its question is sent, so time spent waiting here doesn't
   * count against it.
   */
  readonly #queue = createWorkQueue(1, MAX_WAITING);
  /** A token for each key in use: a question that waited while its tree was given up must not bring it back. */
  readonly #generations = new Map<string, object>();
  readonly #pending = new Map<number, Pending>();
  #worker: Worker | undefined;
  #lastId = 0;

  constructor({
    onChange = () => {},
    script = entryUrl('./editor/project-file-index-worker.ts'),
    deadlineMs = DEADLINE_MS,
  }: ProjectFileIndexServiceOptions = {}) {
    this.#options = { onChange, script, deadlineMs };
  }

  search(
    projectId: string,
    root: string,
    query: string,
    category: 'all' | 'rules',
    projectName?: string,
  ): Promise<ProjectFileEntry[]> {
    return this.#inTurn({
      kind: 'search',
      projectId,
      root,
      query,
      category,
      ...(projectName !== undefined && { projectName }),
    });
  }

  /** Watches and lists a tree that will be searched soon. */
  async prewarm(projectId: string, root: string): Promise<void> {
    // Must be read before #inTurn, which registers the key.
    const isNew = !this.#generations.has(projectId);
    await this.#inTurn({ kind: 'prewarm', projectId, root }).catch(() => {});
    // Whoever has read the tree before it was watched may have missed something.
    if (isNew) this.#options.onChange(projectId, null);
  }

  invalidate(projectId: string): void {
    // Without a worker there is no list that could be out of date.
    if (this.#worker) this.#dispatch({ kind: 'invalidate', projectId }).catch(() => {});
  }

  dispose(projectId: string): void {
    // Comes first, so that questions still in the queue find their token gone.
    this.#generations.delete(projectId);
    if (!this.#worker) return;
    if (this.#generations.size === 0) this.#stop(new Error('Project file index disposed'));
    else this.#dispatch({ kind: 'dispose', projectId }).catch(() => {});
  }

  /** When the app ends. */
  stop(): void {
    this.#generations.clear();
    this.#stop(new Error('Project file index disposed'));
  }

  indexKeys(): string[] {
    // Keys in use, whether or not their list is finished.
    return [...this.#generations.keys()];
  }

  #inTurn(request: IndexRequest): Promise<ProjectFileEntry[]> {
    // The token is shared while the key is in use and new after a disposal. If a search for 'p'
    // waits, 'p' is disposed and then searched again, the first answers with nothing and the
    // second runs, though the key is the same.
    const generation = this.#generations.get(request.projectId) ?? {};
    this.#generations.set(request.projectId, generation);
    return this.#queue(async () =>
      this.#generations.get(request.projectId) === generation ? this.#dispatch(request) : [],
    );
  }

  async #dispatch(request: IndexRequest): Promise<ProjectFileEntry[]> {
    if (this.#pending.size >= MAX_PENDING) throw new Error('Project file search is busy');
    const worker = (this.#worker ??= this.#start());
    // Counts on across workers, so no number is used twice.
    this.#lastId += 1;
    const id = this.#lastId;
    const { promise, resolve, reject } = Promise.withResolvers<ProjectFileEntry[]>();
    const deadline = setTimeout(
      () => this.#stop(new Error('Project file search timed out')),
      this.#options.deadlineMs,
    ).unref();
    // Stored before posting: if postMessage throws, #stop finds this entry and rejects the promise
    // returned below.
    this.#pending.set(id, { resolve, reject, deadline });
    try {
      worker.postMessage({ id, request });
    } catch (error) {
      this.#stop(asError(error));
    }
    return promise;
  }

  #start(): Worker {
    const worker = new Worker(this.#options.script, { resourceLimits: { maxOldGenerationSizeMb: HEAP_MB } });
    // The exit that follows terminate arrives when another worker may already run; without this
    // check it would stop that one and fail its questions.
    const whileCurrent = (act: () => void) => {
      if (worker === this.#worker) act();
    };
    worker.on('message', (answer: IndexAnswer) => whileCurrent(() => this.#take(answer)));
    worker.on('error', (error) => whileCurrent(() => this.#stop(asError(error))));
    worker.on('exit', () => whileCurrent(() => this.#stop(new Error('Project file index worker exited'))));
    worker.unref();
    return worker;
  }

  #take(answer: IndexAnswer): void {
    if ('changed' in answer) {
      this.#options.onChange(answer.changed, answer.directories);
      return;
    }
    const pending = this.#pending.get(answer.id);
    if (!pending) return;
    this.#pending.delete(answer.id);
    clearTimeout(pending.deadline);
    // Requests that yield no entries, such as a prewarm, resolve to an empty list.
    if (answer.error === undefined) pending.resolve(answer.entries ?? []);
    else pending.reject(new Error(answer.error));
  }

  /** Lists and watches end with the thread; the next question starts a fresh one. */
  #stop(reason: Error): void {
    const worker = this.#worker;
    // Cleared before anything is rejected, so whoever asks again gets a new worker and not the one
    // about to end.
    this.#worker = undefined;
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    for (const { deadline, reject } of pending) {
      clearTimeout(deadline);
      reject(reason);
    }
    void worker?.terminate();
  }
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
