/*
 * Reports which Pi accounts exist and passes changes to them on to a PiAccounts, which a caller
 * can replace. The status is read afresh on each call from models.json and auth.json, merged into
 * one entry per provider. Entries carry the provider's id as their label until withNames puts in
 * the names, and readPiStatus called directly returns them with the ids.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isReroruvCustomProviderId } from '../../../../lib/providers/custom-provider-id.ts';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../../../lib/types/harness.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { AccountEnvironment, SignIn } from '../../sign-in.ts';
import {
  accountId,
  members,
  method,
  readHomeObject,
  readObject,
  SIGNED_OUT,
  signedIn,
  text,
} from '../../sign-in-status.ts';
import { piAccounts, type PiAccounts } from './pi-accounts.ts';
import { piProviderNames } from './provider-names.ts';

/** Its sign-ins run inside the app. */
export function piSignIn(pi: PiAccounts = piAccounts): SignIn {
  return {
    readStatus: async (projectPath, environment) => withNames(await readPiStatus(projectPath, environment)),
    credentialsFile: (environment) =>
      join(environment['PI_CODING_AGENT_DIR'] || join(homedir(), '.pi/agent'), 'auth.json'),
    loginArgs: () => [],
    async removeStoredCredential(providerId, environment) {
      await pi.removeCredential(providerId, environment);
      // The removal touches auth.json alone. A provider that is still listed afterwards therefore
      // has its key in models.json, and the user has to be told, or the account would seem to come
      // back.
      if ((await readPiStatus(undefined, environment)).accounts.some((entry) => entry.providerId === providerId))
        throw new Error(`The key for ${providerId} stands in Pi's models.json. Remove it there or under Providers.`);
    },
    setCredential: (...credential) => pi.setApiKey(...credential),
    login: (...login) => pi.login(...login),
    listProviders: () => pi.listProviders(),
  };
}

/**
 * An id without a known name keeps its label, so a failed read of the names costs only the names.
 */
async function withNames(status: HarnessAuthStatus): Promise<HarnessAuthStatus> {
  const names = await piProviderNames();
  const accounts = status.accounts.map((entry) => ({ ...entry, label: names[entry.providerId] ?? entry.label }));
  return { ...status, accounts };
}

export async function readPiStatus(
  projectPath?: string,
  environment: AccountEnvironment = {},
  home = homedir(),
): Promise<HarnessAuthStatus> {
  // The account's folder goes before that of the process. With `||` an empty variable counts as
  // unset, and the files are then looked up in the home directory.
  const folder = environment.PI_CODING_AGENT_DIR || process.env.PI_CODING_AGENT_DIR;
  const [models, store] = await Promise.all(
    ['models.json', 'auth.json'].map((name) =>
      folder ? readObject(join(folder, name)) : readHomeObject('pi', `.pi/agent/${name}`, home, projectPath),
    ),
  );
  // The providers that the app adds keep their keys with their records.
  const isOwn = ([id]: [string, UnknownRecord]) => !isReroruvCustomProviderId(id);
  // Collected before models.json is gone through, because the loop below asks whether a provider
  // without a usable key there has a credential here.
  const credentials = new Map(members(store).filter(isOwn));
  const accounts = new Map<string, HarnessAuthEntry>();
  for (const [providerId, provider] of members(models?.providers).filter(isOwn)) {
    const key = text(provider.apiKey);
    // A local server needs no key and says so.
    if ((!key || key === 'none') && !credentials.has(providerId)) continue;
    accounts.set(providerId, { id: accountId(providerId), providerId, label: providerId, active: true });
  }
  for (const [providerId, credential] of credentials) {
    // A provider in both files is listed once, as models.json gave it, and so without a sign-in
    // method.
    if (accounts.has(providerId)) continue;
    // Only OAuth is told apart; every other type of credential leaves the way undefined.
    const way = credential.type === 'oauth' ? 'oauth' : undefined;
    accounts.set(providerId, {
      id: accountId(providerId),
      providerId,
      label: providerId,
      ...method(way),
      active: true,
    });
  }
  if (accounts.size > 0) return signedIn([...accounts.values()]);
  // One readable file without accounts is enough to say signed out. When neither yields an object,
  // nothing is known about the sign-in, and the state says so.
  return (models ?? store) ? SIGNED_OUT : { state: 'unknown', accounts: [] };
}
