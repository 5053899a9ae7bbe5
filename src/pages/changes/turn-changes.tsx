/*
 * Draws the line that says what a turn changed and unfolds into its files. Pressing a file, the
 * undo button or the line for the remaining files goes through `show`, which chooses the turn and
 * then opens the dock, so both speak of the same turn. `ChangesBefore` puts the same line in front
 * of a message, with the turn looked up in the `ChangedBefore` context.
 */
import { ChevronRight } from 'lucide-react';
import { createContext, memo, useContext, useMemo, useState, type MouseEvent } from 'react';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { totalOf, type Changes } from './changes.ts';
import { enterDock } from '../dock/dock-focus.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Delta } from '../ui/delta.tsx';
import { KindLetter } from '../ui/kind-letter.tsx';
import { UndoTurn } from './change-actions.tsx';
import { KIND_LETTERS, PERHAPS_NOT_ITS_WORK, stateOf } from './change-names.ts';
import { isUndone } from './turn-parts.ts';
import { folderOf, nameOf } from '../files/path-names.ts';

const MOST_FOLDERS = 4;
/** The others are read in the dock, which draws only what is in sight. */
const MOST_FILES = 50;

function foldersInWords({ changes, notKept = [] }: TurnCheckpointSummary): string {
  // Files that were not kept count as well, so a turn with nothing else still names its folders.
  // The Set names each folder once, in order of first appearance, and a file without a folder gets
  // words instead of an empty name.
  const folders = [...new Set([...changes, ...notKept].map(({ path }) => folderOf(path) || 'the top folder'))];
  // Six folders are told as the first four 'and more'.
  return `in ${folders.slice(0, MOST_FOLDERS).join(', ')}${folders.length > MOST_FOLDERS ? ' and more' : ''}`;
}

/** By the message in front of which they stand. */
export const ChangedBefore = createContext<ReadonlyMap<string, TurnCheckpointSummary>>(new Map());

/** What the agent had changed before it went on below the same question. */
export function ChangesBefore({ changes, messageId }: { changes: Changes; messageId: string }) {
  // Without a provider the map is empty, and a message that is not in it draws nothing.
  const turn = useContext(ChangedBefore).get(messageId);
  return turn && <TurnChanges changes={changes} turn={turn} />;
}

/** What a turn changed, in one line below its answer. Its files open in place, a file opens in the dock. */
export const TurnChanges = memo(function TurnChanges({
  changes,
  turn,
}: {
  changes: Changes;
  turn: TurnCheckpointSummary;
}) {
  const { navigation } = useWorkspace();
  const [isOpen, setOpen] = useState(false);
  // Kept until the turn object is replaced, so folding and unfolding does not gather the folders
  // again.
  const where = useMemo(() => foldersInWords(turn), [turn]);
  // A null path chooses the turn without naming a file.
  const show = (path: string | null) => {
    changes.choose(turn.id, path);
    navigation.openDock('changes');
  };
  /** Whoever presses a file with the keyboard reads on there. */
  const read = (path: string | null, { detail }: MouseEvent) => {
    show(path);
    // A click made with the keyboard has a `detail` of 0, one made with the mouse at least 1, so
    // the mouse leaves the focus alone. Waiting for the next frame gives the dock that was just
    // opened time to be drawn before it is entered.
    if (detail === 0) requestAnimationFrame(() => enterDock('.diff'));
  };
  // The undo button sits in a capturing handler, so the turn is chosen before the button's own
  // click is handled. Of 53 files the unfolded list draws 50, and a last line counts the other 3
  // and opens the dock with no file chosen. Missing line counts are shown as 0.
  return (
    <section className="turn-changes" aria-label="Changed files">
      <header>
        <button type="button" className="opens" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <ChevronRight className="i fold" />
          <span className="verb">Changed</span>
          <b>{stateOf(turn)}</b>
          <span className="note">{where}</span>
        </button>
        <span onClickCapture={() => show(null)}>
          <UndoTurn changes={changes} turn={turn} />
        </span>
        <Delta {...totalOf(turn.changes)} />
      </header>
      {isOpen &&
        turn.changes.slice(0, MOST_FILES).map(({ path, kind, additions = 0, deletions = 0 }) => (
          <button key={path} type="button" className="file-line" title={path} onClick={(event) => read(path, event)}>
            <KindLetter {...KIND_LETTERS[kind]} />
            <span className="cut">
              {nameOf(path)}
              <span className="dir">
                {[
                  folderOf(path),
                  isUndone(turn, path) && 'undone',
                  turn.unnamedPaths?.includes(path) && PERHAPS_NOT_ITS_WORK,
                ]
                  .filter(Boolean)
                  .join(', ')}
              </span>
            </span>
            <Delta added={additions} removed={deletions} />
          </button>
        ))}
      {isOpen && turn.changes.length > MOST_FILES && (
        <button type="button" className="file-line" onClick={(event) => read(null, event)}>
          <span className="kind" />
          <span className="cut">{`${count(turn.changes.length - MOST_FILES, 'more file')}`}</span>
        </button>
      )}
    </section>
  );
});
