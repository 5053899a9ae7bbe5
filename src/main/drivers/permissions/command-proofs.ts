import { isReadableTarget } from '../../../lib/commands/shell-folders.ts';
import { commandWords } from '../../../lib/commands/shell-segments.ts';
import { type ShellStep, shellSteps } from '../../../lib/commands/shell-steps.ts';
import { commandName, isTheVoid, MAX_READ_COMMAND_LENGTH } from '../../../lib/commands/shell-targets.ts';
import { isWithinDirectory } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { isDestructiveCommand } from './destructive-commands.ts';
import type { OwnedPaths } from './owned-paths.ts';
import { followed } from './protected-paths.ts';

export const MAX_PROVEN_COMMAND_LENGTH = MAX_READ_COMMAND_LENGTH;

/** What a command does beside its proven removals. */
export type Remainder = 'nothing' | 'something';

/** An entry of the folder a command runs in, or that folder. */
const PLAIN_NAME = /^(?!\.\.$)[^\\/]+$/;

const SCRIPT_RUNNERS: ReadonlySet<string> = new Set([
  'python',
  'python3',
  'node',
  'nodejs',
  'bun',
  'deno',
  'ruby',
  'perl',
]);
const SCRIPT_NAME = /^[^-].*\.(?:py|js|mjs|cjs|ts|mts|rb|pl)$/;
const GIT = /(?:^|[\\/])git(?:-[\w-]+|\.exe)?$/i;
/** What these destroy is named in their operands. */
const BOUND_TO_OPERANDS: ReadonlySet<string> = new Set([
  'truncate',
  'chmod',
  'chown',
  'chgrp',
  'dd',
  'rsync',
  'tar',
  'zip',
  'shred',
]);

/** Whether every step of a command line reads, writes and removes in scratch folders alone. */
export function isScratchCommand(command: string, owned: OwnedPaths): boolean {
  const steps = readSteps(command, owned);
  // Once something was moved, a link may stand where a folder was.
  let moved = false;
  return (
    steps !== undefined &&
    steps.every((step) => {
      const { folders, effect } = step;
      const stays = (operands: readonly string[]): boolean =>
        (!moved || operands.length === 0) && owned.areScratchTargets(folders, operands);
      if (!stays(writtenFiles(step))) return false;
      switch (effect.kind) {
        case 'enters':
          return effect.operands.length === 1 && stays(effect.operands);
        case 'reads':
        case 'writes': {
          const inside =
            stays(effect.operands) && (effect.operands.length > 0 || owned.areScratchTargets(folders, ['.']));
          moved ||= effect.kind === 'writes' && effect.moves;
          return inside;
        }
        case 'removes':
          return (
            !moved &&
            effect.operands.length > 0 &&
            effect.operands.every((operand) => isScratchRemoval(step, operand, owned))
          );
        case 'cleans':
          return (
            !moved &&
            owned.areScratchTargets(folders, ['.']) &&
            folders.every((folder) => owned.isConfinedCleaning(folder, effect.ignored))
          );
        case 'runs':
          return (
            !effect.strays &&
            !actsElsewhere(step) &&
            runsInside(commandWords(step.segment.tokens).words.slice(1), stays)
          );
        case 'hides':
          return runsOwnScript(commandWords(step.segment.tokens).words, owned, stays);
      }
    })
  );
}

/** Git acts on the repository wherever it is started, and so do others on a database, a service or the machine. */
function actsElsewhere({ segment }: ShellStep): boolean {
  const { words } = commandWords(segment.tokens);
  return GIT.test(words[0] ?? '') || (!BOUND_TO_OPERANDS.has(commandName(words)) && isDestructiveCommand(segment.text));
}

/** A program that is named nothing but scratch; a path can hide in an option, and in words such as `if=path` or `@path`. */
function runsInside(operands: readonly string[], stays: (operands: readonly string[]) => boolean): boolean {
  const named = operands
    .filter((operand) => !operand.startsWith('-'))
    .flatMap((operand) =>
      /^https?:/i.test(operand) ? operand : [operand, ...operand.split(/[=@:,]/).filter((part) => part !== '')],
    );
  return (
    !operands.some((operand) => operand.startsWith('-') && /[\\/=]|\.\./.test(operand)) &&
    stays(named.length > 0 ? named : ['.'])
  );
}

/** A chat that owns its whole folder may run the scripts it wrote there, as an agent may in a project. */
function runsOwnScript(
  words: readonly string[],
  owned: OwnedPaths,
  stays: (operands: readonly string[]) => boolean,
): boolean {
  const [script = '', ...operands] = words.slice(words[0] === 'bun' && words[1] === 'run' ? 2 : 1);
  return (
    SCRIPT_RUNNERS.has(commandName(words)) &&
    SCRIPT_NAME.test(script) &&
    owned.scratchPaths.includes(owned.projectRoot) &&
    runsInside([script, ...operands], stays)
  );
}

/**
 * What a command line does beside removing what is the session's own; nothing when it removes nothing or when that
 * can't be proven.
 */
