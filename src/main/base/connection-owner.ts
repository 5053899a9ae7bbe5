import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

const known = new WeakMap<Socket, Promise<boolean>>();

/**
 * Whether a program of this user is at the other end of a connection within this computer, which is open to all accounts.
 * Where the system does not tell, it counts as theirs.
 */
export function isOwnConnection(socket: Socket): Promise<boolean> {
  return known.getOrInsertComputed(socket, () => findOwner(socket));
}

async function findOwner({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  const ends = [remotePort, localPort].map((port) => port.toString(16).toUpperCase().padStart(4, '0'));
  // The other end has a line of its own: its address, this one's, four columns of state, and the user's number.
  const line = new RegExp(String.raw`^ *\d+: \w+:${ends[0]} \w+:${ends[1]} (?:\S+ +){4}(\d+) `, 'm');
  // A program may reach the address through either kind of socket.
  for (const table of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const owner = line.exec(await readFile(table, 'utf8').catch(() => ''))?.[1];
    if (owner !== undefined) return Number(owner) === process.getuid?.();
  }
  return false;
}
