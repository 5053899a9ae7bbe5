/*
 * Reads and edits Cline's provider settings, since these are what tells who is signed in. The
 * status turns each configured provider into an account, and a disconnect cuts one provider out of
 * the JSON text. Both go through the harness's home, and a disconnect writes back to the place it
 * read from.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { onErrorCode } from '../../../lib/error-code.ts';
import { removeJsonMember } from '../../../lib/formats/json-edit.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import { isRecord } from '../../../lib/validation.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { readHarnessHomeFile, writeHarnessHomeFile } from '../harness-runtime.ts';
import type { SignIn } from '../sign-in.ts';
import { accountId, fromAccounts, members, method, readHomeObject } from '../sign-in-status.ts';

const CLINE_SETTINGS = '.cline/data/settings/providers.json';

export const clineSignIn: SignIn = {
  readStatus: (projectPath) => readClineStatus(projectPath),
  loginArgs: ({ providerId }) => ['auth', ...(providerId ? [providerId] : [])],
  removeStoredCredential: (providerId) => removeClineCredential(providerId),
};

/** Cline has no status command: every configured provider counts. */
export async function readClineStatus(projectPath?: string, home = homedir()): Promise<HarnessAuthStatus> {
  const settings = await readHomeObject('cline', CLINE_SETTINGS, home, projectPath);
  return fromAccounts(
    members(settings?.providers).map(([providerId, provider]) => ({
      id: accountId(providerId),
      providerId,
      label: providerId,
      ...method(provider.tokenSource),
      active: providerId === settings?.lastUsedProvider,
    })),
  );
}

/** Takes one provider out of Cline's settings and leaves the rest of the file as it is. */
export async function removeClineCredential(providerId: string, home = homedir()): Promise<void> {
  const path = join(home, CLINE_SETTINGS);
  // Three outcomes: text is the file in the harness's own home, `undefined` sends the read to the
  // local home, and `null` means it could not be read, which must not pass for being signed out.
  const inLinux = await readHarnessHomeFile('cline', CLINE_SETTINGS);
  if (inLinux === null) throw new Error('Cline credentials could not be read. Disconnect was not performed.');
  const json = inLinux ?? (await readFile(path, 'utf8').catch(onErrorCode('ENOENT', undefined)));
  // No settings file means there is nothing to remove, so the disconnect succeeds.
  if (json === undefined) return;
  const settings = parseRecord(json);
  if (!settings) throw new Error('Cline credentials have an invalid format. Disconnect was not performed.');
  const { providers, lastUsedProvider } = settings;
  if (providers !== undefined && !isRecord(providers))
    throw new Error('Cline providers have an invalid format. Disconnect was not performed.');
  // `Object.hasOwn` keeps an id such as `constructor` from matching an inherited member.
  if (!providers || !Object.hasOwn(providers, providerId)) return;
  // Edits the text instead of writing the parsed object anew, which leaves the other members as
  // they stand.
  const rest = removeJsonMember(json, ['providers', providerId]);
  // If `a` is removed and was used last, `lastUsedProvider` goes too, or it would name a provider
  // that is gone; if `b` was used last, it stays.
  const changed = lastUsedProvider === providerId ? removeJsonMember(rest, ['lastUsedProvider']) : rest;
  if (inLinux === undefined) return replaceFile(path, changed);
  if (!(await writeHarnessHomeFile('cline', CLINE_SETTINGS, changed)))
    throw new Error('Cline credential runtime changed. Retry disconnect.');
}
