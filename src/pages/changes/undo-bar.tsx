import { Undo2 } from 'lucide-react';
import { useEffect } from 'react';
import type { Changes, UndoQuestion } from './changes.ts';
import { nameOf } from '../files/path-names.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { useWhen } from '../ui/use-now.ts';
import { keptInWords, sharedInWords } from './change-names.ts';

/** Stands below the changes until somebody decides. */
export function UndoBar({ changes }: { changes: Changes }) {
  const question = useStore(changes.undoing);
  return question && <UndoQuestionBar changes={changes} question={question} />;
}

function UndoQuestionBar({ changes, question }: { changes: Changes; question: UndoQuestion }) {
  const when = useWhen();
  const { composer } = useWorkspace();
  const { turn, file, paths, kept, shared } = question;
  // Whoever has decided goes on with what they want instead.
  useEffect(
    () => () => {
      if (document.activeElement === document.body) composer.current?.focus();
    },
    [composer],
  );
  const close = () => changes.undoing.set(null);
  return (
    <div className="undo" role="alertdialog" aria-label="Undo this turn?">
      <p>
        <b>
          {paths.length
            ? `Undo ${file ? nameOf(file) : `the turn of ${when(turn.createdAt)}`}?`
            : 'There is nothing to undo.'}
        </b>{' '}
        {kept.length > 0 && keptInWords(kept, 'it')}
        {shared.length > 0 && ` ${sharedInWords(shared)}`}
        {paths.length > 0 && turn.gitHeadMoved && ' Commits that were made meanwhile stay.'}
      </p>
      <button type="button" className="quiet" onClick={close}>
        {paths.length ? 'Keep everything' : 'Close'}
      </button>
      {paths.length > 0 && (
        <button type="button" className="primary" autoFocus onClick={() => void changes.undo(turn, paths)}>
          <Undo2 className="i" />
          Undo {count(paths.length, 'file')}
        </button>
      )}
    </div>
  );
}
