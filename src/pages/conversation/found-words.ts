import { foundPlaces } from '../../lib/search/found-places.ts';

/** Lines that have not moved for so long have their heights. */
const PLACED_MS = 300;
const HIGHLIGHT = 'found';

/** Marks the words in the conversation and brings the next of them into view; the returned function takes the marks away. */
export function showFound(query: string, scrollBy: (pixels: number) => void): () => void {
  let timer = 0;
  let placedAt: number | undefined = NaN;
  const look = () => {
    const scroller = document.querySelector('.talk > .scroll');
    if (!scroller) return;
    const ranges = rangesIn(scroller, query);
    CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
    const view = scroller.getBoundingClientRect();
    const next = ranges
      .map((range) => range.getBoundingClientRect())
      .find(({ top, height }) => height > 0 && top >= view.top);
    if (next?.top !== placedAt) {
      placedAt = next?.top;
      timer = window.setTimeout(look, PLACED_MS);
    } else if (next && next.bottom > view.bottom) scrollBy(next.top - view.top - view.height / 2);
  };
  timer = window.setTimeout(look, PLACED_MS);
  return () => {
    clearTimeout(timer);
    CSS.highlights.delete(HIGHLIGHT);
  };
}

function rangesIn(element: Element, query: string): Range[] {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    for (const { from, to } of foundPlaces(node.textContent ?? '', query)) {
      const range = new Range();
      range.setStart(node, from);
      range.setEnd(node, to);
      ranges.push(range);
    }
  }
  return ranges;
}
