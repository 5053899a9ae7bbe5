/*
 * Serves speech operations through a separate program that gets one JSON object a line. Each
 * operation builds a request and sends it through `#request`, which turns refusals into errors and
 * a cancellation into the end of the program; `#text` also insists on a text in the reply.
 * Recordings are converted to WAV before they are sent. The program starts with the first request
 * and starts anew after it was stopped, so stopping it costs the loaded models but not the
 * backend.
 */
import { rm } from 'node:fs/promises';
import { errorText } from '../../../lib/error-text.ts';
import type { SpeechCapability, SpeechRuntime } from '../../../lib/types/speech.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { resolveFfmpegPath } from '../../base/ffmpeg-path.ts';
import { JsonLineProgram } from '../json-line-program.ts';
import type {
  CleanupModelReference,
  SpeechBackend,
  SpeechModelReference,
  SynthesisInput,
  TranscriptionInput,
} from '../speech-backend.ts';
import { decodeToWav } from './decode-to-wav.ts';

/**
 * `model` is the folder of the model, not its id.
 */
type WorkerRequest = { model: string } & (
  | { operation: 'warmup' }
  | { operation: 'transcribe'; audio: string; language: string }
  | { operation: 'cleanup'; transcript: string }
  | { operation: 'synthesize'; text: string; voice: string; output: string }
);

interface WorkerEngine {
  /** Whether this machine can run it at all. */
  supported(): boolean;
  /** Answers the program to start; fails with what is missing. */
  prepare(): Promise<string>;
}

/** Runs models by a program of the app's that loads them once and reads requests line by line. */
export class WorkerSpeechBackend implements SpeechBackend {
  readonly runtime: SpeechRuntime;
  readonly #name: string;
  readonly #engine: WorkerEngine;
  readonly #program: JsonLineProgram;
  /**
   * What the latest check in `capabilities` ran into; a check that succeeds clears it.
   */
  #failure: string | undefined;

  /** `label` names the engine: "MLX". */
  constructor(runtime: SpeechRuntime, label: string, engine: WorkerEngine) {
    this.runtime = runtime;
    this.#name = label;
    this.#engine = engine;
    this.#program = new JsonLineProgram({
      name: `${label} speech worker`,
      // Runs at each start of the program, so a restart prepares the engine again.
      command: async () => [await engine.prepare()],
      exitText: (code, signal, said) =>
        `${label} speech worker exited with ${signal ? `signal ${signal}` : `code ${code ?? 'unknown'}`}. ${said.trim()}`.trim(),
    });
  }

  async capabilities(): Promise<SpeechCapability[]> {
    if (!this.#engine.supported()) return [];
    try {
      // Both are needed before anything is offered: the program itself, and ffmpeg for recordings.
      // If either fails, no capability is reported and the reason is kept for `unavailableReason`.
      await this.#engine.prepare();
      await resolveFfmpegPath();
      this.#failure = undefined;
      return ['asr', 'cleanup', 'tts'];
    } catch (error) {
      this.#failure = errorText(error);
      return [];
    }
  }

  unavailableReason(): string | undefined {
    return this.#failure;
  }

  async warmup({ directory }: SpeechModelReference, signal: AbortSignal): Promise<void> {
    await this.#request({ operation: 'warmup', model: directory }, signal);
  }

  async transcribe({ artifact, audioPath, language }: TranscriptionInput, signal: AbortSignal): Promise<string> {
    // Stands before the `try`, since there is no file to remove until it has succeeded.
    const audio = await decodeToWav(audioPath, signal);
    try {
      return await this.#text({ operation: 'transcribe', model: artifact.directory, audio, language }, signal);
    } finally {
      // A file that can't be removed must not replace the transcript or the real error.
      await rm(audio, { force: true }).catch(() => undefined);
    }
  }

  cleanup(transcript: string, { directory }: CleanupModelReference, signal: AbortSignal): Promise<string> {
    return this.#text({ operation: 'cleanup', model: directory, transcript }, signal);
  }

  async synthesize({ artifact, text, voiceId, outputPath }: SynthesisInput, signal: AbortSignal): Promise<void> {
    await this.#request(
      { operation: 'synthesize', model: artifact.directory, text, voice: voiceId, output: outputPath },
      signal,
    );
  }

  isResident(): boolean {
    return this.#program.isRunning;
  }

  async dispose(): Promise<void> {
    // Uses `stop` rather than the program's `dispose`, so a later request could start it again.
    // Requests still waiting are rejected with this text.
    this.#program.stop(`${this.#name} worker stopped.`, 'SIGTERM');
  }

  async #text(request: WorkerRequest, signal: AbortSignal): Promise<string> {
    const reply = await this.#request(request, signal);
    // An empty text is a valid answer, such as for silence; only a missing one or another type
    // fails.
    if (typeof reply['text'] !== 'string')
      throw new Error(reasonOf(reply, `${this.#name} speech worker returned no text.`));
    return reply['text'];
  }

  async #request(request: WorkerRequest, signal: AbortSignal): Promise<UnknownRecord> {
    try {
      // No time limit: it waits for the reply, the end of the program or the signal.
      const reply = await this.#program.request(request, undefined, signal);
      if (reply['ok'] !== true) throw new Error(reasonOf(reply, `${this.#name} speech worker failed.`));
      return reply;
    } catch (error) {
      // Once the signal is aborted, any failure counts as the cancellation, and the original error
      // is kept as `cause`.
      if (!signal.aborted) throw error;
      // Nothing but its end stops what it does.
      this.#program.stop(`${this.#name} worker stopped.`, 'SIGTERM');
      throw new Error('Speech operation cancelled.', { cause: error });
    }
  }
}

function reasonOf({ error }: UnknownRecord, otherwise: string): string {
  return typeof error === 'string' && error !== '' ? error : otherwise;
}
