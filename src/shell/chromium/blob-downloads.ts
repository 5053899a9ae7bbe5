import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DevToolsSession } from './devtools-connection.ts';
import type { ChromiumPage } from './page.ts';

/**
 * A window's page may offer for download what it made itself. That is gathered in `folder` and handed to the page's
 * listeners; every other download is cancelled, so that no link puts files on the disk.
 */
export async function gatherBlobDownloads(
  root: DevToolsSession,
  folder: string,
  pageInFrame: (frameId: string) => Pick<ChromiumPage, 'downloaded'> | undefined,
): Promise<void> {
  const running = new Map<string, (file: string | null) => void>();
  root.on('Browser.downloadWillBegin', ({ guid, url, frameId, suggestedFilename }) => {
    const page = pageInFrame(frameId);
    if (page && url.startsWith('blob:'))
      running.set(guid, (file) => page.downloaded({ url, name: suggestedFilename, file }));
    else root.tell('Browser.cancelDownload', { guid });
  });
  root.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state === 'inProgress') return;
    running.get(guid)?.(state === 'completed' ? join(folder, guid) : null);
    running.delete(guid);
  });
  await rm(folder, { recursive: true, force: true });
  await root.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });
}
