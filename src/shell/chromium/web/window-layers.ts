/*
 * Sends the pictures of a window's views to its page and brings the input back, over one loopback
 * socket. The page is sent the address of an offered socket; once it connects, the layers are
 * placed anew from the map and the messages kept meanwhile follow. Each layer counts the pictures
 * that the page has not confirmed yet, and holds back only the newest when there are too many. A
 * question stays in a map until an answer, an abort or the end of the socket or window settles it.
 */
import type { WebSocket } from 'ws';
import {
  LAYERS_CHANNEL,
  packPicture,
  type FromLayers,
  type LayerInput,
  type LayerPicture,
  type LayerQuestion,
  type LayerQuestions,
  type LayerScreen,
  type Rectangle,
  type ToLayers,
} from '../../../lib/windows/view-layers.ts';
import type { AppWindow } from '../../windows.ts';
import type { LoopbackServer } from '../loopback-server.ts';

/** With more on their way, a slow window would show ever older pictures. */
const PICTURES_UNDER_WAY = 2;

export interface LayerOwner {
  input(input: LayerInput): void;
  focusMoved(focused: boolean): void;
  fetchPicture(): void;
  screenChanged(): void;
  windowClosed(): void;
}

interface Layer {
  readonly owner: LayerOwner;
  bounds: Rectangle;
  isFull: boolean;
  /**
   * Pictures sent over the present socket and not yet confirmed by the page.
   */
  underWay: number;
  /**
   * The newest picture held back; another that comes meanwhile takes its place.
   */
  waiting: LayerPicture | undefined;
}

/** The views that one window shows, and the socket over which its page gets their pictures and sends their input. */
export class WindowLayers {
  readonly window: AppWindow;
  /** Undefined while the window's page is not connected. */
  screen: LayerScreen | undefined;
  readonly #loopback: LoopbackServer;
  readonly #layers = new Map<number, Layer>();
  readonly #questions = new Map<number, (answer: unknown) => void>();
  #socket: WebSocket | undefined;
  #offer: { readonly address: string; withdraw(): void } | undefined;
  /**
   * Messages given while no page is connected, in their order. Pictures are never kept here:
   * draw() drops them.
   */
  #unsent: ToLayers[] = [];
  #lastQuestion = 0;

