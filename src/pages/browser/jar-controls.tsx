/*
 * Toolbar buttons for what a tab's jar holds: site permissions, the box in use and the downloads.
 * Each opens a menu that the main process draws, at a point that menuPoint takes from the click.
 * The buttons themselves show only a summary, drawn from the row, the list of boxes and the
 * download events.
 */
import { ChevronDown, Download } from 'lucide-react';
import { useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { useDownloads } from './downloads.ts';
import { useBoxes } from './kept-list.ts';
import { menuPoint } from './menu-point.ts';
import type { TabRow } from './tab-row.ts';

/** The sign in the address field, which opens what the tab's jar allows and keeps. */
export function Padlock({ row, children }: { row: TabRow | undefined; children: ReactNode }) {
  const { api, notices } = useWorkspace();
  const box = useBoxes().find(({ id }) => id === row?.boxId);
  const [isOpen, setIsOpen] = useState(false);
  // The menu isn't part of this page, so only this event tells that it has closed.
  useEffect(() => api.on('browser:siteMenuClosed', () => setIsOpen(false)), [api]);
  const open = (event: MouseEvent): void => {
    if (!row) return;
    const { projectId, boxId } = row;
    // An address that is missing or can't be parsed gives null, and host and origin are then sent
    // as empty strings.
    const { host = '', origin = '' } = URL.parse(row.url ?? '') ?? {};
    // Taken while the click is handled, since React clears currentTarget afterwards.
    const at = menuPoint(event);
    setIsOpen(true);
    void notices.attempt(async () => {
      try {
        await api.invoke('browser:siteMenu', projectId, host, origin, boxId, box?.name ?? '', ...at);
      } catch (error) {
        // A menu that failed to open may send no closing event, so the button is reset here. The
        // error is thrown on for attempt to handle.
        setIsOpen(false);
        throw error;
      }
    });
  };
  return (
    <button
      type="button"
      className="padlock"
      aria-label="Permissions and site data"
      title="Permissions and site data"
      aria-haspopup="menu"
      aria-expanded={isOpen}
      disabled={!row}
      onClick={open}
    >
      {children}
    </button>
  );
}

/** Whose cookies a tab of the dock uses. Absent until the global browser has a box. */
export function BoxPick({ row, onPick }: { row: TabRow; onPick: (boxId: string | null) => void }) {
  const { api, notices, projects } = useWorkspace();
  const boxes = useBoxes();
  // Stands after the hooks, which React needs to be called in the same order at each rendering.
  if (boxes.length === 0) return null;
  const box = boxes.find(({ id }) => id === row.boxId);
  // Picking the box already in use changes nothing, so the tab isn't reopened for it. A choice
  // whose boxId is null means no box, which differs from having no choice at all.
  const pick = async (at: [number, number]): Promise<void> => {
    const scopeLabel = projects.get(row.projectId)?.name ?? '';
    const input = { scopeLabel, boxes: boxes.map(({ id, name }) => ({ id, name })), currentBoxId: row.boxId };
    const choice = await notices.attempt(() => api.invoke('browser:boxMenu', input, ...at));
    if (choice && choice.boxId !== row.boxId) onPick(choice.boxId);
  };
  return (
    <button type="button" className="pick" aria-haspopup="menu" onClick={(event) => void pick(menuPoint(event))}>
      <b>{box?.name ?? 'No'}</b> box
      <ChevronDown className="i" />
    </button>
  );
}

/**
 * The icon sums up the list: a running download comes first, then a failure of the newest one,
 * else the plain arrow. An older interrupted download no longer shows once a newer one has
 * completed.
 */
export function DownloadsButton({ projectId }: { projectId: string }) {
  const { api, notices } = useWorkspace();
  const downloads = useDownloads(projectId);
  // Undefined until the list was read, which shows the plain icon.
  const isLoading = downloads?.some(({ state, paused }) => state === 'progressing' && !paused);
  // The list is oldest first, so its end is the newest.
  const last = downloads?.at(-1);
  // One that was paused waits for its user, also after a restart.
  const hasFailed = last?.state === 'interrupted' && !last.paused;
  const open = (at: [number, number]): void =>
    void notices.attempt(() => api.invoke('browser:downloadsMenu', projectId, ...at));
  return (
    <button
      type="button"
      className="icon"
      aria-label="Downloads"
      title="Downloads"
      aria-haspopup="menu"
      onClick={(event) => open(menuPoint(event))}
    >
      {isLoading ? (
        <Mark name="run" label="Downloading" />
      ) : hasFailed ? (
        <Mark name="fail" label="The last download was interrupted" />
      ) : (
        <Download className="i" />
      )}
    </button>
  );
}
