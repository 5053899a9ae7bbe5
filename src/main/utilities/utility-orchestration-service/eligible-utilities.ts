import {
  APP_ARTIFACT_UTILITY_ID,
  APP_BROWSER_UTILITY_ID,
  APP_CITE_UTILITY_ID,
  APP_CUA_DRIVER_UTILITY_ID,
  APP_DESIGN_UTILITY_ID,
  APP_FOLLOW_UP_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
  APP_VIDEO_UTILITY_ID,
} from '../../../lib/utilities/app-utility-ids.ts';
import type { ResolvedUtility, Utility } from '../../../lib/types/utility.ts';
import type { UtilityRegistryService } from '../registry/utility-registry-service.ts';
import type { UtilityExecutor } from './gateway-executors.ts';
import type { UtilityTurnRequest, UtilityTurnState } from './turn-state.ts';

/** A chatty agent may search several times a second. */
const REFRESH_INTERVAL_MS = 1_000;

/** The ids and kinds whose operations the gateway cannot carry out by itself. */
const NEED_AN_EXECUTOR: ReadonlySet<string> = new Set([
  APP_ARTIFACT_UTILITY_ID,
  APP_BROWSER_UTILITY_ID,
  APP_CITE_UTILITY_ID,
  APP_CUA_DRIVER_UTILITY_ID,
  APP_DESIGN_UTILITY_ID,
  APP_FOLLOW_UP_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
  APP_VIDEO_UTILITY_ID,
  'web_search',
  'web_fetch',
  'image_descriptor',
]);

type Registry = Pick<UtilityRegistryService, 'resolve' | 'get'>;

/** The computer-use driver as a turn may start it, or null while it is switched off or not ready. */
export type ComputerUseSource = (
  turn: Pick<UtilityTurnRequest, 'harnessId' | 'permissionLevel'>,
) => Promise<ResolvedUtility | null>;

/** What a turn may search for, activate and invoke, kept in step with the registry while it runs. */
export class EligibleUtilities {
  readonly #registry: Registry;
  readonly #executors = new Map<string, UtilityExecutor>();
  computerUse: ComputerUseSource | undefined;
  readonly #latestRefresh = new WeakMap<UtilityTurnState, Promise<ResolvedUtility[]>>();

  constructor(registry: Registry) {
    this.#registry = registry;
  }

  serve(idOrKind: string, executor: UtilityExecutor | undefined): void {
    if (executor) this.#executors.set(idOrKind, executor);
    else this.#executors.delete(idOrKind);
  }

  /** False for one whose operations nothing carries out yet. */
  serves({ id, kind }: Utility): boolean {
    return (
      !(NEED_AN_EXECUTOR.has(id) || NEED_AN_EXECUTOR.has(kind)) || this.#executors.has(id) || this.#executors.has(kind)
    );
  }

  executorOf(request: UtilityTurnRequest, { id, kind }: Utility): UtilityExecutor | undefined {
    const own = request.turnUtilities?.find(({ utility }) => utility.id === id);
    return own?.executor ?? this.#executors.get(id) ?? this.#executors.get(kind);
  }

  /** The narrowest scope first, the turn's own last. */
  async resolveEligibleUtilities(request: UtilityTurnRequest): Promise<ResolvedUtility[]> {
    const { harnessId, projectId, threadId, nativeCapabilities, turnUtilities = [] } = request;
    const [registered, seesImages, computerUse] = await Promise.all([
      this.#registry.resolve({ harnessId, projectId, threadId, nativeCapabilities, includeOnDemand: true }),
      request.resolveExecutingModelVisionCapable(),
      this.computerUse?.(request),
    ]);
    const isOffered = ({ utility }: ResolvedUtility): boolean => {
      const { id, kind } = utility;
      if (turnUtilities.some((own) => own.utility.id === id)) return false;
      if (kind === 'image_descriptor' && seesImages) return false;
      if (id === APP_CUA_DRIVER_UTILITY_ID && nativeCapabilities.includes('computer_use')) return false;
      return this.serves(utility);
    };
    return [...registered, ...(computerUse ? [computerUse] : [])].filter(isOffered).concat(turnUtilities);
  }

  async refreshEligible(turn: UtilityTurnState, { force = false } = {}): Promise<void> {
    if (!force && Date.now() - turn.eligibilityRefreshedAt < REFRESH_INTERVAL_MS) return;
    turn.eligibilityRefreshedAt = Date.now();
    let reading = this.resolveEligibleUtilities(turn.request);
    this.#latestRefresh.set(turn, reading);
    let fresh = await reading;
    // An older, slower read would bring back a utility that was switched off since.
    while (reading !== this.#latestRefresh.get(turn))
      fresh = await (reading = this.#latestRefresh.get(turn) ?? reading);
    const eligible = byId(fresh);
    // A driver that is busy may look unready for a moment; a user who switches it off takes it out of `eligible` first.
    const driver = turn.eligible.get(APP_CUA_DRIVER_UTILITY_ID);
    if (driver && !eligible.has(APP_CUA_DRIVER_UTILITY_ID)) eligible.set(APP_CUA_DRIVER_UTILITY_ID, driver);
    turn.eligible = eligible;
    const gone = [...turn.activated.keys()].filter((id) => !turn.eligible.has(id));
    for (const [id, resolved] of turn.eligible) if (turn.activated.has(id)) turn.activated.set(id, resolved);
    await Promise.all(gone.map((id) => releaseUtility(turn, id)));
  }

  /** So that the agent reports the user's change, not a broken app. Undefined when the registry cannot say. */
  async unreachableUtilityReason(utilityId: string): Promise<string | undefined> {
    // It is no entry of the registry.
    if (utilityId === APP_CUA_DRIVER_UTILITY_ID)
      return 'Computer use is switched off in Utilities, or its driver is not ready.';
    const utility = await this.#registry.get(utilityId);
    if (!utility) return `\`${utilityId}\` is no longer installed.`;
    if (utility.enabled) return undefined;
    return `\`${utilityId}\` was switched off in Utilities, so it is unavailable for the rest of this session.`;
  }
}

export function byId(utilities: readonly ResolvedUtility[]): Map<string, ResolvedUtility> {
  return new Map(utilities.map((resolved) => [resolved.utility.id, resolved]));
}

/** What an earlier activation said of it no longer holds. Never rejects. */
export function renewUtility(turn: UtilityTurnState, utilityId: string): Promise<void> {
  turn.activated.delete(utilityId);
  return turn.clients.renew(utilityId);
}

/** Also in the middle of a call. Never rejects. */
export function releaseUtility(turn: UtilityTurnState, utilityId: string): Promise<void> {
  turn.activated.delete(utilityId);
  return turn.clients.release(utilityId);
}
