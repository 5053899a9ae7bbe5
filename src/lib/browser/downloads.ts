/*
 * Turns a download's state into its status line and into the actions offered for it, with a label
 * for each action. Both functions go by the state together with the paused and resumable flags,
 * and the order of their tests decides which wins.
 */
import { size } from '../sizes.ts';
import type { BrowserDownload, BrowserDownloadAction } from '../types/browser/browser-chrome.ts';

export function downloadStatusLabel(download: BrowserDownload): string {
  const { state, paused, resumable, receivedBytes, totalBytes, speedBytes } = download;
  const percent = `${Math.round(download.progress)}%`;
  // A total of 0 falls back to the bytes received.
  if (state === 'completed') return `Completed - ${size(totalBytes || receivedBytes)}`;
  if (state === 'cancelled') return 'Cancelled';
  // This comes before the test for an interruption, so a download that is both reads as paused.
  if (paused) return `Paused - ${totalBytes > 0 ? `${percent} of ${size(totalBytes)}` : size(receivedBytes)}`;
  if (state === 'interrupted') return `Interrupted - ${resumable ? `${percent} kept, resumable` : size(receivedBytes)}`;
  return `Downloading - ${percent} (${size(speedBytes)}/s)`;
}

export const DOWNLOAD_ACTION_LABELS: Readonly<Record<BrowserDownloadAction, string>> = {
  pause: 'Pause',
  resume: 'Resume',
  retry: 'Start over',
  cancel: 'Cancel',
  open: 'Open',
  reveal: 'Show in folder',
  remove: 'Remove from list',
};

export function downloadActions({ state, paused, resumable, savePath }: BrowserDownload): BrowserDownloadAction[] {
  // A download under way returns here, so it cannot be removed from the list before it is
  // cancelled or ends.
  if (state === 'progressing') return [paused ? 'resume' : 'pause', 'cancel'];
  const actions: BrowserDownloadAction[] = [];
  if (state === 'completed' && savePath) actions.push('open');
  if (state === 'interrupted' && resumable) actions.push('resume');
  // An interrupted, resumable download with a path gets resume, retry, reveal and remove, in that
  // order.
  if (state !== 'completed') actions.push('retry');
  if (savePath) actions.push('reveal');
  return [...actions, 'remove'];
}
