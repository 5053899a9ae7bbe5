import { realpath, stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { pathOfFileUrl } from '../../lib/file-url.ts';
import type { OpenedPath } from '../../lib/types/project.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';

const MAX_PENDING_PATHS = 64;
const MAX_GRANTED_PATHS = 1024;

/**
 * The paths behind the program on a command line, once each, as they are meant in the folder where it was typed. Some
 * panels and launchers hand over `file:` addresses.
 */
export function parseOpenedPathArguments(argv: readonly string[], folder: string): string[] {
  const paths = argv.slice(2).filter((argument) => argument !== '' && !argument.startsWith('-'));
  return [...new Set(paths.map((path) => resolve(folder, pathOfFileUrl(path) ?? path)))];
}

/** Null for what is neither a folder nor a regular file, or is gone. */
export async function classifyOpenedPath(rawPath: unknown): Promise<OpenedPath | null> {
  if (typeof rawPath !== 'string' || rawPath === '' || rawPath.includes('\0')) return null;
  try {
    const path = await realpath(rawPath);
    const info = await stat(path);
    if (!info.isDirectory() && !info.isFile()) return null;
    return { path, kind: info.isDirectory() ? 'directory' : 'file', name: basename(path) };
  } catch {
    return null;
  }
}

/** Keeps the folders and files that the operating system hands to the app until a page takes them. */
export class OpenWithService {
  readonly #listeners = new Set<(paths: readonly OpenedPath[]) => void>();
  readonly #granted = new Map<string, OpenedPath>();
  readonly #log: Log;
  #pending: OpenedPath[] = [];
  #ingested: Promise<void> = Promise.resolve();

  constructor(log: Log = Logger) {
    this.#log = log;
  }

  /** Batches are taken in one after the other, so that none misses what the one before it accepted. */
  ingest(rawPaths: readonly unknown[]): Promise<void> {
    this.#ingested = this.#ingested.then(() => this.#takeIn(rawPaths.slice(0, MAX_PENDING_PATHS)));
    return this.#ingested;
  }

  peek(): readonly OpenedPath[] {
    return this.#pending;
  }

  consumePending(): OpenedPath[] {
    const pending = this.#pending;
    this.#pending = [];
    return pending;
  }

  /** Everything accepted since the start: opening it was the user's own choice. */
  grantedPaths(): OpenedPath[] {
    return [...this.#granted.values()];
  }

  onPaths(listener: (paths: readonly OpenedPath[]) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async #takeIn(rawPaths: readonly unknown[]): Promise<void> {
    const accepted: OpenedPath[] = [];
    for (const rawPath of rawPaths) {
      const opened = await classifyOpenedPath(rawPath);
      if (!opened || this.#pending.some(({ path }) => path === opened.path)) continue;
      if (this.#pending.length >= MAX_PENDING_PATHS) break;
      this.#pending.push(opened);
      accepted.push(opened);
      if (!this.#granted.has(opened.path)) this.#grant(opened);
    }
    if (accepted.length === 0) return;
    for (const listener of this.#listeners) {
      try {
        listener(accepted);
      } catch (error) {
        this.#log.error('Open-path listener failed:', error);
      }
    }
  }

  #grant(opened: OpenedPath): void {
    this.#granted.set(opened.path, opened);
    const [oldest] = this.#granted.keys();
    if (this.#granted.size > MAX_GRANTED_PATHS && oldest !== undefined) this.#granted.delete(oldest);
  }
}
