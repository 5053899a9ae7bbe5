/*
 * Tests the machine setup code against made-up preflight text, a real second machine reached over
 * SSH, and a scripted transport that keeps a clock offset in memory. Made-up reports pass through
 * the same parser as live output, so parsing and verdict are tested together. The clock tests run
 * on this computer's real time and rely on the tolerance of the code under test. The last test
 * takes its zones from the JavaScript runtime, so what it covers depends on the runtime in use.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PreflightReport } from '../../../../lib/types/vantle-setup.ts';
import { VANTLE_HARNESS_COMMANDS } from '../../../../lib/vantles/harness-commands.ts';
import { SecondMachine } from '../../../../../test/support/second-machine.ts';
import { TestVantles } from '../../ssh/test-vantle.ts';
import { VantleSsh } from '../../ssh/vantle-ssh.ts';
import { assessPreflight } from './assessment.ts';
import { type ClockTransport, describeOffset, syncVantleClock, syncVantleTimezone } from './clock.ts';
import { clockSetCommands, timezoneSetCommands } from './clock-commands.ts';
import { inspectVantleConnection, testDraftConnection } from './connection.ts';
import { buildPreflightReport, collectPreflight, normalizeArchitecture } from './preflight.ts';
import { windowsTimeZoneFor } from './windows-time-zones.ts';

/**
 * A supported machine with nothing in the way; each case overrides only the facts it is about.
 */
const FACTS: Record<string, string> = {
  'os.uname': 'Linux',
  'os.arch': 'x86_64',
  'os.name': 'Debian GNU/Linux 13',
  privilege: 'sudo',
  packageManager: 'apt-get',
  git: 'present',
  curl: 'present',
  node: 'present',
  'node.version': 'v22.3.1',
  npm: 'present',
  'os.updates': '0',
  'timezone.current': 'Europe/Berlin',
  'timezone.method': 'timedatectl',
};

/**
 * Writes the text that the remote script would print. Lines end in \r\n and the last one, 'cut
 * off', has no tab, so every report built here also shows that the parser copes with both.
 */
function reportOf(facts: Record<string, string> = {}, harnesses: string[] = []): PreflightReport {
  const lines = Object.entries({ ...FACTS, ...facts }).map(([key, value]) => `${key}\t${value}`);
  const found = harnesses.map((harness) => `harness\t${harness}`);
  return buildPreflightReport('v', 'posix', [...lines, ...found, 'cut off'].join('\r\n'), 5);
}

const issuesOf = (report: PreflightReport) => assessPreflight(report).issues.map(({ code }) => code);

test('What a machine reports becomes a verdict with what is in the way', () => {
  // 'i686' fits the pattern for ia32, while ' x86 ' fits no known name and comes back merely
  // trimmed.
  expect(['AMD64', 'aarch64', 'armv7l', 'i686', ' x86 ', ''].map(normalizeArchitecture)).toEqual([
    'x64',
    'arm64',
    'arm32',
    'ia32',
    'x86',
    'unknown',
  ]);
  const ready = assessPreflight(reportOf());
  expect(ready).toMatchObject({ supported: true, setupCapable: true, prerequisitesSatisfied: true });
  // Each row holds the changed facts and the issue codes they must raise, compared in order. For
  // the SSH service only 'true' and 'false' reach the report, so 'absent' raises nothing.
  const cases: [Record<string, string>, string[]][] = [
    [{ 'node.version': 'v21.7.3' }, ['node-too-old']],
    [{ node: 'absent', npm: 'absent' }, ['node-missing']],
    [{ npm: 'absent', git: 'absent' }, ['missing-git', 'npm-missing']],
    [{ 'os.arch': 'armv7l' }, ['unsupported-architecture']],
    [{ packageManager: 'emerge', 'os.updates': '12' }, ['unknown-package-manager', 'os-update-pending']],
    [{ 'os.uname': 'Windows_NT', 'sshd.startAtBoot': 'false' }, ['windows-ssh-manual']],
    [{ 'os.uname': 'Windows_NT', 'sshd.startAtBoot': 'absent' }, []],
  ];
  // Harness support has a code of its own and is left out, so that a row lists only what its facts
  // cause.
  for (const [facts, expected] of cases)
    expect(issuesOf(reportOf(facts)).filter((code) => code !== 'harness-unsupported')).toEqual(expected);
  // One upgrade takes the singular; the full stop and space after it rule out 'upgrades'.
  expect(reportOf({ 'os.updates': '1' }).osUpdateDetail).toMatch(/reports 1 pending package upgrade\. /);

  // FreeBSD has no entry among the known platforms, so its name is only lower-cased. Each harness
  // must then name that platform in a message.
  const foreign = assessPreflight(reportOf({ 'os.uname': 'FreeBSD' }));
  expect(foreign.issues.filter(({ blocking }) => blocking)).toHaveLength(2);
  expect(foreign.issues.filter(({ message }) => message.endsWith('unsupported platform freebsd'))).toHaveLength(
    VANTLE_HARNESS_COMMANDS.length,
  );

  // The parts are command, path and version. A path with an empty version or the word 'broken' is
  // broken; a version without a path is missing, and so is a harness that no line mentions, such
  // as opencode.
  const harnesses = ['codex|/bin/codex|', 'claude|/bin/claude|2.1', 'pi|/bin/pi|broken', 'cline||1.0'];
  const healths = assessPreflight(reportOf({}, harnesses)).harnesses.map(({ command, health }) => [command, health]);
  expect(Object.fromEntries(healths)).toMatchObject({
    codex: 'broken',
    claude: 'healthy',
    pi: 'broken',
    cline: 'missing',
    opencode: 'missing',
  });
});

