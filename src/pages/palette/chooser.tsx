/*
 * Draws a modal search field with a list of hits, and leaves the searching to its caller, which
 * owns the query and passes the hits in. The pick is remembered by id, so it survives a list that
 * changes under it. Long lists are drawn in part and grow with scrolling or with the pick. Running
 * a hit closes the list first, and the keyboard goes back to where it was if nothing else has
 * taken it.
 */
import { Search } from 'lucide-react';
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode, type UIEvent } from 'react';
import { flushSync } from 'react-dom';
import { useWorkspace } from '../state/workspace.ts';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { dropSecondClick, isSecondClick } from '../ui/second-click.ts';
import { followKeyboard } from '../window/focus-after-work.ts';
import { highlight } from './matching.tsx';

/** More than any window shows. Every project has a dozen commands. */
const DRAWN_AT_ONCE = 100;

export interface Hit {
  /**
   * Serves as React key, as DOM id for aria-activedescendant and as the memory of the pick, so it
   * must be unique in the list and stay the same while the hits change.
   */
  id: string;
  /** Stands above the first of its kind. */
  group: string;
  title: string;
  where?: ReactNode;
  /** Words around the place that was found. */
  excerpt?: string;
  mark?: MarkName;
  keys?: string;
  /** Not taken by an Enter that was meant for something else. */
  byHand?: boolean;
  run: () => void;
}

interface Props {
  label: string;
  placeholder: string;
  /** Said when nothing fits. */
  nothing: string;
  /** Why more may fit than is listed. */
  failure?: string;
  query: string;
  onQuery: (query: string) => void;
  hits: readonly Hit[];
  /** What Enter does. */
  does?: string;
  onClose: () => void;
}

