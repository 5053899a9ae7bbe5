import type { Work } from './work.ts';

export type UpdaterState = 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'waiting' | 'error';

export interface UpdaterStatus {
  /** False in a source tree, and in a build that names no releases. */
  canAutoUpdate: boolean;
  state: UpdaterState;
  currentVersion: string;
  availableVersion?: string;
  /** In whole percent; 100 only once the download is complete. */
  downloadProgress?: number;
  /** Why a downloaded update is held back. */
  blockedReason?: string;
  /** A failed install can be tried again without another download. */
  installRetryable?: boolean;
  errorMessage?: string;
}

/** For the question whether to stop what an install waits for. */
export interface UpdateBlockers {
  version: string;
  /** The person has asked for the install: it begins as soon as nothing is left. */
  asked: boolean;
  work: Work[];
}

/** The release notes of the running build. */
export interface Changelog {
  tag: string;
  publishedAt: string;
  /** Markdown. */
  notes: string;
}
