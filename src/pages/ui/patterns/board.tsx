/*
 * Draws tiles in named groups, as sections or, once a tile names others it waits for, as a grid of
 * columns with lines. Tiles prepares the menus, the tab stop and the drop handlers, and both
 * layouts get their tiles from the same tilesOf. In a graph rowsOf gives the rows, and Lines then
 * measures the drawn buttons, which it finds by data-tile, as the arrow keys and the drop code do.
 * Nothing here reorders the groups: a move is reported through onMove and shows once new groups
 * come in.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type DragEvent, type KeyboardEvent, type ReactNode } from 'react';
import { rowsOf } from './board-rows.ts';
import { Frame, type FrameProps } from './frame.tsx';
import { Mark, type MarkName } from '../mark.tsx';
import { ContextMenu, type MenuEntry } from '../menu.tsx';
import './board.css';

export interface BoardTile {
  id: string;
  name: string;
  mark?: MarkName;
  /** Two facts below the name. */
  facts?: readonly [left: ReactNode, right?: ReactNode];
  /** A picture of it, above the name. */
  thumb?: ReactNode;
  /** The tiles that it waits for. */
  after?: readonly string[];
  /**
   * Goes into the class of the button as it is, so the stylesheet has to know these words.
   */
  tone?: 'past' | 'later' | undefined;
  menu?: () => readonly MenuEntry[];
}

export interface BoardGroup {
  id: string;
  name: string;
  /**
   * Compared with undefined when it is drawn, so a fact of 0 still shows.
   */
  fact?: ReactNode;
  /** A second line; in a graph below the name, otherwise at its right. */
  under?: ReactNode;
  tiles: readonly BoardTile[];
  /** Its tiles can be folded away. */
  folding?: { folded: boolean; onFold: (folded: boolean) => void };
}

/** Right before or after another tile. */
export interface TilePlace {
  /**
   * The id of the tile that was under the pointer, not of the one that is moved.
   */
  beside: string;
  after: boolean;
}

export interface TilesProps {
  title?: string | undefined;
  lead?: ReactNode;
  /** What the tiles are: "Tasks". */
  label: string;
  groups: readonly BoardGroup[];
  chosen: string | null | undefined;
  onChoose: (id: string) => void;
  /** Gives a tile another group, by hand or from its menu. */
  onMove?: ((tile: string, group: string, place?: TilePlace) => void) | undefined;
  /** Within a group, too, tiles stand as the person puts them. */
  isOrdered?: boolean;
}

/** Tiles in named groups, on a page of their own. */
export function Board({ title, lead, label, groups, chosen, onChoose, onMove, ...frame }: TilesProps & FrameProps) {
  return (
    <Frame about={chosen} {...frame}>
      <Tiles {...{ title, lead, label, groups, chosen, onChoose, onMove }} />
    </Frame>
  );
}

/** Tiles in named groups. Where one waits for another the groups are columns with lines between them. */
export function Tiles({ title, lead, label, groups, chosen, onChoose, onMove, isOrdered = false }: TilesProps) {
  // An empty list counts as well: a single tile with after set to [] turns the whole board into a
  // graph.
  const isGraph = groups.some(({ tiles }) => tiles.some(({ after }) => after));
  const menuOf = (tile: BoardTile, group: BoardGroup): (() => readonly MenuEntry[]) | undefined => {
    // Without onMove, or with one group alone, there is nowhere to move to. A tile that has no
    // menu of its own either then gets undefined and is drawn without a context menu.
    const others = onMove ? groups.filter((each) => each !== group) : [];
    if (!tile.menu && !others.length) return undefined;
    // The entries are put together when this is called. A move from the menu names only the group,
    // so onMove gets no place, unlike a drop on an ordered tile.
    return () => [
      ...(tile.menu?.() ?? []),
      ...(others.length
        ? [
            {
              label: 'Move to',
              entries: others.map(({ id, name }, key) => ({ label: name, key, run: () => onMove?.(tile.id, id) })),
            },
          ]
        : []),
    ];
  };
  const { place, takes } = useTakes(onMove, isOrdered);
  const all = groups.flatMap(({ tiles }) => tiles);
  // One tile of the board is reached with Tab, the chosen one or else the first; the arrow keys
  // lead on from there. The comparison further down is by object, so it has to come from the same
  // groups that are drawn.
  const tabStop = all.find(({ id }) => id === chosen) ?? all[0];
  const tilesOf = (group: BoardGroup, style: (tile: BoardTile) => React.CSSProperties | undefined) =>
    group.tiles.map((tile) => (
      <Tile
        key={tile.id}
        tile={tile}
        style={style(tile)}
        isCurrent={tile.id === chosen}
        isTabStop={tile === tabStop}
        isMovable={Boolean(onMove)}
        takes={place?.beside === tile.id ? (place.after ? 'after' : 'before') : undefined}
        menu={menuOf(tile, group)}
        onChoose={onChoose}
      />
    ));
  return (
    <div className="scroll">
      <div className="board" role="group" aria-label={label} onKeyDown={moveThroughTiles}>
        {title && <h2>{title}</h2>}
        {lead && <div className="lead">{lead}</div>}
        {isGraph ? (
          <Graph groups={groups} chosen={chosen} tilesOf={tilesOf} takes={takes} />
        ) : (
          groups.map((group) => (
            <section key={group.id} aria-label={group.name} {...takes(group.id)}>
              <div className="label">
                {group.folding && <Fold name={group.name} {...group.folding} />}
                <h3>{group.name}</h3>
                {group.fact !== undefined && <span className="fact">{group.fact}</span>}
                <span className="push" />
                {group.under}
              </div>
              {!group.folding?.folded && <div className="tiles">{tilesOf(group, () => undefined)}</div>}
            </section>
          ))
        )}
      </div>
    </div>
  );
}

