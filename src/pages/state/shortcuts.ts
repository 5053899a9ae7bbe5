/** Where a chord has `Mod`, people press Ctrl, or Command on a Mac. */
const SHORTCUTS = {
  palette: { keys: 'Mod K', title: 'Search and every command' },
  'next-waiting': { keys: 'Mod J', title: 'The next thread that needs you' },
  'new-thread': { keys: 'Mod N', title: 'A new thread' },
  'open-folder': { keys: 'Mod O', title: 'Open a folder' },
  settings: { keys: 'Mod ,', title: 'Settings' },
  'write-message': { keys: 'Mod L', title: 'Write to the open thread' },
  'wide-changes': { keys: 'Mod Shift D', title: 'The changes of this thread, wide' },
  'toggle-dock': { keys: 'Mod Shift B', title: 'Show or hide what is beside the conversation' },
  'ask-aside': { keys: 'Mod Shift A', title: 'Ask something beside this thread' },
  'find-message': { keys: 'Mod Shift M', title: 'Go to one of your messages' },
  'message-above': { keys: 'Alt PageUp', title: 'Your message above' },
  'message-below': { keys: 'Alt PageDown', title: 'Your message below' },
  'attach-files': { keys: 'Mod U', title: 'Attach files' },
  'previous-thread': { keys: 'Alt ArrowUp', title: 'The thread above' },
  'next-thread': { keys: 'Alt ArrowDown', title: 'The thread below' },
  'stop-turn': { keys: 'Mod .', title: 'Stop the running turn' },
} satisfies Record<string, { keys: string; title: string }>;

export type ShortcutId = keyof typeof SHORTCUTS;
export type Keybindings = Readonly<Record<string, string>>;

export const SHORTCUT_IDS = Object.keys(SHORTCUTS).filter((id): id is ShortcutId => id in SHORTCUTS);
export const titleOf = (id: ShortcutId): string => SHORTCUTS[id].title;

/** The chord in force; an empty text for one the user unbound. */
export function keysOf(id: ShortcutId, bindings: Keybindings = {}): string {
  return bindings[id] ?? SHORTCUTS[id].keys;
}

const SIGNS: Record<string, string> = { ArrowUp: '↑', ArrowDown: '↓', ArrowLeft: '←', ArrowRight: '→' };
const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Alt: '⌥', Shift: '⇧', Ctrl: '⌃' };

/** As it is shown: `Ctrl K`, `⌘ K`. */
export function showKeys(keys: string, platform: string): string {
  const mac = platform === 'darwin';
  return keys
    .split(' ')
    .map((token) => (mac && MAC_SIGNS[token]) || SIGNS[token] || (token === 'Mod' ? 'Ctrl' : token))
    .join(' ');
}

interface Pressed {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** The chord somebody pressed, in the form it is stored; empty while only modifiers are down. */
export function chordOf(event: Pressed, platform: string): string {
  if (['Control', 'Meta', 'Alt', 'Shift', 'Dead', 'AltGraph'].includes(event.key)) return '';
  const mac = platform === 'darwin';
  return [
    (mac ? event.metaKey : event.ctrlKey) && 'Mod',
    mac && event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    event.key.length === 1 ? event.key.toUpperCase() : event.key,
  ]
    .filter(Boolean)
    .join(' ');
}

export function shortcutFor(event: Pressed, platform: string, bindings: Keybindings = {}): ShortcutId | undefined {
  const chord = chordOf(event, platform);
  return chord ? SHORTCUT_IDS.find((id) => keysOf(id, bindings) === chord) : undefined;
}
