/*
 * Resolves a probe target to one connection request, connects, lists the tools and reports the
 * result as data. A native target is read from its configuration file and gets its variables
 * filled in. A registry target uses its stored credentials and access token. A draft combines the
 * unsaved config with newly typed credentials and those of the utility it is based on. The three
 * meet again in `probeMcpServer`, which turns a failure along the way into an `ok: false` answer.
 */
import { errorText } from '../../lib/error-text.ts';
import type { McpCapabilitySource, McpFileFormat, McpServerDocument } from '../../lib/types/tools/capability.ts';
import type {
  McpProbeResult,
  McpProbeTarget,
  McpUtility,
  McpUtilityConfig,
  UtilityCredential,
} from '../../lib/types/utility.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import type { McpOAuthService } from '../utilities/mcp-oauth/mcp-oauth-service.ts';
import { connectMcpServer, type McpConnectionRequest } from '../utilities/mcp/mcp-connection.ts';
import { explainRemoteFailure, mcpOAuthChallengeHeader } from '../utilities/mcp/mcp-failures.ts';
import { credentialEnvironment } from '../utilities/registry/credential-environment.ts';
import type { UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';

/**
 * Narrowed to the few methods the probe calls, so a test can pass plain objects.
 */
export interface McpProbeDependencies {
  registry: Pick<UtilityRegistryService, 'get'>;
  vault: Pick<SecretsService, 'resolve'>;
  oauth: Pick<McpOAuthService, 'accessToken' | 'noteChallenge'>;
  readNativeServer(source: McpCapabilitySource): Promise<McpServerDocument | null>;
}

/** Starts a server as a turn would, lists its tools and ends it. What goes wrong is the answer. */
export async function probeMcpServer(deps: McpProbeDependencies, target: McpProbeTarget): Promise<McpProbeResult> {
  const started = performance.now();
  // Declared outside the `try` so that the `catch` can tell a failure while preparing the request,
  // where it is still undefined, from one while connecting.
  let request: McpConnectionRequest | undefined;
  try {
    request = await connectionRequest(deps, target);
    const client = await connectMcpServer(request);
    // The client is closed whether or not the listing succeeds; otherwise a failed listing would
    // leave the connection open.
    const tools = await client.listTools().finally(() => client.close());
    const { name: serverName, version: serverVersion } = client.serverInfo;
    return { ok: true, serverName, serverVersion, tools, durationMs: Math.round(performance.now() - started) };
  } catch (failure) {
    const challenge = mcpOAuthChallengeHeader(failure);
    // A challenge is stored under a utility's id for an installed server alone. A draft's config
    // may differ from the saved one, so its challenge shows up just as `needsAuthorization`.
    if (challenge && target.kind === 'registry') await deps.oauth.noteChallenge(target.utilityId, challenge);
    // The detailed explanation needs the request's config and credentials, so a failure before the
    // request existed falls back to the plain error text. Native servers and authorization
    // challenges do as well.
    const error =
      request && !challenge && target.kind !== 'native'
        ? explainRemoteFailure(failure, request.config, request.credentials, request.environment)
        : errorText(failure);
    return { ok: false, error, needsAuthorization: challenge !== null };
  }
}

async function connectionRequest(deps: McpProbeDependencies, target: McpProbeTarget): Promise<McpConnectionRequest> {
  if (target.kind === 'native') {
    const config = await deps.readNativeServer(target.source);
    if (!config) throw new Error(`The server \`${target.source.serverName}\` is no longer in its configuration file`);
    const owner = { name: config.name, credentials: [] };
    const filled = withVariables(config, target.source.format, await buildProcessEnvironmentAsync());
    // The separate `environment` stays empty because a native server's variables are already part
    // of `config`.
    return { config: filled, environment: {}, credentials: [], authorization: null, owner, authorizable: false };
  }
  if (target.kind === 'registry') {
    const utility = await installedServer(deps, target.utilityId);
    return {
      config: utility.config,
      environment: await credentialEnvironment(utility.credentials, (ref) => deps.vault.resolve(ref)),
      credentials: utility.credentials,
      authorization: await deps.oauth.accessToken(utility),
      owner: utility,
    };
  }
  const { config, baseUtilityId } = target;
  // An unknown base id throws here, before any secret is resolved.
  const base = baseUtilityId === undefined ? undefined : await installedServer(deps, baseUtilityId);
  // Blank values are left out, so an untouched field does not hide its stored secret. With A and B
  // stored, A typed as `x` and B left blank, `typed` holds A, `stored` keeps B, and B's value
  // comes from the vault.
  const typed = new Map(
    target.credentials?.flatMap(({ environmentVariable, value }) => (value ? [[environmentVariable, value]] : [])),
  );
  const stored = base?.credentials.filter(({ environmentVariable = '' }) => !typed.has(environmentVariable)) ?? [];
  const credentials = [...stored, ...typed.keys().map(unsavedCredential)];
  // The access token is requested for the base utility but with the draft's config in place of the
  // saved one. Without a base there is none.
  return {
    config,
    environment: {
      ...(await credentialEnvironment(stored, (ref) => deps.vault.resolve(ref))),
      ...Object.fromEntries(typed),
    },
    credentials,
    authorization: base ? await deps.oauth.accessToken({ ...base, config }) : null,
    owner: { name: base?.name ?? 'MCP server', credentials },
  };
}

/** Some harnesses fill in what a configuration takes from the environment. */
const VARIABLES: Partial<Record<McpFileFormat, RegExp>> = {
  claude: /\$\{(\w+)(?::-([^}]*))?\}/g,
  'codex-toml': /\{env:(\w+)\}()/g,
  opencode: /\{env:(\w+)\}()/g,
};

function withVariables(
  config: McpUtilityConfig,
  format: McpFileFormat,
  values: Readonly<Record<string, string>>,
): McpUtilityConfig {
  // A format without a pattern, such as `cline`, gets its config back unchanged.
  const variable = VARIABLES[format];
  if (!variable) return config;
  // The empty group `()` in two of the patterns keeps the callback's arguments aligned, since
  // `replace` would otherwise pass the match offset as `fallback`. It also makes an unset variable
  // become an empty string there. In the `claude` pattern the group is undefined without `:-`, so
  // `${NAME}` stays as written when unset, while `${NAME:-open}` becomes `open`.
  const fill = (text: string): string =>
    text.replace(variable, (whole, name: string, fallback?: string) => values[name] ?? fallback ?? whole);
  const fillAll = (texts: Readonly<Record<string, string>> | undefined) =>
    texts && Object.fromEntries(Object.entries(texts).map(([name, text]) => [name, fill(text)]));
  const { transport, command, args, url, environment, headers } = config;
  return withoutAbsent({
    transport,
    command: command && fill(command),
    args: args?.map(fill),
    url: url && fill(url),
    environment: fillAll(environment),
    headers: fillAll(headers),
  });
}

/**
 * Shared by registry targets and the base of a draft, so both refuse a missing utility and one
 * that is not an MCP server.
 */
async function installedServer({ registry }: McpProbeDependencies, id: string): Promise<McpUtility> {
  const utility = await registry.get(id);
  if (!utility) throw new Error(`Utility not found: ${id}`);
  if (utility.kind !== 'mcp') throw new Error('Only an MCP server can be tested');
  return utility;
}

/**
 * Describes a typed credential in the shape of a stored one. Its value travels in the request's
 * `environment`, not through the vault.
 */
function unsavedCredential(variable: string): UtilityCredential {
  return { id: variable, label: variable, secretRef: '', required: true, environmentVariable: variable };
}
