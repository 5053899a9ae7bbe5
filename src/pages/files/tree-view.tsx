/*
 * Draws a folder's files as a tree that is worked by keys, pointer, drag and paste. The rows come
 * as one flat list from the folder's store, and a virtualizer draws those near the view. The state
 * `at` holds the path of the marked line: keys, clicks, the menu and finished names set it, and
 * each render turns it into an index for the keys, the menu and paste. Changes to files go through
 * the actions hook, which is given the setters of the mark and of the name field. Each line
 * follows for itself whether it has unsaved text.
 */
import { ChevronRight } from 'lucide-react';
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
} from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { nameOf, nameWithoutEnding, parentOf } from './path-names.ts';
import { chordOf } from '../state/shortcuts.ts';
import { useSelected, useStore } from '../state/store.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FolderFailure } from '../threads/missing-folder.tsx';
import { RenameField } from '../ui/rename-field.tsx';
import { ContextMenu } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { TypedName } from '../ui/typed-name.ts';
import { enterText } from './file-body.tsx';
import { useEntryActions, type Naming } from './use-entry-actions.ts';
import { nameDragged, useTreeDrop } from './use-tree-drop.ts';

/** So that a menu leaves the mark and the first letters of its line in view. */
const MENU_INDENT = 32;

/** The focus stays on the tree, which says which line is meant: of thousands of lines only those in view exist. */
export function TreeView({ folder }: { folder: WorkFolder }) {
  const { api, projects } = useWorkspace();
  const { tree, files, place } = folder;
  const rows = useStore(tree.rows);
  const failure = useStore(tree.failure);
  // This and `isMissing` are read only as dependencies of the effect that follows the tree: when
  // either changes, following ends and begins anew.
  const projectPath = useSelected(projects.list, (list) => list?.find(({ id }) => id === place.projectId)?.path);
  const isMissing = useSelected(projects.missing, (missing) => missing.has(place.projectId));
  const shown = useStore(files.shown);
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  // A path and not an index, because rows move when a folder above them opens or closes. It begins
  // at the file that is shown and then goes its own way: arrows move it without opening anything.
  const [at, setAt] = useState<string | null>(shown);
  // Made once for the life of the tree, so that what it keeps from one key to the next outlasts
  // the renders between them.
  const [typed] = useState(() => new TypedName());
  const [naming, setNaming] = useState<Naming | null>(null);
  const actions = useEntryActions(folder, setNaming, setAt);
  const drop = useTreeDrop(folder, (path) => rows?.find((entry) => entry.path === path));
  useEffect(
    () => tree.follow(),
    // The folder of a project may go while somebody looks, and be found again.
    [tree, projectPath, isMissing],
  );
  // What is gone stands for no other: the next key could delete that.
  const index = at === null ? 0 : (rows?.findIndex((row) => row.path === at) ?? 0);
  const paste = useEffectEvent((event: ClipboardEvent) => {
    // The listener hears every paste in the document. One into the name field or the text of a
    // file is not about the tree, so the tree itself must have the focus.
    if (document.activeElement === scroller.current) void actions.paste(rows?.[index], event.clipboardData);
  });
  useEffect(() => {
    // It names the place of the selection, and a tree has none.
    const hear = (event: ClipboardEvent) => paste(event);
    document.addEventListener('paste', hear);
    return () => document.removeEventListener('paste', hear);
  }, []);
  const revealed = useStore(tree.revealed);
  const bringIntoView = useEffectEvent((wanted = at) => {
    const place = rows?.findIndex(({ path }) => path === wanted) ?? -1;
    if (place >= 0) list.current?.scrollToIndex(place, { align: 'nearest' });
  });
  useEffect(() => bringIntoView(), []);
  // A path set here is a request that is used once: its row is scrolled to, the mark stays where
  // it is, and null makes room for the same path to be asked for again.
  useEffect(() => {
    if (revealed === null) return;
    bringIntoView(revealed);
    tree.revealed.set(null);
  }, [tree, revealed]);

  // Null means not read yet, while an empty list is an empty folder. Hooks must stay above this
  // return, or their number would change once the rows arrive.
  if (!rows)
    return (
      <div className="dock-state">
        <WorkingLine>Reading the files</WorkingLine>
      </div>
    );
  // Any number will do, as it is held within the rows: of 5 rows, PageDown from index 3 asks for
  // 23 and gets 4. Without rows the lookup finds nothing and the mark stays.
  const go = (next: number) => {
    const row = rows[Math.min(Math.max(next, 0), rows.length - 1)];
    if (!row) return;
    setAt(row.path);
    list.current?.scrollToIndex(rows.indexOf(row), { align: 'nearest' });
  };
  const goToTyped = (letter: string) => {
    const names = rows.map(({ name }) => name);
    const next = typed.lead(names, index, letter);
    if (next >= 0) go(next);
  };
  // The browser would open it in the middle of the tree, beside a line that it isn't about.
  const openMenu = () => {
    // A line that is scrolled far out of view has no element, so the tree stands in for it. The
    // event has to bubble from there to reach `choose` and the menu; from the tree it names no
    // line, and the mark stays.
    const line = document.getElementById(`file-${index}`) ?? scroller.current;
    const { left = 0, bottom = 0 } = line?.getBoundingClientRect() ?? {};
    const place = { clientX: left + MENU_INDENT, clientY: bottom };
    line?.dispatchEvent(new window.MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...place }));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const entry = rows[index];
    // Keys typed in a name field bubble up to here, too. Without this, Delete in a name would go
    // for the file.
    if (event.target !== scroller.current) return;
    const chord = chordOf(event, api.windowInfo.platform);
    // One sign, alone or with Shift, is a letter of a name to look for; `F2` and `Mod C` are
    // longer and go on to the steps. It stands before the check for an entry, so that typing finds
    // a line even when none is marked.
    if (/^(?:Shift )?\S$/.test(chord)) {
      event.preventDefault();
      return goToTyped(event.key);
    }
    // The marked path is gone or there are no rows. An arrow then marks the first row, and other
    // keys do nothing.
    if (!entry) {
      if (event.key.startsWith('Arrow')) go(0);
      return;
    }
    const isOpen = tree.isOpen(entry);
    const steps: Record<string, (() => void) | undefined> = {
      'Mod C': () => actions.copy(entry, 'copy'),
      'Mod X': () => actions.copy(entry, 'move'),
      ArrowDown: () => go(index + 1),
      ArrowUp: () => go(index - 1),
      Home: () => go(0),
      End: () => go(rows.length - 1),
      PageDown: () => go(index + 20),
      PageUp: () => go(index - 20),
      ArrowRight: () => {
        // On a folder that is already open it goes one row down, which is the first entry inside,
        // if there is one.
        if (entry.kind === 'directory' && !isOpen) void tree.toggle(entry.path, true);
        else go(index + 1);
      },
      ArrowLeft: () => {
        // From `src/lib/a.ts` this leads to `src/lib`. An entry at the top has an empty parent,
        // which no row matches, so the -1 is held to the first row.
        if (isOpen) void tree.toggle(entry.path, false);
        else go(rows.findIndex((each) => each.path === parentOf(entry.path)));
      },
      Enter: () => {
        actions.open(entry);
        if (entry.kind === 'file') enterText();
      },
      F2: () => setNaming({ kind: 'rename', path: entry.path }),
      Delete: () => actions.remove(entry),
      ContextMenu: openMenu,
      'Shift F10': openMenu,
    };
    const step = steps[chord];
    // Keys without a step keep what the browser does with them, as its own action is prevented
    // only below.
    if (!step) return;
    event.preventDefault();
    step();
  };
  // One menu serves every line: it is about the line below the pointer, or else the one the keyboard means.
  const choose = (event: MouseEvent<HTMLElement>) => {
    // The title of a line is its whole path, which is how the element leads back to its entry.
    // Beside the lines there is none, and the mark stays.
    const path =
      event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[role=treeitem]')?.title : undefined;
    if (path) setAt(path);
    actions.prepareMenu();
  };
  // Null or an empty name only closes the field. `naming` still holds its value after the reset,
  // since this render's variable doesn't change.
  const done = (name: string | null) => {
    setNaming(null);
    if (naming && name)
      void actions.name(naming, name).then((entry) => {
        // After a rename the mark still has the old path, which may match no row any more. Without
        // an entry in return it isn't moved.
        if (entry) setAt(entry.path);
      });
  };

  return (
    <ContextMenu entries={actions.entries(rows[index])}>
      <div
        ref={scroller}
        className="scroll tree"
        role={rows.length ? 'tree' : 'group'}
        aria-label="Files"
        tabIndex={0}
        aria-activedescendant={rows[index] && `file-${index}`}
        onKeyDown={onKeyDown}
        onContextMenu={choose}
        data-over={drop.over === '' || undefined}
        onDragOver={drop.onDragOver}
        onDragLeave={drop.onDragLeave}
        onDrop={drop.onDrop}
      >
        {naming && naming.kind !== 'rename' && <RenameField title="" next={scroller} onDone={done} />}
        {failure && (
          <div className="dock-state">
            <FolderFailure place={place} reason={failure} onRetry={() => void tree.load()} />
          </div>
        )}
        {!rows.length && !naming && !failure && (
          <div className="dock-state">
            <StateLine
              mark="todo"
              action={
                <button type="button" className="plain" onClick={() => setNaming({ kind: 'file', path: '' })}>
                  New file
                </button>
              }
            >
              This folder is empty.
            </StateLine>
          </div>
        )}
        <Virtualizer ref={list} scrollRef={scroller} data={rows}>
          {(entry, place) =>
            naming?.kind === 'rename' && naming.path === entry.path ? (
              <RenameField
                key={entry.path}
                title={entry.name}
                selected={entry.kind === 'file' ? nameWithoutEnding(entry.name).length : undefined}
                next={scroller}
                onDone={done}
              />
            ) : (
              <TreeLine
                key={entry.path}
                id={`file-${place}`}
                entry={entry}
                isOpen={tree.isOpen(entry)}
                folder={folder}
                chosen={place === index}
                shown={entry.path === shown}
                over={drop.over === entry.path}
                onClick={() => {
                  setAt(entry.path);
                  actions.open(entry);
                }}
              />
            )
          }
        </Virtualizer>
      </div>
    </ContextMenu>
  );
}

