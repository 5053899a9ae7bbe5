import type { SpeechRefinementFlags } from './app-config.ts';

/** Speech to text, rewriting a raw transcript, and text to speech. */
export const SPEECH_CAPABILITIES = ['asr', 'cleanup', 'tts'] as const;
export type SpeechCapability = (typeof SPEECH_CAPABILITIES)[number];

export const SPEECH_RUNTIMES = ['sherpa-onnx', 'mlx', 'coreml', 'gguf'] as const;
export type SpeechRuntime = (typeof SPEECH_RUNTIMES)[number];

export interface SpeechPlatformTarget {
  platform: 'darwin' | 'win32' | 'linux';
  architecture: 'arm64' | 'x64';
}

/** Where a dictation belongs. Whatever a conversation's model does for it needs a thread. */
export type SpeechScope =
  | { kind: 'global' }
  | { kind: 'inbox'; threadId?: string }
  | { kind: 'project'; projectId: string; threadId?: string };

/** How a transcript is to be cleaned; missing flags mean all of them. */
export type SpeechCleanupMode =
  | { kind: 'disabled' }
  /** `artifactId` is the preferred cleanup model. */
  | { kind: 'local'; artifactId?: string; flags?: SpeechRefinementFlags }
  /** `fixed` needs the model's id; otherwise the thread's own model cleans. */
  | { kind: 'remote'; selection: 'fixed' | 'conversation'; modelId?: string; flags?: SpeechRefinementFlags };

export interface CleanupProvenance {
  mode: 'none' | 'local' | 'remote';
  runtime?: SpeechRuntime;
  artifactId?: string;
  modelId?: string;
  /** Of the learned lessons that went with the request. */
  appliedLessonIds: string[];
  /** Cleanup ran and failed, so the raw transcript stands. */
  failed: boolean;
  error?: SpeechError;
  /** Local cleanup was asked for and no model is installed: the time to offer one. */
  modelMissing?: true;
}

export type SpeechErrorCode =
  | 'invalid-request'
  | 'capture-session-stale'
  | 'insufficient-disk'
  | 'checksum-mismatch'
  | 'model-not-qualified'
  | 'model-unavailable'
  | 'model-incompatible'
  | 'not-found'
  | 'cancelled'
  | 'download-failed'
  | 'backend-failed'
  | 'transcription-failed'
  | 'capture-device-lost'
  | 'audio-llm-unavailable'
  | 'cleanup-failed'
  | 'permission-denied';

export interface SpeechError {
  code: SpeechErrorCode;
  /** A sentence for the user. */
  message: string;
  /** Whether offering to try again makes sense. */
  retryable: boolean;
}

/** What every `speech:` channel answers. */
export type SpeechResult<Value> = { ok: true; value: Value } | { ok: false; error: SpeechError };

export type SpeechDownloadProgress =
  | { state: 'downloading'; bytesReceived: number; totalBytes: number; resumedFromBytes?: number }
  | { state: 'verifying'; bytesReceived: number; totalBytes: number }
  | { state: 'installed'; installedAt: number }
  /** The bytes are kept for the next try. */
  | { state: 'cancelled'; cancelledAt: number; bytesReceived: number; totalBytes: number }
  | { state: 'failed'; failedAt: number; error: SpeechError; bytesReceived: number; totalBytes: number };

export type SpeechJobState = { state: 'queued'; position: number } | { state: 'running' };

export interface SpeechTranscriptionJob {
  id: string;
  attemptId: string;
  runtime: SpeechRuntime;
  artifactId: string;
  language: string;
  state: SpeechJobState;
}

export type SpeechEvent =
  | {
      kind: 'capture';
      capture:
        | { state: 'recording'; sessionId: string; attemptId: string; startedAt: number }
        /** `missingMs` of what was said are in no recording. */
        | { state: 'stopping'; sessionId: string; attemptId: string; missingMs?: number };
    }
  | { kind: 'transcription'; job: SpeechTranscriptionJob }
  /** An attempt settled or is gone; or the imported models changed, and `attemptId` is the model's id. */
  | { kind: 'history'; attemptId: string; stage: 'completed' | 'failed' | 'cancelled' }
  | { kind: 'playback'; playback: { state: 'preparing'; sessionId: string; messageId: string } }
  | { kind: 'download'; artifactId: string; progress: SpeechDownloadProgress };

