/*
 * Serves folders over HTTP, with one server for each canonical folder, and lists every listening
 * server as a service that can be stopped. `open` finds or adds the entry in `#served`, waits
 * until its server listens, and registers it once. Changes seen by a server come back through its
 * `onChange` and go out on `changed` with the server's origin. The key of an entry must match its
 * server's canonical root, so a relocation moves the server first and then the entry.
 */
import { realpath } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { webOrigin } from '../../lib/browser/addresses.ts';
import { formerPlace, isInside } from '../base/contained-path.ts';
import { Hook } from '../base/hook.ts';
import type { DirectoryPreviews, PreviewRegistration } from '../core/directory-previews.ts';
import { appServiceRegistry, type AppServiceRegistry } from '../system/app-service-registry.ts';
import { DirectoryPreviewServer, type PreviewEndpoint } from './directory-preview-server.ts';

interface Served {
  server: DirectoryPreviewServer;
  /** Once it listens. */
  endpoint?: PreviewEndpoint;
  serviceId?: string;
}

/** One server for each folder that is shown, until the app quits. */
export class DirectoryPreviewService implements DirectoryPreviews {
  readonly changed = new Hook<[origin: string]>('served folder changed');
  /**
   * Asked for a folder's port only when the folder is not served yet and the caller gave none.
   * Whoever remembers ports replaces it.
   */
  formerPort: DirectoryPreviews['formerPort'] = () => undefined;
  readonly #services: Pick<AppServiceRegistry, 'register' | 'unregister'>;
  /** By canonical folder. */
  readonly #served = new Map<string, Served>();

  constructor(services: Pick<AppServiceRegistry, 'register' | 'unregister'> = appServiceRegistry) {
    this.#services = services;
  }

  async open(directory: string, { port }: { port?: number | null } = {}): Promise<PreviewRegistration> {
    const root = await realpath(directory);
    // Nothing is awaited between the lookup and `#add`, so two calls at once for one folder share
    // an entry. Both wait for `start`, and the first to go on sets the endpoint and registers it.
    const served = this.#served.get(root) ?? this.#add(root, port ?? this.formerPort(root));
    const endpoint = await served.server.start();
    if (!served.endpoint) {
      served.endpoint = endpoint;
      this.#register(served);
    }
    return { ...endpoint, root: served.server.canonicalRoot };
  }

  /**
   * The root must be canonical already, since it is looked up as it stands. Gives undefined too
   * while the server is not listening yet.
   */
  registrationFor(root: string): PreviewRegistration | undefined {
    const endpoint = this.#served.get(root)?.endpoint;
    return endpoint && { ...endpoint, root };
  }

  rootForOrigin(origin: string): string | undefined {
    return this.#served.entries().find(([, { endpoint }]) => endpoint && webOrigin(endpoint.url) === origin)?.[0];
  }

  expectWrites(root: string, paths: readonly string[]): void {
    this.#served.get(root)?.server.expectWrites(paths);
  }

  async relocate(former: string, to: string): Promise<void> {
    const from = await formerPlace(former);
    // `Promise.all` draws this lazy iterator to its end before any `#move` gets past its first
    // await, so the map does not change while it is walked. With `/p/shop` moved to `/p/store`,
    // the root `/p/shop/parts` goes to `/p/store/parts`.
    const moves = this.#served.entries().flatMap(([root, served]): Promise<unknown>[] => {
      if (!isInside(from, root)) return [];
      const move = this.#move(root, served, join(to, relative(from, root)));
      // A folder in it may have been deleted long before. Its page says so itself.
      return [root === from ? move : succeeds(move)];
    });
    await Promise.all(moves);
  }

  async dispose(): Promise<void> {
    const all = [...this.#served.values()];
    this.#served.clear();
    await Promise.all(all.map((served) => this.#end(served)));
  }

  async #move(from: string, served: Served, to: string): Promise<void> {
    // If this throws, the map is still untouched and the folder stays known under its old root.
    await served.server.relocate(to);
    const root = served.server.canonicalRoot;
    const former = this.#served.get(root);
    this.#served.delete(from);
    this.#served.set(root, served);
    this.#register(served);
    // Another server may have stood at the destination; the moved one takes its place. Without the
    // second test, a move to the same root would end the very server that was moved.
    if (former && former !== served) await this.#end(former);
  }

  #add(root: string, port: number | null | undefined): Served {
    const served: Served = {
      server: new DirectoryPreviewServer(root, {
        port,
        onChange: () => {
          // The endpoint is read when a change comes, as it is not known yet when the server is
          // made.
          const origin = webOrigin(served.endpoint?.url ?? '');
          if (origin !== null) void this.changed.run(origin);
        },
      }),
    };
    this.#served.set(root, served);
    return served;
  }

  /** Also anew, when its folder has moved. */
  #register(served: Served): void {
    const { server, endpoint, serviceId } = served;
    if (!endpoint) return;
    const root = server.canonicalRoot;
    served.serviceId = this.#services.register({
      ...(serviceId !== undefined && { id: serviceId }),
      kind: 'server',
      name: `Preview of ${basename(root)}`,
      detail: root,
      port: endpoint.port,
      url: endpoint.url,
      stop: async () => {
        // The root is asked for at the time of the stop, so that the right entry goes even after a
        // move.
        this.#served.delete(server.canonicalRoot);
        await this.#end(served);
      },
    });
  }

  async #end({ server, serviceId }: Served): Promise<void> {
    if (serviceId !== undefined) this.#services.unregister(serviceId);
    await server.dispose();
  }
}
