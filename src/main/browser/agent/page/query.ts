/*
 * Finds elements by selector, or by tag, role, text and pointer targets, and reports the requested
 * details of as many as the limit allows, while the count covers all matches. `find` picks the
 * elements; for each property, `follow` walks the path and `plain` reduces what it finds to small
 * data that can be serialised. The layer list and the password redaction are built once per query
 * and shared by all the elements read.
 */
import { REDACTED, type QueryRequest } from '../page-requests.ts';
import { describe, layerList, roleOf, statesOf } from './describe.ts';
import { composedParent, deepQueryAll, isElement, isVisible, ownerMark, pointerCandidates } from './dom.ts';
import { attempt } from './reading.ts';
import { referenceFor, resolveElement } from './references.ts';
import { accessibleNameOf, isPassword, shortened, textOf } from './texts.ts';

const MAX_PROPERTY_CHARS = 2_000;
const MAX_LISTED = 50;
/** Hiding a shorter one wherever its letters occur would spell it out. */
const SHORTEST_SEARCHED_PASSWORD = 4;

/**
 * Hides passwords first and cuts to `max` second; without a `max`, MAX_PROPERTY_CHARS applies.
 */
type Redact = (text: string, max?: number) => string;

export function query(request: QueryRequest) {
  const matches = find(request);
  const layers = layerList();
  const redact = passwordRedaction();
  const byName = <T>(names: string[], read: (name: string) => T) =>
    Object.fromEntries(names.map((name) => [name, read(name)]));
  const read = (element: Element) => {
    const { properties, style, outerHtml, maxText } = request;
    // A getter that throws ends up as null, as a missing property does, so one bad property
    // doesn't spoil the whole answer.
    const property = (path: string): unknown => attempt(() => plain(follow(element, path), redact)) ?? null;
    const attribute = (name: string): string =>
      isPassword(element) && name === 'value' ? REDACTED : redact(element.getAttribute(name) ?? '');
    // Spreading `false` adds nothing, so a part that wasn't asked for is absent from the answer,
    // not empty.
    return {
      ...describe(element, layers),
      ...(maxText > 0 && { text: redact(textOf(element), maxText) }),
      ...(request.attributes && { attributes: byName(element.getAttributeNames(), attribute) }),
      ...(properties.length > 0 && { properties: byName(properties, property) }),
      ...(request.allProperties && { allProperties: byName(Object.keys(element), property) }),
      ...(style.length > 0 && { style: byName(style, (name) => styleOf(element, name)) }),
      ...(request.accessibility && {
        accessibility: { role: roleOf(element), name: accessibleNameOf(element), ...statesOf(element) },
      }),
      ...(outerHtml > 0 && { outerHtml: redact(element.outerHTML, outerHtml) }),
    };
  };
  return { found: matches.length > 0, count: matches.length, elements: matches.slice(0, request.limit).map(read) };
}

function find({ selector, text, role, tag, scope, pointerTargets }: QueryRequest): Element[] {
  // A selector outranks everything else: text, role, tag and scope are then ignored, and the
  // result is one element or none.
  if (selector) return [resolveElement(selector)].filter(isElement);
  const within = scope ? resolveElement(scope) : document.body;
  if (!within) return [];
  const isKind = (element: Element): boolean =>
    (!tag || element.localName.toLowerCase() === tag.toLowerCase()) &&
    (!role || roleOf(element) === role.toLowerCase());
  // With `pointerTargets` alone this stays empty and only the pointer candidates count. With a tag
  // or role as well, both lists are joined, and the Set drops elements that are in both.
  const kinds = tag || role || !pointerTargets ? deepQueryAll('*', within).filter(isKind) : [];
  const all = [...new Set([...kinds, ...(pointerTargets ? pointerCandidates(within) : [])])].filter(
    (element) => !ownerMark(element),
  );
  // Visibility is tested only in a search for text; without one, hidden elements are returned too.
  if (!text) return all;
  // Only the first 4,000 characters of an element's text are searched. The line break keeps words
  // from matching across the seam between text and name.
  const says = (element: Element): boolean =>
    `${textOf(element, 4_000)}\n${accessibleNameOf(element)}`.toLowerCase().includes(text.toLowerCase());
  // Everything around a text holds it too; the innermost element is the one meant.
  const matches = new Set(all.filter((element) => isVisible(element) && says(element)));
  // For a `b` in a `p` in a `div`, all holding the text, the `p` removes the `div` and the `b`
  // removes the `p`. Deleting from a Set during its iteration is allowed; deleted entries not yet
  // reached are skipped.
  for (const match of matches)
    for (let outer = composedParent(match); outer; outer = composedParent(outer)) matches.delete(outer);
  return [...matches];
}

