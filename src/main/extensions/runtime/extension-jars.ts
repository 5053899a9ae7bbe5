/*
 * Brings the extensions that run in each browser jar into line with those that are wanted there,
 * loading and unloading by the difference. The browser's hooks start this when a jar is prepared,
 * and let the jar go when it is emptied or erased. A loaded extension that has something injected
 * gets a bridge, and what the bridge hears goes to the request handler and, as a mailbox, to
 * notifications, pages and activities. The state of a jar lies in one object per partition, which
 * the extension service shares through `loaded`. Work on a partition is joined while under way, so
 * callers wait for the same pass.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { browserJarFor, partitionOf } from '../../../lib/browser/partitions.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BridgeNews, ExtensionFrameInfo } from '../../../lib/extensions/wire.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { BrowserExtensionRecord } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { DARK_READER_EXTENSION_ID } from '../activity/dark-reader-tabs.ts';
import type { BrowserExtensionService, ExtensionRuntime, LoadedExtensionJar } from '../extension-service.ts';
import { prepareCopyForLoad } from '../installation/prepare-load.ts';
import { ExtensionRequests } from '../requests/extension-requests.ts';
import { toMailbox } from '../wire/mailbox.ts';
import { BrowserExtensionBridge } from './extension-bridge.ts';
import type { ExtensionPages } from './extension-pages.ts';

/**
 * Passing this limit is only logged: the extension stays loaded, and the jar's first page waits no
 * longer for it.
 */
const READY_LIMIT_MS = 5_000;

/**
 * One object serves both `#running` and the service's `loaded`, so a change to `ids`, `bridges` or
 * `mail` is seen from both sides at once.
 */
interface RunningJar extends LoadedExtensionJar {
  /**
   * Holds fewer entries than `ids` when an extension has nothing injected, as no bridge is opened
   * for it.
   */
  readonly bridges: Map<string, BrowserExtensionBridge>;
  /** By extension: ends the programs that it talks to. */
  readonly endings: Map<string, () => void>;
  /**
   * Doubles as the mark of whether the jar is subscribed to navigation: undefined means that it is
   * not.
   */
  leaveNavigation: (() => void) | undefined;
}

/** Keeps in each jar with a page the extensions that belong there. */
export class ExtensionJars implements ExtensionRuntime {
  readonly #extensions: BrowserExtensionService;
  readonly #pages: ExtensionPages;
  /**
   * An entry is made by the first pass that finds a difference, and stays until the jar is
   * released, even if its last extension was unloaded before.
   */
  readonly #running = new Map<string, RunningJar>();
  /** By partition. They never fail. */
  readonly #loading = new Map<string, Promise<void>>();

