/*
 * Routes a call to its operation and keeps one LocalTurn per turn id, so activations and
 * connections last from call to call. An operation either yields a value, which is shaped for its
 * route, or FORWARD, which becomes undefined and tells the caller to ask the app. Retiring a turn
 * closes its clients in the background, and close waits for all such closings.
 */
import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { asToolResult, WHOLE_ANSWERS } from '../../../utilities/utility-orchestration-service/gateway-output.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { VantleUtilityHttpError } from '../host-http.ts';
import type { VantleUtilityTurnInput } from '../turn-input.ts';
import { type CredentialStore, resolveVantleUtilityServerCredentials } from './local-credentials.ts';
import { openVantleUtilityMcpServer, type OpenMcpServer } from './local-mcp-clients.ts';
import {
  activateVantleUtility,
  FORWARD,
  invokeVantleUtility,
  lookupVantleUtilityDocs,
  searchVantleUtilities,
} from './local-operations.ts';
import { LocalTurn } from './local-turn.ts';

const OPERATIONS = new Map([
  ['/search', searchVantleUtilities],
  ['/activate', activateVantleUtility],
  ['/docs-lookup', lookupVantleUtilityDocs],
  ['/invoke', invokeVantleUtility],
]);

/** Answers calls on this machine, and ends what they started when their turn is over. */
export class VantleUtilityLocalHost {
  readonly #turns = new Map<string, LocalTurn>();
  /**
   * Closings still under way, kept so that close can wait for turns that were already retired.
   */
  readonly #closing = new Set<Promise<void>>();
  readonly #connect: OpenMcpServer;

  constructor(credentials: CredentialStore, connect = openVantleUtilityMcpServer) {
    // Credentials are resolved at each connection attempt, so a reconnect within a turn reads the
    // store again.
    this.#connect = async (server, signal) =>
      connect(await resolveVantleUtilityServerCredentials(server, credentials), signal);
  }

  /** Undefined for a call that only the app can answer. */
  async run(turn: VantleUtilityTurnInput, route: string, input: unknown): Promise<{ value: unknown } | undefined> {
    const operation = OPERATIONS.get(route);
    if (!operation) return undefined;
    let local = this.#turns.get(turn.turnId);
    // The first call of a turn fixes its input: later calls with the same turn id use the
    // utilities and relay given then.
    if (!local) this.#turns.set(turn.turnId, (local = new LocalTurn(turn, this.#connect)));
    // Input that is not a record becomes an empty one, so the operation's own checks report what
    // is missing.
    const value = await operation(local, isRecord(input) ? input : {}).catch((error: unknown) => {
      throw new VantleUtilityHttpError(400, errorText(error));
    });
    if (value === FORWARD) return undefined;
    return { value: WHOLE_ANSWERS.has(route) ? value : asToolResult(value) };
  }

  retireTurn(turnId: string): void {
    const local = this.#turns.get(turnId);
    // Removed before the closing starts, so retiring the same turn twice closes it once.
    this.#turns.delete(turnId);
    if (!local) return;
    const closing = local.clients
      .closeAll()
      .catch((error: unknown) => Logger.error('Could not close a Vantle-local turn:', error))
      .finally(() => this.#closing.delete(closing));
    this.#closing.add(closing);
  }

  /** Settles when all that was started here is told to end. */
  async close(): Promise<void> {
    // Retiring deletes the key being visited, which a Map's iterator allows.
    for (const turnId of this.#turns.keys()) this.retireTurn(turnId);
    await Promise.all(this.#closing);
  }
}
