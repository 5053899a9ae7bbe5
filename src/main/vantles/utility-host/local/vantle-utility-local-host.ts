import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import {
  asToolResult,
  GATEWAY_TEXT_CHARACTER_LIMIT,
} from '../../../utilities/utility-orchestration-service/gateway-output.ts';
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

/** Instructions are of no use in part, so descriptions stay whole, as they do in the app. */
const OPERATIONS = new Map([
  ['/search', { run: searchVantleUtilities, isBounded: true }],
  ['/activate', { run: activateVantleUtility, isBounded: false }],
  ['/docs-lookup', { run: lookupVantleUtilityDocs, isBounded: false }],
  ['/invoke', { run: invokeVantleUtility, isBounded: true }],
]);

/** Answers calls on this machine, and ends what they started when their turn is over. */
export class VantleUtilityLocalHost {
  readonly #turns = new Map<string, LocalTurn>();
  readonly #closing = new Set<Promise<void>>();
  readonly #connect: OpenMcpServer;

  constructor(credentials: CredentialStore, connect = openVantleUtilityMcpServer) {
    this.#connect = async (server, signal) =>
      connect(await resolveVantleUtilityServerCredentials(server, credentials), signal);
  }

  /** Undefined for a call that only the app can answer. */
  async run(turn: VantleUtilityTurnInput, route: string, input: unknown): Promise<{ value: unknown } | undefined> {
    const operation = OPERATIONS.get(route);
    if (!operation) return undefined;
    let local = this.#turns.get(turn.turnId);
    if (!local) this.#turns.set(turn.turnId, (local = new LocalTurn(turn, this.#connect)));
    const value = await operation.run(local, isRecord(input) ? input : {}).catch((error: unknown) => {
      throw new VantleUtilityHttpError(400, errorText(error));
    });
    if (value === FORWARD) return undefined;
    return { value: operation.isBounded ? boundVantleUtilityOutput(asToolResult(value)) : value };
  }

  retireTurn(turnId: string): void {
    const local = this.#turns.get(turnId);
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
    for (const turnId of this.#turns.keys()) this.retireTurn(turnId);
    await Promise.all(this.#closing);
  }
}

/** Long texts lose their middle. Unlike the app, this machine keeps no file with the whole. */
export function boundVantleUtilityOutput(result: { content: unknown[]; [field: string]: unknown }): unknown {
  const retained = 'structuredContent' in result ? ' Code mode retains the full structured result.' : '';
  const content = result.content.map((part) => {
    if (!isRecord(part) || part['type'] !== 'text' || typeof part['text'] !== 'string') return part;
    const { text } = part;
    if (text.length <= GATEWAY_TEXT_CHARACTER_LIMIT) return part;
    const marker = `\n[Text shortened from ${text.length} characters: this answer was truncated on the Vantle, which keeps no file with the complete text.${retained}]\n`;
    const kept = Math.floor((GATEWAY_TEXT_CHARACTER_LIMIT - marker.length) / 2);
    return { ...part, text: `${text.slice(0, kept)}${marker}${text.slice(-kept)}`.toWellFormed() };
  });
  return { ...result, content };
}
