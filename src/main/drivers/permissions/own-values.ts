import { outputFiles } from '../../../lib/commands/output-files.ts';
import { allSegments, shellSegments } from '../../../lib/commands/shell-segments.ts';
import { isAbsolutePath } from '../../../lib/path-text.ts';
import { holdsPassword } from './secret-variables.ts';

const ASSIGNMENT =
  /(?:^|[\s;&|(])([a-z_]\w{0,63})=(?:"([^"$`\n]{0,400})"|'([^'\n]{0,400})'|([^\s;&|"'$`()]{0,400}))(?=[\s;&|)]|$)/gi;
/** As in `printf -v a 'rm %s' b`. */
const PRINTED =
  /\bprintf\s{1,9}-v\s{0,9}([a-z_]\w{0,63})((?:\s{1,9}(?:"[^"\n]{0,400}"|'[^'\n]{0,400}'|[^\s;&|()"']{1,400})){1,8})/gi;
const LOOP = /\bfor\s+([a-z_]\w{0,63})\s+in\s+([^;\n$`]{1,400})/gi;
/** One that holds no other, with the names that it takes. */
const LOOP_OVER_NAMES =
  /\bfor\s+([a-z_]\w{0,63})\s+in((?:\s+[\w\x80-\uffff./~@+-]{1,100}){2,16})\s{0,99}[;\n]\s{0,99}do\b((?:(?!\b(?:for|while|until|done)\b)[^]){1,2000})(?=done\b)/gi;
const USE = /\$(?:\{(\w{1,64}|[@*])(?::?(?:[-=]([^{}]{0,400})|\?[^{}]{0,400}))?\}|(\w{1,64}|[@*]))/g;
/** A value may itself hold variables. */
const MAX_ROUNDS = 3;
/** Values that hold each other could fill the memory. */
const MAX_GROWTH = 100_000;

/**
 * A new folder or file of the command's own. No program has set a variable in small letters; one in capitals may keep its
 * old value unless this is the first step.
 */
const MADE =
  /(?:^\s{0,9}(?=(?:[A-Z]|(?:[A-Z]{1,20}_)?TE?MP_?(?:DIR|FILE)?)=)|(?:^|[;&\n]\s{0,9})(?=[a-z_]))(\w{1,64})="?\$\(mktemp(?:\s{1,9}(?:-[dq]{1,2}|-t\s{1,9}[\w.-]{1,64}|[\w./-]{0,100}X))*\)"?(?=\s{0,9}(?:;|&&|\n))/g;
/** What is only added to may be there already: the agent's shell may stand in another folder than the project's. */
const WRITTEN = /(?<!>)>\s?((?:\/tmp\/)?[\w\x80-\uffff][\w\x80-\uffff./-]{0,200})(?=[\s;&|)]|$)/g;
const MAKES = /mktemp|>|\b(?:cp|sed|curl|wget|tar|zip)\b|\s(?:-o|--output)\b/;
/** Then more lies there than the command has made, or the variable may mean something else. */
const MAY_HOLD_MORE = /\b(?:mv|mount|eval|source|read|remove-\w+-?files)\b|(?:^|[;&|\n])\s{0,9}\.\s/;

/** What such a step is given is written in another language, or for people. */
const TAKES_NO_COMMANDS = /\.(?:[cm]?[jt]sx?|py|json|md|txt|html|css|sql)\b|^(?:node|python[\d.]*)\s/;

const mayHoldMore = (command: string): boolean =>
  allSegments(command).some(
    ({ text, input = '' }) => MAY_HOLD_MORE.test(text) || (!TAKES_NO_COMMANDS.test(text) && MAY_HOLD_MORE.test(input)),
  );

/** As a command begins that runs in another folder than the project's. */
const PLACE = /^cd ('[^'\n]{1,1000}'|[\w\x80-\uffff./@+-]{1,1000}) && /;

/** A command without the steps that only remove what it has made for itself, as in `tmp=$(mktemp -d); …; rm -rf "$tmp"`. */
export function withoutOwnRemovals(command: string, isThere: (path: string) => boolean): string {
  const [start, place = ''] = PLACE.exec(command) ?? [];
  const folder = place.replaceAll("'", '');
  if (start !== undefined && isThere(folder)) {
    // Had the first step failed, the others would run in the project's folder.
    const isInEither = (path: string): boolean =>
      isThere(path) || (!isAbsolutePath(path) && isThere(`${folder}/${path}`));
    return start + withoutOwnRemovals(command.slice(start.length), isInEither);
  }
  if (!MAKES.test(command) || mayHoldMore(command)) return command;
  const made = Array.from(command.matchAll(MADE), ([, name = '']) => name)
    .filter((name) => {
      const settings = new RegExp(String.raw`(?<![$\w/.-]|\$\{)${name}(?![\w/.-])|\$\{${name}(?!\})`, 'g');
      return command.match(settings)?.length === 1;
    })
    .map((name) => String.raw`\$(?:${name}|\{${name}\})`);
  const written = Array.from(command.matchAll(WRITTEN), ([, path = '']) => path)
    .filter((path) => !isThere(path) && (path.startsWith('/') || removesHere(command)))
    .map((path) => path.replaceAll('.', String.raw`\.`));
  const copied = removesHere(command) ? copiesIn(command).filter((path) => !isThere(path)) : [];
  // Where the agent's shell stands in another folder, a copy may have gone into one that lay there.
  return withoutRemovalsOf(
    withoutRemovalsOf(command, [...made, ...written], 'rfv'),
    copied.map((path) => path.replaceAll('.', String.raw`\.`)),
    'fv',
  );
}

function withoutRemovalsOf(command: string, names: readonly string[], options: string): string {
  if (names.length === 0) return command;
  const own = [...new Set(names)].join('|');
  const removal = new RegExp(
    String.raw`(?<=(?:^|[;&|({\n'"]|\b(?:then|do|else)\s)\s{0,9})rm(?:\s{1,9}-[${options}]{1,3}){0,3}(?:\s{1,9}(["']?)(?:${own})\1)(?=["'](?:\s|$)|\s{0,9}(?:$|[;&|)\n]))`,
    'g',
  );
  return command.replace(removal, 'true');
}

/** What `cp a.txt b.txt` and `curl -o b.txt` make, and what `sed -i.bak` keeps of the old text. */
const copiesIn = (command: string): string[] =>
  (shellSegments(command, { posix: true }) ?? [])
    .flatMap(({ tokens: [program = '', ...words] }) => {
      const [ending] = program === 'sed' ? words.flatMap((word) => /^-\w*i(\.\w{1,9})$/.exec(word)?.[1] ?? []) : [];
      if (ending !== undefined) return `${words.at(-1)}${ending}`;
      if (program === 'cp') return words.length === 2 ? (words[1] ?? []) : [];
      return outputFiles(program, words);
    })
    .filter((path) => /^(?:\/tmp\/)?[\w\x80-\uffff][\w\x80-\uffff./-]{0,200}$/.test(path));

/** All that it removes, it removes in its first folder: nothing in another one, and nothing on another machine. */
function removesHere(command: string): boolean {
  const steps = shellSegments(command, { posix: true }) ?? [];
  const removals = steps.filter(({ tokens }) => tokens[0] === 'rm');
  return !/\b(?:cd|pushd|popd)\b/.test(command) && command.match(/(?<![\w-])rm\b/g)?.length === removals.length;
}

/** A text of commands with the values that it gives its own variables, as a shell would read it. */
export function withOwnValues(text: string, values: Iterable<readonly [string, string]> = []): string {
  const given = [...values];
  let written = text;
  let growth = 0;
  for (let round = 0; round < MAX_ROUNDS && written.includes('$'); round++) {
    // Each name goes its own way, as in `for f in a b; do cp $f ~/.$f; done`.
    written = written.replace(LOOP_OVER_NAMES, (loop: string, name: string, list: string, body: string) => {
      const uses = new RegExp(String.raw`\$(?:${name}\b|\{${name}\})`, 'g');
      growth += body.length * list.length;
      if (growth > MAX_GROWTH || !uses.test(body)) return loop;
      const steps = list
        .trim()
        .split(/\s+/)
        .map((item) => body.replace(uses, () => item));
      return loop.slice(0, -body.length) + steps.join('');
    });
    const known = new Map(given);
    for (const [, name = '', ...forms] of written.matchAll(ASSIGNMENT)) known.set(name, forms.find(Boolean) ?? '');
    for (const [, name = '', text = ''] of written.matchAll(PRINTED))
      known.set(name, text.replace(/["']|%\w/g, '').trim());
    for (const [, name = '', list = ''] of written.matchAll(LOOP)) known.set(name, list.trim());
    const next = written.replace(USE, (use: string, braced?: string, fallback?: string, plain?: string) => {
      const name = braced ?? plain ?? '';
      // A key is there, and what stands for it otherwise is not.
      const value = known.get(name) ?? (holdsPassword(name) ? undefined : fallback);
      if (value === undefined || growth > MAX_GROWTH) return use;
      growth += value.length;
      return value;
    });
    if (next === written) break;
    written = next;
  }
  return written;
}

/** As `. "$(dirname "$0")/values.sh"`, `include $(TOP)/rules.mk` and `export $(cat values)`: what they set is not read. */
const TAKES_VALUES =
  /(?:^|[\n;&|({]|\b(?:then|do|else)\s)\s{0,99}(?:source|\.)\s{1,9}["']?[^\s;&|"']*[$`]|\bexport\s{1,9}["']?[$`]|(?:^|\n)include\s[^\n]*[$*]/;

/** An operand as `$OUT/*` begins at the root of the disk where no text gives that variable a value or asks for it. */
export function withoutUnset(operand: string, texts: ReadonlySet<string>): string {
  const [use = '', name = ''] = /^\$\{?(\w+)\}?(?=[/$])/.exec(operand) ?? [];
  if (/^(?:|\d+|npm_\w+|INIT_CWD|OLDPWD)$/.test(name) || process.env[name]) return operand;
  const isKnown = new RegExp(
    String.raw`(?<![\w$]|\$[{(])${name}(?!\w)|\{${name}:|(?:\[|test)\s+(?:!\s+)?-\w\s+"?\$+[{(]?${name}(?!\w)|\beval\b|\bset -\w*u|\bnounset\b`,
  );
  return texts.values().some((text) => isKnown.test(text) || TAKES_VALUES.test(text))
    ? operand
    : withoutUnset(operand.slice(use.length), texts);
}

/** As a text does that looks whether something is given, takes them one by one, or has functions with words of their own. */
const KNOWS_WORDS =
  /\(\s*\)\s*\{|\bfunction\s|\$#|\$\{\d:|(?:\[|test)\s[^\n\]]*(?:\$\{?\d|-[zn]\s)|\b(?:set|shift|getopts|eval|case)\b|\s-c\s/;

/** The text of a script or a function that is started with these words. */
export function withArguments(text: string, words: readonly string[]): string {
  if (!text.includes('$')) return text;
  // A quote among them would end one of the text.
  const given = words.map((word) => word.replace(/["'`\\]/g, ''));
  const all = given.join(' ');
  const values = [['@', all], ['*', all], ...given.map((word, at) => [`${at + 1}`, word] as const)] as const;
  const filled = words.length === 0 ? text : withOwnValues(text, values);
  // What it was not given is empty, as in `rm -rf "$1"/*`.
  return KNOWS_WORDS.test(text) ? filled : filled.replace(/\$(?:\{[1-9]\}|[1-9])/g, '');
}
