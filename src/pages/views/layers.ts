import {
  unpackPicture,
  type FromLayers,
  type LayerQuestion,
  type Point,
  type Rectangle,
  type ToLayers,
} from '../../lib/windows/view-layers.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { TEXT_FIELDS } from '../ui/text-fields.ts';
import { readClipboard, writeClipboard } from './clipboard.ts';
import { Layer } from './layer.ts';
import './views.css';

export interface OpenQuestion {
  readonly id: number;
  readonly question: Exclude<LayerQuestion, { kind: 'clipboard' }>;
}

export const layersOf = perWorkspace((workspace) => new Layers(workspace));

/** The window's half of the views: it draws their pictures, sends their input, and shows what their pages ask. */
export class Layers {
  readonly questions = new Store<readonly OpenQuestion[]>([]);
  readonly places = new Store<ReadonlyMap<number, Rectangle>>(new Map());
  pointer: Point = { x: 0, y: 0 };
  readonly #workspace: Workspace;
  readonly #layers = new Map<number, Layer>();
  #socket: WebSocket | undefined;
  /** What had the keyboard when the reader asked for a page, until they do something else there. */
  #askedFrom: Element | null = null;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    for (const type of ['pointerdown', 'select', 'input']) addEventListener(type, () => (this.#askedFrom = null), true);
    const tellScreen = (): void => this.#tellScreen();
    // Another monitor, or the app's zoom, changes the window's size in pixels too.
    addEventListener('resize', tellScreen);
    document.addEventListener('visibilitychange', tellScreen);
    matchMedia('(prefers-color-scheme: dark)').addEventListener('change', tellScreen);
    addEventListener('pointerdown', ({ clientX: x, clientY: y }) => (this.pointer = { x, y }), true);
  }

  connect(address: string): void {
    if (this.#socket?.url === address) return;
    const socket = (this.#socket = new WebSocket(address));
    socket.binaryType = 'arraybuffer';
    socket.addEventListener('open', () => this.#tellScreen());
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data === 'string') return this.#hear(JSON.parse(data) as ToLayers);
      const picture = unpackPicture(data);
      const drawn = (): void => this.#send({ kind: 'drawn', layer: picture.layer });
      this.#layers.get(picture.layer)?.picture.draw(picture).then(drawn, drawn);
    });
  }

  answer(id: number, answer: unknown): void {
    this.#drop(id);
    this.#send({ kind: 'answer', id, answer });
  }

  /** Gives the keyboard to the page that lies over an element. */
  enter(element: Element): void {
    this.#over(element)?.focus();
  }

  /** Whether the page that lies over an element has the keyboard. */
  hasKeyboard(element: Element): boolean {
    return this.#over(element)?.hasKeyboard === true;
  }

  /** The reader has just asked for a page, which gets the keyboard when it comes unless they have gone elsewhere by then. */
  expectPage(): void {
    this.#askedFrom = document.activeElement;
  }

  /** What the view at a point of the window shows now. */
  pictureAt(point: Point): string | undefined {
    const [[id] = [0]] = this.#at(point);
    return this.#layers.get(id)?.picture.toDataURL();
  }

  /** A page follows its place a moment later, as when a bar has just opened above it, and may lie below a smaller one. */
  #over(element: Element): Layer | undefined {
    const { left, top, width, height } = element.getBoundingClientRect();
    const distance = ([, { x, y }]: [number, Rectangle]): number => Math.hypot(x - left, y - top);
    const covering = this.#at({ x: left + width / 2, y: top + height / 2 });
    const [[id] = [0]] = covering.toSorted((one, other) => distance(one) - distance(other));
    return this.#layers.get(id);
  }

  #at(point: Point): [number, Rectangle][] {
    const covers = ({ x, y, width, height }: Rectangle): boolean =>
      point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
    return [...this.places.get()].filter(([, place]) => covers(place));
  }

  #hear(message: ToLayers): void {
    switch (message.kind) {
      case 'place':
        this.#place(message);
        return this.places.update((places) => new Map(places).set(message.layer, message.bounds));
      case 'remove':
        this.#remove(message.layer);
        return this.places.update((places) => new Map([...places].filter(([id]) => id !== message.layer)));
      case 'focus':
        // A page may come long after it was asked for, and would get the rest of a sentence that was meant for the agent.
        if (this.#isAskedFromHere() || !document.activeElement?.matches(`:is(${TEXT_FIELDS}):not(.view-layer *)`))
          this.#layers.get(message.layer)?.focus();
        return;
      case 'blur':
        return this.#layers.get(message.layer)?.blur();
      case 'unfetched':
        return this.#layers.get(message.layer)?.picture.endFetching();
      case 'hover':
        return this.#layers.get(message.layer)?.hover(message.cursor, message.title);
      case 'say':
        return this.#workspace.notices.say(message.words, 'web page');
      case 'copy':
        return void this.#workspace.notices.attempt(() => writeClipboard(message.content));
      case 'ask':
        return this.#ask(message.id, message.question);
      case 'withdraw':
        return this.#drop(message.id);
    }
  }

  #place({ layer: id, bounds, isFull }: Extract<ToLayers, { kind: 'place' }>): void {
    const isNew = !this.#layers.has(id);
    const layer = this.#layers.getOrInsertComputed(id, () => this.#add(id));
    layer.place(bounds, isFull);
    if (isNew && this.#isAskedFromHere()) layer.focus();
  }

  #remove(id: number): void {
    const layer = this.#layers.get(id);
    const hadKeyboard = layer?.hasKeyboard;
    layer?.remove();
    this.#layers.delete(id);
    // The next tab takes the place of one that was closed there.
    if (hadKeyboard) this.expectPage();
  }

  #isAskedFromHere(): boolean {
    return this.#askedFrom !== null && this.#askedFrom === document.activeElement;
  }

  #add(layer: number): Layer {
    return new Layer({
      input: (input) => this.#send({ kind: 'input', layer, input }),
      focusMoved: (focused) => this.#send({ kind: 'focus', layer, focused }),
      fetchPicture: () => this.#send({ kind: 'fetch', layer }),
      pathOf: (file) => this.#workspace.api.getPathForFile(file),
    });
  }

  #ask(id: number, question: LayerQuestion): void {
    if (question.kind !== 'clipboard') return this.questions.update((open) => [...open, { id, question }]);
    readClipboard().then(
      (content) => this.answer(id, content),
      () => this.answer(id, null),
    );
  }

  #drop(id: number): void {
    this.questions.update((open) => open.filter((each) => each.id !== id));
  }

  #tellScreen(): void {
    const dark = matchMedia('(prefers-color-scheme: dark)').matches;
    const size = { width: innerWidth, height: innerHeight };
    this.#send({ kind: 'screen', screen: { ...size, scale: devicePixelRatio, dark, visible: !document.hidden } });
  }

  #send(message: FromLayers): void {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }
}
