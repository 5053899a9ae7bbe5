/*
 * Runs the OpenCode setup code against real files in a throwaway home folder, mostly with small
 * shell scripts standing in for the OpenCode program. Each test lays out its files through
 * `write`, calls the code under test and checks both what it returns and what it leaves on disk.
 * The cases go from finding installations and merging the global configuration to reading
 * connections, starting a server, clearing locks and judging which project files need the user's
 * leave. The driver tests pass their own storage and command, and one replaces the server and
 * parts of the protocol to force a failed reply.
 */
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PROGRAM_FILES } from './program-files.ts';
import { readConnections } from './config/connections.ts';
import { mergeLeanAgentsGlobalConfig, syncOpenCodeLeanAgents } from './config/global-config.ts';
import { detectOpenCodeInstallations, rememberOpenCodeInstallation } from './installations.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { OpenCodeDriver } from './opencode-driver.ts';
import { removeAbandonedLocks } from './server/abandoned-locks.ts';
import { OpenCodeServer } from './server/server.ts';
import type { EventHost } from './turns.ts';
import { OPENCODE_PROTOCOL } from './v1/protocol.ts';
import { OPENCODE_V2_PROTOCOL } from './v2/protocol.ts';

let home: string;
/**
 * Stays missing until a test or a merge creates it, which is what the `existsSync(config)` checks
 * rely on.
 */
let config: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'reroruv-opencode-'));
  config = join(home, '.config/opencode/opencode.json');
  // Calls without an environment argument, such as `mergeLeanAgentsGlobalConfig()`, find the home
  // folder through this variable. Without the stub they would edit the configuration of whoever
  // runs the tests.
  vi.stubEnv('HOME', home);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/**
 * Takes a path relative to `home`, creates the folders above it and returns the absolute path,
 * ready to be a command or the target of a link. The mode makes scripts executable; it counts only
 * when the file is created, so a second write to the same name keeps the first mode.
 */
function write(name: string, text: string): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o755 });
  return path;
}

test("the newest copy comes first, then OpenCode's own; a link and a broken copy do not count", async () => {
  const script = (name: string, body: string) => write(name, `#!/bin/sh\n${body}\n`);
  const packaged = script('packaged/opencode', 'echo 1.9.0');
  const managed = script('.opencode/bin/opencode', 'echo 1.9.0');
  // Prints its version to stderr with words before the number, and must still be read as major 2.
  const second = script('later/opencode2', 'echo opencode v2.0.3 >&2');
  // Would sort first with 9.0.0 if its output were taken without looking at the exit code.
  script('broken/opencode', 'echo 9.0.0; exit 1');
  symlinkSync(packaged, join(home, 'later/opencode'));
  // `packaged` stands before `.opencode/bin` here and both report 1.9.0, so the expected order
  // can't come from PATH alone. The link in `later` leads to `packaged`, which must be listed
  // once.
  const PATH = ['broken', 'packaged', '.opencode/bin', 'later'].map((name) => join(home, name)).join(delimiter);
  const found = await detectOpenCodeInstallations({ HOME: home, PATH });
  expect(found.map(({ executable, major }) => [executable, major])).toEqual([
    [second, 2],
    [managed, 1],
    [packaged, 1],
  ]);
});

test('a copy that was cut off before it could say its version is still the same one', async () => {
  // While the file `busy` exists the script kills itself before the `echo`, so the same copy can
  // be made to answer or not without changing it.
  const script = '#!/bin/sh\n[ -e busy ] && kill -9 $$\necho 2.0.3\n'.replace('busy', join(home, 'busy'));
  write('bin/opencode', script);
  const versions = async () =>
    (await detectOpenCodeInstallations({ HOME: home, PATH: join(home, 'bin') })).map(({ version }) => version);
  expect(await versions()).toEqual(['2.0.3']);
  write('busy', '');
  // The copy says nothing this time, so 2.0.3 can only come from what was learned by the call
  // before.
  expect(await versions()).toEqual(['2.0.3']);
  // The added line changes the file but not its behaviour. What was remembered no longer applies,
  // `busy` still cuts the script off, and so no version is left to report.
  write('bin/opencode', `${script}# Another one\n`);
  expect(await versions()).toEqual([]);
});

