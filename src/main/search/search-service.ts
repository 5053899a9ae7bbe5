/*
 * Runs the local search by meaning: it keeps an embedding index of threads up to date and ranks
 * threads against a query with the same model. Thread news from the host updates the index's
 * candidates; a background sweep, or a quicker pass for threads that have just settled, then
 * embeds what is pending, and oversized threads go on to a summary queue. Almost all work first
 * asks for the ready model, which exists while search is enabled, the service is not disposed and
 * the llama.cpp server is present and new enough. Changing the model or its context size stops the
 * indexing, drops the runtime and resets the index before a new sweep starts. Changes reach
 * listeners as throttled state snapshots, while download steps are sent at once.
 */
import { rm } from 'node:fs/promises';
import { errorText } from '../../lib/error-text.ts';
import { threadMatchesSearchScope } from '../../lib/search/thread-scope.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type {
  InstalledSearchModel,
  SearchIndexingDetail,
  SearchModelArtifact,
  SearchModelDownloadState,
  SearchProgress,
  SearchSettings,
  SearchState,
  SearchStatus,
} from '../../lib/types/search-model.ts';
import type { IntentMatch } from '../../lib/types/thread-index.ts';
import type { ThreadSearchOptions } from '../../lib/types/thread-search.ts';
import { GLOBAL_BROWSER_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import type { Log } from '../base/logger.ts';
import { type ModelDownloadState, ModelDownloads } from '../base/model-downloads.ts';
import type { Database } from '../database/database.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import type { ThreadCorpusListener } from '../system/thread-broadcast.ts';
import { ConversationText } from './index/conversation-text.ts';
import { paceIndexing } from './index/index-documents.ts';
import { ThreadEmbeddingIndex, type ThreadIndexingOptions } from './index/thread-embedding-index.ts';
import { type EmbeddingPriority, LlamaEmbeddingRuntime, type LlamaHost } from './models/llama-embedding-runtime.ts';
import { SearchModelImporter } from './models/search-model-importer.ts';
import type { SearchStorage } from './models/search-storage.ts';
import { clampSearchContextTokens, type SearchRecords } from './search-settings.ts';
import { SummaryQueue } from './summaries/summary-queue.ts';
import { type SummarizeThread, ThreadSearchSummaries } from './summaries/thread-search-summaries.ts';

/** The first that loads the models of the catalog. */
const SEARCH_MIN_RUNTIME_BUILD = 11_454;
const SEARCH_WINDOW_CHARS = 4_000;
const MAX_WINDOWS = 6;
const MAX_TITLE_CHARS = 100;
/**
 * New threads often come in groups; the first one arms the timer and the rest ride along with it.
 */
const NEW_THREAD_DELAY_MS = 3_000;
const SETTLED_DELAY_MS = 2_000;
/**
 * Measured from the end of the last sweep. It holds back sweeps for new threads only; the other
 * reasons start regardless of it.
 */
const CORPUS_SWEEP_MIN_GAP_MS = 60_000;
const SWEEP_INTERVAL_MS = 5 * 60_000;
/** A busy agent changes its thread many times a second. */
const PUBLISH_INTERVAL_MS = 150;

export interface SearchHost extends LlamaHost {
  summarizeThread: SummarizeThread;
  subscribeCorpus: (listener: ThreadCorpusListener) => () => void;
}

export interface SearchServices {
  database: Pick<Database, 'queryViaWorker'>;
  io: BackgroundIo;
  storage: SearchStorage;
  records: SearchRecords;
  /** What can be downloaded for this machine. */
  catalog: readonly SearchModelArtifact[];
  host: SearchHost;
  log: Log;
}

/**
 * Used for the log line of a sweep; no reason changes what the sweep does.
 */
type SweepReason =
  | 'startup'
  | 'thread-created'
  | 'runtime-changed'
  | 'enabled'
  | 'model-changed'
  | 'context-changed'
  | 'periodic'
  | 'rebuild';

/** Finds threads by what they are about, with a model on this machine. Switched off until the user gets one. */
export class SearchService {
  readonly #services: SearchServices;
  readonly #index: ThreadEmbeddingIndex;
  readonly #summaries: SummaryQueue;
  readonly #downloader: ModelDownloads<SearchModelArtifact>;
  readonly #importer: SearchModelImporter;
  readonly #listeners = new Set<(progress: SearchProgress) => void>();
  /**
   * Keeps the last step of each download by artifact id, so that a state snapshot can show
   * downloads to listeners that joined late.
   */
  readonly #downloads = new Map<string, SearchModelDownloadState>();
  /** As far as this process has seen. */
  readonly #threadStatuses = new Map<string, Thread['status']>();
  /**
   * Ids waiting for the quick pass. A set, so a thread that settles twice before the pass is
   * indexed once.
   */
  readonly #settled = new Set<string>();
  /**
   * Holds until initialize has read the stored settings; being disabled, it keeps searches and
   * sweeps from running before then.
   */
  #settings: SearchSettings = { enabled: false, activeModelId: null, contextTokens: 0 };
  #models: InstalledSearchModel[] = [];
  /**
   * The model id is kept beside the runtime to tell whether a loaded runtime still fits the model
   * asked for.
   */
  #runtime: { modelId: string; embedding: LlamaEmbeddingRuntime } | undefined;
  /**
   * Set exactly while a sweep runs, so it serves as the lock against a second one, as the indexing
   * flag of the status and as the handle for stopping it.
   */
  #sweep: { controller: AbortController; done: Promise<void> } | undefined;
  #settledWork: { controller: AbortController; done: Promise<void> } | undefined;
  /**
   * Zero lets the first sweep for a new thread pass the minimum gap.
   */
  #lastSweepFinishedAt = 0;
  #sweepError: string | null = null;
  #detail: SearchIndexingDetail | null = null;
  #newThreadTimer: NodeJS.Timeout | undefined;
  #settledTimer: NodeJS.Timeout | undefined;
  #periodicTimer: NodeJS.Timeout | undefined;
  #publishTimer: NodeJS.Timeout | undefined;
  #unsubscribe: (() => void) | undefined;
  #isDisposed = false;

  /**
   * Wires the parts together without touching the disk itself; initialize has to follow. The
   * callbacks read the settings and the ready model when they are called, so later changes need no
   * rewiring.
   */
  constructor(services: SearchServices) {
    this.#services = services;
    const { database, io, storage, host, log, catalog } = services;
    const text = new ConversationText(database);
    const { summarizeThread } = host;
    const summaries = new ThreadSearchSummaries({ database, text, folder: storage.summaries, summarizeThread });
    this.#index = new ThreadEmbeddingIndex(storage.threadIndex, { database, io, text, summaries, log });
    this.#summaries = new SummaryQueue({
      summaries,
      index: this.#index,
      isOn: () => this.#readyModel() !== undefined,
      // The summary queue embeds one document per call, hence the single vector taken out. A
      // missing vector throws, so that nothing undefined can be stored as an embedding.
      embed: async (model, document, signal) => {
        const [vector] = await this.#embed(model, [document], signal, 'background');
        if (!vector) throw new Error('The embedding model returned no vector.');
        return vector;
      },
      modelSignature: (model) => this.#signatureOf(model),
      changed: () => this.#publish(),
      log,
    });
    this.#downloader = new ModelDownloads(storage, {
      catalog: () => catalog,
      // Remembers the step before sending it, so a listener that asks for the state in response
      // already sees it.
      emitDownload: ({ id: artifactId }, step) => {
        const download = downloadState(step);
        this.#downloads.set(artifactId, download);
        this.#emit({ kind: 'download', artifactId, download });
      },
      recordInstalled: (artifact, installedAt) => this.#recordInstalled(artifact, installedAt),
    });
    this.#importer = new SearchModelImporter(storage, (directory) => this.#probeModel(directory));
  }

  /**
   * The order matters. Subscribing comes first so that thread changes during the reads below are
   * not missed. Settings and models must be in place before the sweep, because they decide the
   * ready model, and so must the index, because a sweep with nothing pending returns at once.
   */
  async initialize(): Promise<void> {
    const { host, storage, records } = this.#services;
    this.#unsubscribe = host.subscribeCorpus({
      updated: (thread) => this.#updateThread(thread),
      deleted: ({ id }) => this.#removeThread(id),
    });
    await storage.initialize();
    this.#settings = await records.readSettings();
    this.#models = await records.readModels();
    await this.#index.load();
    await this.#index.initializeCorpus();
    this.#startSweep('startup');
    this.#refreshPeriodicSweep();
  }

  get downloadsInFlight(): string[] {
    return this.#downloader.active;
  }

  /** Best first; empty whenever meaning has nothing to say. */
  async searchIntent(text: string, limit: number, options: ThreadSearchOptions = {}): Promise<IntentMatch[]> {
    const { log } = this.#services;
    const model = this.#readyModel();
    const query = text.trim();
    // Returns before a model is loaded: an empty index or a blank query could not give a match
    // anyway.
    if (!model || this.#index.size === 0 || query === '') return [];
    try {
      const [vector] = await this.#embed(model, [model.queryPrefix + query], new AbortController().signal, 'search');
      // The user may switch the model or turn search off while the query is embedded. A vector of
      // the former model can't be compared with the new index, so the result is dropped. The same
      // check after the ranking covers a change during that step.
      if (!vector || this.#readyModel() !== model) return [];
      // A limit of 0 or less is raised to 1.
      const matches = await this.#index.search(vector, Math.max(1, limit), (id) => this.#isInScope(id, options));
      log.dev('Intent search ranked threads by meaning', { matches: matches.length });
      return this.#readyModel() === model ? matches : [];
    } catch (error) {
      log.dev('Intent search failed; falling back to keyword results.', error);
      return [];
    }
  }

  status(): SearchStatus {
    const { host } = this.#services;
    const model = this.#activeModel();
    const build = host.runtimeBuild();
    // A model may be installed and still not be ready, for want of a usable server. The flag
    // leaves out whether search is enabled, which only the active flag takes into account.
    const modelReady = model !== undefined && this.#canEmbed();
    return {
      active: this.#settings.enabled && modelReady && this.#index.size > 0,
      runtimeAvailable: host.llamaServerPath() !== null,
      runtimeSupported: build === null || build >= SEARCH_MIN_RUNTIME_BUILD,
      runtimeBuild: build,
      modelReady,
      activeModelId: model?.id ?? null,
      indexedThreads: this.#index.size,
      pendingThreads: this.#index.pending,
      totalThreads: this.#index.candidates.size,
      indexing: this.#sweep !== undefined,
      dimensions: model?.dimensions ?? 0,
      lastIndexedAt: this.#index.lastIndexedAt,
      // What could not be indexed then may have been since.
      error: this.#index.pending > 0 ? this.#sweepError : null,
      progress: this.#sweep ? this.#detail : this.#summaries.detail,
    };
  }

  state(): SearchState {
    return {
      status: this.status(),
      settings: { ...this.#settings },
      models: [...this.#models],
      catalog: [...this.#services.catalog],
      downloads: Object.fromEntries(this.#downloads),
    };
  }

  onProgress(listener: (progress: SearchProgress) => void): () => void {
    this.#listeners.add(listener);
    // The returned function detaches the listener; calling it again does no harm.
    return () => this.#listeners.delete(listener);
  }

  /** Answers whether threads can be found by meaning, and has the model loaded so that the first search needn't wait. */
  async prepare(untilLoaded = false): Promise<boolean> {
    const model = this.#readyModel();
    if (!model || this.#index.size === 0) return false;
    // Failures are logged and swallowed here, so not awaiting the promise can't cause an unhandled
    // rejection. The answer true therefore speaks of the model and the index, not of a successful
    // load.
    const loaded = this.#ensureRuntime(model)
      .then((runtime) => runtime.warm())
      .catch((error: unknown) => this.#services.log.dev('The search model could not be loaded ahead', error));
    if (untilLoaded) await loaded;
    return true;
  }

  downloadArtifact(artifactId: string, mode?: 'resume' | 'restart'): Promise<void> {
    return this.#downloader.download(artifactId, mode);
  }

  cancelDownload(artifactId: string): boolean {
    return this.#downloader.cancel(artifactId);
  }

  async importModel(path: string): Promise<InstalledSearchModel> {
    const { modelId, ...imported } = await this.#importer.importFromPath(path);
    const model: InstalledSearchModel = {
      ...imported,
      id: modelId,
      artifactId: null,
      runtime: 'gguf',
      queryPrefix: '',
      documentPrefix: '',
      installedAt: Date.now(),
      source: 'imported',
    };
    // Imported and downloaded models both go through here, so a model with an id that already
    // exists replaces the former record.
    await this.#addModel(model);
    return model;
  }

  /** Other instances install models, and people delete the files of all to win space. */
  async refreshModels(): Promise<void> {
    this.#models = await this.#services.records.readModels();
    // Its file takes up room until nobody has it open.
    if (!this.#models.some(({ id }) => id === this.#runtime?.modelId)) await this.#disposeRuntime();
  }

  async deleteModel(modelId: string): Promise<void> {
    const { storage, records } = this.#services;
    if (!this.#models.some(({ id }) => id === modelId)) throw new Error('The model is not installed.');
    const wasActive = this.#settings.activeModelId === modelId;
    // Settings change first: from then on there is no ready model, and no new sweep can start
    // while the running work is being stopped. The runtime is closed before its files are removed.
    if (wasActive) {
      this.#settings = { ...this.#settings, activeModelId: null, enabled: false };
      await this.#stopIndexing();
    }
    if (this.#runtime?.modelId === modelId) await this.#disposeRuntime();
    // A failed removal is ignored on purpose of the call chain: the record goes either way, so the
    // model is no longer offered even if files stay behind.
    await rm(storage.modelDirectory(modelId), { recursive: true, force: true }).catch(() => undefined);
    this.#models = await records.changeModels((models) => models.filter(({ id }) => id !== modelId));
    // The vectors belong to the deleted model, so they go with it. Deleting a model that was not
    // active leaves index and settings alone.
    if (wasActive) {
      await this.#index.reset();
      await records.writeSettings(this.#settings);
    }
    this.#refreshPeriodicSweep();
    this.#publish();
  }

  /** Indexing goes on behind; it may take hours. */
  setEnabled(enabled: boolean): Promise<void> {
    // Without an active model the first installed one is taken. With none installed the setting is
    // still stored, but no sweep starts.
    return this.#switch(enabled, this.#activeModel() ?? this.#models[0]);
  }

  async #switch(enabled: boolean, model: InstalledSearchModel | undefined): Promise<void> {
    // Enabling with a model other than the active one has to rebuild the index. Enabling with the
    // same model goes on below and keeps the vectors that exist.
    if (enabled && model && model.id !== this.#settings.activeModelId)
      return this.#startOver({ enabled, activeModelId: model.id }, 'enabled');
    this.#settings = { ...this.#settings, enabled };
    // Waits for the indexing to end before the setting is written. The index itself is kept, so
    // turning search on again needs to embed only what is pending.
    if (!enabled) await this.#stopIndexing();
    await this.#services.records.writeSettings(this.#settings);
    if (enabled) this.#startSweep('enabled');
    this.#refreshPeriodicSweep();
    this.#publish();
  }

  async setActiveModel(modelId: string | null): Promise<void> {
    if (modelId !== null && !this.#models.some(({ id }) => id === modelId))
      throw new Error('The selected model is not installed.');
    // Choosing the model that is already active does nothing, which spares a full rebuild.
    if (modelId !== this.#settings.activeModelId) await this.#startOver({ activeModelId: modelId }, 'model-changed');
  }

  async setContextTokens(tokens: number): Promise<void> {
    // Compares after clamping, so two requests that are clamped to the same value cause one
    // rebuild at most.
    const contextTokens = clampSearchContextTokens(tokens);
    if (contextTokens !== this.#settings.contextTokens) await this.#startOver({ contextTokens }, 'context-changed');
  }

  rebuildIndex(): Promise<void> {
    // An empty change runs the full restart with the settings as they are.
    return this.#startOver({}, 'rebuild');
  }

  /** The machine has another llama.cpp server now, perhaps its first. */
  runtimeChanged(): void {
    this.#startSweep('runtime-changed');
    this.#publish();
  }

  async refreshArchiveVisibility(): Promise<void> {
    await this.#index.refreshArchiveVisibility();
    this.#publish();
  }

  removeProject(projectId: string): void {
    for (const candidate of this.#index.candidates.values())
      if (candidate.projectId === projectId) this.#removeThread(candidate.id);
  }

  async dispose(): Promise<void> {
    // Set before anything is awaited: it takes away the ready model, so the clean-up handlers of
    // the work that ends below can't start new sweeps, and it silences further state news. The
    // index is closed last, once nothing writes to it.
    this.#isDisposed = true;
    this.#unsubscribe?.();
    clearTimeout(this.#publishTimer);
    clearInterval(this.#periodicTimer);
    this.#downloader.abortAll();
    // Ends the requests that the work below waits for.
    await Promise.all([this.#disposeRuntime(), this.#stopIndexing()]);
    await this.#index.dispose();
  }

  #activeModel(): InstalledSearchModel | undefined {
    return this.#models.find(({ id }) => id === this.#settings.activeModelId);
  }

  #canEmbed(): boolean {
    const { host } = this.#services;
    // An unknown build counts as new enough. For example, build 11453 fails, 11454 passes, and
    // null becomes Infinity and passes.
    return host.llamaServerPath() !== null && (host.runtimeBuild() ?? Infinity) >= SEARCH_MIN_RUNTIME_BUILD;
  }

  /** The active model while the search by meaning is on and can run. */
  #readyModel(): InstalledSearchModel | undefined {
    return this.#settings.enabled && !this.#isDisposed && this.#canEmbed() ? this.#activeModel() : undefined;
  }

  /**
   * Marks what a vector was made with. A model "m" of 1000 bytes with a context of 512 gives
   * "m:1000:512"; a change in any of the three parts gives another signature.
   */
  #signatureOf({ id, byteSize }: InstalledSearchModel): string {
    return `${id}:${byteSize}:${this.#settings.contextTokens}`;
  }

  #isInScope(threadId: string, options: ThreadSearchOptions): boolean {
    const candidate = this.#index.candidates.get(threadId);
    // Its scope on the board is known only to the thread itself.
    return !candidate || threadMatchesSearchScope(candidate, { ...options, scopeBucketId: undefined });
  }

  // Models

  async #ensureRuntime(model: InstalledSearchModel): Promise<LlamaEmbeddingRuntime> {
    // One runtime is kept at a time, so one for another model is closed first. The check for
    // disposal comes after this await because the service may be closed in the meantime.
    if (this.#runtime && this.#runtime.modelId !== model.id) await this.#disposeRuntime();
    if (this.#isDisposed) throw new Error('The search is closed.');
    if (model.runtime !== 'gguf') throw new Error(`No local runtime is available for ${model.runtime} models.`);
    // Nothing is awaited between this test and the assignment, so concurrent callers share one
    // runtime. The context size is fixed at this point, which is why changing it must dispose the
    // runtime.
    this.#runtime ??= {
      modelId: model.id,
      embedding: new LlamaEmbeddingRuntime(
        this.#services.storage.modelDirectory(model.id),
        this.#settings.contextTokens,
        this.#services.host,
      ),
    };
    return this.#runtime.embedding;
  }

  async #disposeRuntime(): Promise<void> {
    const runtime = this.#runtime;
    // Cleared before the await, so that nobody picks up a runtime that is closing and a second
    // call doesn't dispose it twice.
    this.#runtime = undefined;
    await runtime?.embedding.dispose();
  }

  async #embed(
    model: InstalledSearchModel,
    texts: string[],
    signal: AbortSignal,
    priority: EmbeddingPriority,
  ): Promise<Float32Array<ArrayBuffer>[]> {
    return (await this.#ensureRuntime(model)).embed(texts, signal, priority);
  }

  async #probeModel(directory: string): Promise<{ dimensions: number; contextTokens: number }> {
    if (this.#services.host.llamaServerPath() === null)
      throw new Error('A local llama.cpp runtime is required to use an imported model.');
    if (!this.#canEmbed())
      throw new Error(
        `The local llama.cpp runtime is too old to load this model. Install the app runtime (build ${SEARCH_MIN_RUNTIME_BUILD} or newer).`,
      );
    // Uses a runtime of its own, apart from the one that serves searches, and closes it whatever
    // the outcome. The length of the returned vector becomes the model's dimensions: a probe that
    // yields 768 numbers gives 768, which indexing later expects of each vector.
    const runtime = new LlamaEmbeddingRuntime(directory, 0, this.#services.host);
    try {
      const [vector] = await runtime.embed(['compatibility probe'], new AbortController().signal);
      if (!vector?.length) throw new Error('The model did not return an embedding for a probe input.');
      return { dimensions: vector.length, contextTokens: 0 };
    } finally {
      await runtime.dispose();
    }
  }

  #recordInstalled(artifact: SearchModelArtifact, installedAt: number): Promise<void> {
    return this.#addModel({
      id: artifact.id,
      artifactId: artifact.id,
      label: artifact.label,
      runtime: artifact.runtime,
      dimensions: artifact.dimensions,
      contextTokens: artifact.contextTokens,
      queryPrefix: artifact.queryPrefix,
      documentPrefix: artifact.documentPrefix,
      byteSize: artifact.byteSize,
      installedAt,
      directory: this.#services.storage.modelDirectory(artifact.id),
      source: 'catalog',
    });
  }

  /** The first model switches the search by meaning on. */
  async #addModel(model: InstalledSearchModel): Promise<void> {
    // Installing over a loaded model closes its runtime, so the next use opens the new files.
    if (this.#runtime?.modelId === model.id) await this.#disposeRuntime();
    // Must be read before the list changes. If the active model is being reinstalled, it counts as
    // present, and a search the user had switched off stays off.
    const hadModel = this.#activeModel() !== undefined;
    this.#models = await this.#services.records.changeModels((models) => [
      ...models.filter(({ id }) => id !== model.id),
      model,
    ]);
    if (hadModel) this.#publish();
    else await this.#switch(true, model);
  }

  // The index

  /** Vectors of different models, or of other sizes of their window, can't be compared. */
  async #startOver(change: Partial<SearchSettings>, reason: SweepReason): Promise<void> {
    // The new settings apply first, so work still running sees that its model is no longer the
    // ready one. The index is reset only after that work has ended, otherwise it could write old
    // vectors into the emptied index. The sweep comes last and fills it anew.
    this.#settings = { ...this.#settings, ...change };
    await this.#stopIndexing();
    await this.#services.records.writeSettings(this.#settings);
    await this.#disposeRuntime();
    await this.#index.reset();
    this.#startSweep(reason);
    this.#refreshPeriodicSweep();
    this.#publish();
  }

  #updateThread(thread: Thread): void {
    const { id, projectId, title, status } = thread;
    // The former status must be read before it is overwritten, since the change from unsettled to
    // settled is what queues the thread below.
    const before = this.#threadStatuses.get(id);
    this.#threadStatuses.set(id, status);
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) {
      this.#removeThread(id);
      return;
    }
    // Looked up before the update, which may add the thread; afterwards a new thread could not be
    // told from a known one.
    const known = this.#index.candidates.get(id);
    // An update without an assistant keeps the one already known.
    const assistantId = thread.assistantId ?? known?.assistantId;
    // The later of the two times counts: an activity at 100 and an update at 120 give a stamp of
    // 120.
    const stamp = Math.max(thread.lastActivity, thread.updatedAt);
    this.#index.updateThread({ id, projectId, title, stamp, ...(assistantId !== undefined && { assistantId }) });
    this.#publish();
    if (!known) this.#requestCorpusSweep();
    // A thread first seen in a settled state doesn't count, as its run did not end before our
    // eyes. Each further thread that settles restarts the delay, so a group is handled in one
    // pass.
    if (before !== undefined && !isSettled(before) && isSettled(status)) {
      this.#settled.add(id);
      clearTimeout(this.#settledTimer);
      this.#settledTimer = setTimeout(() => this.#drainSettled(), SETTLED_DELAY_MS).unref();
    }
  }

  #removeThread(threadId: string): void {
    this.#threadStatuses.delete(threadId);
    this.#settled.delete(threadId);
    this.#index.removeThread(threadId);
    this.#publish();
  }

  #requestCorpusSweep(): void {
    // One waiting timer is enough, because a sweep takes in whatever is pending by then.
    if (this.#newThreadTimer || this.#isDisposed) return;
    this.#newThreadTimer = setTimeout(() => {
      this.#newThreadTimer = undefined;
      // While a sweep runs the request waits another round. If one ended less than the minimum gap
      // ago, say 20 seconds, the request is dropped and the threads are left to a later trigger
      // such as the periodic sweep.
      if (this.#sweep) this.#requestCorpusSweep();
      else if (Date.now() - this.#lastSweepFinishedAt >= CORPUS_SWEEP_MIN_GAP_MS) this.#startSweep('thread-created');
    }, NEW_THREAD_DELAY_MS).unref();
  }

  #refreshPeriodicSweep(): void {
    // Clearing first keeps a single interval however often the settings change.
    clearInterval(this.#periodicTimer);
    if (this.#settings.enabled && !this.#isDisposed)
      this.#periodicTimer = setInterval(() => this.#startSweep('periodic'), SWEEP_INTERVAL_MS).unref();
  }

  /** Goes on behind the user's work, and does nothing while one is under way. */
  #startSweep(reason: SweepReason): void {
    const model = this.#readyModel();
    if (!model || this.#sweep || this.#index.pending === 0) return;
    const controller = new AbortController();
    // The handler runs after both success and failure, and never before the assignment to the
    // sweep field below, since promise callbacks run later. Summaries start here, once the sweep
    // has queued the oversized threads.
    const done = this.#performSweep(reason, model, controller.signal).finally(() => {
      this.#sweep = undefined;
      this.#lastSweepFinishedAt = Date.now();
      this.#detail = null;
      this.#publish();
      this.#summaries.start();
    });
    this.#sweep = { controller, done };
    // Each sweep starts with no error, so a message from an earlier one doesn't outlive its cause.
    this.#sweepError = null;
    this.#publish();
  }

  async #performSweep(reason: SweepReason, model: InstalledSearchModel, stopped: AbortSignal): Promise<void> {
    const { log } = this.#services;
    // Tells two endings apart: the outer signal means someone stopped the sweep, this one that the
    // model could not be loaded. Both end the work through the joined signal, but only the second
    // is reported as an error.
    const failed = new AbortController();
    const signal = AbortSignal.any([stopped, failed.signal]);
    const embed = async (texts: string[]) => {
      const runtime = await this.#ensureRuntime(model);
      // What can't be loaded for one thread can't be for the next.
      await runtime.warm().catch((error: unknown) => failed.abort(error));
      return runtime.embed(texts, signal, 'background');
    };
    try {
      const result = await this.#index.sweep(embed, {
        ...this.#indexingOptions(model, signal),
        onProgress: () => this.#publish(),
        onError: ({ id, title }, error) => {
          this.#sweepError = `Could not index "${cutText(title, MAX_TITLE_CHARS)}": ${errorText(error)}`;
          log.error('Thread search indexing skipped a failed thread', { threadId: id, message: errorText(error) });
          this.#publish();
        },
        onThreadProgress: ({ title }, stage, completedChunks) => {
          this.#detail = { threadTitle: cutText(title, MAX_TITLE_CHARS) || 'Untitled thread', stage, completedChunks };
          this.#publish();
        },
      });
      log.dev(`Thread embedding index swept (${reason})`, result);
    } catch (error) {
      // A requested stop is not a failure, so it leaves no message in the status.
      if (stopped.aborted) return;
      this.#sweepError = errorText(error);
      log.error('Thread embedding index sweep failed:', error);
    }
  }

  /**
   * Shared by the sweep and the quick pass, so both cut, prefix and sign their documents alike and
   * their vectors can stand in one index.
   */
  #indexingOptions(model: InstalledSearchModel, signal: AbortSignal): ThreadIndexingOptions {
    return {
      modelSignature: this.#signatureOf(model),
      documentPrefix: model.documentPrefix,
      windowChars: SEARCH_WINDOW_CHARS,
      maxWindows: MAX_WINDOWS,
      expectedDimensions: model.dimensions,
      signal,
      onOversized: (thread) => this.#summaries.add(thread, model),
    };
  }

  /** Threads whose run has just ended are looked for most, so they don't wait for a sweep. */
  #drainSettled(): void {
    const model = this.#readyModel();
    // Without a ready model the waiting ids are dropped rather than kept for an unknown time.
    if (!model) this.#settled.clear();
    if (!model || this.#settledWork || this.#settled.size === 0) return;
    const controller = new AbortController();
    // Ids that arrive while a pass runs stay in the set, because the guard above turns their timer
    // away. The last call in this handler takes them up.
    const done = this.#indexSettled(model, controller.signal).finally(() => {
      this.#settledWork = undefined;
      this.#publish();
      this.#summaries.start();
      this.#drainSettled();
    });
    this.#settledWork = { controller, done };
  }

  async #indexSettled(model: InstalledSearchModel, signal: AbortSignal): Promise<void> {
    const ids = [...this.#settled];
    // Emptied before the work begins, so that a thread which settles again during the pass is
    // queued anew instead of being cleared with the old batch.
    this.#settled.clear();
    try {
      for (const id of ids) {
        // Checked before each thread, since a switch of model or a shutdown can fall between two
        // of them.
        if (this.#readyModel() !== model) return;
        const startedAt = Date.now();
        await this.#index.indexNow(
          id,
          (texts) => this.#embed(model, texts, signal, 'background'),
          this.#indexingOptions(model, signal),
        );
        await paceIndexing(startedAt, signal);
      }
    } catch (error) {
      if (!signal.aborted) this.#services.log.error('Immediate thread indexing failed:', error);
    }
  }

  /** Once nothing writes to the index any more. */
  async #stopIndexing(): Promise<void> {
    clearTimeout(this.#newThreadTimer);
    // Must be unset as well as cleared, because a leftover value would block every later request
    // for a corpus sweep.
    this.#newThreadTimer = undefined;
    clearTimeout(this.#settledTimer);
    this.#settled.clear();
    this.#summaries.cancel();
    const running = [this.#sweep, this.#settledWork].filter((work) => work !== undefined);
    for (const { controller } of running) controller.abort(new Error('Indexing was stopped.'));
    // These promises don't reject on aborted work, as the passes catch their errors. When they
    // resolve, the passes have also cleared their own fields, so a new sweep can start right
    // after.
    await Promise.all(running.map(({ done }) => done));
  }

  // News

  #publish(): void {
    if (this.#isDisposed || this.#listeners.size === 0) return;
    // The first change arms the timer and later ones join it, so a steady stream of changes still
    // gets out about every 150 ms. The state is built when the timer fires and so includes them
    // all.
    this.#publishTimer ??= setTimeout(() => {
      this.#publishTimer = undefined;
      this.#emit({ kind: 'state', state: this.state() });
    }, PUBLISH_INTERVAL_MS).unref();
  }

  #emit(progress: SearchProgress): void {
    for (const listener of this.#listeners) listener(progress);
  }
}

/**
 * Replaces the raw error of a failed step with text for the listeners, and falls back to a general
 * message when the error yields none. Other steps pass unchanged.
 */
function downloadState(step: ModelDownloadState): SearchModelDownloadState {
  if (step.state !== 'failed') return step;
  const { error, ...rest } = step;
  return { ...rest, message: errorText(error) || 'The download failed.' };
}

function isSettled(status: Thread['status']): boolean {
  return SETTLED_THREAD_STATUSES.some((settled) => settled === status);
}
