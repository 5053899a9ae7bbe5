/*
 * Builds and shows the menu behind the padlock, and clears a jar's data when the user confirms it.
 * `showSiteMenu` reads the site's permission states, lists the entries and waits for the menu to
 * close. A click on a clearing entry starts `confirmAndClearSiteData`, which runs on its own and
 * warns in words from `scopedDetail` about what is lost. The subject carries both the site, for
 * the permissions, and the jar, for the clearing.
 */
import { partitionOf } from '../../../lib/browser/partitions.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BrowserJar, SiteDataScope } from '../../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { PopupMenuItem } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import { SITE_PERMISSION_CATALOG } from '../permissions/permission-keys.ts';

interface SiteMenuAction {
  readonly label: string;
  readonly detail: string;
  readonly scope: SiteDataScope;
}

/**
 * Each entry supplies the menu label, the dialog's title and button, and the one scope that is
 * cleared. The details speak of every site because the clearing is asked for a jar and not for the
 * host at the top of the menu.
 */
const SITE_MENU_ACTIONS: readonly SiteMenuAction[] = [
  { label: 'Clear cookies', detail: 'You are signed out of every site.', scope: 'cookies' },
  { label: 'Clear site data', detail: 'Every site loses what it has stored here.', scope: 'site-data' },
  { label: 'Clear the cache', detail: 'Every site loads its files anew.', scope: 'cache' },
  { label: 'Reset permissions', detail: 'Every site has to ask again.', scope: 'permissions' },
];

export interface SiteMenuSubject extends BrowserJar {
  readonly host: string;
  /** Null for a page that is no site. */
  readonly origin: string | null;
  readonly boxName: string;
}

/** The padlock's menu. Settles when it has closed. */
export async function showSiteMenu(browser: BrowserService, site: SiteMenuSubject, at: Point): Promise<void> {
  const { window } = browser;
  if (!window) return;
  const items: PopupMenuItem[] = [...(site.host ? [{ label: site.host, enabled: false }] : []), 'separator'];
  const { projectId, boxId, host, origin } = site;
  // Without an origin there are no permission keys to look up, so that entry is left out. The
  // clearing entries stay, since they need only the jar.
  if (origin !== null) {
    // One state for each catalog entry, read while the menu is built; the click sends these and
    // does not read them again.
    const states = Object.fromEntries(
      SITE_PERMISSION_CATALOG.map((entry) => [
        entry.id,
        browser.permissions.memory.stateOf(partitionOf(site), entry.keysFor(origin)),
      ]),
    );
    const click = (): void => browser.send('browser:sitePermissions', { projectId, boxId, host, origin, states });
    items.push({ label: 'Site permissions…', click }, 'separator');
  }
  for (const action of SITE_MENU_ACTIONS) {
    // The menu doesn't wait for the dialog. Nobody else holds this promise, so a dialog that fails
    // is logged here.
    const click = (): void =>
      void confirmAndClearSiteData(browser, site, action).catch((error: unknown) =>
        Logger.error('Browser site data confirmation failed:', error),
      );
    items.push({ label: `${action.label}…`, click });
  }
  await browser.web.popupMenu(window, items, at);
  browser.send('browser:siteMenuClosed');
}

async function confirmAndClearSiteData(
  browser: BrowserService,
  site: SiteMenuSubject,
  action: SiteMenuAction,
): Promise<void> {
  const {
    window: parent,
    environment: { dialogs },
  } = browser;
  if (!parent) return;
  // Both the default and the cancel button are index 1, so clearing takes a deliberate choice of
  // button 0.
  const answer = await dialogs.showMessage({
    type: 'warning',
    title: action.label,
    message: `${action.label}?`,
    detail: scopedDetail(site, action),
    buttons: [action.label, 'Cancel'],
    defaultId: 1,
    cancelId: 1,
    parent,
  });
  if (answer !== 0) return;
  try {
    // The subject extends `BrowserJar`, so it is passed as the jar itself.
    await browser.siteData.clearJars([site], [action.scope]);
  } catch (error) {
    Logger.error('Browser site data could not be cleared:', error);
    const message = 'Site data could not be cleared';
    const detail = errorText(error) || 'An unexpected error occurred while clearing browser site data.';
    // The window is looked up again because it can go while the data is being cleared; the failure
    // is then only in the log.
    if (browser.window) await dialogs.showMessage({ type: 'error', title: message, message, detail, parent });
  }
}

/**
 * Names the jar that is cleared and who shares it. With the box name "Work" the text says "Only
 * the Work box is cleared"; with an empty name it says "this box". A null `boxId` means the jar of
 * the project or of the global browser.
 */
function scopedDetail({ projectId, boxId, boxName }: SiteMenuSubject, { detail }: SiteMenuAction): string {
  if (boxId === null)
    return projectId === GLOBAL_BROWSER_PROJECT_ID
      ? `${detail} Only the global browser is cleared, also for tabs of your projects that share its data. Boxes keep theirs.`
      : `${detail} Only this project's browser is cleared: boxes, other projects and the global browser keep theirs.`;
  const jar = boxName ? `the ${boxName} box` : 'this box';
  return `${detail} Only ${jar} is cleared, and a box is one jar for the whole profile, so every thread and the global browser using it lose this too.`;
}
