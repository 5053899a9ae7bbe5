import { realpath } from 'node:fs/promises';
import { DirectoryPreviewServer } from './directory-preview-server.ts';

export interface PreviewRegistration {
  /** Ends in `/`. */
  url: string;
  /** Canonical. */
  root: string;
  port: number;
}

/** One server for each folder that is shown, until the app quits. */
export class DirectoryPreviewService {
  readonly #servers = new Map<string, DirectoryPreviewServer>();

  async open(directory: string): Promise<PreviewRegistration> {
    const root = await realpath(directory);
    const server = this.#servers.get(root) ?? new DirectoryPreviewServer(root);
    this.#servers.set(root, server);
    return { ...(await server.start()), root };
  }

  async dispose(): Promise<void> {
    const servers = [...this.#servers.values()];
    this.#servers.clear();
    await Promise.all(servers.map((server) => server.dispose()));
  }
}
