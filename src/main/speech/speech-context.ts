/*
 * Describes what the parts of speech work share: storage, installed models, the job queue,
 * eviction, the backends by runtime, and a way to tell of events. It also states what is asked of
 * a conversation's own model. Code that needs a runtime goes through the lookup at the end, which
 * turns a missing backend into an error.
 */
import type { SpeechRefinementFlags } from '../../lib/types/app-config.ts';
import type {
  ExtractedLesson,
  SpeechCorrection,
  SpeechEvent,
  SpeechLesson,
  SpeechRuntime,
  SpeechScope,
} from '../../lib/types/speech.ts';
import type { InstalledSpeechModels } from './models/installed-speech-models.ts';
import type { SpeechJobQueue } from './runtimes/speech-job-queue.ts';
import type { SpeechRuntimeEviction } from './runtimes/speech-runtime-eviction.ts';
import type { SpeechBackend } from './speech-backend.ts';
import type { SpeechStorage } from './storage/speech-storage.ts';

/** What a conversation's own model does, each in a session that knows nothing else. All need a scope with a thread. */
export interface ConversationSpeech {
  cleanupSpeechTranscript(input: {
    transcript: string;
    scope: SpeechScope;
    /**
     * With `fixed`, pages must name a model, which `validCleanupMode` enforces; this type alone
     * doesn't, since `modelId` is optional for both.
     */
    selection: 'fixed' | 'conversation';
    modelId?: string;
    lessons?: readonly SpeechLesson[];
    flags?: SpeechRefinementFlags;
  }): Promise<{ text: string; modelId: string }>;
  /** `audio` is a WAV file. */
  transcribeSpeechAudio(input: {
    audio: Uint8Array;
    language: string;
    scope: SpeechScope;
  }): Promise<{ text: string; modelId: string }>;
  /**
   * The correction comes without its time, so the extraction can't depend on when the text was
   * sent.
   */
  learnSpeechLessons(input: Omit<SpeechCorrection, 'sentAt'>): Promise<ExtractedLesson[]>;
}

/** What all work with speech shares. */
export interface SpeechContext {
  readonly storage: SpeechStorage;
  readonly models: InstalledSpeechModels;
  readonly queue: SpeechJobQueue;
  readonly eviction: SpeechRuntimeEviction;
  /**
   * May lack a runtime that the type allows, so a lookup has to deal with `undefined`.
   */
  readonly backends: ReadonlyMap<SpeechRuntime, SpeechBackend>;
  readonly conversation: ConversationSpeech;
  emit(event: SpeechEvent): void;
}

/**
 * Throws a plain error and not a range error: the request was well formed, but this device has no
 * backend for it.
 */
export function requireBackend({ backends }: SpeechContext, runtime: SpeechRuntime): SpeechBackend {
  const backend = backends.get(runtime);
  if (!backend) throw new Error('The selected model is incompatible with this device.');
  return backend;
}
