/*
 * Plays written strokes into the key watcher and compares its answer to each of them. The cases
 * cover double taps, single modifiers and chords, with times in milliseconds around the limits for
 * a tap and for the pause between two.
 */
import { expect, test } from 'vitest';
import type { VoiceRecordingShortcut } from '../../lib/types/app-config.ts';
import { watchRecordingKey, type KeyStroke } from './recording-key.ts';

const NONE = { ctrl: false, meta: false, alt: false, shift: false };
const twiceAlt: VoiceRecordingShortcut = { code: 'AltLeft', ...NONE, doubleTap: true };
const alt: VoiceRecordingShortcut = { ...twiceAlt, doubleTap: false };
const ctrlD: VoiceRecordingShortcut = { code: 'KeyD', ...NONE, ctrl: true, doubleTap: false };

/** `+AltLeft@10` goes down, `-AltLeft@60` comes up; `^` holds Ctrl. */
function stroke(text: string): KeyStroke {
  // `+^KeyD@30` is split into `+`, `^`, `KeyD` and `30`: KeyD goes down at 30 with Ctrl held.
  const [, sign, ctrl, code = '', at] = /^([+-])(\^?)(\w+)@(\d+)$/.exec(text) ?? [];
  return {
    type: sign === '+' ? 'keydown' : 'keyup',
    code,
    repeat: false,
    timeStamp: Number(at),
    ctrlKey: ctrl === '^',
    metaKey: false,
    altKey: false,
    shiftKey: false,
  };
}

/** What each stroke was told to be, `-` for none. */
test.each([
  ['twice in a row', twiceAlt, '+AltLeft@0 -AltLeft@80 +AltLeft@200 -AltLeft@260', '- tap press -'],
  ['too slowly', twiceAlt, '+AltLeft@0 -AltLeft@80 +AltLeft@900 -AltLeft@960', '- tap - tap'],
  ['held, not tapped', twiceAlt, '+AltLeft@0 -AltLeft@500 +AltLeft@600', '- - -'],
  ['held for another key', twiceAlt, '+AltLeft@0 +Tab@40 -Tab@80 -AltLeft@90 +AltLeft@150', '- - - - -'],
  ['another key between the taps', twiceAlt, '+AltLeft@0 -AltLeft@50 +KeyA@90 +AltLeft@120', '- tap - -'],
  ['with another modifier', twiceAlt, '+^AltLeft@0 -^AltLeft@50 +^AltLeft@90 -^AltLeft@120', '- - - -'],
  ['a third tap', twiceAlt, '+AltLeft@0 -AltLeft@50 +AltLeft@90 -AltLeft@120 +AltLeft@150', '- tap press - -'],
  ['a modifier alone', alt, '+AltLeft@0 -AltLeft@80', '- press'],
  ['keys held together', ctrlD, '+ControlLeft@0 +^KeyD@30 -^KeyD@60', '- press -'],
  ['the letter alone', ctrlD, '+KeyD@30 -KeyD@60', '- -'],
])('%s', (_name, key, strokes, told) => {
  // Each case has its own watcher, because it remembers earlier strokes.
  const watch = watchRecordingKey();
  // For `twice in a row`, the release at 80 is a tap, and the next press at 200 comes 120 later,
  // within the pause of 400, so it completes the key. In `too slowly` 820 pass, and the count
  // starts again.
  const answers = strokes.split(' ').map((each) => watch(stroke(each), key) ?? '-');
  expect(answers.join(' ')).toBe(told);
});
