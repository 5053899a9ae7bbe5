import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { maskText } from '../../base/secret-masks.ts';

export type BatchItemOutcome = { ok: true; result: unknown } | { ok: false; error: string };

/** Servers answer a call that failed like any other, and mark the answer. Among those of a batch it would pass for a success. */
export function requireSuccess(result: unknown): unknown {
  if (!isRecord(result) || result['isError'] !== true) return result;
  const texts = (listOf(result, 'content') ?? []).flatMap((part) => (isRecord(part) && textOf(part, 'text')) || []);
  throw new Error(texts.join('\n'));
}

/** One outcome for each item, in their order: one that fails never hides the others. */
export async function settleEach(
  items: readonly unknown[],
  concurrency: number,
  run: (item: unknown) => Promise<unknown>,
): Promise<{ results: BatchItemOutcome[] }> {
  const results = await mapConcurrent(items, concurrency, async (item): Promise<BatchItemOutcome> => {
    try {
      return { ok: true, result: requireSuccess(await run(item)) };
    } catch (error) {
      return { ok: false, error: maskText(undefined, errorText(error) || String(error)) };
    }
  });
  return { results };
}
