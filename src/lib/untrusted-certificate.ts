import { APP_NAME } from './brand.ts';

/** How programs word it, each in its own way. */
const UNTRUSTED =
  /self[- ]signed certificate|unable to (?:verify the first|get (?:local )?issuer) certificate|SELF_SIGNED_CERT|UNABLE_TO_(?:VERIFY|GET_ISSUER)|unknown ?issuer/i;

export const UNTRUSTED_CERTIFICATE = `The connection is signed by an authority that this system does not trust, as in company networks that look into all traffic. Add that authority's certificate to those of the system (whoever runs the network has it), then start ${APP_NAME} again.`;

/** Whether a request failed for want of trust, which no waiting cures. */
export function isUntrustedCertificate(text: string): boolean {
  return UNTRUSTED.test(text);
}
