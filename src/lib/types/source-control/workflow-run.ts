/**
 * Describes GitHub Actions runs and deployments as plain data, with the choices for listing and
 * rerunning runs. The details of a run and of a deployment both carry jobs, which hold their
 * steps, while a job's log stands apart and is tied to it by `jobId`. The choices are constant
 * arrays, so they exist at run time and their types follow from them.
 */
export const WORKFLOW_RUN_FILTERS = ['all', 'in_progress', 'queued', 'failure', 'success'] as const;
export type WorkflowRunFilter = (typeof WORKFLOW_RUN_FILTERS)[number];
export const RERUN_MODES = ['failed', 'all'] as const;
export type RerunMode = (typeof RERUN_MODES)[number];

/**
 * Of the filters above, `queued` and `in_progress` are values of this type, but `failure` and
 * `success` are not: they belong to `conclusion`.
 */
export type WorkflowStatus = 'queued' | 'in_progress' | 'completed' | 'unknown';

/** One run of GitHub Actions. Times are ISO 8601 texts. */
export interface WorkflowRun {
  id: number;
  name: string;
  displayTitle: string;
  runNumber: number;
  event: string;
  status: WorkflowStatus;
  /**
   * Null until the run has completed.
   */
  conclusion: string | null;
  branch: string;
  headSha: string;
  url: string;
  actorLogin: string;
  createdAt: string;
  updatedAt: string;
}

export interface DeploymentJobStep {
  number: number;
  name: string;
  status: WorkflowStatus;
  conclusion: string | null;
}

export interface DeploymentJob {
  id: number;
  name: string;
  /** GitHub's own word, such as `waiting`. */
  status: string;
  conclusion: string | null;
  startedAt: string;
  completedAt: string | null;
  url: string;
  steps: DeploymentJobStep[];
}

export interface GitHubDeploymentStatus {
  state: string;
  description: string;
  environmentUrl: string | null;
  logUrl: string | null;
  createdAt: string;
}

export interface GitHubDeployment {
  id: number;
  environment: string;
  description: string;
  ref: string;
  sha: string;
  createdAt: string;
  updatedAt: string;
  latestStatus: GitHubDeploymentStatus | null;
}

export interface DeploymentDetail {
  deployment: GitHubDeployment;
  /** The newest first. */
  statuses: GitHubDeploymentStatus[];
  /**
   * A deployment can exist without a run, so this may be null.
   */
  workflowRun: WorkflowRun | null;
  jobs: DeploymentJob[];
  fetchedAt: number;
}

export interface WorkflowRunDetail {
  run: WorkflowRun;
  jobs: DeploymentJob[];
  fetchedAt: number;
}

export interface DeploymentJobLog {
  jobId: number;
  log: string;
  truncated: boolean;
}
