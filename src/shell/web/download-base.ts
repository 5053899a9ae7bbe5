/*
 * Keeps the state of a download and brings its finished file into place, while subclasses fetch
 * the bytes. A subclass reports through `advance`, then calls `complete` with the file that holds
 * everything, or `fail`. Where the file goes is settled separately by `saveTo` or
 * `askWhereToSave`, and `complete` waits for that answer. Every way out passes through `end`,
 * which leaves `progressing` once and for all, so later calls change no state.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import type { Dialogs } from '../dialogs.ts';
import { Signal } from '../signal.ts';
import type { DownloadSource, DownloadState } from './download.ts';

const SPEED_SPAN_MS = 500;

/** What a download is and raises, whatever fetches its bytes. */
export abstract class DownloadBase implements DownloadSource {
  readonly url: string;
  readonly urlChain: readonly string[];
  suggestedName: string;
  mimeType: string;
  eTag: string;
  lastModified: string;
  savePath = '';
  /**
   * Replaceable by the owner; as it stands, the path is taken unchanged.
   */
  freePath = (savePath: string): string => savePath;
  receivedBytes = 0;
  totalBytes = 0;
  bytesPerSecond = 0;
  paused = false;
  state: DownloadState = 'progressing';
  failure = '';
  protected readonly progress = new Signal();
  readonly #done = new Signal<Exclude<DownloadState, 'progressing'>>();
  readonly onProgress = this.progress.subscribe;
  readonly onDone = this.#done.subscribe;
  readonly #dialogs: Pick<Dialogs, 'showSave'>;
  /**
   * Undefined until somebody wants the download; settles when the path is known or the choice was
   * cancelled.
   */
  #place: Promise<unknown> | undefined;
  #replaces = false;
  #measured: { at: number; bytes: number } | undefined;

  constructor(source: DownloadSource, suggestedName: string, dialogs: Pick<Dialogs, 'showSave'>) {
    this.url = source.urlChain.at(-1) ?? '';
    this.urlChain = source.urlChain;
    this.mimeType = source.mimeType;
    this.eTag = source.eTag;
    this.lastModified = source.lastModified;
    this.suggestedName = suggestedName;
    this.#dialogs = dialogs;
  }

  abstract readonly partialPath: string;
  /** Ends the transfer and removes its bytes. */
  protected abstract abandon(): void;

  /**
   * True as soon as the question is put, not only when it is answered.
   */
  get isWanted(): boolean {
    return this.#place !== undefined;
  }

  saveTo(path: string): void {
    this.savePath = path;
    this.#place = Promise.resolve();
  }

  askWhereToSave(options: { readonly title: string; readonly defaultPath: string }): void {
    this.#place = this.#dialogs.showSave(options).then(
      (path) => {
        if (path === null) return this.cancel();
        this.savePath = path;
        // Remembers that the person picked an existing file, so `complete` puts the download there
        // instead of asking `freePath` for another name.
        this.#replaces = existsSync(path);
        this.progress.emit();
      },
      () => this.cancel(),
    );
  }

  cancel(): void {
    if (this.state !== 'progressing') return;
    this.abandon();
    this.end('cancelled');
  }

  advance(receivedBytes: number, totalBytes: number): void {
    if (this.state !== 'progressing') return;
    const now = { at: performance.now(), bytes: receivedBytes };
    const before = (this.#measured ??= now);
    if (now.at - before.at >= SPEED_SPAN_MS) {
      // With 100,000 bytes at 1,000 ms and 400,000 at 1,600 ms this gives 300,000 * 1000 / 600 =
      // 500,000 bytes a second. The first report only sets the starting point. A count that falls
      // gives 0 rather than a negative speed.
      this.bytesPerSecond = Math.max(0, Math.round(((now.bytes - before.bytes) * 1000) / (now.at - before.at)));
      this.#measured = now;
    }
    this.receivedBytes = receivedBytes;
    this.totalBytes = totalBytes;
    this.progress.emit();
  }

  /** All bytes lie in this file. */
  async complete(file: string): Promise<void> {
    // The bytes may all be here before the person has chosen a place. If the choice was to cancel,
    // the state has changed by now and the move is skipped.
    await this.#place;
    try {
      if (this.state === 'progressing') {
        if (!this.#replaces) this.savePath = this.freePath(this.savePath);
        await mkdir(dirname(this.savePath), { recursive: true });
        await rename(file, this.savePath).catch(() => this.#copyWhole(file));
      }
      // Removes what a copy or a cancelled download leaves behind. After a rename the file is
      // already gone, which `force` accepts.
      if (file !== this.savePath) await rm(file, { force: true });
      this.end('completed');
    } catch (error) {
      this.fail(error);
    }
  }

  /** Only what the system says is told; a connection breaks for many reasons. */
  protected fail(error: unknown): void {
    // Set before `end`, so that listeners of `onDone` can read it.
    this.failure = failureInWords(errorText(error)) ?? '';
    this.end('interrupted');
  }

  /** Another file system takes a copy only, and may be full before its end. */
  async #copyWhole(file: string): Promise<void> {
    // Other browsers keep half of the same file in one named after it.
    const copy = join(dirname(this.savePath), `.${randomUUID()}.part`);
    // The copy is made in the target folder, so the final rename stays within one file system and
    // `savePath` never holds half a file.
    try {
      await copyFile(file, copy);
      await rename(copy, this.savePath);
    } finally {
      await rm(copy, { force: true });
    }
  }

  end(state: Exclude<DownloadState, 'progressing'>): void {
    // The first ending wins: `complete` may still arrive here after a cancellation, and then
    // nothing is raised again.
    if (this.state !== 'progressing') return;
    this.state = state;
    this.paused = false;
    this.bytesPerSecond = 0;
    this.#done.emit(state);
  }

  protected setPaused(paused: boolean): void {
    if (this.state !== 'progressing') return;
    this.paused = paused;
    this.bytesPerSecond = 0;
    // Forgets the last measurement, or the length of the pause would count as transfer time and
    // press down the first speed after it.
    this.#measured = undefined;
    this.progress.emit();
  }
}
