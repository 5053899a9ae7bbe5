import type { Brand, BrowserIdentity } from '../../../shell/index.ts';

const GREASE_BRAND = 'Not_A Brand';
const GREASE_VERSION = '24';
const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows' };

/** The browser that the user agent names: sign-in pages refuse one whose two descriptions of itself disagree. */
export function browserIdentity(engineVersion: string, platform: NodeJS.Platform): BrowserIdentity {
  const brands = (version: string, grease: string): Brand[] => [
    { brand: 'Google Chrome', version },
    { brand: 'Chromium', version },
    { brand: GREASE_BRAND, version: grease },
  ];
  return {
    brands: brands(engineVersion.replace(/\..*/, ''), GREASE_VERSION),
    fullVersionList: brands(engineVersion, `${GREASE_VERSION}.0.0.0`),
    platform: PLATFORMS[platform] ?? 'Linux',
  };
}
