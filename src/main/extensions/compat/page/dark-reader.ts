/*
 * Wraps chrome.tabs.sendMessage in the worker of one extension, so that the app can overrule its
 * theme messages tab by tab. The wrapper stores each theme message and then sends it, either as it
 * is or turned into a clean-up. Commands from the app change the shared state that decides between
 * the two, then send the stored messages again.
 */
import { type Callable, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

const DARK_READER = 'eimadpbcbfnmbkopoojfekhnkhdbieeh';
const THEME = /^bg-cs:add-/;
const CLEAN_UP = { type: 'bg-cs:clean-up' };

interface Theme {
  readonly tabId: number;
  readonly args: unknown[];
}

/** It colours a page by a message. Those for tabs where it is off become the one that takes the colours away. */
export function followDarkReaderCommands(_line: Line, isWorker: boolean): Handlers {
  if (chrome.runtime.id !== DARK_READER || !isWorker) return {};
  let onlyTabId: number | null = null;
  let disabled = new Set<number>();
  let hasPower = true;
  /** The last for each frame, to colour it again. */
  const themes = new Map<string, Theme>();
  // Bound before the replacement below, or the wrapper would call itself.
  const send = (chrome.tabs.sendMessage as Callable).bind(chrome.tabs);
  const isOn = (tabId: number): boolean =>
    hasPower && !disabled.has(tabId) && (onlyTabId === null || onlyTabId === tabId);
  // CLEAN_UP is spread last, so it replaces the type and leaves the other fields of the message.
  const sendTheme = ({ tabId, args: [message, ...rest] }: Theme): unknown =>
    send(tabId, isOn(tabId) ? message : { ...(message as object), ...CLEAN_UP }, ...rest);

  supply(chrome.tabs, 'sendMessage', (tabId: number, ...args: unknown[]) => {
    const [message, options] = args as [{ type?: unknown } | undefined, { frameId?: number } | undefined];
    if (typeof message?.type !== 'string' || !THEME.test(message.type)) return send(tabId, ...args);
    const theme = { tabId, args };
    themes.set(`${tabId}:${options?.frameId ?? 0}`, theme);
    return sendTheme(theme);
  });
  const refresh = async (): Promise<void> => {
    // The async callback turns a throw into a rejection, so one tab that can't be reached does not
    // keep the others from their message.
    await Promise.allSettled([...themes.values()].map(async (theme) => sendTheme(theme)));
  };
  return {
    'dark-reader-tab-policy': (policy) => {
      ({ onlyTabId } = policy);
      disabled = new Set(policy.disabledTabIds);
      return refresh();
    },
    'dark-reader-power': ({ enabled }) => {
      hasPower = enabled;
      return refresh();
    },
  };
}
