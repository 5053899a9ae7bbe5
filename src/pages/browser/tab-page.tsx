/*
 * Shows one tab: its page, or a sentence that says why there is none. The row supplies the kept
 * address and owner, and the live state from the browser news tells whether a page exists, hangs
 * or has failed. `PagePlace` reports where the page belongs and stores the state that comes back,
 * after which plain moves only send new bounds. Lines above the stage point out a page that hangs,
 * or a local address that may be meant for a remote machine.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { createPortal } from 'react-dom';
import { FIND_SIGN_IN } from '../../lib/connection-failure.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { BrowserBounds, BrowserLoadError } from '../../lib/types/browser/browser.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { isServedThere, openServed } from '../vantles/open-port.ts';
import { vantlesOf } from '../vantles/vantles.ts';
import { layersOf } from '../views/layers.ts';
import { ViewPlace } from '../views/view-place.tsx';
import { browserNewsOf } from './browser-news.ts';
import { FindBar } from './find-bar.tsx';
import { usePageAction } from './page-controls.tsx';
import { nameOfTab, useTabState, type TabRow } from './tab-row.ts';
import '../ui/patterns/stage.css';

/** What a stage shows of a tab: its page, or why there is none. Give it the tab's id as its key. */
export function TabPage({ row, name }: { row: TabRow | undefined; name?: string }) {
  return (
    <div className="tab-page">
      {row && <FindBar tabId={row.tabId} />}
      <HangLine row={row} />
      <ServedThereLine row={row} />
      <div className="stage">
        <PageOrReason row={row} name={name} />
      </div>
    </div>
  );
}

function HangLine({ row }: { row: TabRow | undefined }) {
  const state = useTabState(row?.tabId);
  const run = usePageAction(row);
  // A load error takes precedence, since `PageOrReason` then shows its own sentence with a Reload
  // button.
  if (!state?.hanging || state.loadError) return null;
  const action = (
    <button type="button" className="plain" onClick={() => run('reload')}>
      Reload
    </button>
  );
  return (
    <StateLine mark="fail" action={action}>
      This page no longer answers.
    </StateLine>
  );
}

/** Previews have their entrance at 127.0.0.1; who writes `localhost` may mean the machine on which the thread works. */
function ServedThereLine({ row }: { row: TabRow | undefined }) {
  const workspace = useWorkspace();
  const thread = useSelected(workspace.threads.all, (all) => (row?.threadId ? all.get(row.threadId) : undefined));
  const vantleId = thread?.settings?.vantleId;
  const machine = useSelected(vantlesOf(workspace).registry, (registry) =>
    registry?.vantles.find(({ id }) => id === vantleId),
  );
  // A blank tab, an unknown thread or machine, or a thread that does not work remotely gets no
  // line.
  if (!thread || !row?.url || !machine || !isRemoteVantleId(vantleId)) return null;
  const { url } = row;
  if (!isServedThere(url) || URL.parse(url)?.hostname !== 'localhost') return null;
  const action = (
    <button type="button" className="plain" onClick={() => openServed(workspace, thread, vantleId, url)}>
      Open it on {machine.name}
    </button>
  );
  return (
    <StateLine mark="todo" action={action}>
      This address is on your own computer.
    </StateLine>
  );
}

/**
 * The cases are tried in order: no address, a failed load, then the page. `PagePlace` is rendered
 * only in the last, so a failed page has no place on the stage.
 */
function PageOrReason({ row, name }: { row: TabRow | undefined; name?: string }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const state = useTabState(row?.tabId);
  const run = usePageAction(row);
  if (!row?.url)
    return <StateLine mark="todo">Enter an address above. Sign-ins and cookies stay with this browser.</StateLine>;
  const { tabId, projectId, threadId, boxId, url } = row;
  const site = URL.parse(url)?.host || 'The page';

  if (state?.loadError) {
    const reload = (): void =>
      state.url
        ? run('reload')
        : void notices.attempt(() => api.invoke('browser:navigate', tabId, projectId, threadId, url, boxId));
    /** The page that it takes the place of leaves the keyboard nowhere. */
    const takeKeyboard = (button: HTMLButtonElement | null): void => {
      // React passes null when the button goes away. The keyboard is taken only if the stage
      // already has it, so somebody typing elsewhere is not interrupted.
      const stage = button?.closest('.stage');
      if (stage && layersOf(workspace).hasKeyboard(stage)) button?.focus();
    };
    const action = (
      <button ref={takeKeyboard} type="button" className="plain" onClick={reload}>
        Reload
      </button>
    );
    // During another attempt the old sentence stays, and only the mark changes from failed to
    // running.
    return (
      <StateLine mark={state.loading ? 'run' : 'fail'} action={action}>
        {failureSentence(state.loadError, site)}
      </StateLine>
    );
  }

  // The waiting line stands beside `PagePlace`, not instead of it, because being placed is what
  // gets the page opened.
  return (
    <>
      {!state?.url && <WorkingLine>Opening {name ?? site}</WorkingLine>}
      <PagePlace row={row} />
      <LinkStatus />
    </>
  );
}

