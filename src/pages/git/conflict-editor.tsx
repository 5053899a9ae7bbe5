/*
 * Shows a conflicted file and lets the reader settle its conflicts one after another. Opening the
 * path yields an answer, while the conflicts are read from the checkout's store, so what is
 * settled or typed goes to the checkout and comes back as a new document. A document with
 * conflicts becomes one flat, virtualized list of plain lines, folded gaps and conflicts. Without
 * conflicts, the reader gets the reason and can take a whole side instead.
 */
import { ChevronDown, ChevronUp, ExternalLink } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import type { GitStatus } from '../../lib/types/source-control/git.ts';
import { languageOf, nameOf } from '../files/path-names.ts';
import { linesOf } from '../diff/diff-lines.ts';
import { Line, useColours } from '../diff/diff-view.tsx';
import { useSelected, useStore } from '../state/store.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { openInEditor, stage } from './change-actions.ts';
import type { Checkout, GitProps } from './checkout.ts';
import { ConflictBlock } from './conflict-block.tsx';
import { type ConflictDocument, draftOf, type Settlement, textOf } from './conflict-document.ts';
import { FileBar } from './file-diff.tsx';

/** Lines kept in view on either side of a conflict. */
const CONTEXT = 8;
/**
 * Worded to fit both the notice after settling and the row that stays in the list.
 */
const SETTLED = { current: 'current taken', incoming: 'incoming taken', both: 'both taken', written: 'written by you' };

type Props = GitProps & { path: string };

/** In a rebase, the current side is what the commits are replayed on. */
const currentNameOf = ({ conflictState, branch }: GitStatus): string =>
  conflictState === 'rebase' ? 'what you rebase onto' : (branch ?? '');

/** A conflicted file, with both sides of each conflict where it stands. */
export function ConflictEditor(props: Props) {
  const { checkout, snapshot, path } = props;
  const answer = useAnswer(path, () => checkout.conflicts.open(path), useStore(checkout.looks));
  const document = useSelected(checkout.conflicts.documents, (all) => all.get(path));
  // Settled conflicts still count here, so the list stays, with its undo buttons, after the last
  // one is settled.
  if (document && document.conflicts.length > 0) return <Conflicts {...props} document={document} />;
  const { changes, submodules } = snapshot.status;
  const current = currentNameOf(snapshot.status);
  const deletedBy = changes.find((change) => change.path === path)?.deletedBy;
  // The order matters: a deletion or a submodule explains more than what the answer says about the
  // text, so these come first. It is asked only once there is an answer without a failure.
  const why = () => {
    if (deletedBy)
      return `The ${deletedBy} side deleted this file, and the ${deletedBy === 'current' ? 'incoming' : 'current'} side changed it.`;
    if (submodules?.includes(path))
      return 'Each side names another commit of this submodule. Merge them inside it, then keep it as it is.';
    if (answer?.value?.binary) return 'This file is no plain text that can be edited here.';
    if (!answer?.value?.truncated)
      return 'This file holds no conflict markers: it was resolved elsewhere, or one side moved it.';
    // Only a truncated answer gets this far, and its empty content tells an absent file from one
    // that is too large.
    return answer.value.content === ''
      ? 'This file is not in the folder.'
      : 'This file is too large to be edited here.';
  };
  return (
    <>
      <FileBar path={path}>
        <OpenInEditor checkout={checkout} path={path} />
      </FileBar>
      <div className="diff-state">
        {!answer && <WorkingLine>Reading the conflicts</WorkingLine>}
        {answer && (
          <StateLine mark={answer.value ? 'todo' : 'fail'}>
            {answer.failure ?? `${why()}${current && ` Current is ${current}.`}`}
          </StateLine>
        )}
        {answer && <WholeFile checkout={checkout} path={path} isUnchecked={!document} />}
      </div>
      {document && <TextOfFile path={path} text={document.source} />}
    </>
  );
}

/** As it is now, to be read before it is taken for resolved. */
function TextOfFile({ path, text }: { path: string; text: string }) {
  // The text is the whole file, so its lines count from 0.
  const lines = linesFrom(0, text, useColours(text, languageOf(path)));
  return (
    <div className="diff scroll" tabIndex={0} role="region" aria-label="Text of the file">
      <Virtualizer>{lines}</Virtualizer>
    </div>
  );
}

/**
 * `isUnchecked` means that no document was made of the file, so its text isn't shown below the
 * buttons either.
 */
function WholeFile({ checkout, path, isUnchecked }: { checkout: Checkout; path: string; isUnchecked: boolean }) {
  // The change is put together here from the path alone, as an unstaged conflict, and staged after
  // the question.
  const keep = () =>
    checkout.askThen(
      `Keep ${nameOf(path)} as it is now?`,
      'It is staged without a look for conflict markers.',
      'Keep it',
      () => stage(checkout, [{ path, status: 'conflicted', staged: false }]),
    );
  return (
    <div className="answers">
      <button type="button" className="plain" onClick={() => checkout.conflicts.takeSide('current', path)}>
        Take current
      </button>
      <button type="button" className="plain" onClick={() => checkout.conflicts.takeSide('incoming', path)}>
        Take incoming
      </button>
      {isUnchecked && (
        <button type="button" className="quiet" onClick={keep}>
          Keep it as it is now
        </button>
      )}
    </div>
  );
}

function OpenInEditor({ checkout, path }: { checkout: Checkout; path: string }) {
  return (
    <button type="button" className="quiet" onClick={() => openInEditor(checkout, path)}>
      <ExternalLink className="i" />
      Open in editor
    </button>
  );
}

