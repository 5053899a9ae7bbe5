import type { ProjectFingerprint, SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** A command that the user typed has done most of its writing by then. */
const USER_TERMINAL_SETTLE_MS = 10_000;

/** One stretch of typing in a terminal, with the state of the project before it. */
export interface UserTerminalWindow {
  projectId: string;
  /** Nothing when the files could not be read. */
  fingerprint: Promise<ProjectFingerprint | null>;
  timer: ReturnType<typeof setTimeout>;
}

export function recordUserTerminalInput(host: ChatEngine, projectId: string, workingDirectory: string): void {
  const {
    checkpointManager,
    state: { userTerminalWindows },
    log,
  } = host;
  if (!projectId) return;
  const key = `${projectId}\0${workingDirectory}`;
  const known = userTerminalWindows.get(key);
  clearTimeout(known?.timer);
  const fingerprint =
    known?.fingerprint ??
    checkpointManager.fingerprint(projectId, workingDirectory, { reuseRecent: true }).catch((error: unknown) => {
      log.error('user-terminal fingerprint failed:', error);
      return null;
    });
  const timer = setTimeout(() => userTerminalWindows.delete(key), USER_TERMINAL_SETTLE_MS).unref();
  userTerminalWindows.set(key, { projectId, fingerprint, timer });
}

/** What changed while the user typed, whoever wrote it. Relative to the project. */
export async function userTerminalChangedPaths(host: ChatEngine, record: SessionRecord): Promise<ReadonlySet<string>> {
  const {
    checkpointManager,
    state: { userTerminalWindows },
    log,
  } = host;
  const changed = new Set<string>();
  const windows = [...userTerminalWindows.values()].filter(({ projectId }) => projectId === record.projectId);
  if (record.activeTurnId === undefined || windows.length === 0) return changed;
  const now = await checkpointManager.fingerprint(record.projectId, record.projectPath).catch((error: unknown) => {
    log.error('user-terminal completion scan failed:', error);
    return null;
  });
  if (!now) return changed;
  for (const { fingerprint } of windows) {
    const before = await fingerprint;
    // The terminal may stand in the worktree of another scope.
    if (before?.projectRoot !== now.projectRoot) continue;
    for (const path of checkpointManager.diffFingerprints(record.projectId, before, now)) changed.add(path);
  }
  return changed;
}
