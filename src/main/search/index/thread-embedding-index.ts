/*
 * Holds vectors for windows of each thread's conversation, saves them to a snapshot file and ranks
 * threads against a query vector. Records come from the snapshot through load, candidates from the
 * database through initializeCorpus or from updateThread; comparing the two tells which threads
 * are stale. Call load before initializeCorpus, because without records every listed, unarchived
 * thread counts as pending. sweep and indexNow both go through #indexThread, which embeds only
 * windows whose content hash is unknown. Work that awaits compares #generation before and after,
 * so a reset voids what was under way.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Row } from '../../../lib/types/database.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { IntentMatch, ThreadIndexRecord, ThreadIndexWindow } from '../../../lib/types/thread-index.ts';
import type { Log } from '../../base/logger.ts';
import type { Database } from '../../database/database.ts';
import { unarchivedThreadSql } from '../../database/repositories/history-repo.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import type { ConversationText } from './conversation-text.ts';
import { composeDocument, contentHashOf, paceIndexing, stripCodeAndDiagrams } from './index-documents.ts';
import { IndexSnapshot } from './index-snapshot.ts';
import { embeddingBatches } from './thread-index-format.ts';
import { threadWindowPlan } from './window-plan.ts';

const CATALOG_PAGE_SIZE = 500;
/**
 * Each query takes at most this many ids: 300 candidates are asked about in batches of 128, 128
 * and 44.
 */
const ARCHIVE_BATCH = 128;
/** A crash costs the work on so many threads at most. */
const PERSIST_EVERY = 16;
/**
 * Every removal restarts this wait, so a run of quick deletions ends in one write.
 */
const REMOVAL_DELAY_MS = 250;

/** A thread that can be found by meaning. */
export interface ThreadIndexCandidate {
  id: string;
  projectId: string;
  assistantId?: string;
  title: string;
  /** Its last activity or change; what was indexed before is stale. */
  stamp: number;
}

/**
 * The total counts all unarchived candidates, the other two only the stale ones of this sweep.
 * With 10 threads, 4 of them stale and 1 done, it reads 10, 1 and 3. A failed thread stays in
 * pending.
 */
export interface IndexProgress {
  total: number;
  indexed: number;
  pending: number;
}

export interface ThreadIndexingOptions {
  /** Names the model and how it is run: vectors of different ones can't be compared. */
  modelSignature: string;
  documentPrefix: string;
  /**
   * Stored with each record as its width. When it changes, the old plan is ignored and the windows
   * are laid out afresh.
   */
  windowChars: number;
  maxWindows: number;
  expectedDimensions: number;
  signal: AbortSignal;
  /** The windows don't cover the whole conversation. */
  onOversized?: (candidate: ThreadIndexCandidate) => void;
  onProgress?: (progress: IndexProgress) => void;
  /** One thread failed; the others go on. */
  onError?: (candidate: ThreadIndexCandidate, error: unknown) => void;
  /**
   * Called only when something has to be embedded; the number leaves out windows whose vectors are
   * reused.
   */
  onThreadProgress?: (candidate: ThreadIndexCandidate, stage: 'embedding', windows: number) => void;
}

/** One vector of length 1 for each document, in their order. */
export type Embed = (documents: string[]) => Promise<Float32Array<ArrayBuffer>[]>;

interface IndexServices {
  database: Pick<Database, 'queryViaWorker'>;
  io: BackgroundIo;
  text: Pick<ConversationText, 'plan' | 'window'>;
  /** Drops the summaries of all other threads. */
  summaries: { prune(threads: Iterable<{ id: string }>): Promise<void> };
  log: Log;
}

/** Knows every thread by a few vectors of its conversation, and finds those that are about something. */
export class ThreadEmbeddingIndex {
  /**
   * Includes archived threads. A record whose id isn't in here is dropped by #pruneMissing.
   */
  readonly candidates = new Map<string, ThreadIndexCandidate>();
  readonly #services: IndexServices;
  readonly #snapshot: IndexSnapshot;
  /**
   * A changed record is replaced by a new object, not modified in place.
   */
  readonly #records = new Map<string, ThreadIndexRecord>();
  /** Archived: kept, and never found or embedded. */
  readonly #parked = new Set<string>();
  /**
   * Serves the count only. sweep picks its work with #isStale, so the two have to agree.
   */
  readonly #pending = new Set<string>();
  /** So that a listing which began earlier doesn't bring them back. */
  readonly #removed = new Set<string>();
  /** Raised when all records become void; what began before has no effect then. */
  #generation = 0;
  #loading: Promise<void> | undefined;
  #removalTimer: NodeJS.Timeout | undefined;

