/*
 * Lays out the changes of the open thread on a page of their own, with turns and files in a pane
 * and the chosen file's diff beside it. ChangesWide asks once what is shown and gives the same
 * turn and path to the pane, the head and the diff, so they can't disagree. Choices go the other
 * way: rows and buttons call `changes`, and the page follows what useChanges then returns.
 */
import { useDiffLayout } from '../diff/use-diff-layout.tsx';
import { totalOf, type Changes } from './changes.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Delta } from '../ui/delta.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useWhen } from '../ui/use-now.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { OpenInEditor, UndoFile, UndoTurn } from './change-actions.tsx';
import { isWhollyUndone, stateOf } from './change-names.ts';
import { FileHead } from '../files/file-head.tsx';
import { ChangedFiles } from './changed-files.tsx';
import { UnreadChanges } from './unread-changes.tsx';
import { FileDiff } from './file-diff.tsx';
import { UndoBar } from './undo-bar.tsx';
import { useChanges, type ShownChanges } from './use-changes.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { useCurrentThread } from '../conversation/use-current-thread.ts';

/** The changes with room to read them: all turns and files at the left, a file's text before and after beside them. */
export function ChangesPage() {
  // Nothing may be open yet; then the page has its frame and a way back, but no content.
  const changes = useStore(useWorkspace().open)?.changes;
  return (
    <Page title={useCurrentThread()?.title ?? ''} back>
      {changes && <ChangesWide changes={changes} />}
    </Page>
  );
}

function ChangesWide({ changes }: { changes: Changes }) {
  // The hook gives both the layout and the control that switches it: the control goes among the
  // actions, the value to the diff.
  const [layout, layoutChoice] = useDiffLayout();
  const shown = useChanges(changes);
  const { turn, path } = shown;
  // A turn can be shown without a path. Its undo button is there then, but the head and the diff
  // wait for a file.
  return (
    <Frame
      actions={
        <>
          {turn && <UndoTurn changes={changes} turn={turn} worded />}
          {layoutChoice}
        </>
      }
      pane={<Pane changes={changes} shown={shown} />}
      paneLabel="Turns and files"
    >
      {turn && path !== undefined && (
        <>
          <FileHead path={path}>
            <FileDelta turn={turn} path={path} />
            <span className="push" />
            <span className="fact">
              {turn.changes.findIndex((change) => change.path === path) + 1} of {turn.changes.length}
            </span>
            <UndoFile changes={changes} turn={turn} path={path} worded />
            <OpenInEditor path={path} worded />
          </FileHead>
          <FileDiff changes={changes} turn={turn} path={path} layout={layout} />
        </>
      )}
      <UndoBar changes={changes} />
    </Frame>
  );
}

function Pane({ changes, shown: { turns, turn, path } }: { changes: Changes; shown: ShownChanges }) {
  // The unfiltered answer of the store is needed here to tell turns that are not read yet from a
  // thread without any.
  const all = useStore(changes.turns);
  const when = useWhen();
  // This must come before the check for a turn, or the page would claim that nothing was changed
  // while that is still unknown.
  if (!all) return <UnreadChanges changes={changes} />;
  if (!turn) return <StateLine mark="todo">No turn of this thread has changed a file yet.</StateLine>;
  // The turns are listed in reverse on a copy, so the shared array stays as it is. The current one
  // is found by identity, which means `turn` has to be one of the objects in `turns`. The key on
  // the file list makes it start afresh for another turn, without the scroll position of the last.
  return (
    <>
      <h2>Turns</h2>
      <div className="scroll turns" onKeyDown={moveThroughItems}>
        {turns?.toReversed().map((each) => (
          <button
            key={each.id}
            type="button"
            className="item past"
            aria-current={each === turn || undefined}
            tabIndex={each === turn ? 0 : -1}
            title={each.label}
            onClick={() => changes.choose(each.id)}
          >
            <span className="fact">{when(each.createdAt)}</span>
            <span className="name">{each.label || stateOf(each)}</span>
            {isWhollyUndone(each) && <span className="fact">undone</span>}
          </button>
        ))}
      </div>
      <h2>
        Files
        <span className="push" />
        <Delta {...totalOf(turn.changes)} />
      </h2>
      <ChangedFiles key={turn.id} changes={changes} turn={turn} path={path} grouped />
    </>
  );
}

/**
 * Uses the same sum as the total above the file list, for one file. A path that the turn doesn't
 * have among its changes shows no numbers at all.
 */
function FileDelta({ turn, path }: { turn: NonNullable<ShownChanges['turn']>; path: string }) {
  const change = turn.changes.find((each) => each.path === path);
  return change ? <Delta {...totalOf([change])} /> : null;
}
