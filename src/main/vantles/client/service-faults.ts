import {
  isUnknownVantleMethod,
  isUnsupportedWorkspaceOperation,
  VANTLE_PROTOCOL_MISMATCH,
  VANTLE_REPLACEMENT_BUSY,
  VANTLE_SHUTDOWN_BUSY,
} from '../../../lib/vantles/service-refusals.ts';

/** The service is not replaced while it works. */
export function activeRunsBlockUpdate(message: string): boolean {
  return message.includes(VANTLE_REPLACEMENT_BUSY) || message.includes(VANTLE_SHUTDOWN_BUSY);
}

/** Nobody listens where the service would; other connections on the Vantle may fail with the same words. */
export function serviceNotRunning(message: string): boolean {
  return /connect (?:ENOENT|ECONNREFUSED)\b.*(?:service\.sock|reroruv-vantle-)/.test(message);
}

/** The service is older than the request. */
export function isStaleAnswer(message: string): boolean {
  return (
    message.includes(VANTLE_PROTOCOL_MISMATCH) ||
    isUnknownVantleMethod(message) ||
    isUnsupportedWorkspaceOperation(message)
  );
}

/** The failure, when a new service would mend it. */
export function serviceFaultOf(error: unknown): Error | undefined {
  if (!(error instanceof Error)) return undefined;
  return isStaleAnswer(error.message) || serviceNotRunning(error.message) ? error : undefined;
}
