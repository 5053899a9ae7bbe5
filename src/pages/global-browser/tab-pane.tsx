/*
 * Draws the list of tabs in its sections, with a button for a new tab above it. `TabPane` holds
 * the gathered ids and works out which lines are shown; a `TabLine` hands its clicks and its
 * context menu up, since a range or a selection can't be known from one line. Closing and muting
 * are done by the line itself. Which tab is in front, what is grouped and what is folded come from
 * the tab list, and changes go back there, not into component state.
 */
import { ChevronDown, ChevronRight, Ellipsis, Pin, Plus, Volume2, VolumeX, X } from 'lucide-react';
import { Fragment, useState, type KeyboardEvent, type MouseEvent } from 'react';
import type { GlobalBrowserTabGroup } from '../../lib/types/browser/browser-library.ts';
import { AgentMark } from '../browser/agent/agent-mark.tsx';
import { GLOBAL_BROWSER, type BrowserRows } from '../browser/kept-list.ts';
import { menuPoint } from '../browser/menu-point.ts';
import { nameOfTab, useInSight, useTabState, type Tab } from '../browser/tab-row.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { LookMark } from '../ui/look-mark.tsx';
import { Mark } from '../ui/mark.tsx';
import { ContextMenu, Menu } from '../ui/menu.tsx';
import { useLineOrder } from '../ui/use-line-order.ts';
import { layersOf } from '../views/layers.ts';
import { changeGroup, frontOf, globalTabsOf, moveTab, sectionsOf } from './global-tabs.ts';
import { lookOf, SiteMark } from './site-mark.tsx';
import { groupMenu, showNewTabMenu, showSelectionMenu, showTabMenu } from './tab-menus.ts';

/** With Ctrl or Shift a click gathers several tabs, whose menu moves them together. */
export function TabPane({ list, floats }: { list: BrowserRows; floats: boolean }) {
  const workspace = useWorkspace();
  const { notices } = workspace;
  const tabs = globalTabsOf(workspace);
  const [gathered, setGathered] = useState<readonly string[]>([]);
  // The selector takes in tab lines and group lines alike, and both carry their id in `data-line`.
  const order = useLineOrder('.tab-line, .group-line', (id, beside, after) => moveTab(tabs, id, beside, after));
  const front = frontOf(tabs);
  // A collapsed group still shows the tab in front. With three tabs and the second in front,
  // `shown` has one entry while `tabs`, which gives the count, keeps three.
  const sections = sectionsOf(list).map((section) => ({
    ...section,
    shown: section.tabs.filter((tab) => !section.group?.collapsed || tab === front),
  }));
  // One flat order across the sections, as the reader sees it; Shift ranges are cut from it.
  const shownIds = sections.flatMap(({ shown }) => shown.map(({ tabId }) => tabId));
  // `gathered` may still name tabs that were closed or folded away. Filtering the shown ids drops
  // those, removes duplicates and gives the order of the lines, so a selection menu doesn't move a
  // tab that can't be seen.
  const selected = shownIds.filter((id) => gathered.includes(id));

  const choose = (id: string, { ctrlKey, metaKey, shiftKey, detail: clicks }: MouseEvent): void => {
    // The front tab is the anchor for both ways of gathering; without one, the clicked tab is its
    // own anchor.
    const from = front?.tabId ?? id;
    if (shiftKey) {
      // Works in both directions. With a, b, c, d shown, c in front and a clicked, the ends are 2
      // and 0, and slice(0, 3) gives a, b, c. Shift is tested first, so it wins over Ctrl.
      const ends = [shownIds.indexOf(from), shownIds.indexOf(id)];
      return setGathered(shownIds.slice(Math.min(...ends), Math.max(...ends) + 1));
    }
    // The first such click takes the front tab along: with a in front, a click on c gathers a and
    // c. A second click on c leaves a alone.
    if (ctrlKey || metaKey)
      return setGathered(
        selected.includes(id)
          ? selected.filter((each) => each !== id)
          : [...(selected.length > 0 ? selected : [from]), id],
      );
    setGathered([]);
    // A click made with the keyboard has a count of 0, so `expectPage` is called for clicks of the
    // pointer only.
    if (clicks > 0) layersOf(workspace).expectPage();
    tabs.activate(id);
  };
  const showMenu = (tab: Tab, event: MouseEvent): void => {
    event.preventDefault();
    // Taken while the event is being handled, since its `currentTarget` is gone afterwards.
    const at = menuPoint(event);
    void notices.attempt(async () => {
      // The selection's menu needs at least two selected tabs with the clicked one among them.
      // With a and b selected, a right click on c opens the menu of c alone.
      await (selected.length > 1 && selected.includes(tab.tabId)
        ? showSelectionMenu(workspace, selected, at)
        : showTabMenu(workspace, tab, at));
      // Reached once the menu has been answered or dismissed and its action is through. If that
      // fails, the selection stays for another try.
      setGathered([]);
    });
  };
  const showWays = (at: [number, number]): void => void notices.attempt(() => showNewTabMenu(workspace, at));

  return (
    <>
      <div className={floats ? 'toolbar floats' : 'toolbar'}>
        <button type="button" className="quiet" onClick={() => tabs.open(GLOBAL_BROWSER)}>
          <Plus className="i" />
          New tab
        </button>
        <span className="push" />
        <IconButton label="Where a new tab opens" icon={ChevronDown} onClick={(event) => showWays(menuPoint(event))} />
      </div>
      <nav className="scroll list" aria-label="Pages" onKeyDown={moveThroughLines} {...order}>
        <div>
          {sections.map(({ group, tabs: all, shown }, index) => (
            <Fragment key={group?.id ?? index}>
              {group && <GroupLine group={group} count={all.length} />}
              {shown.map((tab) => (
                <TabLine
                  key={tab.tabId}
                  tab={tab}
                  boxName={list.boxes.find(({ id }) => id === tab.boxId)?.name}
                  isActive={tab === front}
                  isSelected={selected.includes(tab.tabId)}
                  onChoose={(event) => choose(tab.tabId, event)}
                  onMenu={(event) => showMenu(tab, event)}
                />
              ))}
            </Fragment>
          ))}
        </div>
      </nav>
    </>
  );
}

