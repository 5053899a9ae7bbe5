import { expect, test, vi } from 'vitest';
import { ProxySignIn } from './proxy-sign-in.ts';

test('only the proxy itself gets its name and password, and once for a request', () => {
  vi.stubEnv('HTTPS_PROXY', 'http://ada:%231%2F100%25@proxy.example:3128');
  const proxy = new ProxySignIn();
  const asks = (requestId: string, source: 'Proxy' | 'Server', origin = 'http://proxy.example:3128') =>
    proxy.answer({ requestId, frameId: '1', authChallenge: { source, origin, realm: 'company' } });
  const known = { accept: true, text: 'ada', password: '#1/100%' };
  expect([asks('a', 'Proxy'), asks('a', 'Proxy'), asks('b', 'Proxy')]).toEqual([known, undefined, known]);
  expect([asks('c', 'Server'), asks('d', 'Proxy', 'http://proxy.example:8080')]).toEqual([undefined, undefined]);
  vi.unstubAllEnvs();
});
