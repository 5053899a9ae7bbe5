/*
 * Takes the messages of editors and posts one reply for each that has an id. A request first gets
 * its text and a generation, then waits in its editor's queue while the document is opened with
 * the servers chosen for its path, and is then put to those that are ready. Servers that start
 * late or fail are remembered by editor, so that later requests can report or use them. Closing
 * raises the generation, by which work still under way finds out that its answer is no longer
 * wanted.
 */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { errorText } from '../../lib/error-text.ts';
import { DEFAULT_IDE_LANGUAGE_SERVERS } from '../../lib/language-servers.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type {
  IdeAction,
  IdeAnswer,
  IdeCapabilities,
  IdeLocation,
  IdeProblem,
  IdeRequest,
  IdeServerState,
} from '../../lib/types/ide.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { applyCodeAction, codeActionsFor } from './code-actions.ts';
import { completionsFor, resolveCompletion } from './completions.ts';
import { documentKey } from './document-key.ts';
import type { IdeWorkerMessage, IdeWorkerRequest } from './ide-service.ts';
import { Installations } from './installations.ts';
import { KnownTexts } from './known-texts.ts';
import { LanguageSessions, MissingServerError, selectDefinitions, type Selection } from './language-sessions.ts';
import { INTELLIGENCE_TIMEOUT_MS } from './limits.ts';
import { locations } from './locations.ts';
import { markupText } from './markup.ts';
import { offers, providersOf, syncDocument, type Entry, type OpenDocument } from './open-document.ts';
import { ProjectCodeError } from './project-code.ts';
import { grep } from './project-search.ts';
import type { Session } from './session.ts';
import { readRange } from './text-edits.ts';

/** An editor that only tells its text does not wait for a server that takes longer to start. */
const START_PATIENCE_MS = 300;
const MAX_PROBLEMS = 500;
/** As many as a list draws. */
const MAX_LOCATIONS = 200;

/** Typing and pointing alone do not start again and again what does not run. */
const TRIES_AGAIN: ReadonlySet<IdeAction> = new Set(['definition', 'references', 'codeActions']);

/**
 * The messages with an id, which are those that get a reply.
 */
type Asked = Extract<IdeWorkerRequest, { id: number }>;

/**
 * The entries are the servers that can be asked now. The states tell of every server chosen for
 * the document, also of one that starts or has failed.
 */
interface Opened extends OpenDocument {
  states: IdeServerState[];
  /** The servers that were asked to be there. */
  starts: readonly Promise<Session>[];
}

type Failure = Pick<IdeServerState, 'state' | 'message'>;

/** The servers for an editor's document, by their ids, and why some do not help. */
interface Helpers {
  /**
   * Another document gets a new record, so failures are forgotten when the editor moves on.
   */
  uri: string;
  failed: Map<string, Failure>;
  sessions: Map<string, Session>;
}

/** Answers the requests of editors. Those of one editor see its texts in the order in which they came. */
export class IdeRequests {
  readonly #post: (message: IdeWorkerMessage) => void;
  readonly #sessions: LanguageSessions;
  readonly #installations = new Installations();
  /**
   * The running search of each editor, of which there is one at most.
   */
  readonly #searches = new Map<string, AbortController>();
  /**
   * Keyed by editor, so that one does not wait for the documents of another.
   */
  readonly #chains = new KeyedQueue();
  readonly #texts = new KnownTexts();
  /** Raised whenever an editor closes: what it asked before opens nothing any more. */
  readonly #generations = new Map<string, number>();
  /** By editor. */
  readonly #helpers = new Map<string, Helpers>();
  /**
   * Once set, it goes before the servers that a request brings along.
   */
  #configured: readonly IdeLanguageServer[] | undefined;

  constructor(post: (message: IdeWorkerMessage) => void) {
    this.#post = post;
    this.#sessions = new LanguageSessions({
      started: (serverPid) => post({ serverPid, add: true }),
      exited: (serverPid) => post({ serverPid, add: false, idle: this.#isUnused() }),
      progress: (progress) => post({ progress }),
    });
  }

