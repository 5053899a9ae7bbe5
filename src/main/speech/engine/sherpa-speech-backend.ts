/*
 * Turns speech calls into messages for child processes, one process per stage, and matches their
 * answers to callers by request id. A call builds a request, finds or forks the engine of its
 * stage, posts the request and waits on a pending entry. That entry is settled by an answer, an
 * abort, the process's exit or dispose, whichever comes first. An engine leaves the shared map as
 * soon as it is told to stop, so a later request forks a new one while the old one drains.
 */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { SpeechCapability } from '../../../lib/types/speech.ts';
import type { UtilityProcess, UtilityProcesses } from '../../../shell/utility-process.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { entryUrl } from '../../entry-url.ts';
import type { AppToasts } from '../../system/app-toasts.ts';
import type {
  CleanupModelReference,
  SpeechBackend,
  SpeechModelReference,
  SynthesisInput,
  TimedTranscript,
  TranscriptionInput,
} from '../speech-backend.ts';
import {
  isEngineResponse,
  SHERPA_MODULE_ROOT_ENV,
  type SherpaEngineAnswer,
  type SherpaEngineResponse,
  type SherpaWork,
} from './engine-messages.ts';
import type { SherpaRuntime } from './sherpa-runtime.ts';

/** A native call can't be cut short without a crash, but it may also never return. */
const ENGINE_DRAIN_GRACE_MS = 10_000;
/**
 * Only the end is kept, since it goes into the log and a toast.
 */
const ENGINE_STDERR_TAIL_CHARS = 4_000;

/** Each has a process of its own, so that reading aloud goes on while a dictation is cancelled. */
type SpeechStage = 'recognition' | 'cleanup' | 'synthesis';

/**
 * Warmup shares the process of transcription, so what it loads is there when the dictation comes;
 * cancelling either one stops that process for both.
 */
const STAGES: Readonly<Record<SherpaWork['kind'], SpeechStage>> = {
  warmup: 'recognition',
  transcribe: 'recognition',
  cleanup: 'cleanup',
  synthesize: 'synthesis',
};

interface Engine {
  readonly process: UtilityProcess;
  readonly stage: SpeechStage;
  /**
   * Goes from false to true once. It tells a wanted exit from a crash, and keeps a second stop
   * from sending another shutdown or setting another timer.
   */
  isStopping: boolean;
  /** The end of what it wrote as errors. */
  said: string;
  killTimer?: NodeJS.Timeout;
}

/**
 * The engine is kept with the request so that an exit rejects only what that process was working
 * on, and leaves the other stages alone.
 */
interface PendingRequest {
  engine: Engine;
  resolve(response: SherpaEngineResponse): void;
  reject(error: Error): void;
}

interface SherpaSpeechBackendOptions {
  processes: UtilityProcesses;
  toasts: Pick<AppToasts, 'broadcastAppToast'>;
  /**
   * Milliseconds a stopping engine has to finish before it is killed; ENGINE_DRAIN_GRACE_MS if
   * left out.
   */
  drainGraceMs?: number;
  log?: Log;
}

/** Runs models in the ONNX engine's processes: a crash of its compiled part costs only that process. */
export class SherpaSpeechBackend implements SpeechBackend {
  readonly runtime = 'sherpa-onnx';
  readonly #engineRuntime: Pick<SherpaRuntime, 'prepare'>;
  readonly #options: SherpaSpeechBackendOptions;
  readonly #log: Log;
  /**
   * Holds at most one engine per stage, the one that takes new requests. A draining engine is no
   * longer in here.
   */
  readonly #engines = new Map<SpeechStage, Engine>();
  /**
   * Joins requests of one stage that arrive while its engine is still being prepared.
   */
  readonly #starting = new SingleFlight<Engine>();
  readonly #pending = new Map<string, PendingRequest>();
  #failure: string | undefined;

  constructor(engineRuntime: Pick<SherpaRuntime, 'prepare'>, options: SherpaSpeechBackendOptions) {
    this.#engineRuntime = engineRuntime;
    this.#options = options;
    this.#log = options.log ?? Logger;
  }

