/*
 * Runs the OAuth sign-in for remote MCP servers and hands out their access tokens. A sign-in
 * passes from authorize to #signIn, which checks the stored record against the server's address,
 * opens a loopback listener, lets an OAuthRun send for the browser and trade the returned code for
 * tokens, and has #persistGrant copy what is not secret into the registry. Tokens and client
 * secrets are kept in the vault and read anew when needed, while running flows, refusals and last
 * errors live in memory. accessToken renews without a browser and relies on noteChallenge to learn
 * that a server refused a token.
 */
import { randomBytes } from 'node:crypto';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { CALLBACK_PORTS, redirectUrlFor } from '../../../lib/mcp-oauth-redirect.ts';
import { mcpOAuthClientRef } from '../../../lib/secrets/secret-refs.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type {
  McpOAuthAuthorizeRequest,
  McpOAuthConfig,
  McpOAuthEvent,
  McpOAuthStatus,
  McpUtility,
  Utility,
} from '../../../lib/types/utility.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { explainFetchFailure } from '../../base/fetch-bounded.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { namesProtectedResource } from '../mcp/mcp-failures.ts';
import { VaultUnavailableError } from '../../secrets/secrets-service.ts';
import type { UtilityRegistryService } from '../registry/utility-registry-service.ts';
import { openCallbackListener } from './callback-listener.ts';
import type { ChallengeHints } from './oauth-client.ts';
import { accountLabelFrom, type McpOAuthState, type OAuthVault, VaultMcpOAuthStateStore } from './oauth-state.ts';

/**
 * Five minutes for the user to finish in the browser, counted from when the listener is open.
 */
const AUTHORIZATION_TIMEOUT_MS = 300_000;
/**
 * A token counts as old one minute early: with 45 seconds left it is renewed rather than handed
 * out, so it does not run out on the way.
 */
const RENEWAL_LEEWAY_MS = 60_000;
/**
 * forget waits for the revocation before it removes the local records, so a silent server must not
 * hold it up for long.
 */
const REVOCATION_TIMEOUT_MS = 30_000;
const MAX_MESSAGE_LENGTH = 400;

export interface McpOAuthDependencies {
  vault: OAuthVault;
  registry: Pick<UtilityRegistryService, 'get' | 'change'>;
  broadcast(event: McpOAuthEvent): void;
  authorizationTimeoutMs?: number;
  callbackPorts?: readonly number[];
  log?: Log;
}

interface Flow {
  cancelling: AbortController;
  /** Settles when the browser's part is over; never rejects. */
  ended: Promise<unknown>;
}

/** Signs the user in to remote MCP servers through their browser, and keeps the grants working. */
export class McpOAuthService {
  readonly #deps: McpOAuthDependencies;
  readonly #log: Log;
  readonly #authorizing = new SingleFlight<McpOAuthStatus>();
  /** A refresh token may be good for one use only. */
  readonly #renewing = new SingleFlight<string | null>();
  /**
   * Keyed by utility id. An entry exists just as long as its #signIn runs, and its presence is
   * what makes the status 'authorizing'.
   */
  readonly #flows = new Map<string, Flow>();
  /**
   * Outlives a successful grant, with its error cleared, so that status still reports the server
   * as requiring a sign-in and a later run knows where to look.
   */
  readonly #challenges = new Map<string, ChallengeHints>();
  /** Servers that refused a connection since their last grant. */
  readonly #refused = new Set<string>();
  /**
   * Emptied for a server when a new sign-in starts, a renewal succeeds or the grant is forgotten.
   */
  readonly #lastErrors = new Map<string, string>();

  constructor(dependencies: McpOAuthDependencies) {
    this.#deps = dependencies;
    this.#log = dependencies.log ?? Logger;
  }

