/*
 * Waits for one start message from its parent, then joins an Android stream to a page connection
 * until one of them ends. `send` carries the stream's messages to the page and also tells the
 * parent when the stream is live or has ended, while `hear` takes what the page says. The endings
 * meet in `leave`, which stops the stream and exits.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { isStreamInbound, packChunk, type StreamOutbound } from '../../../lib/windows/display-stream.ts';
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { AndroidScrcpyStream } from './android-scrcpy-stream.ts';
import { type DisplayStreamStart, isStreamStart, STOP_LIMIT_MS, type StreamHostMessage } from './stream-host.ts';
import { PageLine } from './page-line.ts';

/** One process for each device that is watched: video and input pass the main process by. */

const tell = (message: StreamHostMessage): void => {
  // Once the parent has gone the channel is closed, and sending on it would raise an error in the
  // middle of clearing up.
  if (process.connected) process.send?.(message);
};

process.once('message', (message) => {
  if (isStreamStart(message)) void run(message);
  else process.exit(1);
});

async function run({ serial, adb, serverPath, maxSize }: DisplayStreamStart): Promise<void> {
  const line = await PageLine.open({ message: (text) => hear(parseJson(text)), closed: () => void leave() });
  let wasLive = false;

  const stream = new AndroidScrcpyStream({
    adb,
    serial,
    serverPath,
    maxSize,
    send,
    left: (traces) => tell({ type: 'left', ...traces }),
  });
  function send(message: StreamOutbound): void {
    line.send(message.type === 'chunk' ? packChunk(message) : JSON.stringify(message));
    if (message.type !== 'state') return;
    if (message.phase === 'live') {
      wasLive = true;
      tell({ type: 'live' });
    }
    if (message.phase === 'ended') {
      tell({ type: 'ended', detail: message.detail, wasLive });
      void leave();
    }
  }
  let starting: Promise<void> = Promise.resolve();
  async function leave(): Promise<void> {
    // The start is awaited along with the stop, so that one still under way has settled before the
    // process exits.
    const cleared = Promise.all([stream.stop(), starting]).then(() => true);
    const isClear = await Promise.race([cleared, pause(STOP_LIMIT_MS, false)]);
    // The app removes what this process did not get to; when it has gone, nobody else does.
    if (!isClear && !process.connected) await cleared;
    // The parent reads this code: after 1 it removes the traces on the device itself, after 0 it
    // leaves them alone. With the parent gone, the code is 0 whatever happened.
    process.exit(isClear || !process.connected ? 0 : 1);
  }
  function hear(message: unknown): void {
    if (!isStreamInbound(message)) return;
    if (message.type !== 'abort') return stream.handle(message);
    tell({ type: 'ended', detail: message.reason, wasLive });
    void leave();
  }

  process.on('message', (message) => {
    if (isRecord(message) && message.type === 'stop') void leave();
  });
  // The app has gone, in whatever way.
  process.on('disconnect', () => void leave());
  tell({ type: 'port', address: line.address });
  // This may be sent before the page has connected, as `PageLine` holds messages back until then.
  send({ type: 'state', phase: 'starting' });
  starting = stream.start().catch((error: unknown) => stream.end(errorText(error)));
}
