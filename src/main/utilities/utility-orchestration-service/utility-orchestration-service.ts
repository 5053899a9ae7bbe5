import { randomBytes, randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { APP_CUA_DRIVER_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { ACTION_SUMMARY_FIELD } from '../../../lib/conversation/tool-call-labels.ts';
import {
  BRIDGE_TIMEOUT_VARIABLE,
  BRIDGE_TOKEN_VARIABLE,
  BRIDGE_URL_VARIABLE,
  GATEWAY_TRANSPORT_NAME,
  SESSION_ENVIRONMENT_ROUTE,
  TOOL_LIST_ROUTE,
  TOOL_REVIEW_ROUTE,
} from '../../../lib/gateway/bridge.ts';
import { errorText } from '../../../lib/error-text.ts';
import { GATEWAY_TOOLS, initialGatewayTools, isGatewayToolGranted } from '../../../lib/gateway/gateway-tools.ts';
import type { GatewayToolDefinition } from '../../../lib/gateway/tool-definition.ts';
import type { ResolvedUtility, Utility, UtilityGatewayEndpoint } from '../../../lib/types/utility.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { Logger, type Log } from '../../base/logger.ts';
import { entryUrl } from '../../entry-url.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { noticeOnce } from '../../storage/unheard-notices.ts';
import type { UtilityRegistryService } from '../registry/utility-registry-service.ts';
import { byId, type ComputerUseSource, EligibleUtilities, releaseUtility, renewUtility } from './eligible-utilities.ts';
import { type Audit, createAudit } from './gateway-audit.ts';
import { NOT_GRANTED } from './gateway-capability.ts';
import type { GatewayExecutors, UtilityExecutor } from './gateway-executors.ts';
import { gatewayInstructions } from './gateway-instructions.ts';
import { GatewayListener } from './gateway-listener.ts';
import { asToolResult, budgetGatewayOutput, WHOLE_ANSWERS } from './gateway-output.ts';
import { ThreadBanks } from './thread-bank.ts';
import { createToolHandlers, type ToolHandler } from './tool-handlers.ts';
import { type McpConnectionServices, TurnMcpClients } from './turn-mcp-clients.ts';
import { turnContextOf, type UtilityTurnRequest, type UtilityTurnState } from './turn-state.ts';
import { UtilityActivation } from './utility-activation.ts';
import { UtilityInvocation } from './utility-invocation.ts';
import { type ManagementServices, UtilityManagement } from './utility-management.ts';
import { UtilityRanking } from './utility-ranking.ts';
import { searchTurnUtilities } from './utility-search.ts';
import { describeVantleTurn } from './vantle-utilities.ts';

/** A call may wait on a card, whose countdown stands still while the user is at work. */
const CALL_TIMEOUT_MS = 24 * 3_600_000;
const TURN_ENDED = 'This turn is no longer active';
const NOT_BEGUN = 'This turn has not begun';
const TOOLS_BY_ROUTE = new Map(GATEWAY_TOOLS.map((tool) => [tool.route, tool]));

export interface GatewayOptions extends Pick<McpConnectionServices, 'vault' | 'oauth'> {
  storage: Pick<StorageEngine, 'readRaw' | 'writeRaw' | 'removeRaw' | 'appendRaw'>;
  registry: UtilityRegistryService;
  afterInstall: ManagementServices['afterInstall'];
  log?: Log;
}

/** What registering a turn gives the chat engine. */
export interface GatewayTurnHandle {
  id: string;
  managementEnabled: boolean;
  /** For a harness that reaches the gateway as an MCP server, through `server`. */
  instructions: string;
  server: ResolvedUtility;
  /** For a harness that posts its calls itself, to `directEndpoint`. */
  directInstructions: string;
  directEndpoint: UtilityGatewayEndpoint;
  /** What a harness must be told at its launch. */
  launchUtilities: ResolvedUtility[];
  /** Safe to call more than once. */
  cleanup(): Promise<void>;
}

interface Turn {
  state: UtilityTurnState;
  token: string;
  ending: AbortController;
}

/** Serves the tools of every running turn. A request names its turn by the token alone, and reaches nothing else. */
export class UtilityOrchestrationService {
  readonly #turns = new Map<string, Turn>();
  readonly #turnIdsByToken = new Map<string, string>();
  readonly #executors: Partial<GatewayExecutors> = {};
  readonly #connections: McpConnectionServices;
  readonly #eligibility: EligibleUtilities;
  readonly #banks: ThreadBanks;
  readonly #handlers: ReadonlyMap<string, ToolHandler>;
  readonly #invocation: UtilityInvocation;
  readonly #listener: GatewayListener;
  readonly #audit: Audit;
  readonly #log: Log;

  constructor({ storage, registry, vault, oauth, afterInstall, log = Logger }: GatewayOptions) {
    const audit = createAudit(storage);
    const eligibility = new EligibleUtilities(registry);
    const ranking = new UtilityRanking();
    this.#log = log;
    this.#audit = audit;
    this.#eligibility = eligibility;
    this.#banks = new ThreadBanks(storage, log);
    this.#connections = { registry, vault, oauth, executors: this.#executors, log };
    this.#invocation = new UtilityInvocation(eligibility, (...call) => this.#runTool(...call), audit, this.#executors);
    this.#handlers = createToolHandlers({
      executors: this.#executors,
      search: async (turn, input) => {
        await eligibility.refreshEligible(turn);
        return searchTurnUtilities(turn, input, ranking, audit);
      },
      activation: new UtilityActivation(eligibility, this.#banks, audit),
      invocation: this.#invocation,
      management: new UtilityManagement({ registry, afterInstall, log }, eligibility, audit),
      assertInstalled: async (id) => {
        if (id && !(await registry.get(id)))
          throw new Error(`No utility has the id "${id}". Take it from a search result or from the installation.`);
      },
      credentialsChanged: (...change) => this.#reconnect(...change),
    });
    this.#listener = new GatewayListener({
      turnIdForToken: (token) => this.#turnIdsByToken.get(token),
      hasRoute: (route) =>
        TOOLS_BY_ROUTE.has(route) || route === SESSION_ENVIRONMENT_ROUTE || route === TOOL_LIST_ROUTE,
      callRouteForTurn: (...call) => this.callRouteForTurn(...call),
    });
  }

  /** Turns that start from now on are offered the tools of the slot. */
  setExecutor<Slot extends keyof GatewayExecutors>(slot: Slot, executor: GatewayExecutors[Slot] | undefined): void {
    this.#executors[slot] = executor;
  }

  /** For one of the app's own utilities, by its id, or for every utility of a kind. */
  serveUtility(idOrKind: string, executor: UtilityExecutor | undefined): void {
    this.#eligibility.serve(idOrKind, executor);
  }

  /** Computer use is no entry of the registry: its switch and its driver are looked at for each turn. */
  serveComputerUse(source: ComputerUseSource, executor: UtilityExecutor): void {
    this.#eligibility.computerUse = source;
    this.#eligibility.serve(APP_CUA_DRIVER_UTILITY_ID, executor);
  }

  serves(utility: Utility): boolean {
    return this.#eligibility.serves(utility);
  }

  /** The tools of the catalog that something carries out. */
  servedTools(): GatewayToolDefinition[] {
    return GATEWAY_TOOLS.filter(({ name }) => {
      const handler = this.#handlers.get(name);
      return handler && (!handler.slot || this.#executors[handler.slot]);
    });
  }

  async startTurn(request: UtilityTurnRequest): Promise<GatewayTurnHandle> {
    const [url, eligible, bank] = await Promise.all([
      this.#listener.ensureGatewayServer(),
      this.#eligibility.resolveEligibleUtilities(request).catch((error: unknown) => {
        // A registry that cannot be read costs the turn its utilities, not its life.
        this.#log.error('A turn starts without utilities:', error);
        noticeOnce({
          id: 'utilities:unread',
          type: 'error',
          message: `Your agents work without your utilities: ${errorText(error)}`,
        });
        return [...(request.turnUtilities ?? [])];
      }),
      this.#banks.loadThreadBank(request.threadId),
    ]);
    const { projectId, threadId, projectPath, sessionId, harnessId, withheldTools } = request;
    const hasOnDemand = eligible.some(({ utility }) => isReachedByTools(utility));
    const ending = new AbortController();
    const state: UtilityTurnState = {
      id: randomUUID(),
      request,
      grantedTools: this.servedTools().filter(
        ({ name }) => !withheldTools?.has(name) && isGatewayToolGranted(name, request, hasOnDemand),
      ),
      eligible: byId(eligible),
      eligibilityRefreshedAt: Date.now(),
      activated: new Map(),
      bank: new Map(bank.map((entry) => [entry.id, entry])),
      clients: new TurnMcpClients({ projectId, threadId, projectPath, sessionId, harnessId }, this.#connections),
      searched: false,
      managedUtilities: [],
      attributionSequence: 0,
      ended: ending.signal,
    };
    const ahead = [...this.#turns.values()].find(
      (turn) => turn.state.request.isAhead && turn.state.request.sessionId === sessionId,
    );
    // Who waits for this turn was told of its tools under this token, and must learn of any others.
    const isAsTold = ahead && isDeepStrictEqual(ahead.state.grantedTools, state.grantedTools);
    const token = isAsTold ? ahead.token : randomBytes(32).toString('base64url');
    const handle: GatewayTurnHandle = {
      id: state.id,
      managementEnabled: request.allowManagement === true,
      instructions: gatewayInstructions(state, 'server'),
      server: gatewayUtility(request, url, token),
      directInstructions: gatewayInstructions(state, 'direct'),
      directEndpoint: { url, token, toolNames: state.grantedTools.map(({ name }) => name), timeoutMs: CALL_TIMEOUT_MS },
      launchUtilities: eligible.filter(({ utility }) => utility.kind === 'provider' && utility.activation === 'always'),
      cleanup: () => this.#cleanupTurn(state.id),
    };
    this.#turns.set(state.id, { state, token, ending });
    this.#turnIdsByToken.set(token, state.id);
    if (ahead) await this.#cleanupTurn(ahead.state.id);
    return handle;
  }

  /** The one meaning of a route, however the call arrived. */
  async callRouteForTurn(turnId: string, route: string, input: unknown): Promise<unknown> {
    const value = await this.answerWhole(turnId, route, input);
    const turn = this.#turns.get(turnId)?.state;
    if (!turn || !TOOLS_BY_ROUTE.has(route) || WHOLE_ANSWERS.has(route)) return value;
    return budgetGatewayOutput(value, turn.request.projectPath, this.#log, (measurement) => {
      const details = { ...measurement, route, stage: 'gateway_text_preview', nativeModelInputCharacters: null };
      this.#audit(turn, 'gateway.output_budgeted', details).catch((error: unknown) =>
        this.#log.error('Could not record gateway output measurement:', error),
      );
    });
  }

  /** For an agent on another machine, which shortens long texts itself: their files belong to the project there. */
  async answerWhole(turnId: string, route: string, input: unknown): Promise<unknown> {
    const turn = this.#turns.get(turnId)?.state;
    if (!turn) throw new Error(TURN_ENDED);
    if (route === TOOL_LIST_ROUTE) return { tools: initialGatewayTools(turn.grantedTools) };
    if (turn.request.isAhead) throw new Error(NOT_BEGUN);
    if (route === SESSION_ENVIRONMENT_ROUTE)
      return { environment: (await this.#executors.sessionEnvironment?.(turnContextOf(turn))) ?? {} };
    if (route === TOOL_REVIEW_ROUTE) return this.#invocation.reviewElsewhere(turn, assertRecord(input, 'The call'));
    const tool = TOOLS_BY_ROUTE.get(route);
    if (!tool) throw new Error(`The gateway has no route ${route}`);
    // What the call is for stands in the conversation, and is none of the tool's business.
    const { [ACTION_SUMMARY_FIELD]: _summary, ...values } = isRecord(input) ? input : {};
    const value = await this.#runTool(turn, tool.name, values);
    return WHOLE_ANSWERS.has(route) ? value : asToolResult(value);
  }

  /** The turn that a token names, as the utility host of another machine is told of it. */
  async describeRemoteTurn(token: string): Promise<VantleUtilityTurn> {
    const turn = this.#turns.get(this.#turnIdsByToken.get(token) ?? '')?.state;
    if (!turn) throw new Error(TURN_ENDED);
    const { vault, oauth } = this.#connections;
    const isServedByApp = (utility: Utility) => this.#eligibility.executorOf(turn.request, utility) !== undefined;
    return describeVantleTurn(turn, token, { vault, oauth, log: this.#log, isServedByApp });
  }

  /** Without it a utility that was switched off would stay callable in the turns that had activated it. */
  async applyRegistryChange(utilityId: string): Promise<void> {
    await Promise.all(
      this.#states().map(async (turn) => {
        const wasReachable = turn.eligible.delete(utilityId);
        // Begun at once, so that a read from before the change is overruled.
        const refreshed = this.#eligibility
          .refreshEligible(turn, { force: true })
          .then(async () => {
            const reason = await this.#eligibility.unreachableUtilityReason(utilityId);
            if (reason && !turn.eligible.has(utilityId)) turn.clients.stopConnecting(utilityId, reason);
          })
          .catch((error: unknown) =>
            this.#log.dev('Eligible utilities could not be re-read after a registry change:', error),
          );
        await refreshed;
        await (turn.eligible.has(utilityId) ? renewUtility(turn, utilityId) : releaseUtility(turn, utilityId));
        if (wasReachable) await this.#audit(turn, 'utility.registry_changed', { utilityId });
      }),
    );
  }

  hasSearched(gatewayId: string): boolean {
    return this.#turns.get(gatewayId)?.state.searched ?? false;
  }

  hasActivatedOnDemand(gatewayId: string): boolean {
    const activated = this.#turns.get(gatewayId)?.state.activated.values() ?? [];
    return [...activated].some(({ utility }) => utility.activation === 'on_demand');
  }

  managedUtilities(gatewayId: string): Utility[] {
    return structuredClone(this.#turns.get(gatewayId)?.state.managedUtilities ?? []);
  }

  /** For a thread that was deleted. */
  forgetThread(threadId: string): Promise<void> {
    return this.#banks.removeThreadBank(threadId);
  }

  async dispose(): Promise<void> {
    await Promise.allSettled([...this.#turns.keys()].map((id) => this.#cleanupTurn(id)));
    await this.#listener.closeGatewayServer();
  }

  async #runTool(turn: UtilityTurnState, name: string, input: UnknownRecord): Promise<unknown> {
    turn.ended.throwIfAborted();
    const handler = this.#handlers.get(name);
    if (!handler || !turn.grantedTools.some((tool) => tool.name === name)) throw new Error(NOT_GRANTED);
    return handler.run(turn, input);
  }

  /** A connection that began with the old credential must not outlive the change. */
  async #reconnect(asking: UtilityTurnState, utilityIds: readonly string[]): Promise<void> {
    const renew = async (turn: UtilityTurnState, held: readonly string[]) => {
      for (const id of held) {
        await turn.clients.settled(id);
        await renewUtility(turn, id);
      }
      await this.#eligibility.refreshEligible(turn, { force: true });
    };
    await Promise.all(
      this.#states().map(async (turn) => {
        const held = utilityIds.filter((id) => turn.eligible.has(id));
        if (held.length === 0) return;
        // What another thread just connects to may wait on a card for its sign-in.
        const isWaitedFor = turn === asking || !held.some((id) => turn.clients.isConnecting(id));
        const renewed = renew(turn, held);
        if (isWaitedFor) await renewed;
        else
          renewed.catch((error: unknown) =>
            this.#log.error('Utilities could not be re-read after a new secret:', error),
          );
      }),
    );
  }

  async #cleanupTurn(id: string): Promise<void> {
    const turn = this.#turns.get(id);
    if (!turn) return;
    // Before anything is waited for: a turn that ends takes no new call.
    this.#turns.delete(id);
    if (this.#turnIdsByToken.get(turn.token) === id) this.#turnIdsByToken.delete(turn.token);
    turn.ending.abort(new Error(TURN_ENDED));
    await turn.state.clients.close();
    if (turn.state.request.isAhead) return;
    await this.#audit(turn.state, 'turn.cleaned', { activatedUtilityIds: [...turn.state.activated.keys()] });
  }

  #states(): UtilityTurnState[] {
    return Array.from(this.#turns.values(), ({ state }) => state);
  }
}

