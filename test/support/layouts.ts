/*
 * Turns a chord into the key events a browser receives over the DevTools protocol when it is typed
 * on a given national layout. The strings of a layout run parallel to `PLACES`, so one index means
 * the same physical key in all of them. `press` looks the character up to get that index, then
 * reads from the layout what the key really writes there.
 */
import type { CDPSession } from 'playwright-core';

/** Keys by their place, as they are printed on an American keyboard. */
const PLACES = "1234567890-=qwertyuiop[]asdfghjkl;'zxcvbnm,./";
/**
 * Places missing here are digits and letters, whose code `press` builds from the place itself,
 * such as `Digit7` or `KeyW`.
 */
const SIGNS: Readonly<Record<string, [code: string, keyCode: number]>> = {
  '-': ['Minus', 189],
  '=': ['Equal', 187],
  '[': ['BracketLeft', 219],
  ']': ['BracketRight', 221],
  ';': ['Semicolon', 186],
  "'": ['Quote', 222],
  ',': ['Comma', 188],
  '.': ['Period', 190],
  '/': ['Slash', 191],
};

/**
 * Both strings need one character per place in the order of `PLACES`; a missing one would move
 * every key after it.
 */
interface Layout {
  readonly plain: string;
  readonly shifted: string;
}

/** What the keys of these places write, alone and with Shift. */
export const LAYOUTS = {
  American: {
    plain: PLACES,
    shifted: '!@#$%^&*()_+QWERTYUIOP{}ASDFGHJKL:"ZXCVBNM<>?',
  },
  French: {
    plain: '&é"\'(-è_çà)=azertyuiop^$qsdfghjklmùwxcvbn,;:!',
    shifted: '1234567890°+AZERTYUIOP¨£QSDFGHJKLM%WXCVBN?./§',
  },
  German: {
    plain: '1234567890ß´qwertzuiopü+asdfghjklöäyxcvbnm,.-',
    shifted: '!"§$%&/()=?`QWERTZUIOPÜ*ASDFGHJKLÖÄYXCVBNM;:_',
  },
  Dvorak: {
    plain: "1234567890[]',.pyfgcrl/=aoeuidhtns-;qjkxbmwvz",
    shifted: '!@#$%^&*(){}"<>PYFGCRL?+AOEUIDHTNS_:QJKXBMWVZ',
  },
  Russian: {
    plain: '1234567890-=йцукенгшщзхъфывапролджэячсмитьбю.',
    shifted: '!"№;%:?*()_+ЙЦУКЕНГШЩЗХЪФЫВАПРОЛДЖЭЯЧСМИТЬБЮ,',
  },
  Hebrew: {
    plain: "1234567890-=/'קראטוןםפ][שדגכעיחלךף,זסבהנמצתץ.",
    shifted: '!@#$%^&*)(_+QWERTYUIOP}{ASDFGHJKL:"ZXCVBNM><?',
  },
  Arabic: {
    plain: '1234567890-=ضصثقفغعهخحجدشسيبلاتنمكطئءؤرﻻىةوزظ',
    shifted:
      '!@#$%^&*)(_+\u064E\u064B\u064F\u064C\uFEF9\u0625`÷×\u061B<>\u0650\u064D][\uFEF7\u0623\u0640\u060C/:"~\u0652}{\uFEF5\u0622\',.\u061F',
  },
} satisfies Record<string, Layout>;

/**
 * Looks at the unshifted characters only: Hebrew has Latin capitals under Shift and still counts
 * as not Latin.
 */
const isLatin = ({ plain }: Layout): boolean => /[a-z]/.test(plain);

/** Somebody's hands on a keyboard that is no American one. */
export class Keyboard {
  readonly #session: CDPSession;
  readonly #layout: Layout;

  constructor(session: CDPSession, layout: Layout) {
    this.#session = session;
    this.#layout = layout;
  }

  /** Presses a chord such as `Control+Shift+z` where the layout has the character, or would have it in Latin letters. */
  async press(chord: string): Promise<void> {
    const held = chord.split('+');
    const wanted = held.pop() ?? '';
    const { plain, shifted } = isLatin(this.#layout) ? this.#layout : LAYOUTS.American;
    const isPlain = plain.includes(wanted);
    // On the French layout `z` is at index 13, where `PLACES` has `w`: the event gets key `z`,
    // code `KeyW` and key code 90.
    const at = (isPlain ? plain : shifted).indexOf(wanted);
    if (at < 0) throw new Error(`No key writes ${wanted}`);
    const shift = held.includes('Shift') || !isPlain;
    const key = this.#layout[shift ? 'shifted' : 'plain'].charAt(at);
    const place = PLACES.charAt(at);
    const [code, sign] = SIGNS[place] ?? [`${/\d/.test(place) ? 'Digit' : 'Key'}${place.toUpperCase()}`];
    // A Russian `я` falls back to its place `z`, so shortcuts still see 90. A French comma, on the
    // place of `m`, leaves neither letter nor sign and ends at 192.
    const letter = /[a-z]/i.test(key) ? key : isLatin(this.#layout) && !/\d/.test(place) ? '' : place;
    const control = held.includes('Control');
    const input = {
      key,
      code,
      windowsVirtualKeyCode: /[a-z\d]/i.test(letter) ? letter.toUpperCase().charCodeAt(0) : (sign ?? 192),
      modifiers: (control ? 2 : 0) | (shift ? 8 : 0),
    };
    // With Control held no text goes along, so the chord acts as a shortcut and types nothing.
    await this.#session.send('Input.dispatchKeyEvent', {
      type: control ? 'rawKeyDown' : 'keyDown',
      ...input,
      ...(!control && { text: key }),
    });
    await this.#session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...input });
  }
}
