import type {
  LayerInput,
  Modifiers,
  MouseAction,
  MouseButton,
  Point,
  Rectangle,
} from '../../lib/windows/view-layers.ts';
import { placeInPage } from '../window/focus-after-work.ts';
import { Picture } from './picture.ts';

const BUTTONS: readonly MouseButton[] = ['left', 'middle', 'right', 'back', 'forward'];
/** In the order of the bits of `buttons`. */
const HELD: readonly MouseButton[] = ['left', 'right', 'middle'];
/** A wheel's notch is at least this long; a touchpad's steps are shorter and come smooth already. */
const NOTCH = 50;
/** How much of what is left of a notch each frame scrolls. */
const GLIDE = 0.35;
const COMPOSING = 229;

/** What had the keyboard before the pages, which may hand it to each other. */
let cameFrom: HTMLElement | undefined;

interface LayerHost {
  input(input: LayerInput): void;
  focusMoved(focused: boolean): void;
  fetchPicture(): void;
  pathOf(file: File): string;
}

/** One view in the window: its picture, and an unseen field that takes keys and accents for it. */
export class Layer {
  readonly #element = Object.assign(document.createElement('div'), { className: 'view-layer' });
  readonly picture: Picture;
  readonly #keyboard = document.createElement('textarea');
  readonly #host: LayerHost;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #gliding: (MouseAction & { deltaX: number; deltaY: number }) | undefined;