export type SpeechAttemptStage = 'recording' | 'stopping' | 'transcribing' | 'completed' | 'failed' | 'cancelled';

export interface SpeechAttemptFailure {
  stage: 'permission' | 'recording' | 'transcribing' | 'cleaning';
  occurredAt: number;
  error: SpeechError;
}

export interface SpeechAttemptRetry {
  id: string;
  createdAt: number;
  runtime: SpeechRuntime;
  artifactId: string;
  state: 'running' | 'succeeded' | 'failed';
  completedAt?: number;
  rawTranscript?: string;
  cleanedTranscript?: string;
  error?: SpeechError;
}

/** One dictation in the history. */
export interface SpeechAttempt {
  id: string;
  createdAt: number;
  /** Among copies of several running instances the latest wins. */
  updatedAt: number;
  stage: SpeechAttemptStage;
  scope: SpeechScope;
  audioAvailable: boolean;
  /** Names the stored recording. */
  audioId?: string;
  byteSize: number;
  /** As the recording page declared it. */
  mimeType?: string;
  /** As the recording page measured it. */
  durationMs?: number;
  /** How much a native recorder really wrote. */
  capturedMs?: number;
  runtime?: SpeechRuntime;
  artifactId?: string;
  rawTranscript?: string;
  cleanedTranscript?: string;
  finalTranscript?: string;
  cleanupProvenance?: CleanupProvenance;
  retries: SpeechAttemptRetry[];
  /** Oldest first. */
  errors: SpeechAttemptFailure[];
}

export interface SpeechHistoryPage {
  items: SpeechAttempt[];
  total: number;
  nextCursor?: string;
}

export interface SpeechCaptureStart {
  sessionId: string;
  attemptId: string;
  startedAt: number;
}

export interface SpeechTranscripts {
  rawTranscript: string;
  finalTranscript: string;
}

export interface SpeechTranscription extends SpeechTranscripts {
  attemptId: string;
  jobId: string;
  /** Why it stands as it was heard, though it was to be cleaned up. */
  cleanupFailure?: string;
}

export interface SpeechRecording {
  bytes: Uint8Array;
  mimeType: string;
  /** With its dot. */
  extension: string;
}

export type SpeechModelFamilyId = 'whisper' | 'parakeet' | 'qwen-cleanup' | 'kokoro';

export interface SpeechModelFamily {
  id: SpeechModelFamilyId;
  capability: SpeechCapability;
  label: string;
  description: string;
  artifactIds: string[];
}

export interface SpeechModelFile {
  /** Below the model's folder, with forward slashes. */
  path: string;
  sourceUrl: string;
  byteSize: number;
  sha256: string;
}

export interface SpeechModelBenchmark {
  status: 'pending' | 'passed' | 'failed';
  measuredAt?: number;
  hardware?: string;
  operatingSystem?: string;
  peakMemoryBytes?: number;
  latencyMs?: number;
  realTimeFactor?: number;
  qualityScore?: number;
  qualityMetric?: string;
  notes?: string;
}

export interface SpeechModelQualification {
  status: 'candidate' | 'qualified' | 'retired';
  reviewedAt?: number;
  reviewer?: string;
  licenseReviewed: boolean;
  compatibilityReviewed: boolean;
  checksumReviewed: boolean;
  benchmark: SpeechModelBenchmark;
}

export interface SpeechModelArtifact {
  id: string;
  familyId: SpeechModelFamilyId;
  capability: SpeechCapability;
  runtime: SpeechRuntime;
  label: string;
  description: string;
  tier: 'lightweight' | 'balanced' | 'quality';
  version: string;
  repositoryRevision: string;
  platforms: SpeechPlatformTarget['platform'][];
  architectures: SpeechPlatformTarget['architecture'][];
  /** `auto` stands for a model that tells languages apart itself. */
  languages: string[];
  /** A voice's position is its id for synthesis. */
  voices: string[];
  files: SpeechModelFile[];
  byteSize: number;
  license: string;
  attribution: string;
  sourcePageUrl: string;
  minimumMemoryBytes: number;
  qualification: SpeechModelQualification;
}

