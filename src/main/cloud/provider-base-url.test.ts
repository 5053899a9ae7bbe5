import { expect, test } from 'vitest';
import { validateBaseUrl } from './provider-base-url.ts';

test.each([
  [' HTTPS://Deploy.Ledger.dev:443/api// ', false, 'https://deploy.ledger.dev/api'],
  ['https://deploy.ledger.dev/?', false, 'https://deploy.ledger.dev'],
  ['http://localhost:8000/#', true, 'http://localhost:8000'],
  ['https://localhost', false, 'localhost is only permitted in development'],
  ['https://[::ffff:127.0.0.1]', false, 'localhost is only permitted in development'],
  ['http://deploy.ledger.dev', true, 'non-localhost hosts must use https'],
  ['https://ada:secret@deploy.ledger.dev', true, 'must not contain credentials'],
  ['https://deploy.ledger.dev/?team=1', true, 'must be a base URL without a query or fragment'],
  ['https://coolify.example.com', true, 'host looks invented or is a reserved placeholder'],
  ['https://coolify.your-domain.com', true, 'host looks invented or is a reserved placeholder'],
  ['https://coolify.myserver.de', true, 'https://coolify.myserver.de'],
  ['ftp://deploy.ledger.dev', true, 'must use http or https'],
  ['deploy.ledger.dev', true, 'must be an absolute URL with a host'],
])('the base URL %s (development: %s)', (text, development, expected) => {
  const checked = validateBaseUrl(text, { development });
  expect(checked.ok ? checked.baseUrl : checked.reason).toBe(expected);
});
