import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { CANVAS_PATH, designScreenName } from '../../lib/design/screen-entries.ts';
import type { DesignScreenPicture, ScreenBoard, ScreenCanvasState } from '../../lib/types/design.ts';
import { isAbsolutePath } from '../../lib/path-text.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { BoardGroup, BoardTile } from '../ui/board.tsx';
import { Tiles } from '../ui/board.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer, type Answer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { moment } from '../ui/times.ts';
import { arrangeScreens, shifted, type ScreenGroupShown } from './arrangement.ts';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { useStudioVersion } from './studio-news.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

/** Sharp on a screen with twice the pixels. */
const PICTURE_WIDTH = 640;

export interface Design {
  canvas: Answer<ScreenCanvasState> | null;
  screens: readonly DesignScreenPicture[];
  board: ScreenBoard | undefined;
  /** Cards or a list is no change of a design, and nobody tells of it. */
  refresh: () => void;
}

/** The names of a design's screens are there at once, and the pictures follow. */
export function useDesign(place: WorkPlace): Design {
  const { api } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const [refreshed, setRefreshed] = useState(0);
  const version = useStudioVersion(projectId);
  const key = keyOfWork(place);
  const canvas = useAnswer(key, () => api.invoke('design:screenCanvas', projectId, threadId, directory), version);
  const pictures = useAnswer(
    key,
    () => api.invoke('design:screens', projectId, threadId, directory, PICTURE_WIDTH),
    version,
  );
  const board = useAnswer(
    key,
    // A folder of another checkout has no place in the project, and so no arrangement.
    async () => (isAbsolutePath(directory) ? undefined : api.invoke('design:screenBoard', projectId, directory)),
    `${version} ${refreshed}`,
  );
  const named = [...new Set(canvas?.value?.frames.map(({ entry }) => entry))].map((entry) => ({
    entry,
    name: designScreenName(entry),
    updatedAt: 0,
    dataUrl: null,
    width: 0,
    height: 0,
  }));
  const taken = new Map(pictures?.value?.map((picture) => [picture.entry, picture]));
  return {
    canvas,
    screens: named.map((screen) => taken.get(screen.entry) ?? screen),
    board: board?.value,
    refresh: () => setRefreshed((now) => now + 1),
  };
}

interface Props {
  place: WorkPlace;
  design: Design;
  chosen: string | undefined;
  onChoose: (entry: string) => void;
}

export function Screens({ place: { projectId, directory }, design, chosen, onChoose }: Props) {
  const { api, notices } = useWorkspace();
  const now = useNow(60_000);
  const [naming, setNaming] = useState<Naming | null>(null);
  const { canvas, screens, board } = design;
  if (canvas?.failure) return <StateLine mark="fail">{canvas.failure}</StateLine>;
  if (!canvas) return <WorkingLine>Reading the design</WorkingLine>;
  if (screens.length === 0)
    return <StateLine mark="todo">This design has no screens yet. Each page in its folder appears here.</StateLine>;

  const shown = arrangeScreens(screens, board ?? { groups: [], placements: [], order: 'latest' });
  const change = (run: () => Promise<unknown>): void => void notices.attempt(run);
  const place = (groupId: string | null, entries: string[]): void =>
    change(() => api.invoke('design:placeScreens', projectId, directory, groupId, entries));
  const entriesOf = ({ screens: own }: ScreenGroupShown<DesignScreenPicture>): string[] =>
    own.map(({ entry }) => entry);

  const groupMenu = (group: ScreenGroupShown<DesignScreenPicture>, id: string): readonly MenuEntry[] => {
    const ids = board?.groups.map((each) => each.id) ?? [];
    const reorder = (by: -1 | 1) => (): void =>
      change(() => api.invoke('design:reorderScreenGroups', projectId, directory, shifted(ids, id, by)));
    return [
      {
        label: 'Rename…',
        run: () =>
          setNaming({
            title: 'Rename the group',
            label: 'Name',
            confirm: 'Rename',
            value: group.name,
            save: (name) => api.invoke('design:renameScreenGroup', projectId, directory, id, name),
          }),
      },
      { label: 'Move up', disabled: ids[0] === id, run: reorder(-1) },
      { label: 'Move down', disabled: ids.at(-1) === id, run: reorder(1) },
      {
        label: 'Remove the group',
        apart: true,
        run: () => change(() => api.invoke('design:removeScreenGroup', projectId, directory, id)),
      },
    ];
  };
  const tileOf = (screen: DesignScreenPicture, group: ScreenGroupShown<DesignScreenPicture>): BoardTile => {
    const { entry, name, updatedAt, dataUrl } = screen;
    const entries = entriesOf(group);
    return {
      id: entry,
      name,
      facts: [updatedAt > 0 && moment(updatedAt, now)],
      ...(board?.view !== 'list' && {
        thumb: dataUrl ? <img src={dataUrl} alt="" /> : <span className="no-picture" />,
      }),
      ...(board && {
        menu: () => [
          { label: 'Earlier', disabled: entries[0] === entry, run: () => place(group.id, shifted(entries, entry, -1)) },
          {
            label: 'Later',
            disabled: entries.at(-1) === entry,
            run: () => place(group.id, shifted(entries, entry, 1)),
          },
        ],
      }),
    };
  };
  const groups = shown.map((group): BoardGroup => {
    const { id, name, collapsed, screens: own } = group;
    return {
      id: id ?? '',
      name,
      fact: own.length,
      tiles: own.map((screen) => tileOf(screen, group)),
      ...(id !== null && {
        folding: {
          folded: collapsed,
          onFold: (folded) =>
            change(() => api.invoke('design:setScreenGroupCollapsed', projectId, directory, id, folded)),
        },
        under: (
          <Menu
            entries={() => groupMenu(group, id)}
            trigger={
              <button type="button" className="icon small" aria-label={`More on ${name}`} title="More">
                <Ellipsis className="i" />
              </button>
            }
          />
        ),
      }),
    };
  });
  const { orphanFrames = [], metadataError } = canvas.value ?? {};
  return (
    <>
      {metadataError && <StateLine mark="fail">canvas.json can’t be read: {metadataError}</StateLine>}
      {orphanFrames.length > 0 && (
        <StateLine mark="fail">canvas.json names pages that are gone: {orphanFrames.join(', ')}</StateLine>
      )}
      <Tiles
        label="Screens"
        groups={groups}
        chosen={chosen}
        onChoose={onChoose}
        onMove={
          board && board.groups.length > 0
            ? (entry, group) => {
                const target = shown.find(({ id }) => (id ?? '') === group);
                place(group || null, [...(target ? entriesOf(target) : []).filter((each) => each !== entry), entry]);
              }
            : undefined
        }
      />
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}

/** Opens a screen, or the canvas with all of them, in the browser. */
export function useOpenScreen({ projectId, threadId, directory }: WorkPlace, kind: AuthoredWorkKind | null = null) {
  const workspace = useWorkspace();
  return async (entry: string | null = CANVAS_PATH): Promise<void> => {
    const { api, notices, navigation } = workspace;
    const opened = await notices.attempt(() =>
      api.invoke('design:open', projectId, threadId, directory, entry, true, kind),
    );
    if (!opened) return;
    if (workspace.openThread()?.projectId !== projectId) navigation.openThread(threadId);
    navigation.openDock('browser');
  };
}
