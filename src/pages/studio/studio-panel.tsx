/*
 * Shows in a thread's dock the design or film that the thread is at, or another one that the user
 * picked. The thread's state and the works of the project come as one answer, from which the panel
 * chooses a single work. A pick is kept in a store outside the panel, and it holds only until the
 * thread goes on to another work. The chosen work gets a toolbar and below it either its screens,
 * its film or its history. When there is nothing to choose, the panel tells of the lost folder or
 * offers to ask for a work.
 */
import { Ellipsis, LayoutGrid } from 'lucide-react';
import { useState } from 'react';
import type { AuthoredWorkKind, Thread } from '../../lib/types/thread.ts';
import { ExpertsSwitch } from '../design-settings/experts-switch.tsx';
import type { DockProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { EmptyPage, FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { AskForWork, NOTHING } from './ask-for-work.tsx';
import { FilmButtons, FilmStage } from './film-sheet.tsx';
import { HistorySection } from './history-section.tsx';
import { MissingWork } from './missing-work.tsx';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { wantedWorkOf, wantWork } from './open-studio.ts';
import { Screens, useDesign, useOpenScreen } from './screens.tsx';
import { useStudioVersion } from './studio-news.ts';
import { exportEntries, folderEntries, orderEntries } from './work-actions.ts';
import type { WorkPlace } from './work-history.ts';
import './studio.css';

/** What the thread designs and films, with its history. */
export function StudioPanel({ thread }: DockProps) {
  const workspace = useWorkspace();
  const { api } = workspace;
  const { id, projectId } = thread;
  // The status is part of it, so the panel also asks again when the thread starts, waits or stops,
  // even if no change in the studio was counted.
  const version = `${useStudioVersion(projectId)} ${thread.status}`;
  // One answer for both, so the state and the list are taken together. If either request fails,
  // the panel shows the failure and not half of the data.
  const ask = () =>
    Promise.all([api.invoke('design:getState', projectId, id), api.invoke('design:projectWork', projectId, id)]);
  const answer = useAnswer(id, ask, version);
  // Read before the early returns below, since React needs the same hooks in each render.
  const wish = useStore(wantedWorkOf(workspace)).get(id);
  if (answer?.failure) return <FailedAnswer of={answer} />;
  if (!answer?.value) return <WorkingLine>Looking for designs</WorkingLine>;
  const [{ items, kind, root, current }, { design, video }] = answer.value;
  // Both kinds go into one list, each work tagged with its own. Missing ones are dropped, so
  // whatever is chosen from it was listed with a folder.
  const works = [
    ...design.map((item) => ({ ...item, kind: 'design' as const })),
    ...video.map((item) => ({ ...item, kind: 'video' as const })),
  ].filter(({ missing }) => !missing);
  // A pick remembers what the thread was at when it was made. Picked while the thread was at a, it
  // holds as long as that is a. Once the agent goes on to b, the pick no longer counts and the
  // panel follows the agent.
  const wanted = wish?.insteadOf === current?.directory ? wish : undefined;
  // From the most to the least exact: the picked directory, any work of the picked kind, the one
  // the thread is at, any work of the thread's kind. Without a pick the first two match nothing.
  const chosen =
    works.find(({ directory }) => directory === wanted?.directory) ??
    works.find((work) => work.kind === wanted?.kind) ??
    works.find(({ directory }) => directory === current?.directory) ??
    works.find((work) => work.kind === kind);
  // Searched in the thread's own items, because the list above no longer has the missing ones.
  const lost = items.find(({ directory, missing }) => missing && directory === current?.directory);
  const loss = lost && <MissingWork place={{ projectId, threadId: id, directory: lost.directory }} item={lost} />;
  const experts = <ExpertsSwitch thread={thread} />;
  if (!chosen)
    return (
      <div className="studio-panel">
        {loss ?? (
          <EmptyPage action={<AskForWork kind={kind} projectId={projectId} thread={thread} />}>
            {NOTHING[kind]} They are kept in {root}.
          </EmptyPage>
        )}
        {experts}
      </div>
    );
  // A pick hides the note on the lost folder, as the user has turned to something else. The key
  // makes each work start at its screens, with no screen chosen.
  return (
    <div className="studio-panel">
      {!wanted && loss}
      <Work
        key={chosen.directory}
        kind={chosen.kind}
        isOwn={chosen.kind === kind}
        place={{ projectId, threadId: id, directory: chosen.directory }}
        thread={thread}
        items={works}
        onPick={(directory) =>
          wantWork(workspace, id, {
            kind: works.find((work) => work.directory === directory)?.kind ?? kind,
            directory,
            insteadOf: current?.directory,
          })
        }
      />
      {experts}
    </div>
  );
}

const viewsOf = (kind: AuthoredWorkKind) =>
  [
    { value: 'screens', label: kind === 'video' ? 'Film' : 'Screens' },
    { value: 'history', label: 'History' },
  ] as const;

function Work({
  kind,
  isOwn,
  place,
  thread,
  items,
  onPick,
}: {
  kind: AuthoredWorkKind;
  /** Of the kind that the thread is at. */
  isOwn: boolean;
  place: WorkPlace;
  thread: Thread;
  items: readonly { directory: string; name: string; kind: AuthoredWorkKind }[];
  onPick: (directory: string) => void;
}) {
  const workspace = useWorkspace();
  // Also runs for a film, which makes no use of it, because a hook can't depend on the kind.
  const design = useDesign(place);
  // Null stands for the kind that the thread is at, so only a work of the other kind has to name
  // its own.
  const openScreen = useOpenScreen(place, isOwn ? null : kind);
  const [view, setView] = useState<'screens' | 'history'>('screens');
  // Kept when the view changes, so the history is shown for the screen that was last chosen.
  const [entry, setEntry] = useState<string | undefined>();
  const [naming, setNaming] = useState<Naming | null>(null);
  const item = items.find(({ directory }) => directory === place.directory);
  // With works of one kind only, a label on each choice would tell nothing.
  const hasBoth = items.some((each) => each.kind !== kind);
  return (
    <>
      <div className="toolbar">
        <Pick
          label={kind === 'video' ? 'Film' : 'Design'}
          choices={items.map((each) => ({
            value: each.directory,
            label: each.name,
            ...(hasBoth && { fact: each.kind === 'video' ? 'Film' : 'Design' }),
          }))}
          value={place.directory}
          onChange={onPick}
        />
        <span className="push" />
        <Segments label="Show" choices={viewsOf(kind)} value={view} onChange={setView} />
        {kind === 'video' ? (
          <FilmButtons place={place} />
        ) : (
          <IconButton label="Open the canvas" icon={LayoutGrid} onClick={() => void openScreen()} />
        )}
        <Menu
          entries={() => [
            ...(kind === 'video'
              ? []
              : [
                  { label: 'Export', entries: exportEntries(workspace, place) },
                  ...orderEntries(workspace, place, design.board),
                ]),
            ...folderEntries(workspace, place, kind, item, setNaming),
          ]}
          trigger={<IconButton label="More" icon={Ellipsis} />}
        />
      </div>
      {view === 'history' ? (
        <div className="scroll">
          <HistorySection place={place} entry={entry} />
        </div>
      ) : kind === 'video' ? (
        <FilmStage place={place} thread={thread} />
      ) : (
        <Screens
          place={place}
          design={design}
          chosen={entry}
          onChoose={(next) => {
            // Marked at once, without waiting for the browser. The mark stays even if the opening
            // fails.
            setEntry(next);
            void openScreen(next);
          }}
        />
      )}
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}
