/*
 * Runs `ProviderAccounts`, the orchestrator and an account registry kept on disk against shell
 * scripts named `codex` and `agy`. Each test gets a temporary home, and HOME and PATH point there
 * before the registry is built, so a sign-in is a plain file that the scripts look for. The tests
 * write such files, then ask for lists, status or logout and compare the answers with what lies on
 * disk. Pi has no script: its account functions are handed to `orchestrate`, and its progress
 * arrives in the shared `events`.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OAuthLoginEvent } from '../../lib/types/providers/provider-account.ts';
import { HarnessAccountRegistry } from './harness-account-registry.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import type { PiAccounts } from '../drivers/pi/accounts/pi-accounts.ts';
import { piSignIn } from '../drivers/pi/accounts/sign-in.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { parseLoginOptions } from './provider-account-ipc.ts';
import { ProviderAccountOrchestrator } from './provider-account-orchestrator.ts';
import { ProviderAccounts } from './provider-account-service.ts';

/**
 * The file `auth` is the whole sign-in state, and its text ends the status line: `ChatGPT` gives
 * `Logged in using ChatGPT`. CODEX_HOME chooses the folder, which lets two accounts live side by
 * side. Logout writes its working directory to `where`, while a file `stuck` makes it exit with 2
 * before anything is removed. The dollar before a brace is escaped because this is a template
 * literal.
 */
const CODEX = `#!/bin/sh
home="\${CODEX_HOME:-$HOME/.codex}"
case "$*" in
  "login status") if [ -f "$home/auth" ]; then echo "Logged in using $(cat "$home/auth")"; else echo "Not logged in"; exit 1; fi ;;
  logout) if [ -f "$home/stuck" ]; then echo "No way" >&2; exit 2; fi; rm -f "$home/auth"; pwd > "$home/where" ;;
esac
`;
/** Signed out, it says so only after other words. */
const AGY = `#!/bin/sh
if [ -f "$HOME/.gemini/known" ]; then echo "gemini-3-pro"; else echo "Looking for models"; echo "Please sign in." >&2; exit 1; fi
`;
/**
 * All three are replaced before each test, so no account, file or event carries over to the next
 * one.
 */
let home: string;
let registry: HarnessAccountRegistry;
let events: OAuthLoginEvent[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'accounts-'));
  mkdirSync(join(home, 'bin'));
  for (const [name, script] of [
    ['codex', CODEX],
    ['agy', AGY],
  ] as const)
    writeFileSync(join(home, 'bin', name), script, { mode: 0o755 });
  vi.stubEnv('HOME', home);
  // The temporary `bin` comes first, so its scripts win over installed programs of the same name.
  // The system folders stay because the scripts need `cat`, `ls`, `rm` and `sleep`.
  vi.stubEnv('PATH', [join(home, 'bin'), '/usr/bin', '/bin'].join(delimiter));
  registry = new HarnessAccountRegistry(new StorageEngine({ root: join(home, 'config') }));
  events = [];
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/**
 * Rejects, so that a call reaching Pi in a test that supplied no Pi functions turns up as an error
 * and not as a quiet success.
 */
const unused = () => Promise.reject(new Error('Pi is not asked here'));
const NO_PI: PiAccounts = { listProviders: async () => [], setApiKey: unused, removeCredential: unused, login: unused };

/**
 * Sign-in for `pi` is built from the argument, and the other ids take what their agent record
 * holds. An id without a record yields undefined, which the first test meets as the state
 * `unsupported`.
 */
function orchestrate(pi = NO_PI): ProviderAccountOrchestrator {
  return new ProviderAccountOrchestrator({
    agents: { isAcpAgentId: (id) => id.startsWith('acp-'), findAcpAgent: async () => undefined },
    acpStatus: () => Promise.reject(new Error('Nobody there')),
    broadcast: (event) => events.push(event),
    signInOf: (id) => (id === 'pi' ? piSignIn(pi) : agentRecord(id)?.signIn),
  });
}

/**
 * Leaves behind the one file that the codex script checks. The folder is made first because
 * `.codex` does not exist in a fresh home.
 */
const signIn = (folder: string, way: string): void => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'auth'), way);
};

