import { assertRecord, rejectUnknownFields, type UnknownRecord, validateEntityId } from '../../../lib/validation.ts';

/** What names a thread, in the order that pages and engines give it. */
export function threadIds(projectId: unknown, threadId: unknown): [projectId: string, threadId: string] {
  return [validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Thread ID')];
}

/** A record with no other fields than these. */
export function recordOf(value: unknown, label: string, fields: readonly string[]): UnknownRecord {
  const record = assertRecord(value, label);
  rejectUnknownFields(
    record,
    fields,
    label.replace(/^[A-Z](?=[a-z])/, (letter) => letter.toLowerCase()),
  );
  return record;
}

/** The field, checked, when the page sent it; spread into the answer so that an absent one stays absent. */
export function optional<Name extends string, Value>(
  record: UnknownRecord,
  name: Name,
  check: (value: unknown) => Value,
): { [Key in Name]?: Value } {
  const value = record[name];
  const field: { [Key in Name]?: Value } = {};
  if (value !== undefined) field[name] = check(value);
  return field;
}

/** As `optional`, for a patch in which null clears the field. */
export function clearable<Name extends string, Value>(
  record: UnknownRecord,
  name: Name,
  check: (value: unknown) => Value,
): { [Key in Name]?: Value | null } {
  return optional(record, name, (value) => (value === null ? null : check(value)));
}
