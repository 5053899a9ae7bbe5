/*
 * Draws one design as a sheet and a side view. The sheet has a toolbar above the screens; the side
 * view has the chosen screen, its other states on the canvas and its history. Neither keeps the
 * choice itself: both take the chosen screen as a prop, and the sheet reports a new one through
 * onChoose. Names are asked for through one shared dialog, which a menu entry opens by setting the
 * naming state. The view switch and the entry for a new group appear only once useDesign has given
 * a board.
 */
import { ChevronDown, Ellipsis } from 'lucide-react';
import { useState } from 'react';
import type { WorkFolderEntry } from '../../lib/types/design.ts';
import { designScreenName } from '../../lib/design/screen-entries.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Segments } from '../ui/segments.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { HistorySection } from './history-section.tsx';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { Screens, useDesign, useOpenScreen } from './screens.tsx';
import { useStudioVersion } from './studio-news.ts';
import { exportEntries, folderEntries, orderEntries } from './work-actions.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

/**
 * The values are what design:setScreenView receives and what board.view is matched against, so
 * they must stay in step with both. Without "as const" they would widen to plain strings.
 */
const VIEWS = [
  { value: 'cards', label: 'Cards' },
  { value: 'list', label: 'List' },
] as const;

interface Props {
  place: WorkPlace;
  item: WorkFolderEntry;
  /**
   * Undefined means that no screen is chosen; otherwise this is compared with the entries that
   * Screens reports.
   */
  screen: string | undefined;
  /**
   * Called only for a screen other than the chosen one. Choosing the same one again opens it
   * instead: with "a.html" chosen, "b.html" comes through here, while "a.html" goes to openScreen.
   */
  onChoose: (screen: string) => void;
}

/** The board of one design. */
export function DesignSheet({ place, item, screen, onChoose }: Props) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const design = useDesign(place);
  // Called without an entry it serves the button for the whole canvas, and with an entry it opens
  // that one screen.
  const openScreen = useOpenScreen(place, 'design');
  // Null means no dialog. The setter also goes to folderEntries, so entries built there can open
  // the same dialog.
  const [naming, setNaming] = useState<Naming | null>(null);
  const { board } = design;
  // Nothing is created yet. This only describes the question, and the group is made when the
  // dialog is confirmed and calls save.
  const newGroup = (): void =>
    setNaming({
      title: 'New group of screens',
      label: 'Name',
      confirm: 'Make it',
      // NameDialog passes the name trimmed and never empty. It awaits this promise, so a refusal
      // reaches the form instead of being lost.
      save: (name) => api.invoke('design:createScreenGroup', place.projectId, place.threadId, place.directory, name),
    });
  return (
    <>
      <div className="toolbar studio-toolbar">
        <b className="cut">{item.name}</b>
        {design.screens?.value && <span className="fact">{count(design.screens.value.length, 'screen')}</span>}
        <span className="push" />
        {board && (
          <Segments
            label="Show as"
            choices={VIEWS}
            value={board.view}
            onChange={(view) =>
              void notices.attempt(async () => {
                // The shown value comes from board.view and not from local state, so the switch
                // moves only after the refresh. If this call rejects, the refresh is skipped and
                // the old view stays selected.
                await api.invoke('design:setScreenView', view);
                design.refresh();
              })
            }
          />
        )}
        <button type="button" className="quiet" onClick={() => void openScreen()}>
          Open the canvas
        </button>
        <Menu
          entries={() => exportEntries(workspace, place)}
          trigger={
            <button type="button" className="pick">
              <b>Export</b>
              <ChevronDown className="i" />
            </button>
          }
        />
        <Menu
          entries={() => [
            ...(board ? [{ label: 'New group of screens…', run: newGroup }] : []),
            ...orderEntries(workspace, place, board),
            ...folderEntries(workspace, place, 'design', item, setNaming),
          ]}
          trigger={<IconButton label="More" icon={Ellipsis} />}
        />
      </div>
      <Screens
        place={place}
        design={design}
        chosen={screen}
        onChoose={(entry) => (entry === screen ? void openScreen(entry) : onChoose(entry))}
      />
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}

/** The chosen screen, what its controls open, and every step back. */
export function DesignSide({ place, screen }: { place: WorkPlace; screen: string | undefined }) {
  const workspace = useWorkspace();
  const { projectId, threadId, directory } = place;
  const openScreen = useOpenScreen(place, 'design');
  // The version from useStudioVersion goes in beside the key, so the answer can follow changes in
  // the project as well as a change of work. The value is undefined until an answer has arrived.
  const canvas = useAnswer(
    keyOfWork(place),
    () => workspace.api.invoke('design:screenCanvas', projectId, threadId, directory),
    useStudioVersion(projectId),
  )?.value;
  // Keeps only frames of the chosen screen that carry a state, since the plain screen already has
  // its own section above. Of the frames a.html, a.html with a state and b.html with a state,
  // choosing a.html leaves one. Before the canvas arrives the list is empty, and the section is
  // not drawn.
  const states = canvas?.frames.filter(({ entry, state }) => entry === screen && state) ?? [];
  return (
    <>
      {screen !== undefined && (
        <section>
          <h2>{designScreenName(screen)}</h2>
          <p>Open it to try it, and to pin a comment for the agent to any element.</p>
          <div className="answers">
            <button type="button" className="primary" onClick={() => void openScreen(screen)}>
              Open
            </button>
            <Menu
              entries={() => exportEntries(workspace, place, screen)}
              trigger={
                <button type="button" className="pick">
                  <b>Export</b>
                  <ChevronDown className="i" />
                </button>
              }
            />
          </div>
        </section>
      )}
      {states.length > 0 && (
        <section>
          <div className="label">
            <h2>Also on the canvas</h2>
          </div>
          {states.map(({ title, state }) => (
            <button
              key={JSON.stringify(state)}
              type="button"
              className="item row bare"
              title="Show it on the canvas"
              onClick={() => void openScreen()}
            >
              <span className="name">{title ?? 'Another state'}</span>
            </button>
          ))}
        </section>
      )}
      <HistorySection key={screen} place={place} entry={screen} />
    </>
  );
}
