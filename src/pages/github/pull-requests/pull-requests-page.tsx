/*
 * Shows a repository's pull requests as a list that can be searched and filtered, with the chosen
 * one opened in it. Which one is chosen, and whether the dialog for a new one is open, lives in
 * the subject, so choosing and closing navigate instead of setting state. The list and the chosen
 * bundle are two separate readings that both follow the repository's changes. The bundle feeds the
 * sheet, the side and the merge bar, and what sheet or side hand over ends in one dialog here.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { PR_LIST_FILTERS, type PrListFilter } from '../../../lib/github/github-lists.ts';
import type { Project } from '../../../lib/types/project.ts';
import type { PullRequestBundle, PullRequestSummary } from '../../../lib/types/source-control/pull-request.ts';
import type { SubjectProps } from '../../feature.ts';
import { useStore } from '../../state/store.ts';
import { isAtWork } from '../../state/threads.ts';
import { count } from '../../ui/count.ts';
import { List, type ListItem } from '../../ui/patterns/list.tsx';
import { WorkingLine } from '../../ui/state-line.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { openNewPullRequest, openPullRequest } from '../github-places.ts';
import type { GitHubRepository, RepositoryProps } from '../github-repository.ts';
import { useListChoices } from '../list-choices.tsx';
import { useNameOf } from '../people.tsx';
import { FailureLine, ListingEnd, RefreshButton } from '../reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useFirstShown, useListing, useReading, useSettled } from '../use-reading.ts';
import { WithRepository } from '../with-repository.tsx';
import type { Handover } from './agent-briefs.ts';
import { HandoverDialog } from './handover-dialog.tsx';
import { MergeBar } from './merge-bar.tsx';
import { NewPullRequestDialog } from './new-pull-request-dialog.tsx';
import { PullRequestSheet } from './pull-request-sheet.tsx';
import { PullRequestSide } from './pull-request-side.tsx';
import { standingOf } from './pull-request-words.ts';

/**
 * These label the filter's choices and also name the list's group, except for "all", whose group
 * goes without a name.
 */
const FILTERS: Record<PrListFilter, string> = {
  all: 'Everybody’s',
  authored: 'Opened by you',
  assigned: 'Assigned to you',
  'review-requested': 'Waiting for your review',
  involves: 'Involving you',
};
/** As many as are asked for at once. */
const MOST_BADGED = 100;

export function PullRequestsPage({ project, subject }: { project: Project } & SubjectProps) {
  return (
    <WithRepository projectId={project.id} what="its pull requests">
      {(repository) => <PullRequests repository={repository} subject={new URLSearchParams(subject)} />}
    </WithRepository>
  );
}

