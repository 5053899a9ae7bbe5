import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { BRIDGE_TOKEN_FILE_VARIABLE, BRIDGE_TOKEN_VARIABLE } from '../../../lib/gateway/bridge.ts';
import type { ResolvedUtility } from '../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../lib/utilities/utility-key.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import type { AcpMcpServer, AcpVariable } from './acp-protocol.ts';

const NONE: readonly AcpMcpServer[] = [];

interface TokenFolder {
  resolve(relativePath: string): string;
}

/**
 * The tool servers agents are told of when a session opens. They keep them for the session's whole life, so a server is
 * given a file that always holds the current turn's key instead of the key itself. Sessions never share that file: one
 * would act with the rights of another.
 */
export class AcpMcpServers {
  readonly #storage: TokenFolder;
  readonly #prepared = new Map<string, { utilities: unknown; servers: readonly AcpMcpServer[] }>();

  constructor(storage: TokenFolder) {
    this.#storage = storage;
  }

  async prepare(sessionId: string, resolved: readonly ResolvedUtility[]): Promise<void> {
    const utilities = resolved.map(({ utility, binding }) => ({
      name: binding.transportName ?? utility.name,
      config: utility.kind === 'mcp' ? utility.config : undefined,
    }));
    if (isDeepStrictEqual(this.#prepared.get(sessionId)?.utilities, utilities)) return;
    const servers = new Map<string, AcpMcpServer>();
    for (const { name: title, config } of utilities) {
      if (!config) continue;
      const { transport, command = '', args = [], environment = {}, url, headers } = config;
      const name = freeUtilityKey(utilityKey(title), servers);
      if (transport === 'stdio') {
        servers.set(name, {
          name,
          command,
          args: [...args],
          env: variables(await this.#withTokenFile(sessionId, environment)),
        });
      } else if (url) {
        servers.set(name, { name, type: transport, url, ...(headers && { headers: variables(headers) }) });
      }
    }
    this.#prepared.set(sessionId, { utilities, servers: [...servers.values()] });
  }

  /** The same list for as long as its servers would have the same tools. */
  of(sessionId: string): readonly AcpMcpServer[] {
    return this.#prepared.get(sessionId)?.servers ?? NONE;
  }

  async forget(sessionId: string): Promise<void> {
    this.#prepared.delete(sessionId);
    await rm(this.#tokenPath(sessionId), { force: true }).catch(() => undefined);
  }

  async #withTokenFile(
    sessionId: string,
    environment: Readonly<Record<string, string>>,
  ): Promise<Record<string, string>> {
    const { [BRIDGE_TOKEN_VARIABLE]: token, ...rest } = environment;
    if (token === undefined) return rest;
    const path = this.#tokenPath(sessionId);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await atomicWrite(path, token);
    return { ...rest, [BRIDGE_TOKEN_FILE_VARIABLE]: path };
  }

  #tokenPath(sessionId: string): string {
    return this.#storage.resolve(`drivers/acp/tokens/${sessionId}`);
  }
}

function variables(record: Readonly<Record<string, string>>): AcpVariable[] {
  return Object.entries(record).map(([name, value]) => ({ name, value }));
}
