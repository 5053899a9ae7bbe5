import { EditorSelection, type SelectionRange } from '@codemirror/state';
import { Direction, keymap, type Command, type EditorView } from '@codemirror/view';

/**
 * The first or last place of the row that the cursor stands in; for a cursor that is there, that of the whole line. Rows are cut
 * from a line in the order of its letters.
 */
function edgeFrom(view: EditorView, { head, assoc }: SelectionRange, forward: boolean): number {
  const { from, to } = view.state.doc.lineAt(head);
  const row = view.coordsAtPos(head, assoc < 0 ? -1 : 1);
  const isInRow = (at: number): boolean => {
    const place = view.coordsAtPos(at, forward ? -1 : 1);
    return !row || !place || (place.top < row.bottom && row.top < place.bottom);
  };
  let inside = head;
  let outside = forward ? to + 1 : from - 1;
  while (Math.abs(outside - inside) > 1) {
    const middle = Math.trunc((inside + outside) / 2);
    if (isInRow(middle)) inside = middle;
    else outside = middle;
  }
  if (inside !== head) return inside;
  return forward ? to : from;
}

/** The editor looks for what is drawn at the side of a row, which in Arabic or Hebrew is neither its beginning nor its end. */
const toEdge =
  (forward: boolean, isSelecting = false): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const isReversed = ({ head }: { head: number }) =>
      view.bidiSpans(doc.lineAt(head)).some(({ dir }) => dir === Direction.RTL);
    if (!selection.ranges.some(isReversed)) return false;
    const ranges = selection.ranges.map((range) => {
      const edge = edgeFrom(view, range, forward);
      return isSelecting ? EditorSelection.range(range.anchor, edge) : EditorSelection.cursor(edge, forward ? -1 : 1);
    });
    view.dispatch({
      selection: EditorSelection.create(ranges, selection.mainIndex),
      scrollIntoView: true,
      userEvent: 'select',
    });
    return true;
  };

export const rowEdges = keymap.of([
  { key: 'Home', run: toEdge(false), shift: toEdge(false, true) },
  { key: 'End', run: toEdge(true), shift: toEdge(true, true) },
]);
