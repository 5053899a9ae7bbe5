import { lookup } from 'node:dns/promises';
import { isBlockedFetchHost, isPrivateIpAddress } from '../../lib/local-development-url.ts';

/** 100.64.0.0/10, where mesh networks put their machines, with names and certificates that are valid anywhere. */
const SHARED_ADDRESS = /^100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./;

/**
 * For links that others wrote, of which none may lead into this machine or its network. A name that resolves otherwise a
 * moment later gets no request either: no local service has its certificate.
 */
export async function isPublicHttpsUrl(address: string): Promise<boolean> {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || isBlockedFetchHost(url)) return false;
  const found = await lookup(url.hostname.replace(/^\[|\]$/g, ''), { all: true });
  return found.every((each) => !isPrivateIpAddress(each.address) && !SHARED_ADDRESS.test(each.address));
}
