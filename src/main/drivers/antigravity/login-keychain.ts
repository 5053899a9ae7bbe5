import { mkdir, symlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { onErrorCode } from '../../../lib/error-code.ts';

/**
 * macOS finds the login keychain through the home folder: a harness with a home of its own would ask the user to reset a keychain
 * that it cannot see.
 */
export async function linkMacosLoginKeychain(
  home: string,
  realHome = homedir(),
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  if (platform !== 'darwin') return;
  await mkdir(join(home, 'Library'), { recursive: true });
  await symlink(join(realHome, 'Library', 'Keychains'), join(home, 'Library', 'Keychains')).catch(
    onErrorCode('EEXIST', undefined),
  );
}
