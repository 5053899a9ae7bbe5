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
export function directoryAt({ workingDirectory, settings }: Placed, time: number): string {
  return settings?.formerDirectories?.find(({ leftAt }) => time < leftAt)?.path ?? workingDirectory;
}
