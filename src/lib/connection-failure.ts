import { APP_NAME } from './brand.ts';

/** How programs word it, each in its own way. A signature fails where an authority was renewed under its old name. */
const UNTRUSTED =
  /certificate signature failure|self[- ]signed certificate|unable to (?:verify the first|get (?:local )?issuer) certificate|SELF_SIGNED_CERT|UNABLE_TO_(?:VERIFY|GET_ISSUER)|unknown ?issuer/i;

/** Who asks for a page by https gets an error in place of the network's own. */
export const FIND_SIGN_IN = 'open http://example.com to see its page';

export const UNTRUSTED_CERTIFICATE = `The connection is signed by an authority that this system does not trust. In a hotel or a café, sign in to the network first: ${FIND_SIGN_IN}. In a company that looks into all traffic, add that authority's certificate to those of the system (whoever runs the network has it), then start ${APP_NAME} again.`;

/** Certificates are held against this system's clock, which may be the one that is wrong. */
const WRONG_TIME = /certificate:? (?:has |is )?(?:expired|not ?(?:yet ?valid|valid ?yet))/i;

/** Programs that the desktop starts know the variables that there were when its person came. */
const LOG_IN_ANEW = 'then log out of this machine and in again';

const MUST_NAME_PROXY = `If this network has a proxy, HTTPS_PROXY must name it: on Linux, write export HTTPS_PROXY=http://address:port into ~/.profile, ${LOG_IN_ANEW}.`;

/**
 * Many a network lets no request out before its page was seen, or but through its proxy. It may as well be a weak signal, so it
 * is waited out.
 */
const NO_WAY_OUT = `In a hotel or a café, http://example.com shows whether the network has a page to agree to first. ${MUST_NAME_PROXY}`;

const MAY_WANT_SIGN_IN = `The network may want you to sign in first: ${FIND_SIGN_IN}. Otherwise check`;
const NO_ANSWER = "What came back is no model's answer.";
/** A web page came where an answer should be, such as that of a hotel's network. */
export const PAGE_ANSWERED = `${NO_ANSWER} ${MAY_WANT_SIGN_IN} the provider's address.`;

/** The same, in place of a file. */
export const PAGE_FOR_FILE = `A web page came instead of the download. ${MAY_WANT_SIGN_IN} whether it lets such files through.`;

/** The status that is made for such networks. */
const WANTS_SIGN_IN = /Network Authentication Required|^(?:[\w ]*error\W+)?511\b/i;

/** The page's server also answers for all others, with the certificate that it has. */
const WRONG_NAME = /does not match certificate's altnames|ALTNAME_INVALID|hostname mismatch|not ?valid ?for ?name/i;

export const CONNECTION_LOST = 'The connection was lost.';
export const CONNECTION_WAIT = `${CONNECTION_LOST} The turn waits until it is back.`;

const SIGNED_OUT_OF_PROXY = /Proxy response \(407\)|Proxy Authentication Required|^(?:[\w ]*error\W+)?407\b/i;

/** A company's guard looks into the traffic and answers in the provider's name. Providers tell why in no page. */
const BLOCKED_BY_PAGE = /\b403\b[^<{]{0,60}<(?:!doctype|html)\b/i;
export const BLOCKED =
  'A web page refused the request, not the provider. This network may let nobody through to there: ask whoever runs it.';

/** What a connection by https comes to where the other side has none. */
const SPEAKS_NO_HTTPS = /wrong version number|TLS ServerName to an IP address/i;
export const speaksNoHttps = (text: string): boolean => SPEAKS_NO_HTTPS.test(text);

/** Stands before the words of a request that did not even get to the proxy that the environment names. */
export const NO_PROXY_AT = 'No proxy answers at';
const NOT_REACHED = 'which HTTPS_PROXY or HTTP_PROXY names, cannot be reached';
/** Whether somebody was told so. */
export const tellsOfLostProxy = (text: string): boolean => text.includes(NOT_REACHED);

/** No waiting cures what somebody has to do in this system or its network first. */
export function isForSystemSettings(text: string): boolean {
  return (
    UNTRUSTED.test(text) ||
    WRONG_TIME.test(text) ||
    WRONG_NAME.test(text) ||
    SIGNED_OUT_OF_PROXY.test(text) ||
    BLOCKED_BY_PAGE.test(text) ||
    (text.startsWith(NO_PROXY_AT) && speaksNoHttps(text))
  );
}

const NO_ANSWER_IN_TIME =
  /^(?:[\w ]*error\W+)?Request timed out\b|(?:Connect|Headers) Timeout Error|\bconnect ETIMEDOUT\b/i;

/** What a program's own words about a connection come to, where that is known. */
export function explainConnection(text: string): string | undefined {
  if (UNTRUSTED.test(text)) return UNTRUSTED_CERTIFICATE;
  if (WRONG_TIME.test(text))
    return "By this system's clock, the server's certificate has expired or is not valid yet. Check the date and the time of this system. If both are right, whoever runs the server has to renew its certificate.";
  if (WRONG_NAME.test(text))
    return `Another server answered than the one that was asked. ${MAY_WANT_SIGN_IN} the address.`;
  if (text.startsWith(NO_ANSWER) || /body is an HTML page/.test(text) || WANTS_SIGN_IN.test(text)) return PAGE_ANSWERED;
  if (SIGNED_OUT_OF_PROXY.test(text))
    return `This network's proxy wants a name and a password, or refused those it got. Put the right ones into its address in HTTPS_PROXY, ${LOG_IN_ANEW}.`;
  if (BLOCKED_BY_PAGE.test(text)) return BLOCKED;
  const [, refusal] = /Proxy response \((\d+)\)/.exec(text) ?? [];
  if (refusal)
    return `This network's proxy lets nobody through to there (${refusal}). Check the address, or ask whoever runs the network.`;
  const [, proxy] = new RegExp(`${NO_PROXY_AT} (\\S+): `).exec(text) ?? [];
  if (proxy && speaksNoHttps(text))
    return `The proxy ${proxy} speaks no https. Let its address in HTTPS_PROXY begin with http://, ${LOG_IN_ANEW}.`;
  if (proxy)
    return `The proxy ${proxy}, ${NOT_REACHED}. If it belongs to a network that you have left, remove that variable, ${LOG_IN_ANEW}.`;
  if (speaksNoHttps(text)) return 'What answers there speaks no https. Check the address and its port.';
  if (NO_ANSWER_IN_TIME.test(text)) return `No answer came in time. Check your connection. ${NO_WAY_OUT}`;
  const [, host] = /getaddrinfo (?:ENOTFOUND|EAI_AGAIN) ([\w.-]+)/.exec(text) ?? [];
  if (host) return `${host} was not found. Check the address and your connection. ${MUST_NAME_PROXY}`;
  // The request had got out.
  if (/^terminated\b|other side closed|socket hang up|Body Timeout Error/.test(text)) return CONNECTION_LOST;
  if (/disconnected before secure TLS|\bECONNRESET\b/.test(text)) return `${CONNECTION_LOST} ${NO_WAY_OUT}`;
  const [, place] = /connect ECONNREFUSED ([\w.:]+:\d+)/.exec(text) ?? [];
  // Nobody gives the port of ordinary sites, and their servers seldom rest.
  if (place?.endsWith(':443')) return `Nobody answers at ${place}. Check the address. ${NO_WAY_OUT}`;
  return place && `Nobody answers at ${place}. Check the address with its port, and whether its server runs.`;
}
