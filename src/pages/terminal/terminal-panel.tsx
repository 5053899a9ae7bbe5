/*
 * Draws the dock's terminal tab for one thread: a row of its tabs, the buttons beside them, and
 * the view of the tab in front. Tabs and the choice among them live in the shared Terminals
 * stores, so the panel can be unmounted without ending anything. On mount, and when the thread
 * moves to another machine, it asks showWhereItWorks for a tab on the right machine, which may
 * open one. The process itself is started by the view, through terminals.start.
 */
import { Plus, X } from 'lucide-react';
import { lazy, Suspense, useEffect, useEffectEvent } from 'react';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isSameFolder } from '../scopes/scope-facts.ts';
import { placeOfThread } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { MissingFolder, useMissingFolder } from '../threads/missing-folder.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { openServed } from '../vantles/open-port.ts';
import { vantlesOf } from '../vantles/vantles.ts';
import { RunMenu } from './run-menu.tsx';
import { endTerminal } from './running-commands.ts';
import { machineOf, nameOfTerminal, type TerminalTab, terminalsOf } from './terminals.ts';
import { WayOut } from './way-out.tsx';
import './terminal.css';

const TerminalView = lazy(() => import('./terminal-view.tsx'));

/** The terminals beside one thread, each in the folder the thread worked in as it began. */
export function TerminalPanel({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const terminals = terminalsOf(workspace);
  const tabs = useStore(terminals.tabs).filter((tab) => tab.threadId === thread.id);
  const chosen = useStore(terminals.shown).get(thread.id);
  // The choice can be missing after a reload or name a closed tab; the first tab then stands in.
  // partsOf and showWhereItWorks take the same first tab when nothing was chosen, and must go on
  // agreeing with this.
  const shown = tabs.find((tab) => tab.id === chosen) ?? tabs[0];
  const machine = machineOf(thread);
  const machines = useStore(vantlesOf(workspace).registry)?.vantles;
  const place = placeOfThread(thread);
  const boards = useStore(workspace.scopes.boards);
  const missing = useMissingFolder(place);
  /** Said only where the thread works elsewhere by now. */
  const placeOf = ({ vantleId, scopeBucketId }: TerminalTab): string | undefined => {
    // The machine is compared first: on another one, the folder says nothing about where the
    // thread works now.
    if (vantleId !== machine) return `on ${machines?.find(({ id }) => id === vantleId)?.name ?? 'a removed Vantle'}`;
    // Built like the thread's own place, so the two can be compared. A tab without a scope leaves
    // the key out and stands for the project's folder.
    const began = { projectId: place.projectId, ...(scopeBucketId && { scopeBucketId }) };
    if (isSameFolder(boards, began, place)) return undefined;
    const scope = boards.get(place.projectId)?.buckets.find(({ id }) => id === scopeBucketId);
    // The tab remembers a scope that the board no longer lists. Without this check it would pass
    // for one in the project's folder.
    if (scopeBucketId && !scope) return 'in a removed scope';
    return scope && isManagedScopeRoot(scope.root) ? `in ${scope.name}` : 'in the project’s folder';
  };
  // An effect event sees the latest thread without being a dependency. Were thread listed below,
  // each new thread object would pull the reader away from a tab on the former machine that they
  // had picked.
  const showWhereItWorks = useEffectEvent(() => terminals.showWhereItWorks(thread));
  useEffect(() => showWhereItWorks(), [thread.id, machine]);
  // Seen before the effect has opened a first terminal, and after the last one was closed, since
  // closing doesn't run the effect again.
  if (!shown) {
    return (
      <div className="dock-state">
        <StateLine
          mark="todo"
          action={
            <button type="button" className="plain" onClick={() => terminals.open(thread)}>
              New terminal
            </button>
          }
        >
          No terminal is open.
        </StateLine>
      </div>
    );
  }
  return (
    <>
      <div className="sum">
        {tabs.map((tab, index) => (
          <button
            key={tab.id}
            type="button"
            className="quiet terminal-tab"
            aria-current={tab === shown || undefined}
            onClick={() => terminals.show(thread.id, tab.id)}
          >
            {nameOfTerminal(tab, index)}
            {placeOf(tab) !== undefined && <span className="fact">{placeOf(tab)}</span>}
            {tab.exitCode !== undefined && <span className="fact">ended</span>}
          </button>
        ))}
        <span className="push" />
        <WayOut />
        <RunMenu thread={thread} />
        <IconButton label="New terminal" icon={Plus} onClick={() => terminals.open(thread)} />
        <IconButton
          label="End this terminal"
          icon={X}
          onClickCapture={dropSecondClick}
          onClick={() => void endTerminal(workspace, shown.id)}
        />
      </div>
      {missing && (
        <div className="dock-state">
          <MissingFolder project={missing} />
        </div>
      )}
      <Suspense fallback={<WorkingLine>Opening the terminal</WorkingLine>}>
        <TerminalView
          key={shown.id}
          id={shown.id}
          start={(size) =>
            terminals.start(shown, thread, size).catch((error: unknown) => {
              // A start may fail because the folder is gone, so the folders are looked for again,
              // which can bring up the notice above.
              void workspace.projects.lookForFolders();
              // XtermScreen needs the rejection to write the reason and offer another try.
              // Swallowed here, the start would count as running.
              throw error;
            })
          }
          onEnd={(exitCode) => terminals.ended(shown.id, exitCode)}
          opens={(address) => openServed(workspace, thread, shown.vantleId, address)}
        />
      </Suspense>
    </>
  );
}
