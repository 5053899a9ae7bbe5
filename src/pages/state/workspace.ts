import { createContext, createRef, useContext } from 'react';
import { PI_AGENT_ID } from '../../lib/agents.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { NotificationClick } from '../../lib/types/notification.ts';
import {
  GLOBAL_BROWSER_PROJECT_ID,
  HIDDEN_CONTAINER_PROJECT_IDS,
  INBOX_PROJECT_ID,
  type Thread,
  type ThreadAddress,
  type ThreadSettings,
} from '../../lib/types/thread.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { VantleRegistryState } from '../../lib/types/vantle.ts';
import { isUntoldRefusal } from '../../lib/vantles/service-refusals.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { sideChatsOf } from '../aside/side-chats.ts';
import { Highlighter } from '../code/highlighter.ts';
import { followAppearance } from './appearance.ts';
import { ModelCatalogs, selectModel } from './catalogs.ts';
import { CitedFiles } from '../files/cited-files.ts';
import { Drafts } from './drafts.ts';
import { EarlyWords } from './early-words.ts';
import { placeOfThread, reach } from './file-place.ts';
import { Harnesses } from '../harnesses/harnesses.ts';
import { KeptTexts } from './kept-texts.ts';
import { Navigation } from './navigation.ts';
import { providersOf } from '../providers/providers.ts';
import { NotedThreads } from '../notes/noted-threads.ts';
import { FailureWithStep, Notices, sentenceOf } from './notices.ts';
import { OpenThread } from './open-thread.ts';
import { Outbox } from './outbox.ts';
import { Pauses } from './pauses.ts';
import { type MachineOfProject, Projects } from './projects.ts';
import { Questions } from './questions.ts';
import { Quotas, type QuotaOwner } from './quotas.ts';
import { Scopes } from '../scopes/scopes.ts';
import { Settings } from './settings.ts';
import { saysTheSame } from './says-the-same.ts';
import { isGone, settingsForNew } from './settings-for-new.ts';
import { once, Store } from './store.ts';
import type { ThreadHit } from './thread-search.ts';
import { isUntouched, Threads } from './threads.ts';
import { UnreadMessages } from './unread-messages.ts';
import { callingThreads, Waiting } from './waiting.ts';
import { WorkFolders } from '../files/work-folder.ts';
import type { ComposerHandle } from '../composer/composer.tsx';
import type { Feature, HandoffRunner } from '../feature.ts';
import { FeatureSet } from './feature-set.ts';

export type Loading = { state: 'loading' | 'ready' } | { state: 'failed'; message: string };

/** A message that is dictated. */
export interface SpokenMessage {
  threadId: string;
  /** Absent once the recording has ended and is written down. */
  stop?: () => void;
}

/** Its name and one thread, in pixels. */
const LOWEST_PROJECT = 50;

/** Everything the page follows, and what takes more than one of them. */
export class Workspace {
  readonly loading = new Store<Loading>({ state: 'loading' });
  readonly asked = new Questions();
  /** Whether the reader is asked for a folder: on which of their machines it lies, and then for the one there. */
  readonly asksForFolder = new Store<{ on?: string } | null>(null);
  /** Whether the reader is asked for a repository to clone. */
  readonly asksForClone = new Store(false);
  readonly asksForNewProject = new Store(false);
  readonly spoken = new Store<SpokenMessage | null>(null);
  /** The address that was cloned last, until that has worked. */
  readonly cloneAddress = new Store('');
  readonly notices = new Notices();
  readonly highlighter = new Highlighter();
  readonly navigation: Navigation;
  readonly settings: Settings;
  readonly projects: Projects;
  readonly threads: Threads;
  readonly drafts: Drafts;
  readonly harnesses: Harnesses;
  readonly quotas: Quotas;
  readonly catalogs: ModelCatalogs;
  readonly waiting: Waiting;
  readonly pauses: Pauses;
  readonly scopes: Scopes;
  readonly keptTexts: KeptTexts;
  readonly folders: WorkFolders;
  readonly citedFiles: CitedFiles;
  readonly outbox: Outbox;
  readonly earlyWords: EarlyWords;
  readonly unreadMessages: UnreadMessages;
  readonly notedThreads: NotedThreads;
  /** The thread on the screen, once the page has heard of it. */
  readonly open = new Store<OpenThread | null>(null);
  /** The composer, while it is on the screen. */
  readonly composer = createRef<ComposerHandle>();
  /** Where the reader wrote last in the dock, unless they went on to something else there. */
  readonly dockField = createRef<HTMLElement>();
  readonly api: PageApi;
  readonly features: FeatureSet;
  /** Where a new thread is being made, and how often the reader had turned to a conversation when they last asked for it. */
  readonly #beginning = new Map<string, { made: Promise<Thread | undefined>; turns: number }>();
  readonly #settling = new SingleFlight<void>();
  /** Open when the window was last closed, until that or another is opened. */
  #last: ThreadAddress | null = null;
  readonly #toArchive = { label: 'Open the archive', run: () => this.navigation.openSettings('archive') };

