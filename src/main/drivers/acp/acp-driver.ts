/*
 * Runs chat turns, one-shot jobs and model listing against one ACP agent that the user configured.
 * A turn is entered in the turn map, bound to a session of the agent, prompted, and closed in one
 * place, whether an answer, an error, an abort or the end of the process comes first. The process
 * manager holds the bindings and calls back with updates, permission requests and releases, which
 * find their turn by the app's session id. Being in the turn map is what makes a turn running, so
 * steps look there again after an await. Opening and dropping bindings goes through a queue for
 * each session.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { untilAborted } from '../../../lib/async/timing.ts';
import { formatHistoryRecap } from '../../../lib/conversation/history-recap.ts';
import { PermissionRequestGoneError } from '../../../lib/driver-errors.ts';
import { JsonRpcError } from '../../../lib/formats/json-rpc-peer.ts';
import type {
  CommandTurnOptions,
  HarnessCommand,
  ModelCandidate,
  PromptAttachment,
  TitleAttempt,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import { agentBehind } from '../../../lib/agents.ts';
import type { AcpAgent } from '../../../lib/types/harness.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type {
  PreparedUtilityRuntime,
  UtilityRuntimeOverlay,
  UtilityRuntimeRequest,
} from '../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import { materializeAttachment } from '../attachment-staging.ts';
import type { CliSessionRecord, EstimateModelCost } from '../cli-session.ts';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { buildTitleAttempt, type OneShotOptions, type OneShotOutcome } from '../one-shot-runs.ts';
import type { DriverStorage } from '../cli-session-store.ts';
import { callFromProject } from '../permissions/command-place.ts';
import { ProjectPrograms } from '../project-programs.ts';
import { SessionDriver } from '../session-driver.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { composePrompt, prependHistoryRecap } from '../prompt-text.ts';
import { unallowedPrograms } from '../project-program-files.ts';
import { acpProviderCatalog, isSelectableModel } from './acp-catalog.ts';
import { AcpMcpServers } from './acp-mcp-servers.ts';
import { ACP_PERMISSION_CANCELLED, AcpPermissionRegistry } from './acp-permission-registry.ts';
import { AcpProcesses } from './acp-processes.ts';
import { acpPromptBlocks, acpTurnOutcomeError, NO_PROMPT_CAPABILITIES } from './acp-prompts.ts';
import {
  ACP_AUTH_REQUIRED,
  ACP_METHOD_NOT_FOUND,
  AcpError,
  acpRecord,
  acpString,
  acpToolInput,
} from './acp-protocol.ts';
import { type AcpProcess, type AcpSessionBinding, bindAcpSession } from './acp-session-binding.ts';
import { AcpTurn, type TurnFailure } from './acp-turn.ts';

/** A small job waits for the turns of its folder, but not for long ones. */
const AUXILIARY_TURN_WAIT_MS = 20_000;
/**
 * Handed to the agent's prompt call as the time limit of a one-shot job.
 */
const AUXILIARY_TIMEOUT_MS = 60_000;
const POLL_MS = 250;
/**
 * How long a cancelled turn may take to end by the agent's own answer before the app ends it.
 */
const ABORT_GRACE_MS = 5_000;
/** For an agent that may yet come up for the next turn. */
const OPENING_GRACE_MS = 60_000;
/** An agent that refuses a further message does so at once; the others answer it at the end of the turn. */
const STEER_REFUSAL_MS = 1_500;
/**
 * The longest that an instruction waits for the agent to finish with the rejection before it.
 */
const REJECTION_MS = 1_000;
const NO_LONGER_CONFIGURED = 'This ACP agent is no longer configured.';

export interface AcpDriverOptions {
  agent: AcpAgent;
  agents: { findAcpAgent(id: string): Promise<AcpAgent | undefined> };
  storage: DriverStorage;
  clientVersion: string;
  estimateCost: EstimateModelCost;
  log?: Log;
}

/** An agent that the user added: one resident process for each folder, which holds the sessions of all threads there. */
export class AcpDriver extends SessionDriver {
  protected readonly program: string;
  readonly runs: string | undefined;
  readonly #projectPrograms: ProjectPrograms;
  readonly #agents: AcpDriverOptions['agents'];
  readonly #processes: AcpProcesses;
  /**
   * By the app's session id, at most one for each. Auxiliary turns are in here too, so they count
   * when a folder or session is asked whether it is busy.
   */
  readonly #turns = new Map<string, AcpTurn>();
  /**
   * By project folder. Only a listing that succeeded is kept, so a failed one is tried again at
   * the next call.
   */
  readonly #catalogs = new Map<string, ProviderCatalog[]>();
  readonly #mcpServers: AcpMcpServers;
  /** By session: those of its next turn. */
  readonly #commandVariables = new Map<string, UtilityRuntimeRequest>();
  readonly #permissions: AcpPermissionRegistry;
  /**
   * Keyed by session id. Binding, unbinding and the clean-up after a turn share it, so none of
   * them sees a session half opened by another.
   */
  readonly #binding = new KeyedQueue();

