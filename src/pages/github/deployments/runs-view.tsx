/*
 * Shows a repository's workflow runs, filtered by outcome, with the chosen run and its jobs beside
 * them. The filter goes into both the key and the request of the listing, while the chosen id
 * drives a second reading for the detail. Both readings repeat at a pace set by whether a run they
 * last returned is still under way, and both take the repository's changes store.
 */
import { useState } from 'react';
import {
  WORKFLOW_RUN_FILTERS,
  type WorkflowRun,
  type WorkflowRunFilter,
} from '../../../lib/types/source-control/workflow-run.ts';
import { Detail, DetailHeading } from '../../ui/patterns/frame.tsx';
import { List, type ListItem } from '../../ui/patterns/list.tsx';
import { Pick } from '../../ui/pick.tsx';
import { WorkingLine } from '../../ui/state-line.tsx';
import { useMomentOf, useNameOf } from '../people.tsx';
import { FailureLine, ListingEnd, OpenOnGitHub, RefreshButton } from '../reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useFirstShown, useListing, useReading } from '../use-reading.ts';
import type { GitHubViewProps } from './deployments-page.tsx';
import { RunBar, RunJobs } from './run-jobs.tsx';
import { standingOf, toneOf } from './run-words.ts';

/**
 * Typed by the filter union, so a filter added there does not compile until it has a label here.
 */
const FILTERS: Record<WorkflowRunFilter, string> = {
  all: 'All',
  in_progress: 'Running',
  queued: 'Queued',
  failure: 'Failed',
  success: 'Succeeded',
};

/**
 * One run under way is enough for the quick pace. Null and undefined entries are passed over, and
 * an empty or absent list is at rest, so callers may hand in a reading that has not arrived yet.
 */
export const paceOf = (runs: readonly (WorkflowRun | null | undefined)[] = []): number =>
  runs.some((run) => run && standingOf(run).isUnderWay) ? UNDER_WAY_MS : AT_REST_MS;

export function RunsView({ repository, chosen, onChoose, above, isUnused }: GitHubViewProps) {
  const { api, args, changes } = repository;
  const momentOf = useMomentOf();
  const nameOf = useNameOf('you');
  const [filter, setFilter] = useState<WorkflowRunFilter>('all');
  const listing = useListing(
    filter,
    (page) => api.invoke('deployment:runs', ...args, filter, page),
    ({ id }) => id,
    {
      changes,
      // Only the runs that the last reading returned count here; with one running among nine
      // completed, the listing is read at the quick pace.
      againMs: (last) => paceOf(last?.items),
    },
  );
  const id = useFirstShown(Number(chosen), listing.items?.[0]?.id);
  // A falsy id makes no request and leaves the detail undefined. The id is the key, so the reading
  // belongs to the run that is shown.
  const { value: detail, failure } = useReading(
    String(id),
    async () => (id ? api.invoke('deployment:runDetail', ...args, id) : undefined),
    {
      changes,
      // Paced by the chosen run alone, so a finished run is read slowly even while others in the
      // list are running.
      againMs: (last) => paceOf([last?.run]),
    },
  );
  const items = (listing.items ?? []).map((run): ListItem => {
    const standing = standingOf(run);
    return {
      id: String(run.id),
      name: run.displayTitle,
      mark: standing.mark,
      markLabel: standing.words,
      tone: toneOf(standing),
      fact: momentOf(run.createdAt),
      under: `${run.name} #${run.runNumber}, ${run.branch}`,
    };
  });
  const run = detail?.run;
  // A detail may come with a run that has no url. The bar is then left out, so nothing can be
  // cancelled or repeated, and the lead says that GitHub did not tell of the run; the jobs are
  // still passed on. The text at the list's end depends on isUnused, which tells a repository
  // without any runs from a filter that matches none.
  return (
    <List
      label="Workflow runs"
      above={above}
      search
      filter={
        <Pick
          label="Outcome"
          choices={WORKFLOW_RUN_FILTERS.map((value) => ({ value, label: FILTERS[value] }))}
          value={filter}
          onChange={setFilter}
        />
      }
      groups={[{ items }]}
      chosen={String(id)}
      onChoose={onChoose}
      actions={<RefreshButton onClick={repository.refresh} />}
      end={
        <ListingEnd listing={listing} onRetry={repository.refresh}>
          {isUnused
            ? 'Nothing has run or been deployed here. Runs come from the workflows in .github/workflows.'
            : 'There is no such run.'}
        </ListingEnd>
      }
      bar={detail?.run.url && <RunBar repository={repository} {...detail} />}
    >
      {failure && <FailureLine failure={failure} onRetry={repository.refresh} />}
      {id && !detail && !failure && <WorkingLine>Reading the run</WorkingLine>}
      {detail && run && (
        <Detail
          key={id}
          title={run.displayTitle}
          actions={<OpenOnGitHub url={run.url} />}
          lead={
            run.url ? (
              <>
                {run.name} #{run.runNumber}, started {momentOf(run.createdAt)} by {nameOf(run.actorLogin)} (
                {run.event.replaceAll('_', ' ')}), on <code>{run.branch}</code> at{' '}
                <code>{run.headSha.slice(0, 7)}</code>
              </>
            ) : (
              'GitHub did not tell of this run.'
            )
          }
        >
          <DetailHeading title="Jobs" />
          <RunJobs repository={repository} jobs={detail.jobs} />
        </Detail>
      )}
    </List>
  );
}