  constructor(way: PageApi, features: readonly Feature[]) {
    const api = this.notices.following(way);
    this.api = api;
    this.features = new FeatureSet(features);
    this.navigation = new Navigation(
      (mounted) => void api.invoke('app:conversationReady', mounted).catch(() => undefined),
      (page) => this.features.pages.some(({ id, besideRail }) => id === page && besideRail),
    );
    this.settings = new Settings(api, this.notices);
    this.projects = new Projects(api, this.notices);
    this.threads = new Threads(api, this.notices);
    this.drafts = new Drafts(api, this.notices);
    this.harnesses = new Harnesses(api, this.notices, (harnessId) => this.quotas.forget(harnessId));
    this.quotas = new Quotas(api, (sessionId) =>
      this.#payerOf([...this.threads.all.get().values()].find((thread) => thread.sessionId === sessionId)),
    );
    this.catalogs = new ModelCatalogs(api);
    this.waiting = new Waiting(api, this.notices, this.threads);
    this.pauses = new Pauses(api, this.threads, this.settings);
    this.keptTexts = new KeptTexts(api);
    this.keptTexts.onForget((owner) => this.notices.forgetOf(owner));
    this.scopes = new Scopes(api, this.notices, this.keptTexts);
    this.folders = new WorkFolders(api, this.notices, this.keptTexts);
    this.citedFiles = new CitedFiles(api);
    this.outbox = new Outbox(this);
    this.earlyWords = new EarlyWords(this.drafts, this.outbox);
    this.unreadMessages = new UnreadMessages(this);
    this.notedThreads = new NotedThreads(api);
    this.navigation.place.subscribe(() => this.#followOpenThread());
    this.threads.all.subscribe(() => this.#followOpenThread());
    api.on('app:toast', ({ id, message, type, details, action }) =>
      this.notices.add({
        ...(id && { id }),
        kind: type,
        message,
        ...(details && { details }),
        ...(action && {
          place: { projectId: action.projectId, threadId: action.threadId },
          action: { label: action.label, run: () => void this.openFrom(action.projectId, action.threadId) },
        }),
      }),
    );
    api.on('thread:putAway', (titles) =>
      this.notices.add({
        id: 'put-away',
        kind: 'info',
        message: `${titles.length === 1 ? `“${titles[0]}” is` : `${titles.length} threads are`} in the archive now, to make room in the project.`,
        action: this.#toArchive,
      }),
    );
    api.on('app:toast:dismiss', (id) => this.notices.dismiss(id));
  }

  /** Where installs, sign-ins and clones run. */
  get terminals(): HandoffRunner {
    return (
      this.features.all.find(({ terminals }) => terminals)?.terminals?.(this) ?? {
        run: () => {
          this.notices.add({ kind: 'error', message: 'This needs a terminal, and this app has none.' });
          return Promise.resolve(-1);
        },
        runUnseen: () => ({ ended: Promise.resolve(-1), show: () => undefined }),
        endHandoff: () => undefined,
      }
    );
  }

  async load(): Promise<void> {
    this.loading.set({ state: 'loading' });
    try {
      [this.#last] = await Promise.all([
        this.api.invoke('app:getOpenThread'),
        this.settings.load().then(() => followAppearance(this.settings, this.api)),
        this.projects.load().then(() => this.#loadThreadsInView()),
        this.keptTexts.loaded,
        this.drafts.loaded,
      ]);
      // Whoever began to work in it would be taken to the one that is still to come.
      if (!this.earlyWords.typed.get()) await this.#openThreadOfLastTime();
      this.loading.set({ state: 'ready' });
      const others = (this.projects.list.get() ?? []).filter(({ id }) => !this.threads.isListed(id));
      void this.threads.loadBehind(others.map(({ id }) => id)).then(() => this.outbox.resume());
      void this.notedThreads.load();
      void providersOf(this).load();
      void this.harnesses
        .load()
        .then(() => this.harnesses.updateUnasked((handoff) => this.terminals.runUnseen(handoff)));
    } catch (error) {
      this.loading.set({ state: 'failed', message: sentenceOf(error) });
    }
  }

  /** The threads of hundreds of projects would hold up the first picture, which shows but a few. */
  #loadThreadsInView(): Promise<void> {
    const projects = this.projects.list.get() ?? [];
    const inView = projects.slice(0, Math.ceil(innerHeight / LOWEST_PROJECT)).map(({ id }) => id);
    return this.threads.load(
      inView.length < projects.length ? [...inView, ...HIDDEN_CONTAINER_PROJECT_IDS] : undefined,
    );
  }

  /** With its messages, so that the page is drawn once. Something else may have been opened meanwhile, as from a notification. */
  async #openThreadOfLastTime(): Promise<void> {
    const last = this.#last;
    this.#last = null;
    const isNoneOpen = () => this.navigation.place.get().threadId === null;
    if (last && isNoneOpen() && (await this.#bring(last)) && isNoneOpen()) {
      const { sheet, palette } = this.navigation.place.get();
      // Whoever has turned to the settings or the palette already finds the thread behind them.
      if (!sheet && !palette && last.projectId === GLOBAL_BROWSER_PROJECT_ID)
        this.navigation.openPage('browser', last.threadId);
      else this.navigation.openThreadAside(last.threadId);
    }
    const open = this.open.get();
    if (open) await once(open.conversation.load, ({ state }) => state !== 'loading');
  }

  #followOpenThread(): void {
    const thread = this.currentThread();
    const open = this.open.get();
    if (open?.threadId === thread?.id) return;
    open?.close();
    if (thread) this.#last = null;
    const notices = thread && this.notices.in(placeOfThread(thread));
    this.open.set(notices ? new OpenThread(this.api, notices, this.threads, this.projects, thread.id) : null);
    this.api.send('app:setOpenThread', thread ? { projectId: thread.projectId, threadId: thread.id } : null);
  }

