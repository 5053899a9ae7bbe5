import { FailureOfKind } from '../../../lib/providers/failure-of-kind.ts';
import { remoteFailureDetail, unreachableHostIssue } from './remote-failure.ts';

/** What the client exits with when it is its own failure, and not the remote command's. */
export const CLIENT_FAILED = 255;

export const HOST_KEY_CHANGED = 'The SSH host key changed or was revoked. Verify it before updating OpenSSH trust.';

export const HOST_KEY_REFUSED = 'The SSH host fingerprint was not accepted.';

const CONNECTION_LOST = 'The connection to the Vantle was lost. Check the network, then try again.';
const LOST = /Timeout, server .* not responding|Broken pipe|closed by remote host|Connection reset/;

/** What the client's end says of a connection that had stood. */
export function connectionLoss(stderr: string, exitCode: number | null): string | undefined {
  return exitCode === CLIENT_FAILED && (stderr === '' || LOST.test(stderr)) ? CONNECTION_LOST : undefined;
}

/** Whether a host key may be the reason. Of a host on the way the client only says that it closed the connection. */
export function mayLackTrust(stderr: string): boolean {
  return /Host key verification failed|kex_exchange_identification/.test(stderr);
}

/** The Vantle could not be reached, or did not let the user in. Nothing is known of the command. */
export class VantleConnectionError extends FailureOfKind {
  override readonly name = 'VantleConnectionError';

  /** Waiting helps until the Vantle is back, and never against a refusal. */
  constructor(issue: string) {
    super(isRefusal(issue) ? 'unknown' : 'network', issue);
  }

  static timedOut(): VantleConnectionError {
    return new VantleConnectionError('The Vantle did not respond before the connection timeout.');
  }

  static of(stderr: string, platform: string, host: string): VantleConnectionError {
    const issue = ISSUES.find(([pattern]) => pattern.test(stderr))?.[1];
    if (issue !== undefined) return new VantleConnectionError(issue);
    if (UNREACHABLE.test(stderr)) return new VantleConnectionError(unreachableHostIssue(platform, host));
    const detail = remoteFailureDetail(stderr);
    return new VantleConnectionError(`SSH connection failed (${CLIENT_FAILED})${detail && `: ${detail}`}`);
  }
}

const ISSUES: readonly [RegExp, string][] = [
  [/REMOTE HOST IDENTIFICATION HAS CHANGED|REVOKED HOST KEY|marked as revoked/, HOST_KEY_CHANGED],
  [
    /Host key verification failed/,
    'The SSH host key of this Vantle is not trusted yet. Try again to see its fingerprint.',
  ],
  [
    /no matching key exchange method/,
    'This Vantle’s SSH server cannot use post-quantum key exchange. Upgrade OpenSSH there, or explicitly allow classical key exchange in its connection settings.',
  ],
  [
    /Permission denied \(|Too many authentication failures|No supported authentication methods/,
    'The Vantle refused the login. Check the user name and the key or password in its connection settings.',
  ],
  [LOST, CONNECTION_LOST],
];

const REFUSALS = [
  ...ISSUES.map(([, sentence]) => sentence).filter((sentence) => sentence !== CONNECTION_LOST),
  HOST_KEY_REFUSED,
];

/** Whether this lasts until somebody changes the settings or the Vantle. */
export function isRefusal(issue: string): boolean {
  return REFUSALS.some((refusal) => issue.startsWith(refusal));
}

const UNREACHABLE =
  /Could not resolve hostname|Connection refused|timed out|No route to host|(?:Network|Host) is unreachable|Connection closed|banner exchange/i;
