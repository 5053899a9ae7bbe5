/**
 * Whether an address leads to this machine or the local network, judged by its text alone: no name is resolved.
 */

const PRIVATE_IPV4 = /^(127|10|172\.(1[6-9]|2\d|3[01])|192\.168)\./;
const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;
const LOCAL_HOSTS = new Set(['localhost', '::1', '::', '0.0.0.0']);
/** Link-local, unique-local and IPv4 written as IPv6. */
const INTERNAL_IPV6 = /^(fe[89ab]|f[cd]|::ffff:)/;

/** Loopback, the private IPv4 networks and `.localhost` names over `http:` or `https:`. */
export function isLocalDevelopmentUrl(value: string): boolean {
  const url = URL.parse(value);
  return url !== null && isLocal(url);
}

/**
 * Whether this process must not connect to the address: everything local, and the ranges where cloud metadata
 * and other internal services answer. A caller that follows redirects asks again for every hop.
 */
export function isBlockedFetchHost(value: string | URL): boolean {
  const url = typeof value === 'string' ? URL.parse(value) : value;
  if (url === null) return false;
  if (isLocal(url)) return true;
  const host = hostOf(url);
  return (IPV4.test(host) && host.startsWith('169.254.')) || (host.includes(':') && INTERNAL_IPV6.test(host));
}

/** Whether a host, given without brackets, is a private, loopback, link-local or unspecified address. No name is. */
export function isPrivateIpAddress(hostname: string): boolean {
  if (IPV4.test(hostname)) {
    const groups = hostname.split('.').map(Number);
    const plain = groups.join('.');
    return groups.some((group) => group > 255) || PRIVATE_IPV4.test(plain) || /^(0|169\.254)\./.test(plain);
  }
  // Parsing brings every spelling of an IPv6 address to its shortest.
  const address = URL.parse(`http://[${hostname.replace(/%.*/, '')}]`)?.hostname.slice(1, -1) ?? '';
  const [, high, low] = /^::ffff:(\w+):(\w+)$/.exec(address) ?? [];
  if (!high || !low) return /^(::1?$|fe[89ab]\w:|f[cd]\w\w:)/.test(address);
  const groups = [high, low].map((half) => Number.parseInt(half, 16)).flatMap((half) => [half >> 8, half & 255]);
  return isPrivateIpAddress(groups.join('.'));
}

/** Scheme, host and port of an address. */
export function originOf(value: string): string | undefined {
  return URL.parse(value)?.origin;
}

/** Whether a page's address belongs to the preview served at an origin. */
export function isPreviewOriginUrl(value: string, origin: string): boolean {
  const base = origin.replace(/\/$/, '');
  return base !== '' && (value === base || value.startsWith(`${base}/`));
}

function isLocal(url: URL): boolean {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return false;
  const host = hostOf(url);
  return LOCAL_HOSTS.has(host) || host.endsWith('.localhost') || (IPV4.test(host) && PRIVATE_IPV4.test(host));
}

function hostOf(url: URL): string {
  return url.hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '');
}
