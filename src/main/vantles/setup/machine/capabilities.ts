/*
 * Holds the limits of what set-up supports and the checks against them: platform, architecture,
 * package manager, Node.js version and the install channels of a harness. The functions answer
 * from fixed tables and their arguments and run nothing on a Vantle.
 */
import type { PackageManager, SetupPlatform } from '../../../../lib/types/vantle-setup.ts';
import { vantleHarnessIdForCommand } from '../../../../lib/vantles/harness-commands.ts';
import type { InstallMethod } from '../../../../lib/types/harness.ts';
import { harnessInstallChannels } from '../../../agents/install-channels.ts';

export const VANTLE_SETUP_PLATFORMS: readonly SetupPlatform[] = ['linux', 'darwin', 'win32'];
/** The service and every documented way to install a harness need 64 bits. */
const SUPPORTED_ARCHITECTURES: readonly string[] = ['x64', 'arm64'];

type KnownManager = Exclude<PackageManager, 'unknown'>;

/** Those that set-up can drive, the preferred first, each with the program that gives it away. */
export const PACKAGE_MANAGER_PROBES: readonly { manager: KnownManager; command: string }[] = [
  { manager: 'brew', command: 'brew' },
  { manager: 'winget', command: 'winget' },
  { manager: 'apt', command: 'apt-get' },
  { manager: 'dnf', command: 'dnf' },
  { manager: 'yum', command: 'yum' },
  { manager: 'pacman', command: 'pacman' },
  { manager: 'zypper', command: 'zypper' },
  { manager: 'scoop', command: 'scoop' },
  { manager: 'choco', command: 'choco' },
];

export function isSetupPlatform(value: string): value is SetupPlatform {
  // Comparing with `some` accepts any string, where `includes` on the narrower element type would
  // not compile.
  return VANTLE_SETUP_PLATFORMS.some((platform) => platform === value);
}

export function isSupportedArchitecture(platform: string, architecture: string): boolean {
  return isSetupPlatform(platform) && SUPPORTED_ARCHITECTURES.includes(architecture);
}

export function resolvePackageManager(command: string | undefined): PackageManager {
  // Looks up the program, not the manager's name: `apt-get` gives `apt`, while `apt` or undefined
  // gives `unknown`.
  return PACKAGE_MANAGER_PROBES.find((probe) => probe.command === command)?.manager ?? 'unknown';
}

/** What the Vantle's service runs on. */
export function nodeSatisfiesServiceRequirement(version: string | undefined): boolean {
  // Only the major number counts, and a dot must follow it. `v22.3.0` gives 22 and passes,
  // `20.11.1` fails, and a bare `22`, an empty text or undefined becomes 0 and fails.
  return Number(/^v?(\d+)\./.exec(version?.trim() ?? '')?.[1] ?? 0) >= 22;
}

/**
 * Refuses with the first reason that applies, and then with an empty channel list. Otherwise the
 * methods keep the order in which the channels are listed.
 */
export function harnessChannels(
  command: string,
  platform: string,
): { supported: boolean; channels: InstallMethod[]; unsupportedReason?: string } {
  const refused = (unsupportedReason: string) => ({ supported: false, channels: [], unsupportedReason });
  if (!isSetupPlatform(platform)) return refused(`unsupported platform ${platform}`);
  const harnessId = vantleHarnessIdForCommand(command);
  if (harnessId === undefined) return refused('no canonical harness registration');
  const channels = harnessInstallChannels(harnessId, platform) ?? [];
  if (channels.length === 0) return refused('no documented install channel for this platform');
  return { supported: true, channels: channels.map(({ method }) => method) };
}
