import { rename } from 'node:fs/promises';
import { whenMissing } from '../../lib/error-code.ts';

/**
 * Puts a finished folder in the place of another, which goes to `previous` and comes back when that fails. Answers
 * whether there was one.
 */
export async function swapFolder(finished: string, place: string, previous: string): Promise<boolean> {
  const hadOne = await rename(place, previous).then(() => true, whenMissing(false));
  try {
    await rename(finished, place);
  } catch (error) {
    if (hadOne) await rename(previous, place);
    throw error;
  }
  return hadOne;
}