  async status(utilityId: string): Promise<McpOAuthStatus> {
    const utility = await this.#server(utilityId);
    const { oauth } = utility.config;
    let isVaultClosed = false;
    // A closed vault must not make the status fail: both values are then undefined and
    // secureStorageAvailable turns false. Other errors pass through.
    const [state, clientSecret] = await Promise.all([this.#stateFor(utility), this.#clientSecret(utilityId)]).catch(
      (error: unknown) => {
        if (!(error instanceof VaultUnavailableError)) throw error;
        isVaultClosed = true;
        return [];
      },
    );
    // For issuer and client id the configured value wins over the discovered one; for scope and
    // resource it is the other way round, because the server may have granted something else than
    // was configured.
    const { tokens, tokensExpireAt, clientInformation, discovery } = state ?? {};
    return withoutAbsent({
      utilityId,
      enabled: oauth?.enabled ?? false,
      state: this.#connectionState(utility, state),
      required: oauth !== undefined || this.#challenges.has(utilityId),
      issuer: oauth?.issuer ?? discovery?.authorizationServerUrl,
      clientId: oauth?.clientId ?? clientInformation?.client_id,
      confidentialClient: oauth?.confidentialClient ?? Boolean(clientSecret ?? clientInformation?.client_secret),
      scope: tokens?.scope ?? oauth?.scope,
      resource: discovery?.resourceMetadata?.resource ?? oauth?.resource,
      expiresAt: tokensExpireAt ?? (tokens && oauth?.expiresAt),
      accountLabel: accountLabelFrom(tokens),
      authorizedAt: oauth?.authorizedAt,
      error: this.#lastErrors.get(utilityId),
      secureStorageAvailable: !isVaultClosed && this.#deps.vault.isAvailable(),
    });
  }

  /** A second caller joins the flow that runs, so one sign-in never opens two browser tabs. */
  authorize(utilityId: string, request: McpOAuthAuthorizeRequest = {}): Promise<McpOAuthStatus> {
    return this.#authorizing.run(utilityId, () => this.#authorize(utilityId, request));
  }

  /** An earlier grant stays. */
  async cancel(utilityId: string): Promise<McpOAuthStatus> {
    // Returns after the flow has left #flows, so the status below no longer says 'authorizing'.
    await this.#stopFlow(utilityId);
    return this.status(utilityId);
  }

  async disconnect(utilityId: string): Promise<McpOAuthStatus> {
    // Rejects an unknown id or another kind of utility before anything is removed; forget itself
    // would accept both.
    await this.#server(utilityId);
    await this.forget(utilityId);
    // The block goes last, because the revocation in forget reads the client id from it.
    await this.#writeOAuthBlock(utilityId, undefined);
    return this.status(utilityId);
  }

  /** Revokes and removes the grant, and leaves the configuration alone. Completes for any id; `removed` is no longer in the registry. */
  async forget(utilityId: string, removed?: Utility): Promise<void> {
    // A flow that still ran could save new tokens after the records are gone, so it has to end
    // first.
    await this.#stopFlow(utilityId);
    const utility = removed ?? (await this.#deps.registry.get(utilityId));
    // Must come before the records are removed, since the token and the endpoint are read from
    // them. A failure is only logged: the local grant goes even if the server cannot be reached.
    if (utility?.kind === 'mcp')
      await this.#revoke(utility).catch((error: unknown) => this.#log.dev('MCP OAuth revocation failed:', error));
    await this.#removeRecords(utilityId);
    this.#lastErrors.delete(utilityId);
    this.#challenges.delete(utilityId);
    this.#refused.delete(utilityId);
  }

  /** Null when the grant needs the user in a browser; this never opens one. */
  async accessToken(utility: Utility): Promise<string | null> {
    if (utility.kind !== 'mcp' || !utility.config.oauth?.enabled) return null;
    // The address is part of the key, so a caller whose server has moved does not get the result
    // of a renewal for the old address.
    return this.#renewing.run(`${utility.id} ${utility.config.url}`, async () => {
      // Stands outside the catch below, so a locked vault rejects instead of looking like a
      // missing grant.
      const state = await this.#stateFor(utility);
      if (!state?.tokens) return null;
      const { access_token: token, refresh_token: canRenew } = state.tokens;
      // Three cases follow. A token that is still fresh is returned, unless it was refused and can
      // be renewed. An old one without a refresh token gives null. The rest go to #renew.
      const isOld = expiresWithin(state, RENEWAL_LEEWAY_MS);
      // The clock knows nothing of one that the server no longer takes.
      if (!isOld && !(canRenew && this.#isWithdrawn(utility.id))) return token;
      if (!canRenew) return null;
      return this.#renew(utility, state).catch((error: unknown) => {
        // A failed renewal answers null like a missing grant; the reason stays visible through
        // status.
        this.#log.dev('MCP OAuth token renewal failed:', error);
        this.#lastErrors.set(utility.id, oneLine(error));
        return null;
      });
    });
  }

