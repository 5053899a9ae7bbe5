import { lstatSync } from 'node:fs';

const CHECK_MS = 15_000;
/** Replaced when the zone changes; Windows has no such file. */
const ZONE_FILE = '/etc/localtime';

/**
 * A process keeps the time zone that it began with, while its computer travels: whatever is planned by the clock would go
 * by that of another place.
 */
export function followTimeZone(everyMs = CHECK_MS): () => void {
  // Whoever set it for the process means it.
  if (process.env['TZ'] !== undefined) return () => undefined;
  let known = markOfZone();
  const timer = setInterval(() => {
    const mark = markOfZone();
    if (mark !== undefined && mark === known) return;
    known = mark;
    // There is nothing to delete: the runtime asks the system anew whenever this variable is touched.
    delete process.env['TZ'];
  }, everyMs).unref();
  return () => clearInterval(timer);
}

function markOfZone(): string | undefined {
  const file = lstatSync(ZONE_FILE, { throwIfNoEntry: false });
  return file && `${file.ino} ${file.ctimeMs}`;
}
