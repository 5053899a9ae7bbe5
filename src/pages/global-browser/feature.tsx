/*
 * Registers the global browser with the app: its page, settings, commands, footer icon and the
 * overlay for site permissions. Most of its code is imported on first use, so starting the app
 * loads only this much. `start` listens to the api's events, and its handlers go through
 * `globalTabs`, which loads the tabs and waits for the reading of the kept list before an event is
 * passed on.
 */
import { Globe } from 'lucide-react';
import { useEffect, useState, type MouseEvent } from 'react';
import { lazy } from '../../lib/async/lazy.ts';
import type { BrowserSitePermissions } from '../../lib/types/browser/browser-chrome.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { globalTabListOf } from '../browser/kept-list.ts';
import { menuPoint } from '../browser/menu-point.ts';
import type { Command, Feature } from '../feature.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';

const SitePermissions = later(async () => (await import('./site-permissions.tsx')).SitePermissions);

export const globalBrowser: Feature = {
  start: (workspace) => {
    const globalTabs = lazy(async () => {
      const { globalTabsOf } = await import('./global-tabs.ts');
      // An event can come in while the app is still starting. Without this wait it would reach the
      // tabs before the reading of the kept list has been tried.
      await globalTabListOf(workspace).reading.tried;
      return globalTabsOf(workspace);
    });
    workspace.api.on('browser:openRequested', (url, request) => {
      // Requests for other projects are passed over here, without loading the tabs.
      if (request.projectId === GLOBAL_BROWSER_PROJECT_ID) void globalTabs().then((tabs) => tabs.adopt(url, request));
    });
    workspace.api.on('browser:linkRefused', (url, page) => void globalTabs().then((tabs) => tabs.offer(url, page)));
    workspace.api.on(
      'browser:panelShortcut',
      (tabId, target) => void globalTabs().then((tabs) => tabs.follow(tabId, target)),
    );
  },
  pages: [{ id: 'browser', Page: later(async () => (await import('./browser-page.tsx')).BrowserPage) }],
  settingsSections: [
    {
      page: 'general',
      Section: later(async () => (await import('./browser-settings.tsx')).BrowserSettings),
      settings: [
        { name: 'Search engine', also: 'browser web address' },
        { name: 'Cookies and site data', also: 'browser clear sign out' },
      ],
    },
  ],
  commands: [
    {
      title: 'Open the global browser',
      also: 'web tabs internet',
      run: ({ navigation }) => navigation.openPage('browser'),
    },
    ...['history', 'bookmarks', 'downloads', 'boxes'].map(
      (subject) =>
        ({
          title: `Show the browser’s ${subject}`,
          // The subject has to be one of the names by which the page finds its sheets; another
          // word would be taken for the id of a thread.
          run: ({ navigation }) => navigation.openPage('browser', subject),
        }) satisfies Command,
    ),
  ],
  FooterIcon: function OpenBrowser() {
    const workspace = useWorkspace();
    const showMenu = (event: MouseEvent): void => {
      // Keeps the web view's own context menu from opening along with this one.
      event.preventDefault();
      // The point is taken from the event before the import is awaited, while the event is still
      // being handled.
      const at = menuPoint(event);
      void workspace.notices.attempt(async () => (await import('./tab-menus.ts')).showRailMenu(workspace, at));
    };
    return (
      <IconButton
        label="Global browser"
        icon={Globe}
        className="icon stays"
        title="Global browser, for pages of your own"
        onClick={() => workspace.navigation.openPage('browser')}
        onContextMenu={showMenu}
      />
    );
  },
  Overlay: function Permissions() {
    const { api } = useWorkspace();
    const [site, setSite] = useState<BrowserSitePermissions | null>(null);
    // `api.on` hands back what ends the listening, and the effect returns it as its cleanup. A
    // later event replaces the site that is shown.
    useEffect(() => api.on('browser:sitePermissions', setSite), [api]);
    // With no site nothing is drawn, so the permissions code isn't loaded until the first event
    // asks for it.
    return site && <SitePermissions site={site} onClose={() => setSite(null)} />;
  },
};
