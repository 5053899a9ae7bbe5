import { realpath } from 'node:fs/promises';
import { webOrigin } from '../../lib/browser/addresses.ts';
import type { DirectoryPreviews, PreviewRegistration } from '../core/directory-previews.ts';
import { DirectoryPreviewServer } from './directory-preview-server.ts';

/** One server for each folder that is shown, until the app quits. */
export class DirectoryPreviewService implements DirectoryPreviews {
  readonly #servers = new Map<string, DirectoryPreviewServer>();
  readonly #registrations = new Map<string, PreviewRegistration>();

  async open(directory: string): Promise<PreviewRegistration> {
    const root = await realpath(directory);
    const server = this.#servers.get(root) ?? new DirectoryPreviewServer(root);
    this.#servers.set(root, server);
    const registration = { ...(await server.start()), root };
    this.#registrations.set(root, registration);
    return registration;
  }

  registrationFor(root: string): PreviewRegistration | undefined {
    return this.#registrations.get(root);
  }

  rootForOrigin(origin: string): string | undefined {
    return [...this.#registrations.values()].find(({ url }) => webOrigin(url) === origin)?.root;
  }

  /** Ends the server of the old place; the new one gets its own when it is next shown. */
  async relocate(from: string): Promise<void> {
    const server = this.#servers.get(from);
    this.#servers.delete(from);
    this.#registrations.delete(from);
    await server?.dispose();
  }

  async dispose(): Promise<void> {
    const servers = [...this.#servers.values()];
    this.#servers.clear();
    this.#registrations.clear();
    await Promise.all(servers.map((server) => server.dispose()));
  }
}
