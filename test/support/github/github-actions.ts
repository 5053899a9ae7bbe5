/*
 * Keeps workflow runs and deployments in memory and answers the routes about runs, jobs, logs and
 * deployments. Tests fill the two lists through `run` and `deploy`; requests read them, and a
 * rerun or a cancel changes the jobs in place. A run's status and conclusion are not stored but
 * worked out from its jobs for each answer, so changing a job is enough to change its run and the
 * rollup of its commit. Ids and times come from the counters in GitHubItems.
 */
import { type GitHubItems, WEB } from './github-items.ts';
import { type Call, connection, type Fields, found, type GitHubServer, paged, Reply } from './github-server.ts';

export interface Job {
  id: number;
  name: string;
  /** Null while it runs. */
  conclusion: 'success' | 'failure' | 'cancelled' | null;
  log: string;
}

export interface Run {
  id: number;
  title: string;
  branch: string;
  sha: string;
  at: string;
  jobs: Job[];
}

const statusOf = (conclusion: Job['conclusion']): string => (conclusion ? 'completed' : 'in_progress');

/**
 * A job still running outweighs a failed one: [failure, null] gives null. Otherwise the first
 * conclusion other than success wins, so [success, cancelled, failure] gives cancelled. No jobs at
 * all count as success.
 */
function conclusionOf({ jobs }: Pick<Run, 'jobs'>): Job['conclusion'] {
  if (jobs.some(({ conclusion }) => conclusion === null)) return null;
  return jobs.find(({ conclusion }) => conclusion !== 'success')?.conclusion ?? 'success';
}

/** Workflow runs, whose jobs are the checks of their commit, and deployments. The newest come first. */
export class GitHubActions {
  readonly runs: Run[] = [];
  readonly #deployments: (Fields & { statuses: Fields[] })[] = [];
  readonly #items: GitHubItems;

