const HEADER_END = '\r\n\r\n';
/** Some servers write a line or two of their own before it. */
const MAX_HEADER = 65_536;

/** One message with the header that tells its length. */
export function frameOf(message: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  return Buffer.concat([Buffer.from(`Content-Length: ${body.length}${HEADER_END}`), body]);
}

/** Finds the messages in what a server writes. Throws when that is none, or longer than allowed. */
export class FrameReader {
  readonly #maxBytes: number;
  readonly #take: (message: unknown) => void;
  #chunks: Buffer[] = [];
  #size = 0;
  /** The length of the message whose header was read. */
  #expected: number | undefined;

  constructor(maxBytes: number, take: (message: unknown) => void) {
    this.#maxBytes = maxBytes;
    this.#take = take;
  }

  push(chunk: Buffer): void {
    this.#chunks.push(chunk);
    this.#size += chunk.length;
    if (this.#size > this.#maxBytes) throw new Error('The message is too long');
    while (this.#readHeader() && this.#readBody());
  }

  #readHeader(): boolean {
    if (this.#expected !== undefined) return true;
    const bytes = this.#joined();
    const end = bytes.indexOf(HEADER_END);
    if (end === -1 && bytes.length <= MAX_HEADER) return false;
    const length = /content-length:\s*(\d+)/i.exec(bytes.toString('latin1', 0, end))?.[1];
    if (length === undefined || Number(length) > this.#maxBytes) throw new Error('The message has no proper length');
    this.#expected = Number(length);
    this.#keep(bytes.subarray(end + HEADER_END.length));
    return true;
  }

  #readBody(): boolean {
    const length = this.#expected;
    // A long message comes in many pieces, which are joined once.
    if (length === undefined || this.#size < length) return false;
    const bytes = this.#joined();
    this.#expected = undefined;
    this.#keep(bytes.subarray(length));
    this.#take(JSON.parse(bytes.toString('utf8', 0, length)));
    return true;
  }

  #joined(): Buffer {
    const [first] = this.#chunks;
    return first && this.#chunks.length === 1 ? first : Buffer.concat(this.#chunks, this.#size);
  }

  #keep(rest: Buffer): void {
    this.#chunks = [rest];
    this.#size = rest.length;
  }
}
