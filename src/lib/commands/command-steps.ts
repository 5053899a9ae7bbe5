import { isWithinDirectory } from '../path-text.ts';
import { gitCommandIndex } from './git-options.ts';
import { type ShellSegment, shellSegments } from './shell-segments.ts';
import { type ShellStep, shellSteps } from './shell-steps.ts';
import { resolveTarget } from './shell-targets.ts';

/** One step of a command line, as it stands there, with what it is proven to do. */
export interface CommandStep {
  text: string;
  effect?: string;
  /** The step destroys something; these are the words that say what. */
  harm?: readonly string[];
  /** Undoing the turn doesn't bring it back. */
  lasting?: true;
}

/** Anything that makes a command more than a row of simple steps. */
const COMPOUND = /[`(){}]|<<|\\\n|(?:^|[\s;&|])(?:if|for|while|until|case|function|select|do|then)\s/;

/** Programs that destroy something when these words are given. */
const DESTROYING: readonly { words: string; given?: RegExp; effect: string }[] = [
  {
    words: 'docker compose down',
    given: /^(?:-v|--volumes)$/,
    effect: 'Deletes the data of every service in this file',
  },
  {
    words: 'docker-compose down',
    given: /^(?:-v|--volumes)$/,
    effect: 'Deletes the data of every service in this file',
  },
  { words: 'docker volume rm', effect: 'Deletes stored data' },
  { words: 'dropdb', effect: 'Deletes a database' },
  { words: 'git reset', given: /^--hard$/, effect: 'Discards changes that are not committed' },
  { words: 'git push', given: /^(?:-f|--force|--mirror|\+.+)$/, effect: 'Overwrites what others may have pushed' },
  { words: 'git push', given: /^(?:-d|--delete|:.+)$/, effect: 'Deletes a branch on the server' },
  { words: 'git branch', given: /^-D$/, effect: 'Deletes a branch, merged or not' },
  { words: 'git stash clear', effect: 'Deletes stashed changes' },
  { words: 'git stash drop', effect: 'Deletes stashed changes' },
];

/** What can't be taken apart with certainty stays whole, and an effect is told only where the words prove it. */
export function commandSteps(command: string, folder: string): CommandStep[] {
  const whole = command.trim();
  const segments = COMPOUND.test(whole) ? undefined : shellSegments(whole, { posix: true });
  // A line that is only a comment belongs to no step and would be lost.
  if (
    segments === undefined ||
    segments.length === 0 ||
    bare(segments.map(({ text }) => text).join('')) !== bare(whole)
  )
    return [{ text: whole }];
  const proven = shellSteps(whole, folder, resolveTarget);
  const groups = groupsOf(segments);
  return groups.map((group, index) => {
    const text = group.map(({ text: part, joint }, at) => (at === 0 ? part : ` ${joint} ${part}`)).join('');
    const start = groups.slice(0, index).flat().length;
    const steps = proven?.length === segments.length ? proven.slice(start, start + group.length) : [];
    return { text, ...effectOf(steps, folder) };
  });
}

function bare(text: string): string {
  return text.replace(/[\s;&|]/g, '');
}

/** A pipeline is one step, and so is what runs only when the step before has failed. */
function groupsOf(segments: readonly ShellSegment[]): ShellSegment[][] {
  const groups: ShellSegment[][] = [];
  for (const segment of segments) {
    if (groups.length > 0 && (segment.joint === '|' || segment.joint === '||')) groups.at(-1)?.push(segment);
    else groups.push([segment]);
  }
  return groups;
}

function effectOf(steps: readonly ShellStep[], folder: string): Omit<CommandStep, 'text'> {
  const removed = steps.flatMap(({ effect }) => (effect.kind === 'removes' ? effect.operands : []));
  if (removed.length > 0) {
    return steps.some((step) => removesOutside(step, folder))
      ? { effect: 'Deletes something outside this project', harm: removed, lasting: true }
      : { effect: 'Deletes files', harm: removed };
  }
  if (steps.some(({ effect }) => effect.kind === 'cleans'))
    return { effect: 'Deletes files that git does not keep', harm: [] };
  const destroyed = steps.map(destruction).find((effect) => effect !== undefined);
  if (destroyed !== undefined) return destroyed;
  if (steps.length === 0 || steps.some(({ effect }) => effect.kind === 'runs' || effect.kind === 'hides')) return {};
  if (steps.some(({ effect, redirectTargets }) => effect.kind === 'writes' || redirectTargets.length > 0))
    return { effect: 'Writes files' };
  return steps.some(({ effect }) => effect.kind === 'enters') ? {} : { effect: 'Only reads' };
}

function destruction({ effect, segment }: ShellStep): Omit<CommandStep, 'text'> | undefined {
  if (effect.kind !== 'runs') return undefined;
  const tokens = withoutGitOptions(segment.tokens);
  for (const { words, given, effect: told } of DESTROYING) {
    const rest = tokens.slice(words.split(' ').length);
    const harm = given === undefined ? rest : rest.filter((token) => given.test(token));
    if (`${tokens.join(' ')} `.startsWith(`${words} `) && (given === undefined || harm.length > 0))
      return { effect: told, harm, lasting: true };
  }
  return undefined;
}

const withoutGitOptions = ([program = '', ...rest]: readonly string[]): string[] => [
  program,
  ...rest.slice(program === 'git' ? gitCommandIndex(rest) : 0),
];

function removesOutside({ effect, folders }: ShellStep, project: string): boolean {
  return (
    effect.kind === 'removes' &&
    effect.operands.some(
      (operand) =>
        /^~(?:\/|$)/.test(operand) ||
        folders.some((folder) => {
          const path = folder === undefined ? undefined : resolveTarget(folder, operand);
          return path !== undefined && !isWithinDirectory(project, path);
        }),
    )
  );
}