test('A real machine is looked at, and a draft of its settings is tried without being kept', async () => {
  const machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  const vantles = new TestVantles(machine);
  vantles.add('far');
  const trust = { verifyVantleHost: async () => undefined };
  const ssh = new VantleSsh(vantles, { trust });
  try {
    const report = await collectPreflight(ssh, 'far');
    expect(report).toMatchObject({ platform: 'linux', git: { installed: true }, node: { version: process.version } });
    // 'Linux' is the fallback for a machine that gives no name, so anything else shows that its
    // own name was read.
    expect(report.osName).not.toBe('Linux');
    expect(report.harnesses).toHaveLength(VANTLE_HARNESS_COMMANDS.length);
    const status = await inspectVantleConnection(ssh, 'far');
    expect(status).toMatchObject({ state: 'connected', specs: { platform: 'Linux', nodeVersion: process.version } });

    const { host, port, user, identityFile } = machine;
    const connection = { host, port, user, authentication: 'identity' as const, identityFile };
    // bind keeps 'this' on the fixture, since the method is called as a member of this object.
    const registry = {
      storage: vantles.storage,
      require: vantles.require.bind(vantles),
      vault: { ...vantles.vault, isAvailable: () => true },
    };
    const draft = { name: 'Draft', icon: 'server', color: '#336699', connection };
    const tried = (settings: Partial<typeof draft> & { password?: string }) =>
      testDraftConnection(registry as never, trust, { ...draft, ...settings });
    expect(await tried({})).toMatchObject({ state: 'connected' });
    // The open connection of the same machine must not let a wrong password pass.
    expect(
      await tried({ connection: { ...connection, authentication: 'password' } as never, password: 'wrong' }),
    ).toMatchObject({
      state: 'disconnected',
      error: expect.stringContaining('refused the login'),
    });
  } finally {
    // Runs after a failed assertion too, and closes the shared connection while the machine is
    // still up.
    await ssh.closeShared('far');
    await machine.stop();
  }
});

