import { type Log, Logger } from './logger.ts';

/** What is needed of a worker thread. */
interface QuitWorker {
  once(event: 'exit', listener: () => void): unknown;
  terminate(): Promise<unknown>;
}

/** Workers busy with one job each. Those that serve for good are stopped by their owners. */
const workers = new Set<QuitWorker>();

/** A running worker thread holds up the end of the process: this one is stopped at quit. */
export function trackQuitWorker<T extends QuitWorker>(worker: T): T {
  workers.add(worker);
  worker.once('exit', () => workers.delete(worker));
  return worker;
}

export async function terminateQuitWorkers(log: Log = Logger): Promise<void> {
  const stopping = [...workers];
  workers.clear();
  await Promise.all(
    stopping.map((worker) =>
      worker.terminate().catch((error: unknown) => {
        log.dev('A quit-time worker did not stop', error);
      }),
    ),
  );
}
