/*
 * Turns untyped input about an engineering specification into typed objects and throws when a
 * checked value does not fit. Results are built anew from the fields that are read, so an
 * unexpected extra property on a phase or a comment is not carried over. The validator of a whole
 * version sits on top and runs the narrower ones for content, context, annotations, comments and
 * origin, some of which are exported for input that holds just that part. No state is kept between
 * calls. Positions in error labels count from zero.
 */
import {
  type DismissedSpecValidationIssue,
  type EngineeringSpec,
  type EngineeringSpecContent,
  FILE_OPERATIONS,
  SPEC_CONTEXT_TYPES,
  SPEC_DECISION_ACTIONS,
  SPEC_SECTIONS,
  SPEC_SOURCES,
  SPEC_STATUSES,
  SPEC_VALIDATION_ISSUE_CODES,
  type SpecAnnotation,
  type SpecAnnotationInput,
  type SpecAuthor,
  type SpecCheckpoint,
  type SpecContextReference,
  type SpecDecisionComment,
  type SpecFileOperation,
  type SpecOrigin,
  type SpecPhase,
  type SpecSection,
  type SpecValidationIssue,
} from '../../../lib/types/planning/spec.ts';
import {
  assertRecord,
  isRecord,
  requireString,
  requireTimestamp,
  requireVersion,
  validateEntityId,
  validateStringList,
} from '../../../lib/validation.ts';
import { optional } from '../../ipc/validation/fields.ts';
import { validateAssignmentContent } from './assignment-input.ts';
import { annotationRange, annotationTexts, brainstormInputOf, oneOf, textsOf } from './document-input.ts';

/** May be blank: the approval check tells the user where something is missing. */
const prose = (value: unknown, label: string) => requireString(value, label, true);

/**
 * Checks an array entry by entry and returns a new array in the same order. The caller words the
 * refusal for a value that is no array, while errors about a single entry come from `check`. An
 * empty array passes and gives an empty array.
 */
function listOf<T>(value: unknown, refusal: string, check: (entry: unknown, index: number) => T): T[] {
  if (!Array.isArray(value)) throw new TypeError(refusal);
  // `map` also hands over the position, which is why validators such as `validatePhase` can be
  // passed in directly and name the entry that failed: the first phase is reported as "Phase 0".
  return value.map(check);
}

export function validateSection(value: unknown): SpecSection {
  return oneOf(value, SPEC_SECTIONS, 'Invalid specification section');
}

export function validateSpecContent(value: unknown): EngineeringSpecContent {
  const record = assertRecord(value, 'Specification content');
  // The literal is evaluated from top to bottom, so with several bad fields the first one in this
  // order is the one reported, beginning with the phases. The last two fields are spread in
  // through `optional`, unlike the others, which are set whatever the input holds.
  return {
    phases: listOf(record['phases'], 'Specification phases must be an array', validatePhase),
    problem: prose(record['problem'], 'Problem'),
    resolutionSummary: prose(record['resolutionSummary'], 'Resolution summary'),
    testStrategy: prose(record['testStrategy'], 'Test strategy'),
    commitPattern: prose(record['commitPattern'], 'Commit pattern'),
    successCriteria: validateStringList(record['successCriteria'], 'Success criteria'),
    documentationRequirements: validateStringList(record['documentationRequirements'], 'Documentation requirements'),
    constraints: validateStringList(record['constraints'], 'Constraints'),
    risks: validateStringList(record['risks'], 'Risks'),
    ...optional(record, 'additionalInfo', (info) => requireString(info, 'Additional info')),
    ...optional(record, 'assignment', validateAssignmentContent),
  };
}

/**
 * Called by `listOf`, which supplies the index. The label built from it runs through the messages
 * of the phase and, as a number, through those of its checkpoints and file operations.
 */
