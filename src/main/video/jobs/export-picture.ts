/*
 * Gets the frames of a film out of a hidden page and into ffmpeg. prepareFrameSource asks the page
 * whether it can encode the film itself, and falls back to captured pictures if not. The kind it
 * answers decides both the arguments of ffmpeg and the way sendFrames fetches frames, so the two
 * have to be given the same source. Each answer of the page is awaited through bounded, which ends
 * on a time limit or when the export is cancelled.
 */
import { once } from 'node:events';
import type { CompositionManifest } from '../../../lib/design/composition-manifest.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { View } from '../../../shell/index.ts';
import { pageBundle } from '../../base/page-bundles.ts';
import type { VideoProcess } from '../media/video-process.ts';
import { drawScript } from '../render/film-page.ts';

export const VIDEO_EXPORT_ENCODER_GLOBAL = 'tdlExportEncoder';
const ANSWER_TIMEOUT_MS = 15_000;
const CAPTURE_QUALITY = 95;

export const videoExportEncoderSource = pageBundle('video-export-encoder');

/** The page can't encode such a frame. */
export class ShownOutsideCanvas extends Error {}

/** How an export gets its frames. */
export type VideoFrameSource = {
  /** `renderer`: the page encodes them itself. */
  kind: 'renderer' | 'capture';
  width: number;
  height: number;
  encoderGlobal: string;
};

/** The answer of a page, for which an export waits 15 seconds at most. */
export async function bounded<T>(promise: Promise<T>, signal: AbortSignal, limitMs = ANSWER_TIMEOUT_MS): Promise<T> {
  // A signal that has already aborted fires no event, so the listener below would miss it.
  signal.throwIfAborted();
  // This promise can only reject; it is there to lose or break the race.
  const { promise: given, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error('Frame readiness timed out')), limitMs);
  const stop = (): void => reject(new Error('Video export cancelled'));
  signal.addEventListener('abort', stop, { once: true });
  try {
    // Losing the race does not stop the work in the page, only the waiting for it.
    return await Promise.race([promise, given]);
  } finally {
    // An export calls this for frame after frame with one signal, so listeners and timers would
    // pile up.
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
  }
}

export async function prepareFrameSource(
  view: View,
  { width, height, fps }: CompositionManifest,
  signal: AbortSignal,
): Promise<VideoFrameSource> {
  const request = JSON.stringify({ width, height, fps });
  // The encoder and the question go over as one script, whose value is that of its last
  // expression. The later calls find the encoder under the same global.
  const script = `${await videoExportEncoderSource()}; ${VIDEO_EXPORT_ENCODER_GLOBAL}.supported(${request})`;
  const answer = await bounded(view.mainFrame.evaluate(script), signal);
  const encoderGlobal = VIDEO_EXPORT_ENCODER_GLOBAL;
  if (isRecord(answer) && answer['ok'] === true) return { kind: 'renderer', width, height, encoderGlobal };
  return prepareCapture(view, signal);
}

/** Whatever a page shows. */
export async function prepareCapture(view: View, signal: AbortSignal): Promise<VideoFrameSource> {
  const { default: sharp } = await import('sharp');
  // The size is read from a real capture, as it may differ from that of the film. ffmpeg scales
  // the pictures to the film's size.
  const picture = await sharp(await bounded(view.capture({ quality: CAPTURE_QUALITY }), signal)).metadata();
  const { width, height } = picture;
  return { kind: 'capture', width, height, encoderGlobal: VIDEO_EXPORT_ENCODER_GLOBAL };
}

/** What ffmpeg reads from its input, and how it makes the film's picture of it. */
export function pictureArguments(
  { kind }: VideoFrameSource,
  { width, height, fps }: CompositionManifest,
): { input: string[]; output: string[] } {
  // The page's stream is taken as it is, without encoding it twice. Raw H.264 goes in with its
  // rate stated, hence `-r` before the input.
  if (kind === 'renderer')
    return { input: ['-r', String(fps), '-f', 'h264', '-i', 'pipe:0'], output: ['-c:v', 'copy'] };
  // JPEG pictures come in BT.601 colours and are turned into BT.709 with the limited range of
  // video.
  const scale = `scale=${width}:${height}:in_color_matrix=bt601:out_color_matrix=bt709:out_range=tv,format=yuv420p`;
  // The filter changes the pixels; these tags tell a player how to read them.
  const colours = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv'];
  return {
    input: ['-f', 'image2pipe', '-c:v', 'mjpeg', '-framerate', String(fps), '-i', 'pipe:0'],
    output: ['-vf', scale, '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', ...colours],
  };
}

/** Draws every frame and hands it to ffmpeg, which sets the pace. */
export async function sendFrames(
  view: View,
  source: VideoFrameSource,
  manifest: CompositionManifest,
  frames: number,
  { child, completion }: VideoProcess,
  signal: AbortSignal,
  onFrames: (done: number) => void,
): Promise<void> {
  const write = async (data: Uint8Array): Promise<void> => {
    // When the pipe is full, write answers false and the next frame has to wait for `drain`. That
    // wait also ends with the program, which would otherwise leave it hanging.
    if (data.length === 0 || child.stdin.write(data)) return;
    // It may end before it has read everything, and says why.
    await Promise.race([once(child.stdin, 'drain', { signal }), completion]);
  };
  const send = source.kind === 'renderer' ? encodedFrames : capturedFrames;
  await send(view, manifest, frames, write, signal, onFrames);
  // Tells ffmpeg that no frame follows. Without it the program would wait on, and its completion
  // with it.
  child.stdin.end();
}

type Send = (
  view: View,
  manifest: CompositionManifest,
  frames: number,
  write: (data: Uint8Array) => Promise<void>,
  signal: AbortSignal,
  onFrames: (done: number) => void,
) => Promise<void>;

/**
 * The page encodes several frames per call if it likes and says how many. After an answer of 30
 * frames out of 300 the next call is `encode(30, 300)`.
 */
const encodedFrames: Send = async (view, { width, height, fps, background }, frames, write, signal, onFrames) => {
  const ask = (call: string): Promise<unknown> =>
    bounded(view.mainFrame.evaluate(`${VIDEO_EXPORT_ENCODER_GLOBAL}.${call}`), signal);
  await ask(`begin(${JSON.stringify({ width, height, fps, background })})`);
  let done = 0;
  while (done < frames) {
    const answer = await ask(`encode(${done}, ${frames})`);
    if (answer === null) throw new ShownOutsideCanvas();
    // Zero or NaN frames would never bring the loop to its end.
    if (!isRecord(answer) || typeof answer['frames'] !== 'number' || !(answer['frames'] > 0))
      throw new Error('The composition page stopped encoding');
    await write(Buffer.from(String(answer['data']), 'base64'));
    done += answer['frames'];
    onFrames(done);
  }
  // Fetches what the encoder still holds back. It may be nothing, which write skips.
  await write(Buffer.from(String(await ask('finish()')), 'base64'));
};

const capturedFrames: Send = async (view, { fps }, frames, write, signal, onFrames) => {
  for (let frame = 0; frame < frames; frame++) {
    // Frame 45 at 30 fps is drawn for second 1.5. The drawing has to settle before the capture, or
    // the picture would show the frame before.
    await bounded(view.mainFrame.evaluate(drawScript(frame / fps)), signal);
    await write(await bounded(view.capture({ quality: CAPTURE_QUALITY }), signal));
    onFrames(frame + 1);
  }
};
