/*
 * Lists and details workflow runs and deployments, reads job logs, and reruns or cancels runs. A
 * deployment's detail is put together from several requests: the record and its statuses first,
 * then the run behind it, then that run's jobs. Three private readers differ in what they do with
 * a failure: the main record forgives certain HTTP statuses, while side records and job lists
 * forgive any error.
 */
import type { GitHubPage, RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import type {
  DeploymentDetail,
  DeploymentJob,
  DeploymentJobLog,
  GitHubDeployment,
  GitHubDeploymentStatus,
  RerunMode,
  WorkflowRun,
  WorkflowRunDetail,
  WorkflowRunFilter,
} from '../../../lib/types/source-control/workflow-run.ts';
import { hasStatus } from '../github-failures.ts';
import { type GitHubProviderApiCore, repoPath } from './api-core.ts';
import { capJobLog } from './job-log.ts';
import { mapUsable, readList, readNumber } from '../../../lib/formats/payload.ts';
import { clampPageSize } from './search.ts';
import {
  toDeployment,
  toDeploymentJob,
  toDeploymentStatus,
  toWorkflowRun,
  unknownDeployment,
  unknownWorkflowRun,
  workflowRunIdFromUrls,
} from './workflow-mappers.ts';

interface Paging {
  page: number;
  perPage: number;
}

const runsPath = (target: RepositoryTarget): string => `${repoPath(target)}/actions/runs`;
const deploymentsPath = (target: RepositoryTarget): string => `${repoPath(target)}/deployments`;
/**
 * The page size is clamped, so a page may hold fewer entries than the caller asked for; the page
 * number is passed as it is.
 */
const pageQuery = ({ page, perPage }: Paging): string => `per_page=${clampPageSize(perPage)}&page=${page}`;

/** The runs of GitHub Actions and GitHub's own deployments. */
export class GitHubProviderWorkflows {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async listWorkflowRunPage(
    target: RepositoryTarget,
    { filter, ...paging }: Paging & { filter: WorkflowRunFilter },
  ): Promise<GitHubPage<WorkflowRun>> {
    // The filter's other values are sent to GitHub as they stand, so each must be one that its
    // `status` parameter accepts.
    const status = filter === 'all' ? '' : `&status=${filter}`;
    const { payload, hasMore } = await this.#api.requestPage(`${runsPath(target)}?${pageQuery(paging)}${status}`);
    return { items: mapUsable(readList(payload, 'workflow_runs'), toWorkflowRun), page: paging.page, hasMore };
  }

  async listDeploymentPage(target: RepositoryTarget, paging: Paging): Promise<GitHubPage<GitHubDeployment>> {
    const { payload, hasMore } = await this.#api.requestPage(`${deploymentsPath(target)}?${pageQuery(paging)}`);
    // Each deployment costs one more request for its status, up to 50 for a full page, all sent
    // side by side. The order of the list is kept.
    const items = await Promise.all(
      mapUsable(readList(payload), toDeployment).map(async (deployment) => {
        // GitHub lists the newest status first, so asking for one is enough. The default covers
        // both a deployment without statuses and a failed request, since `#statuses` then gives an
        // empty list.
        const [latestStatus = null] = await this.#statuses(target, deployment.id, 1);
        return { ...deployment, latestStatus };
      }),
    );
    return { items, page: paging.page, hasMore };
  }

  /**
   * Asks for one entry of each kind, enough to tell whether there is anything to show. A failure
   * of either request rejects, so it isn't mistaken for a repository without activity.
   */
  async hasDeploymentActivity(target: RepositoryTarget): Promise<boolean> {
    const [runs, deployments] = await Promise.all([
      this.#api.request(`${runsPath(target)}?per_page=1`),
      this.#api.request(`${deploymentsPath(target)}?per_page=1`),
    ]);
    return (
      readNumber(runs, 'total_count') > 0 ||
      readList(runs, 'workflow_runs').length > 0 ||
      readList(deployments).length > 0
    );
  }

  async getDeploymentDetail(target: RepositoryTarget, deploymentId: number): Promise<DeploymentDetail> {
    const [payload, statuses] = await Promise.all([
      this.#subject(`${deploymentsPath(target)}/${deploymentId}`),
      this.#statuses(target, deploymentId, 50),
    ]);
    // `latestStatus` must come after the spread, because both the mapper and the placeholder set
    // it to null.
    const deployment = {
      ...(toDeployment(payload) ?? unknownDeployment(deploymentId)),
      latestStatus: statuses[0] ?? null,
    };
    // Has to wait for the two requests above, as it searches the addresses in the statuses and
    // then the deployment's commit. The jobs wait in turn for the run's ID.
    const workflowRun = await this.#runBehind(target, deployment.sha, statuses);
    const jobs = workflowRun ? await this.#jobs(target, workflowRun.id) : [];
    return { deployment, statuses, workflowRun, jobs, fetchedAt: Date.now() };
  }

  async getWorkflowRunDetail(target: RepositoryTarget, runId: number): Promise<WorkflowRunDetail> {
    // Here the run's ID is known from the start, so the record and its jobs are fetched together.
    const [payload, jobs] = await Promise.all([
      this.#subject(`${runsPath(target)}/${runId}`),
      this.#jobs(target, runId),
    ]);
    return { run: toWorkflowRun(payload) ?? unknownWorkflowRun(runId), jobs, fetchedAt: Date.now() };
  }

  async getDeploymentJobLog(target: RepositoryTarget, jobId: number): Promise<DeploymentJobLog> {
    return { jobId, ...capJobLog(await this.#api.requestText(`${repoPath(target)}/actions/jobs/${jobId}/logs`)) };
  }

  async rerunWorkflowRun(target: RepositoryTarget, runId: number, mode: RerunMode): Promise<void> {
    // `failed` repeats the failed jobs of the run; any other mode repeats the whole run.
    const action = mode === 'failed' ? 'rerun-failed-jobs' : 'rerun';
    await this.#api.request(`${runsPath(target)}/${runId}/${action}`, { method: 'POST' });
  }

  /** The run reaches "cancelled" some time later. */
  async cancelWorkflowRun(target: RepositoryTarget, runId: number): Promise<void> {
    await this.#api.request(`${runsPath(target)}/${runId}/cancel`, { method: 'POST' });
  }

  async #runBehind(
    target: RepositoryTarget,
    sha: string,
    statuses: GitHubDeploymentStatus[],
  ): Promise<WorkflowRun | null> {
    // Statuses come newest first and each one's log address stands before its environment address,
    // so the most recent link to a run decides.
    const runId = workflowRunIdFromUrls(...statuses.flatMap((status) => [status.logUrl, status.environmentUrl]));
    // Without an ID this short-circuits and sends no request. A run that is named but can't be
    // read leads on to the search by commit.
    const named = runId && toWorkflowRun(await this.#part(`${runsPath(target)}/${runId}`));
    if (named || !sha) return named || null;
    // A commit can have several runs. The first that can be mapped is taken, so this is a likely
    // match and not one that GitHub has confirmed.
    const found = await this.#part(`${runsPath(target)}?head_sha=${encodeURIComponent(sha)}&per_page=5`);
    return mapUsable(readList(found, 'workflow_runs'), toWorkflowRun)[0] ?? null;
  }

  async #statuses(target: RepositoryTarget, deploymentId: number, count: number): Promise<GitHubDeploymentStatus[]> {
    const payload = await this.#part(`${deploymentsPath(target)}/${deploymentId}/statuses?per_page=${count}`);
    return mapUsable(readList(payload), toDeploymentStatus);
  }

  async #jobs(target: RepositoryTarget, runId: number): Promise<DeploymentJob[]> {
    const jobs = this.#api.readCollection(`${runsPath(target)}/${runId}/jobs?per_page=100`, 'jobs');
    // A failure of any kind gives an empty list, so a detail without jobs may also mean that they
    // couldn't be read.
    return mapUsable(await jobs.catch(() => []), toDeploymentJob);
  }

  /** What a detail can do without. */
  #part(path: string): Promise<unknown> {
    // Swallows every error, being offline included, so use it only where null is an acceptable
    // answer.
    return this.#api.request(path).catch(() => null);
  }

  /** GitHub may fail for this one record. Being offline, limited or signed out must not look like an empty one. */
  #subject(path: string): Promise<unknown> {
    return this.#api.request(path).catch((error: unknown) => {
      // For these statuses null makes the caller show a placeholder with the ID. Others, such as
      // 401, 403 or 429, are thrown on.
      if (hasStatus(error, 404, 410, 500, 502, 503, 504)) return null;
      throw error;
    });
  }
}
