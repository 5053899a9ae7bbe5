import { keyInputOf, readingsOf, type KeyInput } from '../../lib/key-chords.ts';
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

/** What somebody pressed, in the form in which chords are stored: as it was typed, and as it is meant. */
export function chordsOf(event: Parameters<typeof keyInputOf>[0], platform: string): string[] {
  if (['Control', 'Meta', 'Alt', 'Shift', 'Dead', 'AltGraph'].includes(event.key)) return [];
  return readingsOf(keyInputOf(event)).map((reading) => chordIn(reading, platform));
}

/** The chord somebody pressed; empty while only modifiers are down. */
export const chordOf = (...press: Parameters<typeof chordsOf>): string => chordsOf(...press).at(-1) ?? '';

function chordIn({ key, control, meta, alt, shift }: Omit<KeyInput, 'withheld'>, platform: string): string {
  const mac = platform === 'darwin';
  return [
    (mac ? meta : control) && 'Mod',
    mac && control && 'Ctrl',
    alt && 'Alt',
    shift && 'Shift',
    key.length === 1 ? key.toUpperCase() : key,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Whether the chord writes or moves in a text: as a shortcut it would be missing there. */
export function isForWriting(chord: string): boolean {
  return /^(?:Shift )?(?:.|Enter|Arrow\w+|Home|End|Page\w+)$/u.test(chord);
}
