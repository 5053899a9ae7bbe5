/*
 * Turns a presentation's archive into a Deck, and a Deck into plain text or an HTML fragment.
 * Reading resolves the order of the slides first, then takes each slide's background, texts and
 * pictures, all slides drawing on one image budget. The two writers need just the Deck, not the
 * archive. In HTML, a shape with a known position is placed by percentages of the slide, and the
 * others flow one below the other.
 */
import { escapeHtml } from '../../lib/formats/html.ts';
import { childNamed, descendants, firstDescendant, isElement, textContent } from '../../lib/formats/xml.ts';
import type { XmlElement } from '../../lib/formats/xml.ts';
import type { ZipArchive } from '../base/zip.ts';
import { MAX_SHEETS } from './documents/document-limits.ts';
import { ImageBudget, imageToHtml, noteOfGraphic, readPart, readRelationships } from './documents/office-package.ts';

/** Lengths are in EMU, the units of the file. */
interface Box {
  /**
   * Each length may be missing by itself; slideToHtml decides from those present whether the shape
   * can be placed.
   */
  x?: number;
  y?: number;
  cx?: number;
  cy?: number;
}

interface SlideRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  /** `#rrggbb` */
  color?: string;
}

interface SlideParagraph {
  runs: SlideRun[];
  align?: string;
  /** 0 to 8. */
  level: number;
}

/**
 * Holds either paragraphs or an image: readSlide gives pictures no paragraphs and texts no image.
 */
interface SlideShape {
  /** Empty for a placeholder that the layout positions. */
  box: Box;
  paragraphs: SlideParagraph[];
  /** A `data:` URL; empty for one that isn't shown. */
  image?: string;
}

export interface Slide {
  background: { color?: string; image?: string };
  shapes: SlideShape[];
}

export interface Deck {
  cx: number;
  cy: number;
  slides: Slide[];
  /** Of all slides, also those that are left out. */
  count: number;
}

const MAIN_PART = 'ppt/presentation.xml';
/**
 * Stands in, side by side, for a width or height that is missing or not positive.
 */
const DEFAULT_SIZE = { cx: 12_192_000, cy: 6_858_000 };
const MAX_LEVEL = 8;
const LEVEL_INDENT_EM = 2.2;
/**
 * Other values, left alignment among them, get no declaration and so keep the page's default.
 */
const ALIGNMENTS: Readonly<Record<string, string>> = { ctr: 'center', r: 'right', just: 'justify' };

/**
 * Sizes in cqw are shares of the slide's width, so text shrinks with the slide. Size containment
 * means that the content gives the slide no height; it comes from the aspect-ratio that
 * slideToHtml writes. The rule for pptx-flow must stay after the one for pptx-text, because the
 * flow box has both classes and needs its relative position and larger font to win.
 */
const DECK_STYLE = `
.pptx-deck { display: flex; flex-direction: column; align-items: center; gap: 1rem; }
.pptx-slide { position: relative; width: 100%; max-width: 52rem; overflow: hidden; background: #fff; color: #111; container-type: size; }
.pptx-slide p { margin: 0; }
.pptx-bg { position: absolute; inset: 0; background-size: cover; background-position: center; }
.pptx-shape, .pptx-text { position: absolute; }
.pptx-shape img { width: 100%; height: 100%; object-fit: contain; }
.pptx-text { font-size: 1.6cqw; }
.pptx-flow { position: relative; padding: 4%; font-size: 2cqw; }
.pptx-flow img { max-width: 100%; }
.pptx-number { position: absolute; right: 1%; bottom: 1%; z-index: 1; font-size: 1.4cqw; opacity: .6; }
`;

/** Nothing when the archive holds no slide. */
export function readPptxDeck(archive: ZipArchive): Deck | undefined {
  const presentation = readPart(archive, MAIN_PART);
  const parts = slideParts(archive, presentation);
  if (parts.length === 0) return undefined;
  const size = firstDescendant(presentation, 'p:sldSz');
  // Shared by all slides, so what the earlier ones take is no longer there for the later ones.
  const images = new ImageBudget();
  return {
    cx: positive(size?.attributes['cx']) ?? DEFAULT_SIZE.cx,
    cy: positive(size?.attributes['cy']) ?? DEFAULT_SIZE.cy,
    count: parts.length,
    slides: parts.slice(0, MAX_SHEETS).map((part) => readSlide(archive, part, images)),
  };
}

/** As the presentation has them in order: the file may still hold some that were taken out, and moved ones under their first number. */
function slideParts(archive: ZipArchive, presentation: XmlElement | undefined): string[] {
  // NaN for any other name, which fails the comparison below and so drops the part. Comparing
  // numbers puts slide10 after slide2, where sorting by name would not.
  const numberOf = (name: string): number => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? NaN);
  const present = archive.names.filter((name) => numberOf(name) >= 0).toSorted((a, b) => numberOf(a) - numberOf(b));
  const relationships = readRelationships(archive, MAIN_PART);
  // The list names relationships, not files. An entry whose relationship or part is missing drops
  // out.
  const listed = [...(presentation ? descendants(presentation, 'p:sldId') : [])]
    .map(({ attributes }) => relationships.get(attributes['r:id'] ?? '') ?? '')
    .filter((part) => present.includes(part));
  // If the list leads to no slide at all, those in the archive serve, by their numbers.
  return listed.length > 0 ? listed : present;
}