  currentThread(): Thread | undefined {
    const id = this.navigation.place.get().threadId;
    return id ? this.threads.get(id) : undefined;
  }

  /** Opens what a notice is about. */
  async openNews({ projectId, threadId, temporaryChatId }: NotificationClick): Promise<void> {
    if (!(await this.openFrom(projectId, threadId))) return;
    if (temporaryChatId) return this.navigation.openDock('aside');
    // Below a document one goes on writing.
    if (this.threads.get(threadId)?.status === 'awaiting_approval') return this.navigation.openWaiting(threadId);
    const conversation = this.open.get()?.conversation;
    // Whoever had read further up comes for what is new.
    if (conversation?.threadId === threadId) await conversation.goToEnd();
  }

  /** Opens a thread that may not be in the lists yet. False when there is none, or the reader has gone on until it came. */
  async openFrom(projectId: string, threadId: string): Promise<boolean> {
    const hasGoneOn = this.navigation.watch();
    if (!(await this.#bring({ projectId, threadId })) || hasGoneOn()) return false;
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) this.navigation.openPage('browser', threadId);
    else this.navigation.openThread(threadId);
    return true;
  }

  /** Opens a thread that was made for the reader, and offers it to one who has gone on meanwhile. True when it is open. */
  openMade({ id, title }: Thread, hasGoneOn: () => boolean): boolean {
    const open = (): void => this.navigation.openThread(id);
    if (!hasGoneOn()) open();
    else
      this.notices.add({ kind: 'info', message: `“${title}” is there now.`, action: { label: 'Open it', run: open } });
    return this.navigation.place.get().threadId === id;
  }

  /** Into the lists. False when there is no such thread, which the reader is told. */
  async #bring({ projectId, threadId }: ThreadAddress): Promise<boolean> {
    if (this.threads.get(threadId)) return true;
    const thread = await this.notices.attempt(() => this.api.invoke('thread:get', projectId, threadId));
    // What led there may outlive it.
    if (thread === null) this.notices.add({ kind: 'info', message: 'This conversation is no longer there.' });
    if (thread) this.threads.put([thread]);
    return Boolean(thread);
  }