  /**
   * A failed preparation is not thrown but gives an empty list, and its text is kept for
   * unavailableReason, which therefore tells the outcome of the last call to this method.
   */
  async capabilities(): Promise<SpeechCapability[]> {
    try {
      await this.#engineRuntime.prepare();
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

  async warmup(artifact: SpeechModelReference, signal: AbortSignal): Promise<void> {
    const answer = await this.#request({ id: randomUUID(), kind: 'warmup', ...modelOf(artifact) }, signal);
    if (answer.kind !== 'warmup') throw new Error('Unexpected sherpa warmup response.');
  }

  async transcribeTimed(
    { artifact, audioPath, language }: TranscriptionInput,
    signal: AbortSignal,
  ): Promise<TimedTranscript> {
    const answer = await this.#request(
      { id: randomUUID(), kind: 'transcribe', ...modelOf(artifact), audioPath, language },
      signal,
    );
    if (answer.kind !== 'transcribe') throw new Error('Unexpected sherpa transcription response.');
    // The words key is left out, not set to undefined, when the model gives no times.
    return { text: answer.text, ...(answer.words && { words: answer.words }) };
  }

  async transcribe(input: TranscriptionInput, signal: AbortSignal): Promise<string> {
    return (await this.transcribeTimed(input, signal)).text;
  }

  async cleanup(transcript: string, { directory }: CleanupModelReference, signal: AbortSignal): Promise<string> {
    const answer = await this.#request(
      { id: randomUUID(), kind: 'cleanup', modelDirectory: directory, transcript },
      signal,
    );
    if (answer.kind !== 'cleanup') throw new Error('Unexpected sherpa cleanup response.');
    return answer.text;
  }

