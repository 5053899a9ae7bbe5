/*
 * Runs the service's long-lived process: it takes the lock, loads the runs, then listens on a
 * local socket. `receive` reads one line from a connection, and a single queue passes it to
 * `dispatch`, so requests are handled one at a time, save for work wrapped in a `LaterAnswer`. A
 * shutdown goes through the same queue and gives up the socket before the lock.
 * `migrateLegacyRoot` stands apart and moves older data into the current root.
 */
import { chmod, mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import { MAX_VANTLE_REQUEST_BYTES } from '../../../../lib/vantles/service-protocol.ts';
import { HarnessDiscovery } from '../machine/harness-discovery.ts';
import { MachineProbe } from '../machine/machine-probe.ts';
import { HarnessRuns } from '../runs/harness-runs.ts';
import type { ServicePaths } from '../service-paths.ts';
import { answerLine } from './answer.ts';
import { dispatch, LaterAnswer, type DispatchParts } from './request-dispatch.ts';
import { takeServiceLock } from './service-lock.ts';

const MAX_CONNECTIONS = 8;
const CONNECTION_MS = 30_000;
const CLOSE_DELAY_MS = 100;

export type DaemonCollaborators = Pick<DispatchParts, 'utilityHost' | 'workspace' | 'rootOperation'>;

/** The machine's one long-lived process of the service. It ends at once, and quietly, when another one runs. */
export async function runDaemon(paths: ServicePaths, collaborators: DaemonCollaborators): Promise<void> {
  if (!(await takeServiceLock(paths))) return;
  const discovery = new HarnessDiscovery();
  const runs = new HarnessRuns(paths.runs, discovery);
  await runs.load();
  // Whoever holds the lock is alone, so a socket file found here is left over, and listening on
  // its path would fail.
  if (process.platform !== 'win32') await rm(paths.socket, { force: true });

  const queue = new KeyedQueue();
  const { utilityHost } = collaborators;
  const parts: DispatchParts = {
    ...collaborators,
    runs,
    machine: new MachineProbe(discovery),
    // The delay gives the shutdown's own answer time to go out. Within the queue no `start` can
    // come between the check and the closing, and `listening` keeps a second shutdown from closing
    // again.
    close: () => {
      const closeUnlessAtWork = async (): Promise<void> => {
        // Somebody may have started a run since the answer.
        if (server.listening && !runs.hasLiveProcess()) closeServer(server, paths, utilityHost);
      };
      setTimeout(() => void queue.run('requests', closeUnlessAtWork), CLOSE_DELAY_MS);
    },
  };
  // Without `allowHalfOpen` Node.js would end the socket as soon as the client ends its side, even
  // if the answer isn't ready.
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    receive(socket, (line) =>
      answerLine(async () => {
        const value = await queue.run('requests', async () => dispatch(JSON.parse(line), parts));
        // Awaited outside the queue, so that the next request can begin.
        return value instanceof LaterAnswer ? value.value : value;
      }),
    );
  });
  server.maxConnections = MAX_CONNECTIONS;
  process.on('exit', () => utilityHost?.stop());
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(paths.socket, resolve);
  });
  if (process.platform !== 'win32') await chmod(paths.socket, 0o600);
}

function closeServer(server: Server, paths: ServicePaths, utilityHost: DispatchParts['utilityHost']): void {
  utilityHost?.stop();
  // The callback waits for open connections to end. The lock goes last: were it gone first, a new
  // service could start to listen and then lose its socket file to this removal.
  server.close(() => {
    void rm(paths.socket, { force: true })
      .catch(() => undefined)
      .then(() => rm(paths.lock, { force: true }))
      .catch(() => undefined);
  });
}

/** One request a connection. */
function receive(socket: Socket, handle: (line: string) => Promise<string>): void {
  const lines = new LineReader({ maxBytes: MAX_VANTLE_REQUEST_BYTES });
  const timeout = setTimeout(() => socket.destroy(), CONNECTION_MS);
  socket.on('close', () => clearTimeout(timeout));
  // An `error` event without a listener would bring down the whole process.
  socket.on('error', () => undefined);
  socket.on('data', function read(chunk: Buffer) {
    try {
      const [line] = lines.push(chunk);
      if (line === undefined) return;
      socket.off('data', read);
      socket.resume();
      void handle(line).then((answer) => socket.end(answer));
    } catch {
      socket.destroy();
    }
  });
}

/** Earlier releases kept their data elsewhere. What is here already wins, and a service of theirs removes its own lock. */
export async function migrateLegacyRoot(legacyRoot: string, { root }: ServicePaths): Promise<void> {
  const names = await readdir(legacyRoot).catch(() => []);
  if (names.length === 0) return;
  await mkdir(root, { recursive: true, mode: 0o700 });
  const present = new Set(await readdir(root));
  for (const name of names) {
    if (name === 'service.sock' || name === 'service.pid' || present.has(name)) continue;
    await rename(join(legacyRoot, name), join(root, name)).catch(() => undefined);
  }
  // Succeeds only on an empty folder, so whatever was skipped or couldn't be moved stays where it
  // was.
  await rmdir(legacyRoot).catch(() => undefined);
}