  /** Opens a found thread, where a message was found at the turn it belongs to. */
  async openFound({ thread, timestamp, query = '' }: ThreadHit): Promise<void> {
    if (!(await this.openFrom(thread.projectId, thread.id))) return;
    const conversation = this.open.get()?.conversation;
    if (timestamp === undefined || conversation?.threadId !== thread.id) return;
    await this.notices.attempt(async () => {
      const asked = await this.api.invoke('thread:loadUserMessages', thread.projectId, thread.id);
      const turn = asked.findLast(({ createdAt }) => createdAt <= timestamp);
      await once(conversation.load, ({ state }) => state !== 'loading');
      if (!turn || this.open.get()?.conversation !== conversation) return;
      this.navigation.sought.set(query);
      await conversation.goTo(turn.id);
    });
  }

  /** Brings a found thread back from the archive, and opens it. */
  async openArchived(hit: ThreadHit): Promise<void> {
    const hasGoneOn = this.navigation.watch();
    if (!(await this.threads.restore(hit.thread, this.#toArchive))) return;
    const open = (): void => void this.openFound(hit);
    const isElsewhere = hasGoneOn();
    this.notices.add({
      kind: 'info',
      message: `“${hit.thread.title}” is back from the archive.`,
      ...(isElsewhere && { action: { label: 'Open it', run: open } }),
    });
    if (!isElsewhere) open();
  }

  /** Its commits, files and commands, and what it has used. */
  showWholeThread(): void {
    this.navigation.openDock('changes');
    this.open.get()?.changes.whole.set(true);
  }

  /** Copies a thread, into another project if one is named, and opens the copy. */
  async copyThread(thread: Thread, projectId?: string): Promise<void> {
    const hasGoneOn = this.navigation.watch();
    const copy = await this.threads.fork(thread, projectId === undefined ? {} : { projectId });
    if (copy) this.openMade(copy, hasGoneOn);
  }

  async openFolder(): Promise<void> {
    const machines = (await this.#machines())?.vantles ?? [];
    if (machines.length > 1) this.asksForFolder.set({});
    else await this.openFolderHere();
  }

  async openFolderHere(): Promise<void> {
    const path = await this.projects.pickFolder();
    if (path) await this.beginIn(path);
  }

  /** Begins a thread in a folder, which first becomes a project if it is none. What is typed meanwhile is for that thread. */
  async beginIn(path: string, machine?: MachineOfProject, from = this.navigation.whereabouts): Promise<void> {
    this.earlyWords.expect();
    const project = await this.projects.open(path, machine);
    if (project) await this.newThread(project.id, undefined, from);
    else await this.#stayWithoutNew();
  }

  async #stayWithoutNew(): Promise<void> {
    await this.#openThreadOfLastTime();
    this.earlyWords.leaveWith(this.currentThread());
  }

  /** Where the reader is in no project, a feature may have something else to begin. */
  newHere(): ReturnType<NonNullable<Feature['newHere']>> {
    return this.features.all.map(({ newHere }) => newHere?.(this)).find((own) => own !== undefined);
  }

  /** An untouched thread of the project serves as the new one: empty threads would pile up. Answers it. */
  async newThread(
    wanted?: string,
    scopeBucketId = DEFAULT_SCOPE_BUCKET_ID,
    from = this.navigation.whereabouts,
  ): Promise<Thread | undefined> {
    const own = wanted === undefined ? this.newHere() : undefined;
    const projectId = wanted ?? this.#projectAtHand();
    if (own || !projectId) {
      await (own ? own.run() : this.openFolder());
      return undefined;
    }
    return this.beginThread(`${projectId} ${scopeBucketId}`, () => this.#freshThread(projectId, scopeBucketId), from);
  }

  /** Opens the thread that is made for a place. What is typed until it is there is for that one. */
  async beginThread(
    place: string,
    make: () => Promise<Thread | undefined>,
    from = this.navigation.whereabouts,
  ): Promise<Thread | undefined> {
    const isAwaited = from.turns === this.navigation.whereabouts.turns;
    const before = this.#beginning.get(place)?.made;
    const last = [...this.#beginning.values()].at(-1)?.made;
    // A double click asks again before the first thread is there. Whoever has sent that one something means another.
    const isNext = isAwaited && last !== undefined && this.earlyWords.expectNext(before === undefined);
    const made: Promise<Thread | undefined> =
      before && !isNext
        ? before
        : this.#made(isNext ? () => last.then(make) : make, isAwaited).finally(() => {
            if (this.#beginning.get(place)?.made === made) this.#beginning.delete(place);
          });
    // The newest stands last.
    this.#beginning.delete(place);
    this.#beginning.set(place, { made, turns: from.turns });
    const thread = await made;
    // Whoever awaits the next one by now goes to that.
    if (thread && !this.isBeginning) this.navigation.arriveAt(thread.id, from);
    return thread;
  }

  /** The new threads that are being made for a reader who has turned to no other since. */
  get #awaited(): Promise<Thread | undefined>[] {
    const { turns } = this.navigation.whereabouts;
    return [...this.#beginning.values()].flatMap((begun) => (begun.turns === turns ? [begun.made] : []));
  }

  get isBeginning(): boolean {
    return this.#awaited.length > 0;
  }

  /** What is chosen from the moment a new thread is asked for until it is there, or another is opened, is for that one. */
  async meant(thread: Thread): Promise<Thread> {
    const [begun] = await Promise.all(this.#awaited);
    return begun ? (this.threads.get(begun.id) ?? begun) : thread;
  }

  async chooseSettings(thread: Thread, next: ThreadSettings, settled = this.meant(thread)): Promise<void> {
    const meant = await settled;
    if (meant === thread) return this.threads.changeSettings(thread, next);
    const { settings: before = {} } = thread;
    const { settings } = meant;
    const chosen = Object.keys({ ...before, ...next }).flatMap((name) => {
      const key = name as keyof ThreadSettings;
      return saysTheSame(before[key], next[key]) ? [] : [[key, next[key]]];
    });
    await this.threads.changeSettings(meant, withoutAbsent({ ...settings, ...Object.fromEntries(chosen) }));
  }

  async #made(make: () => Promise<Thread | undefined>, isAwaited: boolean): Promise<Thread | undefined> {
    // Whoever writes in another thread by now goes on there.
    if (isAwaited) this.earlyWords.expect();
    const thread = await make();
    if (thread) this.earlyWords.giveTo(thread);
    else await this.#stayWithoutNew();
    return thread;
  }

  async #freshThread(projectId: string, scopeBucketId: string): Promise<Thread | undefined> {
    // It goes on as the last one did.
    if (!this.threads.isListed(projectId)) await this.notices.attempt(() => this.threads.load([projectId]));
    const untouched = this.threads
      .ofProject(projectId)
      .find(
        (thread) =>
          isUntouched(thread) &&
          !this.drafts.holds(thread) &&
          (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === scopeBucketId,
      );
    const settings = settingsForNew(this, projectId);
    const providerId = settings?.providerId || this.projects.get(projectId)?.providerId || 'default';
    if (untouched?.settings && settings && isGone(this, untouched.settings)) {
      const { vantleId, vantlePath } = untouched.settings;
      await this.threads.changeSettings(untouched, withoutAbsent({ ...settings, vantleId, vantlePath }));
    }
    const vantleId = untouched ? undefined : await this.#machineForNew();
    return (
      untouched ??
      this.threads.create({
        projectId,
        providerId,
        ...(settings && { settings: { ...settings, ...(vantleId && { vantleId }) } }),
        ...(scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && { scopeBucketId }),
      })
    );
  }

  /** Nothing while new threads begin on this computer. */
  async #machineForNew(): Promise<string | undefined> {
    const defaultVantleId = (await this.#machines())?.defaultVantleId;
    return isRemoteVantleId(defaultVantleId) ? defaultVantleId : undefined;
  }

  #machines(): Promise<VantleRegistryState | undefined> {
    return this.api.invoke('vantle:getState').catch(() => undefined);
  }

  /** A conversation without a project. */
  async newChat(): Promise<void> {
    await this.newThread(INBOX_PROJECT_ID);
  }

  #projectAtHand(): string | undefined {
    const open = this.currentThread()?.projectId;
    return open && !HIDDEN_CONTAINER_PROJECT_IDS.includes(open) ? open : this.projects.list.get()?.[0]?.id;
  }

  /** Goes to the card below which somebody writes, then to the thread that has waited longest, or the next one after the open thread. */
  nextWaiting(): void {
    const { cards, ranOut } = this.waiting;
    const waiting = callingThreads(this.threads.known.get(), cards.get(), ranOut.get());
    const beside = sideChatsOf(this).asking.get();
    const stops = [...beside, ...waiting];
    const { threadId } = this.navigation.place.get();
    const open = waiting.findIndex(({ id }) => id === threadId);
    // Where there is no card after all, the next call leads on.
    const isPast = !asks(waiting[open]) || this.navigation.cardFocus.get() || document.activeElement?.closest('.card');
    const ofThread = open < 0 ? -1 : beside.length + open - (isPast ? 0 : 1);
    const last = document.activeElement?.closest('.side-chat .card') ? beside.indexOf(threadId ?? '') : ofThread;
    const next = stops[(last + 1) % stops.length];
    if (!next) return this.notices.say('All caught up.', 'next waiting');
    if (typeof next === 'string') this.openSideChat(next);
    else if (asks(next)) this.navigation.openWaiting(next.id);
    else this.navigation.openThread(next.id);
  }

  openSideChat(threadId: string): void {
    this.navigation.openThread(threadId);
    this.navigation.openDock('aside');
  }

  /** A thread that was made before any agent had answered gets its model once one has; answers the thread as it is then. */
  async settleModel(thread: Thread): Promise<Thread> {
    // The page shows the model before the main process knows it: whoever comes meanwhile waits, too.
    await this.#settling.run(thread.id, async () => {
      const settings = thread.settings?.modelId ? undefined : settingsForNew(this, thread.projectId);
      if (settings) await this.threads.changeSettings(thread, { ...thread.settings, ...settings });
    });
    return this.threads.get(thread.id) ?? thread;
  }

