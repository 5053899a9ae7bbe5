import { APP_SLUG } from '../../../lib/brand.ts';
import { SESSION_ENVIRONMENT_ROUTE, TOOL_LIST_ROUTE } from '../../../lib/gateway/bridge.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { McpUtility, ResolvedUtility, Utility } from '../../../lib/types/utility.ts';
import { environmentReferences, resolveEnvironmentReferences } from '../../../lib/utilities/utility-secrets.ts';
import type { VantleMcpServer, VantleUtility, VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { resolveMcpHeaders } from '../mcp/mcp-connection.ts';
import { credentialEnvironment } from '../registry/credential-environment.ts';
import type { McpConnectionServices } from './turn-mcp-clients.ts';
import type { UtilityTurnState } from './turn-state.ts';

interface Services extends Pick<McpConnectionServices, 'vault' | 'oauth' | 'log'> {
  /** Whether code of the app carries out the utility's operations, as it does for some skills, too. */
  isServedByApp(utility: Utility): boolean;
}

/** A machine refuses a whole turn for any other name. */
const VARIABLE = /^[A-Za-z_][A-Za-z0-9_]*$/;

type TurnUtilities = Readonly<Record<'eligible' | 'activated', ReadonlyMap<string, ResolvedUtility>>>;

/** The turn as the utility host of another machine is told of it, with the credentials of its servers. */
export async function describeVantleTurn(
  turn: UtilityTurnState,
  token: string,
  services: Services,
): Promise<VantleUtilityTurn> {
  return {
    turnId: turn.id,
    token,
    grants: [TOOL_LIST_ROUTE, SESSION_ENVIRONMENT_ROUTE, ...turn.grantedTools.map(({ route }) => route)],
    utilities: await snapshotVantleUtilities(turn, services),
    client: APP_SLUG,
    threadId: turn.request.threadId,
    projectPath: turn.request.projectPath,
    reviewsTools: !isUnrestrictedLevel(turn.request.permissionLevel),
  };
}

/** What another machine can do for the turn by itself. It sends the calls for all else back to the app. */
export async function snapshotVantleUtilities(
  { eligible, activated }: TurnUtilities,
  services: Services,
): Promise<VantleUtility[]> {
  const utilities = new Map([...eligible, ...activated]);
  const described = await Promise.all(
    Array.from(utilities.values(), async ({ utility }) =>
      describe(utility, services).catch((error: unknown) => {
        // The app takes the calls for it, and says what is missing.
        services.log.error(`\`${utility.name}\` is not offered to another machine:`, error);
        return undefined;
      }),
    ),
  );
  return described.filter((utility) => utility !== undefined);
}

async function describe(utility: Utility, services: Services): Promise<VantleUtility | undefined> {
  const { id, kind, name, description } = utility;
  if (services.isServedByApp(utility)) return undefined;
  if (utility.kind === 'skill') return { id, kind, name, description, docs: utility.config.instructions };
  const server = utility.kind === 'mcp' ? await mcpServer(utility, services) : undefined;
  return server && { id, kind, name, description, server };
}

async function mcpServer(utility: McpUtility, { vault, oauth }: Services): Promise<VantleMcpServer | undefined> {
  const { id: utilityId, name, config, credentials } = utility;
  const { transport, command, args, url } = config;
  if (transport === 'stdio' ? !command : !url) return undefined;
  const environment = await credentialEnvironment(credentials, (ref) => vault.resolve(ref));
  if (transport !== 'stdio') {
    const authorization = await oauth.accessToken(utility);
    const headers = resolveMcpHeaders(config, environment, credentials, authorization);
    return { utilityId, name, transport, url, ...(Object.keys(headers).length > 0 && { headers }) };
  }
  // As for a server that the app starts: a variable without its credential is left out.
  const complete = Object.entries(config.environment ?? {}).filter(([, value]) =>
    environmentReferences(value).every((variable) => Object.hasOwn(environment, variable)),
  );
  const env = { ...resolveEnvironmentReferences(Object.fromEntries(complete), environment), ...environment };
  const unusual = Object.keys(env).find((variable) => !VARIABLE.test(variable));
  if (unusual !== undefined) throw new Error(`The variable "${unusual}" cannot be set on another machine`);
  return { utilityId, name, transport, command, ...(args && { args }), env };
}
