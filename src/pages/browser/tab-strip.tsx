/*
 * Draws a browser's tabs as a row of buttons with a New tab button after them, and keeps no tab
 * state of its own: opening, closing and creating go to the callbacks of whoever passes the rows.
 * What a page is doing now, such as loading, playing sound or recording, comes per tab from
 * `useTabState`; the row's stored data serves while there is no page. Only the active tab's
 * buttons are in the Tab order, and the arrow keys reach the others.
 */
import { CircleDot, Plus, Volume2, VolumeX, X } from 'lucide-react';
import type { KeyboardEvent, MouseEvent } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { layersOf } from '../views/layers.ts';
import { AgentMark } from './agent/agent-mark.tsx';
import { nameOfTab, useInSight, useTabState, type TabRow } from './tab-row.ts';

interface TabStripProps {
  rows: readonly TabRow[];
  /**
   * Has to be the very object that stands in `rows`: the highlight and the arrow keys both compare
   * by identity, so a copy with the same `tabId` would not be marked.
   */
  active: TabRow | undefined;
  onActivate: (row: TabRow) => void;
  onClose: (row: TabRow) => void;
  onNew: () => void;
}

export function TabStrip({ rows, active, onActivate, onClose, onNew }: TabStripProps) {
  const move = (event: KeyboardEvent<HTMLElement>): void => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step || !active) return;
    // Adding the length keeps the remainder from going negative, which closes the ring: of 4 rows,
    // left from 0 gives (0 - 1 + 4) % 4 = 3, and right from 3 gives 8 % 4 = 0.
    const at = (rows.indexOf(active) + step + rows.length) % rows.length;
    if (rows[at]) onActivate(rows[at]);
    // Each row has one `.opens` button, in the order of `rows`, so the same index finds it. A
    // script can focus it even while its `tabIndex` is still -1.
    event.currentTarget.querySelectorAll<HTMLElement>('.opens')[at]?.focus();
  };
  return (
    <div className="pagetabs">
      <nav aria-label="Pages" onKeyDown={move}>
        {rows.map((row) => (
          <Tab key={row.tabId} row={row} isActive={row === active} onActivate={onActivate} onClose={onClose} />
        ))}
      </nav>
      <IconButton label="New tab" icon={Plus} className="icon small" onClick={onNew} />
    </div>
  );
}

function Tab({
  row,
  isActive,
  onActivate,
  onClose,
}: { row: TabRow; isActive: boolean } & Pick<TabStripProps, 'onActivate' | 'onClose'>) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const state = useTabState(row.tabId);
  const name = nameOfTab(row);
  const favicon = state?.favicon ?? row.favicon;
  const tabIndex = isActive ? 0 : -1;
  const activate = ({ detail: clicks }: MouseEvent): void => {
    // A click made with the keyboard has a `detail` of 0, so the layers are told to expect the
    // page only after a pointer's click.
    if (clicks > 0) layersOf(workspace).expectPage();
    onActivate(row);
  };
  const soundLabel = state?.muted ? 'Unmute this tab' : 'Mute this tab';
  return (
    <div
      ref={useInSight(isActive)}
      className="pagetab"
      data-active={isActive || undefined}
      onAuxClick={({ button }) => button === 1 && onClose(row)}
    >
      <button
        type="button"
        className="opens"
        title={name}
        aria-current={isActive && 'page'}
        tabIndex={tabIndex}
        onClick={activate}
      >
        {state?.loading ? (
          <Mark name="run" label="Loading" />
        ) : state?.loadError ? (
          <Mark name="fail" />
        ) : (
          <AgentMark tabId={row.tabId}>{favicon && <img src={favicon} alt="" />}</AgentMark>
        )}
        <span className="cut">{name}</span>
      </button>
      {state?.capturing && (
        <span className="records" role="img" aria-label="This page is recording" title="This page is recording">
          <CircleDot className="i" />
        </span>
      )}
      {(state?.audible || state?.muted) && (
        <IconButton
          label={soundLabel}
          icon={state.muted ? VolumeX : Volume2}
          className="icon small"
          tabIndex={tabIndex}
          onClick={() => void notices.attempt(() => api.invoke('browser:setMuted', row.tabId, !state.muted))}
        />
      )}
      <IconButton
        label={`Close ${name}`}
        icon={X}
        className="icon small closes"
        title="Close this tab"
        tabIndex={tabIndex}
        onClick={() => onClose(row)}
      />
    </div>
  );
}
