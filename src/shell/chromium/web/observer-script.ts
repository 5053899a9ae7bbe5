/*
 * Holds the text of a script for a page's frames and the shapes of the reports it sends. Listeners
 * on the page's events turn what happens there into one small object with a kind, which leaves as
 * JSON through the function named by OBSERVER_BINDING. Calls come back through the object that the
 * script puts on globalThis.shell. Some of these calls rest on what an earlier report left behind:
 * choose uses the field and suggestions of the last list or picker, and replaceWord uses the text
 * noted for the last menu. A second run in the same world ends at its first line, so listeners are
 * not doubled.
 */
import type { FieldPicker, Point, Rectangle } from '../../../lib/windows/view-layers.ts';
import type { ContextMenuFacts } from '../../web/web.ts';

/**
 * Callers must name this world when they evaluate shell.read or shell.choose, since the shell
 * object exists only on the globalThis where the script ran. Its replaceWord takes places within
 * the excerpt that the menu report carried, not within the whole text. With the caret at 1200 the
 * excerpt starts at 700, so a word from 495 to 500 there lies from 1195 to 1200 in the field. If
 * the text at that place is no longer the same word, nothing is replaced.
 */
export const SHELL_WORLD = 'shell';
/**
 * Put into the script's text when this module loads, so it has to be a plain identifier. It is
 * called with one JSON string, and where the function does not exist the report is dropped without
 * an error. JSON also leaves out undefined members, which is why readers must expect some to be
 * missing. Listeners pass on trusted events alone, so a page can't cause reports by dispatching
 * its own. The events that enter dispatches are ignored for the same reason, and it has to call
 * tellTyped itself.
 */
export const OBSERVER_BINDING = '__shellReport';

/**
 * One row of a list, made in two ways. For a select, optionsOf takes options and groups in
 * document order, without those that are not displayed, and stops at 2000 rows, headings included.
 * For an input with a datalist, suggest keeps up to 500 options whose value or label contains what
 * the field holds, whatever the case. It runs on the down arrow key or a click in the last 24
 * pixels of the field: with x 100 and width 200, that is from 276 on. An empty result sends no
 * report.
 */
export interface ListOption {
  /**
   * Only for show, and cut to 300 characters. A suggestion without a label shows its value
   * instead. The choice goes back as an index, so two rows that read the same, or that were cut to
   * the same text, still lead to different options.
   */
  readonly label: string;
  /** Missing for the heading of a group. */
  readonly index?: number;
  /**
   * True for each heading, and for an option that is disabled itself or through its group, as
   * :disabled covers both. Suggestions have false throughout, because suggest leaves out disabled
   * options before it numbers the rest. Their index is therefore a place in the filtered array and
   * not in the datalist: if the second of three matching options is disabled, the third gets index
   * 1, and choose looks up suggestions[1].
   */
  readonly disabled: boolean;
  /**
   * The script compares with true because a group has no such property, and an undefined value
   * would vanish from the JSON. Suggestions are not marked, even if one equals the field's text.
   * Choosing the row that a select already has changes nothing: choose finds the same
   * selectedIndex and returns before it sends input or change events, so the page does not hear of
   * a change that did not happen.
   */
  readonly selected: boolean;
}

/** Where an opened field lies in its frame, and where the pointer was last seen there. */
interface Opened {
  /**
   * In CSS pixels, measured from the top left corner of the frame's own viewport, before the
   * view's zoom is applied. PageRequests multiplies by the zoom factor and adds where the frame
   * lies, so a box at x 40 with zoom 1.5 is 60 pixels from the frame's left edge. The box is
   * measured when the report is made, and does not follow the field if the page scrolls
   * afterwards.
   */
  readonly box: Rectangle;
  /**
   * In the same pixels as the box, kept from the last pointermove or pointerover in this frame. It
   * is missing when the pointer has not been there yet, for instance when a field was reached and
   * opened by keys alone. For a frame within another, the reader then uses the corner of the box
   * in its place, which puts the list where the view last saw the pointer.
   */
  readonly pointer?: Point;
}