function styleOf(element: Element, name: string): string {
  // `getPropertyValue` knows only dashed names, so `backgroundColor` becomes `background-color`.
  // Custom properties are case-sensitive and stay as they are.
  const dashed = name.startsWith('--') ? name : name.replaceAll(/[A-Z]/g, (capital) => `-${capital.toLowerCase()}`);
  return getComputedStyle(element).getPropertyValue(dashed);
}

/** A query asks nobody, so a path leads neither into a text's letters nor out to a document's cookies or other frames. */
function follow(element: Element, path: string): unknown {
  // Each part of the path is one step, and undefined carries through to the end. On a password
  // field, `value.length` counts the letters of REDACTED, because the step before has already
  // replaced the value.
  return path.split('.').reduce<unknown>((holder, key) => {
    if (typeof holder === 'string') return key === 'length' ? holder.length : undefined;
    if (typeof holder !== 'object' || holder === null) return undefined;
    // A path may end at a document but not go through it: `ownerDocument` gives its kind as text,
    // `ownerDocument.title` gives nothing.
    if (/^\[object (Window|\w*Document)\]$/.test(Object.prototype.toString.call(holder))) return undefined;
    return isPassword(holder) && (key === 'value' || key === 'defaultValue') ? REDACTED : Reflect.get(holder, key);
  }, element);
}

/**
 * Opens objects two levels deep, which also ends cycles: `{a: {b: {c: 1}}}` becomes `{a: {b:
 * '[object Object]'}}`. Functions, symbols and undefined become null.
 */
function plain(value: unknown, redact: Redact, depth = 0): unknown {
  if (typeof value === 'string') return redact(value);
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  if (typeof value !== 'object' || value === null) return null;
  // Comes before the depth check, so an element at any level reached is given as a reference that
  // later requests can use.
  if (isElement(value)) return { ref: referenceFor(value), tag: value.localName };
  const kind = Object.prototype.toString.call(value);
  if (depth > 1 || value instanceof Node || kind === '[object Window]') return kind;
  // Object.entries runs the object's own getters; if one throws, the whole property reads as null.
  const entries: [string, unknown][] = Object.entries(value).slice(0, MAX_LISTED);
  const read = entries.map(([key, each]) => [key, plain(each, redact, depth + 1)] as const);
  return Array.isArray(value) ? read.map(([, each]) => each) : Object.fromEntries(read);
}

/** Frameworks mirror a field's value into its attribute and their own records. Texts are cut afterwards, so no half of one stays. */
function passwordRedaction(): Redact {
  // Longest first: with "secret12" and "secret", replacing the shorter one first would leave "12"
  // standing. Empty values are dropped, or each empty text would come back as REDACTED.
  const passwords = deepQueryAll('input')
    .filter(isPassword)
    .flatMap(({ value, defaultValue }) => [value, defaultValue])
    .filter(Boolean)
    .toSorted((one, other) => other.length - one.length);
  // Lets the browser do the escaping, so the result matches `outerHTML` exactly: `a&b` stands
  // there as `a&amp;b`.
  const inMarkup = (password: string): string => {
    const holder = document.createElement('i');
    holder.title = password;
    return holder.outerHTML.slice('<i title="'.length, -'"></i>'.length);
  };
  const hide = (text: string, password: string): string => {
    const hidden = text.replaceAll(`"${inMarkup(password)}"`, `"${REDACTED}"`);
    // A password "ab" is hidden where it fills a quoted value, but the "ab" in "table" stays.
    return password.length < SHORTEST_SEARCHED_PASSWORD ? hidden : hidden.replaceAll(password, REDACTED);
  };
  return (text, max = MAX_PROPERTY_CHARS) =>
    passwords.includes(text) ? REDACTED : shortened(passwords.reduce(hide, text), max);
}