function validatePhase(value: unknown, index: number): SpecPhase {
  const label = `Phase ${index}`;
  const record = assertRecord(value, label);
  const { checkpoints, fileOperations } = record;
  // Both lists are checked before either is mapped, since they are still unknown values here. A
  // phase that lacks one of them is refused, but an empty list is fine.
  if (!Array.isArray(checkpoints) || !Array.isArray(fileOperations))
    throw new TypeError(`${label} checkpoints and file operations must be arrays`);
  return {
    id: prose(record['id'], `${label} ID`),
    title: prose(record['title'], `${label} title`),
    objective: prose(record['objective'], `${label} objective`),
    checkpoints: checkpoints.map((checkpoint: unknown, place) =>
      validateCheckpoint(checkpoint, `Checkpoint ${index}.${place}`),
    ),
    fileOperations: fileOperations.map((operation: unknown, place) =>
      validateFileOperation(operation, `File operation ${index}.${place}`),
    ),
    commit: prose(record['commit'], `${label} commit`),
  };
}

/**
 * Uses `prose` for its texts, so a half-written checkpoint can pass through while the user is
 * still editing. The types must be right all the same.
 */
function validateCheckpoint(value: unknown, label: string): SpecCheckpoint {
  const record = assertRecord(value, label);
  return {
    id: prose(record['id'], `${label} ID`),
    description: prose(record['description'], `${label} description`),
    evidence: prose(record['evidence'], `${label} evidence`),
  };
}

function validateFileOperation(value: unknown, label: string): SpecFileOperation {
  const record = assertRecord(value, label);
  // Unlike the path and the reason, the operation cannot be left blank for later: it has to be one
  // of `FILE_OPERATIONS`.
  return {
    operation: oneOf(record['operation'], FILE_OPERATIONS, `${label} is invalid`),
    path: prose(record['path'], `${label} path`),
    reason: prose(record['reason'], `${label} reason`),
  };
}

/**
 * Also the first half of `validateOrigin`, which adds the creation time and the parent version.
 * Neither of those is read here, so a caller that needs them must take them from the input itself.
 */
export function validateProvenance(value: unknown): SpecAuthor {
  const record = assertRecord(value, 'Specification provenance');
  return {
    source: oneOf(record['source'], SPEC_SOURCES, 'Invalid specification provenance source'),
    actor: requireString(record['actor'], 'Provenance actor'),
    ...textsOf(record, ['harnessId', 'providerId', 'modelId', 'importedFilename']),
    ...brainstormInputOf(record),
  };
}

/**
 * Shared with `validateDismissedIssue`. The result holds these four fields and nothing else, so a
 * `dismissedAt` in the input is lost unless the caller reads it separately.
 */
export function validateSpecValidationIssue(value: unknown): SpecValidationIssue {
  const record = assertRecord(value, 'Specification validation issue');
  return {
    code: oneOf(record['code'], SPEC_VALIDATION_ISSUE_CODES, 'Invalid specification validation issue code'),
    section: validateSection(record['section']),
    path: requireString(record['path'], 'Specification validation issue path'),
    message: requireString(record['message'], 'Specification validation issue message'),
  };
}

export function validateAnnotationInput(value: unknown): SpecAnnotationInput {
  const record = assertRecord(value, 'Annotation input');
  // The section is checked against the same list as that of a stored annotation, whereas range and
  // texts come from helpers shared with other documents.
  return {
    ...annotationRange(record),
    section: validateSection(record['section']),
    ...annotationTexts(record, 'Annotation body'),
  };
}

/** Without the texts of memories: a page cannot set those. */
export function validateContext(value: unknown): SpecContextReference[] {
  return listOf(value, 'Specification context must be an array', (entry, index) => {
    const label = `Context reference ${index}`;
    const record = assertRecord(entry, label);
    const type = oneOf(record['type'], SPEC_CONTEXT_TYPES, `${label} has an invalid type`);
    const { selectedAt } = record;
    // `Number.isSafeInteger` turns away NaN, infinities, fractions and integers too large to be
    // exact, and the last test negative numbers. Zero passes. The `typeof` test is there for the
    // compiler, which would not narrow the type from the other call.
    if (typeof selectedAt !== 'number' || !Number.isSafeInteger(selectedAt) || selectedAt < 0)
      throw new TypeError(`${label} has an invalid timestamp`);
    return {
      type,
      selectedAt,
      id: validateEntityId(record['id'], `${label} ID`),
      label: requireString(record['label'], `${label} label`),
      ...textsOf(record, ['path', 'contentHash']),
    };
  });
}

