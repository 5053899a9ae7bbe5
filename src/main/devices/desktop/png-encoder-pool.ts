import type { ScreenPicture } from '../../../shell/index.ts';
import { WorkerLane } from '../../base/worker-lane.ts';
import { entryUrl } from '../../entry-url.ts';

const ENCODE_TIMEOUT_MS = 10_000;
/** Longer than any pause between two pictures. */
const IDLE_MS = 60_000;

export interface PngEncoder {
  encode(picture: ScreenPicture): Promise<Uint8Array>;
  release(): void;
}

/** One thread that makes PNG files for all screens and windows that are watched, and ends with the last of them. */
export class PngEncoderPool {
  readonly #lane = new WorkerLane<ScreenPicture, Uint8Array>(entryUrl('./devices/desktop/display-png-worker.ts'), {
    deadlineMs: ENCODE_TIMEOUT_MS,
    idleMs: IDLE_MS,
    texts: {
      timedOut: 'the display encoder did not answer in time',
      exited: 'the display encoder stopped',
      stopped: 'the display encoder was stopped',
    },
  });
  #holders = 0;

  retain(): PngEncoder {
    this.#holders += 1;
    let isHeld = true;
    return {
      encode: (picture) => this.#lane.run(picture),
      release: () => {
        if (!isHeld) return;
        isHeld = false;
        this.#holders -= 1;
        if (this.#holders === 0) this.#lane.stop();
      },
    };
  }
}
