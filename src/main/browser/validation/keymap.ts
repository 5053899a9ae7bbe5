/*
 * Turns an unknown value into a browser keymap, or throws a TypeError at the first bad part.
 * validateBrowserKeymap is the widest entry: its lists go through validateChords, which applies a
 * cap before it hands entries to validateBrowserShortcutChord. Results are built as new objects,
 * so extra fields of the input do not come along.
 */
import {
  BROWSER_SHORTCUT_ACTIONS,
  type BrowserKeymap,
  type BrowserShortcutBindings,
  type BrowserShortcutChord,
} from '../../../lib/browser/shortcuts.ts';
import { isRecord } from '../../../lib/validation.ts';

const MAX_SHORTCUT_KEY_LENGTH = 32;
const MAX_SHORTCUT_CHORDS_PER_ACTION = 8;
const MAX_SWITCHER_CHORDS = 8;
const MAX_APP_CHORDS = 256;

export function validateBrowserShortcutChord(value: unknown): BrowserShortcutChord {
  if (!isRecord(value)) throw new TypeError('Browser shortcut chord must be an object');
  const { key, meta, control, shift, alt } = value;
  if (typeof key !== 'string' || key === '' || key.length > MAX_SHORTCUT_KEY_LENGTH)
    throw new TypeError('Browser shortcut chord needs a bounded key');
  // Lower case makes 'T' and 't' one key; whether shift is held is told by its own flag.
  return { key: key.toLowerCase(), meta: held(meta), control: held(control), shift: held(shift), alt: held(alt) };
}

/**
 * A missing modifier is refused too, so a chord must state all four.
 */
function held(modifier: unknown): boolean {
  if (typeof modifier !== 'boolean') throw new TypeError('Browser shortcut chord modifiers must be booleans');
  return modifier;
}

function validateChords(value: unknown, cap: number, kind: string, list = 'chords'): BrowserShortcutChord[] {
  if (!Array.isArray(value)) throw new TypeError(`Browser ${kind} ${list} must be an array`);
  if (value.length > cap) throw new TypeError(`Browser ${kind} chord count exceeds the cap`);
  return value.map(validateBrowserShortcutChord);
}

/** An action that is not known here is left out. */
export function validateBrowserShortcutBindings(value: unknown): BrowserShortcutBindings {
  if (!isRecord(value)) throw new TypeError('Browser shortcut bindings must be an object');
  const bindings: BrowserShortcutBindings = {};
  for (const action of BROWSER_SHORTCUT_ACTIONS) {
    // A missing or null action counts as an empty list, and an empty list leaves no entry in the
    // result.
    const chords = validateChords(value[action] ?? [], MAX_SHORTCUT_CHORDS_PER_ACTION, 'shortcut');
    if (chords.length > 0) bindings[action] = chords;
  }
  return bindings;
}

export function validateBrowserKeymap(value: unknown): BrowserKeymap {
  if (!isRecord(value)) throw new TypeError('Browser keymap must be an object');
  // Unlike a single action, the three chord lists here have no default: a missing one throws.
  return {
    shortcuts: validateBrowserShortcutBindings(value['shortcuts']),
    switcher: validateChords(value['switcher'], MAX_SWITCHER_CHORDS, 'switcher', 'bindings'),
    appChords: validateChords(value['appChords'], MAX_APP_CHORDS, 'app shortcut'),
    compositionChords: validateChords(value['compositionChords'], MAX_APP_CHORDS, 'composition shortcut'),
    allowSiteOverride: value['allowSiteOverride'] === true,
  };
}
