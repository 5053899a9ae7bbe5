/*
 * Runs one mirroring session between the main process and a canvas. After open, stills arrive as
 * display:frame events, while a message port may bring video, which is decoded by VideoPicture;
 * both end in #draw. Once the port reports live, stills are no longer painted, until the port ends
 * and they take over again. The state and size stores tell the view what to show. Gestures,
 * controls and demands go through the api with the id of the latest open, so open has to come
 * first.
 */
import {
  DISPLAY_STREAM_PORT_MESSAGE,
  type StreamInbound,
  type StreamOutbound,
} from '../../lib/windows/display-stream.ts';
import type {
  DisplayCaptureState,
  DisplayControlAction,
  DisplayControlOutcome,
  DisplayFrame,
  DisplayInputGesture,
  DisplaySource,
} from '../../lib/types/display.ts';
import { isRecord } from '../../lib/validation.ts';
import { sentenceOf } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { VideoPicture } from './video-picture.ts';

/** One target on the screen: its pictures, as stills or as video, and the way to it. */
export class MirrorSession {
  readonly state = new Store<DisplayCaptureState | null>(null);
  /** Of the picture, in its own pixels; null before the first. */
  readonly size = new Store<{ width: number; height: number } | null>(null);
  readonly #workspace: Pick<Workspace, 'api' | 'notices'>;
  readonly #source: DisplaySource;
  readonly #threadId: string;
  /**
   * Decoded pictures go to the canvas at their display size, and a reason for giving up goes back
   * through the port as an abort.
   */
  readonly #video = new VideoPicture(
    (picture) => this.#draw(picture, picture.displayWidth, picture.displayHeight),
    (reason) => this.#post({ type: 'abort', reason }),
  );
  #id = '';
  #canvas: HTMLCanvasElement | undefined;
  #port: MessagePort | undefined;
  /**
   * Set by the port's live message and cleared by #disconnect; it decides who paints and, in
   * MirrorInput, which way input takes.
   */
  #isLive = false;
  /** Inputs go one after the other: each is a command of its own. */
  #turn: Promise<unknown> = Promise.resolve();

  constructor(workspace: Pick<Workspace, 'api' | 'notices'>, source: DisplaySource, threadId: string) {
    this.#workspace = workspace;
    this.#source = source;
    this.#threadId = threadId;
  }

  /** Paints on the canvas until the answered function is called. */
  open(canvas: HTMLCanvasElement): () => void {
    const { api } = this.#workspace;
    const { kind, sourceId } = this.#source;
    // A new id for each opening, so that late events of an earlier one are told apart and ignored.
    const sessionId = crypto.randomUUID();
    this.#id = sessionId;
    this.#canvas = canvas;
    const onMessage = ({ data, ports, source }: MessageEvent<unknown>): void => {
      // Window messages are shared by the whole page, so only one that this window sent, of the
      // right type and for this very session, may hand over a port.
      if (source !== window || !isRecord(data) || data.type !== DISPLAY_STREAM_PORT_MESSAGE) return;
      if (isRecord(data.announcement) && data.announcement.sessionId === sessionId) this.#connect(ports[0]);
    };
    addEventListener('message', onMessage);
    // All listeners are in place before display:start is invoked, so the first state or frame
    // can't slip past them.
    const stops = [
      () => removeEventListener('message', onMessage),
      api.on('display:captureState', (state) => state.sessionId === sessionId && this.state.set(state)),
      api.on('display:frame', (frame) => frame.sessionId === sessionId && void this.#showStill(frame)),
    ];
    api
      .invoke('display:start', { sessionId, tabId: `display:${this.#threadId}`, kind, sourceId })
      .catch((error: unknown) =>
        this.state.set({ sessionId, phase: 'failed', input: false, detail: sentenceOf(error) }),
      );
    void api.invoke('display:notePanel', { kind, sourceId, threadId: this.#threadId });
    return () => {
      for (const stop of stops) stop();
      // Comes after the listeners are gone, so no new port can be connected behind it.
      this.#disconnect();
      void api.invoke('display:stop', sessionId);
      void api.invoke('display:notePanel', null);
    };
  }

  /** Whether video is shown: input then goes beside the main process. */
  get isLive(): boolean {
    return this.#isLive;
  }

  /**
   * The longest side, in device pixels, serves as the limit for stills and for video alike.
   */
  demand(longest: number, visible: boolean): void {
    const demand = { maxDimension: longest, streamMaxDimension: longest, visible };
    void this.#workspace.api.invoke('display:demand', this.#id, demand);
  }

  /** Only while video is shown. */
  send(message: StreamInbound): void {
    this.#post(message);
  }

  input(gesture: DisplayInputGesture): void {
    const { api, notices } = this.#workspace;
    // Each gesture is chained to the attempt before it, so a tap made during a swipe is invoked
    // only when that swipe's call is done.
    this.#turn = this.#turn.then(() => notices.attempt(() => api.invoke('display:input', this.#id, gesture)));
  }

  press(action: DisplayControlAction): Promise<DisplayControlOutcome | undefined> {
    const { api, notices } = this.#workspace;
    return notices.attempt(() => api.invoke('display:control', this.#id, action));
  }

  #connect(port: MessagePort | undefined): void {
    // A new port replaces the old one and starts without its decoder state; live stays false until
    // the new port says so.
    this.#disconnect();
    this.#port = port;
    port?.addEventListener('message', ({ data }: MessageEvent<StreamOutbound>) => {
      // Messages already queued on a replaced port may still arrive, and are dropped here.
      if (port === this.#port) this.#take(data);
    });
    // Needed because a listener added with addEventListener, unlike onmessage, doesn't start the
    // port's queue.
    port?.start();
  }

  #disconnect(): void {
    this.#isLive = false;
    this.#video.close();
    // The bridge closes its side, too.
    this.#port?.postMessage(null);
    this.#port = undefined;
  }

  #take(message: StreamOutbound): void {
    switch (message.type) {
      case 'config':
        this.#video.configure(message.codec);
        return;
      case 'chunk':
        this.#video.take(message);
        return;
      case 'state':
        // From here on stills are decoded but not drawn.
        if (message.phase === 'live') this.#isLive = true;
        if (message.phase === 'ended') this.#disconnect();
    }
  }

  #post(message: StreamInbound): void {
    this.#port?.postMessage(message);
  }

  async #showStill({ bytes, mime, width, height }: DisplayFrame): Promise<void> {
    const picture = await createImageBitmap(new Blob([new Uint8Array(bytes)], { type: mime }));
    // Checked after the await, since video may have gone live while the still was decoded. The
    // bitmap is closed in either case to free its memory.
    if (!this.#isLive) this.#draw(picture, width, height);
    picture.close();
  }

  #draw(picture: CanvasImageSource, width: number, height: number): void {
    const canvas = this.#canvas;
    if (!canvas) return;
    // Setting a canvas dimension clears it, even to the same value, so this happens only when the
    // size has changed. The store is updated with it, which lets the view unhide and shape the
    // canvas.
    if (canvas.width !== width || canvas.height !== height) {
      canvas.width = width;
      canvas.height = height;
      this.size.set({ width, height });
    }
    canvas.getContext('2d', { alpha: false })?.drawImage(picture, 0, 0);
  }
}
