/** The number that ends a prerelease's suffix: 5 in `nightly.5`. */
const PRERELEASE_BUILD = /(\d+)$/;
const ARTIFACT_ENDING = /\.(?:exe|zip|dmg|AppImage|deb)(?:\.blockmap)?$/i;
/** How a file is called while it is being downloaded. */
const TEMPORARY_START = /^(?:\d+-)?temp-/i;
const TARGET_ENDING = /-(?:setup|x64|arm64|ia32)$/i;
const ARTIFACT_VERSION = /^reroruv-(\d+\.\d+\.\d+(?:-[A-Za-z0-9.-]+)?)$/i;

/** 1 when the first is newer. A release is newer than its own prereleases. */
export function compareVersions(a: string, b: string): 1 | 0 | -1 {
  if (a === b) return 0;
  const [left, right] = [parse(a), parse(b)];
  for (let at = 0; at < Math.max(left.core.length, right.core.length); at += 1) {
    const difference = (left.core[at] ?? 0) - (right.core[at] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  if (left.suffix === undefined || right.suffix === undefined) {
    if (left.suffix === right.suffix) return 0;
    return left.suffix === undefined ? 1 : -1;
  }
  const [leftBuild, rightBuild] = [buildOf(left.suffix), buildOf(right.suffix)];
  if (leftBuild !== undefined && rightBuild !== undefined && leftBuild !== rightBuild)
    return leftBuild > rightBuild ? 1 : -1;
  return a > b ? 1 : -1;
}

/** The version that a release's file carries in its name; null for any other file. */
export function artifactVersion(name: string): string | null {
  if (!ARTIFACT_ENDING.test(name)) return null;
  const stem = name.replace(ARTIFACT_ENDING, '').replace(TEMPORARY_START, '').replace(TARGET_ENDING, '');
  return ARTIFACT_VERSION.exec(stem)?.[1] ?? null;
}

function parse(version: string): { core: number[]; suffix: string | undefined } {
  const [core = '', suffix] = version.split('-');
  return { core: core.split('.').map((part) => Number.parseInt(part, 10) || 0), suffix };
}

function buildOf(suffix: string): number | undefined {
  const build = PRERELEASE_BUILD.exec(suffix)?.[1];
  return build === undefined ? undefined : Number(build);
}
