/*
 * Turns raw pixels into a PNG, with one answer for each message. Blue and red change places within
 * the received buffer and alpha is set to 255, so the picture is opaque. A failure is answered as
 * text.
 */
import { parentPort } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import type { ScreenPicture } from '../../../shell/index.ts';
import type { WorkerAnswer } from '../../base/worker-lane.ts';
import { encodePng } from '../../workspaces/png-codec.ts';

parentPort?.on('message', ({ width, height, pixels }: ScreenPicture) => {
  parentPort?.postMessage(encode(width, height, pixels));
});

function encode(width: number, height: number, data: Uint8Array): WorkerAnswer<Uint8Array> {
  try {
    for (let at = 0; at < data.length; at += 4) {
      const blue = data[at] ?? 0;
      data[at] = data[at + 2] ?? 0;
      data[at + 2] = blue;
      data[at + 3] = 255;
    }
    return { value: encodePng({ width, height, data }) };
  } catch (error) {
    return { error: errorText(error) };
  }
}
