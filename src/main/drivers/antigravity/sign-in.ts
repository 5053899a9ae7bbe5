import { stripVTControlCharacters } from 'node:util';
import { errorText } from '../../../lib/error-text.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import type { AccountEnvironment, SignIn } from '../sign-in.ts';
import { SIGNED_OUT, signedIn, STATUS_LIMITS, unrecognised } from '../sign-in-status.ts';
import { antigravityModelSlugs, holdAntigravitySelfUpdate } from './antigravity-update-hold.ts';

export const antigravitySignIn: SignIn = {
  beforeStart: holdAntigravitySelfUpdate,
  isSlow: true,
  readStatus: (_projectPath, environment) => readAntigravityStatus(environment),
  loginArgs: () => [],
  logoutArgs: () => ['--print', '/logout'],
  verifyLogout: assertLoggedOut,
  pickerLogin: true,
};

/** Antigravity has no status command, but lists its models only to whom it knows. */
export function parseAntigravityStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output).trim();
  if (/please sign in|sign in to view|authentication required/i.test(answer)) return SIGNED_OUT;
  // One word of a failure reads like a model.
  if (!succeeded || antigravityModelSlugs(answer).length === 0)
    return unrecognised('Antigravity did not report a recognizable authentication status.', succeeded);
  return signedIn([{ id: 'google', providerId: 'google', label: 'Google', active: true }]);
}

/** Asked outside any project. A refusal counts by its first line, whatever was printed before it. */
async function readAntigravityStatus(environment: AccountEnvironment): Promise<HarnessAuthStatus> {
  try {
    const env = await buildProcessEnvironmentAsync({ base: { ...process.env, ...environment } });
    await holdAntigravitySelfUpdate(env);
    const { stdout, stderr } = await runHarnessCommand('agy', ['models'], { env, ...STATUS_LIMITS });
    return parseAntigravityStatus(stdout.trim() || stderr, true);
  } catch (error) {
    return parseAntigravityStatus(errorText(error), false);
  }
}

function assertLoggedOut({ state }: HarnessAuthStatus): void {
  if (state === 'unauthenticated') return;
  throw new Error(
    state === 'authenticated'
      ? 'Antigravity is still authenticated after logout. Environment API keys cannot be disconnected by logout.'
      : 'Antigravity logout could not be verified. Refresh the account status and retry.',
  );
}
