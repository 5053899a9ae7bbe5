/*
 * Checks values of unknown type and rebuilds them as typed inputs for pull requests, GitHub lists
 * and repositories. The validators for whole requests read a record, pass its fields to the
 * smaller validators here or in the shared modules, and return a new object, so extra properties
 * of the input do not travel on. Input of the wrong shape ends in a thrown error that names the
 * field; only the search words are shortened or dropped instead. Nothing here keeps state, so the
 * functions can be called in any order.
 */
import {
  PR_AGENT_ASSIGNMENT_KINDS,
  PR_LIST_FILTERS,
  PR_LIST_SORTS,
  type GitHubListSort,
  type PrListFilter,
} from '../../../lib/github/github-lists.ts';
import { canonicalGitHubBranch } from '../../../lib/github/github-remote.ts';
import type { PrResolveOptions, PullRequestComposeInput } from '../../../lib/types/source-control/git.ts';
import type { RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import type { PrAgentAssignmentInput, PrCreateInput } from '../../../lib/types/source-control/pull-request.ts';
import {
  assertEnum,
  assertRecord,
  MAX_GITHUB_NUMERIC_ID,
  requireString,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
} from '../../../lib/validation.ts';
import { optional, recordOf } from './fields.ts';
import { validateBranchName, validateRemoteName } from './git.ts';

/** One page of a list; the cursor belongs to the filter and sort that produced it, null to the first page. */
export interface GitHubListRequest<Filter> {
  /**
   * The type parameter lets each list bring its own filters; the pull request list fills it with
   * PrListFilter.
   */
  filter: Filter;
  sort: GitHubListSort;
  cursor: string | null;
  /** Words to be found, among which may be qualifiers of GitHub's search. */
  text?: string;
}

/** GitHub takes no longer ones. */
const MAX_SEARCH_LENGTH = 256;

/**
 * Gives an object to spread into a request, so that absent or blank words leave no `text` key at
 * all. A value that is not a string counts as no search rather than as an error.
 */
export function searchWords(value: unknown): { text?: string } {
  // The cut comes before the trim, so leading blanks count towards the 256: after 10 blanks, at
  // most 246 characters of the words remain.
  const text = typeof value === 'string' ? value.slice(0, MAX_SEARCH_LENGTH).trim() : '';
  return text ? { text } : {};
}

/** `label` names the kind of thing in the repository, for the sentence of a refusal. */
export function validateRepository(owner: unknown, repo: unknown, label: string): RepositoryTarget {
  return {
    owner: validateBoundedString(owner, `${label} owner`, 1, 128),
    repo: validateBoundedString(repo, `${label} repository`, 1, 128),
  };
}

/**
 * The ceiling of one billion belongs to this function alone; the list of numbers in
 * validatePrNumbers is held to MAX_GITHUB_NUMERIC_ID instead.
 */
export function validatePullNumber(value: unknown): number {
  return validateBoundedInteger(value, 'Pull request number', 1, 1_000_000_000);
}

export function validateGitHubId(value: unknown, label: string): number {
  return validateBoundedInteger(value, label, 1, MAX_GITHUB_NUMERIC_ID);
}

export function validateNodeId(value: unknown): string {
  return validateBoundedString(value, 'Node ID', 1, 256);
}

/**
 * Pages count from 1, so a zero-based index has to be raised by one before it gets here.
 */
export function validateListPage(value: unknown): number {
  return validateBoundedInteger(value, 'Page', 1, 1_000);
}

/** Null takes the milestone away. */
export function validateMilestoneNumber(value: unknown): number | null {
  // Only an explicit null means removal. An undefined value goes on to the number check, so a
  // forgotten field is not taken for a wish to clear the milestone.
  return value === null ? null : validateGitHubId(value, 'Milestone number');
}

/**
 * Two checks in a row: markdown sets the limit of 65,536 and refuses NUL characters, then
 * requireString decides about emptiness. A caller must pass `allowEmpty` to let an empty body
 * through.
 */
export function validateCommentBody(value: unknown, allowEmpty = false): string {
  return requireString(markdown(value, 'Comment body', 65_536), 'Comment body', allowEmpty);
}

/**
 * Reads the record with assertRecord and not against a list of field names; unknown fields are
 * left behind because the result is built from named ones.
 */
export function validatePrComposeInput(value: unknown): PullRequestComposeInput {
  const input = assertRecord(value, 'PR compose input');
  const { source, includeWorkingTree } = input;
  // Comparing with the two literals also narrows the type, which is what lets `source` go into the
  // result without a cast.
  if (source !== 'remote' && source !== 'local') throw new TypeError('PR compose source must be remote or local');
  if (typeof includeWorkingTree !== 'boolean') throw new TypeError('PR compose working tree choice must be a boolean');
  return {
    base: canonicalGitHubBranch(validateBranchName(input['base'], 'PR compose base')),
    head: canonicalGitHubBranch(validateBranchName(input['head'], 'PR compose head')),
    source,
    includeWorkingTree,
    ...optional(input, 'currentTitle', (title) => validateBoundedString(title, 'Current PR title', 0, 512)),
    ...optional(input, 'currentDescription', (text) =>
      validateBoundedString(text, 'Current PR description', 0, 100_000),
    ),
  };
}

/**
 * Title, head and base must be there, while body and draft may be missing. The body goes through
 * markdown, so its blanks and line ends stay as they were typed.
 */
export function validatePrCreateInput(value: unknown): PrCreateInput {
  const input = recordOf(value, 'Pull request create input', ['title', 'body', 'head', 'base', 'draft']);
  return {
    title: validateBoundedString(input['title'], 'PR title', 1, 512),
    head: validateBranchName(input['head'], 'PR head branch'),
    base: validateBranchName(input['base'], 'PR base branch'),
    ...optional(input, 'body', (body) => markdown(body, 'PR body', 32_768)),
    ...optional(input, 'draft', (draft) => validateBoolean(draft, 'PR draft')),
  };
}

/** The list replaces all labels of the item. */
export function validatePrLabelNames(value: unknown): string[] {
  if (!Array.isArray(value)) throw new TypeError('Label names must be an array');
  // Counted before duplicates are merged, so 51 entries are refused even if they come down to
  // fewer names.
  if (value.length > 50) throw new TypeError('Label names must be 50 at most');
  // The index in the label tells which entry was wrong: the third one is reported as `Label
  // name[2]`.
  return uniqueIgnoringCase(value.map((name, index) => validateBoundedString(name, `Label name[${index}]`, 1, 50)));
}

export function validatePrAssigneeLogins(value: unknown): string[] {
  if (!Array.isArray(value)) throw new TypeError('Assignee logins must be an array');
  if (value.length > 10) throw new TypeError('A pull request can carry 10 assignees at most');
  return uniqueIgnoringCase(
    value.map((entry, index) => {
      const login = validateBoundedString(entry, `Assignee login[${index}]`, 1, 64);
      // Letters, digits and hyphens, with an optional `[bot]` at the very end: `octo-cat` and
      // `helper[bot]` pass, `octo_cat` and `[bot]` do not.
      if (!/^[A-Za-z0-9-]+(\[bot\])?$/.test(login)) throw new TypeError(`Invalid assignee login[${index}]`);
      return login;
    }),
  );
}

export function validatePrResolveOptions(value: unknown): PrResolveOptions {
  const options = recordOf(value, 'PR resolve options', [
    'remote',
    'pullNumber',
    'baseBranch',
    'headBranch',
    'returnBranch',
  ]);
  return {
    remote: validateRemoteName(options['remote']),
    pullNumber: validatePullNumber(options['pullNumber']),
    baseBranch: validateBranchName(options['baseBranch'], 'PR base branch'),
    headBranch: validateBranchName(options['headBranch'], 'PR head branch'),
    returnBranch: validateBranchName(options['returnBranch'], 'Branch to return to'),
  };
}

/**
 * The filter and sort must come from the fixed lists, the cursor becomes null when absent, and the
 * search words add a key only when some are left after trimming.
 */
export function validatePrListRequest(value: unknown): GitHubListRequest<PrListFilter> {
  const request = recordOf(value, 'Pull request list request', ['filter', 'sort', 'cursor', 'text']);
  return {
    filter: assertEnum(request['filter'], PR_LIST_FILTERS, 'pull request list filter'),
    sort: assertEnum(request['sort'], PR_LIST_SORTS, 'pull request list sort'),
    cursor: listCursor(request['cursor'], 'Pull request list cursor'),
    ...searchWords(request['text']),
  };
}

export function validatePrAgentAssignmentInput(value: unknown): PrAgentAssignmentInput {
  const input = recordOf(value, 'Agent assignment', ['kind', 'title', 'url']);
  // Null is folded into undefined, so both leave the url out of the result. An empty string is
  // neither and still has to meet the minimum length of 1.
  const url = input['url'] ?? undefined;
  return {
    kind: assertEnum(input['kind'], PR_AGENT_ASSIGNMENT_KINDS, 'Agent assignment kind'),
    title: validateBoundedString(input['title'], 'Agent assignment title', 1, 120),
    ...(url !== undefined && { url: validateBoundedString(url, 'Agent assignment url', 1, 512) }),
  };
}

export function validatePrNumbers(value: unknown): number[] {
  if (!Array.isArray(value)) throw new TypeError('Pull request numbers must be an array');
  if (value.length > 100) throw new TypeError('At most 100 pull request numbers are read at once');
  // The Set drops repeats and keeps the order of first appearance: [7, 3, 7] becomes [7, 3]. The
  // limit of 100 was applied to the list before that.
  return [
    ...new Set(
      value.map((entry, index) =>
        validateBoundedInteger(entry, `Pull request number[${index}]`, 1, MAX_GITHUB_NUMERIC_ID),
      ),
    ),
  ];
}

/**
 * Both undefined and null ask for the first page; an empty string does not and meets the minimum
 * length of 1.
 */
export function listCursor(value: unknown, label: string): string | null {
  return value === undefined || value === null ? null : validateBoundedString(value, label, 1, 512);
}

/** Text for GitHub, exactly as written. */
export function markdown(value: unknown, label: string, maximum: number): string {
  // The length counts UTF-16 units, so an emoji outside the basic plane takes two. A text of
  // exactly `maximum` passes, and the empty string does too, which is why comment bodies get a
  // second check.
  if (typeof value !== 'string' || value.length > maximum || value.includes('\0')) {
    throw new TypeError(`${label} must be a string of at most ${maximum} characters`);
  }
  return value;
}

/** GitHub compares names of labels and accounts without regard to case; the first form stays. */
function uniqueIgnoringCase(names: readonly string[]): string[] {
  const kept = new Map<string, string>();
  // The lower-case form is only the key and the value keeps its spelling: ['Bug', 'bug', 'UI']
  // gives ['Bug', 'UI'].
  for (const name of names) if (!kept.has(name.toLowerCase())) kept.set(name.toLowerCase(), name);
  return [...kept.values()];
}