/**
 * Holds no state: it reports the opposite of what it was given and turns only when the owner
 * passes the new value back. The label stays the name of the group, as aria-expanded tells the
 * rest.
 */
function Fold({ name, folded, onFold }: { name: string } & NonNullable<BoardGroup['folding']>) {
  const Sign = folded ? ChevronRight : ChevronDown;
  return (
    <button
      type="button"
      className="icon small"
      aria-label={name}
      aria-expanded={!folded}
      onClick={() => onFold(!folded)}
    >
      <Sign className="i" />
    </button>
  );
}

function Graph({
  groups,
  chosen,
  tilesOf,
  takes,
}: {
  groups: readonly BoardGroup[];
  chosen: string | null | undefined;
  tilesOf: (group: BoardGroup, style: (tile: BoardTile) => React.CSSProperties) => ReactNode[];
  takes: (group: string) => object | undefined;
}) {
  const graph = useRef<HTMLDivElement>(null);
  // The columns go in from left to right, and rowsOf knows the rows only of columns it has already
  // placed. A tile that waits for one further right is therefore not drawn towards it.
  const rows = rowsOf(groups.map(({ tiles }) => tiles));
  const style: React.CSSProperties & Record<`--${string}`, number> = { '--columns': groups.length };
  // Headers and tiles are children of one grid. Grid rows count from 1 and the first is left to
  // the headers, so row 0 becomes grid row 2 and row 3 becomes 5. The drop handlers are spread on
  // the header alone, which makes it the target of its column.
  return (
    <div ref={graph} className="graph" style={style}>
      <Lines graph={graph} groups={groups} chosen={chosen} />
      {groups.flatMap((group, column) => [
        <header key={group.id} style={{ gridColumn: column + 1 }} {...takes(group.id)}>
          <div>
            <h3 title={group.name}>{group.name}</h3>
            {group.fact !== undefined && <span className="fact">{group.fact}</span>}
          </div>
          <p className="fact">{group.under}</p>
        </header>,
        ...tilesOf(group, ({ id }) => ({ gridColumn: column + 1, gridRow: (rows.get(id) ?? 0) + 2 })),
      ])}
    </div>
  );
}

/**
 * How far, in pixels, the control points of a curve lie from its ends. Twice this is also the gap
 * up to which two tiles of one column are joined by a straight line.
 */
const BOW = 32;
/** Between tiles of one column. */
const SIDE_BOW = 20;

