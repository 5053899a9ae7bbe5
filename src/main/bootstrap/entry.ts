import { Logger } from '../base/logger.ts';
import { dropInheritedOwnership } from '../base/process-ownership.ts';
import { followProxySettings } from '../base/proxy-settings.ts';
import { beginWithLeanAllocator } from './allocator.ts';
import { openFileThreads } from './file-threads.ts';

beginWithLeanAllocator(import.meta.filename);
openFileThreads();

// Started from a terminal of another instance, this one is not its child.
dropInheritedOwnership();
followProxySettings();

// An error that nobody waits for must not end the work of all agents.
process.on('uncaughtException', (error) => Logger.error('An error reached nobody', error));

/** The first code of the process. Whatever fails behind it, the person reads why. */
try {
  const { startApplication } = await import('./startup.ts');
  await startApplication();
} catch (error) {
  await recoverIndependently(error);
}

async function recoverIndependently(error: unknown): Promise<void> {
  try {
    const { recoverWithoutShell } = await import('./recovery/independent-recovery.ts');
    await recoverWithoutShell(error);
  } catch (failure) {
    const { offerDownload } = await import('./recovery/last-resort.ts');
    await offerDownload(error, failure);
  }
}
