/*
 * Maps the state of a thread to the mark, short fact and tone that its line shows. It reads no
 * clock and no store: the caller passes the waiting cards, the time, the pause and whether
 * something ran out, so the same input gives the same relative times. The status picks the branch,
 * and within some branches having been read turns a calling tone into a past one.
 */
import { brokeOff, isUnseen, undoneBy } from '../../lib/workspace/thread-needs.ts';
import type { WaitingCard } from '../state/cards.ts';
import type { Pause } from '../state/pauses.ts';
import type { ShownThread } from '../state/threads.ts';
import { markOfCard, waitingSince } from '../state/waiting.ts';
import type { MarkName } from '../ui/mark.tsx';
import { atTime, moment, wait } from '../ui/times.ts';

/** How a thread looks in a list: its mark, one fact, and whether it calls, is new, has ended or lies behind. */
export interface ThreadFace {
  mark: MarkName;
  fact: string;
  tone: '' | 'wants' | 'fresh' | 'ended' | 'past';
}

/**
 * The switch has no default, so under strict checks a status added to the type without a case here
 * fails to compile.
 */
export function faceOf(
  thread: ShownThread,
  cards: readonly WaitingCard[],
  now: number,
  pause?: Pause,
  hasRanOut = false,
): ThreadFace {
  switch (thread.status) {
    case 'awaiting_approval':
      // The first card alone decides the mark, while the waiting time is worked out from all of
      // them.
      return { mark: markOfCard(cards[0]), fact: wait(now - waitingSince(thread, cards)), tone: 'wants' };
    case 'executing':
      return { mark: 'run', fact: wait(now - thread.statusAt), tone: '' };
    case 'planning':
      return { mark: 'plan', fact: wait(now - thread.statusAt), tone: '' };
    case 'working-paused':
      // An end that is absent or already past gives plain “Paused”, so the line does not promise a
      // time that is gone.
      return { mark: 'pause', fact: pause?.until && pause.until > now ? until(pause.until, now) : 'Paused', tone: '' };
    case 'spec':
      return { mark: 'review', fact: 'Review', tone: 'ended' };
    case 'failed':
      return { mark: 'fail', fact: 'Failed', tone: thread.read ? 'past' : 'ended' };
    case 'interrupted':
      // Once read, or when it did not break off, an interrupted thread shows its last activity
      // instead.
      return brokeOff(thread) && !thread.read
        ? { mark: 'stop', fact: 'Broke off', tone: 'ended' }
        : { mark: 'stop', fact: moment(thread.lastActivity, now), tone: 'past' };
    // The order ranks what calls for the reader: something that ran out, then waiting for the
    // user, then undone work, then merely unseen. The first that holds wins, so a thread that
    // waits for the user does not look merely new.
    case 'completed':
      // Something was decided there without the person, who has not looked at it yet.
      if (hasRanOut) return { mark: 'stop', fact: 'Ran out', tone: 'ended' };
      if (thread.waitsFor === 'user') return { mark: 'stop', fact: moment(thread.lastActivity, now), tone: 'ended' };
      if (undoneBy(thread))
        return { mark: 'review', fact: moment(thread.lastActivity, now), tone: thread.read ? 'past' : 'ended' };
      return isUnseen(thread)
        ? { mark: 'fresh', fact: moment(thread.lastActivity, now), tone: 'fresh' }
        : { mark: 'done', fact: moment(thread.lastActivity, now), tone: 'past' };
    case 'created':
      return { mark: 'todo', fact: thread.draftJson || thread.drafting ? 'Draft' : '', tone: 'past' };
  }
}

/**
 * Where the moment reads just like the bare time of day it follows “at”; any other wording follows
 * “till”.
 */
function until(time: number, now: number): string {
  const day = moment(time, now);
  return day === atTime(time) ? `at ${day}` : `till ${day}`;
}
