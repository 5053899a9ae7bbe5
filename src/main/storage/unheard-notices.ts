import { basename, dirname } from 'node:path';
import type { AppEvents } from '../../lib/ipc/events.ts';

type Notice = AppEvents['app:toast'][0] & { id: string };

/** By their ids, and whether the user has heard them. */
const all = new Map<string, { notice: Notice; isHeard: boolean }>();
let follower: ((notice: Notice) => boolean) | undefined;

/** The user hears it once, and as soon as there is a window. */
export function noticeOnce(notice: Notice): void {
  if (all.has(notice.id)) return;
  all.set(notice.id, { notice, isHeard: false });
  tellUnheardNotices();
}

/** What the file held is missing until the user mends it. */
export const reportDamagedFile = (path: string): void =>
  noticeOnce({
    id: `damaged:${path}`,
    type: 'error',
    message: `${basename(path)} is damaged. What could not be read in it is missing here, and is kept in ${dirname(path)}.`,
  });

/** `tell` answers whether anybody could hear it. Also tells what there was before. */
export function followNotices(tell: (notice: Notice) => boolean): void {
  follower = tell;
  tellUnheardNotices();
}

/** Again for each page that opens: the app may have had no window before. */
export function tellUnheardNotices(): void {
  for (const each of all.values()) each.isHeard ||= follower?.(each.notice) ?? false;
}