/**
 * Two marks can stand on different lines: `chosen` is where the keys act, `shown` is the file that
 * is open. The line never takes the focus itself.
 */
function TreeLine({
  id,
  entry,
  isOpen,
  folder,
  chosen,
  shown,
  over,
  onClick,
}: {
  /**
   * Must be `file-` and the index of the row, as the tree's `aria-activedescendant` and `openMenu`
   * find the line by it.
   */
  id: string;
  entry: ProjectFileEntry;
  isOpen: boolean;
  folder: WorkFolder;
  chosen: boolean;
  shown: boolean;
  over: boolean;
  onClick: () => void;
}) {
  const { api } = useWorkspace();
  // A closed folder stands for what lies in it.
  const dirty = useSelected(folder.files.all, (all) =>
    entry.kind === 'directory'
      ? !isOpen && folder.files.unsaved().some((path) => isWithinDirectory(entry.path, path))
      : (all.get(entry.path)?.dirty ?? false),
  );
  // Counted from the slashes: `src/lib/a.ts` has depth 2 and level 3, `a.ts` has depth 0 and level
  // 1.
  const depth = entry.path.split('/').length - 1;
  const style: CSSProperties & Record<`--${string}`, number> = { '--depth': depth };
  // Other programs get the file itself, which must be at hand before the drag begins; one on another machine never is.
  const offer = (event: PointerEvent) => {
    // This runs at the press, before anyone knows whether a drag will follow; `nameDragged` names
    // the entry once one begins.
    const { projectId, scopeBucketId, threadId } = folder.place;
    if (event.button === 0 && !parseRemoteScopeKey(scopeBucketId))
      api.startFileDrag(projectId, [entry.path], scopeBucketId, threadId);
  };
  return (
    <div
      id={id}
      role="treeitem"
      className={entry.ignored ? 'item file-item past' : 'item file-item'}
      style={style}
      title={entry.path}
      aria-level={depth + 1}
      aria-expanded={entry.kind === 'directory' ? isOpen : undefined}
      aria-selected={shown}
      data-chosen={chosen || undefined}
      data-over={over || undefined}
      onClick={onClick}
      onDoubleClick={entry.kind === 'file' ? enterText : undefined}
      draggable
      onPointerDown={offer}
      onDragStart={(event) => nameDragged(event.dataTransfer, folder.place, entry)}
    >
      {entry.kind === 'directory' ? <ChevronRight className="i fold" /> : <span className="i" />}
      <span className="name">{nameOf(entry.path)}</span>
      {dirty && <span className="fact">not saved</span>}
      {entry.further && <span className="fact">{entry.further.toLocaleString('en')} more are not listed</span>}
    </div>
  );
}
