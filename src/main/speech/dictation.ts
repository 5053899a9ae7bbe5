/*
 * Takes a dictation from capture through transcription and clean-up to a stored, announced result.
 * A capture is opened in storage, registered by #begun, and leaves the register when it is
 * finished or failed; the attempt it yields is then transcribed by a local engine or by the
 * conversation's model. Both ways meet in #complete, which cleans the text and stores it, and in
 * #settleFailure when something goes wrong. Two maps hold the live state, open captures by session
 * and running jobs by attempt, and the counts shown to callers are their sizes. An attempt can be
 * discarded at any await, so late steps check that it still exists.
 */
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { errorText } from '../../lib/error-text.ts';
import { speechError } from '../../lib/speech/speech-error.ts';
import type {
  SpeechAttempt,
  SpeechCaptureStart,
  SpeechCleanupMode,
  SpeechErrorCode,
  SpeechRuntime,
  SpeechScope,
  SpeechTranscription,
} from '../../lib/types/speech.ts';
import { Logger } from '../base/logger.ts';
import type { NativeSpeechCapture } from './capture/native-speech-capture.ts';
import type { CleanedTranscript, TranscriptCleaner } from './cleanup/transcript-cleaner.ts';
import { decodeToWav } from './engine/decode-to-wav.ts';
import { requireBackend, type SpeechContext } from './speech-context.ts';
import { enqueueTranscription } from './transcriber.ts';

/** How much less a native recording may hold than the user spoke before they are told. */
const NATIVE_CAPTURE_SHORTFALL_MS = 1_500;
/**
 * A preload is given up after one minute, so that a model that hangs does not hold it forever.
 */
const PRELOAD_TIMEOUT_MS = 60_000;
const LOCAL_CLEANUP: SpeechCleanupMode = { kind: 'local' };

/** The road of a dictation from the microphone to its text in the history. */
export class Dictation {
  readonly #context: SpeechContext;
  readonly #cleaner: TranscriptCleaner;
  readonly #native: NativeSpeechCapture;
  /**
   * Filled only once a recording really runs. The kind tells failCapture whether the native
   * recorder has to be stopped too.
   */
  readonly #openCaptures = new Map<string, 'page' | 'native'>();
  /** The job that transcribes an attempt. */
  readonly #attemptJobs = new Map<string, string>();

  constructor(context: SpeechContext, cleaner: TranscriptCleaner, native: NativeSpeechCapture) {
    this.#context = context;
    this.#cleaner = cleaner;
    this.#native = native;
  }

  /** How many recordings are being made. */
  recording(): number {
    return this.#openCaptures.size;
  }

  transcribing(): number {
    return this.#attemptJobs.size;
  }

  /** Ahead of the first recording. */
  startRecorder(): void {
    // Not awaited: the caller goes on at once, and a failure is merely logged because
    // beginNativeCapture starts the recorder for itself.
    this.#native
      .startAhead()
      .catch((error: unknown) => Logger.dev('Native speech capture could not be started ahead of time:', error));
  }

  async beginCapture(scope: SpeechScope, mimeType: string): Promise<SpeechCaptureStart> {
    const { sessionId, attempt } = await this.#context.storage.beginCapture(scope, mimeType);
    return this.#begun(sessionId, attempt, 'page');
  }

