/*
 * Turns an element into the plain row by which a snapshot lists it, with its reference, role,
 * label, value, states, box and the floating layer around it. States are gathered from ARIA
 * attributes first and then from the live control, so the control has the last word. describe
 * takes the layers as an argument, in the form that layerList returns them, and does not search
 * for them itself.
 */
import { boxOf, closestComposed, deepQueryAll, isVisible, roleAttribute, rootOf } from './dom.ts';
import { deepSelector, referenceFor, type Places } from './references.ts';
import { isField, labelOf, MAX_VALUE, shortened, shownValue } from './texts.ts';

const LAYERS =
  'dialog[open], :popover-open, [aria-modal=true], [role=dialog], [role=alertdialog], [role=menu], [role=listbox], [role=tooltip]';
const ARIA_STATES = ['expanded', 'selected', 'pressed', 'invalid', 'current', 'haspopup'];
const ROLES_BY_TAG: Readonly<Record<string, string>> = {
  a: 'link',
  button: 'button',
  summary: 'button',
  textarea: 'textbox',
  select: 'combobox',
  option: 'option',
  img: 'img',
  dialog: 'dialog',
  nav: 'navigation',
  main: 'main',
  form: 'form',
  table: 'table',
  tr: 'row',
  td: 'cell',
  ul: 'list',
  ol: 'list',
  li: 'listitem',
};
const ROLES_BY_TYPE: Readonly<Record<string, string>> = {
  checkbox: 'checkbox',
  radio: 'radio',
  range: 'slider',
  search: 'searchbox',
  number: 'spinbutton',
  submit: 'button',
  reset: 'button',
  button: 'button',
  image: 'button',
  file: 'button',
};

/**
 * A written role wins over the native one. An input whose type is not in the table, such as text
 * or email, is a textbox, and an element with no known role gives an empty string.
 */
export function roleOf(element: Element): string {
  if (roleAttribute(element)) return roleAttribute(element);
  if (element instanceof HTMLInputElement) return ROLES_BY_TYPE[element.type] ?? 'textbox';
  return element instanceof HTMLHeadingElement ? 'heading' : (ROLES_BY_TAG[element.localName] ?? '');
}

/** The containers of the menus, lists and dialogs that are drawn above the page. */
export function layerList(): Element[] {
  // The position is looked for on the ancestors too, because a menu often stands unpositioned
  // inside a wrapper that floats. A list box in the normal flow of the page is left out.
  const floats = (element: Element): boolean => ['fixed', 'absolute'].includes(getComputedStyle(element).position);
  return deepQueryAll(LAYERS).filter((element) => isVisible(element) && closestComposed(element, floats));
}

export const layerRole = (layer: Element): string => roleOf(layer) || 'popover';

export const isTickBox = (element: Element): element is HTMLInputElement =>
  element instanceof HTMLInputElement && (element.type === 'checkbox' || element.type === 'radio');

/**
 * The pseudo-class also covers a control inside a disabled fieldset, which its own disabled
 * property would not show.
 */
export const isDisabled = (element: Element): boolean =>
  element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true';

export function statesOf(element: Element): Record<string, string | boolean> {
  const states: Record<string, string | boolean> = {};
  for (const name of ['checked', ...ARIA_STATES]) {
    const state = element.getAttribute(`aria-${name}`);
    // "true" and "false" become booleans and other words are kept: aria-checked="mixed" gives
    // "mixed". A missing attribute adds no key.
    if (state !== null) states[name] = state === 'true' || (state !== 'false' && state);
  }
  // Has to follow the loop, so that the real tick replaces whatever aria-checked claims.
  if (isTickBox(element)) states['checked'] = element.checked;
  if (isDisabled(element)) states['disabled'] = true;
  if (isField(element) && element.required) states['required'] = true;
  if (isField(element) && element.readOnly) states['readOnly'] = true;
  return states;
}

function valueOf(element: Element): string | undefined {
  if (element instanceof HTMLSelectElement)
    return shortened([...element.selectedOptions].map(({ text }) => text).join(', '), MAX_VALUE);
  // The value of a tick box is what a form would submit and not its state, so none is given here;
  // statesOf reports the tick.
  const holdsText = isField(element) ? !isTickBox(element) : element.hasAttribute('contenteditable');
  return holdsText ? shownValue(element) : undefined;
}

/** One row of a snapshot. */
export function describe(element: Element, layers: readonly Element[], places?: Places) {
  // The nearest layer counts: an item of a menu inside a dialog is given the menu. A layer that is
  // itself described is its own nearest.
  const layer = layers.length > 0 ? closestComposed(element, (each) => layers.includes(each)) : null;
  return {
    ref: referenceFor(element),
    tag: element.localName,
    type: element instanceof HTMLInputElement ? element.type : undefined,
    role: roleAttribute(element) || undefined,
    label: labelOf(element),
    value: valueOf(element),
    href: element instanceof HTMLAnchorElement ? shortened(element.getAttribute('href') ?? '', 200) : undefined,
    ...statesOf(element),
    layer: layer ? referenceFor(layer) : undefined,
    shadow: rootOf(element) !== document || undefined,
    visible: isVisible(element),
    selector: deepSelector(element, places),
    box: boxOf(element),
  };
}