test('a second sign-in gets a place of its own, and each account is signed out alone', async () => {
  const orchestrator = orchestrate();
  const accounts = new ProviderAccounts({ registry, orchestrator, removeAccount: (id) => registry.remove(id) });
  // No account exists yet, so the harness's own home is used and needs no extra environment. That
  // is also why the login plan below says that it changes the global credentials.
  expect(await accounts.loginAccount('codex', {})).toEqual({ environment: {} });
  expect(await orchestrator.beginLogin('codex', { mode: 'device' })).toEqual({
    kind: 'terminal',
    command: join(home, 'bin/codex'),
    args: ['login', '--device-auth'],
    title: 'Sign in to Codex CLI',
    mutatesGlobalCredentials: true,
  });
  signIn(join(home, '.codex'), 'ChatGPT');
  expect(await accounts.list('codex', true)).toMatchObject([
    { id: 'codex.default', providerId: 'openai', containerKind: 'legacy-default' },
  ]);

  // The harness's own home is taken now, so this login gets an id and a CODEX_HOME of its own. The
  // default for `id` is there for the type, as the first login returned none.
  const { id = '', environment } = await accounts.loginAccount('codex', {});
  expect(await orchestrator.beginLogin('codex', {}, environment, id)).toMatchObject({
    accountId: id,
    environment,
    mutatesGlobalCredentials: false,
  });
  // Nothing has been written to the new folder, so finalizing must refuse. The pending account has
  // to survive that refusal, because the same id is finalized a few steps later.
  await expect(accounts.finalizePending(id, 'openai')).rejects.toThrow(
    'The provider did not report a completed sign-in.',
  );
  signIn(environment['CODEX_HOME'] ?? '', 'an API key');
  expect(await accounts.getAuthStatus('codex', undefined, id)).toMatchObject({
    state: 'authenticated',
    accounts: [{ providerId: 'openai' }],
  });
  expect(await accounts.finalizePending(id, 'openai', 'Work')).toMatchObject({
    label: 'Work',
    containerKind: 'managed',
  });
  // Two accounts of one provider would collide under `openai`, so the managed one carries its
  // account id as a suffix.
  expect((await accounts.mergedAuthStatus('codex')).accounts.map((entry) => [entry.id, entry.label])).toEqual([
    ['openai', 'OpenAI'],
    [`openai.${id}`, 'OpenAI'],
  ]);

  // The provider's name fits two accounts here, and logout refuses to pick one. Naming the account
  // settles it, and the file check below shows that the other sign-in is untouched.
  await expect(accounts.logout('codex', 'openai')).rejects.toThrow(
    'OpenAI is connected on 2 accounts. Disconnect it from the accounts tab to choose which one.',
  );
  await accounts.logout('codex', undefined, 'codex.default');
  expect([existsSync(join(home, '.codex/auth')), existsSync(join(environment['CODEX_HOME'] ?? '', 'auth'))]).toEqual([
    false,
    true,
  ]);
  // The script noted where it ran: a logout without a project path starts in the home folder.
  expect(readFileSync(join(home, '.codex/where'), 'utf8').trim()).toBe(home);
  // The harness's own home holds nothing of it now, so the provider's name is enough.
  await accounts.list('codex', true);
  expect((await accounts.getAuthStatus('codex')).state).toBe('authenticated');
  // Only one account is left, so `openai` is clear again and the call gets as far as the program.
  // Its exit code and its stderr text must both reach the caller.
  writeFileSync(join(environment['CODEX_HOME'] ?? '', 'stuck'), '');
  await expect(accounts.logout('codex', 'openai')).rejects.toThrow('Logout failed (codex exited with code 2): No way');
  await expect(accounts.getAuthStatus('codex', undefined, 'gone')).rejects.toThrow(
    'The selected account no longer exists.',
  );
  expect(await accounts.getAuthStatus('unknown')).toMatchObject({ capabilities: null, state: 'unsupported' });
});

test('an account whose provider was not known yet is named or goes, but never while its credentials are in doubt', async () => {
  const accounts = new ProviderAccounts({
    registry,
    orchestrator: orchestrate(),
    removeAccount: (id) => registry.remove(id),
  });
  // Three accounts without a known provider, each in another state: codex will confirm the first,
  // deny the second, and Pi's credentials will be unreadable.
  const [signedIn, signedOut] = [await registry.create('codex', ''), await registry.create('codex', '')];
  const pi = await registry.create('pi', '');
  signIn(registry.containerPath(signedIn.id), 'ChatGPT');
  // JSON that breaks off in the middle may still hold credentials, so the last expectation wants
  // this account kept.
  writeFileSync(join(registry.containerPath(pi.id), 'auth.json'), '{ "openai');
  writeFileSync(join(registry.containerPath(pi.id), 'models.json'), '{}');
  // `toBe` compares identity: the plain and the forced listing, asked at the same time, must hand
  // out the same array.
  const [first, second] = await Promise.all([accounts.list('codex'), accounts.list('codex', true)]);
  expect(first).toBe(second);
  expect(first.map(({ id, providerId }) => [id, providerId])).toEqual([[signedIn.id, 'openai']]);
  expect(existsSync(registry.containerPath(signedOut.id))).toBe(false);
  expect(await accounts.list('pi')).toHaveLength(1);
});

