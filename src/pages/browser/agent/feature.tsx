/*
 * Registers what agents can do with the browser: the card that asks for permission, and an action
 * that opens an address. The larger modules are imported only when they are needed.
 */
import { validateBrowserUrl } from '../../../lib/browser/addresses.ts';
import { BROWSER_ACTION_PERMISSION } from '../../../lib/types/browser/browser-agent.ts';
import type { Feature } from '../../feature.ts';
import { later } from '../../ui/later.tsx';
import { HANDED_TABS_KEY } from './claims.ts';

export const browserAgent: Feature = {
  start: (workspace) => {
    // Handed tabs must be announced again after a start, and creating HandedTabs does that.
    // Without the key there is nothing to announce.
    if (localStorage.getItem(HANDED_TABS_KEY))
      void import('./handed-tabs.ts').then(({ handedTabsOf }) => handedTabsOf(workspace));
  },
  cards: [
    {
      takes: (card) => card.kind === 'permission' && card.request.permission === BROWSER_ACTION_PERMISSION,
      Card: later(async () => (await import('./action-card.tsx')).ActionCard),
    },
  ],
  agentActions: [
    {
      id: 'browser.open',
      description: 'Open an address in the browser of the open thread.',
      params: ['url'],
      // The address and the thread are checked before a tab is opened, so a refused call changes
      // nothing. The dock is shown only once there is a tab.
      run: async (workspace, params) => {
        const url = validateBrowserUrl(params['url']);
        const thread = workspace.currentThread();
        if (!thread) throw new Error('No thread is open.');
        const { dockTabsOf } = await import('../dock-tabs.ts');
        const tab = dockTabsOf(workspace).open({ projectId: thread.projectId, threadId: thread.id, url });
        if (!tab) throw new Error('The browser is full.');
        workspace.navigation.openDock('browser');
        return { tabId: tab.tabId };
      },
    },
  ],
};