function Lines({
  graph,
  groups,
  chosen,
}: {
  graph: React.RefObject<HTMLDivElement | null>;
  groups: readonly BoardGroup[];
  chosen: string | null | undefined;
}) {
  const [paths, setPaths] = useState<readonly { key: string; d: string; isNear: boolean }[]>([]);
  // The lines depend on where the browser has put the tiles, so they are measured after layout and
  // set before the page is painted. Setting the paths renders only this component, which leaves
  // groups as it was and does not start the effect again.
  useLayoutEffect(() => {
    const root = graph.current;
    if (!root) return undefined;
    const draw = () => {
      // Looked up afresh at each drawing, since the buttons may have been replaced since the last
      // one.
      const tiles = new Map(
        [...root.querySelectorAll<HTMLElement>('[data-tile]')].map((tile) => [tile.dataset.tile, tile]),
      );
      const lines = groups.flatMap(({ tiles: here }) =>
        here.flatMap(({ id, after = [] }) =>
          after.flatMap((before) => {
            // An id in after that has no tile on the board gets no line.
            const [from, to] = [tiles.get(before), tiles.get(id)];
            if (!from || !to) return [];
            return [{ key: `${before} ${id}`, d: lineBetween(from, to), isNear: id === chosen || before === chosen }];
          }),
        ),
      );
      // The lines of the chosen tile lie above the others.
      setPaths(lines.toSorted((a, b) => Number(a.isNear) - Number(b.isNear)));
    };
    // Draws at once for the new groups or choice, which need not change the size of the graph; the
    // observer covers later changes of its size.
    draw();
    const observer = new ResizeObserver(draw);
    observer.observe(root);
    return () => observer.disconnect();
  }, [graph, groups, chosen]);
  return (
    <svg aria-hidden="true">
      {paths.map(({ key, d, isNear }) => (
        <path key={key} d={d} className={isNear ? 'near' : undefined} />
      ))}
    </svg>
  );
}

/**
 * Works with offsets, which do not change when the board is scrolled.
 */
function lineBetween(from: HTMLElement, to: HTMLElement): string {
  const middle = (tile: HTMLElement) => tile.offsetTop + tile.offsetHeight / 2;
  if (from.offsetLeft === to.offsetLeft) {
    const [x, y1, y2] = [from.offsetLeft, middle(from), middle(to)];
    // With a tile at top 100 and 40 high, one at top 180 leaves a gap of 40, below 64, and gets a
    // straight line from 140 to 180. One at top 240 leaves 100, and the line bows out at the left
    // from middle 120 to middle 260, past whatever stands between.
    const isNext = to.offsetTop - from.offsetTop - from.offsetHeight < BOW * 2;
    if (isNext) return `M${x + 18} ${from.offsetTop + from.offsetHeight}V${to.offsetTop}`;
    return `M${x} ${y1}C${x - SIDE_BOW} ${y1} ${x - SIDE_BOW} ${y2} ${x} ${y2}`;
  }
  // From the right edge of one to the left edge of the other. The control points keep the height
  // of their ends, so the line leaves and arrives level.
  const [x1, y1, x2, y2] = [from.offsetLeft + from.offsetWidth, middle(from), to.offsetLeft, middle(to)];
  return `M${x1} ${y1}C${x1 + BOW} ${y1} ${x2 - BOW} ${y2} ${x2} ${y2}`;
}

function Tile({
  tile: { id, name, mark, facts, thumb, tone },
  style,
  isCurrent,
  isTabStop,
  isMovable,
  takes,
  menu,
  onChoose,
}: {
  tile: BoardTile;
  style: React.CSSProperties | undefined;
  isCurrent: boolean;
  isTabStop: boolean;
  isMovable: boolean;
  /** On which side of it a dragged tile would come to stand. */
  takes: 'before' | 'after' | undefined;
  menu: (() => readonly MenuEntry[]) | undefined;
  onChoose: (id: string) => void;
}) {
  // A tile without a picture puts an empty span where the mark is missing, so that the name stays
  // in its place.
  const shape = mark && <Mark name={mark} />;
  // The class does more than style: placeOf tells by .tile whether neighbours stand side by side
  // or below each other. Likewise data-tile has to stay on this button, where drawing, dragging
  // and the arrow keys look for it.
  const tile = (
    <button
      type="button"
      className={[thumb ? 'tile' : 'node', tone].filter(Boolean).join(' ')}
      data-tile={id}
      data-takes={takes}
      style={style}
      title={name}
      aria-current={isCurrent || undefined}
      tabIndex={isTabStop ? 0 : -1}
      draggable={isMovable}
      onDragStart={(event) => event.dataTransfer.setData(TILE, id)}
      onClick={() => onChoose(id)}
    >
      {thumb ? (
        <>
          <span className="thumb">{thumb}</span>
          <span className="called">
            {shape}
            <span className="name">{name}</span>
            {facts?.[0] && <span className="fact">{facts[0]}</span>}
          </span>
        </>
      ) : (
        <>
          {shape ?? <span className="m" />}
          <span className="name">{name}</span>
          <span className="fact">
            <span className="cut">{facts?.[0]}</span>
            <span>{facts?.[1]}</span>
          </span>
        </>
      )}
    </button>
  );
  return menu ? <ContextMenu entries={menu}>{tile}</ContextMenu> : tile;
}

