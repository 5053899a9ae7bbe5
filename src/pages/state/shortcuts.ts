import type { Shortcut } from './feature-set.ts';

export type Keybindings = Readonly<Record<string, string>>;

/** The chord in force; an empty text for one the user unbound. */
export function keysOf({ id, keys }: Pick<Shortcut, 'id' | 'keys'>, bindings: Keybindings = {}): string {
  return bindings[id] ?? keys;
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
  // Plus and equals share a key on some layouts and not on others; both zoom in.
  if (event.key === '+')
    return chordOf(
      { key: '=', shiftKey: false, ctrlKey: event.ctrlKey, metaKey: event.metaKey, altKey: event.altKey },
      platform,
    );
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

/** Whether the chord writes or moves in a text: as a shortcut it would be missing there. */
export function isForWriting(chord: string): boolean {
  return /^(?:Shift )?(?:.|Enter|Arrow\w+|Home|End|Page\w+)$/u.test(chord);
}
