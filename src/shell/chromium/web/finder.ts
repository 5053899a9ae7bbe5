/*
 * Finds text across all frames of a page and steps through the matches. Scripts run in the shell's
 * own world of each document, where a search leaves its ranges for the later steps. Here only the
 * number of the active match is kept, counted through all frames in list order. Searches and stops
 * pass through one queue, because they share that number and the ranges.
 */
import { Signal } from '../../signal.ts';
import type { FindOptions, FindReport, ViewFinder } from '../../web/web.ts';
import type { FrameTree } from './frame-tree.ts';
import { SHELL_WORLD } from './observer-script.ts';

/** Marks every match in one document and answers their number. */
const SEARCH = String.raw`(text, matchCase) => {
  const pieces = [];
  let all = '';
  const collect = parent => {
    for (const node of (parent.shadowRoot ?? parent).childNodes) take(node);
  };
  const take = node => {
    if (node.nodeType === Node.TEXT_NODE) {
      pieces.push({ node, start: all.length });
      all += node.data;
    } else if (node.nodeType === Node.ELEMENT_NODE) {
      const { display, visibility } = getComputedStyle(node);
      if (display === 'none' || visibility === 'hidden' || node.localName === 'noscript') return;
      const border = /^(inline|contents)$/.test(display) && node.localName !== 'br' ? '' : '\0';
      all += border;
      if (node.assignedNodes?.().length) node.assignedNodes().forEach(take);
      else collect(node);
      all += border;
    }
  };
  if (document.body) collect(document.body);
  const pattern = new RegExp(text.split(/\s+/).map(RegExp.escape).join('\\s+'), matchCase ? 'gu' : 'giu');
  const ranges = [];
  let at = 0;
  const placeOf = offset => {
    while (pieces[at + 1]?.start <= offset) at += 1;
    return [pieces[at].node, offset - pieces[at].start];
  };
  for (const match of all.matchAll(pattern)) {
    const range = new Range();
    range.setStart(...placeOf(match.index));
    const [node, offset] = placeOf(match.index + match[0].length - 1);
    range.setEnd(node, offset + 1);
    if (ranges.push(range) === 5000) break;
  }
  if (!globalThis.findSheet) {
    globalThis.findSheet = new CSSStyleSheet();
    findSheet.replaceSync('::highlight(shell-match) { background: #ff0; color: #000 } ::highlight(shell-active) { background: #ff9632; color: #000 }');
  }
  if (!document.adoptedStyleSheets.includes(findSheet)) document.adoptedStyleSheets.push(findSheet);
  globalThis.matches = ranges;
  CSS.highlights.set('shell-match', new Highlight(...ranges));
  CSS.highlights.delete('shell-active');
  return ranges.length;
}`;

/**
 * Needs the `matches` that the last search left in the same world. The higher priority paints the
 * active match over the ordinary mark. If the match is still out of view, its top is moved to
 * mid-window: with a height of 800 and a top at 1000, it scrolls by 600.
 */
const ACTIVATE = `index => {
  const range = matches[index];
  CSS.highlights.set('shell-active', Object.assign(new Highlight(range), { priority: 1 }));
  range.startContainer.parentElement?.scrollIntoViewIfNeeded();
  const { top, bottom } = range.getBoundingClientRect();
  if (top < 0 || bottom > innerHeight) scrollBy({ top: top - innerHeight / 2, behavior: 'instant' });
}`;

/**
 * The active range is read before the highlights go. Frames without one only lose their marks;
 * their selection stays as it is.
 */
const STOP = `action => {
  const [range] = CSS.highlights.get('shell-active') ?? [];
  CSS.highlights.delete('shell-match');
  CSS.highlights.delete('shell-active');
  globalThis.matches = undefined;
  if (!range) return;
  getSelection().removeAllRanges();
  if (action !== 'clearSelection') getSelection().addRange(range);
  if (action === 'activateSelection') range.startContainer.parentElement?.click();
}`;

const call = (source: string, ...args: unknown[]): string => `(${source})(...${JSON.stringify(args)})`;

/** The engine's own search tells no count, so the text is searched in each frame. */
export class Finder implements ViewFinder {
  readonly #report = new Signal<FindReport>();
  readonly onReport = this.#report.subscribe;
  readonly #frames: FrameTree;
  #lastRequest = 0;
  /**
   * Counted from zero over all frames; -1 means that no match is active.
   */
  #active = -1;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(frames: FrameTree) {
    this.#frames = frames;
  }

  find(text: string, options: FindOptions): number {
    const requestId = ++this.#lastRequest;
    this.#queue = this.#queue.then(async () => {
      const matches = text === '' ? 0 : await this.#search(text, options);
      // The ordinal counts from 1, and is 0 when nothing matched.
      this.#report.emit({ requestId, matches, activeMatchOrdinal: matches && this.#active + 1 });
    });
    return requestId;
  }

  stop(action: 'clearSelection' | 'keepSelection' | 'activateSelection'): void {
    this.#queue = this.#queue.then(() => {
      // Reset inside the queue, so that searches asked for earlier still step from the right
      // match.
      this.#active = -1;
      return Promise.allSettled(
        this.#frames.list().map((frame) => frame.evaluate(call(STOP, action), { world: SHELL_WORLD })),
      );
    });
  }

  async #search(text: string, { forward, findNext, matchCase }: FindOptions): Promise<number> {
    const frames = this.#frames.list();
    // A frame that can't be searched counts as having no matches, and the rest still do.
    const counts = await Promise.all(
      frames.map((frame) =>
        frame.evaluate(call(SEARCH, text, matchCase), { world: SHELL_WORLD }).then(Number, () => 0),
      ),
    );
    const total = counts.reduce((sum, count) => sum + count, 0);
    if (total === 0) return 0;
    const from = findNext && this.#active >= 0 ? this.#active : forward ? -1 : 0;
    // With 5 matches a new search starts at 0 going forward, or at (0 + 4) % 5 = 4 going backward.
    // A next step forward from 4 wraps to 0. The remainder also keeps the number in range when
    // there are fewer matches than before.
    this.#active = (from + (forward ? 1 : total - 1)) % total;
    let index = this.#active;
    // Turns the overall number into a frame and an index within it: with counts 2, 0 and 3, match
    // 3 is index 1 of the third frame.
    const frame = frames.find((_, at) => {
      const count = counts[at] ?? 0;
      if (index < count) return true;
      index -= count;
      return false;
    });
    // The frame may be gone by now; the count is reported all the same.
    await frame?.evaluate(call(ACTIVATE, index), { world: SHELL_WORLD }).catch(() => {});
    return total;
  }
}