  constructor(server: GitHubServer, items: GitHubItems) {
    this.#items = items;
    this.#serveRuns(server);
    const deploymentOf = ({ params }: Call) =>
      found(this.#deployments.find(({ id }) => id === Number(params['deployment_id'])));
    server.on('GET /deployments', (call) => paged(call, this.#deployments));
    server.on('GET /deployments/{deployment_id}', deploymentOf);
    server.on('GET /deployments/{deployment_id}/statuses', (call) => paged(call, deploymentOf(call).statuses));
  }

  run(title: string, branch: string, sha: string, jobs: Omit<Job, 'id'>[]): Run {
    const { id, at } = this.#items.written('ada');
    const run = {
      id,
      title,
      branch,
      sha,
      at,
      jobs: jobs.map((job) => ({ ...job, id: this.#items.written('ada').id })),
    };
    // Added at the front, which the order of the lists and the run numbers rely on.
    this.runs.unshift(run);
    return run;
  }

  /** `states` in the order they came. */
  deploy(environment: string, run: Run, ...states: string[]): void {
    const { id, at } = this.#items.written('ada');
    // Reversed, as the newest status is listed first: 'queued', 'success' is served as success,
    // queued.
    const statuses = states.toReversed().map((state) => ({
      state,
      created_at: at,
      log_url: `${WEB}/actions/runs/${run.id}`,
      environment_url: `https://${environment}.ledger.invalid`,
    }));
    this.#deployments.unshift({
      id,
      environment,
      ref: run.branch,
      sha: run.sha,
      payload: {},
      created_at: at,
      updated_at: at,
      statuses,
    });
  }

  /**
   * Judges the jobs of all runs of the commit together. One unfinished job makes it PENDING, and a
   * cancelled job makes it FAILURE like a failed one. Null means that the commit has no runs.
   */
  rollupOf(sha: string): Fields | null {
    const runs = this.runs.filter((run) => run.sha === sha);
    if (runs.length === 0) return null;
    const conclusion = conclusionOf({ jobs: runs.flatMap(({ jobs }) => jobs) });
    const nodes = runs.flatMap((run) =>
      run.jobs.map((job) => {
        const {
          name,
          html_url: detailsUrl,
          started_at: startedAt,
          completed_at: completedAt,
        } = this.#restJob(run, job);
        return {
          __typename: 'CheckRun',
          name,
          conclusion: job.conclusion?.toUpperCase(),
          detailsUrl,
          startedAt,
          completedAt,
        };
      }),
    );
    return {
      state: conclusion === null ? 'PENDING' : conclusion === 'success' ? 'SUCCESS' : 'FAILURE',
      contexts: connection(nodes),
    };
  }

  /**
   * The run number is counted from the end of the list, so that it stays the same when newer runs
   * are put in front: the oldest of three is at index 2 and gets 3 - 2 = 1, and after a fourth it
   * gets 4 - 3 = 1.
   */
  #restRun(run: Run): Fields {
    const conclusion = conclusionOf(run);
    return {
      id: run.id,
      name: 'CI',
      display_title: run.title,
      run_number: this.runs.length - this.runs.indexOf(run),
      event: 'push',
      status: statusOf(conclusion),
      conclusion,
      head_branch: run.branch,
      head_sha: run.sha,
      html_url: `${WEB}/actions/runs/${run.id}`,
      actor: this.#items.user('ada'),
      created_at: run.at,
      updated_at: run.at,
    };
  }

  /**
   * A finished job ends 98 seconds after its run was created; while it runs, `completed_at` is
   * null. The second step shares the job's state.
   */
  #restJob(run: Run, { id, name, conclusion }: Job): Fields {
    const status = statusOf(conclusion);
    return {
      id,
      name,
      status,
      conclusion,
      html_url: `${WEB}/actions/runs/${run.id}/job/${id}`,
      started_at: run.at,
      completed_at: conclusion && new Date(Date.parse(run.at) + 98_000).toISOString(),
      steps: [
        { number: 1, name: 'Set up job', status: 'completed', conclusion: 'success' },
        { number: 2, name: 'Run npm test', status, conclusion },
      ],
    };
  }

  #serveRuns(server: GitHubServer): void {
    const runOf = ({ params }: Call) => found(this.runs.find(({ id }) => id === Number(params['run_id'])));
    // Makes a handler that moves the jobs in one of the `from` states to `to` and leaves the
    // others alone. Rerunning the failed jobs of [success, failure] thus gives [success, null],
    // and the run is in progress again.
    const turn = (from: Job['conclusion'][], to: Job['conclusion']) => (call: Call) => {
      for (const job of runOf(call).jobs) if (from.includes(job.conclusion)) job.conclusion = to;
    };
    server.on('GET /actions/runs', (call) => {
      const [status, sha] = [call.query.get('status'), call.query.get('head_sha')];
      // The status parameter may name a status or a conclusion, so both 'completed' and 'failure'
      // find a failed run.
      const runs = this.runs
        .map((run) => this.#restRun(run))
        .filter(
          (run) =>
            (!status || [run['status'], run['conclusion']].includes(status)) && (!sha || run['head_sha'] === sha),
        );
      return paged(call, runs, (page) => ({ total_count: runs.length, workflow_runs: page }));
    });
    server.on('GET /actions/runs/{run_id}', (call) => this.#restRun(runOf(call)));
    server.on('GET /actions/runs/{run_id}/jobs', (call) => {
      const jobs = runOf(call).jobs.map((job) => this.#restJob(runOf(call), job));
      return paged(call, jobs, (page) => ({ total_count: jobs.length, jobs: page }));
    });
    server.on('POST /actions/runs/{run_id}/rerun', turn(['success', 'failure', 'cancelled'], null));
    server.on('POST /actions/runs/{run_id}/rerun-failed-jobs', turn(['failure', 'cancelled'], null));
    server.on('POST /actions/runs/{run_id}/cancel', turn([null], 'cancelled'));
    // Logs lie on another host.
    const storage = () => server.url.replace('localhost', '127.0.0.1');
    server.on(
      'GET /actions/jobs/{job_id}/logs',
      ({ params }) => new Reply(302, undefined, { location: `${storage()}/logs/${params['job_id']}` }),
    );
    // A job that still runs has no log here. The slash before the id keeps job 12 from answering
    // for a path that ends in 112.
    server.site.set('/logs/', ({ pathname }) => {
      const job = found(
        this.runs.flatMap(({ jobs }) => jobs).find(({ id, conclusion }) => conclusion && pathname.endsWith(`/${id}`)),
      );
      // Puts a timestamp before each line of the log, not just before the first.
      return new Reply(200, job.log.replace(/^/gm, '2026-01-01T10:00:00.0000000Z '));
    });
  }
}
