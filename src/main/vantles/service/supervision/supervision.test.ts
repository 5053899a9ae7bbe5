import { mkdir, mkdtemp, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { runProgram } from '../../../base/run-program.ts';
import type { SupervisionInput } from './supervision.ts';
import { startSystemdSupervision, systemdUnitFile } from './systemd.ts';
import { installTermuxSupervision, startTermuxSupervision, termuxBootScript } from './termux.ts';
import { windowsCreateProgram, windowsLauncherScript } from './windows-task.ts';

let folder: string;
let input: SupervisionInput;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'supervision-'));
  input = {
    runtimePath: '/opt/my node/node',
    servicePath: "/home/o'neil/service.mjs",
    dataRoot: '/data/100%$x',
    revision: 'abc',
    home: join(folder, 'home'),
    prefix: join(folder, 'usr'),
  };
});
afterEach(() => rm(folder, { recursive: true }));

test('the unit of systemd starts the service whatever its paths hold', () => {
  expect(systemdUnitFile(input)).toContain(
    [
      'OOMPolicy=continue',
      'Environment="RERORUV_VANTLE_DATA_ROOT=/data/100%%$x"',
      'Environment="RERORUV_VANTLE_REVISION=abc"',
      `ExecStart="/opt/my node/node" "/home/o'neil/service.mjs" daemon`,
    ].join('\n'),
  );
  expect(systemdUnitFile({ ...input, revision: '', servicePath: '/a$b' })).toMatch(/ROOT.*\nExecStart=.* "\/a\$\$b"/);
});

test('a unit that would end with the session is taken back', async () => {
  const commands: string[] = [];
  const run = (program: string, args: readonly string[]): Promise<boolean> => {
    commands.push([program, ...args].join(' '));
    return Promise.resolve(true);
  };
  expect(await startSystemdSupervision(input, run, () => Promise.resolve(true))).toBe(true);
  expect(commands.at(-1)).toBe('systemctl --user is-active tdl-vantle.service');
  expect(await startSystemdSupervision(input, run, () => Promise.resolve(false))).toBe(false);
  expect(commands.at(-1)).toBe('systemctl --user disable --now tdl-vantle.service');
});

test('Termux gets its scripts once, and its supervisor is woken when it sleeps', async () => {
  const { serviceFolder, bootScript } = await installTermuxSupervision(input);
  const script = join(serviceFolder, 'run');
  await utimes(script, 1, 1);
  await installTermuxSupervision(input);
  expect((await stat(script)).mtimeMs).toBe(1_000);
  expect((await stat(bootScript)).mode & 0o777).toBe(0o700);
  expect(await readFile(script, 'utf8')).toContain(`exec '/opt/my node/node' '/home/o'\\''neil/service.mjs' daemon\n`);
  const check = await runProgram('sh', ['-n'], { input: termuxBootScript(input), timeoutMs: 5_000, maxBytes: 9_999 });
  expect(check).toMatchObject({ code: 0 });

  await mkdir(join(input.prefix, 'var/service/sshd'), { recursive: true });
  await writeFile(join(input.prefix, 'var/service/sshd/down'), '');
  const commands: string[] = [];
  const awake = (program: string, args: readonly string[]): Promise<boolean> => {
    commands.push([program.replace(`${input.prefix}/bin/`, ''), ...args].join(' '));
    return Promise.resolve(commands.includes('service-daemon start'));
  };
  expect(await startTermuxSupervision(input, awake)).toBe(true);
  expect(commands).toEqual([
    'sv up tdl-vantle',
    'service-daemon start',
    'sv up tdl-vantle',
    'sv up sshd',
    'sv restart tdl-vantle',
    'sv status tdl-vantle',
  ]);
  await expect(stat(join(input.prefix, 'var/service/sshd/down'))).rejects.toThrow('ENOENT');
});

test('Windows starts the service without a window', () => {
  const windows = { ...input, runtimePath: 'C:\\node\\node.exe', servicePath: 'C:\\d\\service.mjs', dataRoot: 'C:\\d' };
  const lines = windowsLauncherScript(windows, 'C:\\d\\Reroruv Vantle.exe').split('\r\n');
  expect(lines.slice(2)).toEqual([
    'shell.Environment("PROCESS")("RERORUV_VANTLE_DATA_ROOT") = "C:\\d"',
    'shell.Environment("PROCESS")("RERORUV_VANTLE_REVISION") = "abc"',
    'shell.Environment("PROCESS")("PATH") = "C:\\node;" & shell.Environment("PROCESS")("PATH")',
    'shell.Run """C:\\d\\Reroruv Vantle.exe"" ""C:\\d\\service.mjs"" daemon", 0, False',
    '',
  ]);
  expect(windowsCreateProgram("run 'x'")).toContain("@{ CommandLine = 'run ''x''' }; if");
});
