/*
 * Makes recordings in three ways: in this window with each piece sent to storage as it comes, by
 * the device's own recorder through the API, or as a clip held only in memory. The two window ways
 * share the microphone class and wait for the recorder's stop event before they use the sound,
 * since the last piece arrives just before that event. A stored recording ends by being finished,
 * failed or discarded, and shared promises keep these ends from crossing.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { MAX_SPEECH_CHUNK_BYTES } from '../../lib/speech/speech-error.ts';
import type { SpeechAttempt, SpeechScope } from '../../lib/types/speech.ts';
import { errorText } from '../../lib/error-text.ts';
import { valueOf } from './value-of.ts';

export const RECORDING_TYPE = 'audio/webm;codecs=opus';
const PIECE_MS = 250;
const LEVEL_BARS = 8;

/** A recording that is being made. */
export interface Recording {
  attemptId: string;
  startedAt: number;
  /** How loud it is now, from 0 to 1 in a few bands; absent where nobody measures. */
  levels?: () => readonly number[];
  finish(): Promise<SpeechAttempt>;
  /** Nothing of it is kept. */
  discard(): Promise<void>;
}

/** The microphone, with what it hears now. Fails with what to do. */
export class Microphone {
  readonly stream: MediaStream;
  readonly #context = new AudioContext();
  readonly #analyser = this.#context.createAnalyser();

  private constructor(stream: MediaStream) {
    this.stream = stream;
    // The analyser gives half as many bands as this size: 4 × 8 = 32 makes 16 bands, and `levels`
    // takes the lower 8. 32 is also the smallest size the browser accepts.
    this.#analyser.fftSize = 4 * LEVEL_BARS;
    this.#context.createMediaStreamSource(stream).connect(this.#analyser);
  }

  static async open(): Promise<Microphone> {
    try {
      return new Microphone(await navigator.mediaDevices.getUserMedia({ audio: true }));
    } catch (error) {
      throw new Error(whyNot(error), { cause: error });
    }
  }

