import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { crop, decodePng } from '../../shell/png.ts';
import type { Picture } from '../../shell/tray.ts';
import { Logger } from '../base/logger.ts';

/** What people call the place of the icon. */
export const TRAY = process.platform === 'darwin' ? 'menu bar' : 'tray';

/** The strips hold one square cell for each of these, in this order. */
const FIGURES = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '9+'];
/** One file for panels of ordinary resolution, one for those with twice as many pixels. */
const RESOLUTIONS = ['', '@2x'];

/** Draws what the icon in the panel tells: that somebody is needed, else how many threads are at work, else just the app's mark. */
export class TrayIcon {
  readonly #folder: string;
  readonly #drawn = new Map<string, Picture[]>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  draw(workingCount: number, attention: boolean): Picture[] {
    if (attention) return this.#load('attention');
    const figure = workingCount > 0 ? this.#figure(workingCount) : [];
    return figure.length > 0 ? figure : this.#load('plain');
  }

  #figure(count: number): Picture[] {
    const cell = Math.min(count, FIGURES.length) - 1;
    return this.#load('figures').map((strip) => crop(strip, cell * strip.height, strip.height));
  }

  /** A picture that can't be read is left out: an icon without it is better than none. */
  #load(name: string): Picture[] {
    return this.#drawn.getOrInsertComputed(name, () =>
      RESOLUTIONS.flatMap((suffix) => {
        try {
          return [decodePng(readFileSync(join(this.#folder, `${name}${suffix}.png`)))];
        } catch (error) {
          Logger.error(
            name === 'figures'
              ? `Could not read the ${TRAY}'s working-thread strip`
              : `A picture of the ${TRAY} icon could not be read`,
            error,
          );
          return [];
        }
      }),
    );
  }
}
