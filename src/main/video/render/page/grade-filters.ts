/*
 * Gives canvas drawing a colour temperature by way of SVG filters that live in a hidden element of
 * the page. Each clip with a temperature has one filter, made at first use, rewritten only when
 * its value changes, and named in the returned filter text. The pass number handed in by the
 * caller marks the last use, so that the longest unused filter makes room at the limit.
 */
import type { VideoEditClip } from '../../../../lib/types/video.ts';

const MAX_FILTERS = 64;
const SVG = 'http://www.w3.org/2000/svg';

interface GradeFilter {
  filter: Element;
  matrix: Element;
  temperature: number;
  used: number;
}

/** Colour temperatures, which no canvas filter has by name. */
export class GradeFilters {
  readonly #filters = new Map<string, GradeFilter>();
  #root: Element | undefined;

  /** What follows the other filters of a canvas. */
  temperatureFilter({ id, grade: { temperature } }: VideoEditClip, pass: number): string {
    if (temperature === 0) return '';
    const known = this.#filters.get(id) ?? this.#add(id);
    known.used = pass;
    if (known.temperature !== temperature) {
      known.temperature = temperature;
      // A temperature of 0.5 gives red 1.1 and blue 0.9, so positive values warm the picture and
      // negative ones cool it; green and alpha stay as they are.
      const [red, blue] = [1 + 0.2 * temperature, 1 - 0.2 * temperature];
      const rows = [red, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, blue, 0, 0, 0, 0, 0, 1, 0];
      known.matrix.setAttribute('values', rows.join(' '));
    }
    return ` url(#${CSS.escape(known.filter.id)})`;
  }

  clear(): void {
    this.#root?.remove();
    this.#root = undefined;
    this.#filters.clear();
  }

  #add(id: string): GradeFilter {
    if (this.#filters.size >= MAX_FILTERS) {
      const [oldest] = [...this.#filters].toSorted(([, one], [, other]) => one.used - other.used);
      oldest?.[1].filter.remove();
      this.#filters.delete(oldest?.[0] ?? '');
    }
    const filter = document.createElementNS(SVG, 'filter');
    filter.id = `tdl-grade-${id}`;
    // SVG filters work in linearRGB by default, where the same factors would give other colours.
    filter.setAttribute('color-interpolation-filters', 'sRGB');
    const matrix = document.createElementNS(SVG, 'feColorMatrix');
    matrix.setAttribute('type', 'matrix');
    filter.append(matrix);
    this.#rootElement().append(filter);
    // Zero never reaches this method, so the first real temperature differs from it and the matrix
    // gets written.
    const added = { filter, matrix, temperature: 0, used: 0 };
    this.#filters.set(id, added);
    return added;
  }

  #rootElement(): Element {
    if (this.#root) return this.#root;
    const root = document.createElementNS(SVG, 'svg');
    root.setAttribute('aria-hidden', 'true');
    root.style.cssText = 'position:absolute;width:0;height:0;pointer-events:none';
    document.body.append(root);
    this.#root = root;
    return root;
  }
}
