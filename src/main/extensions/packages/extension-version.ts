const VERSION = /^\d+(?:\.\d+){0,3}$/;

/** Below 0 when the first is older, 0 for equal ones; null unless both are versions. */
export function compareBrowserExtensionVersions(left: string, right: string): -1 | 0 | 1 | null {
  if (!VERSION.test(left) || !VERSION.test(right)) return null;
  const [one, other] = [left, right].map((version) => version.split('.').map(BigInt)) as [bigint[], bigint[]];
  for (let index = 0; index < 4; index += 1) {
    const [a, b] = [one[index] ?? 0n, other[index] ?? 0n];
    if (a !== b) return a < b ? -1 : 1;
  }
  return 0;
}

export const isNewerExtensionVersion = (candidate: string, installed: string): boolean =>
  compareBrowserExtensionVersions(candidate, installed) === 1;
