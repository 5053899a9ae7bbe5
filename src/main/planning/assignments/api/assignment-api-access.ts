/*
 * Decides which assignment call the holder of a key may make, from the role, thread and task bound
 * to the key. `permittedRoute` gives back the route's name or throws a refusal with status 403; it
 * carries nothing out itself.
 */
import type { AssignmentApiCapability } from '../../../../lib/types/planning/assignment.ts';
import { requireString } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { AssignmentApiRequestError, readInput } from './assignment-api-request.ts';

export const API_ROOT = '/v1/assignments/';

export const COORDINATOR_ROUTES = [
  'get',
  'assign-task',
  'submit-test-evidence',
  'report-task',
  'review-task',
  'leave-out-task',
  'reopen-task',
  'add-followup-task',
  'propose-rework-assignment',
  'request-reaudit',
  'steer-worker',
  'stop-worker',
] as const;
/**
 * Derived from the list, so a route added there joins the type as well.
 */
export type AssignmentRoute = (typeof COORDINATOR_ROUTES)[number];

const OWN_TASK_ROUTES: readonly AssignmentRoute[] = ['report-task', 'submit-test-evidence'];

/** The route that the key's holder may take with this body. A worker's key that is out of date is the caller's to refuse. */
export function permittedRoute(
  capability: AssignmentApiCapability,
  path: string,
  body: UnknownRecord,
): AssignmentRoute {
  // The assignment is compared before the path, so a key for another assignment is refused on
  // every route.
  const assignmentId = readInput(() => requireString(body['assignmentId'], 'assignmentId'));
  if (assignmentId !== capability.assignmentId) throw refused('Capability does not grant access to this Assignment');
  const route = COORDINATOR_ROUTES.find((name) => path === API_ROOT + name);
  const isOwnTask = route !== undefined && OWN_TASK_ROUTES.includes(route);
  if (capability.role === 'worker') {
    // A worker needs all three to match: one of the two task routes, its own task and its own
    // thread.
    if (!isOwnTask || body['taskId'] !== capability.taskId || body['workerThreadId'] !== capability.threadId)
      throw refused('Worker capability permits only its own task report');
    return route;
  }
  if (!route) throw refused('Coordinator capability cannot call this endpoint');
  // A coordinator names itself in a different field when reviewing. Routes such as `steer-worker`
  // name somebody else's thread and are not compared.
  const named = route === 'review-task' ? body['coordinatorThreadId'] : body['workerThreadId'];
  if ((isOwnTask || route === 'review-task') && named !== capability.threadId)
    throw refused('Coordinator capability does not match the thread');
  return route;
}

function refused(message: string): AssignmentApiRequestError {
  return new AssignmentApiRequestError(403, message);
}
