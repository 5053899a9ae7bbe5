/*
 * Turns a failed git operation into something that the reader can act on. An outcome that failed
 * is thrown with its kind by valueOf. From such an error a next step is sought by git's words,
 * then by the changes that are in the way, and last by the kind. The step becomes a notice with up
 * to two actions, or a single sentence where there is no room for more, and without a step the
 * words of the error remain.
 */
import type { GitFileChange, GitInvocation, RemoteIssueKind } from '../../lib/types/source-control/git.ts';
import { isAnswerLost, isInDoubt } from '../../lib/vantles/lost-answer.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { FailureWithStep, type Notice, sentenceOf } from '../state/notices.ts';
import type { Checkout, GitDialog } from './checkout.ts';

/**
 * The label of an action, and what the checkout brings up for it.
 */
type Way = [label: string, to: GitDialog | 'commit'];
/** Without git's words where it says all that they do. */
type Step = { message: string; ways?: Way[]; saysAll?: true };

const CREDENTIALS: Way = ['Credentials', { kind: 'credentials' }];
/**
 * The most general advice, asked for last. A kind that is absent here gives no step.
 */
const NEXT_STEPS: Partial<Record<RemoteIssueKind, Step>> = {
  offline: { message: 'The remote cannot be reached. Check the connection and try again.' },
  authentication: {
    message: 'The remote did not accept the sign-in. Check your SSH key, or store a valid token.',
    ways: [CREDENTIALS],
  },
  permission: {
    message: 'The remote refused this. Check your rights there, and the rules of the branch.',
    ways: [CREDENTIALS],
  },
  'not-found': {
    message: 'The remote has no such repository or branch. Check its address.',
    ways: [['Remotes', { kind: 'remotes' }]],
  },
  rewritten: {
    message:
      'The remote still has commits that were rewritten or taken back here, and a pull brings them back. Push from a new branch, or replace them there with a force push in a terminal.',
    ways: [['New branch', { kind: 'branch' }]],
    saysAll: true,
  },
  rejected: {
    message: 'The remote has commits that this branch lacks. Pull them first.',
    ways: [['Pull', { kind: 'diverged', thenPush: true }]],
  },
  'no-upstream': { message: 'This branch follows none on a remote yet. Push it first.' },
};
/** What no kind of failure stands for, by git's words. */
const KNOWN_WORDS: readonly (readonly [RegExp, Step])[] = [
  [
    /Please tell me who you are/,
    {
      message: 'Git needs your name and address for a commit.',
      ways: [['Identity', { kind: 'identity' }]],
      saysAll: true,
    },
  ],
  [
    /no such ref was fetched/,
    {
      message: 'The remote no longer has this branch. Push it to publish it anew, or switch to another one.',
      saysAll: true,
    },
  ],
  [
    /index\.lock': File exists|Another git process holds /,
    {
      message:
        'Another git command is at work in this repository. Try again when it is done. If it was broken off, delete the index.lock that it left.',
    },
  ],
  [
    /^error: Entry '.+' not uptodate\. Cannot merge\.$/m,
    {
      message:
        'A file that is staged was changed since, which would be lost. Unstage it to keep it, or discard the change.',
    },
  ],
  [
    /\(stale info\)$/m,
    {
      message:
        'The branch has changed there since the last fetch, so it was not deleted. Fetch, then look at it again.',
      saysAll: true,
    },
  ],
  [
    /^git commit ended with exit code 1$/,
    { message: 'A hook of this repository refused the commit and gave no reason.', saysAll: true },
  ],
];
const COMMIT: Way = ['Commit', 'commit'];
/**
 * Finds git's heading together with the indented paths below it. The first group tells changed
 * files from untracked ones, the second is the list. One message can hold both lists, which is why
 * the pattern is global and read with matchAll.
 */
const IN_THE_WAY =
  /(local changes to|untracked working tree) .*would be overwritten by .*:\n((?:[\t ]+\S.*(?:\n|$))+)/g;
/**
 * These words name no files, so the paths have to come from the list of changes.
 */
const NEEDS_NO_CHANGES = /cannot .*rebase: (?:You have unstaged|Your index contains uncommitted) changes/;