/** Nothing when no slide has text. */
export function pptxDeckToText(deck: Deck): string | undefined {
  const text = deck.slides
    .flatMap(({ shapes }, index) => {
      // A slide without words gets no heading, yet still counts: with text on the first and third,
      // the headings are [Slide 1] and [Slide 3]. The empty string after the lines leaves a blank
      // line between slides.
      const lines = shapes
        .flatMap(({ paragraphs }) => paragraphs)
        .map(({ runs }) =>
          runs
            .map((run) => run.text)
            .join('')
            .trim(),
        )
        .filter(Boolean);
      return lines.length > 0 ? [`[Slide ${index + 1}]`, ...lines, ''] : [];
    })
    .join('\n')
    .trim();
  // The note on omitted slides is added only to existing text, so a deck of pictures doesn't pass
  // for one with words.
  return text ? [text, omissionOf(deck)].filter(Boolean).join('\n\n') : undefined;
}

/** A fragment with a style element of its own. */
export function pptxDeckToHtml(deck: Deck): string {
  return `<style>${DECK_STYLE}</style>\n<div class="pptx-deck">\n${deck.slides.map((slide, index) => slideToHtml(slide, index + 1, deck)).join('\n')}\n${omissionOf(deck)}\n</div>`;
}

function omissionOf({ slides, count }: Deck): string {
  return count > slides.length ? `[Only the first ${slides.length} of ${count} slides are shown here.]` : '';
}

function readSlide(archive: ZipArchive, part: string, images: ImageBudget): Slide {
  const slide = readPart(archive, part);
  // An unreadable slide stays as an empty one, so that those after it keep their numbers.
  if (!slide) return { background: {}, shapes: [] };
  const relationships = readRelationships(archive, part);
  // Relationship ids hold within one part, so they have to be looked up among this slide's own.
  const imageIn = (element: XmlElement): string | undefined =>
    images.take(archive, relationships.get(firstDescendant(element, 'a:blip')?.attributes['r:embed'] ?? ''));
  const background = firstDescendant(slide, 'p:bg');
  const [color, image] = background ? [solidFill(background), imageIn(background)] : [];
  // A table is a shape whose cells are paragraphs.
  const texts = [...descendants(slide, 'p:sp'), ...descendants(slide, 'p:graphicFrame')].map((shape): SlideShape => ({
    box: readBox(shape),
    paragraphs: [...readParagraphs(shape), ...readGraphic(shape)],
  }));
  // Pictures follow the texts in the list, and so lie over them where placed shapes overlap.
  const pictures = [...descendants(slide, 'p:pic')].map((shape): SlideShape => {
    const picture = imageIn(shape);
    return { box: readBox(shape), paragraphs: [], ...(picture !== undefined && { image: picture }) };
  });
  // Shapes with neither words nor a picture go. The test is for undefined, so a picture with an
  // empty image stays and reaches imageToHtml.
  return {
    background: { ...(color !== undefined && { color }), ...(image !== undefined && { image }) },
    shapes: [...texts, ...pictures].filter((shape) => shape.image !== undefined || shape.paragraphs.length > 0),
  };
}

function readBox(shape: XmlElement): Box {
  // Shapes and pictures have their position in a:xfrm, a graphic frame in a p:xfrm directly
  // beneath it.
  const transform = firstDescendant(shape, 'a:xfrm') ?? childNamed(shape, 'p:xfrm');
  const [offset, extent] = [childNamed(transform, 'a:off'), childNamed(transform, 'a:ext')];
  const box: Box = {};
  for (const [key, text] of [
    ['x', offset?.attributes['x']],
    ['y', offset?.attributes['y']],
    ['cx', extent?.attributes['cx']],
    ['cy', extent?.attributes['cy']],
  ] as const) {
    // What is absent or no number stays off the box, so that the shape flows instead of landing in
    // a corner.
    if (text !== undefined && Number.isFinite(Number(text))) box[key] = Number(text);
  }
  return box;
}

function readParagraphs(shape: XmlElement): SlideParagraph[] {
  return [...descendants(shape, 'a:p')].flatMap((paragraph) => {
    // Just the direct children count, in their order. A break becomes a newline, and children that
    // are neither run nor break give no text and drop out.
    const runs = paragraph.children.filter(isElement).flatMap((run): SlideRun[] => {
      const text = run.name === 'a:br' ? '\n' : run.name === 'a:r' ? textContent(firstDescendant(run, 'a:t')) : '';
      const properties = firstDescendant(run, 'a:rPr');
      const { b, i, u } = properties?.attributes ?? {};
      const color = properties && solidFill(properties);
      return text === ''
        ? []
        : [
            {
              text,
              bold: b === '1',
              italic: i === '1',
              underline: Boolean(u) && u !== 'none',
              ...(color !== undefined && { color }),
            },
          ];
    });
    // Also true without any runs, so empty paragraphs go the same way as those made of breaks
    // alone.
    if (runs.every(({ text }) => text === '\n')) return [];
    const { algn: align, lvl } = firstDescendant(paragraph, 'a:pPr')?.attributes ?? {};
    // "12" gives 8, "-1" gives 0, "2.7" gives 2, and what is no number gives 0.
    const level = Math.min(MAX_LEVEL, Math.max(0, Math.trunc(Number(lvl ?? 0)) || 0));
    return [{ runs, level, ...(align !== undefined && { align }) }];
  });
}