export function readRemovals(command: string, owned: OwnedPaths): Remainder | undefined {
  const steps = readSteps(command, owned) ?? [];
  const proof: RemovalProof = {
    removes: false,
    remainder: 'nothing',
    changed: false,
    left: false,
    movedIn: false,
    made: [],
  };
  if (!steps.every((step) => proveStep(step, owned, proof)) || !proof.removes) return undefined;
  const others = steps.filter(({ effect }) => effect.kind !== 'removes' && effect.kind !== 'cleans');
  const rest = others.map(({ segment }) => `${segment.joint} ${segment.text}`).join(' ');
  return isDestructiveCommand(rest.replace(/^\S+ /, '')) ? undefined : proof.remainder;
}

interface RemovalProof {
  removes: boolean;
  remainder: Remainder;
  /** An earlier step may have put links in the place of folders, */
  changed: boolean;
  /** and the shell may have gone through one of them since. */
  left: boolean;
  /** What was moved from elsewhere would be removed with the rest. */
  movedIn: boolean;
  /** What earlier steps made or filled, by their operands. */
  made: readonly string[];
}

/** The command says itself that it may not be there, or has only just made it. Any program before that may have put more there. */
function isUnlikely({ segment: { tokens } }: ShellStep, operand: string, { changed, made }: RemovalProof): boolean {
  return tokens[0] === 'rm' && !changed && (made.includes(operand) || tokens.some((token) => /^-\w*f/.test(token)));
}

function proveStep(step: ShellStep, owned: OwnedPaths, proof: RemovalProof): boolean {
  const { folders, effect } = step;
  const removesOwn = (operand: string): boolean => folders.every((folder) => owned.isConfinedRemoval(folder, operand));
  const writesOwn = (operand: string): boolean => !proof.changed && removesOwn(`${operand}/`);
  const ownOutput = writtenFiles(step).every(writesOwn);
  if (effect.kind === 'hides' && !effect.isProgram) return false;
  switch (effect.kind) {
    case 'enters':
      proof.left ||= proof.changed;
      return ownOutput;
    case 'removes': {
      const { found } = effect;
      const isMadeAgain = (place: string): boolean =>
        found !== undefined && folders.every((folder) => owned.isMadeAgain(folder, place, found.name));
      const removesNothing = (operand: string): boolean =>
        isUnlikely(step, operand, proof) && folders.every((folder) => owned.isVacant(folder, operand));
      const operands = found?.folders.every(isMadeAgain) ? found.folders : effect.operands;
      proof.removes = true;
      return (
        ownOutput &&
        operands.length > 0 &&
        operands.every((operand) => isMadeAgain(operand) || removesOwn(operand) || removesNothing(operand)) &&
        !proof.left &&
        !proof.movedIn &&
        (!proof.changed || operands.every((operand) => PLAIN_NAME.test(operand)))
      );
    }
    case 'cleans':
      proof.removes = true;
      return (
        ownOutput &&
        !proof.changed &&
        !proof.movedIn &&
        folders.every((folder) => owned.isConfinedCleaning(folder, effect.ignored))
      );
    default: {
      const moves = effect.kind === 'writes' && effect.moves;
      proof.movedIn ||= moves && !(ownOutput && effect.operands.every(writesOwn));
      proof.remainder = 'something';
      if (effect.kind === 'writes') proof.made = proof.made.concat(effect.operands);
      proof.changed ||= moves || effect.kind === 'runs' || effect.kind === 'hides';
      return true;
    }
  }
}

/** A pattern for names in one folder takes no more than emptying that folder would. */
function isScratchRemoval({ folders }: ShellStep, operand: string, owned: OwnedPaths): boolean {
  const [, folder = '.', name = operand] = /^(.*)[\\/]([^\\/]+)$/.exec(operand) ?? [];
  // With a separator at its end, a pattern means what links lead to.
  const target = /^(?!\.)[^\\/]*[*?[\]][^\\/]*$/.test(name) && !name.includes('**') ? `${folder}/.` : operand;
  return (
    isReadableTarget(target) &&
    folders.every(
      (from) => from !== undefined && owned.isScratchPath(from, folder) && owned.isConfinedRemoval(from, target),
    )
  );
}

/** Where a removal really takes place that seems to lie in the project. */
export function removedBehindLink(command: string, owned: OwnedPaths, files: PolicyFiles): string | undefined {
  const places = (readSteps(command, owned) ?? []).flatMap(({ effect, folders }) =>
    effect.kind === 'removes'
      ? effect.operands.flatMap((operand) =>
          folders.flatMap((folder) => (folder && owned.follow(folder, operand.replace(/[^\\/]+$/, ''))) ?? []),
        )
      : [],
  );
  // The project itself may lie behind one.
  const root = followed(owned.projectRoot, files);
  return places
    .filter((place) => isWithinDirectory(owned.projectRoot, place))
    .map((place) => followed(place, files))
    .find((place) => !isWithinDirectory(root, place));
}

function writtenFiles({ redirectTargets }: ShellStep): string[] {
  return redirectTargets.filter((target) => !isTheVoid(target));
}

function readSteps(command: string, owned: OwnedPaths): ShellStep[] | undefined {
  return command.length > MAX_PROVEN_COMMAND_LENGTH ? undefined : shellSteps(command, owned.projectRoot, owned.follow);
}
