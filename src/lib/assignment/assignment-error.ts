export type AssignmentErrorCode =
  | 'invalid_transition'
  | 'immutable'
  | 'not_found'
  | 'unauthorized'
  | 'validation_failed'
  | 'scope_unavailable'
  | 'merge_conflict';

/** An operation of an Assignment was refused; the message is for the user. */
export class AssignmentEngineError extends Error {
  override readonly name = 'AssignmentEngineError';
  readonly code: AssignmentErrorCode;

  constructor(code: AssignmentErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** For whoever wants a signed-off plan changed: what leads on. */
export const SIGNED_OFF_PLAN =
  'A signed-off plan keeps its tasks. More is done as rework after the audit, or planned as another Assignment in a new thread.';

/** What was asked for is not allowed in the state that the Assignment is in. */
export function invalidTransition(message: string): AssignmentEngineError {
  return new AssignmentEngineError('invalid_transition', message);
}
