/*
 * Shows a repository's deployments as a list, with the chosen one opened beside it. Two reads feed
 * the view: a paged listing for the rows, and a detail for the chosen id which is asked for again
 * at a pace that depends on its state. The detail supplies the sheet, the bar that cancels or
 * repeats the workflow run, and the newer standing of the chosen row. Both reads are given the
 * repository's changes store, which its refresh and each accepted write move forward.
 */
import type { DeploymentDetail, GitHubDeployment } from '../../../lib/types/source-control/workflow-run.ts';
import { Detail, DetailHeading } from '../../ui/patterns/frame.tsx';
import { List, type ListItem } from '../../ui/patterns/list.tsx';
import { Mark } from '../../ui/mark.tsx';
import { WorkingLine } from '../../ui/state-line.tsx';
import type { RepositoryProps } from '../github-repository.ts';
import { useMomentOf } from '../people.tsx';
import { FailureLine, isWebAddress, ListingEnd, OpenOnGitHub, RefreshButton } from '../reading-lines.tsx';
import { UNDER_WAY_MS, useFirstShown, useListing, useReading } from '../use-reading.ts';
import type { GitHubViewProps } from './deployments-page.tsx';
import { RunBar, RunJobs } from './run-jobs.tsx';
import { deploymentStanding, toneOf } from './run-words.ts';
import { paceOf } from './runs-view.tsx';

/**
 * A deployment without a latest status counts as not under way, so a missing status alone never
 * asks for the quick pace.
 */
const isUnderWay = ({ latestStatus }: GitHubDeployment): boolean => deploymentStanding(latestStatus).isUnderWay;

export function DeploymentsView({ repository, chosen, onChoose, above }: GitHubViewProps) {
  const { api, args, changes } = repository;
  const momentOf = useMomentOf();
  // A page costs a request for each row, so only the chosen deployment is followed closely.
  const listing = useListing(
    '',
    (page) => api.invoke('deployment:deployments', ...args, page),
    ({ id }) => id,
    { changes },
  );
  // Ids are numbers here but text in the list, hence the conversions both ways. An id of 0, NaN or
  // undefined is falsy, and the read below then answers undefined without a request.
  const id = useFirstShown(Number(chosen), listing.items?.[0]?.id);
  const { value: detail, failure } = useReading(
    String(id),
    async () => (id ? api.invoke('deployment:detail', ...args, id) : undefined),
    {
      changes,
      // Either one keeps the quick pace: the deployment itself or the workflow run behind it. A
      // deployment that already succeeded is still read quickly while its run has jobs to finish.
      againMs: (last) => (last && isUnderWay(last.deployment) ? UNDER_WAY_MS : paceOf([last?.workflowRun])),
    },
  );
  const items = (listing.items ?? []).map((listed): ListItem => {
    // The listing has no pace of its own, so its copy of the chosen deployment can lag behind the
    // detail. Taking the status from the detail keeps row and sheet in agreement; the other rows
    // keep what the listing told.
    const standing = deploymentStanding((listed.id === id && detail ? detail.deployment : listed).latestStatus);
    return {
      id: String(listed.id),
      name: listed.environment,
      mark: standing.mark,
      markLabel: standing.words,
      tone: toneOf(standing),
      fact: momentOf(listed.createdAt),
      under: `${listed.ref}, ${standing.words}`,
    };
  });
  // A detail that was read stays on show beside a failure, while the working line needs both to be
  // absent. The sheet is keyed by id, so choosing another deployment mounts a new one instead of
  // reusing the state of the last.
  return (
    <List
      label="Deployments"
      above={above}
      search
      groups={[{ items }]}
      chosen={String(id)}
      onChoose={onChoose}
      actions={<RefreshButton onClick={repository.refresh} />}
      end={
        <ListingEnd listing={listing} onRetry={repository.refresh}>
          GitHub knows of no deployment.
        </ListingEnd>
      }
      bar={detail?.workflowRun && <RunBar repository={repository} run={detail.workflowRun} jobs={detail.jobs} />}
    >
      {failure && <FailureLine failure={failure} onRetry={repository.refresh} />}
      {id && !detail && !failure && <WorkingLine>Reading the deployment</WorkingLine>}
      {detail && <DeploymentSheet key={id} repository={repository} detail={detail} />}
    </List>
  );
}

function DeploymentSheet({
  repository,
  detail: { deployment, statuses, workflowRun, jobs },
}: RepositoryProps & { detail: DeploymentDetail }) {
  const momentOf = useMomentOf();
  // Not each status has to carry an address, so the first one that passes as a web address is
  // taken, in the order of the statuses.
  const address = statuses.map(({ environmentUrl }) => environmentUrl).find(isWebAddress);
  return (
    <Detail
      title={deployment.environment}
      actions={workflowRun && <OpenOnGitHub url={workflowRun.url} />}
      lead={
        <>
          <code>{deployment.ref}</code> at <code>{deployment.sha.slice(0, 7)}</code>, {momentOf(deployment.createdAt)}
          {deployment.description && `, ${deployment.description}`}
          {address && (
            <>
              , on <WebLink url={address}>{address}</WebLink>
            </>
          )}
        </>
      }
    >
      {statuses.length > 0 && <DetailHeading title="History" />}
      {statuses.map((status, index) => {
        const { mark, words } = deploymentStanding(status);
        return (
          <div key={index} className="record">
            <Mark name={index > 0 && mark === 'run' ? 'done' : mark} label={words} />
            <span className="when">{momentOf(status.createdAt)}</span>
            <span className="cut">{[words, status.description].filter(Boolean).join(': ')}</span>
            {isWebAddress(status.logUrl) && <WebLink url={status.logUrl}>Its log on the web</WebLink>}
          </div>
        );
      })}
      {workflowRun && (
        <>
          <DetailHeading
            title="Jobs"
            fact={`${workflowRun.name} #${workflowRun.runNumber}, ${workflowRun.displayTitle}`}
          />
          <RunJobs repository={repository} jobs={jobs} />
        </>
      )}
    </Detail>
  );
}

/**
 * Does not check the address itself: both callers pass only what isWebAddress let through, and a
 * new caller must do the same.
 */
function WebLink({ url, children }: { url: string; children: string }) {
  return (
    <a className="link" href={url} target="_blank" rel="noreferrer" title={url}>
      {children}
    </a>
  );
}
