/**
 * Finds, walks and measures elements across open shadow roots, at which the DOM's own queries
 * stop. Searching downwards rests on deepRoots, which gathers the roots a selector is then run in;
 * searching upwards rests on composedParent, which the closest and contains tests follow. Closed
 * shadow roots stay out of reach, because their hosts report no shadowRoot.
 */
export const OWNED_ATTRIBUTE = 'data-tdl-owned';
export const SHADOW_STEP = ' >>> ';

export type Root = Document | ShadowRoot;

export const isElement = (value: unknown): value is Element => value instanceof Element;
/** The app's own node at or above it. */
export const ownerMark = (element: Element): Element | null => element.closest(`[${OWNED_ATTRIBUTE}]`);
export const roleAttribute = (element: Element): string => element.getAttribute('role')?.trim().toLowerCase() ?? '';

/**
 * For an element that is not attached, getRootNode gives its topmost ancestor, and this still
 * answers document. The result therefore does not prove that the element is in the page.
 */
export function rootOf(element: Element): Root {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root : document;
}

/** The scope, then every open shadow root in it, at any depth. */
export function deepRoots(scope: Root | Element = document): (Root | Element)[] {
  // The scope's own shadow root is added by hand, since the query below matches descendants and
  // not the scope itself.
  const roots = isElement(scope) && scope.shadowRoot ? [scope, scope.shadowRoot] : [scope];
  // The array grows while it is walked, and the loop reaches what is pushed, which is how nested
  // roots are found.
  for (const root of roots)
    for (const element of root.querySelectorAll('*')) if (element.shadowRoot) roots.push(element.shadowRoot);
  return roots;
}

export function deepQueryAll(selector: string, scope?: Element): Element[] {
  // For "my-list >>> .row", my-list is looked for in every root, then .row in the shadow root of
  // each match. A match without a shadow root contributes nothing.
  const [first = '', ...inner] = selector.split(SHADOW_STEP);
  return inner.reduce(
    (hosts, step) => hosts.flatMap(({ shadowRoot }) => [...(shadowRoot?.querySelectorAll(step) ?? [])]),
    deepRoots(scope).flatMap((root) => [...root.querySelectorAll(first)]),
  );
}

export const deepQuery = (selector: string, scope?: Element): Element | null =>
  deepQueryAll(selector, scope)[0] ?? null;

/** Its parent as the page is drawn: through slots, and out of shadow roots. */
export function composedParent({ assignedSlot, parentElement, parentNode }: Element): Element | null {
  // The slot has to come first: a slotted element is drawn inside the slot, although its
  // parentElement is the host.
  return assignedSlot ?? parentElement ?? (parentNode instanceof ShadowRoot ? parentNode.host : null);
}

export function closestComposed(from: Element | null, matches: (element: Element) => boolean): Element | null {
  let element = from;
  while (element && !matches(element)) element = composedParent(element);
  return element;
}

export const containsComposed = (container: Element, node: Element | null): boolean =>
  closestComposed(node, (element) => element === container) !== null;

export function deepElementFromPoint(x: number, y: number): Element | null {
  let hit = document.elementFromPoint(x, y);
  for (;;) {
    const inner = hit?.shadowRoot?.elementFromPoint(x, y);
    // A shadow root can answer with its own host or with slotted content that belongs to another
    // tree. Going on from there could circle without end, so the descent stops at the last element
    // reached.
    if (!inner || inner === hit || inner.getRootNode() !== hit?.shadowRoot) return hit;
    hit = inner;
  }
}

export function deepStackFromPoint(x: number, y: number, root: Root = document): Element[] {
  return root
    .elementsFromPoint(x, y)
    .filter((element) => rootOf(element) === root)
    .flatMap((element) => [...(element.shadowRoot ? deepStackFromPoint(x, y, element.shadowRoot) : []), element]);
}

export function deepActiveElement(): Element | null {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  return active;
}

/** A transparent control counts: pages lay them over their own drawings of check boxes and file buttons. */
export function isVisible(element: Element): boolean {
  // Opacity is not among the properties asked about, which is what lets transparent controls
  // through.
  if (!element.checkVisibility({ visibilityProperty: true })) return false;
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0;
}

export function boxOf(element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

export function bringIntoView(element: Element, inline: ScrollLogicalPosition = 'center'): void {
  // Instant even where the page asks for smooth scrolling, so that a position read straight
  // afterwards is final.
  element.scrollIntoView({ block: 'center', inline, behavior: 'instant' });
}

/** Those that only their cursor shows to be clickable. The cursor is inherited, so the outermost stands for its content. */
export function pointerCandidates(scope?: Element): Element[] {
  const points = (element: Element | null): boolean => !!element && getComputedStyle(element).cursor === 'pointer';
  return deepQueryAll('*', scope).filter(
    (element) =>
      !(element instanceof SVGElement) && !ownerMark(element) && points(element) && !points(composedParent(element)),
  );
}

export function announce(element: Element, ...types: string[]): void {
  // composed carries the event out of shadow roots, so that listeners further up hear of a field
  // inside a component.
  for (const type of types) element.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
}
