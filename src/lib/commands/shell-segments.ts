/** One simple command of a chain. */
export interface ShellSegment {
  /** Quotes removed; redirections stay as they stand. */
  tokens: string[];
  text: string;
  /** What stands between it and the command before. */
  joint: ShellJoint;
  /** The texts of its here documents, */
  input?: string;
  /** and where in the command it begins, if it has only one. */
  inputAt?: number;
}

export type ShellJoint = ';' | '&' | '&&' | '|' | '||';

/** What a segment's redirections leave, and the files they name. */
export interface SegmentReferences {
  tokens: string[];
  redirectTargets: string[];
}

const REDIRECTION = /^(?:\d*|&)(<<<|<<|>>|<|>)(.*)$/s;
/** Its mark is a whole word, as in `<<E"OF"`: with a part of it, what follows the text would pass for more of the text. */
const HEREDOC = /<<(-?)[ \t]*((?:'[^'"\\\n]*'|"[^'"\\$`\n]*"|\\[^\n]|[^'"\\$`;&|<>() \t\n])+)(?=[;&|<>) \t\n]|$)/y;

/**
 * The simple commands of a command line; nothing when a quote stays open. Backslashes and comments mean something only
 * to a POSIX shell: the others, and whoever wants to be safe with all of them, read them as plain text.
 */
export function shellSegments(command: string, { posix = false } = {}): ShellSegment[] | undefined {
  return new SegmentReader(command, posix).read();
}

/** For whoever looks for harm: what stays open hides nothing of what stands behind it. */
export const allSegments = (command: string): ShellSegment[] => new SegmentReader(command, true, true).read() ?? [];

/** Nothing when a redirection can't be read, as with every here document. */
export function segmentReferences(tokens: readonly string[]): SegmentReferences | undefined {
  const references: SegmentReferences = { tokens: [], redirectTargets: [] };
  for (let at = 0; at < tokens.length; at += 1) {
    const token = tokens[at] ?? '';
    if (!/[<>]/.test(token)) {
      references.tokens.push(token);
      continue;
    }
    const [, operator, inline] = REDIRECTION.exec(token) ?? [];
    if (operator === undefined || operator.startsWith('<<')) return undefined;
    const target = inline || tokens[(at += 1)];
    if (target === undefined || /[<>]/.test(target)) return undefined;
    if (!target.startsWith('&')) references.redirectTargets.push(target);
  }
  return references;
}

/** The command with its arguments, without redirections, and the variables that are set for it alone. */
export function commandWords(tokens: readonly string[]): { words: string[]; variables: string[] } {
  const plain = segmentReferences(tokens)?.tokens ?? [...tokens];
  const start = plain.findIndex((token) => !/^\w+(?:\[.*\])?\+?=/.test(token));
  return { words: start < 0 ? [] : plain.slice(start), variables: start < 0 ? plain : plain.slice(0, start) };
}

/** The tokens after the command that are neither options nor part of a redirection. */
export function segmentOperands(tokens: readonly string[]): string[] {
  const operands: string[] = [];
  let plain = false;
  for (let at = 1; at < tokens.length; at += 1) {
    const token = tokens[at] ?? '';
    const redirection = REDIRECTION.exec(token);
    if (redirection !== null) at += redirection[2] === '' ? 1 : 0;
    else if (plain || !token.startsWith('-')) operands.push(token);
    else plain = token === '--';
  }
  return operands;
}

const MAX_DEPTH = 8;
/** What begins with these, as `"$(date "+%F")"` and `"${a:-"b c"}"`, has quotes of its own. */
const NESTED: Readonly<Record<string, readonly [opening: string, closing: string]>> = {
  '$(': ['(', ')'],
  '${': ['{', '}'],
};

class SegmentReader {
  private readonly command: string;
  private readonly posix: boolean;
  private readonly readsAll: boolean;
  private readonly segments: ShellSegment[] = [];
  private readonly heredocs: { word: string; tabs: boolean }[] = [];
  /** Where each line stands for the last time, and behind a tab those that tabs may begin. */
  private readonly lastLines = new Map<string, number>();
  private tokens: string[] = [];
  private token = '';
  private joint: ShellJoint = ';';
  private start = 0;
  private at = 0;
  private depth = 0;
  /** Of what stays open the end is looked for in vain: in as many signs as this, and not again and again. */
  private vain: { left: number };

  constructor(command: string, posix: boolean, readsAll = false) {
    this.command = command;
    this.posix = posix;
    this.readsAll = readsAll;
    this.vain = { left: 2 * command.length };
  }

  read(): ShellSegment[] | undefined {
    if (!this.readTo()) return undefined;
    this.endSegment(';', 0);
    return this.segments;
  }

  /** Whether it ends as it should. */
  private readTo(opening = '', closing = ''): boolean {
    let inner = 0;
    while (this.at < this.command.length) {
      const character = this.command.charAt(this.at);
      if (character === closing && inner === 0) return true;
      inner += character === opening ? 1 : character === closing ? -1 : 0;
      if (character === '"' || character === "'") {
        const { at, token } = this;
        if (this.readQuoted(character)) continue;
        if (!this.readsAll) return false;
        this.at = at;
        this.token = token;
        this.readPlain(character);
      } else if (character === '\\' && this.posix) this.readEscaped();
      else if (character === '#' && this.posix && this.token === '') this.skipLine();
      else if (character === ' ' || character === '\t') this.endToken(1);
      else if (character === '\n' || character === '\r') this.endLine();
      else if (!'<>&|;'.includes(character) || (!this.readDescriptor() && !this.readJoint())) this.readPlain(character);
    }
    return closing === '';
  }

  private readQuoted(quote: string): boolean {
    // As in `$'it\'s'`.
    const hasEscapes = this.posix && quote === "'" && /(?<!\\)\$$/.test(this.command.slice(this.at - 2, this.at));
    if (hasEscapes) this.token = this.token.slice(0, -1);
    let isTicked = false;
    for (this.at += 1; this.at < this.command.length; this.at += 1) {
      const character = this.command.charAt(this.at);
      if (character === quote && !isTicked) {
        this.at += 1;
        return true;
      }
      if (this.posix && quote === '"') {
        if (character === '$') {
          const end = this.endOfNested();
          this.token += this.command.slice(this.at, end);
          this.at = end;
        }
        if (character === '`') isTicked = !isTicked;
        if (character === '\\' && /["\\$`]/.test(this.command.charAt(this.at + 1))) this.at += 1;
      } else if (hasEscapes && character === '\\') this.at += 1;
      this.token += this.command.charAt(this.at);
    }
    return false;
  }

  /** Where the sign stands that closes what begins here; here, if nothing does. */
  private endOfNested(): number {
    const signs = NESTED[this.command.slice(this.at, this.at + 2)];
    if (signs === undefined || this.depth >= MAX_DEPTH || this.vain.left <= 0) return this.at;
    const inner = new SegmentReader(this.command, true);
    inner.vain = this.vain;
    inner.depth = this.depth + 1;
    inner.at = this.at + 2;
    // `${#a}` is no comment.
    inner.token = signs[1] === '}' ? '$' : '';
    if (inner.readTo(...signs)) return inner.at;
    this.vain.left -= this.command.length - this.at;
    return this.at;
  }

  private readEscaped(): void {
    const next = this.command.charAt(this.at + 1);
    if (next !== '\n') this.token += next;
    this.at += 2;
  }

  /** `2>&1` names no file; `>& file`, `&> file` and `>| file` are ways to write `> file`. */
  private readDescriptor(): boolean {
    const rest = this.command.slice(this.at, this.at + 16);
    const copied = /^[<>]&(?:\d+-?|-)(?![^\s;&|<>])/.exec(rest)?.[0];
    if (copied !== undefined) {
      if (/^\d+$/.test(this.token)) this.token = '';
      this.endToken(copied.length);
      return true;
    }
    const [file, append] = /^(?:&>(>?)|>&|>\|)/.exec(rest) ?? [];
    if (file === undefined) return false;
    if (file.startsWith('&') || !/^\d+$/.test(this.token)) this.endToken(0);
    this.token = append ? '>>' : '>';
    this.endToken(file.length);
    return true;
  }

  private readJoint(): boolean {
    const joint = /^(?:&&|\|\||[;&|])/.exec(this.command.slice(this.at, this.at + 2))?.[0] as ShellJoint | undefined;
    if (joint !== undefined) this.endSegment(joint, joint.length);
    return joint !== undefined;
  }

  private readPlain(character: string): void {
    const text = this.command.startsWith('<<<', this.at) ? '<<<' : character;
    HEREDOC.lastIndex = this.at;
    const [opening, dash, mark = ''] = (text === '<' && HEREDOC.exec(this.command)) || [];
    // As in `echo a>b`. A number before it belongs to it, and `<(…)` is a word, or a part of one.
    if ('<>'.includes(character) && !/^(?:\d*[<>]*)$/.test(this.token) && this.command.charAt(this.at + 1) !== '(')
      this.endToken(0);
    if (opening !== undefined) this.heredocs.push({ word: mark.replace(/['"]|\\(.)/g, '$1'), tabs: dash === '-' });
    this.token += opening?.replace(/\s/g, '') ?? text;
    this.at += (opening ?? text).length;
    if (opening !== undefined) this.endToken(0);
  }

  private skipLine(): void {
    const end = this.command.indexOf('\n', this.at);
    this.at = end < 0 ? this.command.length : end;
  }

  /** A here document is input, not commands. */
  private endLine(): void {
    this.endSegment(';', 1);
    const from = this.at;
    let end = from;
    const heredocs = this.heredocs.splice(0).filter((heredoc) => !this.readsAll || this.hasEnd(heredoc));
    for (const { word, tabs } of heredocs) {
      for (let line = ''; this.at < this.command.length && line !== word;) {
        const from = this.at;
        this.skipLine();
        line = this.command.slice(from, this.at).replace(tabs ? /^\t+/ : /^/, '');
        this.at += 1;
        end = line === word ? from : this.at;
      }
    }
    const reader = heredocs.length > 0 ? this.segments.at(-1) : undefined;
    if (reader !== undefined) {
      reader.input = this.command.slice(from, end);
      if (heredocs.length === 1) reader.inputAt = from;
    }
    this.start = this.at;
  }

  /** Without one it may be none, as in `$((1 << 3))`, and what follows runs. */
  private hasEnd({ word, tabs }: { word: string; tabs: boolean }): boolean {
    if (this.lastLines.size === 0) {
      let at = 0;
      for (const line of this.command.split('\n')) {
        this.lastLines.set(line, at).set(`\t${line.replace(/^\t+/, '')}`, at);
        at += line.length + 1;
      }
    }
    return (this.lastLines.get(tabs ? `\t${word}` : word) ?? -1) >= this.at;
  }

  private endToken(width: number): void {
    if (this.token !== '') this.tokens.push(this.token);
    this.token = '';
    this.at += width;
  }

  private endSegment(next: ShellJoint, width: number): void {
    const text = this.command.slice(this.start, this.at).trim();
    this.endToken(width);
    if (this.tokens.length > 0) {
      this.segments.push({ tokens: this.tokens, text, joint: this.joint });
      this.joint = next;
    } else if (next !== ';') this.joint = next;
    this.tokens = [];
    this.start = this.at;
  }
}
