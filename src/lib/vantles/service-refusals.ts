/** Sentences by which the app recognises a state of the service; services of other versions say them, too. */

export const VANTLE_PROTOCOL_MISMATCH = 'Vantle protocol version mismatch.';
export const VANTLE_RUN_MISSING = 'The remote run does not exist.';
export const VANTLE_RUN_NOT_WORKING = 'The remote run is no longer working.';
export const VANTLE_ANSWER_LATE = 'The answer came too late.';
export const VANTLE_ANSWERED_BEFORE = 'The harness has its answer already.';
export const VANTLE_RUN_STILL_WORKING = 'Stop the remote run before removing it.';
export const VANTLE_RUN_LIMIT =
  'The Vantle has reached its 64-run retention limit. Remove completed runs before starting another.';
export const VANTLE_ACTIVE_LIMIT = 'This Vantle already has four active runs.';
export const VANTLE_HARNESS_MISSING = 'This harness is not installed on the Vantle.';
/** The answer to `shutdown`. */
export const VANTLE_SHUTDOWN_BUSY = 'Finish or stop active runs before updating the Vantle service.';
/** The end of `ensure`. */
export const VANTLE_REPLACEMENT_BUSY = 'Finish active runs before updating the Vantle service.';
export const VANTLE_REPLACEMENT_FAILED =
  'The Vantle service was installed but the previous service could not be replaced. Stop it with `tdl-vantle stop`, then install the service again.';
export const VANTLE_REQUEST_FAILED = 'Vantle request failed.';
export const VANTLE_REQUEST_TOO_LARGE = 'The Vantle request exceeds its size limit.';
export const VANTLE_WORKSPACE_FAILED = 'The remote workspace operation failed.';
/** An operation, git action or channel that this service does not have. */
export const VANTLE_UNSUPPORTED_WORKSPACE_OPERATION = 'Unsupported workspace operation.';

const UNKNOWN_METHOD = /Unknown Vantle request method: .*\. Install the current Vantle service\./s;

export function unknownVantleMethod(method: unknown): string {
  return `Unknown Vantle request method: ${String(method)}. Install the current Vantle service.`;
}

/** Whether a service refused a method because it is older than the app. */
export function isUnknownVantleMethod(message: string): boolean {
  return UNKNOWN_METHOD.test(message);
}

/** Whether a service lacks an operation, which is no failure of the operation. */
export function isUnsupportedWorkspaceOperation(message: string): boolean {
  return message.includes(VANTLE_UNSUPPORTED_WORKSPACE_OPERATION);
}

const UNTOLD = 'cannot be told to stop, and may still be at work there.';

/** Why a turn is not ended; the user may decide that it is over all the same. */
export function untoldRefusal(vantleName: string, reason: string): string {
  return `The agent on ${vantleName} ${UNTOLD} ${reason}`;
}

export function isUntoldRefusal(message: string): boolean {
  return message.includes(UNTOLD);
}
