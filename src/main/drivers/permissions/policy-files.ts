import {
  closeSync,
  type Dirent,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { constants, gunzipSync } from 'node:zlib';
import { isMissing } from '../../../lib/error-code.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';

const MAX_SCRIPT_BYTES = 262_144;
/** Unpacked, it is a thousand times as much at most. */
const MAX_PACKED_BYTES = 16_384;

/** More are installed or built, and not moved by hand. */
const MAX_AGED = 5_000;

/** Settings by which git works in another folder or runs a program of its own. */
const REDIRECTING_SETTING = /(?:^|\])\s*(?:worktree|fsmonitor|path)\s*=(?!\s*(?:true|false)\s*$)/im;

/** What no command line tells of the files it names. Whatever can't be looked at counts as unsafe. */
export const policyFiles: PolicyFiles = {
  realPath(path) {
    const expanded = path.replace(/^~(?=$|[\\/])/, homedir());
    try {
      return realpathSync.native(expanded);
    } catch (error) {
      return isMissing(error) ? undefined : expanded;
    }
  },

  read(path) {
    try {
      return readOrdinary(path);
    } catch {
      return undefined;
    }
  },

  beginning(path) {
    try {
      return readBeginning(path);
    } catch {
      return undefined;
    }
  },

  list(folder) {
    try {
      return readdirSync(folder);
    } catch {
      return [];
    }
  },

  folders: (folder) => namesIn(folder, (entry) => entry.isDirectory()),

  links: (folder) => namesIn(folder, (entry) => entry.isSymbolicLink()),

  isLink(path) {
    try {
      return lstatSync(path).isSymbolicLink();
    } catch (error) {
      return !isMissing(error);
    }
  },

  holdsOlder: (folder, since) => holdsOlder(folder, since, { files: MAX_AGED }),

  isGitRedirected(folder) {
    try {
      return gitSettings(folder).some((settings) => REDIRECTING_SETTING.test(settings));
    } catch {
      return true;
    }
  },
};

/** What is linked has another place still. */
function holdsOlder(folder: string, since: number, left: { files: number }): boolean {
  try {
    const latest = Math.min(lstatSync(folder).birthtimeMs, since);
    return readdirSync(folder).some((name) => {
      const path = join(folder, name);
      const status = lstatSync(path);
      const isFolder = status.isDirectory();
      if (left.files-- <= 0 || !(isFolder || (status.isFile() && status.nlink === 1))) return false;
      return (status.birthtimeMs > 0 && status.birthtimeMs < latest) || (isFolder && holdsOlder(path, since, left));
    });
  } catch {
    return false;
  }
}

function namesIn(folder: string, isMeant: (entry: Dirent) => boolean): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (isMeant(entry) ? entry.name : []));
  } catch {
    return [];
  }
}

/** For one command: a long script names the same files again and again. */
export function remembered(files: PolicyFiles): PolicyFiles {
  const once = <T>(look: (path: string) => T): ((path: string) => T) => {
    const known = new Map<string, T>();
    return (path) => {
      const found = known.has(path) ? (known.get(path) as T) : look(path);
      known.set(path, found);
      return found;
    };
  };
  return {
    realPath: once(files.realPath),
    read: once(files.read),
    beginning: once(files.beginning),
    list: once(files.list),
    folders: once(files.folders),
    links: once(files.links),
    isLink: once(files.isLink),
    holdsOlder: files.holdsOlder,
    isGitRedirected: once(files.isGitRedirected),
  };
}

/** The repository's own settings, and those of a linked checkout. */
function gitSettings(folder: string): string[] {
  const entry = join(folder, '.git');
  const kind = statSync(entry, { throwIfNoEntry: false });
  if (kind === undefined) return dirname(folder) === folder ? [] : gitSettings(dirname(folder));
  const own = kind.isDirectory()
    ? entry
    : resolve(
        folder,
        readOrdinary(entry)
          .replace(/^gitdir:\s*/, '')
          .trim(),
      );
  const common = resolve(own, readIfPresent(join(own, 'commondir')).trim());
  return [join(common, 'config'), join(own, 'config.worktree')].map(readIfPresent);
}

function readIfPresent(path: string): string {
  try {
    return readOrdinary(path);
  } catch (error) {
    if (isMissing(error)) return '';
    throw error;
  }
}

/** A link of a clone may lead to a device that never ends, or to a pipe that nobody writes to. */
function readOrdinary(path: string): string {
  const status = statSync(path);
  if (!status.isFile() || status.size > MAX_SCRIPT_BYTES) throw new Error(`No small file: ${path}`);
  return status.size === 0 ? '' : readFileSync(path, 'utf8');
}

function readBeginning(path: string): string {
  if (!statSync(path).isFile()) throw new Error(`No file: ${path}`);
  const isPacked = path.endsWith('.gz');
  const bytes = Buffer.alloc(isPacked ? MAX_PACKED_BYTES : MAX_SCRIPT_BYTES);
  const file = openSync(path, 'r');
  try {
    const found = bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0));
    return String(isPacked ? gunzipSync(found, { finishFlush: constants.Z_SYNC_FLUSH }) : found);
  } finally {
    closeSync(file);
  }
}
