import type { GitInvocation, RemoteIssueKind } from '../../lib/types/source-control/git.ts';
import { type Notice, sentenceOf } from '../state/notices.ts';
import type { Checkout, GitDialog } from './checkout.ts';

type Step = { message: string; dialog?: [label: string, dialog: GitDialog] };

const CREDENTIALS: Step['dialog'] = ['Credentials', { kind: 'credentials' }];
const NEXT_STEPS: Partial<Record<RemoteIssueKind, Step>> = {
  offline: { message: 'The remote cannot be reached. Check the connection and try again.' },
  authentication: {
    message: 'The remote did not accept the sign-in. Check your SSH key, or store a valid token.',
    dialog: CREDENTIALS,
  },
  permission: {
    message: 'The remote refused this. Check your rights there, and the rules of the branch.',
    dialog: CREDENTIALS,
  },
  'not-found': {
    message: 'The remote has no such repository or branch. Check its address.',
    dialog: ['Remotes', { kind: 'remotes' }],
  },
  rewritten: {
    message:
      'The remote still has commits that were rewritten or taken back here, and a pull brings them back. Push from a new branch, or replace them there with a force push in a terminal.',
    dialog: ['New branch', { kind: 'branch' }],
  },
  rejected: {
    message: 'The remote has commits that this branch lacks. Pull them first.',
    dialog: ['Pull', { kind: 'diverged', thenPush: true }],
  },
  'no-upstream': { message: 'This branch is on no remote yet. Push it first.' },
};
const NO_IDENTITY: Step = {
  message: 'Git needs your name and address for a commit.',
  dialog: ['Identity', { kind: 'identity' }],
};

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

function stepAfter(error: unknown): Step | undefined {
  if (sentenceOf(error).includes('Please tell me who you are')) return NO_IDENTITY;
  return error instanceof GitFailure ? NEXT_STEPS[error.kind] : undefined;
}

/** Where there is room for one sentence. */
export const failureSentence = (error: unknown): string => stepAfter(error)?.message ?? sentenceOf(error);

/** The next step where one is known, and git's own words unless they say no more. */
export function failureNotice(checkout: Checkout, what: string, error: unknown): Omit<Notice, 'id' | 'kind'> {
  const words = sentenceOf(error);
  const step = stepAfter(error);
  if (step) {
    const { message, dialog } = step;
    return {
      message,
      ...(step !== NO_IDENTITY && { details: words }),
      ...(dialog && { action: { label: dialog[0], run: () => checkout.bringUp(dialog[1]) } }),
    };
  }
  const isSentence = /^[A-Z].*$/.test(words);
  return isSentence ? { message: words } : { message: `${what} failed.`, details: words };
}
