import type { McpUtilityConfig, UtilityCredential } from '../../../lib/types/utility.ts';
import { environmentReferences, resolveEnvironmentReferences } from '../../../lib/utilities/utility-secrets.ts';
import { Logger } from '../../base/logger.ts';
import type { BaseMcpClient, McpClientOwner } from './mcp-client.ts';
import { mcpAuthorizationFailure, mcpStartupFailure, type McpUtilityOwner } from './mcp-failures.ts';
import { purgeCorruptPackageInstall } from './package-install-repair.ts';
import { RemoteMcpClient } from './remote-mcp-client.ts';
import { StdioMcpClient } from './stdio-mcp-client.ts';

type Environment = Readonly<Record<string, string>>;

export interface McpConnectionRequest {
  config: McpUtilityConfig;
  /** From `credentialEnvironment`. */
  environment: Environment;
  credentials: readonly UtilityCredential[];
  /** The OAuth access token. */
  authorization: string | null;
  /** Failures are explained in its name; without one they reach the caller as they are. */
  owner?: McpUtilityOwner;
  context?: { projectId?: string; threadId?: string };
  /** False for a server of a harness's own configuration, which only that harness can sign in to. */
  authorizable?: boolean;
  /** Gives up a server that has not answered yet. */
  signal?: AbortSignal;
}

/** The one way an MCP utility is started, so that its test and a turn never disagree. */
export async function connectMcpServer(request: McpConnectionRequest): Promise<BaseMcpClient> {
  const { config, environment, credentials, authorization, owner, context: { projectId, threadId } = {} } = request;
  const scope = threadId ? 'thread' : projectId ? 'project' : 'app';
  const clientOwner: McpClientOwner = { name: owner?.name, scope, projectId, threadId };
  if (config.transport === 'stdio') {
    if (!config.command) throw new Error('stdio MCP command is not configured');
    const { command, args = [] } = config;
    const variables = serverEnvironment(config, environment);
    return startRepairing(command, () =>
      StdioMcpClient.connect(command, args, variables, clientOwner, request.signal),
    ).catch((error: unknown) => {
      throw owner ? mcpStartupFailure(owner, environment, error) : error;
    });
  }
  if (!config.url) throw new Error('Remote MCP URL is not configured');
  try {
    const headers = resolveMcpHeaders(config, environment, credentials, authorization);
    return await RemoteMcpClient.connect(config.url, headers, clientOwner, request.signal);
  } catch (error) {
    throw owner ? mcpAuthorizationFailure(request, error) : error;
  }
}

async function startRepairing(command: string, start: () => Promise<StdioMcpClient>): Promise<StdioMcpClient> {
  try {
    return await start();
  } catch (error) {
    const removed = await purgeCorruptPackageInstall(error);
    if (removed.length === 0) throw error;
    Logger.info(`Cleared a broken package install for ${command} and retried it:`, removed.join(', '));
    return start();
  }
}

/** A variable that refers to a credential without a value is left out: the server would take the placeholder for a key. */
function serverEnvironment(config: McpUtilityConfig, environment: Environment): Record<string, string> {
  const complete = Object.entries(config.environment ?? {}).filter(([, value]) =>
    environmentReferences(value).every((name) => Object.hasOwn(environment, name)),
  );
  return { ...resolveEnvironmentReferences(Object.fromEntries(complete), environment), ...environment };
}

/** The first credential that no header refers to goes as the bearer token, unless a header has that place. */
export function resolveConfiguredHeaders(
  { headers: configured = {} }: McpUtilityConfig,
  environment: Environment,
  credentials: readonly UtilityCredential[],
): Record<string, string> {
  const headers = resolveEnvironmentReferences(configured, environment);
  if (Object.keys(headers).some(isAuthorization)) return headers;
  const referenced = new Set(Object.values(configured).flatMap(environmentReferences));
  const bearer = credentials
    .map(({ environmentVariable: name }) => (name && !referenced.has(name) ? environment[name] : undefined))
    .find(Boolean);
  return bearer ? { ...headers, Authorization: `Bearer ${bearer}` } : headers;
}

/** A sign-in wins over a configured authorization. */
export function resolveMcpHeaders(
  config: McpUtilityConfig,
  environment: Environment,
  credentials: readonly UtilityCredential[],
  authorization: string | null,
): Record<string, string> {
  const headers = resolveConfiguredHeaders(config, environment, credentials);
  if (!authorization) return headers;
  const others = Object.entries(headers).filter(([name]) => !isAuthorization(name));
  return { ...Object.fromEntries(others), Authorization: `Bearer ${authorization}` };
}

function isAuthorization(header: string): boolean {
  return header.toLowerCase() === 'authorization';
}
