/** Only what pages can't do with it themselves. */
export interface Clipboard {
  /** Files that a file manager can paste, and a text for every other program. */
  writeFiles(paths: readonly string[], text: string): Promise<void>;
  /** For a text that no page may see. */
  writeText(text: string): Promise<void>;
  /** The copied picture as PNG; nothing when something else was copied. */
  readImage(): Promise<Uint8Array | undefined>;
}
