/*
 * Turns refused commands into records of the paths, command lines and secret files they involved,
 * and tells whether a later step would do the same again. The records, one for each reason of
 * refusal, are expected in the reader's `refusals` when a step is judged. Both sides work out
 * paths with the same helpers, so a change to how removals or replacements are read alters what is
 * recorded and what is matched alike.
 */
import { destructiveSegmentRemovals } from '../../../lib/commands/shell-targets.ts';
import { isWithinDirectory } from '../../../lib/path-text.ts';
import type { RefusedCommand } from '../../../lib/types/permission.ts';
import { isDestructiveCommand } from './destructive-commands.ts';
import { type FileReader, type Refusals, type Step, stepsIn } from './script-steps.ts';
import { scriptsOf } from './started-scripts.ts';
import { effectsOf, exists, filesNamed, placesOf, removalIn } from './touched-places.ts';

const REFUSED: Readonly<Record<RefusedCommand['by'], string>> = {
  user: 'what you have said no to',
  time: 'what you were asked before and did not answer in time',
  app: 'what was refused before',
};

/** By more than the kind of a file. */
const PICKS = /^-(?:i?name|i?path|i?regex|size|empty|newer\w*|[acm](?:time|min)|perm|user|group)$/;

/** What has been refused, wherever it comes up again. */
export function refusalsIn(refused: readonly RefusedCommand[], folder: string, reader: FileReader): Refusals[] {
  return Array.from(
    Map.groupBy(refused, ({ by }) => by),
    ([by, commands]) => ({
      what: REFUSED[by],
      ...lossesOf(
        commands.map(({ command }) => command),
        folder,
        reader,
      ),
    }),
  );
}

function lossesOf(commands: readonly string[], folder: string, reader: FileReader): Omit<Refusals, 'what'> {
  const places: string[] = [];
  const named: string[] = [];
  const lines = new Set<string>();
  const secrets: string[] = [];
  const read = (text: string, at: string, depth: number): void => {
    // Each text starts with empty maps and its own step count, so that what a refused command
    // would have written is not taken for the work of the present one.
    for (const step of stepsIn(
      text,
      at,
      { ...reader, written: new Map(), copied: new Map(), steps: { command: 0, script: 0 } },
      'command',
    )) {
      const removed = removedBy(step, reader);
      const lost = [...removed, ...replacedBy(step, reader)].filter((path) => !reader.isOwnWork(path));
      places.push(...lost);
      // One wildcard in a step keeps all its paths out of `named`, so they count against later
      // removals but not against later moves or overwrites.
      if (!step.words.some((word) => /[*?]/.test(word))) named.push(...lost);
      const line = step.words.join(' ');
      const isEdit = Boolean(effectsOf(step, reader).edits?.length);
      // A removal with known paths is matched by place. Everything else that destroys or edits is
      // matched by its exact words, so other spacing between words is no difference but another
      // option is.
      if (removed.length === 0 && (lost.length > 0 || isEdit || isDestructiveCommand(line))) lines.add(line);
      secrets.push(
        ...step.words
          .slice(1)
          .flatMap((word) => filesNamed(step.folder, word, reader))
          .filter(reader.isSecret),
      );
      // Scripts are followed one level deep: what a script starts itself is not read.
      if (depth === 0 && step.folder !== undefined)
        for (const script of scriptsOf(step.words, step.folder, reader.files)) read(script.text, script.folder, 1);
    }
  };
  for (const command of commands) read(command, folder, 0);
  return { places, named, lines, secrets };
}

/** What a step does that was refused before. */
export function refusalOf(step: Step, reader: FileReader): string | undefined {
  const again = reader.refusals.find((refusals) => isRefused(step, refusals, reader));
  if (again) return `does ${again.what}`;
  const named = reader.refusals.flatMap((refusals) => refusals.named);
  // What is written over or moved away is as good as removed, though the user may have asked for that instead.
  return named.length > 0 &&
    replacedBy(step, reader).some((path) => named.some((place) => isWithinDirectory(path, place)))
    ? 'moves or replaces what a refused command would have taken away'
    : undefined;
}

function isRefused(step: Step, { places, lines }: Refusals, reader: FileReader): boolean {
  // Places match in both directions: after a refused `rm -rf src/lib`, both `rm -rf src` and `rm
  // src/lib/a.ts` count as the same.
  return (
    lines.has(step.words.join(' ')) ||
    (places.length > 0 &&
      removedBy(step, reader).some((path) =>
        places.some((place) => isWithinDirectory(path, place) || isWithinDirectory(place, path)),
      ))
  );
}

function removedBy({ words, folder }: Step, reader: FileReader): string[] {
  const removal = destructiveSegmentRemovals(removalIn(words));
  if (typeof removal !== 'object') return [];
  return (words[0] === 'find' ? foundBy(words) : removal).flatMap((operand) => filesNamed(folder, operand, reader));
}

/** A search that picks takes only what it finds: by its names, or else nobody can tell here. */
function foundBy(words: readonly string[]): string[] {
  const end = words.findIndex((word, at) => at > 0 && /^[-(!]/.test(word));
  const folders = end > 1 ? words.slice(1, end) : ['.'];
  if (!words.some((word) => PICKS.test(word))) return folders;
  const names = words.filter(
    (_word, at) => /^-i?name$/.test(words[at - 1] ?? '') && !/^(?:!|-not)$/.test(words[at - 2] ?? ''),
  );
  return folders.flatMap((place) => names.flatMap((name) => [`${place}/${name}`, `${place}/*/${name}`]));
}

/** Whoever wants to keep a file may still want another line in it. */
function replacedBy(step: Step, reader: FileReader): string[] {
  const { overwrites, moves, edits = [] } = effectsOf(step, reader);
  // An edited file is still there afterwards, so it doesn't count as replaced.
  const gone = overwrites.filter((name) => !edits.includes(name));
  return placesOf([...gone, ...moves], step, reader).filter((path) => exists(path, reader));
}
