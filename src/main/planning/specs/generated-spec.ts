/*
 * Turns what a spec-writing model returned into an EngineeringSpecContent, or refuses it with a
 * GeneratedSpecOutputError that carries the output. A structured value and a text reply enter by
 * different functions and meet in readRejecting, which wraps whatever the readers throw. The
 * assignment is read before the phases, because a phase may take its checkpoints from the
 * assignment's tasks. Reading stops at the first fault, so an error names one problem and not a
 * list of them.
 */
import { errorText } from '../../../lib/error-text.ts';
import { generateId } from '../../../lib/ids.ts';
import { GeneratedJsonParseError, parseGeneratedJson } from '../../../lib/planning/generated-json.ts';
import { GeneratedOutputError } from '../../../lib/planning/generated-output-error.ts';
import type { AssignmentPlanContent } from '../../../lib/types/planning/assignment.ts';
import { FILE_OPERATIONS } from '../../../lib/types/planning/spec.ts';
import type {
  EngineeringSpecContent,
  SpecCheckpoint,
  SpecFileOperation,
  SpecPhase,
} from '../../../lib/types/planning/spec.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { parseGeneratedAssignmentContent } from '../assignments/generated-assignment.ts';
import type { GeneratedOutput } from '../generation/generation-session.ts';

/**
 * Serves both as the message for a value that is no record and as the fallback when a caught error
 * has no text.
 */
const INVALID_OBJECT = 'The spec agent returned an invalid object';

/** A specification that a model wrote and the app refused. */
export class GeneratedSpecOutputError extends GeneratedOutputError {
  override readonly name = 'GeneratedSpecOutputError';
}

/**
 * The content of what a model wrote. Whether it is complete is judged at its approval; here it must only have the form.
 * With `assignmentRequired` a task graph must come with it.
 */
export function validateGeneratedSpecContent(parsed: unknown, assignmentRequired = false): EngineeringSpecContent {
  // The output is passed as a function so that it is only built when the reading fails.
  // JSON.stringify gives undefined for undefined, hence the fallback to an empty string.
  return readRejecting(parsed, assignmentRequired, () => JSON.stringify(parsed, null, 2) ?? '');
}

/** The same, from a reply that holds the JSON somewhere. */
export function parseGeneratedSpecContent(raw: string, assignmentRequired = false): EngineeringSpecContent {
  let parsed: unknown;
  try {
    parsed = parseGeneratedJson(raw, 'The spec agent returned invalid JSON');
  } catch (error) {
    // Only a parse failure counts as the model's fault and becomes a refusal; any other error goes
    // on unchanged.
    if (error instanceof GeneratedJsonParseError) throw new GeneratedSpecOutputError(error.message, error.rawOutput);
    throw error;
  }
  // Of an answer that was cut short only an inner object parses; the whole text shows what happened.
  return readRejecting(parsed, assignmentRequired, () => raw);
}

/**
 * With the format 'structured' the value is already parsed and `text` is ignored; with any other
 * format the JSON has to be found in `text`.
 */
export function readGeneratedSpec(
  { format, value, text }: Pick<GeneratedOutput, 'format' | 'value' | 'text'>,
  assignmentRequired: boolean,
): EngineeringSpecContent {
  return format === 'structured'
    ? validateGeneratedSpecContent(value, assignmentRequired)
    : parseGeneratedSpecContent(text, assignmentRequired);
}

function readRejecting(parsed: unknown, assignmentRequired: boolean, output: () => string): EngineeringSpecContent {
  try {
    // Errors from the assignment's parser are caught here too, so a caller meets the same error
    // type whichever part was at fault.
    return readContent(parsed, assignmentRequired);
  } catch (error) {
    throw new GeneratedSpecOutputError(errorText(error) || INVALID_OBJECT, output());
  }
}

function readContent(parsed: unknown, assignmentRequired: boolean): EngineeringSpecContent {
  if (!isRecord(parsed)) throw new Error(INVALID_OBJECT);
  // Only undefined counts as absent. A null goes to the assignment's parser like any other value.
  const assignment =
    parsed['assignment'] === undefined ? undefined : parseGeneratedAssignmentContent(parsed['assignment']);
  if (assignmentRequired && !assignment)
    throw new Error('The Sr. Engineer did not return the required Assignment graph');
  const { additionalInfo } = parsed;
  // The lists read through filledList must exist and hold an entry. Constraints and risks may be
  // absent or null and then become empty lists, yet a wrong type is still refused: no `risks`
  // gives [], while `risks: 'none'` throws. An additionalInfo that is blank or no string is left
  // out without an error.
  return {
    problem: text(parsed, 'problem', 'problem'),
    resolutionSummary: text(parsed, 'resolutionSummary', 'resolution summary'),
    phases: filledList(parsed, 'phases', 'phases').map((value) => phase(value, assignment)),
    successCriteria: texts(filledList(parsed, 'successCriteria', 'success criteria'), 'success criteria'),
    testStrategy: text(parsed, 'testStrategy', 'test strategy'),
    documentationRequirements: texts(
      filledList(parsed, 'documentationRequirements', 'documentation requirements'),
      'documentation requirements',
    ),
    ...(typeof additionalInfo === 'string' && additionalInfo.trim() !== '' && { additionalInfo }),
    commitPattern: text(parsed, 'commitPattern', 'commit pattern'),
    constraints: texts(parsed['constraints'] ?? [], 'constraints'),
    risks: texts(parsed['risks'] ?? [], 'risks'),
    ...(assignment && { assignment }),
  };
}

