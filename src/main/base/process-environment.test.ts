/*
 * Checks how the environment for started programs is built and how program names are found on its
 * search path. Each test starts with an empty temporary home folder and writes just the version
 * folders, aliases and programs it needs, so the results come from a real disk. Where `both` is
 * used, the asynchronous and the synchronous builder look at the same state of that folder, and
 * their paths are compared with what the test expects.
 */
import { chmod, mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { INSTANCE_OWNER_ID } from './process-ownership.ts';
import {
  executableCandidates,
  resolveExecutablePath,
  resolveExecutablePathAsync,
  resolveExecutablePathsAsync,
  resolvePackageCommand,
} from './executable-path.ts';
import { buildProcessEnvironment, buildProcessEnvironmentAsync } from './process-environment.ts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'environment-'));
});
afterEach(() => rm(home, { recursive: true }));

/**
 * The mode is set by a separate `chmod` because `writeFile` applies its own mode only to new
 * files, and then reduced by the umask. The default 0o644 gives a file that nobody may execute.
 */
async function file(path: string, text = '', mode = 0o644): Promise<void> {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), text);
  await chmod(join(home, path), mode);
}

/**
 * Yields the asynchronous path first and the synchronous one second. `force` skips the findings
 * cached for 30 seconds: a test changes the disk between calls for the same home, and would
 * otherwise be answered with the earlier state.
 */
const both = async (base: Record<string, string>) =>
  [
    await buildProcessEnvironmentAsync({ base, platform: 'linux', force: true }),
    buildProcessEnvironment({ base, platform: 'linux' }),
  ].map((environment) => environment.PATH?.split(':') ?? []);

test("the user's own search path comes first, the usual folders follow, and nothing stands twice", async () => {
  const base = {
    HOME: home,
    PATH: './node_modules/.bin:.:/usr/bin::~/own:/bin',
    RERORUV_OWNED: 'other',
    GIT_OPTIONAL_LOCKS: '1',
    VOLTA_HOME: '/volta',
  };
  const environment = await buildProcessEnvironmentAsync({ base, platform: 'darwin' });
  // The two relative entries and the empty one are dropped, and `~/own` becomes a folder of the
  // home. `/usr/bin` and `/bin` keep their place from the user's path, which is why they are
  // missing between the Homebrew folder and `.local/bin`.
  expect(environment.PATH).toMatch(
    `/volta/bin:/usr/bin:${home}/own:/bin:/opt/homebrew/bin:/usr/local/bin:${home}/.local/bin:`,
  );
  expect(environment).toMatchObject({ GIT_OPTIONAL_LOCKS: '1', RERORUV_OWNED: INSTANCE_OWNER_ID });
  expect(buildProcessEnvironment({ base: { HOME: home }, markOwned: false })).toMatchObject({
    GIT_OPTIONAL_LOCKS: '0',
    HOME: home,
  });
  expect(buildProcessEnvironment({ base, markOwned: false })).not.toHaveProperty('RERORUV_OWNED');
  expect(base.RERORUV_OWNED).toBe('other');
});

test('the Node version the user selected comes first and the others last', async () => {
  const bin = (version: string) => join(home, '.nvm/versions/node', version, 'bin');
  for (const version of ['v20.11.0', 'v22.3.0', 'v9.0.0', 'notes']) await mkdir(bin(version), { recursive: true });
  const base = { HOME: home, PATH: '/bin' };
  // Versions are ordered by number: as text, v9.0.0 would come before v22.3.0. The folder `notes`
  // is no version and doesn't turn up at the end.
  for (const path of await both(base)) expect([path[0], path.at(-1)]).toEqual([bin('v22.3.0'), bin('v9.0.0')]);

  await file('.nvm/alias/default', '20\n');
  // The alias `20` selects v20.11.0, which then stands only at the front. That leaves v22.3.0 and
  // v9.0.0 as the last two.
  for (const path of await both(base)) expect([path[0], path.at(-2)]).toEqual([bin('v20.11.0'), bin('v22.3.0')]);

  await file('.nvm/alias/default', 'lts/*');
  await file('.nvm/alias/lts/*', 'lts/iron');
  await file('.nvm/alias/lts/iron', 'v20.11.0');
  for (const path of await both(base)) expect(path[0]).toBe(bin('v20.11.0'));

  await file('.nvm/alias/default', '18');
  // No installed version fits `18`. In the order of `both`, `/bin` is the asynchronous result and
  // v22.3.0 the synchronous one.
  expect((await both(base)).map((path) => path[0])).toEqual(['/bin', bin('v22.3.0')]);

  // The link wins although the alias still says `18`, and the path keeps the link's own name, not
  // its target's.
  await symlink(dirname(bin('v9.0.0')), join(home, '.nvm/current'));
  for (const path of await both(base)) expect(path[0]).toBe(join(home, '.nvm/current/bin'));
});

