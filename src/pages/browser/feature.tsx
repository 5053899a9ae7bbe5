/*
 * Registers the browser with the app: its dock panel, key settings, command and permission prompt,
 * and the listeners that run from the start. The heavier modules are imported only when an event
 * or a view needs them. Events about tabs pass through dockTabs, which loads the tab list and then
 * hands them on.
 */
import { lazy } from '../../lib/async/lazy.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { callPanel } from '../dock/dock-focus.ts';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { browserNewsOf, DOCK_TABS_KEY } from './browser-news.ts';

const PermissionCard = later(async () => (await import('./permission-card.tsx')).PermissionCard);

export const browser: Feature = {
  start: (workspace) => {
    const { api } = workspace;
    // Every listener below waits for this import before it touches the list, so starting the app
    // doesn't load the tab code.
    const dockTabs = lazy(async () => (await import('./dock-tabs.ts')).dockTabsOf(workspace));
    // Called for its effect: it makes the news at the start, so its listeners are in place before
    // pages send their first states.
    browserNewsOf(workspace);
    api.on('browser:openRequested', (url, request) => {
      // Requests of the global browser don't belong in the dock's list.
      if (request.projectId === GLOBAL_BROWSER_PROJECT_ID) return;
      void dockTabs().then((tabs) => tabs.adopt(url, request));
      // The dock comes forward only if the request wants it and the user is in that project;
      // otherwise the tab is added without a change of view.
      if (request.reveal && workspace.currentThread()?.projectId === request.projectId)
        workspace.navigation.seatInDock('browser');
    });
    api.on('browser:linkRefused', (url, page) => void dockTabs().then((tabs) => tabs.offer(url, page)));
    api.on('browser:panelShortcut', (tabId, target) => void dockTabs().then((tabs) => tabs.follow(tabId, target)));
    // One of the app's own chords, pressed in a page.
    api.on('browser:pageKey', ({ meta: metaKey, control: ctrlKey, shift: shiftKey, alt: altKey, ...key }) =>
      dispatchEvent(new KeyboardEvent('keydown', { ...key, metaKey, ctrlKey, shiftKey, altKey })),
    );
    // A plain text search of the stored rows decides whether the list must be loaded at all. A
    // chance match elsewhere in the text costs only the import.
    api.on('thread:deleted', ({ id }) => {
      if (localStorage.getItem(DOCK_TABS_KEY)?.includes(id)) void dockTabs().then((tabs) => tabs.leaveThread(id));
    });
  },
  dockTabs: [
    {
      id: 'browser',
      name: 'Browser',
      about: 'Pages that this thread’s agent works on',
      Panel: later(async () => (await import('./browser-panel.tsx')).BrowserPanel),
      // The same cheap test: a project whose id isn't in the stored text has no parts, and the
      // module stays unloaded.
      parts: async (workspace, { projectId }) =>
        localStorage.getItem(DOCK_TABS_KEY)?.includes(projectId)
          ? (await import('./dock-tabs.ts')).dockPartsOf(workspace, projectId)
          : [],
    },
  ],
  settingsSections: [
    {
      page: 'keyboard',
      Section: later(async () => (await import('./key-settings.tsx')).BrowserKeySettings),
    },
  ],
  commands: [
    {
      title: 'Show the browser',
      also: 'web page site address preview',
      when: hasThread,
      run: (workspace) => callPanel(workspace, 'browser'),
    },
  ],
  // Keyed by the request, so a second prompt gets a fresh card instead of the state of the first.
  Overlay: function Prompt() {
    const prompt = useStore(browserNewsOf(useWorkspace()).prompt);
    return prompt && <PermissionCard key={prompt.request.id} prompt={prompt} />;
  },
};
