/*
 * Serves HTTP on a loopback port and splits the calls in two by path. Host routes need the host
 * token and manage turns and stored credentials; all other paths are calls of a registered turn,
 * recognised by its own token and limited to its grants. A turn's call is tried on the machine
 * first and goes to the app through the relay if the machine has no answer. The host publishes its
 * port and token in a state file, and a timer drops stale turns and closes a host that has no
 * turns and is no longer the published one.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { errorText } from '../../../lib/error-text.ts';
import { assertRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import {
  budgetGatewayOutput,
  removeOldOutput,
  WHOLE_ANSWERS,
} from '../../utilities/utility-orchestration-service/gateway-output.ts';
import { readVantleUtilityJson, sendAnswer, VantleUtilityHttpError } from './host-http.ts';
import {
  readVantleUtilityHostState,
  removeVantleUtilityHostState,
  UTILITY_HOST_PROTOCOL_VERSION,
  writeVantleUtilityHostState,
} from './host-state.ts';
import { askVantleUtilityRelay } from './relay-call.ts';
import type { CredentialStore } from './local/local-credentials.ts';
import { isUtilityId, storedSecretOf, type VantleUtilityTurnInput } from './turn-input.ts';
import { VantleUtilityTurns } from './vantle-utility-turns.ts';

/**
 * Decides which credential a call needs: paths with this prefix take the host token, all others a
 * turn's token.
 */
const HOST_PATH = '/host/';
export const HOST_STATUS = '/host/status';
export const HOST_TURN = '/host/turn';
export const HOST_TURN_KEEP = '/host/turn/keep';
export const HOST_SECRETS = '/host/secrets';
export const HOST_SECRETS_ENABLED = '/host/secrets/enabled';
export const HOST_SECRET = '/host/secret';
export const HOST_SECRET_FORGET = '/host/secret/forget';

const BEARER_PREFIX = 'Bearer ';
const MAX_CONNECTIONS = 64;
const PRUNE_INTERVAL_MS = 60_000;

export interface UtilitySecrets extends CredentialStore {
  status(): Promise<unknown>;
  setEnabled(enabled: boolean): Promise<unknown>;
  /** Answers how many were forgotten; without an id all are. */
  forget(utilityId?: string): Promise<number>;
}

/** Answers calls on the machine itself. */
export interface LocalHost {
  /**
   * Undefined means that this machine cannot answer. The value is wrapped so that an answer of
   * null or undefined still counts as one.
   */
  run(turn: VantleUtilityTurnInput, route: string, input: unknown): Promise<{ value: unknown } | undefined>;
  retireTurn(turnId: string): void;
  close(): Promise<void>;
}

interface HostOptions {
  home: string;
  revision: string;
  secrets: UtilitySecrets;
  local: LocalHost;
}

/**
 * The app's utility gateway as agents on this machine reach it: one loopback server for the account. A turn's calls
 * carry its token; what the machine cannot answer goes through the turn's relay to the app.
 */
export class VantleUtilityHost {
  readonly #options: HostOptions;
  readonly #turns: VantleUtilityTurns;
  /**
   * 64 hex characters, new for each host. It also identifies the host: comparing it with the state
   * file shows whether this one is still the published one.
   */
  readonly #hostToken = randomBytes(32).toString('hex');
  readonly #server = createServer((request, response) => void this.#answer(request, response));
  readonly #ended = Promise.withResolvers<void>();
  #port = 0;
  /**
   * Set by the first close and never cleared, so later callers wait for the same shutdown and do
   * not run it twice.
   */
  #closing: Promise<void> | undefined;

  /**
   * The constructor cannot wait for the port, so this is the way to get a host; it resolves after
   * the state file is written.
   */
  static async start(options: HostOptions): Promise<VantleUtilityHost> {
    const host = new VantleUtilityHost(options);
    await host.#listen();
    return host;
  }

  private constructor(options: HostOptions) {
    this.#options = options;
    this.#turns = new VantleUtilityTurns((turnId) => options.local.retireTurn(turnId));
  }

  get port(): number {
    return this.#port;
  }

