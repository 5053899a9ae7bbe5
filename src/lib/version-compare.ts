const NUMBERS = /(\d+)(?:\.(\d+))?(?:\.(\d+))?/;

/** Above 0 when the first text names the newer version. What stands around the numbers does not count. */
export function compareVersions(left: string, right: string): number {
  const [a, b] = [numbersOf(left), numbersOf(right)];
  const index = a.findIndex((part, at) => part !== b[at]);
  return (a[index] ?? 0) - (b[index] ?? 0);
}

/** Not-a-number when the text has no digit. */
export function parseMajorVersion(text: string): number {
  return Number(/\d+/.exec(text)?.[0] ?? NaN);
}

/** The first of the newest, so callers put what they prefer first. */
export function selectNewestCandidate<T extends { version: string }>(candidates: readonly T[]): T | undefined {
  return candidates.reduce<T | undefined>(
    (best, next) => (best && compareVersions(next.version, best.version) <= 0 ? best : next),
    undefined,
  );
}

function numbersOf(text: string): number[] {
  return (NUMBERS.exec(text)?.slice(1) ?? ['0', '0', '0']).map((part) => Number(part ?? 0));
}
