import { escapeHtml } from '../../../lib/formats/html.ts';
import type { ScreenCanvasPlan, ScreenFrameState } from '../../../lib/types/design.ts';

const DEFAULT_COLUMNS = 2;
const NO_SCREENS = 'This design has no screens yet. Every screen written into its folder appears here on its own.';
const RUNTIME = '<script src="/__tdl/canvas.js"></script>';

export interface CanvasDocumentInput {
  readonly plan: ScreenCanvasPlan;
  readonly title: string;
  /** Where the frames' addresses begin, for a canvas that lies elsewhere than its screens. */
  readonly base?: string;
}

/** The canvas as data: `page/canvas.ts` draws it from these attributes. */
export function buildScreenCanvasDocument({ plan, title, base }: CanvasDocumentInput): string {
  const { frames, sketches, columns } = plan;
  const head = [
    '<!doctype html>',
    '<html lang="en">',
    '<head>',
    '<meta charset="utf-8">',
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    ...(base === undefined ? [] : [`<base href="${escapeHtml(base)}">`]),
    `<title>${escapeHtml(title)}</title>`,
    '</head>',
    '<body>',
  ];
  const main =
    frames.length + sketches.length === 0
      ? ['<main data-tdl-canvas-empty>', `<p>${NO_SCREENS}</p>`, '</main>']
      : [
          `<main data-tdl-canvas data-tdl-columns="${columns || DEFAULT_COLUMNS}">`,
          ...frames.map(({ entry: frame, title: name, caption, width, height, state }) => {
            const shown = { frame, title: name, caption, width, height, state: screenCanvasFrameStateAttribute(state) };
            return `<section${attributes(shown)}></section>`;
          }),
          ...sketches.map(({ title: name, width, note }) => {
            const text = note ? `<p class="tdl-canvas-note">${escapeHtml(note)}</p>` : '';
            return `<section data-tdl-sketch${attributes({ title: name, width })}>${text}</section>`;
          }),
          '</main>',
        ];
  return [...head, ...main, RUNTIME, '</body>', '</html>', ''].join('\n');
}

/** Null for a frame that shows its screen as it loads. */
export function screenCanvasFrameStateAttribute(state: ScreenFrameState | null): string | null {
  if (!state) return null;
  const { click, focus, scroll, hash, search, wait } = state;
  const present = Object.entries({ click, focus, scroll, hash, search, wait }).filter(([, value]) => value !== null);
  return present.length > 0 ? JSON.stringify(Object.fromEntries(present)) : null;
}

const attributes = (values: Record<string, string | number | null>): string =>
  Object.entries(values)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => ` data-tdl-${name}="${escapeHtml(String(value))}"`)
    .join('');
