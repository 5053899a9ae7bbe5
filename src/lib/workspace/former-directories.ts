import { isRemoteVantleId } from '../vantles/vantle.ts';
import type { Thread, ThreadSettings } from '../types/thread.ts';

type Placed = Pick<Thread, 'workingDirectory' | 'settings'>;

/** The settings of a thread that leaves its folder. One without any has never worked there. */
export function settingsAfterLeaving({ workingDirectory, settings }: Placed, now: number): ThreadSettings | undefined {
  return (
    settings && {
      ...settings,
      formerDirectories: [...(settings.formerDirectories ?? []), { path: workingDirectory, leftAt: now }],
    }
  );
}

/** Where the thread worked at a time: the paths that its agent named then are told from there. */
export function directoryAt(thread: Placed, time: number): string {
  return thread.settings?.formerDirectories?.find(({ leftAt }) => time < leftAt)?.path ?? directoryOf(thread);
}

/** Other folders in which the thread has worked since a time. */
export function directoriesLeftSince(thread: Placed, time: number): string[] {
  const left = thread.settings?.formerDirectories?.filter(({ leftAt }) => time < leftAt) ?? [];
  return [...new Set(left.map(({ path }) => path))].filter((path) => path && path !== directoryOf(thread));
}

/** Where the agent works, which may be on another machine. */
export function directoryOf({ workingDirectory, settings }: Placed): string {
  return (isRemoteVantleId(settings?.vantleId) && settings?.vantlePath) || workingDirectory;
}
