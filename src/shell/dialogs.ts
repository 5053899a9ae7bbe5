import type { AppWindow } from './windows.ts';

export interface FileFilter {
  readonly name: string;
  /** Without the dot; `*` for every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialogOptions {
  readonly title: string;
  readonly choose: 'file' | 'folder';
  readonly multiple?: boolean;
  readonly buttonLabel?: string;
  /** The folder to begin in. */
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
  readonly parent?: AppWindow;
}

export interface SaveDialogOptions {
  readonly title: string;
  readonly buttonLabel?: string;
  /** A file name, or a whole path. */
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
  readonly parent?: AppWindow;
}

export interface MessageBoxOptions {
  readonly type?: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  /** "OK" when left out. */
  readonly buttons?: readonly string[];
  readonly defaultId?: number;
  /** The answer when the box is closed without a button; the last button when left out. */
  readonly cancelId?: number;
  /** Closes the box, which then answers `cancelId`. */
  readonly signal?: AbortSignal;
  readonly parent?: AppWindow;
}

/** Native dialogs; none of them needs the browser. Without a display they fail with `DialogUnavailableError`. */
export interface Dialogs {
  /** The chosen paths; null when the person cancelled. */
  showOpen(options: OpenDialogOptions): Promise<readonly string[] | null>;
  /** The chosen path; null when the person cancelled. */
  showSave(options: SaveDialogOptions): Promise<string | null>;
  /** The index of the pressed button. */
  showMessage(options: MessageBoxOptions): Promise<number>;
}

export class DialogUnavailableError extends Error {
  override readonly name = 'DialogUnavailableError';
}

export const globsOf = ({ extensions }: FileFilter): string[] =>
  extensions.map((each) => (each === '*' ? '*' : `*.${each}`));

/** For files that are there: choosers tell capital letters from small ones, and cameras write `IMG_1.JPG`. */
export const inAnyCase = (glob: string): string =>
  glob.replaceAll(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
