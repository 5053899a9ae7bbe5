import type { App, AppPaths } from './app.ts';
import type { Clipboard } from './clipboard.ts';
import type { Dialogs } from './dialogs.ts';
import type { Ipc } from './ipc.ts';
import type { Protocol } from './protocol.ts';
import type { GlobalShortcuts, Screens } from './screens.ts';
import type { UtilityProcesses } from './utility-process.ts';
import type { Web, WebOptions } from './web/web.ts';
import type { Windows } from './windows.ts';

export * from './app.ts';
export * from './clipboard.ts';
export * from './dialogs.ts';
export * from './event.ts';
export * from './ipc.ts';
export * from './page-contents.ts';
export * from './protocol.ts';
export type * from './screens.ts';
export * from './utility-process.ts';
export type * from './web/web.ts';
export * from './windows.ts';

/** The desktop as the program sees it: windows with pages in them, dialogs, processes. */
export interface Shell {
  readonly app: App;
  readonly windows: Windows;
  readonly ipc: Ipc;
  readonly protocol: Protocol;
  readonly dialogs: Dialogs;
  readonly utilityProcess: UtilityProcesses;
  /** Absent where windows are drawn off screen, or the desktop has no clipboard for programs. */
  readonly clipboard?: Clipboard;
  /** Absent where a program cannot see what others show. */
  readonly screens?: Screens;
  readonly shortcuts?: GlobalShortcuts;
  /** Once, after the start. Loads the code for pages of the web, and starts no process yet. */
  openWeb(options: WebOptions): Promise<Web>;
}

export interface ShellOptions {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  /** The profiles of other instances on the same data, which run on one machine at a time. */
  readonly siblings?: readonly string[];
  /** The browser program; otherwise the first known one on PATH. */
  readonly browser?: string;
  /** Taken instead of one on PATH, as long as it can be run. */
  readonly preferredBrowser?: string;
  /** The preferred one failed, and another draws the windows. */
  readonly onPreferredBrowserFailed?: (error: unknown) => void;
  readonly browserFlags?: readonly string[];
  /** Draw windows off screen; otherwise only where there is no display. */
  readonly headless?: boolean;
  /** A JSON file with an array of answers that dialogs give, one after the other, instead of appearing. */
  readonly dialogAnswers?: string;
  /** How `exit` ends the process; `process.exit` when left out. */
  readonly endProcess?: (code: number) => void;
}

export { createDialogs } from './native-dialogs.ts';
export { placeProfile } from './chromium/confined-profile.ts';
export { tryBrowser } from './chromium/try-browser.ts';
export { BrowserMissingError } from './chromium/browser-program.ts';
/** Starts nothing yet: `app.start()` starts the browser. */
export { createChromiumShell as createShell } from './chromium/shell.ts';
