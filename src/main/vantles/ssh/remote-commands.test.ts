/*
 * Runs POSIX commands in a real `/bin/sh` with a throwaway home folder, and compares Windows
 * commands as text, decoding those that carry a PowerShell script. The hook gives each test a new
 * home, so nothing installed by one is found by the next. Within the install test the order
 * matters, as each step relies on what the earlier ones left on disk.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  connectionInspectCommand,
  remoteArgvCommand,
  remoteInstallServiceCommand,
  remoteServiceCommand,
  remoteTerminalCommand,
  windowsInstallProgram,
} from './remote-commands.ts';

const AWKWARD = ['a b', "it's", '$(id)', '"', '`x`', '*', '~', '\\', 'a\nb', '', '-n', 'A=b'];
let home: string;

beforeEach(() => {
  // The blank and the literal `$HOME` in the name break a command that leaves the path unquoted or
  // expands it twice.
  home = join(mkdtempSync(join(tmpdir(), 'remote-')), 'a $HOME');
  mkdirSync(home);
});

/**
 * The environment holds nothing but these two variables, so `SHELL` is unset and terminal commands
 * fall back to `/bin/sh`.
 */
function run(command: string, input = '', path = `${dirname(process.execPath)}${delimiter}/usr/bin${delimiter}/bin`) {
  return spawnSync('/bin/sh', ['-c', command], { input, encoding: 'utf8', env: { HOME: home, PATH: path } });
}

/**
 * The encoded script is the last word of the command, as base64 of UTF-16LE text.
 */
function scriptOf(command: string): string {
  return Buffer.from(command.split(' ').at(-1) ?? '', 'base64').toString('utf16le');
}

test('Every word reaches the program as it was', () => {
  const print = 'process.stdout.write(JSON.stringify([process.env.WORD, ...process.argv.slice(1)]))';
  const argv = remoteArgvCommand('posix', ['node', '-e', print, '--', ...AWKWARD]);
  // `WORD` is not set for this command, and JSON writes undefined in an array as null.
  expect(JSON.parse(run(argv).stdout)).toEqual([null, ...AWKWARD]);
  for (const word of AWKWARD) {
    const terminal = remoteTerminalCommand({
      shell: 'posix',
      environment: { WORD: word },
      script: `node -e '${print}'`,
    });
    expect(JSON.parse(run(terminal).stdout)).toEqual([word]);
  }
  expect(remoteArgvCommand('posix', ['apt-get', 'update'], { elevated: true })).toBe('sudo -n apt-get update');
  // Neither `elevated` nor `prefix` has an effect on Windows. The carets are for cmd, the doubled
  // quote for the PowerShell literal around it.
  expect(scriptOf(remoteArgvCommand('cmd', ['winget', "it's me", 'a&b'], { elevated: true, prefix: 'x ' }))).toBe(
    `& cmd /d /s /c 'winget ^"it''s me^" a^&b'`,
  );
  expect(() => remoteArgvCommand('posix', [])).toThrow('Invalid remote command.');
  expect(() => remoteArgvCommand('posix', ['a\0'])).toThrow('Invalid remote command.');
});

