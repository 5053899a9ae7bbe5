/*
 * Supplies native ports that work over the line, if the runtime has connectNative. A port is
 * returned at once, and its messages wait until the line has answered with a port id. Two maps
 * then lead from that id to the port's message event and to the function that ends it, for the
 * returned handlers to use. A single message is sent on a port that closes after its first answer.
 */
import { asynchronous, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

interface Port {
  readonly name: string;
  readonly onMessage: SuppliedEvent;
  readonly onDisconnect: SuppliedEvent;
  postMessage(message: unknown): void;
  disconnect(): void;
}

export function supplyNativeMessaging(line: Line): Handlers | void {
  if (!('connectNative' in chrome.runtime)) return undefined;
  const ports = new Map<string, (error: string | null) => void>();
  const messages = new Map<string, SuppliedEvent>();

  const connect = (application: string): Port => {
    const [onMessage, onDisconnect] = [new SuppliedEvent(), new SuppliedEvent()];
    let isOpen = true;
    // Takes effect once for a port. lastError is there only while the listeners run, and an error
    // of null leaves it unset.
    const end = (error: string | null): void => {
      if (!isOpen) return;
      isOpen = false;
      if (error !== null) supply(chrome.runtime, 'lastError', { message: error });
      onDisconnect.raise(port);
      if (error !== null) Reflect.deleteProperty(chrome.runtime, 'lastError');
    };
    const opened = line.call('native.connect', application).then((portId) => {
      ports.set(portId, end);
      messages.set(portId, onMessage);
      if (!isOpen) line.tell('native.disconnect', portId);
      return portId;
    });
    // A connection that fails to open ends the port with that error.
    opened.catch((error: unknown) => end(error instanceof Error ? error.message : String(error)));
    const port: Port = {
      name: '',
      onMessage,
      onDisconnect,
      postMessage(message) {
        if (!isOpen) throw new Error('Attempting to use a disconnected port object');
        // Callbacks on one promise run in the order they were added, so messages posted before the
        // id is known keep their order. A failed opening is reported through end, so it is ignored
        // here.
        opened.then(
          (portId) => line.tell('native.post', portId, message),
          () => {},
        );
      },
      disconnect() {
        if (!isOpen) return;
        // A later end returns early because of this, so the side that disconnects gets no
        // onDisconnect.
        isOpen = false;
        opened.then(
          (portId) => line.tell('native.disconnect', portId),
          () => {},
        );
      },
    };
    return port;
  };
  // A page that goes takes its connections along; a worker is kept awake by them.
  addEventListener('pagehide', () => {
    for (const portId of ports.keys()) line.tell('native.disconnect', portId);
  });
  supply(chrome.runtime, 'connectNative', connect);
  supply(
    chrome.runtime,
    'sendNativeMessage',
    asynchronous((application: string, message: unknown) => {
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      const port = connect(application);
      port.onMessage.addListener((answer) => {
        resolve(answer);
        port.disconnect();
      });
      port.onDisconnect.addListener(() => {
        // Readable here because end raises the event before it deletes lastError.
        const error = chrome.runtime['lastError'] as { message: string } | undefined;
        reject(new Error(error?.message ?? 'Native host has exited.'));
      });
      port.postMessage(message);
      return promise;
    }),
  );
  return {
    'native-message': ({ portId, message }) => messages.get(portId)?.raise(message),
    'native-disconnect': ({ portId, error }) => {
      ports.get(portId)?.(error);
      ports.delete(portId);
      messages.delete(portId);
    },
  };
}
