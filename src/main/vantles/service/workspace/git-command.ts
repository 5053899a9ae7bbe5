/*
 * Runs git in a directory and turns an unsuccessful end into an error with a readable message.
 * `gitCommand` returns the output, or sorts the failure by how the run ended; for an ordinary
 * failure, `describeGitFailure` looks for a sentence in the table, and git's own reasons serve
 * when none fits.
 */
import { type GitRunOptions, hasSucceeded, runGitProgram } from '../../../git/git-runner.ts';

const MAX_OUTPUT_BYTES = 524_288;
const MAX_ERROR_LENGTH = 8_192;
const TIMEOUT_MS = 120_000;
/** Behind this come the reasons, before it may stand how far the work was. */
const REASONS = /^(?:fatal|error): [^]*/m;

/** In this order: git ends many failures with the same general line. */
const DESCRIPTIONS: readonly (readonly [RegExp, string])[] = [
  [
    /REMOTE HOST IDENTIFICATION HAS CHANGED/,
    'GitHub’s host key changed on the Vantle. Verify the new key fingerprint before trusting it.',
  ],
  [
    /Host key verification failed/,
    'GitHub is not trusted by OpenSSH on the Vantle. Verify GitHub’s host fingerprint, then update the Vantle’s known hosts.',
  ],
  [
    /Repository not found|does not appear to be a git repository/i,
    'The repository was not found, or this GitHub account has no access to it. Check the repository URL and account permissions.',
  ],
  [
    /Permission denied.*publickey/i,
    'GitHub rejected the SSH identity. The app mirrors the identity this computer uses; if it still fails, configure a dedicated Git key for this Vantle.',
  ],
  [
    /could not read from remote repository/i,
    'GitHub refused the request over SSH. Check that this account can reach the repository and that the Vantle’s Git identity is still valid.',
  ],
  [
    /not a git repository|no git repository/i,
    'This Vantle checkout is not a Git repository yet. Initialize it, or clone the project’s GitHub repository into it.',
  ],
  [
    /Could not resolve hostname|Name or service not known/i,
    'The Vantle cannot resolve the Git host. Check its DNS and network connection.',
  ],
  [
    /Connection timed out|Network is unreachable|Connection refused/i,
    'The Vantle cannot reach the Git host over SSH. Check its network and firewall.',
  ],
  [/No space left on device/i, 'The Vantle has no disk space available for this checkout.'],
  [
    /uncommitted changes|would be overwritten/i,
    'The Vantle checkout has uncommitted changes that this operation would overwrite. Commit or discard them first.',
  ],
];

/** What a failure of git means on this machine; undefined when its own text says it best. */
export function describeGitFailure(text: string): string | undefined {
  // The first match wins. A text with both "Host key verification failed" and "Could not read from
  // remote repository" gets the advice on the host key; with the general pattern first, it would
  // be told only that access was refused.
  return DESCRIPTIONS.find(([pattern]) => pattern.test(text))?.[1];
}

/** What git printed. */
export async function gitCommand(
  directory: string,
  args: readonly string[],
  options: Pick<GitRunOptions, 'env' | 'asked' | 'maxBytes' | 'onProgress'> = {},
): Promise<string> {
  // The options come last, so a caller's `maxBytes` replaces the default. The time limit is not
  // among the options that the type admits.
  const run = await runGitProgram(directory, args, { timeoutMs: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES, ...options });
  if (hasSucceeded(run)) return run.stdout.toString('utf8');
  // How the run ended is asked before what it printed, because output that was cut short says
  // nothing about the cause.
  if (run.end === 'limit') throw new Error('Git output is too large. Narrow the request.');
  if (run.end === 'timeout') throw new Error('Remote Git operation timed out.');
  if (run.error !== undefined) throw run.error;
  // The end is kept rather than the beginning, since progress may fill the start and the reasons
  // follow it.
  const text = run.stderr.toString('utf8').slice(-MAX_ERROR_LENGTH).trim();
  // From "Cloning...", then "fatal: bad object", then "hint: x" on lines of their own, the last
  // two remain. The table still sees the whole text, as a telling line may stand before "fatal:".
  // With nothing printed, the signal or the exit code makes up the message.
  const reasons = REASONS.exec(text)?.[0] ?? text;
  throw new Error(describeGitFailure(text) ?? (reasons || `Git ended with ${run.signal ?? `exit code ${run.code}`}.`));
}