  /** Keeps what a server's refusal says about where and for what to sign in. */
  async noteChallenge(utilityId: string, wwwAuthenticate: string | null): Promise<void> {
    // Other refusals leave #refused untouched, so they do not make a working token count as
    // withdrawn.
    if (!namesProtectedResource(wwwAuthenticate)) return;
    try {
      const { parseChallenge } = await import('./oauth-client.ts');
      this.#challenges.set(utilityId, parseChallenge(wwwAuthenticate));
      // Added only after parsing succeeded, so a header that cannot be parsed changes nothing.
      this.#refused.add(utilityId);
    } catch (error) {
      this.#log.dev('MCP OAuth challenge could not be parsed:', error);
    }
  }

  async dispose(): Promise<void> {
    // Waits until the running flows have closed their listeners. Stored grants stay.
    await Promise.all(Array.from(this.#flows.keys(), (utilityId) => this.#stopFlow(utilityId)));
  }

  async #authorize(utilityId: string, request: McpOAuthAuthorizeRequest): Promise<McpOAuthStatus> {
    const { vault, broadcast } = this.#deps;
    const utility = await this.#server(utilityId);
    if (utility.config.transport === 'stdio')
      throw new Error('A stdio MCP server is authorized by its own environment, not with OAuth');
    // Called for its error alone: a server without an address fails here, before a flow is
    // registered or an event is sent.
    urlOf(utility);
    if (!vault.isAvailable()) throw new Error('Secure credential storage is unavailable on this device');

    this.#lastErrors.delete(utilityId);
    const cancelling = new AbortController();
    // The finally callback runs in a later microtask even if #signIn fails at once, so the entry
    // set on the next line is always there before it is deleted.
    const granting = this.#signIn(utility, request, cancelling.signal).finally(() => this.#flows.delete(utilityId));
    this.#flows.set(utilityId, { cancelling, ended: granting.catch(() => undefined) });
    const granted = await granting.catch((cause: unknown) => {
      // A cancelled flow is no error: nothing is kept in #lastErrors and the caller gets a status
      // instead of a rejection.
      if (cancelling.signal.aborted) return false;
      const error = oneLine(cause);
      this.#lastErrors.set(utilityId, error);
      broadcast({ utilityId, kind: 'failed', error });
      throw new Error(error, { cause });
    });
    // The flow is out of #flows by now, so this reads the outcome and not 'authorizing'.
    const status = await this.status(utilityId);
    if (granted) broadcast({ utilityId, kind: 'complete', status });
    else broadcast({ utilityId, kind: 'progress', message: 'Authorization cancelled' });
    return status;
  }

  async #signIn(given: McpUtility, request: McpOAuthAuthorizeRequest, signal: AbortSignal): Promise<true> {
    const { id: utilityId } = given;
    const { broadcast, callbackPorts = CALLBACK_PORTS, authorizationTimeoutMs = AUTHORIZATION_TIMEOUT_MS } = this.#deps;
    const progress = (message: string): void => broadcast({ utilityId, kind: 'progress', message });
    const { utility, stored } = await this.#prepareRecords(given, request.clientSecret?.trim());
    const hints = this.#challenges.get(utilityId) ?? {};
    const scope = scopeToAskFor(request.scope?.trim() || utility.config.oauth?.scope, hints);
    // Another client, another scope or a refusal for too little scope cannot be met by refreshing
    // the tokens at hand, so these cases go on to the browser.
    const skipRefresh = Boolean(request.clientId ?? request.scope) || hints.error === 'insufficient_scope';
    // Tokens that still work need no browser; the configuration is simply written again. One that
    // expires in 30 seconds does not pass, one without an expiry does.
    if (stored.tokens && !skipRefresh && !this.#refused.has(utilityId) && !expiresWithin(stored, RENEWAL_LEEWAY_MS)) {
      await this.#persistGrant(utility, scope);
      return true;
    }

    // The registration records the redirect address, so the port is settled first.
    const state = randomBytes(24).toString('base64url');
    // The listener and the run share one state, 24 random bytes written as 32 base64url
    // characters. The listener ignores requests that carry another.
    const listener = await openCallbackListener(callbackPorts, state, authorizationTimeoutMs);
    // Closing rejects the pending answer, so a cancel ends the wait for the browser at once
    // instead of at the timeout.
    signal.addEventListener('abort', () => listener.close());
    try {
      const { OAuthRun } = await import('./oauth-client.ts');
      const run = new OAuthRun({
        ...(await this.#client(utility, stored, request.clientId?.trim())),
        // What an earlier attempt found out may be wrong by now.
        stored: { ...stored, discovery: undefined },
        redirectUrl: listener.redirectUrl,
        state,
        skipRefresh,
        signal,
        // The address goes out as an event; nothing in this class opens the browser.
        onRedirect: (url) => broadcast({ utilityId, kind: 'authorize', authUrl: url.href }),
      });
      progress('Finding the authorization server…');
      // True means that a grant was reached without the user, for example by a refresh, and the
      // listener is not needed. The scope stands after the hints so that it replaces theirs.
      if (!(await run.begin({ ...hints, scope }))) {
        progress('Waiting for the browser to finish signing in…');
        if (!(await run.exchange(await listener.answer, scope))) throw new Error('The server granted no access');
      }
    } finally {
      // After a success this frees the port and the timer; the rejection inside close has no
      // effect on an answer that already arrived.
      listener.close();
    }
    await this.#persistGrant(utility, scope);
    return true;
  }

  /** What was granted or typed for another address is of no use to this one, and must not reach it. */
  async #prepareRecords(
    given: McpUtility,
    clientSecret: string | undefined,
  ): Promise<{ utility: McpUtility; stored: McpOAuthState }> {
    const store = this.#store(given.id);
    const fresh = { serverOrigin: new URL(urlOf(given)).origin };
    const found = await store.load();
    const isForeign = found !== undefined && found.serverOrigin !== fresh.serverOrigin;
    if (isForeign) {
      // This removes the stored client secret too, so it has to happen before the newly typed one
      // is saved below.
      await this.#removeRecords(given.id);
      await this.#writeOAuthBlock(given.id, undefined);
    }
    const stored = found && !isForeign ? found : fresh;
    if (clientSecret) {
      // Saved even without tokens, so that the secret has an origin on record. Without it, a later
      // change of address would go unnoticed and the secret would be used for the new server.
      await store.save(stored);
      const metadata = { scope: 'mcp-oauth', ownerId: given.id, label: 'Capability OAuth client secret' };
      await this.#deps.vault.save(clientSecret, mcpOAuthClientRef(given.id), metadata);
    }
    // The given copy still holds the block that was just removed, with the client id and scope of
    // the old address, so the server is read again.
    return { utility: isForeign ? await this.#server(given.id) : given, stored };
  }

  async #renew(utility: McpUtility, stored: McpOAuthState): Promise<string | null> {
    const { OAuthRun } = await import('./oauth-client.ts');
    const run = new OAuthRun({
      ...(await this.#client(utility, stored)),
      stored,
      redirectUrl: redirectUrlFor(CALLBACK_PORTS[0]),
      onRedirect: () => {
        throw new Error('MCP OAuth authorization has to be completed in a browser');
      },
    });
    if (!(await run.begin(this.#challenges.get(utility.id) ?? {}))) return null;
    const current = await this.#deps.registry.get(utility.id);
    // A renewal must not bring back a grant that the user removed meanwhile.
    if (current?.kind !== 'mcp' || !current.config.oauth?.enabled) {
      // The run has already stored its new tokens by now, so they are cleared again.
      await this.#store(utility.id).clear();
      return null;
    }
    this.#lastErrors.delete(utility.id);
    // Uses the server as it is now, not as it was before the renewal. No scope was asked for, so
    // the configured one stays unless the tokens name their own.
    return (await this.#persistGrant(current, undefined))?.tokens?.access_token ?? null;
  }

  /** The configured id of a client that registered itself is only a note: the server may drop it, and it registers anew. */
  async #client(utility: McpUtility, { clientInformation }: McpOAuthState, requestedId?: string) {
    // A registration answer carries redirect_uris, a bare id and secret do not. For a registered
    // client the id is left undefined, which makes the run use the stored registration; an id from
    // the request still wins.
    const registeredItself = clientInformation !== undefined && 'redirect_uris' in clientInformation;
    return {
      serverUrl: urlOf(utility),
      store: this.#store(utility.id),
      clientId: requestedId || (registeredItself ? undefined : utility.config.oauth?.clientId),
      clientSecret: await this.#clientSecret(utility.id),
    };
  }

  /** Not so one that only grants too little: the next would not grant more. */
  #isWithdrawn(utilityId: string): boolean {
    return this.#refused.has(utilityId) && this.#challenges.get(utilityId)?.error !== 'insufficient_scope';
  }

  /** Writes what is not secret about the grant into the configuration. */
  async #persistGrant(utility: McpUtility, requestedScope: string | undefined): Promise<McpOAuthState | undefined> {
    const { id, config } = utility;
    // Read back from the vault, because the run saved the tokens there and not in the objects held
    // here.
    const state = await this.#store(id).load();
    const { tokens, tokensExpireAt, clientInformation, discovery } = state ?? {};
    // False is written as undefined, so that status works it out from the secrets at hand instead
    // of reading a fixed no.
    const isConfidential = Boolean(clientInformation?.client_secret ?? (await this.#clientSecret(id)));
    // What the run found out wins over what was configured. The expiry has no such fallback: an
    // old date must not be applied to a new token that came without one.
    await this.#writeOAuthBlock(id, {
      enabled: true,
      issuer: discovery?.authorizationServerUrl ?? config.oauth?.issuer,
      clientId: clientInformation?.client_id ?? config.oauth?.clientId,
      confidentialClient: isConfidential || undefined,
      scope: tokens?.scope?.trim() || requestedScope || config.oauth?.scope,
      resource: discovery?.resourceMetadata?.resource ?? config.oauth?.resource,
      expiresAt: tokensExpireAt,
      authorizedAt: Date.now(),
    });
    // The new grant has not been refused yet. Left in place, the mark would have the next
    // accessToken call renew it for nothing.
    this.#refused.delete(id);
    const hints = this.#challenges.get(id);
    // Only the error goes. A leftover insufficient_scope would send the next sign-in to the
    // browser although the stored tokens do.
    if (hints) this.#challenges.set(id, { ...hints, error: undefined });
    return state;
  }

  async #writeOAuthBlock(utilityId: string, oauth: McpOAuthConfig | undefined): Promise<void> {
    // The other settings come from the registry's current entry, so a change made during the
    // sign-in is not overwritten by an older copy.
    await this.#deps.registry.change(utilityId, ({ kind, config }) =>
      kind === 'mcp' ? { config: { ...config, oauth } } : {},
    );
  }

