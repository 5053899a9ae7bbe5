import { mkdir, open, readFile, rm } from 'node:fs/promises';
import { onErrorCode } from '../../../../lib/error-code.ts';
import { processExists } from '../../../base/process-exists.ts';
import { readProcessTable } from '../../../base/process-table.ts';
import type { ServicePaths } from '../service-paths.ts';

/** Takes the machine's one place for a running service. False when one runs already. */
export async function takeServiceLock({ root, lock }: ServicePaths): Promise<boolean> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  for (;;) {
    const file = await open(lock, 'wx', 0o600).catch(onErrorCode('EEXIST', undefined));
    if (file !== undefined) {
      await file.writeFile(String(process.pid));
      await file.close();
      return true;
    }
    const pid = await readLock(lock);
    if (pid === undefined) continue;
    if (Number.isNaN(pid))
      throw new Error('Invalid Vantle service lock. Remove service.pid after checking that no service is running.');
    if (await isService(pid)) return false;
    await rm(lock, { force: true });
  }
}

/** Undefined when there is no lock, not-a-number when it names no process. */
export async function readLock(lock: string): Promise<number | undefined> {
  const text = await readFile(lock, 'utf8').catch(() => undefined);
  if (text === undefined) return undefined;
  return /^\s*[1-9]\d*\s*$/.test(text) ? Number(text) : Number.NaN;
}

/** After a restart of the machine another program may have the number. */
export async function isService(pid: number): Promise<boolean> {
  if (pid === process.pid || !processExists(pid)) return false;
  const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').then(
    (text) => text.replaceAll('\0', ' '),
    () =>
      readProcessTable().then(
        (table) => table.get(pid)?.command ?? '',
        () => undefined,
      ),
  );
  return command === undefined || /\.m?[jt]s"?\s+daemon\s*$/.test(command);
}
