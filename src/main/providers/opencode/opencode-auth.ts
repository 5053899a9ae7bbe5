/*
 * Describes to the app how to sign in and out of OpenCode and read its accounts, for either of its
 * two generations. openCodeAuth picks the generation and merges its arguments and parsers, held in
 * V1 or V2, into the common definition. For V2 the accounts come from JSON output in
 * parseOpenCodeV2Status, and markNativeActiveAccounts then adds which ones are active from
 * OpenCode's own store.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { readList, readString, readText } from '../../../lib/formats/payload.ts';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../../lib/types/harness.ts';
import { readOpenCodeV2StoredCredentials } from '../../drivers/opencode/account/credential-stores.ts';
import { isOpenCodeV2Installed, resolvedOpenCodeCommand } from '../../drivers/opencode/installations.ts';
import type { AccountEnvironment, AuthDefinition } from '../auth-definitions.ts';
import { parseOpenCodeStatus } from '../auth-status.ts';
import {
  canonicalOpenCodeIntegrationId,
  resolveOpencodeLogoutTarget,
  resolveOpenCodeV1StoredIntegration,
  resolveOpenCodeV2LogoutCredential,
  resolveOpenCodeV2StoredIntegration,
  sweepOpenCodeCredentials,
} from './opencode-credentials.ts';

/** Without it the second generation starts its background service, which outlives the app. */
const STANDALONE = '--standalone';

/** For the installation that was last found. */
export function openCodeAuth(): AuthDefinition {
  // Decided at each call and fixed in the result, so a definition that was kept does not follow a
  // later change of the installation.
  const isV2 = isOpenCodeV2Installed();
  const resolveStored = isV2 ? resolveOpenCodeV2StoredIntegration : resolveOpenCodeV1StoredIntegration;
  return {
    id: 'opencode',
    name: 'OpenCode',
    command: resolvedOpenCodeCommand(),
    pickerLogin: true,
    // A provider with nothing stored still gets an id, the canonical one for its name.
    resolveStoredIntegration: async (providerId, environment) =>
      (await resolveStored(providerId, environment)) ?? canonicalOpenCodeIntegrationId(providerId),
    sweepCredentials: sweepOpenCodeCredentials,
    ...(isV2 ? V2 : V1),
  };
}

/**
 * loginArgs is required because the common part of openCodeAuth does not supply it; the rest
 * differs by generation or may be missing.
 */
type Generation = Pick<AuthDefinition, 'loginArgs'> & Partial<AuthDefinition>;

/**
 * Drops undefined and empty values, so a command never receives an empty argument: given('a',
 * undefined) is ['a'].
 */
const given = (...values: (string | undefined)[]): string[] => values.flatMap((value) => value || []);

const V1: Generation = {
  statusArgs: ['auth', 'list'],
  parseStatus: parseOpenCodeStatus,
  // This generation takes the provider behind a flag, the second as a plain argument.
  loginArgs: ({ providerId }) => ['auth', 'login', ...(providerId ? ['--provider', providerId] : [])],
  logoutArgs: (target) => ['auth', 'logout', ...given(target)],
  resolveLogoutTarget: resolveOpencodeLogoutTarget,
};

const V2: Generation = {
  statusArgs: ['auth', 'list', STANDALONE, '--format', 'json'],
  parseStatus: parseOpenCodeV2Status,
  markActiveAccounts: markNativeActiveAccounts,
  loginArgs: ({ providerId }) => ['auth', 'login', STANDALONE, ...given(providerId)],
  // The order counts, as both are positional: first the target, then the credential.
  logoutArgs: (target, credential) => ['auth', 'logout', STANDALONE, ...given(target, credential)],
  resolveLogoutTarget: resolveOpenCodeV2LogoutCredential,
  activateArgs: (target, credentialId) => ['auth', 'switch', STANDALONE, target, credentialId],
};

/** A key in a variable is no account: nobody could sign out of it. */
function parseOpenCodeV2Status(output: string, succeeded: boolean): HarnessAuthStatus {
  const integrations = parseJson(output);
  // Output that is not a JSON list is left to the text parser of the first generation.
  if (!Array.isArray(integrations)) return parseOpenCodeStatus(output, succeeded);
  const accounts = integrations.flatMap((integration: unknown) => {
    const providerId = readText(integration, 'id');
    const name = readString(integration, 'name') || providerId;
    // One integration may hold several credentials, and each becomes an account of its own.
    const stored = readList(integration, 'connections').filter((one) => readString(one, 'type') === 'credential');
    return stored.map((credential): HarnessAuthEntry => {
      const [label, method] = [readString(credential, 'label'), readString(credential, 'method')];
      // The label is added only where it tells accounts apart: a single credential shows as the
      // plain name, two show as "Name (work)" and "Name (home)".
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
  // With no accounts there is nothing to mark, so the store is not read.
  if (status.accounts.length === 0) return status;
  const rows = await readOpenCodeV2StoredCredentials(environment, { values: true });
  const active = new Set(rows.flatMap((row) => (row.active ? row.id : [])));
  // Matched by credential id, which parseOpenCodeV2Status used as the account's id. Accounts that
  // are not active stay as they were and get no `active: false`.
  const accounts = status.accounts.map((entry) => (active.has(entry.id) ? { ...entry, active: true } : entry));
  return { ...status, accounts };
}
