import { descendants, isElement } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import { writtenNumber } from './list-numbers.ts';

const FORMATS: Readonly<Record<string, string>> = {
  '1': 'decimal',
  a: 'lowerLetter',
  A: 'upperLetter',
  i: 'lowerRoman',
  I: 'upperRoman',
};

/** The style of all headings, whose numbers are like those of one list. */
const HEADINGS = 'text:outline-style';
const MAX_HEADINGS = 10;

/** A list while its items are read. */
export interface OpenList {
  style: string;
  level: number;
  count: number;
  outer: OpenList | undefined;
}

/** The numbers of a document's list items, which its styles define. */
export class ListNumbers {
  /** By style and level. */
  readonly #definitions: ReadonlyMap<string, XmlElement['attributes']>;
  /** The headings that the next one stands below, by level. */
  readonly #headings: OpenList[] = [];
  /** Some lists go on where the last of their style has ended. */
  readonly #last = new Map<string, number>();

  constructor(parts: readonly (XmlElement | undefined)[]) {
    const styles = parts.flatMap((part) =>
      part ? [...descendants(part, 'text:list-style'), ...descendants(part, HEADINGS)] : [],
    );
    this.#definitions = new Map(
      styles.flatMap((style) =>
        [...descendants(style, 'text:list-level-style-number'), ...descendants(style, 'text:outline-level-style')].map(
          ({ attributes }): [string, typeof attributes] => [
            `${style.name === HEADINGS ? HEADINGS : style.attributes['style:name']} ${attributes['text:level']}`,
            attributes,
          ],
        ),
      ),
    );
  }

  /** To be asked once for each heading outside of lists, in their order. */
  ofHeading(heading: XmlElement): string | undefined {
    const { 'text:outline-level': outlineLevel, 'text:is-list-header': isUncounted } = heading.attributes;
    if (isUncounted === 'true') return undefined;
    const level = Math.min(MAX_HEADINGS, Math.max(1, Math.trunc(Number(outlineLevel)) || 1));
    this.#headings.length = Math.min(this.#headings.length, level);
    while (this.#headings.length < level) this.#headings.push(this.#begin(HEADINGS, this.#headings.at(-1)));
    const own = this.#headings.at(-1);
    return own && this.next(own, heading);
  }

  open({ attributes }: XmlElement, outer: OpenList | undefined): OpenList {
    const style = attributes['text:style-name'] ?? outer?.style ?? '';
    const level = (outer?.level ?? 0) + 1;
    const goesOn = attributes['text:continue-numbering'] === 'true' || attributes['text:continue-list'] !== undefined;
    const begun = this.#begin(style, outer);
    return { ...begun, count: (goesOn && this.#last.get(`${style} ${level}`)) || begun.count };
  }

  #begin(style: string, outer: OpenList | undefined): OpenList {
    const level = (outer?.level ?? 0) + 1;
    return {
      style,
      level,
      outer,
      count: Number(this.#definitions.get(`${style} ${level}`)?.['text:start-value'] ?? 1) - 1,
    };
  }

  /** Nothing for a bullet, and for an item that only holds a further list. To be asked once for each, in their order. */
  next(list: OpenList, item: XmlElement): string | undefined {
    if (item.children.find(isElement)?.name === 'text:list') return undefined;
    list.count = Number(item.attributes['text:start-value'] ?? list.count + 1);
    this.#last.set(`${list.style} ${list.level}`, list.count);
    const definition = this.#definitions.get(`${list.style} ${list.level}`);
    const numbers: string[] = [];
    let shown = Number(definition?.['text:display-levels'] ?? 1);
    for (let each: OpenList | undefined = list; each && shown > 0; each = each.outer, shown -= 1) {
      const format = FORMATS[this.#definitions.get(`${each.style} ${each.level}`)?.['style:num-format'] ?? ''];
      if (format) numbers.unshift(writtenNumber(each.count, format));
    }
    if (!definition?.['style:num-format'] || numbers.length === 0) return undefined;
    return `${definition['style:num-prefix'] ?? ''}${numbers.join('.')}${definition['style:num-suffix'] ?? ''}`.trim();
  }
}
