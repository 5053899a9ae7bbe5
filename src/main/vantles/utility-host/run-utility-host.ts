import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { VantleUtilityLocalHost } from './local/vantle-utility-local-host.ts';
import { VantleUtilitySecrets } from './secrets/vantle-utility-secrets.ts';
import { VantleUtilityHost } from './utility-host.ts';

/** What an MCP server gets to end by itself, and then after it was told to. */
const SERVERS_END_MS = 2_500;

/** Serves the account until the process is told to stop. */
export async function runUtilityHost(home: string, revision: string): Promise<void> {
  const secrets = new VantleUtilitySecrets({ home });
  const host = await VantleUtilityHost.start({ home, revision, secrets, local: new VantleUtilityLocalHost(secrets) });
  const stopped = Promise.race([once(process, 'SIGTERM'), once(process, 'SIGINT')]).then(() => {
    void host.close();
    return sleep(SERVERS_END_MS);
  });
  await Promise.race([host.ended.then(() => sleep(SERVERS_END_MS)), stopped]);
}
