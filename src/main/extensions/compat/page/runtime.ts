/*
 * Supplies the install and startup events, which the returned handlers raise when a message
 * arrives, and sends `openOptionsPage` over the line.
 */
import { asynchronous, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

/** The engine takes every start of a jar for a new installation. */
export function supplyRuntime(line: Line, isWorker: boolean): Handlers {
  const [onInstalled, onStartup] = [new SuppliedEvent(), new SuppliedEvent()];
  // Outside the worker both events stay local to this function, though the handlers are returned
  // all the same.
  if (isWorker) {
    supply(chrome.runtime, 'onInstalled', onInstalled);
    supply(chrome.runtime, 'onStartup', onStartup);
  }
  supply(
    chrome.runtime,
    'openOptionsPage',
    asynchronous(() => line.call('page.open', 'options')),
  );
  return { installed: ({ details }) => onInstalled.raise(details), startup: () => onStartup.raise() };
}
