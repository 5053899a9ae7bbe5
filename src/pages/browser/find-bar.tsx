/*
 * Shows the find bar over a tab's page and runs its searches in the main process. The text lives
 * in the shared finding store, so wantFind can open the bar from outside and typing writes back to
 * the same place. Effects turn changes of text, case or loading into searches, and results come
 * back as events. Setting the store to null closes the bar.
 */
import { CaseSensitive, ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { BrowserFindResult } from '../../lib/types/browser/browser-windows.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { layersOf } from '../views/layers.ts';
import { browserNewsOf, type Finding } from './browser-news.ts';

/**
 * The store holds one finding for all tabs, so the bar shows only on the tab that it names.
 * Another tab's bar unmounts, which ends its search.
 */
export function FindBar({ tabId }: { tabId: string }) {
  const { finding } = browserNewsOf(useWorkspace());
  const own = useSelected(finding, (now) => (now?.tabId === tabId ? now : null));
  return own && <OpenFindBar finding={own} />;
}

function OpenFindBar({ finding: { tabId, text, wishes } }: { finding: Finding }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const { finding, states } = browserNewsOf(workspace);
  const isLoading = useSelected(states, (all) => all.get(tabId)?.loading === true);
  // The text last sent to the page. It is a ref because a change of it needs no rendering.
  const searched = useRef('');
  const field = useRef<HTMLInputElement>(null);
  const [matchCase, setMatchCase] = useState(false);
  const [result, setResult] = useState<BrowserFindResult | null>(null);
  // A result counts only for the present tab and text: one for "ca" that arrives when the field
  // says "cat" is not shown.
  const found = result?.tabId === tabId && result.text === text ? result : null;

  useEffect(() => api.on('browser:findResult', setResult), [api]);
  // Typing hands the same number of wishes on, so only a new wish selects the text, even while the
  // bar is already open.
  useEffect(() => field.current?.select(), [wishes]);
  useEffect(() => {
    // The page that comes is searched once it is there.
    if (isLoading && searched.current === text) return;
    // New text is sent at once, even during a load. Text already sent waits: when loading ends,
    // isLoading changes, the effect runs again and the new page is searched from the start.
    searched.current = text;
    void notices.attempt(() => api.invoke('browser:find', tabId, { text, matchCase, forward: true, findNext: false }));
  }, [api, notices, tabId, text, matchCase, isLoading]);
  // An effect of its own, without text in its dependencies: as a cleanup of the search above it
  // would stop the find at every letter.
  useEffect(
    () => () => void notices.attempt(() => api.invoke('browser:stopFind', tabId, 'keepSelection')),
    [api, notices, tabId],
  );

  // With findNext the current search moves on to its next or previous match instead of starting
  // over.
  const step = (forward: boolean): void =>
    void notices.attempt(() => api.invoke('browser:find', tabId, { text, matchCase, forward, findNext: true }));
  // The place is looked up from the field, so this has to come before the store is emptied and the
  // bar goes.
  const close = (): void => {
    const place = field.current?.closest('.tab-page')?.querySelector('.view-place');
    if (place) layersOf(workspace).enter(place);
    finding.set(null);
  };
  // Enter steps only from the field, so that on a button it still presses that button. Escape
  // closes from anywhere in the bar, and other keys pass through.
  const onKeyDown = (event: KeyboardEvent): void => {
    const steps = event.key === 'Enter' && event.target === field.current;
    if (!steps && event.key !== 'Escape') return;
    event.preventDefault();
    if (steps) step(!event.shiftKey);
    else close();
  };
  return (
    <search className="toolbar find-bar" onKeyDown={onKeyDown}>
      <input
        ref={field}
        className="field"
        aria-label="Find in the page"
        placeholder="Find in the page"
        spellCheck={false}
        maxLength={1_000}
        value={text}
        onChange={({ target }) => finding.set({ tabId, wishes, text: target.value })}
      />
      <span className="fact" role="status">
        {found && (found.matches > 0 ? `${found.activeMatchOrdinal} of ${found.matches}` : !isLoading && 'Not found')}
      </span>
      <span className="push" />
      <IconButton
        label="Match case"
        icon={CaseSensitive}
        aria-pressed={matchCase}
        onClick={() => setMatchCase(!matchCase)}
      />
      <IconButton label="Previous match" icon={ChevronUp} disabled={text === ''} onClick={() => step(false)} />
      <IconButton label="Next match" icon={ChevronDown} disabled={text === ''} onClick={() => step(true)} />
      <IconButton label="Stop finding" icon={X} onClick={close} />
    </search>
  );
}
