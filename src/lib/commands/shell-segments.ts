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

class SegmentReader {
  private readonly command: string;
  private readonly posix: boolean;
  private readonly segments: ShellSegment[] = [];
  private readonly heredocs: { word: string; tabs: boolean }[] = [];
  private tokens: string[] = [];
  private token = '';
  private joint: ShellJoint = ';';
  private start = 0;
  private at = 0;

  constructor(command: string, posix: boolean) {
    this.command = command;
    this.posix = posix;
  }

  read(): ShellSegment[] | undefined {
    while (this.at < this.command.length) {
      const character = this.command.charAt(this.at);
      if (character === '"' || character === "'") {
        if (!this.readQuoted(character)) return undefined;
      } else if (character === '\\' && this.posix) this.readEscaped();
      else if (character === '#' && this.posix && this.token === '') this.skipLine();
      else if (character === ' ' || character === '\t') this.endToken(1);
      else if (character === '\n' || character === '\r') this.endLine();
      else if (!'<>&|;'.includes(character) || (!this.readDescriptor() && !this.readJoint())) this.readPlain(character);
    }
    this.endSegment(';', 0);
    return this.segments;
  }

  private readQuoted(quote: string): boolean {
    for (this.at += 1; this.at < this.command.length; this.at += 1) {
      const character = this.command.charAt(this.at);
      if (character === quote) {
        this.at += 1;
        return true;
      }
      if (this.posix && character === '\\' && quote === '"' && /["\\$`]/.test(this.command.charAt(this.at + 1)))
        this.at += 1;
      this.token += this.command.charAt(this.at);
    }
    return false;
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
    const heredocs = this.heredocs.splice(0);
    let end = from;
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
