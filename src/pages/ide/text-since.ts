import { diff } from '@codemirror/merge';
import { ChangeSet, Text, type ChangeSpec, type EditorState } from '@codemirror/state';
import type { IdePosition, IdeTextEdit } from '../../lib/types/ide.ts';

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
      diff(this.doc.toString(), next.toString(), { timeout: 500 }).map(({ fromA, toA, fromB, toB }) => ({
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

export function positionIn(doc: Text, offset: number): IdePosition {
  const { number, from } = doc.lineAt(offset);
  return { line: number - 1, character: offset - from };
}
