/*
 * Makes an `sshd` available without installing it: the packages are downloaded and unpacked once
 * into a cache below `node_modules`, where later calls find them. They are unpacked in a temporary
 * folder and moved into place with one rename, so a half-filled folder is not taken for a finished
 * one.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);
const CACHE = join(import.meta.dirname, '../../node_modules/.cache');
const UNPACKED = join(CACHE, 'openssh-server');

export interface SshServerProgram {
  path: string;
  /** Where its own libraries are. */
  libraries: string;
}

/** The system's `sshd`, unpacked from its Debian packages: installing them would start a service. */
export async function sshServerProgram(): Promise<SshServerProgram> {
  if (!existsSync(UNPACKED)) await unpack();
  const [architecture = ''] = (await readdir(join(UNPACKED, 'usr/lib'))).filter((name) => name.endsWith('-linux-gnu'));
  return { path: join(UNPACKED, 'usr/sbin/sshd'), libraries: join(UNPACKED, 'usr/lib', architecture) };
}

async function unpack(): Promise<void> {
  await mkdir(CACHE, { recursive: true });
  // It lies inside the cache folder so that the rename stays on one file system.
  const folder = await mkdtemp(join(CACHE, 'packages-'));
  try {
    await run('apt-get', ['download', 'openssh-server', 'libwrap0'], { cwd: folder });
    const unpacked = join(folder, 'unpacked');
    // The folder is listed once, before the first package creates `unpacked`, so that folder is
    // not taken for a package.
    for (const name of await readdir(folder)) await run('dpkg-deb', ['-x', join(folder, name), unpacked]);
    // Another test file may have been faster.
    await rename(unpacked, UNPACKED).catch((error: unknown) => {
      if (!existsSync(UNPACKED)) throw error;
    });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
