/*
 * Says, where a message is written anew, how many files changed since then stay as they are, and
 * offers to undo or show them. Only paths not yet undone count, and without any the component
 * draws nothing.
 */
import { useSelected, useStore } from '../state/store.ts';
import type { OpenThread } from '../state/open-thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { UndoTurn } from './change-actions.tsx';
import { isUndone } from './turn-parts.ts';

/** Where a message is written anew: what becomes of the files that were changed for it, and for those that go with it. */
export function KeptChanges({
  open: { changes, conversation },
  messageId,
}: {
  open: Pick<OpenThread, 'changes' | 'conversation'>;
  messageId: string;
}) {
  const { navigation } = useWorkspace();
  // A message that is not found gives Infinity, so no completed turn gets in by its time, only by
  // its message.
  const since = useSelected(
    conversation.shown,
    ({ messages }) => messages.find(({ id }) => id === messageId)?.createdAt ?? Infinity,
  );
  // A turn without `completedAt` counts as ending at Infinity and is therefore included.
  const standing = (useStore(changes.turns) ?? [])
    .filter((turn) => turn.sourceMessageId === messageId || (turn.completedAt ?? Infinity) >= since)
    .map((turn) => ({ turn, paths: turn.changes.map(({ path }) => path).filter((path) => !isUndone(turn, path)) }))
    .filter(({ paths }) => paths.length > 0);
  const newest = standing[0]?.turn;
  if (!newest) return null;
  // A file changed by two turns counts once: a, b and b, c make 3.
  const { size } = new Set(standing.flatMap(({ paths }) => paths));
  // Around `UndoTurn` this runs in the capture phase, before the button's own click handler.
  const show = () => {
    changes.choose(newest.id);
    navigation.openDock('changes');
  };
  return (
    <p className="fact replaces">
      <span className="cut">
        {size === 1
          ? 'The file that was changed since stays as it is.'
          : `The ${size} files that were changed since stay as they are.`}
      </span>
      {standing.length === 1 ? (
        <span onClickCapture={show}>
          <UndoTurn changes={changes} turn={newest} worded />
        </span>
      ) : (
        <button type="button" className="quiet" onClick={show}>
          Show the changes
        </button>
      )}
    </p>
  );
}
