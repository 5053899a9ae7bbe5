/*
 * Translates the browser's own download into the shape that extensions receive, and types the
 * events and commands that refer to it by a numeric id. The caller supplies that id, as the
 * download's own isn't used here.
 */
import type { BrowserDownload } from '../../../lib/types/browser/browser-chrome.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';

export type ExtensionDownloadItem = ReturnType<typeof extensionDownloadItem>;

export interface ExtensionDownloadEvent extends BrowserJar {
  readonly name: 'onCreated' | 'onDeterminingFilename' | 'onChanged' | 'onErased';
  readonly id: number;
  readonly item: ExtensionDownloadItem;
}

export interface ExtensionDownloadCommand {
  readonly method: 'cancel' | 'pause' | 'resume' | 'erase';
  readonly id: number;
}

/**
 * Two states share 'interrupted', so only the error code below tells a cancelled download from a
 * broken one.
 */
const STATES = {
  progressing: 'in_progress',
  completed: 'complete',
  cancelled: 'interrupted',
  interrupted: 'interrupted',
} as const;
const ERRORS = { progressing: '', completed: '', cancelled: 'USER_CANCELED', interrupted: 'NETWORK_FAILED' } as const;

/** A download as the extensions' own interface describes it. */
export function extensionDownloadItem(download: BrowserDownload, id: number) {
  // `fileSize` stays 0 until completion and then repeats the received bytes, not the announced
  // total.
  const { url, state, savePath, receivedBytes } = download;
  return {
    id,
    url,
    finalUrl: url,
    filename: savePath,
    mime: download.mimeType,
    startTime: new Date(download.startedAt).toISOString(),
    state: STATES[state],
    paused: download.paused,
    error: ERRORS[state],
    canResume: download.resumable,
    bytesReceived: receivedBytes,
    totalBytes: download.totalBytes,
    fileSize: state === 'completed' ? receivedBytes : 0,
    danger: 'safe',
    exists: state === 'completed' && savePath !== '',
  };
}
