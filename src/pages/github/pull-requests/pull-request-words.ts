/*
 * Puts the state of a pull request into the marks and words that the pages show. standingOf needs
 * only the summary that a list row has, while verdictsOf and mergeNote need the whole bundle, and
 * mergeNote builds on the verdicts. The functions are pure: they keep nothing and ask for nothing,
 * so they can run on every drawing.
 */
import type {
  PullRequestBundle,
  PullRequestCheck,
  PullRequestSummary,
} from '../../../lib/types/source-control/pull-request.ts';
import { count } from '../../ui/count.ts';
import type { ListItem } from '../../ui/patterns/list.tsx';
import type { MarkName } from '../../ui/mark.tsx';
import type { RepositoryProps } from '../github-repository.ts';

/** What every part of an open pull request draws from. */
export interface PullProps extends RepositoryProps {
  bundle: PullRequestBundle;
}

/**
 * Typed by the state, so the compiler asks for a mark when a state is added.
 */
export const CHECK_MARKS: Record<PullRequestCheck['state'], { name: MarkName; label: string }> = {
  pending: { name: 'run', label: 'Running' },
  success: { name: 'done', label: 'Passed' },
  failure: { name: 'fail', label: 'Failed' },
  skipped: { name: 'stop', label: 'Skipped' },
};

/**
 * The keys are plain strings, so the compiler does not notice a missing state: looking one up
 * gives undefined.
 */
export const REVIEW_DEEDS: Record<string, string> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'asked for changes',
  COMMENTED: 'commented',
  DISMISSED: 'left a review that was dismissed',
};

/** The one thing that matters most about it. */
export function standingOf({ state, draft, checks, mergeable }: PullRequestSummary): {
  mark: MarkName;
  words: string;
  tone?: ListItem['tone'];
} {
  // The order of these tests is the ranking, and the first hit wins. A closed pull request with a
  // failed check reads "closed", and a draft whose checks still run reads "draft".
  if (state !== 'open') return { mark: state === 'merged' ? 'done' : 'stop', words: state, tone: 'past' };
  if (checks?.state === 'failure') return { mark: 'fail', words: 'a check failed', tone: 'ended' };
  // Only a plain false counts. GitHub works out mergeability in the background, and an answer that
  // is not there yet must not read as a conflict.
  if (mergeable === false) return { mark: 'fail', words: 'has conflicts', tone: 'ended' };
  if (draft) return { mark: 'todo', words: 'draft', tone: 'past' };
  if (checks?.state === 'pending') return { mark: 'run', words: 'checks run' };
  // The list page compares with the words "open" and "checks passed" to leave them out of a row,
  // so a new wording has to change there too.
  return checks?.state === 'success' ? { mark: 'done', words: 'checks passed' } : { mark: 'review', words: 'open' };
}

/** By reviewer. A later comment doesn't take back an approval or a request for changes. */
export function verdictsOf({ reviews }: PullRequestBundle): Map<string, string> {
  const verdicts = new Map<string, string>();
  // Later entries overwrite earlier ones, so the reviews must run from oldest to newest. APPROVED
  // then COMMENTED stays APPROVED, COMMENTED then APPROVED becomes APPROVED, and CHANGES_REQUESTED
  // then APPROVED becomes APPROVED.
  for (const { authorLogin, state } of reviews)
    if (state !== 'COMMENTED' || !verdicts.has(authorLogin)) verdicts.set(authorLogin, state);
  return verdicts;
}

/** What speaks for and against merging it. */
export function mergeNote(bundle: PullRequestBundle): string {
  const { detail, checks, unread } = bundle;
  const verdicts = new Set(verdictsOf(bundle).values());
  // The names on the left match the states by position, so both must keep the same order.
  const [failed, running] = ['failure', 'pending'].map(
    (state) => checks.checks.filter((check) => check.state === state).length,
  );
  // One standing request for changes silences the approvals of others. Phrases that do not apply
  // are falsy values here and are filtered out below.
  const good = [
    verdicts.has('APPROVED') && !verdicts.has('CHANGES_REQUESTED') && 'approved',
    detail.mergeable && 'without conflicts',
  ];
  const bad = [
    verdicts.has('CHANGES_REQUESTED') && 'changes were asked for',
    failed && `${count(failed, 'check')} failed`,
    running && `${count(running, 'check still runs', 'checks still run')}`,
    unread?.includes('checks') && 'its checks could not be read',
    detail.mergeableState === 'blocked' && 'the rules of the branch hold it back',
    detail.mergeableState === 'behind' && `it is behind ${detail.baseRef}`,
  ];
  // Approved, mergeable and behind main gives "approved and without conflicts, but it is behind
  // main". The second filter drops an empty half, so no ", but " is left hanging when there is
  // only good or only bad to say.
  const sentence = [good, bad]
    .map((words) => words.filter(Boolean).join(' and '))
    .filter(Boolean)
    .join(', but ');
  return sentence
    ? `${sentence.charAt(0).toUpperCase()}${sentence.slice(1)}.`
    : 'GitHub is still looking for conflicts.';
}

/** Its branch lies in the repository itself. A fork's branch may have the name of another one here. */
export function isOwnBranch({ headRepository, baseRepository }: PullRequestSummary): boolean {
  // Without the first test, two missing names would count as the same repository.
  return Boolean(headRepository) && headRepository === baseRepository;
}
