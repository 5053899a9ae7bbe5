/*
 * Shows the pages of one design as a board of tiles, and lets the user arrange, group and open
 * them. The hook for a design asks for its canvas state, its pages and its stored arrangement, and
 * hands them to the board together, so whoever renders the board must call the hook first.
 * Arranging sends a request and changes nothing here. The new order appears once the arrangement
 * has been asked for again. Opening a page is a hook of its own, which loads the page and then
 * brings the browser dock forward.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { CANVAS_PATH, isCanvasEntry, MAX_DESIGN_SCREENS } from '../../lib/design/screen-entries.ts';
import type { DesignScreen, ScreenBoard, ScreenCanvasState } from '../../lib/types/design.ts';
import { isAbsolutePath } from '../../lib/path-text.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { BoardGroup, BoardTile } from '../ui/patterns/board.tsx';
import { Tiles } from '../ui/patterns/board.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer, type Answer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { moment } from '../ui/times.ts';
import { arrangeScreens, shifted, type ScreenGroupShown } from './arrangement.ts';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { ScreenPicture } from './screen-picture.tsx';
import { useFilesVersion, useStudioVersion } from './studio-news.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

export interface Design {
  canvas: ScreenCanvasState | undefined;
  /**
   * The whole answer and not just its value, because the board has to tell a failure from a
   * reading that isn't done yet.
   */
  screens: Answer<readonly DesignScreen[]> | null;
  /**
   * Undefined until it has been read, and also for a directory with an absolute path. The tiles
   * then have no menu and can't be moved.
   */
  board: ScreenBoard | undefined;
  /** Cards or a list is no change of a design, and nobody tells of it. */
  refresh: () => void;
}

export function useDesign(place: WorkPlace): Design {
  const { api } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const [refreshed, setRefreshed] = useState(0);
  const version = useStudioVersion(projectId);
  // Files change in the middle of a turn, when the project's own count stands still. With counts 3
  // and 7 this is “3 7”, and a page saved during the turn makes it “3 8”: canvas and pages are
  // asked for again, while the arrangement, at “3 0”, is left alone.
  const files = `${version} ${useFilesVersion()}`;
  const key = keyOfWork(place);
  const canvas = useAnswer(key, () => api.invoke('design:screenCanvas', projectId, threadId, directory), files);
  const screens = useAnswer(
    key,
    // Without their pictures, which each tile asks for.
    async () => (await api.invoke('design:screens', projectId, threadId, directory, 0)).filter(isOwnScreen),
    files,
  );
  const board = useAnswer(
    key,
    // A folder of another checkout has no place in the project, and so no arrangement.
    async () =>
      isAbsolutePath(directory) ? undefined : api.invoke('design:screenBoard', projectId, threadId, directory),
    `${version} ${refreshed}`,
  );
  return {
    canvas: canvas?.value,
    screens,
    board: board?.value,
    // Only the version of the board holds this count, so a refresh doesn't read the pages or the
    // canvas again.
    refresh: () => setRefreshed((now) => now + 1),
  };
}

/**
 * The canvas is the page that shows all the others, so it gets no tile and doesn't count towards
 * the number of screens.
 */
const isOwnScreen = ({ entry }: DesignScreen): boolean => !isCanvasEntry(entry);

interface Props {
  place: WorkPlace;
  design: Design;
  chosen: string | undefined;
  onChoose: (entry: string) => void;
}

