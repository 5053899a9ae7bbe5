import { mediaReady } from './media.ts';

const MAX_CACHED = 16;

export type CachedElement = HTMLImageElement | HTMLAudioElement | HTMLVideoElement;

interface Entry {
  element: CachedElement;
  source: string;
  ready: Promise<void>;
  /** The pass that last used it. */
  used: number;
}

/** The elements that an edit's clips are drawn and heard from. Decoders are few, so few elements are kept. */
export class MediaCache {
  readonly #entries = new Map<string, Entry>();
  readonly #released: (element: HTMLMediaElement) => void;
  /** What the frame at hand needs, which is never given up. */
  readonly wanted = new Set<string>();
  pass = 0;

  constructor(released: (element: HTMLMediaElement) => void) {
    this.#released = released;
  }

  async load(key: string, source: string, kind: 'image'): Promise<HTMLImageElement>;
  async load(key: string, source: string, kind: 'video'): Promise<HTMLVideoElement>;
  async load(key: string, source: string, kind: 'audio'): Promise<HTMLAudioElement>;
  async load(key: string, source: string, kind: 'image' | 'audio' | 'video'): Promise<CachedElement> {
    let entry = this.#entries.get(key);
    if (entry && entry.source !== source) {
      this.#release(key, entry);
      entry = undefined;
    }
    if (!entry) {
      this.#makeRoom();
      entry = { ...created(source, kind), source, used: this.pass };
      this.#entries.set(key, entry);
    }
    entry.used = this.pass;
    await entry.ready;
    return entry.element;
  }

  /** Those of the last frame whose time has passed. */
  pauseUnwanted(): void {
    for (const [key, { element }] of this.#entries)
      if (!this.wanted.has(key) && element instanceof HTMLMediaElement && !element.paused) element.pause();
  }

  clear(): void {
    for (const [key, entry] of this.#entries) this.#release(key, entry);
  }

  #makeRoom(): void {
    if (this.#entries.size < MAX_CACHED) return;
    const [oldest] = [...this.#entries]
      .filter(([key]) => !this.wanted.has(key))
      .toSorted(([, one], [, other]) => one.used - other.used);
    if (oldest) this.#release(...oldest);
  }

  #release(key: string, { element }: Entry): void {
    this.#entries.delete(key);
    if (element instanceof HTMLImageElement) {
      element.src = '';
      return;
    }
    element.pause();
    this.#released(element);
    // Only this makes the decoder let go.
    element.removeAttribute('src');
    element.load();
  }
}

function created(source: string, kind: 'image' | 'audio' | 'video'): Pick<Entry, 'element' | 'ready'> {
  if (kind === 'image') {
    const element = new Image();
    const ready = new Promise<void>((resolve, reject) => {
      element.addEventListener('load', () => resolve(), { once: true });
      element.addEventListener('error', () => reject(new Error(`Cannot load image ${source}`)), { once: true });
    });
    element.src = source;
    return { element, ready: heard(ready) };
  }
  const element = document.createElement(kind);
  element.preload = 'auto';
  if (element instanceof HTMLVideoElement) {
    element.muted = true;
    element.playsInline = true;
  }
  element.src = source;
  return { element, ready: heard(mediaReady(element)) };
}

/** Whoever draws hears of a failure, and nobody else. */
function heard(ready: Promise<void>): Promise<void> {
  ready.catch(() => {});
  return ready;
}
