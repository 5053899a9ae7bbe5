/*
 * Collects what ran on the last commit of a pull request from GitHub's GraphQL rollup and reduces
 * GitHub's many state words to a few. Check runs and commit statuses arrive as one mixed list,
 * which a single mapper brings into a common shape. The overall state goes through the same word
 * mapping as the single checks, and its reader is exported along with the selection that it needs.
 */
import type { PullRequestTarget } from '../../../lib/types/source-control/github.ts';
import type {
  ChecksState,
  PullRequestCheck,
  PullRequestChecks,
} from '../../../lib/types/source-control/pull-request.ts';
import type { GitHubProviderApiCore } from './api-core.ts';
import { mapUsable, readFlag, readList, readRecord, readString, readText } from '../../../lib/formats/payload.ts';
import { jobIdFromUrls, workflowRunIdFromUrls } from './workflow-mappers.ts';

/** What `readChecksRollup` reads of a pull request. */
export const ROLLUP_SELECTION = 'commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }';

/**
 * Each fragment names its own fields: what a CheckRun calls `name` and `detailsUrl` is `context`
 * and `targetUrl` in a StatusContext.
 */
const CHECKS_QUERY = `query PullRequestChecks($owner: String!, $name: String!, $number: Int!, $after: String) {
  repository(owner: $owner, name: $name) { pullRequest(number: $number) { commits(last: 1) { nodes { commit {
    statusCheckRollup { state contexts(first: 100, after: $after) { pageInfo { hasNextPage endCursor } nodes {
      ... on CheckRun { name title conclusion startedAt completedAt detailsUrl }
      ... on StatusContext { context description state targetUrl }
    } } }
  } } } } }
}`;

export class GitHubProviderChecks {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  /** The check runs and the commit statuses of its last commit. */
  async getPullRequestChecks({ owner, repo, pullNumber }: PullRequestTarget): Promise<PullRequestChecks> {
    const checks: PullRequestCheck[] = [];
    // The first request has no cursor, and each further one goes on from the last: 101 checks take
    // two requests.
    for (let after: string | null = null; ;) {
      const data = await this.#api.runGraphql(CHECKS_QUERY, { owner, name: repo, number: pullNumber, after });
      const pull = readRecord(data, 'repository', 'pullRequest');
      const contexts = readRecord(rollupOf(pull), 'contexts');
      checks.push(...mapUsable(readList(contexts, 'nodes'), toCheck));
      // A next page without a cursor ends the loop too, since null as `after` would start again at
      // the first page.
      after = readFlag(contexts, 'pageInfo', 'hasNextPage') ? readString(contexts, 'pageInfo', 'endCursor') : null;
      if (after === null) return { state: readChecksRollup(pull)?.state ?? 'none', checks };
    }
  }
}

/** Nothing in a repository without checks. */
export function readChecksRollup(pull: unknown): { state: ChecksState } | undefined {
  const rollup = rollupOf(pull);
  if (!rollup) return undefined;
  const state = checkState(readString(rollup, 'state'));
  // `skipped` has a meaning for a single check only; for the whole it counts as no checks.
  return { state: state === 'skipped' ? 'none' : state };
}

function rollupOf(pull: unknown): unknown {
  return readRecord(readList(pull, 'commits', 'nodes').at(-1), 'commit', 'statusCheckRollup');
}

function toCheck(node: unknown): PullRequestCheck | null {
  const name = readString(node, 'name') ?? readString(node, 'context');
  if (!name) return null;
  const url = readString(node, 'detailsUrl') ?? readString(node, 'targetUrl');
  const runId = workflowRunIdFromUrls(url);
  // A StatusContext has no `conclusion`, so its `state` is taken; a check run still going has
  // neither, which gives `pending`.
  return {
    name,
    state: checkState(readString(node, 'conclusion') ?? readString(node, 'state')),
    description: readString(node, 'title') ?? readText(node, 'description'),
    url,
    startedAt: readString(node, 'startedAt'),
    completedAt: readString(node, 'completedAt'),
    runId,
    // Other services have jobs in their addresses too.
    jobId: runId && jobIdFromUrls(url),
  };
}

/** A check run has no conclusion until it is over. */
function checkState(word: string | null): PullRequestCheck['state'] {
  if (word === null || word === 'PENDING' || word === 'EXPECTED') return 'pending';
  if (word === 'SKIPPED' || word === 'NEUTRAL') return 'skipped';
  // Whatever is not named above is a failure: FAILURE and ERROR, but also CANCELLED, TIMED_OUT or
  // a word that is new here.
  return word === 'SUCCESS' ? 'success' : 'failure';
}
