import { issuePermalink, pullPermalink } from '../../../lib/github/github-remote.ts';
import {
  AUTHOR_ASSOCIATIONS,
  type AuthorAssociation,
  type ConversationComment,
  type GitHubAssignee,
  type GitHubAuthorFields,
  type GitHubItemSummary,
  type GitHubLabel,
  type GitHubMilestone,
  ISSUE_STATE_REASONS,
  type IssueReference,
  type IssueStateReason,
  type IssueSummary,
  type PullRequestReference,
  type RepositoryTarget,
} from '../../../lib/types/source-control/github.ts';
import type { PullRequestFile, PullRequestSummary } from '../../../lib/types/source-control/pull-request.ts';
import { readChecksRollup } from './checks.ts';
import {
  mapUsable,
  oneOf,
  readBoolean,
  readFlag,
  readId,
  readList,
  readNumber,
  readRecord,
  readString,
  readText,
} from '../../../lib/formats/payload.ts';

// An entry without what identifies it maps to null, and so does a word that GitHub hasn't documented.

/** What a search selects of both pull requests and issues. */
export const ITEM_SELECTION = `number title url createdAt updatedAt author { login avatarUrl }
  labels(first: 20) { nodes { name color } }
  assignees(first: 10) { nodes { login name avatarUrl } }
  milestone { number title state description dueOn }`;

const isBot = (user: unknown): boolean =>
  readString(user, 'type') === 'Bot' || readText(user, 'login').endsWith('[bot]');
const avatarOf = (user: unknown): string | null => readString(user, 'avatar_url') ?? readString(user, 'avatarUrl');

export function toAuthor(user: unknown): GitHubAuthorFields {
  return {
    authorLogin: readString(user, 'login') ?? 'unknown',
    authorAvatarUrl: avatarOf(user),
    authorIsBot: isBot(user),
  };
}

export function toAuthorAssociation(payload: unknown): AuthorAssociation | null {
  return oneOf(AUTHOR_ASSOCIATIONS, readString(payload, 'author_association'));
}

export function toStateReason(raw: string | null): IssueStateReason {
  return oneOf(ISSUE_STATE_REASONS, raw?.toLowerCase());
}

/** Older payloads hold bare names. */
export function toLabels(payload: unknown): GitHubLabel[] {
  const labels = mapUsable(readList(payload), (entry) => {
    const name = (readString(entry) ?? readText(entry, 'name')).trim();
    return name ? { name, color: readText(entry, 'color'), description: readString(entry, 'description') } : null;
  });
  return firstOfEach(labels, ({ name }) => name);
}

export function toBareLabel(entry: unknown): GitHubLabel | null {
  const name = readString(entry, 'name');
  return name ? { name, color: readText(entry, 'color') } : null;
}

export function toMilestone(payload: unknown): GitHubMilestone | null {
  const number = readId(payload, 'number');
  if (!number) return null;
  return {
    number,
    title: readString(payload, 'title') ?? `Milestone ${number}`,
    state: readText(payload, 'state').toLowerCase() === 'closed' ? 'closed' : 'open',
    description: readString(payload, 'description'),
    dueOn: readString(payload, 'due_on') ?? readString(payload, 'dueOn'),
  };
}

function toAssignee(user: unknown): GitHubAssignee | null {
  const login = readText(user, 'login').trim();
  return login
    ? { login, name: readText(user, 'name').trim() || null, avatarUrl: avatarOf(user), bot: isBot(user) }
    : null;
}

export function toAssignees(users: unknown): GitHubAssignee[] {
  return firstOfEach(mapUsable(readList(users), toAssignee), ({ login }) => login);
}

/** GitHub compares names without regard to case. */
function firstOfEach<Item>(items: Item[], nameOf: (item: Item) => string): Item[] {
  const seen = new Set<string>();
  return items.filter((item) => seen.size < seen.add(nameOf(item).toLowerCase()).size);
}

export function toReference(payload: unknown, target: RepositoryTarget): PullRequestReference {
  const number = readNumber(payload, 'number');
  return {
    number,
    url: webLinkOf(payload) ?? (number > 0 ? pullPermalink(target, number) : ''),
    title: readString(payload, 'title') ?? (number > 0 ? `Pull request #${number}` : ''),
  };
}

export function toIssueReference(payload: unknown, target: RepositoryTarget): IssueReference | null {
  const number = readId(payload, 'number');
  if (!number) return null;
  return {
    number,
    url: webLinkOf(payload) ?? issuePermalink(target, number),
    title: readString(payload, 'title') ?? `Issue #${number}`,
  };
}

/** In a REST payload `url` is the address in the API. */
function webLinkOf(payload: unknown): string | null {
  return readString(payload, readString(payload, '__typename') ? 'url' : 'html_url');
}

