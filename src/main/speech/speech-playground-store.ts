/*
 * Keeps trial audio in a temporary folder and hands out random tokens for it. Sound comes in as
 * recorded bytes or as a copy of a file, and both ways check it before a place is made. The map
 * from token to file decides what exists: reading and resolving go through it, and a token that
 * isn't in it is refused. Disposal empties the map and removes the folder.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { APP_SLUG } from '../../lib/brand.ts';
import { normalizePastedPath } from '../../lib/search/pasted-path.ts';

/**
 * 200 × 1024 × 1024 = 209,715,200 bytes; audio of exactly that size is still accepted.
 */
const MAX_PLAYGROUND_AUDIO_BYTES = 200 * 1024 * 1024;
const MAX_MIME_TYPE_CHARS = 128;
const PLAYGROUND_AUDIO_EXTENSIONS = new Set('.mp3 .wav .webm .ogg .opus .flac .m4a .mp4 .aac .caf .aiff'.split(' '));
const TOO_LARGE = 'Audio is too large (limit 200 MB).';

interface PlaygroundAudio {
  path: string;
  byteSize: number;
  mimeType: string;
}

/** Sound to try models with. Nothing of it outlives the app, or reaches the history. */
export class SpeechPlaygroundStore {
  readonly #audio = new Map<string, PlaygroundAudio>();
  /**
   * Holds the promise, not the path, so calls that overlap share one folder. It stays unset until
   * the first audio is placed.
   */
  #folder: Promise<string> | undefined;

  /** What the page recorded. */
  async stage(audio: unknown, mimeType: string): Promise<{ token: string; byteSize: number }> {
    if (!(audio instanceof Uint8Array) || audio.byteLength === 0) throw new RangeError('Audio is empty or invalid.');
    if (audio.byteLength > MAX_PLAYGROUND_AUDIO_BYTES) throw new RangeError(TOO_LARGE);
    const { token, path } = await this.#place('.webm');
    // `wx` fails if the file exists already, so nothing is overwritten. On POSIX systems the mode
    // lets only the owner read and write.
    await writeFile(path, audio, { flag: 'wx', mode: 0o600 });
    const { byteLength: byteSize } = audio;
    // Entered only after the write has succeeded, so a failed write leaves no token that resolves.
    this.#audio.set(token, { path, byteSize, mimeType: mimeType.slice(0, MAX_MIME_TYPE_CHARS) || 'audio/webm' });
    return { token, byteSize };
  }

  /** Takes a copy, so that nothing refers to the user's file. */
  async importFromPath(raw: string): Promise<{ token: string; byteSize: number; fileName: string }> {
    const { normalized: source } = normalizePastedPath(raw);
    if (source === '') throw new RangeError('The audio path is not allowed.');
    // Lower case makes `Take.WAV` match `.wav`. The type is judged by name alone; the content
    // isn't looked at.
    const extension = extname(source).toLowerCase();
    if (!PLAYGROUND_AUDIO_EXTENSIONS.has(extension))
      throw new RangeError(`Unsupported audio file type "${extension || '(none)'}".`);
    const found = await stat(source);
    // `stat` follows links, so a link to a file passes, while a folder is refused even if its name
    // ends in `.wav`.
    if (!found.isFile()) throw new RangeError('The audio path is not allowed.');
    if (found.size === 0) throw new RangeError('The audio file is empty.');
    if (found.size > MAX_PLAYGROUND_AUDIO_BYTES) throw new RangeError(TOO_LARGE);
    const { token, path } = await this.#place(extension);
    await copyFile(source, path);
    // `.mp3` is the exception, as its media type is `audio/mpeg`; the others take their extension,
    // so `.flac` gives `audio/flac`.
    const mimeType = extension === '.mp3' ? 'audio/mpeg' : `audio/${extension.slice(1)}`;
    this.#audio.set(token, { path, byteSize: found.size, mimeType });
    return { token, byteSize: found.size, fileName: basename(source) };
  }

  async read(token: string): Promise<{ bytes: Uint8Array; mimeType: string }> {
    const { path, mimeType } = this.resolve(token);
    return { bytes: await readFile(path), mimeType };
  }

  /**
   * Gives the stored entry itself, so callers must not change it. The file belongs to the store
   * and goes with `discard` or `dispose`.
   */
  resolve(token: string): PlaygroundAudio {
    const audio = this.#audio.get(token);
    if (!audio) throw new Error('The playground audio is no longer available. Record or import it again.');
    return audio;
  }

  async discard(token: string): Promise<void> {
    const audio = this.#audio.get(token);
    // The token stops working before the file is removed. An unknown or already discarded token
    // does nothing, and a failed removal isn't reported.
    this.#audio.delete(token);
    if (audio) await rm(audio.path, { force: true }).catch(() => undefined);
  }

  async dispose(): Promise<void> {
    this.#audio.clear();
    // If no audio was ever placed, or the folder couldn't be made, there is nothing to remove.
    const folder = await this.#folder?.catch(() => undefined);
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }

  async #place(extension: string): Promise<{ token: string; path: string }> {
    // A folder of its own: in a fixed one other users of the machine could lay links.
    this.#folder ??= mkdtemp(join(tmpdir(), `${APP_SLUG}-speech-playground-`));
    // The token is also part of the file name, which keeps names in the shared folder apart.
    const token = randomUUID();
    return { token, path: join(await this.#folder, `playground-${token}${extension}`) };
  }
}
