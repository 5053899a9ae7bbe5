import { childNamed, descendants } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import { writtenNumber } from './list-numbers.ts';
import { isSwitchedOn } from './office-package.ts';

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
  readonly #counts = new Map<string, (number | undefined)[]>();
  readonly #begun = new Set<string>();

  constructor(numbering: XmlElement | undefined) {
    this.#lists = byAttribute(numbering, 'w:num', 'w:numId');
    this.#definitions = byAttribute(numbering, 'w:abstractNum', 'w:abstractNumId');
  }

  /** To be asked once for each paragraph, in their order: with its own properties before those of its styles. */
  next(properties: readonly (XmlElement | undefined)[]): ListMark | undefined {
    const given = (name: string): string | undefined => properties.flatMap((each) => valueOf(each, name) ?? [])[0];
    const id = given('w:numId');
    // A paragraph leaves its style's list with the id 0.
    if (id === undefined || id === '0') return undefined;
    const level = Math.min(MAX_LEVEL, Math.max(0, Number(given('w:ilvl')) || 0));
    const list = this.#lists.get(id);
    const definition = this.#definitionOf(list) ?? `list ${id}`;
    const levels = new Map(
      [this.#definitions.get(definition), list].flatMap((each) => [...byAttribute(each, 'w:lvl', 'w:ilvl')]),
    );
    const startOf = (at: number): number => Number(valueOf(levels.get(String(at)), 'w:start') ?? 1) || 0;
    const counts = this.#counts.getOrInsertComputed(definition, () => []);
    const isNew = !this.#begun.has(`${id} ${level}`);
    const override = byAttribute(list, 'w:lvlOverride', 'w:ilvl').get(String(level));
    const restart = isNew ? valueOf(override, 'w:startOverride') : undefined;
    this.#begun.add(`${id} ${level}`);
    const last = counts[level];
    counts[level] = restart !== undefined ? Number(restart) || 0 : last === undefined ? startOf(level) : last + 1;
    for (let deeper = level + 1; deeper < counts.length; deeper += 1) {
      // Sections may count on through all chapters.
      const restartsBehind = Number(valueOf(levels.get(String(deeper)), 'w:lvlRestart') ?? deeper);
      if (level < restartsBehind) counts[deeper] = undefined;
    }

    // Article II may begin with 2.1.
    const isPlain = isSwitchedOn(levels.get(String(level)), 'w:isLgl');
    const formatOf = (at: number): string =>
      (isPlain ? undefined : valueOf(levels.get(String(at)), 'w:numFmt')) ?? 'decimal';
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

  /** Some only name a list style, which another one defines. */
  #definitionOf(list: XmlElement | undefined): string | undefined {
    const id = valueOf(list, 'w:abstractNumId');
    const style = valueOf(this.#definitions.get(id ?? ''), 'w:numStyleLink');
    const [styled] = [...this.#definitions].find(([, each]) => style && valueOf(each, 'w:styleLink') === style) ?? [];
    return styled ?? id;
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
