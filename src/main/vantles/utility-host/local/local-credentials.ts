import { isDeepStrictEqual } from 'node:util';
import type { VantleMcpServer } from '../../../../lib/vantles/utility-turn.ts';
import { Logger } from '../../../base/logger.ts';
import type { StoredSecret } from '../turn-input.ts';

/** The credentials that the machine keeps for its turns. */
export interface CredentialStore {
  stored(utilityId: string): Promise<StoredSecret | undefined>;
  remember(secret: StoredSecret): Promise<unknown>;
}

const failureOf = (error: unknown): string =>
  (error instanceof Error && error.message) || 'The credential store failed.';

/**
 * Kept credentials supply what the turn left out. What the turn brings wins, and is kept, which is how a new key reaches
 * the machine. The store's failures cost the turn nothing.
 */
export async function resolveVantleUtilityServerCredentials(
  server: VantleMcpServer,
  store: CredentialStore,
): Promise<VantleMcpServer> {
  const { utilityId, env: carriedEnv = {}, headers: carriedHeaders = {} } = server;
  const kept = await store.stored(utilityId).catch((error: unknown) => {
    Logger.error(
      `A Vantle could not read the stored credential for \`${utilityId}\`; the turn's own credentials were used.`,
      failureOf(error),
    );
    return undefined;
  });
  const env = { ...kept?.env, ...carriedEnv };
  const headers = { ...withoutNamesOf(kept?.headers, carriedHeaders), ...carriedHeaders };
  const bringsCredentials = Object.keys(carriedEnv).length + Object.keys(carriedHeaders).length > 0;
  const isKept = isDeepStrictEqual({ env: kept?.env ?? {}, headers: kept?.headers ?? {} }, { env, headers });
  if (bringsCredentials && !isKept) {
    const secret = { utilityId, env, ...(Object.keys(headers).length > 0 && { headers }) };
    await store.remember(secret).catch((error: unknown) => {
      Logger.error(
        `A Vantle could not keep the credential for \`${utilityId}\` at rest; this turn still uses it.`,
        failureOf(error),
      );
    });
  }
  return { ...server, env, headers };
}

/** Header names are the same in any case, and two of one name would be sent as one broken value. */
function withoutNamesOf(
  headers: Readonly<Record<string, string>> = {},
  others: Readonly<Record<string, string>>,
): Record<string, string> {
  const taken = new Set(Object.keys(others).map((name) => name.toLowerCase()));
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !taken.has(name.toLowerCase())));
}
