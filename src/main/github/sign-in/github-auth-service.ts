/*
 * Signs accounts in through the device flow and hands out a usable access token for the active
 * one. A sign-in starts with `startDeviceFlow`, and the caller then polls until the credentials
 * arrive and are stored. Each request for a token goes through the store, and a token close to
 * expiry is renewed under the store's lock, because a refresh token can be redeemed once and other
 * instances share it. Failures to reach GitHub keep an account, while a refused refresh token
 * removes it. Profiles are cached in memory by account id and dropped when the credentials change.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import type {
  GitHubAuthStatus,
  GitHubDeviceCode,
  GitHubPollResult,
  GitHubProfile,
} from '../../../lib/types/source-control/github.ts';
import { Logger } from '../../base/logger.ts';
import { isNetworkError } from '../../base/network-error.ts';
import { clearRepeatedFailure, reportRepeatedFailure } from '../../base/repeated-failure.ts';
import {
  type GitHubAccount,
  type GitHubAccountList,
  type GitHubAccountStore,
  type GitHubCredentials,
  newAccount,
} from './github-account-store.ts';
import { type GitHubOAuth, GitHubOAuthError } from './github-oauth.ts';

const TOKEN_REFRESH_LEEWAY_MS = 5 * 60_000;
const GITHUB_USER_CACHE_TTL_MS = 10 * 60_000;
/**
 * The waits between looks at the store after a refusal, 2.5 seconds in all. The accounts lock is
 * held meanwhile.
 */
const REFUSED_REFRESH_RECOVERY_DELAYS_MS = [250, 750, 1_500];
/**
 * Answers that settle the fate of a refresh token. Any other error code leaves the account in
 * place.
 */
const DEAD_REFRESH_TOKEN_ERRORS = new Set(['incorrect_client_credentials', 'bad_refresh_token', 'invalid_grant']);
const NOT_CONFIGURED = 'GitHub client ID is not configured';
/**
 * The same text is used to report a failure and to clear it after a success, so both have to name
 * the same entry.
 */
const INCIDENTS = {
  status: 'The GitHub accounts could not be read',
  deviceFlow: 'GitHub device code request failed',
  poll: 'GitHub token poll failed',
  refresh: 'GitHub token renewal failed',
};

interface AuthOptions {
  store: GitHubAccountStore;
  oauth: GitHubOAuth;
  /** Null when the picture can't be had. */
  inlineAvatar: (url: string) => Promise<string | null>;
  recoveryDelaysMs?: readonly number[];
}

/**
 * No expiry means live. A token with four minutes left is live without a margin, but not with one
 * of five minutes.
 */
const isLive = (expiresAt: number | undefined, marginMs = 0): boolean =>
  expiresAt === undefined || expiresAt > Date.now() + marginMs;
const activeOf = ({ accounts, activeId }: GitHubAccountList) => accounts.find(({ id }) => id === activeId);

/** Signs accounts in with GitHub's device flow, and hands out the token of the one that is active. */
export class GitHubAuthService {
  readonly #store: GitHubAccountStore;
  readonly #oauth: GitHubOAuth;
  readonly #inlineAvatar: AuthOptions['inlineAvatar'];
  readonly #recoveryDelaysMs: readonly number[];
  readonly #configured: boolean;
  readonly #profiles = new Map<string, { profile: GitHubProfile; readAt: number }>();
  /**
   * Callers in this instance who need the same account renewed share one run and its result.
   */
  readonly #renewals = new SingleFlight<string | undefined>();

  constructor({ store, oauth, inlineAvatar, recoveryDelaysMs = REFUSED_REFRESH_RECOVERY_DELAYS_MS }: AuthOptions) {
    this.#store = store;
    this.#oauth = oauth;
    this.#inlineAvatar = inlineAvatar;
    this.#recoveryDelaysMs = recoveryDelaysMs;
    this.#configured = oauth.clientId !== '';
  }

