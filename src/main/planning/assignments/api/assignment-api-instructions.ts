/*
 * Writes the part of an agent's prompt that explains the assignment interface. The full
 * instructions join a heading, the connection, the general rules and the contract for the agent's
 * role; the reconnect text repeats only the connection. The contracts are plain text and not
 * derived from the route list, so a change to a route or its body has to be made here too.
 */
import { API_CONTRACT_HEADING, API_RECONNECT_HEADING } from '../../../../lib/assignment/api-access.ts';
import { API_ROOT } from './assignment-api-access.ts';

/** What agents are told of the interface. Prompts name its routes by their last word. */

const EVIDENCE = `submit-test-evidence {"assignmentId", "taskId", "workerThreadId", "kind": "baseline" | "check", "content", "operationId"}
  Stores the output of your tests: "baseline" before you change anything, "check" after you verified your work. At most 750000 characters each.`;
/**
 * Shared by both roles, since a coordinator reports the tasks it does itself in the same way.
 */
const REPORT = `report-task {"assignmentId", "taskId", "workerThreadId", "report": {"status": "ready_for_audit" | "blocked" | "failed", "summary", "evidence": ["..."], "commitHash"?}, "operationId"}
  Ends your work on the task. "ready_for_audit" needs both kinds of evidence, submitted since the task began.`;

/**
 * Names every route in `COORDINATOR_ROUTES`, grouped by when it may be used. The agent reads it as
 * it stands, so the wording is part of how it behaves.
 */
const COORDINATOR_CONTRACT = `get {"assignmentId"}
  Answers the current Assignment. Call it only to read state that you are about to act on.
assign-task {"assignmentId", "taskId", "operationId"}
  Starts a task that is ready, in rework or failed. A worker task gets its own thread and its prompt from the application; a senior task is yours.
review-task {"assignmentId", "taskId", "coordinatorThreadId", "review": {"decision": "pass" | "rework" | "fail", "checklistResults": [{"item", "passed": true | false, "evidence"}], "notes"}, "operationId"}
  "rework" sends the task back to the same worker, "fail" to a new one, each with the next assign-task.
leave-out-task {"assignmentId", "taskId", "userWords"}
  Only when the user has said that the task is to be left out: the plan goes on to its end without it, and what waited for it becomes ready. "userWords" quotes what they said, as it stands in this thread. Stop its worker first. Once they want it after all, assign-task takes it up again.
steer-worker {"assignmentId", "workerThreadId", "instruction"}
  Forwards an instruction to the worker of a task.
stop-worker {"assignmentId", "workerThreadId"}
  Stops a worker and puts its task into attention.
For tasks that you do yourself, with your own thread as workerThreadId:
${EVIDENCE}
${REPORT}
Only while audit findings are reworked:
reopen-task {"assignmentId", "taskId", "notes"}
  Lets a task that is completed or left out be assigned again. "notes" says what is to be corrected, with what the user wants: its worker hears nothing else of the audit.
add-followup-task {"assignmentId", "task": {"id", "phaseId", "title", "description", "info"?, "prompt", "owner": "senior" | "worker", "dependsOn": [], "expectedFiles": [], "auditChecklist": [], "model"?: {"harnessId", "providerId", "modelId", "accountId"?, "thinkingLevel"}}}
request-reaudit {"assignmentId"}
  Asks for a new audit once every correction has passed its review.
Only to repair the scope of tasks in rework, never for audit findings:
propose-rework-assignment {"assignmentId", "assignment": {"title", "summary", "phases": [...], "tasks": [...]}}
  Proposes an amended task graph, which must keep every existing task id. The user signs it off before work goes on. While a proposal waits for that, another changes nothing and is answered with the one that waits.`;

/**
 * Just the two routes that `permittedRoute` grants a worker, with evidence first because a report
 * of `ready_for_audit` depends on it.
 */
const WORKER_CONTRACT = `${EVIDENCE}\n${REPORT}`;

/**
 * `API_ROOT` begins with a slash, so `baseUrl` has to come without one at its end.
 */
export interface ApiConnection {
  baseUrl: string;
  token: string;
}

/**
 * The role only chooses the contract; it grants nothing. What a call may do is decided by the key,
 * so the role given here should be the one the key was made for.
 */
export function assignmentApiInstructions(connection: ApiConnection, role: 'coordinator' | 'worker'): string {
  return `${API_CONTRACT_HEADING}

${connectionLines(connection)}

Every call is a POST with a JSON object to ${connection.baseUrl}${API_ROOT}<endpoint>. It answers with JSON; a refusal has the reason in "error". Let a refused call fail its command, as \`curl --fail-with-body\` does, so that the user sees it. Use a new unique operationId for every submission; a call that you repeat with the same one takes effect once. The key is for you alone: do not write it into files, commits or replies.

${role === 'worker' ? WORKER_CONTRACT : COORDINATOR_CONTRACT}`;
}

/** For a thread that was told the rest before. */
export function assignmentApiReconnectInstructions(connection: ApiConnection): string {
  // Leaves out the contract and so makes sense only in a thread that has had the full
  // instructions. It says outright that the new pair replaces earlier ones, because the old
  // address and key still stand further up in the conversation.
  return `${API_RECONNECT_HEADING} for this app run: the address and access key change when the app restarts, and this pair replaces any earlier one. The endpoints and the rest of the contract are already in your thread.\n${connectionLines(connection)}`;
}

/**
 * Used by both texts, so an agent finds address and key in the same form each time. The result
 * contains the key itself.
 */
function connectionLines({ baseUrl, token }: ApiConnection): string {
  return `API base URL: ${baseUrl}\nAuthorization header: Bearer ${token}`;
}
