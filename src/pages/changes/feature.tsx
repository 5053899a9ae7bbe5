/*
 * Hooks the changes of a thread into the window as a dock tab, a page and commands. The tab's
 * `grow` and the wide command lead to the same page. The undo command relies on `undoable` both
 * for being offered and for finding its turn.
 */
import { callPanel } from '../dock/dock-focus.ts';
import type { DockProps, Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { useStore } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { countStanding } from './change-names.ts';
import { ChangesPanel } from './changes-panel.tsx';
import { isAtWork } from '../state/threads.ts';

export const changes: Feature = {
  dockTabs: [
    {
      id: 'changes',
      name: 'Changes',
      // Most windows show it in their first picture.
      Panel: (props) => <ChangesPanel key={props.thread.id} {...props} />,
      Fact: ChangedCount,
      command: 'wide-changes',
      grow: ({ navigation }) => navigation.openPage('changes'),
    },
  ],
  pages: [
    {
      id: 'changes',
      when: hasThread,
      Page: later(async () => (await import('./changes-page.tsx')).ChangesPage, { ahead: true }),
    },
  ],
  commands: [
    {
      title: 'Undo the last changes of files…',
      also: 'revert turn',
      when: (workspace) => undoable(workspace) !== undefined,
      run(workspace) {
        // Asked again, because the turn may have been undone or an agent may have started since
        // `when` was evaluated.
        const last = undoable(workspace);
        if (!last) return;
        // Chosen before the dock opens, so the turn in question is already the selected one when
        // the panel appears.
        last.changes.choose(last.turn.id);
        workspace.navigation.openDock('changes');
        void last.changes.askUndo(last.turn);
      },
    },
    {
      id: 'wide-changes',
      title: 'Show the changes of this thread',
      also: 'diff',
      keys: 'Mod Shift D',
      when: hasThread,
      run: ({ navigation }) => navigation.openPage('changes'),
    },
    {
      title: 'Show all that this thread has done',
      where: 'Commits, files and commands',
      also: 'usage cost tokens',
      when: hasThread,
      run(workspace) {
        workspace.showWholeThread();
        callPanel(workspace, 'changes');
      },
    },
  ],
};

function ChangedCount({ open }: DockProps) {
  // Looks at the first turn only. Turns that are not there yet count as none, and a count of 0
  // gives no label.
  const [last] = useStore(open.changes.turns) ?? [];
  const files = last && countStanding(last);
  return files ? <span className="fact">{files}</span> : null;
}

function undoable(workspace: Workspace) {
  const changes = workspace.open.get()?.changes;
  // With standing files of 0, 2 and 5 the second turn is taken. While an agent is at work nothing
  // can be undone.
  const turn = changes?.turns.get()?.find((each) => countStanding(each) > 0);
  return changes && turn && !isAtWork(workspace.currentThread()) ? { changes, turn } : undefined;
}