export function toFiles(payload: unknown): PullRequestFile[] {
  return mapUsable(readList(payload), (entry) => {
    const path = readString(entry, 'filename');
    if (!path) return null;
    return {
      path,
      status: readString(entry, 'status') ?? 'modified',
      additions: readNumber(entry, 'additions'),
      deletions: readNumber(entry, 'deletions'),
      patch: readString(entry, 'patch'),
    };
  });
}

type ItemFields = Omit<GitHubItemSummary, keyof IssueReference>;

function restItemFields(payload: unknown): ItemFields {
  return {
    ...toAuthor(readRecord(payload, 'user')),
    createdAt: readText(payload, 'created_at'),
    updatedAt: readText(payload, 'updated_at'),
    comments: readNumber(payload, 'comments'),
    labels: toLabels(readList(payload, 'labels')),
    assignees: toAssignees(readList(payload, 'assignees')),
    milestone: toMilestone(readRecord(payload, 'milestone')),
  };
}

function graphqlItemFields(node: unknown, comments: number): ItemFields {
  return {
    ...toAuthor(readRecord(node, 'author')),
    createdAt: readText(node, 'createdAt'),
    updatedAt: readText(node, 'updatedAt'),
    comments,
    labels: mapUsable(readList(node, 'labels', 'nodes'), toBareLabel),
    assignees: mapUsable(readList(node, 'assignees', 'nodes'), toAssignee),
    milestone: toMilestone(readRecord(node, 'milestone')),
  };
}

export function toSummary(payload: unknown, target: RepositoryTarget): PullRequestSummary | null {
  if (!readId(payload, 'number')) return null;
  const merged = readFlag(payload, 'merged') || readString(payload, 'merged_at') !== null;
  return {
    ...toReference(payload, target),
    ...restItemFields(payload),
    state: merged ? 'merged' : readString(payload, 'state') === 'closed' ? 'closed' : 'open',
    draft: readFlag(payload, 'draft'),
    headRef: readText(payload, 'head', 'ref'),
    baseRef: readText(payload, 'base', 'ref'),
    headRepository: readString(payload, 'head', 'repo', 'full_name'),
    baseRepository: readString(payload, 'base', 'repo', 'full_name'),
    mergeable: readBoolean(payload, 'mergeable'),
    mergeableState: readString(payload, 'mergeable_state') || null,
  };
}

export function toGraphqlSummary(node: unknown, target: RepositoryTarget): PullRequestSummary | null {
  if (readString(node, '__typename') !== 'PullRequest' || !readId(node, 'number')) return null;
  const checks = readChecksRollup(node);
  const mergeable = readString(node, 'mergeable');
  return {
    ...toReference(node, target),
    ...graphqlItemFields(node, readNumber(node, 'totalCommentsCount')),
    state: oneOf(['merged', 'closed'], readText(node, 'state').toLowerCase()) ?? 'open',
    draft: readFlag(node, 'isDraft'),
    headRef: readText(node, 'headRefName'),
    baseRef: readText(node, 'baseRefName'),
    headRepository: readString(node, 'headRepository', 'nameWithOwner'),
    baseRepository: readString(node, 'baseRepository', 'nameWithOwner'),
    ...(checks && { checks }),
    mergeable: mergeable === 'MERGEABLE' || (mergeable === 'CONFLICTING' ? false : null),
    mergeableState: readText(node, 'mergeStateStatus').toLowerCase() || null,
  };
}

export function toIssueSummary(payload: unknown, target: RepositoryTarget): IssueSummary | null {
  const reference = toIssueReference(payload, target);
  if (!reference) return null;
  return {
    ...reference,
    ...restItemFields(payload),
    state: readString(payload, 'state') === 'closed' ? 'closed' : 'open',
    stateReason: toStateReason(readString(payload, 'state_reason')),
    nodeId: readString(payload, 'node_id'),
  };
}

export function toGraphqlIssueSummary(node: unknown, target: RepositoryTarget): IssueSummary | null {
  const reference = readString(node, '__typename') === 'Issue' && toIssueReference(node, target);
  if (!reference) return null;
  return {
    ...reference,
    ...graphqlItemFields(node, readNumber(node, 'comments', 'totalCount')),
    state: readString(node, 'state') === 'CLOSED' ? 'closed' : 'open',
    stateReason: toStateReason(readString(node, 'stateReason')),
    nodeId: readString(node, 'id'),
  };
}

export function toComment(payload: unknown): ConversationComment | null {
  const id = readId(payload, 'id');
  if (!id) return null;
  return {
    id,
    ...toAuthor(readRecord(payload, 'user')),
    authorAssociation: toAuthorAssociation(payload),
    body: readText(payload, 'body'),
    createdAt: readText(payload, 'created_at'),
    updatedAt: readString(payload, 'updated_at'),
    nodeId: readString(payload, 'node_id'),
    url: readText(payload, 'html_url'),
  };
}
