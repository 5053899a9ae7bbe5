import { allSegments, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { withPlainSigns } from '../../../lib/commands/shell-words.ts';
import { isAbsolutePath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles, RefusedCommand } from '../../../lib/types/permission.ts';
import { commandWordsOf, copiedBy, functionsIn, givenText, outputsIn, writtenBy } from './command-words.ts';
import { repositoryAround } from './git-repository.ts';
import { withoutUnset, withOwnValues } from './own-values.ts';
import type { Script } from './program-texts.ts';

const MAX_LATER = 8;
const MAX_COPIED = 100_000;
/** A loop that reads what a command behind it prints, as one behind a pipe does. */
const READING_LOOP = /\bwhile\b([^]{1,2000}?\bdone)\s{0,9}<\s{0,9}<\(([^()]{1,1000})\)/g;
/** Where the shell stands, and where the repository does. */
const PLACE =
  /\$PWD\b|\$\{PWD\}|\$\(\s{0,9}(?:pwd(?:\s-[LP])?|(git\srev-parse\s--show-toplevel)(?:\s2>\S{1,20})?)\s{0,9}\)|`(?:pwd|(git\srev-parse\s--show-toplevel))`/g;
const MAX_PATH = 512;
const SETS_VARIABLE = /^(?:(?:export|local|readonly|declare)\s{1,9})?([a-z_]\w{0,63})=/i;
const VARIABLE = /^\w+=[^$`"']*$/;
/** Of a command, and of all scripts together: the user's own, as that of a version manager, may have more. */
export const MAX_STEPS = 2_500;

/** Whose words a step is: the command's own, or those of a script that lay there before. */
export type Origin = 'command' | 'script';

export interface Ownership {
  /** Whether losing it is none of the project's business. */
  isOutside(path: string): boolean;
  /** Whether git may remove there what it doesn't track, and also what it ignores. */
  mayClean(folder: string | undefined, ignored: boolean): boolean;
  /** What the text of a script does with a secret that is not the project's. */
  secretIn(script: Script): string | undefined;
  isSecret(path: string): boolean;
  /** Whether the agent has written it itself. */
  isAgentsOwn(path: string): boolean;
  /** Whether it is the app's own, and no agent's to use. */
  isAppFile(path: string): boolean;
  /** Whether a build or the agent made it, or nobody minds. */
  isOwnWork(path: string): boolean;
  /** Whether nothing brings back what is there: no build, and no undo. Of what a new file takes the place of, more comes back. */
  isLost(path: string, isReplaced?: boolean): boolean;
  onReplaced(path: string): void;
  /** Of this conversation. */
  refused: readonly RefusedCommand[];
  /** The addresses that the agent has given the project's repository, by the names of the remotes. */
  addresses: ReadonlyMap<string, string>;
  /** What this turn's commands have moved into the project from where no undo reaches. */
  brought: Set<string>;
  /** Whether all of the project lies there. */
  isProject(path: string): boolean;
  /** Whether no other machine is likely to have it. */
  isPrivate(path: string): boolean;
}

/** What did not run in this conversation for one reason. */
export interface Refusals {
  /** That reason, as in "does what you have said no to". */
  what: string;
  /** What would have been taken away. */
  places: readonly string[];
  /** Those that stood there by their names, and not as one of a pattern's. */
  named: readonly string[];
  /** Commands that destroy something else, or change a file in its place. */
  lines: ReadonlySet<string>;
  /** Secret files that were to be used. */
  secrets: readonly string[];
}

/** What a new file holds: something that no other machine has, or the project as a whole. */
export type Copied = 'private' | 'project';

/** What is known while a command is read with the scripts that it starts. */
export interface FileReader extends Ownership {
  files: PolicyFiles;
  /** What the command itself writes into files, which later steps may start. */
  written: Map<string, string>;
  /** The same of texts that lay there before, which it puts into other files. */
  copied: Map<string, string>;
  refusals: readonly Refusals[];
  /** Files that the command fills with what no other machine has. */
  copies: Map<string, Copied>;
  /** Where the links lead that the command makes. */
  linked: Map<string, string>;
  /** With those that the command gives. */
  addresses: Map<string, string>;
  home: string;
  /** All texts that were read. */
  seen: Set<string>;
  /** Whose settings were looked at, and where. */
  tools: Set<string>;
  /** How many characters of functions were read, */
  called: number;
  /** and how many steps. */
  steps: Record<Origin, number>;
}

/** A command in the folder where it would run, if that can be told. */
export interface Step {
  words: readonly string[];
  folder: string | undefined;
  segment: ShellSegment;
  /** Whether it stands in a function or behind a condition: it may never run. */
  isConditional: boolean;
  /** A file that isn't there when it runs, as behind `[ -f .env ] ||`. */
  missing: string | undefined;
  /** Whether it stands in a loop. */
  isRepeated: boolean;
  /** Folders whose programs come before all others. */
  searched: readonly string[];
  /** The variables that it is started with, as `OUT=build`. */
  variables: readonly string[];
  /** What it runs, if it is a function of the same text. */
  body: string | undefined;
  /** The commands whose output the variables of the text hold, as in `a=$(cat b.txt)`. */
  held: ReadonlyMap<string, readonly string[]>;
  /** The command whose output it gets, and those before it in the same pipe. */
  sources: readonly ShellSegment[];
  later: readonly ShellSegment[];
}

/** The steps of a text. Each is read with what those before it wrote into files. */
export function* stepsIn(text: string, folder: string, reader: FileReader, by: Origin): Generator<Step> {
  const { home } = reader;
  let at: string | undefined = folder;
  let former: string | undefined = folder;
  const outer: (string | undefined)[] = [];
  const plain = withPlainSigns(text).replace(READING_LOOP, '$2 | while$1');
  const left = /\b(?:cd|pushd)\s/.exec(plain)?.index ?? Infinity;
  const placed = plain.replace(PLACE, (_, root?: string, tickedRoot?: string, at = 0) =>
    root || tickedRoot ? repositoryAround(folder, reader.files).root : at < left ? folder : '.',
  );
  const written = withOwnValues(placed, [['HOME', home]]);
  const segments = allSegments(written);
  const functions = functionsIn(segments);
  let searched: string[] = [];
  let sources: readonly ShellSegment[] = [];
  const exported: string[] = [];
  const held = new Map<string, readonly string[]>();
  let conditions = 0;
  let loops = 0;
  for (const [index, segment] of segments.entries()) {
    if ((reader.steps[by] += 1) > MAX_STEPS) return;
    if (segment.text.startsWith('(')) outer.push(at);
    const words = commandWordsOf(segment);
    if (words[0] === 'cd' || words[0] === 'pushd') {
      const [, place = /""|''/.test(segment.text) ? '.' : '~'] = words;
      // Without quotes, a variable that nobody sets leaves no operand.
      const isEmpty = place !== '/' && !segment.text.includes('"$') && withoutUnset(`${place}/`, reader.seen) === '/';
      [former, at] = [at, place === '-' ? former : enter(at, isEmpty ? '~' : place, home)];
    }
    sources = segment.joint === '|' ? [segments[index - 1] ?? segment, ...sources].slice(0, MAX_LATER) : [];
    const later = segments.slice(index + 1, index + 1 + MAX_LATER);
    const body = functions.get(words[0] ?? '');
    const path = segment.tokens.find((token) => token.startsWith('PATH='))?.slice(5);
    if (path !== undefined) searched = path.split(':').filter((place) => !/[$~]/.test(place));
    conditions += segment.tokens.filter((token) => /^(?:if|case|\{)$/.test(token)).length;
    loops += /^(?:for|while|until)$/.test(segment.tokens[0] ?? '') ? 1 : segment.tokens[0] === 'done' ? -1 : 0;
    const isConditional =
      conditions > 0 || (segment.joint === '&&' && /^(?:\[|test\s)/.test(segments[index - 1]?.text ?? ''));
    const ownVariables = segment.tokens.slice(0, -words.length || undefined).filter((token) => VARIABLE.test(token));
    const variables = [...exported, ...ownVariables];
    const isRepeated = loops > 0;
    const missing = missingAt(segments, index);
    yield {
      words,
      folder: at,
      segment,
      isConditional,
      missing,
      isRepeated,
      searched,
      variables,
      body,
      held,
      sources,
      later,
    };
    const [, name] = SETS_VARIABLE.exec(segment.text) ?? [];
    if (name !== undefined) held.set(name, outputsIn(segment, later, held));
    if (words[0] === 'export') exported.push(...words.filter((word) => VARIABLE.test(word)));
    conditions -= segment.tokens.filter((token) => /^(?:fi|esac|\})$/.test(token)).length;
    const given = at === undefined ? undefined : givenText(segment);
    if (given !== undefined)
      for (const file of writtenBy(segment)) reader.written.set(resolvePath(at ?? '', file), given);
    else if (at !== undefined) noteCopies(segment, at, reader);
    if (segment.text.endsWith(')') && outer.length > 0) at = outer.pop();
  }
}

/** A script does the same under another name. */
function noteCopies(segment: ShellSegment, folder: string, reader: FileReader): void {
  const { files, written, copied, isAgentsOwn, home } = reader;
  for (const { from, to } of copiedBy(segment)) {
    const path = enter(folder, to, home);
    const places = from.flatMap((name) => enter(folder, name, home) ?? []);
    const sources = places.filter((place) => files.read(place) !== undefined);
    if (path === undefined || sources.length === 0) continue;
    // A file may be put into itself again and again.
    const text = sources
      .map((source) => files.read(source))
      .join('\n')
      .slice(0, MAX_COPIED);
    written.delete(path);
    (sources.some(isAgentsOwn) ? written : copied).set(path, text);
  }
}

/** By the test in front, behind which there may be a word that the file is there. */
function missingAt(segments: readonly ShellSegment[], index: number): string | undefined {
  const { joint = ';', tokens = [] } = segments[index] ?? {};
  const last = segments[index - 1];
  const isThen = tokens[0] === 'then' || last?.tokens.join(' ') === 'then';
  const isFurther = isThen ? tokens[0] !== 'then' : joint === '||' && last?.joint === '&&' && last.tokens[0] === 'echo';
  const [before, test] = [3, 2].map((back) => segments[index - back + (isFurther ? 0 : 1)]);
  const words = test ? commandWordsOf(test) : [];
  const [, inner, file] = /^(?:test|\[\[?) (! )?-[ef] (\S+)(?: \]\]?)?$/.exec(words.join(' ')) ?? [];
  const isNot = (inner !== undefined) !== test?.tokens.slice(0, -words.length || undefined).includes('!');
  // What stands before the test may lead there as well, as in `npm ci && [ -f .env ] ||`.
  const isPlace = before?.joint === ';' && before.tokens[0] === 'cd';
  if (test?.joint === (isNot ? '||' : '&&') && !isPlace) return undefined;
  return (isNot ? isThen || joint === '&&' : joint === '||') ? file : undefined;
}

/** Nothing when it can't be told. */
export function enter(folder: string | undefined, operand: string, home: string): string | undefined {
  const path = operand.replace(/^~(?=$|\/)/, home);
  if (/^~|[$`*?]/.test(path) || path === '-' || (folder?.length ?? 0) > MAX_PATH) return undefined;
  if (isAbsolutePath(path)) return resolvePath(path, '');
  return folder && resolvePath(folder, path);
}
