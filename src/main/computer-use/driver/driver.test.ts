import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CuaUpdateProgress } from '../../../lib/types/computer-use.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { ComputerUseSettings } from '../computer-use-settings.ts';
import { CuaBridgeService } from '../cua-bridge-service.ts';
import { DriverDaemon } from './driver-daemon.ts';
import { discoverCuaInstallations } from './driver-discovery.ts';
import { parsePermissionStatus } from './driver-program.ts';

/** Keeps its version, and the mode and sessions of its daemon, in files beside it; a daemon is no more than such a file. */
const driverIn = (here: string): string => `#!/bin/sh
here='${here}'
echo "$*" >> "$here/calls"
case "$1" in
  --version) read -r version < "$here/version"; echo "cua-driver $version" ;;
  manifest) echo '{"subcommands":[{"name":"mcp"}]}' ;;
  status)
    [ -f "$here/broken" ] && exit 3
    [ -f "$here/mode" ] || { echo "Cua Driver daemon is not running" >&2; exit 1; }
    read -r mode < "$here/mode"
    printf 'Cua Driver daemon is running\\n  pid: 999999999\\n  permission mode: %s (flag)\\n' "$mode" ;;
  sessions) cat "$here/sessions" 2>/dev/null || echo '{"sessions":[{"state":"active","implicit":true}]}' ;;
  serve) mode=\${3:-standard}; [ -f "$here/policy" ] && mode=standard; echo "$mode" > "$here/mode" ;;
  stop) rm -f "$here/mode" ;;
  permissions) echo '{"daemon_running":true,"accessibility":true,"screen_recording":true}' ;;
  check-update) echo 'Checking'; echo '{"current_version":"0.34.0","latest_version":"0.35.0"}'; exit 4 ;;
  update) echo 'Downloading'; echo ' 40%'; cat "$here/update" 2>/dev/null | sh; exit 1 ;;
esac
`;
/** Starts the program of a bundle, as the system's command does. */
const OPEN = `#!/bin/sh
shift; bundle=$1; shift 2
exec "$bundle/Contents/MacOS/cua-driver" "$@"
`;

function mac() {
  const home = mkdtempSync(join(tmpdir(), 'cua-'));
  const folder = join(home, 'CuaDriver.app/Contents/MacOS');
  const binary = join(folder, 'cua-driver');
  const bin = join(home, 'bin');
  for (const each of [folder, bin, join(home, '.local/bin')]) mkdirSync(each, { recursive: true });
  const put = (name: string, text: string): void => writeFileSync(join(folder, name), `${text}\n`);
  writeFileSync(binary, driverIn(folder), { mode: 0o755 });
  put('version', '0.34.0');
  writeFileSync(join(bin, 'open'), OPEN, { mode: 0o755 });
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  const environment = { PATH: folder, DISPLAY: ':1' };
  const host = { platform: 'darwin' as NodeJS.Platform, environment: () => Promise.resolve(environment), home };
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const daemon = new DriverDaemon({
    platform: host.platform,
    installations: () => discoverCuaInstallations(host),
    log,
    pace: { startMs: 2_000, stopMs: 200, signalMs: 200, stepMs: 10 },
  });
  const settings = new ComputerUseSettings(new StorageEngine({ root: join(home, 'config') }));
  const mode = (): string | undefined => {
    try {
      return readFileSync(join(folder, 'mode'), 'utf8').trim();
    } catch {
      return undefined;
    }
  };
  return { home, folder, binary, host, environment, log, daemon, settings, put, mode };
}

test('the shared daemon has the mode that its runs need, and an unrestricted one never outlives them', async () => {
  const { daemon, mode, put } = mac();
  const [unrestricted, standard] = await Promise.allSettled([
    daemon.claimDaemonMode('full_access', 'one'),
    daemon.claimDaemonMode('auto_review', 'two'),
  ]);
  const refused = unrestricted.status === 'rejected' ? unrestricted : standard;
  const refusal = `running in ${mode()} mode for another computer-use run`;
  expect(refused).toMatchObject({ reason: { message: expect.stringContaining(refusal) } });
  await daemon.releaseDaemonClaim('one');
  await daemon.releaseDaemonClaim('two');

  await daemon.claimDaemonMode('full_access', 'four');
  await daemon.claimDaemonMode('vantle_mode', 'five');
  await daemon.releaseDaemonClaim('four');
  expect(mode()).toBe('unrestricted');
  await daemon.releaseDaemonClaim('five');
  expect(mode()).toBeUndefined();

  await daemon.claimDaemonMode('auto_review', 'six');
  await daemon.releaseDaemonClaim('six');
  expect(mode()).toBe('standard');

  put('policy', '');
  await expect(daemon.claimDaemonMode('full_access', 'seven')).rejects.toThrow(
    'started in standard mode (flag) instead of unrestricted mode',
  );
  // The failed run holds nothing.
  await daemon.claimDaemonMode('auto_review', 'eight');
});

test('at the start a forgotten unrestricted daemon and strays are ended, and whatever somebody uses is left', async () => {
  const { daemon, mode, put, binary, folder } = mac();
  const startStray = async (name: string) => {
    const stray = spawn('bash', ['-c', `exec -a '${name}' tail -f /dev/null serve`], { stdio: 'ignore' });
    await once(stray, 'spawn');
    onTestFinished(() => void stray.kill('SIGKILL'));
    return stray;
  };
  const stray = await startStray(binary);
  const foreign = await startStray('/opt/other/cua-driver');
  const isGone = ({ exitCode, signalCode }: typeof stray): boolean => exitCode !== null || signalCode !== null;

  put('mode', 'unrestricted');
  put('broken', '');
  await daemon.reapAbandonedDaemon();
  expect([mode(), isGone(stray)]).toEqual(['unrestricted', false]);
  rmSync(join(folder, 'broken'));

  put('sessions', '{"sessions":[{"state":"active"}]}');
  await daemon.reapAbandonedDaemon();
  expect([mode(), isGone(stray)]).toEqual(['unrestricted', false]);

  put('sessions', '{"sessions":[{"state":"active","implicit":true},{"state":"ending"}]}');
  await daemon.reapAbandonedDaemon();
  await vi.waitFor(() => expect(isGone(stray)).toBe(true));
  expect([mode(), isGone(foreign)]).toEqual([undefined, false]);
});

