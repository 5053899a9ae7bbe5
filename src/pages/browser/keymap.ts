/*
 * Defines the browser's shortcuts and turns them, with the user's own bindings, into the chords
 * that the main process matches. browserKeys is the one table for both the settings and keymapOf,
 * which also adds the app's shortcuts. Keys are written as words parted by spaces, the key itself
 * last, and chord does the translation.
 */
import type { BrowserKeymap, BrowserShortcutAction, BrowserShortcutChord } from '../../lib/browser/shortcuts.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Shortcut } from '../state/feature-set.ts';
import { keysOf } from '../state/shortcuts.ts';

interface BrowserKeys {
  action: BrowserShortcutAction;
  id: string;
  title: string;
  keys: string;
  /** They work too, until the user has chosen keys of their own. */
  also: readonly string[];
}

/** The keys that work in a page and around it, where they go before the app's. */
export function browserKeys(platform: string): BrowserKeys[] {
  const mac = platform === 'darwin';
  // The first keys of a row are the main ones, and any after them go to also.
  const table: [BrowserShortcutAction, title: string, keys: string, ...also: string[]][] = [
    ['focusAddress', 'Go to the address', 'Mod L'],
    ['newTab', 'New tab', 'Mod T'],
    ['closeTab', 'Close the tab', 'Mod W'],
    ['reopenTab', 'Reopen the closed tab', 'Mod Shift T'],
    ['back', 'Back', mac ? 'Mod [' : 'Alt ArrowLeft'],
    ['forward', 'Forward', mac ? 'Mod ]' : 'Alt ArrowRight'],
    ['reload', 'Reload', 'Mod R', 'F5'],
    ['hardReload', 'Reload without the cache', 'Mod Shift R', 'Mod F5'],
    ['find', 'Find in the page', 'Mod F'],
    ['zoomIn', 'Zoom in', 'Mod ='],
    ['zoomOut', 'Zoom out', 'Mod -'],
    ['zoomReset', 'Actual size', 'Mod 0'],
    ['designUndo', 'Undo a design’s last step', 'Mod Z'],
    ['designRedo', 'Redo a design’s next step', 'Mod Shift Z', ...(mac ? [] : ['Mod Y'])],
    ['savePage', 'Save the page', 'Mod S'],
    ['toggleDevTools', 'Developer tools', 'F12', mac ? 'Mod Alt I' : 'Mod Shift I'],
  ];
  // The id is made from the action: toggleDevTools becomes browser-toggle-dev-tools. The user's
  // bindings are looked up by it, so renaming an action would lose them.
  return table.map(([action, title, keys, ...also]) => ({
    action,
    id: `browser-${action.replaceAll(/[A-Z]/g, '-$&').toLowerCase()}`,
    title,
    keys,
    also,
  }));
}

/** With these, whoever uses no mouse opens and closes the lists of a page. */
const LIST_KEYS = ['Alt ArrowDown', 'Alt ArrowUp'];

/**
 * App shortcuts are resolved with the user's bindings first and then compared with LIST_KEYS, so
 * one that the user has moved to Alt ArrowDown is left out too.
 */
export function keymapOf(config: AppConfig, appShortcuts: readonly Shortcut[], platform: string): BrowserKeymap {
  const bindings = config.keybindings;
  const chords = (list: readonly string[]): BrowserShortcutChord[] => list.flatMap((keys) => chord(keys, platform));
  return {
    shortcuts: Object.fromEntries(
      browserKeys(platform).map(({ action, id, keys, also }) => {
        // Undefined means never changed, which keeps the main and the extra keys. Anything else
        // replaces them all: Reload set to Mod E no longer answers to F5.
        const chosen = bindings?.[id];
        return [action, chords(chosen === undefined ? [keys, ...also] : [chosen])];
      }),
    ),
    switcher: chords(['Ctrl Tab', 'Ctrl Shift Tab']),
    appChords: chords(
      appShortcuts.map((shortcut) => keysOf(shortcut, bindings)).filter((keys) => !LIST_KEYS.includes(keys)),
    ),
    compositionChords: [],
    allowSiteOverride: config.allowSiteKeymapOverride,
  };
}

/** None for keys that the user has unbound, and for those that a page needs for typing. */
function chord(keys: string, platform: string): BrowserShortcutChord[] {
  // "Mod Shift T" gives the key t with shift, plus meta on a Mac and control elsewhere.
  const held = keys.split(' ');
  const key = held.pop()?.toLowerCase();
  const mac = platform === 'darwin';
  const meta = mac && held.includes('Mod');
  const control = held.includes('Ctrl') || (!mac && held.includes('Mod'));
  const alt = held.includes('Alt');
  // A key without meta, control or alt is dropped unless it is a function key: F5 passes, while
  // "Shift A" gives no chord and can still be typed.
  if (!key || !(meta || control || alt || /^f\d+$/.test(key))) return [];
  return [{ key, meta, control, alt, shift: held.includes('Shift') }];
}
