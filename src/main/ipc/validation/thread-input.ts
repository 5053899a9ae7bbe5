/*
 * Checks the input for creating and updating threads, their settings, the scope they are bound to
 * and the models chosen for them. Create, update and bound scope inputs refuse fields they do not
 * know, while settings and model selections pick the known ones and ignore the rest. The one-line
 * helpers at the top return validators with the label already filled in, ready to be handed to
 * `optional`. Settings and model selections share one set of runtime fields, so both take the same
 * limits for them.
 */
import { THREAD_STATUSES } from '../../../lib/workspace/thread-status.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import { PERMISSION_LEVELS } from '../../../lib/permission-level.ts';
import { MODEL_PROFILE_INFERENCE_MODES } from '../../../lib/types/app-config.ts';
import { TITLE_SOURCES } from '../../../lib/types/thread.ts';
import type {
  CreateThreadInput,
  ThreadBoundScope,
  ThreadModelSelection,
  ThreadSettings,
  ThreadUpdateInput,
  TitleSource,
} from '../../../lib/types/thread.ts';
import {
  assertEnum,
  assertRecord,
  rejectUnknownFields,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
} from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { optional } from './fields.ts';

/**
 * The allowance for times ahead of this clock; see `lastActivity` in the update.
 */
const ONE_DAY_MS = 86_400_000;
const MAX_CONTEXT_WINDOW = 100_000_000;

/**
 * Takes the label first and the value later, because `optional` wants a function of the value
 * alone.
 */
const entityId = (label: string) => (value: unknown) => validateEntityId(value, label);
const text = (label: string, minimum: number, maximum: number) => (value: unknown) =>
  validateBoundedString(value, label, minimum, maximum);
const boolean = (label: string) => (value: unknown) => validateBoolean(value, label);
/**
 * Built while the module loads, so `text` has to be defined above it.
 */
const threadTitle = text('Thread title', 1, 240);
const workingDirectory = text('Working directory', 0, 4096);

/**
 * Two labels for two errors: `label` is used when the value is no record, `listLabel` when it
 * holds a field outside `fields`.
 */
function fieldsOf(value: unknown, label: string, listLabel: string, fields: readonly string[]): UnknownRecord {
  const record = assertRecord(value, label);
  rejectUnknownFields(record, fields, listLabel);
  return record;
}

/**
 * For flags whose error is a whole sentence of its own, where `boolean` passes on just a label.
 */
function flagOr(sentence: string): (value: unknown) => boolean {
  return (value) => {
    if (typeof value !== 'boolean') throw new TypeError(sentence);
    return value;
  };
}

function validateTitleSource(value: unknown): TitleSource {
  return assertEnum(value, TITLE_SOURCES, 'Title source');
}

export function validateThreadStatus(value: unknown): ThreadStatus {
  return assertEnum(value, THREAD_STATUSES, 'Thread status');
}

/** Half a pair names no checkout. */
export function validateBoundScope(value: unknown): ThreadBoundScope {
  // The home project is the one part that may be missing; it is checked as an ID when it is given.
  const record = fieldsOf(value, 'Bound scope', 'bound scope', ['projectId', 'scopeBucketId', 'homeProjectId']);
  // Tests for truth before the ID checks, so a missing, null or empty half gets this sentence
  // about the pair. A half that is present but malformed, such as '../x', gets the error of its
  // own field.
  if (!record.projectId || !record.scopeBucketId)
    throw new TypeError('A bound scope needs both a project and a scope bucket');
  return {
    projectId: validateEntityId(record.projectId, 'Bound project ID'),
    scopeBucketId: validateEntityId(record.scopeBucketId, 'Bound scope bucket ID'),
    ...optional(record, 'homeProjectId', entityId('Bound home project ID')),
  };
}

export function validateCreateThreadInput(value: unknown): CreateThreadInput {
  const record = fieldsOf(value, 'Create thread input', 'create thread', [
    'id',
    'projectId',
    'providerId',
    'title',
    'workingDirectory',
    'settings',
    'titleSource',
    'scopeBucketId',
    'assistantId',
    'assistantTaskId',
    'assistantGettingStarted',
    'scheduled',
    'boundScope',
  ]);
  // Project, provider and title are required. The title is trimmed before its length is judged, so
  // one made of blanks is refused.
  return {
    ...optional(record, 'id', entityId('Thread ID')),
    projectId: validateEntityId(record.projectId, 'Project ID'),
    providerId: validateEntityId(record.providerId, 'Provider ID'),
    title: threadTitle(record.title),
    ...optional(record, 'workingDirectory', workingDirectory),
    ...optional(record, 'settings', validateThreadSettings),
    ...optional(record, 'titleSource', validateTitleSource),
    ...optional(record, 'scopeBucketId', entityId('Scope bucket ID')),
    ...optional(record, 'assistantId', entityId('Assistant ID')),
    ...optional(record, 'assistantTaskId', entityId('Assistant task ID')),
    ...optional(record, 'assistantGettingStarted', flagOr('Assistant getting-started flag must be a boolean')),
    ...optional(record, 'scheduled', flagOr('Scheduled flag must be a boolean')),
    ...optional(record, 'boundScope', validateBoundScope),
  };
}

