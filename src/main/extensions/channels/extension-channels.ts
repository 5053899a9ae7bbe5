/*
 * Registers the IPC handlers through which the user interface lists, installs, updates, orders and
 * removes extensions, and opens their menus, pages and popups. Arguments arrive untyped, so they
 * are validated or converted to text before the work is passed on to the parts of the extension
 * service or to the extension pages. Several handlers wait for the service to be ready before they
 * touch the registry.
 */
import { jarsChosenIn } from '../../../lib/extensions/jars.ts';
import { DARK_READER_TAB_ACTIONS } from '../../../lib/types/extension.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import { pointOf } from '../../browser/channels/chrome-channels.ts';
import { chooseFromMenu } from '../../browser/menus/chrome-menus.ts';
import { validateOptionalBoxId, validateProjectId, validateTabId } from '../../browser/validation/ids.ts';
import { validateStringList } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { BrowserExtensionService } from '../extension-service.ts';
import type { ExtensionPages } from '../runtime/extension-pages.ts';
import {
  validateBrowserExtensionBarMenuInput,
  validateBrowserExtensionMenuInput,
  validateExtensionInstallInput,
  validateExtensionUpdatePatch,
} from '../menus/extension-inputs.ts';
import { extensionBarMenu, extensionMenu } from '../menus/extension-menus.ts';

/** The list of extensions, with all that the user does there. */
export function serveExtensionChannels(
  ipc: Pick<TrustedIpcMain, 'handle'>,
  extensions: BrowserExtensionService,
  pages: ExtensionPages,
): void {
  const { installation, settings, updates, registry, environment, darkReader, ready } = extensions;
  const { browser } = environment;
  ipc.handle('browser:listExtensions', async () => {
    await ready;
    return extensions.list();
  });
  ipc.handle('browser:installExtension', (_event, projectId, input) => {
    const valid = validateExtensionInstallInput(input);
    // A new extension has no boxes yet, hence the empty list where an update passes the current
    // ones.
    return installation.install({ ...valid, boxes: jarsChosenIn(validateProjectId(projectId), valid.boxes, []) });
  });
  ipc.handle('browser:updateExtension', async (_event, projectId, extensionId, input) => {
    // The boxes are taken out of the patch because they are not stored as given: they are worked
    // out from the project, the new choice and the boxes that the extension already has. Both
    // validations come before the wait, so bad input is refused at once.
    const { boxes, ...patch } = validateExtensionUpdatePatch(input);
    const context = validateProjectId(projectId);
    await ready;
    const current = registry.get(String(extensionId))?.boxes ?? [];
    // Spreading a missing boxes adds nothing, so a patch without it does not carry the key at all.
    return settings.update(String(extensionId), {
      ...patch,
      ...(boxes && { boxes: jarsChosenIn(context, boxes, current) }),
    });
  });
  // Leaving agreed out means that no permissions were agreed to; anything else has to pass as a
  // list of strings.
  ipc.handle('browser:updateExtensionFromStore', (_event, extensionId, agreed) =>
    updates.updateFromWebStore(String(extensionId), {
      agreed: agreed === undefined ? [] : validateStringList(agreed, 'Extension permissions'),
    }),
  );
  ipc.handle('browser:checkExtensionUpdates', () => updates.checkForUpdates());
  ipc.handle('browser:reorderExtensions', async (_event, extensionIds) => {
    await ready;
    await registry.reorder(validateStringList(extensionIds, 'Browser extension order'));
    // Published only once the new order has been taken; if reordering fails, nothing is published.
    extensions.publish();
  });
  ipc.handle('browser:uninstallExtension', async (_event, extensionId) => {
    await ready;
    await installation.uninstall(String(extensionId));
  });
  ipc.handle('browser:pickExtensionFolder', async () => {
    // The dialog needs a parent window. Without one the answer is null, the same as when nothing
    // is chosen.
    if (!browser.window) return null;
    const chosen = await browser.environment.dialogs.showOpen({
      title: 'Choose an unpacked extension folder',
      choose: 'folder',
      buttonLabel: 'Choose',
      parent: browser.window,
    });
    return chosen?.[0] ?? null;
  });
  ipc.handle('browser:extensionMenu', async (_event, input, x, y, tabId) => {
    const valid = validateBrowserExtensionMenuInput(input);
    // The tab's state is looked up only if the menu has a tab control and a tab was named.
    // Otherwise, or when there is no state, the menu is built from the validated input alone.
    const tab = valid.tabControl && tabId !== undefined ? browser.tabs.get(validateTabId(tabId)) : undefined;
    const state = tab && darkReader.state(tab, await tab.view.extensionTabId());
    const now = state ? { ...valid, enabledInTab: state.enabled, tabScoped: state.scoped } : valid;
    return chooseFromMenu(browser, extensionMenu(now), pointOf(x, y));
  });
  ipc.handle('browser:extensionBarMenu', (_event, input, x, y) =>
    chooseFromMenu(browser, extensionBarMenu(validateBrowserExtensionBarMenuInput(input)), pointOf(x, y)),
  );
  ipc.handle('browser:openExtensionPage', async (_event, extensionId, boxId, projectId) => {
    await ready;
    // Without a project, the page belongs to the global browser.
    const jar = {
      projectId: projectId === undefined ? GLOBAL_BROWSER_PROJECT_ID : validateProjectId(projectId),
      boxId: validateOptionalBoxId(boxId),
    };
    // Has to settle before the address is asked for; if it fails, the caller gets that error and
    // no address.
    await updates.ensureExtensionPagesAvailable(String(extensionId), 'options');
    return pages.optionsUrl(jar, String(extensionId));
  });
  ipc.handle('browser:openExtensionPopup', async (_event, tabId, extensionId) => {
    const tab = browser.tabs.requireTab(validateTabId(tabId));
    await updates.ensureExtensionPagesAvailable(String(extensionId), 'popup');
    return pages.press(tab, String(extensionId));
  });
  ipc.handle('browser:listExtensionActivity', () => extensions.activities.list());
  ipc.handle('browser:darkReaderTabScope', async (_event, tabId, action) => {
    // Searching the list of known actions refuses every other value and gives the chosen one its
    // type.
    const chosen = DARK_READER_TAB_ACTIONS.find((each) => each === action);
    if (!chosen) throw new TypeError('Dark Reader tab action is invalid');
    await ready;
    // Looked up after the wait, since the tab may close in the meantime.
    const tab = browser.tabs.get(validateTabId(tabId));
    if (!tab) throw new Error('That browser tab is closed');
    return darkReader.setScope(tab, await tab.view.extensionTabId(), chosen);
  });
}
