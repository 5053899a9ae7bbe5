import type { App, AppWindow, Launch } from '../../shell/index.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { OpenWithService, parseOpenedPathArguments } from './open-with-service.ts';

/**
 * Takes in the folders and files of this launch and of every later one that finds this one running. Installed first of all: a
 * file manager that opens two files starts the app twice at the same moment.
 */
export function installOpenWithHandling(
  app: Pick<App, 'onSecondInstance'>,
  own: Launch = { argv: process.argv, cwd: process.cwd() },
): OpenWithService {
  const openWith = new OpenWithService();
  const takeIn = ({ argv, cwd }: Launch): void => {
    const paths = parseOpenedPathArguments(argv, cwd);
    if (paths.length > 0) void openWith.ingest(paths);
  };
  app.onSecondInstance(takeIn);
  takeIn(own);
  return openWith;
}

interface OpenedPathsWindow {
  state: { readonly quitCleanupStarted: boolean; readonly mainWindow: AppWindow | null };
  openWith: Pick<OpenWithService, 'consumePending'>;
  /** Brings the window forward. */
  reveal(): unknown;
}

/** A page that is still loading asks for the paths itself, as soon as it can show them. */
export function flushOpenedPathsToRenderer({
  state: { quitCleanupStarted, mainWindow },
  openWith,
  reveal,
}: OpenedPathsWindow): void {
  if (quitCleanupStarted || !mainWindow || mainWindow.isDestroyed() || mainWindow.contents.isLoadingMainFrame()) return;
  const paths = openWith.consumePending();
  if (paths.length === 0) return;
  reveal();
  sendToRenderer(mainWindow.contents, 'openWith:paths', paths);
}
