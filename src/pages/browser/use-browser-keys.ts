import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { BROWSER_FIELD_ACTIONS, matchBrowserShortcut } from '../../lib/browser/shortcuts.ts';
import { keyInputOf } from '../../lib/key-chords.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { layersOf } from '../views/layers.ts';
import { browserNewsOf } from './browser-news.ts';
import { keymapOf } from './keymap.ts';
import type { TabList } from './tab-list.ts';

const SIDE_BUTTONS: Readonly<Record<number, 'back' | 'forward'>> = { 3: 'back', 4: 'forward' };

/** Those that open something want the keyboard for it. */
const BUTTONS = 'button.icon:not([aria-haspopup])';

interface BrowserKeysOptions {
  tabs: TabList;
  /** The tab at the front. */
  rowId: string | undefined;
  /** The tab whose page is seen: the same, or a Peek over it. */
  tabId: string | undefined;
  /** Selects the elements that belong to this browser. */
  area: string;
  /** Goes to the next tab, or by -1 to the one before, where Ctrl Tab stays among the tabs. */
  onSwitch?: (by: 1 | -1) => void;
}

/** The neighbour in a ring. */
export function stepAmong<Tab>(tabs: readonly Tab[], from: Tab | undefined, by: number): Tab | undefined {
  return from && tabs.at((tabs.indexOf(from) + by) % tabs.length);
}

/** For a browser that is on the screen: tells the main process its keys, and when the reader is at it. */
export function useBrowserKeys({ tabs, rowId, tabId, area, onSwitch }: BrowserKeysOptions): void {
  const workspace = useWorkspace();
  const { api, settings, features, notices } = workspace;
  const config = useStore(settings.config);
  const [isAtIt, setAtIt] = useState(false);
  const target = isAtIt && tabId ? tabId : null;

  const keymap = useMemo(
    () => config && keymapOf(config, features.shortcuts, api.windowInfo.platform),
    [api, config, features],
  );

  useEffect(() => {
    if (keymap) void notices.attempt(() => api.invoke('browser:setKeymap', keymap));
  }, [api, keymap, notices]);

  // They need no word of the main process: on their way there and back, what is typed for the field would land elsewhere.
  const openField = useEffectEvent((event: KeyboardEvent) => {
    const { target: element } = event;
    const action = keymap && matchBrowserShortcut(keyInputOf(event), keymap.shortcuts);
    if (!action || !BROWSER_FIELD_ACTIONS.includes(action)) return;
    if (!rowId || !tabId) {
      // An address that is typed into an empty browser opens its first tab.
      if (!isAtIt || action === 'find') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      return tabs.wantAddress();
    }
    if (element instanceof Element && element.matches('.view-layer *')) {
      const page = [...document.querySelectorAll('.tab-page .view-place')].find((place) => place.matches(area));
      if (!page || !layersOf(workspace).hasKeyboard(page) || (action === 'find' && keymap?.allowSiteOverride)) return;
    } else if (!isAtIt) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (action === 'find') browserNewsOf(workspace).wantFind(tabId);
    else tabs.follow(rowId, action === 'newTab' ? 'new-tab' : 'focus-address');
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent): void => openField(event);
    addEventListener('keydown', listener, true);
    return () => removeEventListener('keydown', listener, true);
  }, []);

  // The keyboard falls to the body when a tab closes, and a notice may bring it back: neither takes the reader elsewhere.
  useEffect(() => {
    const note = (element: EventTarget | null): void => {
      if (element instanceof Element && !element.matches('body, .notices *'))
        setAtIt(element.matches(`${area}, .view-layer, .view-layer *`));
    };
    const listening = new AbortController();
    for (const type of ['focusin', 'pointerdown'])
      addEventListener(type, (event) => note(event.target), { capture: true, signal: listening.signal });
    note(document.activeElement);
    return () => listening.abort();
  }, [area]);

  useEffect(() => {
    if (!target) return undefined;
    const tell = (id: string | null): void => void notices.attempt(() => api.invoke('browser:setToolbarFocus', id));
    // Over a page, the page gets the button.
    const goBySideButton = ({ button, target: element }: MouseEvent): void => {
      const action = SIDE_BUTTONS[button];
      if (action && element instanceof Element && element.matches(area))
        api.invoke('browser:runShortcut', target, action).catch(() => undefined);
    };
    tell(target);
    addEventListener('mouseup', goBySideButton);
    return () => {
      removeEventListener('mouseup', goBySideButton);
      tell(null);
    };
  }, [api, area, notices, target]);

  // Whoever clicks on Reload goes on typing in the page, where a space would otherwise press the button again.
  useEffect(() => {
    const keepInPage = (event: MouseEvent): void => {
      const isButton = event.target instanceof Element && event.target.closest(BUTTONS)?.matches(area);
      if (isButton && document.activeElement?.matches('.view-layer *')) event.preventDefault();
    };
    addEventListener('mousedown', keepInPage);
    return () => removeEventListener('mousedown', keepInPage);
  }, [area]);

  const switchTab = useEffectEvent((by: 1 | -1) => {
    layersOf(workspace).expectPage();
    onSwitch?.(by);
  });
  useEffect(() => api.on('browser:switcherKey', ({ backward }) => switchTab(backward ? -1 : 1)), [api]);
}
