import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import { errorText } from '../../../lib/error-text.ts';

export type BatchItemOutcome = { ok: true; result: unknown } | { ok: false; error: string };

/** One outcome for each item, in their order: one that fails never hides the others. */
export async function settleEach(
  items: readonly unknown[],
  concurrency: number,
  run: (item: unknown) => Promise<unknown>,
): Promise<{ results: BatchItemOutcome[] }> {
  const results = await mapConcurrent(items, concurrency, async (item): Promise<BatchItemOutcome> => {
    try {
      return { ok: true, result: await run(item) };
    } catch (error) {
      return { ok: false, error: errorText(error) || String(error) };
    }
  });
  return { results };
}
