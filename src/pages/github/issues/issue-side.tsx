/*
 * Shows beside an issue its assignees, labels and milestone, and below them the issues it is
 * related to. One table describes the four relations, and a single component renders each of them
 * from its entry, which also decides the channel and the order of ids for a write. Adding goes
 * through a dialog that searches for candidates and hands back a node id; removing goes through
 * the menu of a related issue. The relations are read apart from the bundle, so the facts stand
 * while that reading runs or after it has failed.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { IssueRelationshipItem, IssueRelationships } from '../../../lib/types/source-control/issue.ts';
import { Choices } from '../../ui/choices.tsx';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { Mark } from '../../ui/mark.tsx';
import { Menu } from '../../ui/menu.tsx';
import { StateLine, WorkingLine } from '../../ui/state-line.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { openIssue } from '../github-places.ts';
import { ItemFacts } from '../item-facts.tsx';
import { FailureLine, isWebAddress } from '../reading-lines.tsx';
import { useReading, useSettled } from '../use-reading.ts';
import { type IssueProps, standingOf } from './issue-words.ts';

/** GitHub writes a relation on the parent or on the blocked issue; `isInverse` when that is the other one. */
const RELATIONS = [
  { key: 'parent', name: 'Parent', adding: 'Choose its parent', link: 'SubIssue', isInverse: true },
  { key: 'subIssues', name: 'Sub-issues', adding: 'Add a sub-issue', link: 'SubIssue', isInverse: false },
  { key: 'blockedBy', name: 'Blocked by', adding: 'Add an issue that blocks it', link: 'BlockedBy', isInverse: false },
  { key: 'blocking', name: 'Blocks', adding: 'Add an issue that it blocks', link: 'BlockedBy', isInverse: true },
] as const;
/**
 * The table is `as const`, so its keys and links stay literal types. That lets the compiler check
 * both the lookup in the relationships and the channel names put together from `link`.
 */
type Relation = (typeof RELATIONS)[number];

export function IssueSide(props: IssueProps) {
  const { repository, bundle } = props;
  const { api, args, changes } = repository;
  const { number } = bundle.detail;
  const { value: relationships, failure } = useReading('', () => api.invoke('issue:relationships', ...args, number), {
    changes,
  });
  return (
    <>
      <section>
        <dl className="facts">
          <ItemFacts
            repository={repository}
            item={bundle.detail}
            readItem={async () => (await api.invoke('issue:bundle', ...args, number)).detail}
            setAssignees={(logins) => api.invoke('issue:setAssignees', ...args, number, logins)}
            setLabels={(names) => api.invoke('issue:setLabels', ...args, number, names)}
            setMilestone={(milestone) => api.invoke('issue:setMilestone', ...args, number, milestone)}
          />
        </dl>
      </section>
      {failure && (
        <section className="list-end">
          <FailureLine failure={failure} onRetry={repository.refresh} />
        </section>
      )}
      {relationships &&
        RELATIONS.map((relation) => (
          <Related key={relation.key} {...props} relation={relation} relationships={relationships} />
        ))}
    </>
  );
}

