import type { CuaBridgeStatus, CuaDownload } from '../../../lib/types/computer-use.ts';
import { compareVersions } from '../../../lib/version-compare.ts';

/** The version whose downloads are offered. */
export const CUA_TARGET_VERSION = '0.34.0';
export const CUA_MINIMUM_VERSION = '0.28.2';
export const CUA_SUPPORTED_VERSION_RANGE = `${CUA_MINIMUM_VERSION} or later`;

const REPOSITORY_URL = 'https://github.com/trycua/cua';
const DOCUMENTATION_URL = 'https://cua.ai/docs/cua-driver';

/** Pages of the driver's makers. */
export const CUA_ADDRESSES = {
  documentationUrl: DOCUMENTATION_URL,
  updateUrl: DOCUMENTATION_URL,
  permissionsUrl: DOCUMENTATION_URL,
  repositoryUrl: REPOSITORY_URL,
};

export function isCompatibleVersion(version: string): boolean {
  return compareVersions(version, CUA_MINIMUM_VERSION) >= 0;
}

type Platform = CuaBridgeStatus['platform'];
type Architecture = CuaBridgeStatus['architecture'];

export function platformName(platform: NodeJS.Platform): Platform {
  if (platform === 'darwin') return 'macos';
  if (platform === 'win32') return 'windows';
  return platform === 'linux' ? 'linux' : 'unsupported';
}

export function architectureName(architecture: string): Architecture {
  return architecture === 'arm64' || architecture === 'x64' ? architecture : 'unsupported';
}

const DOWNLOADS = {
  macos: { name: 'macOS', system: 'darwin', ending: 'tar.gz' },
  windows: { name: 'Windows', system: 'windows', ending: 'zip' },
  linux: { name: 'Linux', system: 'linux', ending: 'tar.gz' },
};

export function downloadFor(platform: Platform, architecture: Architecture): CuaDownload {
  if (platform === 'unsupported' || architecture === 'unsupported')
    return { url: `${REPOSITORY_URL}/releases`, label: 'View supported downloads' };
  const { name: system, system: asset, ending } = DOWNLOADS[platform];
  const [shown, processor] = architecture === 'arm64' ? ['ARM64', 'arm64'] : ['x64', 'x86_64'];
  const name = `cua-driver-rs-${CUA_TARGET_VERSION}-${asset}-${processor}.${ending}`;
  return {
    url: `${REPOSITORY_URL}/releases/download/cua-driver-rs-v${CUA_TARGET_VERSION}/${name}`,
    label: `Download Cua ${CUA_TARGET_VERSION} for ${system} (${shown})`,
    name,
  };
}
