/*
 * Runs the real service, operations and provider client against a small HTTP server on this
 * machine that plays the provider. A test queues replies in `answers` and reads the requests back
 * from `asked`; once the queue is empty, each request is told that the run succeeded. Downloads
 * never leave the process, and files and run records go to two temporary folders. The tests share
 * those folders and run in order: the last one expects what the earlier ones left.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DesignAssignment } from '../../../lib/types/app-config.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { MediaGenerationService } from './media-generation-service.ts';
import { MediaOperations } from './media-operations.ts';
import { ReplicateProvider, type MediaProviderClient } from './replicate-provider.ts';
import { requireToken } from './start-media.ts';

const FILE = 'https://delivery.example/out/picture.png';
/** The connection is lost. */
const NO_ANSWER = {};
/**
 * The markers are compared by identity, so these look-alike empty objects stay distinct. Each
 * needs a literal of its own.
 */
const OVERLOADED = {};
const HALF_AN_ANSWER = {};
/** The network wants a sign-in by now. */
const PAGE_OF_NETWORK = {};
/**
 * The first folder takes the saved media, the second the service's stored run records.
 */
const [root, settings] = ['generation-', 'settings-'].map((name) => mkdtempSync(join(tmpdir(), name))) as [
  string,
  string,
];
const context = { projectId: 'shop', threadId: 'landing' };
const asked: { method: string; path: string; token: string; body: unknown }[] = [];
let answers: object[];
let assignments: DesignAssignment[];
let providerId: string;
let token: string | null;
let isLocked = false;

/** The provider, on this machine. */
const provider = createServer((request, response) => void respond(request, response));

async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
  // The entry is added after the body is read and before an answer is taken, so a client that has
  // its answer finds its request logged.
  asked.push({
    method: request.method ?? '',
    path: request.url ?? '',
    token: request.headers.authorization ?? '',
    body: await bodyOf(request),
  });
  // An empty queue means success, so tests queue only the replies that matter to them.
  const answer = answers.shift() ?? { status: 'succeeded', output: FILE };
  if (answer === NO_ANSWER) return void response.destroy();
  // The connection is cut only after the fragment is written, which leaves the client with broken
  // JSON under a good status.
  if (answer === HALF_AN_ANSWER) return void response.write('{"status":', () => response.destroy());
  if (answer === PAGE_OF_NETWORK)
    return void response.writeHead(200, { 'content-type': 'text/html' }).end('<html>Welcome</html>');
  // A queued object with a `detail` field goes out as a refusal, 422; other plain objects go out
  // with 200.
  response.writeHead(answer === OVERLOADED ? 503 : 'detail' in answer ? 422 : 200, {
    'content-type': 'application/json',
  });
  response.end(JSON.stringify(answer));
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const chunks: unknown[] = await request.toArray();
  // A GET has no body, and parsing an empty text would throw.
  return chunks.length === 0 ? undefined : JSON.parse(chunks.join(''));
}

const options: ConstructorParameters<typeof MediaGenerationService>[0] = {
  storage: new StorageEngine({ root: settings }),
  config: async () => ({ mediaGeneration: { providerId } }),
  vault: {
    isAvailable: () => true,
    exists: async () => token !== null,
    save: async (value) => (token = value),
    // While locked, `exists` still says yes, so a token that can't be read is told apart from one
    // that isn't there.
    async resolve() {
      if (isLocked) throw new Error('The keychain is locked.');
      return token ?? '';
    },
    remove: async () => void (token = null),
  },
  // Called for each run, by which time the server listens; the port isn't known when these options
  // are built. The short poll keeps the tests quick.
  createProvider: (_id, key) =>
    new ReplicateProvider({
      token: key,
      endpoint: `http://127.0.0.1:${(provider.address() as AddressInfo).port}/v1/`,
      pollMs: 5,
    }),
};
const service = new MediaGenerationService(options);
/**
 * Lacks the service, so that a test can join the same places to another one.
 */
const places: Omit<ConstructorParameters<typeof MediaOperations>[0], 'service'> = {
  places: {
    // The folder is named after the kind. As `sessionKind` says "video", even pictures land in
    // video/.
    find: async (_owner, kind) => ({
      root: { path: root, appOwned: false, gitMode: false, assistantId: null },
      absolute: join(root, kind),
      relative: kind,
      display: kind,
    }),
  },
  config: async () => ({ design: { assignments } }),
  sessionKind: async () => 'video',
  fetch: async () => new Response('pixels', { headers: { 'content-type': 'image/png' } }),
};
const operations = new MediaOperations({ ...places, service });