test('a sign-in is kept while its harness cannot tell of it, and named once it can', async () => {
  const removeAccount = (id: string) => registry.remove(id);
  const accounts = new ProviderAccounts({ registry, orchestrator: orchestrate(), removeAccount });
  const id = await registry.beginPending('codex');
  signIn(registry.containerPath(id), 'ChatGPT');
  // Exit code 7 with no output neither confirms nor denies the sign-in. Finalizing therefore
  // succeeds, and the account stays listed without a provider until the working script is back and
  // `openai` can be filled in.
  writeFileSync(join(home, 'bin/codex'), '#!/bin/sh\nexit 7');
  await accounts.finalizePending(id);
  expect(await accounts.list('codex', true)).toMatchObject([{ id, providerId: '' }]);
  writeFileSync(join(home, 'bin/codex'), CODEX);
  expect(await accounts.list('codex', true)).toMatchObject([{ id, providerId: 'openai', label: 'OpenAI-1' }]);
});

test('whoever asks after a sign-in gets no answer from before it', async () => {
  const accounts = new ProviderAccounts({ registry, orchestrator: orchestrate(), removeAccount: async () => false });
  // The script looks into `.codex` first, then creates `asked` and waits for `go`, and finally
  // answers from that early look. This opens a moment in which the answer is settled but not yet
  // given.
  const slow = '#!/bin/sh\nknown=$(ls $HOME/.codex)\n: >$HOME/asked\nwhile [ ! -e $HOME/go ]; do sleep 0.05; done\n';
  writeFileSync(join(home, 'bin/codex'), `${slow}[ "$known" ] && echo Logged in using ChatGPT || echo Not logged in`);
  const before = accounts.list('codex');
  // Signing in before `asked` exists could let the first run see the new file, and the expected 0
  // would become 1.
  await vi.waitFor(() => expect(existsSync(join(home, 'asked'))).toBe(true), 10_000);
  signIn(join(home, '.codex'), 'ChatGPT');
  // Asked while the first run is still blocked, so joining that run would give 0 here too. `go`
  // stays on disk, which lets a later run pass its loop at once.
  const after = accounts.listAnew('codex');
  writeFileSync(join(home, 'go'), '');
  expect([await before, await after].map((list) => list.length)).toEqual([0, 1]);
});

test("accounts under an id made of the provider's name move to its real one, with what the user set", async () => {
  const removeAccount = (id: string) => registry.remove(id);
  const accounts = new ProviderAccounts({ registry, orchestrator: orchestrate(), removeAccount });
  // Sets up both sorts of account under `open-ai`, the harness's own home and a managed folder,
  // each with a label that must outlive the move.
  await registry.reconcileLegacy('codex', [{ id: 'open-ai', providerId: 'open-ai', label: 'OpenAI' }]);
  await registry.rename('codex.default', 'Mine');
  const { id } = await registry.create('codex', 'open-ai', 'OpenAI', 'Work');
  for (const folder of [join(home, '.codex'), registry.containerPath(id)]) signIn(folder, 'ChatGPT');
  // Asking for the status is what triggers the move. The registry is read directly afterwards, so
  // the new provider id must be stored and not merely shown.
  await accounts.mergedAuthStatus('codex');
  expect((await registry.list('codex')).map(({ label, providerId }) => [label, providerId])).toEqual([
    ['Mine', 'openai'],
    ['Work', 'openai'],
  ]);
});

test('Antigravity tells who is signed in by the models it lists', async () => {
  const orchestrator = orchestrate();
  // The project folder does not exist, and the answer must still be a plain status and not a
  // failure to start the program.
  expect(await orchestrator.getStatus('antigravity', '/no/such/project')).toEqual({
    state: 'unauthenticated',
    accounts: [],
  });
  // `writeFileSync` makes no folders and this test makes none, so `.gemini` has to exist once the
  // first status has been asked.
  writeFileSync(join(home, '.gemini/known'), '');
  expect(await orchestrator.getStatus('antigravity')).toMatchObject({
    state: 'authenticated',
    accounts: [{ providerId: 'google' }],
  });
  // The script ignores its arguments and `known` stays in place, so the models are still listed
  // after the logout and the check that follows it fails.
  await expect(orchestrator.logout('antigravity')).rejects.toThrow('Antigravity is still authenticated after logout.');
});