/**
 * No field is required, so an update may carry a single change. The status is not among the
 * fields: sending one is refused, and validateThreadStatus checks it separately.
 */
export function validateThreadUpdateInput(value: unknown): ThreadUpdateInput {
  const record = fieldsOf(value, 'Thread update input', 'thread update', [
    'title',
    'titleSource',
    'providerId',
    'workingDirectory',
    'lastActivity',
    'read',
    'assistantGettingStarted',
    'boundScope',
  ]);
  // The upper bound of `lastActivity` is worked out at each call, so it moves with the clock. A
  // null `boundScope` is passed on as null and thus stays distinct from one that was not sent.
  return {
    ...optional(record, 'title', threadTitle),
    ...optional(record, 'titleSource', validateTitleSource),
    ...optional(record, 'providerId', entityId('Provider ID')),
    ...optional(record, 'workingDirectory', workingDirectory),
    ...optional(record, 'lastActivity', (time) =>
      validateBoundedInteger(time, 'Last activity', 1, Date.now() + ONE_DAY_MS),
    ),
    ...optional(record, 'read', boolean('Read')),
    ...optional(record, 'assistantGettingStarted', boolean('Assistant getting-started flag')),
    ...optional(record, 'boundScope', (scope) => (scope === null ? null : validateBoundScope(scope))),
  };
}

/**
 * A page sends a thread's settings back whole, with what the app itself noted in them and with keys of other versions.
 * Those are left out, never refused: the user could not change the model any more.
 */
export function validateThreadSettings(value: unknown): ThreadSettings {
  // assertRecord and not fieldsOf, since the latter would refuse the extra keys. A known key with
  // a bad value still throws, as a permission level of 'root' does.
  const record = assertRecord(value, 'Thread settings');
  return {
    ...runtimeFields(record),
    ...optional(record, 'harnessId', text('Harness ID', 1, 200)),
    ...optional(record, 'providerId', text('Provider ID', 0, 200)),
    ...optional(record, 'modelId', text('Model ID', 0, 512)),
    ...optional(record, 'permissionLevel', (level) => assertEnum(level, PERMISSION_LEVELS, 'Permission level')),
    ...optional(record, 'vantleId', entityId('Vantle ID')),
    ...optional(record, 'vantlePath', text('Vantle path', 0, 4096)),
    ...optional(record, 'assignmentMode', boolean('Assignment mode')),
    ...optional(record, 'loopMode', boolean('Achievement mode')),
    ...optional(record, 'loopAuditor', (selection) => validateModelSelection(selection, 'Achievement auditor')),
    ...optional(record, 'reportToCoordinator', boolean('Report to coordinator')),
    ...optional(record, 'fileSystemMode', boolean('File system mode')),
    ...optional(record, 'imageDescriptor', (selection) => validateModelSelection(selection, 'Image descriptor')),
    ...optional(record, 'imageDescriptorFallback', (selection) =>
      validateModelSelection(selection, 'Image descriptor fallback'),
    ),
    ...optional(record, 'titleMode', (mode) => assertEnum(mode, ['deterministic'], 'Title mode')),
  };
}

/**
 * Stricter than the settings: harness, provider and model must all be present, and the model needs
 * at least one character, where a thread's `modelId` may be empty. The provider may be an empty
 * string in both.
 */
export function validateModelSelection(value: unknown, label: string): ThreadModelSelection {
  const record = assertRecord(value, label);
  return {
    ...runtimeFields(record),
    harnessId: validateBoundedString(record.harnessId, `${label} harness ID`, 1, 200),
    providerId: validateBoundedString(record.providerId, `${label} provider ID`, 0, 200),
    modelId: validateBoundedString(record.modelId, `${label} model ID`, 1, 512),
  };
}

/**
 * Spread first by both callers. None of its keys is set again there, so the order does not matter;
 * a key added to both places would be won by the later one.
 */
function runtimeFields(
  record: UnknownRecord,
): Pick<ThreadSettings, 'accountId' | 'thinkingLevel' | 'inferenceMode' | 'contextWindow'> {
  return {
    ...optional(record, 'accountId', text('Account ID', 0, 200)),
    ...optional(record, 'thinkingLevel', text('Thinking level', 0, 64)),
    ...optional(record, 'inferenceMode', (mode) => assertEnum(mode, MODEL_PROFILE_INFERENCE_MODES, 'Speed')),
    ...optional(record, 'contextWindow', (tokens) =>
      validateBoundedInteger(tokens, 'Context window', 1, MAX_CONTEXT_WINDOW),
    ),
  };
}
