import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { readText } from '../../../../lib/formats/payload.ts';
import type { HarnessAuthStatus } from '../../../../lib/types/harness.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { readTextFile } from '../../../base/stored-files.ts';
import { readHarnessHomeFile, writeHarnessHomeFile } from '../../harness-runtime.ts';
import {
  deleteOpenCodeV2CredentialsFor,
  isIsolatedAccount,
  openCodeAuthPaths,
  readOpenCodeV2StoredCredentials,
} from './credential-stores.ts';
import { resolvedOpenCodeCommand } from '../installations.ts';
import type { AccountEnvironment, LogoutHints, LogoutTarget } from '../../sign-in.ts';
import { accountId } from '../../sign-in-status.ts';

const HOME_FILE = '.local/share/opencode/auth.json';
/** Other kinds of credentials are no accounts. */
const LISTED: ReadonlySet<string> = new Set(['api', 'oauth']);
/** Ids that OpenCode's own commands no longer know, and what became of them. */
const OPENCODE_RENAMED_INTEGRATIONS: ReadonlyMap<string, string> = new Map([['opencode-zen', 'opencode']]);

export function canonicalOpenCodeIntegrationId(id: string): string {
  return OPENCODE_RENAMED_INTEGRATIONS.get(id.toLowerCase()) ?? id;
}

/** An account's id may be made of the provider's label, where OpenCode wants the id in its store. */
function storedIdOf(providerId: string, stored: readonly string[]): string | undefined {
  const wanted = accountId(canonicalOpenCodeIntegrationId(providerId));
  return stored.map(canonicalOpenCodeIntegrationId).find((id) => accountId(id) === wanted);
}

/** OpenCode lists the names of its providers in the order in which its store has their ids. */
export async function withStoredIds(
  status: HarnessAuthStatus,
  environment: AccountEnvironment,
): Promise<HarnessAuthStatus> {
  const { accounts } = status;
  const stores = (await readV1Stores(environment).catch(() => [])).map(({ members }) =>
    Object.entries(members).filter(([, credential]) => LISTED.has(readText(credential, 'type'))),
  );
  const listed = stores.find(
    (store) =>
      store.length === accounts.length &&
      store.every(([, credential], index) => readText(credential, 'type') === accounts[index]?.method),
  );
  if (!listed) return status;
  return {
    ...status,
    accounts: accounts.map((account, index) => {
      const id = canonicalOpenCodeIntegrationId(listed[index]?.[0] ?? account.id);
      return { ...account, id, providerId: id };
    }),
  };
}

export async function resolveOpenCodeV1StoredIntegration(providerId: string, environment: AccountEnvironment) {
  const stores = await readV1Stores(environment).catch(() => []);
  return storedIdOf(
    providerId,
    stores.flatMap(({ members }) => Object.keys(members)),
  );
}

export async function resolveOpenCodeV2StoredIntegration(providerId: string, environment: AccountEnvironment) {
  const rows = await readOpenCodeV2StoredCredentials(environment);
  return storedIdOf(
    providerId,
    rows.map(({ integrationId }) => integrationId),
  );
}

/** The command also takes a provider's display name. */
export async function resolveOpencodeLogoutTarget(
  providerId: string,
  { provider }: LogoutHints,
  environment: AccountEnvironment,
): Promise<LogoutTarget> {
  const stored = await resolveOpenCodeV1StoredIntegration(providerId, environment);
  const current = canonicalOpenCodeIntegrationId(providerId);
  return { target: stored ?? (current === providerId ? provider?.trim() || providerId : current) };
}

/** One integration may hold several credentials, and the command must be told which. */
export async function resolveOpenCodeV2LogoutCredential(
  providerId: string,
  hints: LogoutHints,
  environment: AccountEnvironment,
): Promise<LogoutTarget> {
  const target =
    (await resolveOpenCodeV2StoredIntegration(providerId, environment)) ?? canonicalOpenCodeIntegrationId(providerId);
  // The id names one credential; when that is gone, no other may go in its place.
  if (hints.credential) return { target, credential: hints.credential };
  const rows = (await readOpenCodeV2StoredCredentials(environment)).filter((row) => row.integrationId === target);
  const labelled = rows.find(({ label }) => label && label.toLowerCase() === hints.provider?.trim().toLowerCase());
  return { target, credential: (labelled ?? (rows.length === 1 ? rows[0] : undefined))?.id };
}

/**
 * Removes what OpenCode's own command leaves behind or cannot name. Of the databases' rows under a current id, only the
 * one credential that the command `refused` goes, and only while it has no sibling.
 */
export async function sweepOpenCodeCredentials(
  providerId: string,
  { target, credential }: LogoutTarget,
  environment: AccountEnvironment,
  refused: boolean,
): Promise<void> {
  const current = [providerId, target].map((id) => canonicalOpenCodeIntegrationId(id).toLowerCase());
  const former = [...OPENCODE_RENAMED_INTEGRATIONS].flatMap(([id, now]) => (current.includes(now) ? id : []));
  const candidates = new Set([...current, ...former]);
  for (const { members, write } of await readV1Stores(environment)) {
    const all = Object.entries(members);
    const kept = all.filter(([key]) => !candidates.has(key.toLowerCase()) && !candidates.has(accountId(key)));
    if (kept.length < all.length) await write(`${JSON.stringify(Object.fromEntries(kept), null, 2)}\n`);
  }
  // Those of an OpenCode that Windows runs in its Linux lie there; what this system has is another one's.
  if ((await readHarnessHomeFile(resolvedOpenCodeCommand(), HOME_FILE)) !== undefined) return;
  const rows = refused ? await readOpenCodeV2StoredCredentials(environment) : [];
  const own = rows.filter(({ integrationId }) => current.includes(integrationId.toLowerCase()));
  const isAlone = own.length > 0 && own.every(({ id }) => id === credential);
  await deleteOpenCodeV2CredentialsFor(environment, isAlone ? [...candidates] : former);
}

/** A file that is missing or no JSON object is none. */
async function readV1Stores(environment: AccountEnvironment) {
  const command = resolvedOpenCodeCommand();
  const inLinux = isIsolatedAccount(environment) ? undefined : await readHarnessHomeFile(command, HOME_FILE);
  const files: { text: string | null; write: (text: string) => Promise<unknown> }[] =
    inLinux === undefined
      ? await Promise.all(
          openCodeAuthPaths(environment).map(async (path) => ({
            text: await readTextFile(path),
            write: (text: string) => replaceFile(path, text),
          })),
        )
      : [{ text: inLinux, write: (text) => writeHarnessHomeFile(command, HOME_FILE, text) }];
  return files.flatMap(({ text, write }) => {
    const members = parseJson(text ?? '');
    return isRecord(members) ? [{ members, write }] : [];
  });
}
