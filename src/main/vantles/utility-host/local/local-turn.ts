/*
 * Holds the state of one turn: which of its utilities can be answered here, how far each has come,
 * and the connections and search ranking they share. The constructor turns the carried utilities
 * into entries the ranking can read and drops those with neither a server nor docs. The operations
 * then read and change these entries as calls arrive. Before a server's tool runs, review decides
 * whether the app must be asked first.
 */
import { TOOL_REVIEW_ROUTE } from '../../../../lib/gateway/bridge.ts';
import type { ResolvedUtility } from '../../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { VantleUtility } from '../../../../lib/vantles/utility-turn.ts';
import {
  projectTechnologyTerms,
  UtilityRanking,
} from '../../../utilities/utility-orchestration-service/utility-ranking.ts';
import type { McpClient } from '../../../utilities/mcp/mcp-client.ts';
import { askVantleUtilityRelay } from '../relay-call.ts';
import type { VantleUtilityTurnInput } from '../turn-input.ts';
import { LocalMcpClients, type OpenMcpServer } from './local-mcp-clients.ts';

/** A utility that this machine can answer for, and what the turn did with it here. */
export interface LocalUtility {
  readonly utility: VantleUtility;
  readonly resolved: ResolvedUtility;
  /**
   * Set as soon as a description is begun, even if the server then fails; invoking requires it.
   */
  isActive: boolean;
  /** The agent has read what the utility can do. */
  isDescribed: boolean;
  /**
   * Stays true after the first failure, so handing this utility to the app is logged once per
   * turn.
   */
  hasFailed: boolean;
}

/** What one turn has done on this machine. */
export class LocalTurn {
  readonly utilities: ReadonlyMap<string, LocalUtility>;
  readonly clients: LocalMcpClients;
  readonly ranking = new UtilityRanking();
  readonly #turn: VantleUtilityTurnInput;
  #projectTerms: Promise<ReadonlySet<string>> | undefined;

  constructor(turn: VantleUtilityTurnInput, connect: OpenMcpServer) {
    this.#turn = turn;
    // A utility that does not resolve yields an empty list and vanishes here, so a lookup of its
    // id finds nothing and the call is forwarded.
    this.utilities = new Map(
      turn.utilities.flatMap((utility) => {
        const resolved = resolvedUtility(utility);
        return resolved
          ? [[utility.id, { utility, resolved, isActive: false, isDescribed: false, hasFailed: false }]]
          : [];
      }),
    );
    this.clients = new LocalMcpClients(connect);
  }

  get hasRelay(): boolean {
    return this.#turn.relayUrl !== undefined;
  }

  projectTerms(): Promise<ReadonlySet<string>> {
    const { projectPath } = this.#turn;
    // The promise itself is kept, not its result, so searches that overlap share one scan of the
    // project.
    return (this.#projectTerms ??=
      projectPath === undefined ? Promise.resolve(new Set()) : projectTechnologyTerms(projectPath));
  }

  /** The user sits at the app, which asks before a server's tool may change something. */
  async review(client: McpClient, id: string, operation: string, input: UnknownRecord): Promise<void> {
    if (!this.#turn.reviewsTools) return;
    // A failed listing counts as no hints, which leads to asking the app rather than to skipping
    // the question.
    const tools = await client.listTools().catch(() => []);
    const hints = tools.find(({ name }) => name === operation)?.annotations;
    if (hints?.readOnlyHint) return;
    // A rejection here reaches the invoking call before the tool is called, so the tool does not
    // run. Without a relay this always rejects.
    await askVantleUtilityRelay(this.#turn, TOOL_REVIEW_ROUTE, { utility_id: id, operation, input, hints });
  }
}

/** As the app's own search ranks it; undefined for what only the app can carry out. */
function resolvedUtility({ id, name, description, docs, server }: VantleUtility): ResolvedUtility | undefined {
  const common = {
    id,
    name,
    description,
    enabled: true,
    activation: 'on_demand',
    scope: { level: 'global' },
    credentials: [],
    harnessBindings: [],
    appOwned: false,
    createdAt: 0,
    updatedAt: 0,
  } as const;
  // A server takes precedence: a utility with both server and docs is ranked as mcp.
  if (server) {
    // The server's env and headers are left out of the ranked entry; connecting uses the original
    // server instead.
    const { transport, command, args, url } = server;
    return {
      utility: {
        ...common,
        credentials: [],
        harnessBindings: [],
        kind: 'mcp',
        config: { transport, command, args, url },
      },
      binding: { harnessId: '*', strategy: 'mcp' },
    };
  }
  // Empty docs still make a skill; only undefined drops the utility.
  if (docs === undefined) return undefined;
  return {
    utility: { ...common, credentials: [], harnessBindings: [], kind: 'skill', config: { instructions: docs } },
    binding: { harnessId: '*', strategy: 'skill' },
  };
}
