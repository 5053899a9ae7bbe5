import { DISPLAY_INPUT_TEXT_LIMIT, type DisplayInputKey } from '../../lib/types/display.ts';
import type { MirrorSession } from './mirror-session.ts';

const KEYS: Readonly<Record<string, DisplayInputKey>> = {
  Enter: 'enter',
  Backspace: 'backspace',
  Tab: 'tab',
  Escape: 'escape',
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
};
const LONG_PRESS_MS = 500;
const MAX_SWIPE_MS = 3_000;
/** Of the picture's side: a finger never stands quite still. */
const STILL = 0.012;
/** Of a wheel, in pixels that a page would scroll. */
const NOTCH = 100;
/** What comes in this time goes together where each input is a command. */
const PAUSE_MS = 150;
/** Whole characters, and never more bytes than a device takes at once: it drops the rest. */
const PIECES = /.{1,75}/gsu;
const WHEEL_SWIPE_MS = 200;
/** So many pixels of the wheel go over the whole picture. */
const FULL_SWIPE = 1_000;

interface Place {
  x: number;
  y: number;
}

/** Turns what somebody does on a picture into what its device takes. */
export class MirrorInput {
  readonly #session: MirrorSession;
  #press: (Place & { at: number }) | undefined;
  #wheel = { x: 0, y: 0 };
  #text = '';

  constructor(session: MirrorSession) {
    this.#session = session;
  }

  pointer(action: 'down' | 'move' | 'up' | 'cancel', place: Place): void {
    if (action === 'down') this.#press = { ...place, at: performance.now() };
    if (!this.#press) return;
    if (this.#session.isLive) this.#session.send({ type: 'pointer', action, ...place });
    else if (action === 'up') this.#gesture(this.#press, place);
    if (action === 'up' || action === 'cancel') this.#press = undefined;
  }

  wheel({ x, y }: Place, deltaX: number, deltaY: number): void {
    if (this.#session.isLive) {
      // A device counts upwards.
      this.#session.send({ type: 'scroll', x, y, dx: -deltaX / NOTCH, dy: -deltaY / NOTCH });
      return;
    }
    if (this.#wheel.x === 0 && this.#wheel.y === 0) setTimeout(() => this.#swipeFor({ x, y }), PAUSE_MS);
    this.#wheel = { x: this.#wheel.x + deltaX, y: this.#wheel.y + deltaY };
  }

  /** True for a key that goes to the device. */
  key({ key, ctrlKey, metaKey, shiftKey }: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey'>): boolean {
    // The way out for whoever goes by keyboard.
    if (ctrlKey || metaKey || (key === 'Tab' && shiftKey)) return false;
    const named = KEYS[key];
    if (named) {
      this.#flush();
      if (this.#session.isLive) this.#session.send({ type: 'key', key: named });
      else this.#session.input({ type: 'key', key: named });
      return true;
    }
    // Some layouts give a control character for a key that they cannot name.
    if (key.length !== 1 || key < ' ') return false;
    this.text(key);
    return true;
  }

  text(text: string): void {
    for (const [piece] of text.matchAll(PIECES)) this.#type(piece);
  }

  /** Letters that are typed quickly go together where each message is a command. */
  #type(text: string): void {
    if (this.#session.isLive) {
      this.#session.send({ type: 'text', text });
      return;
    }
    if (this.#text.length + text.length > DISPLAY_INPUT_TEXT_LIMIT) this.#flush();
    if (this.#text === '') setTimeout(() => this.#flush(), PAUSE_MS);
    this.#text += text;
  }

  #flush(): void {
    if (this.#text !== '') this.#session.input({ type: 'text', text: this.#text });
    this.#text = '';
  }

  /** What the wheel has turned meanwhile, as a finger does it. */
  #swipeFor({ x, y }: Place): void {
    const [byX, byY] = [inside(0.5 + this.#wheel.x / FULL_SWIPE) - 0.5, inside(0.5 + this.#wheel.y / FULL_SWIPE) - 0.5];
    this.#wheel = { x: 0, y: 0 };
    const [toX, toY] = [inside(x - byX), inside(y - byY)];
    this.#session.input({ type: 'swipe', fromX: x, fromY: y, toX, toY, durationMs: WHEEL_SWIPE_MS });
  }

  #gesture({ x, y, at }: Place & { at: number }, end: Place): void {
    const durationMs = Math.min(MAX_SWIPE_MS, performance.now() - at);
    if (Math.hypot(end.x - x, end.y - y) > STILL)
      this.#session.input({ type: 'swipe', fromX: x, fromY: y, toX: end.x, toY: end.y, durationMs });
    else this.#session.input({ type: durationMs >= LONG_PRESS_MS ? 'long-press' : 'tap', x, y });
  }
}

export const inside = (fraction: number): number => Math.min(Math.max(fraction, 0), 1);
