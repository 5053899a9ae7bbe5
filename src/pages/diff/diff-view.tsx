/*
 * Draws a comparison as a virtual list. The sides become rows, the rows are folded into items, and
 * for one column the changed blocks are put in another order; each step is memoized on the one
 * before. Colours take a path of their own: each side is coloured as one whole text and a line
 * picks its pieces by its place in that side. Copying is done by hand, because what is drawn
 * differs from the text of the file.
 */
import { memo, useId, useMemo, useRef, useState, type ClipboardEvent, type CSSProperties, type ReactNode } from 'react';
import { Virtualizer } from 'virtua';
import { piecesByLine, type Piece } from '../code/pieces.ts';
import { usePieces } from '../code/use-pieces.ts';
import {
  diffRows,
  indentOf,
  linesOf,
  textOfSide,
  type DiffRow,
  type Range,
  type SideLine,
  type Sides,
} from './diff-lines.ts';
import { count } from '../ui/count.ts';
import { foldedRows, type DiffItem } from './diff-sections.ts';

export type DiffLayout = 'unified' | 'split';

/**
 * The pieces of each line, found by `SideLine.at` and not by the line number, which jumps where
 * places of a file are skipped.
 */
type Colours = readonly Piece[][];

/** What differs between two texts, in one column or side by side. */
export const DiffView = memo(function DiffView({
  sides,
  language,
  layout,
}: {
  sides: Sides;
  language: string;
  layout: DiffLayout;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  const name = useId();
  const [opened, setOpened] = useState<ReadonlySet<number>>(new Set());
  // Compared by identity: a new `sides` object with the same texts has the whole comparison made
  // again.
  const rows = useMemo(() => diffRows(sides), [sides]);
  const items = useMemo(() => foldedRows(rows, opened), [rows, opened]);
  const before = useColours(textOfSide(sides, 'before'), language);
  const after = useColours(textOfSide(sides, 'after'), language);
  const lines = useMemo(() => (layout === 'split' ? items : inOneColumn(items)), [layout, items]);
  return (
    // Where it is part of a description, a label of its own would be heard in place of its lines.
    <div ref={scroller} className="diff scroll" tabIndex={0} role="region" aria-labelledby={name}>
      <span id={name} hidden>
        Changes of the file
      </span>
      <Virtualizer scrollRef={scroller} data={lines}>
        {(item, index) => {
          // An opened gap is remembered by the index of its first row. The set is copied because
          // React and the memo of `items` see a change only in a new object.
          if (item.kind === 'gap')
            return (
              <Gap key={`gap-${item.from}`} gap={item} onOpen={() => setOpened((now) => new Set(now).add(item.from))} />
            );
          if (item.kind === 'skipped')
            return (
              <div key={index} className="gap">
                {count(item.lines, 'unchanged line')}
              </div>
            );
          // Side by side, a changed row may lack one side, and `Line` then draws an empty cell. In
          // one column a changed row has just one side, so having `after` is enough to tell an
          // added line from a removed one.
          return layout === 'split' ? (
            <div key={index} className="pair">
              <Line
                line={item.row.before}
                kind={item.row.changed ? 'del' : 'ctx'}
                colours={before}
                isRepeated={!item.row.changed}
              />
              <Line line={item.row.after} kind={item.row.changed ? 'add' : 'ctx'} colours={after} />
            </div>
          ) : (
            <Line
              key={index}
              line={item.row.after ?? item.row.before}
              kind={item.row.changed ? (item.row.after ? 'add' : 'del') : 'ctx'}
              colours={item.row.after ? after : before}
            />
          );
        }}
      </Virtualizer>
    </div>
  );
});

function Gap({ gap, onOpen }: { gap: DiffItem & { kind: 'gap' }; onOpen: () => void }) {
  const hidden = gap.to - gap.from;
  return (
    <button type="button" className="gap" title={`Show ${hidden} unchanged lines`} onClick={onOpen}>
      <span className="cut">{gap.title || `${hidden} unchanged lines`}</span>
    </button>
  );
}

const SIGNS = { add: '+', del: '−', ctx: '' } as const;
const SPOKEN = { add: 'Added', del: 'Removed', ctx: undefined } as const;

export function Line({
  line,
  kind,
  colours,
  isRepeated = false,
}: {
  line: SideLine | undefined;
  kind: keyof typeof SIGNS;
  colours: Colours;
  /** It stands beside itself, and is heard once. */
  isRepeated?: boolean;
}) {
  // The empty cell holds the place, so that the line on the other side keeps its own half of the
  // pair.
  if (!line) return <div className="void" />;
  // Counted in characters, for cutting the text, while `--in` is a width with two for a tab: a
  // line that begins with one tab has 1 here and 2 there.
  const indent = /^[ \t]*/.exec(line.text)?.[0].length ?? 0;
  const style: CSSProperties & Record<`--${string}`, number> = { '--in': indentOf(line.text) };
  return (
    <div className={kind} aria-hidden={isRepeated || undefined} onCopy={copyLines}>
      <i>{line.number}</i>
      <span className="sign" role={SPOKEN[kind] && 'img'} aria-label={SPOKEN[kind]}>
        {SIGNS[kind]}
      </span>
      <code style={style} data-indent={line.text.slice(0, indent)}>
        {draw(line, indent, colours[line.at])}
      </code>
    </div>
  );
}

/** An indentation is drawn as room and an empty line as nothing, so the browser would leave both out. */
function copyLines(event: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection();
  const chosen = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const all = event.currentTarget.closest('.diff')?.querySelectorAll('code') ?? [];
  // True only for the right half of a pair. In one column it is false for every line, so the
  // filter below then keeps all that the selection touches.
  const isAfter = (line: Element | null) => line?.matches('.pair > :last-child') === true;
  // Side by side, the browser chooses from both columns.
  const column = isAfter(event.currentTarget);
  const lines = [...all].filter((line) => chosen?.intersectsNode(line) && isAfter(line.parentElement) === column);
  // Within a single line the browser's own copy is left to do its work.
  if (!chosen || lines.length < 2) return;
  const texts = lines.map((line) => {
    const part = document.createRange();
    part.selectNodeContents(line);
    // The end is cut first, so `whole` runs from the start of the line to the end of the
    // selection. If cutting the start then changes nothing, the line was taken from its beginning.
    // From `foo` behind two spaces, `oo` is copied bare, but all of `foo` gets its spaces back.
    if (line.contains(chosen.endContainer)) part.setEnd(chosen.endContainer, chosen.endOffset);
    const whole = part.toString();
    if (line.contains(chosen.startContainer)) part.setStart(chosen.startContainer, chosen.startOffset);
    const text = part.toString();
    // A cut line has its indentation if it begins where its text does.
    const isBegun = text === whole && (text !== '' || line.textContent === '');
    return isBegun ? (line.dataset['indent'] ?? '') + text : text;
  });
  event.clipboardData.setData('text/plain', texts.join('\n'));
  // Without this the browser would put its own text in the clipboard instead.
  event.preventDefault();
}

/** The line after its indentation, each piece in its colour and the changed words marked. */
function draw({ text, words = [] }: SideLine, indent: number, pieces: readonly Piece[] = [{ text }]): ReactNode[] {
  // Counts from the start of the full text, since the pieces include the indentation as the marked
  // ranges do.
  let at = 0;
  return pieces.map((piece, index) => {
    const from = at;
    at += piece.text.length;
    const parts = cut(from, at, words).map(([start, end, marked]) => {
      // Both ends are held at or behind the indentation: with an indent of 4, a piece from 0 to 6
      // shows only characters 4 and 5, and one from 0 to 4 shows nothing.
      const part = text.slice(Math.max(start, indent), Math.max(end, indent));
      return marked ? <b key={start}>{part}</b> : part;
    });
    return (
      <span key={index} className={piece.kind}>
        {parts}
      </span>
    );
  });
}

/** Divides a run where marked words begin and end. */
function cut(from: number, to: number, words: readonly Range[]): [from: number, to: number, marked: boolean][] {
  // The ranges must be in order and apart for the edges to rise. From 4 to 10 with [0, 6] and [8,
  // 12] the edges are 4, 6, 8, 10: marked, plain, marked. No range begins or ends inside a part,
  // so each is wholly in or out.
  const edges = [from, ...words.flat().filter((edge) => edge > from && edge < to), to];
  return edges.slice(1).map((end, index) => {
    const start = edges[index] ?? from;
    return [start, end, words.some(([first, last]) => first <= start && end <= last)];
  });
}

/** Of every changed block, first what went, then what came. */
function inOneColumn(items: readonly DiffItem[]): DiffItem[] {
  const lines: DiffItem[] = [];
  // Added lines wait here until an unchanged row, a gap or a skipped run ends the block. Two rows
  // that pair a with x and b with y come out as a, b, x, y.
  let came: DiffItem[] = [];
  const row = (each: DiffRow): DiffItem => ({ kind: 'row', row: each });
  for (const item of items) {
    if (item.kind === 'row' && item.row.changed) {
      const { before, after } = item.row;
      // The line object is handed on as it is. Spreading it would read `words` and compare them
      // for lines that may never be drawn.
      if (before) lines.push(row({ before, changed: true }));
      if (after) came.push(row({ after, changed: true }));
      continue;
    }
    lines.push(...came, item);
    came = [];
  }
  // A block at the very end has nothing after it to release its added lines.
  return [...lines, ...came];
}

export function useColours(text: string | undefined, language: string): Colours {
  // Split and joined by the same rule as the rows, so that line endings and a last line break
  // can't move the colours away from their lines.
  const pieces = usePieces(
    useMemo(() => (text ? linesOf(text).join('\n') : ''), [text]),
    language,
  );
  return useMemo(() => piecesByLine(pieces), [pieces]);
}
