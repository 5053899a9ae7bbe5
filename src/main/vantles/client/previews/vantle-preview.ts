/*
 * Opens a server on a free local port for a folder or a development server, and answers the
 * address with its secret path. Openings run one at a time through a queue: each ends the former
 * preview of the same key, makes room if needed, checks with the Vantle, then listens and enters
 * itself in the map of open ones. Disposing closes what is in the map, and an opening still under
 * way then closes itself.
 */
import { once } from 'node:events';
import type { Server } from 'node:http';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import type { SshTunnel } from '../../ssh/ssh-tunnel.ts';
import type { VantleSsh } from '../../ssh/vantle-ssh.ts';
import type { VantleService } from '../vantle-service.ts';
import { PreviewAccess } from './preview-access.ts';
import { createRunningPreview } from './running-preview.ts';
import { createStaticPreview } from './static-preview.ts';

/**
 * Counts the waiting ones too; a fifth is refused, not queued.
 */
const MAX_OPENINGS = 4;
/** Nobody closes a preview, so the one that was left the longest makes room for another. */
const MAX_PREVIEWS = 16;
/**
 * For each preview; Node drops further connections.
 */
const MAX_CONNECTIONS = 8;
const CLOSED = 'The Vantle previews are closed.';

interface OpenPreview {
  close(): Promise<void>;
  /** When its last connection ended; Infinity while it has some. */
  leftAt(): number;
}

/** Shows work of Vantles to browsers on this computer, each at an address of its own. */
export class VantlePreview {
  readonly #service: Pick<VantleService, 'workspace' | 'probe'>;
  readonly #ssh: Pick<VantleSsh, 'tunnel'>;
  readonly #open = new Map<string, OpenPreview>();
  readonly #queue = new KeyedQueue();
  #openings = 0;
  #isDisposed = false;

  constructor(service: Pick<VantleService, 'workspace' | 'probe'>, ssh: Pick<VantleSsh, 'tunnel'>) {
    this.#service = service;
    this.#ssh = ssh;
  }

  /** A folder; a preview that was open of it ends. */
  open(vantleId: string, root: string): Promise<string> {
    return this.#inTurn(async () => {
      const key = `${vantleId}\0${root}`;
      await this.#makeRoom(key);
      // Fails for a missing folder before a server exists; the former preview has ended by then.
      await this.#service.workspace(vantleId, { operation: 'stat', root, path: '' });
      const access = new PreviewAccess();
      const server = createStaticPreview(access, (path, offset) =>
        this.#service.workspace(vantleId, { operation: 'read', root, path, offset }),
      );
      return this.#listen(key, access, server, async () => undefined);
    });
  }

  /** A development server, by its port on the Vantle. */
  openPort(vantleId: string, remotePort: number): Promise<string> {
    return this.#inTurn(async () => {
      const key = `${vantleId}\0port:${remotePort}`;
      await this.#makeRoom(key);
      await this.#service.probe(vantleId);
      // Filled as each tunnel opens, so a failure of the second still closes the first.
      const tunnels: SshTunnel[] = [];
      const closeTunnels = async (): Promise<void> => {
        await Promise.all(tunnels.map((tunnel) => tunnel.close()));
      };
      try {
        // Apart, since a tunnel carries few connections and a page keeps its sockets.
        const requests = await this.#ssh.tunnel(vantleId, remotePort);
        tunnels.push(requests);
        const sockets = await this.#ssh.tunnel(vantleId, remotePort);
        tunnels.push(sockets);
        const access = new PreviewAccess();
        const ways = { requests: requests.port, sockets: sockets.port };
        const preview = createRunningPreview(access, remotePort, ways);
        // Awaited here, or a failure to listen would pass by the catch and could leave the tunnels
        // open.
        return await this.#listen(key, access, preview.server, async () => {
          preview.close();
          await closeTunnels();
        });
      } catch (error) {
        await closeTunnels();
        throw error;
      }
    });
  }

  /** For the app's end. */
  async dispose(): Promise<void> {
    // Set first: an opening that is not in the map yet looks at it after listening.
    this.#isDisposed = true;
    const previews = [...this.#open.values()];
    this.#open.clear();
    await Promise.all(previews.map((preview) => preview.close()));
  }

  async #inTurn(open: () => Promise<string>): Promise<string> {
    if (this.#isDisposed) throw new Error(CLOSED);
    if (this.#openings >= MAX_OPENINGS) throw new Error('Preview setup is busy. Try again shortly.');
    this.#openings += 1;
    try {
      // One key for all, so no two openings make room at once. Awaited so that the count falls
      // only when the opening has ended.
      return await this.#queue.run('', open);
    } finally {
      this.#openings -= 1;
    }
  }

  async #makeRoom(key: string): Promise<void> {
    await this.#end(key);
    if (this.#open.size < MAX_PREVIEWS) return;
    // Those with connections sort last by their Infinity. Two of them give NaN, which sorts as
    // equal, so if all are in use the first in the map goes.
    const [oldest] = [...this.#open].toSorted(([, left], [, right]) => left.leftAt() - right.leftAt());
    if (oldest) await this.#end(oldest[0]);
  }

  async #end(key: string): Promise<void> {
    const preview = this.#open.get(key);
    this.#open.delete(key);
    await preview?.close();
  }

  async #listen(key: string, access: PreviewAccess, server: Server, cleanUp: () => Promise<void>): Promise<string> {
    server.maxConnections = MAX_CONNECTIONS;
    let connections = 0;
    // A preview that nobody visits counts from its opening.
    let leftAt = Date.now();
    server.on('connection', (socket) => {
      connections += 1;
      socket.on('close', () => {
        connections -= 1;
        leftAt = Date.now();
      });
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const close = async (): Promise<void> => {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      // The callback of close comes only when every connection has ended, and closeAllConnections
      // leaves upgraded sockets alone, so these must be cut before waiting.
      await cleanUp();
      await closed;
    };
    const address = server.address();
    // dispose may have run meanwhile and not found this one in the map.
    if (this.#isDisposed || address === null || typeof address === 'string') {
      await close();
      throw new Error(this.#isDisposed ? CLOSED : 'The Vantle preview could not open.');
    }
    this.#open.set(key, { close, leftAt: () => (connections > 0 ? Infinity : leftAt) });
    return `http://127.0.0.1:${address.port}${access.entrance}`;
  }
}
