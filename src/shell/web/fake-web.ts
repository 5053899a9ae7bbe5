/*
 * Stands in for the browser engine as a whole: a web holds sessions by partition, and a session
 * holds its views, cookies, downloads and extensions, all in memory. Much of the state is public
 * so that a caller can replace `serve`, pick from an open menu or look up what was cleared, copied
 * or erased. Downloads are announced to listeners, who must claim them during that call.
 * Extensions are merely noted as loaded or erased.
 */
import { rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { Signal } from '../signal.ts';
import type { AppWindow } from '../windows.ts';
import { HttpDownload } from './http-download.ts';
import { DownloadBase } from './download-base.ts';
import { FakeView } from './fake-view.ts';
import type {
  BrowserIdentity,
  Cookie,
  Cookies,
  Download,
  DownloadSource,
  HiddenPage,
  NewCookie,
  PermissionPolicy,
  PopupMenuItem,
  SessionExtensions,
  StorageKind,
  UnfinishedDownload,
  View,
  Web,
  WebNavigationEvent,
  WebOptions,
  WebSession,
} from './web.ts';

/** What a server answers; `error` is the engine's word for a load that failed. */
export interface FakeResponse {
  /**
   * All fields may be missing: an empty answer counts as status 200 with no title, and only
   * `error` makes the load fail.
   */
  readonly status?: number;
  readonly statusText?: string;
  readonly title?: string;
  readonly error?: string;
}

/** The web without a browser. */
export class FakeWeb implements Web {
  readonly version = '1.0.0.0';
  readonly options: WebOptions;
  readonly sessions = new Map<string, FakeSession>();
  serve: (url: string) => FakeResponse | Promise<FakeResponse> = () => ({});
  /** The menu that is open; whoever plays the person calls an item's `click`, then `close`. */
  menu: { readonly items: readonly PopupMenuItem[]; readonly close: () => void } | undefined;
  copiedText = '';
  /**
   * Counted for the whole web, so views of different sessions never share an id.
   */
  lastViewId = 0;

  constructor(options: WebOptions) {
    this.options = options;
  }

  session(partition: string, { temporary = false } = {}): FakeSession {
    const storagePath = temporary ? undefined : join(this.options.folder, partition);
    // One partition gives the same session until it is forgotten, so `temporary` matters only in
    // the call that creates it.
    return this.sessions.getOrInsertComputed(partition, () => new FakeSession(this, partition, storagePath));
  }

  async forget(partition: string): Promise<void> {
    for (const view of this.sessions.get(partition)?.views ?? []) view.close();
    this.sessions.delete(partition);
  }

  async popupMenu(_window: AppWindow, items: readonly PopupMenuItem[]): Promise<void> {
    // The promise settles when somebody calls `close`; until then the menu stays in `menu` and the
    // caller waits, as with a real menu.
    await new Promise<void>((close) => (this.menu = { items, close }));
    this.menu = undefined;
  }

  copyText(_window: AppWindow, text: string): void {
    this.copiedText = text;
  }

  async close(): Promise<void> {
    // `forget` deletes the partition that is being visited, which a map's iterator allows.
    for (const partition of this.sessions.keys()) await this.forget(partition);
  }
}

export class FakeSession implements WebSession {
  readonly web: FakeWeb;
  readonly partition: string;
  readonly storagePath: string | undefined;
  readonly views: FakeView[] = [];
  /** The kinds of each clearing. */
  readonly cleared: (readonly StorageKind[])[] = [];
  policy: PermissionPolicy | undefined;
  identity: BrowserIdentity | undefined;
  takeStray: ((view: View, url: string) => boolean) | undefined;
  readonly extensions = new FakeExtensions();
  readonly #jar = new Map<string, Cookie>();
  readonly #cookiesChanged = new Signal();
  readonly #download = new Signal<{ download: Download; view: View | undefined }>();
  readonly cookies: Cookies = {
    get: async ({ url, ...fields } = {}) =>
      [...this.#jar.values()].filter(
        (cookie) =>
          (url === undefined || new URL(url).hostname.endsWith(cookie.domain.replace(/^\./, ''))) &&
          Object.entries(fields).every(([name, value]) => Reflect.get(cookie, name) === value),
      ),
    // Being async, it turns the error for a bad name into a rejection.
    set: async (cookie) => this.#setCookie(cookie),
    onChanged: this.#cookiesChanged.subscribe,
  };

  constructor(web: FakeWeb, partition: string, storagePath: string | undefined) {
    this.web = web;
    this.partition = partition;
    this.storagePath = storagePath;
  }

  createView(): FakeView {
    const view = new FakeView(++this.web.lastViewId, this);
    this.views.push(view);
    return view;
  }

  async clear(kinds: readonly StorageKind[] = ['cookies', 'site-data', 'cache']): Promise<void> {
    this.cleared.push(kinds);
    // Every clearing is recorded, but only cookies exist here to be deleted; other kinds leave the
    // jar alone and raise no signal.
    if (!kinds.includes('cookies')) return;
    this.#jar.clear();
    this.#cookiesChanged.emit();
  }

  async rest(): Promise<void> {}

  setPermissionPolicy(policy: PermissionPolicy | undefined): void {
    this.policy = policy;
  }

  async refreshPermissions(): Promise<void> {}

  setIdentity(identity: BrowserIdentity): void {
    this.identity = identity;
  }

  download(url: string, view?: View): void {
    this.beginDownload(url, view);
  }

  /** A page begins a download; `advance`, `complete` and `end` of the answer carry it on. */
  beginDownload(url: string, view?: View, source: Partial<DownloadSource> = {}): FakeDownload {
    const described = { urlChain: [url], mimeType: '', eTag: '', lastModified: '', ...source };
    const download = new FakeDownload(described, basename(new URL(url).pathname), this.web.options.dialogs);
    // Set before the signal, because a listener may read it or cancel, and cancelling deletes this
    // file.
    download.partialPath = join(this.web.options.folder, `${this.partition}-${download.suggestedName}.part`);
    this.#download.emit({ download, view });
    // A listener has to call `saveTo` or `askWhereToSave` before it returns. One that waits first
    // finds the download cancelled.
    if (!download.isWanted) download.cancel();
    return download;
  }

  continueDownload(unfinished: UnfinishedDownload): Download {
    return new HttpDownload(unfinished, async () => ({}), this.web.options.dialogs);
  }

  onDownload(listener: (download: Download, view: View | undefined) => void): () => void {
    // The signal carries a single value, which is taken apart into the listener's two arguments.
    return this.#download.subscribe(({ download, view }) => listener(download, view));
  }

  setStrayViewHandler(handler: ((view: View, url: string) => boolean) | undefined): void {
    this.takeStray = handler;
  }

  #setCookie({ url, domain, ...fields }: NewCookie): void {
    // Both characters are separators in a cookie's text form, so a name cannot contain them.
    if (/[;=]/.test(fields.name)) throw new Error(`Failed to parse or set cookie named "${fields.name}".`);
    // The values above `fields` are defaults that it may override; those below are derived and
    // always win. A given domain gets one leading dot, so `example.com` and `.example.com` both
    // become `.example.com`. Without one, the cookie belongs to the address's host alone. No
    // expiry date makes it a session cookie.
    const cookie: Cookie = {
      path: '/',
      secure: false,
      httpOnly: false,
      sameSite: 'unspecified',
      ...fields,
      domain: domain === undefined ? new URL(url).hostname : domain.replace(/^\.?/, '.'),
      hostOnly: domain === undefined,
      session: fields.expirationDate === undefined,
    };
    // Name, domain and path together identify a cookie: setting the same three again replaces it,
    // while another path adds a second one.
    this.#jar.set(`${cookie.name} ${cookie.domain} ${cookie.path}`, cookie);
    this.#cookiesChanged.emit();
  }
}

