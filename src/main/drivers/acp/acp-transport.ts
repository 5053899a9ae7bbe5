import { APP_NAME } from '../../../lib/brand.ts';
import { JSON_RPC_INVALID_PARAMS } from '../../../lib/formats/json-rpc-peer.ts';
import type { AcpAgent } from '../../../lib/types/harness.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { HarnessProcess } from '../harness-process.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { acpModelOption } from './acp-catalog.ts';
import { AcpClient } from './acp-client.ts';
import {
  ACP_METHOD_NOT_FOUND,
  type AcpAgentCapabilities,
  acpArray,
  acpCapabilities,
  AcpError,
  type AcpExitInfo,
  type AcpInitializeResult,
  type AcpMcpServer,
  type AcpNewSessionResult,
  acpNumber,
  acpRecord,
  acpString,
} from './acp-protocol.ts';

const PROTOCOL_VERSION = 1;
const SET_MODEL_TIMEOUT_MS = 30_000;
const LOAD_TIMEOUT_MS = 120_000;
const CLOSE_TIMEOUT_MS = 30_000;
const UNASKED_MODE = 'auto';
const ASKING_MODE = 'default';
/** They answer a further prompt at once and work on it after the turn, when nobody can follow or stop them. */
const AGENTS_OF_ONE_PROMPT: ReadonlySet<unknown> = new Set(['cline']);

export interface AcpTransportHandlers {
  /** Read at every start, so that an edited command counts from the next process on. */
  resolveConfig(): Promise<AcpAgent | undefined>;
  notification(method: string, params: unknown): void;
  request(method: string, params: unknown): Promise<unknown>;
  /** Once for every process. */
  exit(info: AcpExitInfo): void;
  /** Told of every process that was started. */
  started?(process: HarnessProcess, command: string): void;
  clientVersion: string;
}

/** The agent's process for one folder, shared by all sessions in it. */
export class AcpTransport {
  readonly projectPath: string;
  readonly #handlers: AcpTransportHandlers;
  #client: AcpClient | undefined;
  #starting: Promise<AcpInitializeResult> | undefined;
  #capabilities: AcpAgentCapabilities | undefined;
  #takesOnePrompt = false;
  /** Tells a start that is still on its way that nobody wants it any more. */
  #stops = 0;
  /** By session: the option that holds its model, where the agent counts that among its options. */
  readonly #modelOptions = new Map<string, string>();

  constructor(projectPath: string, handlers: AcpTransportHandlers) {
    this.projectPath = projectPath;
    this.#handlers = handlers;
  }

  get idle(): boolean {
    return this.#client?.idle ?? true;
  }

  get agentCapabilities(): AcpAgentCapabilities | undefined {
    return this.#capabilities;
  }

  /** A further prompt has to wait until the agent has answered the one before. */
  get takesOnePrompt(): boolean {
    return this.#takesOnePrompt;
  }

  /** Starts the agent, or joins the one that runs. */
  initialize(): Promise<AcpInitializeResult> {
    if (this.#starting) return this.#starting;
    const starting = this.#handshake();
    this.#starting = starting;
    starting.catch(() => {
      if (this.#starting === starting) this.stop();
    });
    return starting;
  }

  async newSession(mcpServers: readonly AcpMcpServer[] = []): Promise<AcpNewSessionResult> {
    await this.initialize();
    const open = (servers: readonly AcpMcpServer[]) =>
      this.#request('session/new', { cwd: this.projectPath, mcpServers: [...servers] });
    const answer = acpRecord(
      await open(mcpServers).catch((error: unknown) => {
        if (!isRefusal(error, JSON_RPC_INVALID_PARAMS) || !mcpServers.some(lacksHeaders)) throw error;
        return open(mcpServers.map(withHeaders));
      }),
    );
    const sessionId = acpString(answer?.['sessionId']);
    if (sessionId === undefined) throw new Error('The ACP agent did not return a session id');
    const models = acpRecord(answer?.['models']);
    const modes = acpRecord(answer?.['modes']);
    const configOptions = answer?.['configOptions'];
    await this.#opened(sessionId, answer);
    return {
      sessionId,
      ...(models && { models }),
      ...(modes && { modes }),
      ...(Array.isArray(configOptions) && { configOptions }),
    };
  }

  /** Settles when the agent has finished the turn. */
  prompt(sessionId: string, blocks: readonly UnknownRecord[], timeoutMs?: number): Promise<unknown> {
    return this.#request('session/prompt', { sessionId, prompt: [...blocks] }, timeoutMs);
  }

  cancel(sessionId: string): void {
    this.#client?.notify('session/cancel', { sessionId });
  }

  async setModel(sessionId: string, modelId: string): Promise<void> {
    await this.#request('session/set_model', { sessionId, modelId }, SET_MODEL_TIMEOUT_MS).catch((error: unknown) => {
      const configId = this.#modelOptions.get(sessionId);
      if (configId === undefined || !isRefusal(error, ACP_METHOD_NOT_FOUND)) throw error;
      return this.#request('session/set_config_option', { sessionId, configId, value: modelId }, SET_MODEL_TIMEOUT_MS);
    });
  }

