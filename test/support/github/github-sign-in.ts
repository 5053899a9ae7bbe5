/*
 * Adds the device sign-in to the server: it hands out a code, answers polls and renewals with new
 * token pairs, and serves the user's profile and picture. A test sets `approvedBy`, the next poll
 * turns it into a token in the server's `tokens`, and from there later requests get their viewer.
 * The lifetime is only told to the client; nothing here removes an access token when it has
 * passed.
 */
import { type Fields, type GitHubServer, Reply } from './github-server.ts';

export const CLIENT_ID = 'test-client';
export const USER_CODE = 'WDJB-MJHT';
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkqP9fDwADhQH/6Z6xVQAAAABJRU5ErkJggg==',
  'base64',
);

/** The device flow, with tokens that expire and refresh tokens that can be redeemed once. */
export class GitHubSignIn {
  /** Who has entered the code; the next poll takes it. */
  approvedBy: string | undefined;
  /** In seconds. */
  tokenLifetime = 8 * 3_600;
  readonly refreshTokens = new Map<string, string>();
  readonly #server: GitHubServer;
  #issued = 0;

  constructor(server: GitHubServer) {
    this.#server = server;
    const code = {
      device_code: 'device-code',
      user_code: USER_CODE,
      verification_uri: 'https://github.com/login/device',
      interval: 1,
    };
    server.site.set('/login/device/code', () => new Reply(200, code));
    server.site.set('/login/oauth/access_token', (_url, body) => new Reply(200, this.#grant(body)));
    server.site.set('/avatars/', () => new Reply(200, PICTURE, { 'content-type': 'image/png' }));
    // The picture's URL is built on each request, as the server has no port yet when this is
    // constructed.
    server.on('GET /user', ({ viewer }) => ({
      login: viewer,
      name: viewer.toUpperCase(),
      avatar_url: `${server.url}/avatars/${viewer}`,
      private_gists: 0,
    }));
  }

  #grant(body: Fields): Fields {
    if (body['client_id'] !== CLIENT_ID) return { error: 'incorrect_client_credentials' };
    const renews = body['grant_type'] === 'refresh_token';
    const login = renews ? this.refreshTokens.get(body['refresh_token']) : this.approvedBy;
    if (!login) return { error: renews ? 'bad_refresh_token' : 'authorization_pending' };
    // Each grant uses up what it rests on: a second try with the same refresh token gets
    // `bad_refresh_token`, a second poll `authorization_pending`.
    if (renews) this.refreshTokens.delete(body['refresh_token']);
    else this.approvedBy = undefined;
    this.#issued += 1;
    const [access, refresh] = [`ghu_issued${this.#issued}`, `ghr_issued${this.#issued}`];
    this.#server.tokens.set(access, login);
    this.refreshTokens.set(refresh, login);
    return {
      access_token: access,
      expires_in: this.tokenLifetime,
      refresh_token: refresh,
      refresh_token_expires_in: 15_897_600,
    };
  }
}