  constructor(path: string, services: IndexServices) {
    this.#services = services;
    this.#snapshot = new IndexSnapshot(path, services.io, services.log);
  }

  /**
   * Archived threads count too, as their records are kept.
   */
  get size(): number {
    return this.#records.size;
  }

  get pending(): number {
    return this.#pending.size;
  }

  get lastIndexedAt(): number | null {
    return this.#snapshot.writtenAt || null;
  }

  has(threadId: string): boolean {
    return this.#records.has(threadId);
  }

  isParked(threadId: string): boolean {
    return this.#parked.has(threadId);
  }

  /** A missing or damaged file leaves the index empty. */
  load(): Promise<void> {
    // Calls made during a load share its promise; once it has settled, another call reads the file
    // again.
    return (this.#loading ??= this.#loadSnapshot().finally(() => (this.#loading = undefined)));
  }

  async initializeCorpus(): Promise<void> {
    // Listing has to finish before the pruning below, which deletes every record without a
    // candidate. If the listing throws, nothing is pruned.
    for await (const candidate of this.#listCandidates()) {
      // A candidate that is already known may carry a newer stamp than the listed row, so the
      // listing doesn't overwrite it.
      if (!this.#removed.has(candidate.id) && !this.candidates.has(candidate.id)) this.updateThread(candidate);
    }
    await this.refreshArchiveVisibility();
    this.#pruneMissing();
    await this.#persist();
  }

  updateThread(candidate: ThreadIndexCandidate): void {
    // An update brings a removed thread back, unlike a row from the listing.
    this.#removed.delete(candidate.id);
    this.candidates.set(candidate.id, candidate);
    if (!this.#parked.has(candidate.id) && this.#isStale(candidate)) this.#pending.add(candidate.id);
    else this.#pending.delete(candidate.id);
  }

  removeThread(threadId: string): void {
    this.#forget(threadId);
    this.#removed.add(threadId);
    // The id is remembered as removed even if it had no record, but only a deleted record gives a
    // reason to write.
    if (!this.#records.delete(threadId)) return;
    clearTimeout(this.#removalTimer);
    // The timer doesn't keep the process alive; dispose cancels it and saves by itself.
    this.#removalTimer = setTimeout(() => void this.#persist(), REMOVAL_DELAY_MS).unref();
  }

  async refreshArchiveVisibility(): Promise<void> {
    // A copy, because candidates may come and go while the queries are awaited. Those that have
    // gone are skipped below.
    const ids = [...this.candidates.keys()];
    for (let start = 0; start < ids.length; start += ARCHIVE_BATCH) {
      const batch = ids.slice(start, start + ARCHIVE_BATCH);
      const visible = await this.#unarchived(batch);
      for (const id of batch) {
        const candidate = this.candidates.get(id);
        if (!candidate) continue;
        if (visible.has(id)) {
          this.#parked.delete(id);
          // Decides anew whether the thread is pending, since it may have changed while it was
          // archived.
          this.updateThread(candidate);
        } else this.#park(id);
      }
      await nextTurn();
    }
  }

  /** Embeds every stale thread, newest first. */
  async sweep(embed: Embed, options: ThreadIndexingOptions): Promise<IndexProgress> {
    const { signal, onProgress, onError } = options;
    const sweepable = [...this.candidates.values()].filter(({ id }) => !this.#parked.has(id));
    // The order is fixed here. A thread that becomes stale later and isn't in this list waits for
    // the next sweep.
    const stale = sweepable.filter((it) => this.#isStale(it)).toSorted((a, b) => b.stamp - a.stamp);
    let indexed = 0;
    const progress = () => ({ total: sweepable.length, indexed, pending: stale.length - indexed });
    try {
      if (sweepable.length > 0) onProgress?.(progress());
      for (const [position, listed] of stale.entries()) {
        signal.throwIfAborted();
        const startedAt = Date.now();
        let usedModel = false;
        // Looked up again, as the thread may have a newer stamp by now or be removed. A removed
        // one counts as done, so that pending still reaches zero.
        const candidate = this.candidates.get(listed.id);
        try {
          if (candidate) usedModel = await this.#indexThread(candidate, embed, options);
          indexed += 1;
        } catch (error) {
          // An abort also arrives here as an error. Rethrowing it ends the sweep instead of
          // blaming the thread; the outer finally still saves what was done.
          signal.throwIfAborted();
          onError?.(listed, error);
        }
        onProgress?.(progress());
        if ((position + 1) % PERSIST_EVERY === 0) await this.#persist();
        // Only threads that cost model time are followed by a pause, and the last one isn't. The
        // others just give the event loop a turn.
        if (usedModel && position + 1 < stale.length) await paceIndexing(startedAt, signal);
        else await nextTurn();
      }
      // Reached only after a full pass. The candidates include archived threads, so their
      // summaries survive the pruning.
      this.#pruneMissing();
      await this.#services.summaries.prune(this.candidates.values());
      return progress();
    } finally {
      await this.#persist();
    }
  }

  /** Answers whether the thread is one to be found. */
  async indexNow(threadId: string, embed: Embed, options: ThreadIndexingOptions): Promise<boolean> {
    const candidate = this.candidates.get(threadId);
    if (!candidate || this.#parked.has(threadId)) return false;
    try {
      // Doesn't ask whether the thread is stale: unchanged windows are found by their hash and
      // cost no embedding.
      await this.#indexThread(candidate, embed, options);
      return true;
    } finally {
      await this.#persist();
    }
  }

  /** Adds the vector of a text about the thread as a whole; answers whether it fits what the index holds now. */
  async applySummary(
    { id, stamp }: ThreadIndexCandidate,
    vector: Float32Array<ArrayBuffer>,
    summary: string,
    modelSignature: string,
  ): Promise<boolean> {
    const record = this.#records.get(id);
    const contentHash = contentHashOf(modelSignature, summary);
    // The stamp must match exactly, so a summary of an earlier or later state is refused. A
    // missing record fails the same test, and a summary that is already held isn't added twice.
    if (
      this.#parked.has(id) ||
      record?.updatedAt !== stamp ||
      record.dimensions !== vector.length ||
      record.windows.some((window) => window.contentHash === contentHash)
    )
      return false;
    // The planned count stays as it is: 3 planned windows and a summary make 4, which #isStale
    // accepts. The next indexing of the thread keeps only its planned windows, so the summary has
    // to be applied again.
    this.#records.set(id, { ...record, windows: [...record.windows, { vector, contentHash }] });
    await this.#persist();
    return true;
  }

  /** The best matches among the threads that `accepts` lets through. */
  async search(
    query: Float32Array<ArrayBuffer>,
    limit: number,
    accepts: (threadId: string) => boolean = () => true,
  ): Promise<IntentMatch[]> {
    const generation = this.#generation;
    const inScope = [...this.#records.values()].filter(
      ({ threadId }) => !this.#parked.has(threadId) && accepts(threadId),
    );
    let best: IntentMatch[] = [];
    for (const records of embeddingBatches(inScope)) {
      const matches = await this.#services.io({ kind: 'index-rank', records, query, limit });
      if (generation !== this.#generation) return [];
      // A thread lies in exactly one batch, so the best of all batches are among the best of each,
      // and cutting to the limit after every batch loses nothing.
      best = [...best, ...matches].toSorted((a, b) => b.score - a.score).slice(0, limit);
    }
    // Threads may have been archived or removed while the batches were ranked.
    return best.filter(({ threadId }) => !this.#parked.has(threadId) && this.#records.has(threadId));
  }

  /** Forgets every vector; all threads wait to be embedded again. */
  async reset(): Promise<void> {
    // Raised before anything is cleared, so that loads, searches and indexing still under way
    // discard their results.
    this.#generation += 1;
    this.#loading = undefined;
    this.#records.clear();
    for (const id of this.candidates.keys()) if (!this.#parked.has(id)) this.#pending.add(id);
    await this.#snapshot.remove();
  }

  async dispose(): Promise<void> {
    this.#generation += 1;
    this.#loading = undefined;
    clearTimeout(this.#removalTimer);
    await this.#persist();
  }

  async #loadSnapshot(): Promise<void> {
    const generation = this.#generation;
    try {
      for await (const { records, modifiedAt } of this.#snapshot.pages()) {
        if (generation !== this.#generation) return;
        // Each page is added as it arrives, so threads can be found before the whole file is read.
        for (const record of records) this.#records.set(record.threadId, record);
        this.#snapshot.writtenAt = modifiedAt;
      }
    } catch {
      // A load that failed after a reset must not clear the records made since. Otherwise the
      // pages read so far go too, rather than leaving part of an index.
      if (generation !== this.#generation) return;
      this.#records.clear();
      this.#snapshot.writtenAt = 0;
    }
  }

  async *#listCandidates(): AsyncGenerator<ThreadIndexCandidate> {
    // Each page continues after the last id of the one before, so rows deleted in between don't
    // shift the rest. 1200 threads come as 500, 500 and 200, and the short page ends the loop.
    for (let after = ''; ;) {
      const { ok, rows } = await this.#services.database.queryViaWorker(
        `SELECT id, project_id, assistant_id, title, max(coalesce(last_activity, 0), coalesce(updated_at, 0)) AS stamp
         FROM threads WHERE id > ? AND project_id <> ? AND EXISTS (
           SELECT 1 FROM agent_messages AS message WHERE message.thread_id = threads.id AND message.session_id IS NULL
             AND message.visibility = 'conversation' AND message.search_text <> '')
         ORDER BY id LIMIT ?`,
        [after, GLOBAL_BROWSER_PROJECT_ID, CATALOG_PAGE_SIZE],
      );
      if (!ok) throw new Error('The threads could not be read for search indexing.');
      yield* rows.map(rowToCandidate);
      const last = rows.at(-1);
      if (!last || rows.length < CATALOG_PAGE_SIZE) return;
      after = String(last.id);
      await nextTurn();
    }
  }

  /** Answers whether the model was asked for anything. */
  async #indexThread(candidate: ThreadIndexCandidate, embed: Embed, options: ThreadIndexingOptions): Promise<boolean> {
    const { id } = candidate;
    const { windowChars, maxWindows, signal } = options;
    const generation = this.#generation;
    // Asked again for this thread, because it may have been archived since the last refresh.
    const visible = await this.#unarchived([id]);
    if (!visible.has(id)) {
      this.#park(id);
      return false;
    }
    const layout = await this.#services.text.plan(candidate, signal);
    // Without text there is nothing to find. The id isn't marked as removed, so a later listing or
    // update can bring it back.
    if (layout.total === 0) {
      this.#forget(id);
      this.#records.delete(id);
      return false;
    }
    const known = this.#records.get(id);
    // With windows of 4000, at most 3 of them and 12000 characters planned before, growth to 13000
    // gives the offsets 0, 4000 and 9000. Only the last one moved, so the first two can keep their
    // vectors.
    const plan = threadWindowPlan(
      layout.total,
      windowChars,
      maxWindows,
      known?.width === windowChars ? known.plannedTotal : 0,
    );
    const documents: string[] = [];
    for (const offset of plan.offsets) {
      const text = await this.#services.text.window(layout, offset, windowChars, signal);
      documents.push(composeDocument(options.documentPrefix, '', stripCodeAndDiagrams(text)));
    }
    const { windows, embedded } = await this.#windowsOf(candidate, documents, known, embed, options);
    // The thread may have been removed or archived, or the index reset, while the model worked.
    // The vectors are dropped, but the answer still tells sweep that the model was used.
    if (generation !== this.#generation || !this.candidates.has(id) || this.#parked.has(id)) return embedded > 0;
    const dimensions = windows[0]?.vector.length ?? 0;
    this.#records.set(id, {
      threadId: id,
      dimensions,
      updatedAt: candidate.stamp,
      windows,
      planned: windows.length,
      plannedTotal: plan.plannedTotal,
      width: windowChars,
    });
    // A change during the work leaves it waiting.
    if ((this.candidates.get(id)?.stamp ?? 0) <= candidate.stamp) this.#pending.delete(id);
    // Three windows of 4000 cover at most 12000 characters, so a conversation of 20000 is
    // reported.
    if (layout.total > windows.length * windowChars) options.onOversized?.(candidate);
    return embedded > 0;
  }

  /** Takes over every window whose text is the same as before. */
  async #windowsOf(
    candidate: ThreadIndexCandidate,
    documents: readonly string[],
    known: ThreadIndexRecord | undefined,
    embed: Embed,
    { modelSignature, expectedDimensions, signal, onThreadProgress }: ThreadIndexingOptions,
  ): Promise<{ windows: ThreadIndexWindow[]; embedded: number }> {
    // The hashes are made from the model signature and the document, so vectors of another model
    // aren't taken over.
    const kept = new Map(known?.windows.map((window) => [window.contentHash, window]));
    const wanted = documents.map((document) => ({ document, contentHash: contentHashOf(modelSignature, document) }));
    const missing = wanted.filter(({ contentHash }) => !kept.has(contentHash));
    if (missing.length > 0) {
      signal.throwIfAborted();
      onThreadProgress?.(candidate, 'embedding', missing.length);
      const vectors = await embed(missing.map(({ document }) => document));
      signal.throwIfAborted();
      for (const [index, { contentHash }] of missing.entries()) {
        const vector = vectors[index];
        // Also catches a model that returns too few vectors, as a missing one has no length.
        if (vector?.length !== expectedDimensions)
          throw new Error('The embedding model returned an unexpected vector dimension.');
        kept.set(contentHash, { vector, contentHash });
      }
    }
    // Follows the order of the plan. Old windows that aren't wanted any more fall away here.
    return { windows: wanted.flatMap(({ contentHash }) => kept.get(contentHash) ?? []), embedded: missing.length };
  }

  async #unarchived(ids: readonly string[]): Promise<Set<unknown>> {
    const { ok, rows } = await this.#services.database.queryViaWorker(
      `SELECT id FROM threads WHERE id IN (SELECT value FROM json_each(?)) AND ${unarchivedThreadSql()}`,
      [JSON.stringify(ids)],
      0,
      { allowPrimaryFallback: false },
    );
    // An empty set instead of an error would make the callers park every thread they asked about.
    if (!ok) throw new Error('Could not read archive visibility for indexing');
    return new Set(rows.map(({ id }) => id));
  }

  /** Not embedded yet, changed since, or known by a single vector of an older version. */
  #isStale({ id, stamp }: ThreadIndexCandidate): boolean {
    const record = this.#records.get(id);
    // A record with the same stamp is fresh, and more windows than planned do no harm.
    return !record || record.updatedAt < stamp || record.planned === 0 || record.windows.length < record.planned;
  }

  /**
   * Candidate and record stay, so a thread that is unarchived without a change needs no embedding.
   */
  #park(id: string): void {
    this.#parked.add(id);
    this.#pending.delete(id);
  }

  /**
   * Leaves the record in place; callers delete it themselves.
   */
  #forget(id: string): void {
    this.candidates.delete(id);
    this.#pending.delete(id);
    this.#parked.delete(id);
  }

  #pruneMissing(): void {
    for (const id of this.#records.keys()) if (!this.candidates.has(id)) this.#records.delete(id);
  }

  #persist(): Promise<void> {
    // Passes a function, so the records are collected when the save asks for them.
    return this.#snapshot.save(() => [...this.#records.values()]);
  }
}

function rowToCandidate({ id, project_id, assistant_id, title, stamp }: Row): ThreadIndexCandidate {
  return {
    id: String(id),
    projectId: typeof project_id === 'string' ? project_id : '',
    ...(typeof assistant_id === 'string' && { assistantId: assistant_id }),
    title: typeof title === 'string' ? title : '',
    stamp: Number(stamp ?? 0),
  };
}
