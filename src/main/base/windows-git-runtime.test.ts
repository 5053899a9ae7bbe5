import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSite } from '../../../test/support/web-site.ts';
import { installPortableGit, portableGitAsset } from './portable-git.ts';
import { WindowsGitPreparation } from './windows-git-runtime.ts';

const DOWNLOADS = '/git-for-windows/git/releases/download';
const RUNTIME = { root: 'C:\\git', bash: 'C:\\git\\bin\\bash.exe', ssh: '' };
const UNPACKING = '#!/bin/sh\nmkdir -p "${3#-InstallPath=}/bin"\n';

afterEach(() => void vi.useRealTimers());

const assetOf = (archive: string, origin = 'https://github.com') => ({
  name: 'PortableGit-2.51.0-64-bit.7z.exe',
  browser_download_url: `${origin}${DOWNLOADS}/git.exe`,
  size: archive.length,
  digest: `sha256:${createHash('sha256').update(archive).digest('hex')}`,
});

test.each([
  ['ia32', {}, {}, '64-bit Windows'],
  ['arm64', {}, {}, 'for this Windows architecture'],
  ['x64', { prerelease: true }, {}, 'stable'],
  ['x64', {}, { browser_download_url: `https://github.com${DOWNLOADS}/../../../../eve/x.exe` }, 'not an official'],
  ['x64', {}, { size: 134_217_729 }, 'size is invalid'],
  ['x64', {}, { digest: null }, 'no SHA-256'],
])('on %s the release %j with the asset %j is refused', (architecture, release, asset, sentence) => {
  expect(() => portableGitAsset({ ...release, assets: [{ ...assetOf('x'), ...asset }] }, architecture)).toThrow(
    sentence,
  );
});

test.each([
  [UNPACKING, UNPACKING, 'installed', ['portable-git']],
  [UNPACKING, UNPACKING.replace('bin"', 'bad"'), 'expected checksum', []],
  ['#!/bin/sh\nexit 3\n', undefined, 'extraction failed (3)', []],
  ['#!/bin/sh\n', undefined, 'missing Bash', []],
])('only a verified copy stays, and no staging folder (%#)', async (announced, served, outcome, left) => {
  const folder = mkdtempSync(join(tmpdir(), 'portable-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  using site: WebSite = await WebSite.serve({
    '/repos/git-for-windows/git/releases/latest': (_request, response) =>
      void response.end(JSON.stringify({ assets: [assetOf(announced, site.origin)] })),
    [`${DOWNLOADS}/git.exe`]: (_request, response) => void response.end(served ?? announced),
  });
  const result = await installPortableGit(process.env, {
    apiUrl: site.origin,
    webUrl: site.origin,
    architecture: 'x64',
    destination: join(folder, 'portable-git'),
    runtimeAt: async (root) => (existsSync(join(root, 'bin')) ? RUNTIME : undefined),
  }).then(() => 'installed', String);
  expect([result, readdirSync(folder)]).toEqual([expect.stringContaining(outcome), left]);
});

test('a launch never waits for the download, a failure stands for a minute, and success leads the search path', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const download = Promise.withResolvers<typeof RUNTIME>();
  const install = vi.fn(async () => RUNTIME).mockReturnValueOnce(download.promise);
  const ownEnvironment = { PATH: 'C:\\Windows;;c:\\GIT\\bin' };
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const git = new WindowsGitPreparation({
    platform: 'win32',
    ownEnvironment,
    find: async () => undefined,
    install,
    log,
  });

  expect(await git.prepareWindowsGitRuntime({})).toBeUndefined();
  const joined = git.ensureWindowsGitRuntime({});
  download.reject(new Error('No route'));
  await expect(joined).rejects.toThrow('Check your internet connection and retry. No route');
  await expect(git.ensureWindowsGitRuntime({})).rejects.toThrow('No route');
  expect(install).toHaveBeenCalledOnce();

  vi.advanceTimersByTime(60_000);
  await git.ensureWindowsGitRuntime({});
  expect(ownEnvironment).toEqual({
    PATH: 'C:\\git\\cmd;C:\\git\\bin;C:\\git\\usr\\bin;C:\\Windows',
    CLAUDE_CODE_GIT_BASH_PATH: RUNTIME.bash,
  });
});
