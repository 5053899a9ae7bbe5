// Runs in the pages that a person points into, in a world of its own, so that no page can see it or pretend to be it.
import {
  INSPECTOR_LIMITS,
  type InspectorCommand,
  type InspectorEvent,
  type InspectorTarget,
} from '../../../../lib/types/browser/inspector.ts';
import type { BrowserBounds, InspectorMarker } from '../../../../lib/types/browser/browser.ts';
import { INSPECTOR_STYLES } from './inspector-styles.ts';

type ElementPath = (element: Element) => string;

const MAX_QUEUED_EVENTS = 16;
const FLASH_MS = 1_600;

/** An element, and the frame of this page that holds it. */
interface Place {
  element: Element;
  frame: HTMLIFrameElement | null;
}

/**
 * Commands come in through command(), and events go out one at a time through next(). Drawing
 * reads two pieces of state: the hovered place, which owns the outline box, and the markers, which
 * own the pins. Scrolling, resizing and changes of the page move both, at most once per animation
 * frame.
 */
class Inspector {
  readonly #elementPath: ElementPath;
  readonly #host = document.createElement('div');
  readonly #root = this.#host.attachShadow({ mode: 'closed' });
  readonly #box = part('box');
  readonly #label = part('label');
  readonly #pins = part('pins');
  /**
   * Fills only while nobody waits: next() empties it before it leaves a waiter, so the two never
   * hold something at once.
   */
  readonly #queue: InspectorEvent[] = [];
  #waiter: ((event: InspectorEvent | null) => void) | undefined;
  #markers: readonly InspectorMarker[] = [];
  #hovered: Place | null = null;
  #isArmed = false;
  #flash: ReturnType<typeof setTimeout> | undefined;
  #redraw = 0;

