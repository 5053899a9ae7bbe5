/*
 * Draws the toolbar's extension controls for one tab and carries out what is pressed there. What
 * it shows comes from the shared news store: the list is narrowed to the extensions that run in
 * the tab's jar, and the pinned ones among them become buttons. Presses and installs go back
 * through the same store, whose later changes draw the toolbar anew. When the tab is at an
 * extension's page in the store, that extension is offered both as a button and in the menu of all
 * extensions.
 */
import { Puzzle } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { BrowserExtensionView } from '../../lib/types/extension.ts';
import { menuPoint } from '../browser/menu-point.ts';
import { nameOfTab, useTabState, type TabRow } from '../browser/tab-row.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { openOptionsBeside, showExtensionMenu } from './extension-actions.ts';
import { ExtensionIcon } from './extension-icon.tsx';
import { extensionNewsOf, offeredIn } from './extension-news.ts';
import { askForStoreAddress, InstallDialog } from './install-dialog.tsx';
import './extensions.css';

interface ExtensionButtonsProps {
  row: TabRow;
  /** Opens a tab beside it, in its box. */
  onOpen: (url: string) => void;
}

/** In a browser's toolbar: the pinned extensions of its tab, and the way to all others. */
export function ExtensionButtons({ row, onOpen }: ExtensionButtonsProps) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const news = extensionNewsOf(workspace);
  const list = useStore(news.list);
  // Subscribes without using the value: activityOf reads the store with get(), which by itself
  // would not draw the buttons anew when a badge, title or icon changes.
  useStore(news.activities);
  const installs = useStore(news.installs);
  const hasPage = useTabState(row.tabId) !== undefined;
  const running = news.runningIn(list, row);
  const offered = offeredIn(row.url);
  // The null check keeps folder installs out: they have no webstoreId, and null would equal the
  // null that offeredIn gives for a page outside the store.
  const isInstalling = installs.some(({ webstoreId }) => webstoreId !== null && webstoreId === offered);
  // Asks whether it runs in this tab's jar, not whether it is installed at all. One that is turned
  // off, or runs only in other boxes, therefore still gets the Install button.
  const isInstalled = running.some(({ id }) => id === offered);
  // The new order is built from the whole list, so the ids of unpinned and disabled extensions are
  // sent along with those that have a button here.
  const order = useLineOrder(
    '.extension-button',
    (id, beside, after) =>
      void notices.attempt(() =>
        api.invoke(
          'browser:reorderExtensions',
          putBeside(list ?? [], id, beside, after).map((each) => each.id),
        ),
      ),
    'across',
  );

  const showAll = async (at: [number, number]): Promise<void> => {
    // A running install wins over an installed one. With neither, the verb stays undefined and the
    // offer carries just the name.
    const verb = isInstalling ? 'Installing' : isInstalled ? 'Installed:' : undefined;
    const choice = await notices.attempt(() =>
      api.invoke(
        'browser:extensionBarMenu',
        {
          extensions: running.map(({ id, name, hasButton, optionsPath }) => ({
            id,
            name,
            hasPopup: hasButton,
            hasOptions: optionsPath !== null,
          })),
          offer: offered ? { name: storeName(row), installVerb: verb } : undefined,
          installDoors: true,
        },
        ...at,
      ),
    );
    // The kinds exclude each other, so at most one of these branches acts. A menu closed without a
    // choice, or a call that failed, falls through to the return below.
    if (choice?.kind === 'install-offer' && offered) await news.install('webstore', offered, row);
    if (choice?.kind === 'install-webstore') askForStoreAddress(workspace, row);
    if (choice?.kind === 'install-folder') await news.installFolder(row);
    if (choice?.kind !== 'extension') return;
    const { extensionId } = choice;
    // Looks in the list from the render in which the menu was opened, the same one that filled the
    // menu. Without a button there is nothing to press, so the options open beside the tab
    // instead.
    if (running.find(({ id }) => id === extensionId)?.hasButton) await news.press(row.tabId, extensionId);
    else await openOptionsBeside(workspace, row, extensionId, onOpen);
  };
  const showMenu = (event: MouseEvent, extension: BrowserExtensionView): void => {
    event.preventDefault();
    void showExtensionMenu(workspace, extension, row, menuPoint(event), onOpen);
  };

  return (
    <>
      {offered && !isInstalled && (
        <button
          type="button"
          className="quiet"
          disabled={isInstalling}
          onClick={() => void news.install('webstore', offered, row)}
        >
          {isInstalling ? 'Installing' : 'Install'} {storeName(row)}
        </button>
      )}
      <span className="extension-buttons" {...order}>
        {running
          .filter(({ pinned }) => pinned)
          .map((extension) => {
            // The row serves as the jar, and what is set for this tab lies over what holds for all
            // tabs. An empty title falls back to the name, while the icon falls back only on null
            // or undefined.
            const activity = news.activityOf(row, extension.id, row.tabId);
            return (
              <button
                key={extension.id}
                type="button"
                className="icon extension-button"
                draggable
                data-line={extension.id}
                aria-label={extension.name}
                title={activity?.title || extension.name}
                disabled={!hasPage}
                onClick={() => void news.press(row.tabId, extension.id)}
                onContextMenu={(event) => showMenu(event, extension)}
              >
                <ExtensionIcon address={activity?.iconUrl ?? extension.iconDataUrl} name={extension.name} />
                {activity?.badgeText && <span className="badge">{activity.badgeText}</span>}
              </button>
            );
          })}
      </span>
      <button
        type="button"
        className="icon"
        aria-label="Extensions"
        title="Extensions"
        aria-haspopup="menu"
        onClick={(event) => void showAll(menuPoint(event))}
      >
        {installs.length > 0 ? <Mark name="run" label="Installing" /> : <Puzzle className="i" />}
      </button>
      <InstallDialog />
    </>
  );
}

/**
 * Cuts the suffix only at the very end: “Example Notes - Chrome Web Store” becomes “Example
 * Notes”, and a name without it stays whole.
 */
const storeName = (row: TabRow): string => nameOfTab(row).replace(/ - Chrome Web Store$/, '');
