/*
 * Rebuilds pasted SVG text as a small icon, keeping only listed elements and attributes. The text
 * is measured and parsed into a tree; the tree is then walked from the root, with attributes
 * filtered and rewritten at each kept element, and new markup is written from the result. What
 * isn't on the lists therefore vanishes without an error, while text that is empty, too large,
 * malformed or without a usable root is refused with a TypeError.
 */
import { errorText } from '../error-text.ts';
import { escapeHtml } from '../formats/html.ts';
import { isElement, parseXml, type XmlElement } from '../formats/xml.ts';

const MAX_BYTES = 16 * 1024;
const ELEMENTS = new Set(['svg', 'g', 'path', 'circle', 'ellipse', 'rect', 'line', 'polyline', 'polygon']);
const ATTRIBUTES = new Set([
  'viewBox',
  'fill',
  'stroke',
  'fill-rule',
  'clip-rule',
  'fill-opacity',
  'stroke-opacity',
  'opacity',
  'stroke-width',
  'stroke-linecap',
  'stroke-linejoin',
  'stroke-miterlimit',
  'stroke-dasharray',
  'stroke-dashoffset',
  'd',
  'points',
  'transform',
  'x',
  'y',
  'x1',
  'y1',
  'x2',
  'y2',
  'cx',
  'cy',
  'r',
  'rx',
  'ry',
  'width',
  'height',
]);
/**
 * Attributes whose values are words, not numbers, and so are not put through the cutting of
 * decimals. Fill and stroke are reduced to a paint before this set is asked.
 */
const WORDS = new Set(['fill', 'stroke', 'fill-rule', 'clip-rule', 'stroke-linecap', 'stroke-linejoin']);
const UNPAINTED = new Set(['', 'none', 'transparent']);

/** Reduces somebody's SVG to a small icon of plain shapes. Whatever is painted takes the colour of the text around it. */
export function sanitizeCustomSvg(input: string): string {
  const text = input.trim();
  if (!text || isTooLarge(text)) throw new TypeError('Paste an SVG smaller than 16 KB');
  const root = parse(text);
  if (root.name !== 'svg' || !root.attributes.viewBox) throw new TypeError('SVG must have an <svg> root and a viewBox');
  const { xmlns: _xmlns, ...attributes } = cleanAttributes(root);
  // Width and height come after the spread so that they replace the root's own; the viewBox keeps
  // the drawing's proportions.
  const icon = serialize(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', ...attributes, width: '16', height: '16' },
    cleanChildren(root),
  );
  // Measured again because cleaning can lengthen the text: a fill of "#f00" grows from 4
  // characters to the 12 of "currentColor".
  if (isTooLarge(icon)) throw new TypeError('This SVG is too detailed for an icon');
  return icon;
}

function parse(text: string): XmlElement {
  try {
    return parseXml(text);
  } catch (error) {
    throw new TypeError(`Invalid SVG: ${errorText(error)}`, { cause: error });
  }
}

/**
 * An element that isn't listed goes with everything inside it, since the walk never enters it.
 * Text and comments go too, as only elements are kept.
 */
function cleanChildren({ children }: XmlElement): string {
  return children
    .filter(isElement)
    .filter(({ name }) => ELEMENTS.has(name))
    .map((child) => {
      const inner = cleanChildren(child);
      // The children are cleaned first, so a group that held only dropped things is itself
      // dropped, and so is a group around such a group.
      return child.name === 'g' && !inner ? '' : serialize(child.name, cleanAttributes(child), inner);
    })
    .join('');
}

function cleanAttributes({ attributes }: XmlElement): Record<string, string> {
  // The style is spread last and wins over an attribute, as it does in SVG: fill="red" with
  // style="fill:none" ends as "none". The style attribute itself is not listed and is left out.
  const kept = Object.entries({ ...attributes, ...paintOf(attributes.style ?? '') }).filter(([name]) =>
    ATTRIBUTES.has(name),
  );
  return Object.fromEntries(
    kept.map(([name, value]) => [
      name,
      name === 'fill' || name === 'stroke' ? paint(value) : WORDS.has(name) ? value : shorten(value),
    ]),
  );
}

/** What a `style` says of the paint, as the attributes that say the same. */
function paintOf(style: string): Record<string, string> {
  return Object.fromEntries(
    style.split(';').flatMap((declaration) => {
      // Only the first colon parts name from value; the others are put back by the join below.
      const [name = '', ...rest] = declaration.split(':');
      const property = name.trim().toLowerCase();
      const value = rest
        .join(':')
        .replace(/!\s*important\s*$/i, '')
        .trim();
      if (property === 'fill' || property === 'stroke') return [[property, value]];
      return property === 'fill-rule' && /^(?:evenodd|nonzero)$/i.test(value) ? [[property, value.toLowerCase()]] : [];
    }),
  );
}

/**
 * Anything that isn't in the unpainted set counts as painted, even a reference to a gradient such
 * as url(#a), whose definition would not survive the cleaning.
 */
const paint = (value: string): string => (UNPAINTED.has(value.trim().toLowerCase()) ? 'none' : 'currentColor');

/** Cuts decimals that no icon shows. The whole part stays as written: in a path, flags may stand right before it. */
const shorten = (value: string): string => value.replace(/(\.\d{3})\d+/g, '$1');

function serialize(name: string, attributes: Record<string, string>, inner: string): string {
  const written = Object.entries(attributes)
    .map(([key, value]) => ` ${key}="${escapeHtml(value)}"`)
    .join('');
  return inner ? `<${name}${written}>${inner}</${name}>` : `<${name}${written}/>`;
}

/**
 * Counts UTF-8 bytes, not characters: "é" counts as two.
 */
const isTooLarge = (text: string): boolean => new TextEncoder().encode(text).length > MAX_BYTES;
