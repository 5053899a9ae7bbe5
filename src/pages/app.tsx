/*
 * Lays out the whole window. The navigation's place decides what is shown: useSheet turns it into
 * a page with its layout hints, Columns writes those hints as data attributes for the styles, and
 * Content picks what fills the columns. App draws what lies outside the columns, such as notices
 * and the question that waits for a yes or no. If a sheet's project or page is gone, useSheet
 * gives nothing and the window falls back to the conversation.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { EarlyWordsField } from './composer/early-words-field.tsx';
import { ConversationHead } from './conversation/conversation-head.tsx';
import { ConversationView } from './conversation/conversation-view.tsx';
import { Dock, DockHead, useDock } from './dock/dock.tsx';
import { FirstStart } from './first-start/first-start.tsx';
import { Palette } from './palette/palette.tsx';
import type { Sheet } from './state/navigation.ts';
import { useSelected, useStore } from './state/store.ts';
import { hasBegunOutside } from './state/threads.ts';
import { useWorkspace } from './state/workspace.ts';
import { ThreadList, ThreadsHead } from './threads/thread-list.tsx';
import { CloseQuestion } from './window/close-question.tsx';
import { Confirm } from './ui/confirm.tsx';
import { later } from './ui/later.tsx';
import { NoticeList } from './ui/notice-list.tsx';
import { Ready } from './ui/ready.tsx';
import { Slot } from './ui/slot.tsx';
import { FailedLine, WorkingLine } from './ui/state-line.tsx';
import { useCutPastes } from './window/use-cut-pastes.ts';
import { useFolderDrop } from './window/use-folder-drop.ts';
import { useShortcuts } from './window/use-shortcuts.ts';
import { ColumnEdge } from './window/column-edge.tsx';
import { Rail, RailHead } from './cards/rail.tsx';

const ProjectPage = later(async () => (await import('./project/project-page.tsx')).ProjectPage, { ahead: true });
const SettingsView = later(async () => (await import('./settings/settings-view.tsx')).SettingsView, { ahead: true });

export function App() {
  const workspace = useWorkspace();
  const asked = useStore(workspace.asked);
  const palette = useSelected(workspace.navigation.place, (place) => place.palette);
  const sheet = useSheet();
  useShortcuts(workspace);
  useFolderDrop(workspace);
  useCutPastes(workspace);
  return (
    <div className="window">
      <Columns sheet={sheet}>
        <Content sheet={sheet} />
        {palette && <Palette />}
      </Columns>
      <NoticeList />
      <CloseQuestion />
      <EarlyWordsField />
      <Slot name="Overlay" props={{}} />
      {asked && (
        <Confirm
          // The next one has its own safe answer.
          key={asked.title}
          title={asked.title}
          confirm={asked.confirm}
          onAnswer={(yes) => {
            // Cleared before the answer is acted on: `run` or `decline` may ask the next question,
            // which a later clearing would wipe out.
            workspace.asked.set(null);
            if (yes) asked.run();
            else asked.decline?.();
          }}
        >
          {asked.text}
        </Confirm>
      )}
    </div>
  );
}

/** Follows the open thread by itself, so that its children are not drawn again with it. */
function Columns({ sheet, children }: { sheet: ShownSheet | undefined; children: ReactNode }) {
  // The children are elements made by App, so React keeps them as they are when only the stores
  // read here change.
  const { place, floats } = useWorkspace().navigation;
  const { rail, dockCalled, unfolded, wide } = useStore(place);
  const dock = useDock();
  const columns = useRef<HTMLDivElement>(null);
  // Not used in the drawing, only to start the effect again: another letter size can change what
  // the styles decide while the box keeps its size, and then the observer would not report.
  const letters = useSelected(useWorkspace().settings.config, (config) => config?.appFontSize);
  // The styles decide, in sizes of letters.
  useEffect(() => {
    const { current } = columns;
    if (!current) return;
    // The styles hand their decision over in the custom property `--floats`, where `1` means yes.
    // An observer also reports once when it begins to observe, which gives the first value.
    const observer = new ResizeObserver(() =>
      floats.set(getComputedStyle(current).getPropertyValue('--floats') === '1'),
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, [floats, letters]);
  // `|| undefined` removes an attribute altogether; React would write a plain `false` as the text
  // "false", and a selector that asks only for the attribute would still match. The rail goes
  // before the dock: with both open, `data-dock` is `rail` and `data-wide` is absent.
  return (
    <div
      ref={columns}
      className="app"
      data-sheet={sheet?.kind}
      data-folded={sheet?.folds || undefined}
      data-unfolded={unfolded || undefined}
      data-beside={(rail && sheet?.besideRail) || undefined}
      data-wide={(!sheet && !rail && dock && wide.has(dock.tab.id)) || undefined}
      data-dock={rail ? 'rail' : dock ? 'open' : 'none'}
      data-called={rail || dockCalled || undefined}
    >
      {children}
    </div>
  );
}

/**
 * A sheet ready to draw: the content for Content, and the hints that Columns turns into
 * attributes.
 */
interface ShownSheet {
  kind: Sheet['kind'];
  /** The left column shows only its marks. */
  folds: boolean;
  /**
   * Allows the rail to stay next to the page; without it an open rail is not drawn while the page
   * shows.
   */
  besideRail?: boolean | undefined;
  content: ReactNode;
}

/** What stands in the conversation's place, unless what it is about has gone. */
function useSheet(): ShownSheet | undefined {
  const workspace = useWorkspace();
  const sheet = useSelected(workspace.navigation.place, (place) => place.sheet);
  const projects = useStore(workspace.projects.list);
  // The hooks are all above this line, since their number must not depend on whether a sheet is
  // open.
  if (!sheet) return undefined;
  const { kind, subject } = sheet;
  if (kind === 'settings') return { kind, folds: false, content: <SettingsView sheet={sheet} /> };
  if (kind === 'project') {
    // Finds nothing while the list is not loaded or once the project has been removed; the sheet
    // then counts as closed.
    const project = projects?.find(({ id }) => id === sheet.projectId);
    // The key makes React build a new page for another project instead of carrying over the state
    // of the last one.
    const content = project && <ProjectPage key={project.id} project={project} tab={sheet.tab} subject={subject} />;
    return content && { kind, folds: true, content };
  }
  // A page without `when` is always allowed. One whose condition no longer holds is treated like
  // an unknown page.
  const page = workspace.features.pages.find(({ id, when }) => id === sheet.page && (when?.(workspace) ?? true));
  return (
    page && {
      kind,
      folds: !page.keepsThreads,
      besideRail: page.besideRail,
      content: <page.Page key={page.id} subject={subject} />,
    }
  );
}

/**
 * The order of the cases matters: loading and its failure come before everything, then an open
 * sheet, then the first start, and the conversation is what remains.
 */
function Content({ sheet }: { sheet: ShownSheet | undefined }) {
  const workspace = useWorkspace();
  const loading = useStore(workspace.loading);
  // A list that is not there yet counts as empty too, which does no harm below because the loading
  // state is asked first.
  const noProjects = useSelected(workspace.projects.list, (list) => !list?.length);
  const hasBegun = useSelected(workspace.threads.all, hasBegunOutside);
  const rail = useSelected(workspace.navigation.place, (place) => place.rail);
  const hasOpenThread = useStore(workspace.open) !== null;

  if (loading.state === 'loading')
    return (
      <main className="first alone">
        <WorkingLine>Opening your work</WorkingLine>
      </main>
    );
  if (loading.state === 'failed') {
    return (
      <main className="first alone">
        <FailedLine onRetry={() => void workspace.load()}>{loading.message}</FailedLine>
      </main>
    );
  }
  // Settings take all columns, without the thread list that other sheets keep beside them.
  if (sheet?.kind === 'settings') return sheet.content;
  if (sheet)
    return (
      <>
        <ThreadsHead />
        <ThreadList />
        {sheet.content}
        {rail && sheet.besideRail && (
          <>
            <RailHead />
            <Rail />
          </>
        )}
      </>
    );
  // All three must hold. An open thread, or one begun outside a project, leads to the conversation
  // even when there are no projects.
  if (noProjects && !hasBegun && !hasOpenThread)
    return (
      <>
        <FirstStart />
        <Ready mounted={0} />
      </>
    );
  return <Work />;
}

/**
 * The rail and the dock share one place, so head and body must be switched by the same value.
 */
function Work() {
  const rail = useSelected(useWorkspace().navigation.place, (place) => place.rail);
  return (
    <>
      <ThreadsHead />
      <ConversationHead />
      {rail ? <RailHead /> : <DockHead />}
      <ThreadList />
      <ConversationView />
      {rail ? <Rail /> : <Dock />}
      <ColumnEdge side="left" />
      <ColumnEdge side="right" />
    </>
  );
}
