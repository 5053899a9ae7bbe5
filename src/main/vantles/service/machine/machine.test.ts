/*
 * Pins down how the service finds and starts agent programs on each platform. Pure functions get
 * fixed tables of input and result, while shims and agents are real files in temporary folders,
 * removed through `onTestFinished` even when an assertion fails. The platform is passed in as an
 * argument, so the Windows branches also run elsewhere. `MachineProbe` gets stubs in place of
 * discovery, which lets its caching be counted in calls.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { HarnessDiscovery, wslPathFromWindows } from './harness-discovery.ts';
import { linuxAvailableBytes, MachineProbe } from './machine-probe.ts';
import { runtimeBinDirs } from './runtime-path.ts';
import { harnessLaunchSpec, launchSpec, windowsArgument } from './windows-launch.ts';

// Backslashes are doubled just before a quote or at the end of a quoted argument. In `a\"b` the
// one backslash becomes two, and `\"` follows for the quote, giving three; the one inside `C:\my`
// stays single.
test.each([
  ['word', 'word'],
  ['', '""'],
  ['two words', '"two words"'],
  ['say "hi"', String.raw`"say \"hi\""`],
  [String.raw`a\"b`, String.raw`"a\\\"b"`],
  ['C:\\my files\\', String.raw`"C:\my files\\"`],
])('Windows reads %j back from its command line', (argument, quoted) => {
  expect(windowsArgument(argument)).toBe(quoted);
});

test('an npm shim of Windows is started without its interpreter when a prompt has lines', async () => {
  vi.stubEnv('ComSpec', 'C:\\Windows\\cmd.exe');
  onTestFinished(() => void vi.unstubAllEnvs());
  // With `/s` the interpreter strips the outermost quotes and keeps the rest, hence the doubled
  // quote at the end. `a&calc` needs no quotes but is escaped twice: first `a^&calc`, then
  // `a^^^&calc`.
  expect(launchSpec('C:\\npm\\codex.cmd', ['exec', 'hello world'], 'win32')).toEqual({
    command: 'C:\\Windows\\cmd.exe',
    args: ['/d', '/s', '/c', '"C:\\npm\\codex.cmd exec "hello world""'],
    verbatimArguments: true,
  });
  // Neither the interpreter nor the shim may read a command in an argument.
  expect(launchSpec('C:\\npm\\codex.cmd', ['a&calc'], 'win32').args[3]).toBe('"C:\\npm\\codex.cmd a^^^&calc"');

  const folder = await mkdtemp(join(tmpdir(), 'shim-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const shim = join(folder, 'codex.cmd');
  await writeFile(join(folder, 'cli.js'), '');
  await writeFile(
    shim,
    '@ECHO off\r\nSET "_prog=node"\r\nendLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%"  "%dp0%\\cli.js" %*\r\n',
  );
  // The folder has no `node.exe`, so the running Node.js steps in. The line break survives because
  // the script gets its arguments without an interpreter between.
  expect(await harnessLaunchSpec(shim, ['one\ntwo'], 'win32')).toEqual({
    command: process.execPath,
    args: [join(folder, 'cli.js'), 'one\ntwo'],
    verbatimArguments: false,
  });
  // No line of this shim matches a known target, and the line break in the argument rules out the
  // interpreter as fallback.
  await writeFile(shim, '@start something %*\r\n');
  await expect(harnessLaunchSpec(shim, ['one\ntwo'], 'win32')).rejects.toThrow('cannot safely receive multiline');
});

test('the newest Node.js of a version manager comes first on the search path', () => {
  // Compared as text, `v22.9.0` would come before `v22.10.0`. `system` doesn't have the form of a
  // version and drops out.
  const installed = ['v18.20.4', 'v22.9.0', 'v22.10.0', 'system'];
  const input = {
    home: '/h',
    npmPrefix: 'npm',
    platform: 'linux',
    inherited: '',
    listFolder: () => installed,
  } as const;
  // Folders such as `/usr/local/bin` are candidates too, but fail this check and so stay out of
  // the result.
  const exists = (path: string): boolean => path.startsWith('/h/.nvm') || path === '/h/npm/bin';
  expect(runtimeBinDirs({ ...input, exists })).toEqual([
    '/h/npm/bin',
    ...['v22.10.0', 'v22.9.0', 'v18.20.4'].map((version) => `/h/.nvm/versions/node/${version}/bin`),
  ]);
});

test.each([
  ['C:\\Users\\me\\proj', 'Ubuntu', '/mnt/c/Users/me/proj'],
  ['\\\\wsl$\\Ubuntu\\home\\me', 'ubuntu', '/home/me'],
  ['\\\\wsl$\\Ubuntu\\home\\me', 'Debian', '/wsl$/Ubuntu/home/me'],
])('%s is reached from %s', (path, distribution, inside) => {
  // The name of the distribution matches in whatever case it is written. A share of another
  // distribution keeps `wsl$` and its name as leading folders.
  expect(wslPathFromWindows(path, distribution)).toBe(inside);
});

test('installed agents are asked for their version once, or when the user refreshes', async () => {
  // A program that is found but yields no version must count as broken, not as missing.
  const version = vi.fn(({ path }: { path: string }) => Promise.resolve(path === '/pi' ? undefined : '2.0.0'));
  const found = new Map(['pi', 'claude'].map((name) => [name, { program: `/${name}`, path: `/${name}` }]));
  const machine = new MachineProbe({
    findAll: () => Promise.resolve(found),
    version,
    wslDistributions: () => Promise.resolve([]),
  });
  const { inventory } = await machine.probe(false, () => 0);
  expect(inventory.map(({ harnessId }) => harnessId)).toEqual([
    'antigravity',
    'claude-code',
    'cline',
    'codex',
    'muse',
    'opencode',
    'pi',
  ]);
  expect(inventory[1]).toMatchObject({ installedVersion: '2.0.0', health: 'healthy' });
  expect(inventory[2]).toMatchObject({ health: 'missing', issueCategory: 'not-installed' });
  expect(inventory[6]).toMatchObject({ health: 'broken', issueCategory: 'broken-executable' });
  expect((await machine.probe(false, () => 0)).inventory).toEqual(inventory.map((item) => ({ ...item, cached: true })));
  // Two programs over two probes: two calls mean that the second probe asked neither again.
  expect(version).toHaveBeenCalledTimes(2);
  expect((await machine.probe(true, () => 0)).inventory.some(({ cached }) => cached)).toBe(false);
  // 5 kB are 5 × 1024 bytes; the total of 9 kB must not be taken.
  expect(linuxAvailableBytes('MemTotal: 9 kB\nMemAvailable:    5 kB\n')).toBe(5_120);
});

test.skipIf(process.platform === 'win32')('an agent that can’t start has no version', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'agent-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'codex');
  const versionOf = async (source: string) => {
    // The first line makes the file start under the Node.js that runs the tests. The mode counts
    // when the file is created, and the second write keeps it.
    await writeFile(path, `#!${process.execPath}\n${source}`, { mode: 0o755 });
    return new HarnessDiscovery().version({ program: path, path }, ['--version']);
  };
  expect(await versionOf('console.error("codex-cli 0.44.0")')).toBe('codex-cli 0.44.0');
  // The uncaught error also prints to stderr, like the version above, but the program exits with a
  // code other than 0.
  expect(await versionOf('throw new Error("Missing optional dependency @openai/codex-linux-x64")')).toBeUndefined();
});
