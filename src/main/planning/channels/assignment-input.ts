/*
 * Turns unknown values from the page into typed assignment data, or throws. Each object is rebuilt
 * from named fields instead of being passed through, so unexpected keys on phases and tasks don't
 * reach the engine. The content validator calls the phase and task validators, and these share the
 * model and worker scope validators, which take a label so that an error says which part was
 * wrong. Annotation input is the one case that also needs an existing plan to be checked against.
 */
import {
  type AssignmentAnnotationInput,
  type AssignmentModel,
  type AssignmentPhase,
  type AssignmentPlanContent,
  type AssignmentSection,
  type AssignmentTask,
  ASSIGNMENT_TASK_OWNERS,
  type AssignmentWorkerScope,
} from '../../../lib/types/planning/assignment.ts';
import type { DocumentAuthor } from '../../../lib/types/planning/document.ts';
import { THINKING_LEVEL_ORDER } from '../../../lib/providers/thinking-levels.ts';
import { assertRecord, requireString, validateStringList } from '../../../lib/validation.ts';
import { optional } from '../../ipc/validation/fields.ts';
import { validateModelRuntimeSettings } from '../../../lib/settings/checks.ts';
import { annotationRange, annotationTexts, oneOf, textsOf, validateDocumentAuthor } from './document-input.ts';

/**
 * Null and undefined both mean that no model was chosen and give undefined; any other value must
 * be a complete model. Callers that require a model check for undefined themselves.
 */
export function validateAssignmentModel(value: unknown, label: string): AssignmentModel | undefined {
  if (value === undefined || value === null) return undefined;
  const record = assertRecord(value, label);
  // The harness, provider and model IDs follow the spread runtime settings, so the values checked
  // here win over settings of the same name.
  return {
    thinkingLevel: oneOf(record['thinkingLevel'], THINKING_LEVEL_ORDER, `${label} thinking level is invalid`),
    ...validateModelRuntimeSettings(record, label),
    harnessId: requireString(record['harnessId'], `${label} harness ID`),
    providerId: requireString(record['providerId'], `${label} provider ID`),
    modelId: requireString(record['modelId'], `${label} model ID`),
    ...optional(record, 'accountId', (id) => requireString(id, `${label} account ID`)),
  };
}

export function validateAssignmentWorkerScope(value: unknown, label: string): AssignmentWorkerScope {
  const record = assertRecord(value, label);
  const mode = oneOf(record['mode'], ['inherit', 'dedicated', 'scope'], `${label} mode is invalid`);
  // Only the scope mode carries a bucket ID. For inherit and dedicated a bucket ID sent along is
  // dropped, not refused.
  return mode === 'scope'
    ? { mode, bucketId: requireString(record['bucketId'], `${label} scope bucket ID`) }
    : { mode };
}

/** A plan as its author wrote it: what its tasks have come to is left out. */
export function validateAssignmentContent(value: unknown): AssignmentPlanContent {
  const record = assertRecord(value, 'Assignment content');
  const { phases, tasks } = record;
  // Checked first because the mapping below relies on real arrays. Empty arrays pass this check.
  if (!Array.isArray(phases) || !Array.isArray(tasks))
    throw new TypeError('Assignment phases and tasks must be arrays');
  // Array map hands each validator the position too, and that ends up in its error labels.
  // Positions count from zero, so a bad title in the first phase is reported for Assignment phase
  // 0.
  return {
    phases: phases.map(validatePhase),
    tasks: tasks.map(validateTask),
    title: requireString(record['title'], 'Assignment title'),
    summary: requireString(record['summary'], 'Assignment summary'),
    ...optional(record, 'workerScope', (scope) => validateAssignmentWorkerScope(scope, 'Assignment worker scope')),
  };
}

function validatePhase(value: unknown, index: number): AssignmentPhase {
  const label = `Assignment phase ${index}`;
  const record = assertRecord(value, label);
  // Checked before the object is built so that the key can be left out entirely when there is no
  // model, instead of being present with the value undefined.
  const defaultModel = validateAssignmentModel(record['defaultModel'], `${label} model`);
  return {
    id: requireString(record['id'], `${label} ID`),
    title: requireString(record['title'], `${label} title`),
    description: requireString(record['description'], `${label} description`, true),
    ...textsOf(record, ['info']),
    ...(defaultModel && { defaultModel }),
    ...optional(record, 'workerScope', (scope) => validateAssignmentWorkerScope(scope, `${label} worker scope`)),
  };
}

/**
 * Checks a task by itself. Whether its phase ID or its dependencies name something that exists in
 * the plan is not looked at here. The status is set to planned whatever the page sent, so callers
 * that need the real progress must take it from the saved plan, as the file handlers do.
 */
function validateTask(value: unknown, index: number): AssignmentTask {
  const label = `Assignment task ${index}`;
  const record = assertRecord(value, label);
  const owner = oneOf(record['owner'], ASSIGNMENT_TASK_OWNERS, `${label} owner is invalid`);
  const model = validateAssignmentModel(record['model'], `${label} model`);
  return {
    id: requireString(record['id'], `${label} ID`),
    phaseId: requireString(record['phaseId'], `${label} phase ID`),
    title: requireString(record['title'], `${label} title`),
    description: requireString(record['description'], `${label} description`, true),
    ...textsOf(record, ['info']),
    prompt: requireString(record['prompt'], `${label} prompt`),
    owner,
    dependsOn: validateStringList(record['dependsOn'], `${label} dependencies`),
    expectedFiles: validateStringList(record['expectedFiles'], `${label} expected files`),
    auditChecklist: validateStringList(record['auditChecklist'], `${label} audit checklist`),
    ...(model && { model }),
    ...optional(record, 'workerScope', (scope) => validateAssignmentWorkerScope(scope, `${label} worker scope`)),
    status: 'planned',
  };
}

export function validateAssignmentProvenance(value: unknown): DocumentAuthor {
  return validateDocumentAuthor(value, 'Assignment provenance', 'Assignment provenance source is invalid');
}

/** A remark on a place that the plan has. */
export function validateAssignmentAnnotationInput(
  value: unknown,
  { phases, tasks }: Pick<AssignmentPlanContent, 'phases' | 'tasks'>,
): AssignmentAnnotationInput {
  const record = assertRecord(value, 'Assignment annotation input');
  // The allowed places are built from the plan itself. With one phase p1 and one task t1 they are
  // overview, graph, phase:p1 and task:t1, so a remark on phase:p2 is refused. The prefix keeps a
  // phase and a task with the same ID apart.
  const sections: AssignmentSection[] = [
    'overview',
    'graph',
    ...phases.map(({ id }): AssignmentSection => `phase:${id}`),
    ...tasks.map(({ id }): AssignmentSection => `task:${id}`),
  ];
  return {
    section: oneOf(record['section'], sections, 'Invalid Assignment annotation section'),
    ...annotationRange(record),
    ...annotationTexts(record, 'Assignment annotation'),
  };
}