function phase(value: unknown, assignment: AssignmentPlanContent | undefined): SpecPhase {
  if (!isRecord(value)) throw new Error('A generated phase is invalid');
  // The id must be settled before the checkpoints are read, since tasks are matched by it. A phase
  // that came without one gets a fresh id, which the model's tasks could not have named.
  const id = idOf(value);
  const given = checkpointsOf(value, id, assignment);
  // Anything but a list counts as no file operations, but one faulty entry within a list refuses
  // the whole specification.
  const { fileOperations } = value;
  return {
    id,
    title: text(value, 'title', 'phase title'),
    objective: text(value, 'objective', 'phase objective'),
    checkpoints: given.map(checkpoint),
    fileOperations: Array.isArray(fileOperations) ? fileOperations.map(fileOperation) : [],
    commit: text(value, 'commit', 'phase commit'),
  };
}

/** A task of the phase stands for a checkpoint when the model wrote none. */
function checkpointsOf(
  value: UnknownRecord,
  phaseId: string,
  assignment: AssignmentPlanContent | undefined,
): unknown[] {
  const { checkpoints } = value;
  // A missing, empty or malformed list falls back to the tasks whose phaseId equals this phase's
  // id. A task titled 'Build' with the checklist ['a', 'b'] gives the description 'Build' and the
  // evidence 'a; b'. These entries still pass through checkpoint(), so an empty checklist would be
  // refused for its missing evidence.
  if (assignment && !(Array.isArray(checkpoints) && checkpoints.length > 0)) {
    return assignment.tasks
      .filter((task) => task.phaseId === phaseId)
      .map(({ title, auditChecklist }) => ({ description: title, evidence: auditChecklist.join('; ') }));
  }
  // Without an assignment an empty list is let through here, while a value that is no list is
  // refused.
  return list(checkpoints, 'phase checkpoints');
}

function checkpoint(value: unknown): SpecCheckpoint {
  if (!isRecord(value)) throw new Error('A generated checkpoint is invalid');
  return {
    id: idOf(value),
    description: text(value, 'description', 'checkpoint description'),
    evidence: text(value, 'evidence', 'checkpoint evidence'),
  };
}

function fileOperation(value: unknown): SpecFileOperation {
  if (!isRecord(value)) throw new Error('A generated file operation is invalid');
  // The match is exact, and taking the element of FILE_OPERATIONS instead of the model's value
  // gives the result its narrow type without a cast.
  const operation = FILE_OPERATIONS.find((known) => known === value['operation']);
  if (!operation) throw new Error('A generated file operation has an invalid type');
  return {
    path: text(value, 'path', 'file path'),
    operation,
    reason: text(value, 'reason', 'file operation reason'),
  };
}

/**
 * A usable id is kept as written, surrounding spaces included; a blank one or one of another type
 * is replaced.
 */
function idOf({ id }: UnknownRecord): string {
  return typeof id === 'string' && id.trim() !== '' ? id : generateId();
}

/**
 * `name` is the key to read and `label` the wording for the error. Blank text counts as missing,
 * but accepted text is returned untrimmed.
 */
function text(record: UnknownRecord, name: string, label: string): string {
  const value = record[name];
  if (typeof value !== 'string' || value.trim() === '') throw missing(label);
  return value;
}

function list(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value)) throw missing(label);
  return value;
}

function filledList(record: UnknownRecord, name: string, label: string): unknown[] {
  const values = list(record[name], label);
  if (values.length === 0) throw missing(label);
  return values;
}

function texts(value: unknown, label: string): string[] {
  return list(value, label).map((entry) => {
    // Only the type of an entry is checked: ['', 'x'] passes, ['x', 5] is refused.
    if (typeof entry !== 'string') throw new Error(`The specification's ${label} must be a list of texts`);
    return entry;
  });
}

function missing(label: string): Error {
  return new Error(`The specification is missing its ${label}`);
}
