/*
 * Prints the reason and the download address to the terminal, logs both errors, then offers the
 * download in one native dialog. A dialog or browser that fails is only logged, and the process
 * then exits with code 1.
 */
import { DOWNLOAD_URL } from '../../../lib/brand.ts';
import { createExternal } from '../../../shell/external.ts';
import { createDialogs } from '../../../shell/native-dialogs.ts';
import { Logger } from '../../base/logger.ts';

const MESSAGE = 'The application could not load. Download a replacement to recover.';

/** Not even the recovery could load. */
export async function offerDownload(error: unknown, failure: unknown): Promise<never> {
  process.stderr.write(`\n${MESSAGE}\n${DOWNLOAD_URL}\n\n`);
  Logger.error('The application could not start', error);
  Logger.error('Automatic recovery could not load; offering manual download', failure);
  try {
    const answer = await createDialogs().showMessage({
      type: 'error',
      title: 'Application recovery',
      message: MESSAGE,
      buttons: ['Open download page', 'Quit'],
      defaultId: 0,
      cancelId: 1,
    });
    // Buttons answer by index: 0 opens the page, and closing the dialog counts as 1, Quit.
    if (answer === 0) await createExternal().open(DOWNLOAD_URL);
  } catch (error) {
    Logger.error('Native recovery failed', error);
  }
  await Logger.flush();
  process.exit(1);
}
