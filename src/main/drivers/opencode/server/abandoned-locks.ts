import { readdir, readFile, rm } from 'node:fs/promises';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { processExists } from '../../../base/process-exists.ts';
import { fieldsOf } from '../wire.ts';

/**
 * OpenCode locks a folder while it installs what plugins there need. When it ends before that is done, as after it listed
 * its models, the lock stays, and the next server with a plugin would wait a minute for nobody.
 */
export async function removeAbandonedLocks(environment: Readonly<Record<string, string>>): Promise<void> {
  const { HOME = homedir(), XDG_STATE_HOME } = environment;
  const folder = join(XDG_STATE_HOME || join(HOME, '.local/state'), 'opencode/locks');
  for (const name of await readdir(folder).catch(() => [])) {
    const lock = join(folder, name);
    const owner = fieldsOf(parseJson(await readFile(join(lock, 'meta.json'), 'utf8').catch(() => '')));
    const { pid } = owner;
    if (owner['hostname'] === hostname() && typeof pid === 'number' && !processExists(pid))
      await rm(lock, { recursive: true, force: true }).catch(() => undefined);
  }
}
