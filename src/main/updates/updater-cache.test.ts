/*
 * Runs the update cache against a local HTTP server and real temporary folders. The server logs
 * each request with its range and answers by path: the manifest, the mirror through a handler that
 * a test sets, or the true bytes in GitHub's place. Tests then compare the log with the files on
 * disk, which shows both who was asked and from which byte. Folder, log and manifest are renewed
 * before each test, but `mirror` keeps its last handler, so a test that reaches the mirror must
 * set its own.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { downloadFileResumable } from '../base/resumable-download.ts';
import { updateDownloadSources } from './download-sources.ts';
import { cachedArtifactReady, cleanUpdaterCache, seedUpdaterCache } from './updater-cache.ts';

const bytes = randomBytes(100_000);
const digest = createHash('sha512').update(bytes).digest();
const artifact = {
  fileName: 'reroruv-0.5.72.AppImage',
  sha512: digest.toString('base64'),
  size: bytes.length,
  isAdminRightsRequired: false,
};
const signal = new AbortController().signal;

let pendingDir: string;
let requests: string[];
let mirror: (request: IncomingMessage, response: ServerResponse) => void;
let manifest: unknown;
const server = createServer((request, response) => {
  const path = request.url ?? '';
  // Logged without the query, as in `/mirror/stable/reroruv.AppImage bytes=40000-`; a request for
  // the whole file is the bare path.
  requests.push(`${path.replace(/\?.*/, '')} ${request.headers.range ?? ''}`.trim());
  // Must come before the mirror's branch, since the manifest's path starts with `/mirror` too.
  if (path.endsWith('RELEASE.json')) response.end(JSON.stringify(manifest));
  else if (path.startsWith('/mirror')) mirror(request, response);
  else sendFrom(bytes, request, response);
});

function sendFrom(body: Buffer, { headers }: IncomingMessage, response: ServerResponse): void {
  // For `bytes=40000-` the answer is a 206 with `bytes 40000-99999/100000` and the last 60,000
  // bytes. Without a range it is a plain 200 with everything.
  const from = Number(/bytes=(\d+)/.exec(headers.range ?? '')?.[1] ?? 0);
  if (from > 0) response.writeHead(206, { 'content-range': `bytes ${from}-${body.length - 1}/${body.length}` });
  response.end(body.subarray(from));
}

beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
});
afterAll(() => server.close());
beforeEach(() => {
  // Only the parent is created; a test that wants files in `pending` makes that folder itself.
  pendingDir = join(mkdtempSync(join(tmpdir(), 'reroruv-updates-')), 'pending');
  requests = [];
  // The mirror lists the digest in hex, the artifact carries it in base64, and the file has
  // another name there. The bare string is an entry that must be passed over.
  manifest = {
    artifacts: [
      'no entry',
      { name: 'reroruv.AppImage', source: artifact.fileName, sha512: digest.toString('hex'), sizeBytes: bytes.length },
    ],
  };
  // Vitest runs a function returned from `beforeEach` as the cleanup after that test.
  return () => rmSync(join(pendingDir, '..'), { recursive: true, force: true });
});

function seed(file = artifact, download?: typeof downloadFileResumable): Promise<void> {
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const sources = () =>
    updateDownloadSources({
      version: '0.5.72',
      channel: 'stable',
      githubBase: `${base}/github`,
      mirrorBase: `${base}/mirror`,
      artifact,
    });
  return seedUpdaterCache({ ...file, sources }, pendingDir, signal, undefined, download);
}

const GITHUB = '/github/v0.5.72/reroruv-0.5.72.AppImage';
const MIRROR = '/mirror/stable/reroruv.AppImage';
const LOOKUP = '/mirror/stable/RELEASE.json';

test('what lies half on disk is completed from the mirror, and what is complete needs nobody', async () => {
  mirror = (...exchange) => sendFrom(bytes, ...exchange);
  mkdirSync(pendingDir);
  writeFileSync(join(pendingDir, artifact.fileName), bytes.subarray(0, 40_000));
  await seed();
  // The second call finds size and digest right and returns before it asks for sources, so the log
  // holds just one lookup and one load.
  await seed();
  expect(requests).toEqual([LOOKUP, `${MIRROR} bytes=40000-`]);
  expect(readFileSync(join(pendingDir, artifact.fileName)).equals(bytes)).toBe(true);
  expect(await cachedArtifactReady(pendingDir, artifact)).toBe(true);
});

test.for([
  {
    fault: 'refuses',
    answer: (_: IncomingMessage, response: ServerResponse) => void response.writeHead(503).end(),
    next: `${GITHUB} bytes=40000-`,
  },
  {
    fault: 'serves other bytes',
    // The length is right but the digest is not, so the file is discarded and GitHub is asked
    // without a range. After the 503 the 40,000 bytes survive and are continued.
    answer: (...exchange: [IncomingMessage, ServerResponse]) => sendFrom(randomBytes(bytes.length), ...exchange),
    next: GITHUB,
  },
])('a mirror that $fault is followed by GitHub', async ({ fault, answer, next }) => {
  mirror = answer;
  mkdirSync(pendingDir);
  if (fault === 'refuses') writeFileSync(join(pendingDir, artifact.fileName), bytes.subarray(0, 40_000));
  await seed();
  expect(requests.at(-1)).toBe(next);
  expect(readFileSync(join(pendingDir, artifact.fileName)).equals(bytes)).toBe(true);
});

test.for([
  ['no manifest', []],
  ['another digest', { artifacts: [{ name: artifact.fileName, sha512: 'ab', sizeBytes: bytes.length }] }],
  ['another size', { artifacts: [{ name: artifact.fileName, sha512: artifact.sha512, sizeBytes: 1 }] }],
])('a mirror with %s is not asked for the file', async ([, published]) => {
  manifest = published;
  await seed();
  expect(requests).toEqual([LOOKUP, GITHUB]);
});

test('an update that has no room is not begun, and one that runs out of it gives its part back', async () => {
  // The empty log proves that disk space is checked before even the manifest is fetched.
  await expect(seed({ ...artifact, size: 2 ** 60 })).rejects.toThrow('Not enough disk space to download the update');
  expect(requests).toEqual([]);
  const full = seed(artifact, async ({ destination }) => {
    writeFileSync(destination, bytes.subarray(0, 40_000));
    throw Object.assign(new Error('write'), { code: 'ENOSPC' });
  });
  await expect(full).rejects.toThrow('There is no disk space left for the update');
  // Neither the 40,000 bytes nor a marker may remain.
  expect(readdirSync(pendingDir)).toEqual([]);
});

test('only files of releases that nobody needs are removed', async () => {
  const cache = join(pendingDir, '..');
  // A folder and a link with the names of old releases: neither is a regular file, so both must
  // outlast the cleanup.
  mkdirSync(join(pendingDir, 'reroruv-0.5.1.zip'), { recursive: true });
  symlinkSync('/dev/null', join(pendingDir, 'reroruv-0.5.2.zip'));
  for (const name of ['reroruv-0.5.70.zip', 'reroruv-0.5.71.zip.blockmap', 'reroruv-0.5.72.zip', 'update-info.json'])
    writeFileSync(join(pendingDir, name), '');
  // The installed version itself counts as obsolete, hence 0.5.71 goes along with 0.5.70, while
  // 0.5.72 is still to be installed.
  await cleanUpdaterCache(cache, { installedVersion: '0.5.71' });
  const kept = ['reroruv-0.5.1.zip', 'reroruv-0.5.2.zip', 'reroruv-0.5.72.zip', 'update-info.json'];
  expect(readdirSync(pendingDir).toSorted()).toEqual(kept);
  writeFileSync(join(pendingDir, 'temp-reroruv-0.5.73.zip'), '');
  // During a download a newer version goes too, as only the named file and its blockmap are
  // spared.
  await cleanUpdaterCache(cache, { downloadingFileName: 'reroruv-0.5.72.zip' });
  expect(readdirSync(pendingDir).toSorted()).toEqual(kept);
  expect(existsSync('/dev/null')).toBe(true);
});
