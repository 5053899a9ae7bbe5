/*
 * Shows what a turn did to one file. The diff is read through `useAnswer`, and waiting, failure
 * and the sentences of `insteadOfText` are dealt with first. Only then does `DiffView` draw the
 * two sides, with notes below for what the comparison itself leaves out.
 */
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { DiffView, type DiffLayout } from '../diff/diff-view.tsx';
import type { Changes } from './changes.ts';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { isRunning } from './change-names.ts';
import type { TurnFileDiff } from './turn-parts.ts';
import { languageOf } from '../files/path-names.ts';

/** What a turn did to one file. */
export function FileDiff({
  changes,
  turn,
  path,
  layout,
}: {
  changes: Changes;
  turn: TurnCheckpointSummary;
  path: string;
  layout: DiffLayout;
}) {
  // Joins turn and path, so another turn or file is a new question and also gives `DiffView` a
  // fresh state.
  const key = `${turn.id} ${path}`;
  // A running turn is told again with every change, and so is its file.
  const answer = useAnswer(key, () => changes.diff(turn, path), isRunning(turn) ? turn : key);

  if (!answer)
    return (
      <div className="diff-state">
        <WorkingLine>Reading the changes</WorkingLine>
      </div>
    );
  if (!answer.value)
    return (
      <div className="diff-state">
        <FailedAnswer of={answer} />
      </div>
    );
  const diff = answer.value;
  const instead = insteadOfText(diff);
  if (instead)
    return (
      <div className="diff-state">
        <StateLine mark="todo">{instead}</StateLine>
      </div>
    );
  // The note on line endings needs text on both sides, so a file that was created or deleted gets
  // none.
  return (
    <>
      <DiffView key={key} sides={diff} language={languageOf(path)} layout={layout} />
      {diff.before && diff.after && hasReturns(diff.before) !== hasReturns(diff.after) && (
        <p className="diff-note fact">The line endings changed, too.</p>
      )}
      {diff.isRecoded && <p className="diff-note fact">The encoding changed, too.</p>}
      {diff.truncated && (
        <p className="diff-note fact">
          {diff.hasMoreChanges
            ? 'The file is long: only its first changes are shown.'
            : 'The file is long: only its changes are shown.'}
        </p>
      )}
    </>
  );
}

/**
 * The first case that fits wins, and an empty string tells `FileDiff` to draw the comparison. The
 * order matters: a binary or unkept file may come without `before` and `after`, and would then be
 * called empty.
 */
function insteadOfText({
  path,
  binary,
  truncated,
  contentUnavailable,
  before,
  after,
  further,
  isAsFound,
  isRecoded,
}: TurnFileDiff): string {
  if (path.endsWith('/')) return 'This folder is empty.';
  if (binary) return 'This file is no plain text, so its changes can’t be shown.';
  if (contentUnavailable) return 'The text of this file is not kept.';
  if (truncated && !before && !after) return 'This file is too large to be shown.';
  if (isAsFound) return 'The turn changed this file, and changed it back.';
  if (!before && !after) return 'The file is empty.';
  // For 'a\r\nb' and 'a\nb' the texts agree once the returns are gone, so no comparison is drawn
  // and the last line names the line endings.
  if (further || withoutReturns(before) !== withoutReturns(after)) return '';
  if (isRecoded) return 'Only the encoding of this file changed.';
  // Reached only if neither words nor encoding differ, so identical texts leave the rights as what
  // changed.
  return before === after ? 'Only the rights of this file changed.' : 'Only the line endings of this file changed.';
}

/** The comparison shows no line endings. */
const withoutReturns = (text = ''): string => text.replaceAll('\r\n', '\n');
const hasReturns = (text: string): boolean => text.includes('\r\n');
