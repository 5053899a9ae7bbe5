// Runs before an extension's own code, in its worker and in its pages. It supplies the interfaces that the app has taken
// over from the engine, through the bridge page.
import type { BridgeCommand } from '../../../../lib/extensions/wire.ts';
import { supplyAbsentNamespaces } from './absent.ts';
import { supplyAction } from './action.ts';
import { followDarkReaderCommands } from './dark-reader.ts';
import { supplyDownloads } from './downloads.ts';
import { type Callable, type NativePort, supply } from './interfaces.ts';
import { BRIDGE_PORT, Line } from './line.ts';
import { supplyMenus } from './menus.ts';
import { supplyNativeMessaging } from './native-messaging.ts';
import { supplyNotifications } from './notifications.ts';
import { supplyCookies, supplyPermissions, supplyPrivacy, supplyWebNavigation } from './queries.ts';
import { supplyRuntime } from './runtime.ts';
import { supplyScripting } from './scripting.ts';
import { supplySidePanel } from './side-panel.ts';
import { supplyWindows } from './windows.ts';

/** What an event of the app means here, by its kind. */
export type Handlers = {
  [Kind in BridgeCommand['kind']]?: (command: Extract<BridgeCommand, { kind: Kind }>) => unknown;
};
type Supply = (line: Line, isWorker: boolean) => Handlers | void;

const SUPPLIES: readonly Supply[] = [
  supplyAction,
  supplyMenus,
  supplyNotifications,
  supplyCookies,
  supplyDownloads,
  supplySidePanel,
  supplyWindows,
  supplyWebNavigation,
  supplyPrivacy,
  supplyPermissions,
  supplyNativeMessaging,
  supplyRuntime,
  supplyScripting,
  followDarkReaderCommands,
  supplyAbsentNamespaces,
];

function begin(): void {
  const isWorker = !('document' in globalThis);
  const handlers: Handlers[] = [];
  const hear = async (command: BridgeCommand): Promise<void> => {
    for (const each of handlers) await (each[command.kind] as Callable | undefined)?.(command);
  };
  const line = new Line((command) => void hear(command), isWorker);
  supply(globalThis, '__tdlCompat', { version: 1 });
  for (const each of SUPPLIES) {
    try {
      handlers.push(each(line, isWorker) ?? {});
    } catch (error) {
      // One interface less is better than no extension.
      console.error(error);
    }
  }
  followBridge(hear, isWorker);
}

/** The app's port is none of the extension's business, and nobody else may speak for the app. */
function followBridge(hear: (command: BridgeCommand) => Promise<void>, isWorker: boolean): void {
  const native = chrome.runtime.onConnect;
  const bridgePage = chrome.runtime.getURL('tdl-compat-bridge.html');
  const isBridge = (port: NativePort): boolean => port.name === BRIDGE_PORT && port.sender?.url === bridgePage;
  if (isWorker)
    native.addListener((value) => {
      const port = value as NativePort;
      if (!isBridge(port)) return;
      port.onMessage.addListener(async (message) => {
        const { command, request } = message as { command: BridgeCommand; request?: number };
        await hear(command);
        if (request !== undefined) port.postMessage({ handled: request });
      });
    });
  const wrapped = new Map<Callable, Callable>();
  supply(chrome.runtime, 'onConnect', {
    addListener(listener: Callable) {
      const guarded = wrapped.get(listener) ?? ((port) => (isBridge(port as NativePort) ? undefined : listener(port)));
      wrapped.set(listener, guarded);
      native.addListener(guarded);
    },
    removeListener(listener: Callable) {
      const guarded = wrapped.get(listener);
      if (guarded) native.removeListener(guarded);
      wrapped.delete(listener);
    },
    hasListener: (listener: Callable) => wrapped.has(listener),
    hasListeners: () => wrapped.size > 0,
  });
}

// A page of the extension in a frame of another site, and the bridge page itself, have what they need.
if (globalThis.chrome?.runtime?.id && !('__tdlCompat' in globalThis)) begin();
