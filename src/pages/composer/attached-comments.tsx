/*
 * Shows each comment as a chip with a number, the element's name and the words, or nothing when
 * there are none. A click on the words shows the element, and the cross removes the comment; both
 * go through the workspace's commenting object. The numbers are positions in the list, so removing
 * the first of three turns 2 and 3 into 1 and 2.
 */
import { X } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { commentingOf } from '../studio/commenting.ts';
import { nameOfElement, type ElementComment } from '../state/element-comments.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { dropSecondClick } from '../ui/second-click.ts';

/** The comments on elements that go with the message, under the numbers of their pins. */
export function AttachedComments({ thread, comments }: { thread: Thread; comments: readonly ElementComment[] }) {
  // Called before the check for an empty list, since a hook must not depend on a condition.
  const commenting = commentingOf(useWorkspace());
  return (
    comments.length > 0 && (
      <div className="files" onClickCapture={dropSecondClick}>
        {comments.map((comment, index) => (
          <span key={comment.id} className="file" title={comment.words}>
            <b className="fact">{index + 1}</b>
            <button
              type="button"
              className="quiet words"
              title="Show the element"
              onClick={() => commenting.show(thread, comment)}
            >
              <span className="cut">
                {nameOfElement(comment.target)}: {comment.words}
              </span>
            </button>
            <IconButton
              label={`Remove comment ${index + 1}`}
              icon={X}
              onClick={() => commenting.remove(thread, comment.id)}
            />
          </span>
        ))}
      </div>
    )
  );
}