  /** Settles once the host is closed. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  close(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  /** Whoever finds the state file can connect: it is written last. */
  async #listen(): Promise<void> {
    this.#server.maxConnections = MAX_CONNECTIONS;
    // Port 0 lets the system choose a free port, which is known once the server listens.
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    const address = this.#server.address();
    try {
      if (typeof address !== 'object' || !address)
        throw new Error('The Vantle utility host could not resolve its loopback port.');
      this.#port = address.port;
      const { home, revision } = this.#options;
      await writeVantleUtilityHostState(home, {
        protocolVersion: UTILITY_HOST_PROTOCOL_VERSION,
        revision,
        port: this.#port,
        hostToken: this.#hostToken,
        pid: process.pid,
        startedAt: Date.now(),
      });
    } catch (error) {
      // The server is already listening when a later step fails; left open, it would keep the
      // process alive with no state file to find it by.
      this.#server.close();
      throw error;
    }
    // Unref keeps the timer from holding the process open, and it is cleared as soon as the host
    // has ended.
    const timer = setInterval(() => void this.#prune(), PRUNE_INTERVAL_MS).unref();
    void this.ended.then(() => clearInterval(timer));
  }

  async #close(): Promise<void> {
    const { home, local } = this.#options;
    this.#turns.retireAll();
    this.#server.close();
    // Closing the server only stops new connections; this also cuts the open ones, so a call in
    // progress does not hold up the end.
    this.#server.closeAllConnections();
    await local.close();
    await removeVantleUtilityHostState(home, this.#hostToken);
    this.#ended.resolve();
  }

