import { memo, useRef } from 'react';
import { Virtualizer } from 'virtua';
import type { CheckpointChangeSummary, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Changes } from './changes.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Delta } from '../ui/delta.tsx';
import { ContextMenu, type MenuEntry } from '../ui/menu.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { isRunning, KIND_LETTERS } from './change-names.ts';
import { isUndone } from './turn-parts.ts';
import { folderOf, nameOf } from '../files/path-names.ts';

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
  const files = grouped
    ? turn.changes.toSorted((a, b) => folderOf(a.path).localeCompare(folderOf(b.path)) || a.path.localeCompare(b.path))
    : turn.changes;
  return (
    <div
      ref={scroller}
      className="scroll changed-files"
      role="group"
      aria-label="Changed files"
      onKeyDown={moveThroughItems}
    >
      <Virtualizer scrollRef={scroller}>
        {files.flatMap((change, index) => [
          grouped && folderOf(change.path) !== folderOf(files[index - 1]?.path ?? '/') && (
            <h3 key={`in-${folderOf(change.path)}`} className="cut">
              {folderOf(change.path) || 'Top folder'}
            </h3>
          ),
          <ChangedFile
            key={change.path}
            changes={changes}
            turn={turn}
            change={change}
            open={change.path === path}
            folder={!grouped}
          />,
        ])}
      </Virtualizer>
    </div>
  );
}

const ChangedFile = memo(function ChangedFile({
  changes,
  turn,
  change,
  open,
  folder,
}: {
  changes: Changes;
  turn: TurnCheckpointSummary;
  change: CheckpointChangeSummary;
  open: boolean;
  folder: boolean;
}) {
  const workspace = useWorkspace();
  const { path } = change;
  const undone = isUndone(turn, path);
  const entries: MenuEntry[] = [
    {
      label: undone ? 'Redo this file' : 'Undo this file',
      disabled: isRunning(turn),
      run: () => void (undone ? changes.redo(turn, [path]) : changes.undoFile(turn, path)),
    },
    {
      label: 'Open in editor',
      disabled: change.kind === 'deleted',
      apart: true,
      run: () => void workspace.openInEditor(path),
    },
    { label: 'Copy the path', run: () => void navigator.clipboard.writeText(path) },
  ];
  const { letter, label } = KIND_LETTERS[change.kind];
  return (
    <ContextMenu entries={entries}>
      <button
        type="button"
        className={undone ? 'item change past' : 'item change'}
        title={path}
        aria-current={open || undefined}
        tabIndex={open ? 0 : -1}
        onClick={() => changes.choose(turn.id, path)}
      >
        <span className="kind" title={label}>
          {letter}
        </span>
        <span className="name">
          {nameOf(path)}
          <span className="dir">{[folder && folderOf(path), undone && 'undone'].filter(Boolean).join(', ')}</span>
        </span>
        {change.lineCountsTruncated ? (
          <span className="fact">not counted</span>
        ) : (
          <Delta added={change.additions ?? 0} removed={change.deletions ?? 0} />
        )}
      </button>
    </ContextMenu>
  );
});