// Port 0 lets the system pick a free one.
beforeAll(() => new Promise<void>((resolve) => void provider.listen(0, '127.0.0.1', resolve)));
afterAll(() => {
  provider.close();
  for (const folder of [root, settings]) rmSync(folder, { recursive: true });
});
// `asked` is emptied in place because the server keeps using the same array. isLocked is not reset
// here; the test that sets it puts it back.
beforeEach(() => {
  asked.length = 0;
  answers = [];
  assignments = [{ id: 'art', label: 'Art', produces: 'image', mediaModel: 'acme/paint' }];
  providerId = 'replicate';
  token = 'secret';
});

test('a picture is made by the model of the user, and lies beside the work it is for', async () => {
  // The first reply answers the POST and the other six the polls. Four broken replies in a row
  // must not end the run, and the empty entry in the output must be passed over for the object
  // with a url.
  answers = [
    { id: 'r1', status: 'starting' },
    NO_ANSWER,
    OVERLOADED,
    HALF_AN_ANSWER,
    PAGE_OF_NETWORK,
    { status: 'processing' },
    { status: 'succeeded', output: ['', { url: FILE }] },
  ];
  // The prompt is trimmed and takes the field "text", which beats the "no" given under the same
  // name in options.
  const input = { kind: 'image', prompt: ' A harbour ', prompt_field: 'text', options: { text: 'no', ratio: '1:1' } };
  expect(await operations.generate(input, context)).toMatchObject({
    file: 'video/acme-paint.png',
    reference: './acme-paint.png',
    provider: 'Replicate',
    bytes: 6,
  });
  expect(readFileSync(join(root, 'video/acme-paint.png'), 'utf8')).toBe('pixels');
  expect(asked.map(({ method, path }) => `${method} ${path}`)).toEqual([
    'POST /v1/models/acme/paint/predictions',
    'GET /v1/predictions/r1',
    'GET /v1/predictions/r1',
    'GET /v1/predictions/r1',
    'GET /v1/predictions/r1',
    'GET /v1/predictions/r1',
    'GET /v1/predictions/r1',
  ]);
  expect(asked[0]).toMatchObject({ token: 'Bearer secret', body: { input: { text: 'A harbour', ratio: '1:1' } } });
});

test('a run that ends while the computer sleeps is not taken for one that takes too long', async () => {
  for (const clock of [Date, performance]) {
    // Bound before the spy replaces it, or the mock would call itself.
    const now = clock.now.bind(clock);
    // From the second request on, both clocks stand an hour ahead, far beyond the five minutes a
    // picture may take.
    const spy = vi.spyOn(clock, 'now').mockImplementation(() => now() + (asked.length > 1 ? 3_600_000 : 0));
    onTestFinished(() => spy.mockRestore());
  }
  // The first poll gets no answer although the time seems to be over. The run must be asked once
  // more, and the empty queue then says it succeeded.
  answers = [{ id: 'r1', status: 'starting' }, NO_ANSWER];
  await expect(operations.generate({ kind: 'image', prompt: 'A harbour' }, context)).resolves.toMatchObject({
    bytes: 6,
  });
});

test('a run that the end of the app has cut off is not paid for twice', async () => {
  const runs = join(settings, 'design/media-runs.json');
  const call = { kind: 'image', prompt: 'A lighthouse' };
  /** As the agent asks once more after the next start. */
  const askAgain = async (id: string, isSaving = false) => {
    const reached = Promise.withResolvers<void>();
    // Signals that the run got this far and then never settles. Neither the save nor the service's
    // cleanup goes on, so the record stays on disk as if the process had ended.
    const end = () => (reached.resolve(), new Promise<never>(() => undefined));
    // Awaits onBegun, so the record is noted before the run hangs. With isSaving the run itself
    // ends, and it is the download that hangs.
    const generate: MediaProviderClient['generate'] = async ({ onBegun }) => {
      await onBegun?.({ id, statusUrl: null });
      return isSaving ? { url: FILE, jobId: id } : end();
    };
    const dying = new MediaGenerationService({ ...options, createProvider: () => ({ generate }) });
    void new MediaOperations({ ...places, service: dying, fetch: end }).generate(call, context);
    await reached.promise;
    // Changes the mark in the stored record between the two requests, so that the service taking
    // over meets another mark than the one this process wrote.
    writeFileSync(runs, readFileSync(runs, 'utf8').replace(/i-\d+-/, 'i-4194303-'));
    asked.length = 0;
    await operations.generate(call, context);
    return asked.map(({ method, path }) => `${method} ${path}`);
  };
  answers = [{ id: 'r7', status: 'processing' }];
  // One poll says processing, the next succeeds, and no POST means no second run.
  expect(await askAgain('r7')).toEqual(['GET /v1/predictions/r7', 'GET /v1/predictions/r7']);
  expect(await askAgain('r6', true)).toEqual(['GET /v1/predictions/r6']);
  // The provider has deleted its file meanwhile.
  answers = [{ id: 'r8', status: 'succeeded', output: null }];
  // A finished run without output is given up and a new one is started. Its POST is answered with
  // success at once, so no poll follows.
  expect(await askAgain('r8')).toEqual(['GET /v1/predictions/r8', 'POST /v1/models/acme/paint/predictions']);
  // Each run was forgotten in the end, the taken over ones as well as the new one.
  expect(JSON.parse(readFileSync(runs, 'utf8'))).toEqual([]);
});

