/*
 * Covers the life of an installed harness: choosing a channel, installing, uninstalling, checking
 * for updates, handing over the update command and keeping the automatic update choices.
 * Detection, PATH lookups and release lookups are replaced by small fakes, so no real package
 * manager installs anything. Where a path or a program on PATH matters, the tests write stub
 * executables into a temporary folder made anew for each test.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AcpAgent, HarnessDetectionRow } from '../../lib/types/harness.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { HarnessAutoUpdateService } from './harness-auto-update-service.ts';
import { HarnessInstallService } from './harness-install-service.ts';
import { HarnessUpdateService, isAppOwnedInstall, splitAcpUpdateCommand } from './harness-update-service.ts';
import { HomebrewVersionReader } from './homebrew-packages.ts';
import { harnessInstallChannels, preferredHarnessInstallChannel } from './install-channels.ts';
import { extractHarnessVersion } from './published-versions.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'updates-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

type Found = Partial<HarnessDetectionRow> & { id: string };
/**
 * Rows count as available unless they say otherwise, so a test states only the fields it is about.
 * The cast covers whatever else a full row would need.
 */
const detect = (...rows: Found[]) => ({
  getAll: () => rows.map((row) => ({ status: 'available', ...row }) as HarnessDetectionRow),
});

test('the best way to install comes first on every system', () => {
  const methods = (id: string, platform: string) => harnessInstallChannels(id, platform)?.map(({ method }) => method);
  // The order of the methods is part of the expectation, as the first one is the preferred. Both a
  // harness without documented channels and an unknown platform give undefined, not an empty list.
  expect([
    methods('claude-code', 'win32'),
    methods('codex', 'darwin'),
    methods('opencode', 'linux'),
    methods('muse', 'linux'),
    methods('codex', 'aix'),
  ]).toEqual([['winget', 'npm'], ['brew', 'npm'], ['npm', 'native', 'brew'], undefined, undefined]);
  expect(preferredHarnessInstallChannel('cline', 'linux')).toMatchObject({
    command: 'npm',
    args: ['install', '-g', 'cline'],
    pageUrl: expect.any(String),
  });
});

