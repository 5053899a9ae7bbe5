import { X } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { commentingOf } from '../studio/commenting.ts';
import { nameOfElement, type ElementComment } from '../state/element-comments.ts';
import { useWorkspace } from '../state/workspace.ts';

/** The comments on elements that go with the message, under the numbers of their pins. */
export function AttachedComments({ thread, comments }: { thread: Thread; comments: readonly ElementComment[] }) {
  const commenting = commentingOf(useWorkspace());
  return (
    comments.length > 0 && (
      <div className="files">
        {comments.map((comment, index) => (
          <span key={comment.id} className="file" title={comment.words}>
            <b className="fact">{index + 1}</b>
            <button
              type="button"
              className="quiet cut"
              title="Show the element"
              onClick={() => commenting.show(thread, comment)}
            >
              {nameOfElement(comment.target)}: {comment.words}
            </button>
            <button
              type="button"
              className="icon"
              aria-label={`Remove comment ${index + 1}`}
              onClick={() => commenting.remove(thread, comment.id)}
            >
              <X className="i" />
            </button>
          </span>
        ))}
      </div>
    )
  );
}
