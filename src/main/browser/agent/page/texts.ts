import { cutText } from '../../../../lib/text-bounds.ts';
import { REDACTED } from '../page-requests.ts';
import { isElement, rootOf, type Root } from './dom.ts';

const MAX_LABEL = 120;
const MAX_NAME = 300;
export const MAX_VALUE = 400;
/** Their content is no text that a person reads as the page's. */
const SILENT = new Set(['script', 'style', 'noscript', 'template', 'textarea', 'select', 'iframe']);

export type Field = HTMLInputElement | HTMLTextAreaElement;

export const isField = (element: unknown): element is Field =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

/** A page that shows a password on request turns its field into one of text. */
export const isPassword = (element: unknown): element is HTMLInputElement =>
  element instanceof HTMLInputElement &&
  (element.type === 'password' || /\b(current|new)-password\b/.test(element.autocomplete));

/** An agent that took a part for the whole would write it back, or open half an address. */
export const shortened = (text: string, max: number): string =>
  text.length > max ? `${cutText(text, max)}… [${text.length} characters in all]` : text;

export const oneLine = (text: string): string => text.replaceAll(/\s+/g, ' ').trim();

/** As it is drawn: with what shadow roots show, which `innerText` leaves out. */
export function textOf(from: Element, limit = Infinity): string {
  const pieces: string[] = [];
  let length = 0;
  /** What stands before the next piece. A line break outweighs a space. */
  let gap = '';
  const breakWith = (wanted: string): void => void (gap = gap === '\n' ? gap : wanted);
  const write = (words: string): void => {
    if (words === '') return;
    pieces.push(gap + words);
    length += gap.length + words.length;
    gap = '';
  };
  const visit = (element: Element): void => {
    if (SILENT.has(element.localName)) return;
    const { display, visibility, whiteSpaceCollapse } = getComputedStyle(element);
    if (element !== from && display !== 'contents' && !element.checkVisibility()) return;
    const isInline = /^(inline|contents)/.test(display) && element.localName !== 'br';
    const border = display === 'table-cell' ? ' ' : '\n';
    if (!isInline) breakWith(border);
    for (const child of drawnChildren(element)) {
      if (length > limit + 1) return;
      if (isElement(child)) visit(child);
      if (!(child instanceof Text) || visibility !== 'visible') continue;
      const collapses = whiteSpaceCollapse === 'collapse';
      if (collapses && /^\s/.test(child.data)) breakWith(' ');
      write(collapses ? oneLine(child.data) : child.data);
      if (collapses && /\s$/.test(child.data)) breakWith(' ');
    }
    if (!isInline) breakWith(border);
  };
  visit(from);
  return cutText(pieces.join('').trim(), limit);
}

function drawnChildren(element: Element): Iterable<Node> {
  if (element instanceof HTMLDetailsElement && !element.open) return element.querySelectorAll(':scope > summary');
  const slotted = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
  return slotted.length > 0 ? slotted : (element.shadowRoot ?? element).childNodes;
}

const labelsByRoot = new Map<Root, Map<Element | null, Element[]>>();

/** A field's own `labels` searches the whole document each time. This list holds until the script yields. */
function labelsOf(field: Element): Element[] {
  const root = rootOf(field);
  if (!labelsByRoot.has(root)) {
    labelsByRoot.set(
      root,
      Map.groupBy(root.querySelectorAll('label'), ({ control }) => control),
    );
    queueMicrotask(() => labelsByRoot.delete(root));
  }
  return labelsByRoot.get(root)?.get(field) ?? [];
}

export function accessibleNameOf(element: Element): string {
  const attribute = (name: string): string => element.getAttribute(name)?.trim() ?? '';
  const textsOf = (elements: Iterable<Element | null>): string =>
    [...elements].map((each) => (each ? textOf(each, MAX_NAME) : '')).join(' ');
  const ids = attribute('aria-labelledby').split(/\s+/).filter(Boolean);
  const isControl = isField(element) || element instanceof HTMLSelectElement;
  const isButton = element instanceof HTMLInputElement && ['submit', 'button', 'reset'].includes(element.type);
  const name =
    oneLine(textsOf(ids.map((id) => rootOf(element).getElementById(id)))) ||
    attribute('aria-label') ||
    oneLine(isControl ? textsOf(labelsOf(element)) : textOf(element, MAX_NAME)) ||
    (isButton && element.value) ||
    attribute('alt') ||
    attribute('title') ||
    element.querySelector('img[alt]')?.getAttribute('alt') ||
    '';
  return cutText(name, MAX_NAME);
}

export function labelOf(element: Element): string {
  const label = accessibleNameOf(element) || element.getAttribute('placeholder') || element.getAttribute('name');
  return cutText(label ?? '', MAX_LABEL);
}

export const contentOf = (element: Element): string =>
  isField(element) ? element.value : element instanceof HTMLElement ? element.innerText : element.textContent;

/** Every answer that tells what a field holds takes it from here. */
export const shownValue = (element: Element): string =>
  isPassword(element) ? REDACTED : shortened(contentOf(element), MAX_VALUE);
