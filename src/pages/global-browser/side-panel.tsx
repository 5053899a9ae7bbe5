/*
 * Puts a panel of pop-up windows beside a tab's page and lets the user switch, close and enlarge
 * them. The outer component picks from shared stores which windows belong here and which one is
 * shown, and the panel draws that choice. Choosing a window or leaving full screen writes to the
 * same stores, while closing, reloading and the menu go through the api. The content of a window
 * isn't drawn here: the panel only reports where its place is and when it is hidden.
 */
import { Ellipsis, Minimize2, X } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import type { BrowserPopupWindow } from '../../lib/types/browser/browser-windows.ts';
import { menuPoint } from '../browser/menu-point.ts';
import { nameOfTab } from '../browser/tab-row.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { ViewPlace } from '../views/view-place.tsx';
import { Peek } from './peek.tsx';
import { sideWindowsOf } from './side-windows.ts';
import './side-panel.css';

/** A tab's page, or the Peek over it, and beside it the tab's pop-ups and all side windows. */
export function WithSideWindows({ tabId, children }: { tabId: string | undefined; children: ReactNode }) {
  const windows = sideWindowsOf(useWorkspace());
  const popups = useStore(windows.popups).filter((popup) => popup.side || popup.tabId === tabId);
  const [chosenId, fullId, peek] = [useStore(windows.chosenId), useStore(windows.fullId), useStore(windows.peek)];
  // The chosen id may name a window that has closed or that belongs to another tab, and then the
  // last one is shown. With a, b and c open and b chosen, closing b brings up c. The choice isn't
  // cleared, so it holds again once its window is back among these.
  const shown = popups.find(({ id }) => id === chosenId) ?? popups.at(-1);
  // Full screen counts only while its window is the one shown. Without any window this is
  // undefined against null, which differ, so the page stays visible.
  const isFull = shown?.id === fullId;
  // In full screen the page is taken out and not just covered. A Peek appears only over the tab
  // that it came from, and its key makes another Peek start anew, with its own growing.
  return (
    <div className="with-side-windows">
      {!isFull && (
        <div className="stage">
          {peek && peek.sourceTabId === tabId ? <Peek key={peek.tabId} peek={peek} /> : children}
        </div>
      )}
      {shown && <SidePanel popups={popups} shown={shown} isFull={isFull} />}
    </div>
  );
}

interface SidePanelProps {
  popups: readonly BrowserPopupWindow[];
  /**
   * Has to be the same object as the one in popups, since the active tab is found by identity and
   * not by id.
   */
  shown: BrowserPopupWindow;
  isFull: boolean;
}

function SidePanel({ popups, shown, isFull }: SidePanelProps) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const windows = sideWindowsOf(workspace);
  // Serves the right click on a tab and the button at the end of the bar alike, so the id has to
  // be passed: the clicked tab need not be the one shown.
  const showMenu = (event: MouseEvent, id: string): void => {
    event.preventDefault();
    const at = menuPoint(event);
    void notices.attempt(() => api.invoke('browser:popupWindowMenu', id, ...at));
  };
  // Offered only in place of a page that has crashed, and acts on the window shown.
  const reload = (
    <button
      type="button"
      className="plain"
      onClick={() => void notices.attempt(() => api.invoke('browser:reloadPopupWindow', shown.id))}
    >
      Reload
    </button>
  );
  // For some addresses, such as about:blank, the origin is the text "null". That is emptied, and
  // the whole address is shown instead, as it is for one that can't be parsed. The key on the
  // view's place gives each window its own, so switching removes the old place and mounts a new
  // one rather than reusing it.
  return (
    <section className="side-windows" aria-label="Side panel">
      <div className="pagetabs">
        <nav aria-label="Side windows">
          {popups.map((popup) => (
            <div
              key={popup.id}
              className="pagetab"
              data-active={popup === shown || undefined}
              onContextMenu={(event) => showMenu(event, popup.id)}
            >
              <button
                type="button"
                className="opens"
                title={nameOfTab(popup)}
                aria-current={popup === shown && 'page'}
                onClick={() => windows.chosenId.set(popup.id)}
              >
                {popup.loading ? (
                  <Mark name="run" label="Loading" />
                ) : (
                  popup.favicon && <img src={popup.favicon} alt="" />
                )}
                <span className="cut">{nameOfTab(popup)}</span>
              </button>
              <IconButton
                label={`Close ${nameOfTab(popup)}`}
                icon={X}
                className="icon small closes"
                title="Close this window"
                onClick={() => void notices.attempt(() => api.invoke('browser:closePopupWindow', popup.id))}
              />
            </div>
          ))}
        </nav>
        <span className="push" />
        {isFull && (
          <IconButton
            label="Leave full screen"
            icon={Minimize2}
            className="icon small"
            onClick={() => windows.fullId.set(null)}
          />
        )}
        <IconButton
          label="More for this window"
          icon={Ellipsis}
          className="icon small"
          title="More"
          onClick={(event) => showMenu(event, shown.id)}
        />
      </div>
      <p className="whose-page fact cut" title={shown.url}>
        {URL.parse(shown.url)?.origin.replace('null', '') || shown.url}
      </p>
      <div className="stage">
        {shown.crashed ? (
          <StateLine mark="fail" action={reload}>
            This page stopped unexpectedly.
          </StateLine>
        ) : (
          <ViewPlace
            key={shown.id}
            label={nameOfTab(shown)}
            onPlaced={(frame) => void notices.attempt(() => api.invoke('browser:showPopupWindow', shown.id, frame))}
            onHidden={() => void notices.attempt(() => api.invoke('browser:hidePopupWindow', shown.id))}
          />
        )}
      </div>
    </section>
  );
}
