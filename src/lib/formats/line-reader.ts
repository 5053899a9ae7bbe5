const NEWLINE = 10;
const CARRIAGE_RETURN = 13;

export interface LineReaderOptions {
  /** The longest line accepted, without its end. */
  maxBytes?: number;
}

/**
 * Splits one source of bytes into lines. Line ends are found in the bytes, so a character cut by a chunk's edge
 * arrives whole.
 */
export class LineReader {
  private readonly maxBytes: number;
  private readonly decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  private waiting: Uint8Array[] = [];
  private waitingBytes = 0;

  constructor({ maxBytes = Number.POSITIVE_INFINITY }: LineReaderOptions = {}) {
    this.maxBytes = maxBytes;
  }

  /** The lines this chunk completes. Throws once a line exceeds the limit; the source is then of no further use. */
  push(chunk: Uint8Array): string[] {
    const lines: string[] = [];
    let start = 0;
    for (let end = chunk.indexOf(NEWLINE); end !== -1; end = chunk.indexOf(NEWLINE, start)) {
      this.keep(chunk.subarray(start, end));
      lines.push(this.take());
      start = end + 1;
    }
    // The caller may reuse its buffer, so what waits is copied.
    if (start < chunk.length) this.keep(chunk.slice(start));
    return lines;
  }

  /** The text after the last line end, if any: call it when the source has ended. */
  end(): string | undefined {
    return this.waitingBytes === 0 ? undefined : this.take();
  }

  private keep(part: Uint8Array): void {
    this.waitingBytes += part.length;
    if (this.waitingBytes > this.maxBytes) {
      this.waiting = [];
      this.waitingBytes = 0;
      throw new Error(`A line is longer than ${this.maxBytes} bytes`);
    }
    this.waiting.push(part);
  }

  private take(): string {
    const line = this.waiting.length === 1 ? this.waiting[0]! : join(this.waiting, this.waitingBytes);
    this.waiting = [];
    this.waitingBytes = 0;
    return this.decoder.decode(line.at(-1) === CARRIAGE_RETURN ? line.subarray(0, -1) : line);
  }
}

function join(parts: readonly Uint8Array[], length: number): Uint8Array {
  const whole = new Uint8Array(length);
  let offset = 0;
  for (const part of parts) {
    whole.set(part, offset);
    offset += part.length;
  }
  return whole;
}
