/*
 * Holds the flags and signals of a view, while a subclass shows the page and implements `destroy`.
 * Whoever drives the view emits on the public signals, and listeners use the matching `on…`
 * fields. Closing runs one way and once, through `close`.
 */
import type { PageGone } from '../page-contents.ts';
import { Signal, subscriptionsOf } from '../signal.ts';
import type { ConsoleMessage, ContextMenuFacts, UnsupportedFeature, ViewWish, WindowOpenHandler } from './view.ts';

/** What a view is and raises, whatever shows its page. */
export abstract class ViewBase {
  readonly id: number;
  isAudible = false;
  isMuted = false;
  isHanging = false;
  zoomFactor = 1;
  readonly changed = new Signal();
  readonly favicon = new Signal<string>();
  readonly console = new Signal<ConsoleMessage>();
  readonly targetUrl = new Signal<string>();
  readonly contextMenu = new Signal<ContextMenuFacts>();
  readonly unsupported = new Signal<UnsupportedFeature>();
  readonly wish = new Signal<ViewWish>();
  readonly gone = new Signal<PageGone>();
  /**
   * Private, unlike the others, so that only `close` can raise it.
   */
  readonly #closed = new Signal();
  readonly onChanged = this.changed.subscribe;
  readonly onFavicon = this.favicon.subscribe;
  readonly onConsole = this.console.subscribe;
  readonly onTargetUrl = this.targetUrl.subscribe;
  readonly onContextMenu = this.contextMenu.subscribe;
  readonly onUnsupported = this.unsupported.subscribe;
  readonly onWish = this.wish.subscribe;
  readonly onGone = this.gone.subscribe;
  readonly onClosed = this.#closed.subscribe;
  readonly follow = subscriptionsOf;
  /**
   * Until a handler is set, each request for a window is refused.
   */
  protected openWindow: WindowOpenHandler = () => null;
  #isDestroyed = false;

  constructor(id: number) {
    this.id = id;
  }

  protected abstract destroy(): void;

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openWindow = handler;
  }

  close(): void {
    if (this.#isDestroyed) return;
    // Set before `destroy`, so that a `close` called from within it returns at once, and
    // `onClosed` listeners already find the view destroyed.
    this.#isDestroyed = true;
    this.destroy();
    this.#closed.emit();
  }
}
