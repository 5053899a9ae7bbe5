import { MODIFIER_KEY_CODES } from '../../lib/speech/voice-shortcut.ts';
import type { VoiceRecordingShortcut } from '../../lib/types/app-config.ts';
import { showKeys } from '../state/shortcuts.ts';

/** A key held longer is no tap. */
const TAP_MS = 300;
/** Between two taps. */
export const PAUSE_MS = 400;

export type KeyStroke = Pick<
  KeyboardEvent,
  'type' | 'code' | 'repeat' | 'timeStamp' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'
>;

/**
 * Tells which strokes are the recording key: `press` once it is complete, `tap` after the first half of a double tap. A
 * modifier that is held for another key is none, nor is one of two: Shift with Alt goes on to the next keyboard layout.
 */
export function watchRecordingKey(): (stroke: KeyStroke, key: VoiceRecordingShortcut) => 'press' | 'tap' | undefined {
  let downAt = -Infinity;
  let tappedAt = -Infinity;
  return (stroke, key) => {
    const { type, repeat, timeStamp } = stroke;
    const isModifier = MODIFIER_KEY_CODES.includes(key.code);
    if (type === 'keydown' && !repeat && !isModifier) return isChord(stroke, key) ? 'press' : undefined;
    if (repeat || !isModifier) return undefined;
    if (!isChord(stroke, key)) {
      if (type === 'keydown') downAt = tappedAt = -Infinity;
      return undefined;
    }
    if (type === 'keydown') {
      const isSecond = key.doubleTap && timeStamp - tappedAt < PAUSE_MS;
      downAt = isSecond ? -Infinity : timeStamp;
      tappedAt = -Infinity;
      return isSecond ? 'press' : undefined;
    }
    if (timeStamp - downAt > TAP_MS) return undefined;
    if (!key.doubleTap) return 'press';
    tappedAt = timeStamp;
    return 'tap';
  };
}

function isChord(stroke: KeyStroke, { code, ctrl, meta, alt, shift }: VoiceRecordingShortcut): boolean {
  // A modifier holds itself.
  const fits = (modifier: string, isHeld: boolean, isWanted: boolean) =>
    isHeld === isWanted || code.startsWith(modifier);
  return (
    stroke.code === code &&
    fits('Control', stroke.ctrlKey, ctrl) &&
    fits('Meta', stroke.metaKey, meta) &&
    fits('Alt', stroke.altKey, alt) &&
    fits('Shift', stroke.shiftKey, shift)
  );
}

const USED_KEY = 'speech-used';

/** Nobody who never dictates has their microphone opened by half a key. */
export const hasDictated = (): boolean => localStorage.getItem(USED_KEY) !== null;
export const noteDictated = (): void => localStorage.setItem(USED_KEY, 'yes');

/** As it is shown: `Left Alt twice`, `Ctrl Shift D`. */
export function nameRecordingKey(
  { code, ctrl, meta, alt, shift, doubleTap }: VoiceRecordingShortcut,
  platform: string,
) {
  const [, modifier, side] = /^(Alt|Control|Meta|Shift)(Left|Right)$/.exec(code) ?? [];
  const own = modifier ? `${side} ${nameModifier(modifier, platform)}` : code.replace(/^(?:Key|Digit)/, '');
  const held = [ctrl && 'Ctrl', meta && nameModifier('Meta', platform), alt && 'Alt', shift && 'Shift'];
  const name = showKeys([...held, own].filter(Boolean).join(' '), platform);
  return doubleTap ? `${name} twice` : name;
}

function nameModifier(modifier: string, platform: string): string {
  if (modifier === 'Meta') return platform === 'darwin' ? 'Command' : 'Windows';
  return modifier === 'Control' ? 'Ctrl' : modifier;
}
