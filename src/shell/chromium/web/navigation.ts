import { succeeds } from '../../../lib/async/succeeds.ts';
import { withTimeout } from '../../../lib/async/timing.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Vetoable } from '../../signal.ts';
import { ABORTED, NavigationBase, NavigationError } from '../../web/navigation-base.ts';
import type { HistoryEntry, NavigationHistory, ViewFrame, ViewNavigation } from '../../web/web.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Commands, Frame, PausedRequest } from '../devtools-protocol.ts';
import type { FrameTree } from './frame-tree.ts';
import { headerValue } from './jar-downloads.ts';
import type { PageTarget } from './jar-process.ts';
import { SHELL_WORLD, type Typed } from './observer-script.ts';
import type { PageDialogs } from './page-dialogs.ts';
import type { ViewLink } from './view-link.ts';

const BLANK = 'about:blank';
const SOURCE = 'view-source:';
/** What the engine shows itself; every other address belongs to another program. */
const OWN_SCHEME = /^(https?|about|blob|data|file|filesystem|javascript|view-source|devtools|chrome(-[a-z]+)?):/i;
/** Nothing is ever asked for there. */
const ELSEWHERE = 'http://elsewhere.invalid/';
/** A page that has not answered by then is caught in a script. */
const HANG_MS = 1_000;
/** One that is at work on a busy machine still gets to say that something in it is unsaved. */
const LEAVE_MS = 5_000;
const HTTP_ERROR = 'ERR_HTTP_RESPONSE_CODE_FAILURE';
/** The engine gives no code where it found out that the network wants a sign-in. */
const READ_ERROR = `String(globalThis.loadTimeDataRaw?.errorCode || document.querySelector('.error-code')?.textContent || (globalThis.loadTimeDataRaw?.type === 'CAPTIVE_PORTAL' ? 'ERR_CAPTIVE_PORTAL' : 'ERR_FAILED'))`;

interface Leaving {
  hasAsked: boolean;
  hasAgreed: boolean;
}

interface PageLeft {
  scroll?: readonly [x: number, y: number];
  typed?: readonly Typed[];
}

type StandIn = Omit<Commands['Fetch.fulfillRequest']['params'], 'requestId'>;

export class Navigation extends NavigationBase implements ViewNavigation {
  readonly #link: ViewLink;
  readonly #frames: FrameTree;
  readonly #dialogs: PageDialogs;
  #entryIds: readonly number[] = [];
  /** Counts what the program asked for: only the newest wish is carried out. */
  #turn = 0;
  #preparing = 0;
  /** The document that the program last asked for is there, though its parts may still load. */
  #hasCome = true;
  #engineLoads = false;
  #awaitsCommit = false;
  /** The next document is the program's wish, not the page's: nobody is asked. */
  #isOwn = false;
  /** A page that the shell opened begins with an entry that nobody wants to go back to. */
  #beginsBlank = false;
  /** While a history is put back, each of its pages is answered with this title alone. */
  #standInTitle: string | undefined;
  #sendsForm = false;
  /** How the person has left the page. */
  #left: PageLeft = {};
  /** How a page was left that comes back, until it has come: its server may be slow, or not run yet. */
  #returning: string | undefined;
  /** While the page is asked whether it may be left. */
  #leaving: Leaving | undefined;
  #response: { status: number; statusText: string } | undefined;
  /** The engine names a document's source by the document's own address. */
  #sourceUrl: string | undefined;
  #hasCrashed = false;
  #isLost = false;
  /** The engine does not have all of the history yet. */
  #isRestoring = false;
  #stopped = Promise.withResolvers<void>();
  /** Later events wait while the reason of a failure is read. */
  #failureTold: Promise<void> | undefined;
  #failure: NavigationError | undefined;

