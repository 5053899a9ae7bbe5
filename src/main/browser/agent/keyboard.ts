/*
 * Turns the key and modifier names that an agent gives into key events for a view. agentKeyCode
 * and normalizeAgentModifiers check the input and throw a TypeError for names they do not know;
 * pressAgentKey expects their results and sends a down and an up for each press. Its events go
 * through deliver, which mouse.ts uses too, so the dialog check and the pacing between events are
 * kept in one place.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { KeyAction, Modifiers } from '../../../lib/windows/view-layers.ts';
import type { View } from '../../../shell/index.ts';
import { PAGE_GONE, whileAnswering } from './agent-document.ts';
import { isGiven } from './tool-input.ts';

export const MAX_KEY_REPEATS = 100;
const INPUT_SETTLE_MS = 4;
const MAX_KEY_NAME = 12;

export type Modifier = keyof Modifiers;

/** Their names in the DOM, with the numbers that pages and the engine's editing go by. */
const NAMED_KEYS = new Map(
  Object.entries({
    Backspace: 8,
    Tab: 9,
    Enter: 13,
    Escape: 27,
    PageUp: 33,
    PageDown: 34,
    End: 35,
    Home: 36,
    ArrowLeft: 37,
    ArrowUp: 38,
    ArrowRight: 39,
    ArrowDown: 40,
    Insert: 45,
    Delete: 46,
  }),
);
// F1 gets 112 and F24 gets 135.
for (let number = 1; number <= 24; number += 1) NAMED_KEYS.set(`F${number}`, 111 + number);

/**
 * Built after the loop above, or the function keys would have no lower-case entry and "f5" would
 * be refused.
 */
const KEY_ALIASES = new Map([
  ...NAMED_KEYS.keys().map((name) => [name.toLowerCase(), name] as const),
  ...Object.entries({ return: 'Enter', esc: 'Escape', del: 'Delete', space: ' ', plus: '+' }),
  ...Object.entries({ left: 'ArrowLeft', up: 'ArrowUp', right: 'ArrowRight', down: 'ArrowDown' }),
]);
const MODIFIER_ALIASES = new Map<string, Modifier>([
  ['shift', 'shift'],
  ['control', 'control'],
  ['ctrl', 'control'],
  ['alt', 'alt'],
  ['option', 'alt'],
  ['meta', 'meta'],
  ['cmd', 'meta'],
  ['command', 'meta'],
  ['super', 'meta'],
]);

/**
 * The u flag lets a character made of two UTF-16 units, such as an emoji, count as one.
 */
const isCharacter = (key: string): boolean => /^.$/su.test(key);

/** A name that is no key is refused: pressing it would report success and do nothing. */
export function agentKeyCode(key: unknown): string {
  // Tested before trimming, so that a single space remains a key instead of turning into an empty
  // name.
  if (typeof key === 'string' && isCharacter(key)) return key;
  const name = typeof key === 'string' ? key.trim() : '';
  if (name === '') throw new TypeError('key must name a key to press');
  const known = name.length > MAX_KEY_NAME ? undefined : KEY_ALIASES.get(name.toLowerCase());
  if (known === undefined && !isCharacter(name)) throw new TypeError(`"${String(key)}" is not a key name`);
  return known ?? name;
}

export function normalizeAgentModifiers(value: unknown): Modifier[] {
  if (!isGiven(value)) return [];
  // "ctrl+shift" and "ctrl, shift" both give two names; empty pieces are filtered out below.
  const entries: unknown = typeof value === 'string' ? value.split(/[,+\s]+/) : value;
  if (!Array.isArray(entries)) throw new TypeError('modifiers must be a list of modifier names');
  const modifiers = entries
    .filter((entry) => typeof entry === 'string' && entry.trim() !== '')
    .map((entry: string) => {
      const modifier = MODIFIER_ALIASES.get(entry.trim().toLowerCase());
      if (modifier) return modifier;
      throw new TypeError(`"${entry}" is not a modifier; use shift, control, alt, or meta`);
    });
  // "ctrl" and "control" both map to control, which is kept once.
  return [...new Set(modifiers)];
}

export const held = (modifiers: readonly Modifier[]): Modifiers =>
  Object.fromEntries(modifiers.map((modifier) => [modifier, true]));

/** A page takes no input behind a dialog, such as one that the event before has raised. */
export async function deliver(view: View, send: () => Promise<void>): Promise<void> {
  if (view.isDestroyed()) throw new Error(PAGE_GONE);
  // Returning instead of throwing lets the up event be dropped quietly when its own down has
  // raised a dialog.
  if (view.dialogs.open) return;
  await whileAnswering(send());
  await pause(INPUT_SETTLE_MS);
}

export async function pressAgentKey(view: View, keyCode: string, modifiers: readonly Modifier[] = [], times = 1) {
  const { text, ...key } = keyOf(keyCode, held(modifiers));
  for (let press = 0; press < times; press += 1) {
    await deliver(view, () => view.input.key({ ...key, type: 'down', text }));
    await deliver(view, () => view.input.key({ ...key, type: 'up' }));
  }
  return { pressed: times, keyCode, modifiers };
}

function keyOf(name: string, modifiers: Modifiers): Omit<KeyAction, 'type'> {
  // Shift still types, but with control, meta or alt held no text goes along, so control and "a"
  // act as a shortcut and insert no letter.
  const types = !modifiers.control && !modifiers.meta && !modifiers.alt;
  const named = NAMED_KEYS.get(name);
  if (named) return { ...modifiers, key: name, code: name, keyCode: named, ...(name === 'Enter' && { text: '\r' }) };
  const capital = name.toUpperCase();
  const code = /^[a-z]$/i.test(name)
    ? `Key${capital}`
    : /^\d$/.test(name)
      ? `Digit${name}`
      : name === ' '
        ? 'Space'
        : '';
  // "a" with shift gives key "A", code "KeyA" and keyCode 65. A character outside a-z, 0-9 and
  // space, such as "é", has an empty code and keyCode 0, so its text is what enters it.
  const key = modifiers.shift && code ? capital : name;
  return { ...modifiers, key, code, keyCode: code ? capital.charCodeAt(0) : 0, ...(types && { text: key }) };
}
