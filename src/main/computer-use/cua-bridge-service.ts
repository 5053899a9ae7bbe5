/*
 * Finds the installed driver, judges whether it can be used, and describes it to turns as an MCP
 * server to start. A probe runs from discovery through permissions, tool surface and daemon report
 * to one missing thing or none, and is then completed with settings and download data. Turns live
 * off the cached status and do not start a daemon for it, while the settings look anew and may
 * start one briefly on macOS. Each change drops the cache and raises a generation, which keeps
 * older probes from refilling it.
 */
import { APP_CUA_DRIVER_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import type { PermissionLevel } from '../../lib/permission-level.ts';
import type {
  CuaBridgeStatus,
  CuaDriverInstallation,
  CuaPermissionStatus,
  CuaUpdateCheck,
  CuaUpdateProgress,
} from '../../lib/types/computer-use.ts';
import type { HarnessBinding, McpUtility, ResolvedUtility } from '../../lib/types/utility.ts';
import type { Log } from '../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import type { ComputerUseSettings } from './computer-use-settings.ts';
import { daemonModeForPermission, DriverDaemon } from './driver/driver-daemon.ts';
import { discoverCuaInstallations, type DriverHost } from './driver/driver-discovery.ts';
import { DRIVER_ENVIRONMENT, hasMcpSurface, readDaemonReport, readPermissionStatus } from './driver/driver-program.ts';
import { DriverUpdater, readUpdateCheck, type UpdatePace } from './driver/driver-updates.ts';
import {
  architectureName,
  CUA_ADDRESSES,
  CUA_MINIMUM_VERSION,
  CUA_SUPPORTED_VERSION_RANGE,
  CUA_TARGET_VERSION,
  downloadFor,
  platformName,
} from './driver/driver-versions.ts';

/**
 * Past this age a status is still handed to a turn, but a new probe starts behind it.
 */
const STATUS_CACHE_TTL_MS = 30_000;
/**
 * Applies only to answers won by starting a daemon for the question; a daemon that already runs is
 * asked each time.
 */
const PERMISSION_CACHE_TTL_MS = 60_000;
const NOT_FOUND = 'Cua Driver was not found in a supported install location.';
const NO_DISPLAY = 'There is no desktop to operate: start the app in a graphical session.';

interface BridgeOptions {
  settings: ComputerUseSettings;
  log: Log;
  host?: DriverHost;
  daemon?: DriverDaemon;
  updatePace?: UpdatePace;
}

/**
 * What each probe has to decide for itself; `#complete` supplies the remaining fields.
 */
type Probe = Pick<CuaBridgeStatus, 'installed' | 'compatible' | 'ready' | 'mcpAvailable' | 'daemonRunning'> &
  Pick<CuaBridgeStatus, 'permissionStatus' | 'installations'> &
  Partial<CuaBridgeStatus>;

/** The one place that knows the computer-use driver, which the user installs: whether it is ready, and how it is started. */
export class CuaBridgeService {
  readonly daemon: DriverDaemon;
  readonly #settings: ComputerUseSettings;
  readonly #log: Log;
  readonly #host: DriverHost;
  readonly #updater: DriverUpdater;
  readonly #probes = new SingleFlight<CuaBridgeStatus>();
  readonly #updates = new SingleFlight<CuaBridgeStatus>();
  /**
   * Undefined until the first probe ends and after each change; the next turn then has to wait for
   * a probe.
   */
  #status: { value: CuaBridgeStatus; at: number } | undefined;
  /** Raised by each change, so that a probe from before it is not kept. */
  #generation = 0;
  /**
   * Kept apart from the status, so that switching the bridge on or off does not force another
   * daemon start; only an update clears it.
   */
  #permission: { value: CuaPermissionStatus; at: number } | undefined;

  constructor({ settings, log, host, daemon, updatePace }: BridgeOptions) {
    this.#settings = settings;
    this.#log = log;
    this.#host = host ?? { platform: process.platform, environment: () => buildProcessEnvironmentAsync() };
    // A function rather than a list, so the daemon and the updater see what is installed at the
    // time they ask. Everything here works with the first entry.
    const installations = () => discoverCuaInstallations(this.#host);
    this.daemon = daemon ?? new DriverDaemon({ platform: this.#host.platform, installations, log });
    this.#updater = new DriverUpdater({ selected: async () => (await installations())[0], log, pace: updatePace });
  }

  /** Null when the turn is not to be offered computer use. Waits for the driver only while nothing is known of it. */
  async statusForTurn(): Promise<CuaBridgeStatus | null> {
    // Read before the cache is consulted, so switching off takes effect at once even while a fresh
    // status is held.
    if (!(await this.#settings.loadConfig()).enabled) return null;
    if (this.#status) {
      // A status 10 seconds old is returned as it is; one 40 seconds old is returned too, but also
      // sets off a refresh that only later turns see.
      if (Date.now() - this.#status.at >= STATUS_CACHE_TTL_MS) this.refreshStatusInBackground();
      return structuredClone(this.#status.value);
    }
    try {
      // A probe that fails costs the turn its computer use, not the turn itself.
      return await this.#probeStatusShared(false);
    } catch (error) {
      this.#log.dev('Cua bridge status could not be read for this turn:', error);
      return null;
    }
  }

  /** Looked up anew, for the settings. */
  getStatus(): Promise<CuaBridgeStatus> {
    // Passes over the cached status but renews it; unlike `statusForTurn`, it lets a failure reach
    // the caller.
    return this.#probeStatusShared(true);
  }

  refreshStatusInBackground(): void {
    this.#probeStatusShared(false).catch((error: unknown) =>
      this.#log.dev('Cua bridge status could not be read:', error),
    );
  }

  /**
   * Switching on needs a driver that is ready right now, and the checks run from the most basic
   * need upwards so that the error names the first obstacle. Switching off asks nothing of the
   * driver, so it works even when the driver is broken or gone.
   */
  async setEnabled(enabled: unknown): Promise<CuaBridgeStatus> {
    if (typeof enabled !== 'boolean') throw new TypeError('Cua bridge enabled state is invalid');
    if (enabled) {
      const { installed, compatible, mcpAvailable, ready, detail } = await this.getStatus();
      if (!installed) throw new Error('Install Cua Driver before enabling the bridge');
      if (!compatible) throw new Error(`Cua Driver ${CUA_SUPPORTED_VERSION_RANGE} is required`);
      if (!mcpAvailable) throw new Error('Cua Driver MCP is unavailable');
      if (!ready) throw new Error(detail ?? 'Cua Driver is not ready');
    }
    await this.#settings.change({ enabled });
    // Must follow the write: the status carries `enabled` from the settings, and a probe begun
    // earlier may hold the old value.
    this.#invalidateStatus();
    return this.getStatus();
  }

  /** The driver as a tool server in the mode of the level; null when it is off or not ready. */
  async resolveUtility(
    harnessId: string,
    permissionLevel: PermissionLevel,
  ): Promise<(ResolvedUtility & { utility: McpUtility }) | null> {
    const status = await this.statusForTurn();
    if (!status?.ready || status.binaryPath === undefined) return null;
    // The mode shapes the server's environment: `unrestricted` sets the variable that bypasses
    // approvals, while `standard` sets the one that disables unrestricted use. It follows the same
    // mapping as the daemon claim, so on macOS server and daemon agree.
    const mode = daemonModeForPermission(permissionLevel);
    const binding: HarnessBinding = {
      harnessId,
      strategy: 'mcp',
      nativeCapability: 'computer_use',
      transportName: 'cua-driver',
    };
    // The utility is built afresh for each call and not stored here, so both of its times are
    // simply the moment of resolving.
    const now = Date.now();
    return {
      binding,
      utility: {
        id: APP_CUA_DRIVER_UTILITY_ID,
        kind: 'mcp',
        name: 'Cua Computer Use',
        description: 'Operate desktop applications through the externally installed Cua Driver MCP server.',
        enabled: true,
        activation: 'on_demand',
        scope: { level: 'global' },
        credentials: [],
        harnessBindings: [binding],
        appOwned: false,
        createdAt: now,
        updatedAt: now,
        config: {
          transport: 'stdio',
          command: status.binaryPath,
          args: ['mcp'],
          environment: {
            CUA_DRIVER_PERMISSION_MODE: mode,
            ...DRIVER_ENVIRONMENT,
            [mode === 'unrestricted' ? 'CUA_DRIVER_DANGEROUSLY_BYPASS_APPROVALS' : 'CUA_DRIVER_DISABLE_UNRESTRICTED']:
              'true',
          },
        },
      },
    };
  }

  async checkUpdate(): Promise<CuaUpdateCheck> {
    const installation = await this.#selected();
    if (!installation) throw new Error('Install Cua Driver before updating it');
    return readUpdateCheck(installation.realPath, true);
  }

  /** Callers that come while one runs join it, and hear nothing of its steps. */
  applyUpdate(publish: (progress: CuaUpdateProgress) => void): Promise<CuaBridgeStatus> {
    // The fixed key lets one update run at a time within this service.
    return this.#updates.run('update', async () => {
      try {
        const changed = await this.#updater.runUpdate(publish);
        // A replaced driver may stand differently with the system, so the remembered permission
        // must go before `getStatus` probes again.
        this.#permission = undefined;
        this.#invalidateStatus();
        const status = await this.getStatus();
        // The version found by the new probe comes first, and what the updater reported is used
        // only if the probe has none.
        const version = status.version ?? changed?.version;
        publish({ state: 'installed', ...(version !== undefined && { version }) });
        return status;
      } catch (error) {
        // A failed update may still have altered the installation, so the old status cannot be
        // kept.
        this.#invalidateStatus();
        publish({ state: 'failed', error: errorText(error) || 'Cua Driver could not be updated.' });
        throw error;
      }
    });
  }

  /**
   * Both steps are needed: with the cache merely cleared, a probe still under way would put its
   * outdated value back.
   */
  #invalidateStatus(): void {
    this.#status = undefined;
    this.#generation += 1;
  }

  /** One that may start a daemon also answers those who may not. */
  async #probeStatusShared(mayStartDaemon: boolean): Promise<CuaBridgeStatus> {
    const generation = this.#generation;
    const key = (starts: boolean): string => `${generation} ${starts}`;
    // In generation 3, a caller that may not start a daemon joins `3 true` if that is running, and
    // otherwise runs or joins `3 false`. One that may start a daemon does not join `3 false`,
    // whose answer could rest on an old permission. After a change the keys begin with 4, so
    // nobody joins a probe from before it.
    const status = await this.#probes.run(key(mayStartDaemon || this.#probes.has(key(true))), async () => {
      const value = await this.#probeStatus(mayStartDaemon);
      // A probe overtaken by a change still answers those who wait for it, but leaves no trace in
      // the cache.
      if (generation === this.#generation) this.#status = { value, at: Date.now() };
      return value;
    });
    // Joined callers and the cache share one object; the copy keeps a caller's edits from reaching
    // the others.
    return structuredClone(status);
  }

  async #probeStatus(mayStartDaemon: boolean): Promise<CuaBridgeStatus> {
    const isMac = this.#host.platform === 'darwin';
    // Stands in wherever permissions were not read: only macOS has any to ask about.
    const unread = isMac ? 'unknown' : 'not_required';
    const nothing = { compatible: false, ready: false, mcpAvailable: false, daemonRunning: false };
    const installations = await discoverCuaInstallations(this.#host);
    const [selected] = installations;
    if (!selected)
      return this.#complete({
        ...nothing,
        installed: false,
        installations,
        permissionStatus: unread,
        detail: NOT_FOUND,
      });
    const { realPath: binaryPath, version, compatible } = selected;
    // Holds whatever the later checks bring, so a driver that fails inspection is still shown with
    // its path and update command.
    const known = {
      installed: true,
      installations,
      binaryPath,
      updateCommand: `"${binaryPath}" update --apply`,
      ...(version !== undefined && { version }),
    };
    try {
      // Awaited before the other checks because it may start a daemon and stop it again; a report
      // read alongside could show that passing daemon as running.
      const permissionStatus = await this.#permissionStatus(binaryPath, mayStartDaemon);
      const [mcpAvailable, report, environment] = await Promise.all([
        hasMcpSurface(binaryPath),
        readDaemonReport(binaryPath),
        this.#host.environment(),
      ]);
      const detail = this.#whatIsMissing(selected, { mcpAvailable, permissionStatus, environment });
      // The `await` keeps a failure inside `#complete` within this try; a bare return would carry
      // it past the catch.
      return await this.#complete({
        ...known,
        compatible,
        mcpAvailable,
        daemonRunning: Boolean(report),
        permissionStatus,
        ready: detail === undefined,
        ...(detail !== undefined && { detail }),
      });
    } catch (error) {
      const detail = errorText(error) || 'Cua Driver could not be inspected.';
      return this.#complete({ ...known, ...nothing, permissionStatus: unread, detail });
    }
  }

  /**
   * Gives the first obstacle as a sentence for the user, and undefined means ready. The order
   * matters: a driver without a version or too old is named as such before its tools or
   * permissions are blamed.
   */
  #whatIsMissing(
    { path, version, compatible, appBundle }: CuaDriverInstallation,
    {
      mcpAvailable,
      permissionStatus,
      environment,
    }: Pick<CuaBridgeStatus, 'mcpAvailable' | 'permissionStatus'> & { environment: Record<string, string | undefined> },
  ): string | undefined {
    const { platform } = this.#host;
    if (version === undefined) return 'Cua Driver did not report a semantic version.';
    if (!compatible)
      return `${APP_NAME} is using ${path} (${version}), which is older than the supported ${CUA_MINIMUM_VERSION} contract.`;
    if (platform === 'darwin' && !appBundle)
      return 'A standalone Cua binary is installed, but macOS computer use requires the signed CuaDriver.app in /Applications.';
    if (!mcpAvailable) return 'Cua Driver is installed, but its MCP tool surface is unavailable.';
    if (permissionStatus === 'missing') return 'Cua Driver still needs the required macOS permissions.';
    // `missing` was handled above, so this catches `unknown`: on macOS an unverified permission
    // counts as not ready.
    if (platform === 'darwin' && permissionStatus !== 'granted')
      return 'Cua Driver permissions could not be verified. Start the Cua Driver daemon (cua-driver serve), then refresh.';
    // Either variable is enough, and an empty one counts as unset.
    if (platform === 'linux' && !environment['DISPLAY'] && !environment['WAYLAND_DISPLAY']) return NO_DISPLAY;
    return undefined;
  }

  /**
   * The probe is spread last, so its fields win over the general ones. The settings are read here,
   * at the end of the probe, which gives `enabled` its latest value.
   */
  async #complete(probe: Probe): Promise<CuaBridgeStatus> {
    const [platform, architecture] = [platformName(this.#host.platform), architectureName(process.arch)];
    const { url, label, name } = downloadFor(platform, architecture);
    return {
      enabled: (await this.#settings.loadConfig()).enabled,
      targetVersion: CUA_TARGET_VERSION,
      supportedVersionRange: CUA_SUPPORTED_VERSION_RANGE,
      platform,
      architecture,
      downloadLabel: label,
      ...(name !== undefined && { downloadName: name }),
      installUrl: url,
      ...CUA_ADDRESSES,
      ...probe,
    };
  }

  async #selected(): Promise<CuaDriverInstallation | undefined> {
    return (await discoverCuaInstallations(this.#host))[0];
  }

  /**
   * Sources in order: a running daemon, an answer from the last minute, then either the stored
   * verdict or a daemon started for the question. With an answer 45 seconds old no daemon is
   * started; at 75 seconds one is, if the caller may, and otherwise the settings' last verdict
   * serves, however old.
   */
  async #permissionStatus(binary: string, mayStartDaemon: boolean): Promise<CuaPermissionStatus> {
    if (this.#host.platform !== 'darwin') return 'not_required';
    if (await readDaemonReport(binary)) return this.#remember(await readPermissionStatus(binary));
    if (this.#permission && Date.now() - this.#permission.at < PERMISSION_CACHE_TTL_MS) return this.#permission.value;
    if (!mayStartDaemon) return (await this.#settings.loadConfig()).permission ?? 'unknown';
    // Undefined means that no daemon came up to be asked, which says nothing about the permissions
    // themselves.
    const value = (await this.daemon.askTransiently(binary, () => readPermissionStatus(binary))) ?? 'unknown';
    // An `unknown` is not kept, so the next look tries again instead of waiting out the minute.
    if (value !== 'unknown') this.#permission = { value, at: Date.now() };
    return this.#remember(value);
  }

  /** So that the next start knows before any daemon runs. */
  async #remember(value: CuaPermissionStatus): Promise<CuaPermissionStatus> {
    // Only a real verdict is stored; `unknown` must not wipe out what an earlier look established.
    if (value !== 'granted' && value !== 'missing') return value;
    // An unchanged verdict is not written again, so `permissionCheckedAt` keeps its earlier time.
    if ((await this.#settings.loadConfig()).permission === value) return value;
    // Not awaited: the verdict is valid even if it cannot be saved, and the status need not wait
    // for the disk.
    this.#settings
      .change({ permission: value, permissionCheckedAt: Date.now() })
      .catch((error: unknown) => this.#log.dev('Cua Driver permission verdict could not be recorded:', error));
    return value;
  }
}
