import type { ResolvedUtility } from '../../../../lib/types/utility.ts';
import type { VantleUtility } from '../../../../lib/vantles/utility-turn.ts';
import {
  projectTechnologyTerms,
  UtilityRanking,
} from '../../../utilities/utility-orchestration-service/utility-ranking.ts';
import type { VantleUtilityTurnInput } from '../turn-input.ts';
import { LocalMcpClients, type OpenMcpServer } from './local-mcp-clients.ts';

/** A utility that this machine can answer for, and what the turn did with it here. */
export interface LocalUtility {
  readonly utility: VantleUtility;
  readonly resolved: ResolvedUtility;
  isActive: boolean;
  /** The agent has read what the utility can do. */
  isDescribed: boolean;
  hasFailed: boolean;
}

/** What one turn has done on this machine. */
export class LocalTurn {
  readonly utilities: ReadonlyMap<string, LocalUtility>;
  readonly clients: LocalMcpClients;
  readonly ranking = new UtilityRanking();
  readonly hasRelay: boolean;
  readonly #projectPath: string | undefined;
  #projectTerms: Promise<ReadonlySet<string>> | undefined;

  constructor({ utilities, relayUrl, projectPath }: VantleUtilityTurnInput, connect: OpenMcpServer) {
    this.utilities = new Map(
      utilities.flatMap((utility) => {
        const resolved = resolvedUtility(utility);
        return resolved
          ? [[utility.id, { utility, resolved, isActive: false, isDescribed: false, hasFailed: false }]]
          : [];
      }),
    );
    this.clients = new LocalMcpClients(connect);
    this.hasRelay = relayUrl !== undefined;
    this.#projectPath = projectPath;
  }

  projectTerms(): Promise<ReadonlySet<string>> {
    return (this.#projectTerms ??=
      this.#projectPath === undefined ? Promise.resolve(new Set()) : projectTechnologyTerms(this.#projectPath));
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
  if (server) {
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
  if (docs === undefined) return undefined;
  return {
    utility: { ...common, credentials: [], harnessBindings: [], kind: 'skill', config: { instructions: docs } },
    binding: { harnessId: '*', strategy: 'skill' },
  };
}