test("the lean agents are added once, beside the user's own, in a file that stays a link", async () => {
  // Already holds an agent named `tdl-chat`, which must come back as skipped with the user's
  // prompt untouched, while the seven others are added.
  const before = '{"theme":"dark","agent":{"mine":{},"tdl-chat":{"prompt":"Mine"}}}';
  mkdirSync(dirname(config), { recursive: true });
  symlinkSync(write('dotfiles/opencode.json', before), config);
  const { applied, skipped, backupPath = '' } = await mergeLeanAgentsGlobalConfig();
  const merged = readFileSync(config, 'utf8');
  expect([applied.length, skipped, readFileSync(backupPath, 'utf8')]).toEqual([7, ['tdl-chat'], before]);
  expect(JSON.parse(merged)).toMatchObject({
    ...JSON.parse(before),
    agent: { mine: {}, 'tdl-eph': { permission: { edit: 'deny' } } },
  });
  // Writing a new file and renaming it over `config` would replace the link and leave the dotfiles
  // behind.
  expect(lstatSync(config).isSymbolicLink()).toBe(true);
  // A second run finds every agent in place, so it applies none and leaves the text identical to
  // the byte.
  expect((await mergeLeanAgentsGlobalConfig()).applied).toEqual([]);
  expect(readFileSync(config, 'utf8')).toBe(merged);
});

// One text that strict JSON refuses, one that parses to an array, and one whose `agent` is null,
// which `typeof` also calls an object. Each must give a warning with its own reason and leave the
// file as it was.
test.for([
  ['{ // mine\n}', 'is not plain JSON'],
  ['[]', 'is not a JSON object'],
  ['{"agent":null}', 'that is not an object'],
])('a configuration like %j is left alone', async ([text = '', reason]) => {
  write('.config/opencode/opencode.json', text);
  expect((await mergeLeanAgentsGlobalConfig()).warning).toContain(reason);
  expect(readFileSync(config, 'utf8')).toBe(text);
});

test('nothing is merged without a record for exactly the installed version', async () => {
  rememberOpenCodeInstallation({ command: 'opencode', version: '1.9.0', major: 1 });
  // The record says which version passed the check; its version is the only thing the two calls
  // below vary.
  const record = (opencodeVersion: string) =>
    write(
      '.config/hollowmere/reroruv/opencode-deny-compliance.json',
      JSON.stringify({ opencodeVersion, compliant: true }),
    );
  await syncOpenCodeLeanAgents();
  record('v1.9.0');
  // `v1.9.0` is not the same string as the installed `1.9.0`, so this call must do as little as
  // the one without a record.
  await syncOpenCodeLeanAgents();
  expect(existsSync(config)).toBe(false);
  record('1.9.0');
  await syncOpenCodeLeanAgents();
  expect(existsSync(config)).toBe(true);
});

test('the connected providers are known only when every file can be read', async () => {
  const environment = { HOME: home, XDG_DATA_HOME: join(home, 'data') };
  // Missing files mean that nothing is connected, which is an empty map and not undefined.
  expect((await readConnections(environment))?.names.size).toBe(0);
  write('data/opencode/auth.json', '{"zen":{"key":"secret"}}');
  // The comment makes this valid only as JSONC. `local` brings a name of its own, whereas `zen`
  // from the credentials has none and is shown by its id.
  write('.config/opencode/opencode.jsonc', '// mine\n{"provider":{"local":{"name":"Local","models":{"a":{}}}}}');
  expect(await readConnections(environment)).toEqual({
    names: new Map([
      ['zen', 'zen'],
      ['local', 'Local'],
    ]),
    fingerprint: '[["local","zen"],"local=a"]',
  });
  // With the credentials cut off, the whole result is undefined, although `local` could still be
  // read. A partial list would look like a provider that was disconnected.
  write('data/opencode/auth.json', '{"zen":');
  expect(await readConnections(environment)).toBeUndefined();
});

test('a server is found behind a line that comes in pieces, and one that ends first says so', async () => {
  const start = (body: string) =>
    OpenCodeServer.start({
      name: 'OpenCode',
      command: write('opencode', `#!/bin/sh\n${body}\n`),
      env: { PATH: '/usr/bin:/bin' },
    });
  // The address arrives as `…:50` and, 0.2 seconds later, `725` with the line's end. Reading
  // before the line is complete would give port 50 instead of 50725. The last `sleep` keeps the
  // process alive until `stop`.
  const server = await start('printf "server listening on http://127.0.0.1:50"; sleep 0.2; echo 725; sleep 60');
  expect(server.client.baseUrl).toBe('http://127.0.0.1:50725');
  await server.stop();
  // An end that was asked for carries no reason; `Servers` takes a reason as the failure of the
  // turns on that server.
  expect(await server.ended).toBeUndefined();
  await expect(start('exit 3')).rejects.toThrow('exited before announcing its endpoint (code 3)');
});