function moveThroughLines(event: KeyboardEvent<HTMLElement>): void {
  // Undefined for other keys, which then leave at the check below.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const lines = [...event.currentTarget.querySelectorAll<HTMLElement>('.opens')];
  const at = lines.findIndex((line) => line === document.activeElement);
  // Leaves before `preventDefault`, so other keys, and arrows pressed while the focus is on
  // another button of a line, keep their usual effect.
  if (!step || at < 0) return;
  event.preventDefault();
  // No wrapping: above the first line and below the last the index finds nothing, and the focus
  // stays.
  lines[at + step]?.focus();
}

function GroupLine({ group, count }: { group: GlobalBrowserTabGroup; count: number }) {
  const workspace = useWorkspace();
  const { id, name, description, collapsed, pinned } = group;
  const Chevron = collapsed ? ChevronRight : ChevronDown;
  // A function, so the context menu and the button share one source and the entries are built from
  // the group as last rendered.
  const entries = () => groupMenu(workspace, group);
  return (
    <ContextMenu entries={entries}>
      <div className="item group-line" data-line={id}>
        <button
          type="button"
          className="opens"
          title={description || name}
          aria-expanded={!collapsed}
          onClick={() => changeGroup(globalTabsOf(workspace), id, { collapsed: !collapsed })}
        >
          <LookMark look={lookOf(group)} />
          <b className="cut">{name}</b>
          {collapsed && <span className="fact">{count}</span>}
          <Chevron className="i" />
          <span className="push" />
          {pinned && <Pin className="i kept" aria-label="Pinned" />}
        </button>
        <Menu
          entries={entries}
          trigger={<IconButton label={`More for ${name}`} icon={Ellipsis} className="icon small on-call" />}
        />
      </div>
    </ContextMenu>
  );
}

interface TabLineProps {
  tab: Tab;
  /**
   * Undefined if the tab's box isn't in the list; the line then shows no box name.
   */
  boxName: string | undefined;
  isActive: boolean;
  isSelected: boolean;
  /**
   * Gets the whole event, because the modifier keys and the click count decide what the click
   * does.
   */
  onChoose: (event: MouseEvent) => void;
  onMenu: (event: MouseEvent) => void;
}

function TabLine({ tab, boxName, isActive, isSelected, onChoose, onMenu }: TabLineProps) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const state = useTabState(tab.tabId);
  const name = nameOfTab(tab);
  // Used by the close button and by a click with the middle button, whose number is 1.
  const close = (): void => void globalTabsOf(workspace).close(tab.tabId);
  const soundLabel = state?.muted ? 'Unmute this tab' : 'Mute this tab';
  // The data attributes are set to undefined when they don't apply, which leaves them out; React
  // would write false as the text "false", and a selector for the bare attribute would match. For
  // the mark, loading goes before a load error, and both before the site's icon.
  return (
    <div
      ref={useInSight(isActive)}
      className="item tab-line"
      draggable
      data-line={tab.tabId}
      data-active={isActive || undefined}
      data-selected={isSelected || undefined}
      data-grouped={tab.groupId !== null || undefined}
      onAuxClick={({ button }) => button === 1 && close()}
      onContextMenu={onMenu}
    >
      <button type="button" className="opens" title={name} aria-current={isActive && 'page'} onClick={onChoose}>
        {state?.loading ? (
          <Mark name="run" label="Loading" />
        ) : state?.loadError ? (
          <Mark name="fail" />
        ) : (
          <AgentMark tabId={tab.tabId}>
            <SiteMark of={tab} />
          </AgentMark>
        )}
        <span className="name">{name}</span>
        {boxName && <span className="fact cut">{boxName}</span>}
        {tab.hibernated && !isActive && <Mark name="pause" label="Hibernated" />}
        {tab.pinned && <Pin className="i kept" aria-label="Pinned" />}
      </button>
      {(state?.audible || state?.muted) && (
        <IconButton
          label={soundLabel}
          icon={state.muted ? VolumeX : Volume2}
          className="icon small"
          onClick={() => void notices.attempt(() => api.invoke('browser:setMuted', tab.tabId, !state.muted))}
        />
      )}
      {!tab.pinned && (
        <IconButton
          label={`Close ${name}`}
          icon={X}
          className="icon small on-call"
          title="Close this tab"
          onClick={close}
        />
      )}
    </div>
  );
}
