import { redact } from '../../../lib/secrets/redaction.ts';
import type { HarnessCommand } from '../../../lib/types/driver.ts';
import type { AcpAgent } from '../../../lib/types/harness.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type { DriverStorage } from '../cli-session-store.ts';
import { LastingCommandVariables } from '../command-variables.ts';
import type { HarnessProcess } from '../harness-process.ts';
import { acpArray, type AcpExitInfo, acpRecord, acpSessionIdOf, acpString } from './acp-protocol.ts';
import type { AcpProcess, AcpSessionBinding } from './acp-session-binding.ts';
import { AcpTransport } from './acp-transport.ts';
import type { TurnFailure } from './acp-turn.ts';

/** Agents are large, and one that only listed its models serves nobody. */
const UNUSED_PROCESS_MS = 60_000;
/** Of a folder's conversations that can be resumed in another process. */
const KEPT_RESTING_PROCESSES = 2;

/** What the processes ask and tell the driver; its sessions are named by the app's ids. */
export interface AcpProcessOwner {
  readonly storage: DriverStorage;
  readonly clientVersion: string;
  readonly log: Log;
  findAgent(): Promise<AcpAgent | undefined>;
  hasTurn(sessionId: string): boolean;
  isFolderBusy(projectPath: string): boolean;
  bringsToolServers(sessionId: string): boolean;
  started(child: HarnessProcess, command: string, projectPath: string): void;
  /** The agent reported something about a session. */
  updated(sessionId: string, update: UnknownRecord): void;
  /** The agent wants an answer; it may name a session that nobody knows. */
  asked(sessionId: string | undefined, method: string, params: unknown): Promise<unknown>;
  /** The process serves nobody any more; `failure` tells why its turns end. */
  released(process: AcpProcess, failure: TurnFailure | undefined): void;
}

/** The running programs of an agent, and which of them holds which session. */
export class AcpProcesses {
  /** By the app's session. */
  readonly bindings = new Map<string, AcpSessionBinding>();
  readonly #running = new Set<AcpProcess>();
  readonly #owner: AcpProcessOwner;
  #closed = false;

  constructor(owner: AcpProcessOwner) {
    this.#owner = owner;
  }

  /** The process for a session, or any of the folder. One that does not start is given up, so that its end never reaches the one that follows. */
  async started(projectPath: string, sessionId?: string): Promise<AcpProcess> {
    const process = this.#processFor(projectPath, sessionId);
    try {
      await process.transport.initialize();
      return process;
    } catch (error) {
      this.stop(process);
      throw error;
    }
  }

  /** What the folder's agent can run by name, once it has told. */
  commandsIn(projectPath: string): HarnessCommand[] {
    return this.#runningIn(projectPath).find(({ commands }) => commands.length > 0)?.commands ?? [];
  }

