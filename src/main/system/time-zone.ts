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
    askAnew();
  }, everyMs).unref();
  return () => clearInterval(timer);
}

/** The zone that a program gets which this process starts now. */
export function currentTimeZone(): string {
  if (process.env['TZ'] === undefined) askAnew();
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** There is nothing to delete: the runtime asks the system whenever this variable is touched. */
function askAnew(): void {
  delete process.env['TZ'];
}

function markOfZone(): string | undefined {
  const file = lstatSync(ZONE_FILE, { throwIfNoEntry: false });
  return file && `${file.ino} ${file.ctimeMs}`;
}
