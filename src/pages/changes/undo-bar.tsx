/*
 * Asks whether a turn's changes to files shall be undone or redone, and starts what the reader
 * chooses. The question lives in the `undoing` store of the changes: while it holds null nothing
 * is rendered, and Escape or the first button sets it back to null. The sentences and buttons are
 * derived from the lists of files in the question. A button that acts hands a list of paths to
 * `changes.undo` or `changes.redo` and does not clear the question itself.
 */
import { Redo2, Undo2 } from 'lucide-react';
import { useId } from 'react';
import { alongInWords, leftInWords, overwrittenInWords, warningsOf } from '../../lib/conversation/undo-words.ts';
import { canGoAnyway } from '../../lib/types/turn-undo.ts';
import { alongWith, type Changes, type UndoQuestion } from './changes.ts';
import { anywayInWords, doneAgainInstead } from './change-names.ts';
import { nameOf } from '../files/path-names.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { useReturningFocus } from '../ui/use-returning-focus.ts';
import { useWhen } from '../ui/use-now.ts';

/** Stands below the changes until somebody decides. */
export function UndoBar({ changes }: { changes: Changes }) {
  const question = useStore(changes.undoing);
  return question && <UndoQuestionBar changes={changes} question={question} />;
}

/**
 * Mounted only while a question stands, so its hooks, among them the one for the focus, start anew
 * when a question comes up after none was there.
 */
function UndoQuestionBar({ changes, question }: { changes: Changes; question: UndoQuestion }) {
  const when = useWhen();
  const text = useId();
  useReturningFocus();
  // `sure` is taken for a part of `paths`, as the choices compare the two by length alone. `left`
  // holds the files that stay as they are.
  const { turn, side, file, paths, sure, left, committedTo } = question;
  // The sentence about the plan's result needs this and more than one entry in `committedTo`;
  // either alone does not bring it up.
  const isInOwnTree = useIsWorkerInOwnTree(turn.threadId);
  const isUndo = side === 'before';
  // `anyway` stays undefined for the ordinary choices and is true only from the button for files
  // in `changed`. The promise is dropped, so nothing here waits for the outcome.
  const run = (chosen: readonly string[], anyway?: boolean) =>
    void (isUndo ? changes.undo(turn, chosen, anyway) : changes.redo(turn, chosen, anyway));
  const changed = left.filter(canGoAnyway).map(({ path }) => path);
  const undone = doneAgainInstead(question);
  const word = isUndo ? 'Undo' : 'Redo';
  // Where others stay, a single one may not be the one that is meant.
  const [only = ''] = paths.length === 1 && left.length > 0 ? paths : [];
  // With 5 paths of which 3 are sure there are two buttons, one for all 5 and one for only the
  // other 3; a single sure file is named instead of counted. If all or none are sure, one button
  // covers all paths, and without paths there is none. The last entry is drawn as the primary
  // button, so the narrower choice has to stay last.
  const choices =
    sure.length < paths.length && sure.length > 0
      ? [
          { chosen: paths, words: `${word} all ${count(paths.length, 'file')}` },
          {
            chosen: sure,
            words: `${word} only ${sure.length === 1 ? nameOf(sure[0] ?? '') : `the other ${sure.length.toLocaleString('en')}`}`,
          },
        ]
      : paths.length > 0
        ? [{ chosen: paths, words: `${word} ${nameOf(only) || count(paths.length, 'file')}` }]
        : [];
  return (
    <div
      className="undo"
      role="alertdialog"
      aria-label={isUndo ? 'Undo this turn?' : 'Redo this turn?'}
      aria-describedby={text}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        // UndoBar listens to this store, so null takes the bar away without any file being
        // touched.
        changes.undoing.set(null);
      }}
    >
      <p id={text}>
        {paths.length > 0 && <b>{`${word} ${file ? nameOf(file) : `the turn of ${when(turn.createdAt)}`}? `}</b>}
        {paths.length + left.length === 0 && <b>There is nothing to undo.</b>}
        {[
          alongInWords(alongWith(question), isUndo),
          leftInWords(left, isUndo ? 'this turn' : 'this turn was undone'),
          overwrittenInWords(left, isUndo),
          paths.length > 0 && changes.hasMoved && 'It changes the files on this computer, not on the other machine.',
          warningsOf(question),
          // A review that passes merges the worker's branch, and an undo reaches only the files in its own tree.
          isInOwnTree &&
            committedTo.length > 1 &&
            'It is part of the plan’s result already: to have it taken out there, too, tell the Sr. Engineer.',
        ]
          .filter(Boolean)
          .join(' ')}
      </p>
      {/* Whoever is still pressing what has led here answers nothing by that. */}
      <button type="button" className="quiet" autoFocus onClick={() => changes.undoing.set(null)}>
        {paths.length > 0 ? 'Keep everything' : 'Close'}
      </button>
      {changed.length > 0 && (
        <button
          type="button"
          className="quiet"
          title={`What stands there now is kept: ${isUndo ? 'Redo' : 'Undo'} brings it back`}
          onClick={() => run(changed, true)}
        >
          {anywayInWords(question, changed)}
        </button>
      )}
      {undone.length > 0 && (
        <button type="button" className="quiet" onClick={() => void changes.redo(turn, undone)}>
          <Redo2 className="i" />
          {`Redo ${count(undone.length, 'file')}`}
        </button>
      )}
      {choices.map(({ chosen, words }, index) => (
        <button
          key={words}
          type="button"
          className={index === choices.length - 1 ? 'primary' : 'quiet'}
          onClick={() => run(chosen)}
        >
          {isUndo ? <Undo2 className="i" /> : <Redo2 className="i" />}
          <span className="cut">{words}</span>
        </button>
      ))}
    </div>
  );
}

/**
 * True for a worker whose directory differs from that of its coordinator's thread. If either
 * thread is not in the store the answer is false, and so it is when both work in the same
 * directory.
 */
function useIsWorkerInOwnTree(threadId: string): boolean {
  return useSelected(useWorkspace().threads.all, (all) => {
    const worker = all.get(threadId);
    const lead = all.get(worker?.coordinatorThreadId ?? '');
    return (
      worker?.assignmentRole === 'worker' && lead !== undefined && worker.workingDirectory !== lead.workingDirectory
    );
  });
}