  async #revoke({ id, config }: McpUtility): Promise<void> {
    const { tokens, clientInformation, discovery } = (await this.#store(id).load()) ?? {};
    const metadata = discovery?.authorizationServerMetadata;
    const endpoint = metadata && 'revocation_endpoint' in metadata ? metadata.revocation_endpoint : undefined;
    // The refresh token comes first, since it could still be traded for new access tokens.
    const token = tokens?.refresh_token ?? tokens?.access_token;
    // Without an endpoint or a token there is nothing to tell the server, and forget goes on to
    // the local records.
    if (typeof endpoint !== 'string' || !token) return;
    const clientId = config.oauth?.clientId ?? clientInformation?.client_id;
    const clientSecret = clientInformation?.client_secret ?? (await this.#clientSecret(id));
    // Redirects are not followed, so the token is not posted to another address; such an answer
    // counts as a failure below.
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { Accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({
        token,
        ...(clientId && { client_id: clientId }),
        ...(clientId && clientSecret && { client_secret: clientSecret }),
      }),
      redirect: 'manual',
      signal: AbortSignal.timeout(REVOCATION_TIMEOUT_MS),
    });
    // The answer's text is not used; cancelling it lets the connection go.
    await response.body?.cancel();
    if (!response.ok) throw new Error(`Revocation endpoint answered ${response.status}`);
  }

