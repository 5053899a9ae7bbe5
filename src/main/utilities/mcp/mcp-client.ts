import { APP_SLUG } from '../../../lib/brand.ts';
import { JSON_RPC_METHOD_NOT_FOUND, JsonRpcError } from '../../../lib/formats/json-rpc-peer.ts';
import type { McpToolDescriptor } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { appServiceRegistry } from '../../system/app-service-registry.ts';

/** What one request may take. */
export const MCP_TIMEOUT_MS = 60_000;
const MAX_PAGES = 100;

const PROTOCOL_VERSION = '2025-03-26';
const GATEWAY_NAME = `${APP_SLUG}-utility-gateway`;

/** Who a server works for; the task view shows it. */
export interface McpClientOwner {
  name?: string;
  scope?: 'app' | 'project' | 'thread';
  projectId?: string | null;
  threadId?: string | null;
  /** What the server is told of who speaks to it; the app's gateway when absent. */
  clientName?: string;
}

export interface McpServerInfo {
  name?: string;
  version?: string;
}

/** A connection to an MCP server. One that is no longer `usable` is never revived: its holder closes it and connects anew. */
export interface McpClient {
  readonly usable: boolean;
  listTools(): Promise<McpToolDescriptor[]>;
  /** The server's result as it came, error flag included. */
  callTool(name: string, input: Record<string, unknown>): Promise<unknown>;
  close(): Promise<void>;
}

/** The protocol, whatever carries its messages. */
export abstract class BaseMcpClient implements McpClient {
  serverInfo: McpServerInfo = {};
  #serviceId: string | undefined;

  abstract readonly usable: boolean;
  abstract request(method: string, params: unknown, budgetMs?: number): Promise<unknown>;
  abstract notify(method: string, params: unknown): void | Promise<void>;
  abstract close(): Promise<void>;

  async listTools(): Promise<McpToolDescriptor[]> {
    const tools: unknown[] = [];
    const cursors = new Set<string | undefined>();
    for (let cursor: string | undefined; !cursors.has(cursor) && cursors.size < MAX_PAGES;) {
      cursors.add(cursor);
      const result = await this.request('tools/list', { cursor });
      if (!isRecord(result)) break;
      tools.push(...(listOf(result, 'tools') ?? []));
      cursor = textOf(result, 'nextCursor') || undefined;
    }
    return tools.filter(isRecord).flatMap(({ name, description, inputSchema, annotations }) => {
      if (typeof name !== 'string') return [];
      return {
        name,
        ...(typeof description === 'string' && { description }),
        ...(isRecord(inputSchema) && { inputSchema }),
        ...(isRecord(annotations) && { annotations: hintsOf(annotations) }),
      };
    });
  }

  callTool(name: string, input: Record<string, unknown>): Promise<unknown> {
    return this.request('tools/call', { name, arguments: input });
  }

  /** Nobody else holds a connection whose handshake fails or is given up, so it is closed here. */
  protected async handshake(
    budgetMs: number,
    { clientName = GATEWAY_NAME }: McpClientOwner,
    signal?: AbortSignal,
  ): Promise<void> {
    const clientInfo = { name: clientName, version: '1' };
    const giveUp = (): void => void this.close();
    signal?.addEventListener('abort', giveUp);
    if (signal?.aborted) giveUp();
    try {
      const params = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo };
      const result = await this.request('initialize', params, budgetMs);
      const info = (isRecord(result) && recordOf(result, 'serverInfo')) || {};
      this.serverInfo = { name: textOf(info, 'name'), version: textOf(info, 'version') };
      await this.notify('notifications/initialized', {});
    } catch (error) {
      void this.close();
      throw error;
    } finally {
      signal?.removeEventListener('abort', giveUp);
    }
  }

  /** Lists the server among the app's services, where it can be stopped. */
  protected announce(
    owner: McpClientOwner,
    fallbackLabel: string,
    facts: { detail: string; pid?: number; url?: string },
  ): void {
    if (!this.usable) return;
    this.#serviceId = appServiceRegistry.register({
      kind: 'mcp',
      name: `MCP server: ${owner.name?.trim() || this.serverInfo.name?.trim() || fallbackLabel}`,
      scope: owner.scope === 'thread' ? 'thread' : 'app',
      projectId: owner.projectId ?? undefined,
      threadId: owner.threadId ?? undefined,
      ...facts,
      stop: () => this.close(),
    });
  }

  protected withdraw(): void {
    if (this.#serviceId !== undefined) appServiceRegistry.unregister(this.#serviceId);
    this.#serviceId = undefined;
  }
}

/** The app offers servers nothing, but one that asks all the same would wait for its answer and hold the call up. */
export function answerServerRequest(method: string): object {
  if (method === 'ping') return {};
  throw new JsonRpcError(method, JSON_RPC_METHOD_NOT_FOUND, `Method not found: ${method}`);
}

function hintsOf({ readOnlyHint, destructiveHint }: UnknownRecord): NonNullable<McpToolDescriptor['annotations']> {
  return {
    ...(typeof readOnlyHint === 'boolean' && { readOnlyHint }),
    ...(typeof destructiveHint === 'boolean' && { destructiveHint }),
  };
}
