/*
 * Shows a page on a card that grows out of the place it was opened from, above a still picture of
 * the page below. The peek gives the starting place and the ids, and the tab's live state gives
 * address and title as soon as there is one. The animation has to finish before the page is put
 * in, and closing goes through the workspace's side windows.
 */
import { X } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import { TabPage } from '../browser/tab-page.tsx';
import { nameOfTab, useTabState } from '../browser/tab-row.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { sideWindowsOf, type OpenPeek } from './side-windows.ts';

const GROWING_MS = 160;

/** A link's page over a picture of the page that it was on. */
export function Peek({ peek }: { peek: OpenPeek }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const { tabId, projectId, threadId, boxId, origin, backdrop, media } = peek;
  const state = useTabState(tabId);
  // An empty live address also falls back to the one the peek was opened with.
  const row = {
    tabId,
    projectId,
    threadId,
    boxId,
    url: state?.url || peek.url,
    title: state?.title ?? '',
    favicon: null,
  };
  const card = useRef<HTMLElement>(null);
  // A view can't grow, so it comes when its card has.
  const [hasGrown, setGrown] = useState(false);
  // Runs before the browser paints, so the card isn't seen at full size first.
  useLayoutEffect(() => {
    if (!card.current) return undefined;
    const { x, y, width, height } = card.current.getBoundingClientRect();
    // Start values relative to the card's final place. With the card at x 200 and 800 wide, and
    // the origin at x 300 and 80 wide, it starts moved by 100px and scaled to 0.1.
    const small = {
      translate: `${origin.x - x}px ${origin.y - y}px`,
      scale: `${origin.width / width} ${origin.height / height}`,
    };
    // A duration of 0 still fires the finish event, so the page appears without motion too.
    const duration = matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : GROWING_MS;
    const growing = card.current.animate([small, { translate: '0 0', scale: '1 1' }], { duration, easing: 'ease-out' });
    growing.addEventListener('finish', () => setGrown(true));
    // A cancelled animation fires no finish event, so nothing is set after the card has gone.
    return () => growing.cancel();
  }, [origin]);

  const close = (): void => void sideWindowsOf(workspace).leavePeek();
  const closeOnEscape = (event: KeyboardEvent): void => {
    // Leaves the key alone if something inside the card has already used it.
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    close();
  };
  return (
    <div className="peek" onKeyDown={closeOnEscape}>
      {backdrop && <img srcSet={`${backdrop} ${devicePixelRatio}x`} alt="" />}
      <div className="beside-peek" role="presentation" onClick={close} />
      <section ref={card} aria-label={media ? `Peek at the ${media}` : 'Peek'}>
        <div className="toolbar">
          <b className="cut">{nameOfTab(row)}</b>
          <span className="fact cut">{row.url}</span>
          <span className="push" />
          <button
            type="button"
            className="quiet"
            disabled={!state?.url}
            onClick={() => void notices.attempt(() => api.invoke('browser:keepPeek', tabId))}
          >
            Keep as a tab
          </button>
          <IconButton label="Close the Peek" icon={X} title="Close (Esc)" autoFocus onClick={close} />
        </div>
        <div className="stage">{hasGrown && <TabPage row={row} />}</div>
      </section>
    </div>
  );
}