  constructor(host: LayerHost) {
    this.#host = host;
    Object.assign(this.#keyboard, { ariaLabel: 'Web page. F6 leaves it.', tabIndex: -1, spellcheck: false });
    this.#keyboard.dataset['foreignKeys'] = '';
    Object.assign(this.#element, { role: 'region', ariaLabel: 'Web page' });
    this.picture = new Picture(this.#element, () => host.fetchPicture());
    this.#element.append(this.#keyboard);
    document.body.append(this.#element);
    this.#followPointer();
    this.#followKeys();
  }

  get hasKeyboard(): boolean {
    return document.activeElement === this.#keyboard;
  }

  place(bounds: Rectangle, isFull: boolean): void {
    const { x, y, width, height } = (this.#bounds = bounds);
    Object.assign(this.#element.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    this.#element.classList.toggle('full', isFull);
  }

  hover(cursor: string, title: string): void {
    this.#element.style.cursor = cursor;
    this.#element.title = title;
  }

  focus(): void {
    this.#keyboard.focus({ preventScroll: true });
  }

  blur(): void {
    if (!this.hasKeyboard) return;
    this.#keyboard.blur();
    (cameFrom?.isConnected ? cameFrom : placeInPage())?.focus();
  }

  remove(): void {
    this.#element.remove();
  }

  #followPointer(): void {
    const element = this.#element;
    const send = (action: MouseAction): void => this.#host.input({ kind: 'mouse', action });
    const move = (event: MouseEvent): void =>
      send({ type: 'move', ...this.#facts(event), button: HELD.find((_, bit) => event.buttons & (1 << bit)) });
    const press = (type: 'down' | 'up', event: MouseEvent): void => {
      // Otherwise the field loses the keyboard, and the side buttons take the app's own page back.
      event.preventDefault();
      send({ type, ...this.#facts(event), button: BUTTONS[event.button], clickCount: event.detail || 1 });
    };
    element.addEventListener('pointerdown', ({ pointerId }) => element.setPointerCapture(pointerId));
    // Also raised when the layer appears under a pointer that rests.
    element.addEventListener('pointerenter', move);
    element.addEventListener('pointermove', move);
    element.addEventListener('pointerleave', () => send({ type: 'move', x: -1, y: -1 }));
    element.addEventListener('mouseup', (event) => press('up', event));
    element.addEventListener('mousedown', (event) => {
      const { x, y } = this.#facts(event);
      // An input method shows its candidates beside the field.
      this.#keyboard.style.translate = `${x}px ${y}px`;
      this.focus();
      press('down', event);
    });
    element.addEventListener('wheel', (event) => this.#scroll(event), { passive: true });
    element.addEventListener('dragover', (event) => {
      event.preventDefault();
      event.stopPropagation();
    });
    element.addEventListener('drop', (event) => {
      event.preventDefault();
      event.stopPropagation();
      const files = [...(event.dataTransfer?.files ?? [])].map((file) => this.#host.pathOf(file)).filter(Boolean);
      this.#host.input({
        kind: 'drop',
        at: this.#facts(event),
        files,
        text: event.dataTransfer?.getData('text/plain') ?? '',
      });
    });
  }

  /** The page would jump by a whole notch, so one is spread over some frames. Sideways, that would look like a swipe. */
  #scroll(event: WheelEvent): void {
    const { deltaX, deltaY } = event;
    const action = { type: 'wheel', ...this.#facts(event), deltaX, deltaY } as const;
    const rest = this.#gliding;
    if (!rest && (event.ctrlKey || Math.abs(deltaY) < NOTCH)) return this.#host.input({ kind: 'mouse', action });
    this.#gliding = { ...action, deltaX: deltaX + (rest?.deltaX ?? 0), deltaY: deltaY + (rest?.deltaY ?? 0) };
    if (!rest) this.#glide();
  }

  #glide(): void {
    const rest = this.#gliding;
    if (!rest) return;
    const isLast = Math.hypot(rest.deltaX, rest.deltaY) < 4;
    const step = (left: number): number => (isLast ? left : Math.round(left * GLIDE));
    const [deltaX, deltaY] = [step(rest.deltaX), step(rest.deltaY)];
    this.#host.input({ kind: 'mouse', action: { ...rest, deltaX, deltaY } });
    this.#gliding = isLast ? undefined : { ...rest, deltaX: rest.deltaX - deltaX, deltaY: rest.deltaY - deltaY };
    if (!isLast) requestAnimationFrame(() => this.#glide());
  }

  #followKeys(): void {
    const field = this.#keyboard;
    const insert = (text: string): void => {
      field.value = '';
      this.#host.input({ kind: text === '' ? 'compose' : 'text', text });
    };
    field.addEventListener('keydown', (event) => this.#key('down', event));
    field.addEventListener('keyup', (event) => this.#key('up', event));
    field.addEventListener('compositionupdate', ({ data }) => this.#host.input({ kind: 'compose', text: data }));
    field.addEventListener('compositionend', ({ data }) => insert(data));
    field.addEventListener('beforeinput', (event) => {
      if (event.isComposing) return;
      event.preventDefault();
      if (event.data) insert(event.data);
    });
    field.addEventListener('focus', ({ relatedTarget }) => {
      if (relatedTarget instanceof HTMLElement && !relatedTarget.closest('.view-layer')) cameFrom = relatedTarget;
      this.#host.focusMoved(true);
    });
    field.addEventListener('blur', () => this.#host.focusMoved(false));
  }

  #key(type: 'down' | 'up', event: KeyboardEvent): void {
    const { key, code, keyCode, location, repeat } = event;
    event.stopPropagation();
    // An accent or an input method at work: the field tells what comes of it.
    if (event.isComposing || keyCode === COMPOSING || key === 'Dead' || key === 'Unidentified') return;
    event.preventDefault();
    if (key === 'F6') return this.blur();
    // The rest of a notch would undo a key that scrolls.
    if (type === 'down') this.#gliding = undefined;
    const modifiers = modifiersOf(event);
    const typesNothing = modifiers.control || modifiers.meta || (modifiers.alt && /^\w$/.test(key));
    const character = key === 'Enter' ? '\r' : /^.$/u.test(key) ? key : undefined;
    const text = type === 'down' && !typesNothing ? character : undefined;
    this.#host.input({ kind: 'key', action: { type, key, code, keyCode, location, repeat, text, ...modifiers } });
  }

  #facts(event: MouseEvent): Point & Modifiers {
    return { x: event.clientX - this.#bounds.x, y: event.clientY - this.#bounds.y, ...modifiersOf(event) };
  }
}

/** Windows tells AltGr as Ctrl and Alt, with which no page would type the character. */
function modifiersOf(event: MouseEvent | KeyboardEvent): Modifiers {
  const isAltGraph = event.getModifierState('AltGraph');
  return {
    control: event.ctrlKey && !isAltGraph,
    alt: event.altKey && !isAltGraph,
    shift: event.shiftKey,
    meta: event.metaKey,
  };
}