/** What was entered into a field: its place among all, its name, and its text or whether it is ticked. */
export type Typed = readonly [at: number, name: string, value: string | boolean];

/**
 * A hover is sent only if it differs from the last one, and leaving for an inner frame or out of
 * the page forgets the last, so coming back reports again. Reports of kind full and scrolled come
 * from the top frame alone. A typed report leaves out secrets and fields that still have their
 * initial value. Each other field uses its length plus 100 of a room of 50000, so fifty texts of
 * 900 characters just fit. A field's place and name must both match when enter puts values back;
 * those that don't are tried again after 200, 1000 and 3000 milliseconds.
 */
export type ObserverReport =
  | { readonly kind: 'hover'; readonly cursor: string; readonly title: string; readonly link: string }
  /** The page that has the keyboard now, or what a key led to there, in words. */
  | { readonly kind: 'reached'; readonly words: string }
  | { readonly kind: 'menu'; readonly facts: Omit<ContextMenuFacts, 'frameUrl'> }
  | ({ readonly kind: 'list'; readonly options: readonly ListOption[] } & Opened)
  | ({ readonly kind: 'picker'; readonly picker: FieldPicker } & Opened)
  | { readonly kind: 'copied' }
  | { readonly kind: 'full'; readonly isFull: boolean }
  | { readonly kind: 'zoom'; readonly wish: 'zoomIn' | 'zoomOut' }
  | { readonly kind: 'scrolled'; readonly x: number; readonly y: number }
  | { readonly kind: 'typed'; readonly typed: readonly Typed[] };

