import { once } from 'node:events';
import { setGlobalProxyFromEnv } from 'node:http';
import { connect, isIP } from 'node:net';
import { explainConnection, NO_PROXY_AT, speaksNoHttps } from '../../lib/connection-failure.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Environment } from './node-versions.ts';

/** Makes Node.js trust what the system trusts, as the authority of a company whose proxy looks into all traffic. */
export const TRUSTS_SYSTEM = '--use-system-ca';
const THIS_MACHINE = 'localhost,127.0.0.1,::1';
const PROXY_TIMEOUT_MS = 5_000;
const PROXIES = ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy'];

/**
 * The requests of this thread go the way that the environment names for all programs. The variables are made such that agents
 * understand them, too, and ask without a detour what runs on this machine.
 */
export function followProxySettings(environment: Environment = process.env): void {
  const proxies = PROXIES.filter((name) => environment[name]);
  for (const name of proxies) {
    // Many programs take an address without its scheme, or a password with bare signs; others end at its sight.
    const address = (environment[name] ?? '')
      .replace(/^(?!\w+:\/\/)/, 'http://')
      .replaceAll(/%(?![\da-f]{2})/gi, '%25')
      .replace(/(?<=:\/\/).*(?=@)/, (login) => login.replaceAll(/[/\\?#@]/g, encodeURIComponent));
    if (URL.canParse(address)) environment[name] = address;
    else delete environment[name];
  }
  if (proxies.length === 0) return;
  const exceptions = ['NO_PROXY', 'no_proxy'].filter((name) => environment[name]);
  for (const name of exceptions.length > 0 ? exceptions : ['NO_PROXY']) {
    const known = environment[name] ?? '';
    if (known !== '*' && !known.endsWith(THIS_MACHINE)) environment[name] = `${known && `${known},`}${THIS_MACHINE}`;
  }
  // Node.js has no word of its own for a proxy that looks names up, and has each do it.
  const known = proxies.map((name) => [name, environment[name]?.replace(/^socks5h:/i, 'socks5:')]);
  try {
    setGlobalProxyFromEnv({ ...environment, ...Object.fromEntries(known) });
  } catch (error) {
    process.emitWarning(`The proxy that the environment names can't be used: ${errorText(error)}`);
  }
}

/**
 * The environment of a program that may be a package manager, or come by one: without such an authority, it would install
 * nothing. Node.js ends when it is told of two places to look in.
 */
export function trustingSystem(
  environment: Readonly<Record<string, string>>,
  args: readonly string[] = [],
): Record<string, string> {
  const isToldOther = [environment['NODE_OPTIONS'], ...args].some((words) => words?.includes('--use-openssl-ca'));
  return { ...(!isToldOther && { NODE_USE_SYSTEM_CA: '1' }), ...environment };
}

/** A failed request names who did not answer. Where that is the proxy, the person never asked for its address. */
export function namingProxy(failure: string, environment: Environment = process.env): string {
  const [, silent] =
    /\b(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ETIMEDOUT|E(?:HOST|NET)UNREACH|attempted address:) ([\w.:-]*\w)/.exec(
      failure,
    ) ?? [];
  // Of a proxy that has a name, a refusal tells only the number behind it. What is asked directly may have the same port.
  const [, number = '', itsPort] = /^(.+):(\d+)$/.exec(silent ?? '') ?? [];
  const exceptions = `${environment['NO_PROXY']},${environment['no_proxy']}`.split(',');
  const isBehindName = isIP(number) !== 0 && !exceptions.includes(number);
  const lost = PROXIES.map((name) => environment[name] ?? '')
    .filter((address) => URL.canParse(address))
    .map((address) => new URL(address))
    .find(({ hostname, port, protocol }) => {
      const knownPort = port || (protocol === 'https:' ? '443' : '80');
      return (
        [hostname, `${hostname}:${knownPort}`].includes(silent ?? '') ||
        (isBehindName && isIP(hostname) === 0 && itsPort === knownPort) ||
        // Few proxies do, and this one is asked first.
        (protocol === 'https:' && speaksNoHttps(failure))
      );
    });
  return lost ? `${NO_PROXY_AT} ${lost.host}: ${failure}` : failure;
}

/** What to say where nobody answers at the proxy of all https requests. Most programs only tell that they got nowhere. */
export async function explainLostProxy(environment: Environment = process.env): Promise<string | undefined> {
  const address = environment['https_proxy'] || environment['HTTPS_PROXY'] || '';
  if (!URL.canParse(address)) return undefined;
  const { host, hostname, port, protocol } = new URL(address);
  const socket = connect(Number(port) || (protocol === 'https:' ? 443 : 80), hostname.replaceAll(/[[\]]/g, ''));
  socket.setTimeout(PROXY_TIMEOUT_MS, () => socket.destroy(new Error('It is silent')));
  try {
    await once(socket, 'connect');
    return undefined;
  } catch (error) {
    return explainConnection(`${NO_PROXY_AT} ${host}: ${errorText(error)}`);
  } finally {
    socket.destroy();
  }
}
