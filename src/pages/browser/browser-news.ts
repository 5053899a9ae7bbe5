import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { BrowserPopupWindow } from '../../lib/types/browser/browser-windows.ts';
import type {
  BrowserPermissionPrompt,
  BrowserStatusOverlay,
  BrowserTabState,
} from '../../lib/types/browser/browser.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

export const DOCK_TABS_KEY = 'browser-tabs';

/** The search that the find bar shows. */
export interface Finding {
  readonly tabId: string;
  readonly text: string;
  /** Each takes the keyboard to the field. */
  readonly wishes: number;
}

/** What the main process has said of the tabs that have a page, in the dock or in the global browser. */
class BrowserNews {
  readonly states = new Store<ReadonlyMap<string, BrowserTabState>>(new Map());
  /** The pages that stand beside tabs. */
  readonly beside = new Store<readonly BrowserPopupWindow[]>([]);
  /** The tabs whose developer tools are open. */
  readonly inspected = new Store<ReadonlySet<string>>(new Set());
  readonly status = new Store<BrowserStatusOverlay | null>(null);
  readonly prompt = new Store<BrowserPermissionPrompt | null>(null);
  readonly finding = new Store<Finding | null>(null);

  constructor(api: PageApi) {
    api.on('browser:panelShortcut', (tabId, target) => target === 'find' && this.wantFind(tabId));
    api.on('browser:state', (state) => this.take(state));
    api.on('browser:popupWindows', (popups) => this.beside.set(popups));
    api.on('browser:devToolsChanged', ({ tabId, open }) => {
      const others = [...this.inspected.get()].filter((id) => id !== tabId);
      this.inspected.set(new Set(open ? [...others, tabId] : others));
    });
    api.on('browser:overlay:status', (status) => this.status.set(status));
    api.on('browser:permissionRequest', (prompt) => this.prompt.set(prompt));
  }

  take(state: BrowserTabState): void {
    this.states.update((states) => new Map(states).set(state.tabId, state));
  }

  wantFind(tabId: string): void {
    if (!this.states.get().has(tabId)) return;
    this.finding.update((now) => ({ tabId, text: now?.text ?? '', wishes: (now?.wishes ?? 0) + 1 }));
  }

  forget(tabIds: readonly string[] | ReadonlySet<string>): void {
    const gone = new Set(tabIds);
    this.states.update((states) => new Map([...states].filter(([id]) => !gone.has(id))));
  }
}

export const browserNewsOf = perWorkspace(({ api }) => new BrowserNews(api));

/**
 * Has the tabs' pages, and the pop-ups that end with them, ask about unsaved work; by default all pages. False when the reader
 * stays with one.
 */
export async function mayLeavePages(workspace: Workspace, tabIds?: ReadonlySet<string>): Promise<boolean> {
  const { states, beside } = browserNewsOf(workspace);
  const endsWithTab = ({ tabId, side }: BrowserPopupWindow): boolean => !tabIds || (!side && tabIds.has(tabId));
  const asked = [
    ...[...states.get().keys()].filter((id) => tabIds?.has(id) ?? true),
    ...beside.get().flatMap((popup) => (!popup.extension && endsWithTab(popup) ? popup.id : [])),
  ];
  return asked.length === 0 || (await workspace.api.invoke('browser:mayLeave', asked).catch(() => true));
}
