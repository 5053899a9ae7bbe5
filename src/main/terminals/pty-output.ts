import { lastText } from '../../lib/text-bounds.ts';

/** Joins the output of a moment into one message. */
export const PTY_OUTPUT_TICK_MS = 16;
/** With the tick a bound of 4 MB a second, which a page can still draw. */
export const PTY_OUTPUT_CHUNK_CHARS = 32_768;
const MAX_CHUNKS_PER_TICK = 2;
const PAUSE_AT_CHARS = 524_288;
const RESUME_AT_CHARS = 131_072;

/** The most a page may have before it. */
export const WINDOW_SIZE = 262_144;
export const HIGH_WATER = 524_288;
export const CHUNK_SIZE = 65_536;

/** As much as a page that loaded again can be shown. */
const MAX_KEPT_CHARS = 262_144;
const ESCAPE = '\u001B';
const BELL = '\u0007';
/** Questions to the terminal: it has answered them, and would type its answers a second time. */
const TERMINAL_QUERIES = new RegExp(
  `${ESCAPE}(?:\\[[?>=]?[\\d;]*(?:[cn]|\\$p)|\\][\\d;]+;\\?(?:${BELL}|${ESCAPE}\\\\)|P[+$]q[^${ESCAPE}]*${ESCAPE}\\\\)`,
  'g',
);

interface PausableProcess {
  pause(): void;
  resume(): void;
}

/** Answers whether a page took the text. */
export type SendOutput = (text: string) => boolean;

/** What a terminal still has to say, and the end of what it has said. */
export class TerminalText {
  #waiting = '';
  #said = '';
  #isCut = false;

  get waiting(): number {
    return this.#waiting.length;
  }

  add(data: string): void {
    this.#waiting += data;
  }

  /** The front of what waits, never ending in half a character. */
  take(limit: number): string {
    let length = Math.min(limit, this.#waiting.length);
    if (length < this.#waiting.length && isHighSurrogate(this.#waiting.charCodeAt(length - 1))) length -= 1;
    if (length <= 0) return '';
    const chunk = this.#waiting.slice(0, length);
    this.#waiting = this.#waiting.slice(length);
    this.#said += chunk;
    if (this.#said.length > 2 * MAX_KEPT_CHARS) {
      this.#said = lastText(this.#said, MAX_KEPT_CHARS);
      this.#isCut = true;
    }
    return chunk;
  }

  /** Everything that is kept waits again. */
  rewind(): void {
    const said = this.#isCut ? this.#said.slice(this.#said.indexOf('\n') + 1) : this.#said;
    this.#waiting = said.replace(TERMINAL_QUERIES, '') + this.#waiting;
    this.#said = '';
    this.#isCut = false;
  }

  drop(): void {
    this.#waiting = '';
  }
}

/** Sends a terminal's text to a page, and counts what that has not drawn yet. */
abstract class PacedOutput {
  protected readonly text: TerminalText;
  protected outstanding = 0;
  protected timer: NodeJS.Timeout | undefined;
  protected disposed = false;
  readonly #process: PausableProcess;
  readonly #send: SendOutput;
  #paused = false;

  constructor(process: PausableProcess, send: SendOutput, text = new TerminalText()) {
    this.#process = process;
    this.#send = send;
    this.text = text;
  }

  get paused(): boolean {
    return this.#paused;
  }

  acknowledge(length: number): void {
    if (!Number.isSafeInteger(length) || length <= 0 || length > this.outstanding) return;
    this.outstanding -= length;
    this.goOn();
  }

  /** The page that had output before it is gone, and nobody will acknowledge it. */
  forgive(): void {
    this.outstanding = 0;
    this.goOn();
  }

  /** For a page that has nothing of it yet. */
  replay(): void {
    if (this.disposed) return;
    this.text.rewind();
    this.forgive();
  }

  /** The page may be able to take more. */
  protected abstract goOn(): void;

  /** False when there was nothing to send. What reached nobody is not waited for. */
  protected sendChunk(limit: number): boolean {
    const chunk = this.text.take(limit);
    if (chunk !== '' && this.#send(chunk)) this.outstanding += chunk.length;
    return chunk !== '';
  }

  protected pause(): void {
    if (this.#paused) return;
    this.#paused = true;
    this.#process.pause();
  }

  protected resume(): void {
    if (!this.#paused) return;
    this.#paused = false;
    this.#process.resume();
  }

  protected stopTimer(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

/** Paces a shell: in time, and by what the page has not drawn yet, so that whoever interrupts a flood sees it end. */
export class PtyOutputCoalescer extends PacedOutput {
  push(data: string): void {
    if (this.disposed || data === '') return;
    this.text.add(data);
    if (this.text.waiting >= PAUSE_AT_CHARS) this.pause();
    this.goOn();
  }

  flush(): void {
    this.stopTimer();
    while (this.text.waiting > 0) this.#sendNext();
  }

  dispose(): void {
    this.stopTimer();
    this.text.drop();
    this.resume();
    this.disposed = true;
  }

  protected goOn(): void {
    if (this.timer !== undefined || this.disposed || this.text.waiting === 0 || this.outstanding >= WINDOW_SIZE) return;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      for (let sent = 0; sent < MAX_CHUNKS_PER_TICK && this.text.waiting > 0; sent += 1) this.#sendNext();
      this.goOn();
    }, PTY_OUTPUT_TICK_MS).unref();
  }

  #sendNext(): void {
    this.sendChunk(PTY_OUTPUT_CHUNK_CHARS);
    if (this.text.waiting <= RESUME_AT_CHARS) this.resume();
  }
}

/** Paces a command whose output the page acknowledges: a full window waits, and in the end the process with it. */
export class PtyOutputBuffer extends PacedOutput {
  #finish: (() => void) | undefined;

  push(data: string): void {
    if (this.disposed) return;
    this.text.add(data);
    if (this.#held() >= HIGH_WATER) this.pause();
    this.#schedule();
  }

  /** Calls back when everything was sent and acknowledged. */
  end(finished: () => void): void {
    if (this.disposed) {
      finished();
      return;
    }
    this.#finish = finished;
    this.#schedule();
  }

  dispose(): void {
    this.disposed = true;
    this.stopTimer();
    this.text.drop();
    this.#finish = undefined;
  }

  protected goOn(): void {
    if (this.#held() < WINDOW_SIZE) this.resume();
    this.#schedule();
  }

  #held(): number {
    return this.text.waiting + this.outstanding;
  }

  #schedule(): void {
    if (this.disposed || this.timer !== undefined) return;
    if (this.#held() === 0 && this.#finish) {
      const finished = this.#finish;
      this.dispose();
      finished();
      return;
    }
    if (this.text.waiting === 0 || this.outstanding >= WINDOW_SIZE) return;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      if (this.sendChunk(Math.min(CHUNK_SIZE, WINDOW_SIZE - this.outstanding))) this.goOn();
    }, PTY_OUTPUT_TICK_MS);
  }
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}
