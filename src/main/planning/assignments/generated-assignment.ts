/*
 * Turns untyped data into plan content by building new records field by field, so properties that
 * are not named here never reach the plan. A whole graph is mapped and then validated as a graph.
 * A part is mapped with looser rules for title and summary and is not validated as a graph here,
 * because its tasks may refer to phases and tasks that only the draft has. Merging then joins the
 * two by id, with the draft winning.
 */
import { requireValidAssignment } from '../../../lib/assignment/assignment-validation.ts';
import { parseThinkingLevel } from '../../../lib/providers/thinking-levels.ts';
import { ASSIGNMENT_TASK_OWNERS } from '../../../lib/types/planning/assignment.ts';
import type {
  AssignmentModel,
  AssignmentPhase,
  AssignmentPlanContent,
  AssignmentTask,
} from '../../../lib/types/planning/assignment.ts';
import { isRecord, requireString, validateStringList } from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { validateModelRuntimeSettings } from '../../../lib/settings/checks.ts';

/** A task graph as a model wrote it, when it is sound. */
export function parseGeneratedAssignmentContent(value: unknown): AssignmentPlanContent {
  // Mapping comes first because the graph check works on typed content. A task that names an
  // unknown phase gets through the mapping and fails here.
  return requireValidAssignment(mapGeneratedAssignmentContent(value));
}

/** A part of a task graph. It may leave title and summary to the draft, and is sound only together with it. */
export function parseAssignmentPlanPart(value: unknown): AssignmentPlanContent {
  if (!isRecord(value)) throw new Error('Generated assignment is invalid');
  // Missing fields become empty ones, so a part with nothing but tasks still passes the array
  // checks of the mapping.
  const { title = '', summary = '', phases = [], tasks = [] } = value;
  return mapGeneratedAssignmentContent({ title, summary, phases, tasks }, true);
}

/** Where workers run is the user's choice and not read. */
export function mapGeneratedAssignmentContent(value: unknown, isPart = false): AssignmentPlanContent {
  if (!isRecord(value) || !Array.isArray(value['phases']) || !Array.isArray(value['tasks']))
    throw new Error('Generated assignment is invalid');
  return {
    title: requireString(value['title'], 'title', isPart),
    summary: requireString(value['summary'], 'summary', isPart),
    phases: value['phases'].map(phaseOf),
    tasks: value['tasks'].map(taskOf),
  };
}

export function generatedModel(value: unknown): AssignmentModel | undefined {
  // No model is fine, but one that is given must be complete: a missing or unknown thinking level
  // throws instead of falling back to a default.
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new Error('Generated assignment model is invalid');
  const thinkingLevel = parseThinkingLevel(requireString(value['thinkingLevel'], 'model thinking level'));
  if (!thinkingLevel) throw new Error('Generated assignment model thinking level is invalid');
  // The spread comes first, so the four fields checked here win over any of the same name in it.
  return {
    ...validateModelRuntimeSettings(value),
    harnessId: requireString(value['harnessId'], 'model harness'),
    providerId: requireString(value['providerId'], 'model provider'),
    modelId: requireString(value['modelId'], 'model'),
    thinkingLevel,
  };
}

/** Adds what the draft lacks. What it has stays as it is, so a part may be sent again. */
export function mergeAssignmentPlanContent(
  draft: AssignmentPlanContent,
  part: AssignmentPlanContent,
): AssignmentPlanContent {
  // Mapped content carries no workerScope, so for a parsed part the draft's choice stays.
  const workerScope = part.workerScope ?? draft.workerScope;
  return {
    title: part.title.trim() ? part.title : draft.title,
    summary: part.summary.trim() ? part.summary : draft.summary,
    phases: joined(draft.phases, part.phases),
    tasks: joined(draft.tasks, part.tasks),
    ...(workerScope && { workerScope }),
  };
}

function joined<Item extends { id: string }>(existing: readonly Item[], added: readonly Item[]): Item[] {
  // Existing items come first and keep their order. With a and b in the draft, adding b and c
  // gives a, b, c, and b is still the draft's.
  const known = new Set(existing.map(({ id }) => id));
  return [...existing, ...added.filter(({ id }) => !known.has(id))];
}

function phaseOf(value: unknown): AssignmentPhase {
  if (!isRecord(value)) throw new Error('Generated assignment phase is invalid');
  const defaultModel = generatedModel(value['defaultModel']);
  return {
    id: requireString(value['id'], 'phase ID'),
    title: requireString(value['title'], 'phase title'),
    description: requireString(value['description'], 'phase description', true),
    ...infoOf(value),
    ...(defaultModel && { defaultModel }),
  };
}

function taskOf(value: unknown): AssignmentTask {
  if (!isRecord(value)) throw new Error('Generated assignment task is invalid');
  const named = requireString(value['owner'], 'task owner');
  // Taking the match from the list, not the input string, gives owner its narrow type without a
  // cast.
  const owner = ASSIGNMENT_TASK_OWNERS.find((each) => each === named);
  if (!owner) throw new Error('Generated assignment task owner is invalid');
  const model = generatedModel(value['model']);
  // Status is set to planned whatever the input says, so a written graph cannot declare its own
  // work done. Description may be empty, unlike title and prompt.
  return {
    id: requireString(value['id'], 'task ID'),
    phaseId: requireString(value['phaseId'], 'task phase ID'),
    title: requireString(value['title'], 'task title'),
    description: requireString(value['description'], 'task description', true),
    ...infoOf(value),
    prompt: requireString(value['prompt'], 'task prompt'),
    owner,
    dependsOn: validateStringList(value['dependsOn'], 'task dependencies'),
    expectedFiles: validateStringList(value['expectedFiles'], 'task expected files'),
    auditChecklist: validateStringList(value['auditChecklist'], 'task audit checklist'),
    ...(model && { model }),
    status: 'planned',
  };
}

/**
 * Info is optional: a value that is blank or no string is left out without an error, and the key
 * is then missing, not undefined.
 */
function infoOf({ info }: UnknownRecord): { info?: string } {
  const text = typeof info === 'string' ? info.trim() : '';
  return text ? { info: text } : {};
}
