/*
 * Registers global keyboard shortcuts with the X server. An accelerator is parsed into a key
 * symbol and modifier bits, the symbol is looked up in the current keyboard mapping, and the key
 * found is grabbed on the root window. Presses then arrive as events and are matched by key code
 * and modifiers. When the connection ends, the bindings go with it and have to be registered
 * again.
 */
import type { GlobalShortcuts } from '../screens.ts';
import { answerOf, connectX, type XDisplay } from './x11-client.ts';

/**
 * Bits of X's modifier mask. Shift, Caps Lock and Control are fixed there; the bits for Alt, Num
 * Lock and Super are customary.
 */
const SHIFT = 1;
const CAPS_LOCK = 2;
const CONTROL = 4;
const ALT = 8;
const NUM_LOCK = 16;
const SUPER = 64;
const MODIFIERS: Readonly<Record<string, number>> = {
  ctrl: CONTROL,
  control: CONTROL,
  alt: ALT,
  shift: SHIFT,
  super: SUPER,
  meta: SUPER,
};
/** The keys mean the same whichever of these are on. */
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK];
const ASYNCHRONOUS = 1;

/** Keys by the names of the DOM, with the numbers that X has for them. */
const KEY_SYMBOLS: Readonly<Record<string, number>> = {
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  pause: 0xff13,
  escape: 0xff1b,
  home: 0xff50,
  arrowleft: 0xff51,
  arrowup: 0xff52,
  arrowright: 0xff53,
  arrowdown: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  printscreen: 0xff61,
  insert: 0xff63,
  delete: 0xffff,
  plus: 0x2b,
  space: 0x20,
  ...Object.fromEntries(Array.from({ length: 24 }, (_, index) => [`f${index + 1}`, 0xffbe + index])),
};
/**
 * Added to character codes from 0x100 on, so `ə` (0x259) becomes 0x1000259; smaller codes such as
 * 0x61 for `a` are symbols as they are.
 */
const UNICODE = 0x1_00_00_00;
const LATIN = 0x100;

interface Bound {
  readonly keycode: number;
  readonly modifiers: number;
  readonly run: () => void;
}

/** Keys that the X server hands to this program, whoever has the focus. */
export class X11Shortcuts implements GlobalShortcuts {
  readonly #display: string;
  readonly #bound = new Map<string, Bound>();
  #connection: Promise<XDisplay> | undefined;

  constructor(display: string) {
    this.#display = display;
  }

  /**
   * Answers false when any of the four grabs is refused, and rejects with a TypeError when the
   * accelerator cannot be parsed or the keyboard lacks the key.
   */
  async register(accelerator: string, run: () => void): Promise<boolean> {
    const { symbol, modifiers } = parseAccelerator(accelerator);
    const { client, root, keycode } = await this.#find(symbol);
    if (keycode === undefined) throw new TypeError(`This keyboard has no key for ${accelerator}`);
    const grab = (lock: number): Promise<void> =>
      answerOf((answer) => client.GrabKey(root, 0, modifiers | lock, keycode, ASYNCHRONOUS, ASYNCHRONOUS, answer));
    // Waits for all four answers, so that no grab is still under way when a partial success is
    // undone.
    const grabs = await Promise.allSettled(LOCKS.map(grab));
    const isFree = grabs.every(({ status }) => status === 'fulfilled');
    if (isFree) this.#bound.set(accelerator, { keycode, modifiers, run });
    else for (const lock of LOCKS) client.UngrabKey(root, keycode, modifiers | lock);
    return isFree;
  }

  unregister(accelerator: string): void {
    const bound = this.#bound.get(accelerator);
    if (!bound) return;
    // Forgotten at once, while the server releases the key a little later. Without a connection
    // there is nothing to release, as grabs end with it.
    this.#bound.delete(accelerator);
    void this.#connection?.then(({ client, screen: [screen] }) => {
      for (const lock of LOCKS) client.UngrabKey(screen?.root ?? 0, bound.keycode, bound.modifiers | lock);
    });
  }

  isRegistered(accelerator: string): boolean {
    return this.#bound.has(accelerator);
  }

  async #find(symbol: number): Promise<{ client: XDisplay['client']; root: number; keycode: number | undefined }> {
    const { client, screen, min_keycode: first, max_keycode: last } = await this.#connect();
    // Read afresh each time, so a changed layout counts from the next registration. With codes
    // from 8 on, index 30 is key 38.
    const keys = await answerOf<number[][]>((answer) => client.GetKeyboardMapping(first, last - first + 1, answer));
    const index = placeOfKey(keys, symbol);
    return { client, root: screen[0]?.root ?? 0, keycode: index === undefined ? undefined : first + index };
  }

  #connect(): Promise<XDisplay> {
    this.#connection ??= this.#open().catch((error: unknown) => {
      this.#connection = undefined;
      throw error;
    });
    return this.#connection;
  }

  async #open(): Promise<XDisplay> {
    const display = await connectX(this.#display, () => {
      this.#connection = undefined;
      this.#bound.clear();
    });
    display.client.on('event', ({ name, keycode, buttons = 0 }) => {
      // The server reports the locks too: Control with Num Lock is 4 | 16 = 20, and the mask
      // leaves 4, as registered.
      const modifiers = buttons & (SHIFT | CONTROL | ALT | SUPER);
      if (name !== 'KeyPress') return;
      for (const bound of this.#bound.values())
        if (bound.keycode === keycode && bound.modifiers === modifiers) bound.run();
    });
    return display;
  }
}

/** Each key lists what it writes without and with Shift, and then the same for the second layout: Latin letters may be there only. */
export function placeOfKey(keys: readonly (readonly number[])[], symbol: number): number | undefined {
  // The first layout is searched over all keys before the second gets its turn. Index 0 is a valid
  // find, hence the comparison below.
  return [0, 2]
    .map((layout) => keys.findIndex((symbols) => symbols.slice(layout, layout + 2).includes(symbol)))
    .find((index) => index >= 0);
}

/**
 * `Ctrl+Shift+F5` gives the symbol 0xffc2 and the modifiers 4 | 1 = 5. The last name is the key
 * and the others must be modifiers; a plus sign has to be written `plus`, because it separates
 * names.
 */
function parseAccelerator(accelerator: string): { symbol: number; modifiers: number } {
  const names = accelerator.split('+').map((name) => name.toLowerCase());
  const key = names.pop() ?? '';
  const modifiers = names.map((name) => MODIFIERS[name]);
  const symbol = KEY_SYMBOLS[key] ?? characterSymbol(key);
  if (symbol === undefined || modifiers.includes(undefined))
    throw new TypeError(`${accelerator} names no keys that belong together`);
  return { symbol, modifiers: modifiers.reduce<number>((all, each = 0) => all | each, 0) };
}

function characterSymbol(key: string): number | undefined {
  const code = key.codePointAt(0);
  // Turns down an empty name and one of more than a single character.
  if (code === undefined || String.fromCodePoint(code) !== key) return undefined;
  return code < LATIN ? code : UNICODE + code;
}