  constructor({ agent, agents, storage, clientVersion, estimateCost, log }: AcpDriverOptions) {
    super({
      id: agent.id,
      name: agent.name,
      storage,
      estimateCost,
      log,
      capabilities: {
        attachments: true,
        audio: true,
        nativeResume: true,
        commands: true,
        interactivePermissions: true,
      },
    });
    this.program = agent.command;
    // Stays undefined when no known agent is recognised behind the command line; the check for
    // project programs then lets everything through.
    this.runs = agentBehind([agent.command, ...agent.args])?.id;
    this.#projectPrograms = new ProjectPrograms(storage);
    this.#agents = agents;
    this.#mcpServers = new AcpMcpServers(storage);
    this.#permissions = new AcpPermissionRegistry(agent.name);
    this.#processes = new AcpProcesses({
      storage,
      clientVersion,
      log: this.log,
      // The agent is looked up by id each time, not captured, so a changed or removed
      // configuration is noticed.
      findAgent: () => agents.findAcpAgent(agent.id),
      hasTurn: (sessionId) => this.#turns.has(sessionId),
      isFolderBusy: (projectPath) => this.#isFolderBusy(projectPath),
      bringsToolServers: (sessionId) => this.#mcpServers.of(sessionId).length > 0,
      started: (child, command, projectPath) => this.observeHarnessProcess(undefined, child, command, projectPath),
      updated: (sessionId, update) => this.#updated(sessionId, update),
      asked: (sessionId, method, params) => this.#asked(sessionId, method, params),
      released: (process, failure) => this.#released(process, failure),
    });
  }

  override async ensureReady(_projectPath: string): Promise<void> {
    const agent = await this.#agents.findAcpAgent(this.id);
    if (!agent) throw new Error(`${NO_LONGER_CONFIGURED} Add it again in Harnesses.`);
    // The agent's own variables are spread last and win, so a PATH set for the agent decides where
    // its command is searched.
    const found = await resolveExecutablePathAsync(agent.command, {
      ...(await buildProcessEnvironmentAsync()),
      ...agent.env,
    });
    if (found === undefined) throw new Error(`"${agent.command}" was not found on PATH.`);
  }

  // Turns

  /** Settles when the turn is over; how it went, its events tell. */
  override async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId, settings } = options;
    const session = await this.requireSession(projectPath, sessionId);
    // A turn left over from before must be gone first, since the map has room for one turn a
    // session and the new entry would replace it.
    await this.#retire(sessionId);
    this.setTurnProvenance(sessionId, settings.providerId, settings.modelId, settings.thinkingLevel);
    this.appendUserMessage(session, options);
    // A message that is sent again must not get the number of its first answer, which the app may have lost half-way.
    const asked = session.messages.filter(({ role }) => role === 'user').length;
    // Takes the larger of the count of user messages and one more than the last number: with 3
    // messages and 5 numbers taken the turn gets 6; with 4 messages and no number stored it gets
    // 4.
    session.numbersTaken = Math.max(asked, (session.numbersTaken ?? 0) + 1);
    // Saved before the agent is involved, so that the number counts as taken even if the turn
    // never finishes.
    await this.persistSession(session);
    // Entered before the slow steps below, so that an abort or a busy check during them already
    // finds the turn.
    const turn = this.#startTurn(projectPath, sessionId, session.numbersTaken);
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    try {
      if (!(await this.#mayLoad(projectPath, options))) throw new Error(unallowedPrograms(this.name));
      // The turn was ended during the check, and whoever ended it has sent its events.
      if (!this.#isRunning(turn)) return;
      // Kept on the turn before it is awaited, because an abort in the meantime puts a time limit
      // on this promise.
      turn.opening = this.#bind(projectPath, session, settings.modelId);
      const binding = await turn.opening;
      const { process, acpSessionId, opening } = binding;
      // It may have refused the model that was chosen.
      if (isSelectableModel(settings.modelId))
        this.setTurnProvenance(sessionId, settings.providerId, binding.modelId, settings.thinkingLevel);
      // The last message is the one that is being sent.
      const recap = options.historyRecap || (opening?.isNew && formatHistoryRecap(session.messages.slice(0, -1)));
      const text = composePrompt(options.systemPrompt, prependHistoryRecap(options.text, recap || undefined));
      const blocks = await this.#promptBlocks(process, text, options.attachments);
      // Stopped while it was prepared.
      if (!this.#isRunning(turn)) return;
      // From here on the session counts as used: it holds history, and the clean-up of sessions
      // opened ahead leaves it alone.
      delete binding.opening;
      // The agent went on with the session of earlier turns, so the last session cost on record is
      // noted as what had been spent before this one. A session with another id gets no such base;
      // its id is stored instead, and a failure to save it does not stop the turn.
      if (session.nativeSessionId === acpSessionId) {
        turn.costBefore = session.messages.findLast((message) => message.sessionCostUsd)?.sessionCostUsd;
      } else {
        session.nativeSessionId = acpSessionId;
        await this.persistSession(session).catch(() => undefined);
      }
      // Set only now, just before the prompt goes out. An abort reads a missing process as nothing
      // sent yet, and a release of the process ends only turns that carry it.
      turn.process = process;
      await this.#settlePrompt(turn, session, await turn.prompt(binding, blocks));
    } catch (error) {
      // Does nothing if the turn has ended already, so an error that follows an abort is not
      // reported.
      await this.#endTurn(turn, session, { error: messageOf(error) || 'The ACP turn failed' });
    }
  }

  /** The protocol knows no steering: a second prompt joins the turn, which ends with the last answer. */
  async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId, text, attachments } = options;
    const session = await this.requireSession(projectPath, sessionId);
    const turn = this.#turns.get(sessionId);
    const binding = this.#processes.bindings.get(sessionId);
    // Needs a turn whose prompt is already on its way; while the session is still opening there is
    // nothing to join.
    if (!turn?.process || !binding) throw new Error('No ACP turn is running for this session');
    const blocks = await this.#promptBlocks(binding.process, text, attachments);
    this.appendUserMessage(session, options);
    turn.fold.beginMessage();
    // Held by reference, so that a refusal takes out exactly this message and leaves what arrived
    // in the meantime.
    const [asked] = session.messages.slice(-1);
    try {
      await this.#promptAgain(turn, session, binding, blocks);
    } catch (error) {
      session.messages = session.messages.filter((message) => message !== asked);
      throw error;
    }
  }

  override async abort(_projectPath: string, sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    // One-shot jobs are stopped through their own signal.
    if (!turn || turn.isAuxiliary) return;
    // Set before anything is awaited, because the verdict on the agent's last answer depends on
    // it.
    turn.cancelledByApp = true;
    const { process } = turn;
    const session = this.sessionCache.get(sessionId);
    // The agent has no prompt yet, so there is nothing to cancel and the turn can end at once. The
    // opening goes on for the next turn, within a limit.
    if (!process) {
      this.#limitOpening(turn);
      return this.#endTurn(turn, session);
    }
    this.#cancel(sessionId);
    if (await turn.endsWithin(ABORT_GRACE_MS)) return;
    // Left alone, a deaf agent would go on changing files.
    const isShared = [...this.#turns.values()].some((other) => other !== turn && other.process === process);
    if (isShared) await this.#endTurn(turn, session);
    else this.#processes.stop(process);
  }

  hasActiveTurn(sessionId: string): boolean {
    return this.#turns.has(sessionId);
  }

  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    return this.#turns.has(sessionId);
  }

  /** An agent takes seconds to start. */
  async warmSession(projectPath: string, sessionId: string): Promise<void> {
    if (await this.#mayLoad(projectPath)) await this.#processes.started(projectPath, sessionId);
  }

  /** Most agents bring up the tools of a session as it opens. */
  async startAheadOfPrompt(projectPath: string, { sessionId }: TurnSendOptions): Promise<void> {
    const session = await this.requireSession(projectPath, sessionId);
    // The turn map is read after the await: a turn that began in the meantime binds the session
    // itself.
    if ((await this.#mayLoad(projectPath)) && !this.#turns.has(sessionId)) await this.#bind(projectPath, session);
  }

  /** One that was opened for a turn that never came, or that has other tools, ends with its process. */
  #endOpened(sessionId: string): void {
    const binding = this.#processes.bindings.get(sessionId);
    // The opening record is there only until the first prompt, so a session that has served a turn
    // is never ended here. An own process goes as a whole; on a shared one only this session is
    // dropped.
    if (!binding?.opening) return;
    if (binding.process.owner === sessionId) this.#processes.stop(binding.process);
    else this.#unbind(sessionId);
  }

  /** The next turn waits for the same agent, and would wait as long for one that has hung. */
  #limitOpening({ opening, sessionId }: AcpTurn): void {
    if (!opening) return;
    // The timer does not keep the app from exiting.
    const limit = setTimeout(() => this.#processes.stopOwn(sessionId), OPENING_GRACE_MS).unref();
    const opened = () => clearTimeout(limit);
    // Passed for both outcomes: a failed opening clears the timer too, and its rejection is
    // handled on this branch.
    opening.then(opened, opened);
  }

  /** One at a time: the session of a turn may still be opened ahead of it. */
  #bind(projectPath: string, session: CliSessionRecord, modelId?: string): Promise<AcpSessionBinding> {
    const { id } = session;
    return this.#binding.run(id, async () => {
      const { bindings } = this.#processes;
      const servers = this.#mcpServers.of(id);
      const opened = bindings.get(id);
      // Compares the server list by identity, so a list that was prepared anew counts as different
      // tools even with equal entries. A binding that has served a turn is never as meant either,
      // but ending it below has no effect and it stays known.
      const isAsMeant = opened?.opening?.servers === servers && opened.process.transport.projectPath === projectPath;
      if (!isAsMeant) this.#endOpened(id);
      const process = await this.#processes.started(projectPath, id);
      // Variables go only to a process that belongs to this session; in a shared one other threads
      // would see them.
      if (process.owner === id) await process.variables.set(this.#commandVariables.get(id));
      const binding = await bindAcpSession({
        process,
        session,
        modelId,
        known: bindings.get(id),
        servers,
        log: this.log,
      });
      // Stored once the opening has succeeded; if it throws, the map stays as the clean-up above
      // left it.
      bindings.set(id, binding);
      return binding;
    });
  }

  #unbind(sessionId: string): void {
    const binding = this.#processes.bindings.get(sessionId);
    this.#processes.bindings.delete(sessionId);
    // The process is told as well, or the agent's session would stay listed without an owner in
    // the app.
    if (binding) this.#processes.discard(binding.process, binding.acpSessionId);
  }

  async holdsNativeHistory(projectPath: string, sessionId: string): Promise<boolean> {
    const binding = this.#processes.bindings.get(sessionId);
    // A bound session has history unless it was newly opened and has not been prompted yet.
    if (binding) return !binding.opening?.isNew;
    if ((await this.nativeSessionId(projectPath, sessionId)) === undefined) return false;
    // An unbound one can be taken up again only if the agent says it can load sessions. To learn
    // that, an agent may have to be started.
    return (await this.#startedBeside(projectPath)).transport.agentCapabilities?.loadSession === true;
  }

  override async replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId = '',
  ): Promise<void> {
    const asking = this.#permissions.sessionOf(requestId);
    // The card may have been answered or withdrawn before the reply came.
    if (asking === undefined) throw new PermissionRequestGoneError(sessionId, requestId, this.name);
    const turn = this.#turns.get(asking);
    // Some agents end their turn at a rejection; it stays open for what they are to do instead.
    const instruction = reply === 'reject' && turn ? message : undefined;
    // Raised before the reply is sent, as a placeholder for the instruction. If the agent ends its
    // prompt at the rejection, a count of 1 has become 2 and falls back to 1, so the turn stays
    // open.
    if (instruction && turn) turn.pending += 1;
    this.#permissions.reply(requestId, reply);
    if (instruction && turn) await this.#instruct(turn, instruction);
  }

  async listCommands(projectPath: string): Promise<HarnessCommand[]> {
    return this.#processes.commandsIn(projectPath);
  }

  async runCommand(
    projectPath: string,
    sessionId: string,
    { name }: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn: CommandTurnOptions = {},
  ): Promise<void> {
    // The trim removes the blank that empty arguments leave: review without arguments becomes
    // /review.
    const text = `/${name} ${args}`.trim();
    // Its instructions would stand before the command, which the agent knows only at the start.
    const { systemPrompt: _instructions, ...options } = turn;
    // The order matters: given attachments replace the empty default, while session, settings and
    // text cannot be overridden by the options.
    await this.sendPrompt(projectPath, { attachments: [], ...options, sessionId, settings, text });
  }

  async #mayLoad(projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    // With a recognised agent, the turn's options are passed along, so the decision can differ
    // from one made without a turn.
    return this.runs === undefined || this.#projectPrograms.mayLoad(this.runs, projectPath, turn);
  }

  /** For work that needs none of the project's files: an agent has no way to leave out what they would have it run. */
  async #startedBeside(projectPath: string): Promise<AcpProcess> {
    if (await this.#mayLoad(projectPath)) return this.#processes.started(projectPath);
    // A folder in the app's own storage stands in for the project, so the agent starts away from
    // the project's files. Projects that may not load their programs share it.
    const folder = this.storage.resolve('drivers/acp/nowhere');
    await mkdir(folder, { recursive: true });
    return this.#processes.started(folder);
  }

  // Models and tools

  /** An agent tells its models only with a session, so one is opened for that. */
  async listProviders(projectPath: string): Promise<ProviderCatalog[]> {
    const known = this.#catalogs.get(projectPath);
    if (known) return known;
    const agent = await this.#agents.findAcpAgent(this.id);
    if (!agent) return [this.#unavailableCatalog(this.name, NO_LONGER_CONFIGURED)];
    try {
      const process = await this.#startedBeside(projectPath);
      const session = await process.transport.newSession();
      const catalogs = acpProviderCatalog(session, agent.name, agent.id);
      this.#catalogs.set(projectPath, catalogs);
      // The session was opened only to read the models and must not be left with the agent.
      this.#processes.discard(process, session.sessionId);
      return catalogs;
    } catch (error) {
      // This error gets a hint of its own, since the user can act on it. Either way the failure
      // becomes a catalog without models, and the method does not reject.
      const wantsSignIn = error instanceof AcpError && error.code === ACP_AUTH_REQUIRED;
      return [
        this.#unavailableCatalog(
          agent.name,
          wantsSignIn
            ? `${agent.name} wants a sign-in first. Sign in under Settings, Harnesses.`
            : messageOf(error) || 'The ACP agent did not report any models',
        ),
      ];
    }
  }

  async refreshModelCatalog(): Promise<void> {
    this.#catalogs.clear();
  }

  override async prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    // Kept until the session is bound, since the process that will receive it may not exist yet.
    this.#commandVariables.set(request.sessionId, request);
    await this.#mcpServers.prepare(request.sessionId, request.resolvedUtilities);
    return {};
  }

  override async applyPreparedUtilityRuntime(
    projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    // No runtime means that what was prepared is no longer wanted. The clean-up is not awaited,
    // because it may have to queue behind an opening that takes long.
    if (!runtime)
      void this.#binding.run(sessionId, async () => {
        // Asked only when the queue gets here: a turn that has started by then still needs its
        // session and variables.
        if (this.#turns.has(sessionId)) return;
        this.#endOpened(sessionId);
        this.#processes.clearVariables(sessionId);
      });
    await super.applyPreparedUtilityRuntime(projectPath, runtime, sessionId);
  }

  // Small jobs

  isAuxiliarySession(sessionId: string): boolean {
    return this.#turns.get(sessionId)?.isAuxiliary ?? false;
  }

  /** One prompt in a session of its own; null when no answer came. */
  async oneShot(
    projectPath: string,
    prompt: string,
    { modelId }: Pick<ThreadSettings, 'modelId'>,
    signal = new AbortController().signal,
  ): Promise<string | null> {
    const limit = Date.now() + AUXILIARY_TURN_WAIT_MS;
    // Looks every 250 ms, for 20 seconds at most. After that the job goes ahead even if the folder
    // is still busy.
    while (this.#isFolderBusy(projectPath) && Date.now() < limit && !signal.aborted) await sleep(POLL_MS);
    signal.throwIfAborted();
    const sessionId = await this.createSession(projectPath, 'ACP one-shot');
    let process: AcpProcess | undefined;
    let acpSessionId: string | undefined;
    try {
      process = await this.#startedBeside(projectPath);
      acpSessionId = (await process.transport.newSession()).sessionId;
      // Updates carry the agent's session id; without this entry they could not be led to the turn
      // that is started below.
      process.sessions.set(acpSessionId, sessionId);
      // A refused model is no reason to give up: the job then runs with the one the agent has.
      if (isSelectableModel(modelId)) await process.transport.setModel(acpSessionId, modelId).catch(() => undefined);
      // Inside the try, so an abort from here on gives null, while one before the session was
      // created rejects.
      signal.throwIfAborted();
      // Entered only after the setup, but before the prompt, so that its fold is there for the
      // first piece of text.
      const { fold } = this.#startTurn(projectPath, sessionId, 1, true);
      const answer = process.transport.prompt(acpSessionId, [{ type: 'text', text: prompt }], AUXILIARY_TIMEOUT_MS);
      await untilAborted(answer, signal);
      // The answer is the text gathered from updates; the result of the prompt call is not read.
      return fold.text.trim() || null;
    } catch (error) {
      this.log.dev('ACP auxiliary run failed', error);
      return null;
    } finally {
      // Removed directly and not through the usual end of a turn, so no completion or idle event
      // goes out for a session that nobody sees.
      this.#turns.delete(sessionId);
      // Giving up the wait does not stop the agent, so it is told to cancel before its session is
      // dropped.
      if (signal.aborted && acpSessionId !== undefined) process?.transport.cancel(acpSessionId);
      if (process && acpSessionId !== undefined) this.#processes.discard(process, acpSessionId);
      await this.deleteSession(projectPath, sessionId).catch(() => undefined);
    }
  }

  protected override async oneShotWithCandidates<T>(
    projectPath: string,
    { settings, signal }: OneShotOptions,
    candidates: readonly ModelCandidate[],
    promptText: string,
    validate: (text: string) => T | null,
    _timeoutMs?: number,
    preparePrompt?: (candidate: ModelCandidate) => string,
  ): Promise<OneShotOutcome<T>> {
    const attempts: TitleAttempt[] = [];
    const own = { providerId: this.id, modelId: settings.modelId ?? '' };
    // The thread's own model comes last and only once: with own model a, and a and b offered by
    // this agent, the order is b, a. Candidates of other providers are left out.
    const models = [
      ...candidates.filter(({ providerId, modelId }) => providerId === this.id && modelId !== own.modelId),
      own,
    ];
    for (const [index, candidate] of models.entries()) {
      signal?.throwIfAborted();
      const text = await this.oneShot(projectPath, preparePrompt?.(candidate) ?? promptText, candidate, signal);
      // No answer and an answer that fails validation count alike, and the next model is tried.
      const value = text === null ? null : validate(text);
      attempts.push(
        buildTitleAttempt(index + 1, candidate, value !== null, value === null ? 'No usable response produced' : null),
      );
      if (value !== null) return { value, authFailed: false, attempts };
    }
    return { value: null, authFailed: false, attempts };
  }

  // Teardown

  protected override async unloadSession(sessionId: string): Promise<void> {
    const binding = this.#processes.bindings.get(sessionId);
    // Only the app's own entries go, which cuts the way for updates; unlike unbinding, the process
    // is not asked to discard the session.
    binding?.process.sessions.delete(binding.acpSessionId);
    this.#processes.bindings.delete(sessionId);
  }

  override async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    // Queued, so that an opening still under way is finished first and its binding does not
    // outlast the deleted session.
    void this.#binding.run(sessionId, async () => this.#unbind(sessionId));
    this.#commandVariables.delete(sessionId);
    await this.#mcpServers.forget(sessionId);
    await super.deleteSession(projectPath, sessionId);
  }

  override releaseProjectResources(projectPath: string): void {
    // A running turn, auxiliary ones included, keeps the folder's processes alive.
    if (this.#isFolderBusy(projectPath)) return;
    this.#processes.stopIn(projectPath);
    super.releaseProjectResources(projectPath);
  }

  /** What is cut off must not pass for done. */
  override async restartRuntime(): Promise<void> {
    const error = `${this.name} was restarted in the middle of the turn. Try again to let it go on.`;
    // Ended before the processes are stopped. Each call removes its turn and sends its events
    // before its first await, so the release that follows finds no turn and cannot replace this
    // error with its own.
    for (const turn of this.#turns.values())
      if (turn.process) void this.#endTurn(turn, this.sessionCache.get(turn.sessionId), { error });
    this.#catalogs.clear();
    this.#processes.stopAll();
  }

  override dispose(): void {
    this.#processes.close();
    super.dispose();
  }

  // What the agent reports and asks

  #updated(sessionId: string, update: UnknownRecord): void {
    const turn = this.#turns.get(sessionId);
    if (update['sessionUpdate'] !== 'usage_update') {
      turn?.fold.apply(update);
      return;
    }
    turn?.fold.noteUsage(update);
    // The figures of a one-shot job would belong to a session that the user does not have.
    if (turn?.isAuxiliary) return;
    const { size, used } = update;
    // Usage may also arrive between turns; it then gets an id made from the session. Figures that
    // are not numbers are left out.
    this.emit({
      type: 'usage.updated',
      sessionId,
      messageId: turn?.fold.messageId ?? `${sessionId}:usage`,
      ...(typeof size === 'number' && { contextWindow: size }),
      ...(typeof used === 'number' && { contextUsed: used }),
    });
  }

  async #asked(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (method !== 'session/request_permission')
      throw new JsonRpcError(method, ACP_METHOD_NOT_FOUND, `The app does not serve ${method}`);
    const request = acpRecord(params);
    // A one-shot job has nobody to ask, so its requests are declined at once.
    if (!request || sessionId === undefined || this.isAuxiliarySession(sessionId)) return ACP_PERMISSION_CANCELLED;
    const turn = this.#turns.get(sessionId);
    const call = acpRecord(request['toolCall']) ?? {};
    const callID = acpString(call['toolCallId']);
    // The fold must know the call before its input and message are asked of it below.
    turn?.fold.announce(call);
    // The request may come without the full input, so the turn is asked for it, with what came as
    // a start. Without a turn or call id the raw input is used as it is.
    const told = turn && callID ? await turn.inputOfCall(callID, acpRecord(call['rawInput'])) : call['rawInput'];
    const input = turn && acpToolInput(told);
    const rawInput = input ? callFromProject(input, turn.projectPath) : told;
    // The turn may have ended while the input was awaited, and a card opened now would outlive it.
    if (turn && !this.#isRunning(turn)) return ACP_PERMISSION_CANCELLED;
    const { request: permission, decision } = this.#permissions.open(
      { ...request, toolCall: { ...call, rawInput } },
      sessionId,
    );
    this.emit({
      type: 'permission.asked',
      sessionId,
      permission: {
        ...permission,
        ...(callID && turn && { tool: { messageID: turn.fold.messageOf(callID), callID } }),
      },
    });
    // Still pending as a rule: the agent waits until the user replies or the card is withdrawn.
    return decision;
  }

  #released(process: AcpProcess, failure: TurnFailure | undefined): void {
    for (const turn of this.#turns.values()) {
      if (turn.process === process) void this.#endTurn(turn, this.sessionCache.get(turn.sessionId), failure);
    }
    // An agent may also ask when no turn runs.
    for (const sessionId of process.sessions.values()) this.#withdrawPermissions(sessionId);
  }

  #promptBlocks(
    { transport }: AcpProcess,
    text: string,
    attachments: readonly PromptAttachment[],
  ): Promise<UnknownRecord[]> {
    const folder = join(transport.projectPath, '.tdl/tmp/staged');
    return acpPromptBlocks(
      text,
      attachments,
      transport.agentCapabilities?.promptCapabilities ?? NO_PROMPT_CAPABILITIES,
      (each) => materializeAttachment(each, folder),
    );
  }

  // The life of a turn

  #startTurn(projectPath: string, sessionId: string, number: number, isAuxiliary = false): AcpTurn {
    const turn = new AcpTurn({
      harnessId: this.id,
      projectPath,
      sessionId,
      number,
      isAuxiliary,
      emit: (event) => this.emit(event),
    });
    // Replaces any entry of the same session, which is why a new prompt retires the old turn
    // first.
    this.#turns.set(sessionId, turn);
    return turn;
  }

  #isRunning(turn: AcpTurn): boolean {
    // Compares the turn itself, not just the id: once a newer turn has the session, work left over
    // from the old one sees that it is over.
    return this.#turns.get(turn.sessionId) === turn;
  }

  /** Sent while the agent still takes the rejection in, the words would be lost. */
  async #instruct(turn: AcpTurn, text: string): Promise<void> {
    // Looks every 25 ms, for a second at most. A count above 1 means that the rejected prompt has
    // not been answered yet, besides the placeholder.
    for (const limit = Date.now() + REJECTION_MS; turn.pending > 1 && Date.now() < limit;) await sleep(POLL_MS / 10);
    const binding = this.#processes.bindings.get(turn.sessionId);
    const session = this.sessionCache.get(turn.sessionId);
    if (!this.#isRunning(turn) || !binding || !session) return;
    const sent = this.#promptAgain(turn, session, binding, [{ type: 'text', text }]);
    // The call above has raised the count before its first await, so taking off the placeholder
    // cannot bring it to zero: from 1 it went to 2 and is now 1 again.
    turn.pending -= 1;
    await sent.catch((error: unknown) => this.log.info('The ACP agent refused an instruction', error));
  }

  async #promptAgain(
    turn: AcpTurn,
    session: CliSessionRecord,
    binding: AcpSessionBinding,
    blocks: UnknownRecord[],
  ): Promise<void> {
    let isTaken = false;
    turn.pending += 1;
    turn.fold.beginAnswer();
    // The outcome is handled even after this method has returned, since the answer may come much
    // later than the wait below.
    const answered = turn.prompt(binding, blocks).then(
      (result) => this.#settlePrompt(turn, session, result),
      async (error: unknown) => {
        // Whoever sent it has gone; the turn must not pass for answered.
        if (isTaken && turn.pending === 1) return this.#endTurn(turn, session, { error: messageOf(error) });
        // Another prompt is still open or the message was refused early. The failed prompt only
        // comes off the count; if that was the last one, the turn closes with the last good
        // result.
        await this.#settlePrompt(turn, session, turn.lastResult);
        if (!isTaken) throw error;
      },
    );
    // An early refusal rejects here and reaches the sender. After 1.5 seconds without one the
    // message counts as taken, and a later failure is no longer thrown.
    await Promise.race([answered, sleep(STEER_REFUSAL_MS, undefined, { ref: false })]);
    isTaken = true;
  }

  /** The last answer closes the turn. */
  async #settlePrompt(turn: AcpTurn, session: CliSessionRecord, result: unknown): Promise<void> {
    // Kept for a follow-up prompt that is refused after this one was answered.
    turn.lastResult = result;
    turn.pending = Math.max(0, turn.pending - 1);
    if (turn.pending > 0) return;
    const outcome = acpTurnOutcomeError(result, turn.cancelledByApp);
    // An absent result becomes null, because undefined would mark the turn as stopped and suppress
    // its completion event.
    if (!outcome) return this.#endTurn(turn, session, undefined, result ?? null);
    const { message, transient } = outcome;
    await this.#endTurn(turn, session, {
      error: message,
      ...(transient && {
        issue: { kind: 'network', isOwnEnd: true, message, harnessId: this.id, retryable: true },
      }),
    });
  }

  /** Once for every turn: whoever comes later finds it gone. A turn without failure and result was stopped, and ends without a word. */
  async #endTurn(
    turn: AcpTurn,
    session: CliSessionRecord | undefined,
    failure?: TurnFailure,
    result?: unknown,
  ): Promise<void> {
    const { sessionId, fold } = turn;
    if (!this.#isRunning(turn)) return;
    fold.close();
    // Comes before any await, so a second caller fails the check above and the events go out once.
    this.#turns.delete(sessionId);
    this.#withdrawPermissions(sessionId);
    turn.end();
    if (turn.isAuxiliary) return;
    this.#processes.clearVariables(sessionId);
    const completed = turn.completedEvent(failure, result);
    // The session may have been unloaded; the events are sent all the same. Messages are merged
    // first, so the completion finds the one it belongs to.
    if (session) {
      this.mergeMessages(session, turn.messages);
      this.applyEventToSession(session, completed);
      session.updatedAt = Date.now();
    }
    // A stopped turn has its completion recorded in the session but not sent. The idle event
    // follows in every case and comes after a possible error.
    if (failure || result !== undefined) this.emit(completed);
    if (failure) this.emit({ type: 'session.error', sessionId, ...failure });
    this.emit({ type: 'session.idle', sessionId });
    if (session) await this.persistSession(session).catch(() => undefined);
  }

  /** Makes room for a new turn when the engine gave a silent one up. */
  async #retire(sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    turn.cancelledByApp = true;
    if (turn.process) this.#cancel(sessionId);
    // The agent gets the grace time to end the old turn itself; then it is closed without an
    // error.
    if (!(await turn.endsWithin(ABORT_GRACE_MS))) await this.#endTurn(turn, this.sessionCache.get(sessionId));
  }

  #cancel(sessionId: string): void {
    const binding = this.#processes.bindings.get(sessionId);
    binding?.process.transport.cancel(binding.acpSessionId);
    // A cancelled turn has no use for an answer, so its open cards go too.
    this.#withdrawPermissions(sessionId);
  }

  #withdrawPermissions(sessionId: string): void {
    // Each withdrawn card is reported as rejected, so that listeners can close it.
    for (const requestId of this.#permissions.cancelAll(sessionId))
      this.emit({ type: 'permission.replied', sessionId, requestId, reply: 'reject' });
  }

  #isFolderBusy(projectPath: string): boolean {
    return [...this.#turns.values()].some((turn) => turn.projectPath === projectPath);
  }

  #unavailableCatalog(name: string, catalogMessage: string): ProviderCatalog {
    return { id: this.id, name, harnessId: this.id, models: [], catalogStatus: 'unavailable', catalogMessage };
  }
}

/**
 * Gives an empty text for anything that is no Error, so that callers can put in their own wording
 * with ||.
 */
function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : '';
}