  /**
   * An arrow function, because it is handed on without its object.
   */
  levels = (): readonly number[] => {
    const bands = new Uint8Array(this.#analyser.frequencyBinCount);
    this.#analyser.getByteFrequencyData(bands);
    // Bytes run from 0 to 255, so 51 becomes 0.2.
    return [...bands.subarray(0, LEVEL_BARS)].map((value) => value / 255);
  };

  close(): void {
    for (const track of this.stream.getTracks()) track.stop();
    void this.#context.close();
  }
}

function whyNot(error: unknown): string {
  const name = error instanceof DOMException ? error.name : '';
  if (name === 'NotFoundError') return 'No microphone was found. Connect one, and try again.';
  if (name === 'NotAllowedError')
    return 'The microphone may not be used. Allow it in the privacy settings of this computer, and try again.';
  if (name === 'NotReadableError') return 'The microphone can’t be opened. Another program may be using it.';
  return `The microphone can’t be opened: ${errorText(error)}`;
}

/** Records in this window; every piece is stored at once. `onLost` is called when the recorder breaks, after all is settled. */
export async function recordHere(
  api: PageApi,
  scope: SpeechScope,
  onLost: (message: string) => void,
): Promise<Recording> {
  const access = await valueOf(api.invoke('speech:ensureMicrophoneAccess'));
  let microphone: Microphone;
  try {
    // Thrown inside the `try`, so a refusal is recorded in the same way as a microphone that does
    // not open.
    if (!access.granted) throw new Error(access.message ?? 'The microphone may not be used.');
    microphone = await Microphone.open();
  } catch (error) {
    await api.invoke('speech:recordPermissionFailure', scope, errorText(error));
    throw error;
  }
  try {
    const { sessionId, attemptId } = await valueOf(api.invoke('speech:beginCapture', scope, RECORDING_TYPE));
    const recorder = new MediaRecorder(microphone.stream, { mimeType: RECORDING_TYPE });
    const startedAt = Date.now();
    const ended = new Promise((resolve) => recorder.addEventListener('stop', resolve));
    // A single chain stores the pieces in order. Once one fails, the later ones are skipped and
    // the chain stays rejected, which `finish` finds out by waiting for it.
    let stored: Promise<unknown> = Promise.resolve();
    let isOver = false;
    // Marks the end first, so that nothing that happens while stopping counts as a loss. When the
    // stop event has come, the last piece is already in the chain.
    const end = async () => {
      isOver = true;
      if (recorder.state !== 'inactive') recorder.stop();
      await ended;
      microphone.close();
    };
    let failed: Promise<unknown> | undefined;
    /** What was stored can still be written down. */
    const fail = async (message: string) => {
      await stored.catch(() => undefined);
      // Losing the recording and finishing it may both get here. The first call is kept and the
      // other waits for it, so the capture is failed once.
      await (failed ??= api.invoke('speech:failCapture', sessionId, message));
    };
    const lose = async (message: string) => {
      // Whoever ended the recording deals with its errors, and a second loss adds nothing.
      if (isOver) return;
      await end();
      await fail(message);
      onLost(message);
    };
    const store = async (piece: Blob) => {
      const bytes = new Uint8Array(await piece.arrayBuffer());
      // A piece of two and a half times the limit goes out as three calls, each waited for before
      // the next. An empty piece makes none.
      for (let at = 0; at < bytes.length; at += MAX_SPEECH_CHUNK_BYTES)
        await valueOf(api.invoke('speech:appendCapture', sessionId, bytes.slice(at, at + MAX_SPEECH_CHUNK_BYTES)));
    };
    recorder.addEventListener('dataavailable', ({ data }) => {
      stored = stored.then(() => store(data));
      // This only listens on the side: `stored` itself stays rejected.
      stored.catch((error: unknown) => void lose(errorText(error)));
    });
    recorder.addEventListener('error', () => void lose('The recorder has failed.'));
    for (const track of microphone.stream.getTracks())
      track.addEventListener('ended', () => void lose('The microphone was disconnected.'));
    recorder.start(PIECE_MS);
    return {
      attemptId,
      startedAt,
      levels: microphone.levels,
      async finish() {
        // Taken before the recorder is stopped, so the time spent waiting for the last pieces does
        // not count.
        const durationMs = Date.now() - startedAt;
        await end();
        try {
          await stored;
        } catch (error) {
          await fail(errorText(error));
          throw error;
        }
        return valueOf(api.invoke('speech:finishCapture', sessionId, durationMs));
      },
      async discard() {
        await end();
        // A piece that could not be stored does not keep the rest from being discarded.
        await stored.catch(() => undefined);
        await valueOf(api.invoke('speech:discardCapture', attemptId));
      },
    };
  } catch (error) {
    // The microphone is already open here, and would stay on if the capture or the recorder could
    // not be started.
    microphone.close();
    throw error;
  }
}

/** Records with the device's own recorder, which also has what was said since the key was pressed. */
export async function recordNatively(api: PageApi, scope: SpeechScope, pressedAt: number): Promise<Recording> {
  const { sessionId, attemptId } = await valueOf(api.invoke('speech:beginNativeCapture', scope, pressedAt));
  // Until now the microphone was being opened.
  const startedAt = Date.now();
  return {
    attemptId,
    startedAt,
    finish: () => valueOf(api.invoke('speech:finishNativeCapture', sessionId, Date.now() - startedAt)),
    discard: () => valueOf(api.invoke('speech:discardCapture', attemptId)),
  };
}

/** A sound that is kept nowhere. */
export interface Clip extends Pick<Recording, 'startedAt' | 'levels'> {
  finish(): Promise<Uint8Array>;
}

export async function recordClip(): Promise<Clip> {
  const microphone = await Microphone.open();
  const recorder = new MediaRecorder(microphone.stream, { mimeType: RECORDING_TYPE });
  const pieces: Blob[] = [];
  recorder.addEventListener('dataavailable', ({ data }) => pieces.push(data));
  const ended = new Promise((resolve) => recorder.addEventListener('stop', resolve));
  // Without an interval the sound is handed over when the recorder stops.
  recorder.start();
  return {
    startedAt: Date.now(),
    levels: microphone.levels,
    async finish() {
      if (recorder.state !== 'inactive') recorder.stop();
      await ended;
      microphone.close();
      return new Uint8Array(await new Blob(pieces).arrayBuffer());
    },
  };
}