/** Runs in every frame, in a world that the page can't see. Tells of all that a picture of the page does not show. */
export const OBSERVER_SCRIPT = `(() => {
  if (globalThis.shell) return;
  const report = message => globalThis.${OBSERVER_BINDING}?.(JSON.stringify(message));
  const on = (type, listener, capture = true) =>
    addEventListener(type, event => { if (event.isTrusted) listener(event); }, { capture });
  const elementsOf = event => event.composedPath().filter(node => node instanceof Element);
  const linkOf = elements => elements.find(each => each.matches(':any-link'));
  const addressOf = link => (link && URL.parse(link.href.baseVal ?? link.href, document.baseURI)?.href) ?? '';
  const isTextField = each => each.matches('textarea, input:is(:not([type]), [type=text], [type=search], [type=url], [type=tel], [type=email], [type=password], [type=number])');

  function isOverText(element, { clientX: x, clientY: y }) {
    const range = new Range();
    return [...element.childNodes].slice(0, 50).some(node => {
      if (node.nodeType !== Node.TEXT_NODE) return false;
      range.selectNodeContents(node);
      return [...range.getClientRects()].some(box => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom);
    });
  }
  function cursorOf(element, event) {
    const style = getComputedStyle(element);
    const cursor = style.cursor.split(',').at(-1).trim();
    if (cursor !== 'auto') return cursor;
    const isText = isTextField(element) || element.isContentEditable || (style.userSelect !== 'none' && isOverText(element, event));
    return isText ? 'text' : 'default';
  }
  let pointer;
  let told = '';
  function hover(state) {
    const text = JSON.stringify(state);
    if (text !== told) report({ kind: 'hover', ...state });
    told = text;
  }
  // The second also comes when what lies under a resting pointer changes.
  for (const type of ['pointermove', 'pointerover']) on(type, event => {
    const elements = elementsOf(event);
    pointer = { x: event.clientX, y: event.clientY };
    if (elements.length > 0) hover({
      cursor: cursorOf(elements[0], event),
      title: (elements.find(each => each.hasAttribute('title'))?.getAttribute('title') ?? '').slice(0, 1000),
      link: addressOf(linkOf(elements)).slice(0, 8192),
    });
  });
  on('pointerout', ({ relatedTarget }) => {
    if (!relatedTarget || relatedTarget.matches?.('iframe, frame')) told = '';
  });

  const wordsOf = text => (text ?? '').replace(/\\s+/g, ' ').trim().slice(0, 600);
  /** What a screen reader would say of it. A field's own words may be a secret. */
  function heardOf(element) {
    const { type, checked, labels, ariaExpanded } = element;
    const named = element.getAttribute('aria-labelledby')?.split(' ').map(id => document.getElementById(id)?.innerText).join(' ');
    const isField = element.matches('input:not([type=submit], [type=button], [type=reset]), textarea, select') || element.isContentEditable;
    const name = named || element.ariaLabel || [...labels ?? []].map(each => each.innerText).join(' ')
      || (isField ? '' : element.innerText || element.querySelector?.('[alt]')?.alt || element.value) || element.title || element.placeholder || element.name;
    const kind = element.role || (element.matches(':any-link') ? 'link' : isField ? (/^(checkbox|radio)$/.test(type) ? type : 'field') : element.matches('button, input, summary') ? 'button' : '');
    const isOn = /^(checkbox|radio)$/.test(type) ? checked : element.ariaChecked ?? element.ariaPressed;
    const state = [isOn == null ? '' : String(isOn) === 'true' ? 'on' : 'off', ariaExpanded && (ariaExpanded === 'true' ? 'open' : 'closed')];
    const chosen = element.matches('select:not([multiple])') && element.selectedOptions[0]?.label;
    return [wordsOf(name), kind, ...state, chosen && wordsOf(chosen)].filter(Boolean).join(', ');
  }
  let keyAt = -Infinity;
  on('keydown', ({ timeStamp }) => { keyAt = timeStamp; });
  let heard;
  const HEARD = { focusin: ':not(iframe)', change: 'select, [type=checkbox], [type=radio]' };
  for (const type of Object.keys(HEARD)) on(type, event => {
    const [element] = elementsOf(event);
    if (event.timeStamp - keyAt >= 1000 || !element?.matches(HEARD[type])) return;
    // A radio button that an arrow leads to is chosen a moment later, and heard once.
    setTimeout(() => {
      const words = heardOf(element);
      if (type === 'focusin' || words !== heard) report({ kind: 'reached', words });
      heard = words;
    });
  });
  /** How the page begins. The text of a long one as a whole takes a while. */
  function read() {
    const texts = document.createTreeWalker(document.body ?? document, NodeFilter.SHOW_TEXT);
    let words = document.title + '.';
    while (words.length < 600 && texts.nextNode()) {
      const { data, parentElement } = texts.currentNode;
      if (data.trim() && parentElement?.checkVisibility({ visibilityProperty: true })) words += ' ' + data.trim();
    }
    report({ kind: 'reached', words: wordsOf(words) });
  }
  if (window === top) on('load', ({ target }) => { if (target === document) read(); });

  let writing;
  /** The page's own scripts may give up the checks, and the words of other languages are not known. */
  function writingAt(event, [element]) {
    const language = element.closest('[lang]')?.lang || navigator.language;
    const isWriting = element.isContentEditable || element.matches('textarea, input:is(:not([type]), [type=text], [type=search])');
    if (!isWriting || element.readOnly || element.disabled || !element.spellcheck || !language.startsWith('en')) return null;
    const shadowRoots = event.composedPath().filter(each => each instanceof ShadowRoot);
    const { offsetNode: node, offset } = document.caretPositionFromPoint(event.clientX, event.clientY, { shadowRoots }) ?? {};
    const text = node?.value ?? node?.data;
    if (!text) return null;
    const from = Math.max(0, offset - 500);
    writing = { node, from };
    return { text: text.slice(from, offset + 500), at: offset - from };
  }
  function menuFacts(event) {
    const elements = elementsOf(event);
    const [element] = elements;
    const link = linkOf(elements);
    const media = elements.find(each => each.matches('img, video, audio'));
    const isEditable = (isTextField(element) && !element.readOnly && !element.disabled) || element.isContentEditable === true;
    const isSecret = element.type === 'password';
    const selected = getSelection()?.toString() ?? '';
    const canCopy = selected !== '' && !isSecret;
    return {
      x: event.clientX, y: event.clientY,
      linkUrl: addressOf(link), linkText: (link?.textContent ?? '').trim().slice(0, 1000),
      mediaType: media ? media.localName.replace('img', 'image') : 'none', srcUrl: media?.currentSrc ?? '',
      selectionText: isSecret ? '' : selected.slice(0, 100000), isEditable, writing: writingAt(event, elements),
      editFlags: {
        canUndo: document.queryCommandEnabled('undo'), canRedo: document.queryCommandEnabled('redo'),
        canCut: isEditable && canCopy, canCopy, canPaste: isEditable, canDelete: isEditable && selected !== '', canSelectAll: true,
      },
    };
  }
  // Added during the event, the listener comes after all of the page's.
  on('contextmenu', first => addEventListener('contextmenu', event => {
    if (event !== first || event.defaultPrevented) return;
    event.preventDefault();
    report({ kind: 'menu', facts: menuFacts(event) });
  }, { once: true }));

  let field;
  let suggestions = [];
  function optionsOf(list) {
    return [...list.querySelectorAll('option, optgroup')].filter(each => getComputedStyle(each).display !== 'none').slice(0, 2000)
      .map(each => ({ label: each.label.slice(0, 300), index: each.index, disabled: each.matches(':disabled, optgroup'), selected: each.selected === true }));
  }
  function lookForOpenField() {
    let focused = document.activeElement;
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
    const open = focused?.matches('select:open, input:open') ? focused : document.querySelector('select:open, input:open');
    // A list that the page styles itself is part of the picture.
    if (!open || getComputedStyle(open).appearance === 'base-select') return;
    field = open;
    const { x, y, width, height } = open.getBoundingClientRect();
    const opened = { box: { x, y, width, height }, pointer };
    const { type, value, min, max, step } = open;
    report(open.localName === 'select'
      ? { kind: 'list', options: optionsOf(open), ...opened }
      : { kind: 'picker', picker: { type, value, min, max, step }, ...opened });
  }
  for (const type of ['mousedown', 'click', 'keydown', 'keypress']) on(type, () => setTimeout(lookForOpenField));

  // While somebody types, the list would take their keys: it comes by the field's arrow, or the key of that name.
  function suggest(event) {
    const element = elementsOf(event)[0];
    if (!element?.list || event.defaultPrevented) return;
    const { x, y, width, height } = element.getBoundingClientRect();
    if (event.type === 'click' ? event.clientX < x + width - 24 : event.key !== 'ArrowDown') return;
    const wanted = element.value.toLowerCase();
    suggestions = [...element.list.options].filter(each => !each.disabled && (each.value + each.label).toLowerCase().includes(wanted)).slice(0, 500);
    if (suggestions.length === 0) return;
    field = element;
    const options = suggestions.map(({ value, label }, index) => ({ label: (label || value).slice(0, 300), index, disabled: false, selected: false }));
    report({ kind: 'list', options, box: { x, y, width, height }, pointer });
  }
  for (const type of ['click', 'keydown']) on(type, suggest, false);

  let turned = 0;
  let zoomEnds;
  function zoom(event) {
    if (!event.isTrusted || !event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < 50) return;
    report({ kind: 'zoom', wish: turned < 0 ? 'zoomIn' : 'zoomOut' });
    turned = 0;
  }

  for (const type of ['copy', 'cut']) on(type, () => setTimeout(() => report({ kind: 'copied' })));
  on('keydown', ({ key }) => { if (key === 'Escape' && document.fullscreenElement) document.exitFullscreen(); });
  if (window === top) on('fullscreenchange', () => report({ kind: 'full', isFull: document.fullscreenElement !== null }));
  if (window === top) on('scrollend', ({ target }) => { if (target === document) report({ kind: 'scrolled', x: scrollX, y: scrollY }); });

  // A password stays one while the page shows it as text.
  const secrets = new WeakSet();
  // What the person enters while a page is still coming back is newer than what was there.
  const touched = new WeakSet();
  const noteSecrets = () => document.querySelectorAll('[type=password], [autocomplete*=password], [autocomplete*=cc-], [autocomplete=one-time-code]').forEach(each => secrets.add(each));
  const fieldsNow = () => [...document.querySelectorAll('input:not([type=hidden], [type=file], [type=submit], [type=button], [type=reset], [type=image]), textarea, select')];
  const stateOf = each => each.matches('[type=checkbox], [type=radio]')
    ? [each.checked, each.defaultChecked]
    : [each.value, each.localName === 'select' ? [...each.options].find(option => option.defaultSelected)?.value ?? each.options[0]?.value : each.defaultValue];
  function tellTyped() {
    noteSecrets();
    let room = 50000;
    report({ kind: 'typed', typed: fieldsNow().flatMap((each, at) => {
      const [value, initial] = stateOf(each);
      return secrets.has(each) || value === initial || (room -= String(value).length + 100) < 0 ? [] : [[at, each.id || each.name, value]];
    }) });
  }
  function enter(typed, waits = [200, 1000, 3000]) {
    noteSecrets();
    const fields = fieldsNow();
    const missing = typed.filter(([at, name, value]) => {
      const field = fields[at];
      if (!field || (field.id || field.name) !== name) return true;
      if (secrets.has(field) || touched.has(field) || stateOf(field)[0] === value) return false;
      field[typeof value === 'boolean' ? 'checked' : 'value'] = value;
      for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
      return false;
    });
    tellTyped();
    // Some pages make their fields only after they have loaded.
    if (missing.length > 0 && waits.length > 0) setTimeout(() => enter(missing, waits.slice(1)), waits[0]);
  }
  if (window === top) {
    let soon;
    for (const type of ['input', 'change']) on(type, ({ target }) => {
      touched.add(target);
      clearTimeout(soon);
      soon = setTimeout(tellTyped, 200);
    });
    for (const type of ['pointerdown', 'focusin']) on(type, noteSecrets);
  }

  globalThis.shell = {
    enter,
    read,
    choose(choice) {
      const property = field.localName === 'select' ? 'selectedIndex' : 'value';
      const chosen = typeof choice === 'number' && field.list ? suggestions[choice].value : choice;
      if (field[property] === chosen) return;
      field[property] = chosen;
      field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
      field.dispatchEvent(new Event('change', { bubbles: true }));
    },
    replaceWord([{ from, to, word }, by]) {
      const { node } = writing;
      const [start, end] = [writing.from + from, writing.from + to];
      if ((node.value ?? node.data).slice(start, end) !== word) return;
      if (node instanceof Text) getSelection().setBaseAndExtent(node, start, node, end);
      else node.focus(), node.setSelectionRange(start, end);
      // As if it were typed, so that it can be undone.
      document.execCommand('insertText', false, by);
    },
    /** A listener that can hold the wheel slows all scrolling, so it stays for a moment only. */
    expectZoom() {
      clearTimeout(zoomEnds);
      const isNew = zoomEnds === undefined;
      zoomEnds = setTimeout(() => { removeEventListener('wheel', zoom); zoomEnds = undefined; }, 1000);
      addEventListener('wheel', zoom, { passive: false });
      return isNew && window === top ? new Promise(done => requestAnimationFrame(() => setTimeout(done))) : undefined;
    },
  };
})();`;
