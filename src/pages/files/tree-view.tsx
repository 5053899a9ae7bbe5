import { ChevronRight } from 'lucide-react';
import { useEffect, useRef, useState, type CSSProperties, type KeyboardEvent, type MouseEvent, type PointerEvent } from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { restOf } from '../state/file-place.ts';
import { folderAbove } from '../state/file-tree.ts';
import { useSelected, useStore } from '../state/store.ts';
import type { WorkFolder } from '../state/work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { RenameField } from '../threads/thread-item.tsx';
import { ContextMenu, type MenuEntry } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useCleanupEntry } from './use-cleanup-entry.ts';
import { DRAGGED_PATH, useTreeDrop } from './use-tree-drop.ts';

/** A name that is being written: of an entry, or of a new one in a folder. */
type Naming = { kind: 'rename'; path: string } | { kind: 'file' | 'directory'; path: string };

/** The focus stays on the tree, which says which line is meant: of thousands of lines only those in view exist. */
export function TreeView({ folder }: { folder: WorkFolder }) {
  const { tree, files } = folder;
  const rows = useStore(tree.rows);
  const shown = useStore(files.shown);
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  const [at, setAt] = useState<string | null>(shown);
  const [naming, setNaming] = useState<Naming | null>(null);
  const actions = useEntryActions(folder, setNaming);
  const drop = useTreeDrop(folder, path => rows?.find(entry => entry.path === path));
  useEffect(() => { void tree.load(); }, [tree]);

  if (!rows) return <div className="dock-state"><WorkingLine>Reading the files</WorkingLine></div>;
  if (!rows.length) return <div className="dock-state"><StateLine mark="todo">This folder is empty.</StateLine></div>;
  const index = Math.max(0, rows.findIndex(row => row.path === at));
  const go = (next: number) => {
    const row = rows[Math.min(Math.max(next, 0), rows.length - 1)];
    if (!row) return;
    setAt(row.path);
    list.current?.scrollToIndex(rows.indexOf(row), { align: 'nearest' });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const entry = rows[index];
    if (!entry || event.target !== scroller.current || event.altKey || event.ctrlKey || event.metaKey) return;
    const isOpen = tree.isOpen(entry);
    const steps: Record<string, (() => void) | undefined> = {
      ArrowDown: () => go(index + 1), ArrowUp: () => go(index - 1), Home: () => go(0), End: () => go(rows.length - 1), PageDown: () => go(index + 20), PageUp: () => go(index - 20),
      ArrowRight: () => { if (entry.kind === 'directory' && !isOpen) void tree.toggle(entry.path, true); else go(index + 1); },
      ArrowLeft: () => { if (isOpen) void tree.toggle(entry.path, false); else go(rows.findIndex(each => each.path === folderAbove(entry.path))); },
      Enter: () => actions.open(entry), F2: () => setNaming({ kind: 'rename', path: entry.path }), Delete: () => actions.remove(entry),
    };
    const step = steps[event.key] ?? (/^[^\s]$/.test(event.key) ? () => go(startingWith(rows, index, event.key)) : undefined);
    if (!step) return;
    event.preventDefault();
    step();
  };
  // One menu serves every line: it is about the line below the pointer, or else the one the keyboard means.
  const choose = (event: MouseEvent<HTMLElement>) => {
    const path = event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[role=treeitem]')?.title : undefined;
    if (path) setAt(path);
  };
  const chosen = rows[index];
  const menu = chosen ? actions.entries(chosen) : [];
  const done = (name: string | null) => {
    setNaming(null);
    scroller.current?.focus();
    if (naming && name) void actions.name(naming, name).then(entry => { if (entry) setAt(entry.path); });
  };

  return (
    <ContextMenu entries={menu}><div ref={scroller} className="scroll tree" role="tree" aria-label="Files" tabIndex={0} aria-activedescendant={`file-${index}`} onKeyDown={onKeyDown} onContextMenu={choose}
      data-over={drop.over === '' || undefined} onDragOver={drop.onDragOver} onDragLeave={drop.onDragLeave} onDrop={drop.onDrop}>
      {naming && naming.kind !== 'rename' && <RenameField title="" onDone={done} />}
      <Virtualizer ref={list} scrollRef={scroller} data={rows}>
        {(entry, place) => (naming?.kind === 'rename' && naming.path === entry.path
          ? <RenameField key={entry.path} title={entry.name} onDone={done} />
          : <TreeLine key={entry.path} id={`file-${place}`} entry={entry} isOpen={tree.isOpen(entry)} folder={folder} chosen={place === index} shown={entry.path === shown} over={drop.over === entry.path}
              onClick={() => { setAt(entry.path); actions.open(entry); }} />)}
      </Virtualizer>
    </div></ContextMenu>
  );
}

