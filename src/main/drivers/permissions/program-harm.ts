import { basename } from 'node:path';
import { CHANGES_SETTINGS, COSTS, GIVES_RIGHTS, LOSES, type Rules, SENDS, SHOWS_SECRETS } from './harmful-programs.ts';

export type Harm = 'loses' | 'costs' | 'sends' | 'changes settings' | 'gives rights' | 'shows a secret';

/** They run the program that stands among their own words, mostly on another machine or out of a package. */
const RUNS_OTHERS =
  /^(?:su|ssh|docker|docker-compose|podman|kubectl|oc|npm|pnpm|yarn|bun|uvx|rye|hatch|heroku|fly|flyctl|find|fd|python[\d.]*|php|ruby|eval)$/;

/** Their words are texts and names. */
const HANDLES_TEXT = /^(?:echo|printf|[ef]?grep|rg|ag|git|gh|find|fd|npm|npx|pnpm|yarn|man|which|cd)$/;

export const runsOthers = (program = ''): boolean => RUNS_OTHERS.test(programName(program));

interface Rule {
  harm: Harm;
  words: readonly (RegExp | 'any' | 'end')[];
  options: readonly RegExp[];
  without: readonly RegExp[];
}

/** What a command of these words must not do unasked, whatever program runs it. */
export function harmIn(words: readonly string[]): Harm | undefined {
  const programs = runsOthers(words[0]) ? words.keys().filter((at) => at === 0 || !namesFile(words, at)) : [0];
  for (const at of programs) {
    const own = words.slice(at + 1);
    const name = programName(words[at]);
    // Windows knows a program by any letters.
    const rules = [
      ...(PROGRAMS.get(name) ?? PROGRAMS.get(name.toLowerCase()) ?? []),
      ...(HANDLES_TEXT.test(name) ? [] : (PROGRAMS.get('*') ?? [])),
    ];
    const rule = rules.find((each) => holds(each, own));
    if (rule !== undefined) return rule.harm;
  }
  return undefined;
}

/** As `/etc/passwd`, at the end of a text, too, and as what `find` looks for. */
const namesFile = (words: readonly string[], at: number): boolean =>
  /\s|^\/(?!(?:.*\/)?s?bin\/)/.test(words[at] ?? '') || /^-i?name$/.test(words[at - 1] ?? '');

const programName = (word = ''): string => basename(word).replace(/\.(?:sh|exe)$/, '');

function holds({ words, options, without }: Rule, given: readonly string[]): boolean {
  const all = given.map((word, at) => (/^--?\w[^=]*$/.test(word) ? `${word}=${given[at + 1] ?? ''}` : word));
  const has = (option: RegExp): boolean => all.some((word) => option.test(word));
  return hasWords(words, given) && options.every(has) && !without.some(has);
}

function hasWords([first, ...others]: Rule['words'], given: readonly string[]): boolean {
  if (first === undefined) return true;
  if (first === 'end') return given.length === 0;
  for (const [at, word] of given.entries()) {
    if (first === 'any' ? hasWords(others, given.slice(at)) : first.test(word) && hasWords(others, given.slice(at + 1)))
      return true;
    // An option, or what may be its value.
    if (first !== 'any' && !word.startsWith('-') && !/^-[^=]+$/.test(given[at - 1] ?? '')) return false;
  }
  return false;
}

function readRules(harms: Readonly<Record<Harm, Rules>>): Map<string, Rule[]> {
  const found = new Map<string, Rule[]>();
  for (const [harm, rules] of Object.entries(harms) as [Harm, Rules][])
    for (const [names, texts] of Object.entries(rules))
      for (const name of names.split(' '))
        found.set(name, [...(found.get(name) ?? []), ...texts.map((text) => readRule(harm, text))]);
  return found;
}

function readRule(harm: Harm, text: string): Rule {
  const parts = text.split(' ').filter(Boolean);
  const chosen = (start: RegExp): string[] => parts.filter((part) => start.test(part));
  return {
    harm,
    words: chosen(/^[^!-]/).map((part) => (part === '**' ? 'any' : part === '.' ? 'end' : wholeWord(part))),
    options: chosen(/^-/).map(optionOf),
    without: chosen(/^!/).map((part) => optionOf(part.slice(1))),
  };
}

const wholeWord = (part: string): RegExp => new RegExp(`^(?:${asPattern(part)})$`, 'i');

/** One letter may stand among others, and a value behind a sign or a blank. */
function optionOf(part: string): RegExp {
  const forms = part.split('|').map((each) => {
    if (each === '-') return '-';
    if (/^-\w$/.test(each)) return `-\\w*${each.slice(1)}\\w*(?:=.*)?`;
    return asPattern(each) + (each.includes('=') ? '' : '(?:=.*)?');
  });
  return new RegExp(`^(?:${forms.join('|')})$`, 's');
}

const asPattern = (part: string): string =>
  part
    .replace(/[.+^$()[\]{}\\]/g, '\\$&')
    .replace(/\*/g, '[^]*')
    .replace(/\?/g, '.');

const PROGRAMS: ReadonlyMap<string, readonly Rule[]> = readRules({
  loses: LOSES,
  costs: COSTS,
  sends: SENDS,
  'changes settings': CHANGES_SETTINGS,
  'gives rights': GIVES_RIGHTS,
  'shows a secret': SHOWS_SECRETS,
});
