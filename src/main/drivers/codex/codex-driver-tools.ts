/*
 * Connects Codex with the app's gateway tools and with the user's own tool servers. The endpoint
 * published for a session decides which gateway tools are listed and which calls go through, and
 * is read anew at each call. Gateway answers, as well as failures, are turned into the one output
 * shape that Codex gets. Before a turn, the session's command variables and tool servers are
 * worked out and left in the driver's maps under the session id.
 */
import { withoutSecretValues } from '../../../lib/gateway/bridge.ts';
import { GATEWAY_TOOLS, initialGatewayTools } from '../../../lib/gateway/gateway-tools.ts';
import type { GatewayToolDefinition } from '../../../lib/gateway/tool-definition.ts';
import type {
  UtilityGatewayEndpoint,
  UtilityRuntimeOverlay,
  UtilityRuntimeRequest,
} from '../../../lib/types/utility.ts';
import { freeUtilityKey, utilityKey } from '../../../lib/utilities/utility-key.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { LastingCommandVariables } from '../command-variables.ts';
import { callGateway, GATEWAY_CALL_FAILED } from '../gateway-call.ts';
import type { ActiveAppServerTurn } from './codex-app-server.ts';
import type { CodexDriver } from './codex-driver.ts';

/** They wait for the user, who may answer long after the turn. */
export const USER_FACING_TOOLS: ReadonlySet<string> = new Set(['tdl_ask_secret', 'tdl_util_suggest']);

/** One tool server as Codex's configuration has it. */
export type CodexToolServer = { command: string; args?: string[]; env?: Record<string, string> } | { url: string };

/**
 * Failures take this shape too, with success false and the reason as text.
 */
export interface CodexToolOutput {
  success: boolean;
  contentItems: ({ type: 'inputText'; text: string } | { type: 'inputImage'; imageUrl: string })[];
}

/** The app's own tools and the user's tool servers. */
export class CodexDriverTools {
  readonly #driver: CodexDriver;

  constructor(driver: CodexDriver) {
    this.#driver = driver;
  }

  /**
   * Null withdraws the gateway: from then on listedTools gives nothing and callUtilityTool
   * refuses.
   */
  async publishUtilityGatewayEndpoint(
    _projectPath: string,
    sessionId: string,
    endpoint: UtilityGatewayEndpoint | null,
  ): Promise<void> {
    if (endpoint) this.#driver.utilityEndpoints.set(sessionId, endpoint);
    else this.#driver.utilityEndpoints.delete(sessionId);
  }

  /** What a conversation that starts now is told of; none for one without the gateway. */
  listedTools(sessionId: string): GatewayToolDefinition[] {
    // An endpoint without toolNames grants every gateway tool, while an empty list grants none.
    const endpoint = this.#driver.utilityEndpoints.get(sessionId);
    return endpoint
      ? initialGatewayTools(GATEWAY_TOOLS.filter(({ name }) => endpoint.toolNames?.includes(name) ?? true))
      : [];
  }

  /** Never fails: the model reads what went wrong. */
  async callUtilityTool(active: ActiveAppServerTurn, params: UnknownRecord): Promise<CodexToolOutput> {
    try {
      const tool = GATEWAY_TOOLS.find(({ name }) => name === params['tool']);
      const endpoint = this.#driver.utilityEndpoints.get(active.session.id);
      // Checked again at call time, since the turn may have finished or the endpoint changed after
      // the tools were listed.
      const isGranted = tool && endpoint && !active.finished && (endpoint.toolNames?.includes(tool.name) ?? true);
      if (!isGranted) throw new Error('The utility tool is not active for this turn');
      const input = withoutSecretValues(tool.name, recordOf(params, 'arguments') ?? {});
      return toolOutput(await callGateway(endpoint, tool.route, input));
    } catch (error) {
      // Something thrown that is no Error, or an Error with an empty message, gets the general
      // text, so the model never reads a blank reason.
      return {
        success: false,
        contentItems: [{ type: 'inputText', text: (error instanceof Error && error.message) || GATEWAY_CALL_FAILED }],
      };
    }
  }

  /**
   * Fills two driver maps for the session, the command variables and the tool servers, replacing
   * what an earlier call left. The returned overlay only tells whether there are servers: an empty
   * object without any, otherwise one with an empty argument list.
   */
  async prepareUtilityRuntime({
    sessionId,
    resolvedUtilities,
    commandEnvironment,
    secretsScript,
  }: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay> {
    // Codex takes new variables only with a conversation that it loads anew, so a script brings what comes later.
    const shells = new LastingCommandVariables(this.#driver.base.storage, sessionId);
    await shells.set(secretsScript === undefined ? {} : { secretsScript });
    // On equal names the variables of the request win over the lasting ones.
    this.#driver.commandEnvironments.set(sessionId, { ...shells.environment, ...commandEnvironment });
    const servers = new Map<string, CodexToolServer>();
    for (const { utility, binding } of resolvedUtilities) {
      if (utility.kind !== 'mcp') continue;
      const { transport, command, args, environment, url } = utility.config;
      // The servers gathered so far are passed along so that a new key can avoid theirs. Two equal
      // keys would make the later server replace the earlier one.
      const key = freeUtilityKey(utilityKey(binding.transportName ?? utility.name), servers, '_');
      if (transport === 'stdio') {
        // Throwing here leaves the session's entry in utilityServers as it was, because that map
        // is written only after the loop.
        if (!command) throw new TypeError(`Codex MCP utility "${utility.name}" requires a command`);
        // An empty environment or argument list is left out of the entry altogether, not written
        // as an empty value.
        const hasEnvironment = environment && Object.keys(environment).length > 0;
        servers.set(key, {
          command,
          ...(args?.length && { args: [...args] }),
          ...(hasEnvironment && { env: { ...environment } }),
        });
      } else {
        // Every transport other than stdio is reached by its URL.
        if (!url) throw new TypeError(`Codex MCP utility "${utility.name}" requires a URL`);
        servers.set(key, { url });
      }
    }
    this.#driver.utilityServers.set(sessionId, Object.fromEntries(servers));
    // The conversation is told of them, and only while the turn has a runtime. On a command line everybody could read
    // their variables.
    return servers.size === 0 ? {} : { args: [] };
  }
}

/**
 * An answer without a content list is handed on whole as JSON text, so the model still sees it.
 */
function toolOutput(body: unknown): CodexToolOutput {
  const answer = isRecord(body) ? body : {};
  const content = listOf(answer, 'content');
  // Only a literal true marks a failure. A missing isError counts as success.
  return {
    success: answer['isError'] !== true,
    contentItems: content ? content.map(contentItem) : [{ type: 'inputText', text: JSON.stringify(body) }],
  };
}

/**
 * An image without data falls through to the text branch, and an entry without text is shown as
 * its JSON.
 */
function contentItem(entry: unknown): CodexToolOutput['contentItems'][number] {
  const item = isRecord(entry) ? entry : {};
  const data = textOf(item, 'data');
  if (item['type'] === 'image' && data !== undefined) {
    // Data "AAAA" without a mimeType becomes "data:image/png;base64,AAAA".
    return { type: 'inputImage', imageUrl: `data:${textOf(item, 'mimeType') ?? 'image/png'};base64,${data}` };
  }
  return { type: 'inputText', text: textOf(item, 'text') ?? JSON.stringify(entry) };
}
