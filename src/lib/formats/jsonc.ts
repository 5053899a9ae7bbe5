import { type Node, type ParseError, parse, parseTree } from 'jsonc-parser';

/** Object keys and list positions, from the top-level value down. */
export type KeyPath = readonly (string | number)[];

const OPTIONS = { allowTrailingComma: true, allowEmptyContent: true };
const STRING = String.raw`"(?:[^"\\]|\\[^])*"?`;
const COMMENT = String.raw`//[^\r\n]*|/\*[^]*?(?:\*/|$)`;
const TOKEN = new RegExp(String.raw`${STRING}|${COMMENT}|\S`, 'g');
const BLANKS = new RegExp(String.raw`(?:\s|${COMMENT})*`, 'y');

/** JSON with comments and trailing commas; undefined when it does not parse. An empty text has no value. */
export function parseJsonc(text: string): { value: unknown } | undefined {
  const errors: ParseError[] = [];
  const value: unknown = parse(withoutByteOrderMark(text), errors, OPTIONS);
  return errors.length === 0 ? { value } : undefined;
}

/** The text if it parses, else its comma repair if that does. */
export function validatedJsoncText(text: string): string | undefined {
  if (parseJsonc(text)) return text;
  const mended = sanitizeJsoncCommas(text);
  return parseJsonc(mended) && mended;
}

/** Without the commas that are doubled or stand next to a bracket. Strings and comments stay as they are. */
export function sanitizeJsoncCommas(text: string): string {
  const tokens = [...text.matchAll(TOKEN)].filter(([token]) => !/^\/[/*]/.test(token));
  const stray = new Set<number>();
  let previous = '';
  for (const [at, { 0: token, index }] of tokens.entries()) {
    const next = tokens[at + 1]?.[0] ?? '';
    if (token === ',' && (/^[{[]$/.test(previous) || /^[,}\]]$/.test(next))) stray.add(index);
    else previous = token;
  }
  return text.replace(/,/g, (comma, index: number) => (stray.has(index) ? '' : comma));
}

/**
 * The text with one value set, missing parents included, or removed when it is undefined. The parser's own editing is
 * not used: it moves and drops the comments next to the place.
 */
export function editJsonc(text: string, path: KeyPath, value?: unknown): string {
  let node = parseTree(withoutByteOrderMark(text), [], OPTIONS);
  if (!node) {
    if (value === undefined) return text;
    return `${text}${/[^\n]$/.test(text) ? '\n' : ''}${render(text, nested(path, value), '')}`;
  }
  for (const [depth, key] of path.entries()) {
    const child: Node | undefined = childOf(node, key);
    if (!child) return value === undefined ? text : insert(text, node, key, nested(path.slice(depth + 1), value));
    node = child;
  }
  return value === undefined ? remove(text, node) : replace(text, node, value);
}

function childOf({ type, children = [] }: Node, key: string | number): Node | undefined {
  if (typeof key === 'number') return type === 'array' ? children[key] : undefined;
  return type === 'object'
    ? children.findLast((member) => member.children?.[0]?.value === key)?.children?.[1]
    : undefined;
}

function nested(path: KeyPath, value: unknown): unknown {
  return path.reduceRight((inner, key) => (typeof key === 'number' ? [inner] : { [key]: inner }), value);
}

function replace(text: string, node: Node, value: unknown): string {
  return text.slice(0, node.offset) + render(text, value, indentAt(text, node.offset)) + text.slice(endOf(node));
}

function insert(text: string, parent: Node, key: string | number, value: unknown): string {
  if (parent.type === 'null') return replace(text, parent, nested([key], value));
  if (parent.type !== (typeof key === 'number' ? 'array' : 'object')) {
    throw new Error(`"${key}" cannot be set in a value of the type ${parent.type}`);
  }
  const outer = indentAt(text, parent.offset);
  const indent = outer + indentUnit(text);
  const member = `${typeof key === 'number' ? '' : `${JSON.stringify(key)}: `}${render(text, value, indent)}`;
  const close = endOf(parent) - 1;
  const last = parent.children?.at(-1);
  const hasTrailingComma = last !== undefined && commaAfter(text, last) !== undefined;
  const before = text.slice(0, close).trimEnd();
  const gap = text.slice(before.length, close);
  const head = last && !hasTrailingComma ? `${before.slice(0, endOf(last))},${before.slice(endOf(last))}` : before;
  const line = `${lineEnd(text)}${indent}${member}${hasTrailingComma ? ',' : ''}`;
  return head + line + (gap.includes('\n') ? gap : lineEnd(text) + outer) + text.slice(close);
}

function remove(text: string, value: Node): string {
  const member = value.parent?.type === 'property' ? value.parent : value;
  const siblings = member.parent?.children ?? [];
  const previous = siblings[siblings.indexOf(member) - 1];
  const comma = commaAfter(text, member) ?? (previous && commaAfter(text, previous));
  const withoutComma = (from: number, to: number) =>
    comma !== undefined && comma >= from && comma < to
      ? text.slice(from, comma) + text.slice(comma + 1, to)
      : text.slice(from, to);
  const [head, tail] = [withoutComma(0, member.offset), withoutComma(endOf(member), text.length)];
  // A line that held nothing else goes with it.
  return (/^[ \t]*\r?\n/.test(tail) ? head.replace(/\r?\n[ \t]*$/, '') : head) + tail;
}

function commaAfter(text: string, node: Node): number | undefined {
  BLANKS.lastIndex = endOf(node);
  BLANKS.test(text);
  return text[BLANKS.lastIndex] === ',' ? BLANKS.lastIndex : undefined;
}

function render(text: string, value: unknown, indent: string): string {
  return JSON.stringify(value, null, indentUnit(text)).replaceAll('\n', lineEnd(text) + indent);
}

function indentAt(text: string, offset: number): string {
  return /^[ \t]*/.exec(text.slice(text.lastIndexOf('\n', offset) + 1, offset))?.[0] ?? '';
}

const indentUnit = (text: string): string => /^[ \t]+(?=")/m.exec(text)?.[0] ?? '  ';
const lineEnd = (text: string): string => (text.includes('\r\n') ? '\r\n' : '\n');
const endOf = (node: Node): number => node.offset + node.length;
/** A space in its place keeps every offset. */
const withoutByteOrderMark = (text: string): string => text.replace(/^\uFEFF/, ' ');