/** Of those that are always on, a skill goes into the prompt and a provider into the launch. */
function isReachedByTools({ activation, kind }: Utility): boolean {
  return activation === 'on_demand' || (kind !== 'skill' && kind !== 'provider');
}

/** The gateway as a harness's configuration has it. */
function gatewayUtility(
  { projectId, threadId, harnessId }: UtilityTurnRequest,
  url: string,
  token: string,
): ResolvedUtility {
  const binding = { harnessId, strategy: 'mcp', transportName: GATEWAY_TRANSPORT_NAME } as const;
  const now = Date.now();
  return {
    binding,
    utility: {
      id: `tdl:utility-gateway:${threadId}`,
      kind: 'mcp',
      name: `${APP_NAME} utilities`,
      description: 'Search, activate, and invoke scoped app-owned utilities on demand.',
      enabled: true,
      activation: 'always',
      scope: { level: 'thread', projectId, threadId },
      credentials: [],
      harnessBindings: [binding],
      appOwned: false,
      createdAt: now,
      updatedAt: now,
      config: {
        transport: 'stdio',
        command: process.execPath,
        args: [fileURLToPath(entryUrl('./utilities/utility-orchestration-service/gateway-script.ts'))],
        environment: {
          [BRIDGE_URL_VARIABLE]: url,
          [BRIDGE_TOKEN_VARIABLE]: token,
          [BRIDGE_TIMEOUT_VARIABLE]: String(CALL_TIMEOUT_MS),
        },
      },
    },
  };
}