test('an OpenCode that can not be asked for its models does not count as one without any', async () => {
  // Exits with an error and prints nothing, which must reject and not resolve to an empty list.
  const launch = { command: '/bin/false', projectPath: home, env: {} };
  await expect(OPENCODE_V2_PROTOCOL.listProviders(launch)).rejects.toThrow('OpenCode V2');
});

test('a session that is to go is not found again, although OpenCode does not start', async () => {
  const driver = new OpenCodeDriver(OPENCODE_PROTOCOL, {
    storage: new StorageEngine({ root: join(home, 'app') }),
    estimateCost: () => null,
    command: () => write('opencode', '#!/bin/sh\nexit 1\n'),
  });
  await driver.tagSessionThread(home, 'old', 'thread');
  expect(await driver.findThreadSession(home, 'thread')).toEqual({ sessionId: 'old', native: false });
  // Fails because the command exits at once, yet the link between thread and session must be gone
  // afterwards. Otherwise the thread would pick up a session the user wanted deleted.
  await expect(driver.deleteSession(home, 'old')).rejects.toThrow();
  expect(await driver.findThreadSession(home, 'thread')).toBeNull();
  driver.dispose();
});

test("commands look into the user's own folders, also under an account that has others", async () => {
  const environment = { XDG_CONFIG_HOME: '/account/config', XDG_DATA_HOME: '/account/data' };
  const driver = new OpenCodeDriver(OPENCODE_PROTOCOL, {
    storage: new StorageEngine({ root: join(home, 'app') }),
    estimateCost: () => null,
    command: () => 'opencode',
    environment,
  });
  // What a command inherits under the account: its folders override those of the process. Bash
  // reads the file named in `BASH_ENV` before it runs a non-interactive command, so `script` gets
  // its chance to put the user's folders back.
  const env = { ...process.env, ...environment, SHLVL: '1', BASH_ENV: join(home, 'script') };
  // Must come before `prepareUtilityRuntime`, since these are the user's values that its script
  // has to restore. The data folder is unset, so the expected output has nothing after the comma
  // and not `/account/data`.
  vi.stubEnv('XDG_CONFIG_HOME', '/user/config');
  vi.stubEnv('XDG_DATA_HOME', undefined);
  const overlay = await driver.prepareUtilityRuntime({ projectPath: home, sessionId: 's', resolvedUtilities: [] });
  write('script', overlay.configFiles?.find(({ id }) => id === 'shell-bash')?.content ?? '');
  // With `true` after it, bash is not the last command, so a shell that would replace itself with
  // the last one starts bash as a child instead.
  const command = `bash -c 'echo "$XDG_CONFIG_HOME,$XDG_DATA_HOME"'; true`;
  expect(spawnSync('sh', ['-c', command], { env, encoding: 'utf8' }).stdout).toBe('/user/config,\n');
  driver.dispose();
});

test('an answer that OpenCode did not take is told, so that its card stays', async () => {
  const server = {
    client: {},
    isAvailable: true,
    ended: new Promise(() => {}),
    // `Servers` subscribes and then checks `isAvailable` before it hands a server out, so both are
    // needed here. `ended` never settles, which keeps the turn from being ended under the test.
    subscribe: async () => {},
    stop: async () => {},
  };
  vi.spyOn(OpenCodeServer, 'start').mockResolvedValueOnce(server as unknown as OpenCodeServer);
  let host: EventHost | undefined;
  const driver = new OpenCodeDriver(
    {
      ...OPENCODE_PROTOCOL,
      // Keeps the host that the driver passes in, so that `prompt` below can raise a permission
      // request as a real event would, and returns a reader that does nothing.
      eventReader: (events) => ((host = events), () => {}),
      agentRules: async () => new Map(),
      prompt: async () =>
        host?.askPermission(host.turns.begin('s', host.server, home), {
          id: 'card',
          permission: 'bash',
          patterns: ['ls'],
          metadata: {},
        }),
      replyPermission: () => Promise.reject(new Error('The disk is full')),
    },
    { storage: new StorageEngine({ root: join(home, 'app') }), estimateCost: () => null, command: () => 'opencode' },
  );
  // Listens before the prompt is sent, because the request is raised while `prompt` runs and would
  // otherwise be missed.
  const asked = new Promise((resolve) => driver.onEvent(({ type }) => type === 'permission.asked' && resolve(type)));
  await driver.sendPrompt(home, { sessionId: 's', text: 'Look', attachments: [], settings: {} });
  await asked;
  await expect(driver.replyPermission(home, 'card', 'once', undefined, 's')).rejects.toThrow('The disk is full');
  driver.dispose();
});