/** A whole version as a page shows it, with edits that are not saved. */
export function validateEngineeringSpecInput(value: unknown): EngineeringSpec {
  const record = assertRecord(value, 'Specification');
  // These two lists may be absent and then count as empty. The defaults stand in for undefined
  // only: null reaches `listOf` and is refused. Annotations and context have no default and must
  // be present.
  const { decisionComments = [], dismissedValidationIssues = [] } = record;
  // Fields are checked one by one and not against each other: the status, for example, is not
  // compared with `approvedAt`.
  return {
    status: oneOf(record['status'], SPEC_STATUSES, 'Invalid specification status'),
    annotations: listOf(record['annotations'], 'Specification annotations must be an array', validateAnnotation),
    decisionComments: listOf(
      decisionComments,
      'Specification decision comments must be an array',
      validateDecisionComment,
    ),
    dismissedValidationIssues: listOf(
      dismissedValidationIssues,
      'Dismissed specification validation issues must be an array',
      validateDismissedIssue,
    ),
    schemaVersion: oneOf(record['schemaVersion'], [1], 'Unsupported specification schema'),
    provenance: validateOrigin(record['provenance']),
    id: validateEntityId(record['id'], 'Specification ID'),
    projectId: validateEntityId(record['projectId'], 'Project ID'),
    threadId: validateEntityId(record['threadId'], 'Thread ID'),
    version: requireVersion(record['version']),
    content: validateSpecContent(record['content']),
    context: validateContext(record['context']),
    createdAt: requireTimestamp(record['createdAt'], 'Specification creation'),
    updatedAt: requireTimestamp(record['updatedAt'], 'Specification update'),
    ...optional(record, 'approvedAt', (time) => requireTimestamp(time, 'Specification approval')),
  };
}

function validateAnnotation(value: unknown, index: number): SpecAnnotation {
  const label = `Annotation ${index}`;
  const record = assertRecord(value, label);
  // `resolvedAt` is optional for either status, so code that reads an annotation should go by
  // `status` to tell whether it is resolved.
  return {
    status: oneOf(record['status'], ['open', 'resolved'], `${label} has an invalid status`),
    id: validateEntityId(record['id'], `${label} ID`),
    section: validateSection(record['section']),
    body: requireString(record['body'], `${label} body`),
    author: requireString(record['author'], `${label} author`),
    createdAt: requireTimestamp(record['createdAt'], `${label} creation`),
    ...optional(record, 'resolvedAt', (time) => requireTimestamp(time, `${label} resolution`)),
  };
}

function validateDecisionComment(value: unknown, index: number): SpecDecisionComment {
  const label = `Decision comment ${index}`;
  const record = assertRecord(value, label);
  return {
    action: oneOf(record['action'], SPEC_DECISION_ACTIONS, `${label} has an invalid action`),
    id: validateEntityId(record['id'], `${label} ID`),
    body: requireString(record['body'], `${label} body`),
    createdAt: requireTimestamp(record['createdAt'], `${label} creation`),
  };
}

function validateDismissedIssue(value: unknown, index: number): DismissedSpecValidationIssue {
  const issue = validateSpecValidationIssue(value);
  // The issue returned above no longer has the time of dismissal, so it is read from the raw
  // value. The assertion is repeated to give that value a type; it has already passed once.
  const { dismissedAt } = assertRecord(value, 'Specification validation issue');
  return { ...issue, dismissedAt: requireTimestamp(dismissedAt, `Dismissed specification validation issue ${index}`) };
}

function validateOrigin(value: unknown): SpecOrigin {
  if (!isRecord(value)) throw new TypeError('Specification provenance is invalid');
  // `validateProvenance` drops what it does not know, so the creation time and the parent version
  // are taken from `value` and added to its result.
  return {
    ...validateProvenance(value),
    createdAt: requireTimestamp(value['createdAt'], 'Provenance creation'),
    ...optional(value, 'parentVersion', requireVersion),
  };
}
