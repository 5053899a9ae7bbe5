/*
 * Carries out what can be done with a browser extension: changing it, asking before it is removed,
 * opening its options and showing its menu. The menu is drawn elsewhere from the state handed over
 * here, and its answer comes back as a word that is matched to one of the other actions. Calls to
 * the browser go through `notices.attempt`, and their results may be undefined.
 */
import { extensionJarIdFor, extensionRunsInJar } from '../../lib/extensions/jars.ts';
import { extensionRunsOnHost, siteRuleCoversHost } from '../../lib/extensions/site-rules.ts';
import type { BrowserExtensionView, ExtensionUpdatePatch } from '../../lib/types/extension.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import type { TabRow } from '../browser/tab-row.ts';
import type { Workspace } from '../state/workspace.ts';
import { extensionNewsOf } from './extension-news.ts';

const DARK_READER_ID = 'eimadpbcbfnmbkopoojfekhnkhdbieeh';
const MAX_PINNED = 5;

export const EXTENSIONS_PAGE = 'extensions';

export function changeExtension(
  { api, notices }: Workspace,
  extensionId: string,
  patch: ExtensionUpdatePatch,
  projectId = GLOBAL_BROWSER_PROJECT_ID,
): Promise<BrowserExtensionView | undefined> {
  return notices.attempt(() => api.invoke('browser:updateExtension', projectId, extensionId, patch));
}

/**
 * Counts over the list it is given, so a list that hasn't arrived and is passed as empty never
 * counts as full.
 */
export const isPinningFull = (list: readonly BrowserExtensionView[]): boolean =>
  list.filter(({ pinned }) => pinned).length >= MAX_PINNED;

/**
 * Removes nothing yet: it only puts the question, and the removal waits in `run`.
 */
export function askToRemove(workspace: Workspace, { id, name }: BrowserExtensionView): void {
  const { asked, api, notices } = workspace;
  asked.set({
    title: `Remove ${name}?`,
    text: 'It goes from every box and project, with its settings and all that it has stored there.',
    confirm: 'Remove',
    run: () => void notices.attempt(() => api.invoke('browser:uninstallExtension', id)),
  });
}

/** Opens its options in the browser of the tab. */
export async function openOptionsBeside(
  { api, notices }: Workspace,
  { projectId, boxId }: TabRow,
  extensionId: string,
  onOpen: (url: string) => void,
): Promise<void> {
  // Three answers are told apart: an address is opened, null means that there is no options page
  // and is said to the reader, and undefined passes without a further word.
  const url = await notices.attempt(() => api.invoke('browser:openExtensionPage', extensionId, boxId, projectId));
  if (url) onOpen(url);
  else if (url === null) notices.fail('This extension has no options page here.');
}

/** The menu of an extension's button, and what was chosen there. */
export async function showExtensionMenu(
  workspace: Workspace,
  extension: BrowserExtensionView,
  row: TabRow,
  at: [number, number],
  onOpen: (url: string) => void,
): Promise<void> {
  const { api, notices, navigation } = workspace;
  const { id, enabled, pinned, blockedHosts, allowedHosts } = extension;
  const news = extensionNewsOf(workspace);
  // An address that can't be parsed gives null, and one like `about:blank` an empty host name.
  // Both become undefined, so the menu gets either a real host or none.
  const host = URL.parse(row.url)?.hostname || undefined;
  const choice = await notices.attempt(() =>
    api.invoke(
      'browser:extensionMenu',
      {
        extensionId: id,
        extensionName: extension.name,
        enabled,
        pinned,
        pinCapReached: isPinningFull(news.list.get() ?? []),
        hasPopup: extension.hasButton,
        hasOptions: extension.optionsPath !== null,
        host,
        runsOnHost: extensionRunsOnHost(extension, host ?? null),
        runsInJar: extensionRunsInJar(extension, extensionJarIdFor(row.projectId, row.boxId)),
        tabControl: id === DARK_READER_ID,
        enabledInTab: enabled,
        tabScoped: false,
      },
      ...at,
      row.tabId,
    ),
  );
  // No project is named, so the change goes to the global one, whichever project the tab belongs
  // to.
  const change = (patch: ExtensionUpdatePatch): void => void changeExtension(workspace, id, patch);
  switch (choice) {
    case 'open-popup':
      return news.press(row.tabId, id);
    case 'open-options':
      return openOptionsBeside(workspace, row, id, onOpen);
    case 'toggle-enabled':
      // Turned from the same values that the menu was given, so the choice does what the menu
      // offered, even if the extension changed while it was open.
      return change({ enabled: !enabled });
    case 'toggle-pin':
      return change({ pinned: !pinned });
    case 'block-site':
      // A patch carries the whole list, so the rules that were there have to go along with the new
      // one.
      return change({ blockedHosts: [...blockedHosts, host ?? ''] });
    case 'allow-site': {
      // Every blocked rule that covers the host goes, not just one that is written the same; a
      // wider rule left behind would still cover it.
      const stillBlocked = blockedHosts.filter((rule) => !siteRuleCoversHost(rule, host ?? ''));
      // An empty list of allowed hosts counts as covering this one and stays empty. The host is
      // added only to a list that has rules, none of which covers it, so allowing the same site
      // twice adds nothing.
      const isCovered = allowedHosts.length === 0 || allowedHosts.some((rule) => siteRuleCoversHost(rule, host ?? ''));
      return change({
        blockedHosts: stillBlocked,
        allowedHosts: isCovered ? allowedHosts : [...allowedHosts, host ?? ''],
      });
    }
    case 'clear-site-rules':
      return change({ blockedHosts: [], allowedHosts: [] });
    case 'manage':
      return navigation.openPage(EXTENSIONS_PAGE, id);
    case 'remove':
      return askToRemove(workspace, extension);
    // Without these two cases an absent choice would fall to the default and be sent on as a
    // scope.
    case null:
    case undefined:
      return;
    // Any other answer is passed on unchanged as the scope for this tab. `tabControl` is set for
    // one extension only.
    default:
      await notices.attempt(() => api.invoke('browser:darkReaderTabScope', row.tabId, choice));
  }
}
