import { Logger } from '../system/logger.ts';

/** The first code of the process. Whatever fails behind it, the person reads why. */
try {
  const { startApplication } = await import('./startup.ts');
  await startApplication();
} catch (error) {
  Logger.error('Application module could not load; starting independent recovery', error);
  const { reportFatalStartup } = await import('./fatal-recovery.ts');
  await reportFatalStartup(error);
}