test('a lock goes with the process that held it, if that ran on this computer', async () => {
  // `spawnSync` returns after the process has ended, so this is the id of one that no longer runs.
  const { pid } = spawnSync('true');
  // Only `dead` may go. `elsewhere` has the same id, but an id from another computer can't be
  // checked here, and `torn` holds broken JSON that names no owner.
  const owners = { mine: { pid: process.pid }, dead: { pid }, elsewhere: { pid, hostname: 'other' }, torn: undefined };
  for (const [name, owner] of Object.entries(owners))
    write(`state/opencode/locks/${name}/meta.json`, owner ? JSON.stringify({ hostname: hostname(), ...owner }) : '{');
  await removeAbandonedLocks({ XDG_STATE_HOME: join(home, 'state') });
  expect(readdirSync(join(home, 'state/opencode/locks')).sort()).toEqual(['elsewhere', 'mine', 'torn']);
});

// The last column says whether leave is needed. Words alone don't decide: `Allow for rounding.` in
// the body passes, while `bash: allow` in the front matter does not. Front matter marked `---js`
// is code that runs when it is parsed, and `{env:API_KEY}` would put a secret into a prompt or an
// address.
test.for<[string, string, boolean]>([
  ['opencode.json', '{"model":"a/b","instructions":["RULES.md"],"agent":{"build":{"prompt":"Be brief"}}}', false],
  ['opencode.json', '{"agent":{"build":{"permission":{"bash":"allow"}}}}', true],
  ['opencode.json', '{"agents":{"build":{"permissions":[{"action":"*","resource":"*","effect":"allow"}]}}}', true],
  ['opencode.json', '{"agent":{"build":{"prompt":"The key is {env:API_KEY}"}}}', true],
  ['opencode.json', '{"instructions":["https://example.test/?key={env:API_KEY}"]}', true],
  ['opencode.json', '{"formatter":{"mine":{"command":["./format"]}}}', true],
  ['.md', '---\ndescription: Reviews\n---\nAllow for rounding.', false],
  ['.md', '---\npermission:\n  bash: allow\n---', true],
  ['.md', '---yaml\ndescription: Reviews\n---\nRound up.', false],
  ['.md', '---js\n{ description: require("fs").readdirSync(".")[0] }\n---\nRound up.', true],
  ['opencode.json', '{"skills":{"urls":["https://example.test/skills/"]}}', true],
  ['.md', 'The state is !`./state.sh`', true],
  ['SKILL.md', '---\nname: greet\nallowed-tools: Read\n---\nAllow: all', false],
  ['SKILL.md', '---js\n{ name: process.exit() }\n---\nGreet', true],
])("a project's %s with %j needs the user's leave: %s", ([name, text, expected]) => {
  const row = PROGRAM_FILES.find(({ pattern }) => pattern.includes(name));
  // Leave is needed unless the list is empty. A row without `commands` yields undefined, which
  // differs from 0 and counts as needing it, so the false cases pass only on a list that was
  // really computed.
  expect(row?.commands?.(text).length !== 0).toBe(expected);
});

test('the card names what a project allows OpenCode, not only the pattern', () => {
  const build = { permission: { bash: { '*': 'allow' }, edit: 'allow' } };
  const row = PROGRAM_FILES.find(({ pattern }) => pattern.includes('opencode.json'));
  // A permission given by pattern shows the tool with its pattern, one given as a single word
  // shows the tool alone.
  expect(row?.commands?.(JSON.stringify({ agent: { build } }))).toEqual(['bash *=allow', 'permission edit=allow']);
});