/** As git says it, and as a Vantle does. */
const NO_REPOSITORY = /not a git repository \(or any|not a Git repository yet/;
export const isNoRepository = (failure: string): boolean => NO_REPOSITORY.test(failure);

/**
 * Carries the kind along to where the next step is chosen. Other errors are judged by their words
 * alone.
 */
class GitFailure extends Error {
  readonly kind: RemoteIssueKind;

  constructor(message: string, kind: RemoteIssueKind) {
    super(message);
    this.kind = kind;
  }
}

/** What the operation answered; fails as it did. */
export function valueOf<Value>(outcome: GitInvocation<Value>): Value {
  if (outcome.ok) return outcome.value;
  throw new GitFailure(outcome.error, outcome.kind);
}

/**
 * The more exact answer wins: 'no such ref was fetched' gets its own advice whatever the kind is.
 * When no changes are passed, as by failureSentence, a rebase refused for them has no files to
 * name and falls through to the kind.
 */
function stepAfter(error: unknown, changed: readonly GitFileChange[] = []): Step | undefined {
  const words = sentenceOf(error);
  return (
    KNOWN_WORDS.find(([known]) => known.test(words))?.[1] ??
    stepPastChanges(words, changed) ??
    (error instanceof GitFailure ? NEXT_STEPS[error.kind] : undefined)
  );
}

/** Git writes over no work that is in no commit, and a rebase begins only without any. */
function stepPastChanges(words: string, changed: readonly GitFileChange[]): Step | undefined {
  // A list such as '\ta.ts\n\tb.ts\n' is trimmed and split into 'a.ts' and 'b.ts', without the
  // indents.
  const named = [...words.matchAll(IN_THE_WAY)].map(([, kind, list = '']) => ({
    isTracked: kind === 'local changes to',
    paths: list.trim().split(/\s*\n\s*/),
  }));
  // For a refused rebase each change that git already tracks is named. Untracked files are left
  // out, as they are not what it complains of.
  const tracked = NEEDS_NO_CHANGES.test(words)
    ? changed.flatMap(({ status, path }) => (status === 'untracked' ? [] : [path]))
    : named.flatMap(({ isTracked, paths }) => (isTracked ? paths : []));
  const untracked = named.flatMap(({ isTracked, paths }) => (isTracked ? [] : paths));
  // Tracked changes go first: if both sorts are in the way, only these are told of. A path can
  // turn up more than once, so the Set names it a single time.
  if (tracked.length > 0) {
    return {
      message: `Changes that are in no commit are in the way: ${someOf([...new Set(tracked)])}. Commit them, or put them aside in a stash.`,
      ways: [COMMIT, ['Stash', { kind: 'stash' }]],
      saysAll: true,
    };
  }
  // Lets stepAfter go on to the kind of the failure.
  if (untracked.length === 0) return undefined;
  return {
    message: `Files that git does not know yet are in the way: ${someOf(untracked)}. Commit them, or move them elsewhere.`,
    ways: [COMMIT],
    saysAll: true,
  };
}

/** Where there is room for one sentence. */
export const failureSentence = (error: unknown): string => stepAfter(error)?.message ?? sentenceOf(error);

/** The next step where one is known, and git's own words unless they say no more. */
export function failureNotice(checkout: Checkout, what: string, error: unknown): Omit<Notice, 'id' | 'kind'> {
  const words = sentenceOf(error);
  // An error that brings its own action needs no step sought by its words.
  if (error instanceof FailureWithStep) return { message: words, action: error.action };
  // There may be no snapshot yet. The changes then count as none, and the step is found without
  // them.
  const step = stepAfter(error, checkout.snapshot?.status.changes);
  if (step) {
    const { message, ways = [], saysAll } = step;
    // A notice takes two actions, so a third way in a step would not be shown.
    const [action, also] = ways.map(([label, to]) => ({ label, run: () => checkout.bringUp(to) }));
    return {
      message,
      ...(!saysAll && { details: words }),
      ...(action && { action }),
      ...(also && { also }),
    };
  }
  // Much may have happened since it was begun.
  if (isAnswerLost(words) || isInDoubt(error)) return { message: `${what}: ${words.replace('The', 'the')}` };
  // Without flags, the dot stops at a line end, so only a single line that begins with a capital
  // passes. 'Nothing to commit.' is shown as it is, while 'fatal: bad object' becomes the details
  // under a message such as 'Fetching failed.'
  const isSentence = /^[A-Z].*$/.test(words);
  return isSentence ? { message: words } : { message: `${what} failed.`, details: words };
}
