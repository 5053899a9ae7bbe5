import { APP_NAME } from '../../lib/brand.ts';
import { BrowserMissingError, createDialogs } from '../../shell/index.ts';
import { getConfigRoot } from '../storage/config-files.ts';
import { errorCode } from '../storage/config-files.ts';
import { Logger } from '../system/logger.ts';

/** What happened and what to do, for the person who started the app. */
export function explainFatalStartup(error: unknown): { message: string; detail: string } {
  if (error instanceof BrowserMissingError) return { message: `${APP_NAME} could not open its window.`, detail: error.message };
  const code = errorCode(error);
  if (code === 'EACCES' || code === 'EROFS' || code === 'EPERM') {
    return {
      message: `${APP_NAME} may not write to its data folder.`,
      detail: `Make ${getConfigRoot()} writable for your user and start ${APP_NAME} again. Nothing was changed.`,
    };
  }
  if (code === 'ENOSPC') {
    return { message: 'The disk is full.', detail: `Free some space and start ${APP_NAME} again. Nothing saved is lost.` };
  }
  return { message: `${APP_NAME} could not start.`, detail: error instanceof Error ? error.message : String(error) };
}

/** Says why the app can't start, on the terminal and in a native box where there is a display, and ends the process. */
export async function reportFatalStartup(error: unknown): Promise<never> {
  const { message, detail } = explainFatalStartup(error);
  process.stderr.write(`\n${message}\n${detail}\n`);
  await createDialogs().showMessage({ type: 'error', title: APP_NAME, message, detail, buttons: ['Quit'] }).catch(() => undefined);
  await Logger.flush();
  process.exit(1);
}
