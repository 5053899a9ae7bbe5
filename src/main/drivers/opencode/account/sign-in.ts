import { stripVTControlCharacters } from 'node:util';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { readList, readString, readText } from '../../../../lib/formats/payload.ts';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../../../lib/types/harness.ts';
import { readOpenCodeV2StoredCredentials } from './credential-stores.ts';
import { detectOpenCodeInstallation, isOpenCodeV2Installed, resolvedOpenCodeCommand } from '../installations.ts';
import type { AccountEnvironment, SignIn } from '../../sign-in.ts';
import { accountId, unrecognised } from '../../sign-in-status.ts';
import { readHiddenProviders, setProviderHidden } from './hidden-providers.ts';
import {
  canonicalOpenCodeIntegrationId,
  resolveOpencodeLogoutTarget,
  resolveOpenCodeV1StoredIntegration,
  resolveOpenCodeV2LogoutCredential,
  resolveOpenCodeV2StoredIntegration,
  sweepOpenCodeCredentials,
  withStoredIds,
} from './opencode-credentials.ts';

/** Without it the second generation starts its background service, which outlives the app. */
const STANDALONE = '--standalone';

/** For the installation that was last found. */
export function openCodeSignIn(): SignIn {
  const isV2 = isOpenCodeV2Installed();
  const resolveStored = isV2 ? resolveOpenCodeV2StoredIntegration : resolveOpenCodeV1StoredIntegration;
  return {
    command: resolvedOpenCodeCommand(),
    detect: detectOpenCodeInstallation,
    hiddenProviders: { read: readHiddenProviders, set: setProviderHidden },
    pickerLogin: true,
    resolveStoredIntegration: async (providerId, environment) =>
      (await resolveStored(providerId, environment)) ?? canonicalOpenCodeIntegrationId(providerId),
    sweepCredentials: sweepOpenCodeCredentials,
    ...(isV2 ? V2 : V1),
  };
}

type Generation = Pick<SignIn, 'loginArgs'> & Partial<SignIn>;

const given = (...values: (string | undefined)[]): string[] => values.flatMap((value) => value || []);

const V1: Generation = {
  statusArgs: ['auth', 'list'],
  parseStatus: parseOpenCodeStatus,
  completeStatus: withStoredIds,
  loginArgs: ({ providerId }) => ['auth', 'login', ...(providerId ? ['--provider', providerId] : [])],
  logoutArgs: (target) => ['auth', 'logout', ...given(target)],
  resolveLogoutTarget: resolveOpencodeLogoutTarget,
};

const V2: Generation = {
  statusArgs: ['auth', 'list', STANDALONE, '--format', 'json'],
  parseStatus: parseOpenCodeV2Status,
  completeStatus: markNativeActiveAccounts,
  loginArgs: ({ providerId }) => ['auth', 'login', STANDALONE, ...given(providerId)],
  logoutArgs: (target, credential) => ['auth', 'logout', STANDALONE, ...given(target, credential)],
  resolveLogoutTarget: resolveOpenCodeV2LogoutCredential,
  activateArgs: (target, credentialId) => ['auth', 'switch', STANDALONE, target, credentialId],
};

export function parseOpenCodeStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output);
  const accounts = [...answer.matchAll(/^.*●\s+(.+?)\s+(api|oauth)\s*$/gim)].map(
    ([, label = '', way = '']): HarnessAuthEntry => {
      const id = accountId(label);
      return { id, providerId: id, label: label.trim(), method: way.toLowerCase() };
    },
  );
  const count = /(\d+)\s+credentials?\b/i.exec(answer)?.[1];
  if (count === undefined)
    return { ...unrecognised('OpenCode did not report a recognizable credential status.', succeeded), accounts };
  return { state: Number(count) > 0 ? 'authenticated' : 'unauthenticated', accounts };
}

/** A key in a variable is no account: nobody could sign out of it. */
function parseOpenCodeV2Status(output: string, succeeded: boolean): HarnessAuthStatus {
  const integrations = parseJson(output);
  if (!Array.isArray(integrations)) return parseOpenCodeStatus(output, succeeded);
  const accounts = integrations.flatMap((integration: unknown) => {
    const providerId = readText(integration, 'id');
    const name = readString(integration, 'name') || providerId;
    const stored = readList(integration, 'connections').filter((one) => readString(one, 'type') === 'credential');
    return stored.map((credential): HarnessAuthEntry => {
      const [label, method] = [readString(credential, 'label'), readString(credential, 'method')];
      return {
        id: readText(credential, 'id'),
        providerId,
        label: label && stored.length > 1 ? `${name} (${label})` : name,
        ...(method && { method }),
      };
    });
  });
  return { state: accounts.length > 0 ? 'authenticated' : 'unauthenticated', accounts };
}

/** OpenCode's list does not say which credential a turn will use; its store does. */
async function markNativeActiveAccounts(
  status: HarnessAuthStatus,
  environment: AccountEnvironment,
): Promise<HarnessAuthStatus> {
  if (status.accounts.length === 0) return status;
  const rows = await readOpenCodeV2StoredCredentials(environment, { values: true });
  const active = new Set(rows.flatMap((row) => (row.active ? row.id : [])));
  const accounts = status.accounts.map((entry) => (active.has(entry.id) ? { ...entry, active: true } : entry));
  return { ...status, accounts };
}