/** A clock that is wrong by so many seconds until it is set. */
function clockOf(behind: number, { obeys = true } = {}): ClockTransport & { commands: string[] } {
  // Positive is behind, as in readOffset. It is subtracted from the real time, so the simulated
  // clock keeps running.
  let offset = behind;
  const commands: string[] = [];
  // Readings and the warm-up 'true' are not recorded, so commands holds just those meant to change
  // something.
  const run = async (line: string): Promise<string> => {
    if (line === 'date +%s') return `${Math.floor(Date.now() / 1000) - offset}\n`;
    // The zone stays Asia/Tokyo whatever is set, which lets a change to Tokyo succeed and one to
    // Berlin fail.
    if (line.startsWith('readlink')) return '/usr/share/zoneinfo/Asia/Tokyo\n';
    if (line !== 'true') commands.push(line);
    // With obeys off, the command still succeeds but the clock stays wrong, which only a second
    // reading can reveal.
    if (line.startsWith('date -u -s') && obeys) offset = 0;
    return '';
  };
  return {
    commands,
    execute: (_id, line) => run(line),
    // The suffix makes visible in the recorded line whether authentication was asked for.
    executeElevated: (_id, argv, { authenticate }) => run(`${argv.join(' ')}${authenticate ? ' (password)' : ''}`),
  };
}

test('A clock is set only when it is wrong, and what the machine reads afterwards decides', async () => {
  expect([3_725, 61, 45, 3_600, -0.2].map(describeOffset)).toEqual(['1h 2m', '1m 1s', '45s', '1h', '0s']);
  const observation = { platform: 'linux', privilege: 'sudo', timezone: { method: 'zoneinfo' } } as const;
  // Five seconds lie within the tolerance of 30, so no command may run.
  const right = clockOf(5);
  expect(await syncVantleClock(right, 'v', observation)).toMatchObject({ status: 'current' });
  expect(right.commands).toEqual([]);
  // 7,507 seconds are 2 hours, 5 minutes and 7 seconds. The text drops the seconds, so a tick
  // between two readings does not change it.
  const wrong = clockOf(7_507);
  expect((await syncVantleClock(wrong, 'v', observation)).message).toMatch(/was 2h 5m behind this computer and now/);
  expect(wrong.commands[0]).toMatch(/^date -u -s @\d+ \(password\)$/);
  const denied = await syncVantleClock(clockOf(-100), 'v', { ...observation, privilege: 'none' });
  expect(denied).toMatchObject({ status: 'unsupported', message: expect.stringContaining('1m 40s ahead of') });
  await expect(syncVantleClock(clockOf(100, { obeys: false }), 'v', observation)).rejects.toThrow(
    'is still 1m 40s off',
  );

  // The observation names no current zone, so both calls get as far as running commands and the
  // reading afterwards decides.
  expect((await syncVantleTimezone(clockOf(0), 'v', 'Asia/Tokyo', observation)).status).toBe('updated');
  await expect(syncVantleTimezone(clockOf(0), 'v', 'Europe/Berlin', observation)).rejects.toThrow(
    'The Vantle still reports Asia/Tokyo after the clock change.',
  );

  const target = { privilege: 'root', method: 'timedatectl' } as const;
  expect(clockSetCommands({ ...target, platform: 'linux', epochSeconds: 9 })).toMatchObject({
    commands: { length: 4 },
  });
  // The macOS form runs month, day, hour, minute and year together and puts the seconds after the
  // dot: 11 14 22 13 2023 .20, in UTC.
  expect(clockSetCommands({ ...target, platform: 'darwin', epochSeconds: 1_700_000_000 })).toMatchObject({
    commands: [{ line: 'date -u 111422132023.20', elevated: false }],
  });
  // A zone id becomes part of a command, so path steps and quotes must be refused before anything
  // is planned.
  expect(timezoneSetCommands({ ...target, platform: 'linux', zone: "../../etc/passwd'" })).toEqual({
    reason: 'That is not a valid time zone id.',
  });
  // Case does not matter, the older name Asia/Calcutta is known, and an unknown zone gives
  // undefined.
  expect(['europe/berlin', 'Asia/Calcutta', 'Mars/Base'].map(windowsTimeZoneFor)).toEqual([
    'W. Europe Standard Time',
    'India Standard Time',
    undefined,
  ]);
});

test('Every zone that this computer knows has a name on Windows, or is left to the machine', () => {
  // Gaps are tolerated only under Antarctica/. Comparing with an empty list makes a failure print
  // the zones that lack a name.
  const unknown = Intl.supportedValuesOf('timeZone').filter((zone) => !windowsTimeZoneFor(zone));
  expect(unknown.filter((zone) => !zone.startsWith('Antarctica/'))).toEqual([]);
});
