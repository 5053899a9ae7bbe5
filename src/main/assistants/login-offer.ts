/*
 * Offers to start the app at sign-in, unless the settings rule it out or the offer was made
 * before. The returned promise covers the checks and the saving of the flag, while the dialog goes
 * on by itself afterwards.
 */
import { APP_NAME } from '../../lib/brand.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';

/** Asked once, when the user first has work that runs by itself. Waits for no answer. */
export async function offerStartAtLogin({
  storage,
  changeSettings,
  shell,
  mainWindow,
}: Pick<Core, 'storage' | 'changeSettings' | 'shell' | 'mainWindow'>): Promise<void> {
  // Only an installed program can be started then.
  if (isUnpackagedLaunch()) return;
  const { backgroundMode, launchAtLogin, launchAtLoginPrompted } = await storage.getConfig();
  if (backgroundMode === 'off' || launchAtLogin || launchAtLoginPrompted) return;
  // Saved before the dialog opens, so closing the app with the question unanswered does not bring
  // it back.
  await changeSettings({ launchAtLoginPrompted: true });
  const parent = mainWindow();
  const ask = async (): Promise<void> => {
    const answer = await shell.dialogs.showMessage({
      type: 'question',
      title: APP_NAME,
      message: `Start ${APP_NAME} when you sign in?`,
      detail: `Your assistants run at their times only while ${APP_NAME} runs. You can change this under Settings, General.`,
      buttons: ['Start at sign-in', 'Not now'],
      defaultId: 0,
      cancelId: 1,
      ...(parent && { parent }),
    });
    // The answer is an index into `buttons`: 0 accepts, and 1 is also what cancelling gives.
    if (answer === 0) await changeSettings({ launchAtLogin: true });
  };
  // Nobody awaits this promise, so its failure has to be caught here.
  ask().catch((error: unknown) => Logger.dev('The start at sign-in could not be offered', error));
}
