import { untilAborted } from '../../../lib/async/timing.ts';
import type { McpToolDescriptor, McpUtility, Utility } from '../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import type { McpClient } from '../mcp/mcp-client.ts';
import { connectMcpServer } from '../mcp/mcp-connection.ts';
import { mcpOAuthChallengeHeader } from '../mcp/mcp-failures.ts';
import { RemoteMcpClient } from '../mcp/remote-mcp-client.ts';
import { credentialEnvironment } from '../registry/credential-environment.ts';
import type { UtilityRegistryService } from '../registry/utility-registry-service.ts';
import type { GatewayExecutors } from './gateway-executors.ts';
import type { TurnContext } from './turn-state.ts';

export type ServerUtility = Extract<Utility, { kind: 'mcp' | 'computer_use' }>;

export const speaksMcp = (utility: Utility): utility is ServerUtility =>
  utility.kind === 'mcp' || utility.kind === 'computer_use';

export interface McpConnectionServices {
  registry: Pick<UtilityRegistryService, 'get'>;
  vault: Pick<SecretsService, 'resolve' | 'isAvailable'>;
  oauth: {
    /** Never opens a browser. */
    accessToken(utility: McpUtility): Promise<string | null>;
    noteChallenge(utilityId: string, wwwAuthenticate: string): unknown;
  };
  executors: Pick<Partial<GatewayExecutors>, 'mcpSignIn'>;
  log: Log;
}

/** What a server needs around its connection. */
export interface ConnectionCare {
  /** Before the server starts. */
  begin(): Promise<void>;
  /** Before its first call. */
  opened(client: McpClient): Promise<void>;
  /** Whether a failed call shows that the server is of no more use, although it still answers. */
  isLost(error: unknown): boolean;
  /** Before the connection is closed, and after one that failed. Never rejects. */
  ending(client?: McpClient): Promise<void>;
}

interface Connection {
  client: McpClient;
  /** Of the definition it was made from. */
  signature: string;
  care?: ConnectionCare | undefined;
}

/** The servers that one turn talks to, each connected at its first use and kept until the turn ends. */
export class TurnMcpClients {
  readonly #context: TurnContext;
  readonly #services: McpConnectionServices;
  readonly #open = new Map<string, Connection>();
  readonly #connecting = new Map<string, { attempt: Promise<McpClient>; stop: AbortController }>();
  readonly #closing = new AbortController();
  readonly #tools = new WeakMap<McpClient, Promise<McpToolDescriptor[]>>();
  /** Settle once the calls that run have ended. */
  readonly #calls = new WeakMap<McpClient, Promise<void>>();

  constructor(context: TurnContext, services: McpConnectionServices) {
    this.#context = context;
    this.#services = services;
  }

