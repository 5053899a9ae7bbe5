import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { APP_REFUSALS } from '../../lib/conversation/app-refusals.ts';

/**
 * Why an agent's own editing tool must not change a file. Some read and write every text as UTF-8, which leaves a mark
 * in place of each letter that is stored otherwise.
 */
export async function lostLettersReason(path: string): Promise<string | undefined> {
  const content = await readFile(path).catch(() => undefined);
  return content === undefined || isUtf8(content)
    ? undefined
    : `${APP_REFUSALS.lostLetters.told}, and this tool would destroy its other letters, such as umlauts. Change it with a command that reads and writes it in its own encoding.`;
}