  /**
   * A failed request becomes a message with the error's text instead of a rejection, so whoever
   * asked hears of it by its id.
   */
  async take(message: IdeWorkerRequest): Promise<void> {
    if ('configure' in message) this.#configure(message.configure);
    else if ('stop' in message) this.#stop();
    else {
      const { id } = message;
      const reply = await this.#answer(message).then(
        (result) => ({ result }),
        (error: unknown) => ({ error: errorText(error) }),
      );
      // Whether all is idle is worked out after the request has ended, since it may have opened or
      // closed something.
      this.#post({ id, ...reply, idle: this.#isUnused() });
    }
  }

  /** A server whose definition has changed ends, and the next request starts it anew. */
  #configure(servers: readonly IdeLanguageServer[]): void {
    this.#configured = servers;
    // Forgets the failures as well, so that a corrected definition is tried again.
    this.#helpers.clear();
    // The whole definition serves as the key. A change of an argument retires a session just as
    // switching its server off does.
    const allowed = new Set(servers.filter(({ enabled }) => enabled).map((server) => JSON.stringify(server)));
    const isRetired = (session: Session): boolean => !allowed.has(session.configurationKey);
    for (const [owner, holds] of this.#sessions.owners)
      if (holds.some(({ session }) => isRetired(session))) this.#sessions.closeOwner(owner);
    // Also reaches sessions that no editor holds.
    for (const session of this.#sessions.live) if (isRetired(session)) session.stop();
  }

  #stop(): void {
    for (const search of this.#searches.values()) search.abort();
    this.#sessions.stopAll();
  }

  async #answer(asked: Asked): Promise<IdeAnswer> {
    const { owner, action } = asked.request;
    // A new search ends the editor's last one before it starts.
    if (action === 'grep' || action === 'close' || action === 'cancel') this.#endSearch(owner);
    if (action === 'close') {
      // A close does not wait in the queue. The number goes up before anything is released, so
      // what is queued or running finds itself closed.
      this.#generations.set(owner, this.#generationOf(owner) + 1);
      this.#sessions.closeOwner(owner);
      this.#helpers.delete(owner);
      this.#texts.forget(owner);
      return {};
    }
    // Done before the first await, so texts are taken in the order of arrival even if the requests
    // then wait for each other.
    const text = this.#texts.take(asked.request);
    // The text cannot be told from what is known here, so the editor is asked to send it.
    if (text === null) return { needsText: true };
    const request = { ...asked.request, ...(text !== undefined && { text }) };
    const generation = this.#generationOf(owner);
    // Compares with the number from the start of this request. A later request of the same owner
    // has the new number and is not affected.
    const isClosed = (): boolean => this.#generationOf(owner) !== generation;
    try {
      const answer = await this.#handle({ ...asked, request }, isClosed);
      return isClosed() ? {} : answer;
    } catch (error) {
      // An error after the close concerns nobody, and the request ends as an empty answer.
      if (isClosed()) return {};
      throw error;
    } finally {
      // What it opened meanwhile would stay for good.
      if (isClosed()) this.#sessions.closeOwner(owner);
    }
  }

  #handle(asked: Asked, isClosed: () => boolean): Promise<IdeAnswer> {
    const { root, request, env } = asked;
    const { owner, action } = request;
    // A function and not a promise, because whenReady may open the document a second time. Each
    // opening takes its own turn in the queue.
    const document = (): Promise<Opened> => this.#inTurn(owner, isClosed, () => this.#open(asked));
    switch (action) {
      case 'inventory':
      case 'check':
      case 'install':
        // An installation can make a missing server available, so earlier failures must not keep
        // it from being tried.
        this.#helpers.clear();
        return this.#installations
          .list(env, this.#serversFor(asked), action === 'check')
          .then((installations) => ({ installations }));
      case 'grep':
        return this.#search(owner, (signal) => grep(root, request, env, signal));
      case 'close':
      // The search was already ended in answer, so nothing is left to do.
      case 'cancel':
      case 'allow':
        return Promise.resolve({});
      // Reports at once, with servers still starting, while the default case waits for one to be
      // ready.
      case 'sync':
        return document().then(describe);
      case 'applyCodeAction':
        // The server's text must not change before its edits are there.
        return this.#inTurn(owner, isClosed, async () =>
          applyCodeAction(await this.#open(asked), await realpath(root), request.payload),
        );
      default:
        return this.#whenReady(document).then((opened) => this.#ask(opened, asked));
    }
  }

  async #ask(document: OpenDocument, { root, request }: Asked): Promise<IdeAnswer> {
    switch (request.action) {
      case 'completion':
        return completionsFor(document, request);
      case 'resolveCompletion':
        return resolveCompletion(document.entries, request.payload);
      case 'codeActions':
        return codeActionsFor(document, request);
      case 'hover':
        // A server without a hover text gives an empty string, which is dropped before the rest
        // are joined by blank lines.
        return { hover: (await this.#query(document, request, 'hover')).map(contentsOf).filter(Boolean).join('\n\n') };
      case 'definition':
      case 'references': {
        const answers = await this.#query(document, request, request.action);
        const found = await Promise.all(answers.map(async (answer) => locations(await realpath(root), answer)));
        const all = distinct(found.flat());
        if (all.length === 0) for (const { session } of document.entries) session.explainEmptyResult();
        // With 300 places the first 200 are answered and marked as truncated. With exactly 200 the
        // mark is absent.
        return { locations: all.slice(0, MAX_LOCATIONS), ...(all.length > MAX_LOCATIONS && { truncated: true }) };
      }
      // Any other action that needs a ready server learns here what the servers can do.
      default:
        return { capabilities: capabilitiesOf(document.entries) };
    }
  }

  /** Asks every server that knows such an answer. One that fails is passed over unless all do. */
  async #query(
    { uri, entries }: OpenDocument,
    { line = 0, character = 0 }: IdeRequest,
    kind: 'definition' | 'references' | 'hover',
  ): Promise<unknown[]> {
    // The kind gives both names: "hover" looks for hoverProvider and sends textDocument/hover.
    const answers = await Promise.allSettled(
      providersOf(entries, `${kind}Provider`).map(async ({ session }) => {
        await warm(session, uri);
        return session.request(
          `textDocument/${kind}`,
          {
            textDocument: { uri },
            position: { line, character },
            ...(kind === 'references' && { context: { includeDeclaration: true } }),
          },
          INTELLIGENCE_TIMEOUT_MS,
        );
      }),
    );
    const [first] = answers;
    // Without a server that knows such answers there is no first one, and the result is an empty
    // list, not an error.
    if (first?.status === 'rejected' && answers.every(({ status }) => status === 'rejected')) throw first.reason;
    // Wrapped once more, because flatMap would otherwise take apart an answer that is itself an
    // array.
    return answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
  }

  /** Waits for the first server that starts, since there is nobody else to ask. */
  async #whenReady(document: () => Promise<Opened>): Promise<OpenDocument> {
    const opened = await document();
    // Nothing is waited for if one server is ready, or if none is starting because no server fits
    // or all have failed before.
    if (opened.entries.length > 0 || opened.starts.length === 0) return opened;
    // Fails only when every start has failed. The first reason is then thrown, as the collected
    // error would say little to a reader.
    await Promise.any(opened.starts).catch((failure: AggregateError) => {
      throw failure.errors[0];
    });
    // Opened again, since the server that has started meanwhile does not have the text yet.
    return document();
  }

  /** Gives the document to its servers, and starts those that do not run. Without a text nothing is started. */
  async #open(asked: Asked): Promise<Opened> {
    const { request, env } = asked;
    const root = await realpath(asked.root);
    const path = join(root, request.path);
    // The first check catches a path that climbs out by "..", the second one that leads out
    // through a link. The root is resolved before, or a linked project would seem to lie
    // elsewhere.
    if (!isInside(root, path) || !isInside(root, await canonicalPath(path)))
      throw new Error('This file lies outside the project');
    const uri = pathToFileURL(path).href;
    const selections = selectDefinitions(path, this.#serversFor(asked));
    if (request.text === undefined) return this.#known(request.owner, uri, selections);

    const { text } = request;
    const { failed, sessions } = this.#helpersFor(request.owner, uri);
    // A server that failed for this document is left alone while the user types, and tried again
    // for a deliberate action such as a jump to a definition.
    const tried = selections.filter(({ server }) => TRIES_AGAIN.has(request.action) || !failed.has(server.id));
    // All are requested before any is awaited, so a slow one does not delay the start of the next.
    const starting = tried.map((selection) => ({
      selection,
      session: this.#sessions.sessionFor(request.owner, root, path, env, selection.server, asked.runsProjectCode),
    }));
    // Each job goes on after the wait below has ended and writes into the same maps, so the next
    // request sees how a late start turned out. Its failure is caught here and stays with its
    // server.
    const settled = starting.map(async ({ selection: { server }, session }) => {
      failed.delete(server.id);
      sessions.delete(server.id);
      try {
        sessions.set(server.id, await session);
      } catch (error) {
        failed.set(server.id, {
          state: stateAfter(error),
          message: errorText(error),
        });
      }
    });
    // If one server is ready after 50 ms and another after two seconds, this ends at 300 ms with
    // the first ready and the second starting.
    await Promise.race([Promise.all(settled), sleep(START_PATIENCE_MS)]);
    const { entries, states } = standing(selections, { failed, sessions });
    this.#hold(request.owner, uri, entries, selections);
    // Every ready server gets the text, even if the request names just one. The choice by serverId
    // below narrows only who is asked.
    for (const { session, mapping } of entries) syncDocument(session, uri, mapping.languageId, text);
    return {
      uri,
      text,
      entries: entries.filter(({ server }) => request.serverId === undefined || server.id === request.serverId),
      states,
      starts: starting.map(({ session }) => session),
    };
  }

  /** An editor that only looks again for problems. */
  #known(owner: string, uri: string, selections: readonly Selection[]): Opened {
    const { entries, states } = standing(selections, this.#helpersFor(owner, uri));
    // The text is the one last given to the first ready server. With no starts listed, whenReady
    // does not wait either.
    return { uri, text: entries[0]?.session.documents.get(uri)?.text ?? '', entries, states, starts: [] };
  }

  /** The editor lets go of its last document, but keeps the servers of other languages for its return. */
  #hold(owner: string, uri: string, entries: readonly Entry[], selections: readonly Selection[]): void {
    const now = new Set(entries.map(({ session }) => session));
    // A session of a server chosen for this document that is not among the ready ones is an old
    // one and must not rest beside its successor.
    const replaced = new Set(selections.map(({ server }) => server.id));
    // After a move from a TypeScript file to one in Go, the TypeScript session rests here if it
    // still runs.
    const resting = (this.#sessions.owners.get(owner) ?? [])
      .map(({ session }) => session)
      .filter((session) => !session.stopped && !now.has(session) && !replaced.has(session.definition.id));
    this.#sessions.closeOwner(owner, new Set([...now, ...resting]), uri);
    // A resting session is held without an address: the editor keeps the server but no document in
    // it.
    this.#sessions.owners.set(owner, [
      ...entries.map(({ session }) => ({ session, uri })),
      ...[...new Set(resting)].map((session) => ({ session })),
    ]);
  }

  #helpersFor(owner: string, uri: string): Helpers {
    const known = this.#helpers.get(owner);
    const helpers: Helpers = known?.uri === uri ? known : { uri, failed: new Map(), sessions: new Map() };
    this.#helpers.set(owner, helpers);
    // A server that ended after its start moves to the failures with its message. A mere sync then
    // reports it and does not start it again.
    for (const [id, session] of helpers.sessions) {
      if (!session.stopped) continue;
      helpers.sessions.delete(id);
      helpers.failed.set(id, { state: 'stopped', message: session.stopMessage });
    }
    return helpers;
  }

  #serversFor({ servers }: Asked): readonly IdeLanguageServer[] {
    return this.#configured ?? servers ?? DEFAULT_IDE_LANGUAGE_SERVERS;
  }

  #inTurn<T>(owner: string, isClosed: () => boolean, job: () => Promise<T>): Promise<T> {
    // Asked when the turn comes, not when the job is queued, as the editor may close in between.
    // The error does not reach the editor, since answer turns it into an empty result.
    return this.#chains.run(owner, () => {
      if (isClosed()) throw new Error('The editor has closed');
      return job();
    });
  }

  async #search(owner: string, run: (signal: AbortSignal) => Promise<IdeAnswer>): Promise<IdeAnswer> {
    const search = new AbortController();
    this.#searches.set(owner, search);
    try {
      return await run(search.signal);
    } finally {
      // A newer search may have taken the place already, and its controller must stay so that it
      // can be ended.
      if (this.#searches.get(owner) === search) this.#searches.delete(owner);
    }
  }

  #endSearch(owner: string): void {
    this.#searches.get(owner)?.abort();
    this.#searches.delete(owner);
  }

  #generationOf(owner: string): number {
    return this.#generations.get(owner) ?? 0;
  }

  /**
   * Holds when no editor has a session and no search runs.
   */
  #isUnused(): boolean {
    return this.#sessions.owners.size === 0 && this.#searches.size === 0;
  }
}

