/*
 * Builds the screenshot service from the parts of the running app and opens it to the pages over
 * IPC. It picks the region selector for the platform, sends captures to the windows and failures
 * to toasts. Values from a page are checked in the handlers before they reach the service or the
 * file helpers. The returned service lets the caller start captures from elsewhere.
 */
import { release } from 'node:os';
import { join } from 'node:path';
import { requireString } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import type { Core } from '../../core/core.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import { validateAttachmentStorageScope } from '../../ipc/validation/save-request.ts';
import type { InputHelper } from '../ios/input-helper.ts';
import { OverlaySelector } from './overlay-selection.ts';
import { ScreenPermissions } from './screen-permission.ts';
import { retainScreenshot } from './screenshot-files.ts';
import { Screenshots } from './screenshots.ts';
import { selectRegionOnMac } from './select-on-mac.ts';

const MAX_ACCELERATOR_LENGTH = 80;

export function startScreenshots(core: Core, helper: InputHelper): Screenshots {
  const { shell, external, ipc, privilegedIpc, toasts } = core;
  const folder = join(core.configRoot, 'screenshots');
  const permissions = new ScreenPermissions({
    helper,
    open: (url) => external.open(url),
    log: Logger,
    release: release(),
  });
  // Without screens there is no overlay, and outside macOS selectRegion is then undefined, which
  // the service answers with a failure that explains it.
  const selector = shell.screens && new OverlaySelector(shell, shell.screens);
  const onMac = (path: string) => selectRegionOnMac(path, { permissions, log: Logger });
  const screenshots = new Screenshots({
    folder,
    selectRegion: process.platform === 'darwin' ? onMac : selector && ((path) => selector.select(path)),
    permissions,
    shortcuts: shell.shortcuts,
    // Mapping first sends to every window; stopping at the first success would leave the others
    // without the capture. One delivery is enough to make the result true.
    send: (capture) =>
      shell.windows
        .all()
        .map(({ contents }) => sendToRenderer(contents, 'screenshot:captured', capture))
        .includes(true),
    // With a title, the title is the message and the reason its details. Without one, the reason
    // itself is the message.
    tellFailure: ({ title, reason }) =>
      toasts.broadcastAppToast({ type: 'error', message: title ?? reason, ...(title && { details: reason }) }),
    log: Logger,
  });

  ipc.handle('screenshot:capture', () => screenshots.captureScreenshotForAgent());
  ipc.handle('screenshot:setShortcut', (_event, value) => {
    // Null and undefined both release the key.
    if (value === null || value === undefined) return screenshots.setScreenshotShortcut(null);
    const accelerator = requireString(value, 'Screenshot accelerator');
    // 80 characters still pass and 81 do not; line breaks and null characters are refused at any
    // length.
    if (accelerator.length > MAX_ACCELERATOR_LENGTH || /[\r\n\0]/.test(accelerator))
      throw new TypeError('Screenshot accelerator is not a single chord');
    return screenshots.setScreenshotShortcut(accelerator);
  });
  ipc.handle('screenshot:retain', async (_event, scope, path) => {
    const directory = await core.attachmentStorageDirectory(validateAttachmentStorageScope(scope));
    const kept = await retainScreenshot(folder, requireString(path, 'Screenshot path'), directory);
    // The copy is registered, not the source, and a refused source registers nothing.
    if (kept !== null) await privilegedIpc.registerUserSelectedFile(kept);
    return kept;
  });
  return screenshots;
}