/**
 * While something is dragged over the page, only the types of its data can be read and not the
 * data. A type of its own is what tells a tile from a dragged file or text.
 */
const TILE = 'application/x-tile';

/** What makes a group take tiles that are dropped on it. Ordered ones come where they are dropped. */
function useTakes(onMove: TilesProps['onMove'], isOrdered: boolean) {
  // One state for all groups, so entering another group takes the sign off the one before.
  const [over, setOver] = useState<{ group: string; place: TilePlace | undefined } | null>(null);
  const placeOf = (event: DragEvent): TilePlace | undefined => {
    // Gives no place unless the board is ordered and the pointer is on a tile; the drop then
    // counts for the group as a whole.
    const tile = isOrdered && event.target instanceof Element && event.target.closest<HTMLElement>('[data-tile]');
    if (!tile) return undefined;
    // The middle decides: on a picture from 100 to 180 across, a pointer at 150 lies past 140 and
    // means after.
    const { left, top, width, height } = tile.getBoundingClientRect();
    // Pictures stand beside each other, lines below each other.
    const after = tile.matches('.tile') ? event.clientX > left + width / 2 : event.clientY > top + height / 2;
    return { beside: tile.dataset.tile ?? '', after };
  };
  // Without onMove this is undefined, and spreading it adds no handlers. The group itself is
  // marked only while there is no place; otherwise the tile at that place carries the sign.
  const takes = (group: string) =>
    onMove && {
      'data-takes': (over?.group === group && !over.place) || undefined,
      onDragOver: (event: DragEvent) => {
        if (!event.dataTransfer.types.includes(TILE)) return;
        // Tells the browser that a drop is allowed here; without it no drop event would come.
        event.preventDefault();
        const place = placeOf(event);
        // This event keeps firing while the pointer rests, so the state is set only when the
        // group, the tile or the side has changed.
        const isSame =
          over?.group === group && over.place?.beside === place?.beside && over.place?.after === place?.after;
        if (!isSame) setOver({ group, place });
      },
      onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
        // The event also comes up from children when the pointer passes between them. Only leaving
        // the group itself clears the sign.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(null);
      },
      onDrop: (event: DragEvent) => {
        // No leave event follows a drop, so the sign has to be cleared here.
        setOver(null);
        const tile = event.dataTransfer.getData(TILE);
        if (!tile) return;
        event.preventDefault();
        // The place is taken from the drop itself and not from the state. A drop on the group that
        // the tile already stands in is reported too.
        onMove(tile, group, placeOf(event));
      },
    };
  return { place: over?.place, takes };
}

/**
 * Steps in screen coordinates, where y grows downwards.
 */
const DIRECTIONS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** To the nearest tile in the direction of the arrow, where straight ahead counts as nearer. */
function moveThroughTiles(event: KeyboardEvent<HTMLElement>): void {
  const direction = DIRECTIONS[event.key];
  const from = event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[data-tile]') : null;
  // Keys pressed outside a tile, such as on the fold button, keep their usual effect, as do arrows
  // with Alt, Ctrl or Meta.
  if (!direction || !from || event.altKey || event.ctrlKey || event.metaKey) return;
  // Keeps the arrows from scrolling the board, even where no tile lies further that way.
  event.preventDefault();
  const centre = (tile: HTMLElement): [number, number] => {
    const { left, top, width, height } = tile.getBoundingClientRect();
    return [left + width / 2, top + height / 2];
  };
  const [x, y] = centre(from);
  const [dx, dy] = direction;
  const [nearest] = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-tile]')]
    .map((tile) => {
      const [left, top] = centre(tile);
      // Ahead is the way along the arrow, aside the way across it, which counts three times. For
      // ArrowRight, a tile 200 ahead in line scores 200, one 50 ahead and 80 aside 290, so the
      // first wins. The tile itself is 0 ahead and falls out below, as do those level with it.
      const [ahead, aside] = [(left - x) * dx + (top - y) * dy, Math.abs((left - x) * dy) + Math.abs((top - y) * dx)];
      return { tile, ahead, distance: ahead + 3 * aside };
    })
    .filter(({ ahead }) => ahead > 1)
    .sort((a, b) => a.distance - b.distance);
  // Moves the focus and chooses nothing; at the edge the focus stays where it is.
  nearest?.tile.focus();
}