test('The service is installed whole or not at all, then answers requests', () => {
  // Stands in for the service: it prints its first argument and the length of the revision
  // variable, then echoes its input unless it was started as the probe.
  const bundle = `
    process.stdout.write(process.argv[2] + ' ' + (process.env.RERORUV_VANTLE_REVISION ?? '').length + ' ');
    if (process.argv[2] !== 'ensure') process.stdin.pipe(process.stdout);`;
  const revision = createHash('sha256').update(bundle).digest('hex');
  const install = remoteInstallServiceCommand('posix', revision, 'a-uuid');
  const service = join(home, '.config/hollowmere/reroruv/vantles/service.mjs');

  // The added text changes the hash, so the program exits with 3 before it creates the folder or
  // writes a file.
  expect(run(install, `${bundle} cut`)).toMatchObject({
    status: 3,
    stderr: 'The Vantle service failed its integrity check after it was written.\n',
  });
  expect(existsSync(service)).toBe(false);
  expect(run(remoteServiceCommand('posix', ['request'])).stderr).toContain('Cannot find module');

  // What could not take its place is gone.
  mkdirSync(service, { recursive: true });
  // A folder in the target's place lets the staged file be written and only the rename fail, which
  // leads through the cleanup.
  expect(run(install, bundle).stderr).toContain('EISDIR');
  expect(readdirSync(dirname(service))).toEqual(['service.mjs']);
  rmdirSync(service);

  expect(run(install, bundle)).toMatchObject({ status: 0, stdout: 'ensure 64 ' });
  expect(readFileSync(service, 'utf8')).toBe(bundle);
  // The 64 hex digits of the revision are passed to the probe alone; a plain request has no such
  // variable, hence 0.
  expect(run(remoteServiceCommand('posix', ['request']), '{"a":1}').stdout).toBe('request 0 {"a":1}');

  const windows = windowsInstallProgram(revision);
  // The program travels inside double quotes, where cmd or PowerShell would act on these
  // characters.
  expect(windows).not.toMatch(/["\n$`%]/);
  expect(execFileSync(process.execPath, ['-e', windows], { input: bundle, env: { HOME: home } }).toString()).toBe(
    'ensure 64 ',
  );
  // The revision becomes part of the program's text, so only 64 lowercase hex digits are accepted;
  // the second has 63.
  for (const wrong of [revision.toUpperCase(), revision.slice(1)])
    expect(() => windowsInstallProgram(wrong)).toThrow('Invalid service revision.');
});

test('A service for Windows gets its variables without another shell', () => {
  const service = '"%USERPROFILE%\\.config\\hollowmere\\reroruv\\vantles\\service.mjs"';
  expect(remoteServiceCommand('cmd', ['attach'])).toBe(`cmd /d /s /c node ${service} attach`);
  // The profile's folder may have a blank in its name.
  expect(remoteServiceCommand('powershell', ['attach'])).toBe(`cmd /d /s /c 'node ${service} attach'`);
  // With `/s`, cmd strips just the outermost pair of quotes, so those around the assignment and
  // the path survive.
  expect(remoteServiceCommand('cmd', ['attach'], { environment: { A: 'b c' } })).toBe(
    `cmd /d /s /c "set "A=b c" && node ${service} attach"`,
  );
  // A double quote would end the quoted assignment early, and `&` in a name would begin another
  // command.
  for (const [name, value] of [
    ['A', '"'],
    ['A&B', 'c'],
  ] as const)
    expect(() => remoteServiceCommand('cmd', ['attach'], { environment: { [name]: value } })).toThrow(
      'Invalid remote environment assignment.',
    );
});

test('A missing or old Node.js is named, and one of a version manager is found', () => {
  // This fake answers any call with its version, and the returned search path puts it first.
  const node = (folder: string, version: string): string => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'node'), `#!/bin/sh\necho ${version}\n`, { mode: 0o755 });
    return `${folder}${delimiter}/usr/bin${delimiter}/bin`;
  };
  const old = node(join(home, 'old'), 'v18.2.1');
  const request = remoteServiceCommand('posix', ['request']);
  expect(run(request, '', old)).toMatchObject({
    status: 1,
    stderr: 'Node.js 22 or later is required on this Vantle (found v18.2.1)\n',
  });
  // Its search path is ignored: the program must be found through the home folder. The check
  // captures its own output, so the one line printed comes from starting the service.
  node(join(home, '.nvm/versions/node/v24.1.0/bin'), 'v24.1.0');
  expect(run(request, '', old)).toMatchObject({ status: 0, stdout: 'v24.1.0\n' });
});

test('The facts of a machine come in nine lines', () => {
  const lines = run(connectionInspectCommand('posix')).stdout.split('\n');
  // Nine lines that each end with a line break split into ten parts, the last of them empty.
  expect(lines).toHaveLength(10);
  // The host name at index 0 is left out. Processors, memory and both disk sizes must not be the
  // fallback 0, but the uptime may be.
  expect(lines.slice(1, 9)).toEqual([
    expect.stringMatching(/^(Linux|Darwin)$/),
    expect.any(String),
    ...Array.from({ length: 4 }, () => expect.stringMatching(/^[1-9]\d*$/)),
    process.version,
    expect.stringMatching(/^\d+$/),
  ]);
});

test('A terminal starts in its folder, and an action stops at its first failure', () => {
  mkdirSync(join(home, 'my work'));
  const at = (root?: string) =>
    run(remoteTerminalCommand({ shell: 'posix', root, environment: {}, script: 'pwd\nfalse\necho on' })).stdout;
  // Each output ends after `pwd`: the failing `false` keeps `echo on` from running. Quoting the
  // folder must still let a leading `~` stand for the home.
  expect([at(), at('~/my work'), at(join(home, 'my work'))]).toEqual([
    `${home}\n`,
    `${home}/my work\n`,
    `${home}/my work\n`,
  ]);
  const windows = remoteTerminalCommand({ shell: 'cmd', root: "C:\\it's’", environment: { A: '$b' } });
  expect(windows).toContain('-NoExit');
  // PowerShell takes the typographic quote for a single quote too, so both are doubled. The final
  // line break comes from the empty entry that stands for the absent script.
  expect(scriptOf(windows)).toBe("$env:A = '$b'\nSet-Location -LiteralPath 'C:\\it''s’’'\n");
  const action = { root: undefined, environment: {}, script: 'npm test # all' };
  // On the same line, the closing brace would be part of the comment and the block would never
  // end.
  expect(scriptOf(remoteTerminalCommand({ shell: 'cmd', ...action }))).toMatch(/ # all\n\}$/);
});
