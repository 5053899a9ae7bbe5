import { errorText } from '../../lib/error-text.ts';
import { isWithinDirectory } from '../../lib/path-text.ts';
import { Logger } from '../base/logger.ts';
import { checkoutClient } from '../git/engine/git-service-core.ts';
import { tellingMoves } from '../git/engine/moved-files.ts';
import type { CheckpointManager } from './checkpoint-manager.ts';

export type HandChangeRecorder = Pick<
  CheckpointManager,
  'isWorkedIn' | 'fingerprint' | 'diffFingerprints' | 'noteUserChanges' | 'noteUserMove'
>;

/**
 * Makes or removes entries of a folder for the user, or brings them from elsewhere. The turns that run there are not credited with it.
 * `entriesOf` names the entries, files and folders, by their paths in the folder.
 */
export async function changeByHand<T>(
  checkpoints: HandChangeRecorder,
  projectId: string,
  folder: string,
  change: () => Promise<T>,
  entriesOf: (done: T) => readonly string[],
): Promise<T> {
  const warn = warnOf(folder);
  const look = async () =>
    (await checkpoints.isWorkedIn(folder))
      ? checkpoints.fingerprint(projectId, folder, { reuseRecent: true })
      : undefined;
  const before = await look().catch(warn);
  const done = await change();
  if (!before) return done;
  try {
    const entries = entriesOf(done);
    const moved = checkpoints.diffFingerprints(projectId, before, await checkpoints.fingerprint(projectId, folder));
    const own = moved.filter((path) => entries.some((entry) => isWithinDirectory(entry, path)));
    if (own.length > 0) await checkpoints.noteUserChanges(projectId, folder, own);
  } catch (error) {
    warn(error);
  }
  return done;
}

/** Moves an entry within a folder for the user. What the turns that run there did in it stays theirs. */
export async function moveByHand<T extends { path: string }>(
  checkpoints: HandChangeRecorder,
  projectId: string,
  folder: string,
  from: string,
  move: () => Promise<T>,
): Promise<T> {
  const moved = await move();
  try {
    if (await checkpoints.isWorkedIn(folder)) await checkpoints.noteUserMove(projectId, folder, from, moved.path);
  } catch (error) {
    warnOf(folder)(error);
  }
  return moved;
}

export type GitRecorder = Pick<CheckpointManager, 'isWorkedIn' | 'noteUserChanges'>;

/** Who wants to know which files the user's git commands move in a folder; nobody while no turn runs there. */
export async function listenerForMoves(
  checkpoints: GitRecorder,
  projectId: string,
  folder: string,
): Promise<((paths: string[]) => Promise<void>) | undefined> {
  return (await checkpoints.isWorkedIn(folder))
    ? (paths) => checkpoints.noteUserChanges(projectId, folder, paths)
    : undefined;
}

/** Runs git for the user beside the git engine, which follows its own commands. */
export async function gitByHand<T>(
  checkpoints: GitRecorder,
  projectId: string,
  folder: string,
  command: () => Promise<T>,
): Promise<T> {
  const tell = await listenerForMoves(checkpoints, projectId, folder);
  return tell ? tellingMoves(await checkoutClient(folder), folder, tell, command) : command();
}

const warnOf = (folder: string) => (error: unknown) =>
  Logger.error(`What the user moved in ${folder} is not known: ${errorText(error)}`);