function PullRequests({ repository, subject }: RepositoryProps & { subject: URLSearchParams }) {
  const { workspace, api, args, projectId, changes } = repository;
  const { state, filter, sort, controls } = useListChoices('pull-request-sort', PR_LIST_FILTERS, FILTERS);
  const [query, onQuery] = useState('');
  // The field keeps the raw query, while the request gets it trimmed and after a pause in typing.
  // Trailing spaces therefore ask for nothing new.
  const words = useSettled(query.trim());
  // The key holds each choice that changes the answer. A different key drops the old rows and
  // starts again with one page, so a new choice that is passed to the api belongs in the key as
  // well.
  const listing = useListing(
    [state, filter, sort, words].join(' '),
    (page, cursor) => api.invoke('pr:page', ...args, state, page, { filter, sort, cursor, text: words }, changes.get()),
    ({ number }) => number,
    { changes },
  );
  // The hook has to run on every drawing, so it gets an empty list until the first page is there.
  const items = useItems(repository, listing.items ?? []);

  // A subject without a number gives 0 and a malformed one NaN, and both fall back to the list's
  // first. If 12 led the list at first, 12 stays open when 15 later appears above it. With an
  // empty list there is no number at all.
  const number = useFirstShown(Number(subject.get('number')), listing.items?.[0]?.number);
  // While there is no number, the reading answers undefined without a request. Once there is one,
  // the key changes and the real reading starts.
  const { value: bundle, failure } = useReading(
    String(number),
    async () => (number ? api.invoke('pr:bundle', ...args, number, changes.get()) : undefined),
    {
      changes,
      // While a check is pending this reads again after 30 seconds (2 × 15,000 ms), otherwise
      // after 120. Before the first answer the longer pause holds.
      againMs: (last) => (last && isUnsettled(last) ? 2 * UNDER_WAY_MS : AT_REST_MS),
    },
  );
  // Kept here because both the sheet and the side set it, and the dialog is drawn outside of them.
  const [handover, setHandover] = useState<Handover>();
  const pull = bundle && { repository, bundle };
  // Only null means that no dialog is asked for. A "new" without a value still opens it, just with
  // no scope.
  const newScope = subject.get('new');

  // The number as key makes React build side, bar and sheet anew for another pull request, so
  // nothing held in their state carries over from the last one. The dialog for a new one closes by
  // navigating, since its being open is part of the subject.
  return (
    <>
      <List
        label="Pull requests"
        groups={[{ ...(filter !== 'all' && { name: FILTERS[filter] }), items }]}
        chosen={String(number)}
        onChoose={(id) => openPullRequest(workspace, projectId, Number(id))}
        search={{ query, onQuery }}
        filter={controls}
        end={
          <ListingEnd listing={listing} onRetry={repository.refresh}>
            {state === 'open' && filter === 'all' && !words
              ? 'No pull request is open.'
              : 'There is no such pull request.'}
          </ListingEnd>
        }
        actions={
          <>
            <button type="button" className="quiet" onClick={() => openNewPullRequest(workspace, { projectId })}>
              <Plus className="i" />
              New pull request
            </button>
            <RefreshButton onClick={repository.refresh} />
          </>
        }
        side={pull && <PullRequestSide key={number} {...pull} onHandOver={setHandover} />}
        bar={pull && <MergeBar key={number} {...pull} />}
      >
        {failure && <FailureLine failure={failure} onRetry={repository.refresh} />}
        {pull ? (
          <PullRequestSheet key={number} {...pull} onHandOver={setHandover} />
        ) : (
          number && !failure && <WorkingLine>Reading the pull request</WorkingLine>
        )}
      </List>
      {pull && handover && <HandoverDialog {...pull} handover={handover} onClose={() => setHandover(undefined)} />}
      {newScope !== null && (
        <NewPullRequestDialog
          repository={repository}
          scope={newScope || undefined}
          onClose={(opened) =>
            opened
              ? openPullRequest(workspace, projectId, opened)
              : workspace.navigation.openProject(projectId, 'pull-requests')
          }
        />
      )}
    </>
  );
}

const isUnsettled = ({ checks }: PullRequestBundle): boolean => checks.checks.some(({ state }) => state === 'pending');

function useItems(
  { workspace, api, projectId, changes }: GitHubRepository,
  pulls: readonly PullRequestSummary[],
): ListItem[] {
  const nameOf = useNameOf('you');
  const threads = useStore(workspace.threads.known);
  // Rows past the first hundred are still drawn, but carry no word about agents.
  const numbers = pulls.slice(0, MOST_BADGED).map(({ number }) => number);
  // The last argument joins the numbers and the change count, so numbers 12 and 7 at count 3 give
  // "12,7 3". It differs as soon as either does.
  const assignments = useAnswer(
    '',
    () => api.invoke('pr:agentAssignments', projectId, numbers),
    `${numbers.join()} ${useStore(changes)}`,
  )?.value;
  return pulls.map((pull) => {
    const { mark, words, tone } = standingOf(pull);
    const agents = assignments?.[pull.number];
    // What is falsy falls out of the line, including a count of 0 and agents that are not known
    // yet. An agent at work takes the place of the number of agents. The two ordinary standings
    // are left out here but still label the mark.
    const facts = [
      `#${pull.number}`,
      nameOf(pull.authorLogin),
      agents && (isAtWork(threads.get(agents.threadId ?? '')) ? 'an agent at work' : count(agents.count, 'agent')),
      words !== 'open' && words !== 'checks passed' && words,
      pull.stackCount && `stack of ${pull.stackCount}`,
      pull.comments && count(pull.comments, 'comment'),
    ];
    return {
      id: String(pull.number),
      name: pull.title,
      mark,
      markLabel: words,
      tone,
      under: facts.filter(Boolean).join(', '),
    };
  });
}
