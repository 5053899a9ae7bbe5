import { homedir } from 'node:os';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { runProgram } from '../../base/run-program.ts';
import { ANTIGRAVITY_PROFILE } from './antigravity-update-hold.ts';

/** Where Antigravity keeps its sign-in, below its home. The first that is there counts. */
export const ANTIGRAVITY_TOKEN_FILES = ['antigravity-oauth-token', 'oauth-token.json'].map(
  (name) => `${ANTIGRAVITY_PROFILE}/${name}`,
);
const KEYCHAIN_ITEM = ['-s', 'gemini', '-a', 'antigravity'];
const KEYRING_PREFIX = 'go-keyring-base64:';

interface KeychainOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  log?: Log;
}

/** What the token file of a home would hold: on a Mac whose keychain took the sign-in, there is none. */
export async function readAntigravityKeychainToken(
  home: string,
  { env, platform = process.platform, log = Logger }: KeychainOptions = {},
): Promise<string | undefined> {
  // All homes share one keychain, and its item is that of the user's own.
  if (platform !== 'darwin' || home !== homedir()) return undefined;
  const { code, end, stdout } = await runProgram('security', ['find-generic-password', ...KEYCHAIN_ITEM, '-w'], {
    ...(env && { env }),
    timeoutMs: 8_000,
    maxBytes: 65_536,
  });
  const text = stdout.toString().trim();
  const json = text.startsWith(KEYRING_PREFIX)
    ? Buffer.from(text.slice(KEYRING_PREFIX.length), 'base64').toString()
    : text;
  if (code === 0 && isRecord(parseJson(json))) return json;
  log.dev('Antigravity keychain token unavailable:', { end, code });
  return undefined;
}
