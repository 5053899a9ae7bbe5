import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import { lazy } from '../../../../lib/async/lazy.ts';
import { createBackgroundIo } from '../../../system/background-io.ts';
import type { CredentialRow } from '../../../system/credential-rows.ts';

// Where OpenCode keeps its sign-ins: the first generation in a file, the second in databases.

/** Empty for OpenCode's own home. */
type AccountEnvironment = Readonly<Record<string, string | undefined>>;

const backgroundIo = lazy(createBackgroundIo);

export const isIsolatedAccount = (environment: AccountEnvironment): boolean => Boolean(environment['XDG_DATA_HOME']);

/** The most specific first. An account that the app keeps never reaches into the user's home. */
function openCodeDataDirectories(environment: AccountEnvironment): string[] {
  const own = environment['XDG_DATA_HOME'];
  if (own) return [join(own, 'opencode')];
  const roots = [process.env['XDG_DATA_HOME'], process.env['LOCALAPPDATA'], join(homedir(), '.local/share')];
  return [...new Set(roots.flatMap((root) => (root ? join(root, 'opencode') : []))), join(homedir(), '.opencode/data')];
}

export function openCodeAuthPaths(environment: AccountEnvironment): string[] {
  return openCodeDataDirectories(environment).map((directory) => join(directory, 'auth.json'));
}

/** Each channel of releases has a database of its own. */
async function openCodeCredentialDatabasePaths(environment: AccountEnvironment): Promise<string[]> {
  const directories = openCodeDataDirectories(environment);
  const [first = ''] = directories;
  const named = environment['OPENCODE_DB'] || process.env['OPENCODE_DB'];
  if (named)
    return [resolve(first, named)].filter((path) => !isIsolatedAccount(environment) || path.startsWith(first + sep));
  const lists = directories.map(async (directory) =>
    (await readdir(directory).catch(() => []))
      .filter((name) => /^opencode.*\.db$/.test(name))
      .toSorted()
      .map((name) => join(directory, name)),
  );
  return (await Promise.all(lists)).flat();
}

/** With `values`, the rows hold keys and say which is in use; else they hold labels. */
export async function readOpenCodeV2StoredCredentials(
  environment: AccountEnvironment,
  { values = false } = {},
): Promise<CredentialRow[]> {
  const reads = (await openCodeCredentialDatabasePaths(environment)).map((databasePath) =>
    backgroundIo()({ kind: 'credential-read', databasePath, values }).catch(() => []),
  );
  return (await Promise.all(reads)).flat();
}

/** Removes every credential of these integrations. */
export async function deleteOpenCodeV2CredentialsFor(
  environment: AccountEnvironment,
  candidates: string[],
): Promise<void> {
  if (candidates.length === 0) return;
  for (const databasePath of await openCodeCredentialDatabasePaths(environment))
    await backgroundIo()({ kind: 'credential-delete', databasePath, candidates });
}
