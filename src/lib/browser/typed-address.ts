import { buildBrowserSearchUrl } from './search-engines.ts';
import type { BrowserSearchEngine } from '../types/app-config.ts';
import { validateBrowserUrl } from './addresses.ts';

const LOCAL_HOST = /^(localhost|.+\.(localhost|local|test)|\d+(\.\d+){3}|\[.+\])$/i;
const HOST = /^(\[[\da-f:]+\]|[^\s/:?#@]+)(:\d{1,5})?(?=[/?#]|$)/i;

/** Where the words of an address field lead: to a site, or to a search for them. Fails for an address that no tab may load. */
export function addressForTyped(typed: string, engine: BrowserSearchEngine): string {
  const text = typed.trim();
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text)) return validateBrowserUrl(text);
  const [, host = '', port] = (!/\s/.test(text) && HOST.exec(text)) || [];
  // What runs on this machine, or on a port of its own, rarely has a certificate.
  const scheme = LOCAL_HOST.test(host) || (port && port !== ':443') ? 'http' : 'https';
  const isSite = (scheme === 'http' || /\.\p{L}[\p{L}\d-]+$/u.test(host)) && URL.canParse(`${scheme}://${text}`);
  return validateBrowserUrl(isSite ? `${scheme}://${text}` : buildBrowserSearchUrl(engine, text));
}
