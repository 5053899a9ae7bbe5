/*
 * Lists the files of a turn, the kept ones as buttons that choose a file and the others as plain
 * lines without undo. The turn is first flattened into one array of headings and files, which the
 * virtualizer needs to draw only the lines near the visible part. Each line is then drawn by the
 * key it carries. Focusing or clicking a kept file tells `changes`, and the row whose path equals
 * the `path` handed in is shown as open.
 */
import { memo, useMemo, useRef } from 'react';
import { Virtualizer } from 'virtua';
import { whyNotKept } from '../../lib/conversation/undo-words.ts';
import { size as sizeOf } from '../../lib/sizes.ts';
import type { CheckpointChangeSummary, NotKept, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Changes } from './changes.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Delta } from '../ui/delta.tsx';
import { KindLetter } from '../ui/kind-letter.tsx';
import { ContextMenu, type MenuEntry } from '../ui/menu.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { isRunning, KIND_LETTERS, PERHAPS_NOT_ITS_WORK } from './change-names.ts';
import { isUndone } from './turn-parts.ts';
import { folderOf, nameOf } from '../files/path-names.ts';

/**
 * The key tells the sorts apart. What is neither a heading nor lost is drawn as a change, so a
 * further sort needs its own check before that.
 */
type Line = { heading: string } | { change: CheckpointChangeSummary } | { lost: NotKept };

/** The files of a turn: each with its folder beside its name, or below a line for each folder. */
export function ChangedFiles({
  changes,
  turn,
  path,
  grouped = false,
}: {
  changes: Changes;
  turn: TurnCheckpointSummary;
  path: string | undefined;
  grouped?: boolean;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  // Choosing another file draws the list anew but must not sort it again. The lines follow the
  // turn as an object: one altered in place would leave them as they were.
  const lines = useMemo(() => linesOf(turn, grouped), [turn, grouped]);
  // Looked up once for each line drawn, hence a set. It is simply empty for a turn that has no
  // such list.
  const unnamed = useMemo(() => new Set(turn.unnamedPaths), [turn]);
  return (
    <div
      ref={scroller}
      className="scroll changed-files"
      role="group"
      aria-label="Changed files"
      onKeyDown={moveThroughItems}
    >
      <Virtualizer scrollRef={scroller} data={lines}>
        {(line, index) => {
          if ('heading' in line)
            return (
              <h3 key={index} className="cut">
                {line.heading}
              </h3>
            );
          // The prefix keeps this key apart from that of a change with the same path.
          if ('lost' in line)
            return <LostFile key={`lost-${line.lost.path}`} lost={line.lost} unnamed={unnamed.has(line.lost.path)} />;
          const { change } = line;
          return (
            <ChangedFile
              key={change.path}
              changes={changes}
              turn={turn}
              change={change}
              open={change.path === path}
              folder={!grouped}
              unnamed={unnamed.has(change.path)}
            />
          );
        }}
      </Virtualizer>
    </div>
  );
}

/**
 * Puts the kept files first and those without undo last, below a heading of their own, whether
 * grouped or not. Grouped, `b/z`, `top.md` and `b/a` become Top folder, `top.md`, `b`, `b/a`,
 * `b/z`.
 */
function linesOf({ changes, notKept = [] }: TurnCheckpointSummary, grouped: boolean): Line[] {
  const lost: Line[] =
    notKept.length > 0 ? [{ heading: 'Without undo' }, ...notKept.map((each) => ({ lost: each }))] : [];
  // Without folders the files keep the order they have in the turn.
  if (!grouped) return [...changes.map((change) => ({ change })), ...lost];
  // The groups come in the order in which their first file appears, so the folders are sorted
  // afterwards, and the files within each as well. An empty folder name sorts first.
  const folders = Map.groupBy(changes, ({ path }) => folderOf(path));
  // `compare` is bound to its collator, so it can be used on its own, and one collator serves all
  // comparisons.
  const { compare } = new Intl.Collator();
  return [
    ...[...folders]
      .toSorted(([one], [other]) => compare(one, other))
      .flatMap(([folder, files]): Line[] => [
        { heading: folder || 'Top folder' },
        ...files.toSorted((one, other) => compare(one.path, other.path)).map((change) => ({ change })),
      ]),
    ...lost,
  ];
}

/**
 * Facts that don't apply come as false, and a file at the top may have an empty folder. Both are
 * dropped before joining, so no stray comma is left.
 */
function FileName({
  path,
  kind,
  facts,
}: Pick<CheckpointChangeSummary, 'path' | 'kind'> & { facts: readonly (string | false)[] }) {
  return (
    <>
      <KindLetter {...KIND_LETTERS[kind]} />
      <span className="name">
        {nameOf(path)}
        <span className="dir">{facts.filter(Boolean).join(', ')}</span>
      </span>
    </>
  );
}

/** Went or changed, and nothing brings it back. */
function LostFile({ lost: { path, kind, reason, size }, unnamed }: { lost: NotKept; unnamed: boolean }) {
  // No button and no menu, as there is nothing to choose or undo here. The size is left out where
  // it is not known, but a size of zero is shown.
  return (
    <div className="item change past" title={path}>
      <FileName path={path} kind={kind} facts={[folderOf(path), whyNotKept(reason), unnamed && PERHAPS_NOT_ITS_WORK]} />
      {size !== undefined && <span className="fact">{sizeOf(size)}</span>}
    </div>
  );
}

/**
 * Choosing another file changes `open` for two rows at most. The others are not drawn again as
 * long as `changes`, `turn` and `change` remain the same objects.
 */
const ChangedFile = memo(function ChangedFile({
  changes,
  turn,
  change,
  open,
  folder,
  unnamed,
}: {
  changes: Changes;
  turn: TurnCheckpointSummary;
  change: CheckpointChangeSummary;
  open: boolean;
  folder: boolean;
  /** Somebody else may have written it. */
  unnamed: boolean;
}) {
  const workspace = useWorkspace();
  const { path } = change;
  const undone = isUndone(turn, path);
  // The menu acts on the path of its own row, whichever file is open.
  const entries: MenuEntry[] = [
    {
      label: undone ? 'Redo this file' : 'Undo this file',
      disabled: isRunning(turn),
      run: () => void (undone ? changes.redoFile(turn, path) : changes.undoFile(turn, path)),
    },
    {
      label: 'Open in editor',
      disabled: change.kind === 'deleted',
      apart: true,
      run: () => void workspace.openInEditor(path),
    },
    { label: 'Copy the path', run: () => void navigator.clipboard.writeText(path) },
  ];
  // The folder is left out where a heading above the row already names it.
  const facts = [folder && folderOf(path), undone && 'undone', unnamed && PERHAPS_NOT_ITS_WORK];
  // Only the open row is in the tab order. Focus alone chooses a row, and the check for `open`
  // keeps focus from choosing the same one again.
  return (
    <ContextMenu entries={entries}>
      <button
        type="button"
        className={undone ? 'item change past' : 'item change'}
        title={path}
        aria-current={open || undefined}
        tabIndex={open ? 0 : -1}
        // What is done to the file stands beside the list, and must not be done to another one than arrow keys have reached.
        onFocus={() => !open && changes.choose(turn.id, path)}
        onClick={() => changes.choose(turn.id, path)}
      >
        <FileName path={path} kind={change.kind} facts={facts} />
        {change.lineCountsTruncated ? (
          <span className="fact">not counted</span>
        ) : (
          <Delta added={change.additions ?? 0} removed={change.deletions ?? 0} />
        )}
      </button>
    </ContextMenu>
  );
});
