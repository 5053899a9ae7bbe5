/*
 * Checks a task graph and collects its issues instead of stopping at the first, so that a caller
 * can mend them together. The checks share one `report` callback that appends to a single list,
 * and the order of the issues is the order of the checks. Phases go first, because their ids are
 * needed to check the tasks; the tasks then yield the map by id on which dependencies and file
 * overlaps are resolved. `requireValidAssignment` turns a list that isn't empty into one error.
 */
import type {
  AssignmentPlanContent,
  AssignmentTask,
  AssignmentValidation,
  AssignmentValidationIssue,
} from '../types/planning/assignment.ts';
import { isRecord } from '../validation.ts';
import { AssignmentEngineError } from './assignment-error.ts';

type Report = (code: AssignmentValidationIssue['code'], path: string, message: string) => void;
type TasksById = ReadonlyMap<string, Pick<AssignmentTask, 'dependsOn'>>;

/** Everything that is wrong with a task graph, at once. */
export function validateAssignment(content: AssignmentPlanContent): AssignmentValidation {
  const issues: AssignmentValidationIssue[] = [];
  const report: Report = (code, path, message) => issues.push({ code, path, message });
  const { title, phases, tasks, workerScope } = content;

  if (isBlank(title)) report('required', 'title', 'Assignment title is required');
  if (phases.length === 0) report('required', 'phases', 'At least one phase is required');
  if (tasks.length === 0) report('required', 'tasks', 'At least one task is required');
  if (!isScopeOrAbsent(workerScope)) report('invalid_scope', 'workerScope', 'The Assignment worker scope is invalid');

  const phaseIds = checkPhases(phases, report);
  // The map has to be complete before the loop below: a task may depend on one that comes later in
  // the list.
  const byId = checkTasks(tasks, phaseIds, report);
  for (const [index, task] of tasks.entries()) {
    checkDependencies(task, `tasks.${index}.dependsOn`, byId, report);
    for (const [at, path] of task.expectedFiles.entries())
      if (!isProjectRelative(path))
        report('invalid_path', `tasks.${index}.expectedFiles.${at}`, `Expected file must be project-relative: ${path}`);
  }
  checkParallelFiles(tasks, byId, report);
  return { valid: issues.length === 0, issues };
}

/** The content, when it is sound. */
export function requireValidAssignment<Content extends AssignmentPlanContent>(content: Content): Content {
  const { valid, issues } = validateAssignment(content);
  // The paths and codes of the issues are dropped here; whoever needs them calls
  // `validateAssignment` itself.
  if (!valid) throw new AssignmentEngineError('validation_failed', issues.map(({ message }) => message).join('; '));
  return content;
}

/** Whether a task waits for another, directly or through others. */
function dependsTransitively(taskId: string, soughtId: string, tasks: TasksById): boolean {
  // Shared by the whole walk. Without it, a ring that doesn't contain the sought task, such as b →
  // c → b when looking for a, would recurse without end.
  const visited = new Set<string>();
  const reaches = (id: string): boolean => {
    if (visited.has(id)) return false;
    visited.add(id);
    // An unknown id counts as a task without dependencies; `checkDependencies` reports it.
    const dependencies = tasks.get(id)?.dependsOn ?? [];
    return dependencies.includes(soughtId) || dependencies.some(reaches);
  };
  return reaches(taskId);
}

function checkPhases(phases: AssignmentPlanContent['phases'], report: Report): ReadonlySet<string> {
  const ids = new Set<string>();
  for (const [index, { id, title, workerScope }] of phases.entries()) {
    const path = `phases.${index}`;
    if (isBlank(id) || isBlank(title)) report('required', path, 'Every phase requires an ID and title');
    if (ids.has(id)) report('duplicate_id', `${path}.id`, `Duplicate phase ID: ${id}`);
    if (!isScopeOrAbsent(workerScope))
      report('invalid_scope', `${path}.workerScope`, `Phase ${id} has an invalid worker scope`);
    // Added even when blank or already reported, so that tasks which name this phase don't raise a
    // `missing_reference` on top.
    ids.add(id);
  }
  return ids;
}

