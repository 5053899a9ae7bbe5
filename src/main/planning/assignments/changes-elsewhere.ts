import { matchesGlob } from 'node:path/posix';
import { pathsOverlap } from '../../../lib/assignment/assignment-validation.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import type { AssignmentPlanContent, AssignmentTask } from '../../../lib/types/planning/assignment.ts';

const MOST_NAMED = 40;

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

/** Plans also name files by patterns. */
function expects({ expectedFiles }: AssignmentTask, path: string): boolean {
  return expectedFiles.some((expected) => pathsOverlap(expected, path) || matchesGlob(path, expected));
}
