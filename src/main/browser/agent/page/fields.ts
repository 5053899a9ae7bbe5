/*
 * Works the form controls of a page from inside it: fields and editors take text, selects, tick
 * boxes and comboboxes take a choice, and file inputs are merely described. Functions that get a
 * selector resolve it afresh, and report a missing or unsuitable element in their answer. For
 * text, prepareTyping checks the field and places the caret, type writes everything at once, and
 * fieldValue reads what is there. For lists that are not a native select, combobox opens the list
 * and listboxOptions names its choices.
 */
import { cutText } from '../../../../lib/text-bounds.ts';
import type { PageRequests } from '../page-requests.ts';
import { isDisabled, isTickBox } from './describe.ts';
import {
  announce,
  bringIntoView,
  containsComposed,
  deepActiveElement,
  deepQuery,
  deepQueryAll,
  isVisible,
  roleAttribute,
} from './dom.ts';
import { clickElement, dispatchPress } from './pointing.ts';
import { referenceFor, resolveElement } from './references.ts';
import { contentOf, isField, isPassword, labelOf, shownValue, type Field } from './texts.ts';

const MAX_OPTIONS = 40;
/** Of one list. Each gets a reference, by which it can be chosen. */
const MAX_CHOICES = 1_000;
const NOT_EDITABLE = 'element is not editable';
/** Their keys work segments and sliders, in the order of the user's language. */
const TYPES_WITHOUT_CARET = ['date', 'time', 'datetime-local', 'month', 'week', 'color', 'range'];
const TYPES_WITHOUT_TEXT = ['checkbox', 'radio', 'submit', 'button', 'reset', 'image'];
const TICKED_ROLES = ['checkbox', 'switch', 'radio', 'menuitemcheckbox'];

const isEditor = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.isContentEditable;

/**
 * Gives the reason why text cannot go in, or undefined where it can. Something that is not a field
 * passes if its content is editable.
 */
function refusalOf(element: Element): string | undefined {
  if (!isField(element)) return isEditor(element) ? undefined : NOT_EDITABLE;
  if (element.matches(':disabled')) return 'the field is disabled';
  if (element.readOnly) return 'the field is read-only';
  if (element.type === 'file') return 'a file input takes files, not text';
  return TYPES_WITHOUT_TEXT.includes(element.type) ? NOT_EDITABLE : undefined;
}

/** Fields of numbers and mail addresses refuse `setSelectionRange`; the document's selection moves in all. */
function enter(element: Field | HTMLElement, atEnd: boolean): void {
  // Without atEnd everything stays selected, so that the next text replaces it. With atEnd the
  // caret stands behind what is already there.
  element.focus();
  if (isField(element)) element.select();
  else getSelection()?.selectAllChildren(element);
  if (atEnd && isField(element)) getSelection()?.modify('move', 'forward', 'documentboundary');
  else if (atEnd) getSelection()?.collapseToEnd();
}

/** Writes nothing. */
export function prepareTyping({ selector, append }: PageRequests['prepareTyping']) {
  const element = resolveElement(selector);
  const reason = element ? refusalOf(element) : 'not found';
  if (reason || !(element instanceof HTMLElement)) return { ok: false, reason };
  enter(element, append);
  // Focusing a paragraph inside an editor leaves the focus on the editor around it, so an editable
  // ancestor that has the focus is accepted too.
  const active = deepActiveElement();
  // The keys would go to whatever has the focus instead.
  if (active !== element && !(active && isEditor(active) && containsComposed(active, element)))
    return { ok: false, reason: 'the field did not take the focus; it may be hidden or behind a dialog' };
  // False for a date or a range input, true for a textarea, a plain text input or an editor.
  const takesKeys = !(isField(element) && TYPES_WITHOUT_CARET.includes(element.type));
  return { ok: true, takesKeys, previousLength: lengthOf(element), label: labelOf(element) };
}

/** The field has been prepared. */
export function type({ selector, text, append }: PageRequests['type']): void {
  const element = resolveElement(selector);
  if (!(element instanceof HTMLElement)) return;
  const init = { bubbles: true, composed: true, inputType: 'insertText', data: text };
  if (isField(element)) {
    // A framework watches the element's own setter, and would take the change for its own.
    const { prototype } = element instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
    // The last argument is the receiver: the setter is found on the prototype but runs on this
    // element. With "ab" in the field and "c" as the text, appending gives "abc".
    Reflect.set(prototype, 'value', append ? element.value + text : text, element);
    element.dispatchEvent(new InputEvent('beforeinput', { ...init, cancelable: true }));
    element.dispatchEvent(new InputEvent('input', init));
    // Browsers send change for edits by the user and not for a value set by a script, so it is
    // sent here.
    return announce(element, 'change');
  }
  enter(element, append);
  // The command replaces the selection made by enter and fires its own input event. When it
  // returns false nothing was inserted, so the lines below change the nodes and send that event
  // themselves.
  if (document.execCommand('insertText', false, text)) return;
  if (!append) element.replaceChildren();
  element.append(text);
  element.dispatchEvent(new InputEvent('input', init));
}

/** An editor keeps a line break where it is empty. */
const lengthOf = (element: Element): number =>
  (isField(element) ? element.value : contentOf(element).replace(/^\n$/, '')).length;

export function fieldValue({ selector }: PageRequests['fieldValue']) {
  const element = resolveElement(selector);
  if (!element) return { found: false };
  // length counts the text the field holds and not the form shown in value, so the two need not
  // agree.
  return { found: true, masked: isPassword(element), length: lengthOf(element), value: shownValue(element) };
}