describe('installing', () => {
  // Shared by the group and read only when the service asks, so a test can change it between two
  // installs.
  let npmPrefix: string | undefined;
  const service = (platform: NodeJS.Platform, onPath: string[], ...rows: Found[]) =>
    new HarnessInstallService({
      npmPrefix: async () => npmPrefix,
      detection: detect(...rows),
      platform,
      isOnPath: async (command) => onPath.includes(command),
      prepare: async (command, args) => ({ command, args: [...args] }),
    });

  test('brings Node.js along where that can be done', async () => {
    expect(await service('linux', ['node']).install('codex')).toEqual({
      kind: 'terminal',
      command: 'npm',
      args: ['install', '-g', '@openai/codex'],
      title: 'Install Codex CLI',
      method: 'npm',
    });
    // With a prefix of the user's own, --prefix and its folder go in ahead of the package name.
    npmPrefix = '/home/ada/.local';
    expect((await service('linux', ['node']).install('codex')).args.slice(2)).toEqual([
      '--prefix',
      '/home/ada/.local',
      '@openai/codex',
    ]);
    // Cleared again, because the cases that follow expect commands without a prefix.
    npmPrefix = undefined;
    // On Linux neither winget nor brew is used to bring in Node.js, even if it is on the path, so
    // the install is refused.
    await expect(service('linux', ['winget', 'brew']).install('codex')).rejects.toThrow(
      'Codex CLI installs via npm, but Node.js was not found on this machine.',
    );
    // On macOS both steps are joined with && in one shell line, so the harness is installed only
    // after Node.js was.
    expect(await service('darwin', ['brew']).install('cline')).toMatchObject({
      args: ['-lc', 'brew install node && npm install -g cline'],
      method: 'npm',
    });
    const { args } = await service('win32', ['winget']).install('cline');
    // PowerShell expects -EncodedCommand as base64 over UTF-16LE text, so the script must be
    // decoded the same way before its content can be checked.
    const script = Buffer.from(args.at(-1) ?? '', 'base64').toString('utf16le');
    expect(args.slice(0, 3)).toEqual(['-NoProfile', '-NonInteractive', '-EncodedCommand']);
    expect(script).toContain("& $npm install -g 'cline' --loglevel info");
  });

  test('is refused for what is there, and for what nobody documents', async () => {
    // Each row stands for one case: an npm copy, a Homebrew copy whose detection failed, a bundled
    // one and one from a native installer. Harnesses without a row count as not installed.
    const { install, getInfo, uninstall } = bound(
      service(
        'linux',
        ['node'],
        { id: 'codex', resolvedPath: '/usr/lib/node_modules/@openai/codex/bin/codex' },
        { id: 'cline', status: 'error', resolvedPath: '/opt/Homebrew/cline' },
        { id: 'pi', executionTarget: { kind: 'bundled' } },
        { id: 'opencode', resolvedPath: '/home/ada/.opencode/bin/opencode' },
      ),
    );
    // Its own sessions and sign-ins are the user's.
    expect((await uninstall('opencode')).args.join(' ')).toContain('opencode uninstall --keep-config --keep-data\n');
    await expect(install('codex')).rejects.toThrow('Codex CLI is already installed.');
    await expect(install('muse')).rejects.toThrow('No one-click install is documented for Zado Code');
    await expect(install('none')).rejects.toThrow('Unknown harness: none');
    // The node_modules folder in the path is what marks this copy as installed by npm.
    expect(getInfo('codex')).toMatchObject({ detectedMethod: 'npm', methods: ['npm'] });
    expect(await uninstall('codex')).toMatchObject({
      args: ['uninstall', '-g', '@openai/codex'],
      title: 'Uninstall Codex CLI',
    });
    // The row has the status error but still a path, and that path is enough to recognise a
    // Homebrew copy.
    await expect(uninstall('cline')).rejects.toThrow(
      'No documented uninstall command exists for Cline (brew install).',
    );
    await expect(uninstall('pi')).rejects.toThrow('cannot be uninstalled separately');
    // There is no row for this harness, so there is nothing to remove.
    await expect(uninstall('claude-code')).rejects.toThrow('nothing to uninstall');
    const inLinux = {
      id: 'codex',
      executionTarget: { kind: 'wsl', distribution: 'Ubuntu' },
      resolvedPath: '/usr/lib/node_modules/codex',
    } as const;
    // Having npm on the Windows path does not help, because the copy sits inside the distribution.
    // The call has to go through WSL and ends in its error here.
    await expect(service('win32', ['npm'], inLinux).uninstall('codex')).rejects.toThrow(
      'Windows Subsystem for Linux is unavailable',
    );
  });
});

/**
 * A method taken off an instance by destructuring loses its this; the arrows keep the service
 * attached.
 */
function bound(service: HarnessInstallService): Pick<HarnessInstallService, 'install' | 'getInfo' | 'uninstall'> {
  return {
    install: (id) => service.install(id),
    getInfo: (id) => service.getInfo(id),
    uninstall: (id) => service.uninstall(id),
  };
}

