/*
 * Shows above a thread the follow-ups that are planned for it, with buttons to hold, resume or
 * cancel each. The list is shared by all threads and comes from the unattended state; this view
 * filters it and hands every change back there, keeping no copy of its own.
 */
import { useEffect } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { dayAndTime } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { unattendedOf } from './unattended.ts';
import { dropSecondClick } from '../ui/second-click.ts';

/** When the thread goes on by itself, and why. */
export function FollowUpOffers({ thread }: { thread: Thread }) {
  const unattended = unattendedOf(useWorkspace());
  // The state object is the only dependency, so going to another thread does not load again by
  // itself.
  useEffect(() => unattended.load(), [unattended]);
  const followUps = useStore(unattended.followUps).filter(({ threadId }) => threadId === thread.id);
  // The hook has to be called on every render, so null stands for "no clock needed": without
  // follow-ups no timer runs.
  const now = useNow(followUps.length > 0 ? 60_000 : null);
  return followUps.map((followUp) => (
    <div key={followUp.id} className="offer" role="group" aria-label="Follow-up" onClickCapture={dropSecondClick}>
      <Mark name={followUp.paused ? 'stop' : 'pause'} label={followUp.paused ? 'Held back' : 'Goes on by itself'} />
      <span className="verb">{followUp.paused ? 'Held' : 'Goes on'}</span>
      <span className="cut" title={followUp.note}>
        {followUp.heldFor ? `${followUp.heldFor}: ${followUp.note}` : followUp.note}
      </span>
      <span className="fact">{dayAndTime(followUp.dueAt, now)}</span>
      <button
        type="button"
        className="quiet"
        onClick={() => void unattended.changeFollowUp(followUp, followUp.paused ? 'resume' : 'pause')}
      >
        {followUp.paused ? 'Resume' : 'Pause'}
      </button>
      <button type="button" className="quiet" onClick={() => void unattended.changeFollowUp(followUp, 'cancel')}>
        Cancel
      </button>
    </div>
  ));
}
