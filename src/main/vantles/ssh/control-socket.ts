import { createHash } from 'node:crypto';
import { lstat, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { userInfo } from 'node:os';
import type { VantleEntry } from '../../../lib/types/vantle.ts';

/** The shortest that any system allows; the last byte ends the text. */
const MAX_SOCKET_PATH = 103;
/** The client binds the socket under a longer name first. */
const BIND_SUFFIX = 17;

/** Where launches to one Vantle meet the connection that they share. Other settings lead to another one. */
export function multiplexControlPath(
  storage: { resolve(relativePath: string): string },
  { id, connection }: Pick<VantleEntry, 'id' | 'connection'>,
): string {
  const { host, port, user = '', allowClassicalKeyExchange } = connection;
  const protection = allowClassicalKeyExchange ? 'classical-allowed' : 'post-quantum-required-v1';
  const identity = [id, host, String(port), user, protection].join('\0');
  const name = `${createHash('sha256').update(identity).digest('hex').slice(0, 16)}.sock`;
  const path = join(storage.resolve('vantles/control'), name);
  return Buffer.byteLength(path) + BIND_SUFFIX > MAX_SOCKET_PATH ? join(shortFolder(), name) : path;
}

/** Whoever reaches the socket reaches the Vantle, so its folder must be the user's alone. */
export async function makeControlFolder(socket: string): Promise<boolean> {
  const folder = dirname(socket);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const { mode, uid } = await lstat(folder).then((found) => (found.isDirectory() ? found : { mode: 0o777, uid: -1 }));
  return uid === userInfo().uid && (mode & 0o077) === 0;
}

function shortFolder(): string {
  return `/tmp/reroruv-ssh-${userInfo().uid}`;
}
