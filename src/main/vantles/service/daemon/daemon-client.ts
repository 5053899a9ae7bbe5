/*
 * Sends one request over a new socket connection and gathers the bytes that come back until the
 * service ends its side.
 */
import { connect } from 'node:net';
import { MAX_VANTLE_ANSWER_BYTES } from '../../../../lib/vantles/service-protocol.ts';

const IDLE_MS = 30_000;

/** Hands a request to the running service and answers what it said, word for word. */
export function askDaemon(socketPath: string, request: string | Buffer): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(socketPath);
    const chunks: Buffer[] = [];
    let bytes = 0;
    // Destroying with an error emits `error` before `close`, so the promise rejects and the later
    // resolve has no effect.
    const fail = (message: string): void => {
      socket.destroy(new Error(message));
    };
    socket.setTimeout(IDLE_MS, () => fail('Vantle request timed out.'));
    socket.on('data', (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > MAX_VANTLE_ANSWER_BYTES) fail('Vantle response exceeds the limit.');
      else chunks.push(chunk);
    });
    socket.on('error', reject);
    socket.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')));
    // A connection cut without an error settles here with what came so far, perhaps an empty text.
    socket.on('close', () => resolve(Buffer.concat(chunks).toString('utf8')));
    socket.write(request);
  });
}
