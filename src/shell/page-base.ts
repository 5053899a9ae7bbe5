/*
 * Keeps a page's address, zoom and stage of life, and the signals that tell of its changes.
 * Subclasses set the protected fields and raise the signals, while outsiders get only the
 * questions and the `on…` functions for subscribing. Nothing here changes `state` after the start,
 * so the answers are as current as the subclass keeps it.
 */
import type { BlobDownload, KeyInput, LoadFailure, NavigationEvent, PageGone } from './page-contents.ts';
import { Signal } from './signal.ts';

/** What a page is and raises, whatever shows it. */
export abstract class PageBase {
  readonly id: number;
  protected url: string;
  protected zoom = 1;
  /**
   * One value for all stages, so a page that crashed or was destroyed no longer counts as loading.
   */
  protected state: 'loading' | 'ready' | 'crashed' | 'destroyed' = 'loading';
  protected readonly signals = {
    key: new Signal<KeyInput>(),
    loaded: new Signal(),
    documentEnded: new Signal(),
    loadFailed: new Signal<LoadFailure>(),
    navigate: new Signal<NavigationEvent>(),
    openWindow: new Signal<string>(),
    blobDownload: new Signal<BlobDownload>(),
    gone: new Signal<PageGone>(),
    unresponsive: new Signal(),
    responsive: new Signal(),
  };
  /**
   * Fields are set in the order they are written, so `signals` must stay above these. `subscribe`
   * is handed on without its signal and has to work when called that way.
   */
  readonly onKey = this.signals.key.subscribe;
  readonly onLoaded = this.signals.loaded.subscribe;
  readonly onDocumentEnded = this.signals.documentEnded.subscribe;
  readonly onLoadFailed = this.signals.loadFailed.subscribe;
  readonly onNavigate = this.signals.navigate.subscribe;
  readonly onOpenWindow = this.signals.openWindow.subscribe;
  readonly onBlobDownload = this.signals.blobDownload.subscribe;
  readonly onGone = this.signals.gone.subscribe;
  readonly onUnresponsive = this.signals.unresponsive.subscribe;
  readonly onResponsive = this.signals.responsive.subscribe;

  constructor(id: number, url: string) {
    this.id = id;
    this.url = url;
  }

  getZoomFactor(): number {
    return this.zoom;
  }

  getURL(): string {
    return this.url;
  }
  isDestroyed(): boolean {
    return this.state === 'destroyed';
  }
  isCrashed(): boolean {
    return this.state === 'crashed';
  }
  isLoadingMainFrame(): boolean {
    return this.state === 'loading';
  }

  /**
   * Lets loading and crashed pages pass; only a destroyed one throws.
   */
  protected requireAlive(): void {
    if (this.state === 'destroyed') throw new Error('The page was destroyed');
  }
}