function stateAfter(error: unknown): Failure['state'] {
  if (error instanceof ProjectCodeError) return 'unallowed';
  return error instanceof MissingServerError ? 'missing' : 'stopped';
}

function standing(
  selections: readonly Selection[],
  { failed, sessions }: Pick<Helpers, 'failed' | 'sessions'>,
): { entries: Entry[]; states: IdeServerState[] } {
  const entries: Entry[] = [];
  // A failure goes before a session, and what is neither failed nor running counts as starting.
  // The entries are filled on the way, in the order of the selections.
  const states = selections.map((selection): IdeServerState => {
    const { id, name } = selection.server;
    const [session, failure] = [sessions.get(id), failed.get(id)];
    if (failure) return { serverId: id, name, ...failure };
    if (!session || session.stopped) return { serverId: id, name, state: 'starting' };
    entries.push({ ...selection, session });
    return { serverId: id, name, state: 'ready' };
  });
  return { entries, states };
}

/** A server may load the project only when it is first asked, and would answer that question with nothing. */
async function warm(session: Session, uri: string): Promise<void> {
  if (session.warmed.has(uri) || !offers(session.capabilities, 'documentSymbolProvider')) return;
  // Marked before the request is sent, so each document is warmed once per session even if that
  // fails. The answer itself is not used.
  session.warmed.add(uri);
  await session
    .request('textDocument/documentSymbol', { textDocument: { uri } }, INTELLIGENCE_TIMEOUT_MS)
    .catch(() => undefined);
}