  /** The thread could not go on, and its user has connected a provider for it, maybe another one or to another agent. */
  async goOnWith(thread: Thread, harnessId: string, providerId: string): Promise<void> {
    await this.catalogs.load(thread.projectId);
    const catalog = this.catalogs.list.get().find((each) => each.harnessId === harnessId && each.id === providerId);
    const { settings = {} } = this.threads.get(thread.id) ?? thread;
    const isItsOwn = settings.harnessId === harnessId && settings.providerId === providerId;
    if (catalog?.models[0] && !(isItsOwn && !isGone(this, settings)))
      await this.threads.changeSettings(thread, selectModel(catalog, catalog.models[0], settings));
  }

  /** Fails with the next step when there is nobody to do the thread's next turn. */
  async requireModel(thread: Thread): Promise<Thread> {
    if (thread.settings?.modelId) {
      await this.settleModel(thread);
      return thread;
    }
    await this.harnesses.load();
    // Agents that were found a moment ago may have been missing when their models were asked for.
    for (let asked = 0; asked < 2 && !this.catalogs.list.get().length; asked += 1)
      await this.catalogs.load(thread.projectId);
    const settled = await this.settleModel(thread);
    if (!settled.settings?.modelId) {
      const message =
        'No agent is ready for this message. Connect a provider with your key or account, or install an agent in Settings, under Harnesses.';
      throw new FailureWithStep(message, {
        label: 'Connect a provider',
        run: () => this.harnesses.connecting.set({ harnessId: PI_AGENT_ID }),
      });
    }
    return settled;
  }

