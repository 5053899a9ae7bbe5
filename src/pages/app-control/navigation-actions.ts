/*
 * Builds the list of actions by which an agent can read and change what the window shows. Each
 * action carries an id, a description and parameter names for the agent, and a `run` that checks
 * the raw parameters before it touches the navigation. A refused request throws, and the message
 * is written to be read by the agent.
 */
import { assertEnum, requireString } from '../../lib/validation.ts';
import type { AgentAction } from '../feature.ts';
import type { Workspace } from '../state/workspace.ts';

/** Where an agent can lead the window. The palette's commands are not offered: some of them answer for the user. */
export function navigationActions({ features, navigation, projects, threads }: Workspace): AgentAction[] {
  // The same lists fill the descriptions and check the parameters, so an agent is told exactly the
  // ids that are accepted.
  const [panels, pages, tabs] = [idsOf(features.dockTabs), idsOf(features.settingsPages), idsOf(features.projectTabs)];
  return [
    {
      id: 'view.get',
      description:
        'Answers what the window shows: the open thread, the panel of the dock, and a page in front of both.',
      params: [],
      run: () => {
        const { threadId, dock, sheet } = navigation.place.get();
        return { threadId, panel: dock, page: sheet };
      },
    },
    {
      id: 'thread.open',
      description: 'Shows a conversation.',
      params: ['projectId', 'threadId'],
      run: async (workspace, params) => {
        const threadId = requireString(params['threadId'], 'threadId');
        // Opening takes time, and the user may go elsewhere meanwhile; the result tells whether
        // the thread is still the one shown.
        const isOpen = await workspace.openFrom(requireString(params['projectId'], 'projectId'), threadId);
        // Asked before `isOpen`, so that an unknown id is reported as such and not blamed on the
        // user.
        if (!threads.get(threadId)) throw new Error(`Thread not found: ${threadId}`);
        if (!isOpen) throw new Error('The user has turned to something else meanwhile.');
      },
    },
    {
      id: 'panel.open',
      description: `Opens a panel in the dock of the shown conversation: ${panels.join(', ')}.`,
      params: ['panel'],
      run: (workspace, { panel }) => {
        // The dock belongs to the shown conversation, so without one there is nothing to open it
        // beside.
        if (!workspace.currentThread()) throw new Error('No conversation is shown. Run thread.open first.');
        navigation.openDock(assertEnum(panel, panels, 'panel'));
      },
    },
    { id: 'panel.close', description: 'Closes the dock.', params: [], run: () => navigation.closeDock() },
    {
      id: 'project.open',
      description: `Opens a project's page, at one of its tabs: ${tabs.join(', ')}.`,
      params: ['projectId', 'tab?'],
      run: (_workspace, { projectId, tab }) => {
        const project = projects.get(requireString(projectId, 'projectId'));
        if (!project) throw new Error('No project has this id.');
        // A missing tab is passed on as undefined, without a check; a given one must be among
        // `tabs`.
        navigation.openProject(project.id, tab === undefined ? undefined : assertEnum(tab, tabs, 'tab'));
      },
    },
    {
      id: 'settings.open',
      description: `Opens a page of Settings: ${pages.join(', ')}.`,
      params: ['page?'],
      // The default stands in only for a missing page; `null` or an unknown id goes to the check
      // as it is.
      run: (_workspace, { page = 'general' }) => navigation.openSettings(assertEnum(page, pages, 'page')),
    },
    {
      id: 'page.close',
      description: 'Goes back from Settings or another page to the conversation.',
      params: [],
      run: () => navigation.closeSheet(),
    },
  ];
}

/**
 * Keeps the exact id type of each list, so that a checked value fits the navigation's methods
 * without a cast.
 */
function idsOf<Id>(places: readonly { id: Id }[]): Id[] {
  return places.map(({ id }) => id);
}
