import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { UndoTurn } from './change-actions.tsx';
import { isWhollyUndone } from './change-names.ts';
import type { Changes } from './changes.ts';

/** Where a message is written anew: what becomes of the files that were changed for it. */
export function KeptChanges({ changes, messageId }: { changes: Changes; messageId: string }) {
  const { navigation } = useWorkspace();
  const turn = useSelected(changes.turns, (turns) => turns?.find((each) => each.sourceMessageId === messageId));
  if (!turn || isWhollyUndone(turn)) return null;
  const ask = () => {
    changes.choose(turn.id);
    navigation.openDock('changes');
  };
  return (
    <p className="fact replaces">
      <span className="cut">
        {turn.changes.length === 1
          ? 'The file that was changed for it stays as it is.'
          : `The ${turn.changes.length} files that were changed for it stay as they are.`}
      </span>
      <span onClickCapture={ask}>
        <UndoTurn changes={changes} turn={turn} worded />
      </span>
    </p>
  );
}
