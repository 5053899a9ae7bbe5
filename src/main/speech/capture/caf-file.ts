import { closeSync, openSync, writeSync } from 'node:fs';

export const CAPTURE_SAMPLE_RATE = 16_000;
/** One channel, so a frame is one sample. */
export const SAMPLE_BYTES = 4;
export const CAF_HEADER_BYTES = 68;

/** Samples as they come from the microphone, in a file that is whole at every moment. */
export class CafFile {
  readonly #file: number;
  #bytes = 0;

  /** Replaces the file. */
  constructor(path: string) {
    this.#file = openSync(path, 'w', 0o600);
    writeSync(this.#file, header());
  }

  get framesWritten(): number {
    return Math.floor(this.#bytes / SAMPLE_BYTES);
  }

  append(samples: Uint8Array): void {
    for (let written = 0; written < samples.length;)
      written += writeSync(this.#file, samples, written, samples.length - written);
    this.#bytes += samples.length;
  }

  close(): void {
    closeSync(this.#file);
  }
}

/** One channel of 32-bit little-endian floating point, up to the file's end. */
function header(): Buffer {
  const head = Buffer.alloc(CAF_HEADER_BYTES);
  head.write('caff', 0, 'latin1');
  head.writeUInt16BE(1, 4);
  head.write('desc', 8, 'latin1');
  head.writeBigInt64BE(32n, 12);
  head.writeDoubleBE(CAPTURE_SAMPLE_RATE, 20);
  head.write('lpcm', 28, 'latin1');
  const isFloatAndLittleEndian = 3;
  [isFloatAndLittleEndian, SAMPLE_BYTES, 1, 1, SAMPLE_BYTES * 8].forEach((field, index) =>
    head.writeUInt32BE(field, 32 + index * 4),
  );
  head.write('data', 52, 'latin1');
  head.writeBigInt64BE(-1n, 56);
  return head;
}