  /** Calls that come together share one attempt, and so one server and one sign-in card. */
  ensureMcpClient(utility: ServerUtility, care?: ConnectionCare): Promise<McpClient> {
    const { id } = utility;
    const open = this.#open.get(id);
    if (open?.client.usable && open.signature === connectionSignature(utility)) return Promise.resolve(open.client);
    const known = this.#connecting.get(id);
    if (known) return known.attempt;
    const stop = new AbortController();
    const signal = AbortSignal.any([this.#closing.signal, stop.signal]);
    const attempt = this.#reconnect(utility, care, signal).finally(() => this.#connecting.delete(id));
    this.#connecting.set(id, { attempt, stop });
    return attempt;
  }

  /** What the server says of one of its tools. */
  async hintsOf(utility: ServerUtility, name: string): Promise<McpToolDescriptor['annotations']> {
    const client = await this.ensureMcpClient(utility);
    const tools = this.#tools.get(client) ?? client.listTools().catch(() => []);
    this.#tools.set(client, tools);
    return (await tools).find((tool) => tool.name === name)?.annotations;
  }

  /** A call that failed is never sent again: it may have taken effect. */
  async callTool(utility: ServerUtility, name: string, input: UnknownRecord, care?: ConnectionCare): Promise<unknown> {
    const client = await this.ensureMcpClient(utility, care);
    try {
      return await this.#following(client, client.callTool(name, input));
    } catch (error) {
      // A token that ran out or grants too little: the next connection renews it, or asks for a sign-in.
      const challenge = utility.kind === 'mcp' ? mcpOAuthChallengeHeader(error) : null;
      if (challenge !== null) await this.#noteMcpOAuthChallenge(utility, challenge);
      if (challenge !== null || !client.usable || care?.isLost(error)) this.#dropTransport(utility.id, client);
      throw error;
    }
  }

  isConnecting(utilityId: string): boolean {
    return this.#connecting.has(utilityId);
  }

  /** Never rejects. */
  async settled(utilityId: string): Promise<void> {
    await this.#connecting.get(utilityId)?.attempt.catch(() => {});
  }

  /** Whoever waits for the connection hears the reason. */
  stopConnecting(utilityId: string, reason: string): void {
    this.#connecting.get(utilityId)?.stop.abort(new Error(reason));
  }

  /** The next use connects anew. A call that is cut off may have taken effect, and would be made again. Never rejects. */
  async renew(utilityId: string): Promise<void> {
    const open = this.#open.get(utilityId);
    if (!open) return;
    open.signature = '';
    if (!this.#calls.has(open.client)) await this.release(utilityId);
  }

  /** Never rejects. */
  async release(utilityId: string): Promise<void> {
    const open = this.#open.get(utilityId);
    this.#open.delete(utilityId);
    if (open) await end(open);
  }

  /** An attempt that is still on its way may wait on a card, so it is not waited for: it closes what it opens. */
  async close(): Promise<void> {
    this.#closing.abort(new Error('This turn is no longer active'));
    await Promise.all([...this.#open.keys()].map((id) => this.release(id)));
  }

  async #reconnect(utility: ServerUtility, care: ConnectionCare | undefined, signal: AbortSignal): Promise<McpClient> {
    const before = this.#open.get(utility.id)?.client;
    if (before?.usable) await this.#calls.get(before);
    await this.release(utility.id);
    signal.throwIfAborted();
    const opening = care ? this.#connectWithCare(utility, care, signal) : this.#connect(utility, signal);
    const connection = await opening.catch((error: unknown) => {
      throw signal.aborted ? signal.reason : error;
    });
    if (signal.aborted) {
      await end(connection);
      throw signal.reason;
    }
    this.#open.set(utility.id, connection);
    return connection.client;
  }

  async #connectWithCare(utility: ServerUtility, care: ConnectionCare, signal: AbortSignal): Promise<Connection> {
    let connection: Connection | undefined;
    try {
      await care.begin();
      connection = await this.#connect(utility, signal);
      await care.opened(connection.client);
      return { ...connection, care };
    } catch (error) {
      await care.ending();
      await connection?.client.close().catch(() => {});
      throw error;
    }
  }

  /** Behind a refusal it is tried with a renewed token, and then with what the user has signed in for. */
  async #connect(utility: ServerUtility, signal: AbortSignal, tried?: 'renewal' | 'sign-in'): Promise<Connection> {
    const { oauth, registry } = this.#services;
    const token = utility.kind === 'mcp' ? await oauth.accessToken(utility) : null;
    try {
      return { client: await this.#mcpClient(utility, token, signal), signature: connectionSignature(utility) };
    } catch (refusal) {
      const challenge = mcpOAuthChallengeHeader(refusal);
      if (challenge === null || utility.kind !== 'mcp') throw refusal;
      await this.#noteMcpOAuthChallenge(utility, challenge);
      const other = tried || token === null ? null : await oauth.accessToken(utility);
      if (other !== null && other !== token) return this.#connect(utility, signal, 'renewal');
      const outcome = tried === 'sign-in' ? 'unavailable' : await this.#signInAfterChallenge(utility);
      if (outcome === 'declined' || outcome === 'unanswered') {
        const what = outcome === 'declined' ? 'The user declined' : 'Nobody answered in time to';
        throw new Error(`${what} the sign-in to ${utility.name}. Continue without it.`, { cause: refusal });
      }
      const saved = outcome === 'signed_in' ? await registry.get(utility.id) : undefined;
      if (saved?.kind !== 'mcp') throw refusal;
      return this.#connect(saved, signal, 'sign-in');
    }
  }

  async #mcpClient(utility: ServerUtility, authorization: string | null, signal: AbortSignal): Promise<McpClient> {
    const { name, credentials } = utility;
    const { projectId, threadId } = this.#context;
    if (utility.kind === 'computer_use') {
      if (!utility.config.endpoint) throw new Error(`Computer-use utility "${name}" requires an MCP endpoint`);
      const owner = { name, scope: 'thread', projectId, threadId } as const;
      return RemoteMcpClient.connect(utility.config.endpoint, {}, owner, signal);
    }
    return connectMcpServer({
      config: utility.config,
      environment: await credentialEnvironment(credentials, (ref) => this.#services.vault.resolve(ref)),
      credentials,
      authorization,
      owner: { name, credentials },
      context: { projectId, threadId },
      signal,
    });
  }

  async #noteMcpOAuthChallenge({ id }: Pick<McpUtility, 'id'>, challenge: string): Promise<void> {
    try {
      await this.#services.oauth.noteChallenge(id, challenge);
    } catch (error) {
      this.#services.log.dev('MCP OAuth challenge could not be recorded:', error);
    }
  }

  async #signInAfterChallenge({ id, name, scope, config }: McpUtility) {
    const { executors, vault } = this.#services;
    const url = config.transport === 'stdio' ? null : URL.parse(config.url ?? '');
    if (!executors.mcpSignIn || !url || !vault.isAvailable() || this.#closing.signal.aborted) return 'unavailable';
    // Without the query, which may hold a key.
    const endpoint = `${url.origin}${url.pathname}`;
    const target = { utilityId: id, name, endpoint, iconHost: url.hostname, grantScope: scope.level };
    return (await executors.mcpSignIn(target, this.#context)).status;
  }

  #following<T>(client: McpClient, call: Promise<T>): Promise<T> {
    const calls = Promise.allSettled([this.#calls.get(client), call]).then(() => {
      if (this.#calls.get(client) === calls) this.#calls.delete(client);
    });
    this.#calls.set(client, calls);
    return call;
  }

  /** Calls that still run there go on, until the turn ends. */
  #dropTransport(utilityId: string, client: McpClient): void {
    const open = this.#open.get(utilityId);
    if (open?.client === client) {
      this.#open.delete(utilityId);
      void open.care?.ending();
    }
    const close = (): Promise<void> => client.close().catch(() => {});
    untilAborted(Promise.resolve(this.#calls.get(client)), this.#closing.signal).then(close, close);
    this.#services.log.dev('MCP connection retired; the next call reconnects', { utilityId });
  }
}

/** Never rejects. */
async function end({ client, care }: Connection): Promise<void> {
  await care?.ending(client);
  await client.close().catch(() => {});
}

function connectionSignature({ kind, config, credentials }: ServerUtility): string {
  return JSON.stringify([kind, config, credentials]);
}
