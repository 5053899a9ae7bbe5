import { expect, test } from 'vitest';
import { redact } from './redaction.ts';

test.each([
  ['Authorization: Bearer abc.def-1 next', 'Authorization: [REDACTED] next'],
  ['authorization=abc123 user=ann', 'authorization=[REDACTED] user=ann'],
  ['Authorization: Basic dXNlcjpwYXNz, more', 'Authorization: [REDACTED], more'],
  ['sent bearer  xyz== to it', 'sent bearer [REDACTED] to it'],
  ['token=abc;password: hunter2 api-key = k', 'token=[REDACTED];password: [REDACTED] api-key = [REDACTED]'],
  ['{"password":"a b, \\"c\\"","user":"ann"}', '{"password":"[REDACTED]","user":"ann"}'],
  ['{"body":"{\\"access_token\\":\\"a b\\",\\"n\\":1}"}', '{"body":"{\\"access_token\\":\\"[REDACTED]\\",\\"n\\":1}"}'],
  ['env OPENAI_API_KEY=sk-1 client_secret: x', 'env OPENAI_API_KEY=[REDACTED] client_secret: [REDACTED]'],
  ['{"token":42}', '{"token":[REDACTED]}'],
  ['https://x.test/cb?refresh_token=a,b&page=2', 'https://x.test/cb?refresh_token=[REDACTED]&page=2'],
  ['AWS_SECRET_ACCESS_KEY=a/b passphrase: c', 'AWS_SECRET_ACCESS_KEY=[REDACTED] passphrase: [REDACTED]'],
  ['remote https://ann:p@ss@x.test/a.git gone', 'remote https://ann:[REDACTED]@x.test/a.git gone'],
  ['wrong key: sk-proj-0123456789abcdef01.', 'wrong key: [REDACTED].'],
  ['https://ghp_0123456789abcdef@x.test/a', 'https://[REDACTED]@x.test/a'],
  ['-----BEGIN RSA PRIVATE KEY-----\nAAAA\n-----END RSA PRIVATE KEY-----\nread', '[REDACTED]\nread'],
  [
    `Unexpected token 'k', ..."{ "pin": k123, "a"... is not valid JSON`,
    `Unexpected token 'k', [REDACTED] is not valid JSON`,
  ],
  ['{"secret":"cut off', '{"secret":"[REDACTED]'],
])('removes the credential of %s', (text, expected) => {
  expect(redact(text)).toBe(expected);
});

test('leaves ordinary text alone', () => {
  const text =
    'tokens: 12, tokenizer=bpe, "password" is missing, authorization failed: code 5, mytoken=1, http://127.0.0.1:3000/@vite';
  expect(redact(text)).toBe(text);
});

test('long hostile text takes no long time', () => {
  const began = performance.now();
  for (const part of [
    'token=\\"',
    'authorization: basic ',
    'password="\\',
    'bearer ',
    'token',
    '://a:',
    'eyJ-',
    'sk-',
    '-----BEGIN ',
    "Unexpected token 'a', ",
    ' '.repeat(50),
  ])
    redact(part.repeat(65_536 / part.length));
  expect(performance.now() - began).toBeLessThan(2_000);
});
