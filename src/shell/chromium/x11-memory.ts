import type { Bounds } from '../windows.ts';
import { ALL_PLANES, answerOf, PIXMAP, type XClient } from './x11-client.ts';

const BYTES_PER_PIXEL = 4;
/** Some megabytes, which nobody needs between two mirrored screens. */
const KEPT_MS = 10_000;

interface SharedMemory {
  usable(answer: (error: Error | null, usable: boolean) => void): void;
  createSegment(size: number, answer: (error: Error | null, segment: Segment) => void): void;
}

interface Segment {
  readonly size: number;
  readonly buffer: Buffer;
  getImage(
    from: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    format: number,
    offset: number,
    answer: (error: Error | null, image: { size: number }) => void,
  ): void;
  detach(): void;
}

/** Memory that the X server writes pictures into: through its socket, or into new memory each time, one costs ten times as much. */
export class X11Memory {
  readonly #memory: SharedMemory;
  #segment: Segment | undefined;
  #timer: NodeJS.Timeout | undefined;
  #turn: Promise<unknown> = Promise.resolve();

  private constructor(memory: SharedMemory) {
    this.#memory = memory;
  }

  /** Undefined where the server is on another machine. */
  static async open(client: XClient): Promise<X11Memory | undefined> {
    const memory = await answerOf<SharedMemory>((answer) => client.require('shm', answer)).catch(() => undefined);
    const isUsable = memory && (await answerOf<boolean>((answer) => memory.usable(answer)));
    return isUsable ? new X11Memory(memory) : undefined;
  }

  /** `use` has the pixels while it runs. Answers undefined for what cannot be read. */
  read<T>(from: number, bounds: Bounds, use: (pixels: Buffer) => T): Promise<T | undefined> {
    const reading = this.#turn.then(() => this.#read(from, bounds, use));
    this.#turn = reading.catch(() => undefined);
    return reading;
  }

  async #read<T>(from: number, { x, y, width, height }: Bounds, use: (pixels: Buffer) => T): Promise<T | undefined> {
    const segment = await this.#reserve(width * height * BYTES_PER_PIXEL);
    const image = await answerOf<{ size: number }>((answer) =>
      segment.getImage(from, x, y, width, height, ALL_PLANES, PIXMAP, 0, answer),
    ).catch(() => undefined);
    return image && use(segment.buffer.subarray(0, image.size));
  }

  async #reserve(size: number): Promise<Segment> {
    clearTimeout(this.#timer);
    if (!this.#segment || this.#segment.size < size) {
      this.#release();
      this.#segment = await answerOf<Segment>((answer) => this.#memory.createSegment(size, answer));
    }
    this.#timer = setTimeout(() => this.#release(), KEPT_MS).unref();
    return this.#segment;
  }

  #release(): void {
    this.#segment?.detach();
    this.#segment = undefined;
  }
}