  #payerOf(thread: Thread | undefined): QuotaOwner | undefined {
    const { harnessId, providerId } = thread?.settings ?? {};
    if (!thread?.settings || !harnessId || !providerId) return undefined;
    const accountId = this.harnesses.accounts.takenBy(thread.settings, thread)?.id;
    return { harnessId, providerId, ...(accountId && { accountId }) };
  }

  async openInEditor(path: string): Promise<void> {
    const thread = this.currentThread();
    if (!thread) return;
    const { api, projectId, rest } = reach(this.api, placeOfThread(thread));
    await this.notices.attempt(() => api.invoke('projectFiles:openInEditor', projectId, path, ...rest));
  }

  async stopTurn(thread: Thread): Promise<void> {
    const askedAt = Date.now();
    this.outbox.stop(thread.id);
    await this.unlessUntold(thread, 'End the turn all the same?', 'End it here', (untold) =>
      this.api.invoke('agent:abort', thread.projectId, thread.id, askedAt, untold),
    );
  }

  /**
   * Does what ends the thread's turn. Where its machine can't be told, the reader decides whether it is over all the same,
   * for as long as nothing is heard from there.
   */
  unlessUntold<T>(
    thread: Thread,
    title: string,
    confirm: string,
    work: (untold: boolean) => Promise<T>,
  ): Promise<T | undefined> {
    return this.notices.attempt(async () => {
      try {
        return await work(false);
      } catch (error) {
        const reason = sentenceOf(error);
        if (!isUntoldRefusal(reason)) throw error;
        const text = `${reason} What it says from now on may be lost, and it is stopped once that machine is back.`;
        const { promise, resolve } = Promise.withResolvers<boolean | 'heard'>();
        const question = { title, text, confirm, run: () => resolve(true), decline: () => resolve(false) };
        this.asked.set(question);
        const stop = this.#onceHeard(thread, () => resolve('heard'));
        const answer = await promise;
        stop();
        if (answer !== 'heard') return answer ? work(true) : undefined;
        this.asked.update((asked) => (asked === question ? null : asked));
        return this.unlessUntold(thread, title, confirm, work);
      }
    });
  }

  /** While its machine is out of reach, nothing comes of a thread's agent but notes that say so. */
  #onceHeard({ id }: Thread, run: () => void): () => void {
    return this.api.on('agent:event', (event) => {
      if (!('sessionId' in event) || event.sessionId !== this.threads.get(id)?.sessionId) return;
      const isNote = event.type === 'session.status' && event.status.state === 'working' && event.status.note;
      if (!isNote && /^(message|session)\./.test(event.type)) run();
    });
  }
}

/** It has a card that is answered, as has a lead that stopped before its tasks were done. */
const asks = (thread: Thread | undefined): boolean => {
  const need = thread && needOf(thread);
  return need === 'answer' || need === 'review' || (need === 'resume' && thread?.assignmentRole === 'coordinator');
};

const WorkspaceContext = createContext<Workspace | null>(null);
export const WorkspaceProvider = WorkspaceContext.Provider;

export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('This part of the page needs a workspace around it.');
  return workspace;
}
