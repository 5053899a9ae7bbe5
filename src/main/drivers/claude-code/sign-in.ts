/*
 * Holds the arguments with which Claude Code signs in, signs out and reports its status, and turns
 * the JSON of that report into the app's own status.
 */
import { stripVTControlCharacters } from 'node:util';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { SignIn } from '../sign-in.ts';
import { accountId, method, SIGNED_OUT, signedIn, text, unrecognised } from '../sign-in-status.ts';

export const claudeSignIn: SignIn = {
  provider: { id: 'anthropic', name: 'Anthropic' },
  statusArgs: ['auth', 'status', '--json'],
  parseStatus: parseClaudeStatus,
  // Any other `mode` adds no flag, and an empty `accountHint` is left out like a missing one.
  loginArgs: ({ mode, accountHint, sso }) => [
    'auth',
    'login',
    ...(mode === 'console' ? ['--console'] : mode === 'subscription' ? ['--claudeai'] : []),
    ...(accountHint ? ['--email', accountHint] : []),
    ...(sso ? ['--sso'] : []),
  ],
  logoutArgs: () => ['auth', 'logout'],
};

export function parseClaudeStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  // Terminal control sequences around or inside the JSON would keep it from being parsed.
  const status = parseRecord(stripVTControlCharacters(output));
  if (!status) return unrecognised('Claude Code did not report a recognizable authentication status.', succeeded);
  // Only a literal `true` counts as signed in; a record without the field means signed out, not
  // unrecognised.
  if (status.loggedIn !== true) return SIGNED_OUT;
  // Claude Code's own word for the maker itself, beside the clouds that also offer its models.
  const label = status.apiProvider === 'firstParty' ? 'Anthropic' : (text(status.apiProvider) ?? 'Anthropic');
  return signedIn([
    { id: accountId(label), providerId: 'anthropic', label, ...method(status.authMethod), active: true },
  ]);
}
