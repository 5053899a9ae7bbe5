/*
 * Pins what normalizeInput accepts, completes and refuses, and how readJsonBody treats the size of
 * a request body. The definition tests go through normalize, which starts from a valid stdio
 * server and lays the fields of the case over it, so a refusal comes from those fields alone.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { readJsonBody } from '../gateway-input.ts';
import { normalizeInput } from './utility-record.ts';

/**
 * Both flags are on, as they are for a new utility, so a case may leave out scope and bindings
 * without being refused for it.
 */
const normalize = (fields: object) =>
  normalizeInput(
    { kind: 'mcp', name: 'Files', description: '', config: { transport: 'stdio', command: 'serve' }, ...fields },
    { acceptMissingScope: true, acceptMissingBindings: true },
  );
/**
 * The spread in normalize is shallow, so this replaces the whole config and nothing of the stdio
 * default remains beside the URL.
 */
const remote = (config: object) => ({ config: { transport: 'http', url: 'https://a.test/mcp', ...config } });
const credential = { id: 'key', label: 'Key', secretRef: 'secret_1', required: true };

// The id and appOwned given here must vanish: a definition cannot choose its identity or claim to
// belong to the app. MAX_TOKENS, TOKEN_FILE and the {env:KEY} header must pass although they
// resemble secrets.
test('a definition is trimmed, filled in and rid of what its kind does not name', () => {
  const config = {
    transport: 'http',
    url: 'https://A.test',
    stray: 1,
    headers: { Authorization: 'Bearer {env:KEY}' },
    environment: { MAX_TOKENS: '5', TOKEN_FILE: '/t' },
    oauth: {},
  };
  const { stray: _, ...kept } = config;
  expect(normalize({ name: ' Files ', config, id: 'mine', appOwned: true })).toStrictEqual({
    kind: 'mcp',
    name: 'Files',
    description: '',
    enabled: true,
    activation: 'on_demand',
    scope: { level: 'global' },
    config: { ...kept, url: 'https://a.test/', oauth: { enabled: true } },
    credentials: [],
    harnessBindings: [{ harnessId: '*', strategy: 'mcp' }],
  });
});

// The second value needs to be only a part of the message. In the supportingFiles case it names
// the second path, which shows that "a/..b" passed: two dots are refused as a whole segment, not
// inside a name.
test.for<[object, string]>([
  [{ description: undefined }, 'Utility description must be a string'],
  [{ config: { transport: 'stdio', command: ' ' } }, 'stdio MCP utilities require a command'],
  [{ config: { transport: 'sse' } }, 'sse MCP utilities require a URL'],
  [remote({ url: 'file:///etc/passwd' }), 'MCP URL must use HTTP or HTTPS'],
  [remote({ url: 'https://me@a.test' }), 'MCP URL must use an opaque credential reference for secrets'],
  [remote({ url: 'https://a.test/?apiKey=1' }), 'MCP URL must use an opaque credential reference for secrets'],
  [remote({ headers: { 'X-Api-Key ': 'k' } }), 'field "X-Api-Key " must use an opaque credential reference'],
  [remote({ more: [{ deep: { clientSecret: 'k' } }] }), 'field "clientSecret" must use an opaque credential reference'],
  [remote({ oauth: { audience: 'x' } }), 'MCP OAuth config field "audience" is not supported'],
  [{ kind: 'skill', config: { instructions: 'x', supportingFiles: ['a/..b', 'a\\..\\b'] } }, 'path: a\\..\\b'],
  [{ scope: { level: 'thread', projectId: 'p', threadId: '..' } }, 'Thread ID is not a valid id'],
  [{ credentials: [{ ...credential, required: undefined }] }, 'Utility credential 0 required must be a boolean'],
  [{ credentials: [credential, credential] }, 'Duplicate utility credential ID: key'],
  [{ harnessBindings: ['mcp', 'native'].map((strategy) => ({ harnessId: '*', strategy })) }, 'harness binding: *'],
])('%j is refused', ([fields, sentence]) => {
  expect(() => normalize(fields)).toThrow(sentence);
});

test('a body is read up to its limit, and one beyond leaves the stream open for the answer', async () => {
  // The JSON text takes 7 bytes and spaces fill the rest, so body(1_000_000) is exactly 1,000,000
  // bytes long and still parses.
  const body = (bytes: number) => Readable.from([Buffer.from('{"a":1}'), Buffer.alloc(bytes - 7, ' ')]);
  expect(await readJsonBody(body(1_000_000))).toEqual({ a: 1 });
  // The first chunk is already one byte over, and the stream never ends, so the read settles only
  // if it gives up at the limit.
  const endless = new Readable({ read: () => endless.push(Buffer.alloc(1_000_001)) });
  await expect(readJsonBody(endless)).rejects.toThrow('Utility request is too large');
  expect(endless.destroyed).toBe(false);
});
