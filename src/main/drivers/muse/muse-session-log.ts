import { statSync } from 'node:fs';
import { join } from 'node:path';
import { localDay } from '../../../lib/formats/local-day.ts';
import { MUSE_DATA } from './muse-catalog.ts';

/** More than a day, for a clock that was changed in the night. */
const LOOK_BACK_MS = 26 * 3_600_000;

/** Zado Code files a run's log under the day it began. Nothing while there is none. */
export function findMuseSessionLog(home: string, museSessionId: string, now = Date.now()): string | undefined {
  const days = [new Date(now), new Date(now - LOOK_BACK_MS)].flatMap((date) => [
    localDay(date),
    date.toISOString().slice(0, 10),
  ]);
  return [...new Set(days)]
    .map((day) => join(home, MUSE_DATA, 'sessions', ...day.split('-'), museSessionId, 'session.jsonl'))
    .find((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
}
