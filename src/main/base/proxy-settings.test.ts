import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { explainConnection } from '../../lib/connection-failure.ts';
import { namingProxy, trustingSystem } from './proxy-settings.ts';

/** The proxy is the whole process's. */
const PROGRAM = `
  import { followProxySettings } from './proxy-settings.ts';
  followProxySettings();
  const { cause } = await fetch('http://example.invalid').catch((error) => error);
  console.log(JSON.stringify([process.env.HTTP_PROXY, cause.port]));`;

test.each([
  ['127.0.0.1:1', 'http://127.0.0.1:1', 1],
  ['http://ada:100%@127.0.0.1:1', 'http://ada:100%25@127.0.0.1:1', 1],
  ['http://ada:#1/a@b?@127.0.0.1:1', 'http://ada:%231%2Fa%40b%3F@127.0.0.1:1', 1],
  ['socks5h://127.0.0.1:1', 'socks5h://127.0.0.1:1', 1],
  ['socks4://127.0.0.1:1', 'socks4://127.0.0.1:1', null],
])('with the proxy %s programs begin, and ask it where they can', (given, handedOn, asked) => {
  const output = execFileSync(process.execPath, ['--input-type=module', '--eval', PROGRAM], {
    cwd: import.meta.dirname,
    env: { HTTP_PROXY: given },
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  expect(JSON.parse(output)).toEqual([handedOn, asked]);
});

test('the proxy of a network that somebody has left is told from the address that they asked for', () => {
  const environment = {
    HTTPS_PROXY: 'http://ada:secret@proxy.example:8080',
    http_proxy: 'http://127.0.0.1:3128',
    NO_PROXY: 'localhost,127.0.0.1',
  };
  const explain = (failure: string) => explainConnection(namingProxy(failure, environment));
  expect(explain('getaddrinfo ENOTFOUND proxy.example')).toMatch(
    /^The proxy proxy\.example:8080, .* remove that variable, then log out/,
  );
  expect(explain('connect ECONNREFUSED 127.0.0.1:3128')).toMatch(/^The proxy 127\.0\.0\.1:3128, /);
  // A network that wants a sign-in gives its own address to each name.
  expect(explain('Connection error.: connect ECONNREFUSED 192.0.2.1:8080')).toMatch(/^The proxy proxy\.example:8080, /);
  expect(explain('connect ECONNREFUSED 127.0.0.1:8080')).toMatch(/^Nobody answers at 127\.0\.0\.1:8080/);
  const timeout = 'Request timed out.: Connect Timeout Error (attempted address: 127.0.0.1:3128, timeout: 10000ms)';
  expect(explain(timeout)).toMatch(/^The proxy 127\.0\.0\.1:3128, /);
  expect(explain(timeout.replace('3128', '443'))).toMatch(/^No answer came in time/);
  expect(explain('getaddrinfo ENOTFOUND api.example')).toMatch(/^api\.example was not found/);
  expect(explain('connect ECONNREFUSED 127.0.0.1:11434')).toMatch(/^Nobody answers at 127\.0\.0\.1:11434/);
  const noHttps = 'error:0A00010B:SSL routines:tls_validate_record_header:wrong version number';
  expect(explain(noHttps)).toMatch(/^What answers there speaks no https/);
  expect(explainConnection(namingProxy(noHttps, { https_proxy: 'https://proxy.example:8080' }))).toMatch(
    /^The proxy proxy\.example:8080 speaks no https\. .* begin with http:/,
  );
  expect(explain('connect ECONNREFUSED 127.0.0.1:31280')).toMatch(/^Nobody answers at 127\.0\.0\.1:31280/);
});

test('a program begins although its user has told Node.js whom to trust', () => {
  const told = { NODE_OPTIONS: '--use-openssl-ca' };
  const begin = (environment: Record<string, string>, ...args: string[]) =>
    execFileSync(process.execPath, [...args, '-p', 'process.env.NODE_USE_SYSTEM_CA'], {
      env: trustingSystem(environment, args),
      encoding: 'utf8',
    });
  expect([begin({}), begin(told), begin({}, '--use-openssl-ca')]).toEqual(['1\n', 'undefined\n', 'undefined\n']);
});
