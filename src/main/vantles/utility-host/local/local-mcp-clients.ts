import { APP_SLUG } from '../../../../lib/brand.ts';
import type { VantleMcpServer } from '../../../../lib/vantles/utility-turn.ts';
import type { McpClient } from '../../../utilities/mcp/mcp-client.ts';
import { RemoteMcpClient } from '../../../utilities/mcp/remote-mcp-client.ts';
import { StdioMcpClient } from '../../../utilities/mcp/stdio-mcp-client.ts';

const CLIENT_NAME = `${APP_SLUG}-vantle-utility-host`;

export type OpenMcpServer = (server: VantleMcpServer, signal: AbortSignal) => Promise<McpClient>;

export const openVantleUtilityMcpServer: OpenMcpServer = async (server, signal) => {
  const { utilityId, name, transport, command, args = [], url, env = {}, headers = {} } = server;
  const owner = { name, clientName: CLIENT_NAME };
  if (transport === 'stdio') {
    if (!command) throw new Error(`Utility \`${utilityId}\` has no MCP command to start on this Vantle.`);
    return StdioMcpClient.connect(command, args, env, owner, signal);
  }
  if (!url) throw new Error(`Utility \`${utilityId}\` has no MCP url to reach from this Vantle.`);
  const address = URL.parse(url);
  if (!address) throw new Error(`Utility \`${utilityId}\` has an MCP url this Vantle cannot parse.`);
  if (address.protocol !== 'http:' && address.protocol !== 'https:')
    throw new Error(`Utility \`${utilityId}\` has an MCP url this Vantle cannot reach (${address.protocol}).`);
  return RemoteMcpClient.connect(url, headers, owner);
};

/** The servers of one turn, each connected at its first use. */
export class LocalMcpClients {
  readonly #connect: OpenMcpServer;
  readonly #clients = new Map<string, Promise<McpClient>>();
  readonly #closing = new AbortController();

  constructor(connect: OpenMcpServer) {
    this.#connect = connect;
  }

  /** Calls that come together share one attempt; one that failed is forgotten, so that the next call tries again. */
  async open(server: VantleMcpServer): Promise<McpClient> {
    const { utilityId } = server;
    const known = this.#clients.get(utilityId);
    const client = await known;
    if (client?.usable) return client;
    // Whoever else waited for the same unusable client may have begun anew already.
    const current = this.#clients.get(utilityId);
    if (current && current !== known) return this.open(server);
    this.#closing.signal.throwIfAborted();
    void client?.close();
    const attempt = this.#connect(server, this.#closing.signal);
    this.#clients.set(utilityId, attempt);
    attempt.catch(() => {
      if (this.#clients.get(utilityId) === attempt) this.#clients.delete(utilityId);
    });
    return attempt;
  }

  /** Settles when every server is told, those that are still starting included. */
  async closeAll(): Promise<void> {
    this.#closing.abort(new Error('This turn is no longer active'));
    const attempts = [...this.#clients.values()];
    this.#clients.clear();
    await Promise.allSettled(attempts.map(async (attempt) => (await attempt).close()));
  }
}