  async beginNativeCapture(scope: SpeechScope, pressedAt?: number): Promise<SpeechCaptureStart> {
    if (!(await this.#native.isAvailable()))
      throw new Error('Native microphone recording is unavailable on this device.');
    const { sessionId, attempt, stagingPath } = await this.#context.storage.beginNativeCapture(scope);
    // Storage has already opened a session, so a recorder that does not start must settle it
    // before the error goes on. The session is not registered yet, hence the call to storage
    // rather than to this class's failCapture.
    try {
      await this.#native.start(sessionId, stagingPath, pressedAt);
    } catch (error) {
      await this.#context.storage.failCapture(sessionId, errorText(error));
      throw error;
    }
    return this.#begun(sessionId, attempt, 'native');
  }

  /** Opens the microphone while the user reaches for the key. Answers whether this device has a native recorder. */
  async armNativeCapture(): Promise<boolean> {
    if (!(await this.#native.isAvailable())) return false;
    // A second user of the microphone could disturb what another instance records.
    const isFree = this.#openCaptures.size === 0 && !(await this.#context.storage.anotherInstanceIsRecording());
    // When the microphone is busy nothing is armed, yet the answer is still true, because it
    // speaks of the device and not of this moment.
    if (isFree) await this.#native.arm();
    return true;
  }

  disarmNativeCapture(): Promise<void> {
    return this.#native.disarm();
  }

  appendCapture(sessionId: string, audio: Uint8Array): Promise<number> {
    return this.#context.storage.appendCapture(sessionId, audio);
  }

  async finishCapture(sessionId: string, durationMs: number): Promise<SpeechAttempt> {
    // Removed before the first await, so that a window closing meanwhile does not make
    // abandonOpenCaptures fail a recording that is being finished.
    this.#openCaptures.delete(sessionId);
    return this.#context.storage.finalizeCapture(sessionId, durationMs);
  }

  async finishNativeCapture(sessionId: string, durationMs: number): Promise<SpeechAttempt> {
    this.#openCaptures.delete(sessionId);
    // The recorder has to stop before storage finalizes the file, and its report goes into the
    // stored attempt.
    const report = await this.#native.stop(sessionId);
    const attempt = await this.#context.storage.finalizeCapture(sessionId, durationMs, report);
    const { id: attemptId, capturedMs } = attempt;
    // An unknown captured length counts as no shortfall. For 10,000 ms spoken and 8,000 ms
    // captured the shortfall is 2,000 and is reported; at exactly 1,500 it is not. A warning from
    // the recorder is logged either way, but missingMs is sent only for a real shortfall.
    const shortfallMs = capturedMs === undefined ? 0 : durationMs - capturedMs;
    const isShort = shortfallMs > NATIVE_CAPTURE_SHORTFALL_MS;
    if (report.warning !== undefined || isShort)
      Logger.error('Native voice recording captured less audio than it recorded.', {
        attemptId,
        durationMs,
        capturedMs: capturedMs ?? null,
        shortfallMs,
        warning: report.warning ?? null,
        engineRestarts: report.engineRestarts,
      });
    this.#context.emit({
      kind: 'capture',
      capture: { state: 'stopping', sessionId, attemptId, ...(isShort && { missingMs: shortfallMs }) },
    });
    return attempt;
  }

  /** What was recorded is kept. */
  async failCapture(sessionId: string, message: string): Promise<SpeechAttempt> {
    // Read before the entry is deleted, since it decides whether the recorder must be stopped. An
    // unknown session gives undefined and goes straight to storage.
    const kind = this.#openCaptures.get(sessionId);
    this.#openCaptures.delete(sessionId);
    if (kind === 'native') await this.#native.stop(sessionId);
    const attempt = await this.#context.storage.failCapture(sessionId, message);
    this.#context.emit({ kind: 'history', attemptId: attempt.id, stage: 'failed' });
    return attempt;
  }

  /** The page that recorded is gone. */
  async abandonOpenCaptures(message = 'The window closed during the recording.'): Promise<void> {
    // Each failCapture deletes its own key during the loop, which a Map iterator allows. Errors
    // are caught one by one, so that a recording that cannot be settled does not keep the others
    // open.
    for (const sessionId of this.#openCaptures.keys()) {
      await this.failCapture(sessionId, message).catch((error: unknown) =>
        Logger.error('An abandoned recording could not be settled', error),
      );
    }
  }

  async markAttemptFailure(attemptId: string, message: string): Promise<SpeechAttempt> {
    Logger.error('Speech attempt failed', { attemptId, message });
    const attempt = await this.#context.storage.updateAttempt(attemptId, (each) => {
      // The same failure may be reported more than once. If the attempt has already failed with
      // this message, the callback returns false before changing anything, so the error is not
      // listed twice.
      const isKnown = each.errors.some(({ stage, error }) => stage === 'transcribing' && error.message === message);
      if (each.stage === 'failed' && isKnown) return false;
      each.stage = 'failed';
      // Trying again makes sense only while the audio is still there.
      addError(each, 'transcribing', { code: 'transcription-failed', message, retryable: each.audioAvailable });
    });
    this.#context.emit({ kind: 'history', attemptId, stage: 'failed' });
    return attempt;
  }

  /** The user drops a dictation while making it. Doing so twice is harmless. */
  async discardAttempt(attemptId: string): Promise<void> {
    const { storage, queue, emit } = this.#context;
    const job = this.#attemptJobs.get(attemptId);
    // The job is cancelled before the attempt is deleted, so that the engine does not go on
    // working for a result nobody wants.
    if (job !== undefined) queue.cancel(job);
    this.#attemptJobs.delete(attemptId);
    const sessionId = storage.sessionOf(attemptId);
    // An attempt that is still recording has its capture closed first, which also stops the native
    // recorder and takes the session off the register.
    if (sessionId !== undefined) await this.failCapture(sessionId, 'The recording was cancelled.');
    // Looked up again after the awaits above: a second call may find the attempt already gone and
    // then ends without another event.
    if (!storage.getAttempt(attemptId)) return;
    await storage.deleteAttempt(attemptId);
    emit({ kind: 'history', attemptId, stage: 'cancelled' });
  }

