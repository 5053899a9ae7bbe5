// Words that somebody marked in a text, found again in what the page draws of it. Blanks don't count: a page breaks its
// lines where the text has none.

export interface Quote {
  text: string;
  /** How often the same words stand before them. */
  nth: number;
}

const lettersIn = (text: string): string => text.replace(/\s+/g, '');

function occurrences(text: string, words: string): number[] {
  const found: number[] = [];
  for (let at = words ? text.indexOf(words) : -1; at >= 0; at = text.indexOf(words, at + 1)) found.push(at);
  return found;
}

/** Undefined when the text has changed since. */
export function rangeOfQuote(root: Node, { text, nth }: Quote): Range | undefined {
  const places: { node: Text; offset: number }[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!(node instanceof Text)) continue;
    for (let offset = 0; offset < node.data.length; offset += 1)
      if (/\S/.test(node.data.charAt(offset))) places.push({ node, offset });
  }
  const words = lettersIn(text);
  const found = occurrences(lettersIn(root.textContent ?? ''), words);
  const at = found[nth] ?? found[0];
  if (at === undefined) return undefined;
  const [first, last] = [places[at], places[at + words.length - 1]];
  if (!first || !last) return undefined;
  const range = document.createRange();
  range.setStart(first.node, first.offset);
  range.setEnd(last.node, last.offset + 1);
  return range;
}

/** What is selected within `root`, if anything. */
export function selectedQuote(root: Node): (Quote & { range: Range }) | undefined {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.rangeCount) return undefined;
  const range = selection.getRangeAt(0);
  const text = selection.toString().replace(/\s+/g, ' ').trim();
  if (!text || !root.contains(range.commonAncestorContainer)) return undefined;
  const before = document.createRange();
  before.setStart(root, 0);
  before.setEnd(range.startContainer, range.startOffset);
  const start = lettersIn(before.toString()).length;
  const nth = occurrences(lettersIn(root.textContent ?? ''), lettersIn(text)).filter((at) => at < start).length;
  return { text, nth, range };
}

/** Where the words stand in the file of a text, whose lines are counted from 1. */
export interface QuotePlace {
  startLine: number;
  endLine: number;
  startOffset: number;
  endOffset: number;
}

function matchesOf(file: string, text: string): RegExpExecArray[] {
  const words = text
    .trim()
    .split(/\s+/)
    .map((word) => RegExp.escape(word));
  return text.trim() ? [...file.matchAll(new RegExp(words.join('\\s+'), 'g'))] : [];
}

/** Undefined where the file writes the words another way than the page. */
export function placeOfQuote(file: string, { text, nth }: Quote): QuotePlace | undefined {
  const found = matchesOf(file, text)[nth];
  if (!found) return undefined;
  const lineAt = (offset: number): number => file.slice(0, offset).split('\n').length;
  const endOffset = found.index + found[0].length;
  return { startLine: lineAt(found.index), endLine: lineAt(endOffset), startOffset: found.index, endOffset };
}

export const nthOfQuote = (file: string, text: string, startOffset = 0): number =>
  matchesOf(file, text).filter(({ index }) => index < startOffset).length;
