/*
 * Reads the state of the page: a snapshot of its elements and text, the control an action would
 * reach, a wait for a condition, and the outcome of an evaluated expression. `snapshot` gathers
 * roots, layers and sibling places once and passes them to each description, which holds only
 * because it runs without yielding. `wait` polls a test made by `conditionOf`, and `attempt` turns
 * exceptions into undefined for it. `summarize` turns both results and errors into plain data.
 */
import { errorText } from '../../../../lib/error-text.ts';
import { cutText } from '../../../../lib/text-bounds.ts';
import type { PageRequests } from '../page-requests.ts';
import { describe, layerList, layerRole } from './describe.ts';
import { closestComposed, deepQuery, deepRoots, isVisible, ownerMark, roleAttribute } from './dom.ts';
import { deepSelector, referenceFor, resolveElement, type Places } from './references.ts';
import { accessibleNameOf, isPassword, labelOf, shortened, textOf } from './texts.ts';

const MAX_LAYERS = 16;
const POLL_INTERVAL_MS = 100;
const CHANGED_POLL_INTERVAL_MS = 250;
/**
 * Written as words because CONTROLS turns them into selectors: `button link` becomes
 * `[role=button], [role=link]`. Names must be separated by single spaces and hold no hyphen, which
 * `\w+` would split on.
 */
const WIDGET_ROLES =
  'button link checkbox radio switch tab menuitem menuitemcheckbox menuitemradio option treeitem combobox listbox textbox searchbox slider spinbutton';
const CONTROLS = `a[href], button, input:not([type=hidden i]), textarea, select, summary, canvas, video[controls], audio[controls],
  [contenteditable=""], [contenteditable=true], [onclick], [tabindex], [draggable=true],
  ${WIDGET_ROLES.replaceAll(/\w+/g, '[role=$&]').replaceAll(' ', ', ')}`;
const READABLE = `${CONTROLS}, label, img[alt], svg[role], h1, h2, h3, h4, h5, h6, [role=heading], [role=alert], [role=status]`;
/**
 * Narrower than CONTROLS: a mere `tabindex` or `onclick` doesn't make an element the target here.
 */
const ACTED_ON = 'a, button, input, textarea, select, [role=button], [role=tab], [role=searchbox], [role=combobox]';

export function snapshot({ interactiveOnly, maxElements, maxText }: PageRequests['snapshot']) {
  const roots = deepRoots();
  const layers = layerList();
  // Valid for this one read only, since a sibling added or removed later would shift the counted
  // places.
  const places: Places = new Map();
  // The order goes root by root and follows the document only within each, so what a shadow root
  // holds isn't listed beside its host.
  const candidates = roots
    .flatMap((root) => [...root.querySelectorAll(interactiveOnly ? CONTROLS : READABLE)])
    .filter((element) => !ownerMark(element) && !element.matches('input[type=hidden i]'));
  // One character more than wanted shows whether text was cut: with a limit of 100, a length of
  // 101 sets `truncated`, and `cutText` then takes the extra one off. A limit of 0 spares the walk
  // through the page.
  const text = maxText > 0 && document.body ? textOf(document.body, maxText + 1) : '';
  const { scrollHeight, scrollWidth } = document.scrollingElement ?? document.documentElement;
  return {
    url: location.href,
    title: document.title,
    readyState: document.readyState,
    text: cutText(text, maxText),
    scroll: {
      x: Math.round(scrollX),
      y: Math.round(scrollY),
      height: scrollHeight,
      width: scrollWidth,
      viewportWidth: innerWidth,
      viewportHeight: innerHeight,
    },
    ...(roots.length > 1 && { shadowRoots: roots.length - 1 }),
    ...(layers.length > 0 && {
      layers: layers.slice(0, MAX_LAYERS).map((layer) => ({
        role: layerRole(layer),
        ref: referenceFor(layer),
        selector: deepSelector(layer, places),
        label: labelOf(layer),
      })),
    }),
    count: candidates.length,
    truncated: candidates.length > maxElements || text.length > maxText,
    elements: candidates.slice(0, maxElements).map((element) => describe(element, layers, places)),
  };
}

