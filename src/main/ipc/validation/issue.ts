/*
 * Checks what is sent to read, list, open or close issues. Bodies, labels, assignees, cursors and
 * search words go through the functions of `pull-request.ts`, so a change to those rules there
 * changes them here as well. What belongs to issues alone, such as the number, the title and the
 * list filters, is checked in place.
 */
import { ISSUE_LIST_FILTERS, ISSUE_LIST_SORTS, type IssueListFilter } from '../../../lib/github/github-lists.ts';
import { ISSUE_STATE_REASONS, type IssueStateReason } from '../../../lib/types/source-control/github.ts';
import type { NewIssueInput } from '../../../lib/types/source-control/issue.ts';
import { assertEnum, validateBoundedInteger, validateBoundedString } from '../../../lib/validation.ts';
import { optional, recordOf } from './fields.ts';
import {
  listCursor,
  searchWords,
  markdown,
  validatePrAssigneeLogins,
  validatePrLabelNames,
  type GitHubListRequest,
} from './pull-request.ts';

export function validateIssueNumber(value: unknown): number {
  return validateBoundedInteger(value, 'Issue number', 1, 1_000_000_000);
}

/**
 * Undefined and null both come out as null, meaning that no reason was given.
 */
export function validateIssueStateReason(value: unknown): IssueStateReason {
  return value === undefined || value === null ? null : assertEnum(value, ISSUE_STATE_REASONS, 'Issue state reason');
}

export function validateIssueTitle(value: unknown): string {
  return validateBoundedString(value, 'Issue title', 1, 256);
}

/**
 * The title is checked even when absent. The other fields are skipped only when undefined, so a
 * null body still reaches `markdown`.
 */
export function validateNewIssueInput(value: unknown): NewIssueInput {
  const input = recordOf(value, 'New issue', ['title', 'body', 'labels', 'assignees']);
  return {
    title: validateIssueTitle(input['title']),
    ...optional(input, 'body', (body) => markdown(body, 'Issue body', 65_536)),
    ...optional(input, 'labels', validatePrLabelNames),
    ...optional(input, 'assignees', validatePrAssigneeLogins),
  };
}

export function validateIssueListRequest(value: unknown): GitHubListRequest<IssueListFilter> {
  const request = recordOf(value, 'Issue list request', ['filter', 'sort', 'cursor', 'text']);
  // No default is filled in for the filter or the sort; the caller has to name both.
  return {
    filter: assertEnum(request['filter'], ISSUE_LIST_FILTERS, 'issue list filter'),
    sort: assertEnum(request['sort'], ISSUE_LIST_SORTS, 'issue list sort'),
    cursor: listCursor(request['cursor'], 'Issue list cursor'),
    ...searchWords(request['text']),
  };
}
