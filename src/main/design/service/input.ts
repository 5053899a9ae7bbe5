/*
 * Narrows the untyped arguments of handlers and agents into work paths and kinds of work, and
 * throws where a value does not fit.
 */
import { AUTHORED_WORK_KINDS, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { assertEnum, validateBoundedString } from '../../../lib/validation.ts';

const MAX_PATH_LENGTH = 1_024;

export function workPath(value: unknown, label: string): string {
  return validateBoundedString(value, label, 1, MAX_PATH_LENGTH);
}

export function optionalWorkPath(value: unknown, label: string): string | null {
  // An empty string counts as absent here, whereas `workPath` demands at least one character.
  return value === undefined || value === null || value === '' ? null : workPath(value, label);
}

export function workKind(value: unknown): AuthoredWorkKind {
  return assertEnum(value, AUTHORED_WORK_KINDS, 'The kind of work');
}

export function optionalWorkKind(value: unknown): AuthoredWorkKind | undefined {
  return value === undefined || value === null ? undefined : workKind(value);
}