function TreeLine({ id, entry, isOpen, folder, chosen, shown, over, onClick }: {
  id: string; entry: ProjectFileEntry; isOpen: boolean; folder: WorkFolder; chosen: boolean; shown: boolean; over: boolean; onClick: () => void;
}) {
  const { api } = useWorkspace();
  const dirty = useSelected(folder.files.all, all => all.get(entry.path)?.dirty ?? false);
  const depth = entry.path.split('/').length - 1;
  const style: CSSProperties & Record<`--${string}`, number> = { '--depth': depth };
  // Other programs get the file itself, which must be at hand before the drag begins.
  const offer = (event: PointerEvent) => { if (event.button === 0) api.startFileDrag(folder.place.projectId, [entry.path], ...restOf(folder.place)); };
  return (
    <div id={id} role="treeitem" className={entry.ignored ? 'item file-item past' : 'item file-item'} style={style} title={entry.path} aria-level={depth + 1} aria-expanded={entry.kind === 'directory' ? isOpen : undefined}
      aria-selected={shown} data-chosen={chosen || undefined} data-over={over || undefined} onClick={onClick} draggable onPointerDown={offer} onDragStart={event => event.dataTransfer.setData(DRAGGED_PATH, entry.path)}>
      {entry.kind === 'directory' ? <ChevronRight className="i fold" /> : <span className="i" />}<span className="name">{entry.name}</span>{dirty && <span className="fact">not saved</span>}
    </div>
  );
}

function useEntryActions({ place, tree, files }: WorkFolder, ask: (naming: Naming) => void) {
  const workspace = useWorkspace();
  const cleanupEntry = useCleanupEntry(place);
  const open = (entry: ProjectFileEntry) => void (entry.kind === 'directory' ? tree.toggle(entry.path) : files.show(entry.path));
  const remove = (entry: ProjectFileEntry) => workspace.asked.set({
    title: `Move ${entry.name} to the trash?`, text: entry.kind === 'directory' ? 'The folder goes with everything in it.' : entry.path, confirm: 'Move it',
    run: () => void tree.delete(entry.path).then(done => { if (done) files.forget(entry.path); }),
  });
  const within = (entry: ProjectFileEntry) => (entry.kind === 'directory' ? entry.path : folderAbove(entry.path));
  return {
    open, remove,
    name: async (naming: Naming, name: string): Promise<ProjectFileEntry | undefined> => {
      if (naming.kind === 'rename') return tree.rename(naming.path, name);
      const entry = await tree.create(naming.kind, naming.path, name);
      if (entry) await tree.reveal(entry.path);
      if (entry?.kind === 'file') await files.show(entry.path);
      return entry;
    },
    entries: (entry: ProjectFileEntry): MenuEntry[] => [
      { label: 'New file…', run: () => ask({ kind: 'file', path: within(entry) }) },
      { label: 'New folder…', run: () => ask({ kind: 'directory', path: within(entry) }) },
      { label: 'Rename', keys: 'F2', apart: true, run: () => ask({ kind: 'rename', path: entry.path }) },
      { label: 'Move to the trash…', keys: 'Del', run: () => remove(entry) },
      { label: 'Copy the path', apart: true, run: () => void navigator.clipboard.writeText(entry.path) },
      ...(entry.kind === 'file' ? [{ label: 'Open in editor', run: () => void workspace.openInEditor(entry.path) }] : []),
      ...cleanupEntry(entry.path),
    ],
  };
}

/** The next line that begins with what somebody typed, from the top again after the last one. */
function startingWith(rows: readonly ProjectFileEntry[], index: number, letter: string): number {
  const matches = (entry: ProjectFileEntry) => entry.name.toLowerCase().startsWith(letter.toLowerCase());
  const next = rows.findIndex((row, place) => place > index && matches(row));
  const first = next < 0 ? rows.findIndex(matches) : next;
  return first < 0 ? index : first;
}