test('Windows programs see one search path, and names get the usual extensions', async () => {
  const environment = buildProcessEnvironment({
    base: { Path: 'C:\\Tools;c:\\tools', ProgramFiles: 'C:\\Program Files' },
    platform: 'win32',
  });
  expect(Object.keys(environment).filter((name) => name.toLowerCase() === 'path')).toEqual(['PATH']);
  expect(environment.PATH).toMatch(/^C:\\Tools;C:\\Program Files\\nodejs;/);
  for (const version of ['v20.11.0', 'v22.3.0']) await mkdir(join(home, version));
  // The version folders lie directly in `NVM_HOME` and are used without a `bin` below them.
  const withNode = { base: { NVM_HOME: home, Path: 'C:\\Tools' }, platform: 'win32' } as const;
  for (const { PATH } of [buildProcessEnvironment(withNode), await buildProcessEnvironmentAsync(withNode)])
    expect(PATH).toMatch(/v22\.3\.0;C:\\Tools;/);
  // The second folder differs only in letter case, so it adds no candidates. The order of the
  // extensions is the order of the search.
  expect(executableCandidates('codex', { PATH: 'C:\\a;c:\\A' }, 'win32')).toEqual(
    ['com', 'exe', 'bat', 'cmd'].map((extension) => `C:\\a\\codex.${extension}`),
  );
  expect(executableCandidates('codex.exe', { PATH: 'C:\\a' }, 'win32')).toEqual(['C:\\a\\codex.exe']);
});

test('a command is the first file on the search path that may be run', async () => {
  // Two folders must be passed over: `a` has a directory of that name and `b` a file without
  // execute permission. The single lookups stop at `c`, while the plural one also returns `d`.
  await mkdir(join(home, 'a/tool'), { recursive: true });
  await file('b/tool');
  await file('c/tool', '#!/bin/sh', 0o755);
  await file('d/tool', '#!/bin/sh', 0o755);
  const environment = { PATH: ['a', 'b', 'c', 'd'].map((folder) => join(home, folder)).join(':') };
  expect(await resolveExecutablePathAsync('tool', environment)).toBe(join(home, 'c/tool'));
  expect(resolveExecutablePath('tool', environment)).toBe(join(home, 'c/tool'));
  expect(await resolveExecutablePathsAsync('tool', environment)).toEqual([join(home, 'c/tool'), join(home, 'd/tool')]);
  expect(await resolveExecutablePathAsync('missing-tool', environment)).toBeUndefined();
});

test('packages run with the first package manager there is', async () => {
  await file('bin/pnpm', '#!/bin/sh', 0o755);
  await file('bin/bun', '#!/bin/sh', 0o755);
  const base = { HOME: home, PATH: join(home, 'bin') };
  // Both managers can be found in the same folder, so the choice of `bun` shows a fixed
  // preference.
  expect(resolvePackageCommand('execute', 'cowsay', ['hi'], base)).toMatchObject({
    manager: 'bun',
    command: join(home, 'bin/bun'),
    args: ['x', '--bun', 'cowsay', 'hi'],
    shell: false,
  });
});