/** `start` lines of the file stand before the text. */
function linesFrom(start: number, text: string, colours: ReturnType<typeof useColours>): ReactNode[] {
  return linesOf(text).map((each, index) => {
    // Counted through the whole text from 0, while the number shown starts at 1: with 10 lines
    // before it, the first line has `at` 10 and number 11. The colours must come from that same
    // whole text.
    const at = start + index;
    return <Line key={at} line={{ at, number: at + 1, text: each }} kind="ctx" colours={colours} />;
  });
}

function Conflicts({ checkout, snapshot: { status }, path, document }: Props & { document: ConflictDocument }) {
  const list = useRef<VirtualizerHandle>(null);
  const { conflicts, between } = document;
  // Starts at the first open conflict. With all of them settled the search gives -1, which becomes
  // the first conflict.
  const [at, setAt] = useState(() =>
    Math.max(
      0,
      conflicts.findIndex(({ settlement }) => !settlement),
    ),
  );
  // Holds indexes into `between`. They are only added, so a stretch once unfolded stays so while
  // this is mounted.
  const [unfolded, setUnfolded] = useState<ReadonlySet<number>>(new Set());
  const language = languageOf(path);
  // Colours follow the draft, in which each conflict stands for its settled text or, while open,
  // its current side. The line count below goes through the same text.
  const colours = useColours(
    useMemo(() => draftOf(document).content, [document]),
    language,
  );

  const settle = (index: number, settlement: Settlement | null) => {
    checkout.conflicts.settle(path, index, settlement);
    // Looks only further down, in the conflicts as they were before this settlement. With the
    // second of three already settled, settling the first leads to the third. If none is open
    // below, or on an undo, the view stays with this conflict.
    const next = conflicts.findIndex((conflict, other) => other > index && !conflict.settlement);
    setAt(settlement && next >= 0 ? next : index);
    const how = settlement ? SETTLED[settlement.how] : 'open again';
    checkout.workspace.notices.say(`Conflict ${index + 1}: ${how}.`, 'conflict');
  };
  const rows: ReactNode[] = [];
  // Position in `rows` of each conflict, needed for scrolling and for keeping conflicts mounted.
  const rowOfConflict: number[] = [];
  // Lines of the draft passed so far, folded ones included, so that the numbers stay right behind
  // a gap.
  let line = 0;
  for (const [index, text] of between.entries()) {
    const conflict = conflicts[index];
    const lines = linesFrom(line, text, colours);
    line += lines.length;
    // The first stretch has no conflict above it and the last has none below, so they keep context
    // on one side only. Of 30 lines between two conflicts, 30 - 8 - 8 = 14 are hidden; of 30
    // before the first, 22.
    const from = index === 0 ? 0 : CONTEXT;
    const hidden = lines.length - from - (conflict ? CONTEXT : 0);
    const gap = (
      <button
        key={`gap ${index}`}
        type="button"
        className="gap"
        onClick={() => setUnfolded(new Set(unfolded).add(index))}
      >
        {hidden} lines without a conflict
      </button>
    );
    // A single hidden line is shown, since the gap would take a row as well. In a short stretch
    // `hidden` is negative, as in 10 - 8 - 8 = -6, and it stays whole.
    for (const row of hidden > 1 && !unfolded.has(index) ? lines.toSpliced(from, hidden, gap) : lines) rows.push(row);
    // `between` has one text more than there are conflicts: the one behind the last.
    if (!conflict) break;
    // Must come before the conflict's own row is pushed, as the length is then that row's index.
    rowOfConflict.push(rows.length);
    const firstLine = line + 1;
    // For an open conflict these lines aren't drawn, but they still count: whatever follows is
    // numbered as if the current side were taken.
    const taken = linesFrom(line, textOf(conflict), colours);
    line += taken.length;
    rows.push(
      conflict.settlement ? (
        <div key={`conflict ${index}`}>
          <div className="settled">
            <Mark name="done" />
            Conflict {index + 1}: {SETTLED[conflict.settlement.how]}
            <button type="button" className="quiet small" onClick={() => settle(index, null)}>
              Undo
            </button>
          </div>
          <div className="taken">{taken}</div>
        </div>
      ) : (
        <ConflictBlock
          key={`conflict ${index}`}
          name={`Conflict ${index + 1}`}
          conflict={conflict}
          currentName={currentNameOf(status)}
          firstLine={firstLine}
          language={language}
          onSettle={(settlement) => settle(index, settlement)}
          onWrite={(writing) => checkout.conflicts.write(path, index, writing)}
        />
      ),
    );
  }
  // Reads the row positions of the latest render without making the effect depend on them.
  const reveal = useEffectEvent((index: number) => {
    list.current?.scrollToIndex(rowOfConflict[index] ?? 0, { align: 'center' });
  });
  // Runs at first and when `at` changes. Unfolding a gap moves the rows but must not pull the
  // reader back to the conflict.
  useEffect(() => reveal(at), [at]);

  // The arrows step through settled conflicts too, unlike the jump after settling.
  return (
    <>
      <FileBar path={path}>
        <span className="fact">
          Conflict {at + 1} of {conflicts.length}
        </span>
        <IconButton label="Conflict above" icon={ChevronUp} disabled={at === 0} onClick={() => setAt(at - 1)} />
        <IconButton
          label="Conflict below"
          icon={ChevronDown}
          disabled={at >= conflicts.length - 1}
          onClick={() => setAt(at + 1)}
        />
        <button type="button" className="quiet" onClick={() => void checkout.conflicts.saveDraft(path, document)}>
          Save draft
        </button>
        <OpenInEditor checkout={checkout} path={path} />
      </FileBar>
      <div className="diff scroll" tabIndex={0} role="region" aria-label="Conflicts of the file">
        {/* A conflict that is being written keeps its caret while it is out of view. */}
        <Virtualizer ref={list} keepMounted={rowOfConflict}>
          {rows}
        </Virtualizer>
      </div>
    </>
  );
}
