/*
 * Gives elements names that later calls can turn back into elements. A reference is kept twice, as
 * an attribute on the element and in a map on the global object, while `deepSelector` builds a
 * path from ids and positions through shadow roots. `resolveElement` accepts both forms. The
 * prefix has to be set before references are made, because it becomes part of them.
 */
import { AGENT_REF_ATTRIBUTE, REFERENCE } from '../page-requests.ts';
import { deepQuery, isElement, rootOf, SHADOW_STEP } from './dom.ts';

const REF_SELECTOR = new RegExp(`^\\[${AGENT_REF_ATTRIBUTE}="(\\w+)"\\]$`);
/**
 * `Symbol.for` gives the same symbol to each copy of the script, so a later run finds the state an
 * earlier one left; a plain `Symbol()` would start afresh.
 */
const STATE = Symbol.for('tdl.references');

interface References {
  prefix: string;
  /**
   * Only goes up, also when the prefix changes, so no number is given out twice in a document.
   */
  count: number;
  /**
   * Weak, so that the map doesn't keep removed elements in memory.
   */
  readonly elements: Map<string, WeakRef<Element>>;
}

/** It outlives the script, and ends with the document. */
function references(): References {
  const holder: typeof globalThis & { [STATE]?: References } = globalThis;
  return (holder[STATE] ??= { prefix: '', count: 0, elements: new Map() });
}

export function setRefPrefix(prefix: string): void {
  references().prefix = prefix;
}

/** A copy of an element has its attribute too, and frames are numbered anew; both get a reference of their own. */
export function referenceFor(element: Element): string {
  const state = references();
  const known = element.getAttribute(AGENT_REF_ATTRIBUTE) ?? '';
  // The attribute alone proves nothing; the map has to lead back to this very element. Otherwise a
  // new one overwrites it: prefix "a" after a count of 4 gives "ar5".
  if (known.startsWith(`${state.prefix}r`) && state.elements.get(known)?.deref() === element) return known;
  const ref = `${state.prefix}r${++state.count}`;
  element.setAttribute(AGENT_REF_ATTRIBUTE, ref);
  state.elements.set(ref, new WeakRef(element));
  return ref;
}

export function resolveRef(ref: string): Element | null {
  const element = references().elements.get(ref)?.deref();
  // If the remembered element has left the document, another that carries its attribute, such as a
  // re-rendered copy, takes its place.
  return element?.isConnected ? element : deepQuery(`[${AGENT_REF_ATTRIBUTE}="${ref}"]`);
}

export function resolveElement(selector: string): Element | null {
  const ref = REF_SELECTOR.exec(selector)?.[1] ?? '';
  return REFERENCE.test(ref) ? resolveRef(ref) : deepQuery(selector);
}

/** The places among siblings, counted once for a whole read. */
export type Places = Map<Element, number>;

/** Addresses this element alone. */
export function deepSelector(element: Element, places: Places = new Map()): string {
  const root = rootOf(element);
  const steps: string[] = [];
  for (let node: Element | null = element; node; node = node.parentElement) {
    const id = node.getAttribute('id');
    // With a duplicate id only the first element found passes; the others are addressed by
    // position.
    if (id && root.getElementById(id) === node) {
      steps.unshift(`#${CSS.escape(id)}`);
      break;
    }
    const tag = CSS.escape(node.localName);
    const isUnique = node === document.documentElement || node === document.body;
    steps.unshift(isUnique ? tag : `${tag}:nth-child(${placeOf(node, places)})`);
    if (node === document.body) break;
    // Ties the path to the top of the shadow root. Without it, `div:nth-child(1)` would also match
    // first children deeper down.
    if (node.parentNode instanceof ShadowRoot) steps.unshift(':host');
  }
  const own = steps.join(' > ');
  return root instanceof ShadowRoot ? deepSelector(root.host, places) + SHADOW_STEP + own : own;
}

function placeOf(element: Element, places: Places): number {
  if (!places.has(element)) {
    // A field named "children" hides its form's own property.
    const siblings = [...(element.parentNode?.childNodes ?? [])].filter(isElement);
    // One pass numbers all the siblings, so a list of 500 rows is counted once and not 500 times.
    // Elements of every tag count, as `:nth-child` requires.
    for (const [index, sibling] of siblings.entries()) places.set(sibling, index + 1);
  }
  // An element without a parent has no siblings to count and gets 1.
  return places.get(element) ?? 1;
}
