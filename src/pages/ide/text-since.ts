import { diff } from '@codemirror/merge';
import { ChangeSet, Text, type ChangeSpec, type EditorState } from '@codemirror/state';
import { type Difference, differences } from '../../lib/differences.ts';
import type { IdePosition, IdeTextEdit } from '../../lib/types/ide.ts';

/** A passage that differs is compared letter by letter only as far as nobody notices that. */
const MOST_LETTERS = 10_000;
const LETTERS_MS = 200;

/** A moment in the life of a text, and what came after it. */
interface Moment {
  next?: { changes: ChangeSet; moment: Moment };
}

/** What becomes of an editor's text. Only who still needs an older text keeps what was done to it. */
export class TextChanges {
  #now: Moment = {};

  add(changes: ChangeSet): void {
    const moment = {};
    this.#now.next = { changes, moment };
    this.#now = moment;
  }

  /** What is done to the text from now on is noted. */
  since(doc: Text): TextSince {
    return new TextSince(doc, this.#now);
  }
}

/** A text that somebody was asked about, and what was typed since: the answer still lands where it belongs. */
export class TextSince {
  readonly doc: Text;
  #known: ChangeSet;
  #until: Moment;
  #isMixed: boolean | undefined;

  constructor(doc: Text, moment: Moment = {}) {
    this.doc = doc;
    this.#known = ChangeSet.empty(doc.length);
    this.#until = moment;
  }

  get #changes(): ChangeSet {
    for (let { next } = this.#until; next; { next } = this.#until) {
      this.#known = this.#known.compose(next.changes);
      this.#until = next.moment;
    }
    return this.#known;
  }

  /** All that changed since, as one edit of the text of then. */
  asEdit(state: EditorState): IdeTextEdit {
    let [from, to] = [this.doc.length, 0];
    let [newFrom, newTo] = [state.doc.length, 0];
    this.#changes.iterChangedRanges((fromThen, toThen, fromNow, toNow) => {
      [from, to] = [Math.min(from, fromThen), Math.max(to, toThen)];
      [newFrom, newTo] = [Math.min(newFrom, fromNow), Math.max(newTo, toNow)];
    });
    // Nothing has.
    if (to < from) [from, to, newFrom, newTo] = [0, 0, 0, 0];
    const range = { start: positionIn(this.doc, from), end: positionIn(this.doc, to) };
    return { range, newText: state.sliceDoc(newFrom, newTo) };
  }

  offsetThen({ line, character }: IdePosition): number {
    if (line >= this.doc.lines) return this.doc.length;
    const { from, length } = this.doc.line(line + 1);
    return from + Math.min(character, length);
  }

  /** Where the place is now; what was inserted right there lies behind it, or before it. */
  offsetNow(position: IdePosition, side: -1 | 1 = -1): number {
    return this.#changes.mapPos(this.offsetThen(position), side);
  }

  /** The edits of the text of then, as changes of the text of now. */
  edits(edits: readonly IdeTextEdit[]): ChangeSet {
    return this.#toNow(
      edits.map(({ range, newText }) => ({
        from: this.offsetThen(range.start),
        to: this.offsetThen(range.end),
        insert: this.#linesOf(newText),
      })),
    );
  }

  /** What makes the text of then into another one, done to the text of now. */
  replacement(text: string | Text): ChangeSet {
    const next = typeof text === 'string' ? this.#linesOf(text) : text;
    return this.#toNow(
      changesBetween(this.doc.toString(), next.toString()).map(({ fromA, toA, fromB, toB }) => ({
        from: fromA,
        to: toA,
        insert: next.slice(fromB, toB),
      })),
    );
  }

  /** Servers end lines as they like, and the editor as the file does. Only in a file that mixes both it must see which. */
  #linesOf(text: string): Text {
    this.#isMixed ??= this.doc.toString().includes('\r');
    return Text.of(text.split(this.#isMixed ? '\n' : /\r?\n/));
  }

  #toNow(changes: ChangeSpec[]): ChangeSet {
    return ChangeSet.of(changes, this.doc.length).map(this.#changes, true);
  }
}

/** A program may write a large table anew every second, while somebody has it open. */
function changesBetween(was: string, is: string): Difference[] {
  const [before, now] = [was, is].map((text) => text.split(/(?<=\n)/)) as [string[], string[]];
  const [atA, atB] = [before, now].map(startsOf) as [number[], number[]];
  const until = Date.now() + LETTERS_MS;
  return differences(before, now).flatMap((lines) => {
    const { fromA, toA, fromB, toB } = lettersOf(lines, atA, atB);
    const timeout = until - Date.now();
    if (timeout <= 0 || Math.max(toA - fromA, toB - fromB) > MOST_LETTERS)
      return lineByLine(lines).map((each) => lettersOf(each, atA, atB));
    return diff(was.slice(fromA, toA), is.slice(fromB, toB), { timeout }).map((each) => ({
      fromA: fromA + each.fromA,
      toA: fromA + each.toA,
      fromB: fromB + each.fromB,
      toB: fromB + each.toB,
    }));
  });
}

const lettersOf = (lines: Difference, atA: readonly number[], atB: readonly number[]): Difference => ({
  fromA: atA[lines.fromA] ?? 0,
  toA: atA[lines.toA] ?? 0,
  fromB: atB[lines.fromB] ?? 0,
  toB: atB[lines.toB] ?? 0,
});

/** Whoever reads the tenth row goes on with the tenth. */
function lineByLine(lines: Difference): Difference[] {
  const { fromA, toA, fromB, toB } = lines;
  const last = Math.min(toA - fromA, toB - fromB) - 1;
  if (last < 0) return [lines];
  return Array.from({ length: last + 1 }, (_, row) => ({
    fromA: fromA + row,
    toA: row === last ? toA : fromA + row + 1,
    fromB: fromB + row,
    toB: row === last ? toB : fromB + row + 1,
  }));
}

/** Where each part of a text begins, and where the last one ends. */
function startsOf(parts: readonly string[]): number[] {
  let at = 0;
  return [0, ...parts.map((part) => (at += part.length))];
}

export function positionIn(doc: Text, offset: number): IdePosition {
  const { number, from } = doc.lineAt(offset);
  return { line: number - 1, character: offset - from };
}
