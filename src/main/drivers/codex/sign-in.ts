import { stripVTControlCharacters } from 'node:util';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { SignIn } from '../sign-in.ts';
import { SIGNED_OUT, signedIn, unrecognised } from '../sign-in-status.ts';

export const codexSignIn: SignIn = {
  provider: { id: 'openai', name: 'OpenAI' },
  statusArgs: ['login', 'status'],
  parseStatus: parseCodexStatus,
  loginArgs: ({ mode }) => ['login', ...(mode === 'device' ? ['--device-auth'] : [])],
  logoutArgs: () => ['logout'],
};

export function parseCodexStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output).trim();
  if (/not logged in|logged out|no authentication/i.test(answer)) return SIGNED_OUT;
  // Part of the key may stand behind it.
  const way =
    /logged in(?:\s*using)?\s+(\S.*?)(?:\s+-\s.*)?$/im.exec(answer)?.[1] ??
    /^(API key) configured\b/im.exec(answer)?.[1];
  if (way === undefined) return unrecognised('Codex did not report a recognizable login status.', succeeded);
  return signedIn([{ id: 'openai', providerId: 'openai', label: 'OpenAI', method: way.trim(), active: true }]);
}
