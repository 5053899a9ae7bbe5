/*
 * Gives CodeMirror's search a panel drawn by React, and queries that take words as they were
 * typed. The editor's state holds the query and the selection; the bar itself keeps just whether
 * its replace row is open. Typing in a field dispatches a new WordQuery, the editor updates the
 * panel, and the panel draws the bar from the new state. A plain query from elsewhere is turned
 * into a WordQuery by the transaction filter, so that counting and replacing follow the same
 * rules.
 */
import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  search,
  SearchQuery,
  setSearchQuery,
} from '@codemirror/search';
import { EditorState, type Text } from '@codemirror/state';
import { EditorView, runScopeHandlers, type Panel } from '@codemirror/view';
import { ArrowDown, ArrowUp, ChevronRight, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import { createRoot } from 'react-dom/client';
import { hasQuotationMarks, patternOf } from '../../lib/search/quotation-marks.ts';
import { IconButton } from '../ui/icon-button.tsx';

/**
 * The matches are walked again whenever the query or the text changes, so the walk ends at this
 * many.
 */
const MOST_COUNTED = 1_000;

/** Finds and replaces inside an editor's text, in a bar that floats over it. */
export const findBar = [
  search({ literal: true, createPanel }),
  // Selected words that are looked for would pass for a pattern where the words before them were one.
  EditorState.transactionFilter.of((change) => {
    // A second effect is added behind the given one, and the later one holds. The bar's own
    // queries pass untouched. Of a plain query just the words and the replacement are taken over,
    // not its other options.
    const query: unknown = change.effects.find((effect) => effect.is(setSearchQuery))?.value;
    if (!(query instanceof SearchQuery) || query instanceof WordQuery) return change;
    return [change, { effects: setSearchQuery.of(new WordQuery(query.search, query.replace)) }];
  }),
];

/** The editor takes them for plain ones: the 2 of m², ½ and ①, the o of nº. Whoever replaces a 2 means none of them. */
const raisedIn = (text: string): string => text.replace(/[^\p{No}ªº™℠]+/gu, '');

/** Finds words, and puts others there, as somebody typed them. */
class WordQuery extends SearchQuery {
  /**
   * The typed forms, for the bar to show: search and replace may hold a pattern and doubled signs
   * instead.
   */
  readonly words: string;
  readonly replacement: string;

  constructor(words: string, replacement: string) {
    // Words with quotation marks are searched as a pattern, and there a $ in the replacement has a
    // meaning. Doubled it stands for itself: 5$ is handed over as 5$$ and written as 5$.
    super(
      hasQuotationMarks(words)
        ? { search: patternOf(words), replace: replacement.replaceAll('$', '$$$$'), literal: true, regexp: true }
        : {
            search: words,
            replace: replacement,
            literal: true,
            // For 2, a found ² has a raised sign that the words lack, and is refused; for ², a
            // plain 2 is refused the same way.
            test: (found) => raisedIn(found) === raisedIn(words),
          },
    );
    this.words = words;
    this.replacement = replacement;
  }
}

function createPanel(view: EditorView): Panel {
  const dom = document.createElement('div');
  const root = createRoot(dom);
  const draw = (state: EditorState) => root.render(<FindBar view={view} state={state} />);
  draw(view.state);
  // The editor may end while the page is being drawn.
  return { dom, top: true, update: ({ state }) => draw(state), destroy: () => setTimeout(() => root.unmount()) };
}

function FindBar({ view, state }: { view: EditorView; state: EditorState }) {
  const query = getSearchQuery(state);
  const { words, replacement } =
    query instanceof WordQuery ? query : { words: query.search, replacement: query.replace };
  const field = useRef<HTMLInputElement>(null);
  const [replacing, setReplacing] = useState(false);
  const {
    doc,
    selection: {
      main: { from, to },
    },
  } = state;
  // Moving the cursor changes neither, so it costs no new walk.
  const matches = useMemo(() => matchesOf(query, doc), [query, doc]);
  // Counted from 1: the third match has index 2 and gives 3. A selection that is no match gives 0.
  const active = matches.findIndex((match) => match.from === from && match.to === to) + 1;
  useEffect(() => field.current?.select(), []);

  const change = (wanted: string, by: string) => {
    const next = new WordQuery(wanted, by);
    // Typing a replacement leaves the selection where it is; only other words move it.
    const nearest = wanted !== words && next.valid ? nearestMatch(next, state) : undefined;
    view.dispatch({
      effects: setSearchQuery.of(next),
      ...(nearest && { selection: { anchor: nearest.from, head: nearest.to }, scrollIntoView: true }),
    });
  };
  const keys = (event: KeyboardEvent) => {
    // A key that a binding for the search panel takes goes no further; the others keep their usual
    // effect in the field.
    if (!runScopeHandlers(view, event.nativeEvent, 'search-panel')) return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div className="find-bar" role="search" aria-label="Find in file" onKeyDown={keys}>
      {!state.readOnly && (
        <IconButton
          label="Replace"
          icon={ChevronRight}
          aria-expanded={replacing}
          onClick={() => setReplacing(!replacing)}
        />
      )}
      <input
        ref={field}
        className="field"
        main-field="true"
        placeholder="Find"
        aria-label="Find"
        value={words}
        onChange={(event) => change(event.target.value, replacement)}
        onKeyDown={(event) => {
          if (event.key === 'Enter') (event.shiftKey ? findPrevious : findNext)(view);
        }}
      />
      <span className="fact" role="status">
        {words && countOf(matches.length, active)}
      </span>
      <IconButton label="Previous match" icon={ArrowUp} onClick={() => findPrevious(view)} />
      <IconButton label="Next match" icon={ArrowDown} onClick={() => findNext(view)} />
      <IconButton label="Close the search" icon={X} onClick={() => closeSearchPanel(view)} />
      {replacing && !state.readOnly && (
        <div className="replace">
          <input
            autoFocus
            className="field"
            placeholder="Replace with"
            aria-label="Replace with"
            value={replacement}
            onChange={(event) => change(words, event.target.value)}
            onKeyDown={(event) => {
              if (event.key === 'Enter') replaceNext(view);
            }}
          />
          <button type="button" className="quiet" onClick={() => replaceNext(view)}>
            Replace
          </button>
          <button type="button" className="quiet" onClick={() => replaceAll(view)}>
            Replace all
          </button>
        </div>
      )}
    </div>
  );
}

interface Match {
  from: number;
  to: number;
}

function matchesOf(query: SearchQuery, text: Text): Match[] {
  const matches: Match[] = [];
  if (!query.valid) return matches;
  const cursor = query.getCursor(text);
  for (let next = cursor.next(); !next.done && matches.length < MOST_COUNTED; next = cursor.next())
    matches.push({ ...next.value });
  return matches;
}

/** From the cursor on, else from the start. */
function nearestMatch(query: SearchQuery, state: EditorState): Match | undefined {
  // Starts where the selection begins, not where it ends, so that a match stays put while it is
  // typed: with fo selected at 10, foo is looked for from 10 on.
  const behind = query.getCursor(state, state.selection.main.from).next();
  const found = behind.done ? query.getCursor(state).next() : behind;
  return found.done ? undefined : found.value;
}

/**
 * With 12 matches and the third selected it reads 3 of 12, with none selected 12. Beyond the
 * counted ones active is 0, which leaves 1000+ alone.
 */
function countOf(count: number, active: number): string {
  if (count === 0) return 'Nothing found';
  const all = count === MOST_COUNTED ? `${MOST_COUNTED}+` : String(count);
  return active ? `${active} of ${all}` : all;
}
