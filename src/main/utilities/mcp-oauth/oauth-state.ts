/*
 * Keeps the OAuth grant of one server as a single JSON record in the vault, under a reference made
 * from the utility's id. The store checks the shape on loading and writes the record whole on
 * saving, so callers merge their changes first. A separate helper reads a display name from the ID
 * token.
 */
import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { mcpOAuthStateRef } from '../../../lib/secrets/secret-refs.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';

export type OAuthVault = Pick<SecretsService, 'isAvailable' | 'resolveOrNull' | 'save' | 'remove'>;

/** All that is secret about the grant of one server. */
export interface McpOAuthState {
  /** Whom the grant is for; it is never sent elsewhere. */
  serverOrigin: string;
  tokens?: OAuthTokens;
  /**
   * In milliseconds since the epoch; absent when the server gave no lifetime.
   */
  tokensExpireAt?: number;
  clientInformation?: OAuthClientInformationMixed;
  /**
   * Kept after the sign-in because the revocation endpoint is looked up here.
   */
  discovery?: OAuthDiscoveryState;
}

export class VaultMcpOAuthStateStore {
  readonly #vault: OAuthVault;
  readonly #utilityId: string;

  constructor(vault: OAuthVault, utilityId: string) {
    this.#vault = vault;
    this.#utilityId = utilityId;
  }

  /** A record that cannot be read is no grant. */
  async load(): Promise<McpOAuthState | undefined> {
    const state = parseJson((await this.#vault.resolveOrNull(mcpOAuthStateRef(this.#utilityId))) ?? '');
    // Errors from the vault are not caught, so a locked vault is not mistaken for a missing grant.
    return isState(state) ? state : undefined;
  }

  async save(state: McpOAuthState): Promise<void> {
    const metadata = { scope: 'mcp-oauth', ownerId: this.#utilityId, label: 'Capability sign-in' };
    await this.#vault.save(JSON.stringify(state), mcpOAuthStateRef(this.#utilityId), metadata);
  }

  clear(): Promise<void> {
    return this.#vault.remove(mcpOAuthStateRef(this.#utilityId));
  }
}

function isState(value: unknown): value is McpOAuthState {
  if (!isRecord(value) || typeof value.serverOrigin !== 'string') return false;
  // A record without tokens is valid: it may hold just the origin or a client registration.
  return value.tokens === undefined || (isRecord(value.tokens) && typeof value.tokens.access_token === 'string');
}

/** Who signed in. The token's signature is not checked, so this is for display only. */
export function accountLabelFrom(tokens: Pick<OAuthTokens, 'id_token'> | undefined): string | undefined {
  // The claims are the second of the parts between the dots, so "h.p.s" is read at "p".
  const claims = parseJson(Buffer.from(tokens?.id_token?.split('.')[1] ?? '', 'base64url').toString());
  if (!isRecord(claims)) return undefined;
  // The first usable claim wins: a blank email and the name "Dev" give "Dev". Labels with control
  // characters are passed over.
  return [claims.email, claims.preferred_username, claims.name, claims.sub]
    .map((claim) => (typeof claim === 'string' ? claim.trim() : ''))
    .find((label) => label !== '' && !/\p{Cc}/u.test(label));
}
