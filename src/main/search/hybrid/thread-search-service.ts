/*
 * Answers a thread search from words first, then adds what an intent provider finds by meaning.
 * The word pass runs a keyword search and an evidence search side by side and keeps both the whole
 * find and a ranked, shortened list. The meaning pass starts from the whole find, so a thread that
 * was cut from the short list can still take part. Callers get the merged list either through a
 * callback or in one awaited answer with a time limit. When the meaning pass fails or adds
 * nothing, the word results stand.
 */
import {
  evidenceAnyFtsQuery,
  queryConceptCoverage,
  queryConcepts,
  requiredEvidenceConcepts,
} from '../../../lib/search/query-evidence.ts';
import { threadSearchMessageLimit } from '../../../lib/search/snippet.ts';
import { threadMatchesSearchScope } from '../../../lib/search/thread-scope.ts';
import type { Statement } from '../../../lib/types/database.ts';
import type { IntentProvider } from '../../../lib/types/thread-index.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../../../lib/types/thread-search.ts';
import type { Log } from '../../base/logger.ts';
import type { Database } from '../../database/database.ts';
import {
  buildThreadSearchSql,
  excerptOf,
  mergeThreadSearchResults,
} from '../../database/repositories/thread-repo-search.ts';
import type { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { mergeHybridThreadSearchResults, rankThreadsByEvidence } from './hybrid-ranking.ts';

const DEFAULT_LIMIT = 20;
/** A worker busy with upkeep must not freeze an answer that somebody waits for. */
const INTERACTIVE_SEARCH_DEADLINE_MS = 1_500;
/** The most that the full-text engine gives. */
const EVIDENCE_SNIPPET_TOKENS = 64;
/**
 * Bounds `searchWithIntent` only; the deferred way has no time limit of its own, since its caller
 * already holds an answer.
 */
const INTENT_TIMEOUT_MS = 12_000;

interface ThreadSearchServices {
  database: Pick<Database, 'queryViaWorker' | 'isSearchMetaReady'>;
  repo: Pick<ThreadRepo, 'search' | 'listByIdsViaWorker'>;
  log: Log;
}

/**
 * Carries the word pass over to the meaning pass, which then needs no second word search. An empty
 * `query` marks a blank request, and for that the provider is not asked.
 */
interface FirstHits {
  query: string;
  options: ThreadSearchOptions;
  limit: number;
  /** All that words have found. */
  found: ThreadSearchHit[];
  /** The best of it, shown at once. */
  results: ThreadSearchHit[];
}

/** Finds threads by their words at once, and by what they are about as soon as that is known. */
export class ThreadSearchService {
  readonly #services: ThreadSearchServices;
  #intentProvider: IntentProvider | null = null;

  constructor(services: ThreadSearchServices) {
    this.#services = services;
  }

  /** Ranks threads by meaning; null while nothing can. */
  setIntentProvider(provider: IntentProvider | null): void {
    this.#intentProvider = provider;
  }

  get ranksByMeaning(): boolean {
    return this.#intentProvider !== null;
  }

  /** Answers what words find; `onIntentReady` hears the merged list, once and only if meaning adds something. */
  async searchWithDeferredIntent(
    text: string,
    options: ThreadSearchOptions,
    onIntentReady: (results: ThreadSearchHit[]) => void,
  ): Promise<ThreadSearchHit[]> {
    const first = await this.#searchWords(text, options);
    // Read after the word search, so a provider set or removed in the meantime already counts.
    const provider = this.#intentProvider;
    // Not awaited, so the word results return without waiting for meaning. That leaves no one to
    // receive a rejection, which is why `#enrich` catches its own errors.
    if (provider && first.query !== '') void this.#enrich(first, provider, onIntentReady);
    return first.results;
  }

  /** For callers that can wait a while; `semantic` tells whether meaning had a say. */
  async searchWithIntent(
    text: string,
    options: ThreadSearchOptions = {},
    timeoutMs = INTENT_TIMEOUT_MS,
  ): Promise<{ results: ThreadSearchHit[]; semantic: boolean }> {
    const first = await this.#searchWords(text, options);
    const provider = this.#intentProvider;
    if (!provider || first.query === '') return { results: first.results, semantic: false };
    // Resolves to null, the same value that stands for "meaning adds nothing", so running out of
    // time needs no case of its own.
    const { promise: expired, resolve: expire } = Promise.withResolvers<null>();
    const timer = setTimeout(expire, Math.max(0, timeoutMs), null);
    try {
      // The slower side is not cancelled: after a timeout the meaning pass runs on and its result
      // is dropped. Its `catch` sits inside the race, so a failure that comes late is still
      // handled and logged.
      const merged = await Promise.race([
        this.#mergedWithIntent(first, provider).catch((error: unknown) => {
          this.#services.log.dev('Semantic thread search failed; keeping keyword results.', error);
          return null;
        }),
        expired,
      ]);
      // Null covers a timeout, a failure and a pass without usable matches alike; in each case the
      // caller gets the word results with `semantic` false.
      return { results: merged ?? first.results, semantic: merged !== null };
    } finally {
      // Without this a quick answer would leave the timer pending for the rest of `timeoutMs`.
      clearTimeout(timer);
    }
  }

  async #enrich(
    first: FirstHits,
    provider: IntentProvider,
    onIntentReady: (results: ThreadSearchHit[]) => void,
  ): Promise<void> {
    // The `try` also covers the callback, so an error thrown by the listener ends up in the log as
    // well.
    try {
      const merged = await this.#mergedWithIntent(first, provider);
      if (merged) onIntentReady(merged);
    } catch (error) {
      this.#services.log.dev('Intent search enrichment failed; keeping keyword results.', error);
    }
  }

  async #searchWords(text: string, options: ThreadSearchOptions): Promise<FirstHits> {
    const query = text.trim();
    const limit = options.limit ?? DEFAULT_LIMIT;
    if (query === '') return { query, options, limit, found: [], results: [] };
    // Both halves can hit the same thread, and `flat` does not remove the second entry; `found`
    // may therefore name a thread twice.
    const halves = await Promise.all([this.#keywordSearch(query, options), this.#evidence(query, options)]);
    const found = halves.flat();
    return { query, options, limit, found, results: rankThreadsByEvidence(found, query, limit) };
  }

  /**
   * Searches titles and messages at once, with up to two more attempts behind it: a read without a
   * deadline, or the repository's own search.
   */
  async #keywordSearch(query: string, options: ThreadSearchOptions): Promise<ThreadSearchHit[]> {
    const useMirror = this.#services.database.isSearchMetaReady();
    const { title, fts, limit } = buildThreadSearchSql(query, options, useMirror);
    // Counts as failed only if neither statement succeeded. A query without an `fts` statement has
    // no message half, so the titles alone decide.
    const readHalves = async (deadlineMs?: number) => {
      const [titles, messages] = await Promise.all([
        this.#read(title, limit, deadlineMs),
        fts ? this.#read(fts, threadSearchMessageLimit(limit), deadlineMs) : undefined,
      ]);
      return {
        hits: mergeThreadSearchResults(titles.rows, messages?.rows ?? [], query, limit),
        failed: !titles.ok && messages?.ok !== true,
        timedOut: titles.timedOut === true || messages?.timedOut === true,
      };
    };
    const first = await readHalves(INTERACTIVE_SEARCH_DEADLINE_MS);
    if (!first.failed) return first.hits;
    // After a timeout the same statements run again with no deadline, and whatever they give is
    // taken. A failure without a timeout goes to the repository instead, since the same read would
    // likely fail again.
    return first.timedOut ? (await readHalves()).hits : this.#services.repo.search(query, options, useMirror);
  }

  /** Messages that carry most of what the query names, in whatever order and form. */
  async #evidence(query: string, options: ThreadSearchOptions): Promise<ThreadSearchHit[]> {
    const anyConcept = evidenceAnyFtsQuery(query);
    if (anyConcept === '') return [];
    const useMirror = this.#services.database.isSearchMetaReady();
    const { fts, limit } = buildThreadSearchSql(query, options, useMirror, anyConcept, EVIDENCE_SNIPPET_TOKENS);
    if (!fts) return [];
    // Asks for twice the usual number of messages, because the coverage filter below throws many
    // candidates away.
    const { ok, rows } = await this.#read(fts, 2 * threadSearchMessageLimit(limit));
    // A failed read counts as no evidence, so the keyword hits can still answer.
    if (!ok) return [];
    const needed = requiredEvidenceConcepts(queryConcepts(query).length);
    // Coverage is measured on the excerpt, not on the whole message. The sort is stable, so
    // passages of equal coverage keep the order in which the database gave them.
    const passages = rows
      .map((row) => ({ row, coverage: queryConceptCoverage(query, excerptOf(row)) }))
      .filter(({ coverage }) => coverage >= needed)
      .toSorted((a, b) => b.coverage - a.coverage)
      .map(({ row }) => row);
    return mergeThreadSearchResults([], passages, query, limit);
  }

  /** Null when meaning adds nothing. */
  async #mergedWithIntent(
    { query, options, limit, found }: FirstHits,
    provider: IntentProvider,
  ): Promise<ThreadSearchHit[] | null> {
    const { repo, log } = this.#services;
    const matches = await provider(query, options);
    if (matches.length === 0) {
      log.dev('Intent search found no meaning-based match', { ranked: 0 });
      return null;
    }
    // Matches carry only ids and scores; the threads themselves are read now, so one that no
    // longer exists drops out below.
    const threads = await repo.listByIdsViaWorker(matches.map(({ threadId }) => threadId));
    const byId = new Map(threads.map((thread) => [thread.id, thread]));
    // Walks the matches rather than the threads, which keeps the provider's order whatever order
    // the rows came in. The scope is checked again on the thread just read.
    const hits = matches.flatMap(({ threadId, score }): ThreadSearchHit[] => {
      const thread = byId.get(threadId);
      return thread && threadMatchesSearchScope(thread, options) ? [{ kind: 'intent', thread, score }] : [];
    });
    if (hits.length === 0) {
      log.dev('Intent search matches did not survive hydration', { matched: matches.length, hydrated: threads.length });
      return null;
    }
    // Merges into `found`, not into the shortened `results`, and applies the limit only here.
    return mergeHybridThreadSearchResults(found, hits, limit, query);
  }

  /**
   * Leaves the `deadlineMs` key out when there is none, rather than passing it as undefined.
   */
  #read({ sql, params }: Required<Statement>, maxRows: number, deadlineMs?: number) {
    return this.#services.database.queryViaWorker(sql, params, maxRows, {
      lane: 'async',
      ...(deadlineMs !== undefined && { deadlineMs }),
    });
  }
}
