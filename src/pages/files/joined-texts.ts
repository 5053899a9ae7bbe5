import { differences, type Difference } from '../../lib/differences.ts';
import { lazy } from '../../lib/async/lazy.ts';

export interface JoinedTexts {
  /** Mine, with all of theirs that leaves my passages alone. */
  text: string;
  /** What both began with, as far as they agree now: only where both wrote does it still differ from theirs. */
  base: string;
  /** There is no passage that both wrote. */
  isWhole: boolean;
}

/** In place of a text that nobody knows any more: no text has this character. */
export const UNKNOWN = '\0';

/** Whether most of a text is gone from what stands in its place now. */
export const isAnotherText = (base: string, now: string): boolean => partIn(now, base) < 0.5;

/** How much of a text stands in another, by its lines. */
export function partIn(other: string, text: string): number {
  const lines = text.split(/\r?\n/).filter((line) => /\p{L}/u.test(line));
  const there = new Set(other.split(/\r?\n/));
  return lines.length === 0 ? 1 : lines.filter((line) => there.has(line)).length / lines.length;
}

/** Undefined for a text of one line, and for one that mixes them. */
export function lineEndIn(text: string): '\n' | '\r\n' | undefined {
  if (!text.includes('\r\n')) return text.includes('\n') ? '\n' : undefined;
  return /(?<!\r)\n/.test(text) ? undefined : '\r\n';
}

/** A program that formats a file may give all its lines another end. That is no other text, and the file keeps it. */
function withEndsOf(other: string, text: string): string {
  const [now, end] = [lineEndIn(text), lineEndIn(other)];
  return now && end && now !== end ? text.replaceAll(now, end) : text;
}

/** Brings together what two have made of one text, line by line, and in a line that both changed sentence by sentence. */
export function joinTexts(base: string, mine: string, theirs: string): JoinedTexts {
  const texts = [base, mine, theirs].map((text) => withEndsOf(theirs, text));
  const end = lineEndIn(texts.join('')) ?? '\n';
  const [began = [], here = [], there = []] = texts.map((text) => linesOf(text, end));
  const own = differences(began, here);
  const others = differences(began, there);
  const isSame = (a: Difference, b: Difference): boolean =>
    a.fromA === b.fromA &&
    a.toA === b.toA &&
    here.slice(a.fromB, a.toB).join('\n') === there.slice(b.fromB, b.toB).join('\n');
  const agreed = others.filter((other) => {
    const mate = own.find(({ fromA, toA }) => fromA === other.fromA && toA === other.toA);
    if (!mate || isSame(mate, other)) return mate !== undefined;
    if (![mate, other].every(isOneLine)) return false;
    const joined = joinSentences(began[mate.fromA] ?? '', here[mate.fromB] ?? '', there[other.fromB] ?? '');
    if (joined !== undefined) here[mate.fromB] = joined;
    return joined !== undefined;
  });
  const alone = others.filter((other) => !own.some((each) => meet(each, other)));
  const shared = others.filter((other) => !agreed.includes(other) && !alone.includes(other));
  const ended = theirs || base;
  // The end of a passage that both wrote is part of it.
  const isEndShared = shared.some(({ toA }) => toA === began.length);
  const isEndTheirs = isEnded(ended) !== isEnded(base) && !isEndShared;
  return {
    text: textOf(withLines(here, after(own, alone), there), end, isEnded(isEndTheirs ? ended : mine)),
    base: textOf(withLines(began, [...agreed, ...alone], there), end, isEnded(ended)),
    isWhole: shared.length === 0,
  };
}

/** Changes of a text, as changes of what others have made of it. */
const after = (own: readonly Difference[], changes: readonly Difference[]): Difference[] =>
  changes.map((each) => {
    const before = own.findLast(({ toA }) => toA <= each.fromA);
    const moved = before ? before.toB - before.toA : 0;
    return { ...each, fromA: each.fromA + moved, toA: each.toA + moved };
  });

const isOneLine = ({ fromA, toA, fromB, toB }: Difference): boolean => toA - fromA === 1 && toB - fromB === 1;

/** A paragraph is a line, and who rewrites one sentence of it leaves the others to whoever works on those. */
function joinSentences(base: string, mine: string, theirs: string): string | undefined {
  const [began = [], here = [], there = []] = [base, mine, theirs].map(sentencesOf);
  const own = differences(began, here);
  const others = differences(began, there);
  const isRewritten = ({ fromA, toA, fromB, toB }: Difference) => toA - fromA === toB - fromB;
  const isShared = own.some((a) =>
    others.some((b) => (isRewritten(a) && isRewritten(b) ? a.fromA < b.toA && b.fromA < a.toA : meet(a, b))),
  );
  return isShared ? undefined : withLines(here, after(own, others), there).join('');
}

const sentences = lazy(() => new Intl.Segmenter(undefined, { granularity: 'sentence' }));

/** The sentences and what stands between them. Code has its marks elsewhere: `a ? b : c` is one. */
function sentencesOf(line: string): string[] {
  const found: string[] = [];
  let open = '';
  for (const { segment } of sentences().segment(line)) {
    open += segment;
    const text = open.trimEnd();
    if (!/[^\s\p{P}\p{S}]\p{P}+$/u.test(text)) continue;
    found.push(text, open.slice(text.length));
    open = '';
  }
  return [...found, open].filter(Boolean);
}

const isEnded = (text: string): boolean => text.endsWith('\n');

/** An end of the last line begins no other: who writes below it and who adds it leave each other alone. */
const linesOf = (text: string, end: string): string[] =>
  text ? (text.endsWith(end) ? text.slice(0, -end.length) : text).split(end) : [];
const textOf = (lines: readonly string[], end: string, hasEnd: boolean): string =>
  lines.join(end) + (hasEnd && lines.length > 0 ? end : '');

/**
 * What is only inserted meets nothing at the edge of a changed passage, as its place there is clear. Where lines of that are gone
 * it is not: the file may have been emptied, or be half written.
 */
function meet(a: Difference, b: Difference): boolean {
  const isInserted = a.fromA === a.toA || b.fromA === b.toA;
  const isOnePlace = a.fromA === b.fromA && a.toA === b.toA;
  return isInserted && !isOnePlace && !hasLost(a) && !hasLost(b)
    ? a.fromA < b.toA && b.fromA < a.toA
    : a.fromA <= b.toA && b.fromA <= a.toA;
}

const hasLost = ({ fromA, toA, fromB, toB }: Difference): boolean => toB - fromB < toA - fromA;

function withLines(lines: readonly string[], changes: readonly Difference[], from: readonly string[]): string[] {
  const joined = [...lines];
  for (const { fromA, toA, fromB, toB } of changes.toSorted((a, b) => b.fromA - a.fromA || b.toA - a.toA))
    joined.splice(fromA, toA - fromA, ...from.slice(fromB, toB));
  return joined;
}
