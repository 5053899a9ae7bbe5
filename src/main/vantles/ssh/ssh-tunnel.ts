import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { type SshLaunch, withOptions } from './ssh-launch.ts';

const MAX_CONNECTIONS = 4;
const LATE_END_MS = 100;

export interface SshTunnel {
  /** On this computer's loopback. */
  port: number;
  close(): Promise<void>;
}

/** Carries each connection to a local port over its own run of the client. */
export async function openTunnel(remotePort: number, prepare: () => Promise<SshLaunch>): Promise<SshTunnel> {
  const sockets = new Set<Socket>();
  // One that its client has ended may still wait for the machine.
  const isFull = (): boolean => [...sockets].filter((each) => !each.readableEnded).length >= MAX_CONNECTIONS;
  const accept = async (socket: Socket): Promise<void> => {
    // A client begins its next connection at the end of the last one, which may be seen here in the other order.
    if (isFull()) await sleep(LATE_END_MS);
    if (isFull() || !server.listening || socket.destroyed) throw new Error('The tunnel carries no more connections.');
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    await carry(socket, remotePort, prepare);
  };
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on('error', () => socket.destroy());
    accept(socket).catch(() => socket.destroy());
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The SSH tunnel could not open.');
  return {
    port: address.port,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      }),
  };
}

async function carry(socket: Socket, remotePort: number, prepare: () => Promise<SshLaunch>): Promise<void> {
  const launch = await prepare();
  let child: ChildProcess | undefined;
  try {
    if (socket.destroyed) return;
    // The Vantle knows whether its development server listens on the older or the newer loopback address.
    const args = withOptions(launch, '-W', `localhost:${remotePort}`);
    const run = spawn(launch.executable, args, {
      env: launch.env,
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
    });
    child = run;
    run.stdin.on('error', () => undefined);
    socket.on('close', () => run.kill());
    socket.pipe(run.stdin);
    run.stdout.pipe(socket);
    const [code] = await once(run, 'close');
    if (code !== 0) socket.destroy();
  } finally {
    child?.kill();
    await launch.dispose();
  }
}
