/*
 * Finds where elements lie in the viewport, and clicks, scrolls or hit-tests there, answering in
 * plain data that can leave the page. Failures come back as a reason or as null instead of an
 * exception. Positions hold only until something scrolls, so the functions scroll first and
 * measure afterwards. For a point inside a frame, `placeInParent` runs in the frame and gives its
 * index, and `revealFrame` runs in the parent and uses that index to find the host element and
 * convert the point.
 */
import type { PageRequests } from '../page-requests.ts';
import {
  boxOf,
  bringIntoView,
  containsComposed,
  deepElementFromPoint,
  deepQueryAll,
  isVisible,
  ownerMark,
} from './dom.ts';
import { deepSelector, referenceFor, resolveElement } from './references.ts';
import { labelOf } from './texts.ts';

/**
 * This is the order of dispatch: each pointer event comes before its mouse counterpart, and
 * `click` comes last, after the release.
 */
const PRESS_SEQUENCE = ['pointerover', 'mouseover', 'pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];

/**
 * With null it still gives an object, with empty strings in it, so `coveredBy` stays non-null when
 * nothing at all was hit. Calling `referenceFor` may write an attribute on the element.
 */
const nameOf = (element: Element | null) => ({
  tag: element?.localName ?? '',
  selector: element ? deepSelector(element) : '',
  ref: element ? referenceFor(element) : '',
  label: element ? labelOf(element) : '',
});

function centreOf(element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
}

export function pointOf(element: Element | null) {
  if (!element) return { found: false, reason: 'not found' };
  if (!isVisible(element)) return { found: false, reason: 'the element is not visible' };
  const aim = () => {
    const { left, top, width, height } = element.getBoundingClientRect();
    // Aims a pixel short of the middle on larger sides and never past it: a side of 100 gives 49,
    // one of 20 gives 9, one of 2 gives 0.5.
    const half = (side: number): number => Math.min(side / 2, Math.max(1, side - 2) / 2);
    const [x, y] = [Math.round(left + half(width)), Math.round(top + half(height))];
    return { x, y, hit: deepElementFromPoint(x, y) };
  };
  // The page stays where the user is reading it, unless it has to move. A frame can't tell whether it is in sight.
  if (window !== window.top || !containsComposed(element, aim().hit)) bringIntoView(element);
  // Aims again because `bringIntoView` may have moved the element, which makes the first
  // measurement stale.
  const { x, y, hit } = aim();
  const coveredBy = containsComposed(element, hit) ? null : nameOf(hit);
  return { found: true, x, y, box: boxOf(element), label: labelOf(element), coveredBy };
}

export function clickElement(element: Element | null) {
  if (!element) return { clicked: false, reason: 'not found' };
  // `:disabled` covers native controls, including those inside a disabled fieldset. The property
  // check adds custom elements that keep a `disabled` property of their own; only a strict true
  // counts.
  if (element.matches(':disabled') || Reflect.get(element, 'disabled') === true)
    return { clicked: false, reason: 'the control is disabled' };
  // The browser itself would still deliver a click here, since ARIA attributes change no
  // behaviour.
  if (element.getAttribute('aria-disabled') === 'true')
    return { clicked: false, reason: 'the control says it is disabled' };
  // `click()` exists on HTMLElement and brings the browser's default action with it. SVG elements
  // have no such method and get the single events instead.
  if (element instanceof HTMLElement) {
    element.click();
    return { clicked: true, via: 'click' };
  }
  return { clicked: true, via: 'events', ...dispatchPress(element) };
}

export function dispatchPress(element: Element) {
  const { x, y } = centreOf(element);
  // `composed` lets the events leave a shadow root, so that listeners on the outer page hear them
  // as well.
  const shared = { bubbles: true, cancelable: true, composed: true, view: window, clientX: x, clientY: y, detail: 1 };
  for (const type of PRESS_SEQUENCE) {
    // The main button counts as held only for `pointerdown` and `mousedown`, where `buttons` is 1;
    // for the others it is 0.
    const init = { ...shared, buttons: Number(type.endsWith('down')) };
    element.dispatchEvent(
      type.startsWith('pointer')
        ? new PointerEvent(type, { ...init, isPrimary: true, pointerId: 1, pointerType: 'mouse' })
        : new MouseEvent(type, init),
    );
  }
  return { x, y };
}

export function hitTest({ x, y }: PageRequests['hitTest']) {
  const hit = deepElementFromPoint(x, y);
  return hit && nameOf(ownerMark(hit) ?? hit);
}

/** In its document's viewport. */
export function elementRect({ selector }: PageRequests['elementRect']) {
  const element = resolveElement(selector);
  if (!element) return null;
  // Must come before the measurement, or the rectangle would tell where the element was before the
  // scroll.
  bringIntoView(element);
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

export function scroll({ selector, to, deltaX, deltaY }: PageRequests['scroll']) {
  // Leaving out the selector means the page itself. A selector that finds nothing is a failure,
  // whereas a document without a body still goes on to the window's scrolling.
  const element = selector === undefined ? document.body : resolveElement(selector);
  if (!element && selector !== undefined) return { scrolled: false, reason: 'not found' };
  // `instant` overrides smooth scrolling set in the page's styles, so the positions read right
  // afterwards are final.
  const delta = { left: deltaX, top: deltaY, behavior: 'instant' } as const;
  // The full height is more than can be scrolled, and the browser clamps it: 3000 in a viewport of
  // 800 ends at 2200.
  const end = ({ scrollHeight }: Element) => ({ top: to === 'top' ? 0 : scrollHeight, behavior: 'instant' }) as const;
  if (!element || element === document.body || element === document.documentElement) {
    if (to) scrollTo(end(document.scrollingElement ?? document.documentElement));
    else scrollBy(delta);
    // `scrolled` is true even if the page was already at its end; the position shows whether
    // anything moved.
    return { scrolled: true, x: Math.round(scrollX), y: Math.round(scrollY) };
  }
  if (to) element.scrollTo(end(element));
  else bringIntoView(element, 'nearest');
  element.scrollBy(delta);
  return { scrolled: true, box: boxOf(element), ...centreOf(element), scrollTop: Math.round(element.scrollTop) };
}

export function viewport() {
  const { scrollWidth, scrollHeight } = document.scrollingElement ?? document.documentElement;
  return { width: innerWidth, height: innerHeight, x: scrollX, y: scrollY, scrollWidth, scrollHeight };
}

/** Windows can be compared across sites. One inside a shadow root is in no such list, and has the place -1. */
export function placeInParent() {
  // In a top page `parent` is the window itself, which is not among its own children, so the place
  // is -1 there too.
  return { place: Array.from({ length: parent.length }, (_, at) => parent[at]).indexOf(window) };
}

/** Where a point of a frame lies in this viewport, and whether a pointer there would reach the frame. */
export function revealFrame({ place, url, name, point }: PageRequests['revealFrame']) {
  const all = deepQueryAll('iframe, frame');
  // Accepts a key only if exactly one frame has it. The check on `value` keeps an empty name, or
  // the undefined window of place -1, from matching by accident.
  const only = (key: string, value: unknown): Element | undefined => {
    const matches = all.filter((each) => Reflect.get(each, key) === value);
    return value && matches.length === 1 ? matches[0] : undefined;
  };
  // Goes from the surest sign to the weakest: the window's identity, then the name, then the
  // address.
  const host = only('contentWindow', window[place]) ?? only('name', name) ?? only('src', url);
  if (!(host instanceof HTMLElement) || !isVisible(host)) return null;
  const measure = () => {
    const { left, top, width } = host.getBoundingClientRect();
    const { paddingLeft, paddingTop } = getComputedStyle(host);
    // Drawn width over layout width gives the zoom of a transform, and it serves for both axes. A
    // frame laid out 400 wide and drawn 200 wide has scale 0.5; with a border of 2 and a padding
    // of 8, point 100 lies (2 + 8 + 100) * 0.5 = 55 right of its left edge.
    const scale = width / host.offsetWidth;
    const x = left + (host.clientLeft + Number.parseFloat(paddingLeft) + point.x) * scale;
    const y = top + (host.clientTop + Number.parseFloat(paddingTop) + point.y) * scale;
    return { x, y, scale, reached: deepElementFromPoint(x, y) === host };
  };
  const measured = measure();
  if (measured.reached) return measured;
  bringIntoView(host, 'nearest');
  // `reached` can still be false here, when something lies over the frame, so the caller has to
  // look at it.
  return measure();
}
