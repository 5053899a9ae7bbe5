import { expect, test } from 'vitest';
import { setSecretsApart } from './utility-secrets.ts';

test('a secret among variables or headers is known by its name or by its form, and only referred to', () => {
  const plain = { MAX_TOKENS: '9', SORT: 'key', Authorization: 'Bearer {env:MINE}', OPTIONAL_KEY: '' };
  const secret = {
    GITHUB_TOKEN: 'abc',
    'X-Router-Key': 'abc',
    ACCOUNT: 'ghp_0123456789abcdef',
    DATABASE_URL: 'postgres://me:abc@localhost/all',
  };
  const { values, secrets } = setSecretsApart({ ...plain, ...secret });
  expect(values).toEqual({
    ...plain,
    GITHUB_TOKEN: '{env:GITHUB_TOKEN}',
    'X-Router-Key': '{env:X_ROUTER_KEY}',
    ACCOUNT: '{env:ACCOUNT}',
    DATABASE_URL: '{env:DATABASE_URL}',
  });
  expect(secrets.map(({ value }) => value)).toEqual(Object.values(secret));
});