  /** The commands of a session between its turns get no secrets. */
  clearVariables(sessionId: string): void {
    for (const process of this.#running) if (process.owner === sessionId) void process.variables.set();
  }

  stop(process: AcpProcess): void {
    this.#release(process);
    process.transport.stop();
  }

  /** The one that a session has to itself. */
  stopOwn(sessionId: string): void {
    for (const process of this.#running) if (process.owner === sessionId) this.stop(process);
  }

  stopIn(projectPath: string): void {
    for (const process of this.#runningIn(projectPath)) this.stop(process);
  }

  stopAll(): void {
    for (const process of this.#running.values()) this.stop(process);
  }

  /** For good: what ends from now on is no news. */
  close(): void {
    this.#closed = true;
    this.stopAll();
  }

  /** Closes a session nobody needs any more. */
  discard(process: AcpProcess, acpSessionId: string): void {
    process.sessions.delete(acpSessionId);
    // Not every agent knows how to close one.
    process.transport.closeSession(acpSessionId).catch(() => undefined);
    setTimeout(() => {
      const isUsed =
        process.sessions.size > 0 || !process.transport.idle || this.#owner.isFolderBusy(process.transport.projectPath);
      if (!isUsed && this.#running.has(process)) this.stop(process);
    }, UNUSED_PROCESS_MS).unref();
  }

  /** Oldest first. */
  #runningIn(projectPath: string): AcpProcess[] {
    return [...this.#running].filter(({ transport }) => transport.projectPath === projectPath);
  }

  /**
   * Some agents keep one list of tool servers for all their sessions, where a conversation would act with the rights of
   * another. So one that brings servers has its process to itself; a small job takes any of the folder.
   */
  #processFor(projectPath: string, sessionId?: string): AcpProcess {
    const running = this.#runningIn(projectPath);
    if (sessionId === undefined) return running[0] ?? this.#newProcess(projectPath);
    const own = running.find((each) => each.owner === sessionId || each === this.bindings.get(sessionId)?.process);
    if (own) return own;
    const shared = running.filter(({ owner }) => owner === undefined);
    if (!this.#owner.bringsToolServers(sessionId)) return shared[0] ?? this.#newProcess(projectPath);
    const resting = running.filter(
      ({ owner, transport }) =>
        owner !== undefined &&
        !this.#owner.hasTurn(owner) &&
        transport.idle &&
        transport.agentCapabilities?.loadSession,
    );
    for (const old of resting.slice(0, -KEPT_RESTING_PROCESSES)) this.stop(old);
    const bound = new Set(Array.from(this.bindings.values(), ({ process }) => process));
    const process = shared.find((each) => !bound.has(each)) ?? this.#newProcess(projectPath);
    process.owner = sessionId;
    return process;
  }

  #newProcess(projectPath: string): AcpProcess {
    const { storage, clientVersion } = this.#owner;
    const variables = new LastingCommandVariables(storage);
    const prepared = variables.set();
    const process: AcpProcess = {
      sessions: new Map(),
      commands: [],
      variables,
      transport: new AcpTransport(projectPath, {
        resolveConfig: async () => {
          await prepared;
          const agent = await this.#owner.findAgent();
          return agent && { ...agent, env: { ...agent.env, ...variables.environment } };
        },
        notification: (method, params) => this.#notified(process, method, params),
        request: (method, params) => this.#owner.asked(sessionOf(process, params), method, params),
        exit: (info) => this.#exited(process, info),
        started: (child, command) => this.#owner.started(child, command, projectPath),
        clientVersion,
      }),
    };
    this.#running.add(process);
    return process;
  }

  #notified(process: AcpProcess, method: string, params: unknown): void {
    const update = acpRecord(acpRecord(params)?.['update']);
    if (method !== 'session/update' || !update) return;
    if (update['sessionUpdate'] === 'available_commands_update') {
      process.commands = acpArray(update['availableCommands']).flatMap((value) => commandOf(acpRecord(value)) ?? []);
      return;
    }
    // While a session is loaded its history comes along; the session is not known here before that is over.
    const sessionId = sessionOf(process, params);
    if (sessionId !== undefined) this.#owner.updated(sessionId, update);
  }

  #exited(process: AcpProcess, { expected, code, signal, diagnostics }: AcpExitInfo): void {
    const { projectPath } = process.transport;
    this.#release(
      process,
      expected
        ? undefined
        : { error: 'The ACP agent process exited', ...(diagnostics && { rawError: redact(diagnostics) }) },
    );
    if (!expected && !this.#closed) this.#owner.log.info('ACP agent exited', { projectPath, code, signal });
  }

  /** The agent's sessions are gone with its process; the next turn resumes them in another one. */
  #release(process: AcpProcess, failure?: TurnFailure): void {
    this.#running.delete(process);
    void process.variables.remove();
    this.#owner.released(process, failure);
    for (const [sessionId, binding] of this.bindings) if (binding.process === process) this.bindings.delete(sessionId);
    process.sessions.clear();
  }
}

function sessionOf(process: AcpProcess, params: unknown): string | undefined {
  return process.sessions.get(acpSessionIdOf(params) ?? '');
}

/** All of them work without a terminal, as skills do. */
function commandOf(command: UnknownRecord | undefined): HarnessCommand | undefined {
  const name = acpString(command?.['name']);
  const description = acpString(command?.['description']);
  return name ? { name, source: 'skill', ...(description && { description }) } : undefined;
}
