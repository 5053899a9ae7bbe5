import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Reply } from '../../../../test/support/github/github-server.ts';
import { CLIENT_ID } from '../../../../test/support/github/github-sign-in.ts';
import { GitHubStandIn, TOKEN } from '../../../../test/support/github/github-stand-in.ts';
import { GITHUB_ACCOUNTS_REF, LEGACY_GITHUB_TOKEN_REF } from '../../../lib/secrets/secret-refs.ts';
import { CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import { VaultUnavailableError } from '../../secrets/secrets-service.ts';
import { GitHubContext } from '../github-context.ts';
import { type AccountVault, GitHubAccountStore } from './github-account-store.ts';
import { GitHubAuthService } from './github-auth-service.ts';
import { GitHubOAuth } from './github-oauth.ts';

/** Instances of the app that share one vault. */
async function setUp() {
  // Disposed of in reverse order when a test's `await using` scope ends, also after a failed
  // expectation: first the directory, then the server.
  const stack = new AsyncDisposableStack();
  const github = stack.use(await new GitHubStandIn().listen());
  const root = stack.adopt(mkdtempSync(join(tmpdir(), 'github-auth-')), (path) => rmSync(path, { recursive: true }));
  const records = new Map<string, string>();
  const keychain = { isLocked: false };
  const vault: AccountVault = {
    exists: async (ref) => records.has(ref),
    // A locked keychain blocks decrypting but not `exists`, so the store still sees that a record
    // is there.
    resolve: async (ref) => (keychain.isLocked ? Promise.reject(new VaultUnavailableError()) : records.get(ref)!),
    save: async (value, ref = '') => (records.set(ref, value), ref),
    remove: async (ref) => void records.delete(ref),
    requireKeychain: async () => {
      if (keychain.isLocked) throw new VaultUnavailableError();
    },
  };
  // Every instance has its own store and mutex object over the same records and directory. The
  // single short recovery delay keeps refused renewals quick.
  const instance = (clientId = CLIENT_ID) =>
    new GitHubAuthService({
      store: new GitHubAccountStore(vault, new CrossProcessMutex('github', root)),
      oauth: new GitHubOAuth({ clientId, signInBaseUrl: github.url, apiBaseUrl: github.url }),
      inlineAvatar: async () => null,
      recoveryDelaysMs: [20],
    });
  const auth = instance();
  const signIn = (login: string) => {
    github.signIn.approvedBy = login;
    return auth.pollAccessToken('device-code');
  };
  // The active account is marked with a star. Asking for the status can also read the profile and
  // renew the token, so this is more than a look at the list.
  const logins = async () => (await auth.status()).accounts.map(({ login, active }) => (active ? `*${login}` : login));
  return {
    github,
    auth,
    instance,
    signIn,
    logins,
    records,
    keychain,
    [Symbol.asyncDispose]: () => stack.disposeAsync(),
  };
}

test('accounts are signed in once each, switched and signed out, and the one used last takes over', async () => {
  await using world = await setUp();
  const { auth, signIn, logins, keychain } = world;
  keychain.isLocked = true;
  await expect(auth.startDeviceFlow()).rejects.toThrow('keychain is missing or locked');
  keychain.isLocked = false;
  expect(await auth.startDeviceFlow()).toMatchObject({ expiresIn: 900, interval: 1 });
  // Nobody has approved the code yet, so the poll stays pending.
  expect(await auth.pollAccessToken('device-code')).toEqual({ status: 'pending' });
  // The second sign-in of bo updates the entry that is there. That makes three accounts out of
  // four tokens, with the fourth belonging to bo.
  for (const login of ['ada', 'bo', 'cy', 'bo']) expect(await signIn(login)).toEqual({ status: 'authorized' });
  expect([await logins(), await auth.resolveToken()]).toEqual([['ada', '*bo', 'cy'], 'ghu_issued4']);
  const [ada] = (await auth.status()).accounts;
  expect((await auth.switchAccount(ada!.id)).user).toMatchObject({ login: 'ada', name: 'ADA' });
  await auth.logout();
  // bo signed in after cy, so bo was used last and takes over from ada.
  expect(await logins()).toEqual(['*bo', 'cy']);
  await expect(auth.switchAccount(ada!.id)).rejects.toThrow('no longer signed in');

  // Without a client id the instance gives no token but leaves the list as it is. One with a
  // different id discards the active account, bo, and doesn't touch cy. The token is resolved
  // before the logins are read, as the array is evaluated in order.
  expect([await world.instance('').resolveToken(), await logins()]).toEqual([undefined, ['*bo', 'cy']]);
  expect([await world.instance('another').resolveToken(), await logins()]).toEqual([undefined, ['*cy']]);
});

test.each([
  [{ error: 'slow_down' }, { status: 'pending' }],
  [{ error: 'access_denied' }, { status: 'expired' }],
  [{}, { status: 'error', message: 'unknown_error' }],
  [undefined, { status: 'retrying', message: expect.stringMatching(/^GitHub could not be reached \(\w+\)/) }],
])('a poll that is answered %j', async (answer, result) => {
  await using world = await setUp();
  // The row without an answer takes the network away, which is the one case here that ends in
  // `retrying`.
  if (answer) world.github.site.set('/login/oauth/access_token', () => new Reply(200, answer));
  else world.github.trouble = { kind: 'offline' };
  expect(await world.auth.pollAccessToken('device-code')).toEqual(result);
});

test('instances redeem a refresh token once between them, and only GitHub’s refusal costs the account', async () => {
  await using world = await setUp();
  const { github, auth, logins } = world;
  // Sixty seconds are less than the five minutes of leeway, so the token is due for renewal from
  // the start.
  github.signIn.tokenLifetime = 60;
  await world.signIn('ada');
  github.trouble = { kind: 'offline' };
  // The renewal fails offline, but the old token still has time left and is handed out.
  expect(await auth.resolveToken()).toBe('ghu_issued1');

  github.trouble = undefined;
  // Two minutes on, the 60-second token has expired. Just `Date` is faked, so the real timers
  // behind the waits keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  const renewal = github.site.get('/login/oauth/access_token');
  github.site.set('/login/oauth/access_token', () => new Reply(503, 'Unicorn!'));
  // With the old token expired there is nothing to fall back on, so the failure is passed on. The
  // account stays, as the renewal below shows.
  await expect(auth.resolveToken()).rejects.toThrow('HTTP 503');
  if (renewal) github.site.set('/login/oauth/access_token', renewal);
  // An hour is well past the leeway, so the renewed token isn't due again at once.
  github.signIn.tokenLifetime = 3_600;
  const sibling = world.instance();
  // Two calls in each of two instances end with the same second token. A second redemption would
  // have brought `ghu_issued3`.
  expect(new Set(await Promise.all([auth, sibling, auth, sibling].map((each) => each.resolveToken())))).toEqual(
    new Set(['ghu_issued2']),
  );

  github.signIn.refreshTokens.clear();
  expect([await auth.resolveToken(true), await logins()]).toEqual([undefined, []]);
});

test('a provider runs as the account, renews its token when GitHub refuses it, and falls back to the project’s', async () => {
  await using world = await setUp();
  const { github, auth } = world;
  vi.stubEnv('RERORUV_GITHUB_API_URL', github.url);
  onTestFinished(() => void vi.unstubAllEnvs());
  const context = new GitHubContext({
    ipc: { handle() {} },
    auth,
    resolveGitToken: async (id) => (id === 'with-token' ? TOKEN : undefined),
  });
  const tokenUsedIn = async (projectId: string) => {
    const { provider, target } = await context.repositoryTarget([projectId, 'acme', 'ledger-api']);
    await provider.metadata.listRepositoryLabels(target);
    // Taken from the request that arrived, which shows the token really used and not just the one
    // resolved.
    return github.requests.at(-1)?.token;
  };
  await expect(context.pullRequestTarget(['bare', ''])).rejects.toThrow('Sign in to GitHub first');
  expect(await tokenUsedIn('with-token')).toBe(TOKEN);
  await world.signIn('bo');
  // The first token is now refused, so the request has to be repeated with a renewed one. Falling
  // back to the project's token would show as `TOKEN`.
  github.tokens.delete('ghu_issued1');
  expect(await tokenUsedIn('with-token')).toBe('ghu_issued2');
});

test('an older version’s credential survives a locked keychain, then moves into the list', async () => {
  await using world = await setUp();
  const { records, keychain, logins } = world;
  records.set(LEGACY_GITHUB_TOKEN_REF, JSON.stringify({ version: 1, accessToken: TOKEN }));
  keychain.isLocked = true;
  // The status reports signed out without touching the record, which is why the next read can
  // still move it.
  expect(await logins()).toEqual([]);
  keychain.isLocked = false;
  expect([await logins(), [...records.keys()]]).toEqual([['*ada'], [GITHUB_ACCOUNTS_REF]]);
  // An unknown version is unusable: the list reads as empty and its record is removed from the
  // vault.
  records.set(GITHUB_ACCOUNTS_REF, JSON.stringify({ version: 9, accounts: [] }));
  expect([await logins(), records.size]).toEqual([[], 0]);
});