test('Pi signs in inside the app, one question at a time', async () => {
  const stored: string[] = [];
  const orchestrator = orchestrate({
    listProviders: async () => [{ id: 'groq', name: 'Groq', modelCount: 3, oauth: false }],
    setApiKey: async (provider, key, { PI_CODING_AGENT_DIR: folder = 'home' }) =>
      void stored.push(`${folder}/${provider}=${key}`),
    removeCredential: async (provider) => void stored.push(`-${provider}`),
    // One `notify` and one `ask` make the two events awaited below. The key is stored only after
    // `ask` resolves, so a cancelled sign-in stores nothing.
    async login(provider, _environment, { ask, notify }) {
      if (provider === 'barred') throw new Error('fetch failed; cause=Proxy response (502) !== 200; stack=at connect');
      notify({ type: 'progress', message: 'Hello' });
      stored.push(`${provider}=${await ask({ type: 'text', message: 'Key?' })}`);
    },
  });
  expect(orchestrator.capabilities('pi')).toMatchObject({ inAppLogin: true, apiKeyEntry: true, logout: true });
  // The login id is returned before the first event is broadcast, so the caller can already match
  // events against it.
  const login = await orchestrator.beginOAuthLogin('pi', 'groq');
  expect(events).toEqual([]);
  await vi.waitFor(() => expect(events).toHaveLength(2));
  orchestrator.respondOAuthPrompt(login, 'abc');
  // The first answer uses up the prompt, so a second one throws at once instead of waiting for a
  // later question.
  expect(() => orchestrator.respondOAuthPrompt(login, 'again')).toThrow('No sign-in prompt is waiting for an answer.');
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ loginId: login, kind: 'complete', providerId: 'groq' }));

  const cancelled = await orchestrator.beginOAuthLogin('pi', 'groq');
  // The last event so far is `complete`, so this wait cannot be met by the earlier prompt.
  await vi.waitFor(() => expect(events.at(-1)?.kind).toBe('prompt'));
  orchestrator.cancelOAuthLogin(cancelled);
  await vi.waitFor(() =>
    expect(events.at(-1)).toEqual({ loginId: cancelled, kind: 'failed', error: 'Sign-in was cancelled.' }),
  );
  await orchestrator.beginOAuthLogin('pi', 'barred');
  const explained = { error: expect.stringMatching(/^This network's proxy lets nobody through/) };
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject(explained));
  // The key keeps its outer spaces on the way to Pi. The list also shows that neither the
  // cancelled nor the barred sign-in stored anything.
  await orchestrator.setCredential('pi', 'openai', ' key ', { PI_CODING_AGENT_DIR: 'work' });
  expect(stored).toEqual(['groq=abc', 'work/openai= key ']);
  await expect(orchestrator.logout('pi')).rejects.toThrow('pi requires a provider to disconnect.');
  await expect(orchestrator.beginOAuthLogin('codex', 'openai')).rejects.toThrow(
    'codex does not support in-app sign-in.',
  );
  expect(await orchestrator.listOffered('pi')).toEqual([
    { id: 'groq', name: 'Groq', modelCount: 3, oauth: false, authenticated: false },
  ]);
});

// Options pass through `parseLoginOptions` before a record turns them into arguments, so the hint
// arrives trimmed, and a wrong mode or an unknown field throws before arguments are built.
test('sign-in options become the arguments each program knows', () => {
  const args = (id: string, options: object) => agentRecord(id)?.signIn?.loginArgs(parseLoginOptions(options));
  expect(args('claude-code', { mode: 'console', accountHint: ' a@b.c ', sso: true })).toEqual([
    'auth',
    'login',
    '--console',
    '--email',
    'a@b.c',
    '--sso',
  ]);
  expect(args('opencode', { providerId: 'openai' })).toEqual(['auth', 'login', '--provider', 'openai']);
  expect(() => parseLoginOptions({ mode: 'magic' })).toThrow('Login mode is invalid');
  expect(() => parseLoginOptions({ other: 1 })).toThrow('login options has an unknown field');
});
