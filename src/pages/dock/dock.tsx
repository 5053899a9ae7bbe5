/*
 * Shows one tab of the open thread beside its conversation, as a head with the tabs and a panel
 * below. Both parts ask `useDock`, which works out the tab from the navigation, the thread and its
 * features, so they agree without a state of their own. Every switch goes through the navigation
 * and comes back from there. The id and the class names here are what the focus helpers look for
 * in the document.
 */
import { ChevronDown, Maximize2, PanelRightClose, PanelRightOpen, X } from 'lucide-react';
import { useCurrentThread } from '../conversation/use-current-thread.ts';
import type { DockProps, DockTab } from '../feature.ts';
import { FIFTH_SEAT, hasOwnSeat } from '../state/places.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { useKeys } from '../ui/use-keys.ts';
import { closingDock, enterDock, noteField } from './dock-focus.ts';

interface ShownDock extends DockProps {
  tab: DockTab;
  /** All that the thread has. */
  tabs: readonly DockTab[];
}

/** What the open thread shows beside its conversation. A tab that it doesn't have gives way to the first. */
export function useDock(): ShownDock | undefined {
  const workspace = useWorkspace();
  const wanted = useSelected(workspace.navigation.place, (place) => place.dock);
  const open = useStore(workspace.open);
  const thread = useCurrentThread();
  // The opened data must belong to the current thread. While the two differ, nothing is shown
  // rather than one thread's panel with the data of another.
  if (!wanted || !thread || open?.threadId !== thread.id) return undefined;
  // A tab without a condition belongs to every thread.
  const tabs = workspace.features.dockTabs.filter(({ when }) => when?.(thread, workspace) ?? true);
  // The wanted tab stays in the navigation when the first one stands in for it, so it shows again
  // with a thread that has it.
  const tab = tabs.find(({ id }) => id === wanted) ?? tabs[0];
  return tab && { tab, tabs, thread, open };
}

export function DockHead() {
  const dock = useDock();
  return dock && <Seats {...dock} />;
}

function Seats({ tab, tabs, thread, open }: ShownDock) {
  const workspace = useWorkspace();
  const { navigation } = workspace;
  const keys = useKeys();
  const chosen = useSelected(navigation.place, (place) => place.fifth);
  const isWide = useSelected(navigation.place, ({ wide }) => wide.has(tab.id));
  const others = tabs.filter(({ id }) => !hasOwnSeat(id));
  // Tabs without a seat of their own share one. It goes to the open tab if that is among them,
  // else to the one chosen before, else to the first; so the open tab is always seen in the head.
  const fifth = others.find((each) => each === tab) ?? others.find(({ id }) => id === chosen) ?? others[0];
  // Filtered from all tabs, so the shared seat stands where its tab does in their order.
  const seated = tabs.filter((each) => hasOwnSeat(each.id) || each === fifth);
  // Empty groups go before the groups are counted. Otherwise, with the first group empty, the
  // first entry of the menu would be set apart from nothing.
  const entries = FIFTH_SEAT.map((ids) => others.filter((other) => ids.some((id) => id === other.id)))
    .filter((group) => group.length > 0)
    .flatMap((group, groupIndex) =>
      group.map(({ id, name, about, command }, index): MenuEntry => ({
        label: name,
        note: about,
        checked: id === fifth?.id,
        apart: groupIndex > 0 && index === 0,
        keys: command ? keys(command) : '',
        run: () => navigation.openDock(id),
      })),
    );
  return (
    <header className="bar head-dock">
      <Tabs
        label="Beside the conversation"
        controls="dock"
        tabs={seated.map(({ id, name, Fact }) => ({ id, name, fact: Fact && <Fact thread={thread} open={open} /> }))}
        value={tab.id}
        onChange={(id) => navigation.openDock(id)}
        onPass={(id) => navigation.openDock(id, true)}
        onEnter={enterDock}
      />
      {others.length > 1 && (
        <Menu entries={entries} trigger={<IconButton label="More tabs" icon={ChevronDown} className="icon small" />} />
      )}
      <span className="push" />
      <IconButton
        label="Widen the dock"
        icon={isWide ? PanelRightClose : PanelRightOpen}
        title={isWide ? 'Make the dock narrow again' : 'Widen the dock'}
        aria-pressed={isWide}
        onClick={() => navigation.toggleWide(tab.id)}
      />
      {tab.grow && tab.canGrow?.(thread) !== false && (
        <IconButton
          label="Wide view"
          icon={Maximize2}
          title={`Open as a page  ${tab.command ? keys(tab.command) : ''}`.trim()}
          onClick={() => tab.grow?.(workspace, thread)}
        />
      )}
      <IconButton
        label="Close the dock"
        icon={X}
        title={`Close  ${keys('toggle-dock')}`}
        onClick={() => closingDock(workspace, () => navigation.closeDock())}
      />
    </header>
  );
}

/**
 * The key builds the panel anew for another tab, but not for another thread: a panel that holds
 * something of its thread has to see to that itself.
 */
export function Dock() {
  const workspace = useWorkspace();
  const dock = useDock();
  // With no dock there is no `#dock` in the document either, and the focus helpers take that as
  // closed.
  if (!dock) return null;
  const { tab, thread, open } = dock;
  return (
    <aside
      id="dock"
      className="dock"
      role="tabpanel"
      aria-label={tab.name}
      onFocus={({ target }) => noteField(workspace, target)}
    >
      <tab.Panel key={tab.id} thread={thread} open={open} />
    </aside>
  );
}
