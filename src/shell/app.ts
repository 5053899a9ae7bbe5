import type { Screens } from './display.ts';
import type { Unsubscribe, VetoableEvent } from './event.ts';

export interface AppPaths {
  /** Where the program's own files lie. */
  readonly app: string;
  /** The browser's profile; also holds the single-instance socket. */
  readonly profile: string;
  /** The built pages: the documents that windows show. */
  readonly pages: string;
}

/** What one start of the program was asked to do. */
export interface Launch {
  readonly argv: readonly string[];
  readonly cwd: string;
  /** Whether its user can see windows. */
  readonly hasDisplay?: boolean;
  /** Where its user wants to see one. */
  readonly screens?: Screens;
  /** Of the program that was started. */
  readonly version?: string;
}

export interface BrowserLoss {
  readonly reason: string;
  /** True once the browser runs again and its windows are open again; false when the shell has given up. */
  readonly recovered: boolean;
}

export interface App {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  /** Starts the browser. Listeners, handlers and the single-instance lock belong before it. */
  start(): Promise<void>;
  /** True for the first process on this profile; otherwise `launch` was handed to that process. */
  requestSingleInstanceLock(launch: Launch): Promise<boolean>;
  onSecondInstance(listener: (launch: Launch) => void): Unsubscribe;
  /**
   * Runs when somebody starts the program once more, with whether they can't see this process: ends it, or answers false. The other
   * one waits for its end.
   */
  makeWayBy(end: (isUnseen: boolean) => boolean): void;
  /** Name and version of what draws the windows; undefined while nothing does. */
  engineVersion(): Promise<string | undefined>;
  /** Raised by every `quit()`, before any window is asked to close. */
  onBeforeQuit(listener: (event: VetoableEvent) => void): Unsubscribe;
  onBrowserLost(listener: (loss: BrowserLoss) => void): Unsubscribe;
  /** Asks the listeners, then closes the windows one by one; a refusal of either ends the attempt. */
  quit(): void;
  /** Ends the process at once and asks nobody. */
  exit(code?: number): void;
}