describe('updating', () => {
  const agent: AcpAgent = {
    id: 'acp-gemini',
    name: 'Gemini',
    command: 'gemini',
    args: [],
    env: {},
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
  };
  // Differs from the first agent in having a command for which neither an update command nor a
  // release source is known.
  const other = { ...agent, id: 'acp-own', name: 'Own', command: 'own' };
  const service = (fetchLatest: () => Promise<string>, ...rows: Found[]) =>
    new HarnessUpdateService({
      detection: detect(...rows),
      appFolder: '/app',
      fetchLatest,
      log: { dev: () => undefined, info: () => undefined, error: () => undefined },
      homebrew: {
        // Only codex is known to this reader, with equal versions, so a Homebrew copy of it is
        // current whatever fetchLatest answers.
        read: async ({ name }) => (name === 'codex' ? { installed: '0.44.0', latest: '0.44.0' } : undefined),
      },
      agents: {
        isAcpAgentId: (id) => id.startsWith('acp-'),
        findAcpAgent: async (id) => [agent, other].find((each) => each.id === id),
        ensureAcpAgentsLoaded: async () => undefined,
        currentAcpAgents: () => [agent, other],
      },
    });

  test('is offered when a newer release is known, and a failed look says so', async () => {
    // The harnesses left out here must end as not installed. The path of claude-code lies inside
    // the app folder /app, which makes it a bundled copy.
    const rows: Found[] = [
      { id: 'codex', version: 'codex-cli 0.44.0' },
      { id: 'claude-code', version: '2.1.0 (Claude Code)', resolvedPath: '/app/node_modules/.bin/claude' },
      { id: 'muse', version: '1.0' },
      { id: agent.id, version: '0.1.0' },
      { id: other.id, version: '0.1.0' },
    ];
    // A spy, because the number of lookups is checked further down.
    const lookups = vi.fn(async () => '0.45.0');
    const updates = service(lookups, ...rows);
    // The second call is forced but arrives while the first pass is running, so it joins that
    // pass; toBe demands the very same array.
    const [all, again] = await Promise.all([updates.checkAll(), updates.checkAll(true)]);
    expect(again).toBe(all);
    const states = Object.fromEntries(
      all.map(({ harnessId, state, detail }) => [harnessId, detail ? `${state}: ${detail}` : state]),
    );
    expect(states).toMatchObject({
      pi: 'error: Harness is not installed   nothing to update.',
      opencode: states['pi'],
      cline: states['pi'],
      antigravity: states['pi'],
      codex: 'update_available',
      'claude-code': 'current: Bundled with Reroruv   updates with the app.',
      muse: 'error: No update source is configured for this harness.',
      'acp-gemini': 'update_available',
      'acp-own': 'idle: No update command is set for this agent.',
    });
    await updates.checkAll();
    // Two lookups, for codex and acp-gemini: all others are settled before a release is asked for.
    // The checkAll just above falls within the lifetime and adds none.
    expect(lookups).toHaveBeenCalledTimes(2);

    // A new service, since the first one already holds good results. The same failure is an error
    // for a catalog harness but leaves an ACP agent idle.
    const offline = service(() => Promise.reject(new Error('offline')), ...rows);
    expect(await offline.check('codex')).toMatchObject({
      state: 'error',
      currentVersion: '0.44.0',
      detail: 'Update check failed   are you online?',
    });
    expect(await offline.check(agent.id)).toMatchObject({ state: 'idle', currentVersion: '0.1.0' });
  });

  test('goes the way the program came', async () => {
    // Creates a stub at a path within the folder and returns the full path. The trailing '..'
    // stands for the parent folder, and the mode makes the file count as a program.
    const place = (path: string) => {
      mkdirSync(join(folder, path, '..'), { recursive: true });
      writeFileSync(join(folder, path), '#!/bin/sh\n');
      chmodSync(join(folder, path), 0o755);
      return join(folder, path);
    };
    // Nothing but the stubs can be found on this path, so programs of the machine running the test
    // have no influence.
    vi.stubEnv('PATH', join(folder, 'bin'));
    for (const name of ['brew', 'npm', 'opencode', 'sh']) place(`bin/${name}`);
    const updates = service(
      async () => '9',
      { id: 'codex', resolvedPath: place('Caskroom/codex/0.44.0/codex') },
      { id: 'cline', resolvedPath: place('lib/node_modules/cline/bin/cline') },
      { id: 'opencode', version: '1.19.5' },
    );
    // The published source would say 9, so current with 0.44.0 shows that Homebrew's answer was
    // taken.
    expect(await updates.check('codex')).toMatchObject({ state: 'current', latestVersion: '0.44.0' });
    expect(await updates.handoff('codex')).toMatchObject({
      args: ['upgrade', '--cask', 'codex'],
      title: 'Update Codex CLI with Homebrew',
    });
    // The prefix is what precedes lib/node_modules in the detected path, here the test folder, and
    // the npm of that prefix is the one to run.
    expect(await updates.handoff('cline')).toMatchObject({
      command: join(folder, 'bin/npm'),
      args: ['install', '-g', 'cline@latest', '--prefix', folder],
    });
    // Major version 1 is below the limit for a reinstall, so the install script is run; version
    // 2.0.14 in the next case gets the plain upgrade command.
    expect((await updates.handoff('opencode')).args.at(-1)).toContain('/v2/install');
    expect(
      await service(async () => '9', { id: 'opencode', version: 'opencode v2.0.14' }).handoff('opencode'),
    ).toMatchObject({ args: ['upgrade'] });
    await expect(
      service(async () => '9', {
        id: 'codex',
        executionTarget: { kind: 'wsl', distribution: 'Ubuntu' },
        resolvedPath: '/bin/codex',
      }).handoff('codex'),
    ).rejects.toThrow('Windows Subsystem for Linux is unavailable');
    // The agent carries no update command itself, so this one is derived from its command name.
    expect(await updates.handoff(agent.id)).toMatchObject({ args: ['install', '-g', '@google/gemini-cli@latest'] });
    await expect(updates.handoff(other.id)).rejects.toThrow(
      'Own has no update command. Set one while editing the agent.',
    );
    vi.unstubAllEnvs();
  });

  test('is offered no longer once Homebrew has done it', async () => {
    mkdirSync(join(folder, 'bin'));
    // Puts the stub folder first, so its brew is found before an installed one.
    vi.stubEnv('PATH', `${join(folder, 'bin')}:/usr/bin:/bin`);
    // Writes a brew that prints the given version as installed and 0.45.0 as the newest, in the
    // JSON form the reader parses. Calling it again simulates an upgrade.
    const install = (installed: string) => {
      const casks = [{ installed, version: '0.45.0' }];
      writeFileSync(join(folder, 'bin/brew'), `#!/bin/sh\necho '${JSON.stringify({ casks })}'\n`, { mode: 0o755 });
    };
    // One reader serves all three reads, because what it remembers between them is being tested.
    const homebrew = new HomebrewVersionReader();
    const read = (inUse: string) => homebrew.read({ kind: 'cask', name: 'codex' }, inUse);
    install('0.44.0');
    expect(await read('0.44.0')).toEqual({ installed: '0.44.0', latest: '0.45.0' });
    install('0.45.0');
    // The version in use has not changed, so the remembered answer still comes back although brew
    // now reports 0.45.0. The next read names 0.45.0 as in use, and that makes the reader ask
    // again.
    expect(await read('0.44.0')).toMatchObject({ installed: '0.44.0' });
    expect(await read('0.45.0')).toMatchObject({ installed: '0.45.0' });
    vi.unstubAllEnvs();
  });

  test('reads versions, folders and command lines', () => {
    // A leading name or v is dropped, a pre-release suffix is kept, a lone number is enough, and
    // text without a number gives undefined.
    expect(['codex-cli 0.44.0', 'v1.2.3-beta.1', 'release 7', 'none', undefined].map(extractHarnessVersion)).toEqual([
      '0.44.0',
      '1.2.3-beta.1',
      '7',
      undefined,
      undefined,
    ]);
    // The folder itself counts as inside, while /application only shares its first letters with
    // /app.
    expect(
      ['/app/x', '/app', '/application', '/other', undefined].map((path) => isAppOwnedInstall('/app', path)),
    ).toEqual([true, true, false, false, false]);
    expect(splitAcpUpdateCommand(`"C:/My Tools/x" --name='a b' c""`)).toEqual(['C:/My Tools/x', '--name=a b', 'c']);
  });
});

test('automatic updates are kept as a list of those that want them', async () => {
  const path = join(folder, 'harness-auto-update.json');
  // The value 1 is not a boolean, so that entry must be gone after the next write.
  writeFileSync(path, JSON.stringify({ codex: true, odd: 1, off: false }));
  const preferences = new HarnessAutoUpdateService(new StorageEngine({ root: folder }));
  // Both changes start together on one file. If each worked from the same old content, the later
  // write would undo the other.
  await Promise.all([preferences.set('cline', true), preferences.set('codex', false)]);
  // Turning codex off removes its key instead of storing false, whereas a false that was already
  // in the file stays.
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ off: false, cline: true });
  expect(await preferences.list()).toEqual({ off: false, cline: true });
});
