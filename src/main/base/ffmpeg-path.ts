import { resolveExecutablePathAsync } from './executable-path.ts';

/** The machine's ffmpeg, looked for anew each time, since people install it meanwhile. Fails with what to do. */
export async function resolveFfmpegPath(): Promise<string> {
  const path = await resolveExecutablePathAsync('ffmpeg');
  if (path === undefined)
    throw new Error('The audio decoder is unavailable. Install ffmpeg on this computer before recording.');
  return path;
}