/** While nothing is known of the last text, its editor keeps the marks that it has. */
function describe({ uri, entries, states }: Opened): IdeAnswer {
  // The answer then has no problems at all, which differs from an empty list that would clear the
  // marks. Without any ready server the list is empty.
  if (entries.length > 0 && !entries.some(({ session }) => session.diagnosed.has(documentKey(uri))))
    return { servers: states };
  const problems = entries.flatMap(({ session }) =>
    (session.diagnostics.get(documentKey(uri)) ?? []).flatMap((each): IdeProblem[] => {
      const range = readRange(each['range']);
      const { message, severity, source } = each;
      // A diagnostic without a readable range or a message is passed over, and the others are
      // still shown.
      if (!range || typeof message !== 'string') return [];
      return [
        {
          ...range.start,
          end: range.end,
          severity: typeof severity === 'number' ? severity : 1,
          message,
          ...(typeof source === 'string' && { source }),
        },
      ];
    }),
  );
  // The limit counts for all servers together, in their order.
  return { problems: problems.slice(0, MAX_PROBLEMS), servers: states };
}

function capabilitiesOf(entries: readonly Entry[]): IdeCapabilities {
  // One server with the capability is enough.
  const has = (capability: string): boolean => providersOf(entries, capability).length > 0;
  return {
    definition: has('definitionProvider'),
    references: has('referencesProvider'),
    hover: has('hoverProvider'),
    completion: has('completionProvider'),
    codeActions: has('codeActionProvider'),
  };
}

const contentsOf = (answer: unknown): string =>
  markupText(typeof answer === 'object' && answer !== null && 'contents' in answer ? answer.contents : '');

/** Two servers may name the same place. */
function distinct(found: readonly IdeLocation[]): IdeLocation[] {
  // Of two equal places the map keeps the position of the first and the value of the last, so the
  // order of the servers' answers remains.
  return [...new Map(found.map((each) => [`${each.path}:${each.line}:${each.character}`, each])).values()];
}
