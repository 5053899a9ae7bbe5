/*
 * Checks two answers for each thread in one table: what it needs from the user, and whether it
 * counts as unseen. Both are compared together because they can differ: a failed worker calls for
 * a word to go on, yet is no unseen news for the user.
 */
import { expect, test } from 'vitest';
import { APP_CLOSED_QUESTION_MESSAGE } from '../types/checkpoint.ts';
import type { Thread } from '../types/thread.ts';
import { isUnseen, needOf } from './thread-needs.ts';

const LEAD = { assignmentRole: 'coordinator', assignmentId: 'a' } as const;
const WORKER = { assignmentRole: 'worker', assignmentId: 'a', coordinatorThreadId: 'lead' } as const;
/**
 * Without an assignment role, it is this exact error text that lets an interrupted thread ask to
 * be resumed while it is unread.
 */
const CLOSED = { status: 'interrupted', lastError: APP_CLOSED_QUESTION_MESSAGE } as const;
/**
 * That the time is set is what counts, not its value: the thread then no longer counts as cut
 * short.
 */
const BY_HAND = { settings: { stoppedByUserAt: 1 } };

// A row that leaves out the need expects undefined, and one that leaves out the last value expects
// the thread not to be unseen.
test.each<[string, Partial<Thread>, need?: string, unseen?: boolean]>([
  ['a question', { status: 'awaiting_approval' }, 'answer', true],
  ['a question of a worker', { ...WORKER, status: 'awaiting_approval' }, 'answer'],
  ['a document or a report', { status: 'spec', read: true }, 'review'],
  ['an Assignment whose lead broke off', { ...LEAD, status: 'interrupted', read: true }, 'resume'],
  ['an Assignment that the user stopped', { ...LEAD, ...BY_HAND, status: 'interrupted', read: true }],
  ['an Assignment that nobody goes on with', { ...LEAD, status: 'completed', waitsFor: 'user' }, 'resume', true],
  ['a failed worker', { ...WORKER, status: 'failed' }, 'resume'],
  ['a failed worker that was looked at', { ...WORKER, status: 'failed', read: true }],
  ['a question that the app was closed over', { ...CLOSED, read: false }, 'resume'],
  ['a question that the app was closed over, once marked as read', { ...CLOSED, read: true }],
  ['a thread that failed', { status: 'failed' }, 'look', true],
  ['a thread that failed, once looked at', { status: 'failed', read: true }],
  ['a thread that is done', { status: 'completed' }, undefined, true],
  ['a thread whose helpers are at work', { status: 'completed', waitsFor: 'agents' }],
  ['a thread at work', { status: 'executing' }],
])('%s', (_name, thread, need, unseen = false) => {
  // Threads are unread unless the row says otherwise. The cast allows rows to give only the fields
  // that the rules look at.
  const whole = { read: false, ...thread } as Thread;
  expect([needOf(whole), isUnseen(whole)]).toEqual([need, unseen]);
});