  async transcribe(
    attemptId: string,
    runtime: SpeechRuntime,
    artifactId: string,
    language: string,
    cleanupMode = LOCAL_CLEANUP,
  ): Promise<SpeechTranscription> {
    const { storage, queue } = this.#context;
    // Resolved before anything is queued or registered, so a failure here leaves no job behind.
    const audioPath = await storage.getAudioPath(attemptId);
    const { id: jobId, result } = enqueueTranscription(this.#context, { runtime, artifactId, audioPath, language });
    this.#attemptJobs.set(attemptId, jobId);
    try {
      await storage.updateAttempt(attemptId, (attempt) => {
        Object.assign(attempt, { stage: 'transcribing', runtime, artifactId });
      });
      // The job may no longer be known to the queue after the await above; it is then announced as
      // first in line.
      const state = queue.state(jobId) ?? { state: 'queued', position: 1 };
      this.#context.emit({
        kind: 'transcription',
        job: { id: jobId, attemptId, runtime, artifactId, language, state },
      });
      // The raw text is awaited here, inside the try, so that engine errors and errors while
      // storing the result take the same way through the catch.
      return await this.#complete(attemptId, jobId, await result, cleanupMode);
    } catch (error) {
      Logger.error('Speech transcription failed', { attemptId, runtime, artifactId, jobId }, errorText(error));
      await this.#settleFailure(attemptId, error, 'transcription-failed');
      throw error;
    } finally {
      // A newer job may have taken this attempt's place in the map, and discardAttempt may have
      // emptied it. Comparing ids keeps an old job from removing the entry of a newer one.
      if (this.#attemptJobs.get(attemptId) === jobId) this.#attemptJobs.delete(attemptId);
    }
  }

  async retryTranscription(
    attemptId: string,
    runtime: SpeechRuntime,
    artifactId: string,
    language: string,
    cleanupMode?: SpeechCleanupMode,
  ): Promise<SpeechTranscription> {
    const { storage } = this.#context;
    // Asked only for its failure: without audio the call ends here, before a retry is recorded as
    // running.
    await storage.getAudioPath(attemptId);
    const id = randomUUID();
    await storage.updateAttempt(attemptId, (attempt) => {
      attempt.retries.push({ id, createdAt: Date.now(), runtime, artifactId, state: 'running' });
    });
    // Closes the retry entry on success and on failure. Both the attempt and the entry are looked
    // up afresh, because the user may have discarded the dictation while the engine worked.
    const settle = async (outcome: object): Promise<void> => {
      if (!storage.getAttempt(attemptId)) return;
      await storage.updateAttempt(attemptId, (attempt) => {
        const retry = attempt.retries.find((each) => each.id === id);
        if (!retry) return false;
        Object.assign(retry, { completedAt: Date.now() }, outcome);
      });
    };
    try {
      // An undefined clean-up mode lets the default of transcribe apply, which is the local
      // clean-up without a preferred model.
      const transcription = await this.transcribe(attemptId, runtime, artifactId, language, cleanupMode);
      const { rawTranscript, finalTranscript: cleanedTranscript } = transcription;
      await settle({ state: 'succeeded', rawTranscript, cleanedTranscript });
      return transcription;
    } catch (error) {
      await settle({ state: 'failed', error: speechError(error, 'transcription-failed') });
      throw error;
    }
  }

