/*
 * Drives `downloadFileResumable` against a local HTTP server and checks three things together:
 * what the call came to, the offsets it asked for, and the bytes left on disk. A `Source` plays
 * the server's behaviour for one request, given the offset read from the range header. `download`
 * puts the kept bytes in place, serves the source and turns a rejection into a plain value, so
 * that successes and failures are compared alike. The list of offsets doubles as a count of
 * requests, which is how the tests tell a resumed download from a repeated or abandoned one.
 */
import { createHash, randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { WebSite } from '../../../test/support/web-site.ts';
import {
  downloadFileResumable,
  type DownloadRequest,
  DownloadSourceError,
  PermanentDownloadError,
} from './resumable-download.ts';

/**
 * `headed` and the expected outcomes spell out this length as 999 and 1000, so it can't be changed
 * here alone.
 */
const FILE = randomBytes(1_000);
const HALF = FILE.subarray(0, 500);
const WRONG = randomBytes(1_000);

type Source = (response: ServerResponse, from: number) => unknown;
/**
 * No length is announced with a 200, so a body that stops early still ends as a complete response,
 * and the size check of the downloader has to notice it.
 */
const headed = (response: ServerResponse, from: number) =>
  from > 0 ? response.writeHead(206, { 'content-range': `bytes ${from}-999/1000` }) : response.writeHead(200);
const ranges: Source = (response, from) => headed(response, from).end(FILE.subarray(from));
/**
 * Ignores the offset and answers 200 even to a range request, which makes the downloader drop what
 * it kept and start the file anew.
 */
const whole =
  (bytes: Buffer, headers = {}): Source =>
  (response) =>
    response.writeHead(200, headers).end(bytes);

async function download(source: Source, kept?: Buffer, more: Partial<DownloadRequest> = {}, delay = 1) {
  const folder = mkdtempSync(join(tmpdir(), 'download-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const destination = join(folder, 'file');
  if (kept) writeFileSync(destination, kept);
  const offsets: number[] = [];
  using site = await WebSite.serve({
    '/': ({ headers }, response) => {
      // `bytes=500-` gives 500; a request without the header counts as 0.
      const from = Number(/\d+/.exec(headers.range ?? '0')?.[0]);
      offsets.push(from);
      source(response, from);
    },
  });
  // `more` is spread last, so a case can claim a `resumeFromBytes` that differs from what is on
  // disk. Five delays allow six attempts.
  const outcome: unknown = await downloadFileResumable(
    {
      url: site.origin,
      destination,
      expectedBytes: FILE.length,
      checksum: { algorithm: 'sha512', encoding: 'base64', digest: createHash('sha512').update(FILE).digest('base64') },
      signal: new AbortController().signal,
      resumeFromBytes: kept?.length ?? 0,
      ...more,
    },
    { delaysMs: Array<number>(5).fill(delay) },
  ).catch((error: unknown) => error);
  return { outcome, offsets, onDisk: existsSync(destination) ? readFileSync(destination) : undefined };
}

// The last column holds the offsets requested, in order. A whole file needs none, as its digest
// already matches. Half of another file costs two: 500 completes it, the digest fails, and 0
// starts over. Kept bytes beyond the claimed 500 are cut off before the request, while 500 bytes
// claimed as 600 are given up at once.
test.each<[string, Source, Buffer | undefined, Partial<DownloadRequest>, number[]]>([
  ['kept in part', ranges, HALF, {}, [500]],
  ['kept whole', ranges, FILE, {}, []],
  ['kept whole, but another file', ranges, WRONG, {}, [0]],
  ['kept in part, but another file', ranges, WRONG.subarray(0, 500), {}, [500, 0]],
  ['kept longer than it can be', ranges, Buffer.concat([FILE, HALF]), {}, [0]],
  ['kept with more than is claimed', ranges, Buffer.concat([HALF, WRONG]), { resumeFromBytes: 500 }, [500]],
  ['kept with less than is claimed', ranges, HALF, { resumeFromBytes: 600 }, [0]],
  ['from a source that ignores ranges', whole(FILE), HALF, {}, [500]],
  [
    'cut short',
    (response, from) => headed(response, from).end(FILE.subarray(from, from + 400)),
    undefined,
    {},
    [0, 400, 800],
  ],
  [
    'sent compressed',
    whole(gzipSync(FILE), { 'content-encoding': 'gzip', 'content-length': gzipSync(FILE).length }),
    undefined,
    {},
    [0],
  ],
  ['of open size', ranges, undefined, { expectedBytes: 0 }, [0]],
])('a file %s ends up whole', async (_name, source, kept, more, offsets) => {
  expect(await download(source, kept, more)).toEqual({ outcome: 1_000, offsets, onDisk: FILE });
});

test('a connection that drops is resumed at the last byte that was written', async () => {
  let open: ServerResponse | undefined;
  const dropping: Source = (response, from) =>
    from > 0 ? ranges(response, from) : (open = headed(response, 0)).write(HALF);
  // Progress is reported after the write, so cutting the connection here, and not in the source,
  // makes sure that all 500 bytes are on disk and the next request starts there.
  const onProgress = (bytes: number) => bytes === 500 && open?.destroy();
  expect(await download(dropping, undefined, { onProgress })).toEqual({
    outcome: 1_000,
    offsets: [0, 500],
    onDisk: FILE,
  });
});

// The last column is what stays on disk. Refusals by status, type, size or range come before the
// file is opened, so the half survives. A 200 with a body discards it first: 2,000 bytes are
// refused before they are written, leaving an empty file, and 1,000 wrong ones stay.
test.each<[string, Source, typeof PermanentDownloadError, Buffer]>([
  ['HTTP 503', (response) => response.writeHead(503).end('Busy'), DownloadSourceError, HALF],
  ['did not respond within 1000ms', () => undefined, DownloadSourceError, HALF],
  ['web page', whole(Buffer.from('<html>'), { 'content-type': 'text/html' }), DownloadSourceError, HALF],
  ['byte range', (response) => ranges(response, 100), PermanentDownloadError, HALF],
  ['artifact size', whole(HALF, { 'content-length': 500 }), PermanentDownloadError, HALF],
  ['exceeds', whole(Buffer.concat([FILE, FILE])), PermanentDownloadError, Buffer.alloc(0)],
  ['expected checksum', whole(WRONG), PermanentDownloadError, WRONG],
])('"%s" is not tried again', async (message, source, kind, onDisk) => {
  const result = await download(source, HALF, { responseTimeoutMs: 1_000 });
  expect(result).toMatchObject({ outcome: { message: expect.stringContaining(message) }, offsets: [500], onDisk });
  // `DownloadSourceError` is also a `PermanentDownloadError`, so `instanceof` would not tell the
  // two apart.
  expect(Object.getPrototypeOf(result.outcome)).toBe(kind.prototype);
});

test('it gives up after six attempts, and at once when it is cancelled in a wait', async () => {
  const broken: Source = (response) => response.destroy();
  expect((await download(broken)).offsets).toHaveLength(6);
  // The wait between attempts is ten minutes, so the test can finish in time only if the abort
  // after 300 ms ends the wait itself.
  const { outcome } = await download(broken, undefined, { signal: AbortSignal.timeout(300) }, 600_000);
  expect(outcome).toHaveProperty('message', 'Download cancelled.');
});
