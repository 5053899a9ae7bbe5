/** Settles as the work does, or fails with the message when that takes longer. The work itself goes on. */
export async function withTimeout<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms);
    unreference(timer);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

/** Settles as the work does, or fails as soon as the signal is aborted. The work itself goes on. */
export async function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const give = (): void => reject(signal.reason);
  if (signal.aborted) give();
  signal.addEventListener('abort', give, { once: true });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    signal.removeEventListener('abort', give);
  }
}

export interface RetryOptions {
  /** The pause before each further try; their number bounds the tries. */
  delaysMs: readonly number[];
  /** Whether a failure may pass; every one by default. */
  retryable?: (error: unknown) => boolean;
  signal?: AbortSignal;
}

/** Tries the job again while its failure may pass; fails with the last failure. */
export async function retry<T>(
  job: () => Promise<T>,
  { delaysMs, retryable = () => true, signal }: RetryOptions,
): Promise<T> {
  for (const delay of delaysMs) {
    signal?.throwIfAborted();
    try {
      return await job();
    } catch (error) {
      if (!retryable(error)) throw error;
    }
    await pause(delay, signal);
  }
  signal?.throwIfAborted();
  return job();
}

function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const aborted = (): void => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', aborted);
      resolve();
    }, ms);
    unreference(timer);
    signal?.addEventListener('abort', aborted, { once: true });
  });
}

/** In Node a waiting timer keeps the process alive unless told otherwise; in pages there is no such thing. */
function unreference(timer: unknown): void {
  if (typeof timer === 'object' && timer !== null && 'unref' in timer && typeof timer.unref === 'function')
    timer.unref();
}