function checkTasks(tasks: readonly AssignmentTask[], phaseIds: ReadonlySet<string>, report: Report): TasksById {
  const byId = new Map<string, AssignmentTask>();
  for (const [index, task] of tasks.entries()) {
    const path = `tasks.${index}`;
    const { id, title, prompt, phaseId, workerScope } = task;
    if (isBlank(id) || isBlank(title) || isBlank(prompt))
      report('required', path, 'Every task requires an ID, title, and prompt');
    if (byId.has(id)) report('duplicate_id', `${path}.id`, `Duplicate task ID: ${id}`);
    if (!phaseIds.has(phaseId)) report('missing_reference', `${path}.phaseId`, `Unknown phase: ${phaseId}`);
    if (!isScopeOrAbsent(workerScope))
      report('invalid_scope', `${path}.workerScope`, `Task ${id} has an invalid worker scope`);
    // With an id used twice the later task replaces the earlier, and dependencies are followed
    // through the later one alone.
    byId.set(id, task);
  }
  return byId;
}

/**
 * Reports at each dependency that lies on a ring, so a → b → c → a gives three issues, one per
 * task. A task that merely leads into a ring gets none. The comparison with its own id is needed
 * beside the walk: when an id is used twice, the map may hold the other task, whose dependencies
 * don't show the loop.
 */
function checkDependencies({ id, dependsOn }: AssignmentTask, path: string, byId: TasksById, report: Report): void {
  for (const dependency of dependsOn) {
    if (!byId.has(dependency)) report('missing_reference', path, `Task ${id} depends on unknown task ${dependency}`);
    else if (dependency === id || dependsTransitively(dependency, id, byId))
      report('cycle', path, `Task dependency cycle includes ${id} and ${dependency}`);
  }
}

/** Tasks that don't wait for each other may run at the same time. */
function checkParallelFiles(tasks: readonly AssignmentTask[], byId: TasksById, report: Report): void {
  for (const [index, left] of tasks.entries()) {
    // Starting behind `left` takes each pair once, so an overlap is filed under the earlier task
    // only.
    for (const right of tasks.slice(index + 1)) {
      // Names the first overlapping path of `left`; further ones of the same pair aren't reported.
      const shared = left.expectedFiles.find((path) => right.expectedFiles.some((other) => pathsOverlap(path, other)));
      if (shared === undefined) continue;
      // A wait in either direction keeps the two apart in time. The graph is walked only for pairs
      // that do share a path.
      if (dependsTransitively(left.id, right.id, byId) || dependsTransitively(right.id, left.id, byId)) continue;
      report(
        'parallel_file_overlap',
        `tasks.${index}.expectedFiles`,
        `Parallel tasks ${left.id} and ${right.id} overlap at ${shared}`,
      );
    }
  }
}

function isProjectRelative(path: string): boolean {
  // Refuses a leading slash or backslash, a drive letter in either case, and `..` anywhere, even
  // in `src/../a.ts`, which would end up inside the project.
  return !/^(?:[\\/]|[a-z]:)/i.test(path) && !segmentsOf(path).includes('..');
}

/** The same file, or a folder and something in it. */
export function pathsOverlap(left: string, right: string): boolean {
  // With the shorter path first, overlap means that all its segments begin the longer one: `src`
  // overlaps `src/a.ts`, but `src/a` doesn't overlap `src/ab`. Case counts. A path without
  // segments, such as `.`, overlaps with every other.
  const [shorter, longer] = [segmentsOf(left), segmentsOf(right)].toSorted((a, b) => a.length - b.length);
  return shorter !== undefined && shorter.every((segment, index) => segment === longer?.[index]);
}

/**
 * Brings spellings together: `./src//a.ts` and `src\a.ts` both become `src`, `a.ts`. `..` is kept,
 * because `isProjectRelative` looks for it.
 */
function segmentsOf(path: string): string[] {
  return path
    .replaceAll('\\', '/')
    .split('/')
    .filter((segment) => segment !== '' && segment !== '.');
}

function isScopeOrAbsent(scope: unknown): boolean {
  if (scope === undefined) return true;
  if (!isRecord(scope)) return false;
  const { mode, bucketId } = scope;
  // A bucket is required for `scope` alone; with the other two modes `bucketId` isn't looked at.
  return (
    mode === 'inherit' ||
    mode === 'dedicated' ||
    (mode === 'scope' && typeof bucketId === 'string' && !isBlank(bucketId))
  );
}

function isBlank(text: string): boolean {
  return text.trim() === '';
}