  constructor(path: ElementPath) {
    this.#elementPath = path;
    const style = document.createElement('style');
    style.textContent = INSPECTOR_STYLES;
    this.#root.append(style, this.#box, this.#pins);
    this.#box.append(this.#label);
    this.#box.hidden = true;
    // placeAt() skips elements with this attribute. Without it, the host that covers the page
    // would be the first hit at every point.
    this.#host.setAttribute('data-tdl-owned', '');
    document.documentElement.append(this.#host);

    const redraw = (): void => this.#drawSoon();
    // Scroll events of inner elements do not bubble, so capturing is what lets the window hear
    // them.
    addEventListener('scroll', redraw, { capture: true, passive: true });
    addEventListener('resize', redraw);
    // Changes inside the shadow root are not reported to an observer out here, so drawing the box
    // and pins does not set off another drawing.
    new MutationObserver(redraw).observe(document.documentElement, {
      subtree: true,
      childList: true,
      attributes: true,
    });
    // The host covers the page while a person picks, so the page itself sees none of this.
    this.#host.addEventListener('pointermove', (event) => this.#hover(placeAt(event.clientX, event.clientY)));
    this.#host.addEventListener('pointerleave', () => this.#hover(null));
    this.#host.addEventListener('click', (event) => event.isTrusted && this.#pick(event));
    this.#host.addEventListener('wheel', scrollBelow, { passive: true });
    addEventListener('keydown', (event) => this.#onKey(event), { capture: true });
  }

  command(command: InspectorCommand): boolean {
    switch (command.name) {
      case 'arm':
      case 'disarm':
        this.#setArmed(command.name === 'arm');
        return true;
      case 'theme':
        this.#host.style.setProperty('--ink', command.theme.ink);
        this.#host.style.setProperty('--on-ink', command.theme.onInk);
        return true;
      case 'markers':
        this.#markers = command.markers.slice(0, INSPECTOR_LIMITS.markers);
        this.#draw();
        return true;
      case 'focus':
        return this.#focus(command.id, command.scroll);
      case 'cease':
        // With picking off and the markers gone, the listeners that remain on the window ask for
        // no more frames.
        this.#setArmed(false);
        this.#markers = [];
        this.#host.remove();
        return true;
    }
  }

  /** The next event. A newer wait ends an older one with nothing. */
  next(): Promise<InspectorEvent | null> {
    const queued = this.#queue.shift();
    if (queued) return Promise.resolve(queued);
    this.#waiter?.(null);
    return new Promise((resolve) => (this.#waiter = resolve));
  }

  #report(event: InspectorEvent): void {
    // One wait takes one event, hence the reset below. With nobody waiting, the 17th event is
    // dropped and the 16 older ones are kept.
    if (this.#waiter) this.#waiter(event);
    else if (this.#queue.length < MAX_QUEUED_EVENTS) this.#queue.push(event);
    this.#waiter = undefined;
  }

  #setArmed(isArmed: boolean): void {
    this.#isArmed = isArmed;
    this.#host.toggleAttribute('data-picking', isArmed);
    this.#hover(null);
  }

  #onKey(event: KeyboardEvent): void {
    if (!this.#isArmed || !event.isTrusted || event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.#setArmed(false);
    this.#report({ kind: 'closed' });
  }

  #hover(place: Place | null): void {
    this.#hovered = place;
    this.#outline(place);
  }

  #pick(event: MouseEvent): void {
    event.preventDefault();
    // Picking stays armed afterwards, so several elements can be picked in a row.
    const place = placeAt(event.clientX, event.clientY) ?? this.#hovered;
    if (!place) return;
    this.#outline(place);
    this.#report({ kind: 'pick', target: this.#describe(place) });
  }

  #describe({ element, frame }: Place): InspectorTarget {
    const ancestors: string[] = [];
    for (let at = element.parentElement; at && ancestors.length < INSPECTOR_LIMITS.ancestors; at = at.parentElement)
      ancestors.push(nameOf(at));
    return {
      selector: this.#elementPath(element),
      ...(frame && { frame: this.#elementPath(frame) }),
      url: element.ownerDocument.URL,
      tag: element.localName,
      // One of a frame is no element of this window's own kinds.
      text: ('innerText' in element ? String(element.innerText) : (element.textContent ?? ''))
        .replaceAll(/\s+/g, ' ')
        .trim()
        .slice(0, INSPECTOR_LIMITS.text),
      html: element.outerHTML.slice(0, INSPECTOR_LIMITS.html),
      ancestors,
      rect: rectOf({ element, frame }),
    };
  }

  #focus(id: string, scroll: boolean): boolean {
    const marker = this.#markers.find((each) => each.id === id);
    const place = marker && find(marker);
    if (!place) return false;
    // The jump has to be instant: the outline is measured right after it, and a smooth scroll
    // would still be under way.
    if (scroll) place.element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    this.#outline(place);
    // A second focus within the 1.6 seconds starts the time again. When it runs out, the box
    // returns to the hovered element, or hides if there is none.
    clearTimeout(this.#flash);
    this.#flash = setTimeout(() => this.#outline(this.#hovered), FLASH_MS);
    return true;
  }

  #outline(place: Place | null): void {
    this.#box.hidden = place === null;
    if (!place) return;
    const { x, y, width, height } = rectOf(place);
    Object.assign(this.#box.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    this.#label.textContent = nameOf(place.element);
    // The label is 18 pixels high and sits 2 above the box. At y = 10 it would start at -10, out
    // of sight, so it moves inside.
    this.#label.toggleAttribute('data-inside', y < 24);
  }

  #drawSoon(): void {
    if (this.#redraw === 0 && (this.#isArmed || this.#markers.length > 0))
      this.#redraw = requestAnimationFrame(() => this.#draw());
  }

  #draw(): void {
    this.#redraw = 0;
    if (this.#hovered) this.#outline(this.#hovered.element.isConnected ? this.#hovered : null);
    // Markers are looked up by selector at each drawing. One whose element is missing loses its
    // pin but stays in the list, and gets it back once the element is found again.
    const pins = this.#markers.flatMap((marker) => {
      const place = find(marker);
      return place ? [this.#pinOf(marker, rectOf(place))] : [];
    });
    this.#pins.replaceChildren(...pins);
  }

  #pinOf({ id, number, comment }: InspectorMarker, rect: BrowserBounds): HTMLElement {
    const pin = document.createElement('button');
    pin.textContent = String(number);
    pin.title = comment;
    // Pins are centred on their point, so 12 pixels keep a 20 pixel pin within the edge. In a
    // window 800 wide, a right side at 840 gives 788; a top of -30 gives 12.
    pin.style.left = `${Math.min(rect.x + rect.width, innerWidth - 12)}px`;
    pin.style.top = `${Math.max(rect.y, 12)}px`;
    pin.addEventListener('click', (event) => {
      // Otherwise the click would reach the host as well, and be reported as a pick of whatever
      // lies below the pin.
      event.stopPropagation();
      if (event.isTrusted) this.#report({ kind: 'marker', id, rect });
    });
    return pin;
  }
}

/** One for each document, however often it is asked for. */
export function ensure(key: string, path: ElementPath): boolean {
  // The property is neither writable nor configurable, so the first inspector stays, and a later
  // call's `path` is ignored.
  if (!Reflect.has(globalThis, key)) Object.defineProperty(globalThis, key, { value: new Inspector(path) });
  return true;
}

function part(name: string): HTMLElement {
  const element = document.createElement('div');
  element.className = name;
  return element;
}

function nameOf({ localName, id, classList }: Element): string {
  const [first] = classList;
  return localName + (id ? `#${id}` : first ? `.${first}` : '');
}

/** The innermost element below a point, also in a frame of the same site, which may be drawn smaller than it is. */
function placeAt(x: number, y: number): Place | null {
  const below = document.elementsFromPoint(x, y).filter((element) => !element.hasAttribute('data-tdl-owned'));
  const frame = [...document.querySelectorAll('iframe')].find((each) => {
    const { left, top, right, bottom } = each.getBoundingClientRect();
    // A frame counts too if merely an element around it was hit, as when the frame itself takes no
    // pointer events. A frame of another site has no readable contentDocument, and is then picked
    // as a plain element.
    const isUnder = below.some((element) => element === each || element.contains(each));
    return x >= left && x < right && y >= top && y < bottom && isUnder && each.contentDocument;
  });
  if (frame?.contentDocument) {
    const { left, top } = frame.getBoundingClientRect();
    const scale = scaleOf(frame);
    // From page pixels to the frame's own: with left = 100 and a scale of 0.5, x = 300 becomes
    // 400.
    const element = frame.contentDocument.elementFromPoint((x - left) / scale, (y - top) / scale);
    if (element) return { element, frame };
  }
  const [element] = below;
  return element ? { element, frame: null } : null;
}

/**
 * A frame 640 pixels wide whose window measures 1280 has a scale of 0.5. A width of 0 would give 0
 * or NaN, and 1 takes its place so that placeAt() can divide by it.
 */
const scaleOf = (frame: HTMLIFrameElement): number =>
  frame.getBoundingClientRect().width / (frame.contentWindow?.innerWidth ?? frame.clientWidth) || 1;

/** In the pixels of the page. */
function rectOf({ element, frame }: Place): BrowserBounds {
  const { x, y, width, height } = element.getBoundingClientRect();
  if (!frame) return { x, y, width, height };
  const scale = scaleOf(frame);
  const outer = frame.getBoundingClientRect();
  // The reverse of the sum in placeAt(): 400 inside that frame comes back as 100 + 400 * 0.5 =
  // 300.
  return { x: outer.x + x * scale, y: outer.y + y * scale, width: width * scale, height: height * scale };
}

function find({ selector, frame: holder }: InspectorMarker): Place | null {
  // querySelector throws on a selector it cannot parse, which then counts as an element that is
  // not there.
  try {
    const frame = holder === undefined ? null : document.querySelector<HTMLIFrameElement>(holder);
    const element = (holder === undefined ? document : frame?.contentDocument)?.querySelector(selector);
    return element ? { element, frame } : null;
  } catch {
    return null;
  }
}

/** The host takes the wheel from whatever would scroll below it. */
function scrollBelow({ clientX, clientY, deltaX, deltaY, ctrlKey }: WheelEvent): void {
  if (ctrlKey) return;
  // Climbs from the innermost element and stops at the first that moved, so a list already at its
  // end hands the wheel to what surrounds it.
  for (let at = placeAt(clientX, clientY)?.element ?? null; at; at = at.parentElement) {
    const [left, top] = [at.scrollLeft, at.scrollTop];
    // Without 'instant', smooth scrolling set by the page would not have moved yet when the next
    // line compares, and the parents would scroll too.
    at.scrollBy({ left: deltaX, top: deltaY, behavior: 'instant' });
    if (at.scrollLeft !== left || at.scrollTop !== top) return;
  }
}
