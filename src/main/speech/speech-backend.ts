import type { SpeechRefinementFlags } from '../../lib/types/app-config.ts';
import type {
  MlxMetalRuntimeStatus,
  SherpaRuntimeStatus,
  SpeechCapability,
  SpeechLesson,
  SpeechRuntime,
} from '../../lib/types/speech.ts';

export interface SpeechModelReference {
  id: string;
  /** Where the model's files are. */
  directory: string;
  /** Absent for the user's own models: the engine tells by their files. */
  modelFamily?: 'whisper' | 'parakeet';
}

export interface CleanupModelReference extends SpeechModelReference {
  /** An `instruct` model follows a prompt with flags and lessons; a `normalizer` has a fixed one. */
  cleanupProfile: 'instruct' | 'normalizer';
}

export interface TranscriptionInput {
  artifact: SpeechModelReference;
  audioPath: string;
  /** `auto`, or a language code. */
  language: string;
}

/** In seconds from the recording's start. */
export interface TimedWord {
  text: string;
  start: number;
  end: number;
}

export interface TimedTranscript {
  text: string;
  /** Absent when the model doesn't say. */
  words?: TimedWord[];
}

export interface SynthesisInput {
  artifact: SpeechModelReference;
  text: string;
  voiceId: string;
  outputPath: string;
}

export interface CleanupContext {
  lessons: readonly SpeechLesson[];
  flags: SpeechRefinementFlags;
}

/** What runs models of one kind. Work is cancelled by its signal. */
export interface SpeechBackend {
  readonly runtime: SpeechRuntime;
  /** What it can serve now; empty when it can't run. Never fetches anything. */
  capabilities(): Promise<SpeechCapability[]>;
  /** Why the last question for its capabilities got an empty answer. */
  unavailableReason?(): string | undefined;
  /** Loads a model ahead of its use. */
  warmup?(artifact: SpeechModelReference, signal: AbortSignal): Promise<void>;
  transcribe(input: TranscriptionInput, signal: AbortSignal): Promise<string>;
  transcribeTimed?(input: TranscriptionInput, signal: AbortSignal): Promise<TimedTranscript>;
  cleanup(
    transcript: string,
    artifact: CleanupModelReference,
    signal: AbortSignal,
    context?: CleanupContext,
  ): Promise<string>;
  /** Writes a WAV file to the input's `outputPath`. */
  synthesize(input: SynthesisInput, signal: AbortSignal): Promise<void>;
  /** Whether it holds a loaded model or a running process. */
  isResident(): boolean;
  /** Releases everything; a later request starts anew. */
  dispose(): Promise<void>;
}

/** The programs behind the runtimes, which are fetched only when the user asks for a model or an engine. */
export interface SpeechEngines {
  /** Makes the engine ready that models of this runtime need. */
  provisionFor(runtime: SpeechRuntime, signal?: AbortSignal): Promise<void>;
  sherpaStatus(): Promise<SherpaRuntimeStatus>;
  downloadSherpa(): Promise<SherpaRuntimeStatus>;
  mlxStatus(): Promise<MlxMetalRuntimeStatus>;
  downloadMlx(): Promise<MlxMetalRuntimeStatus>;
}

export interface SpeechModelDownloads {
  /** Answers once the model is installed. */
  download(artifactId: string, mode: 'resume' | 'restart'): Promise<void>;
  cancel(artifactId: string): boolean;
  abortAll(): void;
  /** The artifacts that are being fetched. */
  readonly active: readonly string[];
}