  constructor(window: AppWindow, loopback: LoopbackServer) {
    this.window = window;
    this.#loopback = loopback;
    window.contents.onLoaded(() => {
      if (this.#layers.size > 0) this.#invite();
    });
    window.onClosed(() => {
      this.#offer?.withdraw();
      this.#socket?.terminate();
      this.#abandonQuestions();
      for (const { owner } of this.#layers.values()) owner.windowClosed();
    });
  }

  /** One that is full lies over all others. */
  place(id: number, owner: LayerOwner, bounds: Rectangle, isFull: boolean): void {
    // A layer that exists already keeps its owner, its count and its waiting picture; only its
    // place changes.
    const layer = this.#layers.getOrInsert(id, { owner, bounds, isFull, underWay: 0, waiting: undefined });
    Object.assign(layer, { bounds, isFull });
    // Without a socket nothing is queued, because #connected() places every layer from the map,
    // with its latest bounds.
    if (this.#socket) this.send({ kind: 'place', layer: id, bounds, isFull });
    else this.#invite();
  }

  remove(id: number): void {
    if (this.#layers.delete(id) && this.#socket) this.send({ kind: 'remove', layer: id });
  }

  /** One that was fetched is sent at once, and not given up for a newer one. */
  draw(picture: LayerPicture, wasFetched = false): void {
    const layer = this.#layers.get(picture.layer);
    if (!layer || !this.#socket) return;
    if (!wasFetched) {
      // With two under way a third picture waits, and a fourth replaces it. When there is room,
      // clearing `waiting` keeps an older picture from being drawn after this one.
      layer.waiting = layer.underWay < PICTURES_UNDER_WAY ? undefined : picture;
      if (layer.waiting) return;
    }
    // Fetched pictures count too, so the number can rise above the limit; ordinary ones then wait
    // until it has fallen below it.
    layer.underWay += 1;
    this.#socket.send(packPicture(picture));
  }

  send(message: ToLayers): void {
    if (this.#socket) return this.#socket.send(JSON.stringify(message));
    this.#unsent.push(message);
    this.#invite();
  }

  /** Null when the person chose nothing, the question was withdrawn or the window's page has gone. */
  ask<Kind extends keyof LayerQuestions>(
    question: LayerQuestion & { kind: Kind },
    signal?: AbortSignal,
  ): Promise<LayerQuestions[Kind]['answer'] | null> {
    if (this.window.isDestroyed()) return Promise.resolve(null);
    const id = ++this.#lastQuestion;
    return new Promise((resolve) => {
      this.#questions.set(id, (answer) => resolve(answer as LayerQuestions[Kind]['answer'] | null));
      signal?.addEventListener('abort', () => {
        // Once the question is answered, #settle() returns false and the page is not told to
        // withdraw it.
        if (this.#settle(id, null)) this.send({ kind: 'withdraw', id });
      });
      this.send({ kind: 'ask', id, question });
    });
  }

  /**
   * Tells whether the question was still open, so a second answer to the same id has no effect.
   */
  #settle(id: number, answer: unknown): boolean {
    this.#questions.get(id)?.(answer);
    return this.#questions.delete(id);
  }

  #abandonQuestions(): void {
    for (const id of this.#questions.keys()) this.#settle(id, null);
  }

  /** Repeated until the page has connected: one that is loading does not hear it. */
  #invite(): void {
    if (this.window.isDestroyed()) return;
    this.#offer ??= this.#loopback.offerSocket((socket) => this.#connected(socket));
    this.window.contents.send(LAYERS_CHANNEL, this.#offer.address);
  }

  #connected(socket: WebSocket): void {
    // The offer is used up; after a loss #invite() has to make a new one.
    this.#offer = undefined;
    this.#socket = socket;
    // Node throws an 'error' event that nobody listens to. The clearing up is done on 'close'.
    socket.on('error', () => {});
    socket.on('message', (data: Buffer) => this.#hear(JSON.parse(data.toString()) as FromLayers));
    socket.on('close', () => {
      this.#socket = undefined;
      this.#setScreen(undefined);
      this.#abandonQuestions();
      for (const { owner } of this.#layers.values()) owner.focusMoved(false);
      if (this.#layers.size > 0) this.#invite();
    });
    for (const [id, layer] of this.#layers) {
      // What went over the former socket will never be confirmed. A count left at 2 would hold
      // back every later ordinary picture.
      layer.underWay = 0;
      this.send({ kind: 'place', layer: id, bounds: layer.bounds, isFull: layer.isFull });
    }
    // Comes after the layers have been placed. The list is emptied first, and with #socket set,
    // send() no longer adds to it.
    for (const message of this.#unsent.splice(0)) this.send(message);
  }

  #hear(message: FromLayers): void {
    if (message.kind === 'screen') return this.#setScreen(message.screen);
    if (message.kind === 'answer') return void this.#settle(message.id, message.answer);
    const layer = this.#layers.get(message.layer);
    if (!layer) return;
    if (message.kind === 'input') return layer.owner.input(message.input);
    if (message.kind === 'focus') return layer.owner.focusMoved(message.focused);
    if (message.kind === 'fetch') return layer.owner.fetchPicture();
    // What remains is the confirmation of a picture. Below zero the count would let too many out:
    // from -1, three could go before the limit of two is reached.
    layer.underWay = Math.max(0, layer.underWay - 1);
    // draw() checks the count again: if fetched pictures had raised it to 3, it is now 2 and this
    // one waits on.
    if (layer.waiting) this.draw(layer.waiting);
  }

  #setScreen(screen: LayerScreen | undefined): void {
    this.screen = screen;
    for (const { owner } of this.#layers.values()) owner.screenChanged();
  }
}
