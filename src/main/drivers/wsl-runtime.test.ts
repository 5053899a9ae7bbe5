/*
 * Tests WslHost without Windows: a shell script takes the launcher's place, drops the three
 * arguments that select the distribution and runs the rest on this machine. The temporary folder
 * is at once the search path's first entry, the home folder and the place of the call log. So
 * discovery, launches and home files can be checked by their real effects on disk and by the calls
 * that were noted.
 */
import { chmod, mkdir, mkdtemp, readFile, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { runProgram } from '../base/run-program.ts';
import { buildWslProcessEnvironment, orderedDistributions, WslHost } from './wsl-runtime.ts';
import type { WslRuntime } from './wsl-runtime.ts';

/** Stands for the launcher: runs what it is asked to on this machine, and notes each call. */
const LAUNCHER = `#!/bin/sh
echo "$@" >> "$CALLS"
if [ "$1" = --list ]; then printf 'Ubuntu\\r\\ndocker-desktop\\r\\nDebian\\r\\nUbuntu\\r\\n' | iconv -t UTF-16LE; exit; fi
shift 3
if [ "$1" = wslpath ]; then echo "/mnt/c/$(echo "$4" | tr '\\\\' / | cut -c4-)"; exit; fi
exec "$@"
`;

let folder: string;
let wsl: WslHost;
let harness: WslRuntime;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'wsl-'));
  const launcher = join(folder, 'wsl.exe');
  await writeFile(launcher, LAUNCHER);
  await chmod(launcher, 0o755);
  const environment = { PATH: `${folder}:${process.env['PATH']}`, HOME: folder, CALLS: join(folder, 'calls') };
  wsl = new WslHost({ findLauncher: async () => launcher, environment: async () => environment, run: runProgram });
  // With printf as the harness, a launch prints its arguments back just as they arrived.
  harness = {
    command: 'agent',
    executable: launcher,
    resolvedPath: '/usr/bin/printf',
    target: { kind: 'wsl', distribution: 'Ubuntu' },
  };
});
afterEach(() => rm(folder, { recursive: true }));

const calls = async () => (await readFile(join(folder, 'calls'), 'utf8')).trim().split('\n');

test('harnesses are looked for in the distributions that may serve a project', async () => {
  // The duplicate Ubuntu and the container distribution are gone, and so are the carriage returns.
  expect(await wsl.wslDistributions()).toEqual(['Ubuntu', 'Debian']);
  expect(orderedDistributions(['Ubuntu', 'Debian'], '\\\\wsl.localhost\\debian\\home\\me')).toEqual(['Debian']);
  expect(orderedDistributions(['Ubuntu'], '\\\\wsl$\\Debian\\home')).toEqual([]);
  await writeFile(join(folder, 'agent'), '#!/bin/sh\n', { mode: 0o755 });
  // A login shell sets its own search path.
  await writeFile(join(folder, '.profile'), `PATH=${folder}:$PATH`);
  // The project lies on a drive, so both distributions may serve it. Ubuntu comes first and has
  // the agent; 'nothing' is found in neither and stays out of the map.
  expect(await wsl.discover(['agent', 'nothing'], 'C:\\work')).toEqual(
    new Map([['agent', { ...harness, resolvedPath: join(folder, 'agent') }]]),
  );
});

test('a launch enters its folder, and no argument is read as a script', async () => {
  // A network path into Ubuntu itself, which turns back into `folder` without a call of wslpath.
  // The launch runs there, so a `touch` that got executed would leave its file where the test
  // looks.
  const inside = `\\\\wsl$\\Ubuntu${folder.replaceAll('/', '\\')}`;
  const text = '$(touch hacked) `touch hacked`; "quoted"';
  const { command, args, env } = await wsl.prepareLaunch(
    harness,
    ['%s|', text, 'C: why?', 'C:\\x fails\nsince today', '--config=C:\\x\\y.toml', '=C:\\x'],
    inside,
    {
      PATH: 'C:\\bin',
      WSLENV: 'FOO:BAR',
      TMPDIR: 'C:\\x\\y.toml',
      LIST: '["C:\\\\x\\\\y.toml"]',
      BROKEN: '{C:',
      'A-B': '1',
    },
  );
  const { stdout } = await runProgram(command, args, {
    env: { ...process.env, CALLS: join(folder, 'calls') },
    timeoutMs: 5_000,
    maxBytes: 10_000,
  });
  // Only the value after `--config=` is translated. 'C: why?' has no slash after the colon, the
  // next text has a line break, and '=C:\\x' has no name before its equals sign.
  expect(stdout.toString()).toBe(`${text}|C: why?|C:\\x fails\nsince today|--config=/mnt/c/x/y.toml|=C:\\x|`);
  expect(await readdir(folder)).not.toContain('hacked');
  // TMPDIR is forwarded without a mark because its value is already a Linux path. PATH and A-B are
  // not forwarded.
  expect(env).toMatchObject({
    PATH: 'C:\\bin',
    TMPDIR: '/mnt/c/x/y.toml',
    LIST: '["/mnt/c/x/y.toml"]',
    BROKEN: '{C:',
    WSLENV: 'FOO:BAR:TMPDIR:LIST:BROKEN',
  });
  // The same path occurs in an argument, in TMPDIR and inside LIST, yet is asked for once.
  expect((await calls()).filter((call) => call.includes('wslpath'))).toHaveLength(1);
  expect(buildWslProcessEnvironment({ DATA: 'D:\\data' })['WSLENV']).toBe('DATA/p');
});

test('settings in the home folder of a distribution are read and replaced whole', async () => {
  expect(await wsl.readHomeFile(harness, '.agent/auth.json')).toBeNull();
  await wsl.writeHomeFile(harness, '.agent/auth.json', '{"key":"ü"}');
  expect(await wsl.readHomeFile(harness, '.agent/auth.json')).toBe('{"key":"ü"}');
  expect((await stat(join(folder, '.agent/auth.json'))).mode & 0o777).toBe(0o600);
  for (const path of ['../x', '/etc/passwd', 'a//b', ''])
    await expect(wsl.writeHomeFile(harness, path, ''), path).rejects.toThrow('Not a path inside the home folder');
  await mkdir(join(folder, 'taken/file'), { recursive: true });
  await writeFile(join(folder, 'plain'), '');
  // `plain` is a file, so no folder can be made there, and the shell's own message becomes the
  // error.
  await expect(wsl.writeHomeFile(harness, 'plain/x', 'y')).rejects.toThrow(/plain/);
});
