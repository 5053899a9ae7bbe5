import { mkdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { formatDateTime } from '../../lib/date-format.ts';
import { BrowserMissingError } from '../../shell/index.ts';
import { CorruptFileError, errorCode, getConfigRoot } from '../storage/config-files.ts';
import { findNewestWholeBackup, isDamagedDatabase, restoreDatabase } from './database-recovery.ts';

/** A way back that the app can go by itself. */
export interface Repair {
  label: string;
  /** It loses nothing, so it may also be done unasked. */
  harmless?: boolean;
  run(): Promise<'restart' | 'continue'>;
}

/** Why the app can't go on, for the person in front of it. */
export interface FatalProblem {
  message: string;
  detail: string;
  /** The cause lies elsewhere: the dialog leaves updates out. */
  noUpdateHelps?: boolean;
  repair?: Repair;
}

export function describeFatalProblem(error: unknown): FatalProblem {
  const text = error instanceof Error ? error.message : String(error);
  if (error instanceof BrowserMissingError) return { message: `${APP_NAME} could not open its window.`, detail: text, noUpdateHelps: true };
  switch (errorCode(error)) {
    case 'EACCES':
    case 'EROFS':
    case 'EPERM':
    case 'ENOTDIR':
    case 'EEXIST':
      return {
        message: `${APP_NAME} can't write to its data folder.`,
        detail: `Make sure that ${getConfigRoot()} is a folder which your user may write to, then restart ${APP_NAME}. Nothing was changed. (${text})`,
        noUpdateHelps: true,
      };
    case 'ENOSPC':
      return { message: 'The disk is full.', detail: `Free some space, then restart ${APP_NAME}. Nothing saved is lost.`, noUpdateHelps: true };
    default:
      return { message: 'The workspace could not open. You can still update the application.', detail: text };
  }
}

/** A damaged database can be replaced by its newest backup that is whole, and a damaged file of settings by the usual ones. */
export function describeStoreFailure(error: unknown, databasePath: string): FatalProblem {
  if (error instanceof CorruptFileError) return describeCorruptFile(error, join(dirname(databasePath), 'damaged'));
  const backup = isDamagedDatabase(error) ? findNewestWholeBackup(databasePath) : undefined;
  if (!backup) return describeFatalProblem(error);
  return {
    message: `The database of ${APP_NAME} is damaged.`,
    noUpdateHelps: true,
    detail: `The newest backup is of ${formatDateTime(backup.createdAt)}. "Restore backup" puts it in place and starts ${APP_NAME} again; `
      + `what was saved later is missing then. The damaged ${basename(databasePath)} is kept in ${dirname(databasePath)}/damaged.`,
    repair: {
      label: 'Restore backup',
      async run() {
        await restoreDatabase(databasePath, backup);
        return 'restart';
      },
    },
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
        const folder = join(aside, String(Date.now()));
        await mkdir(folder, { recursive: true, mode: 0o700 });
        await rename(path, join(folder, name));
        return 'restart';
      },
    },
  };
}

/** The main process is well, so a new page shows all that it has saved. */
export function describeLostPage(error: Error, { reopen, often }: { reopen(): void; often: boolean }): FatalProblem {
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
