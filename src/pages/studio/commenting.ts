import { designScreenEntryFromUrl } from '../../lib/design/screen-entries.ts';
import type { BrowserBounds, BrowserTabState, InspectorMarker } from '../../lib/types/browser/browser.ts';
import type { AnchoredInspectorEvent, InspectorTheme } from '../../lib/types/browser/inspector.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { browserNewsOf } from '../browser/browser-news.ts';
import { dockTabsOf } from '../browser/dock-tabs.ts';
import type { ElementComment } from '../state/element-comments.ts';
import { onLeaving } from '../state/leaving.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** A comment that is being written, beside its element. */
export interface OpenComment {
  readonly tabId: string;
  readonly comment: ElementComment;
  readonly anchor: BrowserBounds;
  /** What is typed so far. */
  readonly words: string;
}

const MAX_COMMENTS = 40;

export const commentingOf = perWorkspace((workspace) => new Commenting(workspace));

/** Comments on elements of pages. They stand in the thread's draft, and their pins on the page, until they are sent. */
class Commenting {
  /** The tab in which the person picks elements. */
  readonly picking = new Store<string | null>(null);
  readonly open = new Store<OpenComment | null>(null);
  readonly #workspace: Workspace;
  /** Whose draft holds the unfinished one. */
  #holder: Thread | undefined;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    workspace.api.on('browser:inspectEvent', (tabId, event) => this.#follow(tabId, event));
    this.open.subscribe(() => this.#keepUnfinished());
    onLeaving(workspace.api, () => {
      const open = this.open.get();
      if (open) this.#keepWords(open.tabId);
    });
    // The pins on the pages change their colours with the app.
    new MutationObserver(() => {
      for (const tabId of browserNewsOf(workspace).states.get().keys()) this.#colour(tabId);
    }).observe(document.documentElement, { attributeFilter: ['class', 'data-contrast'] });
  }

  /** Begins to pick on the page, or ends it there. */
  async pick(tabId: string): Promise<void> {
    const { api, notices } = this.#workspace;
    const before = this.picking.get();
    const armed = before !== tabId;
    if (!armed) {
      this.#keepWords(tabId);
      this.picking.set(null);
      this.open.set(null);
    }
    if (armed && before) void api.invoke('browser:inspectSetArmed', before, false).catch(() => null);
    await notices.attempt(async () => {
      await api.invoke('browser:inspectSetArmed', tabId, armed, inspectorTheme());
      if (armed) this.picking.set(tabId);
    });
  }

  /** Draws the pins of a thread's comments on the page that they are about. */
  async showPins({ tabId, url }: Pick<BrowserTabState, 'tabId' | 'url'>, comments: readonly ElementComment[]) {
    const markers = comments.slice(0, MAX_COMMENTS).flatMap(({ id, words, target }, index): InspectorMarker[] => {
      const { selector } = target;
      const isHere = pageOf(target.url) === pageOf(url);
      // Or on the canvas, in the frame of its page.
      const frame = isHere ? undefined : target.frame;
      return isHere || frame ? [{ id, number: index + 1, comment: words, selector, ...(frame && { frame }) }] : [];
    });
    // A tab without a page has nothing to draw on.
    await this.#workspace.api.invoke('browser:inspectSetMarkers', tabId, markers).catch(() => undefined);
    if (markers.length > 0) this.#colour(tabId);
  }

