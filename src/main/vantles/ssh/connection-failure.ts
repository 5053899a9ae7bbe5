import { FailureOfKind } from '../../../lib/providers/failure-of-kind.ts';
import {
  HOST_KEY_CHANGED,
  HOST_KEY_UNKNOWN,
  isRefusal,
  KEY_EXCHANGE_TOO_OLD,
  LOGIN_REFUSED,
} from '../../../lib/vantles/connection-refusals.ts';
import { CONNECTION_LOST, CONNECTION_TIMED_OUT } from '../../../lib/vantles/lost-answer.ts';
import { remoteFailureDetail, unreachableHostIssue } from './remote-failure.ts';

/** What the client exits with when it is its own failure, and not the remote command's. */
export const CLIENT_FAILED = 255;
/** Begins what is told of a failure that the client has no known words for. It may have come at any moment. */
export const CONNECTION_FAILED = `SSH connection failed (${CLIENT_FAILED})`;

const LOST = /Timeout, server .* not responding|Broken pipe|closed by remote host|Connection reset/;

/** What the client's end says of a connection that had stood. One that shares the connection of another goes without a word. */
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
    return new VantleConnectionError(CONNECTION_TIMED_OUT);
  }

  static of(stderr: string, platform: string, host: string): VantleConnectionError {
    const issue = ISSUES.find(([pattern]) => pattern.test(stderr))?.[1] ?? connectionLoss(stderr, CLIENT_FAILED);
    if (issue !== undefined) return new VantleConnectionError(issue);
    if (UNREACHABLE.test(stderr)) return new VantleConnectionError(unreachableHostIssue(platform, host));
    const detail = remoteFailureDetail(stderr);
    return new VantleConnectionError(`${CONNECTION_FAILED}${detail && `: ${detail}`}`);
  }
}

const ISSUES: readonly [RegExp, string][] = [
  [/REMOTE HOST IDENTIFICATION HAS CHANGED|REVOKED HOST KEY|marked as revoked/, HOST_KEY_CHANGED],
  [/Host key verification failed/, HOST_KEY_UNKNOWN],
  [/no matching key exchange method/, KEY_EXCHANGE_TOO_OLD],
  [/Permission denied \(|Too many authentication failures|No supported authentication methods/, LOGIN_REFUSED],
];

const UNREACHABLE =
  /Could not resolve hostname|Connection refused|timed out|No route to host|(?:Network|Host) is unreachable|Connection closed|banner exchange/i;
