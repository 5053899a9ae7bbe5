/*
 * Checks how the sign-in state of each harness is derived, either from the output of its status
 * command or from the files it keeps. Parsers get literal output, while readers and editors work
 * on files that `store` writes below a temporary `home`, new for each test. Within a test the
 * steps build on each other: later expectations rely on files stored earlier, so their order
 * matters.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { parseAntigravityStatus } from './antigravity/sign-in.ts';
import { parseClaudeStatus } from './claude-code/sign-in.ts';
import { readClineStatus, removeClineCredential } from './cline/sign-in.ts';
import { parseCodexStatus } from './codex/sign-in.ts';
import { readMuseStatus } from './muse/sign-in.ts';
import { setProviderHidden, withoutHidden } from './opencode/account/hidden-providers.ts';
import { withStoredIds } from './opencode/account/opencode-credentials.ts';
import { parseOpenCodeStatus } from './opencode/account/sign-in.ts';
import { piSignIn, readPiStatus } from './pi/accounts/sign-in.ts';
import { credentialsAreReadable } from './sign-in-status.ts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'accounts-'));
});
afterEach(() => rm(home, { recursive: true }));

/**
 * A string is written as it stands, which lets a test store damaged JSON, comments or exact
 * spacing; other values are serialised.
 */
async function store(path: string, value: unknown): Promise<void> {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), typeof value === 'string' ? value : JSON.stringify(value));
}

// Each row holds a parser, the output, the expected state, and the accounts as label and method.
// An account without a method therefore reads `Google undefined`.
test.each([
  [
    parseClaudeStatus,
    '{"loggedIn":true,"authMethod":"oauth_token","apiProvider":"firstParty"}',
    'authenticated',
    ['Anthropic oauth_token'],
  ],
  [parseClaudeStatus, '{"loggedIn":false,"authMethod":"none"}', 'unauthenticated', []],
  [parseClaudeStatus, 'Usage: claude', 'unknown', []],
  [parseCodexStatus, '\u001B[1mLogged in using ChatGPT\u001B[0m\n', 'authenticated', ['OpenAI ChatGPT']],
  [
    parseCodexStatus,
    'API key configured - sk-test-***hijkl\nAuthentication is checked when you send a request.',
    'authenticated',
    ['OpenAI API key'],
  ],
  [parseCodexStatus, 'Logged in using an API key - sk-test-***hijkl', 'authenticated', ['OpenAI an API key']],
  [parseCodexStatus, 'Not Logged In', 'unauthenticated', []],
  [
    parseOpenCodeStatus,
    '●  Z.AI api\n│\n●  Anthropic oauth \n└  2 credentials',
    'authenticated',
    ['Z.AI api', 'Anthropic oauth'],
  ],
  [parseOpenCodeStatus, '└  0 credentials', 'unauthenticated', []],
  [parseAntigravityStatus, 'gemini-3-pro\tGemini 3 Pro', 'authenticated', ['Google undefined']],
  [parseAntigravityStatus, 'Please sign in to view models', 'unauthenticated', []],
])('%o reads %j as %s', (parse, output, state, accounts) => {
  const status = parse(output, true);
  expect([status.state, status.accounts.map((account) => `${account.label} ${account.method}`)]).toEqual([
    state,
    accounts,
  ]);
  // When the command failed, the state must be `error`, with or without output, and not a claim
  // that the user is signed out.
  expect(parse('', false).state).toBe('error');
  expect(parse('Terminated', false).state).toBe('error');
});

test("OpenCode's accounts have the ids of its store, not its names for them", async () => {
  const type = 'api';
  // The store says `moonshotai` where the output says `Moonshot AI`. The `wellknown` entry is in
  // both, but is expected to be left out of the result.
  await store('opencode/auth.json', { zai: { type }, corporate: { type: 'wellknown' }, moonshotai: { type } });
  const status = parseOpenCodeStatus(
    '●  Z.AI api\n│\n●  Corp wellknown\n│\n●  Moonshot AI api\n└  3 credentials',
    true,
  );
  const { accounts } = await withStoredIds(status, { XDG_DATA_HOME: home });
  expect(accounts.map(({ providerId, label }) => [providerId, label])).toEqual([
    ['zai', 'Z.AI'],
    ['moonshotai', 'Moonshot AI'],
  ]);
});

test('a provider that is hidden in OpenCode is offered by no added account', async () => {
  vi.stubEnv('HOME', home);
  // Registered before the first expectation, so that `HOME` is restored even if the test fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  await setProviderHidden('openai', true);
  const providers = [{ id: 'openai' }, { id: 'zai' }];
  // The data folder is another one than where the provider was hidden, and `openai` must be
  // missing all the same.
  expect(await withoutHidden(providers, { XDG_DATA_HOME: join(home, 'added') })).toEqual([{ id: 'zai' }]);
});

