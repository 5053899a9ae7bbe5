import { isChord, matchesChord, readingsOf, type KeyInput } from '../key-chords.ts';
import { BROWSER_PAGE_ACTIONS } from '../types/browser/browser.ts';

/** Of two actions with one chord, the earlier is run. */
export const BROWSER_SHORTCUT_ACTIONS = [
  ...BROWSER_PAGE_ACTIONS,
  'savePage',
  'find',
  'designUndo',
  'designRedo',
  'focusAddress',
  'newTab',
  'closeTab',
  'reopenTab',
] as const;
export type BrowserShortcutAction = (typeof BROWSER_SHORTCUT_ACTIONS)[number];

/** They open a field in the window's page, which runs them itself wherever it hears of the key. */
export const BROWSER_FIELD_ACTIONS: readonly BrowserShortcutAction[] = ['find', 'focusAddress', 'newTab'];

const REPEATABLE_ACTIONS: readonly BrowserShortcutAction[] = ['zoomIn', 'zoomOut', 'designUndo', 'designRedo'];
const CHORD_MODIFIERS = ['meta', 'control', 'shift', 'alt'] as const;

/** One key, in lower case, with exactly these modifiers. */
export type BrowserShortcutChord = Pick<KeyInput, 'key' | (typeof CHORD_MODIFIERS)[number]>;
export type BrowserShortcutBindings = Partial<Record<BrowserShortcutAction, BrowserShortcutChord[]>>;
export type PageKeyReport = Omit<KeyInput, 'type' | 'withheld'>;
export type PageKeyInput = Omit<KeyInput, 'withheld'>;

/** All keys that a page may not get. The window's page sends it whole. */
export interface BrowserKeymap {
  shortcuts: BrowserShortcutBindings;
  /** They go from tab to tab, and no site can have them. */
  switcher: BrowserShortcutChord[];
  /** The app's own, which also work while a page has the keyboard. */
  appChords: BrowserShortcutChord[];
  /** What a tab that shows a composition hands to the app. */
  compositionChords: BrowserShortcutChord[];
  /** Pages get most chords first, and the browser those that they leave alone. */
  allowSiteOverride: boolean;
}

export const matchesBrowserChord = (input: PageKeyInput, chords: readonly BrowserShortcutChord[] = []): boolean =>
  input.type === 'keyDown' && chords.some((chord) => matchesChord(chord, input));

export function matchBrowserShortcut(
  input: PageKeyInput,
  bindings: BrowserShortcutBindings,
): BrowserShortcutAction | null {
  if (input.type !== 'keyDown') return null;
  const actions = input.repeat ? REPEATABLE_ACTIONS : BROWSER_SHORTCUT_ACTIONS;
  // What was bound as it is typed goes first.
  for (const reading of readingsOf(input)) {
    const action = actions.find((each) => bindings[each]?.some((chord) => isChord(chord, reading)));
    if (action) return action;
  }
  return null;
}
