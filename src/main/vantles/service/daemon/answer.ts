/*
 * Turns the outcome of a piece of work into one line of JSON, where an error without a message, or
 * a thrown value that is no Error, gets `withoutWords`.
 */
import type { VantleAnswer } from '../../../../lib/vantles/service-protocol.ts';
import { VANTLE_REQUEST_FAILED } from '../../../../lib/vantles/service-refusals.ts';

/** The line that tells how a request went. */
export async function answerLine(work: () => Promise<unknown>, withoutWords = VANTLE_REQUEST_FAILED): Promise<string> {
  const answer = await work().then(
    (value): VantleAnswer => ({ ok: true, value }),
    (error: unknown): VantleAnswer => ({ ok: false, error: (error instanceof Error && error.message) || withoutWords }),
  );
  return `${JSON.stringify(answer)}\n`;
}
