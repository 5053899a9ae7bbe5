/*
 * Maps GitHub's payloads for workflow runs, jobs, steps, deployments and their statuses to the
 * app's types. A payload without its identifying field gives null, so lists can drop it, while
 * other missing fields get a default. Two builders make placeholders from a bare ID for records
 * that couldn't be read, and two finders take job and run IDs out of addresses.
 */
import type {
  DeploymentJob,
  DeploymentJobStep,
  GitHubDeployment,
  GitHubDeploymentStatus,
  WorkflowRun,
  WorkflowStatus,
} from '../../../lib/types/source-control/workflow-run.ts';
import { mapUsable, oneOf, readId, readList, readNumber, readString, readText } from '../../../lib/formats/payload.ts';

function statusOf(payload: unknown): WorkflowStatus {
  // GitHub knows further states, such as `waiting`; these become `unknown` and don't widen the
  // type.
  return oneOf(['queued', 'in_progress', 'completed'], readString(payload, 'status')) ?? 'unknown';
}

export function toWorkflowRun(payload: unknown): WorkflowRun | null {
  const id = readId(payload, 'id');
  return id ? workflowRun(id, payload) : null;
}

/** Stands for a run that couldn't be read. */
export function unknownWorkflowRun(id: number): WorkflowRun {
  // Goes through the same builder as a real run, with a payload of two fields, so the rest gets
  // the usual defaults and the status is `unknown`. The ID takes the place of the run number,
  // which isn't known here.
  return workflowRun(id, { run_number: id, display_title: `Workflow run #${id}` });
}

/**
 * Expects an ID that has already been checked, and doesn't compare it with the payload's.
 */
function workflowRun(id: number, payload: unknown): WorkflowRun {
  return {
    id,
    name: readString(payload, 'name') ?? 'Workflow',
    displayTitle: readString(payload, 'display_title') ?? 'Workflow run',
    runNumber: readNumber(payload, 'run_number'),
    event: readText(payload, 'event'),
    status: statusOf(payload),
    conclusion: readString(payload, 'conclusion'),
    branch: readText(payload, 'head_branch'),
    headSha: readText(payload, 'head_sha'),
    url: readText(payload, 'html_url'),
    actorLogin: readText(payload, 'actor', 'login'),
    createdAt: readText(payload, 'created_at'),
    updatedAt: readText(payload, 'updated_at'),
  };
}

export function toDeploymentJob(payload: unknown): DeploymentJob | null {
  const id = readId(payload, 'id');
  if (!id) return null;
  // The job's status is kept in GitHub's own words, `waiting` included, whereas the steps go
  // through statusOf and are narrowed. `completedAt` can be null, for a job that is still running.
  return {
    id,
    name: readString(payload, 'name') ?? 'Job',
    status: readString(payload, 'status') ?? 'unknown',
    conclusion: readString(payload, 'conclusion'),
    startedAt: readText(payload, 'started_at'),
    completedAt: readString(payload, 'completed_at'),
    url: readText(payload, 'html_url'),
    steps: mapUsable(readList(payload, 'steps'), toDeploymentJobStep),
  };
}

function toDeploymentJobStep(payload: unknown): DeploymentJobStep | null {
  const number = readId(payload, 'number');
  // A step has no ID of its own; its number within the job identifies it.
  if (!number) return null;
  return {
    number,
    name: readString(payload, 'name') ?? 'Step',
    status: statusOf(payload),
    conclusion: readString(payload, 'conclusion'),
  };
}

export function toDeployment(payload: unknown): GitHubDeployment | null {
  const id = readId(payload, 'id');
  if (!id) return null;
  // A deployment's payload doesn't carry its statuses, so `latestStatus` starts as null and the
  // caller fills it in after a second request.
  return {
    id,
    environment: readString(payload, 'environment') ?? 'Deployment',
    description: readText(payload, 'description'),
    ref: readText(payload, 'ref'),
    sha: readText(payload, 'sha'),
    createdAt: readText(payload, 'created_at'),
    updatedAt: readText(payload, 'updated_at'),
    latestStatus: null,
  };
}

/**
 * Keeps the ID that was asked for, so a detail can still be shown with its statuses when the
 * deployment itself can't be read.
 */
export function unknownDeployment(id: number): GitHubDeployment {
  return {
    id,
    environment: 'Deployment',
    description: '',
    ref: '',
    sha: '',
    createdAt: '',
    updatedAt: '',
    latestStatus: null,
  };
}

export function toDeploymentStatus(payload: unknown): GitHubDeploymentStatus | null {
  const state = readString(payload, 'state');
  // The state is the one field a status can't do without; a missing address stays null, so that no
  // link is offered.
  if (!state) return null;
  return {
    state,
    description: readText(payload, 'description'),
    environmentUrl: readString(payload, 'environment_url'),
    logUrl: readString(payload, 'log_url'),
    createdAt: readText(payload, 'created_at'),
  };
}

/** A check or a deployment names its job and run only in an address like `…/actions/runs/7/job/12`. */
export function jobIdFromUrls(...urls: (string | null)[]): number | null {
  return idFromUrls(/\/job\/(\d+)/, urls);
}

export function workflowRunIdFromUrls(...urls: (string | null)[]): number | null {
  return idFromUrls(/\/actions\/runs\/(\d+)/, urls);
}

function idFromUrls(pattern: RegExp, urls: (string | null)[]): number | null {
  // Goes by the order of the arguments: the first address with an ID wins. For null and
  // `…/actions/runs/7/job/12` the first yields NaN and is passed over, and the second gives run 7,
  // or job 12 with the other pattern. If none matches, the answer is null.
  return urls.map((url) => readId(Number(pattern.exec(url ?? '')?.[1]))).find((id) => id !== null) ?? null;
}