test('elsewhere the user’s own daemon is never touched', async () => {
  const { host, log, mode, put } = mac();
  put('mode', 'standard');
  const daemon = new DriverDaemon({ platform: 'linux', installations: () => discoverCuaInstallations(host), log });
  await daemon.claimDaemonMode('full_access', 'one');
  await daemon.claimDaemonMode('auto_review', 'two');
  await daemon.releaseDaemonClaim('one');
  await daemon.reapAbandonedDaemon();
  expect(mode()).toBe('standard');
});

test('paths to one program are one installation, and a named path wins', async () => {
  const { home, binary, host, environment, folder } = mac();
  const [link, older] = [join(home, '.local/bin/cua-driver'), join(home, 'older/cua-driver')];
  symlinkSync(binary, link);
  mkdirSync(dirname(older));
  writeFileSync(older, driverIn(dirname(older)), { mode: 0o755 });
  writeFileSync(join(dirname(older), 'version'), '0.21.0\n');
  environment.PATH = [dirname(older), folder, folder, ''].join(':');
  expect(await discoverCuaInstallations(host)).toMatchObject([
    { realPath: binary, source: 'application', aliases: [link, binary], compatible: true, selected: true },
    { realPath: older, source: 'path', version: '0.21.0', compatible: false, selected: false },
  ]);
  Object.assign(environment, { CUA_DRIVER_PATH: older });
  expect((await discoverCuaInstallations(host))[0]).toMatchObject({ realPath: older, source: 'environment' });
});

test('the bridge says what is missing, stays off until it is switched on, and remembers the permissions', async () => {
  const { settings, log, host, daemon, put, folder, home, mode } = mac();
  const bridge = new CuaBridgeService({ settings, log, host, daemon });
  expect(await bridge.statusForTurn()).toBeNull();
  put('version', '0.21.0');
  await expect(bridge.setEnabled(true)).rejects.toThrow('Cua Driver 0.28.2 or later is required');
  expect((await bridge.getStatus()).detail).toContain('(0.21.0), which is older than the supported 0.28.2 contract.');
  await expect(bridge.setEnabled('yes')).rejects.toThrow('Cua bridge enabled state is invalid');
  put('version', '0.34.0');
  expect(await bridge.setEnabled(true)).toMatchObject({ enabled: true, ready: true, permissionStatus: 'granted' });
  // The daemon that was asked for the permissions was started for that alone.
  expect(mode()).toBeUndefined();

  const later = new ComputerUseSettings(new StorageEngine({ root: join(home, 'config') }));
  const next = new CuaBridgeService({ settings: later, log, host, daemon });
  const calls = () => readFileSync(join(folder, 'calls'), 'utf8');
  const before = calls().length;
  const [resolved, other] = await Promise.all([
    next.resolveUtility('codex', 'full_access'),
    next.resolveUtility('codex', 'auto_review'),
  ]);
  expect(calls().slice(before)).not.toContain('serve');
  expect(resolved?.utility.config.environment).toMatchObject({ CUA_DRIVER_DANGEROUSLY_BYPASS_APPROVALS: 'true' });
  expect(resolved?.utility.config.environment).not.toHaveProperty('CUA_DRIVER_DISABLE_UNRESTRICTED');
  expect(other?.utility.config.environment).toMatchObject({
    CUA_DRIVER_PERMISSION_MODE: 'standard',
    CUA_DRIVER_DISABLE_UNRESTRICTED: 'true',
  });
  expect((await next.setEnabled(false)).enabled).toBe(false);
  expect(await next.resolveUtility('codex', 'auto_review')).toBeNull();
  // The instance that had switched it on goes on running.
  expect(await bridge.resolveUtility('codex', 'auto_review')).toBeNull();
});

test('an update counts by the version that is there afterwards', async () => {
  const { settings, log, host, daemon, put, folder } = mac();
  const bridge = new CuaBridgeService({
    settings,
    log,
    host,
    daemon,
    updatePace: { verifyMs: 300, quickMs: 50, stepMs: 10 },
  });
  expect(await bridge.checkUpdate()).toMatchObject({ latestVersion: '0.35.0', updateAvailable: true, cached: false });
  const heard: CuaUpdateProgress[] = [];
  await expect(bridge.applyUpdate((progress) => heard.push(progress))).rejects.toThrow('installer failed');
  expect(heard.at(-1)).toEqual({ state: 'failed', error: expect.stringContaining('did not change.\nDownloading') });
  put('update', `echo 0.35.0 > '${folder}/version'`);
  expect((await bridge.applyUpdate((progress) => heard.push(progress))).version).toBe('0.35.0');
  expect(heard.at(-1)).toEqual({ state: 'installed', version: '0.35.0' });
});

test.each([
  ['Accessibility: ✅ granted\nScreen Recording: ❌ not granted', 'missing'],
  ['Accessibility: granted\nScreen Recording: granted', 'granted'],
  ['Nothing to say', 'unknown'],
  ['{"daemon_running":false,"accessibility":true,"screen_recording":true}', 'unknown'],
  ['{"accessibility":true,"screen_recording":false}', 'missing'],
])('%j means that permissions are %s', (text, status) => expect(parsePermissionStatus(text)).toBe(status));
