/** Files, and whether the user has heard of them. */
const found = new Map<string, boolean>();
let follower: ((path: string) => boolean) | undefined;

/** What the file held is missing until the user mends it, so they hear of it, once. */
export function reportDamagedFile(path: string): void {
  if (found.has(path)) return;
  found.set(path, false);
  tellOfDamagedFiles();
}

/** `tell` answers whether anybody could hear it. Also tells of those that were found before. */
export function followDamagedFiles(tell: (path: string) => boolean): void {
  follower = tell;
  tellOfDamagedFiles();
}

/** Again for each page that opens: the app may have had no window when they were found. */
export function tellOfDamagedFiles(): void {
  for (const [path, isTold] of found) if (!isTold && follower?.(path)) found.set(path, true);
}
