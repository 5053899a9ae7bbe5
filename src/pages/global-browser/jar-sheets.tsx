/*
 * Draws the sheet of downloads and the sheet of boxes, with the menu that each line opens. Neither
 * component holds state of its own: the downloads come from a hook, the boxes from the store of
 * the shared tab list. A press on a button or entry calls the workspace's api or changes that
 * list, and the sheets are drawn again from what they read. What can't be taken back goes through
 * a question first, and deleting a box is left to deleteBox because tabs, history and bookmarks
 * have to go along with it.
 */
import { DOWNLOAD_ACTION_LABELS, downloadActions, downloadStatusLabel } from '../../lib/browser/downloads.ts';
import type { BrowserDownload, BrowserDownloadAction } from '../../lib/types/browser/browser-chrome.ts';
import type { GlobalBrowserBox } from '../../lib/types/browser/browser-library.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { useDownloads } from '../browser/downloads.ts';
import { GLOBAL_BROWSER, NO_TABS } from '../browser/kept-list.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { LookMark } from '../ui/look-mark.tsx';
import { Mark } from '../ui/mark.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { Scale } from '../ui/scale.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { askFirst, askForName, askForNewBox } from './editing.ts';
import { deleteBox, globalTabsOf } from './global-tabs.ts';
import { MoreMenu } from './library-sheets.tsx';
import { changed } from './library.ts';
import { lookOf } from './site-mark.tsx';

/**
 * One mark for each download state. Being paused is a flag beside the state and not a state, so
 * DownloadLine has to look at it before it looks here.
 */
const MARKS = { progressing: 'run', completed: 'done', cancelled: 'stop', interrupted: 'fail' } as const;

export function DownloadsSheet() {
  // While there is no list yet, neither lines nor the empty text are drawn, since undefined is not
  // 0. The lines are drawn from a reversed copy, last download on top, and the hook's own array
  // keeps its order.
  const downloads = useDownloads(GLOBAL_BROWSER_PROJECT_ID);
  return (
    <Detail title="Downloads">
      <div className="site-lines">
        {downloads?.toReversed().map((download) => (
          <DownloadLine key={download.id} download={download} />
        ))}
        {downloads?.length === 0 && <StateLine mark="todo">No downloads yet</StateLine>}
      </div>
    </Detail>
  );
}

function DownloadLine({ download }: { download: BrowserDownload }) {
  const { api, notices } = useWorkspace();
  const { id, fileName, url, state, paused, totalBytes, progress, error } = download;
  // The first action becomes the button and the others go into the menu: of three actions, one is
  // on the button and two are in the menu. With no action at all the button falls back to
  // removing, and the menu holds just the link entry.
  const [first = 'remove', ...rest] = downloadActions(download);
  // Calling this with an action only makes the handler, so the same function serves the button and
  // the menu entries.
  const run = (action: BrowserDownloadAction) => () =>
    void notices.attempt(() => api.invoke('browser:downloadAction', id, action));
  const more = (): MenuEntry[] => [
    ...rest.map((action) => ({ label: DOWNLOAD_ACTION_LABELS[action], run: run(action) })),
    { label: 'Copy link', apart: true, run: () => void notices.attempt(() => navigator.clipboard.writeText(url)) },
  ];
  // The scale needs a known size, so a download with a total of 0 bytes shows its status text
  // alone. Progress runs from 0 to 100 but the scale takes a share of 1: 42.4 is drawn as 0.424
  // and read out as 42 %.
  return (
    <div role="group" aria-label={fileName}>
      <div className="record">
        <Mark name={paused ? 'pause' : MARKS[state]} />
        <span className="name cut" title={download.savePath || url}>
          {fileName}
        </span>
        {state === 'progressing' && totalBytes > 0 && (
          <Scale value={progress / 100} ticks={20} label={`${Math.round(progress)} %`} />
        )}
        <span className="fact">{downloadStatusLabel(download)}</span>
        <button type="button" className="quiet" onClick={run(first)}>
          {DOWNLOAD_ACTION_LABELS[first]}
        </button>
        <MoreMenu label={`More for ${fileName}`} entries={more} />
      </div>
      {error && <p className="fact why-stopped">{error}</p>}
    </div>
  );
}

export function BoxesSheet() {
  const workspace = useWorkspace();
  const tabs = globalTabsOf(workspace);
  const list = useStore(tabs.list.store) ?? NO_TABS;
  const add = (
    <button type="button" className="plain" onClick={() => askForNewBox(workspace)}>
      New box
    </button>
  );
  // The number beside a box counts the tabs of this list. Tabs in the dock are kept in a list of
  // their own and are not part of it.
  return (
    <Detail
      title="Boxes"
      lead="Each box has its own sign-ins, history and bookmarks. The tabs of your projects can use it too."
      actions={add}
    >
      <div className="site-lines">
        {list.boxes.map((box) => (
          <div key={box.id} className="record">
            <LookMark look={lookOf(box)} />
            <span className="name cut">{box.name}</span>
            {box.id === list.defaultBoxId && <span className="fact">New tabs open here</span>}
            <span className="fact">{count(list.tabs.filter(({ boxId }) => boxId === box.id).length, 'tab')}</span>
            <MoreMenu label={`More for ${box.name}`} entries={() => boxMenu(workspace, box)} />
          </div>
        ))}
        {list.boxes.length === 0 && <StateLine mark="todo">Make a box to be signed in to one site twice.</StateLine>}
      </div>
    </Detail>
  );
}

function boxMenu(workspace: Workspace, box: GlobalBrowserBox): MenuEntry[] {
  const tabs = globalTabsOf(workspace);
  const { id, name } = box;
  // Read at the moment the menu is built and not subscribed to. The caller passes a function that
  // builds the entries, so each call sees the default of that time.
  const isDefault = tabs.now.defaultBoxId === id;
  const edit = (): void =>
    askForName(workspace, {
      title: 'Name and icon',
      now: box,
      // Works on the boxes as they are when the name is saved, not when the dialog opened, so
      // other changes made meanwhile are kept. If the box has gone by then, no id matches and
      // nothing comes back.
      save: (named) => tabs.list.change(({ boxes }) => ({ boxes: changed(boxes, id, named) })),
    });
  const clear = (): void =>
    askFirst(
      workspace,
      'Clear',
      `Clear the ${name} box?`,
      'Its sign-ins, site data and permissions go, also for the projects that use it.',
      () => workspace.api.invoke('browser:clearBox', GLOBAL_BROWSER_PROJECT_ID, id),
    );
  // The order inside deleteBox shows when it fails: the tabs are forgotten first, so they are gone
  // even if the data could not be removed, while the box is still listed and can be deleted again.
  const remove = (): void =>
    askFirst(
      workspace,
      'Delete',
      `Delete the ${name} box?`,
      'Its tabs close and its downloads stop everywhere. Its sign-ins, history and bookmarks go for good.',
      () => deleteBox(workspace, id),
    );
  return [
    { label: 'New tab in this box', run: () => tabs.open({ ...GLOBAL_BROWSER, boxId: id }) },
    {
      label: 'Open new tabs here',
      checked: isDefault,
      // Works as a switch: on the box that is the default already it sets null, and then no box is
      // the default.
      run: () => tabs.list.change(() => ({ defaultBoxId: isDefault ? null : id })),
    },
    { label: 'Name and icon…', run: edit },
    { label: 'Clear its data…', apart: true, run: clear },
    { label: 'Delete…', run: remove },
  ];
}
