/*
 * Lists the issues of a repository with filters and a search, and shows the chosen one with its
 * conversation and side column. Which issue is chosen and whether the dialog for a new one is open
 * stand in the subject of the page, as in number=12&new, and not in component state. Choosing a
 * row or closing the dialog therefore goes through `openIssue` and not through a setter. List and
 * bundle are read separately but share the repository's changes.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { ISSUE_LIST_FILTERS, type IssueListFilter } from '../../../lib/github/github-lists.ts';
import type { Project } from '../../../lib/types/project.ts';
import type { SubjectProps } from '../../feature.ts';
import { count } from '../../ui/count.ts';
import { List, type ListItem } from '../../ui/patterns/list.tsx';
import { WorkingLine } from '../../ui/state-line.tsx';
import { openIssue } from '../github-places.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { useListChoices } from '../list-choices.tsx';
import { useNameOf } from '../people.tsx';
import { FailureLine, ListingEnd, RefreshButton } from '../reading-lines.tsx';
import { useFirstShown, useListing, useReading, useSettled } from '../use-reading.ts';
import { WithRepository } from '../with-repository.tsx';
import { IssueSheet } from './issue-sheet.tsx';
import { IssueSide } from './issue-side.tsx';
import { standingOf } from './issue-words.ts';
import { NewIssueDialog } from './new-issue-dialog.tsx';

const FILTERS: Record<IssueListFilter, string> = {
  all: 'Everybody’s',
  created: 'Opened by you',
  assigned: 'Assigned to you',
  mentioned: 'Mentioning you',
  involves: 'Involving you',
};

export function IssuesPage({ project, subject }: { project: Project } & SubjectProps) {
  return (
    <WithRepository projectId={project.id} what="its issues">
      {(repository) => <Issues repository={repository} subject={new URLSearchParams(subject)} />}
    </WithRepository>
  );
}

function Issues({ repository, subject }: RepositoryProps & { subject: URLSearchParams }) {
  const { workspace, api, args, projectId, changes } = repository;
  const nameOf = useNameOf('you');
  const { state, filter, sort, controls } = useListChoices('issue-sort', ISSUE_LIST_FILTERS, FILTERS);
  const [query, onQuery] = useState('');
  const words = useSettled(query.trim());
  // All that narrows or orders the list is part of the key, so pages read for one choice are not
  // mixed with those of another.
  const listing = useListing(
    [state, filter, sort, words].join(' '),
    (page, cursor) => api.invoke('issue:page', ...args, state, page, { filter, sort, cursor, text: words }),
    ({ number }) => number,
    { changes },
  );
  const items = (listing.items ?? []).map((issue): ListItem => {
    const standing = standingOf(issue);
    // An issue without comments has 0 here, which the filter below drops together with other empty
    // facts, so the line does not speak of zero comments.
    const facts = [
      `#${issue.number}`,
      nameOf(issue.authorLogin),
      issue.comments && count(issue.comments, 'comment'),
      ...issue.labels.map(({ name }) => name),
    ];
    return {
      id: String(issue.number),
      name: issue.title,
      mark: standing.mark,
      markLabel: standing.words,
      tone: issue.state === 'closed' ? 'past' : undefined,
      under: facts.filter(Boolean).join(', '),
    };
  });

  // A subject without a number gives Number(null), which is 0 and stands for no issue; the first
  // of the list is offered in its place. `show` and the button for a new issue write 0 in the same
  // sense.
  const number = useFirstShown(Number(subject.get('number')), listing.items?.[0]?.number);
  // Until a number is known nothing is asked, and the bundle stays undefined.
  const { value: bundle, failure } = useReading(
    String(number),
    async () => (number ? api.invoke('issue:bundle', ...args, number) : undefined),
    { changes },
  );
  // Sheet and side get the same props and are both keyed by the number, so an open rename or
  // relation dialog does not pass over to the next issue.
  const issue = bundle && { repository, bundle };
  const show = (shown: number | undefined) => openIssue(workspace, projectId, shown ?? 0);

  // "No issue is open." is said only when neither filter nor search narrows the open issues, as
  // otherwise there may be others. Closing the dialog shows the issue just created, or the earlier
  // one if none was.
  return (
    <>
      <List
        label="Issues"
        groups={[{ ...(filter !== 'all' && { name: FILTERS[filter] }), items }]}
        chosen={String(number)}
        onChoose={(id) => show(Number(id))}
        search={{ query, onQuery }}
        filter={controls}
        end={
          <ListingEnd listing={listing} onRetry={repository.refresh}>
            {state === 'open' && filter === 'all' && !words ? 'No issue is open.' : 'There is no such issue.'}
          </ListingEnd>
        }
        actions={
          <>
            <button
              type="button"
              className="quiet"
              onClick={() => workspace.navigation.openProject(projectId, 'issues', `number=${number ?? 0}&new`)}
            >
              <Plus className="i" />
              New issue
            </button>
            <RefreshButton onClick={repository.refresh} />
          </>
        }
        side={issue && <IssueSide key={number} {...issue} />}
      >
        {failure && <FailureLine failure={failure} onRetry={repository.refresh} />}
        {issue ? (
          <IssueSheet key={number} {...issue} />
        ) : (
          number && !failure && <WorkingLine>Reading the issue</WorkingLine>
        )}
      </List>
      {subject.has('new') && <NewIssueDialog repository={repository} onClose={(opened) => show(opened ?? number)} />}
    </>
  );
}
