/*
 * Drives OpenCode sessions: prompts, commands, compactions and steering go out through a protocol
 * object, and agent events come back. A turn is opened in Turns, gets a server from Servers, and
 * its work is sent over a link, which is that server plus the project folder. Events pass through
 * one emitter, where small jobs may claim them before the listener sees them. Turn flags such as
 * isStopping, isSent and hasBegun are shared between sending, steering and stopping, so they are
 * checked again after waits. Sessions without a prompt are kept apart and mostly answered for
 * without a server.
 */
import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import {
  PermissionRequestGoneError,
  QuestionRequestGoneError,
  SteerDeliveryFailedError,
} from '../../../lib/driver-errors.ts';
import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { AgentEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type {
  AgentDriver,
  CheapModelRequest,
  CheapModelResult,
  CommandTurnOptions,
  HarnessCommand,
  IsolatedSession,
  ParkedSession,
  ProcessObserver,
  TitleAttempt,
  TitleRequest,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type {
  PreparedUtilityRuntime,
  UtilityRuntimeOverlay,
  UtilityRuntimeRequest,
} from '../../../lib/types/utility.ts';
import { Logger } from '../../base/logger.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { attachmentTarget } from '../attachment-reference.ts';
import { estimateMissingCost, type EstimateModelCost } from '../cli-session.ts';
import { withCommandVariables } from '../command-variables.ts';
import { cutEntries } from '../history-cut.ts';
import { lostLettersReason } from '../lost-letters.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { withoutHidden } from './account/hidden-providers.ts';
import { readConnections } from './config/connections.ts';
import { CONFIG_VARIABLE } from './config/overlay.ts';
import { agentOf, isDenied, isWithheld } from './config/permission-rules.ts';
import { permissionRequestOf } from './permission-request.ts';
import { attachmentParts } from './prompt.ts';
import type { Link, OpenCodeProtocol } from './protocol.ts';
import { hasStatus, isConnectionRefused } from './server/client.ts';
import { Servers } from './server/servers.ts';
import { SmallJobs } from './small-jobs.ts';
import { ThreadSessions } from './thread-sessions.ts';
import { type AskedPermission, type Turn, Turns } from './turns.ts';
import { UnsavedWords } from './unsaved-words.ts';
import { openCodeIssue } from './wire.ts';

/** How long OpenCode gets to take up a prompt, or to end a turn, before a stop goes on without it. */
const STOP_WAIT_MS = 5_000;
const DENIED_BY_RULE = 'The permission rules of this agent deny this call.';

export interface OpenCodeDriverOptions {
  /**
   * Shared by the small jobs, the thread sessions and the project programs.
   */
  storage: StorageEngine;
  estimateCost: EstimateModelCost;
  /** Asked for each start: an update may put another copy first. */
  command: () => string;
  /** Points OpenCode at a managed account's credentials. */
  environment?: Readonly<Record<string, string>>;
}

/**
 * Reported as capabilities.ownTools, and the same list whichever protocol the driver is given.
 */
const OWN_TOOLS = [
  'read',
  'glob',
  'grep',
  'list',
  'lsp',
  'skill',
  'webfetch',
  'websearch',
  'codesearch',
  'todoread',
  'todowrite',
  'edit',
  'multiedit',
  'write',
  'patch',
  'apply_patch',
  'bash',
  'shell',
];

/**
 * OpenCode, which works in servers that the app starts. It keeps its sessions itself, and any server can read them;
 * a turn belongs to the one that runs it.
 */
export class OpenCodeDriver implements AgentDriver {
  readonly id = OPENCODE_HARNESS_ID;
  readonly name = 'OpenCode';
  /**
   * The constructor overwrites codeMode from the protocol; readonly guards the property, not what
   * is inside the object.
   */
  readonly capabilities = {
    attachments: true,
    audio: true,
    nativeResume: true,
    compaction: true,
    commands: true,
    interactivePermissions: true,
    codeMode: false,
    structuredOutput: true,
    ownTools: OWN_TOOLS,
  };
  /** Only the first generation tells what a model is given. */
  readonly listTools?: AgentDriver['listTools'];
  readonly #protocol: OpenCodeProtocol;
  readonly #estimateCost: EstimateModelCost;
  /**
   * Both callbacks look up their methods only when called, so Turns can be made before the
   * constructor has set the servers. The abort is not awaited.
   */
  readonly #turns = new Turns(
    (event) => this.#emit(event),
    ({ projectPath, sessionId }) => void this.abort(projectPath, sessionId),
  );
  readonly #servers: Servers;
  readonly #smallJobs: SmallJobs;
  readonly #threadSessions: ThreadSessions;
  /**
   * By session id: the overlay that the session's turn server is started with. Replacing or
   * removing an entry goes with running the former one's cleanup.
   */
  readonly #runtimes = new Map<string, PreparedUtilityRuntime>();
  /** The folders of the sessions that this driver made, and that have had no prompt yet. */
  readonly #unused = new Map<string, string>();
  /**
   * Fed with each event that is emitted, and read when the messages of an idle session are loaded.
   */
  readonly #unsaved = new UnsavedWords();
  readonly #usageReads = new SingleFlight<AccountUsageReading | null>();
  /**
   * There is room for one listener; a later onEvent replaces the earlier.
   */
  #listener: ((event: AgentEvent) => void) | undefined;

  /**
   * A wrapper instead of a direct reference, because field initialisers run before the constructor
   * body has assigned the servers.
   */
  readonly refusalWithout: Servers['refusalWithout'] = (...project) => this.#servers.refusalWithout(...project);

  constructor(protocol: OpenCodeProtocol, { storage, estimateCost, command, environment = {} }: OpenCodeDriverOptions) {
    this.#protocol = protocol;
    this.#estimateCost = estimateCost;
    this.capabilities.codeMode = protocol.codeMode === true;
    // Gets a driver that is not finished: the servers are assigned only further down, so nothing
    // that needs them may be called while this object is being constructed.
    this.#smallJobs = new SmallJobs(this, storage);
    this.#threadSessions = new ThreadSessions(storage);
    this.#servers = new Servers({
      protocol,
      command,
      environment,
      turns: this.#turns,
      programs: new ProjectPrograms(storage),
      // Nobody waits for this, which works because the method catches its own failures and turns
      // them into a rejection of the call.
      askPermission: (turn, asked) => void this.#askPermission(turn, asked),
    });
    const { listTools } = protocol;
    // Set only if the protocol has it, so a caller can tell from its presence whether tools can be
    // listed.
    if (listTools) this.listTools = async (path, ...model) => listTools(await this.#servers.shared(path), ...model);
  }

  setProcessObserver(observer: ProcessObserver): void {
    this.#servers.observer = observer;
  }

  onEvent(listener: (event: AgentEvent) => void): void {
    this.#listener = listener;
  }

  // What it offers

  async ensureReady(projectPath: string): Promise<void> {
    await this.#servers.shared(projectPath);
  }

  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    const listed = await this.#protocol.listProviders(await this.#servers.launchIn(projectPath));
    const catalogs = await withoutHidden(listed, this.#servers.accountEnvironment);
    // Small jobs are told of the filtered list, so they do not learn of hidden providers from
    // here.
    this.#smallJobs.noteCatalogs(catalogs);
    return catalogs;
  }

  async providerCatalogFingerprint(): Promise<string | null> {
    return (await readConnections(await this.#servers.environment()))?.fingerprint ?? null;
  }

  async listCommands(projectPath: string): Promise<HarnessCommand[]> {
    return this.#protocol.listCommands(await this.#servers.shared(projectPath));
  }

  /** The limits of an OpenCode subscription say nothing of another provider. */
  async readAccountUsage(_projectPath: string, providerId: string): Promise<AccountUsageReading | null> {
    // An empty id passes, and so does any id that begins with the harness id; for others the
    // answer is null and nothing is read.
    if (providerId && !providerId.startsWith(OPENCODE_HARNESS_ID)) return null;
    // The single key lets callers that come while a read is under way share it. A protocol without
    // such a read gives null.
    return this.#usageReads.run(
      'usage',
      async () => (await this.#protocol.readAccountUsage?.(this.#servers.accountEnvironment)) ?? null,
    );
  }

  // Sessions

  async createSession(projectPath: string, title: string): Promise<string> {
    return this.#create(await this.#servers.shared(projectPath), title);
  }

  /** While the user types: the server that answers for sessions comes up, so that Enter starts the turn's own alone. */
  async warmSession(projectPath: string, sessionId: string): Promise<void> {
    // The answer is dropped, since the lookup itself is what brings the server up. A session
    // without a prompt has its folder in #unused, so for that one no server is asked.
    await this.holdsSession(projectPath, sessionId);
  }

  /** A turn's tools are those of its server, which takes longer to start than all else. */
  async startAheadOfPrompt(projectPath: string, { sessionId }: TurnSendOptions): Promise<void> {
    const runtime = this.#runtimes.get(sessionId);
    // Its turn may begin meanwhile, or nobody write any more.
    const isWanted = () => this.#runtimes.get(sessionId) === runtime && !this.hasActiveTurn(sessionId);
    // Nothing is started for a session without a prepared runtime. isWanted compares by reference,
    // so a runtime that was swapped meanwhile also makes the early start unwanted.
    if (runtime) await this.#servers.startAhead(projectPath, sessionId, runtime, isWanted);
  }

  /** On a server of its own, so that short work neither waits for a thread's turn nor delays it. */
  async createIsolatedSession(projectPath: string, title: string): Promise<IsolatedSession> {
    // The session id exists only after a server has made the session, so the server is started
    // under a random key, and isolate then ties the two together.
    const key = randomUUID();
    try {
      const sessionId = await this.#create(await this.#servers.startIsolated(key, projectPath), title);
      this.#servers.isolate(sessionId, key, projectPath);
      return { sessionId };
    } catch (error) {
      // Without a session id nobody could dispose of this server later, so it is stopped by its
      // key. The stop is not awaited, and the original error goes on at once.
      void this.#servers.stop(key);
      throw error;
    }
  }

  disposeIsolatedSession({ sessionId }: IsolatedSession): void {
    const projectPath = this.#servers.isolatedFolder(sessionId);
    // A session with no isolated folder is left alone, so an ordinary one is not deleted by this
    // route.
    if (projectPath === undefined) return;
    this.deleteSession(projectPath, sessionId).catch((error: unknown) =>
      Logger.dev(`Isolated ${this.#protocol.name} session cleanup was incomplete:`, error),
    );
  }

  /** One that is gone already counts as deleted. */
  async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    // Local notes go first and stay gone even if OpenCode then refuses the deletion.
    this.#unsaved.forget(sessionId);
    this.#unused.delete(sessionId);
    try {
      const link = await this.#servers.forDeletion(projectPath, sessionId);
      // Comes after the server lookup: if that fails, the turn stays as it was.
      if (turn) this.#turns.drop(turn);
      await this.#protocol.deleteSession(link, sessionId);
    } catch (error) {
      // Other failures still reach the caller, but only after the finally block has forgotten the
      // session and released its server.
      if (!hasStatus(error, 404)) throw error;
    } finally {
      // Its thread must not go on in one that OpenCode can't delete now.
      await this.#threadSessions.forget(sessionId);
      await this.#servers.release(sessionId);
    }
  }

  tagSessionThread(projectPath: string, sessionId: string, threadId: string): Promise<void> {
    return this.#threadSessions.tag(projectPath, sessionId, threadId);
  }

  /** One that OpenCode can't read now is nothing to go on in, and can still be deleted. */
  async findThreadSession(projectPath: string, threadId: string): Promise<ParkedSession | null> {
    // The first session that is held in this folder, or whose reading fails, decides the answer.
    // Only those that are plainly not held are passed over.
    for (const sessionId of await this.#threadSessions.of(projectPath, threadId)) {
      try {
        if (!(await this.holdsSession(projectPath, sessionId))) continue;
        // loadMessages leaves out copied messages, so a copy without a prompt of its own looks
        // empty. The last name stored for it, a message id of its thread, then marks where it
        // stands.
        const last =
          (await this.loadMessages(projectPath, sessionId)).at(-1)?.id ??
          [...(await this.#threadSessions.names(sessionId)).values()].at(-1);
        if (last) return { sessionId, lastMessageId: last, native: true };
      } catch (error) {
        Logger.dev(`A parked ${this.#protocol.name} session could not be read:`, error);
      }
      // Reached for an empty session and after a failed read alike: the caller learns the id, but
      // not to go on in it.
      return { sessionId, native: false };
    }
    return null;
  }

  /** Keeps the session of a thread that moved on, and only the newest one. */
  async parkThreadSession(projectPath: string, threadId: string, sessionId: string): Promise<void> {
    // Null takes the runtime away, which also stops the session's turn server and cleans up; a
    // parked session needs none of these.
    await this.applyPreparedUtilityRuntime(projectPath, null, sessionId);
    // Tagged before the older ones are looked up, so the thread already has this session when they
    // are deleted. The loop therefore has to skip its id.
    await this.tagSessionThread(projectPath, sessionId, threadId);
    // An older one that can't be deleted now costs the thread nothing; a failure here would cost it this one.
    for (const older of await this.#threadSessions.of(projectPath, threadId))
      if (older !== sessionId && (await this.holdsSession(projectPath, older).catch(() => false)))
        await this.deleteSession(projectPath, older).catch(() => undefined);
  }

  /**
   * A session works in the folder where it was made, and those of the other generation may be unknown. OpenCode lists them
   * all, and the user may delete one there.
   */
  async holdsSession(projectPath: string, sessionId: string): Promise<boolean> {
    // A session that has had no prompt is answered from memory; for others OpenCode is asked.
    const folder = this.#unused.get(sessionId) ?? (await this.#folderOf(projectPath, sessionId));
    // Links are resolved on both sides, so a project opened through a link still matches its real
    // folder. A path that cannot be resolved is compared as written.
    const real = (path: string) => realpath(path).catch(() => path);
    return folder !== undefined && (await real(folder)) === (await real(projectPath));
  }

  #folderOf(projectPath: string, sessionId: string): Promise<string | undefined> {
    return this.#read(projectPath, sessionId, (link) => this.#protocol.sessionFolder(link, sessionId)).catch(
      (error: unknown) => {
        // Both statuses are read as a session that OpenCode does not know. Anything else is
        // thrown, so that an outage is not taken for a missing session.
        if (!hasStatus(error, 400, 404)) throw error;
        return undefined;
      },
    );
  }

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    // Without a prompt there can be no history, and no server has to be asked.
    if (this.#unused.has(sessionId)) return false;
    return this.#read(projectPath, sessionId, (link) => this.#protocol.hasMessages(link, sessionId));
  }

  isAuxiliarySession(sessionId: string): boolean {
    return this.#smallJobs.sessions.isTitleSession(sessionId);
  }

  async holdsPrompt(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean> {
    // Looks only among the session's own messages: a prompt that a copied session began with is
    // not found here.
    return (await this.loadMessages(projectPath, sessionId)).some(({ id }) => id === userMessageId);
  }

  /**
   * Forks the session after the last kept entry, deletes from the fork what the cut leaves out,
   * and stores under which id the new thread knows each remaining entry. The keys of copied are
   * the ids to keep, its values the new ids. Undefined means that no copy was made.
   */
  async copySession(
    projectPath: string,
    sessionId: string,
    copied: ReadonlyMap<string, string>,
    messages: readonly AgentMessage[],
  ): Promise<string | undefined> {
    // An unused session has nothing to copy, and the history of a running one is still changing.
    if (this.#unused.has(sessionId) || this.hasActiveTurn(sessionId)) return undefined;
    const { forkSession, deleteMessage, messages: read } = this.#protocol;
    const link = await this.#servers.forSession(projectPath, sessionId);
    // The source may itself be a copy. Its thread then knows the first entries under stored names
    // instead of OpenCode's ids, and the cut has to go by the thread's ids.
    const former = await this.#threadSessions.names(sessionId);
    const entries = (await read(link, sessionId)).map(({ id, parts }) => ({
      id,
      messageId: former.get(id) ?? id,
      isSummary: parts.some(({ type }) => type === 'compaction' || type === 'compaction-summary'),
    }));
    // Holds the entry objects themselves, so the checks below go by identity and not by id.
    const kept = new Set(cutEntries(entries, { messages, kept: new Set(copied.keys()) }));
    // One past the last kept entry. With five entries of which the second and fourth are kept, the
    // last kept index is 3 and end is 4; the first and third are then left to delete. With none
    // kept, the index is -1 and end is 0.
    const end = entries.findLastIndex((entry) => kept.has(entry)) + 1;
    const begun = entries.slice(0, end);
    // In that example four entries are begun and two are kept, so a protocol that cannot delete
    // single messages has to decline.
    if (end === 0 || (begun.length > kept.size && !deleteMessage)) return undefined;

    // Passes the first entry to leave out. If the last entry is kept there is none, and the id is
    // undefined.
    const copyId = await forkSession(link, sessionId, entries[end]?.id);
    if (!copyId) return undefined;
    try {
      const own = await read(link, copyId);
      // Entries are paired by position below, so a fork of another length would put names on the
      // wrong messages or delete the wrong ones.
      if (own.length !== begun.length) throw new Error('OpenCode copied another part of the conversation');
      const names = new Map<string, string>();
      for (const [index, entry] of begun.entries()) {
        const id = own[index]?.id ?? '';
        // The fork has ids of its own. Each is mapped to the new thread's id for that message, or
        // to the former id where the thread gave no new one.
        if (kept.has(entry)) names.set(id, copied.get(entry.messageId) ?? entry.messageId);
        else await deleteMessage?.(link, copyId, id);
      }
      await this.#threadSessions.keepNames(copyId, names);
      return copyId;
    } catch (error) {
      // Without stored names the fork's messages would load as if they were new, so an unfinished
      // one is deleted.
      await this.deleteSession(projectPath, copyId);
      throw error;
    }
  }

  /** Without those that a copied session began with: its thread has them under other ids. */
  async loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    if (this.#unused.has(sessionId)) return [];
    // Taken before the read and asked again after it, because a turn may begin or end in between.
    // In both cases the record is returned without the repairs for idle sessions.
    const wasRunning = this.hasActiveTurn(sessionId);
    const names = await this.#threadSessions.names(sessionId);
    const all = await this.#read(projectPath, sessionId, (link) => this.#protocol.messages(link, sessionId));
    const messages = all.filter(({ id }) => !names.has(id));
    // Changes the messages in place, so both returns below carry the estimates.
    for (const message of messages) estimateMissingCost(message, this.#estimateCost);
    if (wasRunning || this.hasActiveTurn(sessionId)) return messages;
    // Only an idle session gets this far: no turn is left to finish an open call, and the words
    // noted from events are added to what the record holds.
    return messages.map((message) => this.#unsaved.addTo(sessionId, { ...message, parts: message.parts.map(cutOff) }));
  }

  // Turns

  async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    const config = JSON.stringify(this.#protocol.config(request.resolvedUtilities));
    // Other programs go by the account's folders as well, and would miss the user's sign-ins and settings.
    const folders = Object.keys(this.#servers.accountEnvironment).filter((name) => /^XDG_\w+_HOME$/.test(name));
    // Puts the app's own values back for commands. XDG_DATA_HOME fits the pattern, for example,
    // while XDG_DATA_DIRS does not and is left out.
    const usersOwn = Object.fromEntries(folders.map((name) => [name, process.env[name] ?? '']));
    // The later spread wins, so a variable that the request sets itself is not overwritten.
    const commandEnvironment = { ...usersOwn, ...request.commandEnvironment };
    return withCommandVariables({ env: { [CONFIG_VARIABLE]: config } }, { ...request, commandEnvironment });
  }

  async applyPreparedUtilityRuntime(
    _projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    const former = this.#runtimes.get(sessionId);
    // Applying the same runtime again must not stop a server in use. Having none before and none
    // now also ends here.
    if (former?.id === runtime?.id) return;
    // The map changes before anything is awaited, so a start ahead that is under way sees at once
    // that its runtime is no longer wanted.
    if (runtime) this.#runtimes.set(sessionId, runtime);
    else this.#runtimes.delete(sessionId);
    if (!former) return;
    // This server was started with the former runtime, so it has to stop before that runtime is
    // cleaned up.
    await this.#servers.stopTurnServer(sessionId);
    await former.cleanup();
  }

  sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    return this.#run(projectPath, options, (link, runtime) => this.#protocol.prompt(link, options, runtime));
  }

  async runCommand(
    projectPath: string,
    sessionId: string,
    command: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn?: CommandTurnOptions,
  ): Promise<void> {
    // A command takes no files, only words about them.
    const files = await attachmentParts(turn?.attachments ?? [], projectPath);
    const named = files.map(async (part) =>
      part.type === 'text' ? part.text : `Attached file: ${await attachmentTarget(part)}`,
    );
    // Empty pieces are dropped: arguments and one file give two paragraphs, and a file without
    // arguments gives no leading blank line.
    const text = [args, ...(await Promise.all(named))].filter(Boolean).join('\n\n');
    // The files are already in the text, so the list of attachments is emptied.
    const options = { ...turn, sessionId, settings, text, attachments: [] };
    return this.#run(projectPath, options, (link, runtime) =>
      this.#protocol.runCommand(link, command, options, runtime),
    );
  }

  async compactSession(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void> {
    // Also refuses a session that has had no prompt yet, before any turn is opened for it.
    if (!(await this.holdsNativeHistory(projectPath, sessionId)))
      throw new Error(`No ${this.name} session is available to compact yet`);
    const options = { sessionId, settings, text: '', attachments: [] };
    return this.#run(projectPath, options, (link) => this.#protocol.compact(link, sessionId, settings));
  }

  async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const turn = this.#turns.get(options.sessionId);
    // A message can only join work that OpenCode has taken up, so steering waits for that.
    await turn?.begun.promise;
    const server = turn?.server;
    // Checked before the general test, so that a dead server is reported as a failed delivery and
    // not as a missing turn.
    if (server?.isAvailable === false)
      throw new SteerDeliveryFailedError('OpenCode stopped. Retry the turn to reconnect.');
    if (!turn || !server || turn.isStopping || !this.#turns.isRunning(turn))
      throw new Error(`No active ${this.name} turn is available to steer for session ${options.sessionId}`);
    const { userMessageId = '' } = options;
    // Noted before sending, since events may arrive ahead of the answer; a failure takes it out
    // again.
    if (userMessageId) turn.unread.add(userMessageId);
    try {
      await this.#protocol.steer({ server, projectPath }, options, turn.options);
      // Handed on to the protocol when a question of this turn is rejected.
      turn.isSteered = true;
    } catch (cause) {
      turn.unread.delete(userMessageId);
      // A refused connection means that the message never arrived, so it can be reported as
      // undelivered. After any other failure that is not certain, and the error goes on unchanged.
      if (!isConnectionRefused(cause)) throw cause;
      server.fail('OpenCode stopped accepting connections');
      throw new SteerDeliveryFailedError('OpenCode stopped accepting connections. Retry the turn to reconnect.', {
        cause,
      });
    }
  }

  /** Settles when the turn has ended. */
  async abort(_projectPath: string, sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    // Set before the first wait: a #run that is still waiting for its server then sends nothing,
    // steering is refused, and a new prompt waits for the end.
    turn.isStopping = true;
    // OpenCode takes no notice of a stop that comes before it has begun.
    if (!turn.hasBegun) await this.#servers.stopTurnServer(sessionId);
    if (turn.isSent) await atMost(turn.begun.promise);
    // The turn may have ended by itself during the wait, and then there is nothing to interrupt.
    if (turn.isSent && turn.server && this.#turns.isRunning(turn)) {
      await this.#protocol
        .interrupt({ server: turn.server, projectPath: turn.projectPath }, sessionId)
        .catch((error: unknown) => Logger.dev(`${this.#protocol.name} interrupt failed:`, error));
      // This wait and the one for the beginning take at most 5,000 ms each, so together they hold
      // up a stop for about ten seconds.
      await atMost(turn.ended.promise);
    }
    // The first generation keeps a set-up that was cut off, and fails every later turn with it.
    const isAlone = this.#turns.all().every((other) => other === turn || other.server !== turn.server);
    // A server that also runs another turn is spared, and so is one whose turn has already shown
    // output.
    if (turn.isSent && !turn.hasOutput && isAlone) void turn.server?.stop();
    // Ends the turn even if OpenCode never confirmed it, which also lets a waiting prompt go on.
    this.#turns.end(turn);
  }

  abortSubagent(projectPath: string, _parentSessionId: string, childSessionId: string): Promise<void> {
    // The child is looked up like any session; without a turn under its id nothing happens.
    return this.abort(projectPath, childSessionId);
  }

  hasActiveTurn(sessionId: string): boolean {
    return this.#turns.get(sessionId) !== undefined;
  }

  /** Starts nothing: no server outlives the app, and a new one would know of no turn. */
  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    const turn = this.#turns.get(sessionId);
    // Before OpenCode has begun, its answer would say nothing about the turn, so an open turn
    // alone counts as busy.
    if (!turn?.server || !turn.hasBegun) return turn !== undefined;
    const link = { server: turn.server, projectPath: turn.projectPath };
    // A failed question counts as busy, so a turn is not ended on a guess.
    if (await this.#protocol.isBusy(link, sessionId).catch(() => true)) return true;
    // Its end is on its way, or was lost with a connection.
    await atMost(turn.ended.promise);
    // If the end has not come by now, it is made up for here; otherwise hasActiveTurn would keep
    // saying yes.
    this.#turns.end(turn);
    return false;
  }

  // Cards

  replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId = '',
  ): Promise<void> {
    // The reply goes to the session of the turn that holds the request. The sessionId given here
    // only fills in the error.
    return this.#answer(requestId, new PermissionRequestGoneError(sessionId, requestId, this.name), (link, turn) =>
      this.#protocol.replyPermission(link, turn.sessionId, requestId, reply, message),
    );
  }

  replyToQuestion(_projectPath: string, sessionId: string, requestId: string, answers: string[][]): Promise<void> {
    return this.#answer(requestId, new QuestionRequestGoneError(sessionId, requestId, this.name), (link, turn) =>
      this.#protocol.replyToQuestion(link, turn.sessionId, requestId, answers),
    );
  }

  rejectQuestion(_projectPath: string, sessionId: string, requestId: string): Promise<void> {
    return this.#answer(requestId, new QuestionRequestGoneError(sessionId, requestId, this.name), (link, turn) =>
      this.#protocol.rejectQuestion(link, turn.sessionId, requestId, turn.isSteered),
    );
  }

  /** Only a server that runs a turn in the project can hold one. */
  async listPendingQuestions(projectPath: string): Promise<QuestionRequest[]> {
    const turns = this.#turns.all().filter((turn) => turn.projectPath === projectPath && turn.hasBegun);
    // The set asks a server that runs several turns only once, and flatMap drops turns without a
    // server.
    const lists = await Promise.all(
      Array.from(new Set(turns.flatMap(({ server }) => server ?? [])), (server) =>
        this.#protocol.pendingQuestions({ server, projectPath }).catch((error: unknown) => {
          // One server that fails costs only its own questions; the others are still listed.
          Logger.dev(`${this.#protocol.name} pending question read failed:`, error);
          return [];
        }),
      ),
    );
    // Keyed by request id, so a question that two servers report appears once.
    const pending = new Map(lists.flat().map((request) => [request.requestId, request]));
    // One may have been asked while the events were out of reach.
    for (const { sessionId, requestId } of pending.values()) this.#turns.get(sessionId)?.requests.add(requestId);
    return [...pending.values()];
  }

  // Small jobs

  get lastTitleAttempts(): readonly TitleAttempt[] {
    return this.#smallJobs.lastTitleAttempts;
  }

  provideCheapModel(projectPath: string, request: CheapModelRequest): Promise<CheapModelResult> {
    return this.#smallJobs.provideCheapModel(projectPath, request);
  }

  generateTitle(projectPath: string, request: TitleRequest): Promise<string | null> {
    return this.#smallJobs.generateTitle(projectPath, request);
  }

  sendHeartbeatPing(projectPath: string, { settings }: { settings: ThreadSettings }): Promise<unknown> {
    return this.#smallJobs.ping(projectPath, settings);
  }

  // Teardown

  releaseProjectResources(projectPath: string): Promise<void> {
    return this.#servers.releaseProject(projectPath);
  }

  /** What is cut off must not pass for done. */
  restartRuntime(): Promise<void> {
    const reason = `${this.name} was restarted in the middle of the turn. Try again to let it go on.`;
    // A turn without a server has sent nothing, so nothing of it was cut off and it is left open.
    // The others are ended with the reason before the servers are stopped.
    for (const turn of this.#turns.all()) if (turn.server) this.#turns.end(turn, openCodeIssue(reason, reason));
    return this.#servers.stopAll();
  }

  prepareForProcessCleanup(): void {
    this.#servers.close();
  }

  dispose(): void {
    // Cleared first, so that nothing from the steps below reaches the app any more.
    this.#listener = undefined;
    this.#smallJobs.sessions.rejectAll(this.name);
    this.#servers.close();
    // Teardown does not wait, so each cleanup reports its own failure, and one that fails does not
    // keep the rest from running.
    for (const runtime of this.#runtimes.values())
      runtime.cleanup().catch((error: unknown) => Logger.error('OpenCode utility runtime cleanup failed:', error));
    this.#runtimes.clear();
  }

  async #create(link: Link, title: string): Promise<string> {
    const sessionId = await this.#protocol.createSession(link, title);
    if (!sessionId) throw new Error(`${this.#protocol.name} did not return a session id`);
    // Until its first prompt is sent, the session's folder and its empty history are answered from
    // this entry.
    this.#unused.set(sessionId, link.projectPath);
    return sessionId;
  }

  /** Resolves once OpenCode has taken the work. Some of its routes answer only when that is done. */
  async #run(
    projectPath: string,
    options: TurnSendOptions,
    send: (link: Link, runtime: PreparedUtilityRuntime | undefined) => Promise<void>,
  ): Promise<void> {
    const { sessionId } = options;
    const running = this.#turns.get(sessionId);
    // A turn that is being stopped takes no more work, so the prompt waits and then opens a new
    // one.
    if (running?.isStopping) await running.ended.promise;
    // Has to be read after that wait and before open, which would make the answer yes in every
    // case.
    const isJoining = this.hasActiveTurn(sessionId);
    const turn = this.#turns.open(sessionId, projectPath);
    const runtime = this.#runtimes.get(sessionId);
    turn.options = options;
    try {
      // A prompt that joins a turn uses the server that the turn already has.
      const server = (turn.server ??= await this.#servers.forTurn(projectPath, options, runtime));
      const link = { server, projectPath };
      // The promise is kept on the turn, so a second prompt waits for the same clearing instead of
      // starting another.
      if (!turn.hasBegun) await (turn.cleared ??= this.#clear(link, sessionId));
      // A stop may have come while the server started or the session was cleared; then nothing is
      // sent.
      if (turn.isStopping || !this.#turns.isRunning(turn)) return;
      // Set before sending, because a stop decides by it whether there is anything to wait for and
      // to interrupt.
      turn.isSent = true;
      this.#unused.delete(sessionId);
      const sent = send(link, runtime);
      // For a new turn, the sign that it has begun is enough. When joining, that sign may be long
      // past and would say nothing of this message, so its own answer is awaited.
      await (isJoining ? sent : Promise.race([sent, turn.begun.promise]));
      // Covers a failure that comes after the race was won by the beginning: the caller has
      // returned by then, so the turn ends with the issue. An earlier failure goes to the catch
      // below.
      sent.catch((error: unknown) => this.#turns.end(turn, openCodeIssue(error, 'The OpenCode session failed')));
    } catch (error) {
      // Errors during a stop are taken as its consequence, and the caller sees none.
      if (turn.isStopping) return this.#turns.end(turn);
      // A joined turn still carries earlier work and must outlive a message that failed.
      if (!isJoining) this.#turns.drop(turn);
      throw error;
    }
  }

  /** What was cut off is over, and comes in the way of no new message. */
  async #clear(link: Link, sessionId: string): Promise<void> {
    if (this.#unused.has(sessionId)) return;
    // A protocol without this step skips the whole chain. A failure is only logged, and the new
    // message is sent all the same.
    await this.#protocol
      .giveUpUnfinished?.(link, sessionId)
      .catch((error: unknown) => Logger.error('OpenCode could not give up what was cut off:', error));
  }

  /** A turn's own server may be stopped in the middle of a read, which any other can answer as well. */
  async #read<T>(projectPath: string, sessionId: string, read: (link: Link) => Promise<T>): Promise<T> {
    const link = await this.#servers.forSession(projectPath, sessionId);
    try {
      return await read(link);
    } catch (error) {
      // An error from a server that is still available is its answer, and is thrown. Otherwise the
      // read is repeated once, and a second failure goes to the caller.
      if (link.server.isAvailable) throw error;
      return read(await this.#servers.forSession(projectPath, sessionId));
    }
  }

  async #answer(requestId: string, gone: Error, send: (link: Link, turn: Turn) => Promise<void>): Promise<void> {
    // Request ids are searched across all turns, so the caller need not know which session asked.
    const turn = this.#turns.all().find(({ requests }) => requests.has(requestId));
    if (!turn?.server) throw gone;
    try {
      await send({ server: turn.server, projectPath: turn.projectPath }, turn);
      // Removed only after success, so an answer that failed can be given again.
      turn.requests.delete(requestId);
    } catch (error) {
      // Status 404 or 409, or a server that is gone, means that no one waits for the answer. A 500
      // from a live server, for example, is thrown as it is, and the request stays open.
      throw hasStatus(error, 404, 409) || !turn.server.isAvailable ? gone : error;
    }
  }

  /** The rule that makes OpenCode ask comes after the denials of the user and the agent, so those are applied here. */
  async #askPermission(turn: Turn, asked: AskedPermission): Promise<void> {
    const { sessionId, projectPath, server, agent = 'build', options } = turn;
    if (!server) return;
    // Noted before any check, because replyPermission finds the turn by this entry, also for the
    // rejections below.
    turn.requests.add(asked.id);
    try {
      // A command may name an agent of its own, which has no more rights than the one that the turn was begun with.
      const agents = new Set([agent, (options && agentOf(options)) ?? agent]);
      const [rules, call] = await Promise.all([
        Promise.all(Array.from(agents, (name) => this.#servers.rulesOf({ server, projectPath }, name))),
        asked.tool && turn.call(asked.tool.callID),
      ]);
      // The request may have been settled while the rules were read; then neither a rejection nor
      // a card may follow.
      if (!turn.requests.has(asked.id)) return;
      if (
        (options && isWithheld(options, asked.permission)) ||
        rules.some((own) => isDenied(own, asked.permission, asked.patterns))
      )
        return await this.replyPermission(projectPath, asked.id, 'reject', DENIED_BY_RULE, sessionId);
      const permission = permissionRequestOf(turn, asked, call);
      // Calls of the write tool are exempt even if they ask for edit permission. If the call is
      // not known, the check is made.
      const isEdit = permission.permission === 'edit' && call?.tool !== 'write';
      const losses = isEdit ? await Promise.all(permission.patterns.map(lostLettersReason)) : [];
      // One pattern with a loss is enough to reject the whole call, and the first reason found is
      // sent along.
      const loss = losses.find(Boolean);
      if (loss) return await this.replyPermission(projectPath, asked.id, 'reject', loss, sessionId);
      // The user is asked only here, after the rules and the check for lost letters have let the
      // call pass.
      this.#emit({ type: 'permission.asked', sessionId, permission });
    } catch (error) {
      Logger.error(`${this.#protocol.name} permission request failed:`, error);
      // A check that breaks down counts as a no, so that OpenCode is not left waiting. If even
      // this reply fails, nothing more is done, since the cause is already logged.
      await this.replyPermission(projectPath, asked.id, 'reject', 'The call could not be checked. Try it again.').catch(
        () => undefined,
      );
    }
  }

  #emit(event: AgentEvent): void {
    const turn = event.type === 'message.part.updated' ? this.#turns.get(event.sessionId) : undefined;
    // A stop reads this flag to decide whether the server may be kept.
    if (turn) turn.hasOutput = true;
    this.#unsaved.note(event);
    // Events of the small jobs' own sessions are claimed there and do not reach the listener.
    if (!this.#smallJobs.sessions.intercept(event, this.name)) this.#listener?.(event);
  }
}

async function atMost(work: Promise<void>): Promise<void> {
  // Resolves in both cases without telling which came first, so callers look at the turn again.
  // The timer is unreferenced and does not keep the process alive.
  await Promise.race([work, sleep(STOP_WAIT_MS, undefined, { ref: false })]);
}

/** OpenCode's record shows a call as running for ever when its server was killed. */
function cutOff(part: AgentPart): AgentPart {
  const isOpen = part.type === 'tool' && (part.state.status === 'running' || part.state.status === 'pending');
  // Makes a copy with the new status; parts that are not open calls are returned as they are.
  return isOpen ? { ...part, state: { ...part.state, status: 'aborted' } } : part;
}