  /** Never fails: what can't be read is signed out. */
  async status(): Promise<GitHubAuthStatus> {
    const signedOut = {
      connected: false,
      configured: this.#configured,
      user: null,
      accounts: [],
      activeAccountId: null,
    };
    if (!this.#configured) return signedOut;
    try {
      const active = await this.#active();
      if (active) await this.#refreshProfile(active);
      // Read again after the profile, because refreshing it may have stored a new login or
      // discarded the account.
      const { accounts, activeId } = await this.#store.read();
      clearRepeatedFailure(INCIDENTS.status);
      return {
        connected: activeId !== null,
        configured: true,
        user: this.#profiles.get(activeId ?? '')?.profile ?? null,
        accounts: accounts.map(({ id, login, name }) => ({ id, login, name, active: id === activeId })),
        activeAccountId: activeId,
      };
    } catch (error) {
      reportRepeatedFailure(INCIDENTS.status, error);
      return signedOut;
    }
  }

  async startDeviceFlow(): Promise<GitHubDeviceCode> {
    if (!this.#configured) throw new Error(NOT_CONFIGURED);
    // Checked before a code is requested, so that nobody approves a sign-in whose credentials
    // couldn't be kept.
    await this.#store.requireKeychain();
    try {
      const code = await this.#oauth.requestDeviceCode();
      clearRepeatedFailure(INCIDENTS.deviceFlow);
      const { verificationUri, expiresIn, interval } = code;
      Logger.info('GitHub device flow started', { verificationUri, expiresIn, interval });
      return code;
    } catch (error) {
      reportRepeatedFailure(INCIDENTS.deviceFlow, error);
      throw error;
    }
  }

  /** Never fails. The caller keeps to the code's interval and expiry. */
  async pollAccessToken(deviceCode: string): Promise<GitHubPollResult> {
    if (!this.#configured) return { status: 'error', message: NOT_CONFIGURED };
    try {
      const credentials = await this.#oauth.redeemDeviceCode(deviceCode);
      clearRepeatedFailure(INCIDENTS.poll);
      await this.#addAccount(credentials);
      Logger.info('GitHub account signed in and stored in the secure vault');
      return { status: 'authorized' };
    } catch (error) {
      if (error instanceof GitHubOAuthError) {
        // An OAuth error is still an answer from GitHub, so the connection works and the reported
        // incident is over.
        clearRepeatedFailure(INCIDENTS.poll);
        return pollResultOf(error.code);
      }
      // A network error tells the caller to go on polling. Anything else, such as a vault that
      // can't save, is reported as an error.
      if (!isNetworkError(error)) return { status: 'error', message: errorText(error) };
      reportRepeatedFailure(INCIDENTS.poll, error);
      return { status: 'retrying', message: errorText(error) };
    }
  }

  async switchAccount(id: string): Promise<GitHubAuthStatus> {
    await this.#store.change((list) => {
      const account = list.accounts.find((each) => each.id === id);
      // The account may have been removed since the caller saw the list. Throwing inside the edit
      // leaves the stored list unchanged.
      if (!account) throw new Error('That GitHub account is no longer signed in');
      account.lastUsedAt = Date.now();
      list.activeId = id;
    });
    return this.status();
  }

  /** Of the active account; the one used last before it takes over. */
  async logout(): Promise<void> {
    const active = await this.#active();
    if (active) await this.#removeAccount(active.id);
  }

  async activeAccountId(): Promise<string | undefined> {
    return (await this.#active())?.id;
  }

  /** The active account's token, renewed when it is about to expire or GitHub has refused it. */
  async resolveToken(forceRefresh = false): Promise<string | undefined> {
    // Undefined when no account is active or its credentials had to be discarded. A renewal that
    // fails for other reasons may reject instead.
    const active = await this.#active();
    return active && this.#tokenForAccount(active, forceRefresh);
  }

  /** A launch without a client id leaves the accounts alone. */
  async #active(): Promise<GitHubAccount | undefined> {
    return this.#configured ? activeOf(await this.#store.read()) : undefined;
  }

  async #addAccount(credentials: GitHubCredentials): Promise<void> {
    const login = (await this.#oauth.fetchUser(credentials.accessToken))?.login;
    await this.#store.change((list) => {
      // Matched by login, so signing in again replaces the credentials and keeps the id. If GitHub
      // gives no login, nothing matches and an account with an empty login is added.
      const known = list.accounts.find((each) => each.login === login);
      const account = known
        ? Object.assign(known, { credentials, lastUsedAt: Date.now() })
        : newAccount(login ?? '', credentials);
      if (!known) list.accounts.push(account);
      list.activeId = account.id;
      // The next status then reads the profile with the new credentials.
      this.#profiles.delete(account.id);
    });
  }

  #removeAccount(id: string): Promise<void> {
    this.#profiles.delete(id);
    return this.#store.change((list) => {
      list.accounts = list.accounts.filter((account) => account.id !== id);
      // Removing an account that isn't active leaves the choice alone. If the active one goes and
      // the others were last used at 100 and 200, the one with 200 takes over; with none left the
      // id is null.
      if (list.activeId === id)
        list.activeId = list.accounts.toSorted((a, b) => b.lastUsedAt - a.lastUsedAt)[0]?.id ?? null;
    });
  }

  async #discardAccount(id: string, reason: string): Promise<undefined> {
    Logger.info(`A GitHub account is signed out because ${reason}`);
    // A failed removal is logged and not thrown, so the caller gets no token either way.
    await this.#removeAccount(id).catch((error: unknown) => Logger.error('GitHub account removal failed', error));
    return undefined;
  }

  async #tokenForAccount({ id, credentials }: GitHubAccount, forceRefresh: boolean): Promise<string | undefined> {
    const { clientId, accessToken, accessTokenExpiresAt, refreshToken, refreshTokenExpiresAt } = credentials;
    // GitHub redeems a refresh token just for the client it was issued to, so these credentials
    // couldn't be renewed here.
    if (clientId && clientId !== this.#oauth.clientId) {
      Logger.error(
        `GitHub credentials were issued to client ID ${clientId}, but this build is configured with ${this.#oauth.clientId}`,
      );
      return this.#discardAccount(id, 'they belong to a different GitHub client ID');
    }
    // Nothing can be redeemed, so the access token is used until it expires, and `forceRefresh`
    // makes no difference.
    if (!refreshToken || !isLive(refreshTokenExpiresAt)) {
      return isLive(accessTokenExpiresAt)
        ? accessToken
        : this.#discardAccount(id, 'the access token has expired and no usable refresh token is left');
    }
    // A token with six minutes left is returned as it is, one with four is renewed first.
    if (!forceRefresh && isLive(accessTokenExpiresAt, TOKEN_REFRESH_LEEWAY_MS)) return accessToken;
    // Calls of this instance are joined before the lock is taken. The refresh token read before
    // the wait goes along, so that a change made meanwhile can be noticed.
    return this.#renewals.run(id, () =>
      this.#store.locked(() => this.#renewCredentials(id, refreshToken, credentials)),
    );
  }

  /** Under the lock, for which it may have waited while another instance redeemed the same refresh token. */
  async #renewCredentials(id: string, refreshToken: string, before: GitHubCredentials): Promise<string | undefined> {
    try {
      // The store is asked first: if it holds a different refresh token, another instance was
      // faster, and redeeming the old one again would be refused.
      return (await this.#credentialRotatedBySibling(id, refreshToken)) ?? (await this.#exchange(id, refreshToken));
    } catch (error) {
      if (error instanceof GitHubOAuthError && DEAD_REFRESH_TOKEN_ERRORS.has(error.code)) {
        // A refusal may just mean that the token was redeemed elsewhere, so the store gets some
        // time to show a newer one before the account is discarded.
        const recovered = await this.#credentialAfterRefusal(id, refreshToken);
        return recovered ?? this.#discardAccount(id, `GitHub refused the refresh token (${error.code})`);
      }
      reportRepeatedFailure(INCIDENTS.refresh, error);
      // An outage or server error says nothing about the refresh token. A newer stored token comes
      // first, then the old access token if it has time left; otherwise the error goes to the
      // caller.
      const token = await this.#credentialRotatedBySibling(id, refreshToken);
      if (token) return token;
      if (isLive(before.accessTokenExpiresAt)) return before.accessToken;
      // Only GitHub's refusal is a sign-out: whoever seemed signed out would act with the project's own token.
      throw error;
    }
  }

  async #exchange(id: string, refreshToken: string): Promise<string> {
    const credentials = await this.#oauth.redeemRefreshToken(refreshToken);
    // Redeeming has used up the old refresh token, so the new credentials are stored before the
    // access token is returned. The lock is already held here, and `change` enters it again.
    await this.#store.change(({ accounts }) => {
      for (const account of accounts)
        if (account.id === id) Object.assign(account, { credentials, lastUsedAt: Date.now() });
    });
    this.#profiles.delete(id);
    clearRepeatedFailure(INCIDENTS.refresh);
    Logger.info('GitHub access token refreshed');
    return credentials.accessToken;
  }

  async #credentialRotatedBySibling(id: string, previousRefreshToken: string): Promise<string | undefined> {
    try {
      const stored = (await this.#store.find(id))?.credentials;
      // An unchanged refresh token means that nobody has renewed the account, and a missing one
      // leaves nothing to compare.
      if (!stored?.refreshToken || stored.refreshToken === previousRefreshToken) return undefined;
      // The other instance's access token may have expired by now too. Its refresh token is newer
      // than the one known here, so that one is redeemed.
      return isLive(stored.accessTokenExpiresAt) ? stored.accessToken : await this.#exchange(id, stored.refreshToken);
    } catch (error) {
      Logger.error('GitHub token recovery after a rotated refresh token failed', error);
      // Failure looks the same as no rotation, which lets the callers go on to their own fallback.
      return undefined;
    }
  }

  /** GitHub refuses a token that another instance has just redeemed as it does a dead one, and that instance stores the new one a little later. */
  async #credentialAfterRefusal(id: string, previousRefreshToken: string): Promise<string | undefined> {
    // The first look comes without a wait. With the default delays there are four looks, and the
    // first token found ends the loop.
    for (const delay of [0, ...this.#recoveryDelaysMs]) {
      await sleep(delay);
      const token = await this.#credentialRotatedBySibling(id, previousRefreshToken);
      if (token) return token;
    }
    return undefined;
  }

  async #refreshProfile(account: GitHubAccount): Promise<void> {
    const { id } = account;
    // An account that isn't cached counts as read at time zero, so its profile is due at once.
    if (Date.now() - (this.#profiles.get(id)?.readAt ?? 0) < GITHUB_USER_CACHE_TTL_MS) return;
    // A failed renewal leaves the cached profile as it is and doesn't spoil the status.
    const token = await this.#tokenForAccount(account, false).catch(() => undefined);
    const user = token && (await this.#oauth.fetchUser(token));
    if (!user) return;
    const { login, name, avatarUrl } = user;
    // An address that ends in `?v=4` gets `&s=128` added, one without a query gets `?s=128`.
    const inlined = avatarUrl && (await this.#inlineAvatar(`${avatarUrl}${avatarUrl.includes('?') ? '&' : '?'}s=128`));
    // If the picture can't be inlined, its remote address is kept instead.
    this.#profiles.set(id, { profile: { login, name, avatarUrl: inlined || avatarUrl }, readAt: Date.now() });
    // Saves taking the lock and writing the vault when the stored names are already right.
    if (login === account.login && name === account.name) return;
    await this.#store.change(({ accounts }) => {
      for (const each of accounts) if (each.id === id) Object.assign(each, { login, name });
    });
  }
}

function pollResultOf(code: string): GitHubPollResult {
  // Being told to slow down isn't the end of the sign-in, so it counts as waiting.
  if (code === 'authorization_pending' || code === 'slow_down') return { status: 'pending' };
  // A denied code is as useless as an expired one: both need a new device flow.
  if (code === 'expired_token' || code === 'access_denied') return { status: 'expired' };
  return { status: 'error', message: code };
}
