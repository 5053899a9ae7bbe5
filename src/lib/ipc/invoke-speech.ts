import type {
  DestructiveSpeechAction,
  InstalledSpeechArtifact,
  MlxMetalRuntimeStatus,
  PlaybackSession,
  SherpaRuntimeStatus,
  SpeechAttempt,
  SpeechCapability,
  SpeechCapabilityReport,
  SpeechCaptureStart,
  SpeechCleanupMode,
  SpeechCorrection,
  SpeechHistoryPage,
  SpeechLesson,
  SpeechModelCatalog,
  SpeechModelPathCheck,
  SpeechRecording,
  SpeechResult,
  SpeechRuntime,
  SpeechScope,
  SpeechTranscription,
  SpeechTranscripts,
  SynthesizedSegment,
} from '../types/speech.ts';
import { channel } from './channel.ts';

/** All but `speech:playgroundReadText` answer a result. They fail, with what to do, when speech could not start. */
export const invokeSpeechContract = {
  'speech:getCapabilities': channel<() => SpeechResult<SpeechCapabilityReport>>(),
  'speech:getCatalog': channel<() => SpeechResult<SpeechModelCatalog>>(),
  /** A capture that the page records and sends in pieces. */
  'speech:beginCapture': channel<(scope: SpeechScope, mimeType: string) => SpeechResult<SpeechCaptureStart>>(),
  /** `pressedAt` is when the user pressed the key: the recorder keeps what was said since. */
  'speech:beginNativeCapture': channel<(scope: SpeechScope, pressedAt?: number) => SpeechResult<SpeechCaptureStart>>(),
  /** Makes the recorder ready while the user reaches for the key; answers whether this device has one. */
  'speech:armNativeCapture': channel<() => SpeechResult<boolean>>(),
  'speech:disarmNativeCapture': channel<() => SpeechResult<void>>(),
  'speech:ensureMicrophoneAccess': channel<() => SpeechResult<{ granted: boolean; message?: string }>>(),
  'speech:recordPermissionFailure': channel<(scope: SpeechScope, message: string) => SpeechResult<SpeechAttempt>>(),
  /** At most `MAX_SPEECH_CHUNK_BYTES` at once, one after another; answers the bytes written so far. */
  'speech:appendCapture': channel<(sessionId: string, audio: Uint8Array) => SpeechResult<number>>(),
  'speech:finishCapture': channel<(sessionId: string, durationMs: number) => SpeechResult<SpeechAttempt>>(),
  'speech:finishNativeCapture': channel<(sessionId: string, durationMs: number) => SpeechResult<SpeechAttempt>>(),
  /** What was recorded is kept. */
  'speech:failCapture': channel<(sessionId: string, message: string) => SpeechResult<SpeechAttempt>>(),
  'speech:failNativeCapture': channel<(sessionId: string, message: string) => SpeechResult<SpeechAttempt>>(),
  'speech:markAttemptFailure': channel<(attemptId: string, message: string) => SpeechResult<SpeechAttempt>>(),
  /** The user abandons a dictation; nothing of it is kept. */
  'speech:discardCapture': channel<(attemptId: string) => SpeechResult<void>>(),
  'speech:transcribe':
    channel<
      (
        attemptId: string,
        runtime: SpeechRuntime,
        artifactId: string,
        language: string,
        cleanupMode?: SpeechCleanupMode,
      ) => SpeechResult<SpeechTranscription>
    >(),
  'speech:preloadAsr': channel<(runtime: SpeechRuntime, artifactId: string) => SpeechResult<void>>(),
  'speech:getHistory': channel<(cursor?: string, limit?: number) => SpeechResult<SpeechHistoryPage>>(),
  'speech:enforceHistoryLimit': channel<(limit: number) => SpeechResult<void>>(),
  /** Sends the recording to the thread's model, if the user allows that in the settings. */
  'speech:transcribeAudioToLlm':
    channel<
      (
        attemptId: string,
        scope: SpeechScope,
        language: string,
        cleanupMode?: SpeechCleanupMode,
      ) => SpeechResult<SpeechTranscription>
    >(),
  'speech:validateModelPath': channel<(path: string) => SpeechResult<SpeechModelPathCheck>>(),
  'speech:importModel':
    channel<(path: string, capability?: SpeechCapability) => SpeechResult<InstalledSpeechArtifact>>(),
  'speech:unregisterModel': channel<(artifactId: string, token: string) => SpeechResult<void>>(),
  /** Answers once the model is installed; `speech:event` tells how it goes. */
  'speech:downloadArtifact': channel<(artifactId: string, mode?: 'resume' | 'restart') => SpeechResult<void>>(),
  'speech:cancelDownload': channel<(artifactId: string) => SpeechResult<boolean>>(),
  'speech:cancelJob': channel<(jobId: string) => SpeechResult<boolean>>(),
  'speech:getLessons': channel<(scope?: SpeechScope) => SpeechResult<SpeechLesson[]>>(),
  /** Tells what the user made of a dictated text; answers what was learned. */
  'speech:observeCorrection': channel<(correction: SpeechCorrection) => SpeechResult<SpeechLesson[]>>(),
  'speech:setLessonEnabled': channel<(lessonId: string, enabled: boolean) => SpeechResult<SpeechLesson>>(),
  'speech:deleteLesson': channel<(lessonId: string, token: string) => SpeechResult<void>>(),
  'speech:getMlxRuntimeStatus': channel<() => SpeechResult<MlxMetalRuntimeStatus>>(),
  'speech:downloadMlxRuntime': channel<() => SpeechResult<MlxMetalRuntimeStatus>>(),
  'speech:getSherpaRuntimeStatus': channel<() => SpeechResult<SherpaRuntimeStatus>>(),
  'speech:downloadSherpaRuntime': channel<() => SpeechResult<SherpaRuntimeStatus>>(),
  /** A token for one deletion: `history-item` with the attempt's id, `all-history` with `all`, `lesson`, `model`. */
  'speech:requestConfirmation': channel<(action: DestructiveSpeechAction, targetId: string) => SpeechResult<string>>(),
  'speech:deleteHistory': channel<(attemptId: string, token: string) => SpeechResult<void>>(),
  'speech:deleteAllHistory': channel<(token: string) => SpeechResult<void>>(),
  'speech:readAudio': channel<(attemptId: string) => SpeechResult<SpeechRecording>>(),
  /** Answers the path that the user chose; null when they changed their mind. */
  'speech:exportRecording': channel<(attemptId: string) => SpeechResult<string | null>>(),
  'speech:retryTranscription':
    channel<
      (
        attemptId: string,
        runtime: SpeechRuntime,
        artifactId: string,
        language: string,
        cleanupMode?: SpeechCleanupMode,
      ) => SpeechResult<SpeechTranscription>
    >(),
  'speech:deleteArtifact': channel<(artifactId: string, token: string) => SpeechResult<void>>(),
  'speech:preparePlayback':
    channel<(messageId: string, markdown: string, includeCodeBlocks: boolean) => SpeechResult<PlaybackSession>>(),
  'speech:synthesizePlaybackSegment':
    channel<
      (
        sessionId: string,
        segmentIndex: number,
        runtime: SpeechRuntime,
        artifactId: string,
        voiceId: string,
      ) => SpeechResult<SynthesizedSegment>
    >(),
  'speech:cancelPlayback': channel<(sessionId?: string) => SpeechResult<boolean>>(),
  'speech:playgroundStage':
    channel<(audio: Uint8Array, mimeType: string) => SpeechResult<{ token: string; byteSize: number }>>(),
  'speech:playgroundImportPath':
    channel<(path: string) => SpeechResult<{ token: string; byteSize: number; fileName: string }>>(),
  'speech:playgroundReadAudio': channel<(token: string) => SpeechResult<{ bytes: Uint8Array; mimeType: string }>>(),
  'speech:playgroundTranscribe':
    channel<
      (
        token: string,
        runtime: SpeechRuntime,
        artifactId: string,
        language: string,
        cleanupMode?: SpeechCleanupMode,
      ) => SpeechResult<SpeechTranscripts>
    >(),
  'speech:playgroundDiscard': channel<(token: string) => SpeechResult<void>>(),
  /** Null when the file holds no text that can be read aloud. */
  'speech:playgroundReadText':
    channel<(path: string) => { text: string; fileName: string; truncated: boolean } | null>(),
};