/** The control that an action on this element would work. */
export function actionTarget({ selector }: PageRequests['actionTarget']) {
  const named = resolveElement(selector);
  if (!named) return null;
  // For a `span` inside a `button` this gives the button. Without such a control around it, the
  // named element stands for itself.
  const control = closestComposed(named, (element) => element.matches(ACTED_ON)) ?? named;
  // Takes only strings. The `href` of an SVG link is an object, for example, and gives an empty
  // text.
  const property = (holder: object | null, name: string): string => {
    const value: unknown = holder && Reflect.get(holder, name);
    return typeof value === 'string' ? value : '';
  };
  // A control can belong to a form elsewhere in the document through its `form` attribute, so its
  // own property is asked before the surroundings.
  const ownForm: unknown = Reflect.get(control, 'form');
  const form = ownForm instanceof HTMLFormElement ? ownForm : control.closest('form');
  // A field named "action" or "method" hides the form's own property.
  const ofForm = (name: string): string => (form ? String(Reflect.get(HTMLFormElement.prototype, name, form)) : '');
  const name = accessibleNameOf(control);
  // An absent placeholder is an empty text, which each name includes, so the name stays as it is.
  // "Search" with the placeholder "City" becomes "Search City".
  const placeholder = control.getAttribute('placeholder') ?? '';
  // A submit button's own `formmethod` and `formaction` outrank the form's. The attributes are
  // tested first because the `formAction` property gives the document's address when its attribute
  // is missing.
  return {
    tag: control.localName,
    type: isPassword(control) ? 'password' : property(control, 'type'),
    role: roleAttribute(control),
    label: name.includes(placeholder) ? name : `${name} ${placeholder}`.trim(),
    name: control.getAttribute('name') ?? '',
    href: property(control, 'href'),
    download: control.hasAttribute('download'),
    expanded: control.hasAttribute('aria-expanded'),
    formMethod: control.hasAttribute('formmethod') ? property(control, 'formMethod') : ofForm('method'),
    formAction: control.hasAttribute('formaction') ? property(control, 'formAction') : ofForm('action'),
  };
}

export async function wait(request: PageRequests['wait']) {
  const began = performance.now();
  // Has to run before the first poll: for `changed`, this call records the text that later ones
  // are compared with.
  const isMet = conditionOf(request);
  for (;;) {
    // An exception counts as not met yet, so a selector that can't be parsed runs into the timeout
    // instead of failing at once.
    const matched = attempt(isMet) ?? false;
    const waitedMs = Math.round(performance.now() - began);
    // The condition is tested before the time, so even a timeout of 0 gets one test. The wait can
    // overrun by about one interval: 250 ms with polls every 100 ms ends near 300.
    if (matched || waitedMs >= request.timeoutMs)
      return {
        ok: matched,
        matched,
        ...(request.changed && { changed: matched }),
        ...(!matched && { timedOut: true }),
        waitedMs,
        readyState: document.readyState,
        url: location.href,
      };
    // Comparing whole texts costs more than the other tests, hence the longer pause for `changed`.
    await new Promise((resolve) => setTimeout(resolve, request.changed ? CHANGED_POLL_INTERVAL_MS : POLL_INTERVAL_MS));
  }
}

/**
 * Only the first condition present counts, in the order changed, selector, text, address; with
 * none, it waits for the load to complete. `visible` matters only beside a selector and is ignored
 * with `gone`.
 */
function conditionOf({ changed, selector, gone, visible, text, urlIncludes }: PageRequests['wait']): () => boolean {
  if (changed) {
    const signature = (): string => {
      const element = selector ? deepQuery(selector) : document.body;
      // A missing element reads as empty text, so one with text that appears or goes away counts
      // as a change.
      return element ? textOf(element) : '';
    };
    const start = attempt(signature) ?? '';
    return () => signature() !== start;
  }
  if (selector)
    return () => {
      const element = resolveElement(selector);
      return gone ? !element : element !== null && (!visible || isVisible(element));
    };
  // Unlike the text search of a query, this one is case-sensitive.
  if (text) return () => textOf(document.body).includes(text);
  if (urlIncludes) return () => location.href.includes(urlIncludes);
  return () => document.readyState === 'complete';
}

/**
 * Covers synchronous failures only; a promise that rejects later passes through. A `read` that
 * returns undefined looks the same as one that threw.
 */
export function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/**
 * Takes a function rather than a promise, so that an exception thrown while starting is caught as
 * well.
 */
export async function summarize(expression: () => Promise<unknown>) {
  try {
    return { ok: true, value: plainValue(await expression()) };
  } catch (error) {
    return { ok: false, error: cutText(errorText(error), 3_200) };
  }
}

const textForm = (value: unknown): string => String(value);

function plainValue(value: unknown): unknown {
  if (value === undefined || value === null) return null;
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  if (typeof value === 'string') return shortened(value, 3_200);
  // Must come before the JSON attempt, which would turn an element into little more than an empty
  // object.
  if (value instanceof Element)
    return attempt(() => ({ element: deepSelector(value), ref: referenceFor(value) })) ?? '[element]';
  // Functions, big integers and cyclic objects fail in JSON and fall back to their string form; if
  // that throws too, as for an object without a prototype, the fixed text remains.
  return attempt((): unknown => JSON.parse(JSON.stringify(value))) ?? attempt(() => textForm(value)) ?? '[value]';
}
