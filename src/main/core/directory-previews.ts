import type { Hook } from '../base/hook.ts';

export interface PreviewRegistration {
  /** Ends in `/`. */
  url: string;
  /** Canonical. */
  root: string;
  port: number;
}

/** Serves folders to browsers on this computer, each at an origin of its own. */
export interface DirectoryPreviews {
  /** Something in the folder behind the origin was written: pages that show it are out of date. */
  readonly changed: Pick<Hook<[origin: string]>, 'add'>;
  /** At which port a folder was served before the app was started anew: pages that showed it find it there again. */
  formerPort: (root: string) => number | undefined;
  /** The folder's running server, or a new one, which takes the port if it is free. */
  open(directory: string, options?: { port?: number | null }): Promise<PreviewRegistration>;
  /** Of a folder that is served already, by its canonical path. */
  registrationFor(root: string): PreviewRegistration | undefined;
  /** The canonical folder behind an origin. */
  rootForOrigin(origin: string): string | undefined;
  /** What the app writes to these files next, open pages were told already: they are not out of date. */
  expectWrites(root: string, paths: readonly string[]): void;
  /** The folder has moved; the servers of it and of those in it go on at the same origins. */
  relocate(from: string, to: string): Promise<void>;
}
