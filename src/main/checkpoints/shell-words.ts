/** A word of a command line, or what stands between words. */
export interface ShellWord {
  /** Quotes removed. What a shell would not expand, although it looks so, is masked: see `plainText`. */
  value: string;
  operator: boolean;
  /** The lines that follow a `<<`. */
  body?: string;
}

const OPERATORS = /&>>|&>|>>|>\||>&|<<<|<<-|<<|<&|<>|&&|\|\||\|&|;;|[;&|<>()\n]/y;
/** Signs that mean something to a shell unless they are quoted. */
const EXPANDING = /[$`*?[\]{}~]/g;
const MASK = 0xe000;
/** With the line of its command. Quotes and brackets mean nothing in it. */
const HEREDOC = /(?<!<)<<-?[ \t]*(["']?)([\w.-]+)\1[^\n]*\n(?:[^\n]*\n)*?\t*\2(?=\n|$)/y;

/** Splits a command line without expanding anything; nothing when a quote stays open. */
export function shellWords(command: string): ShellWord[] {
  const words: ShellWord[] = [];
  const heredocs: { opener: ShellWord; delimiter: string; tabs: boolean }[] = [];
  let word: string | undefined;
  let at = 0;
  const endWord = () => {
    if (word === undefined) return;
    const opener = words.at(-1);
    const isDelimiter = opener?.operator === true && /^<<-?$/.test(opener.value);
    if (isDelimiter) heredocs.push({ opener, delimiter: plainText(word), tabs: opener.value === '<<-' });
    words.push({ value: word, operator: false });
    word = undefined;
  };
  const readHeredocs = () => {
    for (const { opener, delimiter, tabs } of heredocs.splice(0)) {
      const lines: string[] = [];
      while (at < command.length) {
        const end = command.indexOf('\n', at);
        const line = command.slice(at, end === -1 ? undefined : end).replace(tabs ? /^\t+/ : /^/, '');
        at = end === -1 ? command.length : end + 1;
        if (line === delimiter) break;
        lines.push(line);
      }
      opener.body = lines.join('\n');
    }
  };

  while (at < command.length) {
    const character = command.charAt(at);
    OPERATORS.lastIndex = at;
    const operator = OPERATORS.exec(command)?.[0];
    if (character === '\\') {
      const next = command.charAt(at + 1);
      if (next !== '\n') word = (word ?? '') + mask(next);
      at += 2;
    } else if (character === "'" || character === '"') {
      const end = closingQuote(command, at);
      if (end === -1) return [];
      const text = command.slice(at + 1, end);
      word = (word ?? '') + (character === "'" ? mask(text) : maskDoubleQuoted(text));
      at = end + 1;
    } else if (command.startsWith('$(', at)) {
      const end = substitutionEnd(command, at + 1);
      word = (word ?? '') + command.slice(at, end);
      at = end;
    } else if (operator !== undefined) {
      // The number in front of a redirection names a stream.
      if (/^[<>]/.test(operator) && word !== undefined && /^\d+$/.test(word)) word = undefined;
      endWord();
      words.push({ value: operator, operator: true });
      at += operator.length;
      if (operator === '\n') readHeredocs();
    } else if (character === '#' && word === undefined) {
      const end = command.indexOf('\n', at);
      at = end === -1 ? command.length : end;
    } else if (' \t\r'.includes(character)) {
      endWord();
      at += 1;
    } else {
      word = (word ?? '') + character;
      at += 1;
    }
  }
  endWord();
  return words;
}

/** The text a word stands for; nothing when a shell would still expand it. */
export function plainText(word: string): string;
export function plainText(word: string, expanded: true): string | undefined;
export function plainText(word: string, expanded = false): string | undefined {
  if (expanded && word.search(EXPANDING) !== -1) return undefined;
  return word.replace(/[\ue000-\ue07f]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - MASK));
}

/** As if it stood in quotes. */
export function mask(text: string): string {
  return text.replace(EXPANDING, (sign) => String.fromCharCode(sign.charCodeAt(0) + MASK));
}

const PATTERN = /[*?[]/;

/** How what a shell's pattern stands for is written as an expression. */
export const patternSource = (pattern: string, any = '.*'): string =>
  pattern.replace(/\[([!^]?)([^\]]+)\]|\\?([^])/g, (part, not: string | undefined, set?: string) => {
    if (set !== undefined) return `[${not ? '^' : ''}${set.replace(/([^])-([^])|[^]/g, rangeSource)}]`;
    return part === '*' ? any : part === '?' ? '.' : RegExp.escape(plainText(part.slice(-1)));
  });

/** One that is written the wrong way round stands for nothing. */
function rangeSource(part: string, from?: string, to?: string): string {
  if (from === undefined || to === undefined) return RegExp.escape(part);
  return from <= to ? `${RegExp.escape(from)}-${RegExp.escape(to)}` : '';
}

/** Which of these files, or of the folders in which they lie, a pattern stands for as a shell reads it. */
export function filesMatching(pattern: string, files: readonly string[]): string[] {
  if (!PATTERN.test(pattern)) return [];
  const patterns = pattern.split('/');
  const names = patterns.map((name) => plainText(name));
  const matchers = patterns.map((name) => new RegExp(`^${patternSource(name)}$`, 's'));
  const places = new Set(files.map((path) => path.split('/').slice(0, names.length).join('/')));
  const isMeant = (name: string, at: number): boolean =>
    name === names[at] || (!name.startsWith('.') && matchers[at]?.test(name) === true);
  return [...places].filter((path) => path.split('/').length === names.length && path.split('/').every(isMeant));
}

function maskDoubleQuoted(text: string): string {
  return text.replace(
    /\$\{\w+(?:[#%/][^}]*)?\}|\\([\\"$`\n])|([*?[\]{}~])/g,
    (match, escaped: string | undefined, sign: string | undefined) => {
      if (match.startsWith('$')) return match;
      return escaped === '\n' ? '' : mask(escaped ?? sign ?? '');
    },
  );
}

function closingQuote(command: string, start: number): number {
  const quote = command.charAt(start);
  if (quote === "'") return command.indexOf(quote, start + 1);
  for (let at = start + 1; at < command.length; at += 1) {
    if (command.charAt(at) === '\\') at += 1;
    else if (command.startsWith('$(', at)) at = substitutionEnd(command, at + 1) - 1;
    else if (command.charAt(at) === quote) return at;
  }
  return -1;
}

function substitutionEnd(command: string, start: number): number {
  let depth = 0;
  for (let at = start; at < command.length; at += 1) {
    const character = command.charAt(at);
    HEREDOC.lastIndex = at;
    if (HEREDOC.test(command)) at = HEREDOC.lastIndex - 1;
    else if (character === '\\') at += 1;
    else if (character === "'" || character === '"') {
      const end = closingQuote(command, at);
      if (end === -1) return command.length;
      at = end;
    } else if (character === '(') depth += 1;
    else if (character === ')' && (depth -= 1) === 0) return at + 1;
  }
  return command.length;
}
