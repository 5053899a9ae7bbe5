/** A small reader for the XML inside office documents: well-formed, without document type definitions. */

export interface XmlElement {
  name: string;
  attributes: Readonly<Record<string, string>>;
  children: readonly (XmlElement | string)[];
  /** Of the outermost element: more follows than is read. */
  isCut?: boolean;
}

export type XmlToken =
  | { type: 'open'; name: string; attributes: Readonly<Record<string, string>> }
  | { type: 'close'; name: string }
  | { type: 'text'; text: string };

/** Namespace addresses and the prefix that names get in the answer, whatever the document calls them; '' for none. */
export type XmlPrefixes = Readonly<Record<string, string>>;

/** Whoever walks an element calls itself for each level. */
const MAX_DEPTH = 100;
/** Several hundred pages. A tree takes many times the room of its source. */
const MAX_ELEMENTS = 300_000;
/** That matter to a reader; documents declare a dozen. */
const MAX_NAMESPACES = 64;
const NO_ATTRIBUTES: Readonly<Record<string, string>> = {};
const NAMED_ENTITIES = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
]);

/** One token after the other, for documents too large to keep as a tree. An element without content opens and closes. */
export function* xmlTokens(source: string, prefixes: XmlPrefixes = {}): Generator<XmlToken, void, void> {
  const open: { rawName: string; name: string; outer: NameScope }[] = [];
  const tagName = /[^\s/>=]+/y;
  const attribute = /\s+([^\s/>=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/y;
  const tagEnd = /\s*(\/?)>/y;
  let scope = new NameScope({}, prefixes);
  let position = 0;
  const fail = (): never => {
    throw new Error('The document holds XML that is not well-formed.');
  };
  const skipPast = (end: string): number => {
    const found = source.indexOf(end, position);
    return found < 0 ? fail() : found + end.length;
  };
  const match = (pattern: RegExp): RegExpExecArray => {
    pattern.lastIndex = position;
    const found = pattern.exec(source) ?? fail();
    position = pattern.lastIndex;
    return found;
  };

  while (position < source.length) {
    const start = source.indexOf('<', position);
    const textEnd = start < 0 ? source.length : start;
    if (textEnd > position && open.length > 0)
      yield { type: 'text', text: decodeEntities(source.slice(position, textEnd)) };
    if (start < 0) break;
    position = start + 1;
    if (source.startsWith('![CDATA[', position)) {
      const from = position + '![CDATA['.length;
      position = skipPast(']]>');
      yield { type: 'text', text: source.slice(from, position - ']]>'.length) };
    } else if (source.startsWith('!--', position)) {
      position = skipPast('-->');
    } else if (source[position] === '?' || source[position] === '!') {
      position = skipPast('>');
    } else if (source[position] === '/') {
      position += 1;
      const [rawName] = match(tagName);
      match(tagEnd);
      const closed = open.pop();
      if (closed?.rawName !== rawName) return fail();
      scope = closed.outer;
      yield { type: 'close', name: closed.name };
    } else {
      const [rawName] = match(tagName);
      const raw: [string, string][] = [];
      for (attribute.lastIndex = position; ; attribute.lastIndex = position) {
        const found = attribute.exec(source);
        if (!found) break;
        position = attribute.lastIndex;
        raw.push([found[1] ?? '', decodeEntities(found[2] ?? found[3] ?? '')]);
      }
      const outer = scope;
      scope = scope.with(raw);
      const name = scope.element(rawName);
      const attributes =
        raw.length === 0 ? NO_ATTRIBUTES : Object.fromEntries(raw.map(([key, value]) => [scope.attribute(key), value]));
      yield { type: 'open', name, attributes };
      if (match(tagEnd)[1] === '/') {
        scope = outer;
        yield { type: 'close', name };
      } else {
        open.push({ rawName, name, outer });
      }
    }
  }
  if (open.length > 0) fail();
}

/** The document's outermost element. Elements named in `ignored` are left out with all they hold, and so is what follows the most that is read. */
export function parseXml(
  source: string,
  prefixes: XmlPrefixes = {},
  ignored: ReadonlySet<string> = new Set(),
): XmlElement {
  const top: (XmlElement | string)[] = [];
  const open = [top];
  let ignoredDepth = 0;
  let elements = 0;
  for (const token of xmlTokens(source, prefixes)) {
    if (token.type === 'open' && (elements += 1) > MAX_ELEMENTS) break;
    if (ignoredDepth > 0 || (token.type === 'open' && ignored.has(token.name))) {
      ignoredDepth += token.type === 'open' ? 1 : token.type === 'close' ? -1 : 0;
    } else if (token.type === 'open') {
      if (open.length > MAX_DEPTH) throw new Error('The document is nested too deeply.');
      const children: (XmlElement | string)[] = [];
      open.at(-1)?.push({ name: token.name, attributes: token.attributes, children });
      open.push(children);
    } else if (token.type === 'close') {
      open.pop();
    } else {
      open.at(-1)?.push(token.text);
    }
  }
  const root = top.find(isElement);
  if (!root) throw new Error('The document holds XML that is not well-formed.');
  return elements > MAX_ELEMENTS ? { ...root, isCut: true } : root;
}

export function isElement(node: XmlElement | string): node is XmlElement {
  return typeof node !== 'string';
}

/** The elements of that name at any depth below, in document order. */
export function* descendants(element: XmlElement, name: string): Generator<XmlElement, void, void> {
  for (const child of element.children) {
    if (!isElement(child)) continue;
    if (child.name === name) yield child;
    yield* descendants(child, name);
  }
}

/** The first element of that name at any depth below. */
export function firstDescendant(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return (element && descendants(element, name).next().value) || undefined;
}

export function childNamed(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element?.children.filter(isElement).find((child) => child.name === name);
}

export function textContent(element: XmlElement | undefined): string {
  return element?.children.map((child) => (isElement(child) ? textContent(child) : child)).join('') ?? '';
}

/** What prefixes stand for at one place in a document. */
class NameScope {
  readonly #bindings: Readonly<Record<string, string>>;
  readonly #prefixes: XmlPrefixes;
  readonly #names = new Map<string, string>();

  constructor(bindings: Readonly<Record<string, string>>, prefixes: XmlPrefixes) {
    this.#bindings = bindings;
    this.#prefixes = prefixes;
  }

  /** Keeps only the declarations that name something known, or take such a name away. */
  with(attributes: readonly (readonly [string, string])[]): NameScope {
    const declared = attributes.flatMap(([name, address]): [string, string][] => {
      if (name !== 'xmlns' && !name.startsWith('xmlns:')) return [];
      const prefix = name.slice('xmlns:'.length);
      return Object.hasOwn(this.#prefixes, address) || Object.hasOwn(this.#bindings, prefix) ? [[prefix, address]] : [];
    });
    if (declared.length === 0) return this;
    const bindings = { ...this.#bindings, ...Object.fromEntries(declared) };
    if (Object.keys(bindings).length > MAX_NAMESPACES) throw new Error('The document declares too many namespaces.');
    return new NameScope(bindings, this.#prefixes);
  }

  element(rawName: string): string {
    let name = this.#names.get(rawName);
    if (name === undefined) {
      const colon = rawName.indexOf(':');
      const address = this.#bindings[rawName.slice(0, Math.max(0, colon))];
      const prefix = address === undefined ? undefined : this.#prefixes[address];
      const localName = rawName.slice(colon + 1);
      name = prefix === undefined ? rawName : prefix === '' ? localName : `${prefix}:${localName}`;
      this.#names.set(rawName, name);
    }
    return name;
  }

  /** One without a prefix belongs to its element and to no namespace. */
  attribute(rawName: string): string {
    return rawName.includes(':') ? this.element(rawName) : rawName;
  }
}

/** Of a text or an attribute's value. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(
    /&(?:#x([\da-f]{1,6})|#(\d{1,7})|(\w{1,8}));/gi,
    (entity: string, hex?: string, decimal?: string, name = '') => {
      const code = hex !== undefined ? Number.parseInt(hex, 16) : decimal !== undefined ? Number(decimal) : undefined;
      if (code === undefined) return NAMED_ENTITIES.get(name) ?? entity;
      return code <= 0x10ffff ? String.fromCodePoint(code) : '';
    },
  );
}
