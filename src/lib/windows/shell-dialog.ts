/** What a dialog asks that the app draws itself, where the desktop has none. */
export type DialogQuestion = { title: string } & (MessageQuestion | FileQuestion);

export interface MessageQuestion {
  kind: 'message';
  message: string;
  detail?: string;
  buttons: readonly string[];
  defaultId: number;
  cancelId: number;
}

export interface FileQuestion {
  kind: 'file' | 'folder' | 'save';
  multiple: boolean;
  buttonLabel: string;
  /** Where to begin. */
  folder: string;
  /** The name to save under. */
  name: string;
  /** Endings of the files to show, without the dot; all of them when empty. */
  extensions: readonly string[];
}

export interface FolderListing {
  path: string;
  /** Null at the top. */
  parent: string | null;
  /** Folders first. */
  entries: readonly FolderEntry[];
}

export interface FolderEntry {
  name: string;
  path: string;
  folder: boolean;
}

/** A button's number, the chosen paths, or null when the person cancelled. */
export type DialogAnswer = number | readonly string[] | null;

/** What the page of a dialog may ask of the program. */
export interface DialogBridge {
  question(): Promise<DialogQuestion>;
  /** Fails with a sentence for what is no folder. */
  list(path: string): Promise<FolderListing>;
  /** Makes the window as high as its content. */
  fit(height: number): void;
  answer(answer: DialogAnswer): void;
}

export const DIALOG_CHANNELS = {
  question: 'shell-dialog:question',
  list: 'shell-dialog:list',
  fit: 'shell-dialog:fit',
  answer: 'shell-dialog:answer',
} as const;
