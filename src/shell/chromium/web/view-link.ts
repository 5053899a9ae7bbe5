import { Signal } from '../../signal.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Jar } from './jar.ts';
import type { PageTarget } from './jar-process.ts';

const BLANK_LOADED = `document.readyState === 'complete' || new Promise(done => addEventListener('load', () => done()))`;

/** Ties a view to the page that stands behind it at present. After the process was lost, that is another one. */
export class ViewLink {
  /** The page stands still while listeners prepare it. None may wait for an answer: a pop-up gives none before it runs. */
  readonly attached = new Signal<PageTarget>();
  /** The page's own line, and that of each frame from another site. */
  readonly sessionOpened = new Signal<{ readonly session: DevToolsSession; readonly isPage: boolean }>();
  /** The page has crashed, is lost or was closed. */
  readonly ended = new Signal();
  page: PageTarget | undefined;
  isClosed = false;
  readonly #jar: Jar;
  #opening: Promise<PageTarget> | undefined;
  #tabId: Promise<number> | undefined;

  constructor(jar: Jar) {
    this.#jar = jar;
  }

  /** Waits for a page that is on its way. */
  ready(): Promise<PageTarget> {
    if (this.isClosed) return Promise.reject(new Error('The page was destroyed'));
    return this.#opening ?? Promise.reject(new Error('The page is gone'));
  }

  /** Opens a page where there is none. */
  revive(): Promise<PageTarget> {
    if (this.isClosed || this.#opening) return this.ready();
    const opening = this.#jar
      .run()
      .then(({ process }) => process.openPage())
      .then(async (page) => {
        // A navigation that overtakes the blank document would also overtake the page's preparation.
        await this.#attach(page)
          .session.evaluate(BLANK_LOADED)
          .catch(() => {});
        return page;
      });
    opening.catch(() => {
      if (this.#opening === opening) this.#opening = undefined;
    });
    return (this.#opening = opening);
  }

  adopt(page: PageTarget): void {
    this.#opening = Promise.resolve(this.#attach(page));
  }

  async tabId(): Promise<number> {
    const { process, targetId } = await this.ready();
    return (this.#tabId ??= process.helper.then((helper) => helper.tabIdOf(targetId)));
  }

  /** Calls a function of the extension interface with arguments that name this page. */
  async callHelper<Answer = void>(name: string, args: (tabId: number) => unknown[]): Promise<Answer> {
    const tabId = await this.tabId();
    const helper = await (await this.ready()).process.helper;
    return helper.call<Answer>(name, ...args(tabId));
  }

  lose(): void {
    this.page = this.#opening = this.#tabId = undefined;
    this.ended.emit();
  }

  /** Of a page that can't be freed; another one can be opened in its place. */
  giveUp(): void {
    const { page } = this;
    this.lose();
    page?.process.browser.closePage(page.targetId);
  }

  close(): void {
    this.isClosed = true;
    this.page?.process.browser.closePage(this.page.targetId);
    this.lose();
  }

  #attach(page: PageTarget): PageTarget {
    if (this.isClosed) {
      page.session.tell('Runtime.runIfWaitingForDebugger', {});
      page.process.browser.closePage(page.targetId);
      throw new Error('The page was destroyed');
    }
    this.page = page;
    page.process.minimizeWindowOf(page.targetId);
    this.attached.emit(page);
    this.#prepare(page, page.session);
    return page;
  }

  #prepare(page: PageTarget, session: DevToolsSession): void {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const inner = page.process.browser.connection.session(sessionId);
      if (targetInfo.type === 'iframe') return this.#prepare(page, inner);
      inner.tell('Runtime.runIfWaitingForDebugger', {});
      session.tell('Target.detachFromTarget', { sessionId });
    });
    session.tell('Runtime.enable', {});
    session.tell('Page.enable', {});
    this.#jar.introduce(session);
    this.sessionOpened.emit({ session, isPage: session === page.session });
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    session.tell('Runtime.runIfWaitingForDebugger', {});
  }
}
