/*
 * Shows the text that was saved elsewhere, with a button for each choice, as long as
 * unsaved.isOutrun holds, and draws nothing otherwise.
 */
import { StateLine } from './state-line.tsx';
import type { UnsavedContent } from './use-unsaved.ts';

/** Asks which of two texts stays, where somebody else saved one while this one was written. */
export function OutrunLine({
  unsaved,
  theirs,
}: {
  /**
   * Only null is ever passed to change, and narrowing it to that lets drafts of different content
   * types be handed in.
   */
  unsaved: Pick<UnsavedContent<unknown>, 'isOutrun' | 'keepMine'> & { change: (next: null) => void };
  theirs: string;
}) {
  return (
    unsaved.isOutrun && (
      <>
        <StateLine
          mark="review"
          action={
            <>
              <button type="button" className="quiet" onClick={() => unsaved.change(null)}>
                Take theirs
              </button>
              <button type="button" className="plain" onClick={unsaved.keepMine}>
                Keep mine
              </button>
            </>
          }
        >
          This was changed elsewhere since you began. It reads now:
        </StateLine>
        <pre className="theirs">{theirs || 'Nothing'}</pre>
      </>
    )
  );
}
