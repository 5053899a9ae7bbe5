import { Maximize2, X } from 'lucide-react';
import { useEffect, type KeyboardEvent, type ReactNode } from 'react';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { SideChatPanel } from '../aside/side-chat-panel.tsx';
import { ChangesPanel } from '../changes/changes-panel.tsx';
import { useOpenThread } from '../conversation/use-open-thread.ts';
import { FilesPanel } from '../files/files-panel.tsx';
import { useOpenFolder } from '../files/use-open-folder.ts';
import { keyOfPlace } from '../state/file-place.ts';
import { NotesPanel } from '../notes/notes-panel.tsx';
import type { DockTab } from '../state/navigation.ts';
import type { OpenThread } from '../state/open-thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { TasksPanel } from '../tasks/tasks-panel.tsx';
import { TerminalPanel } from '../terminal/terminal-panel.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useKeys } from '../ui/use-keys.ts';

const TABS: { id: DockTab; name: string; fact?: (open: OpenThread) => ReactNode }[] = [
  { id: 'changes', name: 'Changes', fact: (open) => <ChangedCount open={open} /> },
  { id: 'files', name: 'Files' },
  { id: 'terminal', name: 'Terminal' },
  { id: 'tasks', name: 'Tasks' },
  { id: 'aside', name: 'Ask' },
  { id: 'note', name: 'Notes' },
];

/** What the open thread has to show beside its conversation. */
export function DockHead({ open, tab }: { open: OpenThread; tab: DockTab }) {
  const { navigation } = useWorkspace();
  const keys = useKeys();
  const move = (event: KeyboardEvent<HTMLElement>) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    const next = step && TABS[(TABS.findIndex((each) => each.id === tab) + step + TABS.length) % TABS.length];
    if (!next) return;
    event.preventDefault();
    navigation.openDock(next.id);
    document.getElementById(`tab-${next.id}`)?.focus();
  };
  return (
    <header className="bar head-dock">
      <div className="tabs" role="tablist" aria-label="Beside the conversation" onKeyDown={move}>
        {TABS.map(({ id, name, fact }) => (
          <button
            key={id}
            id={`tab-${id}`}
            type="button"
            role="tab"
            aria-selected={id === tab}
            aria-controls="dock"
            tabIndex={id === tab ? 0 : -1}
            onClick={() => navigation.openDock(id)}
          >
            {name} {fact?.(open)}
          </button>
        ))}
      </div>
      <span className="push" />
      {(tab === 'changes' || tab === 'files') && (
        <button
          type="button"
          className="icon"
          aria-label="Wide view"
          title={tab === 'changes' ? `Wide view  ${keys('wide-changes')}` : 'Wide view'}
          onClick={() => navigation.openSheet({ kind: tab })}
        >
          <Maximize2 className="i" />
        </button>
      )}
      <button
        type="button"
        className="icon"
        aria-label="Close the dock"
        title={`Close  ${keys('toggle-dock')}`}
        onClick={() => navigation.closeDock()}
      >
        <X className="i" />
      </button>
    </header>
  );
}

export function Dock({ open, tab }: { open: OpenThread; tab: DockTab }) {
  const folder = useOpenFolder();
  const thread = useOpenThread();
  return (
    <aside id="dock" className="dock" role="tabpanel" aria-labelledby={`tab-${tab}`}>
      {tab === 'changes' && thread && <ChangesPanel key={open.threadId} changes={open.changes} thread={thread} />}
      {tab === 'files' && folder && <FilesPanel key={keyOfPlace(folder.place)} folder={folder} />}
      {tab === 'terminal' &&
        thread &&
        (thread.projectId === INBOX_PROJECT_ID ? (
          <div className="dock-state">
            <StateLine mark="todo">Terminals open in a project. This chat has none.</StateLine>
          </div>
        ) : (
          <TerminalPanel key={thread.id} thread={thread} />
        ))}
      {tab === 'aside' && thread && <Aside thread={thread} open={open} />}
      {tab === 'note' && thread && <NotesPanel key={thread.id} thread={thread} />}
      {tab === 'tasks' && <TasksPanel threadId={open.threadId} />}
    </aside>
  );
}

function Aside({ thread, open }: { thread: Thread; open: OpenThread }) {
  const { api, inbox, sideChats } = useWorkspace();
  const chat = useStore(sideChats.all).get(thread.id);
  useEffect(() => sideChats.open(thread.id), [sideChats, thread.id]);
  // Whoever looks at a side chat has read its answers.
  useEffect(() => {
    if (!chat) return;
    void inbox.dismissSideChat(chat.id);
    return api.on('notification:show', (news) => {
      if (news.temporaryChatId === chat.id) void inbox.dismissSideChat(chat.id);
    });
  }, [api, inbox, chat]);
  return chat ? <SideChatPanel key={chat.id} thread={thread} open={open} chat={chat} /> : null;
}

function ChangedCount({ open }: { open: OpenThread }) {
  const files = useStore(open.changes.turns)?.[0]?.changes.length;
  return files ? <span className="fact">{files}</span> : null;
}
