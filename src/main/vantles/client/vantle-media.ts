/*
 * Turns a thread and a path into a reader that fetches a remote file in pieces. The thread is
 * first resolved to its Vantle and root, then a stat gives the size, and each read asks the
 * service from an offset. Resolved roots are kept per thread as promises, so requests that overlap
 * share one lookup.
 */
import type { RemoteFile } from '../../editor/project-files-service.ts';
import type { VantleService } from './vantle-service.ts';
import {
  type PlacedThread,
  type Projects,
  resolveVantleThreadRoot,
  type VantleThreadRoot,
} from './vantle-thread-root.ts';

const MAX_ROUTES = 128;

interface Route {
  /** Changes with the thread's Vantle and its checkout. */
  identity: string;
  root: Promise<VantleThreadRoot>;
}

/** Lets previews read the files of threads that work on Vantles, piece by piece. */
export class VantleMedia {
  readonly #service: VantleService;
  readonly #projects: Projects;
  /** A page with pictures asks many times. */
  readonly #routes = new Map<string, Route>();

  constructor(service: VantleService, projects: Projects) {
    this.#service = service;
    this.#projects = projects;
  }

  async reader(thread: PlacedThread, path: string): Promise<RemoteFile> {
    const { vantleId, root } = await this.#routeOf(thread);
    const { file } = await this.#service.workspace(vantleId, { operation: 'stat', root, path });
    if (file.kind !== 'file') throw new Error('The remote preview is not a file.');
    return {
      size: file.size,
      read: async (offset) => {
        const { data } = await this.#service.workspace(vantleId, { operation: 'read', root, path, offset });
        return Buffer.from(data, 'base64');
      },
    };
  }

  #routeOf(thread: PlacedThread): Promise<VantleThreadRoot> {
    const { vantleId, vantlePath } = thread.settings ?? {};
    const identity = JSON.stringify([vantleId, vantlePath]);
    const known = this.#routes.get(thread.id);
    if (known?.identity === identity) return known.root;
    const route = { identity, root: resolveVantleThreadRoot(this.#service, thread, this.#projects) };
    // Deleting first moves a replaced route to the end of the Map's order, which the eviction
    // below takes for age. A hit does not move its route.
    this.#routes.delete(thread.id);
    this.#routes.set(thread.id, route);
    const [oldest] = this.#routes.keys();
    if (this.#routes.size > MAX_ROUTES && oldest !== undefined) this.#routes.delete(oldest);
    // A failed lookup is not kept, so the next request tries again. The comparison spares a newer
    // route stored meanwhile, and callers still see the failure through the returned promise.
    route.root.catch(() => {
      if (this.#routes.get(thread.id) === route) this.#routes.delete(thread.id);
    });
    return route.root;
  }
}