test('harnesses without a status command are read from their own files', async () => {
  // No file exists yet. The empty key is passed so that the result does not depend on the
  // machine's own environment.
  expect([await readClineStatus(undefined, home), await readMuseStatus(undefined, { META_API_KEY: '' }, home)]).toEqual(
    Array(2).fill({ state: 'unauthenticated', accounts: [] }),
  );
  // Without files Pi is `unknown`, not signed out; below, a models file without a usable account
  // makes it `unauthenticated`.
  expect((await readPiStatus(undefined, {}, home)).state).toBe('unknown');

  // `broken` is not an object and must yield no account. `z.ai` gets the id `z-ai`, and is still
  // matched with `lastUsedProvider` as the active one.
  await store('.cline/data/settings/providers.json', {
    providers: { anthropic: { tokenSource: 'oauth' }, 'z.ai': {}, broken: 1 },
    lastUsedProvider: 'z.ai',
  });
  expect((await readClineStatus(undefined, home)).accounts.map((account) => [account.id, account.active])).toEqual([
    ['anthropic', false],
    ['z-ai', true],
  ]);

  await store('.config/muse/auth.json', {
    providers: { meta: { access_token: 'x', user_full_name: 'Ann' }, other: {} },
  });
  expect(await readMuseStatus(undefined, { META_API_KEY: '' }, home)).toMatchObject({
    state: 'authenticated',
    accounts: [{ label: 'Ann', method: 'oauth', active: true }, { active: false }],
  });
  // With a key in the environment only one account is left, although the file still names two
  // providers.
  expect((await readMuseStatus(undefined, { META_API_KEY: 'k' }, home)).accounts).toHaveLength(1);

  // None of these counts as a sign-in: two have the key `none`, and `tdl-mine` is passed over
  // despite its real key.
  await store('.pi/agent/models.json', {
    providers: { local: { apiKey: 'none' }, openai: { apiKey: 'none' }, 'tdl-mine': { apiKey: 'k' } },
  });
  expect((await readPiStatus(undefined, {}, home)).state).toBe('unauthenticated');
  // `openai` is in both files and is expected without a method, while `groq`, known only here, has
  // `oauth`.
  await store('.pi/agent/auth.json', { openai: { type: 'oauth' }, groq: { type: 'oauth' } });
  expect((await readPiStatus(undefined, {}, home)).accounts.map((account) => [account.id, account.method])).toEqual([
    ['openai', undefined],
    ['groq', 'oauth'],
  ]);
  // Replaces the models file with one that has a comment, which must not stop it from being read.
  // Its provider comes before those of `auth.json`.
  await writeFile(join(home, '.pi/agent/models.json'), '{ // mine\n"providers": { "lab": { "apiKey": "k" } } }');
  expect((await readPiStatus(undefined, {}, home)).accounts.map(({ id }) => id)).toEqual(['lab', 'openai', 'groq']);
});

test('a provider is taken out of Cline alone, and never out of a file that is not understood', async () => {
  const path = join(home, '.cline/data/settings/providers.json');
  // There is no file yet, and removing from it must not throw.
  await removeClineCredential('openai', home);
  await store(
    '.cline/data/settings/providers.json',
    '{ "version": 1,\n "providers": {"a.b": {}, "openai": {}},  "lastUsedProvider": "openai" }',
  );
  await removeClineCredential('none', home);
  await removeClineCredential('openai', home);
  // Only `openai` and the `lastUsedProvider` that named it are gone. The line break and spacing of
  // the rest are unchanged, also after the attempt to remove the unknown `none`.
  expect(await readFile(path, 'utf8')).toBe('{ "version": 1,\n "providers": {"a.b": {}} }');
  // The comment makes this invalid as strict JSON, so the removal must reject instead of rewriting
  // the file.
  await store('.cline/data/settings/providers.json', '{ // comment\n}');
  await expect(removeClineCredential('a.b', home)).rejects.toThrow(
    'Cline credentials have an invalid format. Disconnect was not performed.',
  );
  // Cut off in the middle: the file exists but cannot be parsed, hence `false`. Directly in `home`
  // there is no such file, so nothing is misread and the answer is `true`.
  await store('pi/auth.json', '{ "openai"');
  expect(await credentialsAreReadable(piSignIn(), { PI_CODING_AGENT_DIR: join(home, 'pi') })).toBe(false);
  expect(await credentialsAreReadable(piSignIn(), { PI_CODING_AGENT_DIR: home })).toBe(true);
});
