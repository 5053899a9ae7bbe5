import type { UpdateInfo } from './update-files.ts';

export type UpdateReport =
  | { kind: 'checking' }
  | { kind: 'available'; info: UpdateInfo }
  | { kind: 'none' }
  | { kind: 'progress'; percent: number }
  | { kind: 'downloaded'; info: UpdateInfo }
  | { kind: 'error'; error: Error & { code?: unknown } };

/** What replaces the installed app by another version; each system has its own way. */
export interface UpdateClient {
  /** Whether this installation can be replaced at all. */
  readonly canUpdate: boolean;
  /** The channel of the next check. */
  nightly: boolean;
  /** Hears of everything that happens, in order. */
  onReport: ((report: UpdateReport) => void) | undefined;
  /** Fails when the feed can't be read. */
  check(): Promise<void>;
  /** Why this installation can't be replaced at present; asked before anything is loaded. */
  findObstacle?(): Promise<string | undefined>;
  /** Takes the file that lies ready, once its digest has been proven. */
  download(): Promise<void>;
  /** Ends the app and starts the new version. What prevents that is reported. */
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void;
  /** Prepares the new version, so that it takes the old one's place whenever the app ends. Fails where it can't. */
  installOnQuit?(): Promise<void>;
  /** Whether a new version takes the old one's place when the app ends. */
  readonly installsOnQuit?: boolean;
  /** The app goes on after all. */
  abandonInstall?(): void;
  /** On macOS: has the system fetch the verified file from this process once more. */
  transferAgain?(): Promise<void>;
}
