/*
 * Puts the parts of speech together and is the single object through which the rest of the app
 * uses them. The constructor builds one context of storage, models, queue, eviction and backends,
 * which dictation, reading aloud, the cleaner and the transcriptions here share. After
 * construction, initialize reads what is stored and starts the recorder, so it has to succeed
 * before dictation is used. Transcriptions for the playground and for captions go through the same
 * context as dictations do. Dispose stops the parts in a fixed order, with the storage last.
 */
import { join } from 'node:path';
import { isAppleSilicon, recommendedSpeechRuntime, resolveSpeechRuntime } from '../../lib/speech/speech-runtimes.ts';
import type { UnloadOption } from '../../lib/types/app-config.ts';
import type {
  InstalledSpeechArtifact,
  SpeechAttempt,
  SpeechCapability,
  SpeechCapabilityReport,
  SpeechCleanupMode,
  SpeechEvent,
  SpeechModelCatalog,
  SpeechPlatformTarget,
  SpeechRuntime,
  SpeechRuntimeAvailability,
  SpeechTranscripts,
} from '../../lib/types/speech.ts';
import { CorruptFileError } from '../base/stored-files.ts';
import type { NativeSpeechCapture } from './capture/native-speech-capture.ts';
import { SpeechLearningService } from './cleanup/speech-learning-service.ts';
import { TranscriptCleaner } from './cleanup/transcript-cleaner.ts';
import { Dictation } from './dictation.ts';
import { SpeechConfirmations } from './models/confirmations.ts';
import { InstalledSpeechModels } from './models/installed-speech-models.ts';
import { ReadAloud } from './read-aloud/read-aloud.ts';
import { SpeechJobQueue } from './runtimes/speech-job-queue.ts';
import { SpeechRuntimeEviction } from './runtimes/speech-runtime-eviction.ts';
import type { SpeechBackend, SpeechModelDownloads, TimedTranscript } from './speech-backend.ts';
import type { ConversationSpeech, SpeechContext } from './speech-context.ts';
import { SpeechPlaygroundStore } from './speech-playground-store.ts';
import { SpeechStorage } from './storage/speech-storage.ts';
import { enqueueTranscription, transcribeTimed } from './transcriber.ts';

/**
 * Reasons for backends that give none of their own. The type demands an entry for each runtime, so
 * a new runtime does not compile without one.
 */
const UNAVAILABLE: Readonly<Record<SpeechRuntime, string>> = {
  mlx: 'The MLX engine is not installed yet.',
  'sherpa-onnx': 'The sherpa-onnx engine is not installed yet.',
  coreml: 'The packaged Core ML worker or audio decoder is unavailable.',
  gguf: 'Runtime unavailable.',
};

export interface SpeechServiceOptions {
  /** Where recordings, models and lessons are. */
  root: string;
  catalog: SpeechModelCatalog;
  target: SpeechPlatformTarget;
  /**
   * One backend for each runtime: they are looked up by runtime, and of two with the same one the
   * map of the context would keep the later.
   */
  backends: readonly SpeechBackend[];
  native: NativeSpeechCapture;
  conversation: ConversationSpeech;
  /**
   * A function, so the limit is asked for when it is needed and a changed setting takes effect
   * without a new service.
   */
  historyLimit: () => number | Promise<number>;
  emit(event: SpeechEvent): void;
  /** Fetches models into the storage. */
  downloads(service: SpeechService): SpeechModelDownloads;
}

/** Dictation, reading aloud and all that they need on this device. */
export class SpeechService {
  readonly catalog: SpeechModelCatalog;
  readonly storage: SpeechStorage;
  readonly models: InstalledSpeechModels;
  readonly lessons: SpeechLearningService;
  readonly dictation: Dictation;
  readonly readAloud: ReadAloud;
  readonly playground = new SpeechPlaygroundStore();
  readonly confirmations = new SpeechConfirmations();
  readonly queue = new SpeechJobQueue();
  readonly downloads: SpeechModelDownloads;
  readonly target: SpeechPlatformTarget;
  /**
   * Held as a field and not a method, so it can be taken out of the service and called alone, as
   * the downloads do.
   */
  readonly emit: (event: SpeechEvent) => void;
  readonly #backends: readonly SpeechBackend[];
  readonly #eviction: SpeechRuntimeEviction;
  readonly #cleaner: TranscriptCleaner;
  readonly #context: SpeechContext;

