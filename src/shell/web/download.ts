import type { Unsubscribe } from '../event.ts';

export type DownloadState = 'progressing' | 'completed' | 'cancelled' | 'interrupted';

/** What is known of a file's origin, and needed to ask for the rest of it. */
export interface DownloadSource {
  /** With every redirect; the last one sent the file. */
  readonly urlChain: readonly string[];
  readonly mimeType: string;
  readonly eTag: string;
  readonly lastModified: string;
}

export interface UnfinishedDownload extends DownloadSource {
  readonly savePath: string;
  /** Holds the first bytes and receives the others; moved to `savePath` at the end. */
  readonly partialPath: string;
  /** 0 when unknown. */
  readonly totalBytes: number;
}

export interface Download extends DownloadSource {
  readonly url: string;
  /** As the site suggests it, so not to be trusted. */
  readonly suggestedName: string;
  /** Empty until it is known. Nothing is written there before the download is complete. */
  readonly savePath: string;
  /** Where the bytes gather. What has to outlast the session's process must be copied from here, while paused. */
  readonly partialPath: string;
  readonly receivedBytes: number;
  /** 0 when unknown. */
  readonly totalBytes: number;
  readonly bytesPerSecond: number;
  readonly paused: boolean;
  readonly state: DownloadState;
  /** Why it was interrupted, as a sentence; empty where the connection broke. */
  readonly failure: string;
  /** Answers where the whole file goes, unless the person has chosen to replace one: at its place may lie another by then. */
  freePath: (savePath: string) => string;
  /** A file that lies there is replaced if `freePath` does not know better. */
  saveTo(path: string): void;
  /** The transfer goes on while the person chooses; choosing nothing cancels it. */
  askWhereToSave(options: { readonly title: string; readonly defaultPath: string }): void;
  pause(): Promise<void>;
  resume(): Promise<void>;
  cancel(): void;
  onProgress(listener: () => void): Unsubscribe;
  /** Once. A completed download lies at its `savePath` by then. */
  onDone(listener: (state: Exclude<DownloadState, 'progressing'>) => void): Unsubscribe;
}