export function Screens({ place: work, design, chosen, onChoose }: Props) {
  const { projectId, threadId, directory } = work;
  const { api, notices } = useWorkspace();
  const now = useNow(60_000);
  const [naming, setNaming] = useState<Naming | null>(null);
  const { canvas, board } = design;
  // Undefined both before the first answer and in an answer without a value. The failure is looked
  // at first, or a failed reading without a value would look as if it were still going on. An
  // empty list is a value and gets its own line.
  const screens = design.screens?.value;
  if (design.screens?.failure) return <StateLine mark="fail">{design.screens.failure}</StateLine>;
  if (!screens) return <WorkingLine>Reading the design</WorkingLine>;
  if (screens.length === 0)
    return <StateLine mark="todo">This design has no screens yet. Each page in its folder appears here.</StateLine>;

  // Pages can be there before the arrangement is, or without one. They then stand ungrouped, the
  // latest first.
  const shown = arrangeScreens(screens, board ?? { groups: [], placements: [], order: 'latest' });
  const change = (run: () => Promise<unknown>): void => void notices.attempt(run);
  // Takes the complete list of the group in its new order, not only the page that moved. A null
  // group stands for the pages outside of any group.
  const place = (groupId: string | null, entries: string[]): void =>
    change(() => api.invoke('design:placeScreens', projectId, threadId, directory, groupId, entries));
  const entriesOf = ({ screens: own }: ScreenGroupShown<DesignScreen>): string[] => own.map(({ entry }) => entry);

  const groupMenu = (group: ScreenGroupShown<DesignScreen>, id: string): readonly MenuEntry[] => {
    // Taken from the stored board, so the ungrouped pages don't count as a neighbour. With groups
    // a, b and c, “Move up” is off for a and “Move down” for c. A single group has both off.
    const ids = board?.groups.map((each) => each.id) ?? [];
    const reorder = (by: -1 | 1) => (): void =>
      change(() => api.invoke('design:reorderScreenGroups', projectId, threadId, directory, shifted(ids, id, by)));
    return [
      {
        label: 'Rename…',
        run: () =>
          setNaming({
            title: 'Rename the group',
            label: 'Name',
            confirm: 'Rename',
            value: group.name,
            save: (name) => api.invoke('design:renameScreenGroup', projectId, threadId, directory, id, name),
          }),
      },
      { label: 'Move up', disabled: ids[0] === id, run: reorder(-1) },
      { label: 'Move down', disabled: ids.at(-1) === id, run: reorder(1) },
      {
        label: 'Remove the group',
        apart: true,
        run: () => change(() => api.invoke('design:removeScreenGroup', projectId, threadId, directory, id)),
      },
    ];
  };
  const tileOf = (screen: DesignScreen, group: ScreenGroupShown<DesignScreen>): BoardTile => {
    const { entry, name, updatedAt } = screen;
    // The order as shown, whatever rule it came from. “Earlier” and “Later” start from what the
    // user sees and send all of it.
    const entries = entriesOf(group);
    // Pictures are left out only when the board says “list”. Without a board the view is
    // undefined, and the tiles have them.
    return {
      id: entry,
      name,
      facts: [moment(updatedAt, now)],
      ...(board?.view !== 'list' && { thumb: <ScreenPicture place={work} screen={screen} /> }),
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
    // The board wants a string, so the ungrouped pages go by an empty id. A drop turns it back
    // into null. Folding and the menu are only for groups with a real id, as their requests name
    // one.
    return {
      id: id ?? '',
      name,
      fact: own.length,
      tiles: own.map((screen) => tileOf(screen, group)),
      ...(id !== null && {
        folding: {
          folded: collapsed,
          onFold: (folded) =>
            change(() => api.invoke('design:setScreenGroupCollapsed', projectId, threadId, directory, id, folded)),
        },
        under: (
          <Menu
            entries={() => groupMenu(group, id)}
            trigger={<IconButton label={`More on ${name}`} icon={Ellipsis} className="icon small" title="More" />}
          />
        ),
      }),
    };
  });
  // Until the canvas has been read there is nothing to complain about, so both fall back to
  // showing no line.
  const { orphanFrames = [], metadataError } = canvas ?? {};
  return (
    <>
      {metadataError && <StateLine mark="fail">canvas.json can’t be read: {metadataError}</StateLine>}
      {orphanFrames.length > 0 && (
        <StateLine mark="fail">canvas.json names pages that are gone: {orphanFrames.join(', ')}</StateLine>
      )}
      {screens.length === MAX_DESIGN_SCREENS && (
        <StateLine mark="todo">A board shows the first {MAX_DESIGN_SCREENS} pages of a design.</StateLine>
      )}
      <Tiles
        label="Screens"
        groups={groups}
        chosen={chosen}
        onChoose={onChoose}
        isOrdered
        onMove={
          board &&
          ((entry, group, to) => {
            const target = shown.find(({ id }) => (id ?? '') === group);
            // The moved page is taken out first, so the same steps serve a move within a group and
            // one from another group. In a, b, c, dropping a after c leaves b, c, finds c at 1 and
            // inserts at 2: b, c, a.
            const others = (target ? entriesOf(target) : []).filter((each) => each !== entry);
            const beside = to ? others.indexOf(to.beside) : -1;
            // A page dropped beside itself is no longer among the others. Without this return it
            // would count as not found and go to the end.
            if (to?.beside === entry) return;
            // Without a neighbour, or with one that isn't in this group, the page goes last.
            place(group || null, others.toSpliced(beside < 0 ? others.length : beside + Number(to?.after), 0, entry));
          })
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
    // Has to start before the wait, so that it covers whatever the user does while the page is
    // opening.
    const hasGoneOn = navigation.watch();
    const opened = await notices.attempt(() =>
      api.invoke('design:open', projectId, threadId, directory, entry, true, kind),
    );
    // A failed opening brings up no browser, and a user who has moved on isn't pulled back.
    if (!opened || hasGoneOn()) return;
    // From a page outside the project, its thread is opened first and the dock after it. Within
    // the project the user stays in the current thread.
    if (workspace.currentThread()?.projectId !== projectId) navigation.openThread(threadId);
    navigation.openDock('browser');
  };
}