export interface SpeechModelCatalog {
  version: 1;
  generatedAt: number;
  families: SpeechModelFamily[];
  artifacts: SpeechModelArtifact[];
}

/** A model on this device: a downloaded one, or one of the user's own that stays where it lies. */
export interface InstalledSpeechArtifact {
  /** The catalog's id; `imported-…` for one of the user's own. */
  artifactId: string;
  runtime: SpeechRuntime;
  revision?: string;
  installedAt: number;
  byteSize?: number;
  source: 'download' | 'import';
  externalReference: boolean;
  available: boolean;
  unavailableReason?: string;
  importPath?: string;
  capability?: SpeechCapability;
}

export interface SpeechRuntimeAvailability {
  runtime: SpeechRuntime;
  available: boolean;
  reason?: string;
}

export interface SpeechCapabilityReport {
  target: SpeechPlatformTarget;
  runtimes: SpeechRuntimeAvailability[];
  recommendedRuntime: SpeechRuntime;
  /** Absent when the device can't run it now. */
  selectedRuntime?: SpeechRuntime;
  installedArtifacts: InstalledSpeechArtifact[];
}

/** What a model's file name says of it. */
export interface ParsedModelIdentity {
  rawBasename: string;
  baseWithoutExtension: string;
  displayName: string;
  family?: string;
  variant?: string;
  size?: string;
  version?: string;
  quantization?: string;
  languageHint?: string;
  runtimeHint?: string;
  confidence: 'high' | 'medium' | 'low';
  tokens: string[];
  /** In the order to show them. */
  details: { label: string; value: string }[];
}

export interface SpeechModelPathCheck {
  normalizedPath: string;
  wasNormalized: boolean;
  /** Whether it can be imported. */
  ok: boolean;
  /** A sentence for the user, also when it can. */
  reason: string;
  runtime?: SpeechRuntime;
  identity: ParsedModelIdentity | null;
}

export const SPEECH_LESSON_KINDS = ['vocabulary', 'punctuation', 'phrasing', 'formatting', 'style'] as const;

/** What a model makes of one correction. */
export interface ExtractedLesson {
  kind: (typeof SPEECH_LESSON_KINDS)[number];
  instruction: string;
  examples: { from: string; to: string }[];
}

export interface SpeechLesson extends ExtractedLesson {
  id: string;
  scope: SpeechScope;
  /** 0 to 1. */
  confidence: number;
  evidenceCount: number;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  lastReinforcedAt: number;
}

/** How the user changed a dictated text before sending it. */
export interface SpeechCorrection {
  insertedText: string;
  sentText: string;
  scope: SpeechScope;
  sentAt: number;
}

export const DESTRUCTIVE_SPEECH_ACTIONS = ['history-item', 'all-history', 'recording', 'lesson', 'model'] as const;
export type DestructiveSpeechAction = (typeof DESTRUCTIVE_SPEECH_ACTIONS)[number];

export interface SpeechSegment {
  id: string;
  index: number;
  text: string;
  kind: 'heading' | 'list-item' | 'prose' | 'code';
}

/** A message made ready for reading aloud; only the last one prepared can be synthesised. */
export interface PlaybackSession {
  sessionId: string;
  messageId: string;
  segments: SpeechSegment[];
}

export interface SynthesizedSegment {
  sessionId: string;
  segmentIndex: number;
  /** A WAV file. */
  audio: Uint8Array;
}

/** The ONNX engine, whose compiled part is fetched with the first model that needs it. */
export interface SherpaRuntimeStatus {
  runtimeDirectory: string;
  version: string;
  packageName?: string;
  downloadName?: string;
  supported: boolean;
  prepared: boolean;
  available: boolean;
  downloadRequired: boolean;
  unavailableReason?: string;
}

/** The Metal library of the MLX engine, which runs on macOS on Apple silicon only. */
export interface MlxMetalRuntimeStatus {
  runtimeDirectory: string;
  metallibVersion: string;
  metallibSha256: string;
  downloadName: string;
  downloadByteSize: number;
  supported: boolean;
  available: boolean;
  prepared: boolean;
  downloadRequired: boolean;
  selectedPath?: string;
  source?: 'environment' | 'managed' | 'development' | 'python';
  workerPath?: string;
  unavailableReason?: string;
}
