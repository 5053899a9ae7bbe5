/*
 * Draws the navigation part of a browser's toolbar and sends its actions to the main process. The
 * buttons follow the tab's live state, while the address field follows the row, with a local draft
 * laid over it as the user types. Submitting turns the text into an address and hands it to onGo,
 * so the owner decides which tab loads it.
 */
import { ArrowLeft, ArrowRight, Info, Lock, RotateCw, Search, X } from 'lucide-react';
import { useEffect, useRef, useState, type FormEvent, type MouseEvent } from 'react';
import { findBrowserSearchEngine } from '../../lib/browser/search-engines.ts';
import { addressForTyped } from '../../lib/browser/typed-address.ts';
import type { BrowserPageAction } from '../../lib/types/browser/browser.ts';
import type { Store } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { layersOf } from '../views/layers.ts';
import { Padlock } from './jar-controls.tsx';
import { menuPoint } from './menu-point.ts';
import { useTabState, type TabRow } from './tab-row.ts';

/**
 * Returns a function that does nothing without a row, so callers needn't check for one.
 */
export function usePageAction(row: TabRow | undefined): (action: BrowserPageAction) => void {
  const { api, notices } = useWorkspace();
  return (action) => void (row && notices.attempt(() => api.invoke('browser:runShortcut', row.tabId, action)));
}

interface PageControlsProps {
  row: TabRow | undefined;
  /** Each change takes the keyboard to the address. */
  addressWanted: Store<number>;
  /** The address of a page among the user's own files. */
  findPage?: (name: string) => Promise<string | null>;
  onGo: (url: string) => void;
}

/** Back, forward, reload and the address: the start of a browser's toolbar. */
export function PageControls(props: PageControlsProps) {
  const { row } = props;
  const { api, notices } = useWorkspace();
  const state = useTabState(row?.tabId);
  const run = usePageAction(row);
  const reloadLabel = state?.loading ? 'Stop' : 'Reload';
  // One button with two roles, chosen by the same loading flag as its label and icon.
  const reloadOrStop = (): void =>
    state?.loading ? void notices.attempt(() => api.invoke('browser:stop', state.tabId)) : run('reload');
  // Keeps the usual context menu away and opens the page's menu at the pointer instead. Without a
  // state there is no page to ask about, and nothing opens.
  const showPageMenu = (event: MouseEvent): void => {
    event.preventDefault();
    const at = menuPoint(event);
    if (state) void notices.attempt(() => api.invoke('browser:pageMenu', state.tabId, ...at));
  };
  // A tab without a state counts as 1, so no zoom is shown. Rounding hides fractions: 1.1 times
  // 100 is slightly more than 110 in floating point, and shows as 110.
  const zoom = Math.round((state?.zoomFactor ?? 1) * 100);
  return (
    <>
      <IconButton label="Back" icon={ArrowLeft} disabled={!state?.canGoBack} onClick={() => run('back')} />
      <IconButton label="Forward" icon={ArrowRight} disabled={!state?.canGoForward} onClick={() => run('forward')} />
      <IconButton
        label={reloadLabel}
        icon={state?.loading ? X : RotateCw}
        disabled={!state}
        onClick={reloadOrStop}
        onContextMenu={showPageMenu}
      />
      <Address {...props} />
      {zoom !== 100 && (
        <button type="button" className="quiet" title="Back to the actual size" onClick={() => run('zoomReset')}>
          {zoom} %
        </button>
      )}
    </>
  );
}

function Address({ row, addressWanted, findPage, onGo }: PageControlsProps) {
  const workspace = useWorkspace();
  const { settings, notices } = workspace;
  const field = useRef<HTMLInputElement>(null);
  // Remembers its tab, because this component stays when the front tab changes. Text typed for one
  // tab is not shown on another.
  const [draft, setDraft] = useState<{ tabId: string | undefined; text: string } | null>(null);
  const typed = draft && draft.tabId === row?.tabId ? draft.text : null;
  const url = URL.parse(row?.url ?? '');
  // Search while the user types or when there is no address that parses, a lock for https, and the
  // info sign for any other scheme.
  const Sign = typed !== null || !url ? Search : url.protocol === 'https:' ? Lock : Info;
  useEffect(() => addressWanted.subscribe(() => field.current?.select()), [addressWanted]);

  const submit = (event: FormEvent): void => {
    event.preventDefault();
    // Only null falls back to the row's address: submitting untouched text loads the same address
    // again, while a field that was emptied stays empty and goes nowhere.
    const text = typed ?? row?.url ?? '';
    if (text.trim() === '') return;
    const config = settings.config.get();
    layersOf(workspace).expectPage();
    const engine = findBrowserSearchEngine(config?.browserSearchEngine ?? '', config?.browserCustomSearchEngines);
    void notices.attempt(async () => {
      // A page among the user's files wins. Only when there is none, or no findPage, is the text
      // read as an address or a search.
      onGo((await findPage?.(text.trim())) ?? addressForTyped(text, engine));
      // The lookup takes time. If the user has typed on meanwhile, the draft is another object and
      // stays; if the lookup fails, this line isn't reached and the text is kept.
      setDraft((now) => (now === draft ? null : now));
    });
  };
  // While nothing is typed, a span repeats the address with its host in bold. It is hidden from
  // screen readers, as the field already holds the text. A path that is just "/" is left out, but
  // "/?q=1" is shown.
  return (
    <form className="field address" data-typed={typed !== null || undefined} onSubmit={submit}>
      <Padlock row={row}>
        <Sign className="i" />
      </Padlock>
      <input
        ref={field}
        aria-label="Address"
        placeholder="Enter an address, or search"
        spellCheck={false}
        value={typed ?? row?.url ?? ''}
        onChange={({ target }) => setDraft({ tabId: row?.tabId, text: target.value })}
        onFocus={({ target }) => target.select()}
        onKeyDown={(event) => {
          // Escape is taken only when there is a draft to drop, which brings the row's address
          // back. Otherwise the key passes on to whoever else listens.
          if (event.key !== 'Escape' || typed === null) return;
          event.preventDefault();
          setDraft(null);
        }}
      />
      {typed === null && url?.host && (
        <span className="cut" aria-hidden="true">
          <b>{url.host}</b>
          {(url.pathname + url.search + url.hash).replace(/^\/$/, '')}
        </span>
      )}
    </form>
  );
}