test('a file that cannot be saved is not lost: its address is told', async () => {
  const file = 'http://delivery.example/picture.png';
  answers = [{ status: 'succeeded', output: file }];
  // The address must stand at the very end of the second line, where an agent can copy it for
  // save-media.
  await expect(operations.generate({ kind: 'image', prompt: 'A harbour' }, context)).rejects.toThrow(
    new RegExp(`^Replicate has made the file, but it could not be saved: .*\\n.*${file}$`),
  );
});

test('what cannot work is refused before the provider is asked', async () => {
  // Each case spoils one thing in a call that would otherwise work.
  const generate = (input: object) => operations.generate({ kind: 'image', prompt: 'A harbour', ...input }, context);
  await expect(generate({ kind: 'text' })).rejects.toThrow(
    'kind must be one of image, video, audio, and "text" is not',
  );
  await expect(generate({ name: 'a/b' })).rejects.toThrow('name must be a file name without a path');
  // The JSON around the value adds 8 characters, which makes 4,008 against a limit of 4,000.
  await expect(generate({ options: { a: 'x'.repeat(4_000) } })).rejects.toThrow('options is too large');
  await expect(generate({ kind: 'audio' })).rejects.toThrow('The user has not put a model on audio.');
  assignments = [{ id: 'art', label: 'Art', produces: 'image', mediaModel: 'a/b/c' }];
  await expect(generate({})).rejects.toThrow('is "a/b/c", which is not a model reference.');
  assignments = [{ id: 'art', label: 'Art', produces: 'image', mediaModel: 'acme/paint' }];
  // Comes while a token is still set: without one, the call would already stop at the missing
  // token.
  isLocked = true;
  await expect(generate({})).rejects.toThrow('The keychain is locked.');
  isLocked = false;
  token = null;
  await expect(generate({})).rejects.toThrow('No Replicate token is stored.');
  providerId = '';
  await expect(generate({})).rejects.toThrow('No generation provider is configured.');
  // None of the refusals above has reached the server.
  expect(asked).toEqual([]);
  expect(() => requireToken('a\nb')).toThrow('control characters');
});

test('a run that fails says so, with its number at the provider', async () => {
  // Uses the client without the service, which lets a test choose the timeout itself.
  const run = (timeoutMs = 1_000) =>
    new ReplicateProvider({
      token: 'k',
      endpoint: `http://127.0.0.1:${(provider.address() as AddressInfo).port}`,
      pollMs: 5,
    }).generate({
      ref: { kind: 'version', version: 'a'.repeat(64) },
      input: {},
      timeoutMs,
    });
  // The two spaces come back as one in the message.
  answers = [{ detail: 'Payment  required' }];
  await expect(run()).rejects.toThrow('Replicate refused the run with HTTP 422: {"detail":"Payment required"}');
  answers = [{ id: 'r2', status: 'failed', error: 'Out of memory' }];
  await expect(run()).rejects.toThrow('Replicate could not run the model: Out of memory (run r2)');
  answers = [{ id: 'r3', status: 'succeeded', output: [''] }];
  await expect(run()).rejects.toThrow('answered with no file this app could fetch (run r3)');
  // Enough replies to outlast the 20 ms at one poll every 5 ms, or the empty queue would report
  // success. The message rounds so short a limit to 0 minutes.
  answers = Array.from({ length: 50 }, () => ({ id: 'r4', status: 'processing' }));
  await expect(run(20)).rejects.toThrow('Replicate did not finish within 0 minutes (run r4)');
  // "video" comes from the earlier tests; the failed runs here have added nothing.
  expect(readdirSync(root)).toEqual(['video']);
});
