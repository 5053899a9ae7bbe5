import { stripVTControlCharacters } from 'node:util';
import type { InstallProgress } from '../../../../lib/types/vantle-setup.ts';

const MAX_LINE = 2_048;
const UNITS: Readonly<Record<string, number>> = {
  b: 1,
  kb: 1e3,
  mb: 1e6,
  gb: 1e9,
  kib: 1024,
  mib: 1024 ** 2,
  gib: 1024 ** 3,
};
const TRANSFER = /(\d+(?:\.\d+)?)\s*(b|[kmg]i?b)\s*\/\s*(\d+(?:\.\d+)?)\s*(b|[kmg]i?b)(?=\s|$)/i;
const PERCENT = /(?:^|\s)(\d{1,3}(?:\.\d+)?)\s*%(?=\s|$)/;
const DOWNLOADING = /downloading|npm http fetch|fetching|retrieving/i;
const INSTALLING = /installing|extracting|unpacking|npm info run|linking/i;
/** A progress bar without a word. */
const BARE_BAR = /^[#=> .\d%+-]*%[#=> .\d%+-]*$/;

/** Reads from what an installer prints how far it is. */
export class VantleInstallProgress {
  #rest = '';
  #stage: InstallProgress['stage'] = 'starting';

  /** The newest that the piece tells, if anything. */
  consume(chunk: string): InstallProgress | undefined {
    const lines = stripVTControlCharacters(this.#rest + chunk).split(/[\r\n]/);
    this.#rest = (lines.pop() ?? '').slice(-MAX_LINE);
    return lines.reduce<InstallProgress | undefined>(
      (last, line) => this.#read(line.slice(-MAX_LINE)) ?? last,
      undefined,
    );
  }

  #read(line: string): InstallProgress | undefined {
    const transfer = TRANSFER.exec(line);
    if (transfer) {
      const [, amount, unit = '', whole, wholeUnit = ''] = transfer;
      const received = Number(amount) * (UNITS[unit.toLowerCase()] ?? Number.NaN);
      const total = Number(whole) * (UNITS[wholeUnit.toLowerCase()] ?? Number.NaN);
      if (!(total > 0 && received <= total)) return undefined;
      this.#stage = 'downloading';
      return { stage: this.#stage, percent: Math.round((received / total) * 100) };
    }
    const hasWord = DOWNLOADING.test(line) || INSTALLING.test(line);
    if (DOWNLOADING.test(line)) this.#stage = 'downloading';
    else if (hasWord) this.#stage = 'starting';
    else if (!BARE_BAR.test(line.trim())) return undefined;
    const percent = Number(PERCENT.exec(line)?.[1] ?? Number.NaN);
    if (percent >= 0 && percent <= 100) return { stage: this.#stage, percent: Math.round(percent) };
    return hasWord ? { stage: this.#stage } : undefined;
  }
}
