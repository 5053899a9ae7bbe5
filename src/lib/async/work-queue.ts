interface WaitingJob {
  start(): void;
}

export type WorkQueue = <T>(job: () => Promise<T>) => Promise<T>;

/** Runs a few jobs at a time; the others wait in line, and none is taken once the line is full. */
export function createWorkQueue(concurrency: number, capacity = 128): WorkQueue {
  const waiting: WaitingJob[] = [];
  let running = 0;

  const finished = (): void => {
    const next = waiting.shift();
    // The place passes on, so nobody who comes now can slip in between.
    if (next === undefined) running -= 1;
    else next.start();
  };

  return async (job) => {
    if (running < concurrency) {
      running += 1;
    } else {
      if (waiting.length >= capacity) throw new Error('Background work queue is full');
      await new Promise<void>((resolve) => waiting.push({ start: resolve }));
    }
    try {
      return await job();
    } finally {
      finished();
    }
  };
}

/** Works on a batch at a time and lets other work in between, so that results reach the pages in small steps. */
export async function mapInBatches<T, R>(
  items: readonly T[],
  size: number,
  work: (item: T, index: number) => Promise<R>,
): Promise<R[]> {
  const results: R[] = [];
  for (let start = 0; start < items.length; start += size) {
    if (start > 0) await new Promise((resolve) => setTimeout(resolve, 0));
    results.push(
      ...(await Promise.all(items.slice(start, start + size).map((item, offset) => work(item, start + offset)))),
    );
  }
  return results;
}

/** Keeps `limit` jobs going until all are done. Answers in the order of the items; the first failure fails the call. */
export async function mapConcurrent<T, R>(
  items: readonly T[],
  limit: number,
  job: (item: T, index: number) => Promise<R>,
): Promise<R[]> {
  const results = new Map<number, R>();
  const queue = items.entries();
  let failed = false;
  const work = async (): Promise<void> => {
    for (const [index, item] of queue) {
      if (failed) return;
      try {
        results.set(index, await job(item, index));
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
  return Array.from(results)
    .toSorted(([a], [b]) => a - b)
    .map(([, result]) => result);
}
