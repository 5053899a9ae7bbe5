/** What lasts until somebody changes the settings of a Vantle, or the machine itself. Whoever goes on to ask is soon locked out. */

export const HOST_KEY_CHANGED = 'The SSH host key changed or was revoked. Verify it before updating OpenSSH trust.';
export const HOST_KEY_REFUSED = 'The SSH host fingerprint was not accepted.';
export const HOST_KEY_UNKNOWN = 'The SSH host key of this Vantle is not trusted yet. Try again to see its fingerprint.';
export const KEY_EXCHANGE_TOO_OLD =
  'This Vantle’s SSH server cannot use post-quantum key exchange. Upgrade OpenSSH there, or explicitly allow classical key exchange in its connection settings.';
export const LOGIN_REFUSED =
  'The Vantle refused the login. Check the user name and the key or password in its connection settings.';

const REFUSALS = [HOST_KEY_CHANGED, HOST_KEY_REFUSED, HOST_KEY_UNKNOWN, KEY_EXCHANGE_TOO_OLD, LOGIN_REFUSED];

export function isRefusal(issue: string): boolean {
  return REFUSALS.some((refusal) => issue.startsWith(refusal));
}
