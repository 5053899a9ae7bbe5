import { childNamed, descendants } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import { writtenNumber } from './list-numbers.ts';

const MAX_LEVEL = 8;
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
        return writtenNumber(counts[at] ?? startOf(at), formatOf(at));
      })
      .trim();
    return number === '' ? undefined : { level, number };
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
