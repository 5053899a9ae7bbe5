import { Ellipsis, LayoutGrid } from 'lucide-react';
import { useState } from 'react';
import type { AuthoredWorkKind, Thread } from '../../lib/types/thread.ts';
import { ExpertsSwitch } from '../design-settings/experts-switch.tsx';
import type { DockProps } from '../feature.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { FilmButtons, FilmStage } from './film-sheet.tsx';
import { HistorySection } from './history-section.tsx';
import { MissingWork } from './missing-work.tsx';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { Screens, useDesign, useOpenScreen } from './screens.tsx';
import { useStudioVersion } from './studio-news.ts';
import { exportEntries, folderEntries, orderEntries } from './work-actions.ts';
import type { WorkPlace } from './work-history.ts';
import './studio.css';

/** What the thread designs: its screens and their history. */
export function StudioPanel({ thread }: DockProps) {
  const { api } = useWorkspace();
  const { id, projectId } = thread;
  const version = `${useStudioVersion(projectId)} ${thread.status}`;
  const answer = useAnswer(id, () => api.invoke('design:getState', projectId, id), version);
  const [picked, setPicked] = useState<string | null>(null);
  if (answer?.failure) return <FailedAnswer of={answer} />;
  if (!answer?.value) return <WorkingLine>Looking for designs</WorkingLine>;
  const { items, kind, root, current } = answer.value;
  const designs = items.filter(({ missing }) => !missing);
  const chosen = designs.find(({ directory }) => directory === (picked ?? current?.directory)) ?? designs[0];
  const lost = items.find(({ directory, missing }) => missing && directory === current?.directory);
  const loss = lost && <MissingWork place={{ projectId, threadId: id, directory: lost.directory }} item={lost} />;
  const experts = <ExpertsSwitch thread={thread} />;
  if (!chosen)
    return (
      <div className="studio-panel">
        {loss ?? (
          <StateLine mark="todo">
            {kind === 'video' ? 'No video yet.' : 'No design yet.'} Ask the agent for screens, with @tdl-design in your
            message. They are kept in {root}.
          </StateLine>
        )}
        {experts}
      </div>
    );
  return (
    <div className="studio-panel">
      {picked === null && loss}
      <Work
        key={chosen.directory}
        kind={kind}
        place={{ projectId, threadId: id, directory: chosen.directory }}
        thread={thread}
        items={designs}
        onPick={setPicked}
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
  place,
  thread,
  items,
  onPick,
}: {
  kind: AuthoredWorkKind;
  place: WorkPlace;
  thread: Thread;
  items: readonly { directory: string; name: string }[];
  onPick: (directory: string) => void;
}) {
  const workspace = useWorkspace();
  const design = useDesign(place);
  const openScreen = useOpenScreen(place);
  const [view, setView] = useState<'screens' | 'history'>('screens');
  const [entry, setEntry] = useState<string | undefined>();
  const [naming, setNaming] = useState<Naming | null>(null);
  const item = items.find(({ directory }) => directory === place.directory);
  return (
    <>
      <div className="toolbar">
        <Pick
          label={kind === 'video' ? 'Film' : 'Design'}
          choices={items.map(({ directory, name }) => ({ value: directory, label: name }))}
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
            setEntry(next);
            void openScreen(next);
          }}
        />
      )}
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}