/**
 * The note becomes an ordinary paragraph in italics, so both writers show it without a case of
 * their own.
 */
function readGraphic(shape: XmlElement): SlideParagraph[] {
  const text = noteOfGraphic(firstDescendant(shape, 'a:graphicData'));
  return text ? [{ runs: [{ text, bold: false, italic: true, underline: false }], level: 0 }] : [];
}

/** Colours of the deck's theme stay with the page. */
function solidFill(element: XmlElement): string | undefined {
  // Goes on past fills without a plain RGB value. "FF8800" gives "#ff8800"; as nothing but six hex
  // digits passes, the result can stand in a style as it is.
  for (const fill of descendants(element, 'a:solidFill')) {
    const value = firstDescendant(fill, 'a:srgbClr')?.attributes['val'] ?? '';
    if (/^[\da-f]{6}$/i.test(value)) return `#${value.toLowerCase()}`;
  }
  return undefined;
}

function slideToHtml({ background, shapes }: Slide, number: number, deck: Deck): string {
  // Placed shapes go into the layers at once, while the others gather in one box that is added
  // last.
  const layers = [`<span class="pptx-number">${number}</span>`];
  const flow: string[] = [];
  if (background.image)
    layers.push(`<div class="pptx-bg"${style([`background-image: url('${background.image}')`])}></div>`);
  for (const { box, image, paragraphs } of shapes) {
    const content = image === undefined ? paragraphs.map(paragraphToHtml).join('\n') : imageToHtml(image);
    // A text can do without a height, as its box grows with the words. A picture needs one,
    // because its img fills the height of its box.
    const isPlaced =
      box.x !== undefined &&
      box.y !== undefined &&
      box.cx !== undefined &&
      (image === undefined || box.cy !== undefined);
    if (isPlaced)
      layers.push(
        `<div class="${image === undefined ? 'pptx-text' : 'pptx-shape'}"${style(placement(box, deck))}>${content}</div>`,
      );
    else flow.push(content);
  }
  if (flow.length > 0) layers.push(`<div class="pptx-text pptx-flow">${flow.join('\n')}</div>`);
  // The ratio gives the slide its height, on which the vertical percentages depend.
  const look = [background.color && `background: ${background.color}`, `aspect-ratio: ${deck.cx}/${deck.cy}`];
  return `<section class="pptx-slide"${style(look)}>\n${layers.join('\n')}\n</section>`;
}

function placement({ x, y, cx, cy }: Box, deck: Deck): (string | undefined)[] {
  // An x of 3,048,000 on a slide 12,192,000 wide gives "left: 25%". A missing length gives no
  // declaration. The division relies on the deck's size being above zero, which readPptxDeck
  // ensures.
  const percent = (name: string, length: number | undefined, whole: number): string | undefined =>
    length === undefined ? undefined : `${name}: ${Number(((length / whole) * 100).toFixed(2))}%`;
  return [
    percent('left', x, deck.cx),
    percent('top', y, deck.cy),
    percent('width', cx, deck.cx),
    percent('height', cy, deck.cy),
  ];
}

function paragraphToHtml({ runs, align = '', level }: SlideParagraph): string {
  const alignment = ALIGNMENTS[align];
  // Level 3 gives 6.6em; toFixed cuts off the tail that the floating-point product has.
  const look = style([
    alignment && `text-align: ${alignment}`,
    level > 0 && `padding-left: ${Number((level * LEVEL_INDENT_EM).toFixed(1))}em`,
  ]);
  // The text is escaped before its newlines become break tags, or those tags would be escaped too.
  const content = runs.map(
    ({ text, bold, italic, underline, color }) =>
      `<span${style([
        bold && 'font-weight: 600',
        italic && 'font-style: italic',
        underline && 'text-decoration: underline',
        color && `color: ${color}`,
      ])}>${escapeHtml(text).replaceAll('\n', '<br>')}</span>`,
  );
  return `<p${look}>${content.join('')}</p>`;
}

/** A style attribute with a blank before it; nothing without a declaration. */
function style(declarations: readonly (string | false | undefined)[]): string {
  // False, undefined and empty entries drop out, so callers can write their conditions in place.
  const written = declarations.filter(Boolean).join('; ');
  return written && ` style="${escapeHtml(written)}"`;
}

function positive(value: string | undefined): number | undefined {
  // A missing value becomes NaN and fails the first comparison; zero, negative and infinite values
  // are turned down as well.
  return Number(value) > 0 && Number.isFinite(Number(value)) ? Number(value) : undefined;
}
