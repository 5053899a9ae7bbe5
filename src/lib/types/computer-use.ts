/** Where an installation of the driver was found. */
export type CuaInstallationSource = 'environment' | 'canonical' | 'application' | 'homebrew' | 'path';

/** One executable of the computer-use driver, however many paths lead to it. */
export interface CuaDriverInstallation {
  /** The one to show. */
  path: string;
  /** With every link resolved; this is what runs. */
  realPath: string;
  aliases: string[];
  source: CuaInstallationSource;
  /** Absent when it did not say. */
  version?: string;
  compatible: boolean;
  /** Inside a signed macOS application. */
  appBundle: boolean;
  /** The one that is used. */
  selected: boolean;
}

/** `unknown` until something that may know it was asked; only macOS has such permissions. */
export type CuaPermissionStatus = 'granted' | 'missing' | 'unknown' | 'not_required';

export interface CuaDownload {
  url: string;
  label: string;
  name?: string;
}

/** Whether agents can operate other programs, and what is missing for it. */
export interface CuaBridgeStatus {
  /** The user's switch. */
  enabled: boolean;
  targetVersion: string;
  supportedVersionRange: string;
  platform: 'macos' | 'windows' | 'linux' | 'unsupported';
  architecture: 'arm64' | 'x64' | 'unsupported';
  downloadLabel: string;
  downloadName?: string;
  installUrl: string;
  documentationUrl: string;
  updateUrl: string;
  permissionsUrl: string;
  repositoryUrl: string;
  installed: boolean;
  compatible: boolean;
  ready: boolean;
  mcpAvailable: boolean;
  daemonRunning: boolean;
  /** The selected one first. */
  installations: CuaDriverInstallation[];
  permissionStatus: CuaPermissionStatus;
  binaryPath?: string;
  updateCommand?: string;
  version?: string;
  /** What keeps it from being ready. */
  detail?: string;
}

export interface CuaUpdateCheck {
  currentVersion: string;
  latestVersion: string;
  updateAvailable: boolean;
  /** The driver did not ask anew. */
  cached: boolean;
  channel?: string;
  checkedAt?: string;
  releaseNotesUrl?: string;
  installCommand?: string;
}

export type CuaUpdateProgress =
  | { state: 'updating'; detail: string }
  | { state: 'failed'; error: string }
  | { state: 'installed'; version?: string };

/** In pixels of the frame it belongs to. */
export interface PipCursor {
  visible: true;
  x: number;
  y: number;
}

/** One picture of the window that an agent operates. */
export interface PipFrame {
  pid: number;
  appName: string;
  windowId: number;
  dataUrl: string;
  width: number;
  height: number;
  timestamp: number;
  cursor?: PipCursor;
}

export interface PipState {
  active: boolean;
  pid?: number;
  threadId?: string;
}
