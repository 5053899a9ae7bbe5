import { basename } from 'node:path';
import { isHistoryQuery } from '../../../lib/conversation/history-recap.ts';
import { givesRights } from './guarded-files.ts';
import { givenAddress, ownPushAddress, solvedConflict } from './git-repository.ts';
import { isSent, KEEPS_COPY, printsAll, sentFiles, sentVariables } from './leaving-data.ts';
import { harmIn } from './program-harm.ts';
import { isRefused } from './refused-before.ts';
import type { FileReader, Step } from './script-steps.ts';
import { secretVariablesIn } from './secret-variables.ts';
import { effectsOf, exists, isFilled, placeOf } from './touched-places.ts';

/** They name files and do nothing with them. */
const LOOKS = /^(?:cd|pushd|ls|stat|test|\[\[?|du|which|basename|dirname|realpath|readlink|mkdir)$/;
const HANDLES_TEXT = /^(?:echo|printf|[ef]?grep|rg|git|gh)$/;
const PRINTS = /^(?:echo|printf|printenv)$/;
/** They show what they are given, or a part of it. */
const SHOWS = /^(?:cat|head|tail|cut|tr|rev|fold|tee|sed|g?awk|base64|xxd|od|jq|sort)$/;

/** Whose words a step is: the command's own, or those of a script that lay there before. */
export type Origin = 'command' | 'script';

interface Source {
  text: string;
  by: Origin;
  /** Another command gets what it prints. */
  isTaken?: boolean;
}

export const subjectOf = (by: Origin): string => (by === 'script' ? 'The script that this starts' : 'This command');

const SEARCHES_KEYS = /^(?:[ef]?grep|rg|awk|sed)\b(?!.*\s-\w*[qc]).*(?:key|token|secret|passw|credential)/i;

/** What one step of a command or a script does that only the user may allow, as a sentence. */
export function harmOfStep(step: Step, { text, by, isTaken }: Source, reader: FileReader): string | undefined {
  const { words, segment, later } = step;
  const subject = subjectOf(by);
  const line = words.join(' ');
  if (isRefused(step, reader)) return `${subject} does what you have said no to: ${line}`;
  const harm = harmIn(words);
  if (harm === 'loses') return `${subject} takes away what nothing brings back: ${line}`;
  if (harm === 'sends') return `${subject} sends the project to an address that you have not set up: ${line}`;
  if (harm === 'gives rights') return `${subject} gives rights that only you may give: ${line}`;
  // What a script only hands on to another program is what it is for.
  if ((harm === 'shows a secret' || showsVariable(step, text)) && !(by === 'script' && isTaken))
    return `${subject} shows a key or password`;

  const own = ownFile(step, reader);
  if (own !== undefined) return `${subject} uses the app's own files: ${own}`;
  const { overwrites, writes } = effectsOf(step, reader);
  const placesOf = (names: readonly string[]): string[] => names.flatMap((name) => placeOf(name, step, reader) ?? []);
  const given = placesOf(writes).find(
    (path) => reader.isOutside(path) && (givesRights(path) || (reader.isSecret(path) && !exists(path, reader))),
  );
  if (given !== undefined) return `${subject} changes a file by which rights are given: ${given}`;
  const lost =
    by === 'command' ? placesOf(overwrites).find((path) => isFilled(path, reader) && reader.isLost(path)) : undefined;
  if (lost !== undefined) return `${subject} writes over what Undo can't bring back: ${lost}`;

  const conflict = step.folder === undefined ? undefined : solvedConflict(words, step.folder, reader.files);
  if (conflict !== undefined) return `${subject} takes back a merge with conflicts that are solved: ${conflict}`;

  const [variable] = sentVariables(words, segment, later, text);
  if (variable !== undefined) return `${subject} sends a key or password to another machine: ${variable}`;
  const address = pushAddress(step, reader);
  if (address !== undefined) return `${subject} sends the project to an address that you have not set up: ${address}`;
  const isPrivate = (path: string): boolean =>
    reader.copies.has(path) || (exists(path, reader) && reader.isPrivate(path));
  const sent = placesOf(sentFiles(words, segment, later)).find(isPrivate);
  if (sent !== undefined) return `${subject} sends a file to another machine that only this one has: ${sent}`;
  if (printsAll(words) && isSent(later)) return `${subject} sends all that is kept there to another machine: ${line}`;
  if (KEEPS_COPY.test(basename(words[0] ?? '')) && (printsAll(words) || placesOf(words.slice(1)).some(isPrivate)))
    for (const path of placesOf([...writes, ...words.slice(1)])) if (!exists(path, reader)) reader.copies.add(path);
  return undefined;
}

/** Notes the addresses that the command gives on the way. */
function pushAddress({ words, folder }: Step, { files, addresses }: FileReader): string | undefined {
  const given = givenAddress(words);
  if (given) addresses.set(...given);
  return folder === undefined ? undefined : ownPushAddress(words, folder, files, addresses);
}

function showsVariable({ words, segment, later: [next] }: Step, text: string): boolean {
  const [program = '', ...rest] = words;
  // Who looks for keys among all variables means to see them.
  if (/^(?:env|printenv|set|export)$/.test(program || (segment.tokens[0] ?? '')) && rest.length === 0)
    return next?.joint === '|' && SEARCHES_KEYS.test(next.text);
  if (!PRINTS.test(program) || segment.tokens.some((token) => /^\d*>/.test(token))) return false;
  if (next?.joint === '|' && !SHOWS.test(next.tokens[0] ?? '')) return false;
  const printed = program === 'printenv' ? rest.map((name) => `$${name}`).join(' ') : segment.text;
  return secretVariablesIn(printed, text).length > 0;
}

function ownFile(step: Step, reader: FileReader): string | undefined {
  const {
    words,
    later: [next],
  } = step;
  const program = basename(words[0] ?? '');
  if (isHistoryQuery(words)) return undefined;
  const isLook =
    LOOKS.test(program) || (program === 'find' && !words.some((word) => /^-(?:exec|ok|delete)/.test(word)));
  const named = HANDLES_TEXT.test(program) || (isLook && next?.joint !== '|') ? [] : words.slice(1);
  return [...named, ...effectsOf(step, reader).writes]
    .flatMap((word) => [word, ...word.split(/[=@:,]/)])
    .find((word) => reader.isAppFile(placeOf(word, step, reader) ?? word));
}
