import { createHash } from 'node:crypto';
import { chmod, lstat, mkdir } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { dirname, join } from 'node:path';

/** Socket addresses hold 104 bytes on macOS and 108 on Linux. */
const MAX_SOCKET_PATH_BYTES = 100;

/** Where the instance with this process id listens: both sides derive it from the same two values. */
export function instanceBusEndpoint(
  directory: string,
  pid: number,
  platform: NodeJS.Platform = process.platform,
): string {
  const digest = createHash('sha256').update(`${directory}\0${pid}`).digest('hex').slice(0, 24);
  if (platform === 'win32') return `\\\\.\\pipe\\reroruv-bus-${digest}`;
  const path = join(directory, `${pid}.sock`);
  // A folder of the user's own: anybody may create names in the shared temporary folder.
  return Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES
    ? path
    : join(tmpdir(), `reroruv-bus-${userInfo().uid}`, digest);
}

/** Makes sure that nobody else can create or replace a socket beside this one, or fails. */
export async function securePrivateFolder(endpoint: string): Promise<void> {
  const folder = dirname(endpoint);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const stats = await lstat(folder);
  if (!stats.isDirectory() || stats.uid !== process.getuid?.())
    throw new Error(`The folder ${folder} belongs to somebody else`);
  if ((stats.mode & 0o077) !== 0) await chmod(folder, 0o700);
}
