/*
 * Draws the buttons that undo or redo a turn or one of its files, and the one that opens a file in
 * the editor. The two undo buttons choose their direction from what is already undone and hand
 * label and call to Turning, which finds out whether anything stands in the way. Action draws the
 * button itself for all of them. Undo buttons with the same `changes` are disabled together while
 * its `busy` is set.
 */
import { ExternalLink, Redo2, Undo2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Changes } from './changes.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { isSecondClick } from '../ui/second-click.ts';
import { isRunning, isWhollyUndone } from './change-names.ts';
import { isUndone } from './turn-parts.ts';

interface OfTurn {
  changes: Changes;
  turn: TurnCheckpointSummary;
  /** The name stands beside the sign. */
  worded?: boolean;
}

export function UndoTurn({ changes, turn, worded }: OfTurn) {
  // Only a turn with no file left standing offers to redo: with one of three files undone, the
  // button still says undo. Redoing names every path of the turn, while undoing goes through
  // askUndo.
  const undone = isWhollyUndone(turn);
  const run = () =>
    void (undone
      ? changes.redo(
          turn,
          turn.changes.map(({ path }) => path),
        )
      : changes.askUndo(turn));
  return (
    <Turning
      changes={changes}
      turn={turn}
      label={undone ? 'Redo this turn' : 'Undo this turn'}
      undone={undone}
      worded={worded}
      run={run}
    />
  );
}

export function UndoFile({ changes, turn, path, worded }: OfTurn & { path: string }) {
  // This looks at the one file alone, so it can offer to redo while the button of the whole turn
  // still offers to undo.
  const undone = isUndone(turn, path);
  const run = () => void (undone ? changes.redoFile(turn, path) : changes.undoFile(turn, path));
  return (
    <Turning
      changes={changes}
      turn={turn}
      label={undone ? 'Redo this file' : 'Undo this file'}
      undone={undone}
      worded={worded}
      run={run}
    />
  );
}

function Turning({
  changes,
  turn,
  label,
  undone,
  worded,
  run,
}: OfTurn & { label: string; undone: boolean; run: () => void }) {
  const busy = useStore(changes.busy);
  // Either the reason why nothing can be done, or false. A running turn is asked about first, as
  // it may have no changes yet and would otherwise be said to have kept nothing. One file with the
  // reason `gone` is enough for the hint about the folder.
  const hindrance = isRunning(turn)
    ? 'Possible when the turn has ended'
    : turn.changes.length === 0 &&
      (turn.notKept?.some(({ reason }) => reason === 'gone')
        ? 'Possible once the folder is found'
        : 'Nothing that this turn changed was kept');
  return (
    <Action label={label} title={hindrance || label} worded={worded} disabled={busy || Boolean(hindrance)} run={run}>
      {undone ? <Redo2 className="i" /> : <Undo2 className="i" />}
    </Action>
  );
}

export function OpenInEditor({ path, worded }: { path: string; worded?: boolean }) {
  const workspace = useWorkspace();
  return (
    <Action label="Open in editor" worded={worded} run={() => void workspace.openInEditor(path)}>
      <ExternalLink className="i" />
    </Action>
  );
}

function Action({
  label,
  title = label,
  worded,
  disabled,
  run,
  children,
}: {
  label: string;
  title?: string;
  worded: boolean | undefined;
  disabled?: boolean;
  run: () => void;
  children: ReactNode;
}) {
  // The label is the accessible name even where only the sign is drawn, and a hindrance replaces
  // it in the title alone.
  return (
    <button
      type="button"
      className={worded ? 'quiet' : 'icon'}
      aria-label={label}
      title={title}
      disabled={disabled}
      // By the second half of a double click it may say the opposite.
      onClick={(event) => !isSecondClick(event) && run()}
    >
      {children}
      {worded && label}
    </button>
  );
}