  #colour(tabId: string): void {
    void this.#workspace.api.invoke('browser:inspectSetTheme', tabId, inspectorTheme()).catch(() => undefined);
  }

  /** Brings the page with the element back. */
  show(thread: Thread, { id, target }: ElementComment): void {
    const { api, navigation, notices } = this.#workspace;
    const tabs = dockTabsOf(this.#workspace);
    const known = tabs.tabsOf(thread.projectId).find((row) => pageOf(row.url) === pageOf(target.url));
    const row = known ?? tabs.open({ projectId: thread.projectId, threadId: thread.id, url: target.url });
    if (!row) return;
    tabs.activate(row.tabId);
    navigation.openDock('browser');
    if (known) void notices.attempt(() => api.invoke('browser:inspectFocus', row.tabId, id, true));
  }

  write(words: string): void {
    this.open.update((open) => open && { ...open, words });
  }

  save(thread: Thread, comment: ElementComment): void {
    const { drafts } = this.#workspace;
    const draft = drafts.of(thread).get();
    const { comments = [] } = draft;
    const isKnown = comments.some(({ id }) => id === comment.id);
    const next = isKnown ? comments.map((each) => (each.id === comment.id ? comment : each)) : [...comments, comment];
    drafts.change(thread, { ...draft, comments: next });
    this.open.set(null);
  }

  remove(thread: Thread, id: string): void {
    const { drafts } = this.#workspace;
    const draft = drafts.of(thread).get();
    drafts.change(thread, { ...draft, comments: (draft.comments ?? []).filter((each) => each.id !== id) });
    if (this.open.get()?.comment.id === id) this.open.set(null);
  }

  /** With the draft, which outlives the app. The page stays when the reader turns to another thread, and its comment with it. */
  #keepUnfinished(): void {
    const thread = this.#workspace.currentThread();
    if (!thread) return;
    const open = this.open.get();
    const words = open?.words.trim();
    const comment = open && words && words !== open.comment.words ? { ...open.comment, words } : undefined;
    if (this.#holder && this.#holder.id !== thread.id) this.#hold(this.#holder, undefined);
    this.#hold(thread, comment);
    this.#holder = comment && thread;
  }

  #hold(thread: Thread, comment: ElementComment | undefined): void {
    const { drafts } = this.#workspace;
    const draft = drafts.of(thread).get();
    if (comment?.words !== draft.comment?.words) drafts.change(thread, { ...draft, comment });
  }

  /** Whoever turns to another comment of the page, ends picking or leaves the app has written this one. */
  #keepWords(tabId: string): void {
    const open = this.open.get();
    const thread = this.#workspace.currentThread();
    const words = open?.words.trim();
    if (thread && words && open?.tabId === tabId && words !== open.comment.words)
      this.save(thread, { ...open.comment, words });
  }

  #saved(id: string): ElementComment | undefined {
    const thread = this.#workspace.currentThread();
    return (
      thread &&
      this.#workspace.drafts
        .of(thread)
        .get()
        .comments?.find((comment) => comment.id === id)
    );
  }

  #follow(tabId: string, event: AnchoredInspectorEvent): void {
    if (event.kind === 'closed') {
      if (this.picking.get() === tabId) this.picking.set(null);
      return;
    }
    const { anchor } = event;
    if (event.kind === 'pick') {
      const { rect: _, ...target } = event.target;
      const file = fileOf(browserNewsOf(this.#workspace).states.get().get(tabId), target.url);
      const open = this.open.get();
      // Another element for the same words, unless they stand in the message already.
      const begun = open?.tabId === tabId && !this.#saved(open.comment.id) ? open : undefined;
      if (!begun) this.#keepWords(tabId);
      const id = begun?.comment.id ?? crypto.randomUUID();
      const comment = { id, words: '', target, ...(file && { file }) };
      return this.open.set({ tabId, comment, anchor, words: begun?.words ?? '' });
    }
    const thread = this.#workspace.currentThread();
    const comment =
      thread &&
      this.#workspace.drafts
        .of(thread)
        .get()
        .comments?.find(({ id }) => id === event.id);
    const open = this.open.get();
    if (!comment) return;
    if (open?.comment.id === comment.id) return this.open.set({ ...open, anchor });
    this.#keepWords(tabId);
    this.open.set({ tabId, comment, anchor, words: comment.words });
  }
}

function inspectorTheme(): InspectorTheme {
  const style = getComputedStyle(document.documentElement);
  const colour = (name: string): string => style.getPropertyValue(name).trim();
  return { ink: colour('--ink'), onInk: colour('--on-ink') };
}

/** A fragment makes no other page. */
const pageOf = (url: string): string => url.replace(/#.*$/, '').replace(/\/(index\.html)?$/, '');

function fileOf(state: BrowserTabState | undefined, url: string): string | undefined {
  const mark = state?.design ?? state?.composition;
  const entry = mark && designScreenEntryFromUrl(url, mark.origin);
  return entry ? `${mark.directory}/${entry}` : undefined;
}
