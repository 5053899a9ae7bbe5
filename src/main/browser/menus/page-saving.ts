/*
 * Writes the page of a view to a file that the user picks, as a web archive or as a PDF. The two
 * exported functions only describe the file and pass a function for its content. `saveAs` takes
 * both through one path: the dialog, then the content, then the file, then a toast with the
 * outcome.
 */
import { errorText } from '../../../lib/error-text.ts';
import { failureInWords } from '../../../lib/failure-words.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BrowserService } from '../browser-service.ts';
import { freeDownloadPath } from '../downloads/download-files.ts';

interface PageFile {
  readonly title: string;
  readonly kind: string;
  readonly extension: string;
  /**
   * Called only after a path is chosen, so a cancelled dialog never has the page rendered.
   */
  readonly content: () => Promise<string | Uint8Array>;
}

/** As it is now, with its pictures and styles, in one file. */
export const savePage = (browser: BrowserService, view: View): Promise<void> =>
  saveAs(browser, view, {
    title: 'Save page',
    kind: 'Web page, complete',
    extension: 'mhtml',
    content: () => view.archive(),
  });

/** A view reaches no printer. */
export const printPage = (browser: BrowserService, view: View): Promise<void> =>
  saveAs(browser, view, { title: 'Print to a file', kind: 'PDF', extension: 'pdf', content: () => view.printToPdf() });

/** Never rejects. */
async function saveAs(browser: BrowserService, view: View, { title, kind, extension, content }: PageFile) {
  const { window, environment, downloads } = browser;
  if (!window || view.isDestroyed()) return;
  // A page without a title lends the file its address instead.
  const name = view.navigation.title || view.navigation.url;
  try {
    const path = await environment.dialogs.showSave({
      title,
      defaultPath: freeDownloadPath(downloads.folder, `${name}.${extension}`, new Set()),
      filters: [{ name: kind, extensions: [extension] }],
      parent: window,
    });
    // The view can be destroyed while the dialog is open, and its content must not be asked for
    // after that.
    if (!path || view.isDestroyed()) return;
    await replaceFile(path, await content());
    // Large pictures take a while.
    browser.send('app:toast', { message: `The page is saved as ${path}`, type: 'info' });
  } catch (error) {
    Logger.error('Browser page could not be saved:', error);
    // Where the failure has no words of its own the reason is empty, and `trim` removes the space
    // left before it.
    const reason = failureInWords(errorText(error)) ?? '';
    browser.send('app:toast', {
      message: `This page could not be saved to that file. ${reason}`.trim(),
      type: 'error',
    });
  }
}
