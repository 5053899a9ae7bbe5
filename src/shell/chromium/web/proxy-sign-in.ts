import { unescape } from 'node:querystring';
import type { PageDialogAnswer } from '../../../lib/windows/view-layers.ts';
import type { WebEvents } from './protocol.ts';

const PROXIES = ['HTTPS_PROXY', 'HTTP_PROXY', 'https_proxy', 'http_proxy'];

/** The browser follows the proxy that the environment names, but leaves out the name and password in its address. */
export class ProxySignIn {
  readonly #answered = new Set<string>();

  /** A request that comes back was refused with them, and is the person's to answer. */
  answer({ requestId, authChallenge }: WebEvents['Fetch.authRequired']): PageDialogAnswer | undefined {
    if (authChallenge.source !== 'Proxy' || this.#answered.has(requestId)) return undefined;
    const host = URL.parse(authChallenge.origin)?.host;
    const proxy = PROXIES.map((name) => URL.parse(process.env[name] ?? '')).find(
      (address) => address?.username && address.host === host,
    );
    if (!proxy) return undefined;
    this.#answered.add(requestId);
    return { accept: true, text: unescape(proxy.username), password: unescape(proxy.password) };
  }
}
