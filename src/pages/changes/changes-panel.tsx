/*
 * Shows in the dock what a thread changed in its files, one turn at a time. The stores of
 * `changes` and the shown messages are read first, then the first state that applies wins: the
 * receipt of the whole thread, turns that are not known, no turn to show, and last the files of
 * one turn with the diff of the chosen path. `TurnPick` heads the first and the last of these. It
 * writes to `changes`, whose stores then bring the panel to its next state, so neither component
 * holds a choice of its own.
 */
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { totalOf, type Changes } from './changes.ts';
import type { DockProps } from '../feature.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Delta } from '../ui/delta.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useWhen } from '../ui/use-now.ts';
import { OpenInEditor, UndoFile, UndoTurn } from './change-actions.tsx';
import { isRunning, isWhollyUndone, stateOf } from './change-names.ts';
import { begins } from './changes-of-turns.ts';
import { FileHead } from '../files/file-head.tsx';
import { ChangedFiles } from './changed-files.tsx';
import { FileDiff } from './file-diff.tsx';
import { RunReceiptView } from './run-receipt.tsx';
import { UndoBar } from './undo-bar.tsx';
import { UnreadChanges } from './unread-changes.tsx';
import { useChanges } from './use-changes.ts';

/** Stands among the turns for all that the thread did. */
const WHOLE = 'whole';

/** The changes of one turn in the dock: its files above, the chosen one below. */
export function ChangesPanel({ thread, open: { changes, conversation } }: DockProps) {
  const { turns, turn, path } = useChanges(changes);
  const whole = useStore(changes.whole);
  const hasUnattributed = useStore(changes.hasUnattributed);
  const hasBegun = useSelected(conversation.shown, ({ messages }) => messages.length > 0);
  const prompts = useStore(changes.prompts);
  // Searched from the end, past hidden messages and those that began no turn. `TurnPick` compares
  // the id with the source of the newest turn; it is undefined if no message qualifies.
  const asked = useSelected(
    conversation.shown,
    ({ messages }) =>
      messages.findLast(
        (message) => message.role === 'user' && message.visibility !== 'hidden' && begins(message, prompts, turns?.[0]),
      )?.id,
  );
  const { navigation } = useWorkspace();
  const isElsewhere = isRemoteVantleId(thread.settings?.vantleId);
  // While the whole thread is shown the turn is withheld, for `TurnPick` takes a missing one to
  // mean the whole. `turns` may still be null here, and then the whole thread is the one choice.
  const pick = <TurnPick changes={changes} turns={turns ?? []} turn={whole ? undefined : turn} asked={asked} />;
  // Comes before the check of `turns`, so that the receipt can be seen even while the turns are
  // unknown or could not be read.
  if (whole)
    return (
      <>
        <div className="sum">{pick}</div>
        <RunReceiptView thread={thread} />
      </>
    );
  // Null means that nobody knows the turns. An empty list is an answer, and goes on to the next
  // check.
  if (!turns)
    return (
      <div className="dock-state">
        <UnreadChanges changes={changes} />
      </div>
    );
  // A remote thread without messages gets the hint about Git alone, and one with messages gets
  // both lines. A local thread gets the second line, with the button once it has begun.
  // Unattributed files outrank the other texts, since "No file changed" would be untrue then.
  if (!turn)
    return (
      <div className="dock-state">
        {isElsewhere && (
          <StateLine
            mark="todo"
            action={
              <button type="button" className="plain" onClick={() => navigation.openDock('git')}>
                Show Git
              </button>
            }
          >
            Git lists the files that change on another machine, if their folder is a repository. There is no undo for
            them.
          </StateLine>
        )}
        {(hasBegun || !isElsewhere) && (
          <StateLine
            // Heard when a file is undone or a turn ends, and not because the first message was sent.
            key={String(hasBegun)}
            mark="todo"
            action={
              hasBegun && (
                <button type="button" className="plain" onClick={() => changes.whole.set(true)}>
                  The whole thread
                </button>
              )
            }
          >
            {hasUnattributed
              ? 'Files changed while this thread worked, but none could be attributed to it.'
              : isElsewhere
                ? 'All that it did there:'
                : hasBegun
                  ? "No file changed in this thread's folder."
                  : 'No file changed yet.'}
          </StateLine>
        )}
      </div>
    );
  // Changes that carry no counts add 0. Files that were undone still count, for the sum does not
  // look at `rolledBackPaths`.
  const total = totalOf(turn.changes);
  // `UndoBar` stands outside the condition on `path`, so it is there for a question about a whole
  // turn, too, when no file is chosen.
  return (
    <>
      <div className="sum">
        {pick}
        <span className="where fact" title={stateOf(turn)}>
          {stateOf(turn)}
        </span>
        <span className="push" />
        <UndoTurn changes={changes} turn={turn} />
        <Delta {...total} />
      </div>
      <ChangedFiles changes={changes} turn={turn} path={path} />
      {path !== undefined && (
        <>
          <FileHead path={path}>
            <span className="push" />
            <UndoFile changes={changes} turn={turn} path={path} />
            <OpenInEditor path={path} />
          </FileHead>
          <FileDiff changes={changes} turn={turn} path={path} layout="unified" />
        </>
      )}
      <UndoBar changes={changes} />
    </>
  );
}

function TurnPick({
  changes,
  turns,
  turn,
  asked,
}: {
  changes: Changes;
  turns: readonly TurnCheckpointSummary[];
  turn: TurnCheckpointSummary | undefined;
  /** The latest message that began a turn. This may have changed nothing, and then it is not among the turns. */
  asked: string | undefined;
}) {
  const when = useWhen();
  // The newest turn in the list is the last one only if the latest prompt began it. If that prompt
  // changed nothing, its turn is not listed, and the newest of the others is named by its time
  // instead. The comparison with `turns[0]` is by identity, so `turn` has to come from the same
  // list.
  const title = !turn
    ? 'The whole thread'
    : isRunning(turn)
      ? 'This turn'
      : turn === turns[0] && turn.sourceMessageId === asked
        ? 'Last turn'
        : `Turn of ${when(turn.createdAt)}`;
  // `WHOLE` shares its values with the turn ids, so `onChange` looks for it first. `choose` also
  // clears `whole`, which is why picking a turn needs no second call.
  return (
    <Pick
      label="Turn"
      className="pick turn-pick"
      value={turn?.id ?? WHOLE}
      onChange={(id) => (id === WHOLE ? changes.whole.set(true) : changes.choose(id))}
      choices={[
        ...turns.map((each) => ({
          value: each.id,
          label: each.label || stateOf(each),
          fact: isWhollyUndone(each) ? 'undone' : when(each.createdAt),
        })),
        { value: WHOLE, label: 'The whole thread', fact: 'commits, commands' },
      ]}
    >
      <b>{title}</b>
    </Pick>
  );
}
