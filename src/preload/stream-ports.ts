/*
 * Joins a WebSocket to a message port for each display stream that is announced: text reaches the
 * page as parsed JSON, binary data as unpacked chunks, and what the page posts goes back as JSON.
 * The page ends a stream by posting null; the closing socket then reports `ended` and shuts the
 * port.
 */
import {
  DISPLAY_STREAM_CHANNEL,
  DISPLAY_STREAM_PORT_MESSAGE,
  type StreamOutbound,
  unpackChunk,
} from '../lib/windows/display-stream.ts';
import type { PageTransport } from './transport.ts';

/** Connects the page to the process beside a device, and hands it a message port for it. */
export function relayStreamPorts(transport: Pick<PageTransport, 'on'>, page: Window): void {
  transport.on(DISPLAY_STREAM_CHANNEL, (announcement, address) => {
    const { port1: here, port2: there } = new MessageChannel();
    const socket = new WebSocket(String(address));
    socket.binaryType = 'arraybuffer';
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data === 'string') return here.postMessage(JSON.parse(data));
      const chunk = unpackChunk(data);
      // The buffer is transferred, not copied, so the chunk is of no use here afterwards.
      here.postMessage(chunk, [chunk.data.buffer]);
    });
    socket.addEventListener('close', () => {
      const ended: StreamOutbound = { type: 'state', phase: 'ended', detail: 'The device stream has closed' };
      here.postMessage(ended);
      here.close();
    });
    here.addEventListener('message', ({ data }) => {
      // What the page posts before the socket is open is dropped, not queued.
      if (data === null) socket.close();
      else if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(data));
    });
    // With `addEventListener` the port delivers nothing until it is started.
    here.start();
    page.postMessage({ type: DISPLAY_STREAM_PORT_MESSAGE, announcement }, page.location.origin, [there]);
  });
}