  /** Sends the recording to the model of the scope's thread. */
  async transcribeAudioToLlm(
    attemptId: string,
    scope: SpeechScope,
    language: string,
    cleanupMode = LOCAL_CLEANUP,
  ): Promise<SpeechTranscription> {
    const { storage, conversation } = this.#context;
    await storage.getAudioPath(attemptId);
    // No queue job stands behind this id. It is made from the attempt's id so that transcribing()
    // counts the work and the result has a job to name.
    const jobId = `audio-llm-${attemptId}`;
    try {
      this.#attemptJobs.set(attemptId, jobId);
      await storage.updateAttempt(attemptId, (attempt) => {
        attempt.stage = 'transcribing';
      });
      const audio = await readAsWav(await storage.getAudioPath(attemptId));
      const { text } = await conversation.transcribeSpeechAudio({ audio, language, scope });
      // The scope is handed over explicitly, so the clean-up uses the thread that was asked and
      // not the scope stored with the attempt.
      return await this.#complete(attemptId, jobId, text, cleanupMode, scope);
    } catch (error) {
      await this.#settleFailure(attemptId, error, 'audio-llm-unavailable');
      this.#context.emit({ kind: 'history', attemptId, stage: 'failed' });
      throw error;
    } finally {
      if (this.#attemptJobs.get(attemptId) === jobId) this.#attemptJobs.delete(attemptId);
    }
  }

  /** Loads a model while the user still speaks. A failure shows once it is needed. */
  async preloadAsr(runtime: SpeechRuntime, artifactId: string): Promise<void> {
    // These two lookups stand outside the try: a model or backend that is not there rejects the
    // call, whereas a failed load is only logged.
    const reference = this.#context.models.require(artifactId, runtime, 'asr');
    const backend = requireBackend(this.#context, runtime);
    const startedAt = Date.now();
    try {
      await backend.warmup?.(reference, AbortSignal.timeout(PRELOAD_TIMEOUT_MS));
      this.#context.eviction.touch('asr', runtime);
      Logger.dev('Speech ASR preload completed', { runtime, artifactId, elapsedMs: Date.now() - startedAt });
    } catch (error) {
      Logger.dev('Speech ASR preload failed (non-fatal)', { runtime, artifactId }, errorText(error));
    }
  }

  async dispose(): Promise<void> {
    const sessionId = this.#native.activeSessionId;
    // The running recording is settled while the recorder still exists. An error in doing so is
    // swallowed, so that the recorder is disposed of in any case.
    if (sessionId !== undefined)
      await this.failCapture(sessionId, 'Recording stopped because the application shut down.').catch(() => undefined);
    await this.#native.dispose();
  }

  #begun(sessionId: string, attempt: SpeechAttempt, kind: 'page' | 'native'): SpeechCaptureStart {
    // Registered before the event goes out, so a listener that asks for recording() already sees
    // this capture counted.
    this.#openCaptures.set(sessionId, kind);
    const start = { sessionId, attemptId: attempt.id, startedAt: attempt.createdAt };
    this.#context.emit({ kind: 'capture', capture: { state: 'recording', ...start } });
    return start;
  }

  async #complete(
    attemptId: string,
    jobId: string,
    rawTranscript: string,
    cleanupMode: SpeechCleanupMode,
    scope = this.#context.storage.getAttempt(attemptId)?.scope ?? { kind: 'global' },
  ): Promise<SpeechTranscription> {
    // Cleaning answers with the raw text when it fails, so from here on there is a final
    // transcript to store and the attempt counts as completed even then.
    const { text: finalTranscript, provenance }: CleanedTranscript = await this.#cleaner.clean(
      rawTranscript,
      cleanupMode,
      scope,
    );
    await this.#context.storage.updateAttempt(attemptId, (attempt) => {
      Object.assign(attempt, { stage: 'completed', rawTranscript, finalTranscript, cleanupProvenance: provenance });
      // Dropped rather than left alone, because an attempt that is transcribed again could
      // otherwise show the cleaned text of an earlier run beside the new raw one.
      if (provenance.failed) delete attempt.cleanedTranscript;
      else attempt.cleanedTranscript = finalTranscript;
      if (provenance.error) addError(attempt, 'cleaning', provenance.error);
    });
    this.#context.emit({ kind: 'history', attemptId, stage: 'completed' });
    const cleanupFailure = provenance.error?.message;
    return { attemptId, jobId, rawTranscript, finalTranscript, ...(cleanupFailure && { cleanupFailure }) };
  }

  /** The attempt may have been discarded meanwhile. */
  async #settleFailure(attemptId: string, cause: unknown, fallback: SpeechErrorCode): Promise<void> {
    if (!this.#context.storage.getAttempt(attemptId)) return;
    const error = speechError(cause, fallback);
    await this.#context.storage.updateAttempt(attemptId, (attempt) => {
      // A cancelled job travels the same way as a failed one; only the code of the error tells
      // them apart.
      attempt.stage = error.code === 'cancelled' ? 'cancelled' : 'failed';
      addError(attempt, 'transcribing', error);
    });
  }
}

async function readAsWav(recording: string): Promise<Uint8Array> {
  // Stands outside the try because decodeToWav removes its own output when it fails. Once it
  // succeeds the copy belongs to this function, which deletes it whether or not reading works.
  const path = await decodeToWav(recording);
  try {
    return await readFile(path);
  } finally {
    await rm(path, { force: true });
  }
}

function addError(
  attempt: SpeechAttempt,
  stage: SpeechAttempt['errors'][number]['stage'],
  error: SpeechAttempt['errors'][number]['error'],
): void {
  attempt.errors.push({ stage, occurredAt: Date.now(), error });
}