function PagePlace({ row }: { row: TabRow }) {
  const { tabId, projectId, threadId, boxId, url } = row;
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  // The latest bounds, or null while hidden. It is a ref because new bounds need no new render.
  const frame = useRef<BrowserBounds>(null);
  const hasPage = useTabState(tabId) !== undefined;
  // Taking the returned state at once makes `hasPage` true, so later moves go the short way
  // through `setBounds`.
  const show = async (bounds: BrowserBounds): Promise<void> => {
    const shown = await api.invoke('browser:show', tabId, projectId, threadId, url, bounds, boxId);
    if (shown) browserNewsOf(workspace).take(shown);
  };
  const place = (bounds: BrowserBounds, isNew: boolean): void => {
    frame.current = bounds;
    // Bounds alone suffice for a page that exists and keeps its place. Otherwise `show` also
    // passes the address, owner and box.
    if (!isNew && hasPage) api.send('browser:setBounds', tabId, bounds);
    else void notices.attempt(() => show(bounds));
  };
  const hide = (): void => {
    // Without this, `showAgain` would bring back a hidden page as soon as its state is forgotten.
    frame.current = null;
    void notices.attempt(() => api.invoke('browser:hide', tabId));
  };
  // A page that ends before the reader's eyes, as when it moves to another box, comes back at once.
  const showAgain = useEffectEvent(() => frame.current && place(frame.current, true));
  // `reopenInBox` changes the row's box before it forgets the state, so the page shown again here
  // gets the new box. While there are no bounds, nothing happens.
  useEffect(() => {
    if (!hasPage) showAgain();
  }, [hasPage]);
  return <ViewPlace label={nameOfTab(row)} onPlaced={place} onHidden={hide} />;
}

function LinkStatus() {
  const workspace = useWorkspace();
  const status = useStore(browserNewsOf(workspace).status);
  // The theme is sent on mounting and again only for another workspace. A failure is dropped
  // without a notice, as it concerns nothing but colours.
  useEffect(() => {
    // Greys of both themes, on pages of any colour.
    const theme = { thumb: '#80808080', thumbHover: '#808080cc' };
    void workspace.api.invoke('browser:setScrollbarTheme', theme).catch(() => undefined);
  }, [workspace]);
  if (!status) return null;
  const { url, left, bottom } = status;
  return createPortal(
    <p className="link-status cut" role="status" style={{ left, top: bottom }}>
      {url}
    </p>,
    document.body,
  );
}

/**
 * The first match wins, so the order matters: `ERR_SSL_CLIENT_AUTH_CERT_NEEDED` fits the last
 * three patterns and must meet `CLIENT_AUTH` first. Each text continues a sentence that begins
 * with the site.
 */
const NETWORK_REASONS: readonly (readonly [RegExp, string])[] = [
  [/NAME_NOT_RESOLVED/, 'was not found. Check how the address is spelled.'],
  [/CONNECTION_REFUSED/, 'refused the connection. Is its server running?'],
  [/INTERNET_DISCONNECTED/, 'cannot be reached, because this computer is offline.'],
  [/TIMED_OUT/, 'took too long to answer.'],
  [/CAPTIVE_PORTAL/, `is out of reach until you sign in to this network: ${FIND_SIGN_IN}.`],
  [/CLIENT_AUTH/, 'wants a certificate of yours, and got none that it accepts.'],
  [/CERT_/, 'could not prove who it is, so nothing was loaded.'],
  [/SSL_/, 'did not answer with a secure connection. Perhaps its address begins with http:// instead of https://.'],
];

function failureSentence({ kind, code, description }: BrowserLoadError, site: string): string {
  if (kind === 'crashed')
    return description === 'oom' ? 'This page ran out of memory and was stopped.' : 'This page stopped unexpectedly.';
  // Code 404 with "Not Found" reads "answered with 404 Not Found"; a description that already
  // contains the code does not get it twice.
  if (kind === 'http')
    return `${site} answered with ${description.includes(String(code)) ? '' : `${code} `}${description}, and sent no page.`;
  // When no pattern fits, the empty array lets the default reason apply. The raw description still
  // follows in brackets, so an unlisted error can be told apart.
  const [, reason = 'could not be opened.'] = NETWORK_REASONS.find(([pattern]) => pattern.test(description)) ?? [];
  return `${site} ${reason} (${description})`;
}
