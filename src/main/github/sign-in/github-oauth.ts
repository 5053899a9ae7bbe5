import { retry } from '../../../lib/async/timing.ts';
import type { GitHubDeviceCode, GitHubProfile } from '../../../lib/types/source-control/github.ts';
import { Logger } from '../../base/logger.ts';
import { explainSilence, isNetworkError, networkErrorCode } from '../../base/network-error.ts';
import { GitHubProviderApiCore, USER_AGENT } from '../provider/api-core.ts';
import { readId, readString } from '../../../lib/formats/payload.ts';
import type { GitHubCredentials } from './github-account-store.ts';

const GITHUB_OAUTH_SCOPES = 'repo workflow read:org notifications';
const NETWORK_TIMEOUT_MS = 10_000;
const DEVICE_CODE_RETRY_DELAYS_MS = [400, 1_200];

/** GitHub answers a refusal with status 200 and this code. */
export class GitHubOAuthError extends Error {
  override readonly name = 'GitHubOAuthError';
  readonly code: string;

  constructor(code: string, description: string | null) {
    super(description ?? code);
    this.code = code;
  }
}

interface OAuthSettings {
  clientId: string;
  signInBaseUrl: string;
  apiBaseUrl: string;
}

/** The requests of GitHub's device flow and of the renewal of its tokens. */
export class GitHubOAuth {
  readonly clientId: string;
  readonly #signInBaseUrl: string;
  readonly #apiBaseUrl: string;

  constructor({ clientId, signInBaseUrl, apiBaseUrl }: OAuthSettings) {
    this.clientId = clientId;
    this.#signInBaseUrl = signInBaseUrl;
    this.#apiBaseUrl = apiBaseUrl;
  }

  async requestDeviceCode(): Promise<GitHubDeviceCode> {
    const answer = await retry(() => this.#postJson('/login/device/code', { scope: GITHUB_OAUTH_SCOPES }), {
      delaysMs: DEVICE_CODE_RETRY_DELAYS_MS,
      retryable(error) {
        if (isNetworkError(error)) Logger.dev('GitHub device code request failed, retrying');
        return isNetworkError(error);
      },
    });
    const deviceCode = readString(answer, 'device_code');
    const userCode = readString(answer, 'user_code');
    const verificationUri = readString(answer, 'verification_uri');
    if (!deviceCode || !userCode || !verificationUri)
      throw new Error('GitHub device flow returned an incomplete response');
    return {
      deviceCode,
      userCode,
      verificationUri,
      expiresIn: readId(answer, 'expires_in') ?? 900,
      interval: readId(answer, 'interval') ?? 5,
    };
  }

  redeemDeviceCode(deviceCode: string): Promise<GitHubCredentials> {
    return this.#requestToken({ device_code: deviceCode, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' });
  }

  /** A refresh token can be redeemed once. */
  redeemRefreshToken(refreshToken: string): Promise<GitHubCredentials> {
    return this.#requestToken({ grant_type: 'refresh_token', refresh_token: refreshToken }, refreshToken);
  }

  /** Undefined for every failure. */
  async fetchUser(token: string): Promise<GitHubProfile | undefined> {
    const api = new GitHubProviderApiCore({ token, baseUrl: this.#apiBaseUrl, timeoutMs: NETWORK_TIMEOUT_MS });
    const user = await api.request('/user').catch(() => null);
    const login = readString(user, 'login');
    return login ? { login, name: readString(user, 'name'), avatarUrl: readString(user, 'avatar_url') } : undefined;
  }

  async #requestToken(grant: object, fallbackRefreshToken?: string): Promise<GitHubCredentials> {
    const answer = await this.#postJson('/login/oauth/access_token', grant);
    const accessToken = readString(answer, 'access_token');
    if (!accessToken)
      throw new GitHubOAuthError(
        readString(answer, 'error') ?? 'unknown_error',
        readString(answer, 'error_description'),
      );
    const refreshToken = readString(answer, 'refresh_token') || fallbackRefreshToken;
    const accessSeconds = readId(answer, 'expires_in');
    const refreshSeconds = readId(answer, 'refresh_token_expires_in');
    return {
      version: 1,
      accessToken,
      clientId: this.clientId,
      ...(refreshToken && { refreshToken }),
      ...(accessSeconds && { accessTokenExpiresAt: Date.now() + accessSeconds * 1_000 }),
      ...(refreshSeconds && { refreshTokenExpiresAt: Date.now() + refreshSeconds * 1_000 }),
    };
  }

  async #postJson(path: string, fields: object): Promise<unknown> {
    const signal = AbortSignal.timeout(NETWORK_TIMEOUT_MS);
    try {
      const response = await fetch(this.#signInBaseUrl + path, {
        method: 'POST',
        headers: { Accept: 'application/json', 'Content-Type': 'application/json', 'User-Agent': USER_AGENT },
        body: JSON.stringify({ client_id: this.clientId, ...fields }),
        // A redirect would carry the refresh token in the body along.
        redirect: 'manual',
        signal,
      });
      if (!response.ok) throw new Error(`GitHub returned HTTP ${response.status}`);
      return await response.json();
    } catch (error) {
      if (signal.aborted)
        throw new Error(`GitHub did not answer within ${NETWORK_TIMEOUT_MS / 1_000}s`, { cause: error });
      if (!isNetworkError(error)) throw error;
      const code = networkErrorCode(error);
      const words = `GitHub could not be reached${code ? ` (${code})` : ''}. Check your connection and try again.`;
      throw new Error(explainSilence(error, words), { cause: error });
    }
  }
}
