import { useRef, type DragEvent, type HTMLAttributes } from 'react';

/** Names a line while it is dragged through the window. */
export const DRAGGED_LINE = 'application/x-line';

interface Line {
  id: string;
  among: string | undefined;
}

/**
 * Lets lines change places by mouse. Each carries its id in `data-line`; only lines with the same `data-among` change places.
 * The handlers belong on what holds them all.
 */
export function useLineOrder(
  selector: string,
  onMove: (id: string, beside: string, after: boolean) => void,
  run: 'down' | 'across' = 'down',
): HTMLAttributes<HTMLElement> {
  const dragged = useRef<Line | null>(null);
  const marked = useRef<HTMLElement | null>(null);
  const lineAt = ({ target }: DragEvent) => (target instanceof Element ? target.closest<HTMLElement>(selector) : null);
  const mark = (line: HTMLElement | null, place?: 'before' | 'after') => {
    if (marked.current !== line) delete marked.current?.dataset.drop;
    marked.current = line;
    if (line && place) line.dataset.drop = place;
  };
  const end = () => {
    dragged.current = null;
    mark(null);
  };

  return {
    onDragStart: (event) => {
      const line = lineAt(event);
      if (!line?.dataset.line) return;
      event.stopPropagation();
      event.dataTransfer.effectAllowed = 'move';
      event.dataTransfer.setData(DRAGGED_LINE, line.dataset.line);
      showDragged(event.dataTransfer, line.querySelector('.name')?.textContent ?? '');
      dragged.current = { id: line.dataset.line, among: line.dataset.among };
    },
    onDragOver: (event) => {
      if (!dragged.current) return;
      const line = lineAt(event);
      if (!line || line.dataset.among !== dragged.current.among || line.dataset.line === dragged.current.id)
        return mark(null);
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
      const { top, left, height, width } = line.getBoundingClientRect();
      const isFirstHalf = run === 'down' ? event.clientY < top + height / 2 : event.clientX < left + width / 2;
      mark(line, isFirstHalf ? 'before' : 'after');
    },
    onDrop: (event) => {
      const line = marked.current;
      if (!dragged.current || !line?.dataset.line) return;
      event.preventDefault();
      event.stopPropagation();
      onMove(dragged.current.id, line.dataset.line, line.dataset.drop === 'after');
      end();
    },
    onDragEnd: end,
  };
}

/** A small label hangs on the pointer; the browser takes its picture once. */
function showDragged(data: DataTransfer, name: string): void {
  const label = document.createElement('div');
  label.className = 'dragged';
  label.textContent = name;
  document.body.append(label);
  data.setDragImage(label, 0, 0);
  requestAnimationFrame(() => label.remove());
}

/** The lines with one of them put right before or after another. */
export function putBeside<T extends { id: string }>(
  lines: readonly T[],
  id: string,
  beside: string,
  after: boolean,
): T[] {
  const moved = lines.filter((line) => line.id === id);
  const rest = lines.filter((line) => line.id !== id);
  return rest.toSpliced(rest.findIndex((line) => line.id === beside) + Number(after), 0, ...moved);
}
