/*
 * Turns request paths into names and answers requests with a short text or with a file, whole or
 * in part. The functions share no state. `sendFile` opens the file once and takes size and content
 * from that same handle, then settles on 200, 206 or 416 before a byte of the body goes out.
 */
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { mimeTypeForPath } from '../../lib/formats/mime-types.ts';
import { byteRange } from '../../lib/previews/preview-range.ts';

const MAX_RANGE_HEADER_LENGTH = 128;
const SINGLE_RANGE = /^bytes=\d*-\d*$/;

/** The names in an address's path; undefined when one of them could mean another place. */
export function decodeSegments(pathname: string): string[] | undefined {
  try {
    // Splitting comes before decoding, so `a%2Fb` stays one segment and its decoded slash is
    // caught below. Empty segments are dropped.
    const segments = pathname.split('/').filter(Boolean).map(decodeURIComponent);
    return segments.some((segment) => /[/\\\0]/.test(segment)) ? undefined : segments;
  } catch {
    // A malformed escape such as `%zz` makes `decodeURIComponent` throw.
    return undefined;
  }
}

export function sendText(
  { method }: IncomingMessage,
  response: ServerResponse,
  status: number,
  text: string,
  type = 'text/plain; charset=utf-8',
): void {
  // Measured as bytes, since a character may take several in UTF-8.
  const body = Buffer.from(`${text}\n`);
  response
    .writeHead(status, { 'Content-Type': type, 'Content-Length': body.length })
    .end(method === 'HEAD' ? undefined : body);
}

/** The whole file, or the part that the request asks for. */
export async function sendFile(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
  // A link as the last name is refused, and a named pipe can't hold up the opening. Platforms
  // without these flags contribute 0.
  await using file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
  const { size } = await file.stat();
  const asked = request.headers.range;
  // Several ranges, or another unit: the whole file is a right answer too.
  const isRange = asked !== undefined && (asked.length > MAX_RANGE_HEADER_LENGTH || SINGLE_RANGE.test(asked.trim()));
  // `end` is inclusive: 1,000 bytes give 0 to 999. An empty file gives -1, hence a length of 0. A
  // range on an empty file, or an overlong header, ends in 416.
  const part = isRange
    ? size > 0 && asked.length <= MAX_RANGE_HEADER_LENGTH
      ? byteRange(asked, size)
      : null
    : { start: 0, end: size - 1 };
  if (!part) {
    response
      .writeHead(416, { 'Accept-Ranges': 'bytes', 'Content-Range': `bytes */${size}`, 'Content-Length': 0 })
      .end();
    return;
  }
  response.writeHead(isRange ? 206 : 200, {
    'Content-Type': mimeTypeForPath(path),
    'Accept-Ranges': 'bytes',
    'Content-Length': part.end - part.start + 1,
    ...(isRange && { 'Content-Range': `bytes ${part.start}-${part.end}/${size}` }),
  });
  // An empty file has no valid `end` to stream to. The handle is closed by `await using`, so the
  // stream must leave it open, and the pipeline must be awaited first.
  if (request.method === 'HEAD' || size === 0) response.end();
  else await pipeline(file.createReadStream({ ...part, autoClose: false }), response);
}
