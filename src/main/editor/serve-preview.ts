/*
 * Answers preview requests for local and remote files, as a whole or in part. Sound and video are
 * redirected to the media server when it has an address for them; other local files are opened and
 * streamed here. Both local and remote reading pass through one function that checks the size,
 * works out the range and asks for a body stream only if a body is due. Whoever opened a local
 * file must therefore close it when no stream has taken it over.
 */
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import type { FileHandle } from 'node:fs/promises';
import { Readable } from 'node:stream';
import type { ReadableStream as NodeReadableStream } from 'node:stream/web';
import { rangeAnswer } from '../../lib/previews/preview-range.ts';
import type { PreviewType } from '../../lib/previews/preview-types.ts';
import { size as inUnits } from '../../lib/sizes.ts';
import type { MediaServer } from './media-server.ts';
import type { RemoteFile } from './project-files-service.ts';

/** A document that is not served leaves its reader with this text. */
export const notFound = (reason = 'Not found'): Response =>
  new Response(reason, { status: 404, headers: { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' } });

/** What plays is streamed by the media server, as long as it runs. */
export async function serveLocalFile(
  mediaServer: Pick<MediaServer, 'urlFor'>,
  path: string,
  type: PreviewType,
  request: Request,
): Promise<Response> {
  const url =
    type.kind === 'audio' || type.kind === 'video'
      ? await mediaServer.urlFor({ path, extension: type.extension, mime: type.mime })
      : null;
  // A temporary redirect keeps the request's method. It is not to be stored, so each request asks
  // the media server again.
  return url === null
    ? serveFile(path, type, request)
    : new Response(null, { status: 307, headers: { Location: url, 'Cache-Control': 'no-store' } });
}

/** Sends the part that was asked for, as fast as the page takes it. */
export async function serveFile(path: string, type: PreviewType, request: Request): Promise<Response> {
  if (!isReading(request)) return refuseMethod();
  let file: FileHandle | undefined;
  try {
    // Opening a pipe would wait for its writer.
    file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
    // Asks the open handle, not the path, so size and bytes belong to the same file even if the
    // path is replaced meanwhile.
    const info = await file.stat();
    const opened = file;
    const answer = info.isFile()
      ? answerFor(info.size, type, request, (start, end) => bytesOf(opened, start, end))
      : notFound();
    // HEAD has no body, and refusals carry at most a text, so no stream will close the file in
    // these cases.
    if (!answer.body || answer.status >= 400) await file.close();
    return answer;
  } catch {
    await file?.close().catch(() => {});
    return notFound();
  }
}

/** From the machine that a thread runs on. */
export function serveRemoteFile(file: RemoteFile, type: PreviewType, request: Request): Response {
  if (!isReading(request)) return refuseMethod();
  return answerFor(file.size, type, request, (start, end) => {
    let offset = start;
    return new ReadableStream<Uint8Array>(
      {
        async pull(controller) {
          // A read may bring more than was asked for. For bytes 0 to 99 in pieces of 64, the
          // second piece is cut to 99 + 1 - 64 = 36.
          const bytes = (await file.read(offset)).subarray(0, end + 1 - offset);
          // The headers have already promised a length, so an early end must break the stream and
          // not pass for a complete file.
          if (bytes.length === 0) throw new Error('The remote preview changed while being read.');
          offset += bytes.length;
          controller.enqueue(bytes);
          // `end` is the last byte wanted, so after 100 bytes the offset 100 lies beyond 99 and
          // the stream is done.
          if (offset > end) controller.close();
        },
      },
      { highWaterMark: 0 },
    );
  });
}

function answerFor(
  size: number,
  type: PreviewType,
  request: Request,
  read: (start: number, end: number) => ReadableStream<Uint8Array>,
): Response {
  // An empty file has no last byte, so no range could be formed for it.
  if (size < 1) return notFound('This file is empty.');
  if (size > type.maxBytes)
    return notFound(`This file has ${inUnits(size)}. Only files up to ${inUnits(type.maxBytes)} are shown.`);
  const head = rangeAnswer(type, size, request.headers.get('range'));
  if (!head) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } });
  // Answered before `read` is called, so no stream is made that nobody would consume.
  if (request.method === 'HEAD') return new Response(null, { status: 200, headers: head.headers });
  return new Response(read(head.start, head.end), { status: head.status, headers: head.headers });
}

/** The file is closed with the stream, whether it was read to its end or given up. */
function bytesOf(file: FileHandle, start: number, end: number): ReadableStream<Uint8Array> {
  // Both bounds are inclusive here, as they are in the range that was worked out.
  const stream: NodeReadableStream<Uint8Array> = Readable.toWeb(file.createReadStream({ start, end }));
  return stream as ReadableStream<Uint8Array>;
}

const isReading = ({ method }: Request): boolean => method === 'GET' || method === 'HEAD';
const refuseMethod = (): Response =>
  new Response('Method not allowed', { status: 405, headers: { Allow: 'GET, HEAD' } });
