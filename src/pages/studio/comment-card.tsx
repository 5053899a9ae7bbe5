/*
 * Shows the form for a comment on a page element while one is open in this tab, drawn into the
 * document's body. The typed words live in the shared `open` store, not in the card: each
 * keystroke goes through `commenting.write` and comes back as a prop. Saving puts the comment into
 * the thread's draft and closes the card.
 */
import { useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { Thread } from '../../lib/types/thread.ts';
import { nameOfElement } from '../state/element-comments.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useReturningFocus } from '../ui/use-returning-focus.ts';
import { commentingOf, type OpenComment } from './commenting.ts';
import '../views/views.css';
import './studio.css';

const GAP = 8;
/**
 * Assumed for placing the card, which is never measured.
 */
const HEIGHT = 180;

export function CommentCard({ thread, tabId }: { thread: Thread; tabId: string }) {
  const commenting = commentingOf(useWorkspace());
  const open = useStore(commenting.open);
  // Another comment's id mounts a fresh card; picking another element for the same unsaved comment
  // keeps the id and so the card.
  return open?.tabId === tabId && <Card key={open.comment.id} thread={thread} open={open} />;
}

/** Beside the element that it is about. */
function Card({ thread, open: { comment, anchor, words } }: { thread: Thread; open: OpenComment }) {
  const commenting = commentingOf(useWorkspace());
  useReturningFocus();
  // Typing keeps the same `comment` object, so the focus effect doesn't run at each keystroke.
  const field = useRef<HTMLTextAreaElement>(null);
  // Each click on the page takes the keyboard there.
  useEffect(() => field.current?.focus(), [comment]);
  const below = anchor.y + anchor.height + GAP;
  // In a window 800 high, an element at y 600 with height 40 gives 648 + 180 = 828, so the card
  // goes above, at 412.
  const fitsBelow = below + HEIGHT < innerHeight;
  const place = {
    left: `clamp(${GAP}px, ${anchor.x}px, 100vw - var(--card-width) - ${GAP}px)`,
    top: fitsBelow ? below : Math.max(GAP, anchor.y - HEIGHT - GAP),
  };
  const save = (): void => {
    // Enter gets here even while the submit button is disabled, so blank words are stopped again.
    if (words.trim()) commenting.save(thread, { ...comment, words: words.trim() });
  };
  return createPortal(
    <form
      className="view-card element-comment"
      role="dialog"
      aria-label={`Comment on ${nameOfElement(comment.target)}`}
      style={place}
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
      onKeyDown={(event) => {
        if (event.key === 'Escape') {
          // Easily hit: what was written goes only by the button.
          if (words.trim() === comment.words) commenting.open.set(null);
        } else if (event.key === 'Enter' && !event.shiftKey && event.target === field.current) save();
        else return;
        // Reached by Escape, even when it leaves the card open, and by Enter in the field, which
        // then adds no line break. Shift+Enter and Enter on a button have returned before.
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <p className="fact cut">{nameOfElement(comment.target)}</p>
      <textarea
        ref={field}
        className="field"
        aria-label="Comment"
        placeholder="What should the agent change here?"
        maxLength={2_000}
        value={words}
        onChange={(event) => commenting.write(event.target.value)}
      />
      <div className="answers">
        <button type="submit" className="plain" disabled={!words.trim()}>
          {comment.words ? 'Change' : 'Add to the message'}
        </button>
        <button type="button" className="quiet" onClick={() => commenting.open.set(null)}>
          Cancel
        </button>
        {comment.words && (
          <button type="button" className="quiet" onClick={() => commenting.remove(thread, comment.id)}>
            Remove
          </button>
        )}
      </div>
    </form>,
    document.body,
  );
}
