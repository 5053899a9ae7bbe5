import { Search } from 'lucide-react';
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { Virtualizer } from 'virtua';
import { hasWords } from '../has-words.ts';
import { Frame, type FrameProps } from './frame.tsx';
import { Mark, type MarkName } from '../mark.tsx';
import { ContextMenu, type MenuEntry } from '../menu.tsx';
import { moveThroughItems } from '../move-through-items.ts';

/** Beyond so many lines only those in view are drawn. */
const MOST_DRAWN = 200;

export interface ListItem {
  id: string;
  name: string;
  mark?: MarkName | undefined;
  /** What the mark means here. */
  markLabel?: string | undefined;
  fact?: ReactNode;
  /** A second line. */
  under?: ReactNode;
  /** Below its words. */
  picture?: ReactNode;
  /** Dim, bold, or in full ink because something is wrong. */
  tone?: 'past' | 'fresh' | 'ended' | undefined;
  /** Other words that the search finds it by. */
  also?: string | undefined;
  menu?: () => readonly MenuEntry[];
}

export interface ListGroup {
  name?: string;
  fact?: ReactNode;
  /** A button at the right of its name. */
  action?: ReactNode;
  /** It stays without items, too: somebody made it. */
  stays?: boolean;
  items: readonly ListItem[];
}

interface Props extends FrameProps {
  /** What the items are: "Utilities". */
  label: string;
  /** A group without items is left out. */
  groups: readonly ListGroup[];
  chosen: string | null | undefined;
  onChoose: (id: string) => void;
  /** True looks through the items that are there; with a query of its own the page does the looking. */
  search?: boolean | { query: string; onQuery: (query: string) => void };
  /** A `Pick` beside the search. */
  filter?: ReactNode;
  /** Above the search: a `.toolbar` with tabs. */
  above?: ReactNode;
  /** Behind the last item: a `StateLine` while there is none, or the button that fetches more. */
  end?: ReactNode;
  /** At the foot of the pane, always in view. */
  below?: ReactNode;
}

/** Search and items in the pane, the chosen one in the sheet. */
export function List({ label, groups, chosen, onChoose, search, filter, above, end, below, ...frame }: Props) {
  const [typed, setTyped] = useState('');
  const scroller = useRef<HTMLDivElement>(null);
  const { query, onQuery } = typeof search === 'object' ? search : { query: typed, onQuery: setTyped };
  const wanted = search === true ? query.trim() : '';
  const shown = groups
    .map((group) => ({ ...group, items: group.items.filter((item) => hasWords(wordsOf(item), wanted)) }))
    .filter(({ items, stays }) => items.length > 0 || (stays && wanted === ''));
  const items = shown.flatMap((group) => group.items);
  const tabStop = items.find(({ id }) => id === chosen) ?? items[0];
  const lines = shown.flatMap((group) => [
    ...(group.name ? [<GroupName key={`group ${group.name}`} group={group} />] : []),
    ...group.items.map((item) => (
      <Line key={item.id} item={item} chosen={item.id === chosen} tabStop={item === tabStop} onChoose={onChoose} />
    )),
  ]);
  const fromSearch = (event: KeyboardEvent) => {
    if (event.altKey) return;
    if (event.key === 'Enter' && items[0]) onChoose(items[0].id);
    else if (event.key === 'ArrowDown') scroller.current?.querySelector<HTMLElement>('.item')?.focus();
    else if (event.key === 'Escape' && query) onQuery('');
    else return;
    event.preventDefault();
  };
  const pane = (
    <>
      {above}
      {(search || filter) && (
        <div className="search">
          {search && <Search className="i" />}
          {search && (
            <input
              aria-label={`Search ${label.toLowerCase()}`}
              placeholder="Search"
              value={query}
              onChange={(event) => onQuery(event.target.value)}
              onKeyDown={fromSearch}
            />
          )}
          {filter}
        </div>
      )}
      <div ref={scroller} className="scroll list" onKeyDown={moveThroughItems}>
        {lines.length > MOST_DRAWN ? <Virtualizer>{lines}</Virtualizer> : <div>{lines}</div>}
        {wanted && !items.length && <p className="none">Nothing is called that.</p>}
        {end && <div className="list-end">{end}</div>}
      </div>
      {below}
    </>
  );
  return <Frame {...frame} pane={pane} paneLabel={label} />;
}

const wordsOf = ({ name, under, also = '' }: ListItem): string =>
  `${name} ${typeof under === 'string' ? under : ''} ${also}`;

function GroupName({ group: { name, fact, action } }: { group: ListGroup }) {
  return (
    <div className="label">
      <h2>{name}</h2>
      {fact !== undefined && <span className="fact">{fact}</span>}
      <span className="push" />
      {action}
    </div>
  );
}

function Line({
  item: { id, name, mark, markLabel, fact, under, picture, tone, menu },
  chosen,
  tabStop,
  onChoose,
}: {
  item: ListItem;
  chosen: boolean;
  tabStop: boolean;
  onChoose: (id: string) => void;
}) {
  const line = (
    <button
      type="button"
      className={['item', under ? 'two' : 'row', !mark && 'bare', tone].filter(Boolean).join(' ')}
      title={name}
      aria-current={chosen || undefined}
      tabIndex={tabStop ? 0 : -1}
      onClick={() => onChoose(id)}
    >
      {mark && <Mark name={mark} {...(markLabel && { label: markLabel })} />}
      <span className="name">{name}</span>
      {fact !== undefined && <span className="fact">{fact}</span>}
      {under && <span className="under">{under}</span>}
      {picture && <span className="picture">{picture}</span>}
    </button>
  );
  return menu ? <ContextMenu entries={menu}>{line}</ContextMenu> : line;
}
