/*
 * Keeps one browsing session: a profile folder, the views that show its pages, and a browser
 * process started on demand. Work on the process goes through run() or work(), which share the
 * promise in #run, so callers that come together get the same process. Events of the process are
 * passed to the view they concern, found by target or frame id. Session cookies, scale, policy and
 * identity outlive a process here and are applied again later. When views, jobs and downloads are
 * gone, an idle timer leads to rest(), which checks once more before it stops the process.
 */
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { constants } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { toNewCookie } from '../../../lib/browser/cookies.ts';
import type { Dialogs } from '../../dialogs.ts';
import { Signal } from '../../signal.ts';
import { HttpDownload } from '../../web/http-download.ts';
import type {
  BrowserIdentity,
  Cookie,
  Cookies,
  Download,
  PermissionPolicy,
  StorageKind,
  UnfinishedDownload,
  View,
  WebSession,
} from '../../web/web.ts';
import type { AppWindow } from '../../windows.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { PausedRequest } from '../devtools-protocol.ts';
import { JarClipboard } from './jar-clipboard.ts';
import { JarDownloads } from './jar-downloads.ts';
import { JarExtensions } from './jar-extensions.ts';
import type { CookieChange } from './jar-helper.ts';
import { JarPermissions } from './jar-permissions.ts';
import { JarProcess, type JarProgram, type PageTarget } from './jar-process.ts';
import { ProxySignIn } from './proxy-sign-in.ts';
import { ChromiumView } from './view.ts';
import type { WindowLayers } from './window-layers.ts';

/** How long a process without pages waits for the next one. */
const IDLE_MS = 30_000;
/** A page that a click opened may be announced before the click is. */
const WISH_DELAY_MS = 100;
/**
 * How long a detached page waits for the end of its process before it counts as closed by itself.
 */
const PROCESS_END_MS = 500;

const STORAGE: Readonly<Record<StorageKind, readonly string[]>> = {
  cookies: ['cookies'],
  cache: ['cache'],
  'site-data': ['cacheStorage', 'fileSystems', 'indexedDB', 'localStorage', 'serviceWorkers'],
};

export interface JarServices extends JarProgram {
  readonly dialogs: Dialogs;
  nextViewId(): number;
  layersOf(window: AppWindow): WindowLayers;
}

/** A session's process with what lives and dies with it. */
export interface JarRun {
  readonly process: JarProcess;
  readonly clipboard: JarClipboard;
  readonly permissions: JarPermissions;
  readonly downloads: JarDownloads;
}

/** A session: one profile folder, and a process for as long as it has pages, downloads or work. */
export class Jar implements WebSession {
  readonly partition: string;
  readonly storagePath: string | undefined;
  readonly services: JarServices;
  readonly #cookiesChanged = new Signal();
  readonly #download = new Signal<{ download: Download; view: View | undefined }>();
  /**
   * Each call goes through the helper of a process, so even reading cookies starts one where none
   * runs.
   */
  readonly cookies: Cookies = {
    get: (filter = {}) => this.#call<Cookie[]>('cookies.getAll', filter),
    set: (cookie) => this.#call('cookies.set', cookie),
    onChanged: this.#cookiesChanged.subscribe,
  };
  readonly extensions = new JarExtensions(this);
  readonly #profile: string;
  /** What the shell itself downloads gathers there. */
  readonly #fetched: string;
  /** And what its processes do. One that was killed leaves its part of a download to whoever goes on with it. */
  readonly #incoming: string;
  /** Nobody knows what an earlier run has left there. */
  readonly #swept: Promise<unknown>;
  readonly #views = new Set<ChromiumView>();
  /**
   * Undefined while nothing runs. The promise also serves as the mark of a run: code that holds an
   * older one compares it with this field to learn that it is out of date.
   */
  #run: Promise<JarRun> | undefined;
  /**
   * Settles when the process last told to end has closed. The next start waits for it, so that two
   * processes don't share the profile folder.
   */
  #stopped: Promise<void> = Promise.resolve();
  #isForgotten = false;
  #jobs = 0;
  #idleTimer: NodeJS.Timeout | undefined;
  /** The engine forgets them with its process. */
  readonly #sessionCookies = new Map<string, Cookie>();
  #policy: PermissionPolicy | undefined;
  #identity: BrowserIdentity | undefined;
  #takeStray: ((view: View, url: string) => boolean) | undefined;
  #scale = 1;

