/*
 * Lists the installed extensions with the installs still running, and shows the details of one
 * beside them. Both lists come from the shared news store, so a finished install or a changed
 * setting appears without a new request from here. The choice is kept as an id and looked up in
 * the list at each render. Installing from the store goes through the dialog at the end of the
 * page, installing from a folder through the news store.
 */
import { Globe, Plus } from 'lucide-react';
import { useState } from 'react';
import type { BrowserExtensionView } from '../../lib/types/extension.ts';
import type { SubjectProps } from '../feature.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Page } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { Menu } from '../ui/menu.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { UntilRead } from '../ui/until-read.tsx';
import { ExtensionDetail } from './extension-detail.tsx';
import { extensionNewsOf, nameOfInstall, progressText } from './extension-news.ts';
import { askForStoreAddress, InstallDialog } from './install-dialog.tsx';
import './extensions.css';

/** All installed extensions; opened at one by its id. */
export function ExtensionsPage({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const news = extensionNewsOf(workspace);
  const list = useStore(news.list);
  const installs = useStore(news.installs);
  // The subject is only the starting value: a later change of it does not move the choice while
  // the page stays mounted.
  const [chosenId, choose] = useState(subject);
  // Falls back to the first extension if the id matches none, as after a removal. It is undefined
  // only while the list is unread or empty.
  const chosen = list?.find(({ id }) => id === chosenId) ?? list?.[0];
  // Without a result, because no folder was picked or the install failed, the earlier choice is
  // kept.
  const installFolder = async (): Promise<void> => choose((await news.installFolder())?.id ?? chosenId);
  const lookForUpdates = async (): Promise<void> => {
    const failure = await api.invoke('browser:checkExtensionUpdates');
    // The check returns its failure as a value. Throwing it lets attempt, which wraps this
    // function, show it as a notice, and skips the message about what was found.
    if (failure !== null) throw new Error(failure);
    // Reads the store afresh: the list from the render dates from before the check and may lack
    // the versions it found.
    const newer = news.list.get()?.filter(({ updateAvailableVersion }) => updateAvailableVersion !== null) ?? [];
    const found = newer.length > 0 ? `newer versions of ${someOf(newer.map(({ name }) => name))}` : 'no newer versions';
    notices.add({ id: 'extension-updates', kind: 'info', message: `The Chrome Web Store has ${found}.` });
  };
  // Looking for updates needs at least one extension from the store. While the list is null the
  // test gives undefined, so the button is disabled then too.
  const actions = (
    <>
      <button type="button" className="quiet" onClick={() => workspace.navigation.openPage('browser')}>
        <Globe className="i" />
        Browser
      </button>
      <button
        type="button"
        className="quiet"
        disabled={!list?.some(({ source }) => source === 'webstore')}
        onClick={() => void notices.attempt(lookForUpdates)}
      >
        Look for updates
      </button>
      <Menu
        entries={[
          { label: 'From the Chrome Web Store…', run: () => askForStoreAddress(workspace) },
          { label: 'From a folder…', run: () => void installFolder() },
        ]}
        trigger={
          <button type="button" className="quiet">
            <Plus className="i" />
            Install
          </button>
        }
      />
    </>
  );
  // An unread list is null and an empty one is not, which tells the reading state from the advice
  // to install something. The key on ExtensionDetail starts it anew for each extension, so
  // “Updating” does not carry over from one to the next.
  return (
    <Page title="Extensions" back>
      <List
        label="Extensions"
        search
        actions={actions}
        groups={[
          { items: (list ?? []).map(itemOf) },
          {
            name: 'Being installed',
            items: installs.map((progress) => ({
              id: progress.installId,
              name: nameOfInstall(progress),
              mark: 'run',
              fact: progressText(progress),
            })),
          },
        ]}
        chosen={chosen?.id}
        onChoose={choose}
      >
        {!list && <UntilRead read={news.reading.attempt}>Reading what is installed</UntilRead>}
        {list && !chosen && (
          <StateLine mark="todo">
            Install extensions from the Chrome Web Store or a folder. Each runs in the boxes and projects that you
            choose.
          </StateLine>
        )}
        {chosen && <ExtensionDetail key={chosen.id} extension={chosen} />}
      </List>
      <InstallDialog />
    </Page>
  );
}

/**
 * The order of the tests sets the rank: an extension that is off and has warnings is marked as
 * failed, not as off. “Update” appears only for one that is on and has no warnings, as spreading a
 * null version adds nothing.
 */
function itemOf({ id, name, enabled, warnings, updateAvailableVersion }: BrowserExtensionView): ListItem {
  if (warnings.length > 0) return { id, name, mark: 'fail', markLabel: 'Something is wrong', tone: 'ended' };
  if (!enabled) return { id, name, mark: 'pause', markLabel: 'Off', fact: 'Off', tone: 'past' };
  return { id, name, mark: 'done', markLabel: 'On', ...(updateAvailableVersion && { fact: 'Update' }) };
}
