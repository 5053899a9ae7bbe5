/*
 * Gathers page helpers into one object and puts it on the global scope, where evaluated
 * expressions can reach it. The lookups return elements that can be passed straight on to the
 * helpers that describe, measure or read them. Those check for an element first and answer
 * anything else with an empty value, so a failed lookup passes through them.
 */
import { REFERENCE } from '../page-requests.ts';
import { describe, layerList, layerRole } from './describe.ts';
import {
  deepElementFromPoint,
  deepQuery,
  deepQueryAll,
  deepRoots,
  deepStackFromPoint,
  isElement,
  isVisible,
} from './dom.ts';
import { clickElement, pointOf } from './pointing.ts';
import { deepSelector, resolveElement, resolveRef } from './references.ts';
import { textOf } from './texts.ts';

const AGENT_TOOLKIT_GLOBAL = '__tdl';

/** For an agent's own expressions. */
export function publishToolkit(): void {
  // A string in reference form is resolved as one, and any other string is tried as a selector.
  const named = (name: unknown): Element | null =>
    typeof name !== 'string' ? null : REFERENCE.test(name) ? resolveRef(name) : resolveElement(name);
  const value = {
    deep: deepQuery,
    all: deepQueryAll,
    roots: () => deepRoots(),
    ref: named,
    selector: (element: unknown) => (isElement(element) ? deepSelector(element) : ''),
    describe: (element: unknown) => (isElement(element) ? describe(element, layerList()) : null),
    visible: (element: unknown) => isElement(element) && isVisible(element),
    point: (element: unknown) => (isElement(element) ? pointOf(element) : null),
    hit: deepElementFromPoint,
    stack: (x: number, y: number) => deepStackFromPoint(x, y),
    layers: () =>
      layerList().map((layer) => ({ role: layerRole(layer), selector: deepSelector(layer), text: textOf(layer, 400) })),
    byText: (text: string, scope?: Element) => {
      const wanted = text.trim().toLowerCase();
      // Every string includes the empty one, so without this check a blank text would match all
      // elements.
      return wanted
        ? deepQueryAll('*', scope).filter((each) => textOf(each, 4_000).toLowerCase().includes(wanted))
        : [];
    },
    click: (element: unknown) => clickElement(isElement(element) ? element : named(element)),
    text: (element: unknown, limit = 400) => (isElement(element) ? textOf(element, limit) : ''),
    toolkit: () => true,
  };
  // Reflect.defineProperty answers false where the global exists and can't be redefined; plain
  // assignment may still get through if it is writable.
  if (!Reflect.defineProperty(globalThis, AGENT_TOOLKIT_GLOBAL, { value, writable: true, configurable: true }))
    Reflect.set(globalThis, AGENT_TOOLKIT_GLOBAL, value);
}
