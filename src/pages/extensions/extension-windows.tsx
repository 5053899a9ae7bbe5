/*
 * Puts a tab's page on a stage and, if an extension has a window open for that tab, a panel beside
 * it. The windows and the id chosen last come from the shared news store. A button press, a newly
 * activated window or a click on a heading here sets that id. The window's own page is not drawn
 * by React: ViewPlace reports the frame, and the api is told to show or hide the window there.
 */
import { X } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { ViewPlace } from '../views/view-place.tsx';
import { extensionNewsOf } from './extension-news.ts';
import './extensions.css';

/**
 * CSSProperties does not accept custom properties, so the one that carries the width is added by
 * hand.
 */
type Style = CSSProperties & Partial<Record<'--wanted', string>>;

/** A tab's page, and beside it what an extension shows for it. */
export function WithExtensionWindows({ tabId, children }: { tabId: string | undefined; children: ReactNode }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const news = extensionNewsOf(workspace);
  const windows = useStore(news.windows).filter((each) => each.tabId === tabId);
  const chosenId = useStore(news.chosenId);
  // The chosen id is shared by all tabs and may belong to another one. Then the last window of
  // this tab is shown, or no panel if it has none.
  const shown = windows.find(({ id }) => id === chosenId) ?? windows.at(-1);
  // A window 360 wide gives “360px”. Without a known size the property is left unset.
  const style: Style = shown?.size ? { '--wanted': `${shown.size.width}px` } : {};
  // Returns the click handler rather than running at once, so the id is fixed when the panel is
  // drawn.
  const run = (channel: 'browser:closePopupWindow' | 'browser:reloadPopupWindow', id: string) => () =>
    void notices.attempt(() => api.invoke(channel, id));
  // The key on ViewPlace gives each window its own instance, so its show and hide calls keep to
  // one id. A crashed window has no ViewPlace, just the offer to reload.
  return (
    <div className="with-extension-windows">
      <div className="stage">{children}</div>
      {shown && (
        <section className="extension-window" aria-label="Extension" style={style}>
          <header>
            {windows.map(({ id, extension, title }) => (
              <button
                key={id}
                type="button"
                className="quiet"
                aria-pressed={windows.length > 1 ? id === shown.id : undefined}
                onClick={() => news.chosenId.set(id)}
              >
                <span className="cut">{(windows.length > 1 && title) || extension?.name}</span>
              </button>
            ))}
            <span className="push" />
            <IconButton
              label={`Close ${shown.extension?.name}`}
              icon={X}
              className="icon small"
              title="Close"
              onClick={run('browser:closePopupWindow', shown.id)}
            />
          </header>
          <div className="stage">
            {shown.crashed ? (
              <StateLine
                mark="fail"
                action={
                  <button type="button" className="plain" onClick={run('browser:reloadPopupWindow', shown.id)}>
                    Reload
                  </button>
                }
              >
                This extension’s page stopped unexpectedly.
              </StateLine>
            ) : (
              <ViewPlace
                key={shown.id}
                label={shown.title || (shown.extension?.name ?? '')}
                onPlaced={(frame) => void notices.attempt(() => api.invoke('browser:showPopupWindow', shown.id, frame))}
                onHidden={() => void notices.attempt(() => api.invoke('browser:hidePopupWindow', shown.id))}
              />
            )}
          </div>
        </section>
      )}
    </div>
  );
}
