/** Only what pages can't put there themselves. */
export interface Clipboard {
  /** Files that a file manager can paste, and a text for every other program. */
  writeFiles(paths: readonly string[], text: string): Promise<void>;
}
