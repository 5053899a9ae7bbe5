/*
 * Serves the channels for watching, re-running and cancelling workflow runs and for reading
 * deployments. Handlers get their arguments by position: the first three name project, owner and
 * repository and go through one helper, which yields the client and the checked target, and what a
 * channel needs beyond that starts at index 3. Listings turn expected failures into an empty page,
 * and writes turn a refusal into an answer. What is still thrown is reworded by the context's
 * handle.
 */
import type { GitHubPage } from '../../lib/types/source-control/github.ts';
import { RERUN_MODES, WORKFLOW_RUN_FILTERS } from '../../lib/types/source-control/workflow-run.ts';
import { assertEnum, validateEntityId } from '../../lib/validation.ts';
import { isNetworkError } from '../base/network-error.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import { validateGitHubId, validateListPage } from '../ipc/validation/pull-request.ts';
import type { GitHubContext } from './github-context.ts';
import {
  GITHUB_REPOSITORY_ACCESS_MESSAGE,
  isAccessRefusal,
  readListing,
  runGitHubMutation,
} from './github-failures.ts';

const DEPLOYMENT_PAGE_SIZE = 20;
const ACTIONS_ACCESS = 'Actions read and write access';

const validateRunId = (id: unknown): number => validateGitHubId(id, 'Workflow run ID');

/** The runs of GitHub Actions and GitHub's own deployments. */
export function registerDeploymentHandlers(
  github: GitHubContext,
  projects: Pick<ProjectManager, 'setHasDeployments'>,
): void {
  // The purpose completes the sentence that is thrown when nobody is signed in and the project has
  // no token of its own, so it must read well after "Sign in to GitHub to".
  const reach = async (args: readonly unknown[], purpose: string) => {
    const { provider, target } = await github.repositoryTarget(args, 'Deployment', `Sign in to GitHub to ${purpose}`);
    return { workflows: provider.workflows, target };
  };

  github.handle('deployment:activity', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 'monitor deployments');
    try {
      const hasDeployments = await workflows.hasDeploymentActivity(target);
      // The project's flag is only ever set here: a reading without activity leaves it as it was.
      // Failing to store it is ignored, since the answer about activity holds without it.
      if (hasDeployments)
        await projects.setHasDeployments(validateEntityId(args[0], 'Project ID'), true).catch(() => undefined);
      return { hasDeployments };
    } catch (error) {
      // A rate limit is no access refusal even with status 403, so it is rethrown and not reported
      // as a repository without deployments.
      if (isAccessRefusal(error)) return { hasDeployments: false, accessError: GITHUB_REPOSITORY_ACCESS_MESSAGE };
      throw error;
    }
  });

  /** A token that can't be renewed offline is the listing's outage; a missing sign-in is told before all else. */
  const list = async <Item>(
    args: readonly unknown[],
    requestedPage: unknown,
    read: (reached: Awaited<ReturnType<typeof reach>>, page: number) => Promise<GitHubPage<Item>>,
  ): Promise<GitHubPage<Item>> => {
    // Kept as a promise because it is awaited twice. The first time lets every failure but a
    // network one out at once; the second, inside readListing, turns a network failure into the
    // page's transientError.
    const reached = reach(args, 'monitor deployments');
    await reached.catch((error: unknown) => {
      if (!isNetworkError(error)) throw error;
    });
    // Checked outside readListing, so a bad page number rejects the call even when offline, and
    // the empty page can repeat a checked number.
    const page = validateListPage(requestedPage);
    return readListing(page, async () => read(await reached, page));
  };

  github.handle('deployment:runs', (_event, ...args) =>
    list(args, args[4], ({ workflows, target }, page) => {
      // Looked at only once the target is reached, so a wrong filter is told after a missing
      // sign-in and a wrong page.
      const filter = assertEnum(args[3], WORKFLOW_RUN_FILTERS, 'Workflow run filter');
      return workflows.listWorkflowRunPage(target, { filter, page, perPage: DEPLOYMENT_PAGE_SIZE });
    }),
  );

  github.handle('deployment:deployments', (_event, ...args) =>
    list(args, args[3], ({ workflows, target }, page) =>
      workflows.listDeploymentPage(target, { page, perPage: DEPLOYMENT_PAGE_SIZE }),
    ),
  );

  github.handle('deployment:detail', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 'inspect deployments');
    return workflows.getDeploymentDetail(target, validateGitHubId(args[3], 'Deployment ID'));
  });

  github.handle('deployment:runDetail', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 'inspect workflow runs');
    return workflows.getWorkflowRunDetail(target, validateRunId(args[3]));
  });

  github.handle('deployment:jobLog', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 'read job logs');
    return workflows.getDeploymentJobLog(target, validateGitHubId(args[3], 'Job ID'));
  });

  github.handle('deployment:rerunRun', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 're-run workflow runs');
    // Both are checked before the write begins, so a bad argument throws without a request to
    // re-run anything.
    const [runId, mode] = [validateRunId(args[3]), assertEnum(args[4], RERUN_MODES, 'Re-run mode')];
    return runGitHubMutation(
      target,
      () => workflows.rerunWorkflowRun(target, runId, mode).then(() => null),
      ACTIONS_ACCESS,
    );
  });

  github.handle('deployment:cancelRun', async (_event, ...args) => {
    const { workflows, target } = await reach(args, 'cancel workflow runs');
    const runId = validateRunId(args[3]);
    return runGitHubMutation(target, () => workflows.cancelWorkflowRun(target, runId).then(() => null), ACTIONS_ACCESS);
  });
}