function Related({
  relation,
  relationships,
  ...props
}: IssueProps & { relation: Relation; relationships: IssueRelationships }) {
  const { repository, bundle } = props;
  const { workspace, api, args, projectId, target } = repository;
  const [isAdding, setIsAdding] = useState(false);
  // The parent is a single issue or missing, the others are lists. Wrapping and flattening makes a
  // list of each: nothing gives [], a parent P gives [P], and [A, B] stays [A, B].
  const related = [relationships[relation.key] ?? []].flat();
  const own = bundle.detail.nodeId ?? '';
  // Builds the channel from change and link, such as issue:addSubIssue, and puts first the issue
  // on which GitHub writes the relation. For own issue O, choosing the parent P sends [P, O], just
  // as adding O as a sub-issue on P would. Saying that O blocks X sends [X, O] to
  // issue:addBlockedBy.
  const relate = (change: 'add' | 'remove', other: string) => {
    const pair: [string, string] = relation.isInverse ? [other, own] : [own, other];
    return api.invoke(`issue:${change}${relation.link}`, ...args, ...pair);
  };
  // Related issues can belong to other repositories, where the same number means another issue.
  // The names are compared without regard to case, as GitHub does.
  const isHere = (issue: IssueRelationshipItem) =>
    issue.repository.toLowerCase() === `${target.owner}/${target.repo}`.toLowerCase();
  // An issue of this repository is shown in the app, one from elsewhere in the browser. If its
  // address is not a web address, nothing happens.
  const show = (issue: IssueRelationshipItem) => {
    if (isHere(issue)) openIssue(workspace, projectId, issue.number);
    else if (isWebAddress(issue.url)) window.open(issue.url, '_blank', 'noreferrer');
  };
  // An issue has at most one parent, so the button for adding is left out once there is one; the
  // present parent must be removed first. Sub-issues alone show their progress: two closed among
  // five read "2 of 5 closed".
  return (
    <section aria-label={relation.name}>
      <div className="label">
        <h2>{relation.name}</h2>
        {related.length === 0 && <span className="fact">None</span>}
        {related.length > 0 && relation.key === 'subIssues' && (
          <span className="fact">
            {related.filter(({ state }) => state === 'closed').length} of {related.length} closed
          </span>
        )}
        <span className="push" />
        {!(relation.key === 'parent' && relationships.parent) && (
          <IconButton label={relation.adding} icon={Plus} className="icon small" onClick={() => setIsAdding(true)} />
        )}
      </div>
      {related.map((issue) => (
        <Menu
          key={issue.url}
          entries={[
            { label: isHere(issue) ? 'Show it' : 'Open on GitHub', run: () => show(issue) },
            {
              label: 'Remove the relation',
              run: () => void repository.write(() => relate('remove', issue.nodeId ?? '')),
            },
          ]}
          trigger={
            <button type="button" className={issue.state === 'closed' ? 'item past' : 'item'} title={issue.title}>
              <Mark name={standingOf(issue).mark} label={standingOf(issue).words} />
              <span className="name">{issue.title}</span>
              <span className="fact">
                {!isHere(issue) && issue.repository}#{issue.number}
              </span>
            </button>
          }
        />
      ))}
      {isAdding && (
        <CandidateDialog
          {...props}
          title={relation.adding}
          taken={[own, ...related.map(({ nodeId }) => nodeId)]}
          onChoose={(nodeId) => repository.send(() => relate('add', nodeId))}
          onClose={() => setIsAdding(false)}
        />
      )}
    </section>
  );
}

interface CandidateProps extends IssueProps {
  title: string;
  /** The node ids that are not offered. */
  taken: (string | null)[];
  /**
   * Its promise is handed on to the form as the result of submitting, so it must settle only when
   * the write has ended.
   */
  onChoose: (nodeId: string) => Promise<unknown>;
  onClose: () => void;
}

function CandidateDialog({ repository: { api, args }, title, taken, onChoose, onClose }: CandidateProps) {
  const [query, setQuery] = useState('');
  const [picked, pick] = useState('');
  // The search is keyed by the settled text, not by what is being typed. An empty text is asked
  // for too, so the dialog does not wait for typing.
  const words = useSettled(query.trim());
  const found = useAnswer(words, () => api.invoke('issue:candidates', ...args, words));
  // Filters and maps in one pass. An issue without a node id cannot be related, and a taken one is
  // the issue itself or is related already. If #3, #5 and #7 are found and #5 is the own issue, #3
  // and #7 are offered.
  const choices = (found?.value ?? []).flatMap((issue) =>
    issue.nodeId && !taken.includes(issue.nodeId)
      ? [{ value: issue.nodeId, label: issue.title, note: `#${issue.number}, ${standingOf(issue).words}` }]
      : [],
  );
  // The pick outlives a new search, so it is checked against the choices shown now: what is no
  // longer offered cannot be added, and it counts again if it comes back. No answer yet is told
  // apart from an answer without choices, which alone reads "There is no such issue."
  return (
    <FormDialog
      title={title}
      confirm="Add"
      ready={choices.some(({ value }) => value === picked)}
      onSubmit={() => onChoose(picked)}
      onClose={onClose}
    >
      <input
        className="field whole"
        aria-label="Search issues"
        placeholder="Search"
        autoFocus
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      {!found && <WorkingLine>Asking GitHub</WorkingLine>}
      {found?.failure && <FailureLine failure={found.failure} />}
      {found?.value && choices.length === 0 && <StateLine mark="todo">There is no such issue.</StateLine>}
      {choices.length > 0 && <Choices label="Issues" choices={choices} value={picked} onChange={pick} />}
    </FormDialog>
  );
}
