/*
 * Checks that a draft survives being sent: outgoingMessage and asShown turn it into a stored
 * message, the turn reader makes a turn of that, and draftOf has to rebuild an equal draft from
 * the turn's ask.
 */
import { expect, test } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import type { Draft } from '../state/drafts.ts';
import { asShown, outgoingMessage } from '../state/outgoing-message.ts';
import { draftOf } from './draft-of.ts';
import { makeTurnReader } from './turns.ts';

const thread = { id: 'totals', projectId: 'ledger', title: 'Totals', assignmentId: 'plan' } as Thread;
const target = {
  selector: '#pay',
  url: 'http://localhost/',
  tag: 'button',
  text: 'Pay now',
  ancestors: ['main', 'form'],
};
const drafts: Draft[] = [
  {
    text: 'Look at @src/a.ts, @Rounding-errors and @task:t1',
    files: [{ path: '/tmp/a b.png', name: 'a b.png', mime: 'image/png' }],
    references: [
      { kind: 'thread', word: 'Rounding-errors', threadId: 'other', projectId: 'ledger', title: 'Rounding: errors' },
      { kind: 'file', word: 'src/a.ts', path: 'src/a.ts' },
      { kind: 'task', word: 'task:t1', assignmentId: 'plan', taskId: 't1' },
    ],
    answers: {
      messageId: 'said',
      speakerName: 'Ada',
      excerpt: 'Use a queue.',
      projectId: 'ledger',
      threadId: 'totals',
      title: 'Totals',
    },
  },
  {
    text: '',
    files: [],
    comments: [
      { id: 'c1', words: 'Larger', target: { ...target, html: '<button>\nPay now</button>' } },
      { id: 'c2', words: 'Away', target: { ...target, text: '', frame: 'ads', html: '<i>' }, file: 'screens/pay.html' },
    ],
  },
];

test.for(drafts)('a message that was sent can be taken up as it was written: $text', (draft) => {
  const message = outgoingMessage(draft, 'asked');
  const stored = { ...asShown(message, thread), projectReferences: message.details.projectReferences };
  const [turn] = makeTurnReader()([stored]);
  // toEqual passes over keys that are undefined, so the second draft, which has no `references` or
  // `answers`, still matches if they come back as undefined.
  expect(draftOf(turn!.ask!, thread)).toEqual(draft);
});
