import { Undo2 } from 'lucide-react';
import type { Changes } from './changes.ts';
import { useStore } from '../state/store.ts';
import { count } from '../ui/count.ts';
import { atTime } from '../ui/times.ts';
import { nameOf } from '../files/path-names.ts';

/** Stands below the changes until somebody decides. */
export function UndoBar({ changes }: { changes: Changes }) {
  const question = useStore(changes.undoing);
  if (!question) return null;
  const { turn, paths, kept } = question;
  const close = () => changes.undoing.set(null);
  const [first = ''] = kept;
  const stay =
    kept.length === 1
      ? `${nameOf(first)} changed after it and stays as it is.`
      : kept.length
        ? `${kept.length} files changed after it and stay as they are.`
        : '';
  return (
    <div className="undo" role="alertdialog" aria-label="Undo this turn?">
      <p>
        <b>{paths.length ? `Undo the turn of ${atTime(turn.createdAt)}?` : 'There is nothing to undo.'}</b> {stay}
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
