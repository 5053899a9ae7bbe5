import { lstatSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type { CheckpointChange } from '../../lib/types/checkpoint.ts';
import type { ToolRun, TurnWatch } from '../../lib/types/session.ts';
import { CLOCK_STEP_MS, timeHere } from './disk-clock.ts';

/** The app hears a little late that a tool has begun. */
export const HEARD_LATE_MS = 100;
/** What a command has started may write a little longer, and a busy app hears of it even later. */
export const COMMAND_LEEWAY_MS = 500;

/** What tells the authors of changes, as far as it may leave its thread. */
export type Authors = Pick<TurnWatch, 'since' | 'runs' | 'own' | 'others'>;

/** Whether a tool ran at that time that could have changed the path. */
export function mayHaveChanged(runs: Iterable<ToolRun>, path: string, at: number): boolean {
  for (const { from, to = Infinity, paths, wroteNothing, hasFailed } of runs) {
    if (wroteNothing) continue;
    // Who saved a file right before a tool that names it must still be told from that.
    const leeway = paths ? HEARD_LATE_MS : COMMAND_LEEWAY_MS;
    if (at < from - (paths && hasFailed ? CLOCK_STEP_MS : leeway) || at > to + leeway) continue;
    if (!paths || paths.some((named) => isWithinDirectory(named, path))) return true;
  }
  return false;
}

/** Whether a command ran in that second that names a switch to another branch. */
export function maySwitch(runs: Iterable<ToolRun>, second: number): boolean {
  return [...runs].some(
    ({ from, to = Infinity, switches }) => switches && second + 1000 >= from && second <= to + COMMAND_LEEWAY_MS,
  );
}

/** When a file was last changed or put in its place, by our clock; nothing where there is none. */
export function timeOfFile(path: string): number | undefined {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false });
    return status && timeHere(status, status.ctimeMs);
  } catch {
    // A file stands where a folder was, or nobody may look.
    return undefined;
  }
}

/** When a path that has changed did so. What is gone or was moved with its folder has only that folder's time. */
export function timeOfChange(root: string, path: string, since: number): number | undefined {
  for (let place = path; ; place = dirname(place)) {
    const at = timeOfFile(join(root, place));
    if (at !== undefined && at >= since) return at;
    if (place === '.') return undefined;
  }
}

/**
 * Whether somebody else has changed a path that differs now, be it beside the turn's tools or after them. One that an earlier
 * attempt of the turn has changed may have been left alone since.
 */
export function isOthersWork(
  root: string,
  { path, kind }: Pick<CheckpointChange, 'path' | 'kind'>,
  { since, runs, own, others }: Authors,
  isFromEarlier: boolean,
): boolean {
  if (others.has(path)) return true;
  // Its folder may have changed again since it went.
  if (kind === 'deleted' && own.has(path)) return false;
  const isItself = kind === 'modified' || isFromEarlier;
  const at = isItself ? timeOfFile(join(root, path)) : timeOfChange(root, path, since);
  // What the turn had changed may have been moved since, at that time.
  return at !== undefined && at >= since && at > (own.get(path) ?? 0) && !mayHaveChanged(runs.values(), path, at);
}
