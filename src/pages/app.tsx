import { ChangesWide } from './changes/changes-wide.tsx';
import { ConversationHead } from './conversation/conversation-head.tsx';
import { ConversationView } from './conversation/conversation-view.tsx';
import { Dock, DockHead } from './dock/dock.tsx';
import { FilesWide } from './files/files-panel.tsx';
import { useOpenFolder } from './files/use-open-folder.ts';
import { CloneDialog } from './first-start/clone-dialog.tsx';
import { FirstStart } from './first-start/first-start.tsx';
import { NewProjectDialog } from './first-start/new-project-dialog.tsx';
import { Palette } from './palette/palette.tsx';
import { AgentConfirmation } from './scopes/agent-confirmation.tsx';
import type { OpenThread } from './state/open-thread.ts';
import { useSelected, useStore } from './state/store.ts';
import { hasChats } from './state/threads.ts';
import { useWorkspace } from './state/workspace.ts';
import { HandoffDialog } from './terminal/handoff-dialog.tsx';
import { ThreadList, ThreadsHead } from './threads/thread-list.tsx';
import { CloseQuestion } from './ui/close-question.tsx';
import { Confirm } from './ui/dialog.tsx';
import { later } from './ui/later.tsx';
import { NoticeList } from './ui/notice-list.tsx';
import { Ready } from './ui/ready.tsx';
import { StateLine, WorkingLine } from './ui/state-line.tsx';
import { useFolderDrop } from './ui/use-folder-drop.ts';
import { useShortcuts } from './ui/use-shortcuts.ts';
import { Rail, RailHead } from './cards/rail.tsx';

const ScopesView = later(async () => (await import('./scopes/scopes-view.tsx')).ScopesView);
const SettingsView = later(async () => (await import('./settings/settings-view.tsx')).SettingsView);

export function App() {
  const workspace = useWorkspace();
  const place = useStore(workspace.navigation.place);
  const asked = useStore(workspace.asked);
  const isOpen = useSelected(workspace.open, (open) => open !== null);
  useShortcuts(workspace);
  useFolderDrop(workspace);
  return (
    <div className="window">
      <div
        className="app"
        data-sheet={place.sheet?.kind}
        data-dock={place.rail ? 'rail' : place.dock && isOpen ? 'open' : 'none'}
        data-called={place.rail || place.dockCalled || undefined}
      >
        <Content />
        {place.palette && <Palette />}
      </div>
      <NoticeList />
      <CloseQuestion />
      <AgentConfirmation />
      <CloneDialog />
      <NewProjectDialog />
      <HandoffDialog />
      {asked && (
        <Confirm
          title={asked.title}
          confirm={asked.confirm}
          onAnswer={(yes) => {
            workspace.asked.set(null);
            if (yes) asked.run();
          }}
        >
          {asked.text}
        </Confirm>
      )}
    </div>
  );
}

function Content() {
  const workspace = useWorkspace();
  const loading = useStore(workspace.loading);
  const { sheet } = useStore(workspace.navigation.place);
  const noProjects = useSelected(workspace.projects.list, (list) => !list?.length);
  const chats = useSelected(workspace.threads.all, hasChats);
  const open = useStore(workspace.open);
  const folder = useOpenFolder();

  if (loading.state === 'loading')
    return (
      <main className="first alone">
        <WorkingLine>Opening your work</WorkingLine>
      </main>
    );
  if (loading.state === 'failed') {
    return (
      <main className="first alone">
        <StateLine
          mark="fail"
          action={
            <button type="button" className="plain" onClick={() => void workspace.load()}>
              Try again
            </button>
          }
        >
          {loading.message}
        </StateLine>
      </main>
    );
  }
  if (sheet?.kind === 'settings') return <SettingsView page={sheet.page} setting={sheet.setting} />;
  if (noProjects && !chats)
    return (
      <>
        <FirstStart />
        <Ready mounted={0} />
      </>
    );
  if (sheet?.kind === 'changes' && open)
    return (
      <>
        <ThreadsHead />
        <ThreadList />
        <ChangesWide changes={open.changes} title={workspace.openThread()?.title ?? ''} />
      </>
    );
  if (sheet?.kind === 'files' && folder)
    return (
      <>
        <ThreadsHead />
        <ThreadList />
        <FilesWide folder={folder} title={workspace.openThread()?.title ?? ''} />
      </>
    );
  const scopesOf = sheet?.kind === 'scopes' && workspace.projects.get(sheet.projectId);
  if (scopesOf)
    return (
      <>
        <ThreadsHead />
        <ThreadList />
        <ScopesView project={scopesOf} />
      </>
    );
  return <Work open={open} />;
}

function Work({ open }: { open: OpenThread | null }) {
  const { rail, dock } = useStore(useWorkspace().navigation.place);
  const beside = !rail && open && dock;
  return (
    <>
      <ThreadsHead />
      <ConversationHead />
      {rail && <RailHead />}
      {beside && <DockHead open={open} tab={beside} />}
      <ThreadList />
      <ConversationView />
      {rail && <Rail />}
      {beside && <Dock open={open} tab={beside} />}
    </>
  );
}