  constructor({
    root,
    catalog,
    target,
    backends,
    native,
    conversation,
    historyLimit,
    emit,
    downloads,
  }: SpeechServiceOptions) {
    this.catalog = catalog;
    this.target = target;
    this.emit = emit;
    this.#backends = backends;
    this.storage = new SpeechStorage(root, { historyLimit });
    this.models = new InstalledSpeechModels({
      path: join(root, 'installed-models.json'),
      catalog,
      target,
      modelDirectory: (artifactId) => this.storage.modelDirectory(artifactId),
    });
    // Eviction frees the memory of engines that are resident but not in use. It holds no state of
    // the queue or the backends: these functions ask them each time, so its answers are current.
    this.#eviction = new SpeechRuntimeEviction({
      isCapabilityBusy: (capability) => this.queue.isBusy(capability),
      isRuntimeIdle: (runtime) => this.queue.isIdle(runtime),
      residentRuntimes: () => backends.filter((backend) => backend.isResident()).map(({ runtime }) => runtime),
      // A runtime without a backend is passed over silently.
      disposeRuntime: async (runtime) => backends.find((backend) => backend.runtime === runtime)?.dispose(),
    });
    this.#context = {
      storage: this.storage,
      models: this.models,
      queue: this.queue,
      eviction: this.#eviction,
      backends: new Map(backends.map((backend) => [backend.runtime, backend])),
      conversation,
      emit,
    };
    // Lessons and cleaner need each other: learning uses the cleaner, and cleaning uses the
    // enabled lessons. The arrow function reads the cleaner only when a correction is learned,
    // which is why it may be assigned after this.
    this.lessons = new SpeechLearningService(join(root, 'lessons.json'), (correction) =>
      this.#cleaner.learn(correction),
    );
    this.#cleaner = new TranscriptCleaner({
      context: this.#context,
      catalog,
      lessonsFor: (scope) => this.lessons.enabled(scope),
    });
    this.dictation = new Dictation(this.#context, this.#cleaner, native);
    this.readAloud = new ReadAloud(this.#context);
    // Comes last because the function receives the service itself and may take storage, models and
    // emit from it at once.
    this.downloads = downloads(this);
  }

  /** Fails when what is stored is damaged: nothing is written over it. */
  async initialize(): Promise<void> {
    try {
      await this.storage.initialize();
      await this.lessons.initialize();
    } catch (error) {
      // Only damage is put into words for the user. Other errors, such as a missing permission, go
      // on unchanged, since moving a file away would not help there.
      if (!(error instanceof CorruptFileError)) throw error;
      const advice = 'Move it away and start the app again to begin anew.';
      throw new Error(`Speech is off, because its file ${error.path} is damaged. ${advice}`, { cause: error });
    }
    await this.models.load();
    // Starts the recorder last, so a failure in any step above leaves it off.
    this.dictation.startRecorder();
  }

  updateUnloadOptions(options: Partial<Record<SpeechCapability, UnloadOption>>): void {
    this.#eviction.updateUnloadOptions(options);
  }

  /**
   * Asks the backends side by side what they can do, then reads the installed models again and
   * joins the two: a model counts as usable only if its files and its runtime are both there.
   */
  async capabilities(): Promise<SpeechCapabilityReport> {
    const runtimes = await Promise.all(
      this.#backends
        .filter(({ runtime }) => isAppleSilicon(this.target) || (runtime !== 'mlx' && runtime !== 'coreml'))
        .map(availabilityOf),
    );
    const selected = resolveSpeechRuntime(this.target, runtimes);
    // Their files may have been deleted to win space.
    await this.models.load();
    const installedArtifacts = this.models.all
      .filter(({ available, importPath }) => available || importPath !== undefined)
      .flatMap((artifact) => {
        // Models whose runtime is not reported on this machine vanish here, because the empty
        // array adds nothing to the result.
        const runtime = runtimes.find((each) => each.runtime === artifact.runtime);
        return runtime ? [withAvailability(artifact, runtime)] : [];
      });
    return {
      target: this.target,
      runtimes,
      recommendedRuntime: recommendedSpeechRuntime(this.target),
      ...(selected.ok && { selectedRuntime: selected.value.runtime }),
      installedArtifacts,
    };
  }

  /** Tries models on sound of the playground; nothing of it is kept. */
  async playgroundTranscribe(
    token: string,
    runtime: SpeechRuntime,
    artifactId: string,
    language: string,
    cleanupMode: SpeechCleanupMode = { kind: 'disabled' },
  ): Promise<SpeechTranscripts> {
    // Throws or returns before a job is queued, so a bad token never occupies an engine.
    const { path: audioPath } = this.playground.resolve(token);
    const job = enqueueTranscription(this.#context, { runtime, artifactId, audioPath, language });
    const rawTranscript = await job.result;
    // A clip belongs to no project or thread, so it is cleaned in the global scope. With the
    // default mode the cleaning is disabled.
    const { text } = await this.#cleaner.clean(rawTranscript, cleanupMode, { kind: 'global' });
    return { rawTranscript, finalTranscript: text };
  }

  /** A piece of a film's sound, for captions. */
  async transcribeVideoChunk(
    audioPath: string,
    artifactId: string,
    language: string,
    signal: AbortSignal,
  ): Promise<TimedTranscript> {
    // The catalog is asked first, then the imports. This finds only the runtime: a catalog model
    // gets past here even when it is not installed.
    const runtime = this.models.catalogArtifact(artifactId)?.runtime ?? this.models.find(artifactId)?.runtime;
    if (!runtime) throw new Error('Select an installed transcription model in Sounds first');
    return transcribeTimed(this.#context, { audioPath, artifactId, runtime, language }, signal);
  }

  /** Deletes a dictation with its sound. */
  async deleteAttempt(attemptId: SpeechAttempt['id']): Promise<void> {
    await this.storage.deleteAttempt(attemptId);
    // Sent after the deletion, so whoever reloads the history on this event no longer finds the
    // attempt. If the deletion fails, no event is sent.
    this.emit({ kind: 'history', attemptId, stage: 'cancelled' });
  }

  /**
   * Eviction stops first, so it does not unload engines while they are being closed. Dictation
   * ends while queue and backends still exist, and the storage closes last because the parts
   * before it may still write to it.
   */
  async dispose(): Promise<void> {
    this.#eviction.dispose();
    this.downloads.abortAll();
    await this.dictation.dispose();
    await this.playground.dispose();
    this.queue.dispose();
    // Waits for all backends even if one fails to stop, so a single broken engine does not keep
    // the storage from being closed.
    await Promise.allSettled(this.#backends.map((backend) => backend.dispose()));
    await this.storage.dispose();
  }
}

async function availabilityOf(backend: SpeechBackend): Promise<SpeechRuntimeAvailability> {
  const { runtime } = backend;
  // A backend that fails to answer counts as one that can do nothing, so one broken engine does
  // not spoil the whole report.
  const capabilities = await backend.capabilities().catch(() => []);
  if (capabilities.length > 0) return { runtime, available: true };
  // The backend's own reason is the more exact one; the fixed text is used only when it has none.
  return { runtime, available: false, reason: backend.unavailableReason?.() ?? UNAVAILABLE[runtime] };
}

function withAvailability(
  artifact: InstalledSpeechArtifact,
  { available, reason = 'Runtime unavailable.' }: SpeechRuntimeAvailability,
): InstalledSpeechArtifact {
  // A model that is already unavailable keeps its own reason, such as a missing path, even if its
  // runtime is unavailable too. The result is a copy in both cases, so the report does not change
  // the stored entry.
  return artifact.available && !available
    ? { ...artifact, available: false, unavailableReason: reason }
    : { ...artifact };
}