/** They are loaded, and do nothing. */
export class FakeExtensions implements SessionExtensions {
  /** By id. */
  readonly loaded = new Set<string>();
  readonly erased: string[] = [];
  readonly restarted = new Signal();
  readonly onRestarted = this.restarted.subscribe;
  readonly navigation = new Signal<WebNavigationEvent>();
  readonly onNavigation = this.navigation.subscribe;

  async load(id: string, folder: string | Promise<string>): Promise<void> {
    // A folder that fails to be made rejects the load, and the id is not added.
    await folder;
    this.loaded.add(id);
  }

  async untilListening(): Promise<void> {}

  async unload(id: string): Promise<void> {
    this.loaded.delete(id);
  }

  async erase(id: string): Promise<void> {
    // Only noted, repeats included; `loaded` is not touched.
    this.erased.push(id);
  }

  async openHiddenPage(): Promise<HiddenPage> {
    // Settles through `close` alone, so a hidden page never counts as crashed here.
    const ended = Promise.withResolvers<'closed'>();
    return { ended: ended.promise, evaluate: async () => '{}', close: () => ended.resolve('closed') };
  }

  async bringToFront(): Promise<void> {}

  async pressButton(): Promise<null> {
    return null;
  }

  async isInPopupWindow(): Promise<boolean> {
    return false;
  }

  async allowUserScripts(): Promise<void> {}

  async framesOf(): Promise<null> {
    return null;
  }
}

/**
 * Moves no bytes by itself: whoever began it calls `advance`, `complete` or `end`. `complete` does
 * move a real file on the disk.
 */
export class FakeDownload extends DownloadBase implements Download {
  partialPath = '';

  async pause(): Promise<void> {
    this.setPaused(true);
  }

  async resume(): Promise<void> {
    this.setPaused(false);
  }

  protected abandon(): void {
    // Works synchronously, so the file is gone before `cancel` tells its listeners. `force` covers
    // the usual case that none was ever written.
    rmSync(this.partialPath, { force: true });
  }
}