/** One field in front of everything, and what fits to it below. */
export function Chooser({
  label,
  placeholder,
  nothing,
  failure,
  query,
  onQuery,
  hits,
  does = 'goes there',
  onClose,
}: Props) {
  const [picked, setPicked] = useState<string | null>(null);
  const [reached, setReached] = useState(DRAWN_AT_ONCE);
  const list = useRef<HTMLUListElement>(null);
  const { composer } = useWorkspace();
  // useRef keeps the value of the first render, when the field isn't mounted yet, so this is the
  // element that had the keyboard before.
  const cameFrom = useRef(document.activeElement);
  const at = hits.findIndex(({ id }) => id === picked);
  // Without a valid pick, the first hit not marked byHand is chosen. If all are marked, chosen is
  // -1: Enter does nothing and an arrow must choose first.
  const chosen = at < 0 ? hits.findIndex(({ byHand }) => !byHand) : at;
  // More may join above it while somebody reaches for Enter.
  const kept = hits[chosen]?.id ?? null;
  // Setting state while rendering settles in one more pass, since kept then equals picked. If 'b'
  // is picked at 1 and two hits join above it, it is found at 3 and stays chosen.
  if (kept !== picked) setPicked(kept);

  // The chosen row must exist to be scrolled to. With 500 hits, PageDown chooses 499 and all 500
  // are drawn.
  const drawn = hits.slice(0, Math.max(reached, chosen + 1));
  const onScroll = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent) => {
    // The blank item at the end stands for the rows not drawn, so the scrolled share gives a place
    // among all hits. With 1000 hits and the lower edge at a tenth, seen is 100, and 150 exceeds
    // the reached 100, so 200 are drawn next.
    const seen = Math.ceil(((scrollTop + clientHeight) / scrollHeight) * hits.length);
    if (seen + DRAWN_AT_ONCE / 2 > reached) setReached(seen + DRAWN_AT_ONCE);
  };

  useEffect(() => {
    list.current?.querySelector('[aria-selected]')?.scrollIntoView({ block: 'nearest' });
  }, [chosen]);
  useEffect(
    () => () => {
      const { body, activeElement } = document;
      // If something else already holds the keyboard, it is left there. The body has it when the
      // focused field was removed.
      if (activeElement !== body) return;
      if (cameFrom.current instanceof HTMLElement && cameFrom.current !== body) cameFrom.current.focus();
      else composer.current?.focus();
    },
    [composer],
  );

  const run = (hit: Hit | undefined) => {
    if (!hit) return;
    // What opens next gives the keyboard back to where it was before this list.
    flushSync(onClose);
    followKeyboard();
    hit.run();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Arrows wrap around: of 5 hits, down from 4 gives 0 and up from 0 gives 4. From -1, down
    // gives 0 and up gives 4. An empty list gives NaN, which the check of hits.length below keeps
    // out.
    const next = {
      ArrowDown: (chosen + 1) % hits.length,
      ArrowUp: (Math.max(chosen, 0) - 1 + hits.length) % hits.length,
      PageDown: hits.length - 1,
      PageUp: 0,
    }[event.key];
    // Tab is swallowed so that the keyboard stays in the field. Keys not named here return before
    // preventDefault, so typing still works.
    if (event.key === 'Enter') run(hits[chosen]);
    else if (event.key === 'Escape') onClose();
    else if (event.key === 'Tab') event.preventDefault();
    else if (next !== undefined && hits.length) setPicked(hits[next]?.id ?? null);
    else return;
    event.preventDefault();
  };

  return (
    <div
      className="over"
      onMouseDown={(event) => {
        // Presses inside the dialog bubble up to here as well, but their target is another
        // element.
        if (event.target === event.currentTarget && !isSecondClick(event)) onClose();
      }}
      onClickCapture={dropSecondClick}
    >
      <section
        className="palette"
        role="dialog"
        aria-modal="true"
        aria-label={label}
        onBlur={({ relatedTarget }) => {
          // Keys of the window may lead behind it, where nobody sees what is typed. A notice stands in front.
          if (relatedTarget && !relatedTarget.closest('.palette, .notices')) onClose();
        }}
      >
        <label>
          <Search className="i" />
          <input
            autoFocus
            value={query}
            onChange={(event) => {
              onQuery(event.target.value);
              // Without this, an earlier pick that also fits the new query would stay chosen
              // instead of its first hit.
              setPicked(null);
            }}
            onKeyDown={onKeyDown}
            placeholder={placeholder}
            role="combobox"
            aria-expanded="true"
            aria-controls="hits"
            aria-activedescendant={hits[chosen]?.id}
            aria-label={label}
          />
          <kbd>Esc</kbd>
        </label>
        <ul ref={list} id="hits" role="listbox" aria-label="Found" onScroll={onScroll}>
          {lines(drawn, chosen, query.trim(), run)}
          {drawn.length < hits.length && (
            <li role="presentation" style={{ height: `calc(var(--line-2) * ${hits.length - drawn.length})` }} />
          )}
        </ul>
        {(!hits.length || failure) && (
          <p className="none" role="status">
            {[!hits.length && nothing, failure].filter(Boolean).join(' ')}
          </p>
        )}
        {hits.length > 0 && (
          <footer role="status">
            <span>{chosen < 0 ? '↓ chooses one of them' : `Enter ${does}`}</span>
          </footer>
        )}
      </section>
    </div>
  );
}

/**
 * Hits of one group must stand together. Groups A, A, B give two headings, but A, B, A would draw
 * A twice under the same key.
 */
function lines(hits: readonly Hit[], chosen: number, query: string, run: (hit: Hit) => void): ReactNode[] {
  return hits.flatMap((hit, index) => [
    hit.group !== hits[index - 1]?.group && (
      <li key={hit.group} className="group" role="presentation">
        {hit.group}
      </li>
    ),
    <li
      key={hit.id}
      id={hit.id}
      className="hit"
      role="option"
      aria-selected={index === chosen || undefined}
      onClick={() => run(hit)}
    >
      {hit.mark ? <Mark name={hit.mark} /> : <span className="m" />}
      <span className="cut">{highlight(hit.title, query)}</span>
      <span className="where">
        {hit.where}
        {hit.excerpt && <span className="excerpt">{highlight(hit.excerpt, query)}</span>}
      </span>
      {hit.keys && <kbd>{hit.keys}</kbd>}
    </li>,
  ]);
}
