/*
 * Offers `chrome.sidePanel` by passing its calls over the line, and returns the handlers that
 * raise the opened and closed events. A call without a `tabId` sends null in its place.
 */
import { asynchronous, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

type Options = Record<string, unknown> & { tabId?: number };

export function supplySidePanel(line: Line): Handlers {
  const [onOpened, onClosed] = [new SuppliedEvent(), new SuppliedEvent()];
  // `panel.behavior` serves both directions: a behavior is sent to set it, null to read it. The
  // setter drops the answer and resolves to undefined.
  supply(chrome, 'sidePanel', {
    onOpened,
    onClosed,
    setOptions: asynchronous((options: Options) => line.call('panel.options', options)),
    getOptions: asynchronous(({ tabId }: Options = {}) => line.call('panel.getOptions', tabId ?? null)),
    setPanelBehavior: asynchronous((behavior: Options) => line.call('panel.behavior', behavior).then(() => undefined)),
    getPanelBehavior: asynchronous(() => line.call('panel.behavior', null)),
    open: asynchronous(({ tabId }: Options) => line.call('panel.request', 'open', tabId ?? null)),
    close: asynchronous(({ tabId }: Options) => line.call('panel.request', 'close', tabId ?? null)),
  });
  return {
    'side-panel-opened': ({ tabId }) => onOpened.raise({ tabId }),
    'side-panel-closed': ({ tabId }) => onClosed.raise({ tabId }),
  };
}
