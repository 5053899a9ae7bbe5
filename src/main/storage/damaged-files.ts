const found = new Set<string>();
let follower: ((path: string) => void) | undefined;

/** What the file held is missing until the user mends it, so they hear of it, once. */
export function reportDamagedFile(path: string): void {
  if (found.has(path)) return;
  found.add(path);
  follower?.(path);
}

/** Also tells of those that were found before anybody could be told. */
export function followDamagedFiles(tell: (path: string) => void): void {
  follower = tell;
  found.forEach(tell);
}
