/*
 * Answers the pages' calls to the main process inside the page itself, from a `World` of data and
 * an `AppConfig`. At load both come from session storage or, if nothing is kept there, from the
 * scenario named by a global; the `StandIn` made from them becomes `globalThis.standIn`, and its
 * methods become part of `globalThis.api`. A call goes through `invoke`, which runs the channel's
 * handler on the shared world, saves the state and returns a copy. Changed threads reach the pages
 * as events, through `emit` and the listeners registered with `on`. Tests steer it through
 * `world`, `config`, `failing` and `held`.
 */
import type { AppEvents, EventChannel } from '../../src/lib/ipc/events.ts';
import type { InvokeAnswer, InvokeArguments, InvokeChannel } from '../../src/lib/ipc/contracts.ts';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { DEFAULT_CONFIG } from '../../src/lib/settings/settings.ts';
import type { AppConfig } from '../../src/lib/types/app-config.ts';
import type { TurnCheckpointSummary } from '../../src/lib/types/checkpoint.ts';
import type { Thread, ThreadAddress } from '../../src/lib/types/thread.ts';
import type { ThreadSearchHit } from '../../src/lib/types/thread-search.ts';
import { isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { unsavedPathsFor } from '../../src/lib/workspace/typed-for.ts';
import { assistantAnswers } from './assistant-answers.ts';
import { assistedWorld } from './assistant-fixtures.ts';
import { diffOf, planUndo, runningFiles } from './changes-fixtures.ts';
import { careAnswers } from './care-answers.ts';
import { computerUseAnswers } from './computer-use-answers.ts';
import { conversationAnswers } from './conversation-answers.ts';
import { designAnswers } from './design-answers.ts';
import { deviceAnswers } from './device-answers.ts';
import { expertAnswers } from './expert-answers.ts';
import { extensionAnswers } from './extension-answers.ts';
import { fileAnswers } from './file-answers.ts';
import { filmAnswers } from './film-answers.ts';
import { gitAnswers } from './git-answers.ts';
import { harnessAnswers } from './harness-answers.ts';
import { planningAnswers } from './planning-answers.ts';
import { LOCAL_AI_ANSWERS } from './local-ai-answers.ts';
import { EMPTY_ANSWERS } from './empty-answers.ts';
import { SEARCH_ANSWERS } from './search-answers.ts';
import { SPEECH_ANSWERS } from './speech-answers.ts';
import { plannedWorld } from './planning-fixtures.ts';
import { recordAnswers } from './record-answers.ts';
import { runningAnswers } from './running-answers.ts';
import { scopeAnswers } from './scope-answers.ts';
import { unattendedAnswers } from './unattended-answers.ts';
import { updateAnswers } from './update-answers.ts';
import { vantleAnswers } from './vantle-answers.ts';
import { busyWorld, emptyWorld, makeProject, makeThread, type World } from './fixtures.ts';

/**
 * Ties each handler to the arguments and answer that the contract gives its channel. All are
 * optional, so a channel without a handler passes the type check and throws only when it is
 * called.
 */
export type Handlers = {
  [Name in InvokeChannel]?: (...args: InvokeArguments<Name>) => InvokeAnswer<Name> | Promise<InvokeAnswer<Name>>;
};
type Listener = (...payload: unknown[]) => void;

/** The main process as the pages know it, in the page's own memory. It keeps its state through a reload, as the real one does. */
export class StandIn {
  /**
   * Written at the start of a call, so calls that wait or fail are in it too. It is not saved:
   * after a reload it begins empty, as do `failing` and `held`.
   */
  readonly calls: { channel: string; args: unknown[] }[] = [];
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #handlers: Handlers;
  /**
   * Change what is in it, but do not assign another object: the handlers below take hold of this
   * one when they are made and would go on using it.
   */
  world: World;
  /**
   * May be replaced as a whole, since the handlers here read it through `this` at each call.
   */
  config: AppConfig;
  /**
   * The error message by channel. An entry stays until it is removed, so every later call on that
   * channel fails as well.
   */
  failing = new Map<string, string>();
  /** Channels whose answer waits. */
  held = new Map<string, PromiseWithResolvers<void>>();
  /** While something is measured: answers are not copied, and nothing is kept for a reload. */
  isMeasured = false;

  /**
   * The world has to be set before the handlers are made, because `#makeHandlers` reads it
   * straight away. Where two groups answer the same channel, the one spread later wins.
   */
  constructor(world: World, config: AppConfig) {
    this.world = world;
    this.config = config;
    this.#handlers = {
      ...this.#makeHandlers(),
      ...scopeAnswers(this),
      ...fileAnswers(this),
      ...gitAnswers(this),
      ...conversationAnswers(this),
      ...careAnswers(this),
      ...runningAnswers(this),
      ...recordAnswers(),
      ...harnessAnswers(this),
      ...unattendedAnswers(this),
      ...planningAnswers(this),
      ...LOCAL_AI_ANSWERS,
      ...SEARCH_ANSWERS,
      ...EMPTY_ANSWERS,
      ...SPEECH_ANSWERS,
      ...computerUseAnswers(this),
      ...designAnswers(this),
      ...deviceAnswers(this),
      ...expertAnswers(this),
      ...extensionAnswers(),
      ...filmAnswers(),
      ...assistantAnswers(this),
      ...updateAnswers(this),
      ...vantleAnswers(() => globalThis.scenario === 'assisted'),
    };
  }

  /**
   * Calls the listeners at once and hands the payload over as it is. Whoever sends part of the
   * world should copy it first, as `changeThread` does. Without listeners nothing happens.
   */
  emit<Name extends EventChannel>(channel: Name, ...payload: AppEvents[Name]): void {
    for (const listener of this.#listeners.get(channel) ?? []) listener(...payload);
  }

  /**
   * An arrow function in a field, so that it keeps its `this` when it is handed out as
   * `api.invoke`. `send` and `on` are made this way for the same reason.
   */
  invoke = async (channel: InvokeChannel, ...args: unknown[]): Promise<unknown> => {
    this.calls.push({ channel, args });
    // What a test says after the call is for the next one.
    const held = this.held.get(channel);
    const failure = this.failing.get(channel);
    // Even the fastest answer comes later than the call, as it would from another process. Code
    // that counts on an answer at once fails here too.
    await new Promise((resolve) => setTimeout(resolve, 1));
    // Waits until the test resolves the promise; if the test rejects it, the call fails with that
    // reason. A channel that is not held goes straight on.
    await held?.promise;
    if (failure) throw new Error(failure);
    const handler: unknown = this.#handlers[channel];
    if (typeof handler !== 'function') throw new Error(`Nobody answers ${channel}.`);
    const answer: unknown = await handler(...args);
    // Reached only when the handler succeeds. What a handler changed before it threw stays in
    // memory until the next save.
    this.save();
    // The copy stands for the border between two processes: a page cannot change the world through
    // an answer, and an answer that cannot be cloned, such as a function, throws.
    return this.isMeasured ? answer : structuredClone(answer);
  };

  /**
   * One way, without an answer. Every call is recorded, but only the open thread changes the
   * world; other channels return before the save.
   */
  send = (channel: string, ...args: unknown[]): void => {
    this.calls.push({ channel, args });
    // `app:getOpenThread` gives this back, so that a page finds its thread again after a reload.
    if (channel === 'app:setOpenThread') this.world.openThread = args[0] as ThreadAddress | null;
    else return;
    this.save();
  };

  on = (channel: string, listener: Listener): (() => void) => {
    const listeners = this.#listeners.get(channel) ?? new Set();
    // `add` returns the set itself, so one line serves both the first listener of a channel and
    // later ones. The same function registered twice is called once.
    this.#listeners.set(channel, listeners.add(listener));
    return () => listeners.delete(listener);
  };

  /**
   * Session storage outlives a reload but not the tab. The state goes through JSON, so world and
   * config must stay plain data: a `Map` would come back empty. What a test changes directly is
   * kept from the next save on.
   */
  save(): void {
    if (!this.isMeasured)
      sessionStorage.setItem('stand-in', JSON.stringify({ world: this.world, config: this.config }));
  }

  /**
   * Merges only the top level, so `settings` in a change replaces the old settings whole.
   * `updatedAt` comes last and wins over one in the change. The page gets a copy by event, while
   * the caller gets the thread in the world itself. An unknown id throws.
   */
  changeThread(id: string, change: Partial<Thread>): Thread {
    const thread = this.world.threads.find((each) => each.id === id);
    if (!thread) throw new Error('Thread not found');
    Object.assign(thread, change, { updatedAt: Date.now() });
    this.save();
    this.emit('thread:updated', structuredClone(thread));
    return thread;
  }

  /**
   * `change` gets the paths already undone and returns the new list. With ['a.ts'] undone, a
   * rollback of 'b.ts' gives ['a.ts', 'b.ts'], and a redo of 'a.ts' then leaves ['b.ts']. An
   * unknown turn changes nothing, and the thread's turns are returned either way.
   */
  turnBack(threadId: string, turnId: string, change: (undone: string[]) => string[]): TurnCheckpointSummary[] {
    const turns = this.world.turns[threadId] ?? [];
    const turn = turns.find((each) => each.id === turnId);
    if (turn) turn.rolledBackPaths = change(turn.rolledBackPaths ?? []);
    return turns;
  }

  #makeHandlers(): Handlers {
    const { world } = this;
    const threadsOf = (projectId: string) =>
      world.threads.filter((thread) => thread.projectId === projectId && !thread.archived);
    // Clears the thread's whole list and lets it work on. The list goes first because
    // `changeThread` saves and sends the event: a listener that asks again must find nothing open.
    const settle = (threadId: string, list: 'permissions' | 'questions') => {
      delete world[list][threadId];
      this.changeThread(threadId, { status: 'executing' });
    };
    return {
      'config:get': () => this.config,
      'config:update': (patch) => (this.config = { ...this.config, ...patch }),
      'app:setWindowControls': () => undefined,
      'app:conversationReady': () => undefined,
      'app:getOpenThread': () => world.openThread ?? null,
      'openWith:consumePending': () => world.openedPaths?.splice(0) ?? [],
      'app:keepTexts': (changes) => void (world.keptTexts = { ...world.keptTexts, ...changes }),
      'app:getKeptTexts': () =>
        Object.fromEntries(Object.entries(world.keptTexts ?? {}).flatMap(([key, text]) => (text ? [[key, text]] : []))),
      'app:listUnsavedFiles': (id) =>
        unsavedPathsFor(
          id,
          Object.entries(world.keptTexts ?? {}).flatMap(([key, text]) => (text ? [key] : [])),
        ),
      'app:listWork': () =>
        world.threads
          .filter(({ status }) => isUnderWay(status))
          .map(({ id, title }) => ({ kind: 'agent', name: title, threadId: id, endsWith: 'app' })),
      'app:confirmClose': () => undefined,
      'app:declineClose': () => undefined,
      'app:parkWindow': () => undefined,
      'app:getBackgroundRole': () => 'owner',
      'renderer:log': () => undefined,
      'reroruvAccount:status': () => ({ signedIn: false }),
      'reroruvAccount:signIn': ({ apiBase, email, password }) => {
        // Gives tests a sign-in that is refused as well as one that works.
        if (password !== 'engine') throw new Error('Wrong password');
        return { signedIn: true, apiBase, email };
      },
      'reroruvAccount:signOut': () => ({ signedIn: false }),
      'providers:getStatus': () => world.harnesses,
      'providers:checkAll': () => world.harnesses,
      'providers:check': (id) => {
        const row = world.harnesses.find((each) => each.id === id);
        if (!row) throw new Error('Unknown harness');
        // Changes the row in the world, so a later `providers:getStatus` shows the harness as
        // available too.
        return Object.assign(row, { status: 'available', version: '3.0.1' });
      },
      'dialog:pickFolder': () => world.picked,
      'dialog:pickImage': () => '/home/maria/logo.svg',
      'file:readText': (path) => ({
        path,
        content: '<svg viewBox="0 0 16 16"><title>Logo</title><path d="M1 1h14"/></svg>',
        size: 1,
        modifiedAt: 0,
        revision: '',
      }),
      'dialog:pickFiles': () => ['/home/maria/incident-4417.log'],
      'project:list': () => world.projects,
      'project:listMissing': () => world.missing,
      'project:listBranches': () =>
        Object.fromEntries(world.projects.map(({ id }) => [id, id === 'atlas-web' ? 'release/8.2' : 'main'])),
      'project:findByPath': (path) => world.projects.find((project) => project.path === path) ?? null,
      'project:create': (input) => {
        // A path from the input replaces the one from `makeProject`; without one, the spread adds
        // nothing.
        const project = { ...makeProject(input.name), ...(input.path && { path: input.path }) };
        world.projects.push(project);
        return project;
      },
      'project:update': (id, patch) =>
        Object.assign(world.projects.find((project) => project.id === id) ?? {}, patch) as World['projects'][number],
      'project:setPinned': (id, pinned) =>
        Object.assign(world.projects.find((project) => project.id === id) ?? {}, {
          pinned,
        }) as World['projects'][number],
      'project:reorder': (ids) =>
        (world.projects = ids.flatMap((id) => world.projects.filter((project) => project.id === id))),
      'project:setIcon': (id, { data }) =>
        Object.assign(world.projects.find((project) => project.id === id) ?? {}, {
          icon: `icon-${data.length}.webp`,
        }) as World['projects'][number],
      'project:clearIcon': (id) => {
        const project = world.projects.find((each) => each.id === id);
        if (!project) throw new Error('Project not found');
        delete project.icon;
        return project;
      },
      'project:getIcon': () => null,
      'archive:set': (kind, id, archived) => {
        if (kind === 'project') world.projects = world.projects.filter((project) => project.id !== id);
        const thread = world.threads.find((each) => each.id === id);
        if (thread) thread.archived = archived;
        return [];
      },
      'thread:listRecentPerProject': (projectIds) =>
        world.threads.filter(({ archived, projectId }) => !archived && projectIds?.includes(projectId) !== false),
      'vantle:rootOperation': (projectId, _threadId, channel, args) =>
        this.invoke(channel as InvokeChannel, projectId, ...args),
      'thread:listAlwaysVisible': () => [],
      'thread:listLeftBehind': () => [],
      'thread:leftBehindSettled': () => undefined,
      'thread:listProjectPage': ({ projectId, offset = 0, limit = 50 }) =>
        threadsOf(projectId).slice(offset, offset + limit),
      'thread:list': (projectId) =>
        world.threads.filter((thread) => thread.projectId === projectId && !thread.archived),
      'thread:get': (_projectId, id) => world.threads.find((thread) => thread.id === id && !thread.archived) ?? null,
      'thread:create': (input) => {
        const { projectId, title, ...rest } = input as Pick<Thread, 'projectId' | 'title'> & Partial<Thread>;
        // The id comes from the number of threads: with 12 in the world the new one is `new-12`.
        // `rest` follows the default, so the input can set its own `titleSource`.
        const thread = makeThread(projectId, `new-${world.threads.length}`, title, 'created', 0, {
          titleSource: 'default',
          ...rest,
        });
        // A new thread has no session yet. `agent:sendPrompt` gives it one with the first message.
        delete thread.sessionId;
        world.threads.push(thread);
        return thread;
      },
      'thread:update': (_projectId, id, update) => this.changeThread(id, update as Partial<Thread>),
      'thread:updateSettings': (_projectId, id, settings) => this.changeThread(id, { settings }),
      'thread:reorder': (_projectId, ids) =>
        ids.map((id, index) => this.changeThread(id, { sortOrder: 1_000 - index })),
      'thread:reorderPinned': (_projectId, ids) =>
        ids.map((id, index) => this.changeThread(id, { pinnedAt: 1_000 - index })),
      'thread:setPinned': (_projectId, id, pinned) => this.changeThread(id, { pinned }),
      'thread:setBookmarked': (_projectId, id, bookmarked) => this.changeThread(id, { bookmarked, pinned: bookmarked }),
      // The lists of the pages leave out old threads.
      'thread:markRead': (projectId, id) =>
        id.startsWith('old-')
          ? makeThread(projectId, id, 'An old thread', 'completed', 30 * 86_400_000)
          : this.changeThread(id, { read: true }),
      'thread:markUnread': (_projectId, id) => this.changeThread(id, { read: false }),
      'thread:setDraftState': (_projectId, id, drafting, draftJson) => {
        // Does not go through `changeThread`: typing a draft neither moves `updatedAt` nor sends
        // an event. Both fields are removed first and put back only if they hold something, so a
        // call with neither clears the draft.
        const thread = world.threads.find((each) => each.id === id);
        if (!thread) return;
        delete thread.drafting;
        delete thread.draftJson;
        Object.assign(thread, drafting && { drafting }, draftJson && { draftJson });
      },
      'thread:delete': (projectId, id) => {
        // Replacing the array is fine, as the handlers look up `world.threads` at each call. The
        // event follows the removal, so a page that lists again no longer finds the thread.
        world.threads = world.threads.filter((thread) => thread.id !== id);
        this.emit('thread:deleted', { projectId, id });
      },
      'thread:loadMessages': (_projectId, id, before, limit = 40) => {
        // Pages backwards from the newest. `before` leaves only strictly older messages, and the
        // last `limit` of them are returned. Of 100 messages the first call gives the 61st to the
        // 100th with `hasOlder` true; with exactly 40 it is false.
        const all = (world.messages[id] ?? []).filter((message) => !before || message.createdAt < before.createdAt);
        return { messages: all.slice(-limit), hasOlder: all.length > limit };
      },
      'thread:loadStreamParts': () => ({ kind: 'window', parts: [], todoParts: [] }),
      'checkpoint:list': (_projectId, id) => world.turns[id] ?? [],
      'checkpoint:activeSummary': (_projectId, id) => {
        const active = world.turns[id]?.find((turn) => turn.status === 'active');
        // Without an active turn the answer is undefined. Otherwise the running files go into a
        // copy, and the stored turn keeps its own changes.
        return active && { ...active, changes: runningFiles };
      },
      'checkpoint:diff': (_projectId, _id, _turn, path) => diffOf(path),
      'checkpoint:liveDiff': (_projectId, _id, _turn, path) => diffOf(path),
      'checkpoint:planUndo': (_projectId, id, turnId, _side, request) =>
        planUndo(
          world.turns[id]?.find((turn) => turn.id === turnId),
          request,
        ),
      'checkpoint:rollback': (_projectId, id, turnId, { paths = [] } = {}) =>
        this.turnBack(id, turnId, (undone) => [...undone, ...paths]),
      'checkpoint:redo': (_projectId, id, turnId, { paths = [] } = {}) =>
        this.turnBack(id, turnId, (undone) => undone.filter((path) => !paths.includes(path))),
      'threads:search': (query, { projectId, archived = false } = {}) =>
        world.threads
          .filter((thread) => (!projectId || thread.projectId === projectId) && thread.archived === archived)
          .flatMap((thread): ThreadSearchHit[] => {
            const wanted = query.toLowerCase();
            // A match in the title ends the search for this thread, so a thread gives one hit at
            // most. An empty query is part of every title and so finds every thread that passes
            // the filter.
            if (thread.title.toLowerCase().includes(wanted)) return [{ thread, kind: 'title' }];
            const said = (world.messages[thread.id] ?? []).flatMap(({ role, createdAt, parts }) =>
              parts.flatMap((part) => (part.type === 'text' ? [{ role, createdAt, text: part.text }] : [])),
            );
            // The first match in stored order, which need not be the newest.
            const found = said.find(({ text }) => text.toLowerCase().includes(wanted));
            // The snippet begins up to 24 characters before the match and runs for at most 90: a
            // match at 100 shows 76 to 165, and one at 10 starts from 0.
            return found
              ? [
                  {
                    thread,
                    kind: 'message',
                    role: found.role === 'user' ? 'user' : 'assistant',
                    timestamp: found.createdAt,
                    snippet: `…${found.text.slice(Math.max(0, found.text.toLowerCase().indexOf(wanted) - 24)).slice(0, 90)}`,
                  },
                ]
              : [];
          }),
      'agent:getSessionStatus': (_projectId, id) => {
        const status = world.threads.find((thread) => thread.id === id)?.status;
        // The session's state is derived from the thread's status, so a test only has to set the
        // status. `heardAt` is the present moment, so the session never looks silent.
        if (status === 'executing' || status === 'planning') return { state: 'working', heardAt: Date.now() };
        if (status !== 'working-paused') return null;
        // A paused thread waits for its quota, which comes back 62 minutes after the moment of
        // asking. Each new question moves that time on.
        return {
          state: 'waiting',
          issue: {
            kind: 'quota',
            message: 'The 5-hour limit of Claude Code is used up.',
            harnessId: 'claude-code',
            retryable: true,
            autoResumeAt: Date.now() + 62 * 60_000,
          },
        };
      },
      'agent:listQuestions': (_projectId, id) => world.questions[id] ?? [],
      'agent:listPermissions': (_projectId, id) => world.permissions[id] ?? [],
      'agent:listImageDescriptorErrors': (_projectId, id) => world.pictures[id] ?? [],
      'agent:replyImageDescriptor': (_projectId, id) => {
        delete world.pictures[id];
        this.changeThread(id, { status: 'executing' });
      },
      'agent:updateQuestion': () => null,
      'agent:updateSecretDraft': () => null,
      'agent:replyPermission': (_projectId, requestId) => {
        // The call names only the request, so its thread is found by looking through all the
        // lists. An unknown request changes nothing.
        const threadId = Object.keys(world.permissions).find((id) =>
          world.permissions[id]?.some((request) => request.id === requestId),
        );
        if (threadId) settle(threadId, 'permissions');
      },
      'agent:answerQuestion': (_projectId, id) => settle(id, 'questions'),
      'agent:answerSecret': (_projectId, id) => settle(id, 'questions'),
      'agent:dismissQuestion': (_projectId, id) => settle(id, 'questions'),
      'agent:listProviderSnapshot': () => world.catalogs,
      'agent:listProviders': () => world.catalogs,
      'agent:refreshProviderCatalog': () => world.catalogs,
      'agent:abort': (_projectId, id) => void this.changeThread(id, { status: 'interrupted' }),
      'agent:sendDirectReply': ({ target, text, userMessageId = 'reply' }) => {
        // The message being answered is renamed, to keep it apart from the new message's id; the
        // rest of the target goes into the quote.
        const { threadId, messageId: repliedMessageId, ...rest } = target;
        const base = { messageID: userMessageId };
        const message = {
          id: userMessageId,
          role: 'user' as const,
          createdAt: Date.now(),
          parts: [
            { ...base, ...rest, type: 'reply' as const, id: 'quote', threadId, repliedMessageId },
            { ...base, type: 'text' as const, id: 'words', text },
          ],
        };
        // The list is made with the thread's first message.
        (world.messages[threadId] ??= []).push(message);
        return message;
      },
      'agent:sendPrompt': (_projectId, id, _settings, text, _attachments, { userMessageId = 'sent' } = {}) => {
        const message = {
          id: userMessageId,
          role: 'user' as const,
          createdAt: Date.now(),
          parts: [{ type: 'text' as const, id: `${userMessageId}-text`, messageID: userMessageId, text }],
        };
        (world.messages[id] ??= []).push(message);
        // Only marks the thread as working. No reply follows from here, so it stays that way until
        // something else changes the status, such as `agent:abort`.
        this.changeThread(id, { status: 'executing', sessionId: `session-${id}`, statusAt: Date.now() });
        return message;
      },
    };
  }
}

