import { childNamed, descendants } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';

const MAX_LEVEL = 8;
const ROMAN: readonly (readonly [string, number])[] = Object.entries({
  m: 1_000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

export interface ListMark {
  level: number;
  /** As in `3.2` or `(b)`; nothing for a bullet. */
  number?: string;
}

/** Paragraphs say only which list they belong to: their numbers follow from all that come before them. */
export class WordNumbering {
  readonly #lists: ReadonlyMap<string, XmlElement>;
  readonly #definitions: ReadonlyMap<string, XmlElement>;
  /** By definition: lists with the same one go on with each other's numbers. */
  readonly #counts = new Map<string, number[]>();
  readonly #begun = new Set<string>();

  constructor(numbering: XmlElement | undefined) {
    this.#lists = byAttribute(numbering, 'w:num', 'w:numId');
    this.#definitions = byAttribute(numbering, 'w:abstractNum', 'w:abstractNumId');
  }

  /** To be asked once for each paragraph, in their order. */
  next(own: XmlElement | undefined, ofStyle: XmlElement | undefined): ListMark | undefined {
    const given = (name: string): string | undefined => valueOf(own, name) ?? valueOf(ofStyle, name);
    const id = given('w:numId');
    // A paragraph leaves its style's list with the id 0.
    if (id === undefined || id === '0') return undefined;
    const level = Math.min(MAX_LEVEL, Math.max(0, Number(given('w:ilvl')) || 0));
    const list = this.#lists.get(id);
    const definition = valueOf(list, 'w:abstractNumId') ?? `list ${id}`;
    const levels = byAttribute(this.#definitions.get(definition), 'w:lvl', 'w:ilvl');
    const startOf = (at: number): number => Number(valueOf(levels.get(String(at)), 'w:start') ?? 1) || 0;
    const counts = this.#counts.getOrInsertComputed(definition, () => []);
    const isNew = !this.#begun.has(`${id} ${level}`);
    const override = byAttribute(list, 'w:lvlOverride', 'w:ilvl').get(String(level));
    const restart = isNew ? valueOf(override, 'w:startOverride') : undefined;
    this.#begun.add(`${id} ${level}`);
    const last = counts[level];
    counts[level] = restart !== undefined ? Number(restart) || 0 : last === undefined ? startOf(level) : last + 1;
    counts.length = level + 1;

    const formatOf = (at: number): string => valueOf(levels.get(String(at)), 'w:numFmt') ?? 'decimal';
    if (formatOf(level) === 'bullet') return { level };
    const pattern = valueOf(levels.get(String(level)), 'w:lvlText') ?? `%${level + 1}.`;
    const number = pattern
      .replace(/%([1-9])/g, (_, place: string) => {
        const at = Number(place) - 1;
        return written(counts[at] ?? startOf(at), formatOf(at));
      })
      .trim();
    return number === '' ? undefined : { level, number };
  }
}

function written(count: number, format: string): string {
  switch (format) {
    case 'lowerLetter':
    case 'upperLetter': {
      // After z come aa and bb.
      const letter = String.fromCharCode(97 + ((count - 1) % 26)).repeat(Math.min(100, Math.ceil(count / 26)));
      return format === 'upperLetter' ? letter.toUpperCase() : letter;
    }
    case 'lowerRoman':
    case 'upperRoman': {
      let [left, digits] = [Math.min(count, 10_000), ''];
      for (const [digit, value] of ROMAN) for (; left >= value; left -= value) digits += digit;
      return format === 'upperRoman' ? digits.toUpperCase() : digits;
    }
    case 'decimalZero':
      return String(count).padStart(2, '0');
    case 'none':
      return '';
    default:
      return String(count);
  }
}

export function valueOf(parent: XmlElement | undefined, name: string): string | undefined {
  return childNamed(parent, name)?.attributes['w:val'];
}

export function byAttribute(
  parent: XmlElement | undefined,
  name: string,
  attribute: string,
): ReadonlyMap<string, XmlElement> {
  return new Map(
    [...(parent ? descendants(parent, name) : [])].map((element) => [element.attributes[attribute] ?? '', element]),
  );
}
