import type { StreamOutbound } from '../../lib/windows/display-stream.ts';

/** Paints a device's video as it comes. */
export class VideoPicture {
  readonly #paint: (picture: VideoFrame) => void;
  readonly #failed: (reason: string) => void;
  #decoder: VideoDecoder | undefined;
  /** Until a picture comes that stands alone, no other can be read. */
  #isWaiting = true;

  constructor(paint: (picture: VideoFrame) => void, failed: (reason: string) => void) {
    this.#paint = paint;
    this.#failed = failed;
  }

  configure(codec: string): void {
    this.close();
    this.#isWaiting = true;
    const decoder = new VideoDecoder({
      output: (picture) => {
        this.#paint(picture);
        picture.close();
      },
      error: (error) => {
        if (this.#decoder === decoder) this.#failed(error.message);
      },
    });
    // Otherwise the last picture of a still screen is held back.
    decoder.configure({ codec, optimizeForLatency: true });
    this.#decoder = decoder;
  }

  take({ key, timestampUs, data }: Extract<StreamOutbound, { type: 'chunk' }>): void {
    if (this.#decoder?.state !== 'configured' || (this.#isWaiting && !key)) return;
    this.#isWaiting = false;
    this.#decoder.decode(new EncodedVideoChunk({ type: key ? 'key' : 'delta', timestamp: timestampUs, data }));
  }

  close(): void {
    const decoder = this.#decoder;
    this.#decoder = undefined;
    if (decoder && decoder.state !== 'closed') decoder.close();
  }
}