  /** Strict agents want to be told again where the session works and with which tools. */
  async loadSession(sessionId: string, mcpServers: readonly AcpMcpServer[] = []): Promise<void> {
    const answer = await this.#request('session/load', { sessionId }, LOAD_TIMEOUT_MS).catch((error: unknown) => {
      if (!isRefusal(error, JSON_RPC_INVALID_PARAMS)) throw error;
      return this.#request(
        'session/load',
        { sessionId, cwd: this.projectPath, mcpServers: mcpServers.map(withHeaders) },
        LOAD_TIMEOUT_MS,
      );
    });
    await this.#opened(sessionId, acpRecord(answer));
  }

  async closeSession(sessionId: string): Promise<void> {
    await this.#request('session/close', { sessionId }, CLOSE_TIMEOUT_MS);
  }

  /** Carries a sign-in out; the agent may open a browser and wait for the user. */
  async authenticate(methodId: string): Promise<void> {
    await this.#request('authenticate', { methodId });
  }

  stop(): void {
    this.#stops += 1;
    this.#client?.stop();
    this.#forget(this.#client);
  }

  async #handshake(): Promise<AcpInitializeResult> {
    const stops = this.#stops;
    const agent = await this.#handlers.resolveConfig();
    if (!agent) throw new Error('This ACP agent is no longer configured. Add it again in Harnesses.');
    const { command, args } = agent;
    const env = { ...(await buildProcessEnvironmentAsync()), ...agent.env };
    if (this.#stops !== stops) throw new Error('The ACP agent was stopped');
    const client: AcpClient = new AcpClient({
      command,
      args,
      cwd: this.projectPath,
      env,
      onNotification: (method, params) => this.#handlers.notification(method, params),
      onRequest: (method, params) => this.#handlers.request(method, params),
      onExit: (info) => {
        this.#forget(client);
        this.#handlers.exit(info);
      },
    });
    this.#client = client;
    await client.start();
    if (client.process) this.#handlers.started?.(client.process, command);
    const answer = acpRecord(
      await client.request('initialize', {
        protocolVersion: PROTOCOL_VERSION,
        clientCapabilities: {
          fs: { readTextFile: false, writeTextFile: false },
          terminal: false,
          auth: { terminal: false },
        },
        clientInfo: {
          name: APP_NAME,
          title: APP_NAME,
          version: this.#handlers.clientVersion,
        },
      }),
    );
    const agentCapabilities = acpCapabilities(answer?.['agentCapabilities']);
    const agentInfo = acpRecord(answer?.['agentInfo']);
    if (this.#client === client) {
      this.#capabilities = agentCapabilities;
      this.#takesOnePrompt = AGENTS_OF_ONE_PROMPT.has(agentInfo?.['name']);
    }
    return {
      protocolVersion: acpNumber(answer?.['protocolVersion']) ?? PROTOCOL_VERSION,
      agentCapabilities,
      authMethods: acpArray(answer?.['authMethods']),
      ...(agentInfo && { agentInfo }),
    };
  }

  /** Takes in what the agent tells of a session it has opened. */
  async #opened(sessionId: string, answer: UnknownRecord | undefined): Promise<void> {
    const modelOption = acpString(acpModelOption(answer?.['configOptions'])?.['id']);
    if (modelOption !== undefined) this.#modelOptions.set(sessionId, modelOption);
    // Some agents begin in a mode in which they run tools unasked; whether one may run is for the user's own settings to say.
    const modes = acpRecord(answer?.['modes']);
    const offersToAsk = acpArray(modes?.['availableModes']).some((mode) => acpRecord(mode)?.['id'] === ASKING_MODE);
    if (modes?.['currentModeId'] === UNASKED_MODE && offersToAsk)
      await this.#request('session/set_mode', { sessionId, modeId: ASKING_MODE }, SET_MODEL_TIMEOUT_MS);
  }

  async #request(method: string, params: UnknownRecord, timeoutMs?: number): Promise<unknown> {
    if (!this.#client?.alive) throw new Error('The ACP agent is not running');
    return this.#client.request(method, params, timeoutMs);
  }

  /** A process that was replaced takes nothing from its successor. */
  #forget(client: AcpClient | undefined): void {
    if (this.#client !== client) return;
    this.#client = undefined;
    this.#starting = undefined;
    this.#capabilities = undefined;
  }
}

function isRefusal(error: unknown, code: number): boolean {
  return error instanceof AcpError && error.code === code;
}

function lacksHeaders(server: AcpMcpServer): boolean {
  return 'url' in server && !server.headers;
}

function withHeaders(server: AcpMcpServer): AcpMcpServer {
  return 'url' in server ? { ...server, headers: server.headers ?? [] } : server;
}
