import { auth, extractWWWAuthenticateParams, type OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { APP_NAME, APP_SLUG } from '../../../lib/brand.ts';
import { CALLBACK_PORTS, redirectUrlFor } from '../../../lib/mcp-oauth-redirect.ts';
import type { AuthorizationAnswer } from './callback-listener.ts';
import type { McpOAuthState, VaultMcpOAuthStateStore } from './oauth-state.ts';

/** The only module that loads the OAuth library; it is imported when a flow, a renewal or a challenge needs it. */

const REQUEST_TIMEOUT_MS = 30_000;

export interface ChallengeHints {
  resourceMetadataUrl?: URL;
  scope?: string;
  /** `insufficient_scope` asks for more than was granted. */
  error?: string;
}

export function parseChallenge(wwwAuthenticate: string): ChallengeHints {
  return extractWWWAuthenticateParams(new Response(null, { headers: { 'WWW-Authenticate': wwwAuthenticate } }));
}

export interface OAuthRunOptions {
  serverUrl: string;
  redirectUrl: string;
  store: Pick<VaultMcpOAuthStateStore, 'save'>;
  stored: McpOAuthState;
  /** Of a client that was registered by hand. */
  clientId?: string;
  clientSecret?: string;
  /** What the browser must bring back. */
  state?: string;
  /** The stored tokens will not do, so refreshing them is no way out. */
  skipRefresh?: boolean;
  signal?: AbortSignal;
  onRedirect(url: URL): void;
}

/** One run of the authorization-code flow, or one renewal. Each step answers whether a usable grant is now stored. */
export class OAuthRun {
  readonly #options: OAuthRunOptions;
  readonly #provider: OAuthClientProvider;
  #stored: McpOAuthState;
  #codeVerifier = '';

  constructor(options: OAuthRunOptions) {
    const { redirectUrl, clientId, clientSecret, state } = options;
    this.#options = options;
    this.#stored = options.stored;
    this.#provider = {
      redirectUrl,
      clientMetadata: {
        client_name: APP_NAME,
        software_id: APP_SLUG,
        software_version: '1',
        // A later sign-in may find this run's port taken.
        redirect_uris: [...new Set([redirectUrl, ...CALLBACK_PORTS.map(redirectUrlFor)])],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
      },
      ...(state !== undefined && { state: () => state }),
      clientInformation: () => {
        const registered = this.#stored.clientInformation;
        if (clientId === undefined) return registered;
        return {
          ...(registered?.client_id === clientId ? registered : { client_id: clientId }),
          ...(clientSecret !== undefined && { client_secret: clientSecret }),
        };
      },
      saveClientInformation: (clientInformation) => this.#save({ clientInformation }),
      tokens: () => (options.skipRefresh ? undefined : this.#stored.tokens),
      saveTokens: (tokens) =>
        this.#save({
          tokens,
          tokensExpireAt: tokens.expires_in === undefined ? undefined : Date.now() + tokens.expires_in * 1_000,
        }),
      saveCodeVerifier: (verifier) => void (this.#codeVerifier = verifier),
      codeVerifier: () => this.#codeVerifier,
      discoveryState: () => this.#stored.discovery,
      saveDiscoveryState: (discovery) => this.#save({ discovery }),
      invalidateCredentials: (what) =>
        this.#save({
          tokens: undefined,
          tokensExpireAt: undefined,
          ...(what === 'all' && { clientInformation: undefined }),
        }),
      redirectToAuthorization: (url) => options.onRedirect(url),
    };
  }

  /** Discovers, registers and refreshes as far as needed, and else sends for the browser. */
  begin({ resourceMetadataUrl, scope }: ChallengeHints): Promise<boolean> {
    return this.#step({ resourceMetadataUrl, scope });
  }

  async exchange({ code, iss }: AuthorizationAnswer, scope: string | undefined): Promise<boolean> {
    const { authorizationServerMetadata, authorizationServerUrl = '' } = this.#stored.discovery ?? {};
    const issuer = authorizationServerMetadata?.issuer ?? authorizationServerUrl;
    // Another server's code must not be handed to this one.
    if (iss !== undefined && iss.replace(/\/$/, '') !== issuer.replace(/\/$/, ''))
      throw new Error('The sign-in came back from another authorization server than the one that was asked');
    return this.#step({ authorizationCode: code, scope });
  }

  async #step(step: { resourceMetadataUrl?: URL; scope?: string; authorizationCode?: string }): Promise<boolean> {
    const { serverUrl, signal } = this.#options;
    const result = await auth(this.#provider, {
      serverUrl,
      ...step,
      fetchFn: (url, init) =>
        fetch(url, {
          ...init,
          signal: AbortSignal.any([AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(signal ? [signal] : [])]),
        }),
    });
    return result === 'AUTHORIZED';
  }

  async #save(change: Partial<McpOAuthState>): Promise<void> {
    this.#options.signal?.throwIfAborted();
    this.#stored = { ...this.#stored, ...change };
    await this.#options.store.save(this.#stored);
  }
}
