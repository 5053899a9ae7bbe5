import { matchesGlob } from 'node:path/posix';
import { pathsOverlap } from '../../../lib/assignment/assignment-validation.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { AssignmentPlanContent, AssignmentTask } from '../../../lib/types/planning/assignment.ts';

const MOST_NAMED = 40;
const MOST_COMMANDS = 5;

/** What a worker changed beside the files of its task, in words for whoever reviews it. Files of other tasks come first. */
export function changesElsewhere(
  { tasks }: AssignmentPlanContent,
  task: AssignmentTask,
  changed: readonly string[],
): string | undefined {
  const elsewhere = changed.filter((path) => !expects(task, path));
  const others = new Map(
    elsewhere.flatMap((path) => {
      const other = tasks.find((each) => expects(each, path));
      return other ? [[path, `${path} (belongs to the task “${other.title}”)`] as const] : [];
    }),
  );
  // A task that names no files may change all that no other one names.
  const rest = task.expectedFiles.length > 0 ? elsewhere.filter((path) => !others.has(path)) : [];
  const named = [...others.values(), ...rest];
  if (named.length === 0) return undefined;
  const more = named.length > MOST_NAMED ? ` and ${named.length - MOST_NAMED} more` : '';
  return `${APP_NAME} saw this worker change files that its task does not name: ${named.slice(0, MOST_NAMED).join(', ')}${more}.`;
}

/** A worker may report a file that it never wrote. */
export function missingInWords(files: readonly string[]): string | undefined {
  if (files.length === 0) return undefined;
  return `${APP_NAME} found no such file when this was reported, though the task names it: ${files.slice(0, MOST_NAMED).join(', ')}.`;
}

/** What failed after the worker's last change, for whoever reviews it: the report may not say so. */
export function failuresInWords(commands: readonly string[]): string | undefined {
  if (commands.length === 0) return undefined;
  const named = commands.slice(-MOST_COMMANDS).map((command) => cutText(command, 160, '…'));
  return `${APP_NAME} saw commands end with an error after this worker's last change: ${named.join('; ')}.`;
}

/** Plans also name files by patterns. */
function expects({ expectedFiles }: AssignmentTask, path: string): boolean {
  return expectedFiles.some((expected) => pathsOverlap(expected, path) || matchesGlob(path, expected));
}
