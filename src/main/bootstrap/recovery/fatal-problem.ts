/*
 * Turns an error that stops the app into words for a dialog and, where the app can help itself,
 * into repairs that the dialog can offer. Errors of the stores are sorted first: a corrupt file
 * and a damaged database get their own repairs, all else gets the general description by error
 * code. Describing a damaged database already closes it, copies out what is readable and looks
 * through the backups, but its files change places only when a repair runs.
 */
import { existsSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { APP_NAME } from '../../../lib/brand.ts';
import { errorCode } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import { formatDateTime } from '../../../lib/formats/date-format.ts';
import { BrowserMissingError } from '../../../shell/index.ts';
import { getConfigRoot } from '../../base/config-root.ts';
import { hasRoom } from '../../base/disk-space.ts';
import { CorruptFileError } from '../../base/stored-files.ts';
import type { Database } from '../../database/database.ts';
import { NewerDataError } from '../../database/migrations/schema-upgrade.ts';
import { isDiskFailure, isDiskFull } from '../../database/sqlite-errors.ts';
import type { InstanceRegistry } from '../../instances/instance-registry.ts';
import { findNewestWholeBackup, isDamagedDatabase, replaceDatabase, rescueDatabase } from './database-recovery.ts';

/** A way back that the app can go by itself. */
export interface Repair {
  /**
   * The text on the button. The details quote it, so both have to change together.
   */
  label: string;
  /** It loses nothing, so it may also be done unasked. */
  harmless?: boolean;
  /**
   * 'restart' where files were exchanged and must be opened anew, 'continue' where the process can
   * go on as it is.
   */
  run(): Promise<'restart' | 'continue'>;
}

/** The stores that did not open. */
export interface FailedStores {
  /**
   * The folders `backups` and `damaged` are found beside this file.
   */
  databasePath: string;
  database: Pick<Database, 'close'>;
  instances: Pick<InstanceRegistry, 'hasOtherLiveInstance'>;
}

/** Why the app can't go on, for the person in front of it. */
export interface FatalProblem {
  message: string;
  detail: string;
  /** The cause lies elsewhere: the dialog leaves updates out. */
  noUpdateHelps?: boolean;
  repair?: Repair;
  /** Loses something else than the first. */
  otherRepair?: Repair;
}

/**
 * Errors known by their class come first; the rest are told apart by the code of their cause.
 */
export function describeFatalProblem(error: unknown): FatalProblem {
  const text = errorText(error);
  if (error instanceof BrowserMissingError)
    return { message: `${APP_NAME} could not open its window.`, detail: text, noUpdateHelps: true };
  if (error instanceof NewerDataError) return { message: `Your data needs a newer ${APP_NAME}.`, detail: text };
  // A wrapping error hides the system's code, so one level is unwrapped.
  const cause = error instanceof Error && error.cause ? error.cause : error;
  // What is written first, by SQLite and by the browser, fails in other words.
  const isFull = isDiskFull(cause) || ((isDiskFailure(cause) || !errorCode(cause)) && !hasRoom(getConfigRoot()));
  // A full disk outranks the error's own code. An error without any code, met while there is no
  // room, is treated as ENOSPC; with room left it reaches the default.
  switch (isFull ? 'ENOSPC' : errorCode(cause)) {
    case 'EACCES':
    case 'EROFS':
    case 'EPERM':
    case 'ENOTDIR':
    // Comes, like ENOTDIR, when a file stands where a folder is needed.
    case 'EEXIST':
      return {
        message: `${APP_NAME} can't write to its data folder.`,
        detail: `Make sure that ${getConfigRoot()} is a folder which your user may write to, then restart ${APP_NAME}. Nothing was changed. (${text})`,
        noUpdateHelps: true,
      };
    case 'ENOSPC':
      return {
        message: 'The disk is full.',
        detail: `Free some space, then restart ${APP_NAME}. Nothing saved is lost.`,
        noUpdateHelps: true,
      };
    default:
      // Here `noUpdateHelps` stays unset, since a newer version may cure an unknown cause.
      return { message: 'The workspace could not open. You can still update the application.', detail: text };
  }
}

const DAMAGED = `The database of ${APP_NAME} is damaged.`;

/** A damaged database can be replaced by what is left of it or by a backup, and a damaged file of settings by the usual ones. */
export async function describeStoreFailure(error: unknown, stores: FailedStores): Promise<FatalProblem> {
  if (error instanceof CorruptFileError)
    return describeCorruptFile(error, join(dirname(stores.databasePath), 'damaged'));
  // Looking into the damage can fail too. If the rescue runs out of space, it throws ENOSPC, and
  // the person reads about the full disk instead of getting a repair.
  return isDamagedDatabase(error)
    ? await describeDamage(stores).catch(describeFatalProblem)
    : describeFatalProblem(error);
}

/**
 * Tries the ways back from the least loss to the greatest: a whole rescue, a backup, a partial
 * rescue, an empty database.
 */
async function describeDamage({ databasePath, database, instances }: FailedStores): Promise<FatalProblem> {
  // Files must not be moved away under a process that has them open, so this problem carries no
  // repair.
  if (instances.hasOtherLiveInstance()) {
    return {
      message: DAMAGED,
      noUpdateHelps: true,
      detail: `Another ${APP_NAME} still uses it. Quit that one, then choose "Restart" to repair the database.`,
    };
  }
  // The rescue and the later exchange of files need the database released by this process.
  await database.close();
  const name = basename(databasePath);
  // A missing file gives the rescue nothing to read, which leaves a backup or a new start.
  const isMissing = !existsSync(databasePath);
  // Without a source the repair makes way for an empty database. The second repairs below take
  // only `repair` from the result, so their detail is empty.
  const repairWith = (label: string, source: string | undefined, detail: string): FatalProblem => ({
    message: isMissing ? `The database of ${APP_NAME} is missing.` : DAMAGED,
    noUpdateHelps: true,
    detail: isMissing ? detail : `${detail} The damaged ${name} is kept in ${dirname(databasePath)}/damaged.`,
    repair: {
      label,
      async run() {
        await replaceDatabase(databasePath, source);
        return 'restart';
      },
    },
  });
  const rescued = await rescueDatabase(databasePath);
  const restart = `and starts ${APP_NAME} again.`;
  // Preferred even where a backup exists, because a backup lacks what was saved after it.
  if (rescued && !rescued.incomplete)
    return repairWith(
      'Repair',
      rescued.path,
      `Everything in it can still be read. "Repair" puts a sound copy in its place ${restart}`,
    );
  const backup = findNewestWholeBackup(databasePath);
  if (backup) {
    // Somebody may have deleted it to begin again.
    const otherRepair = rescued
      ? repairWith('Keep what is left', rescued.path, '').repair
      : isMissing && repairWith('Start anew', undefined, '').repair;
    // Follows the same cases as `otherRepair`, so each second button is explained. A file that is
    // there but yields nothing gets neither.
    const choice = rescued
      ? ' "Keep what is left" goes on with all that can still be read instead, and only the rest is missing.'
      : isMissing
        ? ` "Start anew" begins with an empty one, and keeps the backups in ${dirname(databasePath)}/damaged.`
        : '';
    const restored = repairWith(
      'Restore backup',
      backup.path,
      `The newest backup is of ${formatDateTime(backup.createdAt)}. "Restore backup" puts it in place ${restart} ` +
        `What was saved later is missing then.${choice}`,
    );
    return otherRepair ? { ...restored, otherRepair } : restored;
  }
  // A whole rescue has returned above, so this one has lost rows.
  if (rescued)
    return repairWith(
      'Repair',
      rescued.path,
      `Part of it is lost, and there is no backup. "Repair" keeps everything else ${restart}`,
    );
  return repairWith(
    'Start anew',
    undefined,
    'There is no backup of it. "Start anew" begins with an empty one; the files of your projects stay as they are.',
  );
}

/** Met while the app runs, which may go on with what can be read. */
export function describeDamageAtWork(): FatalProblem {
  // Has no repair, as the database is still open and in use here; the next start examines it.
  return {
    message: DAMAGED,
    noUpdateHelps: true,
    detail: 'Some of what it holds can\'t be read any more. "Restart" looks into it and offers a way to repair it.',
  };
}

function describeCorruptFile({ path, message }: CorruptFileError, aside: string): FatalProblem {
  const name = basename(path);
  return {
    message: `${APP_NAME} can't read its file ${name}.`,
    noUpdateHelps: true,
    detail: `Mend ${path}, then choose "Restart". "Start without it" keeps the file in ${aside} and begins with the usual settings in its place. (${message})`,
    repair: {
      label: 'Start without it',
      async run() {
        // A folder named by the time keeps an earlier broken file of the same name from being
        // overwritten.
        const folder = join(aside, String(Date.now()));
        await mkdir(folder, { recursive: true, mode: 0o700 });
        // Afterwards nothing lies at the old path, so the next start finds no file to stumble
        // over.
        await rename(path, join(folder, name));
        return 'restart';
      },
    },
  };
}

/** The main process is well, so a new page shows all that it has saved. */
export function describeLostPage(error: Error, { reopen, often }: { reopen(): void; often: boolean }): FatalProblem {
  // A first crash may be cured unasked and leaves updates out. With `often` both turn round:
  // reopening needs a person's choice, and the dialog offers updates, as a newer version may help.
  return {
    message: `The window of ${APP_NAME} stopped working.`,
    noUpdateHelps: !often,
    detail: `Everything that was saved is still there, and agents go on with their work. "Reopen window" shows it again. (${error.message})`,
    repair: {
      label: 'Reopen window',
      harmless: !often,
      async run() {
        reopen();
        return 'continue';
      },
    },
  };
}