/**
 * Functions and not finished worlds, so that only the chosen one is built.
 */
const WORLDS = { empty: emptyWorld, busy: busyWorld, planned: plannedWorld, assisted: assistedWorld };

/**
 * `var` is needed here: only that makes the names known as properties of `globalThis`.
 */
declare global {
  var standIn: StandIn;
  // Has to be set before this module runs. Left undefined, it means 'empty'.
  var scenario: keyof typeof WORLDS | undefined;
}

/**
 * What is kept wins over the scenario, so another scenario in the same tab takes effect only once
 * the storage is empty.
 */
const kept = sessionStorage.getItem('stand-in');
const { world, config } = kept
  ? (JSON.parse(kept) as { world: World; config: AppConfig })
  : {
      world: WORLDS[globalThis.scenario ?? 'empty'](),
      config: {
        ...DEFAULT_CONFIG,
        agentBehaviorPrompt: '',
        bundledPiSensitiveFilePatterns: [],
        bundledPiSensitiveFileProtectionEnabled: true,
      },
    };
// Nothing is saved yet; that begins with the first call that succeeds. `api` below reads this
// global, so the order of the two matters.
globalThis.standIn = new StandIn(world, config);

const api = {
  invoke: standIn.invoke,
  on: standIn.on,
  send: standIn.send,
  windowInfo: {
    platform: 'linux',
    home: '/home/maria',
    trafficLight: { present: false, side: null, offset: 0 },
    buildEnvironment: 'production',
  },
  spellcheck: { isMisspelled: (word: string) => word === 'recieve', suggestions: () => ['receive', 'relieve'] },
  // The path is made up from the name alone: 'a.txt' becomes '/home/maria/code/a.txt'.
  getPathForFile: (file: { name: string }) => `/home/maria/code/${file.name}`,
  registerFileSelection: async (file: { name: string }) => `/home/maria/${file.name}`,
  startFileDrag: () => {},
};
// The cast through `unknown` turns the type check off, so a member added to `PageApi` has to be
// added above by hand.
Object.assign(globalThis, { api: api as unknown as PageApi });