  async synthesize({ artifact, text, voiceId, outputPath }: SynthesisInput, signal: AbortSignal): Promise<void> {
    // Reads leading digits only: '3' and '3b' give speaker 3, while 'af' gives NaN and so speaker
    // 0.
    const voice = Number.parseInt(voiceId, 10);
    const speakerId = Number.isSafeInteger(voice) ? voice : 0;
    const answer = await this.#request(
      { id: randomUUID(), kind: 'synthesize', modelDirectory: artifact.directory, text, speakerId, outputPath },
      signal,
    );
    if (answer.kind !== 'synthesize') throw new Error('Unexpected sherpa synthesis response.');
  }

  isResident(): boolean {
    return this.#engines.size > 0;
  }

  async dispose(): Promise<void> {
    // Both maps are copied and emptied first, so a late answer or exit finds no request to settle
    // again. Callers are rejected at once, and the processes drain after this has returned.
    const engines = [...this.#engines.values()];
    this.#engines.clear();
    const waiting = [...this.#pending.values()];
    this.#pending.clear();
    for (const { reject } of waiting) reject(new Error('Sherpa speech engine stopped.'));
    for (const engine of engines) this.#stop(engine);
  }

  async #request(request: SherpaWork, signal: AbortSignal): Promise<SherpaEngineAnswer> {
    // Spares a request that is already cancelled from forking a process.
    if (signal.aborted) throw cancelled();
    const engine = await this.#ensureEngine(STAGES[request.kind]);
    // The abort may have come while the engine was starting. A listener added to an aborted signal
    // never fires, so this has to be checked before waiting.
    if (signal.aborted) {
      this.#stop(engine);
      throw cancelled();
    }
    const { promise, resolve, reject } = Promise.withResolvers<SherpaEngineResponse>();
    // Its process is the only thing that can be stopped, with whatever else it does.
    const cancel = (): void => {
      // Rejecting before the stop gives this caller the cancellation, not the later exit, as its
      // error. Other requests of the same engine may still be answered during the drain, and are
      // rejected when it exits.
      this.#pending.delete(request.id);
      reject(cancelled());
      this.#stop(engine);
    };
    // Registered before posting, so that an answer or an exit finds the entry.
    this.#pending.set(request.id, { engine, resolve, reject });
    signal.addEventListener('abort', cancel, { once: true });
    try {
      engine.process.postMessage(request);
      const response = await promise;
      // A refusal fails only this request; the engine stays up for the next.
      if (!response.ok) throw new Error(response.error);
      return response;
    } finally {
      this.#pending.delete(request.id);
      // Without this, a signal that aborts after the answer would stop an engine that may be busy
      // for others.
      signal.removeEventListener('abort', cancel);
    }
  }

  async #ensureEngine(stage: SpeechStage): Promise<Engine> {
    return (
      this.#engines.get(stage) ??
      this.#starting.run(stage, async () => this.#fork(stage, await this.#engineRuntime.prepare()))
    );
  }

  #fork(stage: SpeechStage, moduleRoot: string): Engine {
    // Preparation takes time, and an engine may have been registered since #ensureEngine looked.
    // Forking again would replace its entry, and dispose would no longer find that process.
    const known = this.#engines.get(stage);
    if (known) return known;
    const script = fileURLToPath(entryUrl('./speech/engine/speech-engine-worker.ts'));
    // The error callback uses the engine constant declared below, so it must not run before fork
    // has returned.
    const child = this.#options.processes.fork(script, [], {
      serviceName: `Reroruv speech ${stage}`,
      env: { ...process.env, [SHERPA_MODULE_ROOT_ENV]: moduleRoot },
      onErrorText: (text) => {
        engine.said = lastText(engine.said + text, ENGINE_STDERR_TAIL_CHARS);
      },
    });
    const engine: Engine = { process: child, stage, isStopping: false, said: '' };
    this.#engines.set(stage, engine);
    // An answer whose id is no longer pending is dropped. That covers requests already cancelled
    // and the reply to a shutdown, whose id is never registered.
    child.onMessage((message) => {
      if (isEngineResponse(message)) this.#pending.get(message.id)?.resolve(message);
    });
    child.onExit((code) => this.#exited(engine, code));
    return engine;
  }

  /** It finishes its native calls; the next request of its stage gets a new process meanwhile. */
  #stop(engine: Engine): void {
    if (engine.isStopping) return;
    engine.isStopping = true;
    // By now another engine may hold the stage, and that one must stay.
    if (this.#engines.get(engine.stage) === engine) this.#engines.delete(engine.stage);
    try {
      engine.process.postMessage({ id: randomUUID(), kind: 'shutdown' });
    } catch {
      // It is about to end anyway.
    }
    const { drainGraceMs = ENGINE_DRAIN_GRACE_MS } = this.#options;
    // Unreferenced, so that waiting for the kill doesn't keep the app itself alive.
    engine.killTimer = setTimeout(() => engine.process.kill(), drainGraceMs).unref();
  }

  #exited(engine: Engine, code: number): void {
    const { stage, isStopping } = engine;
    clearTimeout(engine.killTimer);
    if (this.#engines.get(stage) === engine) this.#engines.delete(stage);
    const reason = isStopping ? 'The speech engine was stopped.' : 'The speech engine stopped unexpectedly.';
    // Rejecting changes the map only later, when each waiting #request resumes, so the loop runs
    // over a stable map. Requests already cancelled or disposed of are gone from it.
    for (const pending of this.#pending.values()) if (pending.engine === engine) pending.reject(new Error(reason));
    if (isStopping) return;
    // Pure whitespace counts as nothing said, and then both the log and the toast go without it.
    const said = engine.said.trim();
    this.#log.error('Speech engine exited unexpectedly', { stage, code, ...(said && { said }) });
    this.#options.toasts.broadcastAppToast({
      type: 'error',
      message: 'The speech engine crashed. It restarts automatically, so you can try again.',
      ...(said && { details: said }),
    });
  }
}

function modelOf({ directory, modelFamily }: SpeechModelReference) {
  return { modelDirectory: directory, ...(modelFamily && { modelFamily }) };
}

function cancelled(): Error {
  return new Error('Speech operation cancelled.');
}
