import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

/** Of the program espeak-ng, which tells how words sound. */
const PRONUNCIATION = ['/usr/lib/x86_64-linux-gnu', '/usr/lib/aarch64-linux-gnu', '/usr/share']
  .map((folder) => join(folder, 'espeak-ng-data'))
  .find((folder) => existsSync(folder));

/** Tests that let the real engine speak are left out without it. */
export const canSpeak = PRONUNCIATION !== undefined;

/** Puts an untrained model into the folder, with which the real engine writes sound that nobody understands. */
export function writeSpeechModel(folder: string): void {
  mkdirSync(join(folder, 'lang/gmw'), { recursive: true });
  cpSync(join(import.meta.dirname, 'tiny-kokoro'), folder, { recursive: true });
  for (const name of ['phontab', 'phonindex', 'phondata', 'intonations', 'en_dict', 'lang/gmw/en-US'])
    cpSync(join(PRONUNCIATION ?? '', name), join(folder, name));
}