export function focus({ selector }: PageRequests['focus']) {
  const element = resolveElement(selector);
  if (!element) return { focused: false, reason: 'not found' };
  // A field that already has the focus is left alone, which keeps its caret and selection where
  // they were between key presses.
  if (isField(element) && element !== deepActiveElement()) enter(element, true);
  else if (element instanceof HTMLElement || element instanceof SVGElement) element.focus();
  else bringIntoView(element);
  // Focus that lands on something inside the element counts, as when a component hands it to its
  // inner input.
  return { focused: containsComposed(element, deepActiveElement()) };
}

export function select({ selector, value, label, values }: PageRequests['select']) {
  const element = resolveElement(selector);
  if (!element) return { selected: false, reason: 'not found' };
  if (!(element instanceof HTMLSelectElement))
    return { selected: false, native: false, reason: 'element is not a select' };
  if (element.matches(':disabled')) return { selected: false, reason: 'the select is disabled' };
  // values comes first, then value, then label. If none is given the list is empty and nothing
  // matches, so the answer shows the options to choose from.
  const wanted = values.length > 0 ? values : [value || label].filter(Boolean);
  const all = [...element.options];
  // A wanted text must equal the option's value or its visible text exactly, and disabled options
  // are passed over.
  const matches = all.filter(
    (option) => !isDisabled(option) && (wanted.includes(option.value) || wanted.includes(option.text)),
  );
  if (matches.length === 0) {
    // A select with 60 options shows 40 of them and reports notShown as 20.
    const options = all.slice(0, MAX_OPTIONS).map((each) => ({ value: each.value, label: cutText(each.text, 120) }));
    const notShown = all.length - options.length;
    return { selected: false, reason: 'no option matched', options, ...(notShown > 0 && { notShown }) };
  }
  // A multiple select ends up with exactly the matches, and earlier choices outside them are
  // cleared. A single one takes the first match in the order of the page, not in that of values.
  if (element.multiple) for (const option of all) option.selected = matches.includes(option);
  else element.selectedIndex = matches[0]?.index ?? -1;
  // Changing the selection from a script fires no events, so the page learns of it through these
  // two, in the order a browser sends them.
  announce(element, 'input', 'change');
  return { selected: true, value: element.value, selectedLabels: [...element.selectedOptions].map(({ text }) => text) };
}

/** In the answer `checked` says whether the operation applied, and `state` how the control stands. */
export async function check({ selector, checked }: PageRequests['check']) {
  const element = resolveElement(selector);
  if (!element) return { checked: false, reason: 'not found' };
  if (!isTickBox(element) && !TICKED_ROLES.includes(roleAttribute(element)))
    return { checked: false, reason: 'element is not a checkbox, radio, or switch' };
  const isOn = (): boolean =>
    isTickBox(element) ? element.checked : element.matches('[aria-checked=true], [aria-pressed=true]');
  const label = labelOf(element);
  // A click would turn a control that already stands as wanted the other way, so it is left alone
  // and reported as applied but unchanged.
  if (isOn() === checked) return { checked: true, state: checked, changed: false, label };
  const { clicked, reason } = clickElement(element);
  if (!clicked) return { checked: false, reason };
  // Frameworks draw the new state after the handler has returned.
  await new Promise((resolve) => setTimeout(resolve));
  // The state is read again and not assumed. Asked to clear a radio button that is on, the click
  // leaves it on, so the answer has state true and changed false.
  return { checked: true, state: isOn(), changed: isOn() === checked, label };
}

export function combobox({ selector, open }: PageRequests['combobox']) {
  const element = resolveElement(selector);
  if (!element) return { found: false };
  if (!element.matches('[role=combobox], [aria-autocomplete], [aria-haspopup=listbox], input[list]'))
    return { found: true, combobox: false };
  // When the element cannot take text itself, the first input inside it stands for it. There may
  // be none, and then the element's own value is shown.
  const field = isField(element) || isEditor(element) ? element : deepQuery('input', element);
  const isExpanded = (): boolean => element.getAttribute('aria-expanded') === 'true';
  if (open && !isExpanded()) {
    if (element instanceof HTMLElement) element.focus();
    // Some lists open on focus alone. Pressing such a list as well could close it again, so the
    // state is looked at once more before the press.
    if (!isExpanded()) dispatchPress(element);
  }
  // fieldRef is present only where refusalOf has no objection, so a read-only field gives none.
  return {
    found: true,
    combobox: true,
    expanded: isExpanded(),
    value: shownValue(field ?? element),
    fieldRef: field && !refusalOf(field) ? referenceFor(field) : undefined,
  };
}

export function listboxOptions() {
  const lists = deepQueryAll('[role=listbox], [role=tree], [role=menu], datalist').filter(isVisible);
  // Hidden options are removed before the cut, so they use up none of a list's 1,000 places.
  const options = lists.flatMap((list) =>
    deepQueryAll('[role=option], [role=treeitem], [role=menuitem], option, li', list)
      .filter(isVisible)
      .slice(0, MAX_CHOICES),
  );
  return {
    listboxes: lists.length,
    options: options.map((option) => ({
      ref: referenceFor(option),
      label: labelOf(option),
      value: option.getAttribute('data-value') ?? option.getAttribute('value') ?? '',
      selected: option.matches('[aria-selected=true], [aria-checked=true], option:checked'),
      disabled: isDisabled(option),
    })),
  };
}

export function fileInput({ selector }: PageRequests['fileInput']) {
  const element = resolveElement(selector);
  // A missing element and one of another kind get the same answer, without a reason.
  if (!(element instanceof HTMLInputElement) || element.type !== 'file') return { available: false };
  const { multiple, accept } = element;
  return { available: true, multiple, accept, disabled: element.matches(':disabled'), ref: referenceFor(element) };
}
