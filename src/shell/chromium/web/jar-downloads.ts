/*
 * Follows the downloads of one browser process and turns engine events into download objects. The
 * constructor tells the engine to store files under their guid and subscribes to its events. A
 * download's beginning creates an object with headers remembered from the response, and progress
 * events reach it by guid until it is done. Pausing, resuming and finding the cause of a failure
 * go through the process's helper and its downloads API.
 */
import { join } from 'node:path';
import type { Dialogs } from '../../dialogs.ts';
import { Signal } from '../../signal.ts';
import { DownloadBase } from '../../web/download-base.ts';
import type { Download, DownloadSource } from '../../web/web.ts';
import type { Events, Header } from '../devtools-protocol.ts';
import type { JarProcess } from './jar-process.ts';

const REMEMBERED_RESPONSES = 20;

/** The downloads of one run of a session's process, which gathers each in a file named by its number. */
export class JarDownloads {
  readonly began = new Signal<{ readonly download: Download; readonly frameId: string }>();
  readonly ended = new Signal();
  readonly #process: JarProcess;
  readonly #folder: string;
  readonly #dialogs: Dialogs;
  readonly #running = new Map<string, EngineDownload>();
  /** The engine tells no headers with a download. */
  readonly #responses = new Map<string, readonly Header[]>();

  constructor(process: JarProcess, folder: string, dialogs: Dialogs) {
    this.#process = process;
    this.#folder = folder;
    this.#dialogs = dialogs;
    const { root } = process;
    root.tell('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true });
    root.on('Browser.downloadWillBegin', (event) => this.#begin(event));
    root.on('Browser.downloadProgress', (event) => this.#running.get(event.guid)?.hear(event));
    // No more progress can come from a process that has ended, so whatever is still running is
    // told so.
    void process.browser.ended.then(() => this.#running.forEach((download) => download.lose()));
  }

  get isBusy(): boolean {
    return this.#running.size > 0;
  }

  noteResponse(url: string, headers: readonly Header[]): void {
    // A Map keeps the order of insertion, so deleting first moves a repeated URL to the newest
    // place. The 21st distinct URL pushes out the oldest.
    this.#responses.delete(url);
    this.#responses.set(url, headers);
    const [oldest = ''] = this.#responses.keys();
    if (this.#responses.size > REMEMBERED_RESPONSES) this.#responses.delete(oldest);
  }

  #begin({ guid, url, frameId, suggestedFilename }: Events['Browser.downloadWillBegin']): void {
    // A second announcement of the same guid must not replace the object that is already running.
    if (this.#running.has(guid)) return;
    const headers = this.#responses.get(url) ?? [];
    // The type is cut at its parameters: 'text/html; charset=utf-8' becomes 'text/html'. Without
    // remembered headers these fields stay empty.
    const source = {
      urlChain: [url],
      mimeType: headerValue(headers, 'content-type').replace(/;.*/, ''),
      eTag: headerValue(headers, 'etag'),
      lastModified: headerValue(headers, 'last-modified'),
    };
    const engine = { process: this.#process, guid, file: join(this.#folder, guid) };
    const download = new EngineDownload(source, suggestedFilename, this.#dialogs, engine);
    // Entered before `began` is emitted, so listeners already find the process busy; the cleanup
    // is also in place if one of them ends the download.
    this.#running.set(guid, download);
    download.onDone(() => {
      this.#running.delete(guid);
      this.ended.emit();
    });
    this.began.emit({ download, frameId });
    if (!download.isWanted) download.cancel();
  }
}

/**
 * The wanted name must be in lower case, since only the header's own name is lowered. The first
 * match counts.
 */
export const headerValue = (headers: readonly Header[], wanted: string): string =>
  headers.find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';

interface EngineTransfer {
  readonly process: JarProcess;
  readonly guid: string;
  readonly file: string;
}

class EngineDownload extends DownloadBase implements Download {
  readonly #transfer: EngineTransfer;
  /**
   * Set as soon as the engine reports completion. From then on the file has its final name,
   * pausing does nothing and the loss of the process no longer interrupts it.
   */
  #isWhole = false;

  constructor(source: DownloadSource, suggestedName: string, dialogs: Dialogs, transfer: EngineTransfer) {
    super(source, suggestedName, dialogs);
    this.#transfer = transfer;
  }

  get partialPath(): string {
    // Chromium adds this ending to a file while it is still being written.
    return this.#isWhole ? this.#transfer.file : `${this.#transfer.file}.crdownload`;
  }

  pause(): Promise<void> {
    return this.#steer('pause');
  }

  resume(): Promise<void> {
    return this.#steer('resume');
  }

  hear({ state, receivedBytes, totalBytes }: Events['Browser.downloadProgress']): void {
    // The engine has one word for a broken transfer and a cancelled one, and ours have ended before.
    if (state === 'canceled') return void this.#interrupt();
    this.advance(receivedBytes, totalBytes);
    // Progress is noted first, so the final byte counts are in before completion; a repeated
    // 'completed' goes no further.
    if (state !== 'completed' || this.#isWhole) return;
    this.#isWhole = true;
    void this.complete(this.#transfer.file);
  }

  lose(): void {
    if (!this.#isWhole) this.end('interrupted');
  }

  protected abandon(): void {
    this.#transfer.process.root.tell('Browser.cancelDownload', { guid: this.#transfer.guid });
  }

  async #steer(command: 'pause' | 'resume'): Promise<void> {
    if (this.state !== 'progressing' || this.#isWhole) return;
    const item = await this.#find();
    if (!item) throw new Error('The download has not begun yet');
    const helper = await this.#transfer.process.helper;
    await helper.call(`downloads.${command}`, item.id);
    // Set only after the helper's call has succeeded, so a failed one leaves the state as it was.
    this.setPaused(command === 'pause');
  }

  async #interrupt(): Promise<void> {
    // Asks for the cause, because a full disk is reported as an error of its own. If the lookup
    // fails, it counts as a plain interruption.
    const item = await this.#find().catch(() => undefined);
    if (item?.error === 'FILE_NO_SPACE') this.fail(new Error('ENOSPC: no space left on device, write'));
    else this.end('interrupted');
  }

  /**
   * The guid is part of the file's name on disk, so searching by name finds the helper's numeric
   * id. Gives undefined when nothing matches.
   */
  async #find(): Promise<{ readonly id: number; readonly error?: string } | undefined> {
    const helper = await this.#transfer.process.helper;
    const [item] = await helper.call<{ id: number; error?: string }[]>('downloads.search', {
      filenameRegex: this.#transfer.guid,
    });
    return item;
  }
}