  #connectionState({ id, config }: McpUtility, state: McpOAuthState | undefined): McpOAuthStatus['state'] {
    if (this.#flows.has(id)) return 'authorizing';
    // An earlier error decides the state only while there are no tokens; otherwise it shows in the
    // error field alone.
    if (!config.oauth || !state?.tokens) return this.#lastErrors.has(id) ? 'error' : 'not_connected';
    // Connected even past the expiry, because accessToken can renew it without the user.
    if (state.tokens.refresh_token) return 'connected';
    return expiresWithin(state, 0) || this.#isWithdrawn(id) ? 'expired' : 'connected';
  }

  async #stopFlow(utilityId: string): Promise<void> {
    const flow = this.#flows.get(utilityId);
    flow?.cancelling.abort();
    // Returns at once when no flow runs. The wait cannot throw, since ended has its rejection
    // caught.
    await flow?.ended;
  }

  async #server(utilityId: string): Promise<McpUtility> {
    const utility = await this.#deps.registry.get(utilityId);
    if (!utility) throw new Error(`Utility not found: ${utilityId}`);
    if (utility.kind !== 'mcp') throw new Error('Only an MCP server can be authorized with OAuth');
    return utility;
  }

  /** Undefined too when the utility's address has moved to another origin since the grant. */
  async #stateFor({ id, config }: McpUtility): Promise<McpOAuthState | undefined> {
    const state = await this.#store(id).load();
    // URL.parse gives null for a bad address instead of throwing. A stored origin is always a
    // string, so it cannot match the undefined that results.
    return state?.serverOrigin === URL.parse(config.url ?? '')?.origin ? state : undefined;
  }

  async #clientSecret(utilityId: string): Promise<string | undefined> {
    // The run tests the secret against undefined, so a null would be sent on as if it were one.
    return (await this.#deps.vault.resolveOrNull(mcpOAuthClientRef(utilityId))) ?? undefined;
  }

  async #removeRecords(utilityId: string): Promise<void> {
    await this.#store(utilityId).clear();
    await this.#deps.vault.remove(mcpOAuthClientRef(utilityId));
  }

  #store(utilityId: string): VaultMcpOAuthStateStore {
    return new VaultMcpOAuthStateStore(this.#deps.vault, utilityId);
  }
}

