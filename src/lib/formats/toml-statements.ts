import { parseJson } from './parse-json.ts';

/** A table's header or a key with its value, with the lines it takes. */
export interface TomlStatement {
  /** The table that it opens or stands in. */
  table: string[];
  /** Absent for a header. */
  key?: string[];
  value: string;
  /** Where its first line begins, and where the line after its last does. */
  start: number;
  end: number;
}

const STRING = String.raw`"""(?:\\[^]|[^\\])*?"{3,5}|'''[^]*?'{3,5}|"(?:\\.|[^"\\\n])*"|'[^'\n]*'`;
const TOKEN = new RegExp(String.raw`${STRING}|#.*|[^]`, 'g');
const KEY_PIECE = String.raw`[\w-]+|"(?:\\.|[^"\\])*"|'[^']*'`;
const KEY = String.raw`(?:${KEY_PIECE})(?:\s*\.\s*(?:${KEY_PIECE}))*`;
const HEADER = new RegExp(String.raw`^\[\[?\s*(${KEY})\s*\]\]?$`);
const ASSIGNMENT = new RegExp(String.raw`^(${KEY})\s*=\s*([^]*)$`);
const ESCAPE = /\\(?:U(00(?:0[\dA-Fa-f]|10)[\dA-Fa-f]{4})|u[\dA-Fa-f]{4}|(\s+)|.)/g;

/** Enough of TOML to change some keys and leave all else alone: values stay text, comments are left out. */
export function tomlStatements(text: string): TomlStatement[] {
  const statements: TomlStatement[] = [];
  let table: string[] = [];
  let [code, start, depth] = ['', 0, 0];
  for (const { 0: token, index } of `${text}\n`.matchAll(TOKEN)) {
    if (token === '[' || token === '{') depth++;
    if (token === ']' || token === '}') depth--;
    if (token !== '\n' || depth > 0) {
      if (!token.startsWith('#')) code += token;
      continue;
    }
    const end = Math.min(index + 1, text.length);
    const [, header] = HEADER.exec(code.trim()) ?? [];
    const [, key, value = ''] = ASSIGNMENT.exec(code.trim()) ?? [];
    if (header) statements.push({ table: (table = keyPath(header)), value: '', start, end });
    else if (key) statements.push({ table, key: keyPath(key), value, start, end });
    [code, start, depth] = ['', end, 0];
  }
  return statements;
}

export function unquoteToml(value: string): string {
  const [, quotes = '', inner] = /^("""|'''|"|')([^]*)\1$/.exec(value) ?? [];
  if (inner === undefined) return value;
  const text = quotes.length === 3 ? inner.replace(/^\n/, '') : inner;
  if (quotes.startsWith("'")) return text;
  return text.replace(ESCAPE, (escape, wide?: string, space?: string) => {
    if (space) return '';
    const meant = wide ? String.fromCodePoint(Number.parseInt(wide, 16)) : parseJson(`"${escape}"`);
    return typeof meant === 'string' ? meant : escape;
  });
}

export function parseTomlStringArray(value: string): string[] {
  return value.startsWith('[') ? (value.match(new RegExp(STRING, 'g')) ?? []).map(unquoteToml) : [];
}

/** The texts of an inline table. */
export function parseTomlStringTable(value: string): Record<string, string> {
  const pairs = value.startsWith('{') ? value.matchAll(new RegExp(`(${KEY_PIECE})\\s*=\\s*(${STRING})`, 'g')) : [];
  return Object.fromEntries(Array.from(pairs, ([, key = '', text = '']) => [unquoteToml(key), unquoteToml(text)]));
}

function keyPath(key: string): string[] {
  return (key.match(new RegExp(KEY_PIECE, 'g')) ?? []).map(unquoteToml);
}
