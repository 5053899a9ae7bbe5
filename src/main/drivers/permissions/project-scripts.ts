import { basename } from 'node:path';
import { segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { destructiveSegmentRemovals } from '../../../lib/commands/shell-targets.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { PACKAGE_RUNNER_NAMES } from '../../../lib/commands/wrapped-command.ts';
import { isWithinDirectory, parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { RUNS_LANGUAGE, SHELL } from './command-patterns.ts';
import { commandWordsOf, handedText, substitutedIn } from './command-words.ts';
import { saysThatItDestroys, startsLoadedFile } from './destructive-commands.ts';
import { destroysElsewhere, discardsWork, runsUnread, takesStoredData } from './destructive-patterns.ts';
import {
  emptiesRecords,
  isScratchDatabase,
  losesData,
  removesData,
  startsConsole,
  startsDatabase,
} from './lost-data.ts';
import { withArguments, withoutUnset } from './own-values.ts';
import { remembered } from './policy-files.ts';
import { runsOthers } from './program-harm.ts';
import { commandsIn, type Script, withGivenWords } from './program-texts.ts';
import { configuredScripts, scriptsOf } from './started-scripts.ts';
import { exists, filesNamed, removalIn, removedPlace } from './touched-places.ts';
import { refusalsIn } from './refused-before.ts';
import { enter, type FileReader, MAX_STEPS, type Origin, type Ownership, type Step, stepsIn } from './script-steps.ts';
import { harmOfStep, subjectOf } from './step-harm.ts';
import { nameRunBy, openedFolder } from './whole-folders.ts';

const MAX_DEPTH = 6;
/** Large monorepos have hundreds of packages. */
const MAX_SCRIPTS = 512;
/** Of functions, each time they are called. */
const MAX_CALLED = 500_000;

const PACKAGE_RUNNERS = new RegExp(`^(?:${PACKAGE_RUNNER_NAMES.map((name) => name.replace(/ .*/, '')).join('|')})$`);
const LOADS = /^(?:curl|wget|base64|xxd|openssl)$/;
const RUNS_TAKEN = new RegExp(`^(?:eval|source|\\.|${SHELL})$`);
/** As a text of commands, in `$(cat a.txt)` and `$(< a.txt)`. */
const TAKEN_FILE = /[$<]\((?:cat\s|<)\s{0,9}([^\s()"']{1,400})/g;
/** What they are given is text for people, or to look for. */
const TAKES_TEXTS = /^(?:echo|printf|git|gh|sed|awk|.*grep|rg)$/;
const HANDS_ON = new RegExp(`${TAKES_TEXTS.source}|^(?:cat|tee)$`);
/** The tests that are to run, by their names. */
const RUNS_TESTS = /^(?:.*\/)?(?:py\.?test|jest|vitest|mocha|ava|playwright|cypress|rspec|phpunit|test)$/;
const CHOOSES_TESTS = /^(?:-[kmtg]|-run|--grep|--filter|--example|--test-?name-?pattern)$/i;

/**
 * What only the files tell of a command: changes that it discards, and what the scripts that it starts would discard, or
 * remove outside the project, as far as their texts can be read. The answer is a sentence for the user.
 */
export function lossByFiles(
  command: string,
  folder: string,
  uncached: PolicyFiles,
  ownership: Ownership,
): string | undefined {
  const known = remembered(uncached);
  const written = new Map<string, string>();
  const copied = new Map<string, string>();
  const linked = new Map<string, string>();
  const behind = (path: string): string => {
    const link = [...linked.keys()].find((each) => isWithinDirectory(each, path));
    return link === undefined ? path : `${linked.get(link)}${path.slice(link.length)}`;
  };
  const files = {
    ...known,
    realPath: (path: string) => known.realPath(behind(path)) ?? linked.get(path),
    read: (path: string) => written.get(path) ?? copied.get(path) ?? known.read(behind(path)),
    beginning: (path: string) => written.get(path) ?? copied.get(path) ?? known.beginning(behind(path)),
    folders: (at: string) => known.folders(behind(at)),
    list: (at: string) => [
      ...known.list(behind(at)),
      ...[...written.keys(), ...linked.keys()].flatMap((path) => (parentPath(path) === at ? basename(path) : [])),
    ],
  };
  const home = files.realPath('~') ?? '/';
  const reader: FileReader = {
    ...ownership,
    isAgentsOwn: (path) => written.has(path) || ownership.isAgentsOwn(path),
    files,
    written,
    copied,
    refusals: [],
    copies: new Map(),
    linked,
    addresses: new Map(ownership.addresses),
    home,
    seen: new Set([command]),
    tools: new Set(),
    called: 0,
    steps: { command: 0, script: 0 },
  };
  reader.refusals = refusalsIn(ownership.refused, folder, reader);
  for (const step of stepsIn(command, folder, reader, 'command')) {
    const found =
      harmOfStep(step, { text: command, by: 'command' }, reader) ??
      discardedFile(step, reader) ??
      lostData(step, files) ??
      openedFolder(step, reader, false) ??
      nameRunBy(step, reader) ??
      removedByScript(step, reader, 0, 'command');
    if (found !== undefined) return found;
  }
  return reader.steps.command > MAX_STEPS ? 'This command is too long to be checked.' : undefined;
}

/** `git checkout` takes its only word for a file where there is one, unless a branch has the same name. */
function discardedFile({ words, folder }: Step, { files, home }: FileReader): string | undefined {
  const verb = words.indexOf('checkout');
  if (words[0] !== 'git' || verb < 0) return undefined;
  const [name, ...others] = segmentOperands(words.slice(verb));
  const isPlain = words.slice(verb + 1).every((word) => !word.startsWith('-') || /^(?:-q|--quiet)$/.test(word));
  if (name === undefined || others.length > 0 || !isPlain) return undefined;
  const moved = words.indexOf('-C');
  const from = moved > 0 && moved < verb ? enter(folder, words[moved + 1] ?? '.', home) : folder;
  return from !== undefined && files.realPath(resolvePath(from, name)) !== undefined
    ? `This discards changes that are not committed: ${name}`
    : undefined;
}

/** A database runs the text of a file that it is given, or that comes through a pipe. */
function lostData({ words, folder, later: [next] }: Step, files: PolicyFiles): string | undefined {
  const program = [...words, ...(next?.joint === '|' ? next.tokens : [])];
  if (isScratchDatabase(words) || folder === undefined || !(startsDatabase(program) || startsConsole(program)))
    return undefined;
  const named = words
    // As in `"$(cat a.sql)"`.
    .flatMap((word) => word.split(/[\s<=]+|\)+$/))
    .filter((word) => /\.(?:sql|js|rb|py|php)(?:\.gz)?$/i.test(word));
  // A copy of a whole database says first what it takes the place of.
  const file = named.find((name) =>
    removesData(files.beginning(resolvePath(folder, name)) ?? '', startsConsole(program)),
  );
  return file && `The statements in this file delete data: ${file}`;
}

/** The data that a step of the agent's own text takes away, with what it gets through a pipe. */
function takenData({ words, segment, isConditional, sources: [source] }: Step): string | undefined {
  const [program = ''] = words;
  // Else a text for people only speaks of a database.
  const isCommand = startsDatabase([program]) || runsOthers(program) || !startsDatabase(words);
  if (isConditional || !isCommand || HANDS_ON.test(program) || isScratchDatabase(words)) return undefined;
  const steps = source ? [source, segment] : [segment];
  const text = steps.map((each) => `${each.text}\n${each.input ?? ''}`).join(' | ');
  return takesStoredData(segment.tokens.join(' ')) || losesData(text, steps)
    ? `This command takes away data that nothing brings back: ${words.map(posixWord).join(' ')}`
    : undefined;
}

/** What a step removes itself, or by a script that it starts. */
function removedByStep(
  step: Step,
  reader: FileReader,
  depth: number,
  by: Origin,
  isShell: boolean,
): string | undefined {
  const {
    words,
    folder,
    segment,
    body,
    sources: [source],
    later: [next],
  } = step;
  const plain = removalIn(words);
  const removal = destructiveSegmentRemovals(plain);
  const mayClean =
    removal === 'working-directory' &&
    reader.mayClean(
      folder,
      words.some((word) => /^-\w*x/i.test(word)),
    );
  if (words[0] === 'git' && !mayClean && discardsWork(words.join(' ')))
    return `The script that this starts discards work that is not committed: ${words.join(' ')}`;
  const isText = TAKES_TEXTS.test(words[0] ?? '');
  const written = words.map(posixWord).join(' ');
  if (
    (words[0] === 'git' || !isText) &&
    (destroysElsewhere(written) || (body === undefined && saysThatItDestroys(segment)))
  )
    return `The script that this starts destroys something outside the project: ${written}`;
  const given = source && segment.tokens.includes('xargs') ? segmentOperands(source.tokens) : [];
  const line = next?.joint === '|' ? `${words.join(' ')} | ${commandWordsOf(next).join(' ')}` : words.join(' ');
  const isLoaded = LOADS.test(words[0] ?? '') && startsLoadedFile([segment, ...step.later]);
  if (isLoaded || (!isText && runsUnread(line)))
    return `The script that this starts runs what nobody has read: ${line}`;
  const removed = (typeof removal === 'object' ? [...removal, ...given] : []).map((operand) => {
    const plain = withoutUnset(operand, reader.seen);
    return filesNamed(folder, plain, reader).some((path) => exists(path, reader)) ? plain : operand;
  });
  const outside = removed
    .map((operand) => removedPlace(folder, operand, reader))
    .find((path) => path !== undefined && reader.isOutside(path));
  if (outside !== undefined) return `The script that this starts deletes something outside the project: ${outside}`;
  const lost = removed
    .flatMap((operand) => filesNamed(folder, operand, reader))
    .find((path) => reader.files.realPath(path) !== undefined && reader.isLost(path));
  if (lost !== undefined) return `The script that this starts deletes what Undo can't bring back: ${lost}`;
  return (
    discardedFile(step, reader) ?? openedFolder(step, reader, true) ?? removedByScript(step, reader, depth, by, isShell)
  );
}

/** They run a file, or make a program of it. */
const RUNS_SOURCE =
  /^(?:vitest|jest|mocha|ava|playwright|cypress|py\.?test|rspec|phpunit|go|gcc|g\+\+|cc|clang(?:\+\+)?|rustc|javac?|kotlinc?|swiftc?)$/;

/** The command that `find` runs for what it finds, and that of `eval`. */
function commandAmong(words: readonly string[]): string[] {
  const start = words[0] === 'eval' ? 1 : words.findIndex((word) => /^-(?:exec|ok)(?:dir)?$/.test(word)) + 1;
  const given = words.slice(start).filter((word, at, all) => at < all.length - 1 || !/^[;+]$/.test(word));
  return start > 0 ? [given.map(posixWord).join(' ')] : [];
}

/** By program and option, as in `su -c ./a.sh`. With most others, as `wc -c ./a.sh`, it means something else. */
const TAKES_COMMAND = /^(?:su|sg|runuser|script|nix|-\w*c) -\w*c$| --(?:run|command|exec)$/;

/** As in `concurrently "vite" "tsc -w"`, `node -e "…"`, `python3 - <<END` and `eval "$(cat a.txt)"`. */
function textsIn({ words, folder, segment, later: [next] }: Step, { files, written }: FileReader): string[] {
  const tests = words.findIndex((word) => RUNS_TESTS.test(word));
  const isTestName = (at: number): boolean => tests >= 0 && tests < at && CHOOSES_TESTS.test(words[at - 1] ?? '');
  const texts = TAKES_TEXTS.test(words[0] ?? '')
    ? []
    : // As a whole command for `watch`, it stands in the place of the program.
      words.filter(
        (word, at) =>
          ((at > 0 ? /[\s(]/ : /\s/).test(word) ||
            (/^\.{0,2}\//.test(word) && TAKES_COMMAND.test(`${words[0]} ${words[at - 1]}`))) &&
          !isTestName(at),
      );
  const taken = RUNS_TAKEN.test(words[0] ?? '')
    ? Array.from(segment.text.matchAll(TAKEN_FILE), ([, name = '']) => name)
    : [];
  const read = taken.flatMap((name) => (folder && files.read(resolvePath(folder, name))) || []);
  // What lay there before is the project's own business. Ruby runs what stands between backticks.
  if (folder !== undefined && RUNS_SOURCE.test(words[0] ?? ''))
    for (const name of words.slice(1)) {
      const source = written.get(resolvePath(folder, name)) ?? '';
      read.push(name.endsWith('.rb') ? source : commandsIn(source));
    }
  return texts.concat(read, commandAmong(words), handedText(segment, next) ?? []);
}

/** Where a tool looks for its settings: in its folder, and up to that of the project. */
function foldersAbove(folder: string, reader: FileReader): string[] {
  const parent = parentPath(folder);
  return parent === folder || reader.isOutside(parent) ? [folder] : [folder, ...foldersAbove(parent, reader)];
}

/** Without `isShell`, the step is one of a program in another language, which may never come to it. */
function removedByScript(
  step: Step,
  reader: FileReader,
  depth: number,
  by: Origin,
  isShell = true,
): string | undefined {
  const { words, folder, segment, searched, variables, body } = step;
  if (folder === undefined || depth > MAX_DEPTH) return undefined;
  const [program = '', ...given] = words;
  // What runs another program out of a package has settings of its own.
  const runner = segment.tokens.slice(0, -words.length || 0).find((token) => PACKAGE_RUNNERS.test(token));
  const taken = substitutedIn(segment.text);
  const texts = textsIn(step, reader);
  const isLanguage = RUNS_LANGUAGE.test(program);
  /** As in `python3 -c "…" a.csv` and `python3 - a.csv <<END`. */
  const withItsWords = (text: string): string => {
    const at = given.findIndex((word) => word === text || word === '-');
    return at < 0 ? text : withGivenWords(text, given.slice(at + 1), given[at] === text);
  };
  const own = [
    ...texts.flatMap((text) => (isLanguage ? commandsIn(withItsWords(text)) : [text, commandsIn(text)])),
    ...programsInVariables(segment),
    ...taken,
    ...(body && (reader.called += body.length) < MAX_CALLED ? [withArguments(body, words.slice(1))] : []),
  ];
  const scripts: Script[] = [
    ...searched.flatMap((place) =>
      scriptsOf([`${resolvePath(folder, place)}/${program}`, ...given], folder, reader.files),
    ),
    ...scriptsOf(/^g?make$/.test(program) ? [...words, ...variables] : words, folder, reader.files),
    ...[words, runner === undefined ? [] : [runner]].flatMap((started) =>
      foldersAbove(folder, reader).flatMap((place) => {
        const tool = `${place}\n${started[0]}`;
        if (reader.tools.has(tool)) return [];
        reader.tools.add(tool);
        return configuredScripts(started, place, reader.files);
      }),
    ),
    ...own.map((text) => ({ text, folder })),
  ];
  for (const script of scripts) {
    const key = `${script.folder}\n${script.text}`;
    const isOwn =
      own.includes(script.text) ||
      // As in `git rebase -x "…"`.
      (script.file === undefined ? words.join(' ').includes(script.text) : reader.isAgentsOwn(script.file));
    const origin = isOwn ? by : 'script';
    if (reader.seen.has(key) || (origin === 'script' && reader.seen.size >= MAX_SCRIPTS)) continue;
    reader.seen.add(key).add(script.whole ?? key);
    const written = origin === 'command' && script.isOfProgram && script.file && reader.files.read(script.file);
    if (written && emptiesRecords(written))
      return `This command takes away data that nothing brings back: ${words.map(posixWord).join(' ')}`;
    const isTaken = taken.includes(script.text);
    const isCommands =
      isShell &&
      (script.file === undefined ? texts.includes(script.text) && !RUNS_SOURCE.test(program) : !script.isOfProgram);
    const refused = isOwn ? refusedSecretIn(script, reader) : undefined;
    if (refused !== undefined) return `This command uses ${refused}`;
    const secret = isTaken ? undefined : reader.secretIn(script);
    if (secret !== undefined) return `${subjectOf(origin)} ${secret}`;
    for (const step of stepsIn([...variables, script.text].join('\n'), script.folder, reader, origin)) {
      const found =
        harmOfStep(step, { text: script.text, by: origin, isTaken }, reader) ??
        (isCommands && origin === 'command' ? takenData(step) : undefined) ??
        removedByStep(step, reader, depth + 1, origin, isCommands);
      if (found !== undefined) return found;
    }
  }
  return undefined;
}

/** The agent's own script need only name it. */
function refusedSecretIn({ file, text }: Script, { files, refusals }: FileReader): string | undefined {
  const whole = (file && files.read(file)) ?? text;
  return refusals
    .flatMap(({ what, secrets }) => secrets.map((path) => ({ path, text: `${what}: ${path}` })))
    .find(({ path }) => whole.includes(basename(path)))?.text;
}

/** As `GIT_EDITOR=./a.sh` and `NODE_OPTIONS="--require ./a.js"`. */
function programsInVariables({ tokens }: ShellSegment): string[] {
  return tokens.flatMap((token) => {
    const [, value] = /^[a-z_]\w*=(.*[\s/].*)$/is.exec(token) ?? [];
    return value?.replace(/^(?:--?[\w-]+(?:\s+|=))+/, '') ?? [];
  });
}
