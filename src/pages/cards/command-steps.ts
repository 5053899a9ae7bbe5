import { isWithinDirectory } from '../../lib/path-text.ts';
import { shellSegments, type ShellSegment } from '../../lib/commands/shell-segments.ts';
import { shellSteps, type ShellStep } from '../../lib/commands/shell-steps.ts';
import { resolveTarget } from '../../lib/commands/shell-targets.ts';

/** One step of a command line, as it stands there, with what it is proven to do. */
export interface CommandStep {
  text: string;
  effect?: string;
  /** The step deletes; these are the words that say what. */
  harm?: readonly string[];
}

/** Anything that makes a command more than a row of simple steps. */
const COMPOUND = /[`(){}]|<<|\\\n|(?:^|[\s;&|])(?:if|for|while|until|case|function|select|do|then)\s/;

/** What can't be taken apart with certainty stays whole, and an effect is told only where the words prove it. */
export function commandSteps(command: string, folder: string): CommandStep[] {
  const whole = command.trim();
  const segments = COMPOUND.test(whole) ? undefined : shellSegments(whole, { posix: true });
  if (!segments?.length || bare(segments.map(({ text }) => text).join('')) !== bare(whole)) return [{ text: whole }];
  const proven = shellSteps(whole, folder, resolveTarget);
  return groupsOf(segments).map((group) => {
    const text = group.map(({ text: part, joint }, index) => (index ? ` ${joint} ${part}` : part)).join('');
    const steps =
      proven?.length === segments.length
        ? group.map((segment) => proven[segments.indexOf(segment)]).filter((step) => step !== undefined)
        : [];
    return { text, ...effectOf(steps, folder) };
  });
}

const bare = (text: string): string => text.replace(/[\s;&|]/g, '');

/** A pipeline is one step, and so is what runs only when the step before has failed. */
function groupsOf(segments: readonly ShellSegment[]): ShellSegment[][] {
  const groups: ShellSegment[][] = [];
  for (const segment of segments) {
    const last = groups.at(-1);
    if (last && (segment.joint === '|' || segment.joint === '||')) last.push(segment);
    else groups.push([segment]);
  }
  return groups;
}

function effectOf(steps: readonly ShellStep[], folder: string): Omit<CommandStep, 'text'> {
  const removed = steps.flatMap(({ effect }) => (effect.kind === 'removes' ? effect.operands : []));
  if (removed.length)
    return {
      effect: steps.some((step) => removesOutside(step, folder))
        ? 'Deletes something outside this project'
        : 'Deletes files',
      harm: removed,
    };
  if (steps.some(({ effect }) => effect.kind === 'cleans'))
    return { effect: 'Deletes files that git does not keep', harm: [] };
  if (!steps.length || steps.some(({ effect }) => effect.kind === 'runs' || effect.kind === 'hides')) return {};
  if (steps.some((step) => step.effect.kind === 'writes' || step.redirectTargets.length))
    return { effect: 'Writes files' };
  return steps.some(({ effect }) => effect.kind === 'enters') ? {} : { effect: 'Only reads' };
}

function removesOutside({ effect, folders }: ShellStep, project: string): boolean {
  if (effect.kind !== 'removes') return false;
  return effect.operands.some(
    (operand) =>
      operand.startsWith('~/') ||
      folders.some((folder) => {
        const path = folder && resolveTarget(folder, operand);
        return path ? !isWithinDirectory(project, path) : false;
      }),
  );
}