  /** A host that another one has replaced, or whose state file is gone, is found by nobody any more. */
  async #prune(): Promise<void> {
    this.#turns.pruneStale(Date.now());
    // While turns are left the host stays, even if another has replaced it, because their agents
    // go on calling this port.
    if (this.#turns.size > 0) return;
    const state = await readVantleUtilityHostState(this.#options.home);
    if (state?.hostToken !== this.#hostToken) await this.close();
  }

  #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Drops the query, so "/search?x=1" is matched and checked against the grants as "/search".
    const path = (request.url ?? '').split('?', 1)[0] ?? '';
    if (path.startsWith(HOST_PATH)) return sendAnswer(response, () => this.#answerHostRoute(request, path));
    return sendAnswer(
      response,
      () => this.#answerTurnRoute(request, path),
      (value) => value,
    );
  }

  async #answerHostRoute(request: IncomingMessage, path: string): Promise<unknown> {
    // Comes before the route is looked up, so a caller without the token cannot tell known paths
    // from unknown ones.
    if (!isSameToken(bearer(request), this.#hostToken))
      throw new VantleUtilityHttpError(401, 'A turn or host credential is required.');
    const { secrets, revision } = this.#options;
    // Read on demand, so the GET routes do not touch a body. One that is not an object is answered
    // with 400.
    const bodyOf = async (): Promise<UnknownRecord> => {
      const body = await readVantleUtilityJson(request);
      return badRequest(() => assertRecord(body, 'The call body'));
    };
    // Method and path are matched as one text, so a known path with the wrong method also ends in
    // the 404 below.
    switch (`${request.method} ${path}`) {
      case `GET ${HOST_STATUS}`:
        return {
          protocolVersion: UTILITY_HOST_PROTOCOL_VERSION,
          port: this.#port,
          revision,
          turns: this.#turns.size,
        };
      case `POST ${HOST_TURN}`: {
        const { turnId, projectPath } = this.#turns.register(await readVantleUtilityJson(request), Date.now());
        // Not awaited, so the turn can start at once. A failure to clear is logged and does not
        // undo the registration.
        if (projectPath !== undefined)
          removeOldOutput(projectPath).catch((error: unknown) => Logger.error('Could not clear old output:', error));
        return { turnId };
      }
      case `POST ${HOST_TURN_KEEP}`: {
        const { turnId, closedRelayUrl } = await bodyOf();
        // The closed relay is detached before the turn is kept, so a turn can live on without its
        // connection to the app.
        if (typeof closedRelayUrl === 'string') this.#turns.disconnect(String(turnId), closedRelayUrl);
        return { turnId, kept: this.#turns.keep(String(turnId), Date.now()) };
      }
      case `DELETE ${HOST_TURN}`: {
        const { turnId, relayUrl } = await bodyOf();
        if (typeof turnId !== 'string' || turnId === '')
          throw new VantleUtilityHttpError(400, 'Retiring a turn needs its turnId.');
        // The relay's address goes along so that a relay ending late can be told from the one that
        // has since taken over the turn.
        return { turnId, retired: this.#turns.retire(turnId, typeof relayUrl === 'string' ? relayUrl : undefined) };
      }
      case `GET ${HOST_SECRETS}`:
        return secrets.status();
      case `POST ${HOST_SECRETS_ENABLED}`: {
        const { enabled } = await bodyOf();
        if (typeof enabled !== 'boolean')
          throw new VantleUtilityHttpError(400, 'The secret store needs enabled to be true or false.');
        return secrets.setEnabled(enabled);
      }
      case `POST ${HOST_SECRET}`:
        return secrets.remember(storedSecretOf(await bodyOf()));
      case `POST ${HOST_SECRET_FORGET}`: {
        const { utilityId } = await bodyOf();
        // A missing id is allowed and forgets every credential. Null or an empty text is refused,
        // so a malformed id cannot turn into "all".
        if (utilityId !== undefined && !isUtilityId(utilityId))
          throw new VantleUtilityHttpError(400, 'Forgetting a credential needs a valid utilityId.');
        return { forgotten: await secrets.forget(utilityId) };
      }
      default:
        throw new VantleUtilityHttpError(404, `Unknown utility host route: ${path}.`);
    }
  }

  async #answerTurnRoute(request: IncomingMessage, route: string): Promise<unknown> {
    if (request.method !== 'POST')
      throw new VantleUtilityHttpError(405, `A utility route answers POST only: ${route}.`);
    // Refuses an unknown token or a route without a grant before any of the body is read; the
    // result is not needed yet.
    this.#callingTurn(request, route);
    const input = (await readVantleUtilityJson(request)) ?? null;
    // Looked up once more: the turn may have ended while its call was on the way.
    const turn = this.#callingTurn(request, route);
    const answer = await this.#options.local.run(turn, route, input);
    // Tests the wrapper and not the value, so a local answer of null is not sent on to the app.
    const value = answer ? answer.value : await askVantleUtilityRelay(turn, route, input);
    const { projectPath } = turn;
    // An answer is shortened where a project folder can take the complete text. Routes listed as
    // whole, and turns without a project, get the value unchanged.
    return WHOLE_ANSWERS.has(route) || projectPath === undefined
      ? value
      : budgetGatewayOutput(value, projectPath, Logger);
  }

  /**
   * Both failures to identify the turn give 401, while a known turn without the grant gets 403.
   * The route must equal a grant exactly; a grant does not cover paths below it.
   */
  #callingTurn(request: IncomingMessage, route: string): VantleUtilityTurnInput {
    const token = bearer(request);
    if (token === '') throw new VantleUtilityHttpError(401, 'A turn or host credential is required.');
    const turn = this.#turns.byToken(token, Date.now());
    if (!turn) throw new VantleUtilityHttpError(401, 'This turn is not registered on the Vantle utility host.');
    if (!turn.grants.includes(route)) throw new VantleUtilityHttpError(403, 'Tool is not granted to this turn');
    return turn;
  }
}

/**
 * A missing header and another scheme both give empty text, which callers treat as no credential.
 * The prefix is matched with its capital B.
 */
function bearer({ headers: { authorization = '' } }: IncomingMessage): string {
  return authorization.startsWith(BEARER_PREFIX) ? authorization.slice(BEARER_PREFIX.length).trim() : '';
}

function isSameToken(given: string, expected: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(expected)];
  // timingSafeEqual throws on buffers of different length, so the lengths are compared first.
  return left.length === right.length && timingSafeEqual(left, right);
}

/**
 * Catches what the check throws while it runs; a promise that rejects later would pass through, so
 * checks must be synchronous.
 */
function badRequest<T>(check: () => T): T {
  try {
    return check();
  } catch (error) {
    throw new VantleUtilityHttpError(400, errorText(error));
  }
}
