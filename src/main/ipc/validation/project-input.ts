/*
 * Checks the input for creating a project and for changing one. Both rest on the table `FIELDS`,
 * which pairs each field with its check: its keys say which fields are accepted, and `readFields`
 * runs the checks for those present. Each function then adds what is special to it, namely
 * required fields for creation and clearing by null for a change.
 */
import { sanitizeCustomSvg } from '../../../lib/workspace/custom-svg.ts';
import type { CreateProjectInput, UpdateProjectInput } from '../../../lib/types/project.ts';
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
import { validateHexColor } from './scope.ts';

/**
 * A field added here is at once accepted by both creation and change, and the return type of its
 * check becomes its type in `readFields`.
 */
const FIELDS = {
  name: (value: unknown) => validateBoundedString(value, 'Project name', 1, 120),
  path: (value: unknown) => validateBoundedString(value, 'Project path', 1, 4096),
  source: (value: unknown) => assertEnum(value, ['local', 'ssh'], 'project source'),
  host: (value: unknown) => validateBoundedString(value, 'SSH host', 1, 255),
  vantleId: (value: unknown) => validateEntityId(value, 'Vantle ID'),
  providerId: (value: unknown) => validateEntityId(value, 'Provider ID'),
  workflowId: (value: unknown) => validateEntityId(value, 'Workflow ID'),
  threadLimit: (value: unknown) => validateBoundedInteger(value, 'Thread limit', 1, 1000),
  changeTrackingMode: (value: unknown) => assertEnum(value, ['git', 'manual'], 'change tracking mode'),
  color: (value: unknown) => validateHexColor(value, 'Project'),
  iconType: (value: unknown) => validateBoundedString(value, 'Project icon type', 1, 50),
} as const;

type Field = keyof typeof FIELDS;
const CREATE_FIELDS = Object.keys(FIELDS).filter(isField);

export function validateCreateProjectInput(value: unknown): CreateProjectInput {
  const input = assertRecord(value, 'Create project input');
  rejectUnknownFields(input, [...CREATE_FIELDS, 'hidden'], 'create project');
  // `readFields` treats every field as optional, so name and path are checked again by themselves:
  // this makes a missing one throw and gives the result their required types.
  return {
    ...readFields(input),
    name: FIELDS.name(input.name),
    path: FIELDS.path(input.path),
    ...(input.hidden !== undefined && { hidden: validateBoolean(input.hidden, 'Hidden') }),
  };
}

/**
 * The bounds of creation hold for a change too: the path becomes a folder that pages may read.
 * Null keeps a field, and clears the colour, the icon and the picture.
 */
export function validateProjectPatch(value: unknown): UpdateProjectInput {
  const patch = assertRecord(value, 'Project update');
  rejectUnknownFields(patch, [...CREATE_FIELDS, 'customSvg'], 'project update');
  // `readFields` skips undefined but would hand null to a check, so nulls are taken out first. `{
  // name: null, threadLimit: 5 }` becomes `{ threadLimit: 5 }`, and the name stays as it was.
  const given = Object.fromEntries(Object.entries(patch).filter(([, field]) => field !== null && field !== undefined));
  // The clearing fields look at `patch`, since `given` has lost its nulls. A key that is present
  // but undefined clears as null does; only a missing key leaves the value alone.
  return {
    ...readFields(given),
    ...('color' in patch && patch.color == null && { color: null }),
    ...('iconType' in patch && patch.iconType == null && { iconType: null }),
    ...('customSvg' in patch && { customSvg: readSvg(patch.customSvg) }),
  };
}

function readSvg(value: unknown): string | null {
  if (value == null) return null;
  if (typeof value !== 'string') throw new TypeError('Project custom SVG must be text');
  return sanitizeCustomSvg(value);
}

/**
 * Walks the table rather than the record, so a field outside the table, such as `hidden`, is never
 * copied from here.
 */
function readFields(record: UnknownRecord): { [Name in Field]?: ReturnType<(typeof FIELDS)[Name]> } {
  return Object.fromEntries(
    CREATE_FIELDS.filter((name) => record[name] !== undefined).map((name) => [name, FIELDS[name](record[name])]),
  );
}

function isField(name: string): name is Field {
  return name in FIELDS;
}
