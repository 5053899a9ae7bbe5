/*
 * Gives the issue views one common mark and wording for the state of an issue, and the props they
 * share.
 */
import type { IssueStateReason } from '../../../lib/types/source-control/github.ts';
import type { IssueBundle, IssueState } from '../../../lib/types/source-control/issue.ts';
import type { MarkName } from '../../ui/mark.tsx';
import type { RepositoryProps } from '../github-repository.ts';

export interface IssueProps extends RepositoryProps {
  bundle: IssueBundle;
}

export function standingOf(issue: { state: IssueState; stateReason: IssueStateReason }): {
  mark: MarkName;
  words: string;
} {
  if (issue.state === 'open') return { mark: 'todo', words: 'open' };
  // Reasons count only for closed issues. Any reason other than these two, or none, reads plainly
  // as closed.
  if (issue.stateReason === 'not_planned') return { mark: 'stop', words: 'closed as not planned' };
  if (issue.stateReason === 'duplicate') return { mark: 'stop', words: 'closed as a duplicate' };
  return { mark: 'done', words: 'closed' };
}