function urlOf({ config }: McpUtility): string {
  if (!config.url) throw new Error('This MCP server has no URL to authorize');
  return config.url;
}

/** A token without an expiry is good until the server refuses it. */
function expiresWithin({ tokensExpireAt }: McpOAuthState, ms: number): boolean {
  // With an expiry at 1,000,000 and a leeway of 60,000, the token counts as old from 940,000 on,
  // that moment included.
  return tokensExpireAt !== undefined && tokensExpireAt - ms <= Date.now();
}

/** The user's scope replaces the server's, unless the server refused it as too little. */
function scopeToAskFor(chosen: string | undefined, { scope, error }: ChallengeHints): string | undefined {
  if (!chosen || !scope || error !== 'insufficient_scope') return chosen || scope;
  // A choice of "read" and a demand for "read write" give "read write": both are asked for,
  // without duplicates, so the user's own scope is not lost.
  return [...new Set(`${chosen} ${scope}`.split(/\s+/))].join(' ');
}

function oneLine(error: unknown): string {
  // Line breaks and runs of spaces become one space, so the text fits a status line. An error
  // without text gets the general sentence, and the length is capped.
  const text = errorText(explainFetchFailure(error)).replace(/\s+/g, ' ').trim();
  return cutText(text || 'The authorization server refused the request', MAX_MESSAGE_LENGTH, '…');
}
