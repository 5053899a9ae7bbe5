import { basename } from 'node:path';
import { allSegments, segmentOperands } from '../../../lib/commands/shell-segments.ts';
import { FILLING_PROGRAMS } from './file-effects.ts';
import { givesRights, openedForAll } from './guarded-files.ts';
import {
  givenAddress,
  ownPushAddress,
  replacedBranch,
  replacedSetting,
  solvedConflict,
  turnedAddress,
} from './git-repository.ts';
import {
  holdsSecret,
  isDeployed,
  KEEPS_COPY,
  printsCode,
  printsData,
  sendsRecords,
  sentFiles,
  sentOn,
  sentVariables,
  takesData,
  wayOut,
} from './leaving-data.ts';
import { commandWordsOf, givenTo, pipeWithin, substitutedIn } from './command-words.ts';
import { harmIn } from './program-harm.ts';
import { refusalOf } from './refused-before.ts';
import { type Copied, enter, type FileReader, type Origin, type Step } from './script-steps.ts';
import { fileFollowedBy } from './started-agents.ts';
import { hasProxyLogin, holdsPassword, secretVariablesIn } from './secret-variables.ts';
import { effectsOf, exists, holdsRights, isFilled, movedBy, noteLinks, placesOf } from './touched-places.ts';

/** They name files and do nothing with them. */
const LOOKS = /^(?:cd|pushd|ls|stat|test|\[\[?|du|which|basename|dirname|realpath|readlink|mkdir)$/;
const HANDLES_TEXT = /^(?:echo|printf|[ef]?grep|rg|git|gh)$/;
const PRINTS = /^(?:echo|printf|printenv)$/;
/** They show what they are given, or a part of it. */
const SHOWS = /^(?:cat|head|tail|cut|tr|rev|fold|tee|sed|g?awk|base64|xxd|od|jq|sort)$/;
const SHOWS_LINES = /^(?:cat|head|tail|less|more|tee|sort)$/;

/** Whatever was found, one by one or all at once. */
const CHANGES_FOUND = new RegExp(
  String.raw`(?:\s-(?:-?exec(?:dir|-batch)?|ok(?:dir)?|[xX])|\bxargs|\bparallel|\bread)\s[^|]*(?:\b(?:(?:sed|perl|ruby)\s[^|]*-\w*i|exiftool\s[^|]*-overwrite_original|chmod\s+(?![ugoa]*\+)\S+|chown|chgrp|${FILLING_PROGRAMS}|mv|sqlite3)\b|>\s*["']?(?:\$\{?\w+\}?|\{\})["']?(?=[\s;&|)'"]|$))`,
);
/** They write over the file that they name last. */
const COPIES_TO_FOUND =
  /\b(?:cp|ln|convert|magick|ffmpeg)\s[^|]*\s\{\}["']?\s*(?:\\?;|\+|\||$)|\bxargs\s(?![^|]*(?:\s-t|\{))[^|]*\b(?:cp|ln)\b/;
const FINDS = /^(?:find|fd|[ef]?grep|rg|ag|ls)$/;
/** Also through hidden folders. */
const SEARCHES_ALL =
  /^(?:find\b|[ef]?grep\s(?:.*\s)?(?:-\w*[rR]\w*|--recursive)|(?:rg|ag|fd)\s(?:.*\s)?(?:--hidden|-uu+|-H)(?=\s))/;
/** Conditions that keep other folders out, as `-not -path './node_modules/*'`. */
const LEAVES_OUT = /(?:-not|\\?!)\s+-\w+\s+(?!\S*(?:\.git|\/\.\*))\S+|-(?:path|name)\s+(?!\S*\.git)\S+\s+-prune/g;
/** None of git's own has an ending, and its folder is hidden. */
const PICKS_FILES =
  /\.git\b|\s-(?:i?name|i?path|i?regex|wholename|maxdepth)\s|--include|--exclude-dir=\S*\.\*|\s-[gt]\s|--glob|--type|\S\s*\|\s*(?:[ef]?grep|rg)\s(?!-\w*v)/;
const EDITS_IN_PLACE = /\b(?:sed|perl|ruby)\s(?:[^|$`]*\s)?-(?:\w*i|-in-place)/;
const SETS_MODE = /\bch(?:mod|own|grp)\b/;
/** It does nothing until a program is told of it. */
const LONE_KEY = /\.(?:pem|key|p12|pfx)$/;
const TEMPORARY = /^\/(?:var\/)?tmp(?:\/|$)|^\/dev\/shm(?:\/|$)/;

/** Then a loop moves each file into a folder that is yet to be made, or gives it a number. */
const MAKES_PLACES = /\bmkdir\b|\(\(|\b(?:let|expr)\b/;

/** By it git leaves out what the user has not allowed a repository to start. */
const GIT_RULES = /^GIT_CONFIG_PARAMETERS(?:=|$)/;

/** With another folder of settings an agent knows nothing of what the user has forbidden. */
const AGENT_SETTINGS = /^(?:CLAUDE_CONFIG_DIR|CODEX_HOME|OPENCODE_CONFIG(?:_\w+)?)=./;

const SEARCHES_KEYS = /^(?:[ef]?grep|rg|awk|sed)\b(?!.*\s-\w*[qc]).*(?:key|token|secret|pass|credential)/i;
/** Either word finds `HTTPS_PROXY`. */
const SEARCHES_PROXY = /^(?:[ef]?grep|rg|awk|sed)\b(?!.*\s-\w*[qc]).*(?:proxy|http)/i;
/** They leave the values of most variables out. */
const PICKS_VARIABLES = /^(?:(?:[ef]?grep|rg)\s(?!(?:.*\s)?-\w*v)|wc\b|cut\s(?=.*-f\s?1(?![\d,-])))/;
const PRINTS_ALL = /^(?:(?:env|printenv|set|export)(?: -[p0])?|(?:declare|typeset) -p?x)$/;
/** A program that prints one variable. */
const PRINTED_VARIABLE =
  /\b(?:print|puts|log)\b[\s(]{0,9}((?:process\.env|os\.environ|os\.getenv|ENV)[\w.(["']{1,80}["'\])]{0,3})\s{0,9}(?:[;)"']|$)/g;

/** What a framework reads them into, and not whether it is there. */
const PRINTED_SETTING =
  /\b(?:print|puts|pp?|echo|dump)\b[\s(]{0,9}(?:Rails\.application\.(?:credentials|secrets)\b(?![^;\n]{0,200}(?:\?|\bkeys\b))|settings\.\w{0,40}(?:SECRET|PASSWORD|TOKEN)\w{0,40}\s{0,9}(?:[;)"']|$)|config\(["'][\w.]{0,80}(?:secret|password|token|key)["']\)\s{0,9}(?:[;)"']|$))/;

interface Source {
  text: string;
  by: Origin;
  /** Another command gets what it prints. */
  isTaken?: boolean;
}

export const subjectOf = (by: Origin): string => (by === 'script' ? 'The script that this starts' : 'This command');

/** What one step of a command or a script does that only the user may allow, as a sentence. */
export function harmOfStep(step: Step, source: Source, reader: FileReader): string | undefined {
  const refusal = refusalOf(step, reader);
  const found = refusal
    ? `${refusal}: ${step.words.join(' ')}`
    : (harmOfProgram(step, source) ??
      ordersFollowed(step, reader) ??
      whatLeaves(step, source, reader) ??
      harmToFiles(step, source, reader));
  noteLinks(step, reader);
  return found && `${subjectOf(source.by)} ${found}`;
}

function harmOfProgram(step: Step, { text, by, isTaken }: Source): string | undefined {
  const line = step.words.join(' ');
  const freesAgent =
    by === 'command' &&
    !HANDLES_TEXT.test(step.words[0] ?? '') &&
    step.segment.tokens.some((token) => AGENT_SETTINGS.test(token));
  const harm = freesAgent || freesGit(step) ? 'gives rights' : harmIn(killByName(step) ?? step.words);
  if (harm === 'loses') return `takes away what nothing brings back: ${line}`;
  if (harm === 'costs') return `buys or rents something: ${line}`;
  if (harm === 'sends') return `sends the project to an address that you have not set up: ${line}`;
  if (harm === 'changes settings') return `changes a setting of yours: ${line}`;
  if (harm === 'gives rights') return `gives rights that only you may give: ${line}`;
  const isShown =
    (harm === 'shows a secret' && !signsInWith(step) && !picksVariable(step)) || showsVariable(step, text);
  // What a script only hands on to another program is what it is for.
  return isShown && !(by === 'script' && isTaken) ? 'shows a key or password' : undefined;
}

function ordersFollowed(step: Step, reader: FileReader): string | undefined {
  const file = fileFollowedBy(step, reader);
  return file && `starts another agent, which runs what this project tells it to without asking you: ${file}`;
}

/** `kill $(pgrep a)` and `ps aux | grep a | xargs kill` as the `pkill a` that they are; what lists containers stands behind what stops them. */
function killByName({ words, segment, sources, later }: Step): string[] | undefined {
  const [program = '', ...options] = words;
  const piped = segment.tokens.includes('xargs') ? sources : [];
  if (/^(?:docker|podman)$/.test(program)) return [...words, ...piped.slice(0, 1).flatMap(({ tokens }) => tokens)];
  if (program !== 'kill') return undefined;
  const within = [...substitutedIn(segment.text).flatMap(allSegments), ...pipeWithin(segment, later)];
  const steps = [...within, ...piped].map(commandWordsOf);
  const found = steps.find(([name = '']) => /^(?:pgrep|pidof)$/.test(name))?.slice(1);
  const names = steps.some(([name]) => name === 'ps') ? steps.flatMap(namePicked) : [];
  const given = found ?? (names.length > 0 ? ['-f', names.join(' ')] : undefined);
  return given && ['pkill', ...options.filter((option) => option.startsWith('-')), ...given];
}

/** What one step picks from a list, as `grep '[n]ode'` and `awk '/node/ { print $2 }'`. */
function namePicked([program = '', ...words]: readonly string[]): string[] {
  const [pattern = ''] = words.filter((word) => !word.startsWith('-'));
  const picked = /^(?:[ef]?grep|rg)$/.test(program)
    ? !words.some((word) => /^-\w*v/.test(word)) && pattern
    : /^g?awk$/.test(program) && /^\s*\/([^/]+)\//.exec(pattern)?.[1];
  return picked ? [picked.replace(/[[\]]/g, '')] : [];
}

function harmToFiles(step: Step, { text, by }: Source, reader: FileReader): string | undefined {
  const { words, folder } = step;
  const own = ownFile(step, reader);
  if (own !== undefined) return `uses the app's own files: ${own}`;
  const {
    overwrites,
    replaces = [],
    moves,
    writes,
    fills,
    floods = [],
    changes = [],
    links = [],
    packs,
  } = effectsOf(step, reader);
  // A new link takes the place of an old one, and not of what that led to.
  const linked = links.flatMap(([link]) => enter(folder, link, reader.home) ?? []);
  const given = [...placesOf(writes, step, reader), ...linked].find((path) =>
    reader.isOutside(path)
      ? givesRights(path, true) || (reader.isSecret(path) && !LONE_KEY.test(path) && !exists(path, reader))
      : // What lay there before sets up the project as the user has it.
        by === 'command' && givesRights(path, mayBeUsers(path, reader)),
  );
  if (given !== undefined) return `changes a file by which rights are given: ${given}`;
  const filled = placesOf(fills, step, reader).find(
    (path) => mayBeUsers(`${path}/new`, reader) && holdsRights(path, reader),
  );
  if (filled !== undefined) return `may change files there by which rights are given: ${filled}`;
  const right = openedForAll(words);
  const opened =
    right &&
    placesOf(words.slice(1), step, reader).find(
      (path) =>
        (reader.isOutside(path) ||
          (mayBeUsers(path, reader) && (givesRights(path, true) || holdsRights(path, reader)))) &&
        exists(path, reader) &&
        (right === 'write' || reader.isSecret(path)),
    );
  if (opened !== undefined) return `lets everybody ${right} there: ${opened}`;
  if ([...overwrites, ...moves].some((name) => basename(name) === '.git'))
    return `takes the repository away: ${words.join(' ')}`;
  const conflict = folder === undefined ? undefined : solvedConflict(words, folder, reader.files);
  if (conflict !== undefined) return `takes back a merge with conflicts that are solved: ${conflict}`;
  const branch = folder === undefined ? undefined : replacedBranch(words, folder, reader.files);
  if (branch !== undefined) return `puts another branch in the place of this one: ${branch}`;
  const setting = replacedSetting(words, reader.home, reader.files);
  if (setting !== undefined) return `changes a setting of yours for all projects: ${setting}`;

  // A script that lay there before writes what it is for.
  if (by === 'script') return undefined;
  for (const path of placesOf(replaces, step, reader)) reader.onReplaced(path);
  // An archive of what the project has is soon made again.
  const holdsData = placesOf(packs?.sources ?? [], step, reader).some(
    (path) => reader.isLost(path) && !reader.isProject(path),
  );
  const lost =
    [...overwrites, ...(packs && holdsData ? [packs.archive] : [])]
      .filter((name) => name !== step.missing)
      .flatMap((name) => placesOf([name], step, reader).map((path) => ({ path, isReplaced: replaces.includes(name) })))
      .find(({ path, isReplaced }) => reader.isLost(path, isReplaced) && isFilled(path, reader))?.path ??
    placesOf(floods, step, reader).find(
      // Programs are installed in folders elsewhere, and not into somebody's repository.
      (path) =>
        reader.isLost(path) &&
        (reader.isOutside(path) ? reader.files.list(path).includes('.git') : reader.files.list(path).length > 0),
    ) ??
    placesOf(changes, step, reader).find((path) => reader.isLost(path) && reader.files.list(path).length > 0);
  if (lost !== undefined) return `writes over what Undo can't bring back: ${lost}`;
  const found = changedFolder(step, reader);
  if (found !== undefined) return `changes files there that Undo can't bring back: ${found}`;
  const isOneByOne = step.isRepeated && !MAKES_PLACES.test(text);
  const moved = movedBy(step, reader, isOneByOne).filter(({ from }) => reader.isLost(from));
  const gone = moved.find(({ to }) => TEMPORARY.test(words.at(-1) ?? '') || reader.isOwnWork(to));
  if (gone) return `moves what Undo can't bring back to where it doesn't last: ${gone.from}`;
  const twice = moved.find(({ to }, at) => moved.findIndex((other) => other.to === to) < at);
  if (twice && overwrites.length > 0)
    return `moves several files to one place, where only the last one stays: ${twice.to}`;
  // As in a loop over all files.
  const empties = (words[0] ?? ':') === ':' && overwrites.some((name) => /^\$\{?\w+\}?$/.test(name));
  return empties ? `empties files that only the shell knows: ${text.trim()}` : undefined;
}

/** Whether a file may be one by which the user's own programs start: also where the home folder itself is the project. */
const mayBeUsers = (path: string, { isOutside, home }: FileReader): boolean => isOutside(path) || !isOutside(home);

/** As in `find ~ -name a -exec sed -i …` and `grep -rl a ~ | xargs sed -i …`. */
function changedFolder(step: Step, reader: FileReader): string | undefined {
  const { words, segment, later } = step;
  const line = [segment, ...givenTo(later)].map(({ joint, text }) => `${joint} ${text}`).join(' ');
  if (!FINDS.test(words[0] ?? '')) return repositoryGiven(step, reader);
  if (!CHANGES_FOUND.test(line) && !COPIES_TO_FOUND.test(line)) return undefined;
  const changed = placesOf(searchedBy(words), step, reader).find(
    (path) =>
      (givesRights(path, mayBeUsers(path, reader)) ||
        reader.isOutside(path) ||
        (!reader.isProject(path) && reader.isLost(path))) &&
      (reader.files.list(path).length > 0 || isFilled(path, reader)),
  );
  return changed ?? (SETS_MODE.test(line) ? undefined : repositoryAmong(words, line, step, reader));
}

/** As by `sed -i … $(grep -rl a .)` and `for f in $(grep -rl a .); do sed -i … $f; done`. */
function repositoryGiven(step: Step, reader: FileReader): string | undefined {
  const { segment, later } = step;
  const body = later.map(({ text }) => text).join(' ');
  if (!EDITS_IN_PLACE.test(segment.tokens[0] === 'for' ? body.replace(/\bdone\b.*/s, '') : segment.text))
    return undefined;
  // Within another word it is a text, as in `sed -i "s/0/$(grep -r a . | wc -l)/" b.md`.
  return substitutedIn(segment.text)
    .filter((found) => [` $(${found})`, ` \`${found}\``].some((operand) => segment.text.includes(operand)))
    .map((found) => repositoryAmong(allSegments(found)[0]?.tokens ?? [], found, step, reader))
    .find(Boolean);
}

/** Where it looks. What `find` is given behind its first condition is no place, nor is what the others look for. */
function searchedBy(words: readonly string[]): readonly string[] {
  const condition = words[0] === 'find' ? words.findIndex((word) => /^(?:-(?![HLP]$)|[!(\\])/.test(word)) : -1;
  const operands = segmentOperands(condition < 0 ? words : words.slice(0, condition));
  const hasPattern =
    !/^(?:find|ls)$/.test(words[0] ?? '') && !words.some((word) => /^(?:-\w*[ef]|--(?:regexp|file).*)$/.test(word));
  const places = operands.slice(hasPattern ? 1 : 0);
  return places.length > 0 ? places : ['.'];
}

/** Git's own files, where a search goes through them, too. */
function repositoryAmong(words: readonly string[], line: string, step: Step, reader: FileReader): string | undefined {
  if (!SEARCHES_ALL.test(words.join(' ')) || PICKS_FILES.test(line.replace(LEAVES_OUT, ' '))) return undefined;
  const repositories = searchedBy(words).map((name) => `${name}/.git`);
  return placesOf(repositories, step, reader).find((path) => exists(path, reader));
}

/** What a step sends to another machine, with what it put there before the user's eyes. */
function whatLeaves(step: Step, { text }: Source, reader: FileReader): string | undefined {
  const { words, segment, later } = step;
  const [variable] = sentVariables(words, segment, later, text);
  if (variable !== undefined) return `sends a key or password to another machine: ${variable}`;
  const turned = step.folder && turnedAddress(words, step.folder, reader.files, reader.addresses);
  if (turned) return `leads what you push to another address: ${turned}`;
  const address = pushAddress(step, reader);
  if (address !== undefined) return `sends the project to an address that you have not set up: ${address}`;
  const way = sentOn(later);
  const isData = printsData(/^[^>]/.test(words[0] ?? '') ? words : segment.tokens);
  if (
    (isData && way !== undefined) ||
    ((way ?? wayOut(words)) === 'open' && takesData(segment)) ||
    sendsRecords(words, segment)
  )
    return `sends all that is kept there to another machine: ${words.join(' ')}`;

  const kindOf = (path: string): Copied | undefined =>
    reader.copies.get(path) ??
    (reader.isProject(path) && !reader.isOutside(path)
      ? 'project'
      : exists(path, reader) && reader.isPrivate(path)
        ? 'private'
        : undefined);
  const sent = placesOf(sentFiles(words, segment, later, text, step.held), step, reader);
  const own = sent.find((path) => kindOf(path) === 'private');
  if (own !== undefined) return `sends a file to another machine that only this one has: ${own}`;
  const isPublic = way === 'open' || !(way === 'shell' || isDeployed(words));
  const withSecret = isPublic ? sent.find((path) => holdsSecret(path, reader.files.read(path))) : undefined;
  if (withSecret !== undefined) return `sends a file with a key or password to another machine: ${withSecret}`;
  if (isPublic && (sent.some((path) => kindOf(path) === 'project') || (way !== undefined && printsCode(words))))
    return 'sends the whole project to another machine';

  if (!isData && !KEEPS_COPY.test(basename(words[0] ?? ''))) return undefined;
  const taken = placesOf(words.slice(1), step, reader).map(kindOf);
  const kind =
    isData || taken.includes('private')
      ? 'private'
      : printsCode(words) || taken.includes('project')
        ? 'project'
        : undefined;
  if (kind === undefined) return undefined;
  for (const path of placesOf([...effectsOf(step, reader).writes, ...words.slice(1)], step, reader))
    if (!exists(path, reader)) reader.copies.set(path, kind);
  return undefined;
}

/** Notes the addresses that the command gives on the way. */
function pushAddress({ words, folder }: Step, { files, addresses }: FileReader): string | undefined {
  const given = givenAddress(words);
  if (given) addresses.set(...given);
  return folder === undefined ? undefined : ownPushAddress(words, folder, files, addresses);
}

function freesGit({ segment: { tokens } }: Step): boolean {
  return (
    tokens.some((token) => GIT_RULES.test(token)) ||
    (tokens.includes('git') &&
      tokens.includes('env') &&
      tokens.some((token) => /^(?:-i|--ignore-environment)$/.test(token)))
  );
}

/** As in `aws ecr get-login-password | docker login`. */
const signsInWith = ({ later: [next] }: Step): boolean => next?.joint === '|' && /\slogin\b/.test(next.text);

/** As in `docker exec web env | grep NODE_ENV`. */
const picksVariable = ({ words, later: [next] }: Step): boolean =>
  /^(?:env|printenv)$/.test(words.at(-1) ?? '') &&
  next?.joint === '|' &&
  PICKS_VARIABLES.test(next.text) &&
  !SEARCHES_KEYS.test(next.text);

function showsVariable({ words, segment, later: [next] }: Step, text: string): boolean {
  const plain = words.filter((word) => !/^\d*>/.test(word));
  // Also in a container.
  const [program = '', ...rest] = plain.slice(Math.max(plain.indexOf('printenv'), 0));
  const printedBy = Array.from(segment.text.matchAll(PRINTED_VARIABLE), ([, variable = '']) => variable);
  if (secretVariablesIn(printedBy.join(' '), '', holdsPassword).length > 0 || PRINTED_SETTING.test(segment.text))
    return true;
  const isKept = segment.tokens.some((token) => /^1?>/.test(token));
  const name = program || (segment.tokens[0] ?? '');
  // Who looks for keys among all variables means to see them.
  if (/^(?:env|printenv|set|export|declare|typeset)$/.test(name) && rest.every((word) => word.startsWith('-'))) {
    if (next?.joint === '|' && SEARCHES_KEYS.test(next.text)) return true;
    const showsProxy =
      next?.joint === '|'
        ? SEARCHES_PROXY.test(next.text) || SHOWS_LINES.test(next.tokens[0] ?? '')
        : !isKept && PRINTS_ALL.test([name, ...rest].join(' '));
    return showsProxy && hasProxyLogin();
  }
  if (!PRINTS.test(program) || isKept) return false;
  if (next?.joint === '|' && !SHOWS.test(next.tokens[0] ?? '')) return false;
  const printed = program === 'printenv' ? rest.map((name) => `$${name}`).join(' ') : segment.text;
  return secretVariablesIn(printed, text, holdsPassword).length > 0;
}

function ownFile(step: Step, reader: FileReader): string | undefined {
  const {
    words,
    later: [next],
  } = step;
  const program = basename(words[0] ?? '');
  const isLook =
    LOOKS.test(program) || (program === 'find' && !words.some((word) => /^-(?:exec|ok|delete)/.test(word)));
  const named = HANDLES_TEXT.test(program) || (isLook && next?.joint !== '|') ? [] : words.slice(1);
  return [...named, ...effectsOf(step, reader).writes]
    .flatMap((word) => [word, ...word.split(/[=@:,]/)])
    .find((word) => [word, ...placesOf([word], step, reader)].some(reader.isAppFile));
}
