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

/** What an install that waits is waiting for. */
export interface UpdateWaiting {
  threads: number;
  downloads: number;
  speech: number;
  /** Pieces of work on films, as exports are. */
  films: number;
  /** Commands that run in terminals. */
  commands: number;
  /** Files that the window has not saved. */
  files: number;
}

/** The same in detail, for the question whether to stop it all. */
export interface UpdateBlockers {
  version: string;
  /** The person has asked for the install: it begins as soon as nothing is left. */
  asked: boolean;
  activeCount: number;
  projects: UpdateBlockingProject[];
  speech: { phase: 'recording' | 'transcribing' } | null;
  downloads: unknown[];
  localAiDownloads: unknown[];
  films: number;
  commands: string[];
  files: string[];
}

export interface UpdateBlockingProject {
  projectId: string;
  projectName: string;
  threadCount: number;
  threads: { threadId: string; title: string; status: string }[];
}

/** The release notes of the running build. */
export interface Changelog {
  tag: string;
  publishedAt: string;
  /** Markdown. */
  notes: string;
}
