/*
 * Describes how the harness signs in and out, and reads its sign-in state from an API key or,
 * failing that, from the accounts in its `auth.json`.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { AccountEnvironment, SignIn } from '../sign-in.ts';
import { accountId, members, method, readHomeObject, readObject, signedIn, text } from '../sign-in-status.ts';

export const museSignIn: SignIn = {
  readStatus: readMuseStatus,
  // An empty `XDG_CONFIG_HOME` counts as unset because of `||`, which leads to `.config` in the
  // home folder.
  credentialsFile: (environment) =>
    join(environment['XDG_CONFIG_HOME'] || join(homedir(), '.config'), 'muse/auth.json'),
  loginArgs: () => ['login'],
  logoutArgs: () => ['logout'],
  pickerLogin: true,
};

export async function readMuseStatus(
  projectPath?: string,
  environment: AccountEnvironment = {},
  home = homedir(),
): Promise<HarnessAuthStatus> {
  // An account environment that holds the key's name decides alone, even with an empty value; the
  // process's own variable is then not consulted.
  const key = 'META_API_KEY' in environment ? environment.META_API_KEY : process.env.META_API_KEY;
  if (key) return signedIn([{ id: 'meta', providerId: 'meta', label: 'Meta', method: 'api-key', active: true }]);
  const folder = environment.XDG_CONFIG_HOME;
  const store = await (folder
    ? readObject(join(folder, 'muse/auth.json'))
    : readHomeObject('muse', '.config/muse/auth.json', home, projectPath));
  const accounts = members(store?.providers).map(([providerId, provider]): HarnessAuthEntry => {
    const active = Boolean(text(provider.access_token) ?? text(provider.api_key));
    // An account without a token or key keeps its entry but is not active, and without a recorded
    // mechanism it gets no method either.
    const way = text(provider.mechanism) ?? text(provider.obtained_via) ?? (active ? 'oauth' : undefined);
    return {
      id: accountId(providerId),
      providerId,
      label: text(provider.user_full_name) ?? providerId,
      ...method(way),
      active,
    };
  });
  return { state: accounts.some((account) => account.active) ? 'authenticated' : 'unauthenticated', accounts };
}
