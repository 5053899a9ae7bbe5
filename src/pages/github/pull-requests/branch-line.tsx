/*
 * Shows how the checkout's branch stands to pull requests: a line for the one that was found, a
 * button to open a new one, or a request to sign in. BranchLine first sorts out the checkouts
 * where the question makes no sense, then PullOfBranch finds the pull request and goes on asking
 * at a pace set by its checks. OpenCount is separate and only counts the open ones. Both mount
 * their inner component with the asker as its key, so another asker starts with fresh state.
 */
import type { GitStatus } from '../../../lib/types/source-control/git.ts';
import type { Project } from '../../../lib/types/project.ts';
import { reviewedPull } from '../../../lib/types/scope.ts';
import type { FilePlace } from '../../state/file-place.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { Mark } from '../../ui/mark.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { findTrunk, openNewPullRequest, openPullRequest } from '../github-places.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { FailureLine } from '../reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useReading } from '../use-reading.ts';
import { SignInLine, useAccess } from '../with-repository.tsx';
import { isOwnBranch, standingOf } from './pull-request-words.ts';

/** As many as GitHub lists at once. */
const MOST_COUNTED = 30;

/** In the dock's Git: the pull request of the checkout's branch, or the one that is reviewed there, or the way to one. */
export function BranchLine({ place, status }: { place: FilePlace; status: GitStatus }) {
  const workspace = useWorkspace();
  const { projectId } = place;
  const access = useAccess(place)?.value;
  const trunk = useAnswer(projectId, () => findTrunk(workspace, place), status.upstream);
  const { branch, detached, prResolveSession } = status;
  // Waiting for the trunk's answer matters, or the offer of a new pull request could show for a
  // moment on the trunk itself. An answer without a value hides nothing.
  if (!access || access === 'no origin' || !trunk || !branch || detached || prResolveSession || branch === trunk.value)
    return null;
  return (
    <div role="group" aria-label="Pull request">
      <div className="label">
        <h2>Pull request</h2>
      </div>
      {access === 'signed out' ? (
        <SignInLine projectId={projectId} what="it" />
      ) : (
        <PullOfBranch
          key={access.asker}
          repository={access.repository}
          place={place}
          branch={branch}
          pushed={status.upstream !== null && status.ahead === 0}
          isOnOrigin={status.upstream?.startsWith('origin/') ?? false}
        />
      )}
    </div>
  );
}

function PullOfBranch({
  repository,
  place,
  branch,
  pushed,
  isOnOrigin,
}: RepositoryProps & { place: FilePlace; branch: string; pushed: boolean; isOnOrigin: boolean }) {
  const { workspace, api, args, changes } = repository;
  const reviewed = reviewedPull(branch);
  const find = async () => {
    // The name of a reviewed branch already gives the number, so no search is needed.
    if (reviewed) return api.invoke('pr:detail', ...args, Number(reviewed));
    // The results are narrowed to the exact branch name. One that fails isOwnBranch is kept only
    // when the checkout's branch doesn't follow origin, because an equal name alone doesn't make
    // it the same branch.
    const pulls = (await api.invoke('pr:search', ...args, 'all', `head:${branch}`)).filter(
      (each) => each.headRef === branch && (isOwnBranch(each) || !isOnOrigin),
    );
    // An open pull request goes before the others of the same branch, and without one the first
    // result is taken. Null says that there is none, unlike undefined, which says that it isn't
    // known.
    return pulls.find(({ state }) => state === 'open') ?? pulls[0] ?? null;
  };
  // The version changes when the last local commit reaches the upstream, or when a new one is
  // made, as the pull request may then look different.
  const { value: pull, failure } = useReading(branch, find, {
    changes,
    version: pushed,
    // No pull request, or one without checks, counts as at rest.
    againMs: (last) => (last?.checks?.state === 'pending' ? UNDER_WAY_MS : AT_REST_MS),
  });
  // A failure is shown only while there is no value. Null passes this line and ends at the offer
  // to open a pull request.
  if (pull === undefined) return failure && <FailureLine failure={failure} onRetry={repository.refresh} />;
  const standing = pull && standingOf(pull);
  return (
    <>
      {pull && standing && (
        <button
          type="button"
          className="item two"
          title={pull.title}
          onClick={() => openPullRequest(workspace, place.projectId, pull.number)}
        >
          <Mark name={standing.mark} label={standing.words} />
          <span className="name">{pull.title}</span>
          <span className="fact">#{pull.number}</span>
          <span className="under">
            Into {pull.baseRef}, {standing.words}
          </span>
        </button>
      )}
      {pull?.state !== 'open' && !reviewed && (
        <button type="button" className="item" onClick={() => openNewPullRequest(workspace, place)}>
          <Mark name="todo" label="None is open" />
          <span className="name">Open a pull request…</span>
        </button>
      )}
    </>
  );
}

/** Behind the name of the project's tab. */
export function OpenCount({ project }: { project: Project }) {
  const access = useAccess({ projectId: project.id })?.value;
  return typeof access === 'object' && <Count key={access.asker} repository={access.repository} />;
}

function Count({ repository: { api, args, changes } }: RepositoryProps) {
  // A list that is unread or failed counts as zero, which shows nothing.
  const open = useReading('', () => api.invoke('pr:list', ...args, 'open'), { changes }).value?.length ?? 0;
  // A full list may have been cut short, so 29 shows as 29 but 30 as 30+.
  return open > 0 && <span className="fact">{open < MOST_COUNTED ? open : `${open}+`}</span>;
}
