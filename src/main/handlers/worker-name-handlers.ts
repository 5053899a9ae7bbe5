/*
 * Lists the worker names for a window and saves the custom ones, which are checked and normalized
 * before they reach the storage.
 */
import { normalizeWorkerNames } from '../storage/worker-names.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface WorkerNameHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  storage: { getWorkerNames(): Promise<string[]>; saveCustomWorkerNames(names: readonly string[]): Promise<void> };
}

/** What the threads are called that work under another one. */
export function registerWorkerNameHandlers({ ipc, storage }: WorkerNameHandlerContext): void {
  ipc.handle('workerNames:list', () => storage.getWorkerNames());

  ipc.handle('workerNames:saveCustom', async (_event, names) => {
    // A single entry that is no string turns the whole list into null. An empty array passes this
    // check and is stopped by the length below, which is taken after normalizing.
    const list =
      Array.isArray(names) && names.every((name) => typeof name === 'string') ? normalizeWorkerNames(names) : null;
    if (list === null) throw new TypeError('Worker names must be a JSON array of strings');
    if (list.length === 0) throw new TypeError('Worker names must include at least one name');
    await storage.saveCustomWorkerNames(list);
  });
}