  constructor(extensions: BrowserExtensionService, pages: ExtensionPages) {
    this.#extensions = extensions;
    this.#pages = pages;
    const { hooks } = extensions.environment.browser;
    hooks.preparingJar.add(({ projectId, boxId }) => this.ensureJarLoaded(projectId, boxId));
    hooks.jarEmptied.add((jar) => this.#release(jar, false));
    // Erasing forces the release even if a live page is left in the jar; emptying does not.
    hooks.erasingJar.add((jar) => this.#release(jar, true));
  }

  async ensureJarLoaded(projectId: string, boxId: string | null): Promise<void> {
    await this.#extensions.ready;
    if (this.#extensions.disposed) return;
    const jar = browserJarFor(projectId, boxId);
    const partition = partitionOf(jar);
    // A pass that fails is logged and still resolves, so waiting callers go on. `finally` runs in
    // a later turn even when there was nothing to do, so the entry is stored before it is deleted,
    // and the next call compares anew.
    await this.#loading.getOrInsertComputed(partition, () =>
      this.#reconcile(jar)
        .catch((error: unknown) => Logger.error('Browser extensions could not be reconciled for a jar:', error))
        .finally(() => this.#loading.delete(partition)),
    );
  }

  /** What is under way may have begun before the change that this is about. */
  async reconcileLiveJars(): Promise<void> {
    await this.settled();
    const jars = this.#extensions.environment.browser.jars.liveJars();
    await Promise.all(jars.map(({ projectId, boxId }) => this.ensureJarLoaded(projectId, boxId)));
  }

  async settled(): Promise<void> {
    await Promise.all(this.#loading.values());
  }

  async unloadEverywhere(extensionId: string): Promise<void> {
    // A load under way could otherwise add the id just after it was looked for here, and the
    // extension would stay.
    await this.settled();
    await Promise.all(this.#running.values().map((jar) => this.#unload(jar, extensionId)));
  }

  /** The app ends, and with it the programs that extensions talk to. */
  endPrograms(): void {
    for (const { endings } of this.#running.values()) for (const end of endings.values()) end();
  }

  async #reconcile(jar: BrowserJar): Promise<void> {
    const { environment, installation } = this.#extensions;
    const partition = partitionOf(jar);
    const desired = this.#extensions.desiredForJar(jar.projectId, jar.boxId);
    const now = this.#running.get(partition)?.ids ?? new Set();
    // With a and b running and b and c desired, a is superfluous and c is missing. An extension
    // that is busy being installed is left out of `missing`, and a later pass picks it up.
    const superfluous = [...now].filter((id) => !desired.some((record) => record.id === id));
    const missing = desired.filter(({ id }) => !now.has(id) && !installation.busyIds.has(id));
    // A jar that wants no extensions and has none gets no entry at all.
    if (superfluous.length === 0 && missing.length === 0) return;
    const running = this.#running.getOrInsertComputed(partition, () => ({
      projectId: jar.projectId,
      boxId: jar.boxId,
      session: environment.browser.sessions.sessionForProject(jar.projectId, jar.boxId),
      ids: new Set<string>(),
      bridges: new Map<string, BrowserExtensionBridge>(),
      mail: new Map(),
      endings: new Map<string, () => void>(),
      leaveNavigation: undefined,
    }));
    this.#extensions.loaded.set(partition, running);
    // Unloading is finished before loading begins, and each group runs side by side within itself.
    await Promise.all(superfluous.map((id) => this.#unload(running, id)));
    const changes = await Promise.all(missing.map((record) => this.#load(running, record)));
    // Comes after the loads, because it looks through the bridges that they have opened.
    this.#followNavigation(running);
    if (changes.includes(true)) this.#extensions.publish();
  }

  /** Whether its warnings changed. */
  async #load(jar: RunningJar, record: BrowserExtensionRecord): Promise<boolean> {
    const { registry } = this.#extensions;
    const { id, declaredPermissions, injected } = record;
    try {
      // A failure here becomes the extension's load warning and is not thrown, so the others in
      // the jar still load. Its id is not in `ids` then, and the next pass tries it again.
      await jar.session.extensions.load(id, prepareCopyForLoad(this.#extensions, record));
      if (declaredPermissions.includes('userScripts')) await jar.session.extensions.allowUserScripts(id);
      // Must come before the bridge is opened: mail from an extension that is not in `ids` is
      // dropped.
      jar.ids.add(id);
      if (injected !== 'none') await this.#untilReady(jar, id, this.#openBridge(jar, id));
      return await registry.setLoadWarning(id, null);
    } catch (error) {
      Logger.error(`Browser extension ${id} could not be loaded:`, error);
      return registry.setLoadWarning(id, errorText(error));
    }
  }

  async #unload(jar: RunningJar, id: string): Promise<void> {
    // Deleting first makes this the guard as well: a second call for the same id finds nothing and
    // returns, and mail that still arrives is ignored.
    if (!jar.ids.delete(id)) return;
    this.#pages.closeAllOf(id, jar);
    jar.bridges.get(id)?.dispose();
    jar.endings.get(id)?.();
    jar.bridges.delete(id);
    jar.endings.delete(id);
    jar.mail.delete(id);
    this.#extensions.activities.reset(jar, id);
    this.#extensions.notifications.restarted(jar, id);
    this.#extensions.notifications.dismissAll(id);
    // The bridge has left the map by now, so the jar stops listening to navigation if this was the
    // last follower.
    this.#followNavigation(jar);
    // The jar's own records are gone whatever comes of this, so a failure is only logged.
    await jar.session.extensions
      .unload(id)
      .catch((error: unknown) => Logger.dev('Browser extension could not be unloaded:', id, error));
  }

  /** Without a page, it keeps what it has stored and nothing in memory. */
  async #release(given: BrowserJar, isForced: boolean): Promise<void> {
    const jar = browserJarFor(given.projectId, given.boxId);
    const partition = partitionOf(jar);
    // A pass under way finishes first, and only then is it asked whether a page is there, since
    // one may have come in the meantime.
    await this.#loading.get(partition);
    const running = this.#running.get(partition);
    if (!running || (!isForced && this.#extensions.environment.browser.jars.jarHasLivePage(jar))) return;
    // Both maps lose the jar before the unloading is awaited, so a lookup by partition no longer
    // finds what is being taken down.
    this.#running.delete(partition);
    this.#extensions.loaded.delete(partition);
    await Promise.all([...running.ids].map((id) => this.#unload(running, id)));
  }

  /**
   * Until its worker has run, it would miss what happens in the first pages. They don't wait for its bridge, which takes
   * longer; but a worker that has not begun by itself wakes when it is spoken to.
   */
  async #untilReady({ session }: RunningJar, id: string, bridge: BrowserExtensionBridge): Promise<void> {
    // Whichever settles first decides, even by failing. The request also waits for the bridge
    // page, so a worker that is already listening usually spares that time.
    const ready = Promise.race([session.extensions.untilListening(id), bridge.request({ kind: 'keep-alive' })]);
    await withTimeout(ready, READY_LIMIT_MS, 'no answer').catch((error: unknown) =>
      Logger.dev('Browser extension did not report readiness before its startup deadline:', id, errorText(error)),
    );
  }

  #openBridge(jar: RunningJar, id: string): BrowserExtensionBridge {
    const native = this.#extensions.nativeMessagingFor(jar, id);
    const bridge = new BrowserExtensionBridge({
      session: jar.session.extensions,
      extensionId: id,
      // Called each time the bridge page is opened, so a page that comes after a crash is told the
      // state of that moment.
      greetings: () => (id === DARK_READER_EXTENSION_ID ? this.#extensions.darkReader.replay(jar) : []),
      hear: (news) => {
        // `requests` is declared further down, which works because the bridge hears nothing until
        // its page has been opened asynchronously. One piece of news may hold both a request and a
        // mailbox.
        void requests.answer(news);
        this.#hearMailbox(jar, id, news);
      },
    });
    const requests = new ExtensionRequests(this.#extensions, jar, id, {
      native,
      framesOf: async (tabId) => (await jar.session.extensions.framesOf(tabId)) as ExtensionFrameInfo[] | null,
      openPage: () => this.#pages.openOptions(jar, id),
      push: (command) => bridge.push(command),
    });
    jar.bridges.set(id, bridge);
    // Kept apart from the bridge so that `endPrograms` can end the programs without unloading
    // anything.
    jar.endings.set(id, () => native.dispose());
    return bridge;
  }

  #hearMailbox(jar: RunningJar, id: string, { mailbox }: BridgeNews): void {
    const mail = toMailbox(mailbox);
    if (!mail || !jar.ids.has(id)) return;
    const { activities, notifications } = this.#extensions;
    const before = jar.mail.get(id);
    // The first mailbox counts as a restart too, as there is no generation to compare it with.
    const hasRestarted = before?.generation !== mail.generation;
    if (hasRestarted) {
      activities.reset(jar, id);
      notifications.restarted(jar, id);
    }
    jar.mail.set(id, mail);
    notifications.handle(jar, id, mail);
    // After a restart the earlier mailbox is withheld, because its sequence numbers belong to
    // another generation. If 5 was the last number before, a new request numbered 1 would
    // otherwise pass for an old one.
    this.#pages.handleRequests(jar, id, mail, hasRestarted ? undefined : before);
    activities.publishSnapshot(jar, id, mail);
  }

  /** Only for those that have declared it. */
  #followNavigation(jar: RunningJar): void {
    const { registry } = this.#extensions;
    // Worked out anew for each event, so a bridge opened after the subscription is served without
    // subscribing again.
    const followers = (): BrowserExtensionBridge[] =>
      [...jar.bridges].flatMap(([id, bridge]) =>
        registry.get(id)?.declaredPermissions.includes('webNavigation') ? bridge : [],
      );
    const isWanted = followers().length > 0;
    // Nothing to do when wanted and subscribed agree. Otherwise just one of the two steps below
    // has an effect: leaving, or subscribing.
    if (isWanted === (jar.leaveNavigation !== undefined)) return;
    jar.leaveNavigation?.();
    jar.leaveNavigation = isWanted
      ? jar.session.extensions.onNavigation(({ name, details }) => {
          for (const bridge of followers()) void bridge.push({ kind: 'web-navigation', name, details });
        })
      : undefined;
  }
}