  constructor(link: ViewLink, frames: FrameTree, dialogs: PageDialogs, beginsBlank: boolean) {
    super();
    this.#link = link;
    this.#frames = frames;
    this.#dialogs = dialogs;
    let isFirst = true;
    link.attached.subscribe((page) => {
      this.#beginsBlank = beginsBlank || !isFirst;
      isFirst = false;
      this.#listen(page);
    });
    link.sessionOpened.subscribe(({ session }) =>
      session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
        const frame = frames.get(frameId);
        if (frame && disposition === 'currentTab' && !OWN_SCHEME.test(url)) this.#allows(url, frame, false);
      }),
    );
    link.ended.subscribe(() => {
      this.#isLost = link.page === undefined;
      this.#hasCrashed = !this.#isLost;
      this.#stopLoading();
    });
    frames.observed.subscribe(({ frame, report }) => {
      if (frame !== frames.main) return;
      if (report.kind === 'scrolled') this.#left.scroll = [report.x, report.y];
      else if (report.kind === 'typed') this.#left.typed = report.typed;
      else return;
      this.pageState = JSON.stringify(this.#left);
    });
  }

  get isLoading(): boolean {
    return this.#preparing > 0 || this.#engineLoads;
  }

  protected get awaitsDocument(): boolean {
    return this.#awaitsCommit || (this.#preparing > 0 && !this.#hasCome);
  }

  /** A page that hangs does not; one that waits for a server is only held back by the engine. */
  get canAnswer(): boolean {
    return !this.#hasCrashed && !this.#isLost && this.url !== '' && !(this.#awaitsCommit && !this.#response);
  }

  async load(url: string): Promise<void> {
    if (this.#lacksHistory && this.entries.length > 0) {
      const entries = [...this.entries.slice(0, this.index + 1), { url, title: '' }];
      return this.restore({ entries, index: entries.length - 1 });
    }
    if (url !== this.url) this.#returning = undefined;
    const job = async ({ session }: PageTarget): Promise<void> => {
      const { errorText, loaderId } = await this.#navigate(session, url);
      if (errorText?.includes(ABORTED)) throw new NavigationError(url, ABORTED);
      if (loaderId) await this.#untilStopped();
      if (errorText && !errorText.includes(HTTP_ERROR)) throw this.#failure ?? new NavigationError(url, errorText);
      await this.#putBack();
    };
    await this.#carryOut(url, job, () => this.load(url));
  }

  async restore({ entries, index }: NavigationHistory): Promise<void> {
    const active = entries[index];
    if (!active) return;
    this.url = active.url;
    this.title = active.title;
    this.entries = entries;
    this.index = index;
    this.#returning = active.pageState;
    this.#isRestoring = true;
    const job = async ({ session }: PageTarget, isWanted: () => boolean): Promise<void> => {
      try {
        await this.#replay(session, entries, index, isWanted);
      } finally {
        if (isWanted()) this.#standInTitle = undefined;
      }
      if (!isWanted() || !this.#isRestoring) throw new NavigationError(active.url, ABORTED);
      this.#isRestoring = false;
      await this.#command(() => session.send('Page.reload', {}));
      await this.#putBack();
    };
    await this.#carryOut(active.url, job, () => this.restore({ entries, index }));
  }

  reload({ ignoreCache = false, keepsWords = false } = {}): void {
    if (keepsWords) this.#returning = this.pageState;
    const done = this.#lacksHistory ? this.restore(this.history) : this.#reload(ignoreCache);
    done.catch(() => {});
  }

  go(by: number): void {
    const index = this.index + by;
    const entry = this.entries[index];
    const entryId = this.#entryIds[index];
    if (!entry) return;
    const restore = (): Promise<void> => this.restore({ entries: this.entries, index });
    const job = async ({ session }: PageTarget): Promise<void> => {
      this.#isOwn = true;
      this.#returning = undefined;
      await session.send('Page.navigateToHistoryEntry', { entryId: entryId ?? 0 });
    };
    const done = this.#lacksHistory || entryId === undefined ? restore() : this.#carryOut(entry.url, job, restore);
    done.catch(() => {});
  }

  stop(): void {
    // The page that was to come stays away, and the history is whole all the same.
    if (this.#isRestoring) return void (this.#isRestoring = false);
    const turn = ++this.#turn;
    this.#link.page?.session.tell('Page.stopLoading', {});
    if (!this.#awaitsCommit || !this.#response) return;
    // What was answered takes its place at once, unless the page hangs. Then the engine stops nothing any more.
    setTimeout(() => {
      if (turn === this.#turn && this.#awaitsCommit && this.#response) this.reload();
    }, HANG_MS).unref();
  }

  async mayLeave(): Promise<boolean> {
    const session = this.#link.page?.session;
    if (!session || this.isLoading || this.#hasCrashed || this.#isLost || this.url === '') return true;
    if (this.#leaving) return false;
    const leaving: Leaving = { hasAsked: false, hasAgreed: false };
    this.#leaving = leaving;
    const stop = this.#dialogs.onOpened(() => (leaving.hasAsked = true));
    const left = session.send('Page.navigate', { url: ELSEWHERE }).catch(() => {});
    await withTimeout(left, LEAVE_MS, 'The page hangs').catch(async () => {
      if (leaving.hasAsked) await left;
    });
    stop();
    this.#leaving = undefined;
    return leaving.hasAgreed || !leaving.hasAsked;
  }

  endScript(): void {
    this.#link.page?.session.tell('Runtime.terminateExecution', {});
  }

  /** What becomes of a document of this view that is about to be asked for, or has been answered. */
  examine(paused: PausedRequest): 'refuse' | StandIn | undefined {
    const { request, responseStatusCode: status, responseHeaders = [] } = paused;
    const frame = this.#frames.get(paused.frameId) ?? this.#frames.main;
    const isMain = frame === this.#frames.main;
    if (paused.responseErrorReason) return undefined;
    if (status !== undefined) {
      const next = status >= 300 && status < 400 && URL.parse(headerValue(responseHeaders, 'location'), request.url);
      if (isMain && !next) this.#response = { status, statusText: paused.responseStatusText ?? '' };
      if (!next || OWN_SCHEME.test(next.href)) return undefined;
      this.#allows(next.href, frame, true);
      return 'refuse';
    }
    if (request.url === ELSEWHERE) {
      if (this.#leaving) this.#leaving.hasAgreed = true;
      return 'refuse';
    }
    if (isMain && this.#standInTitle !== undefined) return standIn(this.#standInTitle);
    if (isMain) this.#sendsForm = request.method === 'POST';
    const isRedirect = paused.redirectedRequestId !== undefined;
    const isOwn = isMain && this.#isOwn && !isRedirect;
    if (isMain) this.#isOwn = false;
    // Whoever follows a link while the page is still coming back has left it.
    if (isMain && !isOwn && !isRedirect && request.url + (request.urlFragment ?? '') !== this.url)
      this.#returning = undefined;
    return isOwn || this.#allows(request.url + (request.urlFragment ?? ''), frame, isRedirect) ? undefined : 'refuse';
  }

  /** The engine's list is the one place that also knows a title which changes later. */
  async readHistory(): Promise<void> {
    const session = this.#link.page?.session;
    const read = await session?.send('Page.getNavigationHistory', {}).catch(() => undefined);
    if (!read || this.#standInTitle !== undefined || this.#isLost) return;
    const skipped = this.#beginsBlank && read.entries[0]?.url === BLANK ? 1 : 0;
    const entries = read.entries.slice(skipped);
    if (entries.length === 0) return;
    if (skipped && entries.length === 1) session?.tell('Page.resetNavigationHistory', {});
    this.#entryIds = entries.map(({ id }) => id);
    this.entries = entries.map(({ url, title }) => ({ url, title }));
    this.index = Math.max(0, read.currentIndex - skipped);
    this.title = this.entries[this.index]?.title ?? '';
    this.url ||= this.entries[this.index]?.url ?? '';
    this.changed.emit();
  }

  get #lacksHistory(): boolean {
    return this.#isLost || this.#isRestoring;
  }

  async #reload(ignoreCache: boolean): Promise<void> {
    if (this.answersForm && !(await this.#dialogs.askToSendAgain(this.url))) return;
    const job = async ({ session }: PageTarget): Promise<void> => {
      await this.#command(() => session.send('Page.reload', { ignoreCache }));
      await this.#putBack();
    };
    await this.#carryOut(this.url, job, () => this.restore(this.history));
  }

  /** `anew` does it in another page, where this one can't be freed. */
  async #carryOut(
    url: string,
    job: (page: PageTarget, isWanted: () => boolean) => Promise<void>,
    anew: () => Promise<void>,
  ): Promise<void> {
    const turn = ++this.#turn;
    const isWanted = (): boolean => turn === this.#turn && !this.#link.isClosed;
    this.#preparing += 1;
    this.#hasCome = false;
    this.changed.emit();
    try {
      const page = await this.#link.revive();
      const isFree = await this.#free(page.session);
      if (!isWanted()) throw new NavigationError(url, ABORTED);
      if (!isFree) {
        this.#link.giveUp();
        return await anew();
      }
      this.#isLost = this.#hasCrashed = false;
      this.#standInTitle = undefined;
      await job(page, isWanted);
    } finally {
      this.#preparing -= 1;
      if (!this.#link.isClosed) this.changed.emit();
    }
  }

  /** A page that waits for an answer, or is caught in a script, would never let go. Whether it does now. */
  async #free(session: DevToolsSession): Promise<boolean> {
    this.#dialogs.answer({ accept: false });
    if (this.#hasCrashed || this.#isLost || this.url === '') return true;
    // While another document is on its way, the engine holds every word to the page back.
    if (this.#awaitsCommit) await session.send('Page.stopLoading', {}).catch(() => {});
    const answer = (): Promise<unknown> => withTimeout(session.evaluate('0'), HANG_MS, 'The page hangs');
    if (await succeeds(answer())) return true;
    this.endScript();
    // The page now follows the link that was clicked meanwhile; later, that would take the place of what is asked for.
    if (await succeeds(answer())) return true;
    // Where that link was answered just before the page hung, the engine holds even the end of its script back.
    return !this.#awaitsCommit || this.#response === undefined;
  }

  #navigate(session: DevToolsSession, url: string): Promise<Commands['Page.navigate']['result']> {
    this.#isOwn = true;
    this.#sourceUrl = url.startsWith(SOURCE) ? url : undefined;
    return session.send('Page.navigate', { url });
  }

  /** For commands that answer before their navigation has begun. */
  async #command(send: () => Promise<unknown>): Promise<void> {
    const stopped = this.#stopped.promise;
    this.#isOwn = true;
    await send();
    await stopped;
  }

  async #untilStopped(): Promise<void> {
    if (this.#engineLoads) await this.#stopped.promise;
    await this.#failureTold;
  }

  /** The engine takes no history from outside, so each entry is visited, and answered without its server. */
  async #replay(
    session: DevToolsSession,
    entries: readonly HistoryEntry[],
    index: number,
    isWanted: () => boolean,
  ): Promise<void> {
    for (const [at, { url, title }] of entries.entries()) {
      if (!isWanted()) return;
      this.#standInTitle = title;
      await this.#navigate(session, url);
      await this.#untilStopped();
      if (at === 0) await session.send('Page.resetNavigationHistory', {}).catch(() => {});
    }
    const made = (await session.send('Page.getNavigationHistory', {})).entries;
    const entryId = made.at(index - entries.length)?.id;
    if (index === entries.length - 1 || entryId === undefined || !isWanted()) return;
    this.#standInTitle = entries[index]?.title;
    await this.#command(() => session.send('Page.navigateToHistoryEntry', { entryId }));
  }

  async #putBack(): Promise<void> {
    if (this.#returning === undefined || this.showsErrorPage) return;
    const left = leftIn(this.#returning);
    this.#returning = undefined;
    const [scroll, typed] = [left.scroll ?? [0, 0], left.typed ?? []].map((each) => JSON.stringify(each));
    const source = `shell.enter(${typed}); scrollX || scrollY || scrollTo(...${scroll})`;
    await this.#frames.main.evaluate(source, { world: SHELL_WORLD }).catch(() => {});
  }

  #listen({ session, targetId }: PageTarget): void {
    const isTold = (): boolean => this.#standInTitle === undefined && !this.#isLost;
    const afterFailure = (emit: () => void): void => {
      if (!isTold() || this.url === '') return;
      if (this.#failureTold) void this.#failureTold.then(emit);
      else emit();
      void this.readHistory();
    };
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      if (frameId !== targetId || /sameDocument/i.test(navigationType) || url === ELSEWHERE) return;
      this.#awaitsCommit = true;
      this.#response = undefined;
      this.#sendsForm = false;
      if (isTold() && OWN_SCHEME.test(url)) this.signals.started.emit(url);
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      this.#engineLoads = true;
      this.changed.emit();
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === targetId && this.#stopLoading());
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      this.#awaitsCommit = false;
      if (isTold()) this.#commit(session, frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== targetId || !isTold()) return;
      this.url = url;
      void this.readHistory();
    });
    session.on('Page.domContentEventFired', () => afterFailure(() => this.signals.documentReady.emit()));
    session.on('Page.loadEventFired', () => afterFailure(() => this.signals.loaded.emit()));
    if (!this.#beginsBlank) void this.readHistory();
  }

  #commit(session: DevToolsSession, { url, urlFragment = '', unreachableUrl }: Frame): void {
    if (url === BLANK && this.#beginsBlank && this.url === '' && !this.#isOwn) return;
    const { status, statusText } = this.#response ?? { status: 200, statusText: '' };
    this.#hasCome = true;
    this.url = unreachableUrl ?? url + urlFragment;
    if (this.#sourceUrl === SOURCE + this.url) this.url = this.#sourceUrl;
    this.showsErrorPage = unreachableUrl !== undefined;
    this.answersForm = this.#sendsForm;
    this.#failureTold = this.#failure = undefined;
    this.pageState = this.#returning;
    this.#left = leftIn(this.#returning);
    if (this.showsErrorPage && status < 400) this.#failureTold = this.#tellFailure(session, this.url);
    else this.signals.committed.emit({ url: this.url, status, statusText });
    void this.readHistory();
  }

  /** Why a navigation of the page's own failed is written on the engine's error page only. */
  async #tellFailure(session: DevToolsSession, url: string): Promise<void> {
    if (this.#engineLoads) await this.#stopped.promise;
    const reason = await session.evaluate(READ_ERROR).catch(() => 'ERR_FAILED');
    if (this.url !== url || !this.showsErrorPage || this.#link.isClosed) return;
    this.#failure = new NavigationError(url, String(reason));
    this.signals.failed.emit(this.#failure);
  }

  #stopLoading(): void {
    this.#engineLoads = this.#awaitsCommit = false;
    this.#stopped.resolve();
    this.#stopped = Promise.withResolvers();
    if (!this.#link.isClosed) this.changed.emit();
  }

  #allows(url: string, frame: ViewFrame, isRedirect: boolean): boolean {
    const request = Object.assign(new Vetoable(), { url, frame, isRedirect });
    this.signals.request.emit(request);
    return !request.defaultPrevented;
  }
}

function leftIn(pageState = ''): PageLeft {
  const kept = parseJson(pageState);
  return Array.isArray(kept) ? { scroll: kept as [number, number] } : isRecord(kept) ? kept : {};
}

function standIn(title: string): StandIn {
  return {
    responseCode: 200,
    responseHeaders: [
      { name: 'content-type', value: 'text/html; charset=utf-8' },
      { name: 'cache-control', value: 'no-store' },
    ],
    body: Buffer.from(`<title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>`).toString('base64'),
  };
}
