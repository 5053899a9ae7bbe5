/*
 * Finds a file that a page can play for a given recording. The first bytes decide: a known format
 * is served from where it lies, anything else is converted to WAV with ffmpeg and kept in a folder
 * under its audio id. Later requests find that copy, and prune removes copies whose ids are no
 * longer wanted.
 */
import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { pathIsAccessible, writeWhole } from '../../base/stored-files.ts';
import { runFfmpeg } from '../run-ffmpeg.ts';

/**
 * Enough for the longest check below, which reads bytes 8 to 11 of a WAV file.
 */
const HEAD_BYTES = 12;
const WAV = { mimeType: 'audio/wav', extension: '.wav' };

interface PlaybackFormat {
  mimeType: string;
  extension: string;
}

/** What a page can play as it stands, told by its first bytes. */
export function sniffPlaybackFormat(head: Uint8Array): PlaybackFormat | undefined {
  // Latin-1 turns each byte into one character, so positions in the text are positions in the
  // file. A head that is too short matches nothing.
  const text = Buffer.from(head.subarray(0, HEAD_BYTES)).toString('latin1');
  // RIFF alone is not enough, as other formats such as AVI begin with it too.
  if (text.startsWith('RIFF') && text.slice(8, 12) === 'WAVE') return WAV;
  if (text.startsWith('OggS')) return { mimeType: 'audio/ogg', extension: '.ogg' };
  if (text.startsWith('fLaC')) return { mimeType: 'audio/flac', extension: '.flac' };
  if (text.startsWith('ID3')) return { mimeType: 'audio/mpeg', extension: '.mp3' };
  if (text.startsWith('\x1a\x45\xdf\xa3')) return { mimeType: 'audio/webm', extension: '.webm' };
  if (text.slice(4, 8) === 'ftyp') return { mimeType: 'audio/mp4', extension: '.m4a' };
  return undefined;
}

/** Recordings in a form that pages can play. Those of the native recorder are converted once. */
export class RecordingPlaybackAudio {
  readonly #folder: string;
  /**
   * Requests for the same audio id at the same time share one conversion.
   */
  readonly #conversions = new SingleFlight<void>();
  readonly #disposal = new AbortController();

  constructor(folder: string) {
    this.#folder = folder;
  }

  async resolve(recording: string, audioId: string): Promise<PlaybackFormat & { path: string }> {
    const format = sniffPlaybackFormat(await headOf(recording));
    if (format) return { path: recording, ...format };
    const path = join(this.#folder, `${audioId}${WAV.extension}`);
    if (!(await pathIsAccessible(path))) await this.#conversions.run(audioId, () => this.#convert(recording, path));
    return { path, ...WAV };
  }

  /** Drops the copies of recordings that are gone. */
  async prune(keep: ReadonlySet<string>): Promise<void> {
    // A folder that does not exist yet has nothing to drop. The copy 'a1.wav' is kept if 'a1' is
    // in the set.
    for (const name of await readdir(this.#folder).catch(() => []))
      if (!keep.has(parse(name).name)) await rm(join(this.#folder, name), { force: true });
  }

  dispose(): void {
    this.#disposal.abort(new Error('The app is closing.'));
  }

  async #convert(recording: string, path: string): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await writeWhole(path, (temporary) =>
      runFfmpeg(['-i', recording, '-c:a', 'pcm_s16le', '-f', 'wav', temporary], this.#disposal.signal),
    );
  }
}

async function headOf(path: string): Promise<Uint8Array> {
  await using file = await open(path, 'r');
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
  // Cuts off the unread zeros of a file shorter than 12 bytes.
  return buffer.subarray(0, bytesRead);
}