  constructor(partition: string, profile: string, isTemporary: boolean, services: JarServices) {
    this.partition = partition;
    // An undefined path also tells forget() that the folder is to be deleted.
    this.storagePath = isTemporary ? undefined : profile;
    this.#profile = profile;
    this.#fetched = join(profile, 'Fetched');
    this.#incoming = join(profile, 'Incoming');
    const folders = [this.#fetched, this.#incoming];
    // Not awaited here: #fetch and #start wait for it before they write, or the sweep could take
    // new files. A folder that can't be removed holds nobody up, since allSettled does not reject.
    this.#swept = Promise.allSettled(folders.map((folder) => rm(folder, { recursive: true, force: true })));
    this.services = services;
  }

  createView(): View {
    return this.addView();
  }

  /** Without a page, one is opened for it. */
  addView(page?: PageTarget): ChromiumView {
    const view = new ChromiumView(this, page);
    this.#views.add(view);
    // The last view to close starts the idle countdown.
    view.onClosed(() => {
      this.#views.delete(view);
      this.#restWhenIdle();
    });
    return view;
  }

  async clear(kinds: readonly StorageKind[] = ['cookies', 'site-data', 'cache']): Promise<void> {
    // For example, ['cookies', 'cache'] becomes { cookies: true, cache: true }, while 'site-data'
    // alone sets five names.
    const chosen = Object.fromEntries(kinds.flatMap((kind) => STORAGE[kind]).map((name) => [name, true]));
    await this.#call('browsingData.remove', { since: 0, originTypes: { unprotectedWeb: true } }, chosen);
    // #start would otherwise put these copies back into the next process.
    if (kinds.includes('cookies')) this.#sessionCookies.clear();
    // Over an open connection a server would still know who was signed in.
    await (await this.run()).process.closeConnections();
  }

  setPermissionPolicy(policy: PermissionPolicy | undefined): void {
    this.#policy = policy;
  }

  async refreshPermissions(): Promise<void> {
    // Reads #run itself instead of calling run(), so that no process is started for this. A later
    // one asks for the current policy through the callback it gets in #start.
    await (await this.#run)?.permissions.refresh();
  }

  setIdentity(identity: BrowserIdentity): void {
    this.#identity = identity;
  }

  /** Has a page, a frame or a worker tell sites who it is. */
  introduce(session: DevToolsSession): void {
    if (!this.#identity) return;
    // Gives 'arm' for arm64, and 'x86' for x64 as well as ia32.
    const architecture = process.arch.startsWith('arm') ? 'arm' : 'x86';
    session.tell('Network.setUserAgentOverride', {
      userAgent: this.services.userAgent,
      userAgentMetadata: {
        ...this.#identity,
        platformVersion: '',
        architecture,
        bitness: '64',
        model: '',
        mobile: false,
      },
    });
  }

  /** The engine tells nothing of a download that no page began, so the shell fetches it. */
  download(url: string, view?: View): void {
    void this.#fetch(url, view);
  }

  async #fetch(url: string, view: View | undefined): Promise<void> {
    await this.#swept;
    const source = { urlChain: [url], mimeType: '', eTag: '', lastModified: '', totalBytes: 0 };
    // A random name keeps two downloads of the same address apart.
    const partialPath = join(this.#fetched, randomUUID());
    const download = this.#fetcher({ ...source, partialPath, savePath: '' }, view?.navigation.url ?? url);
    // A failure here does not keep the download from being announced.
    await download.meet().catch(() => {});
    this.#download.emit({ download, view });
    // Read right after emit, which is not awaited: a listener that wants the download must have
    // said so by the time it returns.
    if (download.isWanted) void download.resume();
    else download.cancel();
  }

  continueDownload(unfinished: UnfinishedDownload): Download {
    return this.#fetcher(unfinished);
  }

  onDownload(listener: (download: Download, view: View | undefined) => void): () => void {
    return this.#download.subscribe(({ download, view }) => listener(download, view));
  }

  setStrayViewHandler(handler: ((view: View, url: string) => boolean) | undefined): void {
    this.#takeStray = handler;
  }

  setScale(scale: number): void {
    // Kept first, because a process that starts later takes the scale from this field. The rest is
    // for one that runs or is starting.
    this.#scale = scale;
    void this.#run
      ?.then(async ({ process }) => {
        if (await process.setScale(scale)) for (const view of this.#views) view.surface.layOutAgain();
      })
      .catch(() => {});
  }

  /** Starts the process where none runs. */
  run(): Promise<JarRun> {
    if (this.#isForgotten) return Promise.reject(new Error('The browser session has ended'));
    if (!this.#run) {
      // The callback may name run before it is assigned, since then() calls it only later. It
      // turns false as soon as #run is cleared or replaced.
      const run: Promise<JarRun> = this.#stopped.then(() => this.#start(() => this.#run === run));
      // A failed start is forgotten, so the next call tries again. The comparison spares a newer
      // run that has taken its place.
      run.catch(() => {
        if (this.#run === run) this.#run = undefined;
      });
      this.#run = run;
    }
    return this.#run;
  }

  /** The process does not end meanwhile, and rests when nothing else needs it. */
  async work<Answer>(job: (run: JarRun) => Promise<Answer>): Promise<Answer> {
    // Counted before the process is awaited, so that a rest() that falls into its start sees the
    // job.
    this.#jobs += 1;
    try {
      return await job(await this.run());
    } finally {
      this.#jobs -= 1;
      this.#restWhenIdle();
    }
  }

  /** Undefined where no process runs. */
  async running(): Promise<JarRun | undefined> {
    return this.#run?.catch(() => undefined);
  }

  async rest(): Promise<void> {
    const running = await this.running();
    // Checked after the await, because a view or a job may have come meanwhile.
    if (running && this.#views.size === 0 && this.#jobs === 0 && !running.downloads.isBusy) await this.#stop();
  }

  async forget(): Promise<void> {
    // Comes first: run() refuses from here on, and the views closed below start no idle timer.
    this.#isForgotten = true;
    for (const view of this.#views) view.close();
    await this.#stop();
    // Only after the process has stopped, which could still write there. The retries help where a
    // file is held a little longer.
    if (this.storagePath === undefined) await rm(this.#profile, { recursive: true, force: true, maxRetries: 3 });
  }

  /** As if a link on the page led there; without one, a link of the site itself. */
  #fetcher(unfinished: UnfinishedDownload, page = unfinished.urlChain[0] ?? ''): HttpDownload {
    const headersFor = async (url: string): Promise<Record<string, string>> => {
      const cookie = (await this.cookies.get({ url })).map(({ name, value }) => `${name}=${value}`).join('; ');
      const referer = refererFor(page, url);
      // Empty values are spread as nothing, so the header is left out instead of sent blank.
      return { 'user-agent': this.services.userAgent, ...(cookie && { cookie }), ...(referer && { referer }) };
    };
    return new HttpDownload(unfinished, headersFor, this.services.dialogs);
  }

  #call<Answer = void>(name: string, ...args: unknown[]): Promise<Answer> {
    return this.work(async ({ process }) => (await process.helper).call<Answer>(name, ...args));
  }

  async #start(isCurrent: () => boolean): Promise<JarRun> {
    // The process gets the incoming folder to write to, so the sweep must be over.
    await this.#swept;
    const process = new JarProcess(this.services, this.#profile);
    const run: JarRun = {
      process,
      clipboard: new JarClipboard(process),
      permissions: new JarPermissions(process.root, () => this.#policy),
      downloads: new JarDownloads(process, this.#incoming, this.services.dialogs),
    };
    // Before start(), so that nothing the process reports early is missed.
    this.#listen(run);
    try {
      await process.start();
      const helper = await process.helper;
      await process.setScale(this.#scale);
      // Put back before the run is handed out, so that the first page already has them. One that
      // is refused does not fail the start.
      const cookies = [...this.#sessionCookies.values()];
      await Promise.allSettled(cookies.map((cookie) => helper.call('cookies.set', toNewCookie(cookie))));
      await this.extensions.started(process);
      helper.tabChanged.subscribe((change) => this.#views.forEach((view) => view.hearTab(change)));
      // A browser that ends clears them away one by one.
      helper.cookieChanged.subscribe((change) => isCurrent() && this.#noteCookie(change));
    } catch (error) {
      // A half-started process would go on holding the profile. The error then reaches run(),
      // which forgets this run.
      process.browser.kill();
      throw error;
    }
    // #stop clears #run before it closes the process, so only an end that nobody here asked for
    // gets past the check. The views stay in the set and are told that their page is lost; the
    // exit code is the signal's number, such as 9 for SIGKILL, or 0 without a signal.
    void process.browser.ended.then(() => {
      if (!isCurrent()) return;
      this.#run = undefined;
      const { signal } = process.browser;
      for (const view of this.#views) view.lose({ reason: 'killed', exitCode: signal ? constants.signals[signal] : 0 });
    });
    return run;
  }

  #listen(run: JarRun): void {
    const { process, downloads } = run;
    const { root } = process;
    process.strayPage.subscribe((page) => void this.#place(page));
    process.serviceWorker.subscribe(({ session }) => this.introduce(session));
    process.unseenCopy.subscribe(
      () =>
        void this.#personsView()
          ?.input.handOverClipboard()
          .catch(() => {}),
    );
    // The view is undefined where no view has the frame.
    downloads.began.subscribe(({ download, frameId }) =>
      this.#download.emit({ download, view: this.#viewOf(frameId) }),
    );
    // A download may have been the last thing that kept the process.
    downloads.ended.subscribe(() => this.#restWhenIdle());
    root.on('Target.detachedFromTarget', ({ targetId }) => void this.#pageClosed(process, targetId));
    root.on('Target.targetCrashed', (event) => this.#viewIn(event.targetId)?.crashed(event));
    root.on('Fetch.requestPaused', (paused) => {
      const { requestId } = paused;
      // When the examination fails, the request goes on, as it would otherwise stay paused for
      // good.
      this.#examine(run, paused).catch(() => root.tell('Fetch.continueRequest', { requestId }));
    });
    const ofProxy = new ProxySignIn();
    root.on('Fetch.authRequired', (challenge) => {
      const { requestId, frameId, authChallenge } = challenge;
      // The proxy's answer goes first, and the person is asked only where there is none. Without a
      // view for the frame nothing is asked, and the undefined answer cancels the sign-in.
      const asked = ofProxy.answer(challenge) ?? this.#viewOf(frameId)?.dialogs.askToSignIn(authChallenge);
      void Promise.resolve(asked).then((answer) =>
        root.tell('Fetch.continueWithAuth', {
          requestId,
          authChallengeResponse: answer?.accept
            ? { response: 'ProvideCredentials', username: answer.text ?? '', password: answer.password ?? '' }
            : { response: 'CancelAuth' },
        }),
      );
    });
    // The first pattern has no stage and so stops the request; its copy stops the response.
    // Sign-in challenges arrive only because handleAuthRequests is set.
    const documents = { urlPattern: '*', resourceType: 'Document' };
    root.tell('Fetch.enable', {
      patterns: [documents, { ...documents, requestStage: 'Response' }],
      handleAuthRequests: true,
    });
  }

  /** Every document stops here twice: before it is asked for, and when the server has answered. */
  async #examine({ process: { root }, permissions, downloads }: JarRun, paused: PausedRequest): Promise<void> {
    const { requestId, request, responseHeaders } = paused;
    // A frame that belongs to no view gives no verdict, and its document goes on to the steps
    // below.
    const verdict = this.#viewOf(paused.frameId)?.navigation.examine(paused);
    if (verdict === 'refuse') return root.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    // Any other verdict is a ready answer, as Navigation gives while it puts a history back; the
    // server is not asked.
    if (verdict) return root.tell('Fetch.fulfillRequest', { requestId, ...verdict });
    // Headers exist only at the second stop. At the first, the origin's permissions are awaited,
    // so that they are prepared before the document is requested. Addresses such as file: or data:
    // skip this.
    if (responseHeaders) downloads.noteResponse(request.url, responseHeaders);
    else if (request.url.startsWith('http')) await permissions.prepare(new URL(request.url).origin);
    root.tell('Fetch.continueRequest', { requestId });
  }

  /** Gives a page that the shell did not open to whoever asked for it. */
  async #place(page: PageTarget): Promise<void> {
    // A known opener is the only candidate; otherwise the first view that wants a window is taken.
    // It is a function because the answer may change during the delay below.
    const wishing = (): ChromiumView | undefined =>
      page.openerId ? this.#viewIn(page.openerId) : this.#views.values().find((view) => view.wantsWindow);
    if (!wishing()?.wantsWindow) await delay(WISH_DELAY_MS);
    const opener = wishing();
    // An opener that still has no wish after the delay counts as none, and the page goes to the
    // stray handler.
    const adopt = opener?.wantsWindow ? opener.answerWish() : this.#strayAdopter(page.url);
    if (adopt) return adopt(this.addView(page));
    // A page that is closed while it stands still holds its opener for ever.
    page.session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    page.process.browser.closePage(page.targetId);
    // Comes last, when the page's requests are already being held and its closing has been asked
    // for.
    page.session.tell('Runtime.runIfWaitingForDebugger', {});
  }

  #strayAdopter(url: string): ((view: View) => void) | undefined {
    const take = this.#takeStray;
    // Without a handler this is undefined, and #place closes the page. A handler that returns
    // false leaves a view that was already added, so that view is closed.
    return take && ((view) => (take(view, url) ? undefined : view.close()));
  }

  /** A process that is told to end closes its pages first; those are lost, not closed. */
  async #pageClosed(process: JarProcess, targetId: string): Promise<void> {
    if (!this.#viewIn(targetId)) return;
    // Waits for whichever comes first. The timer is not referenced, so it does not keep the shell
    // alive.
    await Promise.race([process.browser.ended, delay(PROCESS_END_MS, undefined, { ref: false })]);
    // Lets the handler in #start run first. A view that has lost its page by then is no longer
    // found by the target id and stays open.
    await delay(0);
    this.#viewIn(targetId)?.close();
  }

  #personsView(): ChromiumView | undefined {
    return this.#views.values().find(({ input }) => input.followsPerson);
  }

  #viewIn(targetId: string): ChromiumView | undefined {
    // A view without a page compares undefined with the id and so never matches.
    return this.#views.values().find((view) => view.link.page?.targetId === targetId);
  }

  #viewOf(frameId: string): ChromiumView | undefined {
    return this.#views.values().find((view) => view.frameTree.get(frameId));
  }

  #noteCookie({ cookie, removed }: CookieChange): void {
    // Domain, path and name together identify a cookie. As JSON the parts can't run into each
    // other, as they could when simply joined.
    const key = JSON.stringify([cookie.domain, cookie.path, cookie.name]);
    // A cookie with an expiry date is kept in the profile by the engine. When one replaces a
    // session cookie of the same key, the old copy must go, or the next start would set it again.
    if (removed || !cookie.session) this.#sessionCookies.delete(key);
    else this.#sessionCookies.set(key, cookie);
    this.#cookiesChanged.emit();
  }

  #restWhenIdle(): void {
    // Each call starts the countdown afresh, so the time runs from the last one. Downloads are not
    // looked at here: rest() does that, and the end of a download leads back here.
    clearTimeout(this.#idleTimer);
    if (this.#views.size > 0 || this.#isForgotten) return;
    this.#idleTimer = setTimeout(() => void this.rest(), IDLE_MS).unref();
  }

  #stop(): Promise<void> {
    const run = this.#run;
    // Cleared before the process closes, so that a run() called meanwhile begins a new run, which
    // waits for #stopped.
    this.#run = undefined;
    clearTimeout(this.#idleTimer);
    // A failed start or close is swallowed, as it would otherwise make each later start fail.
    // Where nothing runs, the earlier promise is returned.
    if (run) this.#stopped = run.then(({ process }) => process.close()).catch(() => {});
    return this.#stopped;
  }
}

/** As the engine does it: other sites learn only where the page comes from, and nothing over an open line. */
function refererFor(page: string, address: string): string {
  const [from, to] = [URL.parse(page), URL.parse(address)];
  // URL.parse gives null for an address it can't read, which ends here with no referer, as does
  // the step from https to http.
  if (!from?.protocol.startsWith('http') || !to || (from.protocol === 'https:' && to.protocol === 'http:')) return '';
  // A page at /list?p=2#top is named to its own origin as /list?p=2, without the fragment; another
  // origin gets only the page's origin and a slash.
  return from.origin === to.origin ? from.origin + from.pathname + from.search : `${from.origin}/`;
}
