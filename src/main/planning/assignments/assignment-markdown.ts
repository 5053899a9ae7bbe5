/*
 * Renders an Assignment plan as one Markdown document, and a single task as a checklist to be
 * filled in. The helpers for the parts of the plan return arrays of lines, empty where a part has
 * nothing to say, so the export can spread them in order and join them once. Worker scopes narrow
 * on the way down: a phase's own choice, or else the plan's, goes to the task lines, which name a
 * scope only where it differs. Everything is computed from the arguments, and nothing is stored or
 * changed.
 */
import type {
  AssignmentAuditCycle,
  AssignmentPlan,
  AssignmentTask,
  AssignmentWorkerScope,
} from '../../../lib/types/planning/assignment.ts';

/** The plan as people read it. */
export function exportAssignmentMarkdown({ content, status, auditCycle }: AssignmentPlan): string {
  const { title, summary, phases, tasks, workerScope } = content;
  const lines = [
    `# Assignment: ${title}`,
    '',
    '## TL;DR',
    '',
    summary,
    '',
    `Status: **${status}**`,
    '',
    ...scopeLines(workerScope),
    ...(auditCycle ? auditLines(auditCycle) : []),
    ...graphLines(tasks),
    ...phases.flatMap((phase) => [
      `## ${phase.title}`,
      '',
      phase.description,
      '',
      ...(phase.info ? [`> ${phase.info}`, ''] : []),
      ...scopeLines(phase.workerScope),
      ...tasks
        .filter(({ phaseId }) => phaseId === phase.id)
        .flatMap((task) => taskDetails(task, chosen(phase.workerScope) ?? chosen(workerScope))),
    ]),
  ];
  // Sections end with an empty line, so trimming and adding one newline gives the same ending
  // whichever section comes last.
  return `${lines.join('\n').trim()}\n`;
}

/** The lines of one task; a scope that it shares with the levels above goes without saying. */
export function taskDetails(task: AssignmentTask, inherited?: AssignmentWorkerScope): string[] {
  const scope = chosen(task.workerScope);
  const { model } = task;
  // An empty `leftOut` still counts as left out, since only undefined shows the status. Rework
  // without a cycle number reads "Rework 1".
  const lines = [
    `### ${task.title}${task.workerName ? ` (${task.workerName})` : ''}`,
    '',
    task.description,
    '',
    `- Status: ${task.leftOut === undefined ? task.status : `left out, as the user said: “${task.leftOut}”`}`,
    `- Work pass: ${task.workKind === 'rework' ? `Rework ${task.reworkCycle ?? 1}` : 'Initial'}`,
    `- Assignment version: ${task.workAssignmentVersion ?? 'Not recorded'}`,
    `- Owner: ${task.owner === 'senior' ? 'Sr. Engineer' : 'Worker'}`,
    `- Depends on: ${task.dependsOn.join(', ') || 'None'}`,
    `- Model: ${model ? `${model.harnessId}/${model.providerId}/${model.modelId} \u00b7 ${model.thinkingLevel}` : 'phase default'}`,
    ...(scope && !isSameScope(scope, inherited) ? [`- Scope: ${scopeLabel(scope)}`] : []),
    `- Thread: ${task.threadId ?? 'Not assigned'}`,
    '',
    task.info ? `> ${task.info}` : '',
    '',
  ];
  // Keeps the first of several empty lines in a row: without `info`, three empty entries at the
  // end become one. Empty lines within a description stay, as it is a single entry.
  return lines.filter((line, index) => line !== '' || lines[index - 1] !== '');
}

export function exportAuditChecklist({ id, title, auditChecklist }: AssignmentTask): string {
  return [
    `# Audit checklist: ${title}`,
    '',
    `Assignment task: \`${id}\``,
    '',
    ...auditChecklist.map((item) => `- [ ] ${item}`),
    '',
    '## Worker evidence',
    '',
    '- Summary:',
    '- Test baseline:',
    '- Test check:',
    '- Commit:',
    '',
  ].join('\n');
}

/**
 * A cycle or time of 0 is still printed, but an empty failure text is not. Each line of a failure
 * gets its own `>`, so the whole text stays in the quote.
 */
function auditLines({ status, reworkCycle, startedAt, failedAt, failure }: AssignmentAuditCycle): string[] {
  return [
    '## Audit cycle',
    '',
    `Status: **${status}**`,
    ...(reworkCycle === undefined ? [] : [`Rework cycle: ${reworkCycle}`]),
    ...(startedAt === undefined ? [] : [`Started: ${new Date(startedAt).toISOString()}`]),
    ...(failedAt === undefined ? [] : [`Failed: ${new Date(failedAt).toISOString()}`]),
    ...(failure ? ['', '### Failure', '', ...failure.split(/\r?\n/).map((line) => `> ${line}`)] : []),
    '',
  ];
}

/**
 * Arrows run from a dependency to the task that waits for it.
 */
function graphLines(tasks: readonly AssignmentTask[]): string[] {
  return [
    '```mermaid',
    'flowchart TD',
    ...tasks.flatMap(({ id, title, dependsOn }) => [
      `  ${id}["${diagramLabel(title)}"]`,
      ...dependsOn.map((dependency) => `  ${dependency} --> ${id}`),
    ]),
    '```',
    '',
  ];
}

/** Mermaid reads these characters as its own syntax, also between quotes, and writes others as numbers. */
function diagramLabel(title: string): string {
  // Line breaks become spaces first, as a node takes one line. One pass replaces all the
  // characters, so the `#` it writes is not escaped again: `"` becomes `#34;`.
  return title.replaceAll(/\s+/g, ' ').replaceAll(/["#<>`\\]/g, (character) => `#${character.charCodeAt(0)};`);
}

function scopeLines(scope: AssignmentWorkerScope | undefined): string[] {
  const choice = chosen(scope);
  return choice ? [`Worker scope: ${scopeLabel(choice)}`, ''] : [];
}

type ScopeChoice = Exclude<AssignmentWorkerScope, { mode: 'inherit' }>;

/** What a level decides itself. */
function chosen(scope: AssignmentWorkerScope | undefined): ScopeChoice | undefined {
  return scope && scope.mode !== 'inherit' ? scope : undefined;
}

function scopeLabel(scope: ScopeChoice): string {
  return scope.mode === 'dedicated' ? 'A worktree for each worker' : `Board scope ${scope.bucketId}`;
}

/**
 * With nothing inherited the answer is false, so the task's scope is printed.
 */
function isSameScope(scope: ScopeChoice, other: AssignmentWorkerScope | undefined): boolean {
  if (scope.mode === 'dedicated') return other?.mode === 'dedicated';
  return other?.mode === 'scope' && other.bucketId === scope.bucketId;
}
